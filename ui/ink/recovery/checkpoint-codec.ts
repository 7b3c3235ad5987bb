/*
 * Turns the unsaved edits of one sheet into byte parts, which are a JSON header, the base document
 * and one part for each change, and reads them back. The encoder applies every new change to the
 * sheet that the one before it gave, and keeps part and sheet for the next call. The decoder holds
 * no state: it replays the parts in the same order and compares each with the sheet reached so
 * far. Both go through the same size and header checks, and their failures leave as
 * InkRecoveryError.
 */
import { isPlainObject, jsonEqual } from "../../../shared/json/values";
import { checkInkRecord } from "../../records/ink/check-record";
import { INK_LIMITS } from "../../records/ink/constants";
import { parseInkDocument } from "../../records/ink/ink-document";
import { isInkOperationId } from "../../records/ink/lifecycle";
import { readInkJson } from "../../records/ink/read-json";
import { inkRecord } from "../../records/ink/sheet-versions";
import { INK_TABLES, type InkSheet, type InkTableName } from "../../records/ink/types";
import { validateInkSheet } from "../../records/ink/validate";
import { applyInkChange, diffInkSheets } from "../changes/changes";
import { createInkWorkingCopy } from "../changes/working-copy";
import type { InkChange } from "../contracts/change";
import type { InkCheckpointInput, InkCheckpointParts, InkRecoveryRecord } from "../contracts/recovery";
import type { InkRunRecord } from "../contracts/run";
import { InkRecoveryError } from "./errors";

/** So many edits can wait to be saved. At that number no more are taken, or a crash would cost them. */
export const MAX_PENDING_INK_CHANGES = 4096;
const MAX_HEADER_BYTES = 1024 * 1024;
/**
 * Bounds header, base and changes together, because thousands of parts could each keep within
 * their own limit and still add up to far more.
 */
const MAX_TOTAL_BYTES = 64 * 1024 * 1024;
const ID = /^[\w.:-]{1,128}$/;

export interface InkCheckpointPorts {
  /** Throws when the writing in progress doesn't fit its sheet. */
  checkRun(sheet: InkSheet, run: InkRunRecord): void;
}

interface EncodedChange {
  readonly change: InkChange;
  readonly part: Uint8Array;
  /** With this change and all before it. */
  readonly sheet: InkSheet;
}

/**
 * Makes the stored form of one editor's checkpoints. Changes that the last one held already are taken from there, so that
 * a page of thousands of strokes costs no more than its newest one.
 */
export class InkCheckpointEncoder {
  /**
   * Recognised by the identity of the byte array, so a caller has to pass a new array when the
   * content differs.
   */
  private base: { readonly bytes: Uint8Array; readonly sheet: InkSheet } | null = null;
  /**
   * In the order of the changes, each sheet built on the one before. They hold for the present
   * base only.
   */
  private known: EncodedChange[] = [];

  encode(input: InkCheckpointInput): InkCheckpointParts {
    try {
      return this.encodeParts(input);
    } catch (error) {
      // A throw can come after `known` was cut or partly extended. Dropping both lets the next
      // call start from its input alone.
      this.base = null;
      this.known = [];
      if (error instanceof InkRecoveryError) throw error;
      throw new InkRecoveryError("corrupt", error instanceof Error ? error.message : undefined);
    }
  }

  private encodeParts(input: InkCheckpointInput): InkCheckpointParts {
    const { sheetId, changes } = input;
    // Exactly 4096 changes still pass; 4097 don't.
    if (changes.length > MAX_PENDING_INK_CHANGES) throw new InkRecoveryError("capacity");
    const base = this.baseOf(input);
    let shared = 0;
    // Compares objects, not content. With a, b, c known and a, b, d given, `shared` ends at 2, c
    // is dropped, and only d is applied, to the sheet that b left.
    while (shared < changes.length && this.known[shared]?.change === changes[shared]) shared += 1;
    this.known.length = shared;
    let sheet = this.known.at(-1)?.sheet ?? base.sheet;
    for (const change of changes.slice(shared)) {
      sheet = applyInkChange(sheet, change);
      const part = encodeChange(change);
      if (part.length > INK_LIMITS.bytes) throw new InkRecoveryError("capacity");
      this.known.push({ change, part, sheet });
    }
    // Known parts go out as the same Uint8Array objects as last time. The store finds their keys
    // by that identity, so copies here would make it write everything again.
    const parts = {
      header: encodeHeader({ ...input, sheetId }),
      base: base.bytes,
      changes: this.known.map(({ part }) => part),
    };
    checkSizes(parts);
    // Called for its checks alone: a header that couldn't be read back fails now, while the editor
    // still has the ink.
    readHeader(parts.header, sheetId);
    return parts;
  }

  private baseOf({ sheetId, baseBytes, base }: InkCheckpointInput) {
    if (this.base?.bytes === baseBytes && this.base.sheet.id === sheetId) return this.base;
    // A sheet given along spares parsing the bytes. It is validated but not compared with them, so
    // the two must belong together.
    const sheet = base
      ? validateInkSheet(base, { expectedId: sheetId })
      : parseInkDocument(baseBytes, { expectedId: sheetId });
    // The sheets in `known` were built on the former base, so they can't be continued from.
    this.known = [];
    this.base = { bytes: baseBytes, sheet };
    return this.base;
  }
}

/** Reads a stored checkpoint, with every check that its writer made. */
export function decodeInkCheckpoint(
  parts: InkCheckpointParts,
  sheetId: string,
  ports: InkCheckpointPorts,
): InkRecoveryRecord {
  try {
    // Comes before any parsing, so that oversized parts are refused unread.
    checkSizes(parts);
    const header = readHeader(parts.header, sheetId);
    const base = parseInkDocument(parts.base, { expectedId: sheetId });
    const changes: InkChange[] = [];
    let sheet = base;
    for (const part of parts.changes) {
      // Has to see the sheet before this change is applied, as it compares the stored `before`
      // values with it.
      const change = readChange(part, sheet);
      changes.push(change);
      sheet = applyInkChange(sheet, change);
    }
    // The run is checked against the last sheet, with all changes in it, and replaces the one from
    // the header. The copied bytes keep the record independent of the array in `parts`.
    return { ...header, run: soundRun(sheet, header.run, ports), base, sheet, baseBytes: parts.base.slice(), changes };
  } catch (error) {
    if (error instanceof InkRecoveryError) throw error;
    throw new InkRecoveryError("corrupt", error instanceof Error ? error.message : undefined);
  }
}

/** A run only tells where the last word belongs. Without it the ink is whole. */
function soundRun(sheet: InkSheet, run: InkRunRecord | null, ports: InkCheckpointPorts): InkRunRecord | null {
  if (!run) return null;
  try {
    ports.checkRun(sheet, run);
    return run;
  } catch (error) {
    console.warn("Where the last written word belongs is not known any more", error);
    return null;
  }
}

function checkSizes({ header, base, changes }: InkCheckpointParts): void {
  const isSound =
    header instanceof Uint8Array &&
    header.length <= MAX_HEADER_BYTES &&
    base instanceof Uint8Array &&
    base.length <= INK_LIMITS.bytes &&
    Array.isArray(changes) &&
    changes.length <= MAX_PENDING_INK_CHANGES &&
    changes.every((part) => part instanceof Uint8Array && part.length <= INK_LIMITS.bytes);
  // A wrong type, too many changes or one part over its own limit counts as "corrupt". Only the
  // sum below gives "capacity", and a sum of exactly 64 MiB still passes.
  if (!isSound) throw new InkRecoveryError("corrupt");
  const total = changes.reduce((sum, part) => sum + part.length, header.length + base.length);
  if (total > MAX_TOTAL_BYTES) throw new InkRecoveryError("capacity");
}

type Header = Omit<InkCheckpointInput, "base" | "baseBytes" | "changes">;

const HEADER_KEYS = [
  "version",
  "sheetId",
  "checkpointId",
  "generation",
  "baseRevision",
  "lifecycleRevision",
  "run",
] as const;

function encodeHeader(input: Header): Uint8Array {
  const { sheetId, checkpointId, generation, baseRevision, lifecycleRevision, run, reviewRequired } = input;
  // Written in a fixed order, so that equal input gives equal bytes. `readHeader` accepts no other
  // version than this one.
  const fields = { version: 1, sheetId, checkpointId, generation, baseRevision, lifecycleRevision, run };
  // False is left out instead of stored, since `readHeader` takes the key only with the value
  // true.
  return encodeJson(reviewRequired ? { ...fields, reviewRequired } : fields);
}

function readHeader(bytes: Uint8Array, sheetId: string): Header {
  const header = readInkJson(bytes);
  // Asks for the key, not its value. A stored false therefore gets as far as the checks below and
  // is refused there.
  const isReview = isPlainObject(header) && Object.hasOwn(header, "reviewRequired");
  const fields = checkInkRecord(header, isReview ? [...HEADER_KEYS, "reviewRequired"] : HEADER_KEYS) as Record<
    string,
    unknown
  >;
  const { version, sheetId: id, reviewRequired, ...rest } = fields;
  const { checkpointId, generation, baseRevision, lifecycleRevision, run } = rest as unknown as Header;
  // Generations start at 1, so 0 and 1.5 fail, and the hash must be in lower case. Of the run only
  // the outer shape is checked here; whether it fits the sheet is left to `checkRun`.
  const isSound =
    version === 1 &&
    id === sheetId &&
    ID.test(checkpointId) &&
    Number.isSafeInteger(generation) &&
    generation >= 1 &&
    /^sha256:[a-f0-9]{64}$/.test(baseRevision) &&
    (lifecycleRevision === "legacy" || isInkOperationId(lifecycleRevision)) &&
    (run === null || isPlainObject(run)) &&
    (!isReview || reviewRequired === true);
  if (!isSound) throw new InkRecoveryError("corrupt");
  const read = { sheetId, checkpointId, generation, baseRevision, lifecycleRevision, run };
  return isReview ? { ...read, reviewRequired: true } : read;
}

function encodeChange({ changes }: InkChange): Uint8Array {
  // Any other field of a change is left out, because `readChange` gets it back by comparing
  // sheets.
  return encodeJson(changes.map(({ table, id, before, after }) => ({ table, id, before, after })));
}

/** Works out again what the change depends on. */
function readChange(part: Uint8Array, sheet: InkSheet): InkChange {
  const entries = readInkJson(part);
  if (!Array.isArray(entries) || entries.length === 0) throw new InkRecoveryError("corrupt");
  // Collects all entries first, so that only their joint result has to be a valid sheet.
  const copy = createInkWorkingCopy(sheet);
  const seen = new Set<string>();
  for (const entry of entries) {
    const { table, id, before, after } = checkInkRecord(entry, ["table", "id", "before", "after"]);
    // The same id may occur in two tables, but a record only once in a change: its `before` is
    // compared with the sheet as it was before the whole change.
    const key = `${table} ${id}`;
    // The page is a single record that goes by the sheet's own id.
    const isKnownTable = table === "page" ? id === sheet.id : INK_TABLES.includes(table as InkTableName);
    if (!isKnownTable || typeof id !== "string" || seen.has(key)) throw new InkRecoveryError("corrupt");
    seen.add(key);
    const present = table === "page" ? sheet.page : inkRecord<object>(sheet[table as InkTableName], id);
    // Ties the part to its place in the order. A change from 110 to 120 is refused when the sheet
    // already has 120.
    if (!jsonEqual(present, before)) throw new InkRecoveryError("corrupt");
    copy.put(table as InkTableName | "page", id, after as object | null);
  }
  // The change returned is the difference between both sheets, not the stored entries. Entries
  // that alter nothing give none and are refused.
  const change = diffInkSheets(sheet, validateInkSheet(copy.sheet, { expectedId: sheet.id }));
  if (!change) throw new InkRecoveryError("corrupt");
  return change;
}

function encodeJson(value: unknown): Uint8Array {
  return new TextEncoder().encode(JSON.stringify(value));
}

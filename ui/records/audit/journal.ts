/*
 * Keeps what is needed to finish an interrupted audited change: it checks journal data, writes it
 * to disk and replays its events into the note's audit record. Stored bytes pass through a size
 * check, decoding and a strict check of the whole object, then each change is read on its own; the
 * result is a frozen journal with its changes in property order. Recovery adds an event only if
 * neither it nor its matching tombstone is in the record yet, so a replay can be repeated. Data
 * that breaks the format and evidence that contradicts the record both end in a throw, not in a
 * partial result.
 */
import type { IVaultFs } from "../../../shared/fs/types";
import { isPlainJsonValue } from "../../../shared/json/bounds";
import { canonicalDocument } from "../../../shared/json/canonical-json";
import { sha256Hex } from "../../../shared/json/digest";
import { cloneJson, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { invalid, PropertyAuditError } from "./audit-error";
import { auditMap, checkNoteId, checkPropertyKey, checkText, checkTimestamp, identical } from "./checks";
import { PROPERTY_AUDIT_LIMITS, propertyAuditJournalPath } from "./limits";
import { assertAuditRecordAppendOnly } from "./merge";
import { marks, readAuditBaseline, readAuditEvent } from "./read-timeline";
import { compactPropertyAuditRecord } from "./retention";
import type { AuditBaseline, PropertyAuditEvent, PropertyAuditRecord, PropertyTimeline } from "./types";

/** How far an audited change has come. Before the second stage nothing durable has happened. */
export const AUDIT_JOURNAL_STAGES = [
  "prepared",
  "note-written",
  "index-persisted",
  "audit-written",
  "effects-committed",
] as const;
export type AuditJournalStage = (typeof AUDIT_JOURNAL_STAGES)[number];

/** What a crash must not lose of a change that touches a note, the index and the note's audit record. */
export interface AuditRecoveryJournal {
  readonly version: 1;
  readonly id: string;
  readonly noteId: string;
  /** Where the note lay when the change began. */
  readonly notePath: string;
  readonly createdAt: string;
  readonly stage: AuditJournalStage;
  /**
   * Compared to nothing here: the reader only asks for 1 to 256 code units, whereas the ledger
   * revisions below must have the `sha256:` form.
   */
  readonly expectedPropertiesRevision: string;
  /** Null when the note had no record. */
  readonly ledgerBeforeRevision: string | null;
  /** Null when the change records no event. */
  readonly ledgerAfterRevision: string | null;
  /**
   * One to 128 entries, each with a property of its own. After reading they are sorted by
   * property, whatever order they were stored in.
   */
  readonly changes: readonly AuditJournalChange[];
}

/**
 * `baseline` and `event` go together: either both are null or both are objects, and a mixture is
 * refused on reading.
 */
export interface AuditJournalChange {
  readonly property: string;
  readonly before: PropertyPresence;
  readonly after: PropertyPresence;
  /** Both null for a change that isn't audited. */
  readonly baseline: AuditBaseline | null;
  readonly event: PropertyAuditEvent | null;
}

/**
 * Keeps a missing property apart from one whose value is null. The absent form has no `value` key
 * at all, so `{ present: false, value: null }` is refused.
 */
export type PropertyPresence = { readonly present: false } | { readonly present: true; readonly value: unknown };

/** Reads a journal file. Throws a `PropertyAuditError`; the file stays for somebody to look at. */
export function parseAuditRecoveryJournal(bytes: Uint8Array, expectedNoteId?: string): AuditRecoveryJournal {
  // Checked on the raw bytes, before decoding and parsing build anything from them. The bound is 8
  // MiB, and a file of exactly that size still passes.
  if (bytes.length > PROPERTY_AUDIT_LIMITS.note.maxSerializedBytes) {
    refuse("Stored property audit recovery data is too large to read safely.");
  }
  let data: unknown;
  try {
    // With `fatal`, bytes that aren't UTF-8 throw instead of turning into replacement characters,
    // so damaged text can't pass as a changed value. The catch below treats it like broken JSON.
    data = JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
  } catch {
    return refuse("Stored property audit recovery data is malformed.");
  }
  return readAuditRecoveryJournal(data, expectedNoteId);
}

/** The same rules for a journal in memory. */
export function readAuditRecoveryJournal(data: unknown, expectedNoteId?: string): AuditRecoveryJournal {
  if (!hasExactly(data, JOURNAL_FIELDS)) {
    return refuse("Property audit recovery data must be a closed versioned object.");
  }
  const { noteId, changes } = data;
  // The order matters at the end: `changes` must be known to be an array before its length counts.
  // The casts further down rely on this whole chain having passed.
  const sound =
    data["version"] === 1 &&
    passes(() => checkText(data["id"], "identifier", "id")) &&
    passes(() => checkNoteId(noteId, "noteId")) &&
    (expectedNoteId === undefined || noteId === expectedNoteId) &&
    isNotePath(data["notePath"]) &&
    passes(() => checkTimestamp(data["createdAt"], "createdAt")) &&
    AUDIT_JOURNAL_STAGES.includes(data["stage"] as AuditJournalStage) &&
    isBoundedText(data["expectedPropertiesRevision"], 256) &&
    isRevision(data["ledgerBeforeRevision"]) &&
    isRevision(data["ledgerAfterRevision"]) &&
    Array.isArray(changes) &&
    changes.length > 0 &&
    changes.length <= PROPERTY_AUDIT_LIMITS.events.maxPerMutation;
  if (!sound) refuse("Property audit recovery data is invalid or exceeds its bounds.");
  const parsed = (changes as unknown[]).map((change) => parseAuditJournalChange(change, noteId as string));
  const events = parsed.flatMap(({ event }) => (event ? [event.id] : []));
  // A set drops duplicates, so a smaller size means a repeat: properties a, b, a give 2 < 3.
  // Changes without an event add nothing to `events`.
  const repeats =
    new Set(parsed.map((change) => change.property)).size < parsed.length || new Set(events).size < events.length;
  if (repeats) refuse("Property audit recovery data repeats a property or event ID.");
  // `parsed` is a new array from `map`, so sorting it in place leaves the caller's data in its
  // order.
  parsed.sort((a, b) => a.property.localeCompare(b.property));
  return Object.freeze({ ...(data as unknown as AuditRecoveryJournal), changes: Object.freeze(parsed) });
}

export function parseAuditJournalChange(data: unknown, noteId: string): AuditJournalChange {
  if (!hasExactly(data, CHANGE_FIELDS) || !isBoundedText(data["property"], MAX_PROPERTY_LENGTH)) {
    return refuse("A property audit journal contains an invalid changed-property entry.");
  }
  const { property, before, after, baseline, event } = data;
  if (!isPresence(before) || !isPresence(after)) {
    return refuse("A property audit journal contains an invalid changed-property entry.");
  }
  const change = { property: property as string, before: copyPresence(before), after: copyPresence(after) };
  // A change that isn't audited may touch any property of the note, also one that no audit would accept.
  if (baseline === null && event === null) return Object.freeze({ ...change, baseline: null, event: null });
  // Unaudited changes have returned above, so an entry with just one of the two set to null ends
  // here.
  if (!isPlainObject(baseline) || !isPlainObject(event)) {
    return refuse("A property audit journal contains invalid audit evidence.");
  }
  // The journal reader has checked this ID already; the check counts for callers that come here
  // directly.
  checkNoteId(noteId, "noteId");
  const label = `Property audit journal ${checkPropertyKey(property, "Property audit journal property")}`;
  const evidence = {
    baseline: readAuditBaseline(baseline, `${label}.baseline`),
    event: readAuditEvent(event, `${label}.event`),
  };
  // An event has no way to say "absent", so a removal is recorded as null: `after` of `{ present:
  // false }` demands an event value of null, just as a property set to null does.
  if (!identical(evidence.event.value, after.present ? after.value : null)) {
    refuse("A property audit journal event does not match its exact after value.");
  }
  return Object.freeze({ ...change, ...evidence });
}

/** Puts a journal on disk, whole. Only then may the next durable step begin. */
export async function writeAuditRecoveryJournal(
  fs: Pick<IVaultFs, "write" | "writeVerified">,
  journal: AuditRecoveryJournal,
): Promise<void> {
  // The path depends on the note ID alone, so writing a later stage goes to the same file as the
  // earlier one.
  const path = propertyAuditJournalPath(journal.noteId);
  const bytes = new TextEncoder().encode(canonicalDocument(journal));
  // `writeVerified` is optional. Without it the write counts as done when `write` resolves, and no
  // digest is compared.
  if (!fs.writeVerified) return fs.write(path, bytes);
  const expected = sha256Hex(bytes);
  const { sha256 } = await fs.writeVerified(path, bytes, expected);
  // Throwing keeps the caller from going on to the next durable step with a journal that may not
  // be what was meant.
  if (sha256.toLowerCase() !== expected) throw new Error(`Verified property audit journal write failed for ${path}`);
}

/** Whether a record holds the event of a change, or the tombstone that came in its place. */
export function isAuditEventDurable(
  record: PropertyAuditRecord | null,
  { property, event }: AuditJournalChange,
): boolean {
  // A change without an event gives false, as does a null record. False alone therefore doesn't
  // mean that an event is still to be written.
  const timeline = event && timelineOf(record, property);
  return event !== null && timeline !== null && holds(timeline, event);
}

/** The record as it is once every event of an interrupted change is in it. Adding them again changes nothing. */
export function recoverPropertyAuditRecord(
  record: PropertyAuditRecord | null,
  journal: AuditRecoveryJournal,
): PropertyAuditRecord {
  // Later steps replace entries of this map with new timeline objects, so the record passed in
  // stays unchanged and can serve for the comparison at the end.
  const timelines = new Map(Object.entries(record?.properties ?? {}));
  for (const { property, baseline, event } of journal.changes) {
    if (!baseline || !event) continue;
    // Without a timeline, the journal's baseline starts one. An existing timeline keeps its own
    // baseline, and only the values must agree, not the capture times.
    const timeline = timelines.get(property) ?? { baseline, events: [] };
    // Another device may have begun the same history earlier.
    if (!identical(timeline.baseline.value, baseline.value)) {
      invalid(`The immutable audit baseline for ${property} diverged during recovery.`);
    }
    // `holds` is false both for an unknown event and for a known ID with other content, so the two
    // checks inside tell them apart. If the record has e1 with value 4 and the journal e1 with
    // value 3, appending would give two events with one ID; it throws instead.
    if (!holds(timeline, event)) {
      if (timeline.events.some(({ id }) => id === event.id)) {
        invalid(`Audit event ${event.id} has conflicting immutable content.`);
      }
      if (tombstoneOf(timeline, event)) {
        invalid(`Audit tombstone ${event.id} conflicts with immutable recovery evidence.`);
      }
      timelines.set(property, { ...timeline, events: [...timeline.events, event] });
    }
  }
  const grown = { version: 1, noteId: journal.noteId, properties: auditMap(timelines) } as const;
  // Compaction comes before the append-only check, so that an event it drops must have left its
  // exact tombstone. The check also refuses a record that belongs to another note than the
  // journal.
  const recovered = compactPropertyAuditRecord(grown);
  assertAuditRecordAppendOnly(record, recovered);
  return recovered;
}

/**
 * The reader demands exactly these keys, so a field added or removed here makes journals already
 * on disk unreadable under the same version.
 */
const JOURNAL_FIELDS = [
  "version",
  "id",
  "noteId",
  "notePath",
  "createdAt",
  "stage",
  "expectedPropertiesRevision",
  "ledgerBeforeRevision",
  "ledgerAfterRevision",
  "changes",
];
const CHANGE_FIELDS = ["property", "before", "after", "baseline", "event"];
/** Longer than any key that a property can be given. */
const MAX_PROPERTY_LENGTH = 1_024;

function refuse(message: string): never {
  throw new PropertyAuditError("property-audit-journal-invalid", message);
}

/**
 * Looks at own keys only: a property named `constructor` must not find an inherited member.
 */
function timelineOf(record: PropertyAuditRecord | null, property: string): PropertyTimeline | null {
  return record && Object.hasOwn(record.properties, property) ? (record.properties[property] ?? null) : null;
}

function tombstoneOf({ retention }: PropertyTimeline, event: PropertyAuditEvent) {
  const tombstones = retention?.tombstones ?? {};
  return Object.hasOwn(tombstones, event.id) ? tombstones[event.id] : undefined;
}

/**
 * A retained event with the same ID decides alone and must match in full. A tombstone has no value
 * to compare, so there the ID, timestamp and policies have to do.
 */
function holds(timeline: PropertyTimeline, event: PropertyAuditEvent): boolean {
  const retained = timeline.events.find(({ id }) => id === event.id);
  if (retained) return identical(retained, event);
  const tombstone = tombstoneOf(timeline, event);
  return tombstone !== undefined && marks(tombstone, event);
}

/**
 * Equal counts plus every listed field present leave no room for an extra key. This holds only
 * while `fields` has no duplicates.
 */
function hasExactly(value: unknown, fields: readonly string[]): value is PlainObject {
  return (
    isPlainObject(value) &&
    Object.keys(value).length === fields.length &&
    fields.every((field) => Object.hasOwn(value, field))
  );
}

function isPresence(value: unknown): value is PropertyPresence {
  if (!isPlainObject(value)) return false;
  if (value["present"] === false) return Object.keys(value).length === 1;
  return value["present"] === true && hasExactly(value, ["present", "value"]) && isPlainJsonValue(value["value"]);
}

function copyPresence(presence: PropertyPresence): PropertyPresence {
  return Object.freeze(cloneJson(presence));
}

/**
 * Accepts a relative path with forward slashes. `/a`, `a//b` and `a/` each split into an empty
 * segment and fail; dots count only as a whole segment, so `a..b` passes.
 */
function isNotePath(value: unknown): boolean {
  return (
    isBoundedText(value, 4_096) &&
    !value.includes("\\") &&
    value.split("/").every((segment) => segment !== "" && segment !== "." && segment !== "..")
  );
}

function isBoundedText(value: unknown, maxLength: number): value is string {
  return typeof value === "string" && value !== "" && value.length <= maxLength;
}

function isRevision(value: unknown): boolean {
  return value === null || (typeof value === "string" && /^sha256:[0-9a-f]{64}$/.test(value));
}

/**
 * Makes a boolean of a check that reports by throwing. The specific message is lost, which is why
 * the caller refuses with a general one.
 */
function passes(check: () => unknown): boolean {
  try {
    check();
    return true;
  } catch {
    return false;
  }
}

import { canonicalJson } from "../../../shared/json/canonical-json";
import { compareText, isPlainObject } from "../../../shared/json/values";
import { atOnce, inSlices } from "../../../shared/slices";
import { DEFAULT_INK_PEN_WIDTH, INK_LIMITS } from "./constants";
import { InkFormatError } from "./errors";
import { areAcceptedInkPoints } from "./points";
import { readInkJsonInSteps } from "./read-json";
import { findInkAncestor, inkRecord, inkTableIds, inkTableSize } from "./sheet-versions";
import { INK_TABLES, type InkPage, type InkSheet, type InkStroke, type InkTable, type InkTableName } from "./types";
import { validateInkSheet, validateInkSheetInSteps } from "./validate";

interface ParseOptions {
  /** The sheet's own: that of any other note is refused. */
  readonly expectedId?: string;
}

/** Reads the file of a page. */
export function parseInkDocument(bytes: Uint8Array, options?: ParseOptions): InkSheet {
  return atOnce(readSheet(bytes, options));
}

/** As `parseInkDocument`, for a page that may be large. The window goes on meanwhile. */
export function parseInkDocumentInSlices(bytes: Uint8Array, options?: ParseOptions): Promise<InkSheet> {
  return inSlices(readSheet(bytes, options));
}

function* readSheet(bytes: Uint8Array, options?: ParseOptions): Generator<void, InkSheet> {
  return (yield* readOwnFile(bytes, options)) ?? (yield* readAnyFile(bytes, options));
}

/**
 * Reads a file that this application wrote, which the engine does several times faster than a reader that looks at each
 * character. One that is as long as it would be written again holds no member twice and nothing else that the sheet
 * doesn't show. Null for any other, and for one with faults: the strict reader tells which.
 */
function* readOwnFile(bytes: Uint8Array, options?: ParseOptions): Generator<void, InkSheet | null> {
  if (!(bytes instanceof Uint8Array) || bytes.length > INK_LIMITS.bytes) return null;
  try {
    const text = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
    yield;
    const parsed: unknown = JSON.parse(text);
    yield;
    const sheet = yield* validateInkSheetInSteps(parsed, { ...options, isParsed: true });
    yield* measureRecords(sheet);
    return inkEncodedSize(sheet) === bytes.length ? sheet : null;
  } catch {
    return null;
  }
}

function* readAnyFile(bytes: Uint8Array, options?: ParseOptions): Generator<void, InkSheet> {
  const read = yield* readInkJsonInSteps(bytes);
  if (isPlainObject(read)) {
    // No link is written as no table. A file that has an empty one says the same.
    for (const table of ["links", "bookmarks"]) {
      const records = read[table];
      if (isPlainObject(records) && Object.keys(records).length === 0) delete read[table];
    }
  }
  const sheet = yield* validateInkSheetInSteps(read, options);
  yield* measureRecords(sheet);
  return sheet;
}

/** The file of a page: the same bytes for equal sheets on every device, so that their hash is the page's revision. */
export function encodeInkDocument(sheet: InkSheet): Uint8Array<ArrayBuffer> {
  const file = new Uint8Array(inkEncodedSize(sheet));
  for (const _ of writeSheet(sheet, file));
  return file;
}

/** As `encodeInkDocument`, for a page that may be large while somebody writes on it. */
export async function encodeInkDocumentInSlices(sheet: InkSheet): Promise<Uint8Array<ArrayBuffer>> {
  const file = new Uint8Array(inkEncodedSize(sheet));
  await inSlices(writeSheet(sheet, file));
  return file;
}

/** One step for each record. */
function* writeSheet(sheet: InkSheet, file: Uint8Array): Generator<void> {
  let at = 0;
  const write = (bytes: Uint8Array) => {
    file.set(bytes, at);
    at += bytes.length;
  };
  let separator = "{";
  for (const name of Object.keys(sheet).sort(compareText)) {
    write(encodeText(`${separator}"${name}":`));
    separator = ",";
    if (!isTableName(name)) {
      write(encodeText(canonicalJson(sheet[name as keyof InkSheet])));
      continue;
    }
    const table: InkTable<object> = sheet[name]!;
    const ids = inkTableIds(table).toSorted(compareText);
    write(OPENING);
    for (const id of ids) {
      if (id !== ids[0]) write(COMMA);
      write(encodeRecord(id, table[id]!));
      yield;
    }
    write(CLOSING);
  }
  write(CLOSING);
}

const encodeText = (text: string) => new TextEncoder().encode(text);
const [OPENING, COMMA, CLOSING] = [encodeText("{"), encodeText(","), encodeText("}")];

function isTableName(name: string): name is InkTableName {
  return (INK_TABLES as readonly string[]).includes(name);
}

/** Records with their names, each written once: an edited sheet shares all but a few of them. */
const knownRecords = new WeakMap<object, Uint8Array>();

function encodeRecord(id: string, record: object): Uint8Array {
  let bytes = knownRecords.get(record);
  if (!bytes) {
    const text = Object.hasOwn(record, "points") ? writeStroke(record as InkStroke) : canonicalJson(record);
    bytes = encodeText(`${JSON.stringify(id)}:${text}`);
    knownRecords.set(record, bytes);
  }
  return bytes;
}

/** The points, nearly all of a file, are written by the engine in one go. Their name comes last. */
function writeStroke({ points, ...rest }: InkStroke): string {
  return `${canonicalJson(rest).slice(0, -1)},"points":${JSON.stringify(points)}}`;
}

/** Sizes of sheets, tables and records, each measured once: an edited sheet shares all but a few of them. */
const knownSizes = new WeakMap<object, number>();

/** How many bytes `encodeInkDocument` gives. Throws for a sheet that no file may hold. */
export function inkEncodedSize(sheet: InkSheet): number {
  validateInkSheet(sheet);
  let size = knownSizes.get(sheet);
  if (size === undefined) {
    size = membersSize(sheet, (name) => {
      return isTableName(name) ? tableSize(sheet, name) : sizeOf(sheet[name as keyof InkSheet]);
    });
    if (size > INK_LIMITS.bytes) throw new InkFormatError("too-large", "Encoded ink byte limit exceeded");
    knownSizes.set(sheet, size);
  }
  return size;
}

/** How many bytes a page can still take in. */
export function inkRoom(sheet: InkSheet): number {
  return INK_LIMITS.bytes - inkEncodedSize(sheet);
}

/** Measures a sheet that was just read, so that its first edit takes no longer than any other. */
function* measureRecords({ strokes, placements }: InkSheet): Generator<void> {
  for (const id of inkTableIds(strokes)) {
    recordSize(strokes[id]!);
    recordSize(placements[id]!);
    yield;
  }
}

/** Where an earlier version was measured, only what an edit added to a table and took away is looked at. */
function tableSize(sheet: InkSheet, name: InkTableName): number {
  const table: InkTable<object> = sheet[name]!;
  let size = knownSizes.get(table);
  if (size === undefined) {
    const ancestor = findInkAncestor(sheet, ({ [name]: earlier }) => earlier !== undefined && knownSizes.has(earlier));
    size = ancestor
      ? editedSize(table, ancestor.from[name]!, ancestor.touched.get(name) ?? [])
      : membersSize(table, (id) => recordSize(table[id]!));
    knownSizes.set(table, size);
  }
  return size;
}

function editedSize(table: InkTable<object>, before: InkTable<object>, touched: Iterable<string>): number {
  const entrySize = (records: InkTable<object>, id: string) => {
    const record = inkRecord(records, id);
    return record ? textSize(id) + 1 + recordSize(record) : 0;
  };
  const commas = (records: InkTable<object>) => Math.max(0, inkTableSize(records) - 1);
  let size = knownSizes.get(before)! + commas(table) - commas(before);
  for (const id of touched) size += entrySize(table, id) - entrySize(before, id);
  return size;
}

function recordSize(record: object): number {
  let size = knownSizes.get(record);
  if (size === undefined) {
    size = sizeOf(record);
    knownSizes.set(record, size);
  }
  return size;
}

function sizeOf(value: unknown): number {
  if (typeof value === "string") return textSize(value);
  if (typeof value !== "object" || value === null) return JSON.stringify(value).length;
  if (!Array.isArray(value))
    return membersSize(value, (name) => sizeOf((value as Readonly<Record<string, unknown>>)[name]));
  if (areAcceptedInkPoints(value)) return pointsSize(value);
  let size = 2 + Math.max(0, value.length - 1);
  for (const member of value) size += sizeOf(member);
  return size;
}

function membersSize(record: object, sizeOfMember: (name: string) => number): number {
  const names = Object.keys(record);
  let size = 2 + Math.max(0, names.length - 1);
  for (const name of names) size += textSize(name) + 1 + sizeOfMember(name);
  return size;
}

/** A page has a million of these whole numbers, nearly all of them short. To write them for this would take far longer. */
function pointsSize(points: readonly number[]): number {
  let size = points.length + 1;
  for (let index = 0; index < points.length; index++) {
    const value = points[index]!;
    const digits = value < 0 ? -value : value;
    if (value < 0) size += 1;
    if (digits < 10) size += 1;
    else if (digits < 100) size += 2;
    else if (digits < 1000) size += 3;
    else size += String(digits).length;
  }
  return size;
}

function textSize(text: string): number {
  // Nearly every text is an id, a key or a name that is written as it stands.
  return /^[ !#-[\]-~]*$/.test(text) ? text.length + 2 : new TextEncoder().encode(JSON.stringify(text)).length;
}

const DEFAULT_PAGE: InkPage = { width: 1000, lineHeight: 100, marginLeft: 50, marginRight: 50, ruling: "lined" };

/** The page of a new ink note. */
export function createEmptyInkSheet(options: {
  readonly id: string;
  readonly paragraphId: string;
  readonly styleId: string;
  readonly page?: InkPage;
}): InkSheet {
  const { id, paragraphId, styleId, page = DEFAULT_PAGE } = options;
  return validateInkSheet({
    version: 1,
    id,
    page,
    paragraphs: { [paragraphId]: { id: paragraphId, orderKey: "A", indent: 0 } },
    items: {},
    figures: {},
    strokes: {},
    placements: {},
    styles: {
      [styleId]: {
        id: styleId,
        brush: { id: "pen", version: 1, base: "pen" },
        width: DEFAULT_INK_PEN_WIDTH,
        opacity: 1,
        color: { kind: "palette", key: "ink" },
      },
    },
  });
}

/** All lengths of text are in UTF-16 code units. */
export const MAX_RAW_CSV_BYTES = 10_000_000;
export const MAX_DECODED_CODE_UNITS = 5_000_000;
const MAX_CSV_RECORDS = 10_000;
const MAX_CSV_COLUMNS = 256;
const MAX_CSV_FIELD_CODE_UNITS = 65_536;

/** "auto" follows the byte-order mark, and takes UTF-8 without one. */
export type CsvEncoding = "auto" | "utf-8" | "utf-16le" | "utf-16be";

export type CsvDecodeErrorCode =
  "unsupported-encoding" | "raw-size-limit" | "encoding-mismatch" | "malformed-bytes" | "decoded-size-limit";

export class CsvDecodeError extends Error {
  override readonly name = "CsvDecodeError";
  constructor(
    readonly code: CsvDecodeErrorCode,
    message: string,
  ) {
    super(message);
  }
}

export type CsvParseErrorCode =
  | "invalid-delimiter"
  | "field-size-limit"
  | "column-limit"
  | "record-limit"
  | "characters-after-quote"
  | "unexpected-quote"
  | "unterminated-quote";

export class CsvParseError extends Error {
  override readonly name = "CsvParseError";
  /** `record` and `column` count from 1. */
  constructor(
    readonly code: CsvParseErrorCode,
    message: string,
    readonly record: number,
    readonly column: number,
  ) {
    super(message);
  }
}

const MARKS: readonly (readonly [Exclude<CsvEncoding, "auto">, readonly number[]])[] = [
  ["utf-8", [0xef, 0xbb, 0xbf]],
  ["utf-16le", [0xff, 0xfe]],
  ["utf-16be", [0xfe, 0xff]],
];

/** Marks of UTF-32 and UTF-7. The first would pass for one of UTF-16. */
const REFUSED_MARKS: readonly (readonly number[])[] = [
  [0xff, 0xfe, 0x00, 0x00],
  [0x00, 0x00, 0xfe, 0xff],
  ...[0x38, 0x39, 0x2b, 0x2f].map((last) => [0x2b, 0x2f, 0x76, last]),
];

const beginsWith = (bytes: Uint8Array, mark: readonly number[]) => mark.every((byte, index) => bytes[index] === byte);

/** The encoding that the bytes themselves name. */
export function csvByteOrderMark(bytes: Uint8Array): { encoding: Exclude<CsvEncoding, "auto">; length: number } | null {
  const found = MARKS.find(([, mark]) => beginsWith(bytes, mark));
  return found ? { encoding: found[0], length: found[1].length } : null;
}

export interface CsvDecodeBounds {
  readonly maxRawBytes?: number | undefined;
  readonly maxDecodedCodeUnits?: number | undefined;
}

/** The text of a file, without its byte-order mark. Anything malformed is an error, never a replacement sign. */
export function decodeCsvBytes(bytes: Uint8Array, encoding: CsvEncoding, bounds: CsvDecodeBounds = {}): string {
  const { maxRawBytes = MAX_RAW_CSV_BYTES, maxDecodedCodeUnits = MAX_DECODED_CODE_UNITS } = bounds;
  if (!(bytes instanceof Uint8Array) || !isBound(maxRawBytes) || !isBound(maxDecodedCodeUnits))
    throw new TypeError("CSV decoding bounds are invalid.");
  if (!["auto", "utf-8", "utf-16le", "utf-16be"].includes(encoding))
    throw new CsvDecodeError("unsupported-encoding", "The configured CSV encoding is unsupported.");
  if (bytes.length > maxRawBytes)
    throw new CsvDecodeError("raw-size-limit", "The selected CSV exceeds the raw-byte limit.");
  if (REFUSED_MARKS.some((mark) => beginsWith(bytes, mark)))
    throw new CsvDecodeError("unsupported-encoding", "The CSV uses an unsupported byte-order mark.");
  const mark = csvByteOrderMark(bytes);
  const used = encoding === "auto" ? (mark?.encoding ?? "utf-8") : encoding;
  if (mark && mark.encoding !== used)
    throw new CsvDecodeError("encoding-mismatch", `The CSV byte-order mark does not match ${used}.`);
  let text: string;
  try {
    text = new TextDecoder(used, { fatal: true, ignoreBOM: true }).decode(mark ? bytes.subarray(mark.length) : bytes);
  } catch {
    throw new CsvDecodeError("malformed-bytes", `The CSV contains malformed ${used} bytes.`);
  }
  if (text.length > maxDecodedCodeUnits)
    throw new CsvDecodeError("decoded-size-limit", "The decoded CSV exceeds the UTF-16 code-unit limit.");
  return text;
}

export interface CsvParseOptions {
  /** One character that is neither a quote nor a line break. */
  readonly delimiter: string;
  readonly maxRecords?: number | undefined;
  readonly maxColumns?: number | undefined;
  readonly maxFieldCodeUnits?: number | undefined;
}

export type CsvRecord = readonly string[];

export interface CsvPrefixResult {
  readonly records: readonly CsvRecord[];
  readonly truncatedRecords: boolean;
  readonly truncatedColumns: boolean;
  readonly truncatedFields: boolean;
}

/** Every record of the text. What exceeds a bound is an error, so that no import takes half a file for the whole. */
export function parseCsv(text: string, options: CsvParseOptions): readonly CsvRecord[] {
  return scan(text, options, false).records;
}

/**
 * The beginning of the text, for looking at: what exceeds a bound is cut, and the result says so. A quote sign that
 * stands where none belongs, as in 5" pipe, is part of its field.
 */
export function parseCsvPrefix(text: string, options: CsvParseOptions): CsvPrefixResult {
  return scan(text, options, true);
}

const QUOTE = 34;
const LF = 10;
const CR = 13;

function scan(text: string, options: CsvParseOptions, isPrefix: boolean): CsvPrefixResult {
  if (typeof text !== "string") throw new TypeError("CSV input must be text.");
  const { delimiter } = options;
  if (typeof delimiter !== "string" || delimiter.length !== 1 || /["\r\n]/.test(delimiter))
    throw new CsvParseError("invalid-delimiter", "The CSV delimiter must be one non-quote character.", 1, 1);
  const {
    maxRecords = MAX_CSV_RECORDS,
    maxColumns = MAX_CSV_COLUMNS,
    maxFieldCodeUnits = MAX_CSV_FIELD_CODE_UNITS,
  } = options;
  if (![maxRecords, maxColumns, maxFieldCodeUnits].every(isBound))
    throw new TypeError("CSV parser bounds are invalid.");

  const separator = delimiter.charCodeAt(0);
  const end = text.length;
  const records: CsvRecord[] = [];
  const truncated = { records: false, columns: false, fields: false };
  // Most records are as wide as the one before. Arrays that grow keep the garbage collector busy for many times as long
  // as the parsing takes.
  let width = 0;
  let record: string[] = [];
  let columns = 0;
  let at = 0;
  // Where the next of each sign stands. Searched again only once it is passed, so the text is gone through once.
  const next = { separator: -1, lf: -1, cr: -1, quote: -1 };
  const find = (sign: string) => {
    const found = text.indexOf(sign, at);
    return found < 0 ? end : found;
  };

  const fail = (code: CsvParseErrorCode, message: string): never => {
    throw new CsvParseError(code, message, records.length + 1, columns + 1);
  };
  /** Refuses a field that is too long, or cuts it. Comes before any other error further on in the field. */
  const bounded = (field: string): string => {
    if (field.length <= maxFieldCodeUnits) return field;
    if (!isPrefix) fail("field-size-limit", "A CSV field exceeds the code-unit limit.");
    truncated.fields = true;
    return field.slice(0, maxFieldCodeUnits);
  };

  /** Reads from behind the opening quote to behind the closing one. */
  const quotedField = (): string => {
    const from = at;
    let hasDoubled = false;
    let quote = text.indexOf('"', at);
    while (quote >= 0 && text.charCodeAt(quote + 1) === QUOTE) {
      hasDoubled = true;
      quote = text.indexOf('"', quote + 2);
    }
    at = quote < 0 ? end : quote + 1;
    const raw = text.slice(from, quote < 0 ? end : quote);
    const field = bounded(hasDoubled ? raw.replaceAll('""', '"') : raw);
    if (quote < 0) fail("unterminated-quote", "The CSV ends inside a quoted field.");
    if (at < end) {
      const code = text.charCodeAt(at);
      if (code !== separator && code !== LF && code !== CR) {
        if (isPrefix) return bounded(field + plainField());
        fail("characters-after-quote", "Unexpected characters follow a closing CSV quote.");
      }
    }
    return field;
  };

  const plainField = (): string => {
    if (next.separator < at) next.separator = find(delimiter);
    if (next.lf < at) next.lf = find("\n");
    if (next.cr < at) next.cr = find("\r");
    if (next.quote < at) next.quote = find('"');
    const from = at;
    at = Math.min(next.separator, next.lf, next.cr);
    if (next.quote < at && !isPrefix) {
      bounded(text.slice(from, next.quote));
      fail("unexpected-quote", "A CSV quote must begin an empty field.");
    }
    return bounded(text.slice(from, at));
  };

  while (at < end) {
    if (isPrefix && records.length === maxRecords) {
      truncated.records = true;
      break;
    }
    record = new Array<string>(width);
    columns = 0;
    for (;;) {
      const isQuoted = text.charCodeAt(at) === QUOTE;
      if (isQuoted) at++;
      const field = isQuoted ? quotedField() : plainField();
      if (columns < maxColumns) record[columns++] = field;
      else if (isPrefix) truncated.columns = true;
      else fail("column-limit", "A CSV record exceeds the column limit.");
      if (at >= end || text.charCodeAt(at) !== separator) break;
      at++;
    }
    if (records.length === maxRecords) fail("record-limit", "The CSV exceeds the record limit.");
    record.length = columns;
    width = columns;
    records.push(Object.freeze(record));
    // What ended the record is a line break or the end of the text.
    at += text.charCodeAt(at) === CR && text.charCodeAt(at + 1) === LF ? 2 : 1;
  }
  return Object.freeze({
    records: Object.freeze(records),
    truncatedRecords: truncated.records,
    truncatedColumns: truncated.columns,
    truncatedFields: truncated.fields,
  });
}

const isBound = (value: number) => Number.isSafeInteger(value) && value >= 1;

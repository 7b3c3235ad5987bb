/*
 * Turns the bytes of a CSV file into a bounded table for display, together with how it was read
 * and what was left out. The bytes are decoded first, then the delimiter is settled from the
 * options, the file name or the text, and then the beginning is parsed within the limits.
 * Detection counts candidate signs line by line and prefers the one whose count stays the same.
 * Bad content raises a CsvGridError, whereas limits above the caps raise a TypeError. Nothing is
 * shared between calls.
 */
import {
  CsvDecodeError,
  type CsvDecodeErrorCode,
  type CsvEncoding,
  CsvParseError,
  type CsvPrefixResult,
  type CsvRecord,
  csvByteOrderMark,
  decodeCsvBytes,
  MAX_DECODED_CODE_UNITS,
  MAX_RAW_CSV_BYTES,
  parseCsvPrefix,
} from "./csv";

export interface CsvGridLimits {
  readonly maxRows: number;
  readonly maxColumns: number;
  readonly maxCellCodeUnits: number;
  readonly maxSourceCodeUnits: number;
}

/** What a preview shows of a CSV file. */
export const CSV_GRID_LIMITS: CsvGridLimits = Object.freeze({
  maxRows: 5000,
  maxColumns: 64,
  maxCellCodeUnits: 2000,
  maxSourceCodeUnits: 200_000,
});

/**
 * Gives decoding and parsing errors one type, so that a caller can go by the code alone.
 */
export class CsvGridError extends Error {
  override readonly name = "CsvGridError";
  constructor(
    readonly code: CsvDecodeErrorCode | "malformed-csv",
    message: string,
    /** The beginning of the text, where there is one. */
    readonly source: string | null = null,
  ) {
    super(message);
  }
}

/** Spreadsheet programs still write tables in the second, which no import takes for granted. */
export type CsvGridEncoding = Exclude<CsvEncoding, "auto"> | "windows-1252";

export interface CsvGridOptions {
  readonly fileName: string;
  /** "auto" by default. */
  readonly delimiter?: string | undefined;
  /** "auto" takes Windows-1252 for a text that can't be UTF-8. */
  readonly encoding?: CsvGridEncoding | "auto" | undefined;
  /**
   * May lower the cap of the decoder but not raise it.
   */
  readonly maxRawBytes?: number | undefined;
  readonly limits?: Partial<CsvGridLimits> | undefined;
}

/** The beginning of a CSV file as a table, with how it was read and what was cut. */
export interface CsvGridResult {
  readonly rows: readonly CsvRecord[];
  readonly columnCount: number;
  readonly delimiter: string;
  readonly delimiterSource: "chosen" | "extension" | "detected" | "default";
  readonly encoding: CsvGridEncoding;
  readonly byteOrderMark: boolean;
  readonly truncatedRows: boolean;
  readonly truncatedColumns: boolean;
  readonly truncatedCells: boolean;
  readonly source: string;
  readonly sourceTruncated: boolean;
}

export function readCsvGrid(bytes: Uint8Array, options: CsvGridOptions): CsvGridResult {
  // The limits are checked before any byte is decoded, so a wrong option fails the same way for
  // every file.
  const limits = lowered(options.limits);
  if ((options.maxRawBytes ?? 0) > MAX_RAW_CSV_BYTES)
    throw new TypeError("CSV raw-byte limits can only lower the documented cap.");
  const { text, encoding } = decode(bytes, options);
  const mark = csvByteOrderMark(bytes);
  // Cut before parsing, so that a parsing error can carry the text along.
  const source = text.slice(0, limits.maxSourceCodeUnits);
  const [delimiter, delimiterSource] = delimiterOf(text, options);
  const parsed = parse(text, delimiter, limits, source);
  return Object.freeze({
    rows: parsed.records,
    columnCount: parsed.records.reduce((widest, { length }) => Math.max(widest, length), 0),
    delimiter,
    delimiterSource,
    encoding,
    byteOrderMark: mark !== null,
    truncatedRows: parsed.truncatedRecords,
    truncatedColumns: parsed.truncatedColumns,
    truncatedCells: parsed.truncatedFields,
    source,
    sourceTruncated: text.length > source.length,
  });
}

/**
 * Each limit must be a known name with a whole number from 1 up to its cap: 5000 rows pass, 0 and
 * 5001 don't. A limit given as undefined is refused too; in the spread below it would replace the
 * default.
 */
function lowered(limits: Partial<CsvGridLimits> = {}): CsvGridLimits {
  const isLower = ([name, value]: [string, unknown]) =>
    Object.hasOwn(CSV_GRID_LIMITS, name) &&
    Number.isSafeInteger(value) &&
    Number(value) >= 1 &&
    Number(value) <= CSV_GRID_LIMITS[name as keyof CsvGridLimits];
  if (!Object.entries(limits).every(isLower))
    throw new TypeError("CSV grid limits can only lower the documented caps.");
  return { ...CSV_GRID_LIMITS, ...limits };
}

function decode(
  bytes: Uint8Array,
  { encoding = "auto", maxRawBytes }: CsvGridOptions,
): { readonly text: string; readonly encoding: CsvGridEncoding } {
  const mark = csvByteOrderMark(bytes);
  try {
    if (encoding !== "windows-1252") {
      const text = decodeCsvBytes(bytes, encoding, { maxRawBytes });
      // With "auto", the byte order mark names the encoding; without one, a text that could be
      // decoded was UTF-8.
      return { text, encoding: encoding === "auto" ? (mark?.encoding ?? "utf-8") : encoding };
    }
  } catch (error) {
    if (!(error instanceof CsvDecodeError)) throw error;
    // Windows-1252 gives a character for any byte, so it would turn even binary data into text. It
    // is therefore tried only when the caller left the encoding open, the bytes are malformed, no
    // mark promises another encoding and there is no zero byte.
    const isOldText = encoding === "auto" && error.code === "malformed-bytes" && !mark && !bytes.includes(0);
    if (!isOldText) throw new CsvGridError(error.code, error.message);
  }
  // Reached for Windows-1252 only, whether chosen or fallen back to. That text doesn't come from
  // decodeCsvBytes, so both size limits are applied here.
  if (bytes.length > (maxRawBytes ?? MAX_RAW_CSV_BYTES))
    throw new CsvGridError("raw-size-limit", "The selected CSV exceeds the raw-byte limit.");
  // Each byte becomes one code unit in this encoding, so the length is known before decoding.
  if (bytes.length > MAX_DECODED_CODE_UNITS)
    throw new CsvGridError("decoded-size-limit", "The decoded CSV exceeds the UTF-16 code-unit limit.");
  return { text: new TextDecoder("windows-1252").decode(bytes), encoding: "windows-1252" };
}

function parse(text: string, delimiter: string, limits: CsvGridLimits, source: string): CsvPrefixResult {
  try {
    return parseCsvPrefix(text, {
      delimiter,
      maxRecords: limits.maxRows,
      maxColumns: limits.maxColumns,
      maxFieldCodeUnits: limits.maxCellCodeUnits,
    });
  } catch (error) {
    throw error instanceof CsvParseError ? new CsvGridError("malformed-csv", error.message, source) : error;
  }
}

/**
 * A chosen delimiter beats the file name, and the file name beats the text: "a.tsv" is split at
 * tabs even if it is full of commas.
 */
function delimiterOf(text: string, { delimiter, fileName }: CsvGridOptions) {
  if (delimiter !== undefined && delimiter !== "auto") return [delimiter, "chosen"] as const;
  if (/\.tsv$/i.test(fileName)) return ["\t", "extension"] as const;
  const detected = detectCsvDelimiter(text);
  return detected ? ([detected, "detected"] as const) : ([",", "default"] as const);
}

/** The delimiters that are looked for; the first wins where several fit equally well. */
const CANDIDATES = [",", ";", "\t", "|"] as const;
/**
 * Bounds the work on big files, also where a single line runs on without end.
 */
const DETECTION_CODE_UNITS = 65_536;
const DETECTION_LINES = 25;

/**
 * The sign that stands equally often on most of the first lines, outside quotes. Commas that all stand between digits
 * may be decimal ones, and give way to any other sign that does so.
 */
export function detectCsvDelimiter(text: string): string | null {
  const { lines, hasDecimalCommas } = countCandidates(text.slice(0, DETECTION_CODE_UNITS));
  let best: { delimiter: string; first: number; consistency: number } | null = null;
  CANDIDATES.forEach((delimiter, index) => {
    // Lines without the sign don't count against it, so a title line above the table does no harm.
    // The first count that remains is the measure for the others.
    const counts = lines.map((line) => line[index] ?? 0).filter((count) => count > 0);
    const first = counts[0];
    if (first === undefined) return;
    const consistency = counts.filter((count) => count === first).length;
    // Settles a tie. In "1,5;2,5" over two such lines, comma and semicolon are both steady on two
    // lines; the comma stands twice and the semicolon once, yet the semicolon wins because the
    // commas may be decimal ones.
    const isOften = first > (best?.first ?? 0) || (best?.delimiter === "," && hasDecimalCommas);
    // Steadiness goes before number: a sign with the same count on three lines beats one that is
    // frequent on a single line.
    const isBetter = !best || consistency > best.consistency || (consistency === best.consistency && isOften);
    if (isBetter) best = { delimiter, first, consistency };
  });
  return (best as { delimiter: string } | null)?.delimiter ?? null;
}

/** How often each candidate stands on each of the first lines, and whether all commas there stand between digits. */
function countCandidates(text: string): { readonly lines: number[][]; readonly hasDecimalCommas: boolean } {
  let line = CANDIDATES.map(() => 0);
  const lines = [line];
  let isQuoted = false;
  let hasDecimalCommas = true;
  // Stops once a line beyond the 25th is begun; that line holds only zeros, which the caller
  // filters out.
  for (let at = 0; at < text.length && lines.length <= DETECTION_LINES; at++) {
    const sign = text[at] as string;
    // A doubled quote sign within quotes is text, so both signs are passed over and the field
    // stays open.
    if (isQuoted && sign === '"' && text[at + 1] === '"') {
      at++;
      continue;
    }
    // One within a field stands for itself, as in 5" pipe.
    if (sign === '"') isQuoted = !isQuoted && /[,;\t|\r\n]/.test(text[at - 1] ?? "\n");
    // Line breaks are skipped here as well, so a quoted field of several lines doesn't split its
    // record.
    if (isQuoted) continue;
    if (sign === "\n" || sign === "\r") {
      // "\r\n" is one break; a lone "\r" counts as one too.
      if (sign === "\r" && text[at + 1] === "\n") at++;
      line = CANDIDATES.map(() => 0);
      lines.push(line);
      continue;
    }
    const index = (CANDIDATES as readonly string[]).indexOf(sign);
    if (index >= 0) line[index] = (line[index] ?? 0) + 1;
    // One comma without a digit on either side makes this false for good. It stays true for a text
    // without commas, which has no effect, as it is asked only when the comma leads.
    if (sign === ",") hasDecimalCommas &&= /^\d,\d/.test(text.slice(Math.max(0, at - 1), at + 2));
  }
  return { lines, hasDecimalCommas };
}

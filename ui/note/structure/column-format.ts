/** The fixed forms in which column regions are written into notes. */

const COLUMNS_FORMAT_VERSION = 1;
export const MIN_COLUMNS = 2;
export const MAX_COLUMNS = 4;

/** Widths in pixels. */
export const DEFAULT_MINIMUM_COLUMN_WIDTH = 240;
export const SMALLEST_MINIMUM_COLUMN_WIDTH = 80;
export const LARGEST_MINIMUM_COLUMN_WIDTH = 1200;
/** The maximum width in "auto" mode where the region names none. */
export const AUTO_WIDTH_FLOOR = 640;
/**
 * Also leaves room for the fallback in regionFaults: the largest minimum is 1200, so a maximum
 * derived from it stays within this limit.
 */
export const MAXIMUM_AUTO_WIDTH_LIMIT = 2400;
export const DEFAULT_BORDER_WIDTH = 1;
const MAX_BORDER_WIDTH = 16;
/** Largest relative width of a column. */
const MAX_COLUMN_WEIGHT = 10_000;

/**
 * The START pattern spells out the same three words and readStart casts its match to this type. A
 * mode added here alone could be written but not read back.
 */
export type ColumnsLayoutMode = "equal" | "auto" | "manual";

export interface ColumnAppearance {
  /** "#" with six lower-case hexadecimal digits, or null. */
  readonly borderColor: string | null;
  /**
   * Null means that the marker names neither a width nor a colour. With a colour alone readColumn
   * fills in DEFAULT_BORDER_WIDTH, and a written 0 stays 0.
   */
  readonly borderWidth: number | null;
  readonly backgroundColor: string | null;
}

export interface StartMarker {
  readonly kind: "start";
  readonly id: string;
  /** Null where the marker leaves it out. */
  readonly minimumColumnWidth: number | null;
  readonly maximumAutoWidth: number | null;
  readonly layoutMode: ColumnsLayoutMode | null;
  /**
   * Not nullable like its neighbours: readStart puts 1, the whole available width, where the
   * marker names no fill.
   */
  readonly manualFill: number;
}

export interface ColumnStartMarker extends ColumnAppearance {
  readonly kind: "column";
  readonly id: string;
  readonly width: number;
  /** The width as written, and where it stands in the line. */
  readonly widthText: string;
  /**
   * Counted from the start of the line, so the parser adds the line's own offset to get the range
   * of the width in the body.
   */
  readonly widthOffset: number;
}

export interface EndMarker {
  readonly kind: "end";
  readonly id: string;
}

export type ColumnMarkerContent = StartMarker | ColumnStartMarker | EndMarker;

const ID = "[A-Za-z0-9_-]{1,64}";
/**
 * Takes a sign and a fraction but no exponent. A negative width such as -1 therefore still makes a
 * readable marker, and is turned down later by the range checks with a code of its own instead of
 * as malformed.
 */
const NUMBER = "-?\\d+(?:\\.\\d+)?";
/**
 * Any number of digits matches here; normalizeColumnColour decides that only three or six will do.
 */
const COLOUR = "#[0-9A-Fa-f]+";

const ID_PATTERN = new RegExp(`^${ID}$`);
/**
 * Optional fields must come in this order with single spaces between them, so writeStartMarker has
 * to append them in the same order. The version is part of the pattern: a line with v=2 is no
 * start marker and ends up reported as malformed.
 */
const START = new RegExp(
  `^<!-- quimbel:columns-start v=${COLUMNS_FORMAT_VERSION} id=(${ID})(?: min=(${NUMBER}))?(?: max=(${NUMBER}))?` +
    `(?: mode=(equal|auto|manual))?(?: fill=(${NUMBER}))? -->$`,
);
const COLUMN = new RegExp(
  `^<!-- quimbel:column id=(${ID}) width=(${NUMBER})(?: border=(${COLOUR}))?(?: border-width=(${NUMBER}))?` +
    `(?: background=(${COLOUR}))? -->$`,
);
const END = new RegExp(`^<!-- quimbel:columns-end id=(${ID}) -->$`);

/** Reads a marker that fills the whole line; null for every other line. */
export function readColumnMarker(line: string): ColumnMarkerContent | null {
  if (!resemblesColumnMarker(line)) return null;
  return readStart(line) ?? readColumn(line) ?? readEnd(line);
}

/** Whether a line holds what looks like a marker, well formed or not. */
export function resemblesColumnMarker(line: string): boolean {
  // The parser also runs this over a whole body to skip the search for markers, so each form that
  // the three patterns accept must contain one of these two pieces. A new kind of marker needs its
  // piece added here, or notes that hold only that kind are passed over.
  return line.includes("quimbel:columns-") || line.includes("quimbel:column ");
}

function readStart(line: string): StartMarker | null {
  const match = START.exec(line);
  if (!match) return null;
  const [, id = "", min, max, mode, fill] = match;
  return {
    kind: "start",
    id,
    minimumColumnWidth: numberOrNull(min),
    maximumAutoWidth: numberOrNull(max),
    layoutMode: (mode as ColumnsLayoutMode | undefined) ?? null,
    manualFill: numberOrNull(fill) ?? 1,
  };
}

function readColumn(line: string): ColumnStartMarker | null {
  const match = COLUMN.exec(line);
  if (!match) return null;
  const [, id = "", widthText = "", border, borderWidth, background] = match;
  // The pattern lets through colours like #12, for which normalizeColumnColour throws. The catch
  // turns that into null, so one bad colour leads to a diagnostic for its line and does not stop
  // the parse of the note.
  try {
    const borderColor = normalizeColumnColour(border);
    // The first "width=" in the line is the right one, because the pattern puts border-width after
    // it and an id can't hold an equals sign.
    return {
      kind: "column",
      id,
      width: Number(widthText),
      widthText,
      widthOffset: line.indexOf("width=") + "width=".length,
      borderColor,
      borderWidth: numberOrNull(borderWidth) ?? (borderColor ? DEFAULT_BORDER_WIDTH : null),
      backgroundColor: normalizeColumnColour(background),
    };
  } catch {
    return null;
  }
}

function readEnd(line: string): EndMarker | null {
  const id = END.exec(line)?.[1];
  return id === undefined ? null : { kind: "end", id };
}

function numberOrNull(text: string | undefined): number | null {
  return text === undefined ? null : Number(text);
}

export interface StartMarkerFields {
  readonly id: string;
  readonly minimumColumnWidth: number;
  readonly maximumAutoWidth?: number;
  readonly layoutMode?: ColumnsLayoutMode;
  readonly manualFill?: number;
}

/**
 * Rounds the numbers but checks neither them nor the id, so callers test them first with
 * isColumnsId and the range functions below. Fields left undefined are not written: id r with a
 * minimum of 200 and mode auto gives "id=r min=200 mode=auto" and no max or fill.
 */
export function writeStartMarker(fields: StartMarkerFields): string {
  const { id, minimumColumnWidth: min, maximumAutoWidth: max, layoutMode: mode, manualFill: fill } = fields;
  let text = `<!-- quimbel:columns-start v=${COLUMNS_FORMAT_VERSION} id=${id} min=${writeDecimal(min)}`;
  if (max !== undefined) text += ` max=${writeDecimal(max)}`;
  if (mode !== undefined) text += ` mode=${mode}`;
  if (fill !== undefined) text += ` fill=${writeDecimal(fill)}`;
  return `${text} -->`;
}

/** The line that opens a column. Throws for colours and border widths that can't be stored. */
export function writeColumnMarker(id: string, width: number, appearance: Partial<ColumnAppearance> = {}): string {
  // A colour without a width is stored without border-width; readColumn supplies the default when
  // the line is read again.
  const border = normalizeColumnColour(appearance.borderColor);
  const borderWidth = normalizeBorderWidth(appearance.borderWidth);
  const background = normalizeColumnColour(appearance.backgroundColor);
  let text = `<!-- quimbel:column id=${id} width=${writeDecimal(width)}`;
  if (border !== null) text += ` border=${border}`;
  if (borderWidth !== null) text += ` border-width=${writeDecimal(borderWidth)}`;
  if (background !== null) text += ` background=${background}`;
  return `${text} -->`;
}

export function writeEndMarker(id: string): string {
  return `<!-- quimbel:columns-end id=${id} -->`;
}

/** Lower-case, six digits; null for no colour. */
export function normalizeColumnColour(colour: string | null | undefined): string | null {
  const text = String(colour ?? "")
    .trim()
    .toLowerCase();
  if (text === "") return null;
  if (/^#[0-9a-f]{6}$/.test(text)) return text;
  // The "#" is outside the character class and stays single while each digit is doubled: #abc
  // becomes #aabbcc.
  if (/^#[0-9a-f]{3}$/.test(text)) return text.replace(/[0-9a-f]/g, "$&$&");
  throw new TypeError("Column colours must be six-digit hexadecimal values.");
}

export function normalizeBorderWidth(width: number | null | undefined): number | null {
  if (width === null || width === undefined) return null;
  if (!isBorderWidth(width)) throw new TypeError(`Column borders are up to ${MAX_BORDER_WIDTH} pixels wide.`);
  return toSixPlaces(width);
}

export function isBorderWidth(width: number): boolean {
  return Number.isFinite(width) && width >= 0 && width <= MAX_BORDER_WIDTH;
}

export function isColumnWidth(width: number): boolean {
  // The lower bound is tested after rounding, since 0.0000004 is above zero but would be stored as
  // 0. NaN fails the first comparison and Infinity the second.
  return typeof width === "number" && toSixPlaces(width) > 0 && width <= MAX_COLUMN_WEIGHT;
}

export function isMinimumColumnWidth(width: number): boolean {
  return Number.isInteger(width) && width >= SMALLEST_MINIMUM_COLUMN_WIDTH && width <= LARGEST_MINIMUM_COLUMN_WIDTH;
}

export function isMaximumAutoWidth(width: number, minimumColumnWidth: number): boolean {
  // The lower bound moves with the region's own minimum: with a minimum of 700, a maximum of 640
  // is refused.
  return Number.isInteger(width) && width >= minimumColumnWidth && width <= MAXIMUM_AUTO_WIDTH_LIMIT;
}

export function isManualFill(fill: number): boolean {
  return Number.isFinite(fill) && fill > 0 && fill <= 1;
}

/** The precision in which widths and fills are stored. */
export function toSixPlaces(value: number): number {
  return Math.round(value * 1e6) / 1e6;
}

function writeDecimal(value: number): string {
  // Rounding comes first so that String never falls into exponent form for small values: the least
  // one above zero is 0.000001, printed just so, while 0.0000001 would come out as 1e-7, which
  // NUMBER does not match.
  return String(toSixPlaces(value));
}

export function isColumnsId(id: string): boolean {
  // Uses the same ID fragment as the marker patterns, so an id accepted here can be read back from
  // a marker.
  return ID_PATTERN.test(id);
}

/**
 * Exactly 64 characters, all allowed by ID. The mask in generateColumnsId relies on that count:
 * with fewer, some bytes would find no character.
 */
const ID_ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

/** A new id of twelve characters. */
export function generateColumnsId(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(12));
  // The mask keeps the low six bits, 0 to 63. As 256 is a multiple of 64, each character is
  // equally likely; byte 200 gives 200 & 63 = 8, the letter I.
  return Array.from(bytes, (byte) => ID_ALPHABET[byte & 63]).join("");
}

/*
 * Builds checks for ink records out of small predicates and offers them as a table by kind of
 * record, with one more function for the page. Predicates on single values answer with false,
 * while those made by recordOf and oneOf throw, so a nested record reports its own failure before
 * the field that holds it can be named. The flag isParsed is handed down through nested records to
 * inkRecordKeys. Each record is looked at alone: an id that points to another record is tested for
 * its form, not for whether that record exists.
 */
import { isPlainObject } from "../../../shared/json/values";
import { inkRecordKeys, isInkIdentity } from "./check-record";
import { INK_LIMITS, RESERVED_INK_KEYS } from "./constants";
import { InkFormatError } from "./errors";
import { isOrderKey } from "./order-keys";
import { acceptInkPoints } from "./points";
import type { InkChannels, InkTableName } from "./types";

type Fields = Readonly<Record<string, unknown>>;
/** `isParsed`: the engine has made the value of JSON, so that nothing but plain members can be there. */
type Check = (value: unknown, isParsed: boolean) => boolean;

/**
 * Checks a record for its fields and those for their values. What isn't sound throws. Made once for each kind of record:
 * a page has tens of thousands.
 */
function recordOf(required: Readonly<Record<string, Check>>, optional: Readonly<Record<string, Check>> = {}): Check {
  // A Map answers undefined for a name such as "toString", where a plain object would answer with
  // an inherited function.
  const checks = new Map(Object.entries({ ...required, ...optional }));
  const needed = Object.keys(required).length;
  return (value, isParsed) => {
    const names = inkRecordKeys(value, isParsed);
    let found = 0;
    for (const name of names) {
      const check = checks.get(name);
      if (!check) throw incomplete();
      if (!check((value as Fields)[name], isParsed)) throw invalid(`Invalid ink field "${name}"`);
      if (!Object.hasOwn(optional, name)) found += 1;
    }
    // Unknown names have thrown by now, so equal counts mean that no required field is missing.
    // With start and end required, a record with start alone finds 1 of 2 and throws. Optional
    // fields are checked but not counted, so they can't stand in for a required one.
    if (found !== needed) throw incomplete();
    return true;
  };
}

function is(...values: readonly unknown[]): Check {
  return (value) => values.includes(value);
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}

/** Twice from one end of the longest page to the other, so that no difference of two positions is refused. */
const MAX_OFFSET = 4 * INK_LIMITS.coordinate;

function isOffset(value: unknown): value is number {
  // NaN fails here, since comparisons with it are false; the same holds for isLength.
  return typeof value === "number" && Math.abs(value) <= MAX_OFFSET;
}

function isLength(value: unknown): value is number {
  return typeof value === "number" && value >= 0 && value <= INK_LIMITS.coordinate;
}

function isPositive(value: unknown): value is number {
  return isLength(value) && value > 0;
}

function isCount(value: unknown): boolean {
  return Number.isSafeInteger(value) && isLength(value);
}

const hasEnds = recordOf({ start: isOffset, end: isOffset });

function isBox(value: unknown, isParsed: boolean): boolean {
  // Throws rather than returning false, so the result needn't be read and both ends are numbers
  // below.
  hasEnds(value, isParsed);
  const { start, end } = value as { readonly start: number; readonly end: number };
  // The start may be negative or equal to the end, but the end must be above zero: -5 to 3 passes,
  // -5 to 0 doesn't.
  return end > 0 && start <= end;
}

function isColorText(value: unknown): boolean {
  return isText(value) && value !== "" && value.length <= INK_LIMITS.colorLength && /^[\w#(),.%/ -]+$/.test(value);
}

const isPaletteColor = recordOf({ kind: is("palette"), key: isColorText });
const isCustomColor = recordOf({ kind: is("custom"), value: isColorText });

/**
 * Ids must ascend strictly by code units, which leaves no duplicates and one form for each set of
 * ids: "a", "b" passes, while "a", "a" and "b", "a" fail. Members are tested from the front, so
 * the left side of each comparison has passed isInkIdentity already.
 */
function isIdentityList(value: unknown): boolean {
  return (
    Array.isArray(value) &&
    value.length > 0 &&
    value.length <= INK_LIMITS.strokes &&
    value.every((id, index) => isInkIdentity(id) && (index === 0 || value[index - 1] < id))
  );
}

/** Checks a record by the kind that it names. */
function oneOf(kinds: Readonly<Record<string, Check>>, unknown: string): Check {
  return (value, isParsed) => {
    const kind = isPlainObject(value) ? value["kind"] : null;
    // Object.hasOwn keeps a kind such as "constructor" from finding an inherited member of the
    // table.
    if (!isText(kind) || !Object.hasOwn(kinds, kind)) throw invalid(unknown);
    // The variant gets the whole record, kind included, because recordOf refuses fields that it
    // doesn't know. There a plain isText is enough for kind, as this choice has settled its value.
    return kinds[kind]!(value, isParsed);
  };
}

const isLinkTarget = oneOf(
  {
    url: recordOf({
      kind: isText,
      // No full check: a page must stay readable when the rules for addresses change.
      url: (url) =>
        isText(url) && url.length <= INK_LIMITS.urlLength && /^https?:\/\/[^\s\u0000-\u001f\u007f]+$/.test(url),
    }),
    note: recordOf({ kind: isText, id: isInkIdentity }, { bookmarkId: isInkIdentity }),
    bookmark: recordOf({ kind: isText, id: isInkIdentity }),
  },
  "Unknown kind of ink link",
);

const isAnchor = oneOf(
  {
    sheet: recordOf({ kind: isText, x: isOffset, y: isOffset }),
    flow: recordOf({
      kind: isText,
      target: recordOf({ kind: is("item", "paragraph"), id: isInkIdentity }),
      dx: isOffset,
      dy: isOffset,
    }),
  },
  "Unknown kind of ink anchor",
);

/** How deep the members of a capture may nest, well within the depth of a file. */
const MAX_CARRIED_DEPTH = 4;

/** Whether the reader of files would accept a value that is only carried along. */
function isCarried(value: unknown, isParsed: boolean, depth = 0): boolean {
  if (typeof value === "string") return value.length <= INK_LIMITS.urlLength;
  if (value === null || typeof value === "boolean" || Number.isFinite(value)) return true;
  // The capture itself is at depth 0, so objects and arrays pass down to depth 4 and fail at depth
  // 5, where a short string would still pass. Undefined and NaN end here as well, since they
  // aren't objects.
  if (typeof value !== "object" || depth > MAX_CARRIED_DEPTH) return false;
  if (Array.isArray(value)) return value.every((member) => isCarried(member, isParsed, depth + 1));
  for (const name of inkRecordKeys(value, isParsed)) {
    if (RESERVED_INK_KEYS.has(name) || name.length > INK_LIMITS.urlLength) return false;
    if (!isCarried((value as Fields)[name], isParsed, depth + 1)) return false;
  }
  return true;
}

function isCapture(value: unknown, isParsed: boolean): boolean {
  return (
    isPlainObject(value) &&
    isInkIdentity(value["sessionId"]) &&
    isInkIdentity(value["gestureId"]) &&
    isCarried(value, isParsed)
  );
}

/**
 * For points this settles no more than that they are an array; their contents are left to the
 * strokes check below.
 */
const isStroke = recordOf({ id: isInkIdentity, channels: isText, points: Array.isArray, capture: isCapture });

const place = { id: isInkIdentity, kind: isText, paragraphId: isInkIdentity, orderKey: isOrderKey };

/** What each record must be by itself. What isn't sound throws. */
export const INK_RECORD_CHECKS: Readonly<Record<InkTableName, (record: unknown, isParsed: boolean) => void>> = {
  paragraphs: recordOf({ id: isInkIdentity, orderKey: isOrderKey, indent: isLength }, { hang: isPositive }),
  items: oneOf(
    {
      word: recordOf(
        { ...place, gapBefore: isLength, box: isBox, baselineOffset: isOffset },
        { grouping: is("locked") },
      ),
      space: recordOf({ ...place, gapBefore: isLength, width: isPositive }),
      rowBreak: recordOf(
        { ...place, blankRowsAfter: isCount, indent: isLength },
        { hang: isPositive, inferred: is(true), wrap: isOffset },
      ),
    },
    "Unknown kind of ink item",
  ),
  figures: recordOf({ id: isInkIdentity, orderKey: isOrderKey, anchor: isAnchor }),
  strokes(record, isParsed) {
    // Must run first: it throws unless points is an array and channels a text, which the cast
    // relies on. The result of acceptInkPoints isn't used, so it can refuse points only by
    // throwing.
    isStroke(record, isParsed);
    const { points, channels } = record as { readonly points: number[]; readonly channels: InkChannels };
    acceptInkPoints(points, channels);
  },
  placements: recordOf(
    {
      id: isInkIdentity,
      orderKey: isOrderKey,
      styleId: isInkIdentity,
      owner: recordOf({ kind: is("word", "figure"), id: isInkIdentity }),
      tool: is("pen", "highlighter"),
      translation: recordOf({ x: isOffset, y: isOffset }),
    },
    { classification: (value) => isText(value) && value.length <= INK_LIMITS.idLength },
  ),
  styles: recordOf({
    id: isInkIdentity,
    brush: recordOf({ id: isInkIdentity, version: isCount, base: is("pen", "highlighter") }),
    width: isPositive,
    // isLength has refused negative numbers and NaN, so what passes lies from 0 to 1.
    opacity: (value) => isLength(value) && value <= 1,
    color: oneOf({ palette: isPaletteColor, custom: isCustomColor }, "Unknown kind of ink colour"),
  }),
  links: recordOf({ id: isInkIdentity, strokeIds: isIdentityList, target: isLinkTarget }),
  bookmarks: recordOf({
    id: isInkIdentity,
    name: (name) => isText(name) && name !== "" && name.length <= INK_LIMITS.bookmarkNameLength && name.trim() === name,
    orderKey: isOrderKey,
    strokeIds: isIdentityList,
  }),
};

const isPage = recordOf({
  width: isPositive,
  lineHeight: isPositive,
  marginLeft: isLength,
  marginRight: isLength,
  ruling: is("lined", "grid", "blank"),
});

export function checkInkPage(value: unknown): void {
  isPage(value, false);
  const { marginLeft, marginRight, width } = value as Readonly<Record<string, number>>;
  // Margins that add up to the full width are refused too: with a width of 100, 60 and 40 throw,
  // while 60 and 39 leave 1.
  if (marginLeft! + marginRight! >= width!) throw invalid("The margins of the ink page leave no room");
}

function incomplete(): InkFormatError {
  return invalid("Unexpected or missing ink fields");
}

function invalid(message: string): InkFormatError {
  return new InkFormatError("invalid-model", message);
}

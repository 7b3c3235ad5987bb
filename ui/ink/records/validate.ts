/*
 * Checks that a value is a complete ink sheet, and throws at the first rule it breaks. A sheet
 * derived from an accepted one takes a short way that looks at the touched records only; anything
 * else, or an edit that could leave a reference dangling, takes the full way through page, tables
 * and references. Both use the same field checks for records and the same reference checks between
 * them. Accepted sheets and records are remembered weakly by identity, so later sheets that share
 * them cost little, which holds only as long as nobody changes them.
 */
import { isPlainObject } from "../../../shared/json/values";
import { checkInkRecord, isInkIdentity } from "./check-record";
import { INK_LIMITS } from "./constants";
import { InkFormatError } from "./errors";
import { isOrderKey } from "./order-keys";
import { acceptInkPoints } from "./points";
import { inkOriginOf, inkTableIds } from "./sheet-versions";
import {
  INK_TABLES,
  type InkChannels,
  type InkFigure,
  type InkItem,
  type InkPlacement,
  type InkSheet,
  type InkTableName,
} from "./types";

type Fields = Readonly<Record<string, unknown>>;
/**
 * Answers false for a wrong value, though some checks of nested records throw an error of their
 * own instead.
 */
type Check = (value: unknown) => boolean;

/** Sheets never change once they passed, so each is checked once, and so is each record that a new sheet shares. */
const acceptedSheets = new WeakSet<object>();
/**
 * Remembers for which table a record passed, because passing as one kind says nothing about
 * another.
 */
const acceptedRecords = new WeakMap<object, InkTableName>();

/** Checks a sheet against every rule of the format and gives the same object back. It must not change from then on. */
export function validateInkSheet(sheet: unknown, { expectedId }: { readonly expectedId?: string } = {}): InkSheet {
  if (typeof sheet !== "object" || sheet === null || !acceptedSheets.has(sheet)) {
    // False means that the short way doesn't apply, not that the sheet is wrong; a broken rule
    // throws in either way, and then the sheet isn't remembered.
    if (!checkEdit(sheet)) checkSheet(sheet);
    acceptedSheets.add(sheet as object);
  }
  const accepted = sheet as InkSheet;
  // Compared at every call, also for a remembered sheet, since the expected id can differ between
  // callers.
  if (expectedId !== undefined && accepted.id !== expectedId) throw invalid("The ink sheet belongs to another note");
  return accepted;
}

/** Whether a record passed as part of a sheet. It never changes from then on, so what is computed of it may be kept. */
export function isAcceptedInkRecord(record: object): boolean {
  return acceptedRecords.has(record);
}

/**
 * Checks only the records that an edit added or changed. Answers false, without having looked at everything, for
 * edits after which others might name something that is gone.
 */
function checkEdit(value: unknown): boolean {
  const sheet = value as InkSheet;
  const origin = typeof value === "object" && value !== null ? inkOriginOf(sheet) : null;
  // The short way builds on its predecessor having passed; without that, the untouched records
  // would be unproven.
  if (!origin || !acceptedSheets.has(origin.from)) return false;
  const { from, touched } = origin;
  const added: InkTableName[] = [];
  for (const [table, ids] of touched) {
    if (table === "page") {
      if (sheet.page !== from.page) checkPage(sheet.page);
      continue;
    }
    // That a stroke belongs to one link only can't be judged from a single record, so these tables
    // need the full check.
    if (table === "links" || table === "bookmarks") return false;
    const [records, old] = [sheet[table], from[table]];
    for (const id of ids) {
      const [record, before] = [records[id], old[id]];
      if (record === before) continue;
      // A removed record, or one that no longer fits those who name it, could break records that
      // this edit didn't touch.
      if (!record || (before && !keepsReferences(table, before, record))) return false;
      if (!before) added.push(table);
    }
  }
  // Only tables that gained a record can have grown past their limit, and the set counts each of
  // them once.
  for (const table of new Set(added)) {
    if (inkTableIds(sheet[table]!).length > INK_LIMITS[table]) {
      throw new InkFormatError("too-large", `Ink ${table} limit exceeded`);
    }
  }
  // Starts only when no table has asked for the full check, so that this work isn't done twice.
  for (const [table, ids] of touched) if (table !== "page") for (const id of ids) checkTouched(sheet, from, table, id);
  return true;
}

/** Whether those who named the old record may name the new one. */
function keepsReferences(table: InkTableName, before: object, after: object): boolean {
  // Strokes belong to words, so a word that became a space would leave them without a fitting
  // owner. Paragraphs, placements and figures are named by id alone; a changed stroke or style
  // gets the full check, as a style's brush must still suit its placements.
  if (table === "items") return (before as Fields)["kind"] === (after as Fields)["kind"];
  return table === "paragraphs" || table === "placements" || table === "figures";
}

function checkTouched(sheet: InkSheet, from: InkSheet, table: InkTableName, id: string): void {
  const record = sheet[table]![id];
  if (record === from[table]![id]) return;
  if (!isInkIdentity(id) || !isPlainObject(record) || (record as Fields)["id"] !== id) {
    throw invalid("Mismatched or duplicate ink identity");
  }
  // Ids are unique across the tables, except that a placement carries the id of its stroke. A new
  // word with the id of an existing stroke is refused here.
  const others = table === "placements" ? [] : INK_TABLES.filter((name) => name !== table && name !== "placements");
  if (others.some((name) => Object.hasOwn(sheet[name] ?? {}, id))) {
    throw invalid("Mismatched or duplicate ink identity");
  }
  // A record that passed before, in whatever sheet, skips its own check. What it names is checked
  // below all the same, because that depends on this sheet.
  if (acceptedRecords.get(record) !== table) {
    CHECKS[table](record);
    acceptedRecords.set(record, table);
  }
  if (table === "items") checkItem(sheet, sheet.items[id]!);
  else if (table === "figures") checkFigure(sheet, sheet.figures[id]!);
  else if (table === "placements") checkPlacement(sheet, sheet.placements[id]!);
  else if (table === "strokes" && !Object.hasOwn(sheet.placements, id)) {
    // A placement is looked for only when the stroke is new or changed; removing a placement
    // already leads to the full check.
    throw invalid("Every ink stroke needs one placement");
  }
}

function checkSheet(sheet: unknown): void {
  const fields = checkInkRecord(sheet) as Fields;
  const optional = ["links", "bookmarks"].filter((table) => Object.hasOwn(fields, table));
  // The first six names of the table list are required, so links and bookmarks have to stay behind
  // them in that list.
  checkInkRecord(sheet, ["version", "id", "page", ...INK_TABLES.slice(0, 6), ...optional]);
  if (fields["version"] !== 1) throw invalid("Unknown version of the ink sheet");
  if (!isInkIdentity(fields["id"])) throw invalid("Invalid ink identity");
  checkPage(fields["page"]);
  // One set for all tables, so that an id used in two of them is noticed.
  const identities = new Set<string>();
  for (const table of INK_TABLES) if (Object.hasOwn(fields, table)) readInkTable(fields[table], table, identities);
  // Comes last because it reads the tables as typed records, which holds only once each has passed
  // by itself.
  checkReferences(fields as unknown as InkSheet);
}

function readInkTable(value: unknown, table: InkTableName, identities: Set<string>): void {
  if (!isPlainObject(value)) checkInkRecord(value);
  const records = value as Fields;
  const keys = Object.keys(records);
  if (keys.length > INK_LIMITS[table]) throw new InkFormatError("too-large", `Ink ${table} limit exceeded`);
  // Paragraphs need at least one record, while a sheet without links or bookmarks leaves out the
  // table altogether.
  if (keys.length === 0 && (table === "paragraphs" || table === "links" || table === "bookmarks")) {
    throw invalid(`Ink ${table} must not be empty`);
  }
  // A placement is known by its stroke, so it shares that one's identity.
  const known = table === "placements" ? new Set<string>() : identities;
  const size = known.size;
  let hasNewRecord = false;
  for (const key of keys) {
    const record = records[key];
    const isAccepted = typeof record === "object" && record !== null && acceptedRecords.get(record) === table;
    if (!isAccepted) hasNewRecord = true;
    // An accepted record has a valid id already, so comparing it with the key is enough to prove
    // the key too.
    if (!(isAccepted || (isInkIdentity(key) && isPlainObject(record))) || (record as Fields)["id"] !== key) {
      throw invalid("Mismatched or duplicate ink identity");
    }
    known.add(key);
  }
  // With 3 ids known and a table of 2, the set must reach 5. If it stops at 4, one id was there
  // before.
  if (known.size !== size + keys.length) throw invalid("Mismatched or duplicate ink identity");
  // A table made up of accepted records needs nothing more, which keeps repeated full checks
  // cheap.
  if (!hasNewRecord) return;
  checkInkRecord(value);
  for (const record of Object.values(records) as Fields[]) {
    if (acceptedRecords.get(record) === table) continue;
    CHECKS[table](record);
    acceptedRecords.set(record, table);
  }
}

/** What each record must be by itself. */
const CHECKS: Readonly<Record<InkTableName, (record: Fields) => void>> = {
  paragraphs(record) {
    checkFields(record, { id: isInkIdentity, orderKey: isOrderKey, indent: isLength }, { hang: isPositive });
  },
  items(record) {
    const place = { id: isInkIdentity, kind: isText, paragraphId: isInkIdentity, orderKey: isOrderKey };
    // The kind decides which other fields may be there, so a width on a word is refused as
    // unexpected.
    if (record["kind"] === "word") {
      const grouping = is("locked");
      checkFields(record, { ...place, gapBefore: isLength, box: isBox, baselineOffset: isOffset }, { grouping });
    } else if (record["kind"] === "space") {
      checkFields(record, { ...place, gapBefore: isLength, width: isPositive });
    } else if (record["kind"] === "rowBreak") {
      const blankRowsAfter = (rows: unknown) => Number.isInteger(rows) && isLength(rows);
      // Inferred is either true or absent; an explicit false is refused, which leaves one way to
      // write it.
      const optional = { hang: isPositive, inferred: is(true), wrap: isOffset };
      checkFields(record, { ...place, blankRowsAfter, indent: isLength }, optional);
    } else throw invalid("Unknown kind of ink item");
  },
  figures(record) {
    // The anchor must be known as a plain object before its own fields are read below.
    checkFields(record, { id: isInkIdentity, orderKey: isOrderKey, anchor: isPlainObject });
    const anchor = record["anchor"] as Fields;
    if (anchor["kind"] === "sheet") checkFields(anchor, { kind: isText, x: isOffset, y: isOffset });
    else {
      checkFields(anchor, { kind: is("flow"), target: isPlainObject, dx: isOffset, dy: isOffset });
      checkFields(anchor["target"] as Fields, { kind: is("item", "paragraph"), id: isInkIdentity });
    }
  },
  strokes(record) {
    checkFields(record, { id: isInkIdentity, channels: isText, points: Array.isArray, capture: isPlainObject });
    acceptInkPoints(record["points"] as number[], record["channels"] as InkChannels);
    // A capture may have members that are unknown here. Only its two ids are required, and the
    // rest just has to be of a kind that can be carried along.
    const capture = checkInkRecord(record["capture"]) as Fields;
    if (!isInkIdentity(capture["sessionId"]) || !isInkIdentity(capture["gestureId"]) || !isCarried(capture, 0)) {
      throw invalid("Invalid capture of an ink stroke");
    }
  },
  placements(record) {
    const optional = { classification: (value: unknown) => isText(value) && value.length <= INK_LIMITS.idLength };
    const owner = isPlainObject;
    const translation = isPlainObject;
    const tool = is("pen", "highlighter");
    const ids = { id: isInkIdentity, orderKey: isOrderKey, styleId: isInkIdentity };
    checkFields(record, { ...ids, owner, tool, translation }, optional);
    checkFields(record["owner"] as Fields, { kind: is("word", "figure"), id: isInkIdentity });
    checkFields(record["translation"] as Fields, { x: isOffset, y: isOffset });
  },
  styles(record) {
    const opacity = (value: unknown) => isLength(value) && value <= 1;
    checkFields(record, { id: isInkIdentity, brush: isPlainObject, width: isPositive, opacity, color: isPlainObject });
    const version = (value: unknown) => Number.isSafeInteger(value) && isLength(value);
    checkFields(record["brush"] as Fields, { id: isInkIdentity, version, base: is("pen", "highlighter") });
    const color = record["color"] as Fields;
    // A palette color is stored under "key" and a custom one under "value". An unknown kind is
    // asked for "value" as well and fails at its kind.
    checkFields(color, { kind: is("palette", "custom"), [color["kind"] === "palette" ? "key" : "value"]: isColorText });
  },
  links(record) {
    checkFields(record, { id: isInkIdentity, strokeIds: isIdentityList, target: isLinkTarget });
  },
  bookmarks(record) {
    // Spaces at either end are refused rather than trimmed, so " a" doesn't pass.
    const name = (value: unknown) =>
      isText(value) && value !== "" && value.length <= INK_LIMITS.bookmarkNameLength && value.trim() === value;
    checkFields(record, { id: isInkIdentity, name, orderKey: isOrderKey, strokeIds: isIdentityList });
  },
};

function checkPage(value: unknown): void {
  const page = checkInkRecord(value) as Fields;
  const ruling = is("lined", "grid", "blank");
  const sizes = { width: isPositive, lineHeight: isPositive, marginLeft: isLength, marginRight: isLength };
  checkFields(page, { ...sizes, ruling });
  // Margins of 5 and 5 on a width of 10 are refused, because nothing would be left to write on.
  if ((page["marginLeft"] as number) + (page["marginRight"] as number) >= (page["width"] as number)) {
    throw invalid("The margins of the ink page leave no room");
  }
}

/** Whatever a record names must be there: those who read the sheet don't look again. */
function checkReferences(sheet: InkSheet): void {
  const { items, figures, strokes, placements } = sheet;
  for (const item of Object.values(items)) checkItem(sheet, item);
  for (const figure of Object.values(figures)) checkFigure(sheet, figure);
  const placed = Object.values(placements);
  // Equal counts are half of the proof. As each placement must also name an existing stroke under
  // its own distinct id, no stroke can be left without one.
  if (placed.length !== Object.keys(strokes).length) throw invalid("Every ink stroke needs one placement");
  for (const placement of placed) checkPlacement(sheet, placement);
  const linked = new Set<string>();
  const marked = Object.values(sheet.bookmarks ?? {}).flatMap(({ strokeIds }) => strokeIds);
  for (const id of Object.values(sheet.links ?? {}).flatMap(({ strokeIds }) => strokeIds)) {
    // Two links can't share a stroke, while bookmarks may overlap each other and links.
    if (linked.has(id)) throw invalid("An ink stroke belongs to two links");
    linked.add(id);
  }
  for (const id of [...linked, ...marked]) {
    if (!Object.hasOwn(strokes, id)) throw invalid("An ink link or bookmark names a missing stroke");
  }
}

function checkItem({ paragraphs }: InkSheet, item: InkItem): void {
  if (!Object.hasOwn(paragraphs, item.paragraphId)) throw invalid("An ink item has no paragraph");
}

function checkFigure({ items, paragraphs }: InkSheet, { anchor }: InkFigure): void {
  // A drawing fixed to the sheet names no other record, so there is nothing to look up.
  if (anchor.kind === "sheet") return;
  if (!Object.hasOwn(anchor.target.kind === "item" ? items : paragraphs, anchor.target.id)) {
    throw invalid("An ink drawing is tied to something missing");
  }
}

function checkPlacement({ items, figures, strokes, styles }: InkSheet, placement: InkPlacement): void {
  const { id, owner, styleId, tool } = placement;
  if (!Object.hasOwn(strokes, id)) throw invalid("Every ink stroke needs one placement");
  // Only words and figures own strokes; an owner that exists but is a space or a row break is
  // refused.
  const isOwned =
    owner.kind === "figure"
      ? Object.hasOwn(figures, owner.id)
      : Object.hasOwn(items, owner.id) && items[owner.id]!.kind === "word";
  if (!isOwned) throw invalid("An ink stroke has no owner");
  // The placement repeats the base of its style's brush, and the two have to agree.
  if (!Object.hasOwn(styles, styleId) || styles[styleId]!.brush.base !== tool) {
    throw invalid("An ink stroke has no style of its tool");
  }
}

/** Makes no lists: a page has tens of thousands of records. */
function checkFields(record: Fields, required: Record<string, Check>, optional: Record<string, Check> = {}): void {
  const names = Object.keys(checkInkRecord(record));
  // Counts instead of comparing lists. With 3 required fields and 1 optional, a record of 4 names
  // must reach 3 and then 4; an unknown fifth name leaves 4 against 5. A field mustn't stand in
  // both lists, or it would count twice.
  let known = 0;
  for (const field in required) if (Object.hasOwn(record, field)) known += 1;
  const isWhole = known === Object.keys(required).length;
  for (const field in optional) if (Object.hasOwn(record, field)) known += 1;
  if (!isWhole || known !== names.length) {
    throw new InkFormatError("invalid-model", "Unexpected or missing ink fields");
  }
  // Runs only after the names are settled, so each one is sure to have a check in one of the two
  // lists.
  for (const field of names) {
    const check = Object.hasOwn(required, field) ? required[field]! : optional[field]!;
    if (!check(record[field])) throw invalid(`Invalid ink field "${field}"`);
  }
}

function is(...values: readonly unknown[]): Check {
  return (value) => values.includes(value);
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}

/** Twice from one end of the longest page to the other, so that no difference of two positions is refused. */
const MAX_OFFSET = 4 * INK_LIMITS.coordinate;

/**
 * NaN and infinities fail the comparison, so they need no test of their own.
 */
function isOffset(value: unknown): value is number {
  return typeof value === "number" && Math.abs(value) <= MAX_OFFSET;
}

function isLength(value: unknown): value is number {
  return typeof value === "number" && value >= 0 && value <= INK_LIMITS.coordinate;
}

function isPositive(value: unknown): value is number {
  return isLength(value) && value > 0;
}

function isBox(value: unknown): boolean {
  const { start, end } = checkInkRecord(value, ["start", "end"]) as Fields;
  // A box may begin left of its origin but must end right of it: -0.3 to 1.2 passes, -1 to 0
  // doesn't.
  return isOffset(start) && isOffset(end) && end > 0 && start <= end;
}

function isColorText(value: unknown): boolean {
  return isText(value) && value !== "" && value.length <= INK_LIMITS.colorLength && /^[\w#(),.%/ -]+$/.test(value);
}

/**
 * The ids must rise strictly, which rules out duplicates by comparing neighbours alone: "a", "b"
 * passes, while "b", "a" and "a", "a" don't.
 */
function isIdentityList(value: unknown): boolean {
  return (
    Array.isArray(value) &&
    value.length > 0 &&
    value.length <= INK_LIMITS.strokes &&
    value.every((id, index) => isInkIdentity(id) && (index === 0 || value[index - 1] < id))
  );
}

function isLinkTarget(value: unknown): boolean {
  const target = checkInkRecord(value) as Fields;
  if (target["kind"] === "url") {
    checkFields(target, {
      kind: isText,
      // No full check: a page must stay readable when the rules for addresses change.
      url: (url) =>
        isText(url) && url.length <= INK_LIMITS.urlLength && /^https?:\/\/[^\s\u0000-\u001f\u007f]+$/.test(url),
    });
  } else if (target["kind"] === "note") {
    checkFields(target, { kind: isText, id: isInkIdentity }, { bookmarkId: isInkIdentity });
  } else checkFields(target, { kind: is("bookmark"), id: isInkIdentity });
  // Reached only if the fields passed, since a wrong target throws before.
  return true;
}

/** How deep the members of a capture may nest, well within the depth of a file. */
const MAX_CARRIED_DEPTH = 4;

/** Whether the reader of files would accept a value that is only carried along. */
function isCarried(value: unknown, depth: number): boolean {
  if (typeof value === "string") return value.length <= INK_LIMITS.urlLength;
  // NaN and infinities aren't finite, so they fall through to the next line and are refused there
  // as non-objects.
  if (value === null || typeof value === "boolean" || Number.isFinite(value)) return true;
  // The capture itself is at depth 0, so an object at depth 4 is the last that passes. Plain
  // values inside it still do, because they are accepted before the depth is looked at.
  if (typeof value !== "object" || depth > MAX_CARRIED_DEPTH) return false;
  const members: unknown[] = Array.isArray(value) ? value : Object.values(checkInkRecord(value));
  const names = Array.isArray(value) ? [] : Object.keys(value);
  // Member names are held to the same length limit as strings.
  return names.every((name) => isCarried(name, depth)) && members.every((member) => isCarried(member, depth + 1));
}

function invalid(message: string): InkFormatError {
  return new InkFormatError("invalid-model", message);
}

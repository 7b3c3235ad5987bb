/*
 * Decides whether a value is a sound ink sheet and throws when it isn't. Sheets that passed are
 * remembered by identity in a set that both entry points share, so asking again costs only the
 * comparison of the note's id. A sheet edited from a remembered one is checked by its touched
 * records where that is enough. Otherwise its tables are walked in order, and the references
 * between records are followed last. One entry point runs this work through at once, the other
 * hands its steps to the caller.
 */
import { isPlainObject } from "../../../shared/json/values";
import { atOnce } from "../../../shared/slices";
import { checkInkRecord, inkRecordKeys, isInkIdentity } from "./check-record";
import { INK_LIMITS } from "./constants";
import { InkFormatError } from "./errors";
import { checkInkPage, INK_RECORD_CHECKS } from "./record-checks";
import { inkOriginOf, inkTableSize } from "./sheet-versions";
import { INK_TABLES, type InkFigure, type InkItem, type InkPlacement, type InkSheet, type InkTableName } from "./types";

type Fields = Readonly<Record<string, unknown>>;

/** Sheets never change once they passed, so each is checked once. */
const acceptedSheets = new WeakSet<object>();

interface SheetOptions {
  /**
   * Compared on each call, even for a remembered sheet, because having passed says nothing about
   * which note the caller wants.
   */
  readonly expectedId?: string;
  /** The engine has just made it of JSON: it has nothing but plain members. */
  readonly isParsed?: boolean;
}

/** Checks a sheet against every rule of the format and gives the same object back. It must not change from then on. */
export function validateInkSheet(sheet: unknown, options: SheetOptions = {}): InkSheet {
  return isAcceptedSheet(sheet) ? ofNote(sheet, options) : atOnce(validateInkSheetInSteps(sheet, options));
}

/** As `validateInkSheet`, in steps for sheets that may be large. */
export function* validateInkSheetInSteps(sheet: unknown, options: SheetOptions = {}): Generator<void, InkSheet> {
  if (!isAcceptedSheet(sheet)) {
    if (!checkEdit(sheet)) yield* checkSheet(sheet, options.isParsed ?? false);
    // Reached only if nothing threw. It comes before the id is compared, so a sound sheet of
    // another note is refused by `ofNote` but still counts as checked.
    acceptedSheets.add(sheet as object);
  }
  return ofNote(sheet as InkSheet, options);
}

function isAcceptedSheet(sheet: unknown): sheet is InkSheet {
  return typeof sheet === "object" && sheet !== null && acceptedSheets.has(sheet);
}

function ofNote(sheet: InkSheet, { expectedId }: SheetOptions): InkSheet {
  if (expectedId !== undefined && sheet.id !== expectedId) throw invalid("The ink sheet belongs to another note");
  return sheet;
}

/**
 * Checks only the records that an edit added or changed. Answers false, without having looked at everything, for
 * edits after which others might name something that is gone.
 */
function checkEdit(value: unknown): boolean {
  const sheet = value as InkSheet;
  const origin = typeof value === "object" && value !== null ? inkOriginOf(sheet) : null;
  // What an edit left alone is known to be sound only if the sheet it came from passed itself.
  if (!origin || !acceptedSheets.has(origin.from)) return false;
  const { from, touched } = origin;
  const added: InkTableName[] = [];
  for (const [table, ids] of touched) {
    if (table === "page") {
      if (sheet.page !== from.page) checkInkPage(sheet.page);
      continue;
    }
    // One changed link can clash with an untouched one over a stroke, which a look at single
    // records wouldn't show.
    if (table === "links" || table === "bookmarks") return false;
    const [records, old] = [sheet[table], from[table]];
    for (const id of ids) {
      const [record, before] = [records[id], old[id]];
      if (record === before) continue;
      // An untouched record may still name one that was removed, and removing the last paragraph
      // would leave the table empty. Both need the full check.
      if (!record || (before && !keepsReferences(table, before, record))) return false;
      if (!before) added.push(table);
    }
  }
  for (const table of new Set(added)) {
    if (inkTableSize(sheet[table]!) > INK_LIMITS[table]) {
      throw new InkFormatError("too-large", `Ink ${table} limit exceeded`);
    }
  }
  // Runs after the loop above has finished, so records are looked into only once no table calls
  // for the full check.
  for (const [table, ids] of touched) if (table !== "page") for (const id of ids) checkTouched(sheet, from, table, id);
  return true;
}

/** Whether those who named the old record may name the new one. */
function keepsReferences(table: InkTableName, before: object, after: object): boolean {
  // A word that became a space under the same id would leave its strokes without an owner.
  // Replaced styles fall through to false as well: a new brush base may no longer match the tool
  // of placements that use it.
  if (table === "items") return (before as Fields)["kind"] === (after as Fields)["kind"];
  return table === "paragraphs" || table === "placements" || table === "figures";
}

function checkTouched(sheet: InkSheet, from: InkSheet, table: InkTableName, id: string): void {
  const record = sheet[table]![id];
  if (record === from[table]![id]) return;
  if (!isInkIdentity(id) || !isPlainObject(record) || (record as Fields)["id"] !== id) {
    throw invalid("Mismatched or duplicate ink identity");
  }
  // A placement shares the id of its stroke, so placements neither look for clashes nor count as
  // one. A new item "a" does clash with a stroke "a".
  const others = table === "placements" ? [] : INK_TABLES.filter((name) => name !== table && name !== "placements");
  if (others.some((name) => Object.hasOwn(sheet[name] ?? {}, id))) {
    throw invalid("Mismatched or duplicate ink identity");
  }
  INK_RECORD_CHECKS[table](record, false);
  if (table === "items") checkItem(sheet, sheet.items[id]!);
  else if (table === "figures") checkFigure(sheet, sheet.figures[id]!);
  else if (table === "placements") checkPlacement(sheet, sheet.placements[id]!);
  else if (table === "strokes" && !Object.hasOwn(sheet.placements, id)) {
    throw invalid("Every ink stroke needs one placement");
  }
}

function* checkSheet(sheet: unknown, isParsed: boolean): Generator<void> {
  const fields = checkInkRecord(sheet) as Fields;
  const optional = ["links", "bookmarks"].filter((table) => Object.hasOwn(fields, table));
  // The first six tables are required and the last two optional, so this slice depends on the
  // order of `INK_TABLES`.
  checkInkRecord(sheet, ["version", "id", "page", ...INK_TABLES.slice(0, 6), ...optional]);
  if (fields["version"] !== 1) throw invalid("Unknown version of the ink sheet");
  if (!isInkIdentity(fields["id"])) throw invalid("Invalid ink identity");
  checkInkPage(fields["page"]);
  // Even when `checkEdit` gave up, records shared with an accepted origin needn't have their
  // contents checked again.
  const from = inkOriginOf(sheet as InkSheet)?.from;
  const known = from && acceptedSheets.has(from) ? from : null;
  const identities = new Set<string>();
  for (const table of INK_TABLES) {
    if (!Object.hasOwn(fields, table)) continue;
    const records = readTable(fields[table], table, isParsed);
    // A placement is known by its stroke, so it shares that one's identity.
    yield* checkTable(records, table, table === "placements" ? new Set() : identities, known?.[table] ?? {}, isParsed);
  }
  // Must follow the tables: the reference checks read members such as `anchor.kind` without
  // testing them first.
  yield* checkReferences(fields as unknown as InkSheet);
}

function readTable(value: unknown, table: InkTableName, isParsed: boolean): Fields {
  const size = inkRecordKeys(value, isParsed).length;
  if (size > INK_LIMITS[table]) throw new InkFormatError("too-large", `Ink ${table} limit exceeded`);
  if (size === 0 && (table === "paragraphs" || table === "links" || table === "bookmarks")) {
    throw invalid(`Ink ${table} must not be empty`);
  }
  return value as Fields;
}

/** `known` are the records of a sheet that passed: those need no other look. */
function* checkTable(
  records: Fields,
  table: InkTableName,
  identities: Set<string>,
  known: Fields,
  isParsed: boolean,
): Generator<void> {
  const check = INK_RECORD_CHECKS[table];
  for (const key of Object.keys(records)) {
    const record = records[key];
    if (record !== known[key]) {
      if (!isInkIdentity(key)) throw invalid("Mismatched or duplicate ink identity");
      check(record, isParsed);
      yield;
    }
    // Runs for known records too, since a record that is sound in itself may share its id with a
    // new one in another table.
    if ((record as Fields)["id"] !== key || identities.has(key)) throw invalid("Mismatched or duplicate ink identity");
    identities.add(key);
  }
}

/** Whatever a record names must be there: those who read the sheet don't look again. */
function* checkReferences(sheet: InkSheet): Generator<void> {
  const { items, figures, strokes, placements } = sheet;
  for (const item of Object.values(items)) checkItem(sheet, item);
  for (const figure of Object.values(figures)) checkFigure(sheet, figure);
  const placed = Object.values(placements);
  // Equal counts, together with the check that each placement has a stroke of its id, prove a
  // one-to-one match. Strokes a and b with placement a fail here (1 against 2); with placements a
  // and c the counts agree, but c fails below for want of a stroke.
  if (placed.length !== Object.keys(strokes).length) throw invalid("Every ink stroke needs one placement");
  for (const placement of placed) {
    checkPlacement(sheet, placement);
    yield;
  }
  const linked = new Set<string>();
  const marked = Object.values(sheet.bookmarks ?? {}).flatMap(({ strokeIds }) => strokeIds);
  // Only links exclude each other. A bookmark may mark a stroke that a link or another bookmark
  // holds.
  for (const id of Object.values(sheet.links ?? {}).flatMap(({ strokeIds }) => strokeIds)) {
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
  if (anchor.kind === "sheet") return;
  if (!Object.hasOwn(anchor.target.kind === "item" ? items : paragraphs, anchor.target.id)) {
    throw invalid("An ink drawing is tied to something missing");
  }
}

function checkPlacement({ items, figures, strokes, styles }: InkSheet, placement: InkPlacement): void {
  const { id, owner, styleId, tool } = placement;
  if (!Object.hasOwn(strokes, id)) throw invalid("Every ink stroke needs one placement");
  // The table of items also holds spaces and row breaks, so being there isn't enough to own a
  // stroke.
  const isOwned =
    owner.kind === "figure"
      ? Object.hasOwn(figures, owner.id)
      : Object.hasOwn(items, owner.id) && items[owner.id]!.kind === "word";
  if (!isOwned) throw invalid("An ink stroke has no owner");
  if (!Object.hasOwn(styles, styleId) || styles[styleId]!.brush.base !== tool) {
    throw invalid("An ink stroke has no style of its tool");
  }
}

function invalid(message: string): InkFormatError {
  return new InkFormatError("invalid-model", message);
}

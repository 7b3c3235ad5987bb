/*
 * Merges by records in stages. Both versions are first expressed as edits of the base; then their
 * changes are put together, checked for links and races, and only after that are new texts set
 * apart and erasures joined. A stage that has gathered conflicts ends the attempt, so later ones
 * work on what earlier ones let through. There may be two attempts, one with the erasures taken
 * apart and one without.
 */
import { compareText } from "../../../shared/json/values";
import { InkFormatError } from "../../records/ink/errors";
import { inkEncodedSize } from "../../records/ink/ink-document";
import { findInkAncestor, type InkTouchedRecords, inkRecord, inkTableIds } from "../../records/ink/sheet-versions";
import { INK_TABLES, type InkSheet, type InkTableName } from "../../records/ink/types";
import { validateInkSheet } from "../../records/ink/validate";
import { createInkWorkingCopy, type InkWorkingCopy } from "../changes/working-copy";
import { walkInkFlow } from "../layout/flow";
import { InkConflictCollector, type InkMergeResult } from "./conflicts";
import { joinErasures, type SeparatedItems, separateErasures } from "./erasures";
import { separateInsertions } from "./insertions";
import { buildInkMergeGraph, detectCoordinateFrameRaces, detectDependencyRaces, detectRekeyRaces } from "./races";
import { sameInk } from "./same-ink";

/**
 * Joins two versions of a page that grew apart. Edits that can't be joined without guessing give the reasons instead.
 */
export function mergeInkSheets(base: InkSheet | null, ours: InkSheet, theirs: InkSheet): InkMergeResult {
  const conflicts = new InkConflictCollector();
  for (const sheet of [base, ours, theirs]) if (sheet) checkSheet(sheet, "invalid-input", conflicts);
  if (conflicts.has) return conflicts.result();
  if (ours.id !== theirs.id || (base && base.id !== ours.id)) conflicts.add({ code: "sheet-identity" });
  if (conflicts.has) return conflicts.result();
  // Without a base an addition on one side looks the same as an erasure on the other.
  if (!base) {
    if (sameInk(ours, theirs)) return clean(ours);
    conflicts.add({ code: "missing-base" });
    return conflicts.result();
  }
  const [mine, other] = [ours, theirs].map((sheet) => deriveFrom(base, sheet));
  const changes = [mine!, other!].map((sheet) => changedSince(base, sheet));
  // Strokes and styles may be added or removed, but not altered under the same id. This stands
  // before the shortcuts below, so an altered stroke is a conflict even if the other side did
  // nothing.
  for (const table of ["strokes", "styles"] as const) {
    for (const id of [mine!, other!].flatMap((_, at) => [...(changes[at]!.get(table) ?? [])])) {
      const before = inkRecord<unknown>(base[table], id);
      const isChanged = [mine!, other!].some((sheet) => {
        const record = inkRecord<unknown>(sheet[table], id);
        return record !== null && record !== before;
      });
      if (before && isChanged) conflicts.add({ code: "immutable-id", table, id });
    }
  }
  if (conflicts.has) return conflicts.result();
  // From here on an unchanged side simply yields to the other. The sheets that were passed in are
  // returned, not the derived ones.
  if (changes[1]!.size === 0 || sameInk(mine, other)) return clean(ours);
  if (changes[0]!.size === 0) return clean(theirs);

  const versions = { base, ours: mine!, theirs: other! };
  const separated = [separateErasures(base, mine!, changes[0]!), separateErasures(base, other!, changes[1]!)] as const;
  const merge = (apart: BothSeparated | null) => mergeChanges(versions, changes[1]!, apart);
  // Erasures of both may touch each other. Otherwise the pages are merged as they are, which changes fewer records.
  const isTouching = separated.every(({ size }) => size > 0);
  const first = merge(isTouching ? separated : null);
  if (first.status === "clean") return first;
  const second = merge(isTouching ? null : separated);
  // Whichever attempt came first, the reasons given are those of the merge without separation. The
  // separated one counts only if it is clean.
  return second.status === "clean" || isTouching ? second : first;
}

interface Versions {
  readonly base: InkSheet;
  readonly ours: InkSheet;
  readonly theirs: InkSheet;
}

type BothSeparated = readonly [ours: SeparatedItems, theirs: SeparatedItems];

function mergeChanges(
  { base, ours, theirs }: Versions,
  changes: InkTouchedRecords,
  separated: BothSeparated | null,
): InkMergeResult {
  const conflicts = new InkConflictCollector();
  // With empty maps in place of the separated items, mergeRecords takes each item from the sheets
  // themselves.
  const copy = mergeRecords({ base, ours, theirs }, changes, separated ?? [new Map(), new Map()], conflicts);
  if (conflicts.has) return conflicts.result();
  checkLinkStrokes(copy.sheet, conflicts);
  if (conflicts.has) return conflicts.result();

  const [before, first, second] = [base, ours, theirs].map(buildInkMergeGraph);
  // Each version takes its turn as the changed one, so the reasons don't depend on which of them
  // is called ours.
  for (const [changed, rest] of [[first!, second!] as const, [second!, first!] as const]) {
    detectDependencyRaces(before!, changed, rest, conflicts);
    detectRekeyRaces(before!, changed, rest, conflicts);
    detectCoordinateFrameRaces(base, changed.sheet, rest.sheet, conflicts);
  }
  if (conflicts.has) return conflicts.result();
  // This may give items new order keys, and joinErasures sorts by these keys to find neighbours,
  // so it has to come second.
  separateInsertions(base, ours, theirs, copy);
  if (separated) joinErasures(base, [ours, theirs], copy);
  checkSheet(copy.sheet, "invalid-candidate", conflicts);
  return conflicts.has ? conflicts.result() : clean(copy.sheet);
}

/**
 * The same sheet as an edit of the base. One that was read from a file holds copies of all strokes; each is compared
 * once, and what is known of the base then holds for it too.
 */
function deriveFrom(base: InkSheet, sheet: InkSheet): InkSheet {
  if (sheet === base || findInkAncestor(sheet, (ancestor) => ancestor === base)) return sheet;
  const copy = createInkWorkingCopy(base);
  copy.put("page", base.id, sheet.page);
  for (const table of INK_TABLES) {
    const [before, after] = [base[table], sheet[table]];
    for (const id of inkTableIds(after ?? {})) {
      const [old, record] = [inkRecord<object>(before, id), inkRecord<object>(after, id)];
      // Only real differences are put. Equal records stay the very objects of the base, which lets
      // later comparisons end at identity.
      if (!sameInk(old, record)) copy.put(table, id, record);
    }
    for (const id of inkTableIds(before ?? {})) if (!inkRecord<object>(after, id)) copy.put(table, id, null);
  }
  // An untouched copy gives back the base itself, which changedSince takes as no change.
  return copy.touched.size === 0 ? base : validateInkSheet(copy.sheet);
}

/** The records that really differ from those of the base. */
function changedSince(base: InkSheet, sheet: InkSheet): InkTouchedRecords {
  const changes = new Map<InkTableName | "page", ReadonlySet<string>>();
  const ancestor = sheet === base ? null : findInkAncestor(sheet, (from) => from === base);
  // The touched ids are only candidates: a gap set from 20 to 90 and back to 20 is among them but
  // doesn't differ. A table with no real difference gets no entry, so a size of 0 means an
  // unchanged sheet.
  for (const [table, ids] of ancestor?.touched ?? []) {
    const changed =
      table === "page"
        ? [...ids].filter(() => !sameInk(base.page, sheet.page))
        : [...ids].filter((id) => !sameInk(inkRecord<object>(base[table], id), inkRecord<object>(sheet[table], id)));
    if (changed.length > 0) changes.set(table, new Set(changed));
  }
  return changes;
}

function clean(sheet: InkSheet): InkMergeResult {
  return Object.freeze({ status: "clean", sheet });
}

function checkSheet(
  sheet: InkSheet,
  code: "invalid-input" | "invalid-candidate",
  conflicts: InkConflictCollector,
): void {
  try {
    // The size isn't used; the call is made for the format errors it may throw. Any other error is
    // passed on.
    inkEncodedSize(validateInkSheet(sheet));
    // A page whose rows can't be laid out could never be opened again.
    if (code === "invalid-candidate") walkInkFlow(sheet, sheet.page.width, { paragraph: ignore, item: ignore });
  } catch (error) {
    if (!(error instanceof InkFormatError)) throw error;
    conflicts.add({ code, detail: error.code });
  }
}

const ignore = () => {};

/** Our version with all that the other one changed. */
function mergeRecords(
  { base, ours, theirs }: Versions,
  changes: InkTouchedRecords,
  [mySeparated, separated]: BothSeparated,
  conflicts: InkConflictCollector,
): InkWorkingCopy {
  const copy = createInkWorkingCopy(ours);
  // Since the copy starts as ours, the other side's changes would be enough for whole items. With
  // separated erasures our own spaces and breaks have to be replaced by their pieces as well, so
  // the ids of both maps are added.
  for (const id of new Set([...mySeparated.keys(), ...separated.keys(), ...(changes.get("items") ?? [])])) {
    // A null in the map says that the item is to be absent, so has must be asked: an id missing
    // from the map falls back to the sheet.
    const mine = mySeparated.has(id) ? mySeparated.get(id)! : inkRecord(ours.items, id);
    const other = separated.has(id) ? separated.get(id)! : inkRecord(theirs.items, id);
    // Both have erased the word, and one let what follows close up. Its place is kept: nothing moves then.
    const isErased = inkRecord(base.items, id)?.kind === "word" && (mine === null || other === null);
    // Say the base has a word, mine is null and the other is a space of 120: the space is taken.
    // Compared as plain values, the three would all differ and give a conflict.
    const place = isErased ? [mine, other].find((item) => item?.kind === "space") : undefined;
    const onConflict = () => conflicts.add({ code: "record-conflict", table: "items", id });
    copy.put("items", id, place ?? mergeValue(inkRecord(base.items, id), mine, other, onConflict));
  }
  for (const [table, ids] of changes) {
    if (table === "items") continue;
    if (table === "page") {
      const onConflict = () => conflicts.add({ code: "page-conflict" });
      copy.put("page", base.id, mergeValue(base.page, ours.page, theirs.page, onConflict));
      continue;
    }
    const code = table === "strokes" || table === "styles" ? "immutable-id" : "record-conflict";
    for (const id of ids) {
      const [old, mine, other] = [base, ours, theirs].map((sheet) => inkRecord<object>(sheet[table], id));
      copy.put(
        table,
        id,
        mergeValue(old!, mine!, other!, () => conflicts.add({ code, table, id })),
      );
    }
  }
  return copy;
}

/** What both agree on, or what the one has that changed it. */
function mergeValue<Value>(before: Value, ours: Value, theirs: Value, onConflict: () => void): Value {
  // Identity is tried first, as it spares comparing contents. With a gap of 20 before, 90 and 20
  // give 90, while 90 and 70 are a conflict. The value returned then only fills the place, since
  // the caller drops the copy once there is a conflict.
  if (ours === theirs || theirs === before) return ours;
  if (ours === before) return theirs;
  if (sameInk(ours, theirs) || sameInk(theirs, before)) return ours;
  if (sameInk(ours, before)) return theirs;
  onConflict();
  return ours;
}

function checkLinkStrokes({ links = {}, strokes }: InkSheet, conflicts: InkConflictCollector): void {
  const holders = new Set<string>();
  // On a merged page a stroke may belong to one link. Going through the links by id makes every
  // device name the same one, the later, when two claim a stroke.
  for (const link of Object.keys(links).sort(compareText)) {
    for (const id of links[link]!.strokeIds) {
      const isGone = !Object.hasOwn(strokes, id);
      if (isGone) conflicts.add({ code: "link-stroke-removed", table: "links", id: link });
      else if (holders.has(id)) conflicts.add({ code: "link-stroke-claimed", table: "links", id: link });
      else {
        holders.add(id);
        continue;
      }
      // Reached only after an issue, so a link is named once however many of its strokes are gone
      // or taken.
      break;
    }
  }
}

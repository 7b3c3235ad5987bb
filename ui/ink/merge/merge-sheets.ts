import { compareText } from "../../../shared/json/values";
import { walkInkFlow } from "../layout/flow";
import { InkFormatError } from "../records/errors";
import { inkEncodedSize } from "../records/ink-document";
import { inkRecord, inkTableIds } from "../records/sheet-versions";
import { INK_TABLES, type InkSheet, type InkTableName } from "../records/types";
import { validateInkSheet } from "../records/validate";
import { InkConflictCollector, type InkMergeResult } from "./conflicts";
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
  if (!base) {
    if (sameInk(ours, theirs)) return clean(ours);
    conflicts.add({ code: "missing-base" });
    return conflicts.result();
  }
  for (const table of ["strokes", "styles"] as const) {
    for (const id of inkTableIds(base[table])) {
      const before = base[table][id];
      const isChanged = [ours, theirs].some((sheet) => {
        const record = inkRecord<unknown>(sheet[table], id);
        return record !== null && record !== before && !sameInk(record, before);
      });
      if (isChanged) conflicts.add({ code: "immutable-id", table, id });
    }
  }
  if (conflicts.has) return conflicts.result();
  if (sameInk(ours, theirs) || sameInk(theirs, base)) return clean(ours);
  if (sameInk(ours, base)) return clean(theirs);

  const candidate = mergeRecords(base, ours, theirs, conflicts);
  if (conflicts.has) return conflicts.result();
  checkLinkStrokes(candidate, conflicts);
  if (conflicts.has) return conflicts.result();

  const [before, mine, other] = [base, ours, theirs].map(buildInkMergeGraph);
  for (const [changed, rest] of [[mine!, other!] as const, [other!, mine!] as const]) {
    detectDependencyRaces(before!, changed, rest, conflicts);
    detectRekeyRaces(before!, changed, rest, conflicts);
    detectCoordinateFrameRaces(base, changed.sheet, rest.sheet, conflicts);
  }
  if (conflicts.has) return conflicts.result();
  checkSheet(candidate, "invalid-candidate", conflicts);
  return conflicts.has ? conflicts.result() : clean(candidate);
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
    inkEncodedSize(validateInkSheet(sheet));
    // A page whose rows can't be laid out could never be opened again.
    if (code === "invalid-candidate") walkInkFlow(sheet, sheet.page.width, { paragraph: ignore, item: ignore });
  } catch (error) {
    if (!(error instanceof InkFormatError)) throw error;
    conflicts.add({ code, detail: error.code });
  }
}

const ignore = () => {};

function mergeRecords(base: InkSheet, ours: InkSheet, theirs: InkSheet, conflicts: InkConflictCollector): InkSheet {
  const page = mergeValue(base.page, ours.page, theirs.page, () => conflicts.add({ code: "page-conflict" }))!;
  const tables: Partial<Record<InkTableName, Readonly<Record<string, unknown>>>> = {};
  for (const table of INK_TABLES) {
    const [old, mine, other] = [base[table], ours[table], theirs[table]];
    const ids = new Set([old, mine, other].flatMap((records) => inkTableIds(records ?? {})));
    const code = table === "strokes" || table === "styles" ? "immutable-id" : "record-conflict";
    const records: Record<string, unknown> = {};
    for (const id of [...ids].sort(compareText)) {
      const versions = [old, mine, other].map((version) => inkRecord<unknown>(version, id));
      const record = mergeValue(versions[0], versions[1], versions[2], () => conflicts.add({ code, table, id }));
      if (record !== null && record !== undefined) records[id] = record;
    }
    const isOptional = table === "links" || table === "bookmarks";
    if (!isOptional || Object.keys(records).length > 0) tables[table] = records;
  }
  const candidate = { version: base.version, id: base.id, page, ...tables } as InkSheet;
  return conflicts.has ? candidate : { ...candidate, items: separateInsertions(base, ours, theirs, candidate.items) };
}

/** What both agree on, or what the one has that changed it. */
function mergeValue<Value>(before: Value, ours: Value, theirs: Value, onConflict: () => void): Value {
  if (ours === theirs || theirs === before) return ours;
  if (ours === before) return theirs;
  if (sameInk(ours, theirs) || sameInk(theirs, before)) return ours;
  if (sameInk(ours, before)) return theirs;
  onConflict();
  return ours;
}

function checkLinkStrokes({ links = {}, strokes }: InkSheet, conflicts: InkConflictCollector): void {
  const holders = new Set<string>();
  for (const link of Object.keys(links).sort(compareText)) {
    for (const id of links[link]!.strokeIds) {
      const isGone = !Object.hasOwn(strokes, id);
      if (isGone) conflicts.add({ code: "link-stroke-removed", table: "links", id: link });
      else if (holders.has(id)) conflicts.add({ code: "link-stroke-claimed", table: "links", id: link });
      else {
        holders.add(id);
        continue;
      }
      break;
    }
  }
}

/*
 * Compares a base version of a sheet with two versions derived from it and reports to a collector
 * where a change in one rests on something the other changed. Two detectors take merge graphs and
 * look at words, drawings and sibling lists, while the third takes bare sheets and needs their
 * layout. Each detector is one-sided: it starts from what `changed` did and asks whether `other`
 * disturbed it, so swapping the two asks a different question. Nothing is returned or merged here,
 * and the conflict collector is the only thing written to.
 */
import { type InkSheetOrder, inkSheetOrder } from "../../records/ink/sheet-order";
import { inkRecord } from "../../records/ink/sheet-versions";
import type { InkFigure, InkItem, InkPlacement, InkSheet } from "../../records/ink/types";
import type { InkPoint } from "../contracts/geometry";
import { layoutInkSheet } from "../layout/layout-cache";
import type { InkConflictCollector } from "./conflicts";
import { sameInk } from "./same-ink";

// Edits that touch different records and still don't go together: what one did rests on what the other changed.

/** One version of a page: the sheet and what belongs together in it. */
export interface InkMergeGraph {
  readonly sheet: InkSheet;
  readonly order: InkSheetOrder;
}

/**
 * Derives the order from this very sheet, so the two agree. A graph for another sheet has to be
 * built anew.
 */
export function buildInkMergeGraph(sheet: InkSheet): InkMergeGraph {
  return { sheet, order: inkSheetOrder(sheet) };
}

/** A word or drawing with its strokes and the drawings that are tied to it. */
function dependenciesOf({ sheet, order }: InkMergeGraph, id: string) {
  // Sorted by id because sameInk compares arrays position by position. Without it, a reordered
  // list would pair up different records.
  const inkOf = (ownerId: string) =>
    byId(order.placements(ownerId)).map((placement) => [
      placement,
      sheet.strokes[placement.id],
      sheet.styles[placement.styleId],
    ]);
  const record = inkRecord<InkItem | InkFigure>(sheet.items, id) ?? inkRecord(sheet.figures, id);
  return { record, ink: inkOf(id), figures: byId(order.figuresAt(id)).map((figure) => [figure, inkOf(figure.id)]) };
}

function byId<Item extends { readonly id: string }>(records: readonly Item[]): readonly Item[] {
  return records.toSorted((a, b) => (a.id < b.id ? -1 : 1));
}

/** What in the record of a word or drawing fixes where its ink lies, seen from the flow or the page. */
function frameOf(record: InkItem | InkFigure | null): unknown {
  if (!record) return null;
  if ("anchor" in record) return record.anchor;
  return record.kind === "word" ? [record.box.start, record.baselineOffset] : null;
}

export function detectDependencyRaces(
  base: InkMergeGraph,
  changed: InkMergeGraph,
  other: InkMergeGraph,
  conflicts: InkConflictCollector,
): void {
  // Owners come from the base, so a word or drawing that either side has just added is not
  // examined.
  const owners = [
    ...base.order.allItems.filter(({ kind }) => kind === "word").map(({ id }) => ["items", id] as const),
    ...base.order.figures.map(({ id }) => ["figures", id] as const),
  ];
  for (const [table, id] of owners) {
    if (isUntouched(base, other, table, id)) continue;
    const [before, mine, theirs] = [base, changed, other].map((graph) => dependenciesOf(graph, id));
    // Nothing to report when both sides ended up alike, or when the other side left the word or
    // drawing and all that hangs on it as it was.
    if (sameInk(mine, theirs) || sameInk(theirs, before)) continue;
    // Past the check above the other side did change something here, so deleting the record would
    // drop that change.
    if (!mine!.record) {
      conflicts.add({ code: "delete-dependency", table, id });
      continue;
    }
    if (!theirs!.record) continue;
    // Placements from both versions are needed: the base has the strokes that left this owner, the
    // changed one those that joined it.
    const placements = [...base.order.placements(id), ...changed.order.placements(id)];
    const isRegrouped = placements.some((placement) => {
      const [old, now] = [base, changed].map(({ sheet }) => inkRecord(sheet.placements, placement.id));
      // A stroke must exist before and after to count as regrouped. One that was added or deleted
      // is passed over.
      return old && now && (!sameInk(old.owner, now.owner) || old.classification !== now.classification);
    });
    if (isRegrouped) {
      conflicts.add({ code: "ownership-race", table, id });
      continue;
    }
    const [oldFrame, myFrame, theirFrame] = [before, mine, theirs].map((node) => frameOf(node!.record));
    // All three must hold: this side changed the frame, the other did not arrive at the same
    // frame, and the other changed ink or tied drawings. If baselineOffset goes from 0 to 4 here
    // while the other side adds a stroke to the word, that is a race. If the other side only sets
    // it to 6, its ink and drawings are equal to the base and nothing is reported here.
    const isFrameRace =
      !sameInk(oldFrame, myFrame) &&
      !sameInk(myFrame, theirFrame) &&
      !(sameInk(before!.ink, theirs!.ink) && sameInk(before!.figures, theirs!.figures));
    if (isFrameRace) conflicts.add({ code: "frame-content-race", table, id });
  }
}

/** A quick look that settles it for nearly every word of a long page. */
function isUntouched(base: InkMergeGraph, other: InkMergeGraph, table: "items" | "figures", id: string): boolean {
  const [before, after] = [base.order.placements(id), other.order.placements(id)];
  return (
    base.sheet[table][id] === other.sheet[table][id] &&
    base.order.figuresAt(id).length === 0 &&
    other.order.figuresAt(id).length === 0 &&
    before.length === after.length &&
    before.every((placement, at) => placement === after[at])
  );
}

/**
 * A list of siblings that share one key order. The id names the paragraph or owner that holds
 * them, and is null for the two lists that belong to the whole page.
 */
type Group = readonly [
  table: string,
  id: string | null,
  members: readonly (InkItem | { id: string; orderKey: string })[],
];

function groupsOf({ order }: InkMergeGraph): readonly Group[] {
  const owners = new Set(order.allPlacements.map(({ owner }) => owner.id));
  return [
    ["paragraphs", null, order.paragraphs],
    ["figures", null, order.figures],
    ...order.paragraphs.map(({ id }) => ["items", id, order.items(id)] as const),
    ...Array.from(owners, (id) => ["placements", id, order.placements(id)] as const),
  ];
}

/**
 * Finds lists where this side gave surviving members new keys without changing their sequence,
 * while the other side changed which members there are or how they are ordered.
 */
export function detectRekeyRaces(
  base: InkMergeGraph,
  changed: InkMergeGraph,
  other: InkMergeGraph,
  conflicts: InkConflictCollector,
): void {
  const membersIn = ({ order }: InkMergeGraph, [table, id]: Group): Group[2] => {
    if (table === "paragraphs" || table === "figures") return order[table];
    return table === "items" ? order.items(id!) : order.placements(id!);
  };
  // The separator keeps ids apart, so that "a", "bc" and "ab", "c" don't give the same text.
  const signature = (members: Group[2]) => members.map((member) => member.id).join("\0");
  for (const group of groupsOf(base)) {
    const [table, id, members] = group;
    const mine = membersIn(changed, group);
    if (mine === members) continue;
    const before = new Map(members.map((member) => [member.id, member.orderKey]));
    const survivors = mine.filter((member) => before.has(member.id));
    // Members that were only added or removed don't make a rekey. At least one that was there
    // before must carry another key.
    if (!survivors.some((member) => before.get(member.id) !== member.orderKey)) continue;
    const survived = new Set(survivors.map((member) => member.id));
    const isReordered = signature(survivors) !== signature(members.filter((member) => survived.has(member.id)));
    const theirs = signature(membersIn(other, group));
    // Say a, b, c get new keys here and keep their sequence. If the other side still has a, b, c
    // there is no race, but if it has a, d, b, c, the key of d was chosen among the old keys and
    // the rekey is reported.
    if (isReordered || theirs === signature(members) || theirs === signature(mine)) continue;
    conflicts.add({ code: "rekey-race", table, ...(id !== null && { id }) });
  }
}

export function detectCoordinateFrameRaces(
  base: InkSheet,
  changed: InkSheet,
  other: InkSheet,
  conflicts: InkConflictCollector,
): void {
  // Pairs of old and new for strokes that got another owner or translation. Deleted strokes give
  // no pair.
  const strokes = Object.values(base.placements).flatMap((before): [InkPlacement, InkPlacement][] => {
    const now = inkRecord(changed.placements, before.id);
    if (!now || now === before) return [];
    return sameInk(now.owner, before.owner) && sameInk(now.translation, before.translation) ? [] : [[before, now]];
  });
  const figures = Object.values(base.figures).flatMap((before): [InkFigure, InkFigure][] => {
    const now = inkRecord(changed.figures, before.id);
    return now && !sameInk(now.anchor, before.anchor) ? [[before, now]] : [];
  });
  // Leaves before the two layouts below are asked for, as without such a change there is nothing
  // to hold against them.
  if (strokes.length === 0 && figures.length === 0) return;
  const [before, theirs] = [base, other].map((sheet) => layoutInkSheet(sheet).origins);
  // An id without an origin in the base counts as not moved, while one that lost its origin in the
  // other version counts as moved.
  const hasMoved = (id: string) => {
    const origin: InkPoint | undefined = before!.get(id);
    return origin !== undefined && !sameInk(origin, theirs!.get(id));
  };
  for (const [old, now] of strokes) {
    if (sameInk(now, inkRecord(other.placements, now.id))) continue;
    // Both owners matter, because a stroke that changes hands was placed relative to the old one
    // before and to the new one now.
    if (hasMoved(old.owner.id) || hasMoved(now.owner.id)) {
      conflicts.add({ code: "coordinate-frame-race", table: "placements", id: now.id });
    }
  }
  for (const [old, now] of figures) {
    if (sameInk(now, inkRecord(other.figures, now.id))) continue;
    // Only flow anchors hang on the origin of a target. The old and the new target are both
    // checked.
    if ([old, now].some(({ anchor }) => anchor.kind === "flow" && hasMoved(anchor.target.id))) {
      conflicts.add({ code: "coordinate-frame-race", table: "figures", id: now.id });
    }
  }
}

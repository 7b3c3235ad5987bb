/*
 * Gives each sheet its records in sorted lists, and groups them by paragraph, owner and target.
 * inkSheetOrder builds this once for each sheet object and keeps it in a WeakMap, so a sheet must
 * not change once its order was asked for. The constructor looks for the nearest earlier version
 * whose order is known and carries that over, handling the records touched since; without one it
 * sorts everything. The sorted lists come first, as groups, strokes and styles are derived from
 * them. A list whose table has no touched records is handed on as the same object.
 */
import { compareText } from "../../../shared/json/values";
import { compareInkSiblings, type OrderedRecord } from "./order-keys";
import { SharedMap } from "./shared-map";
import { findInkAncestor, inkTableIds } from "./sheet-versions";
import type { InkFigure, InkItem, InkParagraph, InkPlacement, InkSheet, InkStroke, InkTable } from "./types";

/** The records of a sheet in their order. Lists that an edit left alone are those of the sheet before it. */
export interface InkSheetOrder {
  readonly paragraphs: readonly InkParagraph[];
  readonly figures: readonly InkFigure[];
  /** Of one paragraph. */
  items(paragraphId: string): readonly InkItem[];
  /** Of one word or drawing. */
  placements(ownerId: string): readonly InkPlacement[];
  /** Tied to one item or paragraph. */
  figuresAt(targetId: string): readonly InkFigure[];
  /** Of the whole sheet, as one list. */
  readonly allItems: readonly InkItem[];
  readonly allPlacements: readonly InkPlacement[];
  /** In the order of their placements. */
  readonly allStrokes: readonly InkStroke[];
  /** The styles that strokes have. */
  readonly styleIds: ReadonlySet<string>;
  /** The ids of a paragraph's items, and of the words among them, in code-unit order. */
  itemIds(paragraphId: string): InkItemIds;
}

export interface InkItemIds {
  readonly all: readonly string[];
  readonly words: readonly string[];
}

const orders = new WeakMap<InkSheet, SheetOrder>();

export function inkSheetOrder(sheet: InkSheet): InkSheetOrder {
  let order = orders.get(sheet);
  if (!order) {
    order = new SheetOrder(sheet);
    orders.set(sheet, order);
  }
  return order;
}

class SheetOrder implements InkSheetOrder {
  readonly paragraphs: readonly InkParagraph[];
  readonly figures: readonly InkFigure[];
  readonly allItems: readonly InkItem[];
  readonly allPlacements: readonly InkPlacement[];
  readonly allStrokes: readonly InkStroke[];
  readonly styleIds: ReadonlySet<string>;
  private readonly itemIdGroups: Map<string, InkItemIds>;
  private readonly itemGroups: Groups<InkItem>;
  private readonly placementGroups: Groups<InkPlacement>;
  private readonly figureGroups: Groups<InkFigure>;

  constructor(sheet: InkSheet) {
    const ancestor = findInkAncestor(sheet, (from) => orders.has(from));
    const known = ancestor && orders.get(ancestor.from)!;
    // Null and the empty set differ here: null means that there is no earlier version and makes
    // the helpers build from the tables, while NONE means that the table was left alone and its
    // old list can be reused as it is.
    const touched = (table: "paragraphs" | "items" | "figures" | "strokes" | "placements") =>
      ancestor ? (ancestor.touched.get(table) ?? NONE) : null;
    const { paragraphs, items, figures, placements, strokes } = sheet;
    const from = ancestor?.from;
    this.paragraphs = sortRecords(paragraphs, known?.paragraphs, from?.paragraphs, touched("paragraphs"));
    this.figures = sortRecords(figures, known?.figures, from?.figures, touched("figures"));
    this.allItems = sortRecords(items, known?.allItems, from?.items, touched("items"));
    this.allPlacements = sortRecords(placements, known?.allPlacements, from?.placements, touched("placements"));
    // A stroke replaced under the same id may leave its placement as it was, and followPlacements,
    // which compares placements, would then keep the old stroke. Any such id therefore sets the
    // known lists aside and has all strokes read anew.
    const isStrokeChanged = Array.from(touched("strokes") ?? []).some((id) => from!.strokes[id] && strokes[id]);
    this.allStrokes = followPlacements(this.allPlacements, strokes, isStrokeChanged ? null : (known ?? null));
    this.itemGroups = group(this.allItems, paragraphOf, known?.itemGroups, from?.items, items, touched("items"));
    this.placementGroups = group(
      this.allPlacements,
      ownerOf,
      known?.placementGroups,
      from?.placements,
      placements,
      touched("placements"),
    );
    this.figureGroups = group(this.figures, anchorOf, known?.figureGroups, from?.figures, figures, touched("figures"));
    this.styleIds = followStyles(
      this.allPlacements,
      known?.styleIds,
      from?.placements,
      placements,
      touched("placements"),
    );
    this.itemIdGroups = new Map();
    const touchedItems = touched("items");
    // Id lists that were already asked for are carried over when few items were touched. Otherwise
    // the map stays empty, and itemIds sorts a paragraph's ids again when they are next wanted.
    if (!from || !touchedItems || touchedItems.size > MAX_FOLLOWED) return;
    for (const [id, ids] of known?.itemIdGroups ?? []) {
      this.itemIdGroups.set(id, followIds(ids, id, from.items, items, touchedItems));
    }
  }

  itemIds(paragraphId: string): InkItemIds {
    let ids = this.itemIdGroups.get(paragraphId);
    if (!ids) {
      const items = this.items(paragraphId);
      const idsOf = (list: readonly InkItem[]) => list.map(({ id }) => id).sort(compareText);
      ids = { all: idsOf(items), words: idsOf(items.filter(({ kind }) => kind === "word")) };
      this.itemIdGroups.set(paragraphId, ids);
    }
    return ids;
  }

  items(paragraphId: string): readonly InkItem[] {
    return this.itemGroups.get(paragraphId) ?? EMPTY;
  }

  placements(ownerId: string): readonly InkPlacement[] {
    return this.placementGroups.get(ownerId) ?? EMPTY;
  }

  figuresAt(targetId: string): readonly InkFigure[] {
    return this.figureGroups.get(targetId) ?? EMPTY;
  }
}

type Groups<Item> = SharedMap<readonly Item[]>;

const NONE: ReadonlySet<string> = new Set();
const EMPTY: readonly never[] = Object.freeze([]);

const paragraphOf = (item: InkItem) => item.paragraphId;
const ownerOf = (placement: InkPlacement) => placement.owner.id;
/**
 * A figure that isn't tied to an item or paragraph belongs to no group.
 */
const anchorOf = ({ anchor }: InkFigure) => (anchor.kind === "flow" ? anchor.target.id : null);

/** Beyond these it is quicker to sort the ids anew. */
const MAX_FOLLOWED = 64;

/** The ids of a paragraph's items after an edit. Most edits leave it at the same ones, or add a word. */
function followIds(
  ids: InkItemIds,
  paragraphId: string,
  before: InkTable<InkItem>,
  after: InkTable<InkItem>,
  touched: ReadonlySet<string>,
): InkItemIds {
  // Returns the very list it was given when no membership changed, which the comparison at the end
  // relies on. The first change makes a copy, so the older version keeps its own.
  const follow = (list: readonly string[], isListed: (item: InkItem | undefined) => boolean) => {
    let next: string[] | null = null;
    for (const id of touched) {
      const isThere = isListed(after[id]);
      // An id that was listed and still is needs no move, since the order is by id alone. A word
      // that becomes a space stays in all and leaves words.
      if (isListed(before[id]) === isThere) continue;
      next ??= list.slice();
      const at = placeOfId(next, id);
      if (isThere) next.splice(at, 0, id);
      else next.splice(at, 1);
    }
    return next ?? list;
  };
  const all = follow(ids.all, (item) => item?.paragraphId === paragraphId);
  const words = follow(ids.words, (item) => item?.paragraphId === paragraphId && item.kind === "word");
  return all === ids.all && words === ids.words ? ids : { all, words };
}

/**
 * Binary search for the first id that isn't less than the one given: its own place if it is there,
 * else the place to insert it. For "d" in "a", "c", "e" the range goes from 0-3 to 2-3 to 2-2,
 * which gives 2.
 */
function placeOfId(ordered: readonly string[], id: string): number {
  let [from, to] = [0, ordered.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (compareText(ordered[middle]!, id) < 0) from = middle + 1;
    else to = middle;
  }
  return from;
}

/** A list with some records taken out and others put in where they belong. */
export function replaceInkSiblings<Item extends OrderedRecord>(
  ordered: readonly Item[],
  removed: readonly Item[],
  added: readonly Item[],
): readonly Item[] {
  if (removed.length + added.length === 0) return ordered;
  // Each splice moves the tail of the list, so beyond 32 changes one filter and one sort take
  // their place.
  if (removed.length + added.length > 32) {
    const gone = new Set(removed);
    return [...ordered.filter((record) => !gone.has(record)), ...added].sort(compareInkSiblings);
  }
  const records = ordered.slice();
  for (const record of removed) {
    const at = placeAmong(records, record);
    // Records are searched by their order and then compared by identity, so removed must hold the
    // very objects of the list; one that isn't found is passed over.
    if (records[at] === record) records.splice(at, 1);
  }
  // Removals come first: if an old record and its new form compare as equal, the search for the
  // old one would land on the new and leave both in.
  for (const record of added) records.splice(placeAmong(records, record), 0, record);
  return records;
}

function placeAmong(ordered: readonly OrderedRecord[], record: OrderedRecord): number {
  let [from, to] = [0, ordered.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (compareInkSiblings(ordered[middle]!, record) < 0) from = middle + 1;
    else to = middle;
  }
  return from;
}

function sortRecords<Item extends OrderedRecord>(
  table: InkTable<Item>,
  known: readonly Item[] | undefined,
  before: InkTable<Item> | undefined,
  touched: ReadonlySet<string> | null,
): readonly Item[] {
  if (known && before && touched) {
    return replaceInkSiblings(known, recordsOf(before, touched), recordsOf(table, touched));
  }
  // The ids may be a list that is kept for the table; map makes a new array, so that sorting
  // doesn't disturb it.
  return inkTableIds(table)
    .map((id) => table[id]!)
    .sort(compareInkSiblings);
}

function recordsOf<Item>(table: InkTable<Item>, ids: ReadonlySet<string>): readonly Item[] {
  // An added id has no record in the earlier table and a deleted one has none in the later, so a
  // touched id gives a removal, an addition or both.
  return Array.from(ids, (id) => table[id]).filter((record) => record !== undefined);
}

function group<Item extends OrderedRecord>(
  ordered: readonly Item[],
  groupOf: (record: Item) => string | null,
  known: Groups<Item> | undefined,
  before: InkTable<Item> | undefined,
  after: InkTable<Item>,
  touched: ReadonlySet<string> | null,
): Groups<Item> {
  if (known && before && touched) {
    const changes = new Map<string, { readonly removed: Item[]; readonly added: Item[] }>();
    const changeOf = (name: string) => {
      const change = changes.get(name) ?? { removed: [], added: [] };
      changes.set(name, change);
      return change;
    };
    for (const id of touched) {
      const [old, now] = [before[id], after[id]];
      // A record that stays in its group is replaced there; one that moved from paragraph p to q
      // is removed from p and added to q.
      const [from, to] = [old && groupOf(old), now && groupOf(now)];
      if (from) changeOf(from).removed.push(old!);
      if (to) changeOf(to).added.push(now!);
    }
    const groups = new Map<string, readonly Item[] | undefined>();
    for (const [name, { removed, added }] of changes) {
      const members = replaceInkSiblings(known.get(name) ?? EMPTY, removed, added);
      // Undefined makes the map drop the group, so one left empty reads like one that never
      // existed.
      groups.set(name, members.length > 0 ? members : undefined);
    }
    return known.with(groups);
  }
  const groups = new Map<string, Item[]>();
  // Groups inherit the order of the full list and need no sorting.
  for (const record of ordered) {
    const name = groupOf(record);
    if (name === null) continue;
    const members = groups.get(name);
    if (members) members.push(record);
    else groups.set(name, [record]);
  }
  return SharedMap.of<readonly Item[]>(groups);
}

function followStyles(
  ordered: readonly InkPlacement[],
  known: ReadonlySet<string> | undefined,
  before: InkTable<InkPlacement> | undefined,
  after: InkTable<InkPlacement>,
  touched: ReadonlySet<string> | null,
): ReadonlySet<string> {
  // A placement that is gone or has another style may have been the last with its old one. That
  // takes a look at all placements, so the set is then built anew.
  const keepsAll = (id: string) => !before![id] || before![id].styleId === after[id]?.styleId;
  if (!known || !before || !touched || !Array.from(touched).every(keepsAll)) {
    return new Set(ordered.map(({ styleId }) => styleId));
  }
  const added = Array.from(touched, (id) => after[id]?.styleId).filter((id) => id !== undefined && !known.has(id));
  return added.length === 0 ? known : new Set([...known, ...(added as string[])]);
}

function followPlacements(
  placements: readonly InkPlacement[],
  strokes: InkTable<InkStroke>,
  known: SheetOrder | null,
): readonly InkStroke[] {
  const { allPlacements: old = EMPTY, allStrokes = EMPTY } = known ?? {};
  if (placements === old) return allStrokes;
  // Most placements stand where they stood, from the start and from the end.
  const limit = Math.min(old.length, placements.length);
  let start = 0;
  while (start < limit && old[start] === placements[start]) start += 1;
  let end = 0;
  // Stopping at limit - start keeps the two runs from overlapping in the shorter list.
  while (end < limit - start && old[old.length - 1 - end] === placements[placements.length - 1 - end]) end += 1;
  const middle = placements.slice(start, placements.length - end).map(({ id }) => strokes[id]!);
  if (start + end === 0) return middle;
  const followed = allStrokes.slice();
  // Strokes share their indexes with placements, so the same cut fits both. With old placements a,
  // b, c, d and new ones a, x, c, d, start is 1 and end is 2, so 4 - 2 - 1 = 1 stroke gives way to
  // that of x.
  followed.splice(start, allStrokes.length - end - start, ...middle);
  return followed;
}

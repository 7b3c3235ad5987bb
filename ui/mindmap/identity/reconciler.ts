/*
 * Gives headings and text blocks names that outlast changes of the note, and tells how the former
 * names lead to the present ones. For headings it first tries a short way for typing. Otherwise
 * one array, from former index to present place, is filled by the command's mapping, then by
 * anchors, then by content, and the names are built from it. Each call compares with what the call
 * before left in `last` or `previews`, so texts must come in the order in which they arose.
 */
import type { MindmapArrangement, MindmapCommandMapping } from "../contracts/commands";
import type { MindmapIdentity, MindmapIdentityReconciler, PreviewBlock, ReconcileOptions } from "../contracts/identity";
import { MINDMAP_ROOT_ID, PREVIEW_PREFIX, TRANSIENT_PREFIX } from "../contracts/ids";
import type { MindmapHeadingRecord, MindmapSourceModel } from "../contracts/source";
import { type PairedItem, pairItems } from "./pair-items";

/** Keeps the names of one map's nodes while its note changes. */
export function createMindmapIdentityReconciler(): MindmapIdentityReconciler {
  return new IdentityReconciler();
}

class IdentityReconciler implements MindmapIdentityReconciler {
  /** Names of other sessions may be stored with the note, and must never mean another heading. */
  private readonly session = crypto.randomUUID().slice(0, 8);
  /**
   * Counts for headings and blocks together, so no two new names of a session end alike.
   */
  private ordinal = 0;
  /**
   * Items stand at the same indexes as the identity's headings, so both are replaced together.
   */
  private last: { readonly identity: MindmapIdentity; readonly items: readonly PairedItem[] } | null = null;
  private previews: {
    readonly items: readonly PairedItem[];
    readonly ids: readonly string[];
  } = { items: [], ids: [] };
  private isDisposed = false;

  reconcile(source: MindmapSourceModel, { commandMapping }: ReconcileOptions = {}): MindmapIdentity {
    this.assertAlive();
    const items = source.headings.map((heading) => headingItem(source, heading));
    const before = this.last?.identity;
    // A command never takes the short way: moving one of two headings that read alike can leave
    // the text as it was, and only the mapping tells which is which.
    if (this.last && !commandMapping && isTyping(this.last, source, items)) {
      const identity = sameNames(this.last.identity, source);
      this.last = { identity, items };
      return identity;
    }
    const former = before?.source.headings ?? [];
    // -1 means not found yet. The zeros of a new array would all mean the first place.
    const known = new Int32Array(former.length).fill(-1);
    if (before) {
      // The surest evidence goes first, as the later steps leave filled entries and taken places
      // alone.
      if (commandMapping) pairCommand(before.source, source, commandMapping, known);
      pairAnchors(before.source, source, known);
    }
    const places = pairItems(this.last?.items ?? [], items, known);
    const identity = this.name(source, before ?? null, places);
    this.last = { identity, items };
    return identity;
  }

  reconcilePreviews(source: MindmapSourceModel, records: readonly PreviewBlock[]): ReadonlyMap<string, string> {
    this.assertAlive();
    const items = records.map(({ displayRange: { from, to } }) => {
      const content = source.content.slice(from, to);
      return { content, name: content };
    });
    const before = this.previews;
    const names = new Map<number, string>();
    // The answer goes by former index and is turned round here: if former block 2 now stands at 0,
    // its id is kept under 0.
    pairItems(before.items, items).forEach((place, index) => {
      if (place >= 0) names.set(place, before.ids[index]!);
    });
    const ids = records.map((_, index) => names.get(index) ?? PREVIEW_PREFIX + this.nextName());
    const displayIds = new Map(records.map((record, index) => [record.id, ids[index]!]));
    // The list is replaced as a whole, so a block missing from it is forgotten and gets a new name
    // if it comes back.
    this.previews = { items, ids };
    return displayIds;
  }

  dispose(): void {
    this.isDisposed = true;
    this.last = null;
    this.previews = { items: [], ids: [] };
  }

  private assertAlive(): void {
    if (this.isDisposed) throw new Error("The mind-map identity reconciler has been disposed.");
  }

  private nextName(): string {
    this.ordinal += 1;
    return `${this.session}-${this.ordinal}`;
  }

  private name(source: MindmapSourceModel, before: MindmapIdentity | null, places: Int32Array): MindmapIdentity {
    const former = before?.source.headings ?? [];
    // The heading's own id comes first, and a temporary name is carried over only where there is
    // none. An old anchor name isn't carried over, so a heading that loses its anchor gets a new
    // temporary name.
    const names = source.headings.map(({ id }) => id);
    places.forEach((place, index) => {
      // `before` is null only on the first call, when `places` is empty and this doesn't run.
      const name = before!.displayIds.get(former[index]!.key)!;
      if (place >= 0 && name.startsWith(TRANSIENT_PREFIX)) names[place] ??= name;
    });
    const displayIds = new Map<string, string>();
    const currentIdToKey = new Map<string, string>();
    const currentHierarchy = new Map<string, string>();
    for (const { key, sourceIndex, parentId } of source.headings) {
      const name = names[sourceIndex] ?? TRANSIENT_PREFIX + this.nextName();
      displayIds.set(key, name);
      currentIdToKey.set(name, key);
      // Parents stand before their children in the list, so the parent's name is already set.
      currentHierarchy.set(name, parentId === null ? MINDMAP_ROOT_ID : displayIds.get(parentId)!);
    }
    const oldToNew = new Map<string, string>();
    const invalidatedIds = new Set<string>();
    places.forEach((place, index) => {
      const name = before!.displayIds.get(former[index]!.key)!;
      if (place >= 0) oldToNew.set(name, displayIds.get(source.headings[place]!.key)!);
      else invalidatedIds.add(name);
    });
    return Object.freeze({
      source,
      displayIds,
      currentIdToKey,
      oldToNew,
      invalidatedIds,
      previousHierarchy: before?.currentHierarchy ?? new Map<string, string>(),
      currentHierarchy,
    });
  }
}

/** Whether at most one heading or its text reads differently, and all have their places and anchors still. */
function isTyping(
  last: { readonly identity: MindmapIdentity; readonly items: readonly PairedItem[] },
  { headings }: MindmapSourceModel,
  items: readonly PairedItem[],
): boolean {
  const former = last.identity.source.headings;
  let changed = 0;
  return (
    former.length === headings.length &&
    headings.every(({ id, parentIndex }, index) => {
      // `every` stops at the second item that differs, so a larger change is noticed without
      // comparing the rest.
      if (items[index]!.content !== last.items[index]!.content) changed += 1;
      return changed < 2 && id === former[index]!.id && parentIndex === former[index]!.parentIndex;
    })
  );
}

/** For each key in a label: the maps of a long note take longer to make than the key may take. */
function sameNames(before: MindmapIdentity, source: MindmapSourceModel): MindmapIdentity {
  const { displayIds, currentIdToKey, currentHierarchy } = before;
  // After one quick pass the map already leads each name to itself and can serve again. Handing on
  // one hierarchy as both previous and current is what tells `reconcileMindmapState` that nothing
  // needs renaming.
  const isSteady = before.invalidatedIds.size === 0 && before.previousHierarchy === currentHierarchy;
  return Object.freeze({
    source,
    displayIds,
    currentIdToKey,
    oldToNew: isSteady ? before.oldToNew : new Map(Array.from(displayIds.values(), (name) => [name, name])),
    invalidatedIds: new Set<string>(),
    previousHierarchy: currentHierarchy,
    currentHierarchy,
  });
}

function headingItem(
  { content }: MindmapSourceModel,
  { headingRange, bodyRange, text }: MindmapHeadingRecord,
): PairedItem {
  return { content: content.slice(headingRange.from, bodyRange.to), name: text };
}

/** A command says exactly what became of the headings: its text was read again before it was written. */
function pairCommand(
  { headings: former }: MindmapSourceModel,
  { headings }: MindmapSourceModel,
  mapping: MindmapCommandMapping | MindmapArrangement,
  known: Int32Array,
): void {
  const indexOf = (list: readonly MindmapHeadingRecord[], key: string) =>
    list.findIndex((heading) => heading.key === key);
  if (mapping.kind === "arrange") {
    const left = mapping.places.filter((place) => place >= 0).length;
    // Taken only if it speaks of each former heading and fills as many places as there are
    // headings now. Otherwise the entries stay -1, and anchors and content decide.
    if (mapping.places.length === former.length && headings.length === left) known.set(mapping.places);
    return;
  }
  if (mapping.kind === "create") {
    const created = indexOf(headings, mapping.created.key);
    if (created < 0 || headings.length !== former.length + 1) return;
    // With the new heading at 2, former 0 and 1 stay, and former 2 goes to 3.
    for (let index = 0; index < former.length; index += 1) known[index] = index < created ? index : index + 1;
    return;
  }
  const { key, range } = mapping.kind === "delete" ? mapping.deleted : mapping.source;
  const first = indexOf(former, key);
  // Headings that start within the section's lines go with it; `lineEnd` itself is outside.
  const count = former.filter(({ lineStart }) => lineStart >= range.lineStart && lineStart < range.lineEnd).length;
  const target = mapping.kind === "delete" ? null : indexOf(headings, mapping.result.key);
  if (first < 0 || target === -1 || headings.length !== former.length - (target === null ? count : 0)) return;
  for (let index = 0; index < former.length; index += 1) {
    const isMoved = index >= first && index < first + count;
    if (isMoved) {
      if (target !== null) known[index] = target + index - first;
      continue;
    }
    // The place is counted without the section first, then moved on by its size if it isn't before
    // the target. When the first three of five headings move to target 1, former 3 gets 0, and
    // former 4 gets 1 + 3 = 4.
    const place = index < first ? index : index - count;
    known[index] = target === null || place < target ? place : place + count;
  }
}

/** An anchor stays with its heading, wherever that goes and whatever it is called. */
function pairAnchors(
  { headings: former }: MindmapSourceModel,
  { anchors }: MindmapSourceModel,
  known: Int32Array,
): void {
  const taken = new Set(known);
  for (const { sourceIndex, anchor } of former) {
    if (known[sourceIndex] !== -1 || anchor.status !== "unique") continue;
    for (const id of [anchor.id!, ...anchor.otherIds]) {
      const use = anchors.get(id);
      // An anchor that now stands on several headings, or on none, decides nothing, and the next
      // one is tried.
      const place = use?.count === 1 ? use.headingIndexes[0] : undefined;
      if (place === undefined || taken.has(place)) continue;
      known[sourceIndex] = place;
      taken.add(place);
      break;
    }
  }
}

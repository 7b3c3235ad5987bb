/*
 * Parses two versions of a canvas and their common ancestor, lists what each version changed, and
 * sorts the pair into one classification. Each side is compared with the ancestor on its own; only
 * then are the two lists of changes held against each other, by path for content and by node id
 * for layout. Layout stamps come in last, to tell whether the order of two moves of one node can
 * be proven. The merge runs the same comparison and goes on with the parsed canvases, so both
 * share the rules for what is layout and when stamps count.
 */
import { compareText, isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import { CANVAS_LAYOUT_STAMP_FIELD, CANVAS_NODE_TYPES, type CANVAS_SEMANTIC_CLASSIFICATIONS } from "./constants";
import { type CanvasStampClassification, compareCanvasLayoutStamps } from "./layout-stamps";
import { mergeCanvasValues, sameOrder } from "./merge-values";
import { contentOf, layoutOf, withoutStamp } from "./node-layout";
import { type ParsedCanvas, parseCanvas } from "./three-way-read";

/** One difference of a version from the common ancestor. */
export interface CanvasChange {
  /**
   * A new position is "layout" only while the node's layout merges apart from its content;
   * otherwise it is reported as "content".
   */
  readonly semantic: "content" | "layout";
  readonly scope: "canvas" | "node" | "edge";
  /** The node or edge. */
  readonly id?: string;
  /** As in "/title", "/nodes/n1/props/target" or "/nodes/@order"; "~" and "/" in a name read "~0" and "~1". */
  readonly path: string;
  readonly change: "added" | "removed" | "changed";
  readonly value?: unknown;
}

export interface CanvasSideSummary {
  readonly layoutChanges: readonly CanvasChange[];
  readonly contentChanges: readonly CanvasChange[];
  /** The nodes whose stamp differs from the ancestor's. */
  readonly stampChanges: readonly string[];
}

export type CanvasStamps = ReadonlyMap<string, CanvasStampClassification>;

export interface CanvasThreeWayClassification {
  readonly classification: (typeof CANVAS_SEMANTIC_CLASSIFICATIONS)[number];
  readonly changedSide: "ours" | "theirs" | null;
  /** Which input is unusable, and why, for "malformed-unsupported". */
  readonly reason: string | null;
  readonly ours: CanvasSideSummary;
  readonly theirs: CanvasSideSummary;
  /** The stamps of each document by node. */
  readonly stamps: { readonly base: CanvasStamps; readonly ours: CanvasStamps; readonly theirs: CanvasStamps };
  /**
   * Nodes whose layout both sides changed, even if to the same place. It is filled in for every
   * usable input, not just for layout classifications.
   */
  readonly concurrentLayoutNodeIds: readonly string[];
  /**
   * Empty unless the classification is "overlapping-content".
   */
  readonly overlappingContentPaths: readonly string[];
}

export interface ParsedCanvases {
  readonly base: ParsedCanvas;
  readonly ours: ParsedCanvas;
  readonly theirs: ParsedCanvas;
}

export interface CanvasClassifyOptions {
  /** A card that one side removed goes, even if the other side moved it. */
  readonly allowDeletionOverLayout?: boolean;
}

/** Tells how two versions of a canvas relate to each other and to their ancestor. Never fails. */
export function classifyCanvasThreeWay(
  base: unknown,
  ours: unknown,
  theirs: unknown,
  options: CanvasClassifyOptions = {},
): CanvasThreeWayClassification {
  return compareCanvases(base, ours, theirs, options).classification;
}

/** The classification with the canvases taken apart, which are null when one of them is unusable. */
export function compareCanvases(
  base: unknown,
  ours: unknown,
  theirs: unknown,
  options: CanvasClassifyOptions,
): { readonly classification: CanvasThreeWayClassification; readonly parsed: ParsedCanvases | null } {
  // parseCanvas throws on nesting that is too deep instead of returning a problem, so the catch is
  // what turns that into a classification.
  try {
    const read = { base: parseCanvas(base), ours: parseCanvas(ours), theirs: parseCanvas(theirs) };
    // The ancestor is looked at first, and the first problem found is the one reported, for
    // example "ours-duplicate-node-id".
    for (const side of ["base", "ours", "theirs"] as const) {
      const problem = read[side];
      if (typeof problem === "string") return { classification: unusable(`${side}-${problem}`), parsed: null };
    }
    const parsed = read as ParsedCanvases;
    return { classification: classify(parsed, options.allowDeletionOverLayout === true), parsed };
  } catch {
    return { classification: unusable("invalid-canvas-value"), parsed: null };
  }
}

function unusable(reason: string): CanvasThreeWayClassification {
  const none: CanvasSideSummary = { layoutChanges: [], contentChanges: [], stampChanges: [] };
  return {
    classification: "malformed-unsupported",
    changedSide: null,
    reason,
    ours: none,
    theirs: none,
    stamps: { base: new Map(), ours: new Map(), theirs: new Map() },
    concurrentLayoutNodeIds: [],
    overlappingContentPaths: [],
  };
}

function classify(parsed: ParsedCanvases, allowDeletionOverLayout: boolean): CanvasThreeWayClassification {
  const ours = differenceFrom(parsed.base, parsed.ours);
  const theirs = differenceFrom(parsed.base, parsed.theirs);
  // A node moved in both x and y has two layout changes with one id; the sets bring them down to
  // one entry per node.
  const moved = new Set(theirs.layoutChanges.map((change) => change.id));
  const concurrent = new Set(ours.layoutChanges.flatMap(({ id }) => (id && moved.has(id) ? [id] : [])));
  const summary = {
    changedSide: null,
    reason: null,
    ours,
    theirs,
    stamps: { base: parsed.base.stamps, ours: parsed.ours.stamps, theirs: parsed.theirs.stamps },
    concurrentLayoutNodeIds: [...concurrent].sort(compareText),
    overlappingContentPaths: [],
  };
  // This must come before the one-sided checks: two sides that made the same edit both have
  // changes, yet there is nothing to merge.
  if (sameCanvas(parsed.ours, parsed.theirs)) return { ...summary, classification: "identical" };
  if (!hasChanges(ours)) return { ...summary, classification: "one-sided", changedSide: "theirs" };
  if (!hasChanges(theirs)) return { ...summary, classification: "one-sided", changedSide: "ours" };
  // Content is checked before stamps, so "mixed-legacy" also says that the content changes don't
  // contradict each other. The merge relies on that when it goes on with an accepted version.
  const overlapping = overlappingPaths(parsed, ours, theirs, allowDeletionOverLayout);
  if (overlapping.length > 0) {
    return { ...summary, classification: "overlapping-content", overlappingContentPaths: overlapping };
  }
  if (summary.concurrentLayoutNodeIds.some((id) => !isLayoutOrderProven(parsed, id))) {
    return { ...summary, classification: "mixed-legacy" };
  }
  const hasContent = ours.contentChanges.length > 0 || theirs.contentChanges.length > 0;
  return { ...summary, classification: hasContent ? "disjoint-content" : "layout-only" };
}

/**
 * Whether the stamps that two sides gave a node say which layout is the later one. Only stamps above everything
 * in the ancestor count: a lower one was made by a device that hadn't seen it.
 */
export function areStampsTrusted(parsed: ParsedCanvases, id: string): boolean {
  // With ancestor stamps 3 and 7 the horizon is 7: counters 8 and 9 on the two sides count, but a
  // 7 on either side makes the answer false.
  const horizon = stampHorizon(parsed.base);
  const ours = parsed.ours.stamps.get(id);
  const theirs = parsed.theirs.stamps.get(id);
  if (horizon === null || ours?.classification !== "stamped" || theirs?.classification !== "stamped") return false;
  return ours.stamp.counter > horizon && theirs.stamp.counter > horizon;
}

/**
 * The horizon is asked for once per node that both sides moved, and finding it takes a pass over
 * all stamps. Keeping it by object assumes that a parsed canvas doesn't change afterwards.
 */
const horizons = new WeakMap<ParsedCanvas, number | null>();

/** The highest counter of a canvas, or null when one of its stamps is damaged. */
function stampHorizon(canvas: ParsedCanvas): number | null {
  const known = horizons.get(canvas);
  // Null is a valid remembered answer, so only undefined means that the horizon hasn't been worked
  // out yet.
  if (known !== undefined) return known;
  // Without any stamps the horizon stays 0, so a side's counter must be at least 1 to count.
  let horizon: number | null = 0;
  for (const stamp of canvas.stamps.values()) {
    if (stamp.classification === "malformed") {
      // One damaged stamp spoils the horizon for the whole canvas, not just for its own node.
      horizon = null;
      break;
    }
    if (stamp.classification === "stamped") horizon = Math.max(horizon, stamp.stamp.counter);
  }
  horizons.set(canvas, horizon);
  return horizon;
}

/**
 * A tie between stamps is harmless when both layouts are equal, because either choice gives the
 * same result.
 */
function isLayoutOrderProven(parsed: ParsedCanvases, id: string): boolean {
  if (!areStampsTrusted(parsed, id)) return false;
  // Both nodes exist here: the check above found a stamp entry on each side, and stamps are keyed
  // by the same ids as nodes.
  const ours = parsed.ours.nodes.get(id)!;
  const theirs = parsed.theirs.nodes.get(id)!;
  return (
    compareCanvasLayoutStamps(ours[CANVAS_LAYOUT_STAMP_FIELD], theirs[CANVAS_LAYOUT_STAMP_FIELD]) !== 0 ||
    jsonEqual(layoutOf(ours), layoutOf(theirs))
  );
}

/** Whether two canvases are the same but for their viewport. */
function sameCanvas(a: ParsedCanvas, b: ParsedCanvas): boolean {
  // Nodes and edges are compared as lists, so their order counts, and so do the stamps, which are
  // members of the nodes.
  return (
    jsonEqual(a.topContent, b.topContent) &&
    jsonEqual([...a.nodes.values()], [...b.nodes.values()]) &&
    jsonEqual([...a.edges.values()], [...b.edges.values()])
  );
}

function hasChanges(side: CanvasSideSummary): boolean {
  return side.layoutChanges.length + side.contentChanges.length + side.stampChanges.length > 0;
}

/** Whether a node's layout merges apart from its content: only while it stays what it is, and we know what that is. */
export function hasLayoutOfItsOwn(versions: readonly (PlainObject | undefined)[]): boolean {
  // Missing versions are left out, so a node that only one side added can qualify. A node that
  // turned from "link-card" into "frame" gives two types and doesn't.
  const types = new Set(versions.flatMap((node) => (node ? [node["type"] as string] : [])));
  return types.size === 1 && CANVAS_NODE_TYPES.includes([...types][0]!);
}

function differenceFrom(base: ParsedCanvas, side: ParsedCanvas): CanvasSideSummary {
  const content: CanvasChange[] = [];
  const layout: CanvasChange[] = [];
  const stampChanges: string[] = [];
  // The list that a change goes into also decides its semantic, so the two can't disagree. The id
  // is left out, not set to undefined, for changes of the canvas or of an order.
  const add = (list: CanvasChange[], scope: CanvasChange["scope"], id?: string) => (change: ValueChange) => {
    list.push({ semantic: list === layout ? "layout" : "content", scope, ...(id !== undefined && { id }), ...change });
  };

  compareValues(base.topContent, side.topContent, "", add(content, "canvas"));
  for (const id of unionOf(base.nodes, side.nodes)) {
    const path = `/nodes/${escapeName(id)}`;
    const before = base.nodes.get(id);
    const after = side.nodes.get(id);
    // An added or removed node is a single change at "/nodes/<id>", not one per member. That short
    // path is what lets overlappingPaths see a clash with any change inside the node.
    if (!before || !after) {
      compareValues(before, after && withoutStamp(after), path, add(content, "node", id));
      continue;
    }
    if (jsonEqual(before, after)) continue;
    if (hasLayoutOfItsOwn([before, after])) {
      compareValues(contentOf(before), contentOf(after), path, add(content, "node", id));
      const [from, to] = [layoutOf(before), layoutOf(after)];
      // Each place is compared as a whole, so a card moved from x 0 to x 5 gives one change at
      // "/nodes/a/x" with the value 5.
      for (const place of unionOf(new Map(Object.entries(from)), new Map(Object.entries(to)))) {
        if (!jsonEqual(from[place], to[place])) {
          add(layout, "node", id)(changeOf(from[place], to[place], `${path}/${place}`));
        }
      }
    } else {
      // Here a position is content like any other member, so two different moves of such a node
      // are not settled by stamps.
      compareValues(withoutStamp(before), withoutStamp(after), path, add(content, "node", id));
    }
    // A changed stamp is neither content nor layout, but it does keep a side from counting as
    // unchanged.
    if (!jsonEqual(before[CANVAS_LAYOUT_STAMP_FIELD], after[CANVAS_LAYOUT_STAMP_FIELD])) stampChanges.push(id);
  }
  for (const id of unionOf(base.edges, side.edges)) {
    compareValues(base.edges.get(id), side.edges.get(id), `/edges/${escapeName(id)}`, add(content, "edge", id));
  }
  for (const [scope, before, after] of [
    ["node", base.nodes, side.nodes],
    ["edge", base.edges, side.edges],
  ] as const) {
    // Only ids found in both versions are compared, so adding or removing a node is no change of
    // order. From a, b, c to a, c nothing is reported; to c, a the change carries the value [c,
    // a].
    const order = [...after.keys()].filter((id) => before.has(id));
    const oldOrder = [...before.keys()].filter((id) => after.has(id));
    if (!sameOrder(order, oldOrder)) {
      add(content, scope)({ path: `/${scope}s/@order`, change: "changed", value: order });
    }
  }
  const byPath = (a: CanvasChange, b: CanvasChange) => compareText(a.path, b.path);
  return { contentChanges: content.sort(byPath), layoutChanges: layout.sort(byPath), stampChanges };
}

type ValueChange = Pick<CanvasChange, "path" | "change" | "value">;

/** Every leaf in which two values differ. Lists are leaves. */
function compareValues(before: unknown, after: unknown, path: string, emit: (change: ValueChange) => void): void {
  // The walk goes down only while both values are objects. An object that is new or gone as a
  // whole is therefore one change at its own path.
  if (isPlainObject(before) && isPlainObject(after)) {
    for (const name of unionOf(new Map(Object.entries(before)), new Map(Object.entries(after)))) {
      // Reading own members only keeps a name such as "constructor" from finding an inherited
      // value on the side that lacks it.
      const [from, to] = [before, after].map((object) => (Object.hasOwn(object, name) ? object[name] : undefined));
      compareValues(from, to, `${path}/${escapeName(name)}`, emit);
    }
  } else if (!jsonEqual(before, after)) {
    emit(changeOf(before, after, path));
  }
}

function changeOf(before: unknown, after: unknown, path: string): ValueChange {
  if (after === undefined) return { path, change: "removed" };
  return { path, change: before === undefined ? "added" : "changed", value: after };
}

/**
 * Sorting makes the result independent of the order in which either version holds its names.
 */
function unionOf(a: ReadonlyMap<string, unknown>, b: ReadonlyMap<string, unknown>): string[] {
  return [...new Set([...a.keys(), ...b.keys()])].sort(compareText);
}

function escapeName(name: string): string {
  // The "~" must be replaced first, or the "~1" made from a "/" would itself become "~01". The
  // name "a/b~c" gives "a~1b~0c".
  return name.replaceAll("~", "~0").replaceAll("/", "~1");
}

/** The places where the content changes of both sides contradict each other. */
function overlappingPaths(
  parsed: ParsedCanvases,
  ours: CanvasSideSummary,
  theirs: CanvasSideSummary,
  allowDeletionOverLayout: boolean,
): string[] {
  // Two content changes clash when they hit one path and can't be merged, or when one lies inside
  // the other. In the second case the deeper path is reported: a removed "/nodes/a" against a new
  // title gives "/nodes/a/props/title".
  const paths = new Set<string>();
  const ourChanges = new Map(ours.contentChanges.map((change) => [change.path, change]));
  const theirChanges = new Map(theirs.contentChanges.map((change) => [change.path, change]));
  for (const [path, change] of ourChanges) {
    const other = theirChanges.get(path);
    if (other && !canMerge(parsed.base, change, other)) paths.add(path);
    if (hasAncestor(path, theirChanges)) paths.add(path);
  }
  // The loop above found our changes inside theirs; this finds theirs inside ours.
  for (const path of theirChanges.keys()) if (hasAncestor(path, ourChanges)) paths.add(path);
  // Moves are not in the content maps, so a removal on one side and a move on the other would go
  // unnoticed without this pass.
  if (!allowDeletionOverLayout) {
    for (const [side, other] of [
      [ours, theirs],
      [theirs, ours],
    ] as const) {
      const moved = new Set(other.layoutChanges.map((change) => change.id));
      for (const { scope, id, path, change } of side.contentChanges) {
        // The path tells the removal of the node itself from the removal of a member inside it,
        // which carries the same scope and id.
        if (scope === "node" && change === "removed" && id && moved.has(id) && path === `/nodes/${escapeName(id)}`) {
          paths.add(path);
        }
      }
    }
  }
  return [...paths].sort(compareText);
}

function hasAncestor(path: string, changes: ReadonlyMap<string, CanvasChange>): boolean {
  // From "/nodes/a/props/title" this tries "/nodes/a/props", "/nodes/a" and "/nodes", but not the
  // path itself. Slashes within names are escaped, so every cut falls between two names.
  for (let end = path.lastIndexOf("/"); end > 0; end = path.lastIndexOf("/", end - 1)) {
    if (changes.has(path.slice(0, end))) return true;
  }
  return false;
}

/** Two changes of one place agree when they say the same, or when each adds to or takes from the same list. */
function canMerge(base: ParsedCanvas, ours: CanvasChange, theirs: CanvasChange): boolean {
  // Orders agree when the ids that both lists hold stand in the same sequence. [b, a, c] and [a,
  // c, b] don't agree, while [b, a] and [b, c, a] do.
  if (ours.path.endsWith("/@order")) {
    const [left, right] = [ours.value, theirs.value] as [string[], string[]];
    const others = new Set(right);
    const shared = new Set(left.filter((id) => others.has(id)));
    return sameOrder(
      left.filter((id) => shared.has(id)),
      right.filter((id) => shared.has(id)),
    );
  }
  // A removal has no value, so it goes into the merge as undefined.
  return mergeCanvasValues(valueAt(base, ours), ours.value, theirs.value).kind === "clean";
}

/**
 * Finds what the ancestor holds at the path of a change, or undefined when it has nothing there,
 * as when both sides added the same member.
 */
function valueAt(canvas: ParsedCanvas, change: CanvasChange): unknown {
  const names = change.path
    .slice(1)
    .split("/")
    .map((name) => name.replaceAll("~1", "/").replaceAll("~0", "~"));
  const { scope, id } = change;
  let value: unknown = canvas.topContent;
  if (scope !== "canvas") value = (scope === "node" ? canvas.nodes : canvas.edges).get(id!);
  // The path of a node or edge begins with the collection and the id, which were used for the
  // lookup above. Of "/nodes/a/props/title" only "props" and "title" are left to walk.
  for (const name of scope === "canvas" ? names : names.slice(2)) {
    value = isPlainObject(value) && Object.hasOwn(value, name) ? value[name] : undefined;
  }
  return value;
}

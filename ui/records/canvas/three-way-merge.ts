import { asPlainObject, cloneJson, isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import { ARROW_NODE, CANVAS_LAYOUT_STAMP_FIELD } from "./constants";
import { compareCanvasLayoutStamps, normalizeCanvasLayoutStamp } from "./layout-stamps";
import { mergeCanvasValues } from "./merge-values";
import { ARROW_ENDS, contentOf, joinNode, layoutOf, withoutStamp } from "./node-layout";
import {
  areStampsTrusted,
  type CanvasClassifyOptions,
  type CanvasThreeWayClassification,
  compareCanvases,
  hasLayoutOfItsOwn,
  type ParsedCanvases,
} from "./three-way-classify";
import type { ParsedCanvas } from "./three-way-read";
import type { CanvasDocument } from "./types";

export interface CanvasMergeOptions extends CanvasClassifyOptions {
  /** Theirs is the accepted version of the server: it wins where no stamp says who was later. */
  readonly acceptedIncoming?: boolean;
}

export type CanvasMergeResult =
  | {
      readonly kind: "clean";
      readonly classification: CanvasThreeWayClassification;
      readonly value: CanvasDocument;
      /** A place that someone gave a node here lost to one given elsewhere. */
      readonly discardedLocalLayout: boolean;
      readonly discardedIncomingLayout?: true;
      /** A node was moved on one side and removed on the other. */
      readonly discardedDeletionLayout?: true;
    }
  | { readonly kind: "conflict"; readonly classification: CanvasThreeWayClassification; readonly reason: string };

/**
 * Merges two versions of a canvas. Changes of content merge member by member and never silently; where both
 * sides moved one node, the later move wins.
 */
export function mergeCanvasThreeWay(
  base: unknown,
  ours: unknown,
  theirs: unknown,
  options: CanvasMergeOptions = {},
): CanvasMergeResult {
  const { classification, parsed } = compareCanvases(base, ours, theirs, options);
  const conflict = (reason: string): CanvasMergeResult => ({ kind: "conflict", classification, reason });
  if (!parsed) return conflict("invalid or unsupported Canvas prevents semantic merge");
  const acceptedIncoming = options.acceptedIncoming === true;
  switch (classification.classification) {
    case "malformed-unsupported":
      return conflict("invalid or unsupported Canvas prevents semantic merge");
    case "overlapping-content":
      return conflict("concurrent Canvas content changes require review");
    case "identical": {
      const value = withViewportOf(parsed.base, cloneJson(parsed.theirs.source));
      return { kind: "clean", classification, value, discardedLocalLayout: false };
    }
    case "one-sided": {
      const side = classification.changedSide === "ours" ? parsed.ours : parsed.theirs;
      const value = cloneJson(side.source) as unknown as CanvasDocument;
      return { kind: "clean", classification, value, discardedLocalLayout: false };
    }
    case "mixed-legacy":
      if (!acceptedIncoming) {
        return conflict("unstamped concurrent Canvas layout requires an authenticated accepted head");
      }
  }
  const content = mergeCanvasValues(
    contentProjection(parsed.base, parsed),
    contentProjection(parsed.ours, parsed),
    contentProjection(parsed.theirs, parsed),
  );
  if (content.kind === "conflict") return conflict(content.reason || "Canvas content merge failed");
  const merged = mergeLayouts(content.value as PlainObject, parsed, acceptedIncoming);
  return typeof merged === "string" ? conflict(merged) : { kind: "clean", classification, ...merged };
}

/** A canvas without the layout of the nodes whose layout merges apart. */
function contentProjection(canvas: ParsedCanvas, all: ParsedCanvases): PlainObject {
  const nodes = [...canvas.nodes].map(([id, node]) =>
    hasLayoutOfItsOwn(versionsOf(all, id)) ? contentOf(node) : withoutStamp(node),
  );
  return { ...canvas.topContent, nodes, edges: [...canvas.edges.values()] };
}

function versionsOf({ base, ours, theirs }: ParsedCanvases, id: string): (PlainObject | undefined)[] {
  return [base.nodes.get(id), ours.nodes.get(id), theirs.nodes.get(id)];
}

interface MergedLayout {
  readonly value: CanvasDocument;
  readonly discardedLocalLayout: boolean;
  readonly discardedIncomingLayout?: true;
  readonly discardedDeletionLayout?: true;
}

/** Gives every merged node its layout, or says why nobody can tell which one it is. */
function mergeLayouts(content: PlainObject, parsed: ParsedCanvases, acceptedIncoming: boolean): MergedLayout | string {
  const contents = content["nodes"] as PlainObject[];
  const kept = new Set(contents.map((node) => node["id"] as string));
  const lostOurs = losesLayout(parsed.base, parsed.ours, kept);
  const lostTheirs = losesLayout(parsed.base, parsed.theirs, kept);
  let discardedLocalLayout = lostOurs;

  const nodes: PlainObject[] = [];
  for (const node of contents) {
    const id = node["id"] as string;
    const [base, ours, theirs] = versionsOf(parsed, id);
    // The merge keeps no node that both sides lack.
    const [left, right] = [ours ?? theirs!, theirs ?? ours!];
    if (!hasLayoutOfItsOwn([base, ours, theirs])) {
      nodes.push(withStamp(node, laterStamp(left, right)));
      continue;
    }
    const [ourLayout, theirLayout] = [layoutOf(left), layoutOf(right)];
    let takesTheirs = false;
    if (jsonEqual(ourLayout, theirLayout)) {
      nodes.push(withStamp(joinNode(node, ourLayout, theirLayout), laterStamp(left, right)));
      continue;
    }
    if (base && jsonEqual(ourLayout, layoutOf(base))) {
      takesTheirs = true;
    } else if (base && !jsonEqual(theirLayout, layoutOf(base))) {
      const isTrusted = areStampsTrusted(parsed, id);
      const order = isTrusted
        ? compareCanvasLayoutStamps(left[CANVAS_LAYOUT_STAMP_FIELD], right[CANVAS_LAYOUT_STAMP_FIELD])
        : 0;
      if (order === 0 && !acceptedIncoming) {
        return isTrusted
          ? "equal Canvas layout stamps describe different layouts"
          : "concurrent Canvas layout stamps are missing or untrustworthy";
      }
      takesTheirs = order <= 0;
      if (takesTheirs) discardedLocalLayout = true;
    }
    const [from, layout, spare] = takesTheirs ? [right, theirLayout, ourLayout] : [left, ourLayout, theirLayout];
    nodes.push(withStamp(joinNode(node, layout, spare), from[CANVAS_LAYOUT_STAMP_FIELD]));
  }

  const { version, nodes: _, edges, ...others } = content;
  const isGone = (id: string) => !kept.has(id) && versionsOf(parsed, id).some((node) => node !== undefined);
  return {
    value: withViewportOf(parsed.base, {
      version,
      nodes: nodes.map((node) => withFreeEnds(node, isGone)),
      edges,
      viewport: parsed.theirs.source["viewport"],
      ...others,
    }),
    discardedLocalLayout,
    ...(lostTheirs && { discardedIncomingLayout: true }),
    ...((lostOurs || lostTheirs) && { discardedDeletionLayout: true }),
  };
}

/** One side may draw an arrow to a node that the other one removes. It lets go, as others did when that was removed. */
function withFreeEnds(node: PlainObject, isGone: (id: string) => boolean): PlainObject {
  const props = asPlainObject(node["props"]);
  const bindings = asPlainObject(props["bindings"]);
  const free = ARROW_ENDS.filter((end) => isGone(String(asPlainObject(bindings[end])["nodeId"])));
  if (node["type"] !== ARROW_NODE || free.length === 0) return node;
  const ends = Object.fromEntries(free.map((end) => [end, null]));
  return { ...node, props: { ...props, bindings: { ...bindings, ...ends } } };
}

/** Whether a side moved a node that the merged canvas lacks. */
function losesLayout(base: ParsedCanvas, side: ParsedCanvas, kept: ReadonlySet<string>): boolean {
  for (const [id, node] of side.nodes) {
    const before = base.nodes.get(id);
    if (before && !kept.has(id) && !jsonEqual(layoutOf(before), layoutOf(node))) return true;
  }
  return false;
}

function laterStamp(ours: PlainObject, theirs: PlainObject): unknown {
  const left = normalizeCanvasLayoutStamp(ours[CANVAS_LAYOUT_STAMP_FIELD]);
  const right = normalizeCanvasLayoutStamp(theirs[CANVAS_LAYOUT_STAMP_FIELD]);
  if (!left || !right) return left ?? right;
  return compareCanvasLayoutStamps(left, right) < 0 ? right : left;
}

function withStamp(node: PlainObject, stamp: unknown): PlainObject {
  return cloneJson(stamp === undefined ? node : { ...node, [CANVAS_LAYOUT_STAMP_FIELD]: stamp });
}

/** Where someone looks at is no edit: a merged canvas keeps the view of the ancestor, so that nobody's panning wins. */
function withViewportOf(base: ParsedCanvas, canvas: PlainObject): CanvasDocument {
  const viewport = isPlainObject(base.source["viewport"]) ? base.source["viewport"] : canvas["viewport"];
  const { viewport: _, ...others } = canvas;
  return { ...others, ...(viewport !== undefined && { viewport: cloneJson(viewport) }) } as unknown as CanvasDocument;
}

/*
 * Checks that a value can be compared as a canvas and indexes its nodes, stamps and edges by id,
 * leaving the members themselves as they are. Problems in the structure come back as a string,
 * while nesting that is too deep is thrown.
 */
import { nestsDeeperThan } from "../../../shared/json/bounds";
import { compareText, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { CANVAS_FILE_BOUNDS, CANVAS_LAYOUT_STAMP_FIELD, CANVAS_VERSION } from "./constants";
import { type CanvasStampClassification, classifyCanvasLayoutStamp } from "./layout-stamps";

/** A canvas taken apart for comparing. Nothing in it is normalised: a merge must not lose what it doesn't know. */
export interface ParsedCanvas {
  /**
   * The given object itself, not a copy, which is why the merge clones it before handing it out.
   */
  readonly source: PlainObject;
  /** Every top-level member but nodes, edges and viewport. */
  readonly topContent: PlainObject;
  /** By id, in the order of the document. */
  readonly nodes: ReadonlyMap<string, PlainObject>;
  /**
   * Has an entry for every node, also for those without a stamp.
   */
  readonly stamps: ReadonlyMap<string, CanvasStampClassification>;
  readonly edges: ReadonlyMap<string, PlainObject>;
}

export type CanvasProblem =
  | "not-object"
  | "unsupported-version"
  | "nodes-not-array"
  | "edges-not-array"
  | "malformed-node-identity"
  | "duplicate-node-id"
  | "malformed-edge-identity"
  | "duplicate-edge-id";

/** Takes a canvas apart, or says what makes it unusable for a merge. */
export function parseCanvas(value: unknown): ParsedCanvas | CanvasProblem {
  if (!isPlainObject(value)) return "not-object";
  // A missing version is accepted and read as the current one.
  if (value["version"] !== undefined && value["version"] !== CANVAS_VERSION) return "unsupported-version";
  // Missing lists count as empty. The defaults don't apply to null, so that is refused below.
  const { nodes = [], edges = [], viewport: _, ...others } = value;
  if (!Array.isArray(nodes)) return "nodes-not-array";
  if (!Array.isArray(edges)) return "edges-not-array";
  // The comparisons that follow walk the values recursively, so the depth has to be bounded first.
  if (nestsDeeperThan(value, CANVAS_FILE_BOUNDS.maxDepth)) throw new RangeError("The canvas is nested too deeply.");

  const nodesById = new Map<string, PlainObject>();
  for (const node of nodes as readonly unknown[]) {
    if (!isPlainObject(node) || !isName(node["id"]) || !isName(node["type"])) return "malformed-node-identity";
    if (nodesById.has(node["id"])) return "duplicate-node-id";
    nodesById.set(node["id"], node);
  }
  const edgesById = new Map<string, PlainObject>();
  for (const edge of edges as readonly unknown[]) {
    if (!isPlainObject(edge) || !isName(edge["id"])) return "malformed-edge-identity";
    if (edgesById.has(edge["id"])) return "duplicate-edge-id";
    edgesById.set(edge["id"], edge);
  }
  // With the version filled in, a document that leaves it out doesn't differ from one that states
  // it.
  const topContent = Object.entries({ ...others, version: CANVAS_VERSION }).sort(([a], [b]) => compareText(a, b));
  return {
    source: value,
    topContent: Object.fromEntries(topContent),
    nodes: nodesById,
    stamps: new Map(
      [...nodesById].map(([id, node]) => [id, classifyCanvasLayoutStamp(node[CANVAS_LAYOUT_STAMP_FIELD])]),
    ),
    edges: edgesById,
  };
}

function isName(value: unknown): value is string {
  // Text of nothing but white space is no name either.
  return typeof value === "string" && value.trim() !== "";
}

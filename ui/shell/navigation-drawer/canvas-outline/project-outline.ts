/*
 * Turns a stored canvas into lines of text for the tree. The canvas is normalized, the titles of
 * its notes are looked up, and then each frame becomes a row with its children, followed by the
 * nodes that no frame has claimed. Which frames are open matters only when the result is
 * flattened, so folding needs no new projection. No state is kept between calls; titles are as old
 * as the last projection.
 */
import { asPlainObject, cloneJson, isPlainObject } from "../../../../shared/json/values";
import {
  AGGREGATE_WIDGET_NODE,
  ANNOTATION_NODE,
  ARROW_NODE,
  BLOCK_CARD_NODE,
  FRAME_NODE,
  ITEM_CARD_NODE,
  LINK_CARD_NODE,
  MINDMAP_NODE,
  SEARCH_WIDGET_NODE,
} from "../../../records/canvas/constants";
import { textIds } from "../../../records/canvas/memberships";
import { normalizeCanvas } from "../../../records/canvas/normalize";
import type { CanvasDocument, CanvasNode } from "../../../records/canvas/types";
import { type ItemTarget, normalizeItemCardTarget } from "../../../records/item-card/targets";

/** Rows that a canvas gives at most. */
export const CANVAS_OUTLINE_MAX_ROWS = 5000;
/** The characters of a label or a summary, with the sign that it goes on. */
export const CANVAS_OUTLINE_SUMMARY_LENGTH = 120;

/** What lies on a canvas, as a line of text. */
export interface CanvasOutlineLine {
  /** "status" says that there is more than is listed. */
  readonly kind: "node" | "frame" | "status";
  /**
   * Null on the status row, whose type then serves as its key.
   */
  readonly nodeId: string | null;
  /** The type of the node. */
  readonly type: string;
  readonly label: string;
  readonly summary: string;
  /** It points at something that is no longer there. */
  readonly unavailable: boolean;
  readonly target: ItemTarget | null;
}

export interface CanvasOutlineRow extends CanvasOutlineLine {
  /** What a frame holds. */
  readonly children: readonly CanvasOutlineLine[];
}

export interface CanvasOutline {
  readonly rows: readonly CanvasOutlineRow[];
  /**
   * Counts frames, their children and the other nodes, but not the status row.
   */
  readonly total: number;
  readonly truncated: boolean;
}

export interface FlatOutlineRow extends CanvasOutlineLine {
  /** 0, or 1 inside a frame. */
  readonly depth: number;
}

/** What the vault says of the things that cards point at. */
export interface CanvasOutlineContext {
  /** The titles of the notes that are there, by id. */
  readonly notes?: ReadonlyMap<string, string>;
  /**
   * Left out, it means that nothing is known of files, and none is then called unavailable.
   */
  readonly assets?: ReadonlyMap<string, string>;
}

export type NoteLookup = (noteId: string) => { readonly title: string; readonly filename: string } | null;

/** The frames of a canvas with what they hold, and then everything else. */
export function projectCanvasOutline(value: unknown, context: CanvasOutlineContext = {}): CanvasOutline {
  const { nodes } = normalizeCanvas(value);
  const byId = new Map(nodes.map((node) => [node.id, node]));
  // Nodes that already stand under a frame. If two frames name the same node, the first one gets
  // it, and the outer list leaves it out.
  const claimed = new Set<string>();
  const rows: CanvasOutlineRow[] = [];
  let total = 0;
  let truncated = false;
  const add = (node: CanvasNode, to: CanvasOutlineLine[]) => {
    if (total >= CANVAS_OUTLINE_MAX_ROWS) truncated = true;
    else {
      const line = lineOf(node, context);
      // An annotation without text gives no line and uses up none of the limit. The length that
      // push returns is above 0, so a line counts as 1.
      if (line) total += to.push(line) > 0 ? 1 : 0;
    }
  };
  for (const frame of nodes) {
    if (frame.type !== FRAME_NODE) continue;
    if (total >= CANVAS_OUTLINE_MAX_ROWS) {
      truncated = true;
      // What the remaining frames hold stays unclaimed and reaches add further down, which lists
      // nothing more at this total.
      break;
    }
    const children: CanvasOutlineLine[] = [];
    for (const id of textIds(frame.props["childIds"])) {
      const child = byId.get(id);
      // A frame inside a frame isn't nested, since it gets a row of its own; that keeps the depth
      // at 0 or 1. Ids without a node are passed over.
      if (!child || child.type === FRAME_NODE || child.type === ARROW_NODE || claimed.has(id)) continue;
      claimed.add(id);
      add(child, children);
    }
    const label = shortText(frame.props["title"], "Frame");
    // The kind has to come after the spread, which brings "node" with it.
    rows.push({ ...lineWith(frame, label), kind: "frame", children });
    total += 1;
  }
  const others: CanvasOutlineLine[] = [];
  for (const node of nodes) {
    if (node.type !== FRAME_NODE && node.type !== ARROW_NODE && !claimed.has(node.id)) add(node, others);
  }
  if (truncated) {
    const label = `Outline limited to ${CANVAS_OUTLINE_MAX_ROWS.toLocaleString()} rows`;
    const status = { kind: "status", nodeId: null, type: "truncated", label } as const;
    others.push({ ...status, summary: "", unavailable: false, target: null });
  }
  // Only the outer object is frozen; the rows are protected by their readonly types alone.
  return Object.freeze({
    rows: [...rows, ...others.map((line) => ({ ...line, children: NO_CHILDREN }))],
    total,
    truncated,
  });
}

/** The outline of a canvas as it is stored, with the titles that its notes have now. */
export function readCanvasOutline(stored: unknown, lookUp: NoteLookup): CanvasOutline {
  const canvas = normalizeCanvas(stored);
  return projectCanvasOutline(canvas, collectOutlineNoteTitles(canvas, lookUp));
}

/** The rows in the order in which they are shown, with what the open frames hold. */
export function flattenCanvasOutline(
  outline: CanvasOutline,
  expanded: ReadonlySet<string> = new Set(),
): FlatOutlineRow[] {
  // An open frame with two children gives the depths 0, 1, 1, and a closed one just 0. The key
  // must be formed as in CanvasOutlines.toggleFrame, or an opened frame would stay shut.
  return outline.rows.flatMap(({ children, ...row }) => {
    const isOpen = expanded.has(row.nodeId ?? row.type);
    return [{ ...row, depth: 0 }, ...(isOpen ? children.map((child) => ({ ...child, depth: 1 })) : [])];
  });
}

/** The titles of the notes that a canvas points at, as far as the vault has them. */
export function collectOutlineNoteTitles(canvas: CanvasDocument, lookUp: NoteLookup): CanvasOutlineContext {
  const notes = new Map<string, string>();
  for (const { props } of canvas.nodes.slice(0, CANVAS_OUTLINE_MAX_ROWS)) {
    const target = normalizeItemCardTarget(props["target"]);
    if (target?.kind !== "meta" && target?.kind !== "block") continue;
    // A note that was found is looked up once, however many cards show it.
    const meta = notes.has(target.id) ? null : lookUp(target.id);
    // Empty titles fall through to the file name and then to the id. An entry in the map thus
    // means that the note exists, which isUnavailable relies on.
    if (meta) notes.set(target.id, meta.title || meta.filename || target.id);
  }
  return { notes };
}

const NO_CHILDREN: readonly CanvasOutlineLine[] = [];

/**
 * Null only for an annotation without text.
 */
function lineOf(node: CanvasNode, context: CanvasOutlineContext): CanvasOutlineLine | null {
  const { props } = node;
  const { search, aggregate } = props;
  const target = normalizeItemCardTarget(props["target"]);
  // For cards that take their label from what they point at. The fallback stands in when the vault
  // has no title for it.
  const pointing = (fallback: string, summary: unknown) => ({
    ...lineWith(node, shortText(labelOf(target, context), fallback)),
    summary: shortText(summary),
    unavailable: isUnavailable(target, context),
    target: target && cloneJson(target),
  });
  switch (node.type) {
    case ANNOTATION_NODE: {
      const text = shortText(props["text"]);
      return text ? lineWith(node, text) : null;
    }
    case ITEM_CARD_NODE:
      return pointing("Unavailable item", target?.kind === "block" ? `Block ${target.blockId}` : "");
    case BLOCK_CARD_NODE:
      return pointing("Unavailable block", props["lastKnownText"]);
    case MINDMAP_NODE:
      return pointing("Mind map", props["lastKnownText"]);
    // The card's own title wins over the name of its target, and the target over the bare address.
    case LINK_CARD_NODE: {
      const url = normalizeItemCardTarget({ kind: "url", url: props["url"] });
      const link = target ?? url;
      const label = shortText(props["title"]) || shortText(labelOf(link, context), "Link");
      return { ...lineWith(node, label), summary: shortText(props["provider"]), target: link && cloneJson(link) };
    }
    case SEARCH_WIDGET_NODE: {
      // A mark on the whole node hides title and query, leaving "Search" and "Unavailable query".
      // With a mark on the search alone, both are still read from it.
      const unavailable = isMarkedUnavailable(props) || isMarkedUnavailable(search);
      const { title, query } = isMarkedUnavailable(props) ? {} : asPlainObject(search);
      return {
        ...lineWith(node, shortText(title, "Search")),
        summary: shortText(query, "Unavailable query"),
        unavailable,
      };
    }
    case AGGREGATE_WIDGET_NODE: {
      const unavailable = isMarkedUnavailable(props) || isMarkedUnavailable(aggregate);
      const { metrics, query } = isMarkedUnavailable(props) ? {} : asPlainObject(aggregate);
      const labels = (Array.isArray(metrics) ? metrics : []).map((metric) => shortText(asPlainObject(metric)["label"]));
      // Metrics labelled "Sum", "" and "Count" give "Sum, Count". The query is used only when no
      // label is left.
      const summary = shortText(labels.filter(Boolean).join(", ") || query, "Unavailable aggregate");
      return { ...lineWith(node, "Aggregate"), summary, unavailable };
    }
    default:
      // A type like "sticky-note" would read "sticky note" when the node has no title.
      return lineWith(node, shortText(props["title"]) || node.type.replaceAll("-", " "));
  }
}

function lineWith({ id, type }: CanvasNode, label: string): CanvasOutlineLine {
  return { kind: "node", nodeId: id, type, label, summary: "", unavailable: false, target: null };
}

function labelOf(target: ItemTarget | null, { notes, assets }: CanvasOutlineContext): string | undefined {
  switch (target?.kind) {
    case "meta":
    case "block":
      return notes?.get(target.id);
    case "asset":
      // A file without a known title goes by the last part of its path: "a/b/c.pdf" gives "c.pdf".
      return assets?.get(target.path) ?? target.path.split("/").at(-1);
    case "url":
      return target.url;
    default:
      return undefined;
  }
}

/**
 * The two maps differ when they are missing: without notes every note counts as gone, without
 * assets no file does. readCanvasOutline passes notes alone.
 */
function isUnavailable(target: ItemTarget | null, { notes, assets }: CanvasOutlineContext): boolean {
  if (target?.kind === "meta" || target?.kind === "block") return !notes?.has(target.id);
  return target?.kind === "asset" && assets !== undefined && !assets.has(target.path);
}

function isMarkedUnavailable(value: unknown): boolean {
  return isPlainObject(value) && value["unavailable"] === true;
}

/**
 * Puts text on one line and cuts it to the limit: 120 characters stay whole, while 121 become the
 * first 119 and the sign. Anything that isn't a string, or is blank, gives the fallback.
 */
function shortText(value: unknown, fallback = ""): string {
  const text = typeof value === "string" ? value.replace(/\s+/g, " ").trim() : "";
  if (text === "") return fallback;
  return text.length > CANVAS_OUTLINE_SUMMARY_LENGTH ? `${text.slice(0, CANVAS_OUTLINE_SUMMARY_LENGTH - 1)}…` : text;
}

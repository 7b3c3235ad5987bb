import type { MarkdownItem } from "../panel-items";
import type { FlatOutlineRow } from "./project-outline";

/** A line under an open canvas: something that lies on it, or how reading it goes. */
export interface OutlineItem {
  readonly kind: "outline";
  readonly key: string;
  readonly name: string;
  readonly canvas: MarkdownItem;
  readonly row: FlatOutlineRow | null;
  readonly state: "row" | "loading" | "error";
  readonly depth: number;
  /** Its place among the lines that it stands with, from 1. */
  readonly position: number;
  readonly siblings: number;
  /** Of frames alone. */
  readonly expanded?: boolean;
}

/** What the tree asks about open canvases. */
export interface OutlineRows {
  readonly hasOpen: boolean;
  isOpen(canvasId: string): boolean;
  itemsOf(canvas: MarkdownItem): readonly OutlineItem[];
}

export const isCanvas = (item: { readonly kind: string }): item is MarkdownItem =>
  (item.kind === "note" || item.kind === "bare") && (item as MarkdownItem).meta.type === "canvas";

export function outlineItems(
  canvas: MarkdownItem,
  rows: readonly FlatOutlineRow[],
  openFrames: ReadonlySet<string>,
): OutlineItem[] {
  const counts: number[] = [];
  const groups = rows.map(({ depth }, index) => {
    if (index === 0 || depth > rows[index - 1]!.depth) counts.push(0);
    // Lines of the outer list go on counting behind those of a frame.
    const group = depth === 0 ? 0 : counts.length - 1;
    counts[group]! += 1;
    return { group, position: counts[group]! };
  });
  return rows.map((row, index) => {
    const { group, position } = groups[index]!;
    return {
      kind: "outline",
      key: `outline:${canvas.meta.id}:${row.nodeId ?? row.type}`,
      name: row.label,
      canvas,
      row,
      state: "row",
      depth: row.depth,
      position,
      siblings: counts[group]!,
      ...(row.kind === "frame" && { expanded: openFrames.has(row.nodeId ?? row.type) }),
    };
  });
}

export function statusItem(canvas: MarkdownItem, state: "loading" | "error"): OutlineItem {
  const name = state === "loading" ? "Loading outline…" : "Outline unavailable. Retry";
  const key = `outline:${canvas.meta.id}:${state}`;
  return { kind: "outline", key, name, canvas, row: null, state, depth: 0, position: 1, siblings: 1 };
}

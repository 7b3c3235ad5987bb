/*
 * Turns the stored state of a mind map into values that can be drawn, falling back to a default
 * for a damaged member instead of failing. normalizeMindmapProps works on a copy and hands layout
 * and overrides to their own functions.
 */
import { asPlainObject, cloneJson, isPlainObject } from "../../../shared/json/values";
import { normalizeItemCardTarget } from "../item-card/targets";
import { MINDMAP_CONNECTOR_STYLES, MINDMAP_DIRECTIONS } from "./constants";
import type { CanvasPoint, CanvasProps } from "./types";

/** How the mind map of a canvas node is drawn. Its structure is the note's. */
export interface MindmapLayout {
  readonly rootX: number;
  readonly rootY: number;
  readonly direction: (typeof MINDMAP_DIRECTIONS)[number];
  /**
   * Absent unless a known style was stored; no default is filled in, unlike for the direction.
   */
  readonly connector?: (typeof MINDMAP_CONNECTOR_STYLES)[number];
  readonly showAllText?: boolean;
}

/** The props that a stored mind map means. Members that aren't its own stay. */
export function normalizeMindmapProps(value: unknown): CanvasProps {
  const props = cloneJson(asPlainObject(value));
  const target = normalizeItemCardTarget(props["target"]);
  // The repaired members follow the spread, so they replace the stored ones. A target of any kind
  // but "meta" becomes null, and showBlocks is true only for true itself, not for the text "true".
  return {
    ...props,
    target: target?.kind === "meta" ? target : null,
    layout: normalizeMindmapLayout(props["layout"]),
    overrides: normalizeOverrides(props["overrides"]),
    showBlocks: props["showBlocks"] === true,
    lastKnownText: typeof props["lastKnownText"] === "string" ? props["lastKnownText"] : "",
  };
}

/**
 * Builds the layout from known members alone, so others in it are dropped. Numbers aren't read
 * from text: rootX "5" with rootY 20 gives 0 and 20.
 */
export function normalizeMindmapLayout(value: unknown): MindmapLayout {
  const layout = asPlainObject(value);
  const connector = MINDMAP_CONNECTOR_STYLES.find((style) => style === layout["connector"]);
  const { rootX, rootY, showAllText } = layout;
  return {
    rootX: isFiniteNumber(rootX) ? rootX : 0,
    rootY: isFiniteNumber(rootY) ? rootY : 0,
    direction: MINDMAP_DIRECTIONS.find((direction) => direction === layout["direction"]) ?? "balanced",
    ...(connector && { connector }),
    ...(typeof showAllText === "boolean" && { showAllText }),
  };
}

/** Where people moved headings to, by the anchor of the heading. */
function normalizeOverrides(value: unknown): Record<string, CanvasPoint> {
  const overrides: Record<string, CanvasPoint> = {};
  for (const [anchor, position] of Object.entries(asPlainObject(value))) {
    if (!isPlainObject(position)) continue;
    const { x, y } = position;
    // A position counts only as a whole: one with x 10 and no y is left out.
    if (isFiniteNumber(x) && isFiniteNumber(y)) overrides[anchor] = { x, y };
  }
  return overrides;
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value);
}

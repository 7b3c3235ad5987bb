import type { InkSheet, InkStyle, InkTool } from "../../records/ink/types";
import type { InkCommand } from "../contracts/command";
import { type InkEditPlan, type InkPlanIds, planned, rejected } from "./plan";

/** How something is drawn, whatever the name of that style in a sheet. */
export type InkStyleLook = Omit<InkStyle, "id">;

/** The style of a sheet that looks like this. */
export function findMatchingStyle(sheet: InkSheet, look: InkStyleLook): InkStyle | null {
  const key = lookKey(look);
  const matching = Object.values(sheet.styles).filter((style) => lookKey(style) === key);
  return matching.reduce<InkStyle | null>((first, style) => (first && first.id < style.id ? first : style), null);
}

function lookKey({ brush, width, opacity, color }: InkStyleLook): string {
  const shade = color.kind === "palette" ? color.key : color.value;
  return JSON.stringify([brush.id, brush.version, brush.base, width, opacity, color.kind, shade]);
}

export type InkStylePlan =
  | { readonly status: "existing"; readonly styleId: string; readonly actions: readonly [] }
  | { readonly status: "planned"; readonly styleId: string; readonly actions: readonly InkCommand[] };

/** The style in which the next stroke is written, made if the sheet has none that looks like it. */
export function planEnsureStyle(sheet: InkSheet, look: InkStyleLook, { allocate }: InkPlanIds): InkStylePlan {
  const known = findMatchingStyle(sheet, look);
  if (known) return Object.freeze({ status: "existing", styleId: known.id, actions: [] as const });
  const style = { id: allocate(), ...look };
  const add: InkCommand = { kind: "addInk", strokes: [], placements: [], styles: [style] };
  return Object.freeze({ status: "planned", styleId: style.id, actions: Object.freeze([add]) });
}

export interface InkPaletteChoice {
  readonly base: InkTool;
  readonly key: string;
  /** For strokes of the other tool, which have no width of their own here. */
  readonly fallback: InkStyleLook;
}

/** Gives strokes a colour of the pen's or the highlighter's palette. They keep their width. */
export function planPaletteColor(
  sheet: InkSheet,
  strokeIds: readonly string[],
  { base, key, fallback }: InkPaletteChoice,
  ids: InkPlanIds,
): InkEditPlan {
  const placed = placedStrokes(sheet, strokeIds);
  if (placed.length === 0) return rejected("Select ink first");
  const groups = new Map<string, { readonly look: InkStyleLook; readonly strokeIds: string[] }>();
  for (const id of placed) {
    const own = sheet.styles[sheet.placements[id]!.styleId]!;
    const { brush, width, opacity } = own.brush.base === base ? own : fallback;
    const look: InkStyleLook = { brush, width, opacity, color: { kind: "palette", key } };
    if (lookKey(own) === lookKey(look)) continue;
    const group = groups.get(lookKey(look)) ?? { look, strokeIds: [] };
    group.strokeIds.push(id);
    groups.set(lookKey(look), group);
  }
  return planned([...groups.values()].map((group) => restyleCommand(sheet, group.strokeIds, group.look, ids)));
}

function placedStrokes(sheet: InkSheet, strokeIds: readonly string[]): readonly string[] {
  return [...new Set(strokeIds)].filter((id) => Object.hasOwn(sheet.placements, id));
}

function restyleCommand(
  sheet: InkSheet,
  strokeIds: readonly string[],
  look: InkStyleLook,
  { allocate }: InkPlanIds,
): InkCommand {
  const known = findMatchingStyle(sheet, look);
  if (known) return { kind: "restyle", strokeIds, styleId: known.id };
  return { kind: "restyle", strokeIds, style: { id: allocate(), ...look } };
}

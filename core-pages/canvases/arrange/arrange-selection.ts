import { seededRandom, shuffle } from "../../../shared/shuffle";
import { arrowNodeRect } from "../../../ui/records/canvas/arrows";
import { isCanvasNodeLocked } from "../../../ui/records/canvas/normalize";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import { besideFrames } from "./beside-frames";
import { LAYOUT_COMMANDS, type LayoutCommand, layoutArrangement, type NodeMove } from "./layouts";
import { ARRANGE_GAP, MAX_SORTED_CARDS } from "./limits";
import { arrangeableSelection, framesByChild } from "./selection";
import { type KeyOf, type SortDirection, sortNodesByKey } from "./sort-keys";

export interface ArrangeOptions {
  readonly gap?: number;
  /** The same seed shuffles the same selection the same way. */
  readonly seed?: number;
  readonly keyOf?: KeyOf;
  readonly direction?: SortDirection;
}

export type ArrangeBlockedReason = "too-few" | "too-many" | "spans-frames" | "unknown-command";

export type ArrangeResult =
  | {
      readonly status: "ok";
      readonly moves: readonly NodeMove[];
      readonly skippedLocked: number;
      /** A frame was in the way, and the cards are beside it now. */
      readonly isAside: boolean;
    }
  | { readonly status: "blocked"; readonly reason: ArrangeBlockedReason; readonly skippedLocked: number };

/** Works out where an arrange command puts the selected cards. Locked ones stay, and are counted. */
export function arrangeCanvasSelection(
  nodes: readonly CanvasNode[],
  selectedIds: Iterable<string>,
  command: string,
  { gap = ARRANGE_GAP, seed = Date.now(), keyOf = () => null, direction }: ArrangeOptions = {},
): ArrangeResult {
  const selection = arrangeableSelection(nodes, selectedIds);
  const cards = selection.filter((node) => !isCanvasNodeLocked(node));
  const skippedLocked = selection.length - cards.length;
  const blocked = (reason: ArrangeBlockedReason) => ({ status: "blocked", reason, skippedLocked }) as const;
  if (cards.length < 2) return blocked("too-few");
  if (command === "sort" && cards.length > MAX_SORTED_CARDS) return blocked("too-many");

  const groups = groupByFrame(nodes, cards);
  let moves: readonly NodeMove[];
  let isAside = false;
  if (isLayout(command)) {
    if (groups.length > 1) return blocked("spans-frames");
    const ordered = isOverlapping(command) ? inDrawingOrder(nodes, cards) : cards;
    const places = layoutArrangement(ordered, command, Math.max(0, gap));
    moves = besideFrames(nodes, places);
    isAside = moves !== places;
  } else if (command === "shuffle") {
    const random = seededRandom(Math.floor(seed));
    moves = groups.flatMap((group) => exchangePlaces(group, shuffle(group, random)));
  } else if (command === "sort") {
    moves = groups.flatMap((group) => exchangePlaces(group, sortNodesByKey(group, keyOf, direction)));
  } else {
    return blocked("unknown-command");
  }
  const byId = new Map(cards.map((card) => [card.id, arrowNodeRect(card)]));
  const isMove = ({ id, x, y }: NodeMove) => x !== byId.get(id)!.x || y !== byId.get(id)!.y;
  return { status: "ok", moves: moves.filter(isMove), skippedLocked, isAside };
}

function isLayout(command: string): command is LayoutCommand {
  return (LAYOUT_COMMANDS as readonly string[]).includes(command);
}

function isOverlapping(command: LayoutCommand): boolean {
  return command === "stack" || command === "diagonalStack";
}

/** In a stack each card must lie above the one before, or it would hide that one's title. */
function inDrawingOrder(nodes: readonly CanvasNode[], cards: readonly CanvasNode[]): CanvasNode[] {
  const chosen = new Set(cards);
  return nodes.filter((node) => chosen.has(node));
}

/** The cards of each frame, and those outside of all. */
function groupByFrame(nodes: readonly CanvasNode[], cards: readonly CanvasNode[]): (readonly CanvasNode[])[] {
  const frames = framesByChild(nodes);
  const groups = new Map<CanvasNode | undefined, CanvasNode[]>();
  for (const card of cards) {
    const frame = frames.get(card.id);
    const group = groups.get(frame);
    if (group) group.push(card);
    else groups.set(frame, [card]);
  }
  return [...groups.values()];
}

/** Puts the cards into the places that the group holds already, in a new order. */
function exchangePlaces(group: readonly CanvasNode[], ordered: readonly CanvasNode[]): NodeMove[] {
  return ordered.map(({ id }, index) => {
    const { x, y } = arrowNodeRect(group[index]!);
    return { id, x, y };
  });
}

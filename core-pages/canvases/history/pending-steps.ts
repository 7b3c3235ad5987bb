import { ARROW_NODE, PILE_NODE } from "../../../ui/records/canvas/constants";
import { flowToCanvas } from "../../../ui/records/canvas/flow";
import type { CanvasDocument } from "../../../ui/records/canvas/types";
import type { CanvasNodeList } from "../contracts/editor";
import { typedMember } from "./typing";

/** Nobody does two things within this time. A key that is held down, or a colour that is dragged, is one thing. */
const ONE_ACT_MS = 100;

interface Step {
  readonly nodes: CanvasNodeList;
  readonly at: number;
  /** The node whose text was typed, when that is all that happened. */
  readonly typedId: string | null;
}

/**
 * What was done since the last save. Quick things are saved together, but each can be taken back for itself: so the
 * board is remembered as it was after each of them.
 */
export class PendingSteps {
  private steps: Step[] = [];
  private last: CanvasNodeList = [];

  /** Something was done, and the board is now so. */
  add(nodes: CanvasNodeList, at: number = performance.now()): void {
    const typedId = typedNodeId(this.last, nodes);
    const before = this.steps.at(-1);
    const isQuick = before && at - before.at <= ONE_ACT_MS && !removesNode(this.last, nodes);
    const isSameAct = before && (isQuick || (typedId !== null && typedId === before.typedId));
    if (isSameAct) this.steps.pop();
    this.steps.push({ nodes, at, typedId: isSameAct && before.typedId !== typedId ? null : typedId });
    this.last = nodes;
  }

  /** The boards between the last save and the one that begins with these nodes. */
  take(nodes: CanvasNodeList): readonly CanvasNodeList[] {
    const between = this.steps.slice(0, -1).map((step) => step.nodes);
    this.steps = [];
    this.last = nodes;
    return between;
  }
}

/** The canvases that a save went through, from the one before it to the one that it wrote. */
export function* savedSteps(
  { before, after }: { readonly before: CanvasDocument; readonly after: CanvasDocument },
  between: readonly CanvasNodeList[],
): Iterable<readonly [before: CanvasDocument, after: CanvasDocument]> {
  let previous = before;
  for (const nodes of between) {
    const next = flowToCanvas(nodes, before);
    yield [previous, next];
    previous = next;
  }
  yield [previous, after];
}

/**
 * Keys that waited for a slow machine come at once. What was written before a node went must come back with it. A pile
 * goes by itself when its last card is taken.
 */
function removesNode(before: CanvasNodeList, after: CanvasNodeList): boolean {
  if (after.length >= before.length) return false;
  const left = new Set(after.map(({ id }) => id));
  return before.some(({ id, type }) => type !== PILE_NODE && !left.has(id));
}

function typedNodeId(before: CanvasNodeList, after: CanvasNodeList): string | null {
  if (before.length !== after.length) return null;
  let typedId: string | null = null;
  for (const [index, node] of after.entries()) {
    const old = before[index]!;
    // Selected or measured, or an arrow that follows the size of the text.
    if (old === node || node.type === ARROW_NODE || (old.data === node.data && old.position === node.position))
      continue;
    const isMoved = old.position.x !== node.position.x || old.position.y !== node.position.y;
    if (typedId !== null || isMoved || old.id !== node.id || !typedMember(old.data.props, node.data.props)) return null;
    typedId = node.id;
  }
  return typedId;
}

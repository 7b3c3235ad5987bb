/*
 * Draws a connector that runs down a spine set in from the parent's edge, rounds one corner and
 * goes across to the block's near edge, mirrored when the side is negative.
 */
import { STACK_INSET, STACK_RADIUS } from "./constants";
import { type ConnectorBox, pathNumber } from "./geometry";

/** The line from a heading down to a text that stands in the list below it. */
export function stackedConnectorPath(parent: ConnectorBox, block: ConnectorBox): string {
  const isLeft = (block.side ?? 0) < 0;
  const spine = isLeft ? parent.x + parent.width - STACK_INSET : parent.x + STACK_INSET;
  const start = parent.y + parent.height;
  const end = block.y + block.height / 2;
  const edge = isLeft ? block.x + block.width : block.x;
  const across = isLeft ? spine - edge : edge - spine;
  // With 4 units left across, the bend takes at most 4. A distance below zero counts as 0, which
  // leaves a sharp corner.
  const radius = Math.min(STACK_RADIUS, Math.max(0, end - start), Math.max(0, across));
  const turned = isLeft ? spine - radius : spine + radius;
  const [x, y, bend, to, near] = [spine, start, end - radius, turned, edge].map(pathNumber);
  return `M ${x} ${y} V ${bend} Q ${x} ${pathNumber(end)}, ${to} ${pathNumber(end)} H ${near}`;
}

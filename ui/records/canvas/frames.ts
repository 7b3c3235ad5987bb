import { FRAME_CONTENT_PADDING, FRAME_NODE, minimumSizeForType } from "./constants";
import type { CanvasNode, CanvasRect } from "./types";

/** Whether a node's centre lies in a frame, its edge included. */
export function frameContainsNodeCenter(frame: CanvasRect, node: CanvasRect): boolean {
  const x = node.x + node.width / 2;
  const y = node.y + node.height / 2;
  return x >= frame.x && x <= frame.x + frame.width && y >= frame.y && y <= frame.y + frame.height;
}

/** The smallest frame that a node lies in; of two equal ones the later. */
export function findContainingFrame(
  node: CanvasNode | null | undefined,
  frames: readonly CanvasNode[] | null | undefined,
): CanvasNode | null {
  if (!node || node.type === FRAME_NODE || !frames) return null;
  let found: CanvasNode | null = null;
  for (const frame of frames) {
    if (frame.type !== FRAME_NODE || !frameContainsNodeCenter(frame, node)) continue;
    if (!found || frame.width * frame.height <= found.width * found.height) found = frame;
  }
  return found;
}

/** The bounds of a frame grown so far that they hold a node. A node that lies inside leaves them as they are. */
export function expandFrameBoundsToInclude(
  frame: CanvasNode | null | undefined,
  node: CanvasNode | null | undefined,
  padding?: number,
): CanvasRect | null {
  if (frame?.type !== FRAME_NODE || !node || node.type === FRAME_NODE) return null;
  const room = paddingOf(padding);
  const frameRight = frame.x + frame.width;
  const frameBottom = frame.y + frame.height;
  const nodeRight = node.x + node.width;
  const nodeBottom = node.y + node.height;
  const x = node.x < frame.x ? node.x - room : frame.x;
  const y = node.y < frame.y ? node.y - room : frame.y;
  const right = nodeRight > frameRight ? nodeRight + room : frameRight;
  const bottom = nodeBottom > frameBottom ? nodeBottom + room : frameBottom;
  return { x, y, width: right - x, height: bottom - y };
}

/** The bounds that a frame takes around its children. */
export function fitFrameBoundsToChildren(
  frame: CanvasNode | null | undefined,
  children: readonly (CanvasNode | null | undefined)[],
  padding?: number,
): CanvasRect | null {
  if (frame?.type !== FRAME_NODE) return null;
  const room = paddingOf(padding);
  let [x, y] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  let [right, bottom] = [Number.NEGATIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const child of children) {
    if (!child || child.type === FRAME_NODE) continue;
    x = Math.min(x, child.x - room);
    y = Math.min(y, child.y - room);
    right = Math.max(right, child.x + child.width + room);
    bottom = Math.max(bottom, child.y + child.height + room);
  }
  if (x === Number.POSITIVE_INFINITY) return null;
  const minimum = minimumSizeForType(FRAME_NODE);
  return { x, y, width: Math.max(minimum.width, right - x), height: Math.max(minimum.height, bottom - y) };
}

function paddingOf(padding: number | undefined): number {
  return Math.max(0, Number.isFinite(padding) ? (padding as number) : FRAME_CONTENT_PADDING);
}

import type { CanvasViewport } from "../../../ui/vault/canvas/records/types";

const MAX_VIEWPORTS = 50;
/** Nobody wants to go back by a few pixels. */
const SMALLEST_MOVE = 40;
const SMALLEST_ZOOM = 1.1;

export interface ViewportHistoryState {
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
}

/** Where somebody has looked on a board, as a browser's history has pages. */
export class ViewportHistory {
  private readonly viewports: CanvasViewport[] = [];
  private at = -1;

  /** The view came to rest somewhere. */
  visit(viewport: CanvasViewport): void {
    const current = this.viewports[this.at];
    if (current && isNear(current, viewport)) return;
    this.viewports.splice(this.at + 1, Number.POSITIVE_INFINITY, viewport);
    if (this.viewports.length > MAX_VIEWPORTS) this.viewports.shift();
    this.at = this.viewports.length - 1;
  }

  /** The viewport one step away, or null at the end. */
  go(direction: "back" | "forward"): CanvasViewport | null {
    const next = this.at + (direction === "back" ? -1 : 1);
    const viewport = this.viewports[next];
    if (!viewport) return null;
    this.at = next;
    return viewport;
  }

  state(): ViewportHistoryState {
    return { canGoBack: this.at > 0, canGoForward: this.at < this.viewports.length - 1 };
  }
}

function isNear(a: CanvasViewport, b: CanvasViewport): boolean {
  const ratio = a.zoom / b.zoom;
  return (
    Math.abs(a.x - b.x) < SMALLEST_MOVE &&
    Math.abs(a.y - b.y) < SMALLEST_MOVE &&
    Math.max(ratio, 1 / ratio) < SMALLEST_ZOOM
  );
}

import type { CanvasViewport } from "../../../ui/records/canvas/types";
import type { CanvasEditorInternals } from "../contracts/editor";

const MAX_VIEWPORTS = 50;
/** Nobody wants to go back by a few pixels. */
const SMALLEST_MOVE = 40;
const SMALLEST_ZOOM = 1.1;

export interface ViewportHistoryState {
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
}

/** The view has come to rest when it hasn't moved for so long. */
const REST_MS = 500;

const histories = new WeakMap<CanvasEditorInternals, ViewportHistory>();

/** Where people have looked on this board since it was opened. */
export function viewportHistoryOf(editor: CanvasEditorInternals): ViewportHistory {
  const known = histories.get(editor);
  if (known) return known;
  const history = new ViewportHistory();
  histories.set(editor, history);
  let timer: ReturnType<typeof setTimeout> | undefined;
  let last: CanvasViewport | null = null;
  editor.view.subscribe(() => {
    const { viewport } = editor.view.get();
    if (viewport === last || !editor.isLoaded()) return;
    last = viewport;
    clearTimeout(timer);
    timer = setTimeout(() => history.visit(viewport), REST_MS);
  });
  return history;
}

export function goToViewport(editor: CanvasEditorInternals, direction: "back" | "forward"): void {
  const viewport = viewportHistoryOf(editor).go(direction);
  if (viewport) editor.setViewport(viewport, { duration: 200 });
}

/** Viewports to go back and forward through, as a browser's history has pages. */
export class ViewportHistory {
  private readonly listeners = new Set<() => void>();
  private current: ViewportHistoryState = { canGoBack: false, canGoForward: false };
  private readonly viewports: CanvasViewport[] = [];
  private at = -1;

  /** The same record until it says something else. */
  state = (): ViewportHistoryState => this.current;

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  /** The view came to rest somewhere. */
  visit(viewport: CanvasViewport): void {
    const current = this.viewports[this.at];
    if (current && isNear(current, viewport)) return;
    this.viewports.splice(this.at + 1, Number.POSITIVE_INFINITY, viewport);
    if (this.viewports.length > MAX_VIEWPORTS) this.viewports.shift();
    this.at = this.viewports.length - 1;
    this.tell();
  }

  /** The viewport one step away, or null at the end. */
  go(direction: "back" | "forward"): CanvasViewport | null {
    const next = this.at + (direction === "back" ? -1 : 1);
    const viewport = this.viewports[next];
    if (!viewport) return null;
    this.at = next;
    this.tell();
    return viewport;
  }

  private tell(): void {
    this.current = { canGoBack: this.at > 0, canGoForward: this.at < this.viewports.length - 1 };
    for (const listener of [...this.listeners]) listener();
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

import {
  type FocusEvent as ReactFocusEvent,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { useCanvasEditor } from "../board/editor-context";
import { useBoardView } from "../board/use-board";
import type { Optional, PaletteAction } from "../contracts/palette";
import { Icon } from "./icon";
import { CanvasPalette } from "./palette";
import { COLOR_PICKER } from "./popover";

const SHOW_DELAY_MS = 120;
const HIDE_DELAY_MS = 260;

/** Between the toolbar and the edge of the board, in pixels of the screen. */
const EDGE_MARGIN = 8;

interface NodeHoverPaletteProps {
  readonly actions: readonly Optional<PaletteAction>[];
  readonly isMovable: boolean;
}

/** The toolbar over a node, with the handle to drag it by. */
export function NodeHoverPalette({ actions, isMovable }: NodeHoverPaletteProps) {
  const palette = useRef<HTMLDivElement>(null);
  const editor = useCanvasEditor();
  const viewport = useBoardView(editor, (view) => view.viewport);
  useLayoutEffect(() => keepInView(palette.current, viewport.zoom), [viewport]);
  useLayoutEffect(() => raiseIfCovered(palette.current), []);
  return (
    <CanvasPalette
      paletteRef={palette}
      className="canvas-node-hover-palette"
      ariaLabel="Canvas item actions"
      actions={actions}
    >
      {isMovable && (
        <button
          type="button"
          className="kit-icon-button kit-icon-button--small canvas-node-palette-btn canvas-node-drag-handle"
          data-tooltip="Drag to move"
          aria-label="Move canvas item"
        >
          <Icon name="drag" />
        </button>
      )}
    </CanvasPalette>
  );
}

/** Keeps a toolbar as large as everywhere, whatever the zoom, and never cut off where the board ends. */
export function keepInView(palette: HTMLElement | null, zoom: number): void {
  const board = palette?.closest(".canvas-board")?.getBoundingClientRect();
  if (!palette || !board) return;
  const move = (x: number, y: number) => {
    palette.style.setProperty("--palette-x", `${x / zoom}px`);
    palette.style.setProperty("--palette-y", `${y / zoom}px`);
  };
  palette.style.setProperty("--palette-scale", String(1 / zoom));
  palette.style.visibility = "";
  move(0, 0);
  const box = palette.getBoundingClientRect();
  const fromLeft = Math.max(0, board.left + EDGE_MARGIN - box.left);
  const fromRight = Math.min(0, board.right - EDGE_MARGIN - box.right);
  const fromTop = Math.max(0, board.top + EDGE_MARGIN - box.top);
  move(fromLeft || fromRight, fromTop);
  // Within a frame whose upper edge is out of view, its cards would lie over the toolbar.
  if (fromTop > 0 && isCovered(palette)) palette.style.visibility = "hidden";
}

/** Lifts a card over the one beside it, which covers its toolbar, unless something lies on the card: that stays in sight. */
function raiseIfCovered(palette: HTMLElement | null): (() => void) | undefined {
  const card = palette?.closest<HTMLElement>(".react-flow__node");
  if (!palette || !card || !isCovered(palette)) return;
  const box = card.getBoundingClientRect();
  const layer = Number(card.style.zIndex);
  const liesOnIt = (other: HTMLElement) => {
    // An arrow ends at its card, and its element is as large as the way that it goes.
    if (other === card || other.matches(".react-flow__node-arrow") || Number(other.style.zIndex) < layer) return false;
    const { left, right, top, bottom } = other.getBoundingClientRect();
    return left < box.right && right > box.left && top < box.bottom && bottom > box.top;
  };
  if ([...(card.parentElement?.children ?? [])].some((other) => liesOnIt(other as HTMLElement))) return;
  card.toggleAttribute("data-raised", true);
  return () => card.removeAttribute("data-raised");
}

function isCovered(element: HTMLElement): boolean {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  return [left + EDGE_MARGIN, (left + right) / 2, right - EDGE_MARGIN].some((x) => {
    const uppermost = document.elementFromPoint(x, (top + bottom) / 2);
    return uppermost !== null && !element.contains(uppermost);
  });
}

export interface HoverPaletteVisibility {
  readonly visible: boolean;
  /** For the node's frame. */
  readonly frameRef: RefObject<HTMLDivElement>;
  readonly eventHandlers: {
    readonly onMouseEnter: () => void;
    readonly onMouseLeave: () => void;
    readonly onFocus: () => void;
    readonly onBlur: (event: ReactFocusEvent<HTMLElement>) => void;
  };
}

/** When the toolbar of a node shows: a moment after the pointer came, so that crossing the board stays calm. */
export function useHoverPaletteVisibility(disabled: boolean): HoverPaletteVisibility {
  const [visible, setVisible] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>();
  const frameRef = useRef<HTMLDivElement>(null);
  const isPointedAt = useRef(false);
  /** What a button of the toolbar opened. It would close with its button, so the toolbar stays as long. */
  const colorPicker = useRef<Element | null>(null);
  const change = useCallback((next: boolean, delay: number) => {
    clearTimeout(timer.current);
    if (delay === 0) setVisible(next);
    else if (next || !colorPicker.current?.isConnected) timer.current = setTimeout(() => setVisible(next), delay);
  }, []);
  useEffect(() => {
    if (disabled) change(false, 0);
    return () => clearTimeout(timer.current);
  }, [disabled, change]);
  const eventHandlers = useMemo(
    () => ({
      onMouseEnter() {
        isPointedAt.current = true;
        if (!disabled) change(true, SHOW_DELAY_MS);
      },
      onMouseLeave() {
        isPointedAt.current = false;
        change(false, HIDE_DELAY_MS);
      },
      onFocus: () => !disabled && change(true, 0),
      onBlur({ currentTarget, relatedTarget }: ReactFocusEvent<HTMLElement>) {
        if (currentTarget.contains(relatedTarget)) return;
        colorPicker.current = relatedTarget?.closest(COLOR_PICKER) ?? null;
        if (colorPicker.current) {
          const leave = () => !isPointedAt.current && change(false, HIDE_DELAY_MS);
          document.addEventListener("quimbel:color-picker-close", leave, { capture: true, once: true });
        }
        change(false, HIDE_DELAY_MS);
      },
    }),
    [disabled, change],
  );
  // The keyboard chooses the component's element around the frame, and goes on to the toolbar from there.
  useEffect(() => {
    const node = frameRef.current?.closest<HTMLElement>(".react-flow__node");
    if (!node) return;
    const focus = () => node.matches(":focus-visible") && eventHandlers.onFocus();
    const blur = ({ relatedTarget }: FocusEvent) => {
      if (!node.contains(relatedTarget as Node | null)) change(false, HIDE_DELAY_MS);
    };
    node.addEventListener("focus", focus);
    node.addEventListener("blur", blur);
    return () => {
      node.removeEventListener("focus", focus);
      node.removeEventListener("blur", blur);
    };
  }, [eventHandlers, change]);
  return { visible: visible && !disabled, frameRef, eventHandlers };
}

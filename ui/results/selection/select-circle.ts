import { buildElement } from "../../kit/build-element";
import type { ViewRow } from "../contract/columns";

const CIRCLE = "quimbel-search-select-circle";

export interface SelectCirclePorts {
  readonly isSelected: boolean;
  toggle(): void;
  /** A press may go on over the circles of other rows. */
  startSweep(event: PointerEvent, circle: HTMLElement): void;
}

/** The circle by which a table row is selected. */
export function createSelectCircle(row: ViewRow, ports: SelectCirclePorts): HTMLElement {
  const circle = buildElement("button", {
    type: "button",
    class: CIRCLE,
    "data-id": row.id,
    "aria-label": `Select ${row.title || "Untitled"}`,
    onClick: (event) => {
      event.stopPropagation();
      // Of presses by the pointer the sweep takes care. This one came from the keyboard or a screen reader.
      if (event.detail === 0) ports.toggle();
    },
    onPointerdown: (event) => {
      if (event.button !== 0) return;
      event.stopPropagation();
      ports.startSweep(event, circle);
    },
  });
  showCircle(circle, ports.isSelected);
  return circle;
}

function showCircle(circle: HTMLElement, isSelected: boolean): void {
  circle.setAttribute("aria-pressed", String(isSelected));
}

export function syncCircles(root: ParentNode, isSelected: (id: string) => boolean): void {
  for (const circle of root.querySelectorAll<HTMLElement>(`.${CIRCLE}`)) {
    showCircle(circle, isSelected(circle.dataset["id"] ?? ""));
  }
}

export interface SweepOptions {
  readonly root: ParentNode & Node;
  readonly isSelected: (id: string) => boolean;
  readonly select: (id: string, isSelected: boolean) => void;
  readonly onEnd: () => void;
}

/** Selects the rows over whose circles the pointer goes, or deselects them when it began on a selected one. */
export function startSelectionSweep(event: PointerEvent, circle: HTMLElement, options: SweepOptions): () => void {
  const { root, isSelected, select } = options;
  const { pointerId } = event;
  const first = circle.dataset["id"] ?? "";
  const wanted = !isSelected(first);
  const visited = new Set([first]);
  const listeners = new AbortController();
  const { signal } = listeners;
  const end = () => {
    if (signal.aborted) return;
    listeners.abort();
    if (circle.hasPointerCapture(pointerId)) circle.releasePointerCapture(pointerId);
    options.onEnd();
  };
  const moved = ({ pointerId: id, clientX, clientY }: PointerEvent) => {
    if (id !== pointerId) return;
    const under = document.elementFromPoint(clientX, clientY)?.closest<HTMLElement>(`.${CIRCLE}`);
    const rowId = under?.dataset["id"];
    if (!under || rowId === undefined || visited.has(rowId) || !root.contains(under)) return;
    visited.add(rowId);
    select(rowId, wanted);
  };
  const ended = ({ pointerId: id }: PointerEvent) => {
    if (id === pointerId) end();
  };
  circle.setPointerCapture(pointerId);
  document.addEventListener("pointermove", moved, { capture: true, signal });
  for (const type of ["pointerup", "pointercancel"] as const) {
    document.addEventListener(type, ended, { capture: true, signal });
  }
  select(first, wanted);
  return end;
}

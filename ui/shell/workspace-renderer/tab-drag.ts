/*
 * Turns the browser's drag events into moves of tabs and panes. A start method notes what is
 * dragged, the `over` methods mark where it would land, and the `drop` methods clear all marks and
 * then call `moveTab` or `moveGroup`. The noted drag is the state they share: while it is null,
 * events belong to someone else, such as a page that takes files, and pass through untouched.
 * `end` must also run when a drag stops without a drop, or later foreign drags would be taken for
 * the workspace's own.
 */
import type { PaneEdge, WorkspaceGestures } from "./gestures";

type Drag = { readonly kind: "tab"; readonly leafId: string } | { readonly kind: "pane"; readonly groupId: string };
export type DropZone = "left" | "right" | "top" | "bottom" | "center";

/** How much of a pane counts as its edge, on each side. */
const EDGE_SHARE = 0.28;

/**
 * An edge becomes the direction of a split and the side on which the moved thing goes: "left" asks
 * for a horizontal split with it before the pane.
 */
const PLACES: Readonly<Record<DropZone, PaneEdge | "center">> = {
  center: "center",
  left: { direction: "horizontal", position: "before" },
  right: { direction: "horizontal", position: "after" },
  top: { direction: "vertical", position: "before" },
  bottom: { direction: "vertical", position: "after" },
};

/** Drags tabs and whole panes across the workspace. A window has one of these, and one drag at a time. */
export class TabDrag {
  private drag: Drag | null = null;

  constructor(
    private readonly root: HTMLElement,
    private readonly gestures: Pick<WorkspaceGestures, "moveTab" | "moveGroup">,
  ) {}

  startTab(event: DragEvent, tab: HTMLElement, leafId: string): void {
    this.start(event, { kind: "tab", leafId }, leafId);
    tab.classList.add("ws-tab-dragging");
  }

  startPane(event: DragEvent, pane: HTMLElement, groupId: string): void {
    // The start of a pane's drag is dealt with here and must not reach listeners further up.
    event.stopPropagation();
    this.start(event, { kind: "pane", groupId }, groupId);
    // Shows the whole pane under the pointer instead of the small handle, held 24 px from its left
    // and 16 px from its top.
    event.dataTransfer?.setDragImage(pane, 24, 16);
    pane.classList.add("ws-pane-dragging");
  }

  private start(event: DragEvent, drag: Drag, data: string): void {
    // The drop methods go by `drag` and don't read this text back.
    event.dataTransfer?.setData("text/plain", data);
    if (event.dataTransfer) event.dataTransfer.effectAllowed = "move";
    // Set before the frame comes, as the callback looks at it again: a drag that is over by then
    // must not leave the class on the body.
    this.drag = drag;
    // A frame later: the picture under the pointer is taken of what stands now.
    requestAnimationFrame(() => document.body.classList.toggle("ws-dragging", this.drag !== null));
  }

  /**
   * Runs after a drop and again at `dragend`; the second run finds nothing left to undo.
   */
  end(): void {
    this.drag = null;
    document.body.classList.remove("ws-dragging");
    for (const element of this.root.querySelectorAll(".ws-tab-dragging, .ws-pane-dragging")) {
      element.classList.remove("ws-tab-dragging", "ws-pane-dragging");
    }
    this.clearDropIndicators();
  }

  clearDropIndicators(): void {
    for (const tab of this.root.querySelectorAll(".ws-drop-before, .ws-drop-after")) {
      tab.classList.remove("ws-drop-before", "ws-drop-after");
    }
    for (const overlay of document.querySelectorAll(".ws-drop-overlay")) overlay.remove();
  }

  overTab(event: DragEvent, tab: HTMLElement): void {
    if (this.drag?.kind !== "tab") return;
    // Also stops the event, so that the strip around the tab does not move the mark to its last
    // tab.
    accept(event);
    this.clearDropIndicators();
    tab.classList.add(isBeforeCentre(event, tab) ? "ws-drop-before" : "ws-drop-after");
  }

  dropOnTab(event: DragEvent, tab: HTMLElement, leafId: string, groupId: string, index: number): void {
    // Taken out first, since `end` sets the field to null. The other drop methods do the same.
    const { drag } = this;
    if (!drag) return;
    accept(event);
    this.end();
    if (drag.kind !== "tab" || drag.leafId === leafId) return;
    const between = isBeforeCentre(event, tab) ? index : index + 1;
    // The dragged tab leaves its place first, which shifts those behind it.
    const tabs = [...(tab.parentElement?.querySelectorAll<HTMLElement>(":scope > .ws-tab") ?? [])];
    // With tabs a, b, c, d, dropping a on the right half of c gives `between` 3. As a stood at 0,
    // its place is 2 once it has left. A tab from another strip is not found (-1), and 3 stays.
    const from = tabs.findIndex((other) => other.dataset.leafId === drag.leafId);
    this.gestures.moveTab(drag.leafId, { groupId, place: from >= 0 && from < between ? between - 1 : between });
  }

  /** The free end of a tab bar takes a tab as its last one. */
  overStrip(event: DragEvent): void {
    if (this.drag?.kind !== "tab") return;
    accept(event);
    this.clearDropIndicators();
    (event.currentTarget as HTMLElement).lastElementChild?.classList.add("ws-drop-after");
  }

  dropOnStrip(event: DragEvent, groupId: string): void {
    const { drag } = this;
    if (drag?.kind !== "tab") return;
    accept(event);
    this.end();
    // The same place as for a drop on the middle of the pane.
    this.gestures.moveTab(drag.leafId, { groupId, place: "center" });
  }

  leavePane(event: DragEvent, content: HTMLElement): void {
    // `dragleave` also fires when the pointer passes between elements inside the pane, and the
    // marks stay then. Outside the window there is no related target, which counts as having left.
    if (this.drag && !content.contains(event.relatedTarget as Node | null)) this.clearDropIndicators();
  }

  /** Pages take drops of their own, so a drag of the workspace's must not reach them. */
  overPane(event: DragEvent, content: HTMLElement): void {
    if (!this.drag) return;
    accept(event);
    const zone = dropZone(event, content.getBoundingClientRect());
    const shown = content.querySelector<HTMLElement>(":scope > .ws-drop-overlay");
    // `dragover` keeps firing while the pointer rests, so the overlay is built anew only when the
    // zone changes.
    if (shown?.dataset.zone === zone) return;
    this.clearDropIndicators();
    const overlay = document.createElement("div");
    overlay.className = "ws-drop-overlay";
    overlay.dataset.zone = zone;
    content.append(overlay);
  }

  dropOnPane(event: DragEvent, content: HTMLElement, groupId: string): void {
    const { drag } = this;
    if (!drag) return;
    accept(event);
    this.end();
    const zone = dropZone(event, content.getBoundingClientRect());
    const target = { groupId, place: PLACES[zone] };
    // A tab may land on the pane it is already in, at an edge for example. A pane dropped on
    // itself goes nowhere.
    if (drag.kind === "tab") this.gestures.moveTab(drag.leafId, target);
    else if (drag.groupId !== groupId) this.gestures.moveGroup(drag.groupId, target);
  }
}

function accept(event: DragEvent): void {
  // Without this on `dragover` the browser allows no drop, and on `drop` it might handle the data
  // itself.
  event.preventDefault();
  event.stopPropagation();
  if (event.dataTransfer) event.dataTransfer.dropEffect = "move";
}

function isBeforeCentre(event: DragEvent, tab: HTMLElement): boolean {
  const { left, width } = tab.getBoundingClientRect();
  // The exact centre counts as after.
  return event.clientX < left + width / 2;
}

/** The edge that the pointer is nearest to, or the centre. */
function dropZone(
  point: { readonly clientX: number; readonly clientY: number },
  rect: { readonly left: number; readonly top: number; readonly width: number; readonly height: number },
): DropZone {
  // Shares of the pane's size, not pixels. In a pane of 1000 by 500, a pointer at 100, 200 gives
  // 0.1 and 0.4, so "left" wins with 0.1. At 400, 250 the nearest edge is 0.4 away, which is over
  // the limit and means "center".
  const x = (point.clientX - rect.left) / rect.width;
  const y = (point.clientY - rect.top) / rect.height;
  const distances: [DropZone, number][] = [
    ["left", x],
    ["right", 1 - x],
    ["top", y],
    ["bottom", 1 - y],
  ];
  // On a tie the earlier entry stays, so a corner with equal shares goes to left or right rather
  // than top or bottom.
  const [zone, distance] = distances.reduce((nearest, next) => (next[1] < nearest[1] ? next : nearest));
  return distance < EDGE_SHARE ? zone : "center";
}

import type { ExcalidrawElement } from "@excalidraw/excalidraw/element/types";
import { readDrawingCardElement } from "../../ui/records/drawing/card-elements";
import { DRAWING_CARD_SIZE } from "../../ui/records/drawing/constants";
import type { StoredItemCard } from "../../ui/records/item-card/item-card";
import type { ItemTarget } from "../../ui/records/item-card/targets";
import type { ReferenceRepairEdit } from "../../ui/vault/references/ports";
import { changeDrawingCard, createDrawingCardElement } from "./card-element";
import type { DrawingCanvas } from "./drawing-canvas";
import type { Point } from "./note-placing";

/** How far apart the cards lie that were dropped together. */
const CARD_OFFSET = 32;

/** Puts cards into a drawing around a point of the window, and selects them. Pictures show themselves. */
export function addCards(
  { api, component }: DrawingCanvas,
  targets: readonly ItemTarget[],
  point: Point,
  isPicture: (target: ItemTarget) => boolean,
): void {
  const { x, y } = component.viewportCoordsToSceneCoords({ clientX: point.x, clientY: point.y }, api.getAppState());
  const { width, height } = DRAWING_CARD_SIZE;
  const cards = targets.map((target, index) =>
    createDrawingCardElement(component, {
      target,
      displayMode: isPicture(target) ? "preview" : "card",
      x: x - width / 2 + index * CARD_OFFSET,
      y: y - height / 2 + index * CARD_OFFSET,
    }),
  );
  api.updateScene({
    elements: [...api.getSceneElementsIncludingDeleted(), ...cards],
    appState: { selectedElementIds: Object.fromEntries(cards.map(({ id }) => [id, true as const])) },
    captureUpdate: component.CaptureUpdateAction.IMMEDIATELY,
  });
}

/** Changes the settings of one card. */
export function changeCard(canvas: DrawingCanvas, elementId: string, changes: Partial<StoredItemCard>): void {
  replaceElements(canvas, (element) =>
    element.id === elementId ? changeDrawingCard(canvas.component, element, changes) : element,
  );
}

/** Lets cards follow their files to other places, and their notes into others. False when none of them is here. */
export function moveCardTargets(canvas: DrawingCanvas, edits: readonly ReferenceRepairEdit[]): boolean {
  const moved = new Map(edits.filter(({ kind }) => kind === "drawing-card").map((edit) => [edit.locator, edit]));
  return replaceElements(canvas, (element) => {
    const edit = moved.get(element.id);
    const target = edit && readDrawingCardElement(element)?.target;
    if (!target || (target.kind === "asset" ? target.path : target.id) !== edit.before) return element;
    const next = target.kind === "asset" ? { ...target, path: edit.after } : { ...target, id: edit.after };
    return changeDrawingCard(canvas.component, element, { target: next });
  });
}

function replaceElements(
  { api, component }: DrawingCanvas,
  replace: (element: ExcalidrawElement) => ExcalidrawElement,
): boolean {
  const before = api.getSceneElementsIncludingDeleted();
  const elements = before.map(replace);
  if (elements.every((element, index) => element === before[index])) return false;
  api.updateScene({ elements, captureUpdate: component.CaptureUpdateAction.IMMEDIATELY });
  return true;
}

/** The middle of the drawing that is in view, in pixels of the window. */
export function drawingViewportCenter(editor: HTMLElement, canvas: DrawingCanvas | null): Point | null {
  const surface = editor.querySelector(".excalidraw__canvas.interactive")?.getBoundingClientRect();
  if (surface && surface.width > 0 && surface.height > 0) {
    return { x: surface.left + surface.width / 2, y: surface.top + surface.height / 2 };
  }
  const view = canvas?.api.getAppState();
  return view ? { x: view.offsetLeft + view.width / 2, y: view.offsetTop + view.height / 2 } : null;
}

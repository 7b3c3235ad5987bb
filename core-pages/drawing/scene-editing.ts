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
  { api, component, moves }: DrawingCanvas,
  targets: readonly ItemTarget[],
  point: Point,
  isPicture: (target: ItemTarget) => boolean,
): void {
  const { x, y } = component.viewportCoordsToSceneCoords({ clientX: point.x, clientY: point.y }, api.getAppState());
  const { width, height } = DRAWING_CARD_SIZE;
  for (const target of targets) moves.forget(target);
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
export function changeCard(
  { api, component, moves }: DrawingCanvas,
  elementId: string,
  changes: Partial<StoredItemCard>,
): void {
  if (changes.target) moves.forget(changes.target);
  const elements = api
    .getSceneElementsIncludingDeleted()
    .map((element) => (element.id === elementId ? changeDrawingCard(component, element, changes) : element));
  api.updateScene({ elements, captureUpdate: component.CaptureUpdateAction.IMMEDIATELY });
}

/** Lets cards follow their files to other places, and their notes into others. False when none of them is here. */
export function moveCardTargets(canvas: DrawingCanvas, edits: readonly ReferenceRepairEdit[]): boolean {
  const moved = edits.filter(({ kind }) => kind === "drawing-card");
  for (const { before, after } of moved) canvas.moves.add(before, after);
  const elements = canvas.api.getSceneElementsIncludingDeleted();
  const followed = canvas.moves.follow(canvas.component, elements);
  if (followed === elements) return false;
  // Nobody drew it, so undo has nothing to take back.
  canvas.api.updateScene({ elements: followed, captureUpdate: canvas.component.CaptureUpdateAction.NEVER });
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

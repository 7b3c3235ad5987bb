import type { ExcalidrawElement } from "@excalidraw/excalidraw/element/types";
import { asPlainObject, isPlainObject } from "../../shared/json/values";
import { drawingCardLink, readDrawingCardElement } from "../../ui/records/drawing/card-elements";
import { DRAWING_CARD_KEY, DRAWING_CARD_SIZE, DRAWING_CARD_TYPE } from "../../ui/records/drawing/constants";
import { type StoredItemCard, toStoredItemCard } from "../../ui/records/item-card/item-card";
import type { ItemTarget } from "../../ui/records/item-card/targets";
import type { DrawingComponent } from "../../ui/vault/drawing/component";

/** Where a new card lies, and what it shows: the members of its record. */
export interface DrawingCardDescription extends Partial<Omit<StoredItemCard, "version" | "target">> {
  readonly x: number;
  readonly y: number;
  readonly target: ItemTarget;
  readonly customData?: Readonly<Record<string, unknown>>;
}

/** Makes the element that stands for a note or file in a drawing. */
export function createDrawingCardElement(
  component: Pick<DrawingComponent, "restoreElements" | "newElementWith">,
  description: DrawingCardDescription,
): ExcalidrawElement {
  const { x, y, customData, ...card } = description;
  // Completes the element: the component's other factory passes this kind on as it is given.
  const skeleton = [
    {
      type: DRAWING_CARD_TYPE,
      x: Number.isFinite(x) ? x : 0,
      y: Number.isFinite(y) ? y : 0,
      ...DRAWING_CARD_SIZE,
      link: null,
      // The card has a frame of its own.
      strokeColor: "transparent",
      customData: { ...(isPlainObject(customData) && customData), [DRAWING_CARD_KEY]: toStoredItemCard(card) },
    },
  ];
  const [element] = component.restoreElements(skeleton as never, null);
  if (!element) throw new Error("Excalidraw did not construct an item-card element");
  return component.newElementWith(element, { link: drawingCardLink(element.id) });
}

/** The element with changed settings of its card, as a new version of itself. */
export function changeDrawingCard(
  component: Pick<DrawingComponent, "newElementWith">,
  element: ExcalidrawElement,
  changes: Partial<StoredItemCard>,
): ExcalidrawElement {
  const card = readDrawingCardElement(element);
  if (!card) return element;
  const customData = { ...element.customData, [DRAWING_CARD_KEY]: toStoredItemCard({ ...card, ...changes }) };
  return component.newElementWith(element, { customData });
}

/** What the component tells of a pointer that was let go. */
export interface PointerRelease {
  readonly resize: { readonly handleType: unknown; readonly isResizing: boolean };
  readonly drag: { readonly hasOccurred: boolean };
  readonly boxSelection: { readonly hasOccurred: boolean };
  readonly hit: { readonly element: unknown; readonly hasBeenDuplicated: boolean };
}

/** The card that was plainly clicked, or null when the gesture was anything else. */
export function detectCardClick(
  activeTool: { readonly type: string },
  { resize, drag, boxSelection, hit }: PointerRelease,
): { readonly id: string; readonly target: StoredItemCard["target"] } | null {
  const isOther =
    activeTool.type !== "selection" ||
    Boolean(resize.handleType) ||
    resize.isResizing ||
    drag.hasOccurred ||
    boxSelection.hasOccurred ||
    hit.hasBeenDuplicated;
  const card = isOther ? null : readDrawingCardElement(hit.element);
  return card && { id: String(asPlainObject(hit.element)["id"]), target: card.target };
}

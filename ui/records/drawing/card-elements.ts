import { asPlainObject, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { readStoredItemCard, type StoredItemCard } from "../item-card/item-card";
import {
  DRAWING_CARD_KEY,
  DRAWING_CARD_LINK_PREFIX,
  DRAWING_CARD_TYPE,
  MAX_DRAWING_ELEMENT_ID_LENGTH,
} from "./constants";

/** The link by which a card's element names itself. Throws for an id that no link can carry. */
export function drawingCardLink(id: string): string {
  if (id === "" || id.length > MAX_DRAWING_ELEMENT_ID_LENGTH) throw new RangeError("The element id makes no link.");
  return `${DRAWING_CARD_LINK_PREFIX}${encodeURIComponent(id)}`;
}

/** The card of a live element, or null when the element is none of ours. */
export function readDrawingCardElement(element: unknown): StoredItemCard | null {
  const { type, isDeleted, customData } = asPlainObject(element);
  if (type !== DRAWING_CARD_TYPE || isDeleted === true) return null;
  return readStoredItemCard(asPlainObject(customData)[DRAWING_CARD_KEY]);
}

/** The drawing component's way to change an element: a new version of it, so that every view notices. */
export type RenewElement = (element: PlainObject, changes: Readonly<PlainObject>) => unknown;

/**
 * Lets pasted and duplicated cards name themselves instead of the card they were copied from. Cards that were
 * there before keep their link, and so does every element that is no sound card.
 */
export function relinkCopiedDrawingCards<T>(elements: T, previous: unknown, renew: RenewElement): T {
  if (!Array.isArray(elements) || !Array.isArray(previous)) return elements;
  const known = new Set(previous.map((element) => asPlainObject(element)["id"]).filter((id) => typeof id === "string"));
  let hasChanged = false;
  const relinked = elements.map((element: unknown) => {
    const link = isPlainObject(element) && !known.has(element["id"] as string) ? ownLinkOfCopy(element) : null;
    if (!isPlainObject(element) || link === null || element["link"] === link) return element;
    hasChanged = true;
    return renew(element, { link });
  });
  return hasChanged ? (relinked as T) : elements;
}

/** The link that a copied card should have, or null for an element to leave alone. */
function ownLinkOfCopy(element: PlainObject): string | null {
  const { id, link, isDeleted } = element;
  if (typeof id !== "string" || isDeleted !== false || !isCardLink(link) || !readDrawingCardElement(element))
    return null;
  try {
    return drawingCardLink(id);
  } catch {
    return null;
  }
}

export function isCardLink(link: unknown): boolean {
  if (typeof link !== "string" || !link.startsWith(DRAWING_CARD_LINK_PREFIX)) return false;
  try {
    return drawingCardLink(decodeURIComponent(link.slice(DRAWING_CARD_LINK_PREFIX.length))) === link;
  } catch {
    return false;
  }
}

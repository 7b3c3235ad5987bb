import { CARD_DRAG_TYPE } from "../constants";

export interface GroupDropOptions {
  /** Marks the element while a card is over it. */
  readonly overClass: string;
  /** What is marked, when it is not the element itself. */
  readonly marked?: HTMLElement;
  readonly onDrop: (rowId: string) => void;
}

/** Lets cards be dropped on an element. */
export function acceptCards(element: HTMLElement, options: GroupDropOptions): void {
  const { overClass, marked = element, onDrop } = options;
  const isCard = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes(CARD_DRAG_TYPE) === true;
  element.addEventListener("dragover", (event) => {
    if (!isCard(event)) return;
    event.preventDefault();
    event.dataTransfer!.dropEffect = "move";
    marked.classList.add(overClass);
  });
  element.addEventListener("dragleave", ({ relatedTarget }) => {
    if (!(relatedTarget instanceof Node && marked.contains(relatedTarget))) marked.classList.remove(overClass);
  });
  element.addEventListener("drop", (event) => {
    if (!isCard(event)) return;
    event.preventDefault();
    event.stopPropagation();
    marked.classList.remove(overClass);
    const id = event.dataTransfer!.getData(CARD_DRAG_TYPE);
    if (id) onDrop(id);
  });
}

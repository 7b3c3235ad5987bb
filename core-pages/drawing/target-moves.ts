import type { ExcalidrawElement } from "@excalidraw/excalidraw/element/types";
import { readDrawingCardElement } from "../../ui/records/drawing/card-elements";
import type { ItemTarget } from "../../ui/records/item-card/targets";
import type { DrawingComponent } from "../../ui/vault/drawing/component";
import { changeDrawingCard } from "./card-element";

/**
 * Where files have gone since the drawing was opened. Undo brings back cards as they were, with the old names of what they
 * show.
 */
export class TargetMoves {
  private readonly places = new Map<string, string>();

  add(before: string, after: string): void {
    this.places.set(before, after);
    this.places.delete(after);
  }

  /** Something else may have the old name by now, and a new card means that. */
  forget(target: ItemTarget): void {
    this.places.delete(placeOf(target));
  }

  /** The elements with their cards on what they have always shown. The same ones if nothing has moved. */
  follow(
    component: Pick<DrawingComponent, "newElementWith">,
    elements: readonly ExcalidrawElement[],
  ): readonly ExcalidrawElement[] {
    if (this.places.size === 0) return elements;
    const followed = elements.map((element) => {
      const target = readDrawingCardElement(element)?.target;
      const place = target && this.places.get(placeOf(target));
      if (!target || place === undefined) return element;
      const next =
        target.kind === "asset" ? { ...target, path: this.newest(place) } : { ...target, id: this.newest(place) };
      return changeDrawingCard(component, element, { target: next });
    });
    return followed.every((element, index) => element === elements[index]) ? elements : followed;
  }

  private newest(place: string): string {
    const next = this.places.get(place);
    return next === undefined ? place : this.newest(next);
  }
}

function placeOf(target: ItemTarget): string {
  if (target.kind === "url") return target.url;
  return target.kind === "asset" ? target.path : target.id;
}

/*
 * Keeps one element for the whole drag, which enters the body with the first place to show, moves
 * along with later ones and leaves when there is none.
 */
import { buildElement } from "../../../kit/build-element";
import { indicatorPlace } from "./drop-plan";
import type { DropPlace } from "./move-blocks";

/** The line that shows where a text would go. */
export class DropIndicator {
  private readonly element = buildElement("div", { class: "note-drop-indicator", "aria-hidden": "true" });

  show(drop: DropPlace | null): void {
    const place = drop && indicatorPlace(drop);
    if (!place) {
      this.element.remove();
      return;
    }
    // A top of 99.6 rounds to 100 and gives 99px.
    this.element.style.translate = `${Math.round(place.left)}px ${Math.round(place.top) - 1}px`;
    this.element.style.width = `${Math.round(place.width)}px`;
    if (!this.element.isConnected) document.body.append(this.element);
  }

  remove(): void {
    this.element.remove();
  }
}

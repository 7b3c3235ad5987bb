import { buildElement } from "../../kit/build-element";

/** Moves a page sideways that has ink beside what is in view. */
export class SidewaysBar {
  private readonly content = buildElement("div", { class: "ink-sideways-content" });
  readonly element = buildElement(
    "div",
    { class: "ink-sideways", hidden: true, tabindex: "-1", "aria-hidden": "true" },
    this.content,
  );
  private shownAt = 0;

  /** `onMove` hears how much further right the person wants to look. */
  constructor(onMove: (by: number) => void) {
    // What the page lies on may be dragged.
    this.element.addEventListener("pointerdown", (event) => event.stopPropagation());
    this.element.addEventListener("scroll", () => {
      const by = this.element.scrollLeft - this.shownAt;
      if (Math.abs(by) < 1) return;
      this.shownAt += by;
      onMove(by);
    });
  }

  /** Where a page so wide stands in a view of another width. */
  show(pageWidth: number, viewWidth: number, left: number): void {
    const isNeeded = pageWidth > viewWidth;
    this.element.hidden = !isNeeded;
    if (!isNeeded) return;
    this.content.style.width = `${pageWidth}px`;
    if (Math.abs(left - this.shownAt) < 1 && Math.abs(left - this.element.scrollLeft) < 1) return;
    this.element.scrollLeft = left;
    // As far as it could.
    this.shownAt = this.element.scrollLeft;
  }
}

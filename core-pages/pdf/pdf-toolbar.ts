/*
 * Builds the row of controls for a PDF and keeps what it shows in step with the state handed to
 * it. Presses and typed page numbers leave through the ports and change nothing here by
 * themselves. The caller reports the outcome through update(), which merges it into the one state
 * object and redraws the controls from that.
 */
import { Highlighter, type IconNode, MoveHorizontal, RotateCw } from "lucide";
import { buildElement } from "../../ui/kit/build-element";
import { createIconButton } from "../../ui/kit/controls";
import type { IconName } from "../../ui/kit/icons";
import { joinTabStops } from "../../ui/kit/joined-stops";
import { numberIn } from "../../ui/kit/number-input";

/**
 * Page indexes count from 0, and the toolbar does not hold a typed one against the page count
 * before passing it on.
 */
export interface PdfToolbarPorts {
  goToPage(pageIndex: number): void;
  focusPages(): void;
  /** One step smaller or larger. */
  zoom(direction: -1 | 1): void;
  fitWidth(): void;
  rotate(): void;
  highlight(): void;
  toggleAnnotations(): void;
}

export interface PdfToolbarState {
  readonly pageIndex: number;
  readonly pageCount: number;
  readonly scale: number;
  readonly fitsWidth: boolean;
  readonly showsAnnotations: boolean;
}

export function formatZoomLabel(scale: number): string {
  return `${Math.round(scale * 100)}%`;
}

export function createPdfToolbarButton(label: string, icon: IconName | IconNode, onClick: () => void) {
  const button = createIconButton({ label, icon, onClick });
  button.classList.add("pdf-toolbar-button");
  return button;
}

/** The line above the pages. */
export class PdfToolbar {
  /**
   * The base that partial updates are merged into. It reaches the controls with the first update,
   * not at construction.
   */
  private state: PdfToolbarState = { pageIndex: 0, pageCount: 0, scale: 1, fitsWidth: true, showsAnnotations: false };
  private readonly previous = createPdfToolbarButton("Previous page", "chevron-up", () => this.turn(-1));
  private readonly next = createPdfToolbarButton("Next page", "chevron-down", () => this.turn(1));
  private readonly page = buildElement("input", {
    class: "kit-input pdf-page-input",
    inputmode: "numeric",
    "aria-label": "Page",
    onChange: () => this.goToTyped(),
    onFocus: () => this.page.select(),
  });
  private readonly count = buildElement("span", { class: "pdf-page-count" });
  private readonly zoomLabel = buildElement("span", { class: "pdf-zoom-label" });
  /**
   * The arrow reads this.ports at the click, since the constructor may not have assigned it yet
   * while this field is set up.
   */
  private readonly fit = createPdfToolbarButton("Fit width", MoveHorizontal, () => this.ports.fitWidth());
  private readonly annotations = createPdfToolbarButton("Show annotations", "panel-right", () =>
    this.ports.toggleAnnotations(),
  );
  readonly element: HTMLElement;

  constructor(
    private readonly ports: PdfToolbarPorts,
    panelId: string,
  ) {
    this.annotations.setAttribute("aria-controls", panelId);
    const highlight = createPdfToolbarButton("Highlight selection", Highlighter, () => ports.highlight());
    // A press must not take away the selection that it is about.
    highlight.addEventListener("mousedown", (event) => event.preventDefault());
    this.element = buildElement(
      "div",
      { class: "pdf-toolbar", role: "toolbar", "aria-label": "PDF" },
      buildElement("div", { class: "pdf-toolbar-group" }, this.previous, this.next, this.page, this.count),
      buildElement("div", { class: "pdf-toolbar-group" }, [
        createPdfToolbarButton("Zoom out", "zoom-out", () => ports.zoom(-1)),
        this.zoomLabel,
        createPdfToolbarButton("Zoom in", "zoom-in", () => ports.zoom(1)),
        this.fit,
        createPdfToolbarButton("Rotate", RotateCw, () => ports.rotate()),
      ]),
      buildElement("div", { class: "pdf-toolbar-group" }, highlight, this.annotations),
    );
    // The selector names buttons alone, which leaves the page input out of the joined stops.
    joinTabStops(this.element, "button");
  }

  /**
   * Keys left out of the change keep their last value, but a key passed as undefined overwrites
   * it.
   */
  update(change: Partial<PdfToolbarState>): void {
    this.state = { ...this.state, ...change };
    const { pageIndex, pageCount, scale, fitsWidth, showsAnnotations } = this.state;
    this.element.classList.toggle("pdf-toolbar--idle", pageCount === 0);
    // Without pages the whole bar takes neither focus nor clicks.
    this.element.inert = pageCount === 0;
    this.previous.disabled = pageIndex <= 0;
    // With 5 pages this stops at index 4. With none, 0 >= -1 disables it too.
    this.next.disabled = pageIndex >= pageCount - 1;
    // A number being typed must survive updates that arrive meanwhile, such as those from
    // scrolling or zooming.
    if (document.activeElement !== this.page) this.page.value = String(pageIndex + 1);
    this.count.textContent = `/ ${pageCount}`;
    this.zoomLabel.textContent = formatZoomLabel(scale);
    this.fit.setAttribute("aria-pressed", String(fitsWidth));
    const label = showsAnnotations ? "Hide annotations" : "Show annotations";
    this.annotations.setAttribute("aria-label", label);
    this.annotations.dataset.tooltip = label;
    this.annotations.setAttribute("aria-expanded", String(showsAnnotations));
    this.annotations.classList.toggle("active", showsAnnotations);
  }

  /**
   * Counts from the index last given to update(), and relies on the disabled buttons to stop at
   * both ends.
   */
  private turn(by: number): void {
    this.ports.goToPage(this.state.pageIndex + by);
  }

  /**
   * The field is read first, because update() may overwrite it. Typing 3.7 asks for index 2, while
   * null asks for no page. The empty update at the end puts the number of the current page back
   * once the field has lost focus.
   */
  private goToTyped(): void {
    const typed = numberIn(this.page);
    // Not when somebody leaves the field for another control.
    if (document.activeElement === this.page) this.ports.focusPages();
    if (typed !== null) this.ports.goToPage(Math.trunc(typed) - 1);
    this.update({});
  }
}

/*
 * Builds the element of one reference and picks what fills its preview: lines of the note's body,
 * the text of a canvas card, handwriting, or a plain text that needs no loading. The constructor
 * makes the element first and then the loader; watch hands that loader to the host, which calls it
 * when the preview is in view. A flat row is a plain box that counts as open, any other a details
 * element that loads while it is open.
 */
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import type { ReferenceRow } from "../../vault/references/records";
import { CanvasDetailText } from "./canvas-detail-text";
import { OccurrenceList } from "./occurrence-list";
import type { RowHost } from "./row-host";
import { kindLabel, referenceText } from "./wording";

const INK_PREVIEW_ROWS = 3;

/** One reference with its preview, which loads once somebody can see it. */
export class ReferenceRowView {
  readonly element: HTMLElement;
  private readonly kind: HTMLElement;
  private readonly preview = buildElement("div", { class: "file-reference-preview" });
  private readonly loader: (() => void) | null;
  private canvas: CanvasDetailText | null = null;
  private ink: InkPreview | null = null;

  constructor(
    private readonly host: RowHost,
    private readonly row: ReferenceRow,
    isOpen: boolean,
    onToggle: (isOpen: boolean) => void,
  ) {
    this.kind = buildElement("span", { class: "file-reference-kind", text: kindLabel(row, host.isFlat) });
    this.element = host.isFlat
      ? buildElement("div", { class: "file-reference-row backlink-reference" }, this.preview)
      : this.expandable(isOpen, onToggle);
    // Has to follow the element: the open button is put after the preview, which works only once
    // the preview has a parent.
    this.loader = row.locator === "body" ? this.fillWithLines() : this.fillWithText();
  }

  /** Lets the preview load when it comes into view. To be called each time the row is put into the page. */
  watch(): void {
    // A closed row is passed over here; its toggle handler calls this again when it opens.
    if (this.loader && this.isOpen())
      this.host.loads.watch(this.host.isFlat ? this.element : this.preview, this.loader);
  }

  refreshDetail(reload: boolean): void {
    this.canvas?.refresh(reload);
  }

  /**
   * Letting go of the canvas text makes later detail refreshes pass this row by. Handwriting is
   * told as well, even if it is still being mounted.
   */
  dispose(): void {
    this.canvas = null;
    this.ink?.destroy();
  }

  private readonly isOpen = () => !(this.element instanceof HTMLDetailsElement) || this.element.open;

  private expandable(isOpen: boolean, onToggle: (isOpen: boolean) => void): HTMLElement {
    const { kind, locator, count } = this.row;
    // A wikilink outside the body stands in a property, and the locator is shown as its name: one
    // at "up" that occurs twice reads as its kind, then ": up · 2".
    const isInProperty = kind === "wikilink" && locator !== "body";
    const isProperty = kind === "image-property" || kind === "reference-property" || isInProperty;
    const summary = buildElement("summary", {}, this.kind, isProperty && `: ${locator}`, count > 1 && ` · ${count}`);
    const element = buildElement("details", { class: "file-reference-row", open: isOpen }, summary, this.preview);
    element.addEventListener("toggle", () => {
      onToggle(element.open);
      this.watch();
    });
    return element;
  }

  private fillWithLines(): () => void {
    if (!this.host.isFlat) this.preview.textContent = "Loading preview…";
    const list = new OccurrenceList(this.host, this.row, this.preview, this.isOpen);
    return () => list.load();
  }

  private fillWithText(): (() => void) | null {
    const { host, row, preview } = this;
    const { isFlat, onOpen } = host;
    const openButton =
      onOpen && createButton({ label: "Open source", kind: "quiet", small: true, onClick: () => onOpen(row) });
    if (isFlat && row.kind === "ink-link" && row.source.format === "ink" && row.source.noteId !== undefined) {
      this.ink = new InkPreview(host, row, row.source.noteId);
      const classes = "backlink-reference-item backlink-reference-item--ink";
      preview.append(buildElement("div", { class: classes }, this.kind, this.ink.element));
      return this.ink.load;
    }
    const text = buildElement("span", { class: "file-reference-text", text: referenceText(row) });
    if (isFlat) {
      const count = row.count > 1 && ` · ${row.count}`;
      preview.append(
        buildElement("div", { class: "backlink-reference-item" }, this.kind, ": ", text, count, openButton),
      );
    } else {
      preview.append(text);
      if (openButton) preview.after(openButton);
    }
    // Everything else is complete with the text above, so there is nothing to load and watch skips
    // the row.
    if (row.kind !== "canvas-card" || row.source.format !== "canvas") return null;
    const canvas = new CanvasDetailText(host, row, text, this.kind, this.isOpen);
    this.canvas = canvas;
    return () => canvas.load();
  }
}

/** The handwriting around a link. */
class InkPreview {
  readonly element: HTMLElement;
  /**
   * Set when the load is queued, so that coming into view again doesn't mount twice.
   */
  private isStarted = false;
  private isDestroyed = false;
  private mounted: { destroy(): void } | null = null;

  constructor(
    private readonly host: RowHost,
    private readonly row: ReferenceRow,
    private readonly noteId: string,
  ) {
    const open = () => host.onOpen?.(row);
    this.element = buildElement("div", {
      class: "backlink-ink-preview",
      role: "button",
      tabindex: 0,
      title: "Open the handwriting at this link",
      onClick: open,
      onKeydown: (event) => {
        if (event.key !== "Enter" && event.key !== " ") return;
        event.preventDefault();
        open();
      },
    });
  }

  /**
   * An arrow function, because the row passes it on as its loader without the object.
   */
  readonly load = (): void => {
    const { host, element, noteId, row } = this;
    if (this.isStarted || !host.isActive()) return;
    this.isStarted = true;
    const mount = host.ports.mountInkPreview;
    if (!mount) {
      element.textContent = "Handwritten link";
      return;
    }
    host.loads.add(async () => {
      // Things may have changed in the queue. Taking the flag back lets the next time in view try
      // again; after a failed mount it stays set.
      if (!host.isActive() || !element.isConnected) {
        this.isStarted = false;
        return;
      }
      try {
        const mounted = await mount(element, { noteId, linkId: row.locator, rows: INK_PREVIEW_ROWS });
        // The row can be gone by the time mounting ends. destroy() had nothing to take down then,
        // so the late result is destroyed here.
        if (this.isDestroyed || !host.isAlive() || !element.isConnected) mounted.destroy();
        else this.mounted = mounted;
      } catch {
        element.textContent = "Preview unavailable";
      }
    });
  };

  destroy(): void {
    this.isDestroyed = true;
    this.mounted?.destroy();
  }
}

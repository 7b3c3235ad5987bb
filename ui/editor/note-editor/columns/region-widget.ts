import type { Text } from "@codemirror/state";
import { WidgetType } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import type { ColumnsRegion } from "../../../note/structure/columns-document";
import type { ColumnsController } from "../../kit/contracts/columns-controller";

/** The element that shows each region now, by its controller and the region's id. */
const regionElements = new WeakMap<ColumnsController, Map<string, HTMLElement>>();

export function registerRegionElement(controller: ColumnsController, regionId: string, element: HTMLElement): void {
  let elements = regionElements.get(controller);
  if (!elements) {
    elements = new Map();
    regionElements.set(controller, elements);
  }
  elements.set(regionId, element);
}

export function unregisterRegionElement(controller: ColumnsController, element: HTMLElement): void {
  const elements = regionElements.get(controller);
  for (const [regionId, shown] of elements ?? []) if (shown === element) elements?.delete(regionId);
}

/** What an element was drawn for. Another layout needs another element; another text doesn't. */
const drawnLayouts = new WeakMap<HTMLElement, string>();

/** Stands in place of a region's text. The controller fills it with the columns and their own editors. */
export class ColumnsRegionWidget extends WidgetType {
  private readonly content: Text;
  private readonly layout: string;
  /** Nothing but a line break follows, which needs no line of its own below the columns. */
  private readonly endsNote: boolean;

  constructor(
    readonly controller: ColumnsController,
    readonly region: ColumnsRegion,
    private readonly source: string,
    /** The same text. Taking a part of it doesn't put the whole note together, which a key has no time for. */
    doc: Text,
  ) {
    super();
    const { id, minimumColumnWidth, maximumAutoWidth, layoutMode, manualFill, columns, sourceRange } = region;
    this.content = doc.slice(sourceRange.from, sourceRange.to);
    this.endsNote = /^(?:\r\n?|\n)?$/.test(doc.sliceString(sourceRange.to, sourceRange.to + 3));
    this.layout = JSON.stringify([
      [id, minimumColumnWidth, maximumAutoWidth, layoutMode, manualFill],
      columns.map((column) => [
        column.id,
        column.width,
        column.borderColor,
        column.borderWidth,
        column.backgroundColor,
      ]),
    ]);
  }

  override eq(other: ColumnsRegionWidget): boolean {
    return other.controller === this.controller && other.content.eq(this.content) && other.endsNote === this.endsNote;
  }

  override get estimatedHeight(): number {
    const element = regionElements.get(this.controller)?.get(this.region.id);
    return element?.isConnected ? element.offsetHeight : -1;
  }

  override toDOM(): HTMLElement {
    const element = buildElement("div", { class: "columns-region-widget", contenteditable: "false" });
    drawnLayouts.set(element, this.layout);
    this.describe(element);
    this.controller.mountRegion(this.region.id, element, this.region, this.source);
    return element;
  }

  /** The controller follows the text itself, so the element stays, and with it the caret in a column. */
  override updateDOM(element: HTMLElement): boolean {
    if (drawnLayouts.get(element) !== this.layout) return false;
    this.describe(element);
    return true;
  }

  override destroy(element: HTMLElement): void {
    unregisterRegionElement(this.controller, element);
    this.controller.unmountRegion(element);
  }

  override ignoreEvent(): boolean {
    return true;
  }

  private describe(element: HTMLElement): void {
    element.dataset.regionId = this.region.id;
    element.classList.toggle("columns-region-widget--collapse-following-boundary", this.endsNote);
    registerRegionElement(this.controller, this.region.id, element);
  }
}

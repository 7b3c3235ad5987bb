/*
 * Draws a PDF's annotations as a sorted list in a side panel and passes every press to its owner
 * through the ports. The panel keeps no annotations of its own: draw rebuilds the whole list from
 * what it is given, so the owner has to call it again after a change to the annotations or to the
 * current one.
 */
import type { PdfAnnotation } from "../../ui/editor/kit/interactions/pdf-annotations";
import { buildElement } from "../../ui/kit/build-element";
import { createIconButton } from "../../ui/kit/controls";
import { pageText } from "./page-column";

export interface AnnotationsPanelPorts {
  show(annotation: PdfAnnotation): void;
  copy(annotation: PdfAnnotation): void;
  insert(annotation: PdfAnnotation): void;
  remove(annotation: PdfAnnotation): void;
  collapse(): void;
}

/** The list of what is marked in a PDF. */
export class AnnotationsPanel {
  private readonly list = buildElement("div", { class: "pdf-annotation-list" });
  /**
   * The list is created first because this initialiser places it. The random id lets another
   * control refer to this panel even when several are open.
   */
  readonly element = buildElement(
    "aside",
    { class: "pdf-annotations-panel", id: `pdf-annotations-${crypto.randomUUID()}`, "aria-label": "Annotations" },
    buildElement("header", { class: "pdf-annotations-header" }, [
      buildElement("h2", { text: "Annotations" }),
      createIconButton({ label: "Hide annotations", icon: "close", onClick: () => this.ports.collapse() }),
    ]),
    this.list,
  );

  constructor(private readonly ports: AnnotationsPanelPorts) {}

  draw(annotations: readonly PdfAnnotation[], currentId: string | null): void {
    if (annotations.length === 0) {
      this.list.replaceChildren(
        buildElement("p", { class: "pdf-annotation-empty", text: "No annotations yet" }),
        buildElement("p", { class: "pdf-annotation-hint", text: "Select text on a page to highlight it." }),
      );
      return;
    }
    // Sorting works in place, so the caller's array is copied first. Pages come in order, and
    // within one page the older mark comes first: ISO time strings compare in the order of their
    // times.
    const sorted = [...annotations].sort(
      (a, b) => a.pageIndex - b.pageIndex || (a.createdAt < b.createdAt ? -1 : a.createdAt > b.createdAt ? 1 : 0),
    );
    this.list.replaceChildren(...sorted.map((annotation) => this.createItem(annotation, annotation.id === currentId)));
  }

  private createItem(annotation: PdfAnnotation, isCurrent: boolean): HTMLElement {
    const { ports } = this;
    // Stands in for the quote too when a mark has no text: index 0 gives "Page 1".
    const page = pageText(annotation.pageIndex);
    const action = (label: string, icon: Parameters<typeof createIconButton>[0]["icon"], run: () => void) =>
      createIconButton({ label, icon, onClick: run });
    return buildElement(
      "div",
      { class: `pdf-annotation-item${isCurrent ? " active" : ""}` },
      buildElement("button", {
        type: "button",
        class: "pdf-annotation-quote",
        "aria-current": isCurrent ? "true" : undefined,
        text: annotation.text || page,
        onClick: () => ports.show(annotation),
      }),
      buildElement(
        "div",
        { class: "pdf-annotation-meta" },
        buildElement("span", { class: "pdf-annotation-page", text: page }),
        action("Copy quote", "copy", () => ports.copy(annotation)),
        action("Insert", "note", () => ports.insert(annotation)),
        action("Delete", "delete", () => ports.remove(annotation)),
      ),
    );
  }
}

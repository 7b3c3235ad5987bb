/*
 * Wraps a given element in a block widget and keeps it at one end of the document through a state
 * field. The field places it anew whenever the text changes.
 */
import { type EditorState, type Extension, StateField } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, WidgetType } from "@codemirror/view";
import { lasting } from "../kit/lasting-widgets";

/** Shows a page's own element above the first line or below the last one, scrolling with the text. */
export function edgeBlock(element: HTMLElement, edge: "top" | "bottom"): Extension {
  const widget = Decoration.widget({
    widget: lasting(new ContainerWidget(element)),
    block: true,
    side: edge === "top" ? -1 : 1,
  });
  // The bottom edge moves as the text grows, so its position is read from the state.
  const place = (state: EditorState) => Decoration.set(widget.range(edge === "top" ? 0 : state.doc.length));
  return StateField.define<DecorationSet>({
    create: place,
    update: (blocks, { docChanged, state }) => (docChanged ? place(state) : blocks),
    provide: (field) => EditorView.decorations.from(field),
  });
}

class ContainerWidget extends WidgetType {
  constructor(readonly element: HTMLElement) {
    super();
  }

  override eq(other: ContainerWidget): boolean {
    // The same element counts as the same widget, so CodeMirror can keep what it has drawn.
    return other.element === this.element;
  }

  override toDOM(): HTMLElement {
    return this.element;
  }

  override get estimatedHeight(): number {
    // A negative height tells CodeMirror that it is unknown.
    return -1;
  }

  override ignoreEvent(): boolean {
    // Events inside the element are left to the page.
    return true;
  }
}

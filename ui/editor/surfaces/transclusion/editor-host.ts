import type { EditorView } from "@codemirror/view";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { nestedEditorExtensions } from "../../kit/nested-editors";
import { editorPropertyControls, editorVault } from "../../kit/state-values";
import { notePartOf } from "../projection/note-part";
import type { EmbeddedPart, EmbeddedPartOptions, EmbedHost } from "./contracts";
import { EmbeddedText, sharedTextOf } from "./embedded-text";

/** An editor whose text holds an embed. The embedded text has an editor of its own. */
export class EditorEmbedHost implements EmbedHost {
  constructor(private readonly view: EditorView) {}

  get vault(): VaultDataLayer | null {
    return this.view.state.facet(editorVault);
  }

  get element(): HTMLElement {
    return this.view.dom;
  }

  isReadOnly(): boolean {
    return this.view.state.readOnly;
  }

  onResize(): void {
    this.view.requestMeasure();
  }

  showPart({ card, parent, projection, title, request, ancestors, caret }: EmbeddedPartOptions): EmbeddedPart {
    const { reference, depth, linkPolicy } = request;
    const { vault } = this;
    const origin = {};
    return new EmbeddedText({
      origin,
      card,
      parent,
      projection,
      reference,
      title,
      caret,
      extensions: nestedEditorExtensions({
        vault,
        sourceId: projection.noteId,
        notePart: notePartOf(projection, { origin, isReadOnly: () => this.isReadOnly() }),
        depth,
        ancestors,
        ytext: sharedTextOf(projection),
        linkPolicy,
        propertyPort: vault && projection.createPropertyPort(vault),
        propertyControlContext: this.view.state.facet(editorPropertyControls),
      }),
      isHostReadOnly: this.isReadOnly(),
      onLeave: (direction) => this.leaveEmbed(card, direction),
      onResize: () => this.onResize(),
    });
  }

  private leaveEmbed(card: HTMLElement, direction: "up" | "down" | "back"): boolean {
    const { view } = this;
    const { doc, selection } = view.state;
    const line = doc.lineAt(view.posAtDOM(card));
    const isUp = direction === "up" || (direction === "back" && selection.main.head < line.from);
    // Where no line is left on that side, the embed shows its own.
    const anchor = Math.min(Math.max(isUp ? line.from - 1 : line.to + 1, 0), doc.length);
    view.dispatch({ selection: { anchor }, scrollIntoView: true, userEvent: "select" });
    view.focus();
    return true;
  }
}

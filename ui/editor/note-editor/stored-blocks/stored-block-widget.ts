import { type EditorView, WidgetType } from "@codemirror/view";
import { failureMessage } from "../../../../shared/error-message";
import { createButton } from "../../../kit/controls";
import { readBlockAnchorBody } from "../../../records/editor/block-anchors";
import type { NoteBlock } from "../../../records/editor/note-blocks";
import { showSourceAt } from "../../kit/caret";
import { editorSourceNoteId, editorVault } from "../../kit/state-values";
import { BlockHost, blockHostOf, knownHeight } from "./block-host";
import { areBlocksBeingWritten, onStoredBlocksChange, readStoredBlock } from "./stored-block";

/** Where a block is drawn, and which one. */
export interface BlockDrawing {
  readonly host: BlockHost;
  readonly noteId: string;
  readonly blockId: string;
  /** The block as it is stored, or null when the note's file doesn't hold it. */
  readBlock(): Promise<NoteBlock | null>;
  /** Whether this drawing is still wanted. Ask after each wait. */
  readonly isWanted: () => boolean;
}

/** What all blocks have in common whose anchor stands in the text and whose settings in the note's blocks file. */
export abstract class StoredBlockWidget extends WidgetType {
  readonly anchor: { readonly id: string } | null;
  protected abstract readonly className: string;
  /** Names the block for a screen reader, and in messages. */
  protected abstract readonly label: string;
  protected abstract readonly invalidAnchor: string;

  constructor(readonly body: string) {
    super();
    this.anchor = readBlockAnchorBody(body);
  }

  /** Draws the block anew, or brings what is shown up to date. What it throws is shown in the block's place. */
  protected abstract draw(drawing: BlockDrawing): Promise<void>;

  override eq(other: StoredBlockWidget): boolean {
    return other.body === this.body;
  }

  override get estimatedHeight(): number {
    return knownHeight(this.heightKey);
  }

  override toDOM(view: EditorView): HTMLElement {
    const host = new BlockHost(view, this.className, this.label);
    const noteId = view.state.facet(editorSourceNoteId);
    if (noteId) host.follow((redraw) => onStoredBlocksChange(view.state.facet(editorVault), noteId, redraw));
    this.drawIn(host);
    return host.element;
  }

  override updateDOM(element: HTMLElement): boolean {
    const host = blockHostOf(element);
    if (host) this.drawIn(host);
    return host !== undefined;
  }

  override destroy(element: HTMLElement): void {
    blockHostOf(element)?.destroy();
  }

  override ignoreEvent(): boolean {
    return true;
  }

  private get heightKey(): string {
    return this.anchor ? `id:${this.anchor.id}` : `body:${this.body}`;
  }

  private drawIn(host: BlockHost): void {
    const isNewest = host.begin(this.heightKey, () => this.drawIn(host));
    const noteId = host.view.state.facet(editorSourceNoteId) ?? "";
    const isWanted = () => isNewest() && !areBlocksBeingWritten(noteId);
    if (!this.anchor) {
      host.showProblem(this.invalidAnchor, createSourceButton(host));
      return;
    }
    const { id: blockId } = this.anchor;
    const readBlock = () => {
      const { state } = host.view;
      return readStoredBlock(state.facet(editorVault), noteId, blockId, !state.readOnly);
    };
    this.draw({ host, noteId, blockId, readBlock, isWanted }).catch((error: unknown) => {
      if (isWanted()) host.showProblem(failureMessage(`Could not load ${this.label.toLowerCase()}`, error));
    });
  }
}

/** An anchor that names nothing can only be mended in the text. */
function createSourceButton({ view, element }: BlockHost): HTMLElement | null {
  if (view.state.readOnly) return null;
  return createButton({
    label: "Edit source",
    small: true,
    onClick: () => {
      const { doc } = view.state;
      showSourceAt(view, Math.min(doc.lineAt(view.posAtDOM(element)).to + 1, doc.length));
    },
  });
}

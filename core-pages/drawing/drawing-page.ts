/*
 * Shows either the list of drawings or an editor for one of them, in one root element. Navigation
 * comes in through receive, which opens a known id at once, has a path turned into an id first, or
 * goes back to the list. Rows of the list lead to openFromList, which also reports the navigation
 * to the workspace. An opening that has to wait for its id compares a request count first, so
 * whatever was asked for later wins.
 */
import { messageOf } from "../../shared/error-message";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createEmptyState } from "../../ui/kit/controls";
import { showToast } from "../../ui/kit/toast";
import { offersNewNotes } from "../../ui/note-actions/may-write";
import { DRAWING_FILE_SUFFIX } from "../../ui/records/drawing/constants";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { DrawingEditor } from "./drawing-editor";

/** The list of drawings, or one of them. */
export class DrawingPage implements Required<PageInstance> {
  private readonly root = buildElement("div", { class: "drawing-root drawing-page" });
  private editor: DrawingEditor | null = null;
  private drawingId: string | null = null;
  /** Counts what the page was asked to show. A file that was still being opened for an earlier request stays away. */
  private requests = 0;
  private readonly endings: (() => void)[];

  constructor(
    container: HTMLElement,
    private readonly ctx: PageContext,
    private readonly data: VaultDataLayer,
  ) {
    container.replaceChildren(this.root);
    this.endings = [
      ctx.onNavigate((params) => void this.receive(params)),
      data.subscribeWithHints({ types: ["drawing"] }, () => {
        // An open editor stays as it is when drawings change. The list is built anew on leaving
        // it, so it misses nothing.
        if (!this.editor) this.showList();
      }),
    ];
    // The list comes first, so there is something to see while a path waits for its id. With an id
    // in the parameters, the editor replaces it within the same call.
    this.showList();
    void this.receive(ctx.initialParams ?? {});
  }

  focus(): void {
    if (this.editor) this.editor.focus();
    else this.root.querySelector("button")?.focus();
  }

  destroy(): void {
    for (const end of this.endings) end();
    // Without this, an id still on its way would push a navigation and build an editor for a page
    // that is gone.
    this.requests += 1;
    this.closeEditor();
  }

  /**
   * An id goes before a path, and an empty string counts as absent. With neither, there is
   * something to do only if an editor is open, as the list is shown otherwise.
   */
  private async receive({ drawingId, path }: PageParams): Promise<void> {
    this.requests += 1;
    if (typeof drawingId === "string" && drawingId) this.open(drawingId);
    else if (typeof path === "string" && path) await this.openFile(path);
    else if (this.editor) this.leave();
  }

  private open(id: string): void {
    // A repeated request keeps the editor and what is in it. So it does no harm if pushNav already
    // led here before openFromList calls open itself.
    if (id === this.drawingId && this.editor) return;
    const { ctx, data } = this;
    this.closeEditor();
    this.drawingId = id;
    ctx.setTitle(data.getFile(id)?.title || "Untitled Drawing");
    ctx.setContext({ docId: id, docType: "drawing", selectedText: "" });
    this.editor = new DrawingEditor({ data, ctx, noteId: id, onGone: () => this.gone(id) });
    this.root.replaceChildren(this.editor.element);
  }

  /** A scene file that was chosen by itself. */
  private async openFile(path: string): Promise<void> {
    try {
      await this.openOnceKnown(this.data.openBoardFile(path));
    } catch (error) {
      // The request count isn't looked at here: a failed opening is told even when the page has
      // moved on.
      showToast({ message: `This drawing could not be opened. ${messageOf(error)}` });
    }
  }

  private async create(): Promise<void> {
    try {
      await this.openOnceKnown(this.data.createDrawing({ title: "Untitled Drawing" }));
    } catch (error) {
      showToast({ message: `The drawing could not be created. ${messageOf(error)}` });
    }
  }

  private async openOnceKnown(drawing: Promise<string>): Promise<void> {
    // A page made with a path counts 1 in receive and 2 here, and remembers 2. A click on another
    // row meanwhile makes it 3, so the late id is dropped.
    this.requests += 1;
    const request = this.requests;
    const id = await drawing;
    if (request === this.requests) this.openFromList(id);
  }

  private openFromList(id: string): void {
    this.requests += 1;
    this.ctx.pushNav?.({ drawingId: id });
    this.open(id);
    this.focus();
  }

  private gone(id: string): void {
    // An editor that was replaced may still report its drawing as gone, and that must not close
    // the one shown now.
    if (id !== this.drawingId) return;
    this.leave();
    this.ctx.closeSelf?.();
  }

  private leave(): void {
    this.closeEditor();
    this.showList();
  }

  /**
   * Works without an open editor, too, so open and destroy call it without looking.
   */
  private closeEditor(): void {
    this.editor?.close();
    this.editor = null;
    this.drawingId = null;
  }

  private showList(): void {
    const drawings = this.data.listFilesOfType("drawing");
    const list = buildElement(
      "div",
      { class: "drawing-list kit-list" },
      drawings.map(({ id, title, subdir }) =>
        createRow(title, this.data.shownPlaceOf(id, subdir), () => this.openFromList(id)),
      ),
    );
    // Begun before the list is in the page. That works because addUnclaimed waits at least once
    // before it asks whether the list is connected, and the rest of this method runs without a
    // pause.
    void this.addUnclaimed(list);
    this.ctx.setTitle("Drawing");
    this.ctx.setContext({ docId: null });
    const create = createButton({ label: "New Drawing", kind: "primary", onClick: () => void this.create() });
    create.classList.add("drawing-primary-btn");
    // Where offersNewNotes says no, spreading false adds nothing, so neither the text nor the
    // button is passed on.
    const empty = createEmptyState({
      icon: "drawing",
      title: "No drawing selected",
      ...(offersNewNotes(this.data) && {
        text: drawings.length > 0 ? "Choose one, or begin a new one." : "Begin with an empty page.",
        actions: [create],
      }),
    });
    empty.classList.add("drawing-empty__inner");
    this.root.replaceChildren(buildElement("div", { class: "kit-start drawing-empty" }, empty, list));
  }

  /** Drawings of other programs have no note yet. It comes when they are opened. */
  private async addUnclaimed(list: HTMLElement): Promise<void> {
    // A failed lookup counts as no files, and the drawings already listed stay usable.
    const files = await this.data.listUnclaimedBoardFiles().catch(() => []);
    // An editor or a newer list has taken the place of this one, and the newer list looks up its
    // own files.
    if (!list.isConnected) return;
    for (const { path, subdir, filename } of files) {
      // Just the path is put in lower case, so the suffix constant must not hold capitals, or
      // nothing would match.
      if (path.toLowerCase().endsWith(DRAWING_FILE_SUFFIX))
        list.append(createRow(filename, subdir, () => void this.openFile(path)));
    }
  }
}

function createRow(title: string, folder: string, open: () => void): HTMLElement {
  return buildElement(
    "button",
    { type: "button", class: "drawing-list-item kit-row", onClick: open },
    buildElement("span", { class: "kit-row-label", text: title || "Untitled Drawing" }),
    buildElement("span", { class: "kit-row-note", text: folder || "Vault root" }),
  );
}

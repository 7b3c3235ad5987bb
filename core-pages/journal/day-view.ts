import { messageOf } from "../../shared/error-message";
import { createHoverWikilinkCallback } from "../../ui/editor/kit/interactions/link-hover";
import { insertFiles } from "../../ui/editor/kit/paste/paste-drop";
import type { NoteEditorView } from "../../ui/editor/note-editor/contracts";
import { createEditor } from "../../ui/editor/note-editor/create-editor";
import { journalHeading } from "../../ui/editor/pane/journal-extras";
import { describeDeletion } from "../../ui/editor/pane/status-line";
import type { EditableMarkdownSurface, LateActivation, Point } from "../../ui/editor/surfaces/editable/contracts";
import { createEditableMarkdownSurface } from "../../ui/editor/surfaces/editable/editable-markdown-surface";
import { reSave } from "../../ui/editor/surfaces/editable/save-notice";
import { readSourceText } from "../../ui/editor/surfaces/preview/markdown-preview-surface";
import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { createNoteOpenButton } from "../../ui/kit/note-open-button";
import { showToast } from "../../ui/kit/toast";
import { createSessionColumnsController } from "../../ui/note-actions/columns/session-columns";
import type { JournalEntry } from "../../ui/note-actions/journal/journal-entry";
import { otherEntries } from "../../ui/note-actions/journal/other-entries";
import type { NoteSessionLease } from "../../ui/note-session/lease";
import { acquireNoteSession } from "../../ui/note-session/note-sessions";
import type { PageContext } from "../../ui/records/workspace/page-context";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { dayLabel } from "./days";

export interface DayViewPorts {
  readonly data: VaultDataLayer;
  readonly ctx: PageContext;
  readonly isToday: boolean;
  readonly onSelect: (date: string) => void;
  /** Its editor has the caret now. */
  readonly onActivated: (date: string) => void;
}

/** One day of the journal: its text reads as a page until somebody writes in it. */
export class DayView {
  readonly element: HTMLElement;
  private readonly label: HTMLElement;
  private readonly others = buildElement("div", { class: "entry-others" });
  private editor: NoteEditorView | null = null;
  /** When the text changed last in its editor. */
  changedAt = 0;
  /** Says that the day has lost its file, while its text stays here. */
  private deletion: HTMLElement | null = null;
  private readonly surface: EditableMarkdownSurface<string>;

  constructor(
    readonly entry: JournalEntry,
    content: string,
    private readonly ports: DayViewPorts,
  ) {
    const { ctx, isToday, onSelect } = ports;
    const { id, date, title } = entry;
    const body = buildElement("div", { class: "entry-editor-body" });
    const openButton = createNoteOpenButton({
      noteId: id,
      title: title || `Journal — ${date}`,
      className: "entry-open-btn",
      onOpen: () => ctx.navigate("notes", { noteId: id }),
      ...(ctx.openHoverFloat && { openHoverFloat: ctx.openHoverFloat }),
      ...(ctx.scheduleTopHoverDismiss && { scheduleTopHoverDismiss: ctx.scheduleTopHoverDismiss }),
    });
    this.label = buildElement("button", {
      type: "button",
      class: "entry-header-label",
      onClick: () => onSelect(date),
    });
    this.element = buildElement(
      "article",
      // Commands on what has the focus here mean this day.
      { class: "feed-entry", "data-date": date, "data-note-id": id },
      buildElement("header", { class: "entry-header" }, this.label, openButton),
      buildElement("div", { class: "entry-editor" }, body),
      this.others,
    );
    this.showHeading(isToday);
    this.surface = this.createSurface(body, content);
    this.acceptFiles();
  }

  get isEditing(): boolean {
    return this.surface.isEditing();
  }

  /** What is called "Today" has another name the next morning. */
  showHeading(isToday: boolean): void {
    const heading = journalHeading(this.entry.date);
    this.element.setAttribute("aria-label", heading);
    this.element.classList.toggle("entry-today-card", isToday);
    this.label.textContent = heading;
    this.label.parentElement?.classList.toggle("entry-today", isToday);
  }

  /** The text as it is being written; the file has it a moment later. */
  getText(): string {
    return this.editor?.getContent() ?? readSourceText(this.surface) ?? "";
  }

  getEditor(): NoteEditorView | null {
    return this.editor;
  }

  /**
   * Without a point one writes on where the day ends, or where its template has the caret, unless the keys are somebody
   * else's by then.
   */
  async activate(point?: Point, late: LateActivation = {}, caret?: number): Promise<boolean> {
    const wasEditing = this.isEditing;
    const editor = await this.surface.activate(point, late);
    if (!editor) return false;
    if (!point) {
      const { length } = editor.getContent();
      const at = Math.min(caret ?? length, length);
      if (!wasEditing) editor.setSelectionPositions({ anchor: at, head: at });
      if (late.mayFocus?.() !== false) editor.focus();
    }
    return true;
  }

  /** A text without a file stays in its editor: nobody else could show it. */
  deactivate(): void {
    if (!this.isDeleted) this.surface.deactivate();
  }

  get isDeleted(): boolean {
    return this.deletion !== null;
  }

  /** Another program has deleted the note while somebody writes in it. Null once it is there again. */
  showDeletion(deletion: { readonly isElsewhere: boolean; readonly leave: () => void } | null): void {
    this.deletion?.remove();
    this.deletion = deletion && this.createDeletionNotice(deletion);
    if (this.deletion) this.element.querySelector(".entry-header")?.after(this.deletion);
  }

  private createDeletionNotice({ isElsewhere, leave }: { readonly isElsewhere: boolean; readonly leave: () => void }) {
    const saveAnew = async () => {
      // The button goes with its notice, and whoever writes on is in the text.
      this.editor?.focus();
      await reSave(this.surface.getSource() as NoteSessionLease);
    };
    return buildElement(
      "div",
      { class: "kit-notice kit-notice--warning entry-deletion", role: "alert" },
      buildElement("span", { class: "entry-deletion-text", text: describeDeletion({ isElsewhere }) }),
      // The text is only here now, so the offer stays until it is saved.
      createButton({ label: "Re-save", small: true, onClick: () => void saveAnew().catch(() => {}) }),
      createButton({ label: "Close", small: true, onClick: leave }),
    );
  }

  setContent(text: string): void {
    this.surface.setContent(text);
  }

  /** Leads to other notes of the day. Two devices may each have made one, and only one of them stands here. */
  showOthers(noteIds: readonly string[]): void {
    this.others.replaceChildren(...otherEntries(noteIds, (noteId) => this.ports.ctx.navigate("notes", { noteId })));
  }

  destroy(): void {
    void this.surface.destroy();
    this.element.remove();
  }

  private createSurface(body: HTMLElement, content: string): EditableMarkdownSurface<string> {
    const { ctx, data, onActivated } = this.ports;
    const { id, date } = this.entry;
    const frontmatter = { title: `Journal — ${date}`, type: "journal", date };
    const onHoverWikilink = createHoverWikilinkCallback(ctx.openHoverFloat, ctx.scheduleTopHoverDismiss);
    return createEditableMarkdownSurface<string>(body, {
      target: id,
      content,
      showsDeletion: true,
      acquire: (noteId, { signal }) => acquireNoteSession(noteId, { signal }),
      createPreviewElement: () => buildElement("div", { class: "entry-display" }),
      onPreviewContent: (element, text) => element.classList.toggle("entry-display--empty", text.trim() === ""),
      data,
      previewOptions: { sourceNoteId: id, onHoverWikilink },
      createColumnsController: ({ source, propertyPort }) =>
        createSessionColumnsController({
          vault: data,
          noteId: id,
          session: source as unknown as NoteSessionLease,
          propertyPort,
          childEditorOptions: () => ({ frontmatter }),
        }),
      createEditor: ({ container, content: text, ytext, propertyPort, columnsController, readOnly, onChange }) => {
        const editor = createEditor({
          el: container,
          vault: data,
          noteId: id,
          ...(ytext ? { ytext } : { content: text }),
          frontmatter,
          propertyPort,
          ...(columnsController && { columnsController }),
          autoHeight: true,
          isolatedContent: true,
          initialReadOnly: readOnly,
          onChange: (...args) => {
            this.changedAt = Date.now();
            onChange(...args);
          },
        });
        this.editor = editor;
        return editor;
      },
      onEditorActivated: () => onActivated(date),
      onEditorDestroyed: () => {
        this.editor = null;
      },
      onAcquireError: (error) => showToast({ message: `${dayLabel(date)} can't be edited: ${messageOf(error)}` }),
    });
  }

  /** Files may be dropped anywhere on a day, not only where its text is being edited. */
  private acceptFiles(): void {
    this.element.addEventListener("dragover", (event) => {
      const holdsFiles = event.dataTransfer?.types.includes("Files");
      if (event.defaultPrevented || !holdsFiles || !event.dataTransfer) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "copy";
    });
    this.element.addEventListener("drop", (event) => {
      const files = Array.from(event.dataTransfer?.files ?? []);
      const isInEditor = event.target instanceof Element && event.target.closest(".cm-editor") !== null;
      if (event.defaultPrevented || isInEditor || files.length === 0) return;
      event.preventDefault();
      void this.insertFiles(files, event);
    });
  }

  private async insertFiles(files: readonly File[], point: Point): Promise<void> {
    try {
      await this.activate({ clientX: point.clientX, clientY: point.clientY });
      const view = this.editor?.getView();
      if (view) await insertFiles(view, files);
    } catch (error) {
      showToast({ message: `What was dropped could not be saved. ${messageOf(error)}` });
    }
  }
}

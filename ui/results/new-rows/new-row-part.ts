/*
 * Holds the one unsaved row that can be open under a table, and runs both ways of making a note.
 * openEntryLine() leads to open(), which sets pending and renders; renderEntryLine() then builds
 * the line, or reuses it, for the table that it is given. Edits go from the line into pending,
 * from which filledIn() gathers what KeptRow stores on this device. A note that was made and a
 * cancelled row both end in close(), which forgets the stored text, whereas dispose() stores it
 * first. The flags isOpening and isCreating bar a second run while the first one is waiting.
 */
import { messageOf } from "../../../shared/error-message";
import { focusMistake } from "../../editor/properties/property-control-adapter";
import { keepTyping } from "../../kit/keep-typing";
import { requestOpenNewTab } from "../../kit/note-open-button";
import { showToast } from "../../kit/toast";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { followOpenDocument } from "../../note-session/open-documents";
import { TOAST_FAILURE_MS } from "../constants";
import type { TableColumn } from "../contract/columns";
import type { NewRowPart } from "../contract/parts";
import type { SearchView } from "../contract/view";
import { askForNewNote, confirmTypeMismatch, createFromEntryLine } from "./create-row";
import { type FieldValues, type NewRowContext, newRowContext } from "./defaults";
import { EntryLine } from "./entry-line";
import { KeptRow } from "./kept-row";
import { openSearchSettings } from "./search-settings";

/** New notes made from a view: in a line under the table, or in the application's own dialog. */
export function createNewRowPart(view: SearchView): NewRowPart {
  return new NewRows(view);
}

interface PendingRow {
  readonly type: string;
  /**
   * Starts with what the query and the filters ask for, and is replaced as a whole at each edit.
   * Read it from the row each time, as an older reference lacks later edits.
   */
  values: FieldValues;
  /**
   * The names that the person filled in, as opposed to values that the view supplied. Only these,
   * and text that is half typed, are kept when the view is left.
   */
  readonly editedKeys: Set<string>;
}

class NewRows implements NewRowPart {
  private pending: PendingRow | null = null;
  private line: EntryLine | null = null;
  private isOpening = false;
  private isCreating = false;
  /** The notice of the last new note: whoever enters many sees one at a time. */
  private takeBack = () => {};
  private readonly kept: KeptRow;
  private stopFollowing = () => {};

  constructor(private readonly view: SearchView) {
    // The callback reads pending and line when it is called, so it sees the row as it is then and
    // not as it was at construction.
    this.kept = new KeptRow(view, () => this.filledIn());
    this.bringBack().catch((error: unknown) => console.warn("[search] A row that was left is not back:", error));
  }

  get isOpen(): boolean {
    return this.pending !== null && this.view.active.type === "table";
  }

  canCreate(): boolean {
    return this.view.can.create && !this.view.isDestroyed;
  }

  async openDialog({ groupDefaults = {} }: { readonly groupDefaults?: FieldValues } = {}): Promise<void> {
    if (!this.canCreate() || this.isOpening) return;
    try {
      const create = await this.ask(groupDefaults);
      if (create) await this.create(create);
    } catch (error) {
      this.view.showToast(`Create failed: ${messageOf(error)}`, TOAST_FAILURE_MS);
    }
  }

  /**
   * Trying again calls the same function, so the answers already given in the dialog are used once
   * more. Errors end here and don't reach the caller.
   */
  private async create(create: () => Promise<{ readonly id: string }>): Promise<void> {
    try {
      this.tellOf((await create()).id);
    } catch (error) {
      showToast({
        message: `Create failed: ${messageOf(error)}`,
        // What was filled in is nowhere else, and is gone with the message.
        duration: 0,
        action: { label: "Try again", onClick: () => void this.create(create) },
      });
    }
  }

  /** It may stand on a later page, or be left out by a filter: then nothing here would show that it was made. */
  private tellOf(id: string): void {
    const { data, options } = this.view;
    const title = data.getFile(id)?.title ?? "";
    const open = () => (options.openNote ? options.openNote(id) : requestOpenNewTab(id, title));
    this.takeBack();
    this.takeBack = showToast({ message: `“${title}” was created.`, action: { label: "Open", onClick: open } });
  }

  /** Once there is an answer, the next note can be asked for. */
  private async ask(groupDefaults: FieldValues): ReturnType<typeof askForNewNote> {
    this.isOpening = true;
    try {
      await getNoteTypeRegistry().ensureLoaded();
      // The await matters: without it the finally block would clear isOpening at once, and a
      // second dialog could be asked for while this one is open.
      return await askForNewNote(this.view, groupDefaults);
    } finally {
      this.isOpening = false;
    }
  }

  async openEntryLine(first?: KeyboardEvent): Promise<void> {
    const { view } = this;
    if (view.active.type !== "table") return this.openDialog();
    // A row that is open already is kept with all its values; asking again only puts the focus
    // back in its title.
    if (this.pending) this.line?.title.focus();
    if (this.pending || !this.canCreate() || this.isOpening) return;
    this.isOpening = true;
    // Begun before the first await and ended in the finally block, so that a refused question, a
    // destroyed view and an error all hand over too, each saying whether a line is open.
    const handOverTyping = keepTyping({ ...(first && { first }) });
    try {
      await getNoteTypeRegistry().ensureLoaded();
      const context = newRowContext(view);
      if (!(await confirmTypeMismatch(view, context)) || view.isDestroyed) return;
      this.open(context);
      const title = (this.line as EntryLine | null)?.title;
      title?.scrollIntoView({ block: "nearest" });
      title?.focus();
      title?.select();
    } finally {
      this.isOpening = false;
      handOverTyping(this.isOpen);
    }
  }

  /** Whoever left the view while they filled in a row goes on with that. */
  private async bringBack(): Promise<void> {
    const typed = await this.kept.takeLeft();
    if (!typed) return;
    await getNoteTypeRegistry().ensureLoaded();
    // Checked only after the loading, during which a row may have been opened by hand. That one
    // stays as it is.
    if (!this.pending && this.canCreate()) this.open(newRowContext(this.view), typed);
  }

  private open({ type, values }: NewRowContext, typed: FieldValues = {}): void {
    // What was typed wins over what the view asks for. With { status: "open" } from the view and {
    // status: "done", title: "Tea" } typed, the row starts with the typed status, and both names
    // count as edited.
    this.pending = { type, values: { ...values, ...typed }, editedKeys: new Set(Object.keys(typed)) };
    this.stopFollowing = followOpenDocument(
      async () => this.keep(),
      () => true,
    );
    this.view.render();
  }

  /** No note has yet what is being filled in. */
  private keep(): void {
    // First the controls hand over their values, then the row is stored; the other way round the
    // last field could be missing from it.
    this.line?.flush();
    if (this.pending) this.kept.keep();
  }

  private filledIn(): FieldValues {
    const { values = {}, editedKeys = [] } = this.pending ?? {};
    // The half-typed text is spread last, as it is newer than the value the row has under the same
    // name.
    return { ...Object.fromEntries([...editedKeys].map((name) => [name, values[name]])), ...this.line?.halfTyped() };
  }

  renderEntryLine(table: HTMLTableElement, columns: readonly TableColumn[]): void {
    const { pending } = this;
    if (!pending) return;
    const hasControlCell = table.tHead?.rows[0]?.cells[0]?.matches(".quimbel-search-row-chrome-cell") ?? false;
    // Other columns need another line. The old one is flushed before it goes, which puts its last
    // text into pending.values, where the new one finds it. The same line is otherwise moved into
    // the new table with its controls intact.
    if (!this.line?.fits(columns, hasControlCell)) {
      this.line?.flush();
      this.line?.dispose();
      this.line = new EntryLine(columns, hasControlCell, {
        vault: this.view.data,
        type: pending.type,
        values: () => pending.values,
        onChange: (name, value) => {
          pending.values = { ...pending.values, [name]: value };
          pending.editedKeys.add(name);
          this.kept.typed();
        },
        onTyped: () => this.kept.typed(),
        onCommit: () => void this.commitEntryLine(),
        onCancel: () => this.discardEntryLine(),
      });
    }
    const { line } = this;
    line.pinAsIn(table.tHead);
    table.append(line.body);
    // The table isn't in the page yet.
    queueMicrotask(() => line.restoreFocus());
  }

  async commitEntryLine(): Promise<void> {
    const { pending, line, view } = this;
    // Enter pressed twice makes one note.
    if (!pending || !line || this.isCreating) return;
    line.flush();
    if (focusMistake(line.body)) return;
    const title = String(pending.values["title"] ?? "").trim();
    if (title === "") {
      line.title.focus();
      return;
    }
    // No await lies between the check of this flag and this line, so a second Enter can't slip in
    // between.
    this.isCreating = true;
    // The line still has the focus, and goes away.
    const handOverTyping = keepTyping();
    try {
      // Read after the flush, which may have replaced the values. Unless the outcome is "created",
      // the line stays open with everything in it, so the person can correct it and commit again.
      const { values, editedKeys } = pending;
      const outcome = await createFromEntryLine(view, { title, values, editedKeys });
      if (outcome.status === "invalid") view.showToast(outcome.message, TOAST_FAILURE_MS);
      if (outcome.status === "created") this.tellOf(outcome.id);
      if (outcome.status === "created") this.close();
    } catch (error) {
      showToast({ message: `Create failed: ${messageOf(error)}` });
    } finally {
      this.isCreating = false;
      handOverTyping(!this.isOpen);
    }
  }

  discardEntryLine(): void {
    if (this.pending) this.close();
  }

  openSettings(): Promise<void> {
    return openSearchSettings(this.view);
  }

  dispose(): void {
    // Storing comes first: it reads the row, the line and the kept text, all of which the next two
    // calls let go of.
    if (this.pending) this.keep();
    this.kept.dispose();
    this.letGo();
  }

  private letGo(): void {
    this.stopFollowing();
    this.pending = null;
    this.line?.dispose();
    this.line = null;
  }

  /**
   * The row is cleared before the render, which would otherwise put the line back under the table.
   * A destroyed view is neither rendered nor given the focus.
   */
  private close(): void {
    this.letGo();
    this.kept.forget();
    if (this.view.isDestroyed) return;
    this.view.render();
    const buttonOf = (name: string) => this.view.root.querySelector<HTMLElement>(`[data-search-control="${name}"]`);
    // The next one is filled in there, too.
    (buttonOf("new-row") ?? buttonOf("new"))?.focus();
  }
}

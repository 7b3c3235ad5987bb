/*
 * Lets people change values in result cells and brings them to the notes. An edit starts from the
 * row or from a value that failed earlier, patches the row at once and hands the value to write,
 * which sends it to the vault. Writes are numbered, so only a cell's newest one settles it or is
 * kept as unsaved. Kept values are tried again through the same method and drawn over the row's
 * own by decorateCell. Until a write ends, the unwritten map lets rows that were built anew show
 * the value all the same.
 */
import { messageOf } from "../../../shared/error-message";
import { jsonEqual } from "../../../shared/json/values";
import { WriteQueues } from "../../../shared/write-queues";
import { describeChangedElsewhere, PropertyChangedElsewhereError } from "../../editor/pane/note-property-write";
import type { PropertyEditorHost } from "../../editor/properties/contracts";
import { followValueEditor } from "../../editor/properties/focused-control";
import { createPropertyEditorHost } from "../../editor/properties/property-editor-host";
import { showRecurrenceDialog } from "../../editor/properties/repeat-dialog";
import { copyTextAction } from "../../kit/copy-text-action";
import { claimFocus } from "../../kit/focus";
import { openWhenLoaded } from "../../kit/keep-typing";
import { showToast } from "../../kit/toast";
import { fieldKindOf } from "../../note/properties/field-kinds";
import { inHeldKind } from "../../note/properties/held-kind";
import type { FrontmatterValue } from "../../note/text/records";
import { setTaskDone } from "../../note/text/task-boxes";
import { isChecked } from "../../note/yes-no";
import { forgetWords, HalfTyped, leftWords, type TypingPlace, titlePlace } from "../../note-session/half-typed";
import { storeBeforeClosing } from "../../note-session/open-documents";
import { patchRowFromMeta } from "../../search/live/row-changes";
import { editRun } from "../../vault/history/edit-run";
import { isNoteId } from "../../vault/index/path-rules";
import { TOAST_FAILURE_MS } from "../constants";
import type { SearchColumnDef, ViewRow } from "../contract/columns";
import type { EditingPart } from "../contract/parts";
import type { SearchView } from "../contract/view";
import { propertyNameOf } from "../group-values";
import { type CellEditor, createCellEditor } from "./cell-editors";
import { cellFieldOf, cellPropertyName, mayEdit } from "./cell-field";
import { beginFilling, focusBeside, installCellKeys } from "./cell-keys";
import { renderMarkdownCell } from "./markdown-cell";
import { patchRowValue, withRowValue } from "./patch-row";
import { installPillRemoval } from "./pills";
import { UnsavedCell, unsavedCell } from "./unsaved-cells";
import { markUnsaved } from "./unsaved-mark";
import { type CellWrite, NoteGoneError, writeCellValue } from "./write-cell";

/** Values that are changed where they are shown. */
export function createEditingPart(view: SearchView): EditingPart {
  return new Editing(view);
}

/** Why a title isn't saved that an earlier window has left. */
const LEFT_HALF_TYPED = new Error("It was being typed when the window ended.");

/**
 * Compared by identity: a late callback finds another edit or null in its place and does nothing.
 * The editor is null while one is being made, and throughout for a repeat rule, whose dialog
 * endEdit can't close; it answers false until then.
 */
interface ActiveEdit {
  readonly id: string;
  readonly key: string;
  editor: CellEditor | null;
}

class Editing implements EditingPart {
  private active: ActiveEdit | null = null;
  private editorHost: PropertyEditorHost | null = null;
  /** The last write of each cell: what earlier ones come to doesn't matter any more. */
  private readonly lastWrites = new Map<string, number>();
  /**
   * One count for all cells, so no two writes share a number.
   */
  private writes = 0;
  /** What rows show ahead of their notes, by cell. */
  private readonly unwritten = new Map<
    string,
    { readonly id: string; readonly key: string; readonly value: unknown }
  >();
  /** What has to read the note first, such as a status that is "done", must not be overtaken by the next one. */
  private readonly statusWrites = new WriteQueues();
  private stopAttachments: (() => void)[] = [];
  /**
   * Stays null until attach is called; startCellEdit asks for it before it begins filling.
   */
  private root: HTMLElement | null = null;

  constructor(private readonly view: SearchView) {}

  get activeEdit(): ActiveEdit | null {
    return this.active;
  }

  /**
   * Made when first asked for, so a view in which nobody edits has none to destroy.
   */
  get host(): PropertyEditorHost {
    this.editorHost ??= createPropertyEditorHost({
      vault: this.view.data,
      ...(this.view.options.onHoverWikilink && { onHoverWikilink: this.view.options.onHoverWikilink }),
    });
    return this.editorHost;
  }

  isCellEditable(row: ViewRow, column: SearchColumnDef): boolean {
    return cellFieldOf(this.view, row, column) !== null;
  }

  /**
   * Opens an editor in the cell, flips a switch on the spot, or shows the repeat dialog. Most
   * values are written while they are typed, through keep and save. Titles, and all values of a
   * file without an id, wait for onDetached. The edit ends in onDetached or onCancel, both of
   * which call end.
   */
  startCellEdit(cell: HTMLElement, given: ViewRow, column: SearchColumnDef, press?: MouseEvent): void {
    // The edit before this one may refuse to end, when nobody can read what was typed; then no
    // second one opens.
    if (!this.endEdit()) return;
    const { view } = this;
    // Ending that edit can have changed the rows, so the row is looked up again, and the given one
    // serves only if the view has none.
    const row = view.rowOf(given.id) ?? given;
    const field = cellFieldOf(view, row, column);
    if (!field) return;
    if (this.root) beginFilling(this.root);
    const { id } = row;
    const { key } = column;
    const name = cellPropertyName(column);
    const failure = this.unsavedIn(row, key);
    const held = view.parts.columns.rawValue(row, key);
    const start = failure ? failure.value : held;
    if (fieldKindOf(field).isSwitch) {
      // The row is patched before replaceValue first waits, so the drawing right after it shows
      // the new state.
      void this.replaceValue(id, key, !isChecked(start));
      this.drawCell(id, key);
      return;
    }
    const edit: ActiveEdit = { id, key, editor: null };
    this.active = edit;
    if (name === "repeat") {
      void this.editRepeatRule(cell, row, column);
      return;
    }

    // What the note is expected to hold. If a was held, writing b failed and c is typed now, the
    // editor starts with b, but the note is still compared with a.
    const before = failure?.before ?? held;
    /** What the note has, or is about to have. */
    let written: unknown = start;
    // The editor's newest value, which runs ahead of written where writing waits for the end.
    let latest: unknown = start;
    // Both change more than a value: a title the file's name, a file without an id its place in lists.
    const waitsForEnd = name === "title" || !isNoteId(id);
    const origin = { origin: view.originToken, sessionId: editRun() };
    /** All that the note may hold: another value is somebody else's. */
    const known = [before, start];
    let writing: Promise<PropertyChangedElsewhereError | undefined> = Promise.resolve(undefined);
    const save = (value: unknown, from: unknown) => {
      // Own values must be known. With x held and xy, then xyz typed, the second write still names
      // x as the old value but may find xy in the note; without this entry xy would pass for
      // somebody else's.
      known.push(value);
      // A file without an id gets one first, and is in no queue meanwhile.
      writing = storeBeforeClosing(this.write(id, key, value, { origin, before: from, known }));
    };
    const openButton = cell.querySelector<HTMLElement>(".quimbel-search-open-float");
    // Measured while the old content is still in the cell, which is emptied below.
    cell.dataset["originalHeight"] = String(cell.offsetHeight);
    cell.style.setProperty("--cell-height", `${cell.offsetHeight}px`);
    cell.classList.add("quimbel-search-cell-editing");
    cell.replaceChildren();
    if (openButton && name === "title") {
      openButton.classList.add("quimbel-search-open-float--editor-adjacent");
      cell.append(openButton);
    }

    const keep = (given: unknown) => {
      const value = inHeldKind(given as FrontmatterValue, start as FrontmatterValue);
      latest = value;
      if (waitsForEnd) {
        half?.typed();
        // The text has waited for the clock already.
        half?.keep();
        return;
      }
      // After a failure, written begins with a value that the note never got, so an equal one has
      // to be sent all the same.
      if (jsonEqual(value, written) && !failure) return;
      written = value;
      this.patchLocalRow(id, key, value);
      save(value, before);
    };
    /** The last key, if that was Tab. Lists and dates end by it in their own ways. */
    let tab: 0 | 1 | -1 = 0;
    const listening = new AbortController();
    const watchTab = (event: Event) => {
      tab = !(event instanceof KeyboardEvent) || event.key !== "Tab" ? 0 : event.shiftKey ? -1 : 1;
    };
    // In the capture phase the key is seen before anything inside the cell can stop it. A press of
    // the pointer after a Tab sets the direction back to 0, so focus isn't moved on then.
    document.addEventListener("keydown", watchTab, { capture: true, signal: listening.signal });
    document.addEventListener("pointerdown", watchTab, { capture: true, signal: listening.signal });
    // Before the window closes, that end has come.
    const leaveWindow = waitsForEnd ? followValueEditor(() => void this.endEdit()) : () => {};
    const keepText = () => new HalfTyped(typingPlace(id, name), () => String(latest ?? ""));
    const isLateText = waitsForEnd && fieldKindOf(field).isText;
    // A title is kept from each input event, late text from each commit, and any other value needs
    // no keeping here. The function keep uses this before it is declared, which works because no
    // editor calls it until one is made below.
    const half = name === "title" ? this.keepTitle(id, start, cell, listening.signal) : isLateText ? keepText() : null;
    const end = () => {
      if (this.active !== edit) return;
      this.active = null;
      listening.abort();
      leaveWindow();
      // Asked before the cell is drawn again, since removing the focused input would lose the
      // answer. The body counts as well, because focus falls there when an input has already gone.
      const hadFocus = cell.contains(document.activeElement) || document.activeElement === document.body;
      cell.classList.remove("quimbel-search-cell-editing");
      openButton?.classList.remove("quimbel-search-open-float--editor-adjacent");
      delete cell.dataset["originalHeight"];
      if (openButton && !cell.contains(openButton)) cell.append(openButton);
      this.drawCell(id, key);
      if (hadFocus && cell.isConnected && cell.tabIndex >= -1) cell.focus({ preventScroll: true });
      // By then the browser has done what it does at a Tab.
      if (tab !== 0) setTimeout(() => cell.isConnected && focusBeside(view, cell, tab || 1));
    };
    edit.editor = createCellEditor({
      cell,
      host: this.host,
      vault: view.data,
      field,
      value: start,
      ...(press && { press }),
      handlers: {
        sourceNoteId: id,
        onCommit: keep,
        // The ordinary end. A value written on the way needs only its row put in place, whereas a
        // late one is written here. A blank title is neither shown nor written: Plan, when
        // emptied, stays Plan.
        onDetached: () => {
          if (this.active !== edit) return;
          const isBlankTitle = name === "title" && String(latest ?? "").trim() === "";
          const hasChanged = !jsonEqual(latest, start) || failure !== undefined;
          const isLate = waitsForEnd && hasChanged && !isBlankTitle;
          // Patched before end, which draws the cell from this row.
          if (isLate) this.patchLocalRow(id, key, latest);
          end();
          if (isLate) save(latest, before);
          else if (hasChanged && !isBlankTitle) this.rerenderAfterEdit(key);
          view.updateRows();
          // The words of a late value stay until write has brought them to the note; if it fails,
          // they are still there.
          if (!isLate) half?.forget();
          void writing.finally(() => half?.dispose());
          void writing.then((changed) => changed && this.askWhoseCounts(id, key, latest, changed.current));
        },
        onTab: ({ shiftKey }) => {
          // Set to 0 first, so that end plans no move of its own and focus goes one cell on, not
          // two.
          tab = 0;
          if (this.endEdit()) focusBeside(view, cell, shiftKey ? -1 : 1);
        },
        onCancel: () => {
          if (this.active !== edit) return;
          half?.forget();
          half?.dispose();
          // Cancelling is also the answer to a title left from an earlier window; kept any longer,
          // it would come back with the next drawing.
          if (failure?.error === LEFT_HALF_TYPED) failure.drop();
          // A text is written while it is typed; taking it back puts the old one into the note again.
          const isWritten = !jsonEqual(written, start);
          if (isWritten) this.patchLocalRow(id, key, start);
          end();
          // Here the value being taken back is the expected one. With a held and ab typed, a is
          // written over ab, but not over something that another program has put there since.
          if (isWritten) save(start, written);
          view.updateRows();
        },
      },
    });
  }

  /**
   * Answers whether the edit has ended. The editor may stay open over text that can't be read, and
   * callers must not go on to another cell then.
   */
  endEdit(): boolean {
    const edit = this.active;
    if (!edit) return true;
    edit.editor?.finish();
    return this.active !== edit;
  }

  /**
   * Does nothing for a row that the view lacks or a value that may not be written, so a refused
   * value never looks accepted.
   */
  patchLocalRow(id: string, key: string, value: unknown): void {
    const row = this.view.rowOf(id);
    if (!row || this.refusalOf(row, key) !== null) return;
    patchRowValue(row, key, value);
    this.unwritten.set(cellId(id, key), { id, key, value });
    this.view.keepPlaces();
  }

  /**
   * Only the record goes; the row keeps what it shows until it is patched or built again.
   */
  forgetLocalValue(id: string, key: string): void {
    this.unwritten.delete(cellId(id, key));
  }

  showUnwritten(rows: readonly ViewRow[]): void {
    if (this.unwritten.size === 0) return;
    const byId = new Map(rows.map((row) => [row.id, row]));
    for (const { id, key, value } of this.unwritten.values()) {
      // A file may have got its id while the value was under way. The entry then has the old one,
      // and the vault knows the row's present one.
      const row = byId.get(id) ?? byId.get(this.view.data.getFile(id)?.id ?? "");
      if (row) patchRowValue(row, key, value);
    }
  }

  async commitCellValue(
    id: string,
    key: string,
    value: unknown,
    options: Parameters<EditingPart["commitCellValue"]>[3] = {},
  ): Promise<void> {
    // The options come last, so a caller's origin replaces the view's. Without a before among
    // them, the note's value isn't compared with an expected one.
    await this.write(id, key, value, { origin: this.view.originToken, ...options });
  }

  shownValue(row: ViewRow, key: string): unknown {
    // The fallback is chosen by whether a kept object exists, not by its value, so an unsaved null
    // or empty text still counts.
    const { value } = unsavedCell(row.id, propertyNameOf(key)) ?? { value: this.view.parts.columns.rawValue(row, key) };
    return value;
  }

  async replaceValue(id: string, key: string, value: unknown): Promise<void> {
    const { view } = this;
    const row = view.rowOf(id);
    // Read before patchLocalRow puts the new value into the same row; after that, the old one
    // would be gone and there would be nothing right to compare the note with.
    const held = row && view.parts.columns.rawValue(row, key);
    const failure = unsavedCell(id, propertyNameOf(key));
    // Behind what could not be written, the row may hold what somebody else has written since.
    const before = failure?.before ?? held;
    const known = [before, value, ...(failure ? [failure.value] : [])] as CellWrite["known"];
    this.patchLocalRow(id, key, value);
    const changed = await this.write(id, key, value, { origin: view.originToken, before, known });
    if (changed) this.askWhoseCounts(id, key, value, changed.current);
  }

  /**
   * Does only what the change calls for: a new rendering if the view is grouped by this property,
   * new order if it is sorted by it, otherwise nothing. Nothing moves while an edit is open. Names
   * are compared instead of keys, since several keys can stand for one property.
   */
  rerenderAfterEdit(key: string): void {
    const { view } = this;
    if (this.active || view.isDestroyed) return;
    const isSame = (other: string | null) => other !== null && propertyNameOf(other) === propertyNameOf(key);
    if (isSame(view.groupBy)) view.render();
    else if (view.active.sort.some((level) => isSame(level.key))) view.updateRows();
  }

  /** Called after a cell was drawn: shows there what could not be written. */
  decorateCell(cell: HTMLElement, row: ViewRow, column: SearchColumnDef): void {
    const failure = this.unsavedIn(row, column.key);
    cell.classList.toggle("quimbel-search-cell--unsaved", failure !== undefined);
    if (!failure) return;
    const { view } = this;
    const openButton = cell.querySelector(".quimbel-search-open-float");
    cell.replaceChildren();
    // The failed value goes into a copy, so the row itself goes on holding what the note has.
    view.parts.columns.renderCell(cell, withRowValue(row, column.key, failure.value), column);
    failure.onEnd = () => {
      if (!view.isDestroyed) this.drawCell(row.id, column.key);
    };
    markUnsaved(cell, messageOf(failure.error), {
      retry: () => void this.replaceValue(row.id, column.key, failure.value),
      discard: () => {
        // Both have to go before the refresh. If the words were left, unsavedIn would find them
        // and mark the cell again.
        failure.drop();
        forgetWords(typingPlace(row.id, propertyNameOf(column.key)));
        view.refresh();
      },
    });
    if (openButton) cell.append(openButton);
  }

  attach(root: HTMLElement): void {
    // Attaching again first removes the earlier listeners, so a press isn't handled twice.
    for (const stop of this.stopAttachments) stop();
    this.stopAttachments = [installPillRemoval(this.view, root), installCellKeys(this.view, root)];
    this.root = root;
  }

  renderTaskText(element: HTMLElement, row: ViewRow, column: SearchColumnDef, text: string): void {
    const tickTask = (line: number, isDone: boolean) => {
      // Another task may have been ticked since this was drawn.
      const latest = this.shownValue(this.view.rowOf(row.id) ?? row, column.key);
      // A value that is no longer text has no line to tick.
      if (typeof latest === "string") void this.replaceValue(row.id, column.key, setTaskDone(latest, line, isDone));
    };
    renderMarkdownCell(element, text, {
      vault: this.view.data,
      sourceNoteId: row.id,
      ...(this.isCellEditable(row, column) && { tickTask }),
    });
  }

  dispose(): void {
    for (const stop of this.stopAttachments) stop();
    // Forced, so even text that nobody can read can't hold the editor open. It comes before the
    // host is destroyed, because the editor was given that host.
    this.active?.editor?.finish(true);
    this.editorHost?.destroy();
  }

  /** Why a value of a row may not be written; null when it may. */
  private refusalOf(row: ViewRow, key: string): string | null {
    const { view } = this;
    if (view.isRowReadOnly(row)) return "This file can't be changed here.";
    if (!mayEdit(view, row, propertyNameOf(key))) return "This value can't be changed here.";
    return null;
  }

  /** Somebody else has changed the value that was edited. Theirs stays until the person says otherwise. */
  private askWhoseCounts(id: string, key: string, own: unknown, theirs: unknown): void {
    const { view } = this;
    const name = propertyNameOf(key);
    const title = view.data.getFile(id)?.title;
    // The button commits without an old value, so it replaces whatever the note holds by then.
    showToast({
      message: describeChangedElsewhere(title ? `“${name}” of “${title}”` : `“${name}”`, own, theirs),
      duration: 0,
      action: { label: "Use mine", onClick: () => void this.commitCellValue(id, key, own) },
    });
  }

  /** Answers with the value that somebody else has written meanwhile, if that one stays. */
  private async write(
    id: string,
    key: string,
    value: unknown,
    options: {
      readonly origin: Parameters<typeof writeCellValue>[1]["origin"];
      readonly before?: unknown;
      readonly known?: CellWrite["known"];
      readonly undoes?: CellWrite["undoes"];
      readonly onReplace?: CellWrite["onReplace"];
      readonly onOccurrenceDone?: CellWrite["onOccurrenceDone"];
      /**
       * Makes a refusal or a failed write reject; a failed value is kept for another try even so.
       * A value changed elsewhere is still an answer and not a rejection.
       */
      readonly throwOnError?: boolean;
      /**
       * Leaves out the new order of rows after this write, so that changing many notes doesn't
       * bring it about for each.
       */
      readonly isOneOfMany?: boolean;
      /** The same value, which couldn't be written before. */
      readonly earlier?: UnsavedCell;
    },
  ): Promise<PropertyChangedElsewhereError | undefined> {
    const { view } = this;
    const row = view.rowOf(id);
    const refusal = row && this.refusalOf(row, key);
    if (refusal) {
      if (options.throwOnError) throw new Error(refusal);
      view.showToast(refusal, TOAST_FAILURE_MS);
      return undefined;
    }
    view.keepPlaces();
    const cell = cellId(id, key);
    this.writes += 1;
    const number = this.writes;
    // If write 7 of a cell is still waiting when 8 begins, this says 8. Whatever becomes of 7 then
    // neither settles the cell nor marks it as unsaved.
    this.lastWrites.set(cell, number);
    const name = propertyNameOf(key);
    unsavedCell(id, name)?.hold();
    try {
      const { origin, before, known, undoes, onReplace, onOccurrenceDone } = options;
      const change = { noteId: id, name, value, origin, before, known, undoes, onReplace, onOccurrenceDone };
      const writeCell = () => writeCellValue(view.data, change);
      // Queued by note and not by property, so a status and a meal status of the same note wait
      // for each other too.
      await (name === "status" || name === "mealStatus" ? this.statusWrites.run(id, writeCell) : writeCell());
      // Comes before the test for a newer write, since the note has these words even if another
      // value follows.
      forgetWords(typingPlace(id, name), String(value));
      if (this.lastWrites.get(cell) !== number) return undefined;
      this.lastWrites.delete(cell);
      this.settle(id, key, options.isOneOfMany);
    } catch (error) {
      const isLast = this.lastWrites.get(cell) === number;
      if (isLast) this.lastWrites.delete(cell);
      if (error instanceof PropertyChangedElsewhereError) {
        // The row goes back to what the note holds, and an earlier failure is dropped, before the
        // caller asks whose value counts.
        if (isLast) this.settle(id, key);
        return error;
      }
      if (isLast) this.keepUnsaved(id, key, value, options, error);
      if (options.throwOnError) throw error;
    } finally {
      // The row may show a newer value by now, which has yet to be written.
      if (this.unwritten.get(cell)?.value === value) this.unwritten.delete(cell);
    }
    return undefined;
  }

  /** Keeps a title while it is typed: the note gets it at the end. */
  private keepTitle(id: string, start: unknown, cell: HTMLElement, signal: AbortSignal): HalfTyped {
    let typed = String(start ?? "");
    const half = new HalfTyped(titlePlace(id), () => typed);
    const hear = ({ target }: Event) => {
      typed = (target as HTMLTextAreaElement).value;
      half.typed();
    };
    // Listening on the cell is enough, as input events bubble up from the title's text field. The
    // signal ends it together with the edit.
    cell.addEventListener("input", hear, { signal });
    return half;
  }

  /** What no note has yet. What was being typed as the window ended stands in its cell like any other value. */
  private unsavedIn(row: ViewRow, key: string): UnsavedCell | undefined {
    const { view } = this;
    const { id } = row;
    const name = propertyNameOf(key);
    const failure = unsavedCell(id, name);
    // Leftover words matter only where writing waits for the end, and only if no failed write is
    // kept, which is the newer news.
    const value = failure || (name !== "title" && isNoteId(id)) ? null : leftWords(typingPlace(id, name));
    if (value === null || this.refusalOf(row, key) !== null) return failure;
    const before = view.parts.columns.rawValue(row, key);
    // The note has these words already, so there is nothing to mark.
    if (value === before) return undefined;
    const write = (earlier: UnsavedCell) => this.write(id, key, value, { origin: view.originToken, before, earlier });
    // From the next drawing on, this is found as a kept value like any other, and the words
    // needn't be looked up again.
    return new UnsavedCell({ noteId: id, name, value, before, error: LEFT_HALF_TYPED, data: view.data, write });
  }

  /** The note has the value: the row shows what became of it. */
  private settle(id: string, key: string, isOneOfMany = false): void {
    const { view } = this;
    const name = propertyNameOf(key);
    const failure = unsavedCell(id, name);
    const isEdited = this.active?.id === id && this.active.key === key;
    const row = view.rowOf(id);
    const meta = view.data.getFile(id);
    // A cell that is being edited again is left alone, or the row would fall back behind what is
    // being typed.
    if (row && meta && !isEdited) {
      // A repeating task that was done is open again, on its next day.
      const further = name === "status" ? ["due", "repeat"] : [];
      patchRowFromMeta(row, meta, [name, ...further, "updated"]);
    }
    // Dropped even if the view is gone, as the kept value would otherwise be tried again after the
    // note has it.
    failure?.drop();
    if (view.isDestroyed) return;
    // A file that got its id just now is another row.
    if (meta && meta.id !== id) view.refresh();
    // With an edit open the rows stay where they are; its end puts them in order.
    if (this.active || isOneOfMany) return;
    this.rerenderAfterEdit(key);
    view.updateRows();
  }

  /** The cell goes on showing what was typed, and the note gets it as soon as it can. */
  private keepUnsaved(
    id: string,
    key: string,
    value: unknown,
    {
      before,
      undoes,
      onReplace,
      earlier,
    }: Pick<CellWrite, "before" | "undoes" | "onReplace"> & { readonly earlier?: UnsavedCell },
    error: unknown,
  ): void {
    const { view } = this;
    const reason = messageOf(error);
    const name = propertyNameOf(key);
    // The same value failed again for the same reason: it waits for its next try without another
    // message. A new reason, or a newer kept value, goes on below.
    if (earlier && earlier === unsavedCell(id, name) && messageOf(earlier.error) === reason) {
      earlier.wait();
      return;
    }
    const write = (cell: UnsavedCell) =>
      this.write(id, key, value, { origin: view.originToken, before, undoes, onReplace, earlier: cell });
    // Making the object is enough, because unsavedCell finds it from then on by note and name.
    // Each try passes it back as earlier, which is how the test above recognizes a repeat.
    new UnsavedCell({ noteId: id, name, value, before, error, data: view.data, write });
    const isTextLost = error instanceof NoteGoneError && typeof value === "string" && value.trim() !== "";
    // Its row goes with the note, and the words are nowhere else.
    if (isTextLost) showToast({ message: reason, action: copyTextAction(() => value), duration: 0 });
    // The value is kept, and lost words are offered, even after the view has gone. Only what needs
    // the view ends here.
    if (view.isDestroyed) return;
    if (!isTextLost) {
      view.showToast(error instanceof NoteGoneError ? reason : `Save failed: ${reason}`, TOAST_FAILURE_MS);
    }
    if (!(this.active?.id === id && this.active.key === key)) this.drawCell(id, key);
    // What the note really holds stands in the row again.
    view.refresh();
  }

  private drawCell(id: string, key: string): void {
    this.view.parts.table.redrawCell(id, key);
  }

  private async editRepeatRule(cell: HTMLElement, row: ViewRow, { key }: SearchColumnDef): Promise<void> {
    const { view } = this;
    const { id } = row;
    // Set by startCellEdit just before. While the dialog is open it stays the active edit, so no
    // other cell can be opened.
    const edit = this.active;
    cell.classList.add("quimbel-search-cell-editing");
    let mayFocus = claimFocus();
    try {
      const read = async () => {
        const note = await view.data.get(id);
        if (!note) throw new NoteGoneError();
        // A note that isn't a task gets no dialog, and the edit ends without a write.
        if (note.type !== "task") return null;
        // A history that can't be read counts as empty, so the rule can be changed all the same.
        const history = await view.data.listTaskOccurrences(id).catch(() => []);
        return { repeat: note.customProperties["repeat"] ?? row.custom["repeat"], due: note.due ?? row.due, history };
      };
      const rule = await openWhenLoaded(read(), (task) => (task ? showRecurrenceDialog(task) : undefined));
      // Only undefined means that nothing was chosen. A null goes on and is written, which ends
      // the repetition.
      if (rule === undefined) return;
      mayFocus = claimFocus();
      this.patchLocalRow(id, key, rule);
      // Ended before the write, because settle neither patches the row of an open edit nor puts
      // rows in order meanwhile.
      if (this.active === edit) this.active = null;
      this.drawCell(id, key);
      await this.write(id, key, rule, { origin: view.originToken });
    } catch (error) {
      // A failed write doesn't come here, since write deals with it itself unless told to throw.
      // This is for a note that is gone or can't be read.
      view.showToast(
        error instanceof NoteGoneError ? error.message : `Save failed: ${messageOf(error)}`,
        TOAST_FAILURE_MS,
      );
    } finally {
      cell.classList.remove("quimbel-search-cell-editing");
      // During the write another edit may have begun, and that one must stay.
      if (this.active === edit) this.active = null;
      if (cell.isConnected && mayFocus()) cell.focus({ preventScroll: true });
      if (!view.isDestroyed) view.updateRows();
    }
  }
}

/**
 * Keeping, finding and forgetting words must all come to the same place, so each of them asks
 * here. Titles have a place of their own.
 */
function typingPlace(noteId: string, name: string): TypingPlace {
  return name === "title" ? titlePlace(noteId) : { at: `property/${name}`, noteId };
}

/**
 * Made from the property's name, so two column keys for one property share an entry. The null
 * character keeps the halves apart: without it, a with bc and ab with c would be the same cell.
 */
function cellId(id: string, key: string): string {
  return `${id}\0${propertyNameOf(key)}`;
}

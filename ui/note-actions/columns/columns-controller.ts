/*
 * Runs one nested editor for each mounted column of a note and keeps these editors and the note's
 * text in step. What is typed in a column goes through takeTyped into the note, together with the
 * text it was based on, so that a stale write can be merged and tried again. Changes of the
 * session come back through a queued refresh, which compares the editors with the note and sets
 * those that differ. Both ways read the columns through document(), whose cached parse has to
 * belong to the session's present text. The editor around the columns is learnt late, from the
 * page or from an arrow key it hands over, and undo, scrolling and zooming go through it. Much of
 * the work waits in microtasks or frames, so it looks up its records anew and checks isLive when
 * it runs.
 */
import { StateEffect, type Text } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { ySyncFacet } from "y-codemirror.next";
import { UndoManager } from "yjs";
import { routeKeyToMenus } from "../../editor/kit/autocomplete/menu-host";
import type { ContentFilterCriterion, ContentFilterSnapshot, TextRange } from "../../editor/kit/contracts/view-modes";
import { getStructureIndex } from "../../editor/kit/structure/structure-index";
import { focusLine, setFilterHeadingContext } from "../../editor/kit/view-effects";
import type { NoteEditorView, ScrollToLineOptions } from "../../editor/note-editor/contracts";
import { moveInHistory, shareUndoSteps } from "../../editor/note-editor/shared-text";
import { commandKey } from "../../kit/command-key";
import {
  type Column,
  type ColumnsDocument,
  type ColumnsRegion,
  parseColumnsDocument,
} from "../../note/structure/columns-document";
import { diffTextToEdits } from "../../note/text/diff-text";
import { mergeBodies } from "../../note-session/merge-bodies";
import { type ColumnPlace, isOnEdgeRow, neighbourLine } from "./caret-movement";
import { findColumn, type MovePlanResult, planMoveIntoColumn, planMoveToParent } from "./column-moves";
import { storableColumnText } from "./column-text";
import { ColumnWrites } from "./column-writes";
import type {
  ColumnsController,
  ColumnsControllerOptions,
  ColumnsMoveRequest,
  ColumnsOperationResult,
} from "./contracts";
import { freeMarkerLines } from "./marker-lines";
import { type HandleKind, RegionView } from "./region-view";

/** Shows the columns of one open note, and writes into the note what is done in them. */
export function createColumnsController(options: ColumnsControllerOptions): ColumnsController {
  return new Controller(options);
}

/** The editor of one column. */
interface ColumnEditorRecord extends ColumnPlace {
  /**
   * The result of keyOf for this place. When a region is drawn anew, the next record takes over
   * the same key, so a key can outlive its record.
   */
  readonly key: string;
  /**
   * Holds the editor's DOM. Its parent element is the column as a whole, which carries the state
   * classes and the handles.
   */
  readonly host: HTMLElement;
  readonly editor: NoteEditorView;
  /** The column's text as the note has it. */
  text: string;
  /** The editor holds words that the note refused so far. */
  isUnsaved: boolean;
  /**
   * Set by dropEditor. Listeners and running methods may still hold the record after that, so they
   * test this before they touch the editor.
   */
  destroyed: boolean;
  /**
   * Aborting it removes the DOM listeners of this record together. An editor that moves to a new
   * host gets a new record and new listeners, and the old ones would otherwise handle its keys as
   * well.
   */
  readonly listeners: AbortController;
}

/**
 * A jump to a column without an editor scrolls there and asks again in the next frame. Attempts 0
 * to 5 do so, and attempt 6 gives up.
 */
const REVEAL_ATTEMPTS = 6;
const REVEAL_MARGIN = 50;

class Controller implements ColumnsController {
  private readonly writes: ColumnWrites;
  /**
   * The order of insertion counts: enterRegion takes the first record of a region as its first
   * column.
   */
  private readonly editors = new Map<string, ColumnEditorRecord>();
  /**
   * Keyed by element and not by region id, because the old and the new element of one region can
   * both be here while it is drawn anew.
   */
  private readonly regions = new Map<HTMLElement, RegionView>();
  private readonly endings: (() => void)[] = [];
  /**
   * Kept as a field, since removing a listener takes the very function that was added. Focus in
   * the note's own text means that no column is active.
   */
  private readonly parentFocus = () => this.setActive(null);
  /**
   * Replaced as a whole and not changed in place, so beforeUndo can hold on to an older one.
   */
  private parsed: ColumnsDocument = parseColumnsDocument("");
  /** The same text where the editor of the note has it. Taking a part of that doesn't put the whole together. */
  private parsedText: Text | null = null;
  /** The columns as they were when somebody undid something, until that was looked at. */
  private beforeUndo: ColumnsDocument | null = null;
  private parent: EditorView | null = null;
  /**
   * Stays set when the focus goes to something else, such as a button, so text can still be
   * inserted at the column's caret. It may name a column that is gone, so a lookup with it can
   * find nothing.
   */
  private active: string | null = null;
  private filter: { readonly criterion: ContentFilterCriterion | null; readonly showAncestorHeadings: boolean };
  private isLive = true;
  /**
   * True while a refresh is queued, not while it runs.
   */
  private isRefreshing = false;
  /**
   * Kept for editors that are created after the query was set.
   */
  private findQuery = "";

  constructor(private readonly options: ColumnsControllerOptions) {
    const { session, followReadingMode, readingMode, initialContentFilter } = options;
    this.filter = { criterion: initialContentFilter ?? null, showAncestorHeadings: true };
    this.writes = new ColumnWrites({
      session,
      document: () => this.document(),
      textOf: (column) => this.textOf(column),
      // Worked out anew at each call. A controller that was destroyed answers "released" even if
      // the note is read-only too.
      refusal: () => (!this.isLive ? "released" : this.isReadOnly() ? "read-only" : null),
    });
    const readOnlyChanged = () => this.applyReadOnly();
    const later = { emitCurrent: false };
    // A session may lack either subscription, which leaves undefined in this list. The loop below
    // skips those.
    const ends = [
      session.subscribe?.(({ origin }) => {
        // Reads the cache and not document(), which would parse the text as it is after the step
        // and lose the columns from before. With several steps before the next refresh, the first
        // one's columns are kept.
        if (origin instanceof UndoManager) this.beforeUndo ??= this.parsed;
        this.scheduleRefresh();
      }, later),
      session.subscribeAuthority?.(readOnlyChanged, later),
      followReadingMode ? readingMode?.subscribe(readOnlyChanged) : undefined,
    ];
    for (const end of ends) if (end) this.endings.push(end);
  }

  // What the editor of the note calls.

  mountRegion(regionId: string, element: HTMLElement, region: ColumnsRegion, source: string): void {
    if (!this.isLive) return;
    // Mounting the same element again first drops the view and the editors it had.
    this.unmountRegion(element);
    const view = new RegionView(element, region, {
      writes: this.writes,
      document: () => this.document(),
      report: (result) => this.report(result),
      focusHandle: (columnId, kind) => this.focusHandle(regionId, columnId, kind),
      writeIn: (columnId) => this.writeIn({ regionId, columnId }),
      // An unmounted column has no record, and then nothing happens.
      focusColumn: (columnId, x, y) => this.editors.get(keyOf({ regionId, columnId }))?.editor.focusAtCoords(x, y),
      onResize: () => this.parent?.requestMeasure(),
    });
    // The editors get this state when they are created, but the view has to be told.
    view.setReadOnly(this.isReadOnly());
    this.regions.set(element, view);
    for (const column of region.columns) {
      // The ranges are offsets into the given source, so region and source must come from the same
      // parse.
      const text = source.slice(column.contentRange.from, column.contentRange.to);
      this.createEditor({ regionId, columnId: column.id }, view, text);
    }
    // The element is in the document only after this.
    queueMicrotask(() => this.findParent());
  }

  unmountRegion(element: HTMLElement): void {
    const view = this.regions.get(element);
    // An unknown element is fine here, as mountRegion calls this without checking.
    if (!view) return;
    this.regions.delete(element);
    // Goes by where the host is now. An editor that has already moved into a newer element of the
    // same region isn't inside this one and lives on.
    for (const record of [...this.editors.values()]) if (element.contains(record.host)) this.dropEditor(record);
    view.destroy();
  }

  enterRegion(regionId: string): void {
    // The lookup waits too, so a region that is mounted later in the same turn is still found.
    queueMicrotask(() => {
      const first = [...this.editors.values()].find((record) => record.regionId === regionId);
      first?.editor.focus();
    });
  }

  handleParentArrow(view: EditorView, event: KeyboardEvent): boolean {
    // The key event brings the note's editor along, so it is known here even if no region has led
    // to it yet.
    this.attachParent(view);
    return this.handleVerticalArrow(view, event, null);
  }

  insertAtActiveColumnCursor(text: string): boolean {
    const record = this.active === null ? undefined : this.editors.get(this.active);
    return record?.editor.insertAtCursor(text) ?? false;
  }

  setContentFilterState({ criterion, showAncestorHeadings }: ContentFilterSnapshot): void {
    // Read before the new state replaces it, because applyFilter clears a filter only where there
    // was one.
    const hadCriterion = this.filter.criterion !== null;
    this.filter = { criterion, showAncestorHeadings };
    for (const { editor } of this.editors.values()) this.applyFilter(editor, hadCriterion);
  }

  setFindQuery(query: string): void {
    this.findQuery = query;
    for (const { editor } of this.editors.values()) editor.setFindQuery(query);
  }

  /**
   * True means that one column holds the whole range, even if its editor has yet to appear. A
   * range that starts in a column and ends outside gives false.
   */
  revealFindRange({ from, to }: TextRange, attempt = 0): boolean {
    this.clearFindSelection();
    for (const region of this.document().regions) {
      const column = region.columns.find(({ contentRange }) => from >= contentRange.from && to <= contentRange.to);
      if (!column) continue;
      const record = this.editors.get(keyOf({ regionId: region.id, columnId: column.id }));
      // The column's editor counts from its own start: with a column at 120, the range 130 to 134
      // of the note is 10 to 14 there.
      const start = column.contentRange.from;
      if (record) record.editor.revealBodyFindRange({ from: from - start, to: to - start });
      else if (attempt < REVEAL_ATTEMPTS) {
        // Scrolling the region into view gives the note's editor a reason to draw it, which mounts
        // the missing column.
        this.parent?.dispatch({ effects: EditorView.scrollIntoView(region.sourceRange.from, { y: "center" }) });
        requestAnimationFrame(() => {
          // By now somebody may be typing elsewhere, as in the field that searches.
          const { activeElement } = document;
          if (this.isLive) this.revealFindRange({ from, to }, attempt + 1);
          if (activeElement instanceof HTMLElement) activeElement.focus({ preventScroll: true });
        });
      }
      return true;
    }
    return false;
  }

  clearFindSelection(): void {
    for (const { editor } of this.editors.values()) editor.clearFindSelection();
  }

  // Moves.

  moveTextIntoColumn(request: ColumnsMoveRequest): ColumnsOperationResult {
    if (!this.isLive || this.isReadOnly()) return { ok: false, status: "read-only" };
    const place = { regionId: request.targetRegionId ?? "", columnId: request.targetColumnId ?? "" };
    // Asked before the move, since the write can take the focus out of the column.
    const hadFocus = this.editors.get(keyOf(place))?.host.contains(document.activeElement) === true;
    const plan = planMoveIntoColumn(this.document(), request);
    const result = this.applyMove(plan);
    // A plan without edits is itself the refusal, and has no place for the caret.
    if (hadFocus && result.status === "applied" && "edits" in plan) {
      queueMicrotask(() => {
        // The editor needs the moved text before the caret can go into it, and the queued refresh
        // may not have run yet.
        this.refresh();
        // Scrolling to the caret would take away the place that one looks at.
        const view = this.editors.get(keyOf(place))?.editor.getView();
        // The limit matters because CodeMirror throws on a selection beyond the end of its text:
        // 40 in a text of 32 becomes 32.
        view?.dispatch({ selection: { anchor: Math.min(plan.insertedAt, view.state.doc.length) } });
        view?.contentDOM.focus({ preventScroll: true });
      });
    }
    return result;
  }

  moveTextToParent(request: ColumnsMoveRequest): ColumnsOperationResult {
    if (!this.isLive || this.isReadOnly()) return { ok: false, status: "read-only" };
    return this.applyMove(planMoveToParent(this.document(), request));
  }

  moveColumnTextToParent(request: ColumnsMoveRequest): ColumnsOperationResult {
    return this.moveTextToParent(request);
  }

  private applyMove(plan: MovePlanResult): ColumnsOperationResult {
    // The edits are offsets into the source they were planned on. Planning and writing happen in
    // one go, so document() still gives that source.
    return "edits" in plan ? this.writes.applyColumnsTransaction(this.document().source, plan.edits) : plan;
  }

  /**
   * Lines count from 0 here and from 1 in CodeMirror, hence the added 1 below. True also stands
   * for a jump that will go on in a later frame, and false for a line that is in no column.
   */
  scrollToSourceLine(line: number, options: ScrollToLineOptions = {}, attempt = 0): boolean {
    const parent = this.findParent();
    if (!parent || !Number.isSafeInteger(line) || line < 0 || line >= parent.state.doc.lines) return false;
    const { from } = parent.state.doc.line(line + 1);
    for (const region of this.document().regions) {
      const column = region.columns.find(
        ({ contentRange }) => from >= contentRange.from && from <= contentRange.to && line >= contentRange.lineStart,
      );
      if (!column || line >= column.contentRange.lineEnd) continue;
      const record = this.editors.get(keyOf({ regionId: region.id, columnId: column.id }));
      // Each call asks for one more frame, and a controller destroyed by then does nothing in it.
      const again = (next: typeof options, count: number) =>
        requestAnimationFrame(() => this.isLive && this.scrollToSourceLine(line, next, count));
      if (!record) {
        if (attempt >= REVEAL_ATTEMPTS) return false;
        parent.dispatch({ effects: EditorView.scrollIntoView(from, { y: "start", yMargin: REVEAL_MARGIN }) });
        again(options, attempt + 1);
        return true;
      }
      // The note zooms first, and the column is scrolled in the next frame. Without zoom set to
      // false there, this branch would run again in each frame. The count starts over, as the
      // zoomed note may have to draw the column first.
      if (options.zoom) {
        this.focusSourceLine(parent, line);
        again({ ...options, zoom: false }, 0);
        return true;
      }
      this.setActive(record.key);
      record.editor.scrollToLine(line - column.contentRange.lineStart, options);
      if (options.focus !== false) record.editor.focus();
      return true;
    }
    return false;
  }

  destroy(): void {
    if (!this.isLive) return;
    // Comes before the teardown, so that focus moves and queued work set off by it find the
    // controller ended.
    this.isLive = false;
    for (const end of this.endings) end();
    for (const element of [...this.regions.keys()]) this.unmountRegion(element);
    // Takes the editors that weren't inside any of the elements above.
    for (const record of [...this.editors.values()]) this.dropEditor(record);
    this.parent?.contentDOM.removeEventListener("focus", this.parentFocus);
    this.parent = null;
    this.active = null;
  }

  // The note around the columns.

  /** The columns of the note as it is now. Their source is the session's own text, never one that only equals it. */
  private document(): ColumnsDocument {
    const { body } = this.options.session.getCurrent();
    if (this.parsed.source !== body) {
      // Asked once for both uses below: whether the note's own parse can be taken over, and which
      // text to cut the columns from.
      const doc = this.shownText(body);
      const shown = this.parent && getStructureIndex(this.parent.state).columnsDocument;
      const isRead = shown && (doc !== null || shown.source === body);
      // Taking over the parse of the note's editor saves a second one. Its ranges fit because both
      // texts are the same.
      this.parsed = isRead ? Object.freeze({ ...shown, source: body }) : parseColumnsDocument(body);
      // Has to change together with the parse, or textOf would cut one text with the ranges of
      // another.
      this.parsedText = doc;
    }
    return this.parsed;
  }

  /**
   * What the editor of the note shows, if that is the session's text. It is when both share one: comparing them would
   * put a long note together and read all of it, at each key.
   */
  private shownText(body: string): Text | null {
    const { ytext } = this.options.session;
    const state = this.parent?.state;
    const isShared = ytext !== undefined && state?.facet(ySyncFacet)?.ytext === ytext;
    // A different length shows that one side has yet to take over a change. Null then makes
    // document() compare the whole texts.
    return isShared && state && state.doc.length === body.length ? state.doc : null;
  }

  private textOf(column: Column): string {
    const { from, to } = column.contentRange;
    // Runs before parsedText is read, because it may replace it. The column has to come from this
    // same parse.
    const document = this.document();
    return this.parsedText?.sliceString(from, to) ?? document.source.slice(from, to);
  }

  private findParent(): EditorView | null {
    // An element that isn't in the page yet has no editor around it, so the next one is tried. If
    // none helps, the editor known so far is returned.
    for (const element of this.regions.keys()) {
      const outer = element.closest<HTMLElement>(".cm-editor");
      const view = outer && EditorView.findFromDOM(outer);
      if (view) {
        this.attachParent(view);
        break;
      }
    }
    return this.parent;
  }

  private attachParent(view: EditorView): void {
    if (view === this.parent || !this.isLive) return;
    // The listener moves along, so an editor that was left can no longer reset the active column.
    this.parent?.contentDOM.removeEventListener("focus", this.parentFocus);
    this.parent = view;
    view.contentDOM.addEventListener("focus", this.parentFocus);
  }

  private isReadOnly(): boolean {
    const { session, followReadingMode, readingMode } = this.options;
    // A session that can't tell can't be trusted with words.
    const isRefused = session.getAuthority?.().readOnly ?? true;
    return isRefused || (followReadingMode === true && readingMode?.get() === true);
  }

  private applyReadOnly(): void {
    const readOnly = this.isReadOnly();
    for (const view of this.regions.values()) view.setReadOnly(readOnly);
    for (const { editor } of this.editors.values()) editor.setReadOnly(readOnly);
    // Words that were refused while the note was read-only are still in their editors, and the
    // refresh offers them again.
    if (!readOnly) this.scheduleRefresh();
  }

  private report(result: ColumnsOperationResult): void {
    try {
      this.options.onError?.(result);
    } catch {
      // Who tells the person must not end what the person does.
    }
  }

  // The editors of the columns.

  private createEditor(place: ColumnPlace, view: RegionView, text: string): void {
    const key = keyOf(place);
    const host = view.editorHost(place.columnId)!;
    const known = this.editors.get(key);
    if (known) {
      // The region is drawn anew. What lives in the column (its caret, its folds) moves along.
      const hadFocus = known.host.contains(document.activeElement);
      // Moving the nodes keeps the editor itself alive. Taking a focused element out of the page
      // ends its focus, which is why it is given back below.
      host.append(...known.host.childNodes);
      if (hadFocus) queueMicrotask(() => known.editor.getView().contentDOM.focus({ preventScroll: true }));
      // Setting an existing key would keep its old position in the map. Deleting it first puts the
      // columns in the order in which they are mounted.
      this.editors.delete(key);
    }
    const { options } = this;
    // A known editor keeps the callbacks it was created with. They hold the key and the place but
    // not the record, so they still reach the right one after a move.
    const editor =
      known?.editor ??
      options.createEditor({
        container: host,
        content: text,
        readOnly: this.isReadOnly(),
        ...place,
        notePart: {
          // Functions and not values, because the note changes around the column: ten characters
          // typed above it move its start from 40 to 50.
          text: () => this.document().source,
          from: () => findColumn(this.document(), place.regionId, place.columnId)?.contentRange.from ?? 0,
          undo: null,
        },
        propertyPort: options.propertyPort ?? null,
        onFocus: () => this.setActive(key),
        onFocusNode: ({ lineStart }) => queueMicrotask(() => this.focusColumnLine(place, lineStart)),
        onChange: (typed) => this.takeTyped(key, typed),
        initialContentFilter: this.filter.criterion,
        onContentFilterBlockedEdit: options.onContentFilterBlockedEdit,
      });
    known?.listeners.abort();
    const listeners = new AbortController();
    const { signal } = listeners;
    const record: ColumnEditorRecord = {
      ...place,
      key,
      host,
      editor,
      text: known?.text ?? text,
      isUnsaved: known?.isUnsaved ?? false,
      destroyed: false,
      listeners,
    };
    this.editors.set(key, record);
    const { dom } = editor.getView();
    // Capturing on the outer element comes before the handlers on the text inside, so undo and the
    // arrows are decided here first.
    dom.addEventListener("keydown", (event) => this.handleColumnKey(record, event), { capture: true, signal });
    dom.addEventListener("beforeinput", (event) => this.undoByMenu(record, event), { capture: true, signal });
    // The handles beside the text have no history of their own.
    host.parentElement?.addEventListener(
      "keydown",
      (event) => {
        // Keys from inside the host have already been through the capturing listener, and would
        // undo twice here.
        if (host.contains(event.target as Node) || !this.undoByKey(record, event)) return;
        event.preventDefault();
        this.writeIn(place);
      },
      { signal },
    );
    host.addEventListener(
      "focusin",
      () => {
        this.setActive(key);
        this.placeParentCaret(place.regionId);
      },
      { signal },
    );
    host.addEventListener(
      "focusout",
      ({ relatedTarget }) => {
        // Focus that moves within the column doesn't count as leaving. While one writes, the
        // editor may differ from the stored form, as with code that has no end yet, and on leaving
        // it is brought in line.
        if (!host.contains(relatedTarget as Node | null)) this.showStoredText(record);
      },
      { signal },
    );
    // A moved editor brings its extension, filter and query along. Appending the extension again
    // would add it a second time.
    if (!known) {
      editor
        .getView()
        .dispatch({ effects: StateEffect.appendConfig.of(shareUndoSteps(() => this.parent ?? this.findParent())) });
      this.applyFilter(editor, false);
      if (this.findQuery) editor.setFindQuery(this.findQuery);
    }
    this.markColumn(record);
  }

  private dropEditor(record: ColumnEditorRecord): void {
    if (record.destroyed) return;
    record.destroyed = true;
    record.listeners.abort();
    // The key may already belong to a newer record, which must stay.
    if (this.editors.get(record.key) === record) this.editors.delete(record.key);
    try {
      record.editor.destroy();
    } catch {
      // The column goes in any case.
    }
    record.host.replaceChildren();
  }

  /** Writes what was typed in a column into the note. */
  private takeTyped(key: string, typed: string): void {
    const record = this.editors.get(key);
    if (!record || record.destroyed) return;
    const { regionId, columnId } = record;
    // What the typed text builds on. The write is given it as well, so that a column changed in
    // between comes back as stale and isn't overwritten.
    const base = record.text;
    let text = storableColumnText(typed);
    let result = this.writes.setColumnText(regionId, columnId, text, base);
    if (!result.ok && result.status === "stale") {
      // Somebody else wrote into the column, and this editor hasn't heard of it yet.
      const column = findColumn(this.document(), regionId, columnId);
      // If the column is gone there is nothing to merge with, and the base stands in for it.
      const current = column ? this.textOf(column) : base;
      text = storableColumnText(mergeBodies(base, text, current));
      result = this.writes.setColumnText(regionId, columnId, text, current);
      // The editor still shows what was typed alone, and the refresh brings in the merged text.
      if (result.ok) this.scheduleRefresh();
    }
    // The base moves on only with a write that succeeded, so a later merge still starts from what
    // the note had.
    if (result.ok) record.text = text;
    else if (!record.isUnsaved) this.report(result);
    // Set after the report, so that of a run of refused keystrokes only the first is reported. One
    // success ends the run.
    record.isUnsaved = !result.ok;
    this.markColumn(record);
  }

  private scheduleRefresh(): void {
    if (this.isRefreshing) return;
    this.isRefreshing = true;
    // The editor of the note hears of a change after this, and reads its columns for both.
    queueMicrotask(() => {
      // Reset before the refresh, so that a change made during it can queue the next one.
      this.isRefreshing = false;
      this.refresh();
    });
  }

  /** Brings the editors of the columns in step with the note. */
  private refresh(): void {
    if (!this.isLive) return;
    // Goes first because it may write into the note, and the columns have to be read after that.
    this.keepColumnsAfterUndo();
    if (this.editors.size === 0) return;
    const document = this.document();
    // A copy, as records are dropped on the way.
    for (const record of [...this.editors.values()]) {
      const column = findColumn(document, record.regionId, record.columnId);
      if (!column || !record.host.isConnected) {
        this.dropEditor(record);
        continue;
      }
      if (record.isUnsaved) {
        // Refused words are offered to the note again and not replaced by its text. While it is
        // read-only they just stay in the editor.
        if (!this.isReadOnly()) this.takeTyped(record.key, record.editor.getContent());
        continue;
      }
      const text = this.textOf(column);
      const shown = record.editor.getContent();
      // Code without an end yet stands in the note with one. Only such a column needs to be read line by line.
      if (text === record.text && (shown === text || storableColumnText(shown) === text)) continue;
      // Set before the next call, which shows the text that the record holds.
      record.text = text;
      this.showStoredText(record);
      this.markColumn(record);
    }
  }

  private keepColumnsAfterUndo(): void {
    const before = this.beforeUndo;
    // Cleared before the checks, so an undo that can't be followed up now isn't taken up at some
    // later refresh.
    this.beforeUndo = null;
    if (!before || this.isReadOnly()) return;
    const document = this.document();
    const edits = freeMarkerLines(before, document);
    if (edits.length > 0) this.writes.applyColumnsTransaction(document.source, edits, {});
  }

  private showStoredText({ editor, text, isUnsaved, destroyed }: ColumnEditorRecord): void {
    // Words the note hasn't taken are kept, and an editor that already has the text is left alone,
    // caret included.
    if (destroyed || isUnsaved || editor.getContent() === text) return;
    // Without suppressOnChange the note's own text would come back through takeTyped as if
    // somebody had typed it.
    editor.setContent(text, { suppressOnChange: true, minimalChange: true });
  }

  private markColumn({ regionId, key, host, text }: ColumnEditorRecord): void {
    const element = host.parentElement;
    // A column with nothing but spaces and line breaks counts as empty.
    element?.classList.toggle("columns-column--empty", text.trim() === "");
    element?.classList.toggle("columns-column--active", this.active === key);
    for (const view of this.regions.values()) if (view.regionId === regionId) view.textChanged();
  }

  private setActive(key: string | null): void {
    if (key === this.active) return;
    this.active = key;
    for (const record of this.editors.values()) {
      record.host.parentElement?.classList.toggle("columns-column--active", record.key === key);
    }
  }

  /** Undo goes back to where the note's own caret was, so that has to be here while one writes in a column. */
  private placeParentCaret(regionId: string): void {
    // Leaves the focus event to finish before the note's editor gets a transaction.
    queueMicrotask(() => {
      if (!this.isLive) return;
      const region = this.document().regions.find(({ id }) => id === regionId);
      const parent = this.findParent();
      // A region that is gone gives -1, which the next check turns down.
      const anchor = region?.sourceRange.from ?? -1;
      if (!parent || anchor < 0 || anchor > parent.state.doc.length) return;
      if (parent.state.selection.main.head !== anchor) parent.dispatch({ selection: { anchor } });
    });
  }

  private applyFilter(editor: NoteEditorView, hadCriterion: boolean): void {
    const { criterion, showAncestorHeadings } = this.filter;
    // Without a criterion now or before there is nothing to clear.
    if (!criterion && hadCriterion) editor.clearContentFilter();
    editor.getView().dispatch({ effects: setFilterHeadingContext.of(showAncestorHeadings) });
    if (criterion) editor.setContentFilter(criterion);
  }

  // Focus and caret.

  private focusHandle(regionId: string, columnId: string, kind: HandleKind): void {
    queueMicrotask(() => {
      const view = [...this.regions.values()].find((region) => region.regionId === regionId);
      // If the handle is gone by now, the focus goes to the note's text and isn't lost.
      const handle = view?.handle(columnId, kind) ?? this.parent?.contentDOM;
      handle?.focus({ preventScroll: true });
    });
  }

  private writeIn(place: ColumnPlace): void {
    queueMicrotask(() => {
      const view = this.editors.get(keyOf(place))?.editor.getView() ?? this.parent;
      view?.contentDOM.focus({ preventScroll: true });
    });
  }

  /** Zooming into a part of a column is up to the editor of the note, which shows that part alone. */
  private focusColumnLine({ regionId, columnId }: ColumnPlace, lineStart: number): void {
    // Called from a microtask, by which time the controller may have ended or the column may be
    // gone.
    const column = this.isLive ? findColumn(this.document(), regionId, columnId) : undefined;
    const parent = this.findParent();
    if (parent && column) this.focusSourceLine(parent, column.contentRange.lineStart + lineStart);
  }

  private focusSourceLine(parent: EditorView, lineNumber: number): void {
    if (lineNumber >= parent.state.doc.lines) return;
    const { from } = parent.state.doc.line(lineNumber + 1);
    // Caret and zoom go in one transaction, so the note isn't shown for a moment with one but not
    // the other.
    parent.dispatch({ selection: { anchor: from }, effects: focusLine.of({ lineNumber }) });
    parent.focus();
  }

  private handleColumnKey(record: ColumnEditorRecord, event: KeyboardEvent): void {
    const view = record.editor.getView();
    // A table or an embed in the column has keys of its own.
    if (event.target !== view.contentDOM) return;
    // The order counts, as the first that takes the key ends the chain. An arrow in an open menu
    // moves through its entries and so can't leave the column.
    const isDone =
      routeKeyToMenus(view, event) !== null ||
      this.undoByKey(record, event) ||
      this.handleVerticalArrow(view, event, record);
    if (!isDone) return;
    event.preventDefault();
    // Stopped while capturing, the key reaches neither the column's own key bindings nor the
    // note's editor around it.
    event.stopPropagation();
  }

  /** Columns and the text around them are one note, and have one history. */
  private undoByKey(record: ColumnEditorRecord, event: KeyboardEvent): boolean {
    const { ctrlKey, metaKey, altKey, shiftKey } = event;
    // Windows reports AltGr as Ctrl with Alt, so a character typed that way must not count as a
    // command.
    if (!(ctrlKey || metaKey) || altKey) return false;
    const letter = commandKey(event);
    if (letter === "z") return this.runHistory(record, shiftKey ? "redo" : "undo");
    return letter === "y" && !shiftKey && this.runHistory(record, "redo");
  }

  private undoByMenu(record: ColumnEditorRecord, event: InputEvent): void {
    // The browser can ask for undo without a key, as from its menu. If the step can't run here,
    // the event goes on as it was.
    if (event.inputType !== "historyUndo" && event.inputType !== "historyRedo") return;
    if (!this.runHistory(record, event.inputType === "historyUndo" ? "undo" : "redo")) return;
    event.preventDefault();
    event.stopPropagation();
  }

  /**
   * True means that the step was passed to the note's history, even if that had nothing left to
   * undo. False leaves the event to others.
   */
  private runHistory(record: ColumnEditorRecord, step: "undo" | "redo"): boolean {
    const parent = this.findParent();
    if (!parent || this.isReadOnly()) return false;
    const before = record.editor.getContent();
    moveInHistory(parent, step);
    // Done at once and not queued, because the lines below compare the editor with what it held
    // before.
    this.refresh();
    // Read after the refresh, which may have dropped this very record.
    const { editor, destroyed } = record;
    // The columns were gone for a moment, or are no more.
    if (destroyed) (this.editors.get(record.key)?.editor ?? parent).focus();
    // Where the step changed something outside this column, its caret stays as it is.
    if (!destroyed && editor.getContent() !== before) {
      // The note would scroll to where its own caret is, but what was undone stands here.
      parent.dispatch({ effects: parent.scrollSnapshot() });
      const view = editor.getView();
      view.dispatch({ selection: { anchor: endOfChange(before, editor.getContent()) }, scrollIntoView: true });
    }
    return true;
  }

  private handleVerticalArrow(view: EditorView, event: KeyboardEvent, place: ColumnPlace | null): boolean {
    const { key, altKey, ctrlKey, metaKey, shiftKey, defaultPrevented } = event;
    const forward = key === "ArrowDown";
    if (!this.isLive || defaultPrevented || (!forward && key !== "ArrowUp")) return false;
    // With Shift or a selection the arrow is about selecting, which stays within one editor.
    if (altKey || ctrlKey || metaKey || shiftKey || !view.state.selection.main.empty) return false;
    const { doc, selection } = view.state;
    const line = doc.lineAt(selection.main.head);
    // In a column, only the last line leads down and out, and only the first leads up. From the
    // note's own text, neighbourLine alone decides.
    if (place && line.number !== (forward ? doc.lines : 1)) return false;
    const next = neighbourLine(this.document(), place ?? { lineStart: line.from }, forward);
    if (!next || !isOnEdgeRow(view, forward)) return false;
    // Keeps the distance from the start of the line, up to the end of the next one. With the caret
    // at 25 in a line from 20, a next line from 100 to 103 gives 103 and not 105.
    const anchor = Math.min(next.from + selection.main.head - line.from, next.to);
    // For a line in a column, the position counts from the start of that column's text, as its
    // editor does.
    const target = next.kind === "parent-line" ? this.findParent() : this.editors.get(keyOf(next))?.editor.getView();
    if (target) {
      target.dispatch({
        selection: { anchor: Math.min(anchor, target.state.doc.length) },
        scrollIntoView: true,
        userEvent: "select",
      });
      target.focus();
    }
    // The key is taken even if the target has no editor at the moment, and the caret then stays.
    event.preventDefault();
    return true;
  }
}

/**
 * Finds where the caret belongs after a step. The comparison runs backwards, from after to before,
 * so its positions are those of the new text and what it removes is what the step brought in. From
 * "ab" to "abXY" it removes "XY" at 2, which gives 4. If the step only took text away, the result
 * is the place where that was.
 */
function endOfChange(before: string, after: string): number {
  const last = diffTextToEdits(after, before).at(-1);
  return last ? last.position + last.removed.length : after.length;
}

/**
 * The separator keeps the ids apart: without it, "a" with "bc" and "ab" with "c" would share one
 * key.
 */
function keyOf({ regionId, columnId }: ColumnPlace): string {
  return `${regionId}\0${columnId}`;
}

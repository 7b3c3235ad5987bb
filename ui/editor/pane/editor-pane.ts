/*
 * Builds one note's page out of a frame, a title, a header, a properties panel and the text's
 * editor, and keeps them in step with one note session. The constructor makes the parts at once
 * from what is already known, then opens the session; attach connects it to title, header and
 * properties, and showText makes the columns and the editor last. Values that change come together
 * in takeChangedValues, save states in takePersistence and permissions in takeAuthority, which
 * pass them on to the parts and to the caller's callbacks. Until the session is there, the note
 * counts as read-only and calls about the text do nothing. Closing runs the other way: pending
 * input goes out first, then the parts end, then editor, port and session.
 */
import { messageOf } from "../../../shared/error-message";
import { isReadOnlyFileError } from "../../../shared/fs/errors";
import { nextTurn } from "../../../shared/fs/next-turn";
import { joinPath } from "../../../shared/fs/paths";
import { buildElement } from "../../kit/build-element";
import { commandKey } from "../../kit/command-key";
import { createButton } from "../../kit/controls";
import { claimFocus } from "../../kit/focus";
import { hasOpenKeyLayer } from "../../kit/key-layers";
import { startupProgress } from "../../kit/startup/startup-progress";
import { isPolicyManagedKey } from "../../note/properties/field-class";
import { findBlockByAnchor } from "../../note/structure/markdown-blocks";
import type { FrontmatterValue } from "../../note/text/records";
import { noteFontPropertyKey } from "../../note/types/builtins";
import { itemTypePresentation } from "../../note/types/presentation";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { classifyAcquisitionError } from "../../note-session/classify-error";
import { NoteSessionAcquisitionError } from "../../note-session/errors";
import type { NoteSessionLease } from "../../note-session/lease";
import { acquireNoteSession } from "../../note-session/note-sessions";
import type { NotePersistenceView, NoteSessionAuthority } from "../../note-session/records";
import { describeLockedNoteError } from "../../records/locked-notes/locked-note-error";
import { lastSyncStatus, type SyncStatus } from "../../records/sync/sync-status";
import { isOtherEncodingError } from "../../vault/data-layer/notes/note-files";
import { onChange } from "../../vault/settings/settings";
import { VAULT_STORAGE_RECOVERED } from "../../vault/startup/vault-folder";
import type { PropertyPort } from "../kit/contracts/property-port";
import type { ContentFilterCriterion, ContentFilterSnapshot } from "../kit/contracts/view-modes";
import { uploadImageAsset } from "../kit/paste/insert-images";
import { createNotePropertyPort } from "../kit/property-port";
import { contentFilterReader } from "../kit/state-values";
import { readAhead, readAtOnce, type TextAhead } from "../kit/structure/read-ahead";
import { setFilterHeadingContext } from "../kit/view-effects";
import type { NoteEditorView, ScrollToLineOptions } from "../note-editor/contracts";
import { createEditor } from "../note-editor/create-editor";
import type { PropertyControlOptions, PropertyDialogRequest, PropertyEditorHost } from "../properties/contracts";
import { createPropertyEditorHost } from "../properties/property-editor-host";
import { handleColumnsDrop } from "./column-drops";
import { failureReason } from "./columns-failure";
import type { EditorPane, EditorPaneOptions, NoteDeletion, PaneColumnsController, PaneFeatures } from "./contracts";
import { FindBar } from "./find-bar";
import { JournalExtras, journalHeading } from "./journal-extras";
import { applyNoteFont } from "./note-font";
import { buildNoteFrontmatter } from "./note-frontmatter";
import { createNoteHeader, type NoteHeader } from "./note-header";
import {
  describeChangedElsewhere,
  type NotePropertyWriteContext,
  type NotePropertyWriteResult,
  type PropertyDataApi,
  writeNoteProperty,
} from "./note-property-write";
import { NoteSurroundings } from "./note-surroundings";
import { createPaneFrame } from "./pane-frame";
import { type NoticeAction, PaneMessages } from "./pane-messages";
import { inKindOf, PaneProperties } from "./pane-properties";
import { PropertyActions } from "./property-actions";
import { SaveNotices, saveNotices } from "./save-notices";
import { SaveRetry } from "./save-retry";
import { createPresenceLine, describeDeletion, StatusLine } from "./status-line";
import { taskHeader } from "./task-header";
import { createTitleInput } from "./title-input";

export { buildNoteFrontmatter };

/**
 * How long a requested line is kept for an editor that isn't there yet. A session that takes
 * longer opens without scrolling to it.
 */
const HIGHLIGHT_MS = 10_000;
/** Below this width, by the size of its text, the page has no room to give away at its edges. */
const NARROW = 40;
/**
 * Shared by all panes of the window: once one of them has gone through the extra turns in
 * openSession, later ones skip them.
 */
let isEditorCompiled = false;

/** Shows one note for editing. */
export function createEditorPane(options: EditorPaneOptions): EditorPane {
  return new NotePane(options);
}

/**
 * Session, port, editor, columns and status line are null until openSession gets that far, so
 * methods that use them have to bear null. Since openSession waits several times, isDestroyed has
 * to be asked again after each wait.
 */
class NotePane implements EditorPane {
  private readonly frame;
  private readonly features: PaneFeatures;
  private readonly messages: PaneMessages;
  private readonly title;
  private readonly header: NoteHeader;
  private readonly controlContext: PropertyControlOptions;
  private readonly properties: PaneProperties;
  private readonly actions: PropertyActions;
  private readonly around: NoteSurroundings;
  private readonly journal: JournalExtras;
  private readonly find: FindBar;
  private readonly presence = createPresenceLine();
  private readonly host: PropertyEditorHost;
  /**
   * Aborted on closing. It ends a session request under way and takes off the window listeners
   * that were added with its signal.
   */
  private readonly closing = new AbortController();
  /**
   * What undoes the subscriptions made in the constructor. Those that belong to the session are
   * undone by endSession instead.
   */
  private readonly endings: (() => void)[] = [];
  private readonly readOnlyListeners = new Set<(readOnly: boolean) => void>();
  private readonly filterListeners = new Set<(state: ContentFilterSnapshot) => void>();

  /**
   * Stays set after closing, unlike port and editor, which endSession puts back to null.
   */
  private session: NoteSessionLease | null = null;
  private port: PropertyPort | null = null;
  private editor: NoteEditorView | null = null;
  private columns: PaneColumnsController | null = null;
  private status: StatusLine | null = null;
  private lastPath: string | null = null;
  /**
   * Does nothing until attach replaces it. showText then wraps that version in its own, so one
   * call undoes whatever has been set up so far, the latest first.
   */
  private endSession = () => {};
  /**
   * Null means that nothing is known yet, which isReadOnly takes as read-only.
   */
  private authority: NoteSessionAuthority | null = null;
  /**
   * Asked once the editor is ready, when a call to focus may have come long before it.
   */
  private wantsFocus = () => false;
  private isDestroyed = false;

  /**
   * The type that the caller knows of. It keeps takeChangedValues from telling the same type twice
   * when a change arrives by more than one way.
   */
  private toldType = "";
  /** A title on its way to the file. */
  private newTitle: string | null = null;
  /**
   * The line to show when the editor comes. scrollText sets it, showText uses it, and a timer
   * clears it.
   */
  private highlight: { readonly line: number; readonly options: ScrollToLineOptions } | null = null;
  private highlightTimer: ReturnType<typeof setTimeout> | undefined;
  /** Why the note isn't saved, as the notice about that says, also after it was dismissed. */
  private unsavedFor = "";
  /**
   * Replaced whenever a notice goes up. Starting with a function that does nothing lets it be
   * called without asking whether there is a notice.
   */
  private dropSaveNotice = () => {};
  private dropRenameNotice = () => {};

  /**
   * The order counts: the frame comes first, as messages, header and surroundings are built into
   * it. Callbacks read the fields of this class when they are called, so a part may refer to one
   * that is made further down, as actions does to properties.
   */
  constructor(private readonly options: EditorPaneOptions) {
    const { el, noteId, data } = options;
    this.features = options.features ?? {};
    this.frame = createPaneFrame(options);
    const { root, main, head } = this.frame;
    this.messages = new PaneMessages(main, () => this.editor?.focus());
    this.host = createPropertyEditorHost({
      vault: options.vault,
      onHoverWikilink: options.onHoverWikilink,
      linkPolicy: options.linkPolicy ?? null,
    });

    this.actions = new PropertyActions({
      options,
      messages: this.messages,
      getProperties: () => this.properties,
      getNoteType: () => this.noteType(),
      isReadOnly: () => this.isReadOnly(),
      isViewer: () => this.authority?.reason === "viewer",
      focusProperties: () => this.around.focusProperties(),
      // The value has to be taken first, since takeChangedValues reads the type from the values
      // and compares it with the one told last. The other way round it would find no change and
      // tell nobody.
      onTypeChanged: (type) => {
        this.properties.takeValue("type", type);
        this.takeChangedValues(["type"], false);
        this.properties.refresh();
        options.onPropertyChange?.("type", type);
      },
    });
    this.controlContext = {
      vault: options.vault,
      onHoverWikilink: options.onHoverWikilink,
      onUploadImage: (file) => uploadImageAsset(options.vault, file, noteId),
      onEditRepeat: (request) => this.actions.editRepeat(request as Partial<PropertyDialogRequest>),
      onEditHabitSchedule: (request) => this.actions.editHabitSchedule(request as Partial<PropertyDialogRequest>),
    };
    this.properties = new PaneProperties({
      noteId,
      data,
      controls: () => ({ ...this.controlContext, host: this.host, sourceNoteId: noteId }),
      isReadOnly: () => this.isReadOnly(),
      getNoteType: () => this.noteType(),
      changeType: (type) => void this.actions.changeType(type),
      addProperty: () => this.actions.add(),
      removeProperty: (key) => this.actions.remove(key),
      editProperty: (key) => this.actions.edit(key),
      onValues: (keys, here) => this.takeChangedValues(keys, here),
      onPropertyChange: (key, value) => options.onPropertyChange?.(key, value),
      // The properties are made before the surroundings and the find bar, so both are treated as
      // possibly not there yet.
      onRendered: (count) => {
        this.around?.showFieldCount(count);
        this.find?.scheduleRefresh();
      },
      writeProperty: (key, value, context) => this.writeProperty(noteId, key, value, context),
      // A write can fail after the pane was closed. The notice then names the note too, as in
      // “rating” of “Trip”, because the page that showed which note is meant is gone.
      onWriteFailed: (key, error, retry) => {
        const place = this.isDestroyed ? ` of “${this.currentTitle()}”` : "";
        const text = `“${key}”${place} is not saved yet: ${messageOf(error)}`;
        return this.messages.showNotice(text, this.retryActions(error, retry));
      },
      onChangedElsewhere: (key, own, theirs, useOwn) => {
        const place = this.isDestroyed ? ` of “${this.currentTitle()}”` : "";
        const text = describeChangedElsewhere(`“${key}”${place}`, own, theirs);
        return this.messages.showNotice(text, [{ label: "Use mine", onClick: useOwn }]);
      },
    });

    // Put in before title and header are made, so that they can start with these values and
    // needn't wait for the session.
    const known = options.initialNote ? buildNoteFrontmatter(options.initialNote) : {};
    for (const [key, value] of Object.entries(known)) this.properties.takeValue(key, value);

    this.title = createTitleInput({
      noteId,
      // A journal entry whose title is its date shows a heading made from it; with any other title
      // it shows the title itself.
      getTitle: () => (this.isJournalDate() ? journalHeading(this.currentTitle()) : this.currentTitle()),
      isReadOnly: () => this.isReadOnly(),
      isDate: () => this.isJournalDate(),
      isCalendars: () => isPolicyManagedKey("title", this.properties.values),
      onCommit: (title) => this.rename(title),
      onEnter: () => {
        if (this.isReadOnly()) this.editor?.focus();
        else this.editor?.insertBlankLineAtStart();
      },
      onEscape: () => this.editor?.focus(),
    });
    this.header = createNoteHeader({
      getPort: () => this.port,
      resolveType: (type) => getNoteTypeRegistry().resolve(type),
      getDomain: (type) => (type === "task" ? taskHeader : null),
      host: this.host,
      noteId,
      isReadOnly: () => this.isReadOnly(),
      controls: this.controlContext,
      onError: (message) => this.messages.showToast(message),
      onUnwritten: (key, value, reason) => this.properties.takeUnwritten(key, value, reason),
    });
    head.append(buildElement("h1", { class: "editor-pane-title" }, this.title.element), this.header.el);

    this.around = new NoteSurroundings({
      options,
      frame: this.frame,
      properties: this.properties,
      getEditor: () => this.editor,
      getNoteType: () => this.noteType(),
      scrollToLine: (line) => this.scrollToLine(line),
    });
    this.journal = new JournalExtras(options, { main, below: this.frame.bottomBlock });
    this.find = new FindBar({
      main,
      getEditor: () => this.editor,
      getPanel: () => this.around.getPropertyPanel(),
      focusProperties: () => this.around.focusProperties(),
    });
    // In the capture phase the pane gets the keys before the editor inside it does. destroy has to
    // name the same phase, or the listener would stay.
    root.addEventListener("keydown", this.handleKey, { capture: true });
    main.addEventListener("mousedown", (event) => {
      // The empty page below the text belongs to it. The scroll bar doesn't.
      const isOnPage = event.target === main && event.button === 0 && event.offsetX < main.clientWidth;
      // A press beside the text, higher than its lower edge, is left to the browser.
      if (!isOnPage || event.clientY < this.frame.text.getBoundingClientRect().bottom) return;
      // Without this the browser would move the focus by its own rules after the press and could
      // take it from the editor again.
      event.preventDefault();
      this.editor?.focusAtCoords(event.clientX, event.clientY);
    });
    main.addEventListener("contextmenu", (event) => {
      // The text's own menu opens there, too.
      if (event.target !== main && event.target !== this.frame.text) return;
      const { clientX, clientY } = event;
      event.stopPropagation();
      event.preventDefault();
      // The press is sent again from inside the editor, at the same point. It bubbles up to this
      // listener too, but its target is then the editor's content and the check above lets it
      // pass, so it doesn't go round in a circle.
      const press = { clientX, clientY, button: 2, bubbles: true, cancelable: true };
      this.editor?.getView().contentDOM.dispatchEvent(new MouseEvent("contextmenu", press));
    });
    this.endings.push(onChange(() => this.title.refresh()));
    this.frame.text.addEventListener("quimbel:addPropertyCommand", () => void this.actions.add());
    this.frame.text.addEventListener("quimbel:columns-content-drop", (event) =>
      handleColumnsDrop(event, noteId, this.columns, (reason) =>
        this.messages.showNotice(`Columns move failed: ${reason}.`),
      ),
    );
    window.addEventListener("quimbel:sync-state-detail", this.takeSyncState, { signal: this.closing.signal });
    if (options.presence) {
      const { presence } = options;
      // Subscribing alone would leave the line empty until the next change, so the present list is
      // shown once right away.
      const show = () => this.presence.show(presence.list());
      this.endings.push(presence.subscribe(show));
      show();
    }
    if (this.features.fileWatch && data.onNoteDeleted) {
      this.endings.push(data.onNoteDeleted(noteId, (deletion) => this.handleDeletion(deletion)));
    }

    const resized = new ResizeObserver(([entry]) => {
      // The width is measured in letters, so larger type makes the page narrow sooner. At 14
      // pixels the limit is 40 × 14 = 560 pixels, at 20 pixels it is 800. Where the size can't be
      // read as a number, 14 stands in.
      const letter = Number.parseFloat(getComputedStyle(root).fontSize) || 14;
      if (entry) root.classList.toggle("editor-pane--narrow", entry.contentRect.width / letter < NARROW);
    });
    resized.observe(root);
    this.endings.push(() => resized.disconnect());
    this.showType();
    el.append(root);
    // Not awaited: the constructor returns with the page in place, and a session that can't be had
    // ends as a notice where the text would be.
    void this.openSession();
  }

  // What callers use.

  getEditor = () => this.editor;
  getFrontmatter = () => this.properties.values;
  getTopBlockEl = () => this.frame.topBlock;
  getBottomBlockEl = () => this.frame.bottomBlock;
  getPaneEl = () => this.frame.root;
  getContextEl = () => this.frame.context;
  getMainEl = () => this.frame.main;
  getEditorAreaEl = () => this.frame.text;
  getSidePanelWidth = () => this.around.getSideWidth();
  getSidePanelTab = () => this.around.getSideTab();
  getTopVisibleLine = () => this.editor?.getTopVisibleLine() ?? 0;
  getSelectionPositions = () => this.editor?.getSelectionPositions() ?? null;
  whenCompositionEnded = (signal?: AbortSignal) => this.editor?.whenCompositionEnded(signal) ?? null;

  isReadOnly(): boolean {
    // The caller's readOnly outweighs what the session allows. Without it the authority decides,
    // and before there is one the answer is true, so nothing is edited that couldn't be kept.
    return this.options.readOnly === true || (this.authority?.readOnly ?? true);
  }

  onReadOnlyChange(listener: (readOnly: boolean) => void): () => void {
    // The present state isn't told on subscribing. Listeners hear it once the editor is ready, and
    // after that when it flips.
    this.readOnlyListeners.add(listener);
    return () => this.readOnlyListeners.delete(listener);
  }

  focus(): void {
    // The editor may not exist yet. The claim is kept and showText asks it before it gives the
    // editor the focus.
    this.wantsFocus = claimFocus();
    this.editor?.focus();
  }

  refresh(): void {
    this.showType();
    this.title.refresh();
    this.properties.refresh();
    this.around.refresh();
  }

  refreshProperties = (): void => this.properties.refresh();
  showProperties = (): void => void this.inText(() => this.around.focusProperties());

  updateProperty(key: string, value: unknown): void {
    // Nothing is written here. The value is taken over first, because takeChangedValues reads
    // title, type and font from the values; false makes it tell the caller of a new title or type.
    this.properties.takeValue(key, value);
    this.takeChangedValues([key], false);
  }

  scrollToLine = (line: number, options: ScrollToLineOptions = {}): boolean =>
    this.inText(() => this.scrollText(line, options)) ?? true;

  /** Acts at once while the text is in view, so that nobody sees it jump. Undefined when it has to be brought back. */
  private inText<Result>(act: () => Result): Result | undefined {
    // Null means that the text is in view already. A promise means that the page shows something
    // else, and the act waits until the text is back, unless the pane is closed by then.
    const shown = this.options.showText?.();
    if (!shown) return act();
    void shown.then(() => {
      if (!this.isDestroyed) act();
    });
    return undefined;
  }

  private scrollText(line: number, options: ScrollToLineOptions): boolean {
    // Going back to a note asks for its line before the text is there.
    if (options.highlight || !this.editor) {
      // The timer of an earlier request would otherwise clear this one too soon.
      clearTimeout(this.highlightTimer);
      // The options are copied because they may be read much later, when the caller could have
      // changed its object.
      this.highlight = { line, options: { ...options } };
      this.highlightTimer = setTimeout(() => {
        this.highlight = null;
      }, HIGHLIGHT_MS);
    }
    // Columns are asked first, since a line that stands in one is shown there. The note's own
    // editor scrolls when they decline or there are none, and before the editor exists the answer
    // is false.
    return this.columns?.scrollToSourceLine?.(line, options) || (this.editor?.scrollToLine(line, options) ?? false);
  }

  revealBlock(blockId: string): boolean {
    // Looks in the text as it stands in the editor, including what isn't saved yet. The result is
    // false while there is no editor.
    const block = this.editor && findBlockByAnchor(this.editor.getContent(), blockId);
    return block ? this.scrollToLine(block.lineStart, { highlight: true }) : false;
  }

  getContentFilterState(): ContentFilterSnapshot | null {
    const state = this.editor?.getView().state;
    // The facet holds a function, which is then called with the same state to get the filter from
    // it.
    return state ? state.facet(contentFilterReader)(state) : null;
  }

  setContentFilter(filter: ContentFilterCriterion | null): ContentFilterSnapshot | null {
    // What is found is found in the text.
    if (filter) void this.options.showText?.();
    return this.editor?.setContentFilter(filter) ?? null;
  }

  clearContentFilter(): ContentFilterSnapshot | null {
    return this.editor?.clearContentFilter() ?? null;
  }

  setContentFilterHeadingContext(isShown: boolean): void {
    this.editor?.getView().dispatch({ effects: setFilterHeadingContext.of(isShown) });
  }

  onContentFilterChange(listener: (state: ContentFilterSnapshot) => void): () => void {
    this.filterListeners.add(listener);
    return () => this.filterListeners.delete(listener);
  }

  setOutlinePresentation(on: boolean): boolean {
    return this.editor?.setOutlinePresentation(on) ?? false;
  }

  canPresentOutline(): boolean {
    return this.editor !== null;
  }

  destroy(): void {
    // A second call must not release the session or end the subscriptions again.
    if (this.isDestroyed) return;
    // What is being typed in a property or in the title belongs to the note: it goes out while the pane still writes.
    this.title.commit();
    this.title.dispose();
    this.host.destroy();
    // From here on, work that is still under way, such as a rename or a waiting animation frame,
    // finds the pane closed and leaves the page alone.
    this.isDestroyed = true;
    this.frame.root.removeEventListener("keydown", this.handleKey, { capture: true });
    this.find.close();
    clearTimeout(this.highlightTimer);
    this.around.destroy();
    this.messages.destroy();
    this.journal.destroy();
    this.header.destroy();
    this.properties.destroy();
    this.actions.destroy();
    // A session request that fails because of this is passed over in openSession, so no notice is
    // drawn into a page that is going away.
    this.closing.abort();
    for (const end of this.endings) end();
    // Comes after the parts that work with port and editor, because it sets both to null and gives
    // the session back.
    this.endSession();
    // Comes after endSession, which stops the save states: an earlier one could still put up a new
    // notice.
    this.dropSaveNotice();
    this.frame.root.remove();
  }

  // The session and its editor.

  private async openSession(): Promise<void> {
    const { signal } = this.closing;
    const { noteId, acquireSession = acquireNoteSession } = this.options;
    try {
      const session = await acquireSession(noteId, { signal });
      // Reading a long text and making an editor for it are two things for the window.
      let textAhead = session.ytext ? await readAhead(session.ytext.toString()) : null;
      if (this.isDestroyed) {
        // The pane was closed during the wait. endSession doesn't know this session yet, so it has
        // to be given back here or it would stay held.
        await session.release();
        return;
      }
      // Comes before the editor is made, so title, header and properties get the session's values
      // while a long text is still being prepared.
      const port = this.attach(session);
      // For the window's first editor all that reads and draws a text is compiled as well: each is enough for a turn.
      if (!isEditorCompiled) {
        await nextTurn();
        // Fills in only where readAhead has left nothing. Closing is checked because it can happen
        // during the turn before.
        if (session.ytext && !this.isDestroyed) textAhead ??= readAtOnce(session.ytext.toString());
        await nextTurn();
        isEditorCompiled = true;
      }
      // If the pane was closed during those turns, destroy has already released the session
      // through attach's endSession, and nothing is left to do.
      if (!this.isDestroyed) this.showText(session, port, textAhead);
    } catch (error) {
      // The pane itself gave up the request, so there is nobody to tell.
      if (signal.aborted) return;
      // The reason for a failed session may lie one level deeper. The code of the cause decides
      // whether the note is described as locked, which goes before the general text below.
      const cause = error instanceof NoteSessionAcquisitionError ? (error.cause as { code?: unknown } | null) : null;
      const lockedReason = describeLockedNoteError(cause?.code);
      // What nobody foresaw is told by whoever it happened to, such as the disk.
      const reason = error instanceof NoteSessionAcquisitionError && error.kind === "unexpected" ? cause : error;
      const tryAgain = () => {
        // Both the button and the recovered storage lead here. The first one takes the notice off
        // the page, so the other finds it gone and doesn't open a second session.
        if (!notice.isConnected) return;
        this.frame.text.replaceChildren();
        void this.openSession();
      };
      const notice = buildElement(
        "div",
        { class: "kit-notice kit-notice--warning", role: "alert" },
        `${lockedReason ?? `This note can't be opened. ${messageOf(reason)}`} `,
        createButton({ label: "Try again", small: true, onClick: tryAgain }),
      );
      this.frame.text.replaceChildren(notice);
      // A drive that is back may have been the reason.
      window.addEventListener(VAULT_STORAGE_RECOVERED, tryAgain, { once: true, signal });
    }
  }

  private attach(session: NoteSessionLease): PropertyPort {
    this.session = session;
    // Has to come before the parts are refreshed, because they ask isReadOnly, which would still
    // say true without an authority.
    this.authority = session.getAuthority();
    const port = createNotePropertyPort(session, {
      vault: this.options.vault,
      writeProperty: (id, key, value, request) =>
        this.writeProperty(id, key, inKindOf(request.currentValue, value) as FrontmatterValue, request),
      isLocked: () => this.options.data.getMeta?.(this.options.noteId)?.locked === true,
    });
    this.port = port;
    // The header shows the new values before the panel is drawn anew.
    port.subscribe(() => this.header.refresh());
    this.properties.attach(port);
    // The type that the note opens with is no change, so it is noted here without telling the
    // caller.
    this.toldType = this.noteType();
    this.showType();
    // While the title has the focus it isn't forced to the session's value, as somebody may be
    // typing in it.
    this.title.refresh({ force: !this.title.element.matches(":focus") });
    applyNoteFont(this.frame.root, this.properties.values[noteFontPropertyKey]);
    this.frame.root.classList.toggle("editor-pane--workspace-readonly", this.isReadOnly());
    this.around.placeProperties({ inHeader: !this.header.el.hidden });
    this.showJournal();
    // The current authority was read above, so only later ones are of interest here.
    const stopAuthority = session.subscribeAuthority((authority) => this.takeAuthority(authority), {
      emitCurrent: false,
    });
    // The port field is cleared before the port is released, so the header, which asks for it
    // anew, can't get one that has ended.
    this.endSession = () => {
      stopAuthority();
      this.port = null;
      port.release();
      void session.release();
    };
    return port;
  }

  /**
   * The columns come before the editor, which is given them, and the status line after it, since
   * it is made from the editor's status element.
   */
  private showText(session: NoteSessionLease, port: PropertyPort, textAhead: TextAhead | null): void {
    const { options } = this;
    const { noteId, onContentFilterChange } = options;
    this.columns =
      options.createColumnsController?.({
        vault: options.vault,
        noteId,
        session,
        propertyPort: port,
        readingMode: options.readingMode,
        initialContentFilter: options.initialContentFilter,
        onContentFilterBlockedEdit: options.onContentFilterBlockedEdit,
        // A function, so that column editors get the type and values of the moment they are made.
        // The note's type can change while the pane is open.
        childEditorOptions: ({ readOnly }) => ({
          frontmatter: this.properties.values,
          propertyControlContext: this.controlContext,
          linkPolicy: options.linkPolicy,
          onHoverWikilink: options.onHoverWikilink,
          onAskAi: options.onAskAi,
          pluginExtensionContext: { noteType: this.noteType(), readOnly },
        }),
        onError: (error) => this.messages.showNotice(`Columns update failed: ${failureReason(error)}.`),
      }) ?? null;

    const { ytext } = session;
    // With a shared text the editor works on that text itself, and what others write appears in
    // it. Otherwise it gets the body as fixed content and can't be edited.
    const editor = createEditor({
      el: this.frame.text,
      vault: options.vault,
      ...(ytext ? { ytext, textAhead } : { content: session.getCurrent().body }),
      noteId,
      frontmatter: this.properties.values,
      autoHeight: true,
      initialOutline: options.initialOutline,
      // Without a shared text there is nothing that could keep what is typed.
      initialReadOnly: this.isReadOnly() || !ytext,
      followReadingMode: true,
      readingMode: options.readingMode,
      blockBacklinks: options.blockBacklinks,
      onOpenBlockBacklink: (target) => options.onNavigate?.(target),
      propertyPort: port,
      propertyControlContext: this.controlContext,
      onFocusPropertyPanelRow: (key) => void this.around.focusProperties().then((panel) => panel?.focusRow(key)),
      pluginExtensionContext: { noteType: this.noteType(), readOnly: this.isReadOnly() },
      linkPolicy: options.linkPolicy,
      onHoverWikilink: options.onHoverWikilink,
      onAskAi: options.onAskAi,
      initialContentFilter: options.initialContentFilter,
      onContentFilterChange: (state) => {
        onContentFilterChange?.(state);
        // Goes through a copy, so a listener that is added during the call hears the next state
        // and not this one.
        for (const listener of [...this.filterListeners]) listener(state);
      },
      onContentFilterBlockedEdit: options.onContentFilterBlockedEdit,
      columnsController: this.columns ?? undefined,
    });
    this.editor = editor;
    startupProgress.milestone("editor-ready");
    this.status = new StatusLine(editor.statusEl, session.mode, {
      parent: options.topbarEl ?? this.frame.context,
      class: options.topbarEl ? "editor-topbar-status" : "editor-context-status",
      presenceEl: this.presence.element,
    });
    // Read anew, since it may have changed after attach, when there was no status line to take it.
    this.status.takeAuthority(session.getAuthority());
    // Sync may have reported before this line existed. takeSyncState passes over such events, so
    // the last one is fetched here.
    const sync = lastSyncStatus();
    if (sync) this.status.takeSyncState(sync, this.path());

    const textChanged = () => this.handleTextChange();
    ytext?.observe(textChanged);
    // The outcome of a repeated save goes the same way as the session's own reports.
    const retry = new SaveRetry(session, (view) => this.takePersistence(view, retry));
    const stopPersistence = session.subscribePersistence((view) => {
      // While a repeated save runs, the session's reports are passed over here; the callback above
      // brings the outcome instead.
      if (!retry.isTrying) this.takePersistence(view, retry);
    });
    // Kept to be called last: columns and editor use the port, so they have to be gone before
    // attach's version releases it.
    const endProperties = this.endSession;
    this.endSession = () => {
      ytext?.unobserve(textChanged);
      stopPersistence();
      retry.stop();
      this.columns?.destroy();
      this.status?.destroy();
      editor.destroy();
      this.editor = null;
      endProperties();
    };

    if (this.highlight) {
      // A line to go to outweighs a wish for focus. A plain request is used up here; a highlighted
      // one is stored again by scrollText and goes with its timer. The frame in between lets the
      // new editor be laid out before it scrolls.
      const { line, options: how } = this.highlight;
      if (!how.highlight) this.highlight = null;
      requestAnimationFrame(() => {
        if (!this.isDestroyed && this.session === session) this.scrollText(line, how);
      });
    } else if (this.wantsFocus()) editor.focus();
    this.find.scheduleRefresh();
    // The first time that listeners hear the real state: attach sets the authority without telling
    // them.
    for (const listener of [...this.readOnlyListeners]) listener(this.isReadOnly());
    // What nobody waits for comes after the text.
    requestAnimationFrame(() => {
      if (this.isDestroyed) return;
      this.around.start();
    });
  }

  /**
   * Runs for each change of the shared text, also for those that come from another editor of the
   * same note.
   */
  private handleTextChange(): void {
    this.find.scheduleRefresh();
    this.options.onContentChange?.();
    this.around.textChanged();
  }

  private takeAuthority(authority: NoteSessionAuthority): void {
    // Has to be read before the new authority is stored, or there would be nothing to compare
    // with.
    const wasReadOnly = this.isReadOnly();
    this.authority = authority;
    const readOnly = this.isReadOnly();
    this.applyReadOnly();
    this.status?.takeAuthority(authority);
    if (authority.status === "revoked") this.options.onSessionOver?.();
    // Editor and status line get every authority, the rest only a flip. Where the caller asked for
    // readOnly, the state stays true whatever the session allows, and title, properties and
    // listeners are left alone.
    if (readOnly === wasReadOnly) return;
    this.title.refresh({ force: true });
    this.header.refresh();
    this.properties.refresh();
    for (const listener of [...this.readOnlyListeners]) listener(readOnly);
  }

  private applyReadOnly(): void {
    this.frame.root.classList.toggle("editor-pane--workspace-readonly", this.isReadOnly());
    // Without a shared text the editor stays read-only even when the authority allows writing, by
    // the same rule as when it was made.
    this.editor?.setReadOnly(this.isReadOnly() || !this.session?.ytext);
  }

  private wasDirty = false;
  private wasMissing = false;
  private dropDeletionNotice = () => {};

  private takePersistence(view: NotePersistenceView, retry: SaveRetry): void {
    // Every report ends the wait for the next attempt. It starts again below if there still is an
    // error to overcome.
    retry.stop();
    this.status?.takePersistence(view);
    // Counts only the step from unsaved to saved. A note that opens clean reports no save, because
    // wasDirty starts as false.
    if (this.wasDirty && !view.dirty && view.status === "idle") {
      this.options.onSaved?.(this.session?.getCurrent().body ?? "");
    }
    this.wasDirty = view.dirty;
    const { error } = view;
    // A deleted note has a notice of its own, until it is back.
    const isMissing = error !== null && classifyAcquisitionError(error) === "missing-note";
    // Remembered across reports, so the notice of the deletion is taken away just once, by the
    // first report in which the note is neither missing nor failed to save.
    if (isMissing) this.wasMissing = true;
    else if (this.wasMissing && !view.lastSaveFailed) {
      this.wasMissing = false;
      this.dropDeletionNotice();
    }
    // While somebody types on, the last failure still holds. A notice that came and went would move the text each time.
    if (!error && view.lastSaveFailed) return;
    const reason = error && !isMissing ? messageOf(error) : "";
    // The same reason leaves the notice as it is. Three failures in a row that say “disk full”
    // give one notice, and one that was dismissed doesn't come back. A save that works gives an
    // empty reason and takes the notice away.
    if (reason !== this.unsavedFor) this.dropSaveNotice();
    if (!error || isMissing) {
      this.unsavedFor = "";
      return;
    }
    // Stands before the check for a known reason, since stop has ended the last attempt even where
    // the notice stays the same.
    retry.start(error);
    if (reason === this.unsavedFor) return;
    this.unsavedFor = reason;
    this.dropSaveNotice = this.tellUnsaved(error, reason);
  }

  private tellUnsaved(error: Error, reason: string): () => void {
    const { noteId } = this.options;
    // The rejection is dropped because a failed save comes back through takePersistence, which
    // tells of it.
    const [action] = this.retryActions(error, () => void this.session?.flushPersistence().catch(() => {}));
    // An empty unsavedFor makes the same reason count as new, so another failure puts up a notice
    // again.
    const retry = () => {
      // Whoever tries again wants to hear how it went.
      this.unsavedFor = "";
      action?.onClick();
    };
    const show = (text: string, onClick: () => void) =>
      this.messages.showNotice(text, action && [{ ...action, onClick }]);
    // What is allowed concerns this file alone.
    const group = isReadOnlyFileError(error) ? new SaveNotices() : saveNotices;
    return group.add(reason, { noteId, show, retry });
  }

  /** A file that is set to read-only, or has another encoding, is written only once its owner says so. */
  private retryActions(error: unknown, retry: () => void): readonly NoticeAction[] {
    const { data, noteId } = this.options;
    // Does what the owner agreed to, then repeats the save. If the first part fails, a new notice
    // offers what fits the new reason. For a read-only file in another encoding, “Allow changes”
    // may fail on the encoding; “Save as UTF-8” then converts the file, allows the writing after
    // all and repeats the save.
    const retryAfter = (work: () => Promise<void>): Promise<void> =>
      work().then(retry, (reason) => {
        // One that is set to read-only may have another encoding as well.
        this.dropSaveNotice();
        const actions = this.retryActions(reason, () => void retryAfter(work));
        this.dropSaveNotice = this.messages.showNotice(messageOf(reason), actions);
      });
    if (isReadOnlyFileError(error) && data.allowWriting) {
      return [{ label: "Allow changes", onClick: () => retryAfter(() => data.allowWriting!(noteId)) }];
    }
    if (isOtherEncodingError(error) && data.saveAsUtf8) {
      return [{ label: "Save as UTF-8", onClick: () => retryAfter(() => data.saveAsUtf8!(noteId)) }];
    }
    return [{ label: "Try again", onClick: retry }];
  }

  /** Of a private note in somebody else's folder, nothing is known any more but where it was. */
  private path(): string | null {
    const meta = this.options.data.getMeta(this.options.noteId);
    // Kept for the time when the vault knows the note no longer; the last known path is then
    // returned.
    if (meta) this.lastPath = joinPath(meta.subdir, meta.filename);
    return this.lastPath;
  }

  private readonly takeSyncState = (event: Event): void => {
    const { detail } = event as CustomEvent<SyncStatus>;
    // Without an editor there is nothing to report to, neither before the text is there nor after
    // closing.
    if (this.editor) this.status?.takeSyncState(detail, this.path());
  };

  /**
   * One deletion goes one way: a viewer's notice for a change from outside, then onExternalChange,
   * then onLocalDelete for one from this window, then onExternalDelete, and the pane's own notice
   * where the caller takes none of them. Before the editor is there it is passed over.
   */
  private handleDeletion(deletion: NoteDeletion): void {
    const { internal, isElsewhere = false, isUnshared = false, copy = null } = deletion;
    const { editor, session } = this;
    if (!editor || !session || this.isDestroyed) return;
    this.status?.takeDeletion(deletion);
    const { onExternalChange, onLocalDelete, onExternalDelete, noteId } = this.options;
    if (!internal && this.authority?.reason === "viewer") {
      this.messages.showNotice(
        "Another program has changed this note, which you can only read. Copy what you want to keep before you take the shared version back.",
      );
      return;
    }
    if (onExternalChange || (internal && onLocalDelete)) {
      if (onExternalChange) onExternalChange(null, { editor, noteId });
      else onLocalDelete?.();
      return;
    }
    const reSave = async () => {
      // The button goes with its notice, and whoever writes on is in the text.
      editor.focus();
      session.replaceBody(editor.getContent(), { force: true, intent: "programmatic" });
      // Waited for, so that the message appears only after the save. A failure goes to whoever
      // called reSave.
      await session.flushPersistence();
      this.messages.showToast("File re-saved");
    };
    if (onExternalDelete) {
      onExternalDelete({
        isElsewhere,
        isUnshared,
        copy,
        reSave,
        // The caller's notice is taken away by takePersistence, just like the pane's own, once the
        // note is no longer missing.
        whenBack: (removeNotice) => {
          this.dropDeletionNotice = removeNotice;
        },
      });
      return;
    }
    // The status line tells of a failure, and the text stays here.
    const again = { label: "Re-save", onClick: () => void reSave().catch(() => this.handleDeletion(deletion)) };
    // If saving again fails, handleDeletion runs anew and brings the button back. Where a copy
    // lies elsewhere, no button is offered.
    this.dropDeletionNotice = this.messages.showNotice(describeDeletion(deletion), copy ? [] : [again]);
  }

  // Title and type.

  private currentTitle(): string {
    // While a rename is under way its title is shown already. After that the vault's title goes
    // before the one in the properties, and a note without either has an empty one.
    if (this.newTitle !== null) return this.newTitle;
    const { title } = this.properties.values;
    return this.options.data.getMeta(this.options.noteId)?.title ?? (typeof title === "string" ? title : "");
  }

  private noteType(): string {
    const { type } = this.properties.values;
    if (typeof type === "string" && type !== "") return type;
    // An empty type counts as none, in the properties as well as here, so the result is never
    // empty.
    return this.options.data.getMeta(this.options.noteId)?.type || "note";
  }

  private isJournalDate(): boolean {
    const { date } = this.properties.values;
    return this.noteType() === "journal" && typeof date === "string" && date !== "" && date === this.currentTitle();
  }

  /** Whether the note has the title. */
  private async rename(title: string): Promise<boolean> {
    const { options } = this;
    const before = this.currentTitle();
    let isRenamed = false;
    // Another title was tried since.
    this.dropRenameNotice();
    // Set before the caller is told, so that whoever asks for the title during that call gets the
    // new one.
    this.newTitle = title;
    options.onTitleChange?.(title);
    try {
      const renamed =
        this.features.renameOnTitleChange === false
          ? options.data.update(options.noteId, { title }, undefined, "manual")
          : options.renameNote(options.noteId, title);
      // Without success the old title stands there again, and nothing is left to save.
      void this.status?.follow("title", Promise.allSettled([renamed]));
      await renamed;
      isRenamed = true;
    } catch (error) {
      // A rename that was started during the wait may have put up a notice of its own. It goes
      // first, as its function is about to be overwritten.
      this.dropRenameNotice();
      const again = { label: "Try again", onClick: () => this.rename(title) };
      // Some titles never pass, as one that no link can hold.
      const change = this.isDestroyed ? [] : [{ label: "Change it", onClick: () => this.title.edit(title) }];
      this.dropRenameNotice = this.messages.showNotice(
        `The note could not be renamed to “${title}”. ${messageOf(error)}`,
        [again, ...change],
      );
    }
    // Another rename has begun meanwhile. If “Plan” was followed by “Plans”, the end of the first
    // must not clear the title of the second, which is still on its way.
    if (this.newTitle !== title) return isRenamed;
    // Clears it after failure as well, so currentTitle goes back to what is stored.
    this.newTitle = null;
    if (this.isDestroyed) return isRenamed;
    this.title.refresh();
    this.showType();
    // The person may have changed their mind, or the name was taken.
    if (this.currentTitle() !== title) options.onTitleChange?.(this.currentTitle() || before);
    return isRenamed;
  }

  private showType(): void {
    const meta = this.options.data.getMeta(this.options.noteId);
    // Leaves out an empty folder, so that “a.md” at the top doesn't become “/a.md”, while “trips”
    // and “a.md” give “trips/a.md”.
    const path = meta ? [meta.subdir, meta.filename].filter(Boolean).join("/") : "";
    const look = itemTypePresentation({ type: this.noteType(), filename: meta?.filename, path }, 14);
    const icon = buildElement("span", {
      class: "editor-context-icon",
      "data-icon": look.iconType || look.type,
      "aria-hidden": "true",
    });
    icon.innerHTML = look.icon;
    if (look.color) icon.style.color = look.color;
    this.frame.typeLabel.dataset.fileType = look.type;
    this.frame.typeLabel.replaceChildren(icon, buildElement("span", { text: look.label }));
  }

  // Properties.

  private writeProperty(
    noteId: string,
    key: string,
    value: FrontmatterValue | undefined,
    context: Omit<NotePropertyWriteContext, "data">,
  ): Promise<NotePropertyWriteResult> {
    const write = writeNoteProperty(noteId, key, value, { ...context, data: this.options.data as PropertyDataApi });
    // Before there is a status line the write goes on without being shown there, and its result
    // reaches the caller all the same.
    return this.status?.follow(key, write) ?? write;
  }

  /**
   * The values have to be in place before this is called. With here set, the caller isn't told of
   * title and type and past failures stay in the status line; without it, the new values replace
   * what failed.
   */
  private takeChangedValues(keys: readonly string[], here: boolean): void {
    if (!here) this.status?.forgetFailures(keys);
    if (keys.includes(noteFontPropertyKey)) {
      applyNoteFont(this.frame.root, this.properties.values[noteFontPropertyKey]);
    }
    if (keys.includes("title") && !here) this.options.onTitleChange?.(this.currentTitle());
    if (keys.includes("type") && !here && this.toldType !== this.noteType()) {
      this.toldType = this.noteType();
      this.showType();
      this.editor?.setPluginExtensionContext({ noteType: this.noteType() });
      this.options.onTypeChange?.(this.noteType());
    }
    // The shown title depends on all three: a new date or type can turn a plain title into a
    // journal heading, or back.
    if (["title", "date", "type"].some((key) => keys.includes(key))) {
      this.title.refresh();
      this.showJournal();
    }
    this.find.scheduleRefresh();
  }

  private showJournal(): void {
    if (this.isDestroyed) return;
    const { date } = this.properties.values;
    this.journal.show({ type: this.noteType(), date, title: this.currentTitle() });
  }

  /**
   * A field with an arrow function, so that adding and removing the listener name the same
   * function and this stays the pane.
   */
  private readonly handleKey = (event: KeyboardEvent): void => {
    const { key, shiftKey, altKey, ctrlKey, metaKey } = event;
    const isFind = (ctrlKey || metaKey) && !shiftKey && !altKey && commandKey(event) === "f";
    // Escape belongs to the find bar only while that is open and no layer above it waits for keys.
    // Otherwise it goes on to whatever has the focus.
    const isClose = key === "Escape" && this.find.isOpen && !ctrlKey && !metaKey && !altKey && !hasOpenKeyLayer();
    if (!isFind && !isClose) return;
    event.preventDefault();
    event.stopPropagation();
    // Brings the text back first if the page shows something else, so that the bar doesn't open
    // over what it can't search.
    if (isFind) this.inText(() => this.find.open());
    else this.find.close({ focusEditor: true });
  };
}

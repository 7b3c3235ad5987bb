/*
 * Takes a page of ink from being looked at to being written on and back. The mode runs from
 * preview through loading to editing, and through leaving to preview; a failed opening falls back
 * to preview and a failed save to editing. A preview handle or an editing session delivers the
 * sheet, and `refresh` passes changes on to the bar, the view and the owner's `onState`. The
 * promises in `entering` and `leaving` let overlapping calls share one change. After a wait, a
 * method has to look again whether the surface still lives and still has the same session.
 */
import { messageOf } from "../../../shared/error-message";
import { buildElement } from "../../kit/build-element";
import { claimFocus } from "../../kit/focus";
import { openMenu } from "../../kit/menu";
import { showToast } from "../../kit/toast";
import type { InkSheet } from "../../records/ink/types";
import type { InkPreviewHandle, InkPreviewState } from "../contracts/previews";
import type { InkEditingSession, InkSessionState } from "../contracts/session";
import type { InkSurface, InkSurfaceMode, InkSurfaceOptions } from "../contracts/surface";
import { inkPaperRows } from "../previews/page-geometry";
import { NOTICE_MS } from "./constants";
import { SurfaceControls } from "./controls";
import { EarlyWriting } from "./early-writing";
import { EditTools } from "./edit-tools";
import { isKeptHere, isSuspended, messageFor, statusLine } from "./status-line";
import { SurfaceLinks } from "./surface-links";
import { type DrawnPlace, type PlaceOnPage, SurfaceView } from "./surface-view";
import "./ink-surface.css";

const UNSAVED =
  "Your latest writing could not be saved to its note. It is kept on this device, and saved when you write there again.";

/** Where pages were left: writing goes on there while the window lives. */
const lastPlaces = new Map<string, PlaceOnPage>();

/** Shows a page of handwriting in `container`, and lets people write on it. */
export function createInkSurface(container: HTMLElement, options: InkSurfaceOptions): InkSurface {
  return new Surface(container, options);
}

class Surface implements InkSurface {
  readonly element = buildElement("div", { class: "ink-surface" });
  private readonly view: SurfaceView;
  private readonly controls: SurfaceControls;
  private readonly tools: EditTools;
  private readonly links: SurfaceLinks;
  private readonly sight: IntersectionObserver;
  private readonly sizes: ResizeObserver;
  private readonly stopReading: (() => void) | undefined;

  private mode: InkSurfaceMode = "preview";
  private isDestroyed = false;
  private isShown = false;
  private sheet: InkSheet | null = null;
  private message: string | null = null;
  /**
   * Goes after `NOTICE_MS`, while `message` stays until something replaces or clears it.
   */
  private notice: string | null = null;
  private noticeTimer = 0;
  private reportedRows: number | null = null;

  /**
   * `stop` is filled in after subscribing, since the first state may arrive during that call.
   */
  private preview: { readonly handle: InkPreviewHandle; stop: () => void } | null = null;
  private editing: { readonly session: InkEditingSession; stop: () => void } | null = null;
  private state: InkSessionState | null = null;
  /**
   * `over` is the saved sheet that the unsaved one is shown instead of; null until such a sheet
   * has come.
   */
  private unsaved: { readonly sheet: InkSheet; over: InkSheet | null } | null = null;
  private entering: { readonly done: Promise<boolean>; readonly abort: AbortController } | null = null;
  private leaving: Promise<boolean> | null = null;
  private isTakenUp = false;
  /** The page could not be opened for writing when a pen last came near. */
  private hasFailed = false;
  /** The page was shown to be read, and writing goes on where that ended. */
  private wasRead = false;
  private early: EarlyWriting | null = null;
  /** Why the page had no ink when it was last asked for. */
  private absence: InkPreviewState["status"] | null = null;

  constructor(
    container: HTMLElement,
    private readonly options: InkSurfaceOptions,
  ) {
    const { reading } = options;
    this.view = new SurfaceView({
      isInert: options.openLinksOnTap === false,
      // Read from the fields at each call instead of being stored. It needs `tools`, which is only
      // made further down, so it must not be called before that.
      content: () => ({
        mode: this.mode,
        sheet: this.sheet,
        session: this.editing?.session ?? null,
        state: this.state,
        selection: this.tools.selectionBounds(),
        gesture: this.tools.gesturePreview(),
      }),
      settle: (wrapWidth) => this.settle(wrapWidth),
      isPointerDown: () => this.tools.isPointerDown(),
      isMissing: (link) => this.links.isMissing(link),
      notify: (text) => this.notify(text),
      onCapacity: (isFull) => this.tellCapacity(isFull),
      onDrawn: (place) => this.placeControls(place),
    });
    this.controls = new SurfaceControls({
      reading,
      edit: () => void this.enter(),
      done: () => void this.leave(),
      toggleReading: () => this.toggleReading(),
      toggleBookmarks: () => this.tools.toggleBookmarks(),
      keep: () => void this.settleConflict("keep"),
      discard: () => void this.settleConflict("discard"),
      retry: () => void this.retry(),
      openHistory: () => options.openHistory?.(),
      openMenu: (button) => this.openMenu(button),
    });
    this.tools = new EditTools({
      options,
      root: this.element,
      controls: this.controls,
      view: this.view,
      getSheet: () => this.sheet,
      // Null while leaving too, though the session is still held then, so the tools get nothing to
      // write into while it is saved.
      getSession: () => (this.mode === "editing" ? (this.editing?.session ?? null) : null),
      canEdit: () => this.mode === "editing" && !isSuspended(this.state),
      notify: (text) => this.notify(text),
      openLink: (id) => this.links.activate(id),
      onChange: () => this.refresh(),
    });
    this.links = new SurfaceLinks({
      options,
      root: this.element,
      view: this.view,
      controller: () => this.tools.controller(),
      getSheet: () => this.sheet,
      isEditing: () => this.mode === "editing",
      notify: (text) => this.notify(text),
    });
    if (options.rows !== undefined) this.view.setRows(options.rows);
    if (options.editHeight !== undefined) this.view.setEditHeight(options.editHeight);
    this.element.append(this.controls.element, this.view.input, this.view.sideways.element);
    container.append(this.element);

    this.stopReading = reading?.subscribe(() => this.followReading());
    this.sizes = new ResizeObserver(() => this.view.schedule());
    this.sizes.observe(this.view.input);
    // Just outside counts as shown: what is scrolled to has its ink already.
    this.sight = new IntersectionObserver(([entry]) => this.setShown(entry!.isIntersecting), { rootMargin: "200px" });
    this.sight.observe(this.element);
    for (const type of ["pointerenter", "pointermove", "pointerdown"] as const) {
      this.view.input.addEventListener(type, (event) => this.meetPen(event));
    }
    this.refresh();
  }

  /**
   * A second call does nothing. The flag goes up first, so that promises and callbacks still under
   * way stop at their checks. The session is released before the view is destroyed, because its
   * last place is read from the view.
   */
  destroy(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    this.stopReading?.();
    this.entering?.abort.abort();
    this.early?.drop();
    clearTimeout(this.noticeTimer);
    this.links.destroy();
    this.tools.destroy();
    this.releaseSession();
    this.releasePreview();
    this.sight.disconnect();
    this.sizes.disconnect();
    this.view.destroy();
    this.element.remove();
  }

  reveal(linkId: string): void {
    this.view.revealLink(linkId);
  }

  revealBookmark(bookmarkId: string): void {
    this.view.revealBookmark(bookmarkId);
  }

  setRows(rows: number): void {
    this.view.setRows(rows);
  }

  setEditHeight(height: number): void {
    this.view.setEditHeight(height);
  }

  setView(view: { readonly firstRow: number; readonly zoom: number }): void {
    this.view.setView(view);
  }

  session(): InkEditingSession | null {
    return this.editing?.session ?? null;
  }

  // Editing

  /** Begins editing. False when it can't. */
  private enter(): Promise<boolean> {
    // Everyone who asks while the page is opening gets the same promise.
    if (this.entering) return this.entering.done;
    // Whoever changes their mind waits until what they wrote is safe.
    if (this.leaving) return this.leaving.then(() => this.enter());
    if (this.isDestroyed || !this.options.editable || this.editing) {
      this.early?.drop();
      this.early = null;
      return Promise.resolve(false);
    }
    // Writing goes on where reading ended: `acquire` finds this place under the sheet's id.
    if (this.wasRead && this.sheet) lastPlaces.set(this.sheet.id, this.view.placeRead());
    this.wasRead = false;
    this.releasePreview();
    this.unsaved = null;
    this.mode = "loading";
    this.message = null;
    const abort = new AbortController();
    // The focus is claimed now, before the wait, and `acquire` asks the returned function once the
    // session is there. Clearing `entering` in `finally` can't come before it is set below, as
    // that callback never runs at once.
    const done = this.acquire(abort.signal, claimFocus()).finally(() => {
      this.entering = null;
    });
    this.entering = { done, abort };
    this.refresh();
    return done;
  }

  private async acquire(signal: AbortSignal, mayFocus: () => boolean): Promise<boolean> {
    let session: InkEditingSession;
    try {
      session = await this.options.acquireSession({ signal });
    } catch (error) {
      this.early?.drop();
      this.early = null;
      if (this.isDestroyed) return false;
      // Keeps a hovering pen from asking again at each move, see `meetPen`.
      this.hasFailed = true;
      // Must precede `showPreview`, which fetches nothing in another mode.
      this.mode = "preview";
      this.message = messageFor("unavailable");
      this.showPreview();
      if (!signal.aborted) this.notify(`Writing isn't possible now. ${messageOf(error)}`);
      return false;
    }
    // The session can arrive although nobody wants it any more, and then it has to be given back
    // here, before any field holds it.
    if (this.isDestroyed || signal.aborted) {
      session.release();
      return false;
    }
    this.mode = "editing";
    this.editing = { session, stop: () => {} };
    this.editing.stop = session.subscribe((state) => this.takeState(state));
    // Read after subscribing, so that no change falls between the two.
    this.takeState(session.state());
    if (this.sheet) this.view.refreshLayout(this.sheet);
    this.view.reset(this.fillsPage() ? lastPlaces.get(session.state().sheet.id) : undefined);
    // The tools must be listening before `early` opens below, since that may send the kept strokes
    // to the page at once.
    this.tools.begin(mayFocus());
    this.refresh();
    this.hasFailed = false;
    this.early?.open();
    this.early = null;
    return true;
  }

  private takeState(state: InkSessionState): void {
    this.state = state;
    this.sheet = state.sheet;
    // States can also come while the page is leaving; the pen stays off then.
    this.tools.setEnabled(this.mode === "editing" && !isSuspended(state));
    this.refresh();
  }

  /**
   * Ends editing once everything written is safe. Otherwise editing goes on, and a message says why: false.
   */
  private leave(): Promise<boolean> {
    const { editing } = this;
    if (this.leaving) return this.leaving;
    if (!editing) return Promise.resolve(true);
    // Comes before the mode changes, while `getSession` still hands the session to the input.
    this.tools.suspend();
    this.mode = "leaving";
    this.leaving = this.save(editing.session)
      .then((isSafe) => {
        // `destroy` has already released the session.
        if (this.isDestroyed) return isSafe;
        if (!isSafe) {
          this.mode = "editing";
          this.tools.setEnabled(!isSuspended(this.state));
          this.notify("Your latest writing could not be saved yet, so the page stays open for writing.");
          return false;
        }
        // Read while the session is still there, because the view takes its content from it.
        const place = this.view.placeOnPage();
        this.releaseSession();
        this.mode = "preview";
        this.message = null;
        if (this.fillsPage()) this.view.readFrom(place);
        this.showPreview();
        return true;
      })
      .finally(() => {
        // An `enter` that waits for this promise finds `leaving` empty when it goes on; otherwise
        // it would wait for it again and again.
        this.leaving = null;
        if (!this.isDestroyed) this.refresh();
      });
    this.refresh();
    return this.leaving;
  }

  /** Tells whether letting go of the session loses nothing. */
  private async save(session: InkEditingSession): Promise<boolean> {
    // The run is settled before the flush, so that its new place is saved with it.
    this.settle(this.view.layouts.wrapWidth());
    try {
      return (await session.flush()).isSafe;
    } catch {
      // A flush can fail with the writing kept all the same, so the session has the last word.
      return session.state().isSafe;
    }
  }

  /** The writing in progress takes its place in the text. */
  private settle(wrapWidth: number | null): void {
    const session = this.editing?.session;
    // A gesture under way is left alone, and without a session there is nothing to settle.
    if (!session || session.state().gesture) return;
    try {
      session.settleRun(session.takeInput(), "leave", wrapWidth === null ? {} : { wrapWidth });
    } catch {
      // It stays where the pen put it, and finds its place later.
    }
  }

  private releaseSession(): void {
    const { editing } = this;
    if (editing && this.fillsPage()) lastPlaces.set(editing.session.state().sheet.id, this.view.placeOnPage());
    // No state of the closing session may reach `takeState` any more.
    editing?.stop();
    const state = editing?.session.state();
    if (state?.status === "failed") {
      this.unsaved = { sheet: state.sheet, over: null };
      // A toast, as this also runs from `destroy`, after which the surface's own line is gone.
      showToast({ message: UNSAVED });
    } else if (editing) {
      // What was written last may not have met its file yet, and nobody looks at the page any more.
      editing.session.flush().then(
        (last) => isKeptHere(last) && showToast({ message: UNSAVED }),
        () => showToast({ message: UNSAVED }),
      );
    }
    // The flush above has been called by now but isn't awaited: `leave` and `destroy` go on at
    // once.
    editing?.session.release();
    this.editing = null;
    this.state = null;
  }

  /** Elsewhere a page begins where it was looked at. */
  private fillsPage(): boolean {
    return this.options.mode === "edit";
  }

  private async settleConflict(choice: "keep" | "discard"): Promise<void> {
    const { editing, options } = this;
    if (!editing) return;
    if (choice === "discard") {
      // Without a `confirm` this is undefined, and nothing is discarded.
      const isSure = await options.confirm?.({
        heading: "Discard unsaved ink?",
        confirmText: "Discard",
        message: "The unsaved ink is discarded and the note continues from its saved version. This cannot be undone.",
      });
      // The session may have ended while the question was open, and a new one must not lose its
      // ink to the old answer.
      if (!isSure || this.editing !== editing) return;
    }
    try {
      const { session } = editing;
      const { status, error } = await (choice === "keep" ? session.keepPendingInk() : session.discardPendingInk());
      // A choice that fails can come back as a conflict with an error instead of a rejection;
      // throwing takes both to the same toast.
      if (status === "conflict" && error) throw new Error(error.message);
    } catch (error) {
      // The line above the page goes on asking which writing stays.
      showToast({ message: `That choice could not be carried out. ${messageOf(error)}` });
    }
    if (this.editing === editing) this.takeState(editing.session.state());
  }

  /** Asks for the ink or for the right to write it once more. */
  private async retry(): Promise<void> {
    // A page that can't be left yet keeps its session, and nothing is asked for anew.
    if (this.editing && !(await this.leave())) return;
    this.releasePreview();
    this.message = null;
    // After a failed `enter` the preview may be there already; then this only refreshes.
    if (!this.wantsEditing() || !(await this.enter())) this.showPreview();
  }

  // Looking

  private showPreview(): void {
    this.wasRead = this.fillsPage() && this.options.reading?.get() === true;
    const isBusy = this.preview || this.editing || this.mode !== "preview";
    // Out of sight nothing is fetched; `setShown` starts over once the page comes into view.
    if (this.isDestroyed || !this.isShown || isBusy) {
      this.refresh();
      return;
    }
    try {
      const handle = this.options.acquirePreview();
      const preview = { handle, stop: () => {} };
      this.preview = preview;
      preview.stop = handle.subscribe((state) => this.takePreview(state));
    } catch {
      this.sheet = null;
      this.message = messageFor("unavailable");
    }
    this.refresh();
  }

  private takePreview(state: InkPreviewState): void {
    if (this.isDestroyed || this.mode !== "preview") return;
    this.state = null;
    // The page stays in sight while another version of it comes.
    if (state.status === "loading" && this.sheet) return;
    this.sheet = state.sheet ? this.withUnsaved(state.sheet) : null;
    this.message = state.sheet ? null : messageFor(state.status);
    const isBack = this.absence !== null && state.sheet !== null;
    // Loading leaves the old reason standing: after missing, loading and then a sheet, `isBack` is
    // still true when the sheet comes.
    if (state.status !== "loading") this.absence = state.sheet ? null : state.status;
    this.refresh();
    if (isBack && this.wantsEditing()) void this.enter();
  }

  /** What couldn't be saved yet stays in sight, until the note's file has something newer than before it. */
  private withUnsaved(saved: InkSheet): InkSheet {
    if (!this.unsaved) return saved;
    // Compares the objects themselves. If A is the first saved sheet, it becomes `over` and the
    // unsaved one is shown; A again changes nothing; B, a different object, ends this and is shown
    // itself.
    this.unsaved.over ??= saved;
    if (this.unsaved.over === saved) return this.unsaved.sheet;
    this.unsaved = null;
    return saved;
  }

  private releasePreview(): void {
    this.preview?.stop();
    this.preview?.handle.release();
    this.preview = null;
  }

  private setShown(isShown: boolean): void {
    if (this.isDestroyed || isShown === this.isShown) return;
    this.isShown = isShown;
    this.view.setShown(isShown);
    // While writing, or on the way in or out, session and sheet stay even out of sight.
    if (!isShown) {
      // What nobody sees takes no memory.
      if (this.mode === "preview") {
        this.releasePreview();
        this.sheet = null;
        this.view.layouts.clear();
      }
      return;
    }
    if (this.wantsEditing()) void this.enter();
    else {
      this.showPreview();
      void this.takeUpUnsaved();
    }
  }

  /** What an earlier session could not save is saved now, also for whoever only reads. */
  private async takeUpUnsaved(): Promise<void> {
    const { editable, hasUnsaved, acquireSession } = this.options;
    if (this.isTakenUp || !editable || !hasUnsaved) return;
    // Set before the first wait, so that the page coming into view again can't start this twice.
    this.isTakenUp = true;
    try {
      if (!(await hasUnsaved()) || this.isDestroyed || this.mode !== "preview") return;
      const session = await acquireSession({ signal: new AbortController().signal });
      // Released even when the flush throws, since this session never becomes `editing`.
      const { status, sheet } = await session.flush().finally(() => session.release());
      if (status === "saved" || this.isDestroyed || this.mode !== "preview") return;
      // With a sheet in sight, the next line makes it `over`; without one, the first to come takes
      // that place.
      this.unsaved = { sheet, over: null };
      if (this.sheet) this.sheet = this.withUnsaved(this.sheet);
      this.notify("The latest writing isn't in the note yet. It is kept on this device.");
    } catch (error) {
      console.warn("Unsaved handwriting could not be taken up", error);
    }
  }

  private wantsEditing(): boolean {
    const { editable, mode, reading } = this.options;
    return editable === true && mode === "edit" && !reading?.get();
  }

  /** A pen over the page is about to write: the first stroke must find a session. */
  private meetPen(event: PointerEvent): void {
    // Strokes that `EarlyWriting` replays are made by script, so they aren't trusted and don't
    // count as a pen coming near.
    if (!event.isTrusted) return;
    // A mouse writes only where nothing but writing is meant: a card may be dragged.
    const isMouse = event.pointerType === "mouse" && event.button === 0 && this.fillsPage() && this.mode === "loading";
    if (event.pointerType !== "pen" && !isMouse) return;
    // After a failure, moves alone no longer ask; the pen has to come in anew or touch the page.
    const isAsked = event.type !== "pointermove" || !this.hasFailed;
    const begins = this.options.hoverToEdit === true && this.mode === "preview" && isAsked;
    // Not every pen is seen before it touches the page.
    if (event.type === "pointerdown" && (begins || this.mode === "loading")) {
      // The first stroke is recorded before `enter` is called, because that is where the recording
      // is dropped if writing can't begin.
      this.early ??= new EarlyWriting(this.view.input, event);
    }
    if (begins) void this.enter();
  }

  private toggleReading(): void {
    const { reading } = this.options;
    // Only turns the flag; `followReading` does the rest, just as when the flag is turned
    // elsewhere.
    reading?.set(!reading.get());
  }

  private async followReading(): Promise<void> {
    const { reading } = this.options;
    this.refresh();
    if (!reading?.get()) {
      await this.leaving;
      // The flag may have been turned back during the wait.
      if (!reading?.get()) await this.enter();
    }
    // Somebody who can't leave yet goes on writing.
    else if (!(await this.leave()) && !this.isDestroyed && reading.get()) reading.set(false);
  }

  // Telling

  private notify(text: string): void {
    // A new notice gets its full time: after notices at 0 and 3000, the second goes at 8000, not
    // at 5000.
    clearTimeout(this.noticeTimer);
    this.notice = text;
    this.noticeTimer = window.setTimeout(() => {
      this.notice = null;
      this.refresh();
    }, NOTICE_MS);
    this.refresh();
  }

  private tellCapacity(isFull: boolean): void {
    const text = messageFor("capacity");
    // Returns when there is nothing to change: the warning already stands, or it isn't due and
    // what stands there is another message or none, which must not be wiped.
    if (isFull === (this.message === text)) return;
    // What else there is to say weighs more.
    if (isFull && this.message !== null) return;
    this.message = isFull ? text : null;
    this.refresh();
  }

  /**
   * The bar knows the fields only through this call, so a change of mode, state or message must be
   * followed by it. The toolbar and the bookmarks follow with the next frame.
   */
  private refresh(): void {
    if (this.isDestroyed) return;
    const { mode, state, sheet, options, element } = this;
    const suspended = isSuspended(state);
    // Suspended outweighs a gesture, and a gesture outweighs the mode.
    element.dataset["inkState"] = suspended ? "suspended" : state?.gesture ? "gesture" : mode;
    this.controls.update({
      mode,
      editable: options.editable === true,
      hasSheet: sheet !== null,
      isSuspended: suspended,
      isReading: options.reading?.get() === true,
      hasBookmarks: sheet?.bookmarks !== undefined,
      status: statusLine({
        mode,
        session: state,
        message: this.message,
        notice: this.notice,
        hasReadingFlag: options.reading !== undefined,
        canWriteInk: options.vault.canWriteInk,
      }),
      canKeep: state?.status === "conflict" && state.choices.includes("keep"),
      canDiscard: state?.status === "conflict" && state.choices.includes("discard"),
      canRetry: state?.status === "read-only" || this.message !== null,
      canLookBack: options.openHistory !== undefined && isLost(state ? state.reason : this.absence),
      hasMenu: options.openMenu !== undefined || (mode === "editing" && this.tools.hasOverflow()),
    });
    this.tools.updateSoon();
    this.view.schedule();
    this.report();
  }

  private openMenu(anchor: HTMLElement): void {
    // What the toolbar has no room for goes into the menu, the owner's own if it has one.
    const entries = this.tools.overflowItems();
    if (this.options.openMenu) this.options.openMenu(anchor, entries);
    else openMenu({ anchor, label: "More", entries, align: "end" });
  }

  private report(): void {
    const { mode, state, sheet } = this;
    this.reportedRows = this.rowCount();
    this.options.onState?.({ mode, session: state, sheet, rowCount: this.reportedRows });
  }

  private rowCount(): number | null {
    const layout = this.view.layouts.layoutOf(this.sheet);
    return layout && inkPaperRows(layout, this.sheet!.page);
  }

  private placeControls(place: DrawnPlace | null): void {
    // The selection bar also gives way while a message stands above the page.
    const canShow = this.mode === "editing" && !isSuspended(this.state) && this.message === null;
    this.tools.place(place, canShow);
    // How many rows there are is only known once they are laid out.
    if (this.rowCount() !== this.reportedRows) this.report();
  }
}

function isLost(absence: string | null): boolean {
  // Only these two reasons offer earlier versions; another one, or null, offers none.
  return absence === "missing" || absence === "corrupt";
}

/*
 * Runs the page of one drawing: toolbar, notice and the host in which the drawing component is
 * mounted. The constructor builds the frame at once, and load() then fetches scene and component
 * and mounts the canvas, which reports back through onReady and onChange. Changes go to the
 * session, which writes them and answers with a status that tell() shows. Until the canvas is
 * there, whatever needs it does nothing or refuses. Whatever has to be undone is gathered in one
 * list, which close() runs backwards while the session finishes its last write.
 */
import { assetOpenRoute } from "../../shared/asset-viewer-registry/built-in";
import { messageOf } from "../../shared/error-message";
import { nextTurn } from "../../shared/fs/next-turn";
import { openExternalLink } from "../../ui/editor/kit/external-links";
import { createHoverWikilinkCallback } from "../../ui/editor/kit/interactions/link-hover";
import { createNoteRename } from "../../ui/editor/pane/vault-pane-data";
import { createVaultCardData, findOnBoard } from "../../ui/item-card/vault-card-data";
import { openVaultCardMenu } from "../../ui/item-card/vault-card-menu";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createEmptyState, createIconButton } from "../../ui/kit/controls";
import { claimFocus } from "../../ui/kit/focus";
import type { MenuEntry } from "../../ui/kit/menu";
import { leaveNewNoteClosed } from "../../ui/kit/new-note-focus";
import { showToast } from "../../ui/kit/toast";
import { normalizeLinkAddress } from "../../ui/note/links/link-addresses";
import { openBoardVersions } from "../../ui/note-actions/earlier-versions";
import { offersNewNotes } from "../../ui/note-actions/may-write";
import { pluginNoteActionEntries } from "../../ui/note-actions/plugin-note-actions";
import { revealFileInFilePanel } from "../../ui/note-actions/window-panel";
import { KeptWork } from "../../ui/note-session/left-work";
import { followOpenDocument, ownReferences } from "../../ui/note-session/open-documents";
import { readDrawingCardElement } from "../../ui/records/drawing/card-elements";
import type { DrawingScene } from "../../ui/records/drawing/scene";
import type { ItemTarget } from "../../ui/records/item-card/targets";
import { hasVaultDragPayload, readVaultDragItems } from "../../ui/records/navigation/vault-drag";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { shellActions } from "../../ui/records/workspace/shell-actions";
import { openFromPage } from "../../ui/shell/page-host";
import { formatCombo } from "../../ui/shell/shortcuts/combos";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { awaitsFolders } from "../../ui/vault/data-layer/workspace/workspace-context";
import { loadDrawingComponent } from "../../ui/vault/drawing/component";
import { isWithheld } from "../../ui/vault/index/withheld";
import type { DrawingCanvas } from "./drawing-canvas";
import { type DrawingFile, DrawingSession, type DrawingStatus } from "./drawing-session";
import { droppedTargets } from "./dropped-targets";
import { NotePlacing, type Point } from "./note-placing";
import { addCards, changeCard, drawingViewportCenter, moveCardTargets } from "./scene-editing";
import { openSceneFile } from "./scene-file";
import { installDrawingTexts } from "./text-metrics";
import { DrawingTitleInput } from "./title-input";

/** So long the component may take to end a text. */
const LEAVING_MS = 500;

export interface DrawingEditorPorts {
  readonly data: VaultDataLayer;
  readonly ctx: PageContext;
  readonly noteId: string;
  /** There is no such drawing any more. */
  onGone(): void;
}

/** One drawing, open to be drawn on. */
export class DrawingEditor {
  readonly element: HTMLElement;
  private readonly canvasHost = buildElement("div", { class: "drawing-canvas" });
  private readonly status = buildElement("span", { class: "drawing-toolbar__status", role: "status" });
  private readonly notice = buildElement("div", {
    class: "drawing-notice kit-notice kit-notice--warning",
    hidden: true,
  });
  private readonly title: DrawingTitleInput;
  private readonly file: DrawingFile;
  private readonly session: DrawingSession;
  private readonly placing: NotePlacing;
  /**
   * The type is inferred from the assignment in the constructor.
   */
  private readonly cards;
  /**
   * What close() has to undo. The constructor fills it first, and load() adds to it once a canvas
   * is mounted.
   */
  private readonly endings: (() => void)[] = [];
  /**
   * Null until the component reports that it is ready, so each use has to allow for that.
   */
  private canvas: DrawingCanvas | null = null;
  /**
   * False from the first step of close() on. Work that was waiting asks it before it touches the
   * page.
   */
  private isOpen = true;
  /** Takes back the message that the closed drawing isn't saved. */
  private dropFailure: (() => void) | null = null;
  /**
   * The name that the page was last told, so that a file change that leaves the name alone tells
   * it nothing.
   */
  private toldName: string;
  /** Ends the watch over a file that can't be read. */
  private stopWaiting = () => {};
  /**
   * Answers whether a focus that was asked for too early may still be given. Without such a
   * request it says no.
   */
  private mayFocus: () => boolean = () => false;

  constructor(private readonly ports: DrawingEditorPorts) {
    const { data, ctx, noteId } = ports;
    const rename = createNoteRename(data);
    this.toldName = this.name;
    this.title = new DrawingTitleInput(this.name, {
      onPreview: (title) => ctx.setTitle(title),
      leave: () => this.focus(),
      rename: async (title) => {
        try {
          // The name is read again after the rename, as the data may hold another one than was
          // typed. A failure is shown here and also thrown on, so that the title input learns of
          // it.
          await rename(noteId, title);
          return this.name;
        } catch (error) {
          showToast({ message: messageOf(error) });
          throw error;
        }
      },
    });
    this.file = openSceneFile(data, noteId);
    this.session = new DrawingSession({
      file: this.file,
      work: new KeptWork(noteId),
      onStatus: (status, message) => this.tell(status, message),
    });
    this.cards = createVaultCardData(data, noteId);
    // The button can name itself in its own handler, because that runs only at a press, when the
    // constant has long been set.
    const menu = createIconButton({ label: "Drawing menu", icon: "more", onClick: () => this.openMenu(menu) });
    this.element = buildElement(
      "div",
      { class: "drawing-editor" },
      buildElement("header", { class: "drawing-toolbar" }, this.title.element, this.status, menu),
      this.notice,
      this.canvasHost,
    );
    this.placing = new NotePlacing({
      editor: this.canvasHost,
      findCentre: () => drawingViewportCenter(this.canvasHost, this.canvas),
      place: (point) => this.createNote(point),
    });
    // The first ending is wrapped in a function because load() replaces stopWaiting: handing over
    // the field itself would keep the empty one from the start.
    this.endings.push(
      () => this.stopWaiting(),
      () => this.placing.dispose(),
      () => this.cards.destroy(),
      data.onFileChange(noteId, () => this.followNote()),
      this.takeDrops(),
      this.leaveKeysToTheWindow(),
      this.letTextsBeLeft(),
    );
    // Nobody waits for this. Failures of loading are caught inside and shown on the page.
    void this.load();
  }

  /**
   * Before the component is ready there is nothing to focus, so a claim is kept instead, and
   * onReady asks it whether the focus is still wanted.
   */
  focus(): void {
    // The component comes later than the page.
    if (!this.canvas) this.mayFocus = claimFocus();
    this.canvasHost.querySelector<HTMLElement>(".excalidraw-container, .excalidraw")?.focus({ preventScroll: true });
  }

  /** The last stroke is written after the drawing has gone from the screen. */
  close(): void {
    // This comes first, so that a failure of the last write goes to a toast and not to a status
    // line that is about to be removed.
    this.isOpen = false;
    if (this.canvas) {
      const { api, surface } = this.canvas;
      // The surface is asked directly, as the component may not yet have reported its latest
      // stroke. This has to happen while the canvas is still mounted.
      const drawn = surface.hasChanged(api.getSceneElementsIncludingDeleted(), api.getAppState(), api.getFiles());
      if (drawn) this.session.changed();
    }
    // The endings below take back the registration that load() made. This one keeps the document's
    // flush within reach until the session has closed, whether that succeeds or fails.
    const release = followOpenDocument(() => this.session.flush());
    void this.session.close().finally(() => {
      release();
      this.dropFailure?.();
    });
    // Backwards, so that what was added last ends first: the canvas is unmounted before the card
    // data that its cards read is destroyed.
    for (const end of this.endings.reverse()) end();
    this.element.remove();
  }

  private get name(): string {
    // An empty title counts as none, just like a file that the data doesn't know.
    return this.ports.data.getFile(this.ports.noteId)?.title || "Untitled Drawing";
  }

  /**
   * Also runs for a new try: from the button, after a change of the file, or once the folders have
   * come. Each run clears the host and begins anew.
   */
  private async load(): Promise<void> {
    const { data, noteId } = this.ports;
    // Ends the watch of the try before, which would otherwise start another load beside this one.
    this.stopWaiting();
    this.tell("Loading", "");
    this.canvasHost.replaceChildren();
    try {
      // The index of a start may be older than a drawing that was made just before the last end.
      if (!data.getFile(noteId)) await data.ensureMetaById(noteId);
      // Both are fetched side by side, and if either fails, the whole try ends in the catch below.
      const [scene, component] = await Promise.all([this.session.load(), loadDrawingComponent()]);
      const { mountDrawingCanvas } = await import("./drawing-canvas");
      // Each of these takes a moment, and together they would hold up the window.
      await nextTurn();
      installDrawingTexts(component);
      await nextTurn();
      // The editor may have been closed during any of the waits above. Its endings have run by
      // then, so a canvas mounted now would never be taken down.
      if (!this.isOpen) return;
      // Bound because it is called later without its object. A page context that has no such
      // method leaves it undefined.
      const openHoverFloat = this.ports.ctx.openHoverFloat?.bind(this.ports.ctx);
      const isReadOnly = !offersNewNotes(data);
      const mounted = mountDrawingCanvas(this.canvasHost, scene, {
        placeShortcut: formatCombo("Alt+N"),
        isReadOnly,
        cards: {
          isReadOnly,
          data: this.cards,
          onHoverLink: createHoverWikilinkCallback(openHoverFloat, () => this.ports.ctx.scheduleTopHoverDismiss?.()),
          open: (target) => void this.openItem(target),
          change: (elementId, changes) => this.canvas && changeCard(this.canvas, elementId, changes),
          openSettings: (elementId, card, trigger) =>
            void openVaultCardMenu(data, card, trigger, (changes) => {
              // The menu may outlive the canvas it was opened on, or come before it, so the field
              // is read when a change arrives.
              if (this.canvas) changeCard(this.canvas, elementId, changes);
            }),
        },
        onReady: (canvas) => {
          // Set here and not from the result of the mounting, since the component hands over its
          // interface in its own time. From now on the session can take the scene from the
          // surface.
          this.canvas = canvas;
          this.session.attach(canvas.surface);
          // The focus waits for the next frame, to let the component finish what it is doing when
          // it reports.
          if (this.mayFocus()) requestAnimationFrame(() => this.focus());
        },
        onChange: () => this.session.changed(),
        openLink: (link) => void openExternalLink(normalizeLinkAddress(link) ?? link),
        placeNote: () => this.placing.start(),
      });
      this.endings.push(
        () => mounted.destroy(),
        followOpenDocument(
          () => this.session.flush(),
          () => this.session.isSaved,
        ),
        // Also for cards that only undo can bring back.
        data.onFilePathMoves((moves) => {
          // The moves are only noted here. The canvas applies them to its cards when it next
          // reports a change.
          for (const { from, to } of moves) this.canvas?.moves.add(from, to);
        }),
        ownReferences(data, noteId, "drawing", {
          // Tells the state that read() belongs to. Rewriting goes through the live canvas and not
          // through the file, so that strokes which aren't written yet stay in.
          revision: () => this.session.revision,
          read: () => referencesOf(this.session.take()),
          rewrite: async (edits) => {
            // Without a canvas there are no cards to move, and returning quietly would make the
            // repair look done.
            if (!this.canvas) throw new Error("Drawing is busy; retry reference repair after saving");
            // Only a card that really moved counts as a change, but the flush is awaited either
            // way, so the caller goes on only after it.
            if (moveCardTargets(this.canvas, edits)) this.session.changed();
            await this.session.flush();
          },
        }),
      );
      this.tell("Loaded", "");
    } catch (error) {
      // A closed editor has no page on which to show the failure.
      if (!this.isOpen) return;
      this.tell("Error", "");
      const isMissing = /note not found/i.test(messageOf(error));
      // While folders are still awaited, a missing note may only be late. So the editor waits for
      // the vault to change instead of reporting the drawing as gone.
      if (isMissing && awaitsFolders(data.workspacePolicy)) {
        this.stopWaiting = data.onVaultChange(() => {
          if (awaitsFolders(data.workspacePolicy)) return;
          // If the note is still missing now that the folders are there, this calls onGone, which
          // may close the editor. That is why isOpen is asked before loading again.
          this.followNote();
          if (this.isOpen) void this.load();
        });
      } else if (isMissing) this.ports.onGone();
      else {
        this.showFailure(messageOf(error));
        // Somebody may mend the file.
        this.stopWaiting = this.file.watch(() => void this.load());
      }
    }
  }

  /**
   * Takes the place of the canvas in the host. The next load() clears it away again.
   */
  private showFailure(reason: string): void {
    const retry = createButton({ label: "Try again", onClick: () => void this.load() });
    const versions = createButton({ label: "History…", onClick: () => void this.openVersions(versions) });
    this.canvasHost.replaceChildren(
      createEmptyState({
        icon: "drawing",
        title: "This drawing can't be shown",
        text: reason,
        actions: [retry, versions],
      }),
    );
  }

  private openVersions(anchor: Element): Promise<void> {
    const { data, noteId } = this.ports;
    return openBoardVersions({ noteId, kind: "drawing", data, flush: () => this.session.flush() }, anchor);
  }

  /**
   * Shows a status in the toolbar, and a notice below it if there is a message: "Loaded" with an
   * empty message hides the notice, "Save failed" adds a button to it. After closing, only "Save
   * failed" still gets through, as a toast.
   */
  private tell(status: DrawingStatus, message: string): void {
    if (!this.isOpen) {
      // Once for all the tries that follow.
      if (status === "Save failed") {
        this.dropFailure ??= showToast({
          message: `“${this.name}” could not be saved yet. It is tried again until it works. ${message}`,
          duration: 0,
        });
      }
      return;
    }
    this.status.textContent = status;
    this.status.dataset["status"] = status;
    this.notice.hidden = message === "";
    // The old text stays in the hidden notice until the next message replaces it.
    if (message === "") return;
    const isUnsaved = status === "Save failed";
    this.notice.replaceChildren(
      buildElement("span", {
        text: isUnsaved ? `The drawing could not be saved yet, and is tried again by itself. ${message}` : message,
      }),
    );
    if (!isUnsaved) return;
    // The rejection is dropped to keep it from turning up as an unhandled one. What there is to
    // show comes through onStatus.
    const retry = () => void this.session.flush().catch(() => {});
    this.notice.append(createButton({ label: "Try now", small: true, onClick: retry }));
  }

  /**
   * Runs when the file of this drawing changes, and reports a note that is no longer there.
   */
  private followNote(): void {
    const { data, noteId, ctx, onGone } = this.ports;
    if (!data.getFile(noteId)) {
      onGone();
      return;
    }
    const { name } = this;
    this.title.follow(name);
    // While somebody is in the title input, the page isn't told. The told name stays as it was, so
    // the first file change after that still finds a difference and passes the name on.
    if (name === this.toldName || document.activeElement === this.title.element) return;
    this.toldName = name;
    ctx.setTitle(name);
    ctx.setContext({ docId: noteId, docType: "drawing", selectedText: "" });
  }

  private async openItem(target: ItemTarget): Promise<void> {
    const { data, noteId, ctx } = this.ports;
    const item = await findOnBoard(data, noteId, target);
    // Targets that are found as neither a note nor a file open nothing.
    if (item.kind === "meta" || item.kind === "asset") openFromPage(ctx, item, { newPane: true });
  }

  // Notes and files in the drawing

  private createNote(point: Point): void {
    // The page's own dialog comes first, then the shell's. If there is neither, nothing happens. A
    // note made from a withheld drawing starts out private.
    (this.ports.ctx.openNewFileDialog ?? shellActions.newNoteFromShell)?.({
      defaultType: "note",
      isPrivate: isWithheld(this.ports.data.getFile(this.ports.noteId) ?? {}),
      onCreated: ({ id }) => {
        leaveNewNoteClosed();
        this.add([{ kind: "meta", id }], point);
      },
    });
  }

  private add(targets: readonly ItemTarget[], point: Point): void {
    // New notes and drops arrive after a wait, in which the editor may have been closed.
    if (!this.isOpen || !this.canvas || targets.length === 0) return;
    const { data, noteId } = this.ports;
    // Cards of files hold the path as this drawing refers to it, so it is converted before it is
    // stored. Notes go by their id and stay as they are.
    const named = targets.map((target) =>
      target.kind === "asset" ? { ...target, path: data.pathOnBoard(noteId, target.path) } : target,
    );
    addCards(this.canvas, named, point, (target) => this.isPicture(target));
    this.focus();
  }

  /** Whether an item is there to be seen: of such ones a summary would say nothing. */
  private isPicture(target: ItemTarget): boolean {
    // A file without a route gives an empty string, which is in the list of neither kind and so
    // counts as no picture.
    if (target.kind === "asset") return ["image", "pdf"].includes(assetOpenRoute(target.path) ?? "");
    return target.kind === "meta" && ["drawing", "ink"].includes(this.ports.data.getFile(target.id)?.type ?? "");
  }

  /** Takes notes and files that are dropped, before the component looks for a picture in them. */
  private takeDrops(): () => void {
    // One signal takes all three listeners away at once.
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    const take = (event: DragEvent) => {
      // Other drags go on to the component untouched.
      if (!hasVaultDragPayload(event.dataTransfer)) return;
      // Also needed for dragenter and dragover: a browser allows a drop only where these were
      // prevented.
      event.preventDefault();
      event.stopPropagation();
      if (event.type !== "drop") return;
      // Position and items are read at once, since the browser empties the drag data when the
      // event is over.
      const point = { x: event.clientX, y: event.clientY };
      droppedTargets(this.ports.data, readVaultDragItems(event.dataTransfer)).then(
        ({ targets, problem }) => {
          // A problem with some items doesn't hold back the others: the message is shown, and the
          // targets that were found are added.
          if (problem) showToast({ message: problem });
          this.add(targets, point);
        },
        (error: unknown) => showToast({ message: `This could not be added. ${messageOf(error)}` }),
      );
    };
    for (const type of ["dragenter", "dragover", "drop"] as const)
      this.canvasHost.addEventListener(type, take, options);
    return () => listening.abort();
  }

  /** The component keeps every key with Ctrl that it knows, and one couldn't get away from a drawing. */
  private leaveKeysToTheWindow(): () => void {
    const listening = new AbortController();
    // Offers a key with a modifier to the window first, but only while nothing is selected and
    // nobody is typing. If the window doesn't take it, the component still gets it.
    const pass = (event: KeyboardEvent) => {
      const hasModifier = event.ctrlKey || event.metaKey || event.altKey;
      // The values are looked at and not just the ids, as an id may be listed without being
      // selected.
      const selected = Object.values(this.canvas?.api.getAppState().selectedElementIds ?? {}).includes(true);
      const isTyping = event.target instanceof Element && event.target.closest("input, textarea, [contenteditable]");
      if (!hasModifier || selected || isTyping) return;
      shellActions.handleGlobalKeydown?.(event);
      if (event.defaultPrevented) event.stopPropagation();
    };
    this.canvasHost.addEventListener("keydown", pass, { capture: true, signal: listening.signal });
    return () => listening.abort();
  }

  /** Whoever ends a text by a press elsewhere goes on there. The component would take the keys back to itself. */
  private letTextsBeLeft(): () => void {
    const listening = new AbortController();
    // Only a text field that loses the focus to an element outside the canvas matters. A move
    // within the canvas is the component's own affair.
    const leave = ({ target, relatedTarget: next }: FocusEvent) => {
      if (!(target instanceof HTMLTextAreaElement && next instanceof HTMLElement)) return;
      if (this.canvasHost.contains(next)) return;
      const goThere = () => next.focus({ preventScroll: true });
      // Waits until the handlers of this blur have run, and moves the focus only if it has ended
      // up in the canvas again.
      setTimeout(() => this.canvasHost.contains(document.activeElement) && goThere());
      // On a busy computer, the component ends the text only a moment later.
      const pressed = new AbortController();
      // The watch ends with whichever comes first: the editor closes, somebody presses anywhere,
      // or 500 ms have passed.
      const signal = AbortSignal.any([listening.signal, pressed.signal, AbortSignal.timeout(LEAVING_MS)]);
      const options = { capture: true, signal };
      // On a focus event, relatedTarget is the element that lost it. So only a focus taken from
      // the very element that was pressed is given back.
      this.canvasHost.addEventListener("focus", ({ relatedTarget }) => relatedTarget === next && goThere(), options);
      // A new press is a new wish: somebody who presses on the canvas now must be able to stay
      // there.
      addEventListener("pointerdown", () => pressed.abort(), options);
    };
    // Blur doesn't bubble, so the host sees that of a text inside it only in the capture phase.
    this.canvasHost.addEventListener("blur", leave, { capture: true, signal: listening.signal });
    return () => listening.abort();
  }

  private openMenu(button: HTMLElement): void {
    const { ctx, noteId, onGone } = this.ports;
    const { left, bottom } = button.getBoundingClientRect();
    const items: MenuEntry[] = [
      { label: "History…", icon: "history", onSelect: () => void this.openVersions(button) },
      { label: "Show in file browser", onSelect: () => void revealFileInFilePanel(noteId) },
      ...pluginNoteActionEntries(noteId, "editor", ctx),
    ];
    const detail = { kind: "meta", id: noteId, x: left, y: bottom + 4, items, onDeleted: onGone };
    // The menu itself is opened by whoever listens for this event. It gets its place, 4 pixels
    // below the button, and the entries that belong to an open drawing.
    window.dispatchEvent(new CustomEvent("quimbel:file-contextmenu", { cancelable: true, detail }));
  }
}

/** All in a drawing that can refer to something. Its strokes and pictures may be as large as a film. */
function referencesOf(scene: DrawingScene): string {
  // Of 300 strokes and 2 cards, only the 2 cards are written out. The other members of the scene
  // stay.
  return JSON.stringify({ ...scene, elements: scene.elements.filter(readDrawingCardElement), files: {} });
}

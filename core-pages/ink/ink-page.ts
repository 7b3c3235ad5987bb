/*
 * Fills a workspace page with one handwritten note or with the list of them, and swaps the two as
 * navigation requests and changes of the vault's index arrive. Requests pass through receive to
 * open, which shows the note, waits for one not known yet, sends other types to the notes page, or
 * falls back to the list. The shown note and the awaited id exclude each other: open closes the
 * view before it waits, and mounts one only after the wait is cleared. The dialog about unsaved
 * ink calls back into the same paths, so those check first whether the page is already destroyed.
 */
import { messageOf } from "../../shared/error-message";
import { compareNames } from "../../shared/name-order";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createEmptyState } from "../../ui/kit/controls";
import { showToast } from "../../ui/kit/toast";
import { offersNewNotes } from "../../ui/note-actions/may-write";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { awaitsFolders } from "../../ui/vault/data-layer/workspace/workspace-context";
import { InkNoteView } from "./ink-note-view";
import { PendingInk } from "./pending-ink";

/**
 * Bounds the rows that are built, not the notes that are counted: with 250 notes the list has 200
 * rows and the hint below it says "The first 200 of 250".
 */
const MOST_LISTED = 200;

interface OpenOptions {
  readonly pushesNav?: boolean;
  readonly linkId?: string | undefined;
  readonly bookmarkId?: string | undefined;
}

/** The list of handwritten notes, or one of them. */
export class InkPage implements Required<PageInstance> {
  private readonly root = buildElement("div", { class: "ink-page" });
  /**
   * What ends the two subscriptions; destroy runs them before it closes the note, so neither can
   * reopen anything afterwards.
   */
  private readonly endings: (() => void)[];
  private readonly pending: PendingInk;
  /**
   * Null while the list stands there, and also while the page is blank because it waits for a
   * note.
   */
  private note: InkNoteView | null = null;
  /** What is to be shown once it is known: the notes of a folder of others, or those since the last start. */
  private awaited: string | null = null;
  /**
   * True once the first look at the vault has ended, even if it failed. Until then an unknown id
   * is waited for and not reported as missing.
   */
  private hasLooked = false;
  private isDestroyed = false;

  constructor(
    container: HTMLElement,
    private readonly ctx: PageContext,
    private readonly data: VaultDataLayer,
  ) {
    container.replaceChildren(this.root);
    // Must exist before the first request is handled, since both the note view and the list's
    // recovery button use it.
    this.pending = new PendingInk({
      data,
      onOpenNote: (noteId) => this.reopen(noteId, true),
      onDiscarded: (noteId) => {
        if (this.note?.noteId === noteId) this.reopen(noteId, false);
      },
      onClosed: () => {
        // Building the list again is what brings the count on its recovery button up to date.
        if (!this.note && !this.isDestroyed) this.showList();
      },
    });
    this.endings = [
      ctx.onNavigate((params) => this.receive(params)),
      data.subscribeWithHints({ types: ["ink"] }, () => this.followIndex()),
    ];
    // If a note was named, open has already dealt with the page, so the list is built here only
    // when none was.
    if (!this.receive(ctx.initialParams ?? {})) this.showList();
  }

  focus(): void {
    if (this.note) this.note.focus();
    else this.root.querySelector("button")?.focus();
  }

  destroy(): void {
    this.isDestroyed = true;
    for (const end of this.endings) end();
    this.closeNote();
    this.root.remove();
  }

  /** Tells whether the request named a note. */
  private receive(params: PageParams): boolean {
    // Empty strings and values of other types count as absent, so an inkId of "" with a noteId of
    // "a" opens "a".
    const [inkId, noteId, linkId, bookmarkId] = [params.inkId, params.noteId, params.linkId, params.bookmarkId].map(
      (value) => (typeof value === "string" && value !== "" ? value : undefined),
    );
    const id = inkId ?? noteId;
    if (id) this.open(id, { linkId, bookmarkId });
    else if (this.note) this.showList();
    return id !== undefined;
  }

  /**
   * Without pushesNav the navigation history is left alone. The list and the dialog's link to a
   * note set it; requests that come from navigation itself don't.
   */
  private open(id: string, { pushesNav, linkId, bookmarkId }: OpenOptions = {}): void {
    if (this.isDestroyed) return;
    const { ctx, data } = this;
    const meta = data.getFile(id);
    // A page that was begun just before the application ended is found by the first look at the vault.
    const mayBeNew = !this.hasLooked;
    // A known id clears any earlier wait. An unknown one is awaited before the first look has
    // ended, and afterwards only while the workspace still awaits folders; otherwise it is
    // reported as gone.
    this.awaited = !meta && (mayBeNew || awaitsFolders(data.workspacePolicy)) ? id : null;
    if (this.awaited !== null) {
      this.closeNote();
      this.root.replaceChildren();
      if (mayBeNew) void this.lookFor(id, { linkId, bookmarkId });
      return;
    }
    if (!meta) {
      showToast({ message: "That ink note is no longer available." });
      this.showList();
      return;
    }
    // A request may carry the id of any note, so other types are passed on to the page for them.
    if (meta.type !== "ink") {
      ctx.navigate("notes", { noteId: id });
      return;
    }
    // A note that is shown already keeps its view, and only the reveal calls below apply to it.
    // When show fails it has put the list back itself, so nothing further may be done for this id.
    if (this.note?.noteId !== id && !this.show(id, meta.title)) return;
    if (pushesNav) ctx.pushNav?.({ inkId: id });
    if (linkId) this.note?.surface?.reveal(linkId);
    if (bookmarkId) this.note?.surface?.revealBookmark(bookmarkId);
  }

  private async lookFor(id: string, options: OpenOptions): Promise<void> {
    // A failed look counts as a finished one. Otherwise the page would stay blank with no word
    // about the missing note.
    await this.data.reconcileStartupSources().catch(() => {});
    this.hasLooked = true;
    // Meanwhile another request or an index change may have ended this wait; opening the old id
    // then would push aside what is shown now.
    if (this.awaited === id) this.open(id, options);
  }

  private show(noteId: string, title: string): boolean {
    const { ctx, data } = this;
    this.closeNote();
    ctx.setTitle(title || "Untitled");
    ctx.setContext({ docId: noteId, docType: "ink", selectedText: "" });
    const note = new InkNoteView({ noteId, ctx, data, pending: this.pending });
    this.root.replaceChildren(note.element);
    try {
      note.mount();
    } catch (error) {
      note.destroy();
      showToast({ message: `Ink could not be opened: ${messageOf(error)}` });
      this.showList();
      return false;
    }
    // Set only after mounting has worked. The failure path destroys the new view itself, and the
    // closeNote within showList must not find it a second time.
    this.note = note;
    return true;
  }

  /** With a surface that reads anew what a dialog has changed. */
  private reopen(noteId: string, pushesNav: boolean): void {
    if (this.isDestroyed) return;
    // Without this, open would see that the id is already shown and keep the old view.
    if (this.note?.noteId === noteId) this.closeNote();
    this.open(noteId, { pushesNav });
  }

  private closeNote(): void {
    this.note?.destroy();
    this.note = null;
  }

  /**
   * Runs on each hinted change of ink notes: it retries an awaited note, rebuilds the list, or
   * takes over a changed title. If the shown note is gone, the page closes itself where its
   * context allows that, and shows the list where it doesn't.
   */
  private followIndex(): void {
    if (this.awaited !== null) {
      this.open(this.awaited);
      return;
    }
    if (!this.note) {
      this.showList();
      return;
    }
    const { ctx, data } = this;
    const meta = data.getFile(this.note.noteId);
    if (meta) ctx.setTitle(meta.title || "Untitled");
    else if (ctx.closeSelf) ctx.closeSelf();
    else this.showList();
  }

  private showList(): void {
    this.closeNote();
    const { ctx, data } = this;
    const all = data.listFilesOfType("ink");
    // Sorted before the cut, so the rows are the first by name; the copy keeps the sort from
    // reordering the data layer's own array.
    const notes = [...all].sort((a, b) => compareNames(a.title, b.title)).slice(0, MOST_LISTED);
    const create = createButton({
      label: "New ink note",
      kind: "primary",
      onClick: () => ctx.openNewFileDialog?.({ defaultType: "ink", showInsertLinkOption: false }),
    });
    create.classList.add("ink-page-primary");
    const mayMake = offersNewNotes(data);
    const empty = createEmptyState({
      icon: "ink",
      title: "No ink note selected",
      ...(mayMake && {
        text: notes.length > 0 ? "Choose one, or begin a new one." : "Write by hand, with a pen or the mouse.",
      }),
      actions: [mayMake && create, this.buildRecoveryButton()],
    });
    const rows = notes.map(({ id, title, subdir }) =>
      buildElement(
        "button",
        { type: "button", class: "kit-row", onClick: () => this.openFromList(id) },
        buildElement("span", { class: "kit-row-label", text: title || "Untitled" }),
        buildElement("span", { class: "kit-row-note", text: data.shownPlaceOf(id, subdir) || "Vault root" }),
      ),
    );
    ctx.setTitle("Ink");
    ctx.setContext({ docId: null });
    const list = buildElement("div", { class: "kit-list" }, rows);
    const rest =
      all.length > notes.length &&
      buildElement("p", {
        class: "kit-field-hint",
        text: `The first ${notes.length} of ${all.length.toLocaleString()} ink notes. Quick Open finds the others.`,
      });
    this.root.replaceChildren(buildElement("div", { class: "kit-start" }, empty, list, rest));
  }

  /** Shows itself once there is something to recover. */
  private buildRecoveryButton(): HTMLElement {
    const button = buildElement("button", {
      type: "button",
      class: "kit-button kit-button--secondary ink-page-recovery",
      hidden: true,
      onClick: () => void this.pending.openDialog(),
    });
    void this.pending.countLater().then((count) => {
      // A newer list may have replaced this button while the count was on its way. The list that
      // owns it is attached before any answer can arrive, because promise callbacks run only after
      // the current code.
      if (count === 0 || !button.isConnected) return;
      button.textContent = `Unsaved ink waiting on this device (${count})`;
      button.hidden = false;
    });
    return button;
  }

  private openFromList(id: string): void {
    this.open(id, { pushesNav: true });
    this.focus();
  }
}

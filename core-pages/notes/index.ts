import { nextTurn } from "../../shared/fs/next-turn";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createEmptyState } from "../../ui/kit/controls";
import { offersNewNotes } from "../../ui/note-actions/may-write";
import { isNoteLockChanging, subscribeNoteLockNotices } from "../../ui/note-session/lock-notices";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { NewFileDialogOptions, PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { shellActions } from "../../ui/records/workspace/shell-actions";
import { getLockerBiometricUnlock } from "../../ui/shell/locked-notes/biometric-unlock";
import { mountLockedNoteView } from "../../ui/shell/locked-notes/locked-note-view";
import { offerVault } from "../../ui/shell/vault-page";
import { whenVaultOpens } from "../../ui/shell/workspace-vault";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { subscribeWorkspaceContext } from "../../ui/vault/data-layer/workspace-scope";
import { newKeysOf } from "../../ui/vault/index/file-changes";
import { type OpenNote, type OpenNotePorts, openNote } from "./open-note";
import "./notes.css";

/** One note at a time, with everything that belongs to it. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  const page = new NotesPage(container, ctx);
  return { focus: () => page.focus(), destroy: () => page.destroy() };
}

class NotesPage {
  private data: VaultDataLayer | null = null;
  private noteId: string | null;
  /** What is asked of a note that isn't there yet. */
  private waiting: PageParams | undefined;
  private note: OpenNote | null = null;
  /** Whoever reads on in another note has the side panel as it was. */
  private sideTab: OpenNotePorts["sideTab"] = null;
  private gate: ReturnType<typeof mountLockedNoteView> | null = null;
  private readonly endings: (() => void)[] = [];

  constructor(
    private readonly container: HTMLElement,
    private readonly ctx: PageContext,
  ) {
    const { initialParams } = ctx;
    this.noteId = noteIdOf(initialParams);
    this.waiting = initialParams;
    offerVault(container, "Notes");
    ctx.setNavSnapshotProvider?.(() => {
      const lineNumber = this.note?.getTopLine() ?? null;
      if (!this.note || lineNumber === null) return null;
      const caret = this.note.getCaret();
      return { noteId: this.note.noteId, lineNumber, ...(caret !== null && { caret }) };
    });
    const leaving = new AbortController();
    const leave = ({ relatedTarget }: FocusEvent) => {
      // On the way from one field to the next, none has the focus.
      if (!(relatedTarget instanceof Node && container.contains(relatedTarget))) queueMicrotask(this.followKey);
    };
    container.addEventListener("focusout", leave, { signal: leaving.signal });
    this.endings.push(
      () => leaving.abort(),
      ctx.onNavigate((params) => this.receive(params)),
      whenVaultOpens((data) => this.openVault(data)),
      subscribeNoteLockNotices(({ noteId, phase }) => {
        if (noteId !== this.noteId) return;
        if (phase === "changed") this.show();
        else this.closeNote();
      }),
    );
  }

  focus(): void {
    if (this.note) this.note.focus();
    else if (this.gate) this.gate.focus();
    else this.container.querySelector("button")?.focus();
  }

  destroy(): void {
    for (const end of this.endings) end();
    this.closeNote();
  }

  /** Follows a vault. The answer ends that. */
  private openVault(data: VaultDataLayer): () => void {
    this.data = data;
    this.show(this.waiting);
    // A link may lead to a note that the index is only about to meet, and another device may remove a note's lock.
    const hideLocked = () => {
      const isLocked = this.note && data.getFile(this.note.noteId)?.locked;
      if (isLocked && !data.getLockerStatus().isOpen) this.show();
    };
    let mayMake = offersNewNotes(data);
    const stops = [
      data.onVaultChange((event) => {
        // Another device may just have locked it.
        hideLocked();
        // One whose lock changes was closed for that, and is shown again right after.
        const isAwaited = this.noteId && !this.note && !isNoteLockChanging(this.noteId);
        const awaited = isAwaited ? data.getFile(this.noteId!) : null;
        if (awaited && !(this.gate && awaited.locked)) this.show(this.waiting);
        else if (awaited && this.gate?.followTitle()) this.ctx.setTitle(awaited.title || "Untitled");
        this.noteId = newKeysOf(event).get(this.noteId ?? "") ?? this.noteId;
        this.followKey();
      }),
      data.onLockerChange(hideLocked),
      // The owner of a shared folder may let somebody only read from now on, or also write.
      subscribeWorkspaceContext(() => {
        if (mayMake === offersNewNotes(data)) return;
        mayMake = !mayMake;
        if (!this.note && !this.gate) this.show(this.waiting);
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }

  /** A file without an id gets one with the first words that are typed. Who is writing isn't disturbed by that. */
  private readonly followKey = (): void => {
    const { note, noteId, container } = this;
    if (!note || note.noteId === noteId || container.contains(document.activeElement)) return;
    // What is being pressed there must still be there when the button is released.
    if (!container.matches(":active")) this.showAnew(note);
  };

  private receive(params: PageParams): void {
    const noteId = noteIdOf(params);
    const isShown = this.note !== null && (noteId === this.note.noteId || noteId === this.noteId);
    // The file goes by another key now. That leads nobody away from where they are writing.
    if (noteId && !isShown && this.note && this.data?.getFile(this.note.noteId)?.id === noteId) {
      this.noteId = noteId;
    } else if (noteId && !isShown) {
      this.noteId = noteId;
      this.show(params);
    } else this.note?.receive(params);
    if (params.newNote) this.newNote();
    if (params.insertLinkedNote) this.newNote({ defaultType: "note", showInsertLinkOption: true });
    if (params.insertLinkedTask) this.newNote({ defaultType: "task", showInsertLinkOption: true });
  }

  private newNote(options: NewFileDialogOptions = {}): void {
    (this.ctx.openNewFileDialog ?? shellActions.newNoteFromShell)?.(options);
  }

  /** Shows the page's note, or what to do while there is none. */
  private show(params?: PageParams): void {
    const { ctx, data, noteId } = this;
    this.closeNote();
    this.waiting = params;
    if (!data) return;
    const el = buildElement("div", { class: "editor-panel" });
    const layout = buildElement("div", { class: "notes-layout" }, el);
    this.container.replaceChildren(layout);
    const meta = noteId ? data.getFile(noteId) : null;
    if (!meta) {
      ctx.setTitle("Notes");
      ctx.setContext({ docId: null });
      const empty = this.createEmptyState();
      el.append(empty);
      if (noteId) void this.tellDeleted(data, noteId, empty);
      return;
    }
    this.waiting = undefined;
    ctx.setTitle(meta.title || "Untitled");
    ctx.setContext({ docId: meta.id, docType: "note", selectedText: "" });
    if (meta.locked && !data.getLockerStatus().isOpen) {
      this.waiting = params;
      this.showGate(el, data, meta.id);
      return;
    }
    this.note = openNote(meta.id, {
      layout,
      el,
      data,
      ctx,
      sideTab: this.sideTab,
      reopen: () => this.show(),
      // The folders of another key come right behind it.
      renew: () => void nextTurn().then(() => this.renew(data)),
      leave: () => {
        this.noteId = null;
        this.show();
      },
    });
    if (params) this.note.receive(params);
    if (meta.locked) void this.askForOtherPassword(el, data, meta.id);
  }

  private renew(data: VaultDataLayer): void {
    // Another vault brings notes of its own.
    if (this.note && this.data === data) this.showAnew(this.note);
  }

  /** Where it was. Whoever types elsewhere isn't taken from there. */
  private showAnew(note: OpenNote): void {
    const [lineNumber, caret] = [note.getTopLine(), note.getCaret()];
    const focus = this.container.contains(document.activeElement);
    this.show(lineNumber === null ? undefined : { lineNumber, ...(caret !== null && { caret }), focus });
  }

  /** Stands where the note would be until its password is entered. */
  private showGate(el: HTMLElement, data: VaultDataLayer, noteId: string, otherLocker?: string): void {
    const biometric = getLockerBiometricUnlock();
    this.gate = mountLockedNoteView({
      container: el,
      noteId,
      data,
      onUnlocked: () => {
        const hadFocus = el.contains(document.activeElement);
        this.show(this.waiting);
        // Whoever typed the password goes on in the note.
        if (hadFocus) this.note?.focus();
      },
      requestUnlock: biometric?.isEnabled() ? () => biometric.unlock() : undefined,
      ...(otherLocker !== undefined && { message: otherLocker, isOtherLocker: true }),
    });
  }

  /** Two devices may each have set a password before they knew of each other. */
  private async askForOtherPassword(el: HTMLElement, data: VaultDataLayer, noteId: string): Promise<void> {
    const { note } = this;
    const code: unknown = await data.readLockedNote(noteId).then(
      () => null,
      (error) => (error as { code?: unknown }).code,
    );
    if (code !== "wrong-locker" || this.note !== note) return;
    this.closeNote();
    el.replaceChildren();
    this.showGate(el, data, noteId, data.describeLockedNoteError(code) ?? undefined);
  }

  private closeNote(): void {
    this.gate?.destroy();
    this.gate = null;
    if (this.note) this.sideTab = this.note.getSideTab();
    this.note?.close();
    this.note = null;
  }

  /** Links, cards and tabs may still lead to a note that is in the trash. */
  private async tellDeleted(data: VaultDataLayer, noteId: string, empty: HTMLElement): Promise<void> {
    const title = await data.titleOfDeleted(noteId).catch(() => null);
    if (title === null || !empty.isConnected) return;
    empty.replaceWith(
      createEmptyState({
        icon: "delete",
        title: `“${title}” was deleted`,
        text: "It can be restored from Trash.",
        actions: [createButton({ label: "Open Trash", onClick: () => this.ctx.navigate?.("trash") })],
      }),
    );
  }

  private createEmptyState(): HTMLElement {
    const { ctx, data } = this;
    const create = createButton({ label: "+ New Note", kind: "primary", onClick: () => this.newNote() });
    create.classList.add("empty-new-btn");
    const speak = createButton({ label: "Voice note", onClick: () => ctx.startVoiceCapture?.() });
    speak.classList.add("empty-new-btn", "empty-voice-btn");
    speak.hidden = true;
    ctx.isVoiceCaptureAvailable?.().then(
      (available) => {
        speak.hidden = !available;
      },
      () => {},
    );
    const mayMake = !data || offersNewNotes(data);
    return createEmptyState({
      icon: "note",
      title: "No note selected",
      text: mayMake ? "Choose a note from the side menu, or create a new one." : "Choose a note from the side menu.",
      ...(mayMake && { actions: [create, speak] }),
    });
  }
}

function noteIdOf(params: PageParams | undefined): string | null {
  const id = params?.noteId;
  return typeof id === "string" && id ? id : null;
}

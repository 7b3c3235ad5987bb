import { lastWordsOf } from "../../shared/fs/last-words";
import { diffTextToEdits } from "../note/text/diff-text";
import type { FileBackedBodySession } from "../vault/data-layer/notes/body-sessions";
import { liveBodyText } from "../vault/live/file-bytes";
import { TRANSACTION_ORIGINS } from "../vault/live/transaction-origins";
import { classifyAcquisitionError } from "./classify-error";
import { NoteFileChangedError, NoteSessionAcquisitionError, type NoteSessionAcquisitionKind } from "./errors";
import { LAST_WORDS_DELAY_MS } from "./limits";
import { Listeners } from "./listeners";
import { mergeBodies } from "./merge-bodies";
import type { FileBackedNote, LostText, NoteSessionPorts } from "./ports";
import type { NotePersistenceView, NoteSessionIdentity } from "./records";
import type { SessionBody } from "./session-body";

export interface FileBackingOwner {
  readonly identity: NoteSessionIdentity;
  readonly body: SessionBody;
  publishProperties(values: FileBackedNote["frontmatter"]): void;
  /** Everything that was due has been tried. */
  onRest(): void;
}

/** What an open note has that its file doesn't. */
export interface UnsavedText {
  readonly text: string;
  /** What the file holds, as far as is known. */
  readonly saved: string;
  /** What it may hold by now. */
  readonly writing: string | null;
  /** The note's History has words that the file has refused. */
  readonly isInHistory: boolean;
  readonly hasFailed: boolean;
}

type SaveKind =
  | "local"
  /** Writes the text even if the file has it, and even if the note was deleted. */
  | "retry";

/**
 * Keeps the text of an open note and its file together: saves what was typed, one write at a time, and takes in what
 * other programs write. A text leaves the session only once it is in the file or in the note's History.
 */
export class FileBacking {
  readonly views = new Listeners<NotePersistenceView>();
  private pending: SaveKind | null = null;
  private timer: unknown = null;
  /** When the oldest change that isn't saved was made. */
  private pendingSince: number | null = null;
  private write: Promise<void> | null = null;
  /** The text that `write` saves. */
  private writing = "";
  private confirmation: Promise<void> | null = null;
  private error: Error | null = null;
  /** The last write failed, and would fail again: the text is still the same. */
  private retryBlocked = false;
  /** The note was deleted. */
  private missing = false;
  /** Texts that another program has overwritten, on their way into History. */
  private lost: LostText[] = [];
  private keeping: Promise<void> | null = null;
  /** Stands for the texts that were kept since the last save that worked. `kept` is the newest, made from `base`. */
  private unsavedRun: { kept: string | null; base: string | null } | null = null;
  private pauses = 0;
  /** Moves whenever the file may have changed through this application. What was read before is old then. */
  private fileEpoch = 0;
  private mustConfirm = false;
  private shown: NotePersistenceView;
  /** Runs until the host has the newest text. */
  private handOver: unknown = null;
  private hasHandedOver = false;
  private disposed = false;
  /** Saves without waiting for more, as for a note that is about to be closed. */
  savesAtOnce = false;

  constructor(
    private readonly owner: FileBackingOwner,
    private readonly ports: NoteSessionPorts,
    /** The text that the file holds, as far as is known. Everything is merged from there. */
    private saved: string,
  ) {
    this.shown = this.makeView();
  }

  get view(): NotePersistenceView {
    return this.makeView();
  }

  /** Nothing is left that only this session has. */
  get isAtRest(): boolean {
    return !this.pending && !this.write && !this.confirmation && this.lost.length === 0;
  }

  /** `onRest` will be called once this is over. */
  get isBusy(): boolean {
    return this.write !== null || this.confirmation !== null || this.pauses > 0;
  }

  get hasPendingSave(): boolean {
    return this.pending !== null;
  }

  /** Another try would fail as well: the note is gone, or may not be written any more. */
  get isRefused(): boolean {
    return this.noteIsGone || ["authorization", "policy"].includes(this.failureKind ?? "");
  }

  get failure(): Error | null {
    return this.error;
  }

  /** The text, as long as the file may lack some of it. */
  get unsavedText(): UnsavedText | null {
    const hasLost = this.lost.length > 0;
    if (!this.pending && !this.write && !hasLost) return null;
    const hasFailed = hasLost || this.error !== null || this.unsavedRun !== null;
    // Whether the write that runs arrives isn't known.
    const writing = this.write ? this.writing : null;
    return { text: this.owner.body.text, saved: this.saved, writing, isInHistory: this.isInHistory, hasFailed };
  }

  /** To be called after each change of the text that was made here. */
  scheduleSave(kind: SaveKind = "local"): void {
    if (this.disposed) return;
    this.pending = this.pending === "retry" ? "retry" : kind;
    this.error = null;
    this.retryBlocked = false;
    this.clearTimer();
    const now = this.ports.now();
    this.pendingSince ??= now;
    const delay = Math.min(this.ports.persistenceDebounceMs, this.pendingSince + this.ports.persistenceMaxWaitMs - now);
    if (this.savesAtOnce || delay <= 0) this.startWrite();
    else {
      this.timer = this.ports.setTimer(() => {
        this.timer = null;
        this.startWrite();
      }, delay);
    }
    this.handOver ??= this.ports.setTimer(
      () => this.keepLastWords(this.write ? [this.saved, this.writing] : [this.saved]),
      LAST_WORDS_DELAY_MS,
    );
    this.publishView();
  }

  /** Rejects when some of the text can't be saved. */
  async flush(): Promise<NotePersistenceView> {
    if (this.disposed) return this.view;
    this.clearTimer();
    if (this.confirmation) await this.confirmation;
    if (this.pending && !this.write) {
      this.retryBlocked = false;
      this.startWrite();
    }
    while (this.write) {
      await this.write;
      this.clearTimer();
      this.startWrite();
    }
    if (this.lost.length > 0) await this.keepLostTexts();
    if (this.pending) throw this.error ?? new Error("The note body was not persisted");
    return this.view;
  }

  /** Hears what the watcher saw: the note as it was read, or null when it is gone. */
  noteReported(note: Partial<FileBackedNote> | null, internal = false): void {
    if (this.disposed) return;
    if (!note) {
      this.noteDeleted(internal);
      return;
    }
    if (note.frontmatter) this.owner.publishProperties(note.frontmatter);
    // A try that failed may work with what the file is now.
    if (this.noteIsGone || this.retryBlocked) this.tryAgain();
    if (typeof note.content !== "string" || sameInFile(liveBodyText(note.content), this.saved)) return;
    // The report may be older than our own last save, so only another look tells what is in the file now.
    this.confirmFile();
  }

  /** The text as the data layer and sync work on it. */
  readonly session: FileBackedBodySession = {
    getBody: () => this.owner.body.text,
    takeInFile: (fileBody) => {
      const written = liveBodyText(fileBody);
      if (sameInFile(written, this.saved)) return true;
      // Until a save is over, nobody knows which text another program has started from.
      if (this.write) return sameInFile(written, this.writing);
      this.takeIn(fileBody);
      return true;
    },
    applyBody: (text, base) => {
      const next = liveBodyText(text);
      this.fileNowHolds(next);
      if (sameInFile(this.mergeIn(liveBodyText(base), next), next)) this.settleIfSaved();
      else this.scheduleSave();
    },
    editBody: (text) => {
      if (this.owner.body.replace(text, TRANSACTION_ORIGINS.merge)) this.scheduleSave();
    },
    withPersistencePaused: async (work) => {
      this.pauses += 1;
      try {
        return await work();
      } finally {
        this.pauses -= 1;
        if (this.pauses === 0) this.pauseEnded();
      }
    },
  };

  /** Puts text that is still to be saved into History, for a note whose file can't take it. */
  async keepInHistory(): Promise<void> {
    this.clearTimer();
    if (this.pending) this.lost.push({ text: this.owner.body.text });
    this.pending = null;
    // What fails stays among the lost texts.
    await this.keepLostTexts().catch(() => {});
  }

  dispose(): void {
    this.disposed = true;
    this.clearTimer();
    this.keepLastWords(null);
  }

  private get noteIsGone(): boolean {
    return this.missing || this.failureKind === "missing-note";
  }

  private get failureKind(): NoteSessionAcquisitionKind | null {
    return this.error && classifyAcquisitionError(this.error);
  }

  private startWrite(): void {
    if (this.disposed || this.pauses > 0 || this.write || !this.pending || this.retryBlocked || this.timer !== null) {
      return;
    }
    const kind = this.pending;
    this.error = null;
    this.pendingSince = null;
    const { text, revision } = this.owner.body;
    this.pending = null;
    if (kind === "local" && !this.missing && sameInFile(text, this.saved)) {
      this.publishView();
      return;
    }
    this.writing = text;
    // Whether this write arrives is not known before its answer.
    this.keepLastWords([this.saved, text]);
    this.write = this.save(text, revision, kind).then(() => {
      this.write = null;
      if (this.disposed) return;
      this.startWrite();
      this.publishView();
      if (!this.write) this.owner.onRest();
    });
    this.publishView();
  }

  private async save(text: string, revision: number, kind: SaveKind): Promise<void> {
    const epoch = ++this.fileEpoch;
    const base = this.saved;
    const { identity } = this.owner;
    const { noteId } = identity;
    try {
      await this.ports.updateFileBackedNote(noteId, text, identity, {
        // Once the data layer has rewritten the file, this text is an old one.
        isKnown: (fileBody) => epoch === this.fileEpoch && sameInFile(liveBodyText(fileBody), this.saved),
        recreate: kind === "retry",
      });
      if (this.disposed) return;
      if (epoch === this.fileEpoch) this.fileNowHolds(text);
      this.missing = false;
      this.retryBlocked = false;
      this.unsavedRun = null;
    } catch (error) {
      if (this.disposed) return;
      if (error instanceof NoteFileChangedError) {
        this.pending ??= kind;
        this.takeIn(error.content);
        return;
      }
      // Another program has given the note another id. The next write begins at once, and knows it.
      if (identity.noteId !== noteId) {
        this.pending ??= kind;
        return;
      }
      this.error = asError(error);
      this.retryBlocked = this.owner.body.revision === revision;
      this.pending ??= kind;
      if (kind === "retry") this.pending = kind;
      await this.keepUnsaved(text, base);
      // The file may refuse it for good reasons.
      this.keepLastWords(null);
    }
  }

  /** What the file can't take isn't left in memory alone: the power may fail while the person types on. */
  private async keepUnsaved(text: string, base: string): Promise<void> {
    const { identity } = this.owner;
    this.unsavedRun ??= { kept: null, base: null };
    const run = this.unsavedRun;
    // The same save is tried again and again.
    if (run.kept === text) return;
    try {
      await this.ports.keepUnsavedText(identity.noteId, text, identity, run, base === run.base ? null : base);
      run.kept = text;
      run.base = base;
    } catch {
      // A full disk takes it nowhere. The person has been told.
    }
  }

  private confirmFile(): void {
    this.mustConfirm = true;
    if (this.pauses > 0) return;
    this.confirmation ??= this.readUntilCertain().then(() => {
      this.confirmation = null;
      if (this.disposed) return;
      if (this.mustConfirm) this.confirmFile();
      else if (!this.write) this.owner.onRest();
    });
  }

  private async readUntilCertain(): Promise<void> {
    const { identity } = this.owner;
    while (this.mustConfirm && !this.disposed && this.pauses === 0) {
      if (this.write) await this.write;
      if (this.write) continue;
      this.mustConfirm = false;
      const epoch = this.fileEpoch;
      try {
        const note = await this.ports.readFileBackedNote(identity.noteId, identity);
        if (this.disposed) return;
        if (epoch !== this.fileEpoch || this.pauses > 0) this.mustConfirm = true;
        else this.takeIn(note.content);
      } catch {
        // The next save looks at the file again before it writes.
      }
    }
  }

  /** Joins the text with what another program has written to the file. */
  private takeIn(content: string): void {
    const base = this.saved;
    const written = liveBodyText(content);
    this.fileNowHolds(written);
    const typed = this.owner.body.text;
    if (!sameInFile(written, base) && !sameInFile(written, typed)) {
      // Blank lines at the very top aren't part of a body that was read.
      const top = blankTop(typed);
      const merged = top + mergeBodies(withoutTop(base), withoutTop(typed), withoutTop(written));
      const edits = diffTextToEdits(typed, merged);
      if (edits.some(({ removed }) => removed.trim() !== "")) {
        this.lost.push({ text: typed, replacedBy: written });
        this.keepLostTexts().catch(() => {});
      }
      this.owner.body.applyEdits(edits, TRANSACTION_ORIGINS.external);
    }
    this.retryBlocked = false;
    if (sameInFile(this.owner.body.text, this.saved)) this.settleIfSaved();
    else if (!this.pending) this.scheduleSave();
  }

  /** Makes the change from `base` to `next` in the text as it is now, and gives the result. */
  private mergeIn(base: string, next: string): string {
    const typed = this.owner.body.text;
    const merged = mergeBodies(base, typed, next);
    this.owner.body.applyEdits(diffTextToEdits(typed, merged), TRANSACTION_ORIGINS.merge);
    return merged;
  }

  private fileNowHolds(text: string): void {
    this.saved = text;
    this.fileEpoch += 1;
  }

  private settleIfSaved(): void {
    if (!sameInFile(this.owner.body.text, this.saved)) return;
    this.clearTimer();
    this.pending = null;
    this.pendingSince = null;
    this.error = null;
    this.retryBlocked = false;
    this.publishView();
  }

  private noteDeleted(internal: boolean): void {
    const hadText = !sameInFile(this.owner.body.text, this.saved);
    this.missing = true;
    this.clearTimer();
    // What this application deletes is in the trash, as far as it was saved.
    if (!internal || hadText) {
      this.lost.push({ text: this.owner.body.text });
      this.keepLostTexts().catch(() => {});
    }
    if (internal) this.pending = null;
    else {
      const cause = new Error("The file-backed note was deleted externally");
      this.error = new NoteSessionAcquisitionError("missing-note", cause);
      this.retryBlocked = true;
    }
    this.publishView();
  }

  private tryAgain(): void {
    this.missing = false;
    this.error = null;
    this.retryBlocked = false;
    if (this.pending) this.scheduleSave();
    else this.publishView();
  }

  private pauseEnded(): void {
    if (this.disposed) return;
    if (this.mustConfirm) this.confirmFile();
    this.startWrite();
    if (!this.write) this.owner.onRest();
  }

  private keepLostTexts(): Promise<void> {
    this.keeping ??= this.keepAll().finally(() => {
      this.keeping = null;
    });
    return this.keeping;
  }

  private async keepAll(): Promise<void> {
    const { identity } = this.owner;
    for (let lost = this.lost[0]; lost !== undefined; lost = this.lost[0]) {
      await this.ports.keepNoteVersion(identity.noteId, lost, identity);
      this.lost.shift();
    }
  }

  private clearTimer(): void {
    if (this.timer === null) return;
    this.ports.clearTimer(this.timer);
    this.timer = null;
  }

  private makeView(): NotePersistenceView {
    const isWriting = this.write !== null;
    const failed = this.error !== null && !isWriting;
    return Object.freeze({
      status: failed ? "error" : isWriting ? "saving" : this.pending ? "pending" : "idle",
      dirty: this.pending !== null || isWriting,
      revision: this.owner.body.revision,
      error: failed ? this.error : null,
    });
  }

  private get isInHistory(): boolean {
    return (this.unsavedRun?.kept ?? null) !== null;
  }

  /** Hands the text to the host, for a window that ends before it is in the file. Null once it is there. */
  private keepLastWords(saved: readonly string[] | null): void {
    if (this.handOver !== null) this.ports.clearTimer(this.handOver);
    this.handOver = null;
    // The next start offers what History has. Written by the host as well, it could stand there twice.
    const words = saved && !this.isInHistory ? lastWordsOf(this.owner.body.text, saved) : null;
    if (!words && !this.hasHandedOver) return;
    this.hasHandedOver = words !== null;
    this.ports.keepLastWords(words, this.owner.identity, this.owner.body.text);
  }

  private publishView(): void {
    const next = this.makeView();
    if (!next.dirty) this.keepLastWords(null);
    const { status, dirty, revision, error } = this.shown;
    if (
      this.disposed ||
      (next.status === status && next.dirty === dirty && next.revision === revision && next.error === error)
    ) {
      return;
    }
    this.shown = next;
    this.views.call(next);
  }
}

function blankTop(text: string): string {
  return /^\n*/.exec(text)![0];
}

function withoutTop(text: string): string {
  return text.startsWith("\n") ? text.slice(blankTop(text).length) : text;
}

/** Whether two texts make the same file. */
function sameInFile(a: string, b: string): boolean {
  return a === b || withoutTop(a) === withoutTop(b);
}

function asError(error: unknown): Error {
  return error instanceof Error ? error : new Error(String(error));
}

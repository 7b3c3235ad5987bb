import { isErrorNamed } from "../../shared/fs/errors";
import { diffTextOrLinesToEdits, diffTextToEdits } from "../note/text/diff-text";
import type { FileBackedBodySession } from "../vault/data-layer/notes/body-sessions";
import { liveBodyText } from "../vault/live/file-bytes";
import { TRANSACTION_ORIGINS, type TransactionOriginName } from "../vault/live/transaction-origins";
import { classifyAcquisitionError } from "./classify-error";
import { NoteFileChangedError, NoteSessionAcquisitionError, type NoteSessionAcquisitionKind } from "./errors";
import { LastWordsKeeper } from "./last-words-keeper";
import { EMPTIED_FILE_WAIT_MS } from "./limits";
import { Listeners } from "./listeners";
import { mergeBodies } from "./merge-bodies";
import type { FileBackedNote, NoteSessionPorts } from "./ports";
import type { NotePersistenceView, NoteSessionIdentity } from "./records";
import type { SessionBody } from "./session-body";
import { TextsForHistory } from "./texts-for-history";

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

/** The file lacks some of the text. */
interface Waiting {
  readonly name: "waiting";
  readonly kind: SaveKind;
  /** When the oldest change was made; null once a save has been tried. */
  readonly since: number | null;
  /** Runs until a pause in the typing. Null when the save is due. */
  timer: unknown;
  /** Why the last try failed. */
  readonly failure: Error | null;
}

interface Writing {
  readonly name: "writing";
  /** What is being written. */
  readonly text: string;
  readonly kind: SaveKind;
  done: Promise<void>;
  failure: Error | null;
  /** Typed since, or to be tried once more. */
  next: Waiting | null;
}

/** Another try would fail again, as long as text and file stay as they are. */
interface Refused {
  readonly name: "refused";
  /** Null when History has the text, or the file does. */
  readonly kind: SaveKind | null;
  readonly failure: Error;
}

type SaveState = { readonly name: "saved" } | Waiting | Writing | Refused;

const SAVED: SaveState = { name: "saved" };

/**
 * Keeps the text of an open note and its file together: saves what was typed, one write at a time, and takes in what
 * other programs write. A text leaves the session only once it is in the file or in the note's History. The README draws
 * its states.
 */
export class FileBacking {
  readonly views = new Listeners<NotePersistenceView>();
  private readonly takenIn = new Listeners<void>();
  private state: SaveState = SAVED;
  /** The note was deleted. */
  private isGone = false;
  /** Moves whenever the file may have changed through this application. What was read before is old then. */
  private fileEpoch = 0;
  private mustConfirm = false;
  /** When the file was found without the words that it had. */
  private emptySince: number | null = null;
  private confirmation: Promise<void> | null = null;
  private pauses = 0;
  private readonly waitingForResume: (() => void)[] = [];
  private disposed = false;
  private lastSaveFailed = false;
  private shown: NotePersistenceView;
  private readonly forHistory: TextsForHistory;
  private readonly lastWords: LastWordsKeeper;
  /** Saves without waiting for more, as for a note that is about to be closed. */
  savesAtOnce = false;

  constructor(
    private readonly owner: FileBackingOwner,
    private readonly ports: NoteSessionPorts,
    /** The text that the file holds, as far as is known. Everything is merged from there. */
    private saved: string,
  ) {
    this.forHistory = new TextsForHistory(owner.identity, ports);
    this.lastWords = new LastWordsKeeper(owner.identity, ports);
    this.shown = this.makeView();
  }

  get view(): NotePersistenceView {
    return this.makeView();
  }

  /** Nothing is left that only this session has. */
  get isAtRest(): boolean {
    return !this.isUnsaved && !this.confirmation && !this.forHistory.isWaiting;
  }

  /** `onRest` will be called once this is over. */
  get isBusy(): boolean {
    return this.state.name === "writing" || this.confirmation !== null || this.pauses > 0;
  }

  get hasPendingSave(): boolean {
    return this.pendingKind !== null;
  }

  /** Another try would fail as well: the note is gone, or may not be written any more. */
  get isRefused(): boolean {
    return this.noteIsGone || ["authorization", "policy"].includes(this.failureKind ?? "");
  }

  get failure(): Error | null {
    return this.state.name === "saved" ? null : this.state.failure;
  }

  /** The text, as long as the file may lack some of it. */
  get unsavedText(): UnsavedText | null {
    const { state, saved, forHistory } = this;
    if (!this.isUnsaved && !forHistory.isWaiting) return null;
    const hasFailed = forHistory.isWaiting || this.failure !== null || forHistory.hasRefused;
    // Whether the write that runs arrives isn't known.
    const writing = state.name === "writing" ? state.text : null;
    return { text: this.owner.body.text, saved, writing, isInHistory: forHistory.holdsRefused, hasFailed };
  }

  /** To be called after each change of the text that was made here. */
  scheduleSave(kind: SaveKind = "local"): void {
    if (this.disposed) return;
    const now = this.ports.now();
    const since = this.waiting?.since ?? now;
    this.wait(this.pendingKind === "retry" ? "retry" : kind, since);
    const delay = Math.min(this.ports.persistenceDebounceMs, since + this.ports.persistenceMaxWaitMs - now);
    const due = this.waiting!;
    if (this.savesAtOnce || delay <= 0) this.startWrite();
    else {
      due.timer = this.ports.setTimer(() => {
        due.timer = null;
        this.startWrite();
      }, delay);
    }
    this.lastWords.keySoon(() => this.keepLastWords());
    this.publishView();
  }

  /** Rejects when some of the text can't be saved. */
  async flush(): Promise<NotePersistenceView> {
    if (this.disposed) return this.view;
    if (this.confirmation) await this.confirmation;
    this.clearTimer();
    if (this.state.name === "refused" && this.state.kind) this.wait(this.state.kind);
    this.startWrite();
    // While History takes a text, somebody else may ask for another try.
    while (this.mustWaitForResume || this.state.name === "writing" || this.forHistory.isWaiting) {
      if (this.mustWaitForResume) await new Promise<void>((resolve) => this.waitingForResume.push(resolve));
      else await (this.state.name === "writing" ? this.state.done : this.forHistory.keepAll());
      this.clearTimer();
      this.startWrite();
    }
    if (this.hasPendingSave) throw this.failure ?? new Error("The note body was not persisted");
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
    if (this.noteIsGone || this.state.name === "refused") this.tryAgain();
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
      if (this.state.name === "writing") return sameInFile(written, this.state.text);
      this.takeIn(fileBody);
      return true;
    },
    applyBody: (text, base, isUndoStep = false) => {
      const next = liveBodyText(text);
      this.fileNowHolds(next);
      const origin = TRANSACTION_ORIGINS[isUndoStep ? "step" : "merge"];
      if (sameInFile(this.mergeIn(liveBodyText(base), next, origin), next)) this.settleIfSaved();
      else this.scheduleSave();
    },
    editBody: (text) => {
      if (this.owner.body.replace(text, TRANSACTION_ORIGINS.merge)) this.scheduleSave();
    },
    onTakenIn: (listener) => this.takenIn.add(listener),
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
    if (this.hasPendingSave) this.forHistory.add({ text: this.owner.body.text });
    this.forgetPendingSave();
    // What fails stays among the lost texts.
    await this.forHistory.keepAll().catch(() => {});
  }

  dispose(): void {
    this.disposed = true;
    this.clearTimer();
    this.lastWords.takeBack();
  }

  /** What is to be saved, after the write that runs if there is one. */
  private get waiting(): Waiting | null {
    const { state } = this;
    return state.name === "waiting" ? state : state.name === "writing" ? state.next : null;
  }

  private get pendingKind(): SaveKind | null {
    return this.state.name === "refused" ? this.state.kind : (this.waiting?.kind ?? null);
  }

  private get isUnsaved(): boolean {
    return this.state.name === "writing" || this.hasPendingSave;
  }

  /** A link or property of the note is being written, and the text has its turn after that. */
  private get mustWaitForResume(): boolean {
    return this.pauses > 0 && this.hasPendingSave;
  }

  private get noteIsGone(): boolean {
    return this.isGone || this.failureKind === "missing-note";
  }

  private get failureKind(): NoteSessionAcquisitionKind | null {
    return this.failure && classifyAcquisitionError(this.failure);
  }

  /** Has the text saved once `startWrite` is called. Why the last try failed is forgotten. */
  private wait(kind: SaveKind, since: number | null = null): void {
    this.clearTimer();
    const next: Waiting = { name: "waiting", kind, since, timer: null, failure: null };
    if (this.state.name === "writing") {
      this.state.next = next;
      this.state.failure = null;
    } else this.state = next;
  }

  /** The text needs no save any more. Why it had none is still to be seen. */
  private forgetPendingSave(): void {
    this.clearTimer();
    if (this.state.name === "writing") this.state.next = null;
    else this.state = this.failure ? { name: "refused", kind: null, failure: this.failure } : SAVED;
  }

  private startWrite(): void {
    const { state } = this;
    if (this.disposed || this.pauses > 0 || state.name !== "waiting" || state.timer !== null) return;
    const { text } = this.owner.body;
    const { kind } = state;
    if (kind === "local" && !this.isGone && sameInFile(text, this.saved)) {
      this.state = SAVED;
      this.publishView();
      return;
    }
    const writing: Writing = { name: "writing", text, kind, done: Promise.resolve(), failure: null, next: null };
    this.state = writing;
    // Whether this write arrives is not known before its answer.
    this.keepLastWords();
    writing.done = this.save(writing).then(() => {
      this.state = this.stateAfter(writing);
      if (this.disposed) return;
      this.startWrite();
      this.publishView();
      if (this.state.name !== "writing") this.owner.onRest();
    });
    this.publishView();
  }

  private stateAfter({ next, failure, kind }: Writing): SaveState {
    if (next) return Object.assign(next, { failure });
    return failure ? { name: "refused", kind, failure } : SAVED;
  }

  private async save(writing: Writing): Promise<void> {
    const { text, kind } = writing;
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
      this.isGone = false;
      this.lastSaveFailed = false;
      this.forHistory.saved();
    } catch (error) {
      if (this.disposed) return;
      // Another program has given the note another id, or other words. The next write begins at once, and knows it.
      const isOther = error instanceof NoteFileChangedError || identity.noteId !== noteId;
      if (isOther && !writing.next) this.wait(kind);
      if (error instanceof NoteFileChangedError) {
        const isHalfWritten = await this.waitForWords(error.content);
        if (!isHalfWritten && !this.disposed) this.takeIn(error.content);
      }
      if (isOther) return;
      // Whoever types on in a deleted note is told the same as before.
      const isDeleted = this.isGone && isErrorNamed(error, "NotFoundError");
      this.lastSaveFailed = true;
      writing.failure = isDeleted ? new NoteSessionAcquisitionError("missing-note", error) : asError(error);
      await this.forHistory.keepRefused(text, base);
      // A disk that is full or away takes neither. The host has them for the next start then.
      if (this.forHistory.holdsRefused) this.lastWords.takeBack();
    }
  }

  private confirmFile(): void {
    this.mustConfirm = true;
    if (this.pauses > 0) return;
    this.confirmation ??= this.readUntilCertain().then(() => {
      this.confirmation = null;
      if (this.disposed) return;
      if (this.mustConfirm) this.confirmFile();
      else if (this.state.name !== "writing") this.owner.onRest();
    });
  }

  private async readUntilCertain(): Promise<void> {
    const { identity } = this.owner;
    while (this.mustConfirm && !this.disposed && this.pauses === 0) {
      if (this.state.name === "writing") {
        await this.state.done;
        continue;
      }
      this.mustConfirm = false;
      const epoch = this.fileEpoch;
      try {
        const note = await this.ports.readFileBackedNote(identity.noteId, identity);
        if (this.disposed) return;
        if (epoch !== this.fileEpoch || this.pauses > 0 || (await this.waitForWords(note.content))) {
          this.mustConfirm = true;
        } else this.takeIn(note.content);
      } catch {
        // The next save looks at the file again before it writes.
      }
    }
  }

  /**
   * Many programs empty a file and then write it: what was typed would be joined with nothing, and then with all of the
   * text once more. True when the file was found empty and is to be read again; what still is empty then was meant so.
   */
  private async waitForWords(content: string): Promise<boolean> {
    const isEmptied = withoutTop(liveBodyText(content)) === "" && withoutTop(this.saved) !== "";
    const now = this.ports.now();
    this.emptySince = isEmptied ? (this.emptySince ?? now) : null;
    if (this.emptySince === null) return false;
    const rest = this.emptySince + EMPTIED_FILE_WAIT_MS - now;
    if (rest > 0) await new Promise<void>((resolve) => this.ports.setTimer(resolve, rest));
    else this.emptySince = null;
    return rest > 0;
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
      const edits = diffTextOrLinesToEdits(typed, merged);
      if (edits.some(({ removed }) => removed.trim() !== "")) {
        this.forHistory.add({ text: typed, replacedBy: written });
        this.forHistory.keepAll().catch(() => {});
      }
      this.owner.body.applyEdits(edits, TRANSACTION_ORIGINS.external);
      this.takenIn.call();
    }
    if (sameInFile(this.owner.body.text, this.saved)) this.settleIfSaved();
    else if (!this.waiting) this.scheduleSave();
  }

  /** Makes the change from `base` to `next` in the text as it is now, and gives the result. */
  private mergeIn(base: string, next: string, origin: TransactionOriginName): string {
    const typed = this.owner.body.text;
    const merged = mergeBodies(base, typed, next);
    this.owner.body.applyEdits(diffTextToEdits(typed, merged), origin);
    return merged;
  }

  private fileNowHolds(text: string): void {
    this.saved = text;
    this.fileEpoch += 1;
  }

  private settleIfSaved(): void {
    if (!sameInFile(this.owner.body.text, this.saved)) return;
    this.clearTimer();
    if (this.state.name === "writing") {
      this.state.next = null;
      this.state.failure = null;
    } else this.state = SAVED;
    this.publishView();
  }

  private noteDeleted(internal: boolean): void {
    const hadText = !sameInFile(this.owner.body.text, this.saved);
    this.isGone = true;
    // What this application deletes is in the trash, as far as it was saved.
    if (!internal || hadText) {
      this.forHistory.add({ text: this.owner.body.text });
      this.forHistory.keepAll().catch(() => {});
    }
    if (internal) this.forgetPendingSave();
    else if (this.state.name === "writing") this.clearTimer();
    else {
      const cause = new Error("The file-backed note was deleted externally");
      const failure = new NoteSessionAcquisitionError("missing-note", cause);
      const kind = this.pendingKind;
      this.clearTimer();
      this.state = { name: "refused", kind, failure };
      this.lastSaveFailed = true;
    }
    this.publishView();
  }

  private tryAgain(): void {
    this.isGone = false;
    if (this.hasPendingSave) this.scheduleSave();
    else {
      if (this.state.name === "refused") this.state = SAVED;
      this.publishView();
    }
  }

  private pauseEnded(): void {
    for (const resume of this.waitingForResume.splice(0)) resume();
    if (this.disposed) return;
    if (this.mustConfirm) this.confirmFile();
    this.startWrite();
    if (this.state.name !== "writing") this.owner.onRest();
  }

  private clearTimer(): void {
    const { waiting } = this;
    if (!waiting || waiting.timer === null) return;
    this.ports.clearTimer(waiting.timer);
    waiting.timer = null;
  }

  private makeView(): NotePersistenceView {
    const isWriting = this.state.name === "writing";
    const failure = isWriting ? null : this.failure;
    return Object.freeze({
      status: failure ? "error" : isWriting ? "saving" : this.hasPendingSave ? "pending" : "idle",
      dirty: this.isUnsaved,
      revision: this.owner.body.revision,
      error: failure,
      lastSaveFailed: this.lastSaveFailed && this.isUnsaved,
    });
  }

  /** For a window that ends before the text is in the file. */
  private keepLastWords(): void {
    const { state, saved } = this;
    // The next start offers what History has. Written by the host as well, it could stand there twice.
    if (this.forHistory.holdsRefused) this.lastWords.takeBack();
    else {
      const writing = state.name === "writing" ? state.text : null;
      this.lastWords.handOver({ before: saved, writing, typed: this.owner.body.text });
    }
  }

  private publishView(): void {
    const next = this.makeView();
    if (!next.dirty) this.lastWords.takeBack();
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
export function sameInFile(a: string, b: string): boolean {
  return a === b || withoutTop(a) === withoutTop(b);
}

function asError(error: unknown): Error {
  return error instanceof Error ? error : new Error(String(error));
}

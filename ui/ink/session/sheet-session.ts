import type { InkSheet } from "../../records/ink/types";
import type {
  InkCommitResult,
  InkReadResult,
  InkSourceSnapshot,
  InkWatchEvent,
} from "../../vault/data-layer/operations/ink";
import { DiskRetry } from "../../vault/data-layer/writing/disk-retry";
import type { InkEditorPort } from "../contracts/editor-port";
import type { InkReadOnlyReason, InkSessionConflict, InkSessionState, InkSessionStatus } from "../contracts/session";
import { Checkpoints, type OpenStroke } from "./checkpoints";
import { joinSheets, PENDING_REVIEW } from "./conflicts";
import type { InkSessionEngine } from "./engine";
import {
  CHECKPOINT_DELAY_MS,
  COMMIT_DELAY_MS,
  COMMIT_DELAY_MS_PER_MB,
  COMMIT_MAX_WAIT_MS,
  WRITER_RETRY_MS,
} from "./limits";
import type { OpenedSheet } from "./open-sheet";
import type { SheetContent } from "./sheet-content";

/** The stroke or tool gesture of an editor, as saving has to know it. */
export interface OpenGesture {
  /** What a stroke would become if it ended now. */
  plan(): OpenStroke | null;
}

/**
 * Saves the one sheet that all editors of a note share. Edits are first made safe on this device, then written into the
 * note's file, and joined with what others write there.
 */
export class SheetSession {
  readonly content: SheetContent;
  gesture: OpenGesture | null = null;
  private readonly checkpoints: Checkpoints;
  private readonly listeners = new Set<(state: InkSessionState) => void>();
  private blocked: InkReadOnlyReason | null;
  private conflict: InkSessionConflict | null;
  private error: { readonly message: string } | null = null;
  private needsReview: boolean;
  private isSaving = false;
  /** Of the note's files. What is read before it is over says nothing of where they will be. */
  private move: "none" | "under way" | "over" = "none";
  private isClosed = false;
  private wantsRefresh = false;
  private oldestEdit: number | null = null;
  private writerTimer: ReturnType<typeof setTimeout> | null = null;
  private checkpointTimer: ReturnType<typeof setTimeout> | null = null;
  private commitTimer: ReturnType<typeof setTimeout> | null = null;
  private readonly nextTry = new DiskRetry(() => this.scheduleCommit(0));
  /** Reads and writes of the note's file, one after another. */
  private work: Promise<unknown> = Promise.resolve();
  private leaveFiles: () => void = () => {};

  constructor(
    readonly port: InkEditorPort,
    readonly engine: InkSessionEngine,
    opened: OpenedSheet,
  ) {
    this.content = opened.content;
    this.blocked = opened.blocked;
    this.conflict = opened.conflict;
    this.needsReview = opened.conflict !== null;
    this.checkpoints = new Checkpoints(
      {
        port,
        content: this.content,
        recordRun: () => engine.recordRun(this.content.run),
        needsReview: () => this.needsReview,
      },
      opened.checkpoint,
    );
    if (!this.content.isSaved) this.scheduleSave();
  }

  /** To be called once the session is known to whoever may ask for it. */
  follow(): void {
    const leave = [this.port.watch((event) => this.hear(event)), this.port.followEditor(() => this.flush())];
    this.leaveFiles = () => {
      for (const end of leave) end();
    };
    if (this.blocked) this.waitForWriter();
    this.hearConflict();
    this.refuseReaders();
  }

  get hasUnsaved(): boolean {
    return !this.content.isSaved || this.gesture !== null;
  }

  state(): InkSessionState {
    const { conflict, blocked, content } = this;
    const { canUndo, canRedo } = content.history.state();
    return Object.freeze({
      status: this.statusOf(),
      reason: blocked,
      error: this.error,
      conflict,
      choices: conflict && !blocked && conflict.source !== "sync" ? (["keep", "discard"] as const) : [],
      gesture: this.gesture !== null,
      sheet: content.sheet,
      segmentation: content.run,
      lastGestureId: content.lastGestureId,
      canUndo,
      canRedo,
      isSafe: this.gesture === null && !this.checkpoints.isDue,
    });
  }

  subscribe(listener: (state: InkSessionState) => void): () => void {
    const entry = (state: InkSessionState) => listener(state);
    this.listeners.add(entry);
    return () => this.listeners.delete(entry);
  }

  publish(): void {
    const state = this.state();
    for (const listener of [...this.listeners]) {
      try {
        listener(state);
      } catch (error) {
        // Whoever shows the ink must not be able to stop its saving.
        console.error("A listener of handwriting failed", error);
      }
    }
  }

  /** After every local edit. */
  edited(): void {
    this.oldestEdit ??= performance.now();
    this.scheduleSave();
    this.publish();
  }

  /** Gives the last word its place in the text, which is where the person wrote it and not where it would flow to. */
  settleRun(): void {
    const { content, engine, port } = this;
    if (!content.run?.active || this.gesture) return;
    const idPrefix = port.allocateCheckpointId();
    let count = 0;
    try {
      const { sheet, change, state } = engine.settle(content.sheet, content.run, "finish", {
        wrapWidth: content.wrapWidth,
        allocateId: () => `${idPrefix}:${count++}`,
      });
      content.edit(sheet, change, state, content.lastGestureId);
    } catch (error) {
      console.warn("Where the last written word belongs could not be settled", error);
    }
  }

  /** A stroke or gesture is over, and with it what waited for that. */
  gestureEnded(): void {
    this.gesture = null;
    if (!this.content.isSaved) this.scheduleSave();
    if (this.wantsRefresh) this.refresh();
    this.publish();
  }

  /** Puts everything where a crash can't reach it, with the stroke whose pen is still down. */
  async checkpoint(): Promise<void> {
    // The note's file is the other road.
    if (!(await this.keepOnDevice())) this.scheduleCommit(0);
  }

  private async keepOnDevice(): Promise<boolean> {
    try {
      await this.checkpoints.write(this.gesture?.plan() ?? null);
      this.publish();
      return true;
    } catch (error) {
      if (!this.isClosed) this.fail(error);
      return false;
    }
  }

  /** Writes everything into the note's file. The state tells what came of it. */
  async flush(): Promise<InkSessionState> {
    await this.inTurn(() => this.commit());
    return this.state();
  }

  async discardPendingInk(): Promise<InkSessionState> {
    await this.inTurn(async () => {
      if (!this.conflict || this.blocked || this.port.hasConflict()) return;
      const read = await this.port.read();
      if (read.status !== "ready") throw new Error(unreadable(read));
      await this.checkpoints.clear(true);
      this.content.reset(read);
      this.settleConflict();
    }).catch((error) => this.fail(error));
    this.publish();
    return this.state();
  }

  /** Rejects when the ink can't be saved. It stays on this device. */
  async keepPendingInk(): Promise<InkSessionState> {
    await this.inTurn(async () => {
      if (!this.conflict || this.blocked) return;
      this.port.assertCanEdit();
      if (this.port.hasConflict()) throw new Error("Resolve the sync conflict before choosing pending ink");
      await this.checkpoint();
      const read = await this.port.read();
      const { disk } = this.content;
      if (read.status !== "ready" || read.lifecycleRevision !== disk.lifecycleRevision) {
        throw new Error("Ink lifecycle changed");
      }
      const [sheet, edits] = [this.content.sheet, this.content.edits];
      const result = await this.write(sheet, read);
      if (result.status === "committed" || result.status === "unchanged") {
        this.settleConflict();
        await this.saved(result.snapshot, sheet, edits);
      } else this.error = { message: failureOf(result) };
    }).finally(() => this.publish());
    return this.state();
  }

  /** Saves what is left, as far as that can be done, and lets go of the sheet. */
  async close(): Promise<void> {
    this.leaveFiles();
    await this.flush().catch((error) => this.fail(error));
    if (this.checkpoints.isDue) await this.checkpoint();
    this.isClosed = true;
    if (this.writerTimer !== null) clearTimeout(this.writerTimer);
    this.callOff();
    this.listeners.clear();
    await this.port.close();
  }

  /** The vault is another one now: its handwriting stays in the checkpoint. */
  block(reason: InkReadOnlyReason): void {
    this.blocked = reason;
    this.callOff();
    this.waitForWriter();
    void this.checkpoint();
    this.publish();
  }

  hear({ kind }: InkWatchEvent): void {
    // Nobody tells of the files while they are moved.
    const isOver = kind === "moved" || kind === "change" || kind === "deleted";
    if (isOver && this.move === "under way") this.move = "over";
    if (kind === "conflict") this.hearConflict();
    else if (kind === "moving") {
      this.move = "under way";
      this.block("moving");
    } else if (kind === "deleted") this.block("missing");
    else if (kind === "authority-lost") {
      // It is lost again at each attempt to get it.
      if (this.blocked !== "writer-unavailable") this.block(kind);
    } else this.refresh();
  }

  /** Sync may hold two versions of the page. */
  private hearConflict(): void {
    if (this.hasSyncConflict()) {
      const code = this.port.conflictsKnown() ? "sync-conflict" : "sync-pending";
      this.enterConflict({ status: "conflict", source: "sync", reasons: [{ code }] });
    } else if (this.conflict?.source === "sync") {
      this.conflict = this.needsReview ? PENDING_REVIEW : null;
      this.refresh();
      this.publish();
    }
  }

  private hasSyncConflict(): boolean {
    try {
      return this.port.hasConflict();
    } catch {
      this.block("authority-lost");
      return false;
    }
  }

  /** Takes in what others wrote, or finds out whether the note can be written again. */
  private refresh(): void {
    this.wantsRefresh = true;
    this.inTurn(async () => {
      if (!this.wantsRefresh || this.gesture || this.isClosed || this.isUnderWay()) return;
      if (this.conflict && !this.blocked) return;
      this.wantsRefresh = false;
      const read = await this.port.read();
      if (this.gesture || this.isUnderWay()) {
        this.wantsRefresh = true;
        return;
      }
      this.takeIn(read);
    })
      .catch((error) => this.fail(error))
      .finally(() => this.publish());
  }

  private isUnderWay(): boolean {
    return this.move === "under way";
  }

  private takeIn(read: InkReadResult): void {
    const { content } = this;
    const { disk } = content;
    if (read.status !== "ready") {
      this.block(this.move !== "none" ? "moving" : read.status);
      return;
    }
    const hasOtherFiles = read.lifecycleRevision !== disk.lifecycleRevision;
    // Edits of a note that was deleted and restored meanwhile are for a person to judge.
    if (hasOtherFiles && this.move === "none" && !content.isSaved) {
      this.block("lifecycle-changed");
      return;
    }
    // Who may only look sees what others write all the same.
    if (!this.blocked || this.mayEdit()) {
      this.move = "none";
      this.blocked = null;
    }
    this.refuseReaders();
    // What to do about other content is for the person to say.
    if (read.revision === disk.revision || this.conflict) {
      content.relocate(read.lifecycleRevision);
    } else {
      const sheet = this.merge(disk.sheet, content.sheet, read.sheet);
      if (!sheet) return;
      // Where a word was being written in another text, nobody can tell.
      if (sheet !== content.sheet) content.run = null;
      content.rebase(read, sheet);
    }
    if (!content.isSaved) this.scheduleSave();
  }

  /** Once the right to write is there, the page hears of it like everybody else. */
  private waitForWriter(): void {
    const waits = this.blocked === "writer-unavailable" || this.blocked === "authority-lost";
    if (!waits || this.writerTimer !== null || this.isClosed) return;
    this.writerTimer = setTimeout(() => {
      this.writerTimer = null;
      this.port.prepareEditing().then(
        () => this.waitForWriter(),
        () => {
          // The vault is another one now.
        },
      );
    }, WRITER_RETRY_MS);
  }

  /** Whoever may only read a folder hears of it before they have written anything. */
  private refuseReaders(): void {
    if (!this.blocked && !this.mayEdit() && !this.hasSyncConflict()) this.block("not-allowed");
  }

  private mayEdit(): boolean {
    try {
      this.port.assertCanEdit();
      return true;
    } catch {
      return false;
    }
  }

  private async commit(): Promise<void> {
    const { content } = this;
    if (content.isSaved || this.blocked || this.conflict) return this.checkpoint();
    this.callOff();
    this.settleRun();
    await this.keepOnDevice();
    this.isSaving = true;
    this.publish();
    try {
      const { sheet, edits, disk } = content;
      let result = await this.write(sheet, disk);
      if (result.status === "stale") {
        const { current } = result;
        if (current.lifecycleRevision !== disk.lifecycleRevision) return this.block("lifecycle-changed");
        const merged = this.merge(disk.sheet, sheet, current.sheet);
        if (!merged) return;
        result = await this.write(merged, current);
      }
      await this.settle(result, sheet, edits);
    } finally {
      this.isSaving = false;
      const isLeft = !content.isSaved && (this.blocked || this.conflict || this.error);
      if (isLeft && !(await this.keepOnDevice())) this.error = { message: NOWHERE };
      this.publish();
    }
  }

  private async settle(result: InkCommitResult, sheet: InkSheet, edits: number): Promise<void> {
    switch (result.status) {
      case "committed":
      case "unchanged":
        return this.saved(result.snapshot, sheet, edits);
      case "stale":
        return this.enterConflict({ status: "conflict", reasons: [{ code: "retry-exhausted" }] });
      case "lifecycle-changed":
      case "not-ready":
        return this.block(this.move !== "none" ? "moving" : result.status);
      case "inaccessible":
      case "writer-unavailable":
        return this.block(result.status);
      default:
        this.error = { message: failureOf(result) };
        this.nextTry.wait();
    }
  }

  /** `sheet` was written, perhaps joined with others' words, while `content` went on. */
  private async saved(snapshot: InkSourceSnapshot, sheet: InkSheet, edits: number): Promise<void> {
    const { content } = this;
    const merged = this.merge(sheet, content.sheet, snapshot.sheet);
    if (!merged) return;
    if (merged !== content.sheet) content.run = null;
    content.rebase(snapshot, merged);
    content.savedEdits = edits;
    this.oldestEdit = content.isSaved ? null : performance.now();
    this.error = null;
    if (content.isSaved) await this.checkpoints.clear().catch((error) => this.fail(error));
    else this.scheduleSave();
  }

  private write(sheet: InkSheet, over: InkSourceSnapshot): Promise<InkCommitResult> {
    return this.port.commit({
      expectedRevision: over.revision,
      expectedLifecycleRevision: over.lifecycleRevision,
      sheet,
    });
  }

  /** Null when only a person can tell how both go together. */
  private merge(base: InkSheet, ours: InkSheet, theirs: InkSheet): InkSheet | null {
    const merged = joinSheets(this.engine, base, ours, theirs);
    if (merged.status === "merged") return merged.sheet;
    const { reasons, truncated = false } = merged;
    this.enterConflict({ status: "conflict", reasons, truncated });
    return null;
  }

  private enterConflict(conflict: InkSessionConflict): void {
    this.conflict = conflict;
    if (conflict.source !== "sync") this.needsReview = true;
    this.callOff();
    this.content.version += 1;
    void this.checkpoint();
    this.publish();
  }

  private settleConflict(): void {
    this.conflict = null;
    this.needsReview = false;
    this.error = null;
    this.oldestEdit = null;
  }

  private scheduleSave(): void {
    this.checkpointTimer ??= setTimeout(() => {
      this.checkpointTimer = null;
      // The pen may write on. What it has finished is safe in time, and a plan in the middle of a stroke would be felt.
      this.checkpoints.write().then(
        () => this.publish(),
        (error) => {
          this.fail(error);
          this.scheduleCommit(0);
        },
      );
    }, CHECKPOINT_DELAY_MS);
    const now = performance.now();
    const waited = now - (this.oldestEdit ?? now);
    const delay = COMMIT_DELAY_MS + (this.content.disk.bytes.length / 1_000_000) * COMMIT_DELAY_MS_PER_MB;
    this.scheduleCommit(Math.max(0, Math.min(delay, COMMIT_MAX_WAIT_MS - waited)));
  }

  private scheduleCommit(delay: number): void {
    if (this.commitTimer !== null) clearTimeout(this.commitTimer);
    this.commitTimer = null;
    if (this.blocked || this.conflict || this.isClosed) return;
    this.commitTimer = setTimeout(() => {
      this.commitTimer = null;
      // A large page takes some frames, which a pen on the paper needs.
      if (!this.gesture) void this.flush().catch((error) => this.fail(error));
    }, delay);
  }

  private callOff(): void {
    if (this.checkpointTimer !== null) clearTimeout(this.checkpointTimer);
    if (this.commitTimer !== null) clearTimeout(this.commitTimer);
    this.checkpointTimer = null;
    this.commitTimer = null;
    this.nextTry.stop();
  }

  private fail(error: unknown): void {
    console.warn("Handwriting could not be saved", error);
    this.error = { message: error instanceof Error ? error.message : String(error) };
    this.publish();
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    const result = this.work.then(work);
    this.work = result.catch(() => {});
    return result;
  }

  private statusOf(): InkSessionStatus {
    if (this.blocked) return "read-only";
    if (this.conflict) return "conflict";
    if (this.isSaving) return "saving";
    if (this.error) return "failed";
    return this.content.isSaved ? "saved" : "pending";
  }
}

const NOWHERE = "The ink could not be saved. It is kept while this window is open.";

function failureOf({ status }: InkCommitResult): string {
  return status === "io-error"
    ? "The ink could not be written into the vault. It is kept on this device."
    : "The ink could not be saved. It is kept on this device.";
}

function unreadable({ status }: InkReadResult): string {
  return `The saved ink can't be read now (${status}).`;
}

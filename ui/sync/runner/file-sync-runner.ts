import { messageOf } from "../../../shared/error-message";
import type { StorageAvailability, VaultWatchEvent } from "../../../shared/fs/types";
import type { AskForDeletions, AskForLeftovers } from "../../records/sync/deletions";
import type { HandwritingMerger } from "../../records/sync/merge-outcome";
import type { SharedTrash } from "../../records/sync/shared-trash";
import { notStarted, READING_PHASE, type SyncStartup, type SyncStatus } from "../../records/sync/sync-status";
import { notePath } from "../../vault/index/path-rules";
import type { LiveDocRegistry } from "../../vault/live/live-doc-registry";
import { type EngineProgress, whatMoves } from "../engine/progress";
import { Batch } from "./batch";
import { DailyReading } from "./daily-reading";
import { FolderRecords } from "./folder-records";
import { createSyncedVault } from "./open-vault";
import { OwnWrites } from "./own-writes";
import { RewriteWarnings } from "./rewrite-warnings";
import type { LineState } from "./server-line";
import { openShareSource } from "./share-source";
import type { CreateSyncEngine } from "./sync-engine";
import type { RunnerWrites, SyncReview, SyncRunner, SyncRunnerOptions } from "./sync-runner";
import type { RunningSync, SourcePorts, SyncSource } from "./sync-source";
import { createVaultLockManager, type VaultLockOptions } from "./vault-lock";
import { VaultOwnership, type VaultRole } from "./vault-ownership";
import { type CreateOwnedShares, openVaultSource } from "./vault-source";

/** What a runner needs of its window. */
export interface RunnerWindow {
  readonly liveDocs: Pick<LiveDocRegistry, "flush" | "handOver">;
  /** Takes no more input into open notes until `resume`. */
  pauseNotes(): { flush(): Promise<void>; resume(): void };
  /** How this window is known to others that have the vault open. */
  readonly identity: Pick<VaultLockOptions, "runnerLabel" | "runnerSessionId" | "ownerLiveness" | "isForeground">;
  /** Has a name to itself among the windows of this device, until the answer is called. Null while another has it. */
  holdName(name: string): Promise<(() => Promise<void>) | null>;
  /** Calls whenever the person comes back to the window. */
  onReturn(listener: () => void): () => void;
  readonly createEngine: CreateSyncEngine;
  readonly createOwnedShares: CreateOwnedShares;
  readonly handwriting: HandwritingMerger;
  readonly askForDeletions: AskForDeletions;
  readonly askForLeftovers: AskForLeftovers;
  readonly tellTakenOut: SourcePorts["onTakenOut"];
  /** Awaited before each page of what this device has missed, where somebody tries out how a phone takes them in. */
  readonly beforeCatchUpPage?: () => Promise<void>;
}

const AT_REST = { kind: "idle", conflictCount: 0, conflicts: [] } as const satisfies SyncStatus;

/** Whoever quits waits at most so long for the last words to arrive. What hasn't left goes with the next start. */
const DELIVERY_PATIENCE_MS = 3000;

/** On some drives nobody hears of changes. Going through the vault takes a moment, so it isn't done at each return. */
const RECONCILE_MS = 10 * 60_000;

/** Fewer files are read before anybody wonders. */
const MANY_FILES = 100;

/** Hundreds of files may go by in a second. */
const PROGRESS_MS = 100;

/** Syncs the files of the open folder with a vault of the account, or with what somebody shares. */
export class FileSyncRunner implements SyncRunner {
  readonly writes: RunnerWrites = {
    beginLocalWrite: async (path) => {
      this.dailyReading?.putOff();
      return { path };
    },
    commitLocalWrite: async ({ path }) => {
      this.ownWrites.add(path);
      this.sync?.engine.look([path]);
      this.sync?.presence?.showWriting(path);
    },
    abortLocalWrite: async ({ path }) => this.sync?.engine.look([path]),
    takeIgnoreRules: async () => this.sync?.engine.takeIgnoreRules(),
  };
  private readonly listeners = new Set<(status: SyncStatus) => void>();
  private current: SyncStatus = { kind: "idle" };
  private startup: SyncStartup = { phase: "loading-key", startedAt: 0 };
  /** The same without what the server warns of. */
  private bare: SyncStatus = { kind: "idle" };
  private readonly rewriteWarnings: RewriteWarnings;
  private localStateId: string;
  private ownership: VaultOwnership | null = null;
  private stopFollowingStorage = () => {};
  private outage: Exclude<StorageAvailability, { kind: "available" }> | null = null;
  private source: SyncSource | null = null;
  private sync: RunningSync | null = null;
  private dailyReading: DailyReading | null = null;
  /** Undo what sync at work has begun, the last first. */
  private readonly endings: (() => unknown)[] = [];
  private readonly ownWrites = new OwnWrites();
  private readonly reading = new Batch();
  private readonly outgoing = new Batch();
  private readonly incoming = new Batch();
  private progressTimer: ReturnType<typeof setTimeout> | undefined;
  private deletionQuestion: { readonly files: string; readonly answer: ReturnType<AskForDeletions> } | null = null;
  /** By the shared folder that they are about. */
  private readonly leftoverQuestions = new Map<
    string | undefined,
    { readonly files: string; readonly answer: ReturnType<AskForLeftovers> }
  >();
  private isSuspended = false;

  constructor(
    private readonly options: SyncRunnerOptions,
    private readonly window: RunnerWindow,
  ) {
    this.localStateId = options.localStateId;
    const onChange = () => this.setStatus(this.bare);
    this.rewriteWarnings = new RewriteWarnings({ ...options, now: Date.now, onChange });
  }

  async start(): Promise<void> {
    if (this.ownership) return;
    const { workspace, storage } = this.options;
    const { fs, watcher, vaultRoot, sourceWriteRuntime } = storage;
    this.startup = { phase: "loading-key", startedAt: Date.now() };
    this.setStatus({ kind: "initializing", startup: this.startup });
    const lock = createVaultLockManager({
      ...this.window.identity,
      fs,
      watcher,
      vaultRoot,
      runnerId: crypto.randomUUID(),
    });
    const ownership = new VaultOwnership({
      lock,
      authority: sourceWriteRuntime?.authority ?? null,
      take: (role) => this.take(role),
    });
    this.ownership = ownership;
    const { createEngine, createOwnedShares, beforeCatchUpPage } = this.window;
    const { rewriteWarnings } = this;
    const opening = workspace
      ? openShareSource(this.options, workspace)
      : openVaultSource(this.options, { createEngine, createOwnedShares, rewriteWarnings, beforeCatchUpPage });
    const source = await opening.catch((error: unknown) => {
      // Else the next start would take this one for running.
      if (this.ownership === ownership) this.ownership = null;
      throw error;
    });
    if (this.ownership !== ownership) {
      source?.close();
      return;
    }
    if (!source) {
      this.ownership = null;
      return this.setStatus({ ...AT_REST, reason: "missing-key" });
    }
    this.source = source;
    void this.rewriteWarnings.load().catch((error: unknown) => console.warn("[sync]", error));
    this.stopFollowingStorage = fs.onStorageAvailabilityChange?.((now) => this.followStorage(now)) ?? (() => {});
    await ownership.start();
  }

  async stop(): Promise<void> {
    const { ownership } = this;
    this.ownership = null;
    this.stopFollowingStorage();
    await ownership?.stop();
    this.source?.close();
    this.source = null;
    this.outage = null;
    this.setStatus(AT_REST);
  }

  get review(): SyncReview | null {
    return this.sync?.engine ?? null;
  }

  get trash(): SharedTrash | null {
    return this.sync?.trash ?? null;
  }

  status(): SyncStatus {
    return this.current;
  }

  onStatusChange(listener: (status: SyncStatus) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** The last words still leave: whoever closes one device goes on at another one. */
  async suspendForAppBackground(): Promise<void> {
    this.isSuspended = true;
    await this.flushLiveDocs();
    if (this.isSuspended) this.sync?.line.suspend();
  }

  async resumeFromAppBackground(): Promise<void> {
    this.isSuspended = false;
    this.sync?.line.resume();
  }

  async flushLiveDocs(): Promise<void> {
    await this.window.liveDocs.flush();
    const patience = new Promise((resolve) => setTimeout(resolve, DELIVERY_PATIENCE_MS));
    await Promise.race([this.sync?.engine.settled(), patience]);
  }

  async claimVaultLock(): Promise<void> {
    if (!this.outage) await this.ownership?.claim();
  }

  dismissRewriteWarning(): Promise<void> {
    return this.rewriteWarnings.dismiss();
  }

  async retryQuarantinedRevision(path: string): Promise<void> {
    await this.sync?.engine.retryQuarantinedRevision(path);
  }

  async dismissQuarantinedRevision(path: string): Promise<void> {
    await this.sync?.engine.dismissQuarantinedRevision(path);
  }

  async retryUploads(): Promise<void> {
    await this.sync?.engine.retryUploads();
  }

  /** One question at a time, whichever engine asks. Sync may have begun anew since it asked about the same files. */
  private askForDeletions(...about: Parameters<AskForDeletions>): ReturnType<AskForDeletions> {
    const [paths, shared] = about;
    if (shared?.isGone) return this.window.askForDeletions(...about);
    const files = JSON.stringify(paths.toSorted());
    const last = this.deletionQuestion;
    if (last?.files === files) return last.answer;
    const ask = () => this.window.askForDeletions(...about);
    const answer = (last ? last.answer.then(ask, ask) : ask()).finally(() => {
      if (this.deletionQuestion === question) this.deletionQuestion = null;
    });
    const question = { files, answer };
    this.deletionQuestion = question;
    return answer;
  }

  /** Sync may have begun anew since it asked about the same files. */
  private askForLeftovers(...about: Parameters<AskForLeftovers>): ReturnType<AskForLeftovers> {
    const [paths, sharedFolder] = about;
    const files = JSON.stringify(paths.toSorted());
    const asked = this.leftoverQuestions.get(sharedFolder);
    if (asked?.files === files) return asked.answer;
    const answer = this.window.askForLeftovers(...about).finally(() => this.leftoverQuestions.delete(sharedFolder));
    this.leftoverQuestions.set(sharedFolder, { files, answer });
    return answer;
  }

  private async take(role: VaultRole): Promise<void> {
    switch (role.kind) {
      case "idle":
        return this.end();
      case "owner":
        return this.begin().catch(async (error: unknown) => {
          await this.end();
          this.setStatus(notStarted(messageOf(error)));
          throw error;
        });
      default:
        return this.leaveTo(role);
    }
  }

  private async leaveTo(role: Extract<VaultRole, { kind: "observer" | "error" }>): Promise<void> {
    if (role.kind === "error") {
      // Notes take words all the same: they are kept until the folder is back.
      await this.end();
      return this.setStatus(this.outage ? unavailable(this.outage) : role);
    }
    // Whatever is typed from now on could no longer be saved.
    const notes = this.window.pauseNotes();
    try {
      await notes.flush().catch((error: unknown) => console.warn("[sync] some notes could not be saved", error));
      await this.end();
      this.setStatus(role);
    } finally {
      notes.resume();
    }
  }

  private async begin(): Promise<void> {
    const { storage, data } = this.options;
    const { liveDocs, handwriting } = this.window;
    const source = this.source!;
    await this.end();
    const records = await this.takeRecords();
    const sync = await source.open({
      localStateId: this.localStateId,
      records,
      vault: createSyncedVault(storage.fs.createBackgroundIoScope?.() ?? storage.fs, data, (path) =>
        this.ownWrites.lastAt(path),
      ),
      handwriting,
      askForDeletions: (...args) => this.askForDeletions(...args),
      askForLeftovers: (...about) => this.askForLeftovers(...about),
      onTakenOut: (...place) => this.window.tellTakenOut(...place),
      onProgress: () => this.showProgressSoon(),
      onLine: () => this.showProgress(),
    });
    const { engine, line, presence, marks } = sync;
    if (this.isSuspended) line.suspend();
    if (storage.fileSyncBackgroundReconcile) this.endings.push(this.reconcileOnReturn(engine));
    if (presence) {
      data.setSharePresenceProvider(presence);
      this.endings.push(() => data.setSharePresenceProvider(null));
    }
    data.setFileMarks(marks);
    // A note's text may clash on another device, and be settled there or by hand.
    this.endings.push(data.onVaultChange(() => this.showProgressSoon()));
    this.endings.push(
      () => data.setFileMarks(null),
      () => line.close(),
      () => engine.stop(),
      storage.watcher.subscribe(storage.vaultRoot, (event) => engine.look(pathsOf(event))),
    );
    // What is typed gets into its file before the engine ends. An editor saves at the end of a word or a thought.
    this.endings.push(await liveDocs.handOver({ saveLiveDoc: (save) => save().finally(() => engine.hurry()) }));
    const dailyReading = new DailyReading({
      readPart: (part) => engine.readPart(part),
      ...{ state: this.options.state, scope: this.localStateId, now: Date.now },
    });
    this.endings.push(() => dailyReading.dispose());
    this.dailyReading = dailyReading;
    this.sync = sync;
    this.showProgress();
  }

  private reconcileOnReturn(engine: RunningSync["engine"]): () => void {
    let last = Date.now();
    return this.window.onReturn(() => {
      if (Date.now() - last < RECONCILE_MS) return;
      last = Date.now();
      // The whole vault.
      engine.look([""]);
    });
  }

  private async end(): Promise<void> {
    this.sync = null;
    for (const end of this.endings.splice(0).reverse()) {
      try {
        await end();
      } catch (error) {
        console.warn("[sync] something did not end cleanly", error);
      }
    }
  }

  /** Those of this very folder. A copy of it, or one that was restored from a backup, begins with new ones. */
  private async takeRecords(): Promise<FolderRecords> {
    const { storage, state, takeNewLocalStateId } = this.options;
    const { localStateId } = this;
    const onStrangeFolder = () => void this.ownership?.takeAgain();
    const records = new FolderRecords({ fs: storage.fs, state, localStateId, onStrangeFolder });
    const letGo = await this.window.holdName(`quimbel:sync-records:${localStateId}`);
    if (letGo) this.endings.push(letGo);
    if (letGo && (await records.areOfFolder())) {
      this.endings.push(() => records.close());
      return records;
    }
    this.localStateId = await takeNewLocalStateId();
    return this.takeRecords();
  }

  private followStorage(now: StorageAvailability): void {
    this.outage = now.kind === "available" ? null : now;
    if (this.outage) this.ownership?.suspendForStorageOutage();
    else void this.ownership?.resumeAfterStorageOutage();
  }

  private showProgressSoon(): void {
    this.progressTimer ??= setTimeout(() => this.showProgress(), PROGRESS_MS);
  }

  private showProgress(): void {
    clearTimeout(this.progressTimer);
    this.progressTimer = undefined;
    if (!this.sync) return;
    const { engine, line } = this.sync;
    const progress = engine.progress();
    const { pendingLocal, unseen, unread, startFailure, atRest = 0, awaitingNotes = 0, ...known } = progress;
    const { startup = { phase: "connecting" }, pendingRemote, ...files } = known;
    this.startup = { startedAt: this.startup.startedAt, ...startup };
    const moving = whatMoves({ pendingLocal, unseen, pendingRemote, atRest, awaitingNotes });
    const counts = { ...moving, unseen, unread };
    // The line waits for the engine, and would only say that it connects.
    const status = startFailure === undefined ? this.statusOf(line.state, counts) : notStarted(startFailure);
    const isOthersFolder = this.options.workspace ? ({ isOthersFolder: true } as const) : {};
    const clashed = this.options.data
      .listClashedFiles()
      .map((file) => ({ path: notePath(file), isInText: true }) as const);
    const conflicts = [...files.conflicts, ...clashed];
    this.setStatus({ ...status, ...files, ...isOthersFolder, conflicts, conflictCount: conflicts.length });
  }

  private statusOf(line: LineState, counts: SyncCounts): SyncStatus {
    const { pendingLocal, unseen, unread } = counts;
    const pendingRemote = counts.pendingRemote + (this.sync?.remaining() ?? 0);
    const reading = this.reading.follow(unread);
    // What was just taken in is looked at, too, and is no change.
    const local = this.outgoing.follow(pendingLocal - unseen);
    const remote = this.incoming.follow(pendingRemote);
    switch (line.kind) {
      case "connecting":
        return { kind: "initializing", startup: this.startup };
      case "offline":
        return line;
      case "refused":
        return { kind: "error", error: line.error, errorCode: line.errorCode };
      case "open": {
        if (!pendingLocal && !remote) return { kind: "online" };
        const pending = { kind: "syncing", pendingLocal, pendingRemote } as const;
        // One may stand for the end of what the server has, which waits for the files to be read.
        const isReading = reading !== null && reading.total >= MANY_FILES && !local && pendingRemote <= 1;
        if (isReading) return { ...pending, progress: { phase: READING_PHASE, local: reading } };
        if (remote) return { ...pending, progress: { phase: "applying-remote", remote, ...(local && { local }) } };
        return local ? { ...pending, progress: { phase: "uploading-local", local } } : pending;
      }
    }
  }

  private setStatus(bare: SyncStatus): void {
    this.bare = bare;
    const rewriteWarning = this.rewriteWarnings.current;
    const status = rewriteWarning ? { ...bare, rewriteWarning } : bare;
    if (JSON.stringify(status) === JSON.stringify(this.current)) return;
    this.current = status;
    for (const listener of [...this.listeners]) listener(status);
  }
}

type SyncCounts = Pick<EngineProgress, "pendingLocal" | "unseen" | "unread" | "pendingRemote">;

function unavailable({ kind, since }: Exclude<StorageAvailability, { kind: "available" }>): SyncStatus {
  return { kind: "storage-unavailable", reason: kind, since, pendingLocal: 0 };
}

function pathsOf(event: VaultWatchEvent): readonly string[] {
  return event.type === "renamed" ? [event.from, event.to] : [event.path];
}

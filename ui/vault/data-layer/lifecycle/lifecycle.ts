import { isErrorNamed } from "../../../../shared/fs/errors";
import { createIndexChangeBatch } from "../../index/change-batch";
import { notePath } from "../../index/path-rules";
import type { MaintenanceStatus } from "../deps";
import type { DataLayerInternals } from "../internals";
import type { CancellationCheck, InitializationResult, LifecycleOperations } from "../operations/lifecycle";
import { abortError } from "../workspace/workspace-state";

/** What changed while nobody watched is looked for this long after the start, or when it is first needed. */
const DEFERRED_SCAN_DELAY_MS = 100;
/** A storage that failed gets some time. */
const RETRY_DELAY_MS = 30_000;
/** Progress is looked at after so many files, and shown this often: drawing it takes the time of reading some notes. */
const REPORT_EVERY = 50;
const REPORT_MS = 100;

type LifecycleFamily = Pick<
  LifecycleOperations,
  | "init"
  | "suspendForAppBackground"
  | "resumeFromAppBackground"
  | "shutdown"
  | "triggerDeferredScan"
  | "_runDeferredScan"
  | "_isScanOwed"
  | "reconcileStartupSources"
  | "_catchUpVault"
  | "_ensureStartupNote"
  | "_reportInitializationProgress"
>;

export function lifecycleOperations(data: DataLayerInternals): LifecycleFamily {
  const lifecycle = new Lifecycle(data);
  return {
    init: () => lifecycle.init(),
    suspendForAppBackground: () => lifecycle.suspend(),
    resumeFromAppBackground: () => lifecycle.resume(),
    shutdown: () => lifecycle.shutdown(),
    triggerDeferredScan: () => void lifecycle.runOwedScan(),
    _runDeferredScan: () => lifecycle.runOwedScan(),
    _isScanOwed: () => lifecycle.isScanOwed,
    reconcileStartupSources: () => lifecycle.reconcile(),
    _catchUpVault: (check) => catchUpVault(data, check),
    _ensureStartupNote: (noteId) => lifecycle.ensureCurrent(noteId),
    _reportInitializationProgress: (stage, completed, total) => {
      try {
        const counts = completed !== undefined && total !== undefined && { completed, total };
        data.deps.onInitializationProgress?.({ stage, ...counts });
      } catch {
        // Whoever shows the progress must not stop the start.
      }
    },
  };
}

/** Start, rest and end of a data layer. Between them index and vault are brought together in the background. */
class Lifecycle {
  private initialization: Promise<InitializationResult> | null = null;
  private state: "new" | "active" | "resting" | "ended" = "new";
  /** A scan of the whole vault is owed: something may have changed while nobody watched. */
  private owesScan = false;
  private scan: Promise<void> | null = null;
  private scanTimer: ReturnType<typeof setTimeout> | null = null;
  /** Every rest ends a scan that runs, and the search for references that follows it. */
  private untilRest = new AbortController();
  private observerStart: AbortController | null = null;

  constructor(private readonly data: DataLayerInternals) {}

  init(): Promise<InitializationResult> {
    this.initialization ??= this.start();
    return this.initialization;
  }

  private async start(): Promise<InitializationResult> {
    const { data } = this;
    data.index.fetchVaultIndex(data.fs);
    data._reportInitializationProgress("preimage-recovery");
    await data._finishInterruptedFiles().catch((error) => {
      console.warn("An interrupted move could not be finished", error);
    });
    data._reportInitializationProgress("metadata-index");
    const rebuilt = !(await loadIndex(data));
    if (rebuilt) await buildIndex(data);
    data._reportInitializationProgress("references");
    // From here on they hear of every change. As a rule they are loaded after the owed scan, or when somebody asks.
    const references = data._referenceSources();
    if (!data.deps.deferSourceReconciliation) await references.load();
    // Where stored records are trusted, the list of unfinished ones must be read before a change writes it anew.
    else if (data.deps.trustPersistedReferenceFreshness) void references.load();
    data._reportInitializationProgress("property-recovery");
    await finishPropertyChanges(data);
    if (this.state === "ended") throw abortError("The vault was closed while it was opened.");
    this.state = "active";
    data._reportInitializationProgress("observer");
    await this.startObserver();
    // Only now: what changes from here on is seen, and what changed before is found. Whoever hears that the vault is
    // open may ask for that at once.
    this.owesScan = true;
    await data.phases.tell("active");
    if (data.deps.deferSourceReconciliation) {
      // Whoever needs it before has it begin at once.
      if (data.deps.whenShown) void data.deps.whenShown().then(() => this.state === "active" && this.scheduleScan());
      else this.scheduleScan();
    } else {
      data._reportInitializationProgress("source-reconciliation");
      await this.runOwedScan();
    }
    return { vaultReady: true, rebuilt, noteCount: data.index.listNoteMeta().length };
  }

  async suspend(): Promise<void> {
    if (this.state !== "active") return;
    this.state = "resting";
    await this.data.phases.tell("resting");
    await this.rest();
  }

  async resume(): Promise<void> {
    if (this.state !== "resting") return;
    this.state = "active";
    await this.startObserver();
    this.owesScan = true;
    await this.data.phases.tell("active");
    this.scheduleScan();
  }

  async shutdown(): Promise<void> {
    if (this.state === "ended") return;
    const wasReady = this.state !== "new";
    this.state = "ended";
    await this.data.phases.tell("ended");
    await this.rest(wasReady);
    this.data.history.dispose();
    this.data.index.dispose();
  }

  get isScanOwed(): boolean {
    return this.owesScan || this.scan !== null;
  }

  /** Brings index and vault together if that is owed. A failure is only logged. False when nothing was to do. */
  async runOwedScan(): Promise<boolean> {
    if (!this.isScanOwed) return false;
    await this.reconcile().catch((error) => {
      if (!isErrorNamed(error, "AbortError")) console.error("deferred catchUpScan failed", error);
    });
    return true;
  }

  /** Shares a scan that runs. After a failure it is owed still. */
  reconcile(): Promise<void> {
    if (!this.scan && this.owesScan && this.state === "active") {
      this.owesScan = false;
      this.callOffScan();
      this.scan = this.scanVault().finally(() => {
        this.scan = null;
      });
    }
    return this.scan ?? Promise.resolve();
  }

  private async scanVault(): Promise<void> {
    const { data } = this;
    const { signal } = this.untilRest;
    const assertWorkspace = data.workspace.guard();
    const check = () => {
      assertWorkspace();
      if (signal.aborted) throw abortError("Startup replay cancelled");
    };
    const report = (status: MaintenanceStatus) => data.deps.onMaintenanceStatus?.(status);
    report({ kind: "indexing", reason: "startup-reconciliation", scanned: 0 });
    try {
      await data._catchUpVault(check);
      check();
    } catch (error) {
      this.owesScan = true;
      // Called off, it began to compare the files of a workspace that is another one now, or it has to rest.
      const isCalledOff = isErrorNamed(error, "AbortError");
      if (isCalledOff) report({ kind: "idle", reason: "startup-reconciliation" });
      else report({ kind: "repairing", reason: "startup-reconciliation-incomplete" });
      if (this.state === "active") this.scheduleScan(isCalledOff ? DEFERRED_SCAN_DELAY_MS : RETRY_DELAY_MS);
      throw error;
    } finally {
      if (this.state === "active") data._referenceSources().startBackground();
    }
    // The index is as the disk by now. References follow on their own time.
    const references = data._referenceSources();
    const referencesReady = data.deps.trustPersistedReferenceFreshness
      ? references.ensurePrepared({ signal })
      : references.flush({ signal });
    referencesReady.then(
      () => report({ kind: "idle", reason: "startup-reconciliation" }),
      (error) => {
        if (isErrorNamed(error, "AbortError")) report({ kind: "idle", reason: "startup-reconciliation" });
        else report({ kind: "repairing", reason: "startup-reconciliation-incomplete" });
      },
    );
    // That compares every file with what is known of its references, so no other program's change is missing.
    const covered = references.ensurePrepared({ signal }).then(() => {
      check();
      references.markDiscoveryCovered();
    });
    // Whoever asks for references gets the error.
    covered.catch(() => {});
  }

  /**
   * Until the owed scan is through, the index may not know what became of a note while the application was closed.
   * Whoever is about to use one doesn't wait for the others.
   */
  async ensureCurrent(noteId: string): Promise<void> {
    if (!this.isScanOwed) return;
    const { index, fs } = this.data;
    const meta = index.getNoteMeta(noteId);
    // A note that is just being created or adopted has no past.
    if (!meta) return;
    const stat = await fs.stat(notePath(meta));
    if (stat && stat.modifiedAt === meta.lastModified) return;
    // Only the whole vault tells where a missing note is now.
    if (!stat) {
      await this.runOwedScan();
      return;
    }
    const batch = createIndexChangeBatch();
    await index.reindexVaultPath(fs, notePath(meta), "modified", batch, { authoritative: true });
    index.commitIndexChanges(batch);
  }

  private async rest(save = true): Promise<void> {
    const { data } = this;
    this.untilRest.abort();
    this.untilRest = new AbortController();
    this.callOffScan();
    this.observerStart?.abort();
    data.deps.observer?.stop();
    const references = data._referenceSources();
    references.stopBackground();
    await this.scan?.catch(() => {});
    await data._writesSettled();
    if (!save) return;
    await references.flushPersistedProgress().catch((error) => {
      // They are found anew. The index of the notes must not be lost for that.
      console.warn("The references of the vault could not be saved", error);
    });
    await data.index.saveVaultIndex();
  }

  private async startObserver(): Promise<void> {
    const { observer } = this.data.deps;
    if (!observer) return;
    const start = new AbortController();
    this.observerStart = start;
    try {
      await observer.start({ signal: start.signal });
    } catch (error) {
      if (!start.signal.aborted) throw error;
    }
    if (start.signal.aborted) observer.stop();
  }

  private scheduleScan(delayMs = DEFERRED_SCAN_DELAY_MS): void {
    this.callOffScan();
    this.scanTimer = setTimeout(() => void this.runOwedScan(), delayMs);
  }

  private callOffScan(): void {
    if (this.scanTimer !== null) clearTimeout(this.scanTimer);
    this.scanTimer = null;
  }
}

/** An index that can't be read is built anew: it holds nothing that the vault's files don't. */
async function loadIndex(data: DataLayerInternals): Promise<boolean> {
  try {
    return (await data.index.loadVaultIndex(data.fs)) !== null;
  } catch (error) {
    console.warn("The index of the vault can't be read and is built anew", error);
    return false;
  }
}

async function buildIndex(data: DataLayerInternals): Promise<void> {
  let reportedAt = Number.NEGATIVE_INFINITY;
  await data.index.scanVault(data.backgroundFs, {
    yieldEvery: REPORT_EVERY,
    onProgress({ scanned, found }) {
      const now = performance.now();
      if (now - reportedAt < REPORT_MS) return;
      reportedAt = now;
      data._reportInitializationProgress("metadata-index", scanned, found);
    },
  });
  const batch = createIndexChangeBatch();
  batch.fullReset = true;
  await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
}

/** A journal that can't be read concerns one note. The vault opens all the same. */
async function finishPropertyChanges(data: DataLayerInternals): Promise<void> {
  try {
    await data.recoverPropertyAuditMutations();
  } catch (error) {
    console.warn("Interrupted property changes could not be finished", error);
  }
}

async function catchUpVault(data: DataLayerInternals, check?: CancellationCheck): Promise<void> {
  const { index, backgroundFs, workspace } = data;
  const batch = createIndexChangeBatch();
  try {
    if (workspace.isPersonal) await index.catchUpScan(backgroundFs, batch, check);
    else {
      const roots = workspace.policy.roots.filter(({ state = "active" }) => state === "active");
      const paths = roots.map(({ localMountPath }) => localMountPath);
      await index.managedCatchUpScan(backgroundFs, batch, paths, (path) => data._isActiveWorkspaceIndexPath(path));
    }
  } finally {
    // What was found before a failure is in the index already, so everybody has to hear of it.
    index.commitIndexChanges(batch);
  }
}

import { type LifecycleJob, type LifecycleTimers, startLifecycleJob } from "../../shared/lifecycle-job";
import type { ImportRoutine } from "../import/routines/routine";
import type { ImportRunnerHint } from "../import/routines/runner-hints";
import { materialConfigurationSignature } from "../import/routines/signature";
import { codeOf, describeSourceProblem } from "../import/tables/source-problem";
import type { DeviceIdentity } from "../platform/device-identity";
import type { SyncReadiness } from "../sync/sync-readiness";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import {
  type ImportJobError,
  type ImportJobPause,
  type ImportJobReason,
  type ImportJobResult,
  type ImportRoutineJobState,
  type ImportRoutineJobStatus,
  NO_COUNTS,
} from "./records";
import type { AutomaticWrites, ImportRoutineJobRequest } from "./run-routine";

const DEADLINE_MILLISECONDS = 15 * 60_000;
const TIMEOUT_ERROR: ImportJobError = Object.freeze({
  code: "import-job-timeout",
  message: "The import routine exceeded the 15-minute limit.",
});

/** What every routine of a device needs. */
export interface RoutineRunPorts {
  readonly device: DeviceIdentity;
  readonly timers: LifecycleTimers;
  readonly now: () => number;
  getReadiness(): SyncReadiness;
  runRoutine(request: ImportRoutineJobRequest): Promise<ImportJobResult>;
  /**
   * Tells that a routine which this device ran by itself has changed, and waits for another consent. The answer takes that
   * back.
   */
  tellOfEndedConsent(routine: Pick<ImportRoutine, "id" | "name">): () => void;
}

interface BackgroundRoutinePorts extends RoutineRunPorts {
  readonly data: VaultDataLayer;
  isSuspended(): boolean;
  /** Something of its status, or of what it waits for. */
  changed(): void;
  saveState(state: ImportRoutineJobState): void;
}

/** A routine of the open vault, which runs whenever the file that it watches has changed. */
export class BackgroundRoutine {
  private routine: ImportRoutine | null = null;
  private signature = "";
  private hint: ImportRunnerHint | null = null;
  private watchedPath: string | null = null;
  private stopWatching = () => {};
  private isThere = false;
  /** Rises with every look at the file, so that a late answer counts no more. */
  private looks = 0;
  /** Why it is to run, while that waits. */
  private readonly pending = new Set<ImportJobReason>();
  private isAutomatic = false;
  private job: LifecycleJob<ImportJobError> | null = null;
  private takeBackNotice = () => {};

  constructor(
    private state: ImportRoutineJobState,
    private readonly ports: BackgroundRoutinePorts,
  ) {}

  get name(): string {
    return this.routine?.name ?? "";
  }

  get sourcePath(): string {
    return this.routine?.source.assetPath ?? "";
  }

  get materialSignature(): string {
    return this.signature;
  }

  get isRunning(): boolean {
    return this.job !== null;
  }

  get isDue(): boolean {
    return this.pending.size > 0 && this.job === null && this.findPause() === null;
  }

  /** Whether there is anything that somebody could consent to. */
  get mayBeApproved(): boolean {
    return Boolean(this.routine?.automation.autoApply) && this.isThere;
  }

  get hasOwnFile(): boolean {
    return this.routine !== null && !this.routine.source.filePerRun;
  }

  /** Takes the routine as it is stored now, with the device that is to run it. */
  define(routine: ImportRoutine, hint: ImportRunnerHint | null): void {
    const { source, automation } = routine;
    const signature = materialConfigurationSignature(routine);
    const path = automation.watchSource && !source.filePerRun ? source.assetPath : null;
    const isOther = signature !== this.signature;
    this.routine = routine;
    this.signature = signature;
    if (isOther || path === null) this.interrupt("definition-changed");
    const isConsent = automation.autoApply && path !== null && this.state.approval?.materialSignature === signature;
    if (this.state.approval && !isConsent) {
      this.setState({ approval: null });
      // A renamed folder is enough, and nobody looks at the settings then.
      const isMissed = automation.autoApply && path !== null && this.state.localRunner;
      if (isMissed) this.takeBackNotice = this.ports.tellOfEndedConsent(routine);
    }
    this.takeHint(hint);
    if (path !== this.watchedPath) this.watch(path);
    else if (isOther) void this.look("settings-change");
    this.followAutomation();
  }

  private takeHint(hint: ImportRunnerHint | null): void {
    this.hint = hint;
    if (this.state.localRunner && !this.isExpected) this.setState({ localRunner: false });
  }

  private get isExpected(): boolean {
    return this.hint?.deviceId === this.ports.device.id;
  }

  private watch(path: string | null): void {
    const { data, changed } = this.ports;
    this.stopWatching();
    this.watchedPath = path;
    this.isThere = false;
    this.pending.clear();
    this.stopWatching = path === null ? () => {} : data.onVaultFileChange(path, () => void this.look("asset-change"));
    if (path !== null) void this.look("startup");
    changed();
  }

  /** Looks whether the file is there. Whatever led to this is a reason to run. */
  private async look(reason: ImportJobReason): Promise<void> {
    const { watchedPath: path, ports } = this;
    if (path === null) return;
    this.looks += 1;
    const own = this.looks;
    const stat = await ports.data.statFile(path).catch(() => null);
    if (own !== this.looks || path !== this.watchedPath) return;
    this.isThere = stat?.kind === "file";
    if (this.isThere) this.pending.add(reason);
    else this.pending.clear();
    this.followAutomation();
    ports.changed();
  }

  setState(change: Partial<ImportRoutineJobState>): void {
    this.state = { ...this.state, ...change };
    if (change.approval) this.takeBackNotice();
    this.ports.saveState(this.state);
    this.followAutomation();
    this.ports.changed();
  }

  /** Makes this device the one that writes by itself. The vault knows of it already. */
  designate(hint: ImportRunnerHint): void {
    this.hint = hint;
    this.setState({ localRunner: true });
  }

  /** What could only be previewed is written as soon as it may be, and what is written stops as soon as it may not. */
  followAutomation(): void {
    const isAutomatic = this.findAutomationPause() === null;
    if (isAutomatic === this.isAutomatic) return;
    this.isAutomatic = isAutomatic;
    if (!isAutomatic) this.interrupt("automation-paused");
    else if (this.isThere) this.pending.add("settings-change");
  }

  /** Nobody sees the window. */
  suspend(): void {
    this.pending.clear();
    this.interrupt("app-suspended");
  }

  /** Somebody sees it again. Notes may have changed meanwhile, so all is looked at anew. */
  resume(): void {
    void this.look("startup");
  }

  private interrupt(reason: string): void {
    this.job?.abort(reason);
  }

  /** Why nothing can run. */
  private findPause(): ImportJobPause | null {
    const { isSuspended, getReadiness } = this.ports;
    if (isSuspended()) return "app-suspended";
    if (!getReadiness().known) return "vault-not-ready";
    return this.isThere ? null : "source-unavailable";
  }

  /** Why what runs may write nothing. */
  private findAutomationPause(): ImportJobPause | null {
    const { syncConfigured, initialCatchUpComplete } = this.ports.getReadiness();
    const { approval, localRunner } = this.state;
    if (!this.routine?.automation.autoApply) return "preview-only";
    if (!approval) return "approval-required";
    if (!this.hint) return "runner-not-designated";
    if (!localRunner || !this.isExpected) return "runner-taken-over";
    return syncConfigured && !initialCatchUpComplete ? "initial-catch-up" : null;
  }

  run(): void {
    const { routine, ports } = this;
    if (!routine) return;
    const reasons = [...this.pending];
    this.pending.clear();
    const approvalId = this.findAutomationPause() === null ? this.state.approval?.id : undefined;
    const writes = approvalId === undefined ? null : this.automaticWrites(approvalId);
    const now = () => new Date(ports.now()).toISOString();
    const begun = { runId: `import-${crypto.randomUUID()}`, startedAt: now(), reasons };
    let result: ImportJobResult | null = null;
    const job: LifecycleJob<ImportJobError> = startLifecycleJob<ImportJobError>({
      timers: ports.timers,
      deadlineMilliseconds: DEADLINE_MILLISECONDS,
      timeoutError: TIMEOUT_ERROR,
      async run(signal) {
        result = await ports.runRoutine({ data: ports.data, routine, writes, signal });
      },
      mapFailure(error) {
        console.warn(`[imports] the routine “${routine.name}” could not run:`, error);
        const message = describeSourceProblem(error) || "The import routine job failed.";
        return { code: codeOf(error) || "import-job-failed", message };
      },
      onFinish: (outcome, error) => {
        if (this.job !== job) return;
        this.job = null;
        const ended = outcome === "success" ? "failed" : outcome;
        const came = result ?? { outcome: ended, previewId: null, counts: NO_COUNTS };
        this.setState({ lastRun: { ...begun, ...came, finishedAt: now(), error } });
      },
    });
    this.job = job;
    ports.changed();
  }

  /** Consent is asked for once more right before anything is written. */
  private automaticWrites(approvalId: string): AutomaticWrites {
    return {
      approvalId,
      runIdOf: (work) => {
        const { runId: known } = this.state;
        if (known?.startsWith(work)) return known;
        const runId = `${work}.${crypto.randomUUID()}`;
        this.setState({ runId });
        return runId;
      },
      authorize: async (request) => {
        const isSame =
          request.approvalId === this.state.approval?.id &&
          materialConfigurationSignature(request.routine) === this.signature;
        const code = request.signal?.aborted ? "cancelled" : isSame ? null : "approval-invalid";
        const reason = code ?? this.findPause() ?? this.findAutomationPause();
        return { allowed: reason === null, code: reason };
      },
    };
  }

  status(): ImportRoutineJobStatus {
    const { hint, state, isThere } = this;
    return {
      watching: isThere,
      running: this.isRunning,
      approved: state.approval !== null,
      localRunner: state.localRunner,
      expectedRunner: hint && { label: hint.label, isThisDevice: this.isExpected },
      automationPausedReason: this.findPause() ?? this.findAutomationPause(),
      lastRun: state.lastRun,
    };
  }

  /** Ends it here. What this device remembers of it stays. */
  dispose(): void {
    const { job } = this;
    this.takeBackNotice();
    this.job = null;
    job?.abort("routine-ended");
    this.stopWatching();
    this.watchedPath = null;
    this.isThere = false;
    this.pending.clear();
  }
}

import { type LifecycleJob, type LifecycleTimers, startLifecycleJob } from "../../../../shared/lifecycle-job";
import type { JobDeclaration } from "../../../records/plugin-api/jobs";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";
import {
  JOB_REASONS,
  type PluginJobReason,
  type PluginJobRunRecord,
  type PluginJobStatus,
} from "../../../records/plugin-api/method-values";
import { isErrorCode } from "../../../records/plugin-api/text-rules";
import type { JobCancellation, JobFailure, JobPause, PluginJobReadiness } from "./job-records";

/** All jobs of one running plug-in. */
export interface JobOwner {
  readonly pluginId: string;
  readonly sideEffecting: boolean;
  /** Whether it takes requests now. */
  readonly isOpen: boolean;
  readonly jobs: ReadonlyMap<string, Job>;
  /** Why its jobs don't start by themselves. */
  findPause(readiness: PluginJobReadiness): JobPause | null;
  changed(): void;
}

/** What a job is told when it runs. */
export interface JobRun {
  readonly reason: PluginJobReason;
  readonly reasons: readonly PluginJobReason[];
  readonly signal: AbortSignal;
}

/** One job, with all that waits for it. Only the queue changes it. */
export class Job {
  readonly id: string;
  readonly pending = new Set<PluginJobReason>();
  /** Who asked for it by hand, and waits for the end of that run. */
  readonly waiters: ((record: PluginJobRunRecord | null) => void)[] = [];
  running: LifecycleJob<JobFailure> | null = null;
  skipped = 0;
  lastSkippedAt: string | null = null;
  lastRun: PluginJobRunRecord | null = null;

  constructor(
    readonly owner: JobOwner,
    readonly declaration: JobDeclaration,
    readonly work: (run: JobRun) => unknown,
  ) {
    this.id = `${owner.pluginId}:${declaration.id}`;
  }
}

/** Asks a person whether a job may run although something has yet to arrive. */
export interface ManualJobRequest {
  readonly pluginId: string;
  readonly jobId: string;
  readonly title: string;
  readonly reasons: readonly ("vault-not-ready" | "initial-catch-up" | "plugin-secret-migration" | "offline")[];
}

export interface JobQueuePorts {
  readonly now: () => number;
  readonly timers: LifecycleTimers;
  getReadiness(): PluginJobReadiness;
  confirmManual(request: ManualJobRequest): Promise<boolean>;
}

const { jobConcurrentPerPlugin, jobConcurrentGlobal, jobDeadlineMilliseconds } = PLUGIN_LIMITS;
const TIMEOUT: JobFailure = Object.freeze({
  code: "timeout",
  message: "The plugin job exceeded the 15-minute limit.",
});

/** Runs the jobs of all plug-ins, each once at a time and not too many at once. */
export class JobQueue {
  /** In the order in which they came. */
  private readonly owners = new Set<JobOwner>();
  private readonly running = new Set<Job>();
  private isDraining = false;

  constructor(private readonly ports: JobQueuePorts) {}

  add(owner: JobOwner): void {
    this.owners.add(owner);
  }

  remove(owner: JobOwner): void {
    this.owners.delete(owner);
  }

  /** What triggers ask for. While the job runs, or its plug-in rests, the request is dropped. */
  request(job: Job, reason: PluginJobReason): void {
    if (!isLive(job)) return;
    if (job.running) this.skip(job);
    else job.pending.add(reason);
    job.owner.changed();
    this.drain();
  }

  /**
   * Runs a job whatever holds back its triggers, and gives what became of it. Null when it runs already, when somebody
   * thought better of it, and when it was stopped.
   */
  async runManual(job: Job): Promise<PluginJobRunRecord | null> {
    const { owner } = job;
    if (isLive(job) && !job.running) {
      const { id: jobId, declaration } = job;
      const reasons = owner.sideEffecting ? warningsOf(this.ports.getReadiness()) : [];
      const request = Object.freeze({ pluginId: owner.pluginId, jobId, title: declaration.title, reasons });
      if (reasons.length > 0 && !(await this.ports.confirmManual(request))) return null;
    }
    if (!isLive(job)) return null;
    if (!job.running) {
      return new Promise((resolve) => {
        job.waiters.push(resolve);
        this.request(job, "manual");
      });
    }
    this.skip(job);
    owner.changed();
    return null;
  }

  private skip(job: Job): void {
    job.skipped += 1;
    job.lastSkippedAt = this.time();
  }

  cancel(job: Job, reason: JobCancellation): void {
    job.pending.clear();
    for (const resolve of job.waiters.splice(0)) resolve(null);
    job.running?.abort(reason, "cancelled", cancelled("The plugin job was cancelled."));
    job.owner.changed();
  }

  /** Stops what nobody asked for by hand. */
  cancelScheduled(owner: JobOwner, reason: JobCancellation): void {
    for (const job of owner.jobs.values()) {
      for (const each of [...job.pending]) if (each !== "manual") job.pending.delete(each);
      if (job.lastRun?.reason === "manual") continue;
      job.running?.abort(reason, "cancelled", cancelled("The scheduled plugin job was cancelled."));
    }
    owner.changed();
  }

  /** Starts what may start, in the next step: much can be asked for in this one. */
  drain(): void {
    if (this.isDraining) return;
    this.isDraining = true;
    queueMicrotask(() => {
      this.isDraining = false;
      let hasStarted: boolean;
      do {
        hasStarted = false;
        // One job of each plug-in in turn, so that none keeps the others waiting.
        for (const owner of [...this.owners]) if (this.startNext(owner)) hasStarted = true;
      } while (hasStarted);
    });
  }

  private startNext(owner: JobOwner): boolean {
    for (const job of owner.jobs.values()) {
      if (job.pending.size === 0 || job.running || this.pauseOf(job) !== null) continue;
      this.start(job);
      return true;
    }
    return false;
  }

  /** Why the job would not start now if it were asked for. */
  private pauseOf(job: Job): JobPause | null {
    const { owner } = job;
    const pause = job.pending.has("manual") ? null : owner.findPause(this.ports.getReadiness());
    if (pause !== null || job.pending.size === 0) return pause;
    const own = [...this.running].filter((each) => each.owner === owner).length;
    return own >= jobConcurrentPerPlugin || this.running.size >= jobConcurrentGlobal ? "capacity" : null;
  }

  private start(job: Job): void {
    const { owner, waiters } = job;
    const reasons = Object.freeze(JOB_REASONS.filter((reason) => job.pending.has(reason)));
    // What a person asked for goes on as such, whatever else it serves.
    const reason = reasons.includes("manual") ? "manual" : reasons[0]!;
    const startedAt = this.time();
    job.pending.clear();
    job.lastRun = Object.freeze({ startedAt, finishedAt: null, reason, reasons, outcome: "running", error: null });
    job.running = startLifecycleJob<JobFailure>({
      timers: this.ports.timers,
      deadlineMilliseconds: jobDeadlineMilliseconds,
      timeoutError: TIMEOUT,
      run: (signal) => job.work(Object.freeze({ reason, reasons, signal })),
      mapFailure: describeFailure,
      onFinish: (outcome, error) => {
        job.running = null;
        this.running.delete(job);
        const record = Object.freeze({ startedAt, finishedAt: this.time(), reason, reasons, outcome, error });
        job.lastRun = record;
        for (const resolve of waiters.splice(0)) resolve(outcome === "cancelled" ? null : record);
        owner.changed();
        this.drain();
      },
    });
    this.running.add(job);
    owner.changed();
  }

  statusOf(job: Job, triggerProblem: JobPause | null): PluginJobStatus {
    const { id, declaration, owner, pending, lastRun } = job;
    return Object.freeze<PluginJobStatus>({
      id,
      localId: declaration.id,
      title: declaration.title,
      sideEffecting: owner.sideEffecting,
      running: job.running !== null,
      pending: pending.size > 0,
      pendingReasons: Object.freeze(JOB_REASONS.filter((reason) => pending.has(reason))),
      pausedReason: job.running ? null : (this.pauseOf(job) ?? triggerProblem),
      skippedWhileRunning: job.skipped,
      lastSkippedAt: job.lastSkippedAt,
      lastRun,
    });
  }

  private time(): string {
    return new Date(this.ports.now()).toISOString();
  }
}

/** Whether the job can still be asked for. */
function isLive(job: Job): boolean {
  return job.owner.isOpen && job.owner.jobs.get(job.declaration.id) === job;
}

function warningsOf(readiness: PluginJobReadiness): ManualJobRequest["reasons"] {
  const { dataReady, syncConfigured, initialCatchUpComplete, secretMigrationComplete, online } = readiness;
  const warnings: readonly (readonly [boolean, ManualJobRequest["reasons"][number]])[] = [
    [!dataReady, "vault-not-ready"],
    [syncConfigured && !initialCatchUpComplete, "initial-catch-up"],
    [syncConfigured && !secretMigrationComplete, "plugin-secret-migration"],
    [syncConfigured && !online, "offline"],
  ];
  return Object.freeze(warnings.filter(([holds]) => holds).map(([, warning]) => warning));
}

function cancelled(message: string): JobFailure {
  return Object.freeze({ code: "cancelled", message });
}

/** The plug-in's own words are never kept; they may hold anything. */
function describeFailure(error: unknown): JobFailure {
  return Object.freeze({ code: codeOf(error) ?? "plugin-job-failed", message: "The plugin job failed." });
}

function codeOf(error: unknown): string | null {
  try {
    const code = typeof error === "object" && error !== null && "code" in error ? error.code : null;
    return isErrorCode(code) ? code : null;
  } catch {
    return null; // an accessor of the plug-in that throws
  }
}

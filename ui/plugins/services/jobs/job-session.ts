/*
 * Holds the jobs of one running plug-in from registration through activation to disposal. Jobs
 * registered while the session starts wait until activate has opened the runner designation, built
 * the triggers and let older sessions of the plug-in be disposed. After that, a changed setting, a
 * regained approval or a return from suspension leads back to refreshTriggers, which drops what
 * was armed and arms anew. Requests go to the shared queue, and findPause tells why they have to
 * wait. Disposal is final, and it stops the triggers before it cancels the jobs.
 */
import { jsonEqual } from "../../../../shared/json/values";
import { compareNames } from "../../../../shared/name-order";
import { deepFreeze } from "../../../note/properties/plain-data";
import type { DeviceIdentity } from "../../../platform/device-identity";
import type { JobDeclaration } from "../../../records/plugin-api/jobs";
import type { PluginManifestV2 } from "../../../records/plugin-api/manifest";
import type { Disposable, PluginMethods } from "../../../records/plugin-api/method-types";
import type {
  PluginJobRunContext,
  PluginJobRunRecord,
  PluginJobStatus,
} from "../../../records/plugin-api/method-values";
import { CHECKPOINT_PREFIX } from "../../../records/plugin-services/storage-document";
import { PluginHostError, type ReportPluginError } from "../../contracts/errors";
import type { PluginScope } from "../../contracts/scope";
import type { JobSession, PluginIdentity, StorageSession } from "../../contracts/sessions";
import { Job, type JobOwner, type JobQueue, type JobRun } from "./job-queue";
import {
  hasSideEffects,
  type JobCancellation,
  type JobPause,
  type PluginJobReadiness,
  type PluginJobRunnerStatus,
} from "./job-records";
import { type JobTriggerPorts, JobTriggers, settingOf, type TriggerTimers } from "./job-triggers";
import { RunnerDesignation } from "./runner-designation";
import type { PluginJobRunnerStore } from "./runner-record";

/** What the jobs of one running plug-in work with. */
export interface JobSessionRequest {
  readonly plugin: PluginIdentity;
  readonly manifest: PluginManifestV2;
  readonly scope: PluginScope;
  readonly storage: StorageSession;
  readonly subscribeNotes: JobTriggerPorts["subscribeNotes"];
}

/** What the sessions of all plug-ins share. */
export interface JobSessionPorts {
  readonly queue: JobQueue;
  readonly device: DeviceIdentity;
  readonly runnerStore: PluginJobRunnerStore;
  readonly timers: TriggerTimers;
  readonly now: () => number;
  readonly reportError: ReportPluginError;
  /** It takes the place of whatever ran of its plug-in before. */
  activated(session: PluginJobSession): void;
  changed(session: PluginJobSession): void;
  disposed(session: PluginJobSession): void;
}

/** The jobs of one running plug-in: what it registered, what triggers them, and which device is to run them. */
export class PluginJobSession implements JobSession, JobOwner {
  readonly pluginId: string;
  readonly sideEffecting: boolean;
  readonly jobs = new Map<string, Job>();
  private readonly declarations: readonly JobDeclaration[];
  private readonly runner: RunnerDesignation;
  private readonly listeners = new Set<(statuses: readonly PluginJobStatus[]) => void>();
  private readonly stopFollowingScope: () => void;
  /**
   * Null until activate has opened the runner designation, so refreshTriggers does nothing before
   * then.
   */
  private triggers: JobTriggers | null = null;
  private settings: Disposable | null = null;
  private state: "starting" | "active" | "disposed" = "starting";
  private isSuspended = false;
  /**
   * Starts as true, so a plug-in for which setApproval isn't called is not held back by approval.
   */
  private isApproved = true;
  private hasAskedForStartup = false;

  constructor(
    private readonly request: JobSessionRequest,
    private readonly ports: JobSessionPorts,
  ) {
    const { plugin, manifest, scope, storage } = request;
    this.pluginId = plugin.id;
    this.sideEffecting = hasSideEffects(plugin.permissions);
    this.declarations = manifest.contributes.jobs ?? [];
    this.runner = new RunnerDesignation({
      ...{ pluginId: plugin.id, storage, device: ports.device, runnerStore: ports.runnerStore, now: ports.now },
      moved: (isHere) => {
        if (isHere) void this.refreshTriggers();
        else this.stopScheduled("runner-takeover-observed");
      },
      changed: () => this.changed(),
    });
    const onAbort = () => this.dispose("scope-aborted");
    scope.signal.addEventListener("abort", onAbort, { once: true });
    this.stopFollowingScope = () => scope.signal.removeEventListener("abort", onAbort);
    // Aborting the scope and disposing of it both end the session. Whichever comes first sets the
    // reason, since dispose returns at once on a second call.
    scope.trackDisposable(() => this.dispose("scope-disposed"));
  }

  get isActive(): boolean {
    return this.state === "active";
  }

  /**
   * Unlike isActive, this is also true while the session is still starting.
   */
  get isOpen(): boolean {
    return this.state !== "disposed" && !this.isSuspended;
  }

  register(declaration: JobDeclaration, run: (context: PluginJobRunContext) => unknown): Disposable {
    const { id } = declaration;
    const declared = this.declarations.find((each) => each.id === id);
    if (this.state === "disposed") throw refusal("scope.disposed", "A disposed plugin scope cannot register jobs.");
    if (!declared) throw refusal("plugin-jobs.undeclared", `The job "${id}" is not declared by this plugin.`);
    if (!jsonEqual(declared, declaration)) {
      const message = `Registered job "${id}" does not match its manifest declaration.`;
      throw refusal("plugin-jobs.declaration-mismatch", message);
    }
    if (typeof run !== "function") {
      throw refusal("plugin-jobs.invalid-runner", "A plugin job registration requires a run callback.");
    }
    if (this.jobs.has(id)) throw refusal("plugin-jobs.duplicate", `Job "${id}" is already registered.`);
    // The job gets the declaration from the manifest, not the equal object that the plug-in
    // passed, so changing that object later has no effect on the triggers.
    const job: Job = new Job(this, declared, async (context) => {
      try {
        return await run(this.contextOf(job, context));
      } catch (error) {
        // An error thrown after the run was told to stop is not reported. It is thrown on in both
        // cases, so the caller of the run still sees the failure.
        if (!context.signal.aborted) this.ports.reportError(error, { pluginId: this.pluginId, phase: `job ${id}` });
        throw error;
      }
    });
    this.jobs.set(id, job);
    this.changed();
    // Without effect while the session starts: activate arms the triggers of those registrations
    // together. For a job registered later, this is what arms it.
    void this.refreshTriggers();
    return {
      dispose: () => {
        // After a disposal the same id can be registered again. Comparing the job itself keeps an
        // old handle from removing its successor, and makes a second dispose harmless.
        if (this.jobs.get(id) !== job) return;
        this.ports.queue.cancel(job, "job-registration-disposed");
        this.jobs.delete(id);
        this.changed();
        void this.refreshTriggers();
      },
    };
  }

  /**
   * Throws with the ids of the jobs still missing. Having no declared jobs counts as complete.
   */
  validateComplete(): true {
    const missing = this.declarations.map(({ id }) => id).filter((id) => !this.jobs.has(id));
    if (missing.length === 0) return true;
    const message = `Activation did not register every declared job: ${missing.join(", ")}.`;
    throw refusal("plugin-jobs.incomplete", message);
  }

  async activate(watchAsset: PluginMethods["assets.watch"]): Promise<void> {
    if (this.state !== "starting") return;
    this.validateComplete();
    const { storage, subscribeNotes } = this.request;
    await this.runner.open();
    // The session may have been disposed of during the wait. Going on would leave a settings
    // subscription that nobody ends, because dispose has already run.
    if (this.state !== "starting") return this.runner.close();
    // Triggers without a setting add null to this set, which matches no changed key.
    const used = new Set(this.declarations.flatMap(({ triggers }) => triggers.map(settingOf)));
    this.settings = storage.settings.subscribe((keys) => {
      if (keys.some((key) => used.has(key))) void this.refreshTriggers();
    });
    this.triggers = new JobTriggers({
      ...{ pluginId: this.pluginId, timers: this.ports.timers, settings: storage.settings, subscribeNotes, watchAsset },
      request: (job, reason) => this.ports.queue.request(job, reason),
    });
    this.state = "active";
    // The state is set before this call, because refreshTriggers returns early unless the session
    // is active. The controller disposes of the plug-in's other sessions here, so the old
    // version's triggers are stopped before those of the new one are armed.
    this.ports.activated(this);
    await this.refreshTriggers();
  }

  /** Watches for what starts the jobs, if this device is to run them now. */
  private async refreshTriggers(): Promise<void> {
    const { triggers } = this;
    if (!triggers || !this.isActive) return;
    // Besides dropping what is armed, this makes an arm call that is still reading settings give
    // up, so overlapping refreshes don't arm twice.
    triggers.stop();
    if (this.isSuspended) return;
    // Startup is requested once in the life of a session. If it is activated while suspended, the
    // return above leaves the flag unset, and the request follows on the first refresh after it
    // comes back. Jobs registered after that get no startup request.
    if (!this.hasAskedForStartup) {
      this.hasAskedForStartup = true;
      for (const job of this.jobs.values()) {
        if (job.declaration.triggers.some(({ type }) => type === "startup")) this.ports.queue.request(job, "startup");
      }
    }
    // A plug-in without side effects is armed on each device. One with side effects needs both its
    // approval and the runner here; otherwise its triggers stay stopped, though the queue is still
    // drained.
    if (!this.sideEffecting || (this.isApproved && this.runner.isHere)) await triggers.arm(this.jobs.values());
    this.ports.queue.drain();
    this.changed();
  }

  /**
   * The first reason that applies wins, so the order matters. For example, a plug-in without side
   * effects gets null as soon as the data is ready, even if the initial catch-up isn't complete.
   * With side effects, approval and a free runner but no sync configured, the result is null too,
   * as the catch-up and the secret migration count only with sync.
   */
  findPause(readiness: PluginJobReadiness): JobPause | null {
    const { dataReady, syncConfigured, initialCatchUpComplete, secretMigrationComplete } = readiness;
    if (this.isSuspended) return "app-suspended";
    if (!dataReady) return "vault-not-ready";
    if (!this.sideEffecting) return null;
    if (!this.isApproved) return "approval-required";
    const pause = this.runner.findPause();
    if (pause !== null || !syncConfigured) return pause;
    if (!initialCatchUpComplete) return "initial-catch-up";
    return secretMigrationComplete ? null : "plugin-secret-migration";
  }

  /** Ends what nobody asked for by hand. Nothing triggers a job until the triggers are refreshed. */
  private stopScheduled(reason: JobCancellation): void {
    this.triggers?.stop();
    this.ports.queue.cancelScheduled(this, reason);
  }

  async designateRunner(): Promise<PluginJobRunnerStatus> {
    if (this.state === "disposed") throw unavailable();
    await this.runner.designate();
    await this.refreshTriggers();
    return this.runnerStatus();
  }

  async releaseRunner(): Promise<PluginJobRunnerStatus> {
    if (this.state === "disposed") return this.runnerStatus();
    try {
      await this.runner.release();
    } finally {
      // Runs even if the release fails, and goes by where the runner is now: if it is still here,
      // the scheduled work goes on.
      if (!this.runner.isHere) this.stopScheduled("runner-designation-released");
    }
    return this.runnerStatus();
  }

  runnerStatus(): PluginJobRunnerStatus {
    return this.runner.status(this.sideEffecting);
  }

  /** Whether everything that the plug-in may ask on the network was approved here. */
  setApproval(isApproved: boolean): void {
    if (this.isApproved === isApproved) return;
    this.isApproved = isApproved;
    if (isApproved) void this.refreshTriggers();
    else this.stopScheduled("approval-lost");
    this.changed();
  }

  /** While nobody sees the window, no job runs, and none waits for it to come back. */
  setSuspended(isSuspended: boolean): void {
    if (this.state === "disposed" || this.isSuspended === isSuspended) return;
    this.isSuspended = isSuspended;
    // Unlike a lost approval, which ends scheduled work alone, suspension also cancels runs
    // started by hand. The refresh below then stops the triggers, or arms them again on return.
    if (isSuspended) this.cancelAll("app-suspended");
    void this.refreshTriggers();
    this.changed();
  }

  private cancelAll(reason: JobCancellation): void {
    // Goes through a copy, so that registrations which come or go during a cancellation don't
    // change which jobs are visited.
    for (const job of [...this.jobs.values()]) this.ports.queue.cancel(job, reason);
  }

  triggerCommand(commandId: string): Promise<readonly (PluginJobRunRecord | null)[]> {
    const isBound = ({ declaration }: Job) =>
      declaration.triggers.some((trigger) => trigger.type === "command" && trigger.command === commandId);
    // The results keep the order of registration. No bound job gives an empty list, and one
    // rejected run rejects the whole call.
    return Promise.all([...this.jobs.values()].filter(isBound).map((job) => this.ports.queue.runManual(job)));
  }

  async runManual(localId: string): Promise<PluginJobRunRecord | null> {
    // As this method is async, an unknown id becomes a rejection, whereas status throws directly.
    return this.ports.queue.runManual(this.jobOf(localId));
  }

  status(localId: string): PluginJobStatus {
    return this.statusOf(this.jobOf(localId));
  }

  statuses(): readonly PluginJobStatus[] {
    const jobs = [...this.jobs.values()].sort((a, b) => compareNames(a.id, b.id));
    return Object.freeze(jobs.map((job) => this.statusOf(job)));
  }

  private statusOf(job: Job): PluginJobStatus {
    // The queue doesn't know about unusable settings, so that pause is handed to it from the
    // triggers.
    return this.ports.queue.statusOf(job, this.triggers?.broken.has(job) ? "invalid-trigger-setting" : null);
  }

  private jobOf(localId: string): Job {
    const job = this.jobs.get(localId);
    if (job) return job;
    throw refusal("plugin-jobs.not-found", `Job "${localId}" is not registered.`);
  }

  /** The listener hears the statuses at once, and after every change. */
  subscribe(listener: (statuses: readonly PluginJobStatus[]) => void): Disposable {
    // One of its own for each call, so that the same function can listen twice.
    const call: typeof listener = (statuses) => listener(statuses);
    this.listeners.add(call);
    callSafely(() => call(this.statuses()));
    return { dispose: () => void this.listeners.delete(call) };
  }

  tell(statuses: readonly PluginJobStatus[]): void {
    // Goes through a copy, so a listener that subscribes or unsubscribes meanwhile doesn't disturb
    // this round.
    for (const listener of [...this.listeners]) callSafely(() => listener(statuses));
  }

  changed(): void {
    this.ports.changed(this);
  }

  dispose(reason: JobCancellation = "plugin-disabled"): void {
    if (this.state === "disposed") return;
    // Set first, so that calls coming back from the steps below find the session disposed and
    // return. The triggers then stop before the cancellation, so they can't ask for new runs in
    // between.
    this.state = "disposed";
    this.stopFollowingScope();
    this.triggers?.stop();
    this.settings?.dispose();
    this.runner.close();
    this.cancelAll(reason);
    this.listeners.clear();
    this.ports.disposed(this);
  }

  private contextOf(job: Job, { reason, reasons, signal }: JobRun): PluginJobRunContext {
    const { synced } = this.request.storage.storage;
    // The key depends on the job's id and not on the run, so a later run finds the checkpoint that
    // an earlier one left.
    const key = CHECKPOINT_PREFIX + job.declaration.id;
    const assertRunning = () => {
      if (signal.aborted || this.state === "disposed") {
        throw refusal("cancelled", "The plugin job run is no longer active.");
      }
    };
    // Checks both before and after the step. If the signal aborts while a set is under way, the
    // plug-in gets the cancelled error although the value may have been written.
    const whileRunning = async <T>(step: () => Promise<T>): Promise<T> => {
      assertRunning();
      const result = await step();
      assertRunning();
      return result;
    };
    const checkpoint = Object.freeze<PluginJobRunContext["checkpoint"]>({
      // Frozen, so a job changes its checkpoint through set and not by altering the value it was
      // given.
      get: () => whileRunning(async () => deepFreeze(await synced.get(key))),
      set: (value) => whileRunning(() => synced.set(key, value)),
      delete: () => whileRunning(() => synced.delete(key)),
    });
    return Object.freeze({ jobId: job.id, reason, reasons, signal, checkpoint });
  }
}

/** A plug-in's listener harms nobody else. */
function callSafely(work: () => void): void {
  try {
    work();
  } catch (error) {
    console.warn("[plugins] a listener to jobs failed:", error);
  }
}

export function unavailable(): PluginHostError {
  return refusal("workspace-unavailable", "The plugin job scope is unavailable.");
}

function refusal(code: string, message: string): PluginHostError {
  return new PluginHostError(code, message);
}

/*
 * Turns the declared triggers of a plug-in's jobs into running timers, note subscriptions and file
 * watches, and turns their events into requests. Each arm call first stops what the last one set
 * up, then reads the settings one by one, collecting jobs by note and by path so that they share a
 * subscription or a watch. A job whose setting can't be used lands in broken, while its other
 * triggers are still armed. Since reading takes time, a turn number lets a newer stop or arm
 * overrule an older one.
 */
import type { JobTrigger } from "../../../records/plugin-api/jobs";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";
import type { Disposable, PluginMethods } from "../../../records/plugin-api/method-types";
import type { PluginJobReason } from "../../../records/plugin-api/method-values";
import type { JsonValue } from "../../../records/plugin-api/shapes";
import { isByPlugin } from "../../../vault/index/changed-by";
import type { StorageSession } from "../../contracts/sessions";
import type { NoteChange } from "../note-changes";
import type { Job } from "./job-queue";

export interface TriggerTimers {
  setInterval(callback: () => void, delayMs: number): unknown;
  clearInterval(timer: unknown): void;
}

export interface JobTriggerPorts {
  readonly pluginId: string;
  readonly timers: TriggerTimers;
  readonly settings: Pick<StorageSession["settings"], "get">;
  /** Tells of changed notes that plug-ins can see, all of one operation at once. */
  subscribeNotes(listener: (changes: readonly NoteChange[]) => void): Disposable;
  /** As the plug-in could call it: without the permission it throws. */
  readonly watchAsset: PluginMethods["assets.watch"];
  request(job: Job, reason: PluginJobReason): void;
}

/** The settings whose value decides when a job runs. */
export function settingOf(trigger: JobTrigger): string | null {
  // An interval with fixed minutes and no setting gives null, as do triggers such as startup and
  // command.
  switch (trigger.type) {
    case "interval-while-active":
      return trigger.minutesSetting ?? null;
    case "vault-change":
      return trigger.noteSetting;
    case "asset-change":
      return trigger.pathSetting;
    default:
      return null;
  }
}

/** Watches for all that starts the jobs of one plug-in: clocks, notes and files. */
export class JobTriggers {
  /** Jobs one of whose triggers can't work, as its setting stands. */
  readonly broken = new Set<Job>();
  private armed: Disposable[] = [];
  /** Settings take a moment to be read. Of several attempts the last one counts. */
  private turn = 0;

  constructor(private readonly ports: JobTriggerPorts) {}

  stop(): void {
    // Makes any arm call still waiting for a setting give up when it resumes.
    this.turn += 1;
    this.broken.clear();
    // The list is emptied before anything is disposed of, so nothing is disposed of twice.
    for (const each of this.armed.splice(0)) each.dispose();
  }

  async arm(jobs: Iterable<Job>): Promise<void> {
    this.stop();
    const { turn } = this;
    const notes = new Map<string, Set<Job>>();
    const assets = new Map<string, Set<Job>>();
    // A copy, because jobs can be registered or removed during the waits in the loop.
    for (const job of [...jobs]) {
      for (const trigger of job.declaration.triggers) {
        const value = await this.read(trigger);
        // Say this call has turn 5 and another one begins during the wait, making it 6. This one
        // then returns; timers it had already armed were disposed of by that newer stop, and its
        // note and asset groups were not yet subscribed.
        if (turn !== this.turn) return;
        if (trigger.type === "interval-while-active") this.armInterval(job, value);
        if (trigger.type === "vault-change") this.group(notes, job, value);
        if (trigger.type === "asset-change") this.group(assets, job, value);
      }
    }
    if (notes.size > 0) this.armed.push(this.ports.subscribeNotes((changes) => this.notesChanged(notes, changes)));
    for (const [path, watching] of assets) this.armAsset(path, watching);
  }

  private async read(trigger: JobTrigger): Promise<JsonValue | null> {
    // Fixed minutes take precedence over a setting.
    if (trigger.type === "interval-while-active" && trigger.minutes !== undefined) return trigger.minutes;
    const key = settingOf(trigger);
    // A setting that can't be read counts as null, which marks the job as broken instead of
    // failing the arming of the others.
    return key === null ? null : this.ports.settings.get(key).catch(() => null);
  }

  private armInterval(job: Job, minutes: JsonValue | null): void {
    const { jobIntervalMinutesMin: min, jobIntervalMinutesMax: max } = PLUGIN_LIMITS;
    // Both limits are themselves allowed. Null, text and fractions fail the integer check. Where
    // the limits admit 15, the delay is 15 * 60,000 = 900,000 ms.
    if (!Number.isSafeInteger(minutes) || Number(minutes) < min || Number(minutes) > max) {
      this.broken.add(job);
      return;
    }
    const { timers, request } = this.ports;
    const timer = timers.setInterval(() => request(job, "interval"), Number(minutes) * 60_000);
    this.armed.push({ dispose: () => timers.clearInterval(timer) });
  }

  private group(groups: Map<string, Set<Job>>, job: Job, name: JsonValue | null): void {
    // An empty name is treated like a missing one. The sets keep a job from being entered twice
    // when two of its triggers name the same note or file.
    if (typeof name !== "string" || name === "") this.broken.add(job);
    else groups.set(name, (groups.get(name) ?? new Set()).add(job));
  }

  private notesChanged(watched: ReadonlyMap<string, ReadonlySet<Job>>, changes: readonly NoteChange[]): void {
    // Collected over the whole batch first: if a job watches notes A and B and one operation
    // changes both, it is requested once.
    const asked = new Set<Job>();
    for (const { id, origin } of changes) {
      for (const job of watched.get(id) ?? []) {
        // What a job wrote in its own name doesn't start it again.
        if (!isByPlugin(origin, this.ports.pluginId, job.declaration.id)) asked.add(job);
      }
    }
    for (const job of asked) this.ports.request(job, "vault-change");
  }

  private armAsset(path: string, jobs: ReadonlySet<Job>): void {
    try {
      const changed = () => {
        for (const job of jobs) this.ports.request(job, "asset-change");
      };
      this.armed.push(this.ports.watchAsset(path, changed));
    } catch {
      // A watch that is refused affects the jobs of this path alone; the remaining paths are still
      // armed.
      for (const job of jobs) this.broken.add(job);
    }
  }
}

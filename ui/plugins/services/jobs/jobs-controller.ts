import type { DeviceIdentity } from "../../../platform/device-identity";
import type { Disposable } from "../../../records/plugin-api/method-types";
import type { PluginJobRunRecord } from "../../../records/plugin-api/method-values";
import { PluginHostError, type ReportPluginError } from "../../contracts/errors";
import { JobQueue, type JobQueuePorts } from "./job-queue";
import type { PluginJobInspection, PluginJobRunnerStatus } from "./job-records";
import { type JobSessionPorts, type JobSessionRequest, PluginJobSession, unavailable } from "./job-session";
import type { PluginJobRunnerStore } from "./runner-record";

export interface PluginJobsPorts extends JobQueuePorts {
  readonly runnerStore: PluginJobRunnerStore;
  readonly device: DeviceIdentity;
  /** Hears what jobs throw. */
  readonly reportError: ReportPluginError;
  readonly timers: JobQueuePorts["timers"] & JobSessionPorts["timers"];
}

/** The jobs of all plug-ins, for those who run them and those who look after them. */
export class PluginJobsController {
  private readonly queue: JobQueue;
  /** In the order in which they began. Of one plug-in, the version that runs and one that waits to take its place. */
  private readonly sessions = new Set<PluginJobSession>();
  private readonly listeners = new Set<(inspection: PluginJobInspection) => void>();
  private readonly changed = new Set<string>();
  private isSuspended = false;

  constructor(private readonly ports: PluginJobsPorts) {
    this.queue = new JobQueue(ports);
  }

  createSession(request: JobSessionRequest): PluginJobSession {
    if (this.sessionsOf(request.plugin.id).some((session) => !session.isActive)) {
      throw new PluginHostError("plugin-jobs.session-active", "This plugin already has an active job session.");
    }
    const { queue, ports } = this;
    const session = new PluginJobSession(request, {
      ...{ queue, device: ports.device, runnerStore: ports.runnerStore, timers: ports.timers, now: ports.now },
      reportError: ports.reportError,
      activated: (next) => {
        for (const each of this.sessionsOf(next.pluginId)) if (each !== next) each.dispose();
      },
      changed: ({ pluginId }) => this.announce(pluginId),
      disposed: (ended) => {
        this.sessions.delete(ended);
        queue.remove(ended);
        this.announce(ended.pluginId);
      },
    });
    this.sessions.add(session);
    queue.add(session);
    session.setSuspended(this.isSuspended);
    this.announce(session.pluginId);
    return session;
  }

  private sessionsOf(pluginId: string): readonly PluginJobSession[] {
    return [...this.sessions].filter((session) => session.pluginId === pluginId);
  }

  /** The version that runs. While it starts, that is the one. */
  sessionOf(pluginId: string): PluginJobSession | null {
    return this.sessionsOf(pluginId)[0] ?? null;
  }

  private requireSession(pluginId: string): PluginJobSession {
    const session = this.sessionOf(pluginId);
    if (session) return session;
    throw unavailable();
  }

  inspect(pluginId: string): PluginJobInspection {
    const session = this.sessionOf(pluginId);
    return Object.freeze<PluginJobInspection>({
      pluginId,
      active: session !== null,
      runner: session?.runnerStatus() ?? null,
      statuses: session?.statuses() ?? Object.freeze([]),
    });
  }

  async runManual(pluginId: string, localId: string): Promise<PluginJobRunRecord | null> {
    return this.sessionOf(pluginId)?.runManual(localId) ?? null;
  }

  async designateRunner(pluginId: string): Promise<PluginJobRunnerStatus> {
    return this.requireSession(pluginId).designateRunner();
  }

  async releaseRunner(pluginId: string): Promise<PluginJobRunnerStatus> {
    return this.requireSession(pluginId).releaseRunner();
  }

  /** To be called whenever the window is hidden or comes back. */
  setSuspended(isSuspended: boolean): void {
    this.isSuspended = isSuspended;
    for (const session of this.sessions) session.setSuspended(isSuspended);
  }

  /** To be called whenever the vault or its sync got further. */
  notifyReadinessChanged(): void {
    this.queue.drain();
    for (const { pluginId } of this.sessions) this.announce(pluginId);
  }

  /** The listener hears of every plug-in whose jobs changed. */
  subscribe(listener: (inspection: PluginJobInspection) => void): Disposable {
    this.listeners.add(listener);
    return { dispose: () => void this.listeners.delete(listener) };
  }

  dispose(): void {
    for (const session of [...this.sessions]) session.dispose("controller-disposed");
    this.listeners.clear();
  }

  /** Tells of a plug-in in the next step, once for all that changed in this one. */
  private announce(pluginId: string): void {
    if (this.changed.size === 0) queueMicrotask(() => this.tell());
    this.changed.add(pluginId);
  }

  private tell(): void {
    const pluginIds = [...this.changed];
    this.changed.clear();
    for (const pluginId of pluginIds) {
      for (const session of this.sessionsOf(pluginId)) session.tell(session.statuses());
      const inspection = this.inspect(pluginId);
      for (const listener of [...this.listeners]) listener(inspection);
    }
  }
}

import type { DeviceIdentity } from "../../../platform/device-identity";
import type { Disposable } from "../../../records/plugin-api/method-types";
import { HOST_STORAGE_PREFIX } from "../../../records/plugin-services/storage-document";
import type { StorageSession } from "../../contracts/sessions";
import type { JobPause, PluginJobRunnerStatus } from "./job-records";
import { type PluginJobRunnerRecord, type PluginJobRunnerStore, readRunnerRecord } from "./runner-record";

const RUNNER_KEY = `${HOST_STORAGE_PREFIX}jobs.runner`;

export interface RunnerDesignationPorts {
  readonly pluginId: string;
  readonly device: DeviceIdentity;
  readonly runnerStore: PluginJobRunnerStore;
  readonly storage: Pick<StorageSession, "vaultIdentity" | "storage" | "observeSynced">;
  readonly now: () => number;
  /** Others have said that this device runs the jobs, or no longer does. */
  moved(isHere: boolean): void;
  changed(): void;
}

/**
 * The one device that runs the jobs of a plug-in. It is a word among devices and no lock: until an offline one hears of
 * its successor, both run them.
 */
export class RunnerDesignation {
  private isLocal = false;
  private isLoaded = false;
  private expected: PluginJobRunnerRecord | null = null;
  private observer: Disposable | null = null;
  private rereading: Promise<void> | null = null;
  /** Rises with every reading and every choice, so that an older reading counts no more. */
  private turn = 0;

  constructor(private readonly ports: RunnerDesignationPorts) {}

  /** Whether this device runs the jobs. */
  get isHere(): boolean {
    return this.isLocal && this.expected?.deviceId === this.ports.device.id;
  }

  findPause(): JobPause | null {
    if (this.isHere) return null;
    return this.isLocal || this.expected ? "runner-taken-over" : "runner-not-designated";
  }

  status(sideEffecting: boolean): PluginJobRunnerStatus {
    const { pluginId, device } = this.ports;
    const { expected } = this;
    return Object.freeze<PluginJobRunnerStatus>({
      pluginId,
      sideEffecting,
      localRunner: this.isLocal,
      runnerStateLoaded: this.isLoaded,
      expectedRunner:
        expected &&
        Object.freeze({
          label: expected.label,
          updatedAt: expected.updatedAt,
          isThisDevice: expected.deviceId === device.id,
        }),
    });
  }

  /** Finds out who runs the jobs, and goes on listening. Whoever can't be read is nobody. */
  async open(): Promise<void> {
    const { runnerStore, storage, pluginId } = this.ports;
    this.observer = storage.observeSynced(() => this.reread());
    try {
      const [isLocal, expected] = await Promise.all([
        runnerStore.get(storage.vaultIdentity, pluginId),
        this.readExpected(),
      ]);
      this.isLocal = isLocal;
      // The record may still be on its way. That alone takes nothing from this device.
      if (expected) this.learn(expected);
    } catch {
      this.isLocal = false;
    }
    this.isLoaded = true;
  }

  close(): void {
    this.observer?.dispose();
    this.observer = null;
  }

  /** Changes that come before the reading begins are in it. */
  private reread(): void {
    this.rereading ??= Promise.resolve().then(async () => {
      this.rereading = null;
      this.turn += 1;
      const { turn } = this;
      const expected = await this.readExpected().catch(() => undefined);
      if (!this.observer || turn !== this.turn || expected === undefined) return;
      this.learn(expected);
      this.ports.changed();
    });
  }

  private async readExpected(): Promise<PluginJobRunnerRecord | null> {
    return readRunnerRecord(await this.ports.storage.storage.synced.get(RUNNER_KEY));
  }

  private learn(expected: PluginJobRunnerRecord | null): void {
    const { runnerStore, storage, pluginId } = this.ports;
    const wasHere = this.isHere;
    this.expected = expected;
    if (this.isLocal && !this.isHere) {
      this.isLocal = false;
      runnerStore.set(storage.vaultIdentity, pluginId, false).catch(() => undefined);
    }
    if (this.isHere !== wasHere) this.ports.moved(this.isHere);
  }

  /** Chooses this device, whichever it was before. */
  async designate(): Promise<void> {
    const { storage, runnerStore, pluginId, device, now } = this.ports;
    const { id: deviceId, label } = device;
    const record = { version: 1, deviceId, label, updatedAt: new Date(now()).toISOString() } as const;
    await storage.storage.synced.set(RUNNER_KEY, record);
    await runnerStore.set(storage.vaultIdentity, pluginId, true);
    this.turn += 1;
    this.expected = record;
    this.isLocal = true;
    this.isLoaded = true;
  }

  /** Gives up the choice of this device. That of another one stays. */
  async release(): Promise<void> {
    const { storage, runnerStore, pluginId, device } = this.ports;
    await runnerStore.set(storage.vaultIdentity, pluginId, false);
    this.isLocal = false;
    if (this.expected?.deviceId !== device.id) return;
    await storage.storage.synced.delete(RUNNER_KEY);
    this.turn += 1;
    this.expected = null;
  }
}

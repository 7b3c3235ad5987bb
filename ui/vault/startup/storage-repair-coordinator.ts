import { isErrorNamed } from "../../../shared/fs/errors";

/** Throws once the repair has lost its right to go on. A repair calls it between its steps. */
export type RepairCheck = () => void;

export interface StorageRepairPorts {
  /** Whether the storage can be used now. */
  available(): boolean;
  /** Whether the watcher sees the whole vault again. */
  covered?(): boolean;
  /** The repair against the server, while sync is running. */
  syncRepair(): (() => Promise<void>) | null;
  /** Whether sync should be running soon. */
  syncExpected?(): boolean;
  localRepair(check: RepairCheck): Promise<void>;
  /** Hears of a repair that failed for another reason than losing its turn. */
  failed(error: unknown): void;
  readonly coverageGraceMs?: number;
  readonly syncGraceMs?: number;
}

const START_DELAY_MS = 200;
const POLL_MS = 250;
const COVERAGE_GRACE_MS = 8_000;
const SYNC_GRACE_MS = 20_000;

/**
 * Repairs the vault's local records after its storage was out of reach: against the server when sync runs,
 * else locally. One repair runs at a time, and requests during it lead to one more.
 */
export class StorageRepairCoordinator {
  private disposed = false;
  /** Rises when a local repair has to give way. */
  private handoffs = 0;
  private rerun = false;
  private startTimer: ReturnType<typeof setTimeout> | undefined;
  private job: Promise<void> | undefined;
  /** Ends the pause between two polls early. */
  private wake: () => void = () => {};

  constructor(private readonly ports: StorageRepairPorts) {}

  request(): void {
    if (this.disposed) return;
    this.rerun = true;
    if (this.job || this.startTimer !== undefined || !this.ports.available()) return;
    this.startTimer = setTimeout(() => {
      this.startTimer = undefined;
      if (this.disposed || !this.ports.available()) return;
      this.rerun = false;
      this.job = this.run().finally(() => {
        this.job = undefined;
        if (this.rerun) this.request();
      });
    }, START_DELAY_MS);
  }

  /** Takes the repair away from a running local one and waits until it has stopped. */
  async handoff(): Promise<void> {
    this.handoffs += 1;
    this.wake();
    await this.job;
  }

  async dispose(): Promise<void> {
    this.disposed = true;
    clearTimeout(this.startTimer);
    this.wake();
    await this.job;
  }

  private async run(): Promise<void> {
    try {
      await this.repair();
    } catch (error) {
      if (this.disposed) return;
      if (isErrorNamed(error, "AbortError")) this.rerun = true;
      else this.ports.failed(error);
    }
  }

  private async repair(): Promise<void> {
    const { ports } = this;
    const handoffs = this.handoffs;
    const syncRepair = ports.syncRepair() ?? (await this.waitForSync());
    if (this.disposed) return;
    if (!syncRepair && this.handoffs !== handoffs) {
      this.rerun = true;
      return;
    }
    if (syncRepair) {
      await syncRepair();
      const covered = await this.poll(ports.coverageGraceMs ?? COVERAGE_GRACE_MS, () => ports.covered?.() ?? true);
      if (covered || this.disposed) return;
      await ports.localRepair(() => this.assertOwner(this.disposed || !ports.available()));
      return;
    }
    await ports.localRepair(() => {
      this.assertOwner(this.disposed || !ports.available() || ports.syncRepair() !== null);
      if (this.handoffs !== handoffs) throw new DOMException("Repair ownership transferred", "AbortError");
    });
  }

  private async waitForSync(): Promise<(() => Promise<void>) | null> {
    const { ports } = this;
    const handoffs = this.handoffs;
    let repair: (() => Promise<void>) | null = null;
    await this.poll(ports.syncGraceMs ?? SYNC_GRACE_MS, () => {
      if (this.handoffs !== handoffs || !ports.syncExpected?.()) return true;
      repair = ports.syncRepair();
      return repair !== null;
    });
    return repair;
  }

  /** Asks `done` until it agrees, the time is over or the coordinator ends; tells whether it agreed. */
  private async poll(graceMs: number, done: () => boolean): Promise<boolean> {
    const end = Date.now() + graceMs;
    while (!this.disposed) {
      if (done()) return true;
      if (Date.now() >= end) return false;
      await new Promise<void>((resolve) => {
        const timer = setTimeout(resolve, POLL_MS);
        this.wake = () => {
          clearTimeout(timer);
          resolve();
        };
      });
    }
    return false;
  }

  private assertOwner(lost: boolean): void {
    if (lost) throw new DOMException("Storage repair owner changed", "AbortError");
  }
}

export function createStorageRepairCoordinator(ports: StorageRepairPorts): StorageRepairCoordinator {
  return new StorageRepairCoordinator(ports);
}

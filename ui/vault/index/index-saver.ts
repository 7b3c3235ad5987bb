import type { IVaultFs } from "../../../shared/fs/types";
import { INDEX_FILE } from "./path-rules";

/** An index that is lost costs one catch-up, so a burst of edits may end first. */
const QUIET_MS = 2_000;
/** After a save that took a second, the next may wait twenty. */
const REST_FACTOR = 20;
/** Where changes never pause, the oldest of them waits this long at most. */
const LONGEST_WAIT_MS = 5 * 60_000;

export interface IndexSaverPorts {
  isDirty(): boolean;
  setDirty(dirty: boolean): void;
  serialize(): Promise<Uint8Array>;
  currentFs(): IVaultFs | null;
}

/** Writes the index file, one write at a time. */
export class IndexSaver {
  private timer: ReturnType<typeof setTimeout> | null = null;
  private waitsSince = 0;
  private writing: Promise<void> | null = null;
  private lastDuration = 0;
  private disposed = false;

  constructor(private readonly ports: IndexSaverPorts) {}

  schedule(): void {
    if (this.disposed) return;
    const now = performance.now();
    if (this.timer !== null) clearTimeout(this.timer);
    else this.waitsSince = now;
    const pause = Math.max(QUIET_MS, this.lastDuration * REST_FACTOR);
    const left = Math.max(0, this.waitsSince + LONGEST_WAIT_MS - now);
    this.timer = setTimeout(() => void this.saveOnce(), Math.min(pause, left));
  }

  /** What changes during a write waits for the next one: nobody needs it on the disk at once. */
  private async saveOnce(): Promise<void> {
    this.timer = null;
    const fs = this.ports.currentFs();
    if (!fs || !this.ports.isDirty()) return;
    try {
      if (!this.writing) await this.startWrite(fs);
      if (this.ports.isDirty() && this.timer === null) this.schedule();
    } catch (error) {
      // The next change tries again.
      console.warn("Failed to save index", error);
    }
  }

  /** Resolves once the file holds all that the index knows. */
  async save(fs = this.ports.currentFs(), throwOnError = false): Promise<void> {
    if (!fs || this.disposed) return;
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = null;
    try {
      while (this.writing || this.ports.isDirty()) {
        await (this.writing ?? this.startWrite(fs));
      }
    } catch (error) {
      console.warn("Failed to save index", error);
      if (throwOnError) throw error;
    }
  }

  dispose(): void {
    this.disposed = true;
    if (this.timer !== null) clearTimeout(this.timer);
  }

  private startWrite(fs: IVaultFs): Promise<void> {
    this.writing = this.write(fs).finally(() => {
      this.writing = null;
    });
    return this.writing;
  }

  private async write(fs: IVaultFs): Promise<void> {
    const started = performance.now();
    // A change during the write sets the mark again, and with it brings another write.
    this.ports.setDirty(false);
    try {
      await fs.write(INDEX_FILE, await this.ports.serialize(), { handOver: true });
    } catch (error) {
      this.ports.setDirty(true);
      throw error;
    }
    this.lastDuration = performance.now() - started;
  }
}

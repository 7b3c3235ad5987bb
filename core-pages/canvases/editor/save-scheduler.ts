import { PERSISTENCE_MAX_WAIT_MS } from "../../../ui/note-session/limits";
import { DiskRetry } from "../../../ui/vault/data-layer/writing/disk-retry";
import type { CanvasSaveOptions } from "../contracts/editor";

const SAVE_DELAY_MS = 400;
/** Who holds a card for longer than this gets it saved where it is. */
const MAX_POSTPONED_MS = 10_000;

export interface SaveSchedulerPorts {
  /** Saves the newest state of the board. */
  save(options: Required<CanvasSaveOptions>): Promise<unknown>;
  onFailure(error: unknown): void;
  /** Something is on its way to another place: half of the way is nothing to keep. */
  isBusy(): boolean;
}

/**
 * Saves a moment after the last change, or while somebody types on and on, one save at a time. Changes that come during
 * a save make one more after it. A save that failed is tried again, until the board goes.
 */
export class SaveScheduler {
  private owed: Required<CanvasSaveOptions> | null = null;
  private running: Promise<void> | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** When the oldest change that isn't saved was made. */
  private owedSince: number | null = null;
  private readonly nextTry = new DiskRetry(() => void this.flush().catch(() => {}));
  private isDisposed = false;

  constructor(private readonly ports: SaveSchedulerPorts) {}

  /** Whether the board holds what its file doesn't. */
  get isDirty(): boolean {
    return this.owed !== null || this.running !== null;
  }

  schedule(options: CanvasSaveOptions = {}): void {
    this.owe({ allowEmpty: options.allowEmpty === true, record: options.record !== false });
    const now = performance.now();
    this.owedSince ??= now;
    this.wait(0, Math.min(SAVE_DELAY_MS, this.owedSince + PERSISTENCE_MAX_WAIT_MS - now));
  }

  private wait(postponed: number, delay = SAVE_DELAY_MS): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      if (postponed < MAX_POSTPONED_MS && this.ports.isBusy()) this.wait(postponed + SAVE_DELAY_MS);
      else void this.flush().catch(() => {});
    }, delay);
  }

  /** The board goes: whoever flushes after that is the last to try. */
  dispose(): void {
    clearTimeout(this.timer);
    this.nextTry.stop();
    this.isDisposed = true;
  }

  /** Waits until nothing is left to save. Rejects when a save fails. */
  async flush(): Promise<void> {
    clearTimeout(this.timer);
    this.nextTry.stop();
    while (this.running || this.owed) {
      this.running ??= this.run();
      await this.running;
    }
  }

  private async run(): Promise<void> {
    const options = this.owed;
    this.owed = null;
    this.owedSince = null;
    try {
      if (options) await this.ports.save(options);
    } catch (error) {
      if (options) this.owe(options);
      clearTimeout(this.timer);
      if (!this.isDisposed) this.nextTry.wait();
      this.ports.onFailure(error);
      throw error;
    } finally {
      this.running = null;
    }
  }

  private owe(options: Required<CanvasSaveOptions>): void {
    this.owed = {
      allowEmpty: options.allowEmpty || this.owed?.allowEmpty === true,
      record: options.record || this.owed?.record === true,
    };
  }
}

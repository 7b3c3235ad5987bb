import type { IVaultFs } from "../../../shared/fs/types";
import { HISTORY_PRUNE_DELAY_MS } from "../../records/history/constants";
import { pruneHistoryVersions } from "./versions";

/** Clears expired versions some time after the writes that asked for it, once for each note. */
export class PruneQueue {
  /** Notes with the days for which their versions stay. */
  private readonly queued = new Map<string, number | undefined>();
  private timer: ReturnType<typeof setTimeout> | null = null;
  private running = false;
  private ended = false;

  constructor(
    private readonly fs: IVaultFs,
    private readonly now: () => number,
  ) {}

  add(noteId: string, retentionDays?: number): void {
    if (this.ended) return;
    this.queued.set(noteId, retentionDays);
    this.arm();
  }

  /** Once a vault is closed, its storage may belong to the next one. */
  dispose(): void {
    this.ended = true;
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = null;
    this.queued.clear();
  }

  private arm(): void {
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      this.timer = null;
      if (!this.running) void this.run();
    }, HISTORY_PRUNE_DELAY_MS);
  }

  private async run(): Promise<void> {
    this.running = true;
    const notes = [...this.queued];
    this.queued.clear();
    for (const [noteId, retentionDays] of notes) {
      if (this.ended) break;
      try {
        await pruneHistoryVersions(this.fs, noteId, { retentionDays, now: this.now() });
      } catch (error) {
        console.warn("deferred version prune failed", noteId, error);
      }
    }
    this.running = false;
    if (this.queued.size > 0 && this.timer === null) this.arm();
  }
}

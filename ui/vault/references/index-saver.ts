import { compareText } from "../../../shared/json/values";
import { sortInSlices } from "../../../shared/sliced-sort";
import { Slices } from "../../../shared/slices";
import { withoutFile } from "./freshness";
import { PROGRESS_SAVE_DELAY_MS } from "./limits";
import type { FileReferenceSourcePort } from "./ports";
import type { ReferenceSourceRecord } from "./records";
import type { ReferenceSourceTable } from "./source-table";

/** Keeps records and the list of unfinished sources for the next start. */
export class ReferenceIndexSaver {
  /** What isn't saved yet, with the number of its last change. */
  private readonly dirty = new Map<string, number>();
  private serial = 0;
  private saving: Promise<void> | null = null;
  private progressTimer: ReturnType<typeof setTimeout> | null = null;
  private progressSaving: Promise<void> | null = null;
  private progressVersion = 0;
  private persistedProgressVersion = 0;
  /** How many unfinished sources the stored list names. */
  private storedUnfinished = 0;

  constructor(
    private readonly ports: FileReferenceSourcePort,
    private readonly table: ReferenceSourceTable,
    private readonly pendingPaths: () => Iterable<string>,
  ) {}

  get unsavedCount(): number {
    return this.dirty.size;
  }

  isDirty(path: string): boolean {
    return this.dirty.has(path);
  }

  markDirty(path: string): void {
    this.serial += 1;
    this.dirty.set(path, this.serial);
    this.scheduleProgress();
  }

  scheduleProgress(): void {
    this.progressVersion += 1;
    if (!this.ports.saveProgress) return;
    this.progressTimer ??= setTimeout(() => {
      this.progressTimer = null;
      // The end of the work saves it again, and tells of a failure. Until then it is never up to date for long.
      this.persistProgress(true).catch(() => {});
    }, PROGRESS_SAVE_DELAY_MS);
  }

  /** Resolves once every record is saved. */
  persist(): Promise<void> {
    if (!this.saving) {
      const saving = this.saveDirty().finally(() => {
        if (this.saving === saving) this.saving = null;
      });
      this.saving = saving;
    }
    return this.saving;
  }

  /** With `once`, what changes while it is saved waits for the next time. */
  async persistProgress(once = false): Promise<void> {
    if (!this.ports.saveProgress) return;
    this.cancelTimer();
    while (this.progressSaving) await this.progressSaving.catch(() => {});
    this.cancelTimer();
    this.progressSaving = this.savePending(once).finally(() => {
      this.progressSaving = null;
    });
    return this.progressSaving;
  }

  /** Forgets what waits, as for another workspace. */
  reset(): void {
    this.cancelTimer();
    // It ends by itself, and nobody of the new workspace may take it for theirs.
    this.saving = null;
    this.dirty.clear();
    this.progressVersion = 0;
    this.persistedProgressVersion = 0;
    this.storedUnfinished = 0;
  }

  private async saveDirty(): Promise<void> {
    const { dirty, ports, table } = this;
    const epoch = ports.epoch();
    const slices = new Slices();
    while (dirty.size > 0 && ports.epoch() === epoch) {
      const saved = [...dirty];
      const records: ReferenceSourceRecord[] = [];
      const deleted: string[] = [];
      for (const [path] of saved) {
        const record = table.get(path);
        if (record) records.push(ports.hasLiveSource(record.source) ? withoutFile(record) : record);
        else deleted.push(path);
        if (slices.due()) await slices.rest();
      }
      if (ports.epoch() !== epoch) return;
      await ports.save(records, deleted);
      if (ports.epoch() !== epoch) return;
      for (const [path, serial] of saved) if (dirty.get(path) === serial) dirty.delete(path);
      this.progressVersion += 1;
    }
  }

  private async savePending(once: boolean): Promise<void> {
    const { ports } = this;
    const epoch = ports.epoch();
    // Sources that turn out to be as they were leave the list without a word.
    if (this.storedUnfinished > 0) this.progressVersion += 1;
    while (ports.epoch() === epoch && this.persistedProgressVersion !== this.progressVersion) {
      const version = this.progressVersion;
      const unfinished = new Set([...this.pendingPaths(), ...this.dirty.keys(), ...this.table.failed]);
      const paths = await sortInSlices([...unfinished], compareText);
      if (ports.epoch() !== epoch) return;
      await ports.saveProgress!(paths);
      if (ports.epoch() !== epoch) return;
      this.persistedProgressVersion = version;
      this.storedUnfinished = unfinished.size;
      if (once) return;
    }
  }

  private cancelTimer(): void {
    if (this.progressTimer !== null) clearTimeout(this.progressTimer);
    this.progressTimer = null;
  }
}

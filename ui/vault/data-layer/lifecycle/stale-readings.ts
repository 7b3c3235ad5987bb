import type { VaultIndex } from "../../index/ports";

/**
 * Tells whether a path has changed since somebody began to read it. Long work needs it: by the time it takes in what
 * it read, a newer text may be in the index.
 */
export class StaleReadings {
  private now = 0;
  private readonly last = new Map<string, number>();
  private isOwn = false;
  /** To be called at the end. */
  readonly stop: () => void;

  constructor(index: Pick<VaultIndex, "onIndexedPaths">) {
    this.stop = index.onIndexedPaths((paths) => {
      if (this.isOwn) return;
      this.now += 1;
      for (const path of paths) this.last.set(path, this.now);
    });
  }

  /** A moment, for `isStale`. */
  get moment(): number {
    return this.now;
  }

  isStale(path: string, moment: number): boolean {
    return (this.last.get(path) ?? 0) > moment;
  }

  /** What `publish` tells the index's listeners is no change by others. */
  withoutOwn(publish: () => void): void {
    this.isOwn = true;
    try {
      publish();
    } finally {
      this.isOwn = false;
    }
  }
}

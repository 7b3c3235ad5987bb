/** Saves the open notes of a window for sync. */
export interface LiveDocRunner {
  /** Begins a save at once, or rejects where this window may not write now: the note's editor tries again then. */
  saveLiveDoc<T>(save: () => Promise<T>): Promise<T>;
}

/**
 * Tells who saves the open notes of a window: sync while it runs there, else their editors. That changes only between
 * two saves, and the texts stay where they are: caret, undo and typing go on.
 */
export class LiveDocRegistry {
  private runner: LiveDocRunner | null = null;

  constructor(private readonly flushNotes: () => Promise<void>) {}

  /** Whether sync has the texts. */
  get isLive(): boolean {
    return this.runner !== null;
  }

  save<T>(save: () => Promise<T>): Promise<T> {
    return this.runner ? this.runner.saveLiveDoc(save) : save();
  }

  /** Saves what is typed in all open notes, as far as their files take it. */
  flush(): Promise<void> {
    return this.flushNotes();
  }

  /** Lets sync have the texts, once what is unsaved is in the files. The answer gives them back in the same way. */
  async handOver(runner: LiveDocRunner): Promise<() => Promise<void>> {
    await this.flush();
    this.runner = runner;
    return async () => {
      if (this.runner !== runner) return;
      await this.flush();
      if (this.runner === runner) this.runner = null;
    };
  }
}

/** Runs the work under each key in the order in which it came. Failed work never holds up the next. */
export class WriteQueues {
  private readonly tails = new Map<string, Promise<unknown>>();

  run<T>(key: string, work: () => Promise<T>): Promise<T> {
    const before = this.tails.get(key) ?? Promise.resolve();
    const result = before.then(work, work);
    this.tails.set(key, result);
    // The last one out removes the entry, so that the map holds busy keys only.
    const forget = () => {
      if (this.tails.get(key) === result) this.tails.delete(key);
    };
    result.then(forget, forget);
    return result;
  }

  /** Resolves once nothing runs or waits, with what comes meanwhile. */
  async settled(): Promise<void> {
    while (this.tails.size > 0) await Promise.allSettled(this.tails.values());
  }

  isBusy(key: string): boolean {
    return this.tails.has(key);
  }

  /** The keys under which something runs or waits. */
  busyKeys(): IterableIterator<string> {
    return this.tails.keys();
  }
}

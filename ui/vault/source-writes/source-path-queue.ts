/**
 * Orders the work on a vault's files: on one path one piece at a time, on different paths side by side, and a barrier
 * alone. Failed work never holds up the next.
 */
export class SourcePathQueue {
  private readonly tails = new Map<string, Promise<void>>();
  private readonly running = new Set<Promise<void>>();
  private barrier: Promise<void> | null = null;
  private stopping: Promise<void> | null = null;

  enqueue<T>(path: string, operation: () => Promise<T>): Promise<T> {
    return this.enqueueMany([path], operation);
  }

  /** Runs once, when all of the paths are free. */
  async enqueueMany<T>(paths: readonly string[], operation: () => Promise<T>): Promise<T> {
    this.assertRunning();
    const keys = new Set(paths);
    const before = [this.barrier, ...[...keys].map((path) => this.tails.get(path))];
    const { result, ended } = this.start(before, operation);
    for (const path of keys) this.tails.set(path, ended);
    ended.then(() => {
      for (const path of keys) if (this.tails.get(path) === ended) this.tails.delete(path);
    });
    return result;
  }

  /** Runs after everything that was asked for before it, and before everything that comes later. */
  async runGlobalBarrier<T>(operation: () => Promise<T>): Promise<T> {
    this.assertRunning();
    const { result, ended } = this.start([...this.running], operation);
    this.barrier = ended;
    ended.then(() => {
      if (this.barrier === ended) this.barrier = null;
    });
    return result;
  }

  /** Takes no more work, and waits for what was accepted. */
  stop(): Promise<void> {
    this.stopping ??= Promise.all(this.running).then(() => {});
    return this.stopping;
  }

  isStopped(): boolean {
    return this.stopping !== null;
  }

  diagnostics(): { readonly activePaths: number; readonly globalBarrierActive: boolean; readonly stopped: boolean } {
    return { activePaths: this.tails.size, globalBarrierActive: this.barrier !== null, stopped: this.isStopped() };
  }

  private start<T>(
    before: readonly (Promise<void> | null | undefined)[],
    operation: () => Promise<T>,
  ): { readonly result: Promise<T>; readonly ended: Promise<void> } {
    const result = Promise.all(before).then(operation);
    const ended = result.then(
      () => {},
      () => {},
    );
    this.running.add(ended);
    ended.then(() => this.running.delete(ended));
    return { result, ended };
  }

  private assertRunning(): void {
    if (this.stopping) throw new Error("The vault's write queue has stopped.");
  }
}

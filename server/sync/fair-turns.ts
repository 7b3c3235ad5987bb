/** How long one worker may go on while others wait. */
const SLICE_MS = 10;

/** Something that has work to do, such as a socket with frames that came in. */
export interface Worker {
  /** Whose work it is. */
  readonly owner: string;
  /** Works until `isOver` says so. True when there is more to do. */
  work(isOver: () => boolean): boolean;
}

/** Gives everybody as much of the server's time, however many sockets they have and however much they send. */
export class FairTurns {
  private readonly waiting = new Map<string, Set<Worker>>();

  /** The worker gets its turn soon. */
  ask(worker: Worker): void {
    const own = this.waiting.get(worker.owner) ?? new Set();
    if (this.waiting.size === 0) setImmediate(() => this.run());
    this.waiting.set(worker.owner, own.add(worker));
  }

  /** One turn for each owner. */
  private run(): void {
    const owners = [...this.waiting.values()];
    this.waiting.clear();
    const unfinished: Worker[] = [];
    for (const workers of owners) {
      const [worker, ...others] = workers;
      const end = performance.now() + SLICE_MS;
      const hasMore = worker!.work(() => performance.now() >= end);
      unfinished.push(...others, ...(hasMore ? [worker!] : []));
    }
    for (const worker of unfinished) this.ask(worker);
  }
}

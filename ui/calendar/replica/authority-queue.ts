import { AUTHORITY_BATCH, AUTHORITY_INTERVAL_MS } from "./constants";

export interface AuthorityQueuePorts {
  /** Has the vault say what the server says of these events. False when that can't be done now. */
  reconcile(eventKeys: readonly string[]): Promise<boolean>;
  onFailure(error: unknown): void;
}

/** Events whose notes were changed by hand, on their way to be compared with the server: many at once, and not often. */
export class AuthorityQueue {
  private readonly pending = new Set<string>();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private isRunning = false;
  private lastRun = Number.NEGATIVE_INFINITY;
  private isOver = false;

  constructor(private readonly ports: AuthorityQueuePorts) {}

  add(eventKey: string): void {
    this.pending.add(eventKey);
    this.schedule();
  }

  /** To be called whenever the replica has come to rest. */
  schedule(): void {
    if (this.isOver || this.isRunning || this.timer !== undefined || this.pending.size === 0) return;
    const wait = Math.max(0, this.lastRun + AUTHORITY_INTERVAL_MS - performance.now());
    this.timer = setTimeout(() => {
      this.timer = undefined;
      void this.run();
    }, wait);
  }

  dispose(): void {
    this.isOver = true;
    clearTimeout(this.timer);
  }

  private async run(): Promise<void> {
    const batch = [...this.pending].slice(0, AUTHORITY_BATCH);
    for (const key of batch) this.pending.delete(key);
    this.isRunning = true;
    this.lastRun = performance.now();
    let isDone = false;
    try {
      isDone = await this.ports.reconcile(batch);
    } catch (error) {
      if (!this.isOver) this.ports.onFailure(error);
    }
    this.isRunning = false;
    if (isDone) this.schedule();
    // They wait until the replica has been at rest once more.
    else for (const key of batch) this.pending.add(key);
  }
}

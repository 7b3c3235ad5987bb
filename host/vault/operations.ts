import { Turns } from "./turns";

/** How many run at once. Each holds up to three open files, and the system grants only so many. */
const OPERATIONS_AT_ONCE = 64;

/** The operations that were accepted for the files of one vault. */
export class Operations {
  private readonly turns = new Turns(OPERATIONS_AT_ONCE);
  private running = 0;
  private waiting: (() => void)[] = [];

  async run<T>(operation: () => Promise<T>): Promise<T> {
    this.running++;
    try {
      return await this.turns.run(operation);
    } finally {
      if (--this.running === 0) this.endWait();
    }
  }

  /** Resolves once all have ended. */
  async toEnd(): Promise<void> {
    if (this.running > 0) await new Promise<void>((wake) => this.waiting.push(wake));
  }

  /** Nobody who waits now waits any longer. */
  endWait(): void {
    for (const wake of this.waiting.splice(0)) wake();
  }
}

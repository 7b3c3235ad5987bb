import type { LiveDocRunner } from "./ports";

/** The place where sync puts its runner of live documents, and where everybody else looks for it. */
export class LiveDocRunnerSlot {
  private runner: LiveDocRunner | null = null;
  private settle!: () => void;

  /**
   * Settles once a runner is there, or once it is clear that none will come. Without an account that is at once,
   * so that notes open from their files without a wait.
   */
  readonly liveDocRunnerReady = new Promise<void>((resolve) => {
    this.settle = resolve;
  });

  get current(): LiveDocRunner | null {
    return this.runner;
  }

  /** Returns what takes this runner away again; a later one stays. */
  install(runner: LiveDocRunner): () => void {
    this.runner = runner;
    this.settle();
    return () => {
      if (this.runner === runner) this.runner = null;
    };
  }

  /** To be called as soon as it is known that the vault has no sync. A runner may still come after a sign-in. */
  expectNone(): void {
    this.settle();
  }
}

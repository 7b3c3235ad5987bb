import { nextTurn } from "../../../shared/fs/next-turn";

/** A window can be busy for long, as with a large vault that it sees for the first time. Plug-ins must go on then. */
const LATEST_MS = 200;

/** Answers a plug-in while the window has time to spare, so that nobody who types beside it waits for its questions. */
export class AnswerPace {
  private running = 0;
  private readonly waiting: (() => void)[] = [];

  constructor(private readonly atOnce: number) {}

  async run<T>(answer: () => Promise<T>): Promise<T> {
    if (this.running < this.atOnce) this.running += 1;
    // Whoever ends leaves it the place.
    else await new Promise<void>((resolve) => this.waiting.push(resolve));
    try {
      await timeToSpare();
      return await answer();
    } finally {
      const next = this.waiting.shift();
      if (next) next();
      else this.running -= 1;
    }
  }
}

/** Lets everything else in the window run first, also what comes meanwhile. At rest, that takes no time. */
function timeToSpare(): Promise<void> {
  const { scheduler, document } = globalThis as {
    scheduler?: { postTask(task: () => void, options: { priority: "background" }): Promise<void> };
    document?: Document;
  };
  // Nobody types into a window out of sight, which holds such tasks back.
  if (!scheduler || document?.hidden) return nextTurn();
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, LATEST_MS);
    const go = () => {
      clearTimeout(timer);
      resolve();
    };
    void scheduler.postTask(go, { priority: "background" });
  });
}

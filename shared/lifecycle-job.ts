/** How a job ended: by itself, by its deadline, or because somebody stopped it. */
export type LifecycleOutcome = "success" | "failed" | "timeout" | "cancelled";

export interface LifecycleTimers {
  setTimeout(callback: () => void, delayMs: number): unknown;
  clearTimeout(timer: unknown): void;
}

export interface LifecycleJobOptions<Failure> {
  readonly timers: LifecycleTimers;
  readonly deadlineMilliseconds: number;
  /** The work. Once the signal fires, nothing that comes of it counts. */
  run(signal: AbortSignal): unknown;
  /** What is kept of an error. */
  mapFailure(error: unknown): Failure;
  readonly timeoutError?: Failure;
  /** Hears the one outcome, never before `startLifecycleJob` has returned. */
  onFinish(outcome: LifecycleOutcome, error: Failure | null): void;
}

export interface LifecycleJob<Failure> {
  readonly signal: AbortSignal;
  readonly finished: boolean;
  /** Ends the job without a word to its work. False when it had ended. */
  finish(outcome: LifecycleOutcome, error?: Failure | null): boolean;
  /** Tells the work to stop, and ends the job without waiting for it. False when it had ended. */
  abort(reason: string, outcome?: LifecycleOutcome, error?: Failure | null): boolean;
}

/**
 * Runs long work under a deadline. The first of its result, its failure, the deadline and its owner's word decides how
 * it ended; work that doesn't heed the signal goes on unheard.
 */
export function startLifecycleJob<Failure>(options: LifecycleJobOptions<Failure>): LifecycleJob<Failure> {
  const { timers, deadlineMilliseconds, timeoutError = null } = options;
  if (!Number.isSafeInteger(deadlineMilliseconds) || deadlineMilliseconds < 1) {
    throw new TypeError("Lifecycle jobs require timer, deadline, run, failure, and finish adapters.");
  }
  const controller = new AbortController();
  let isFinished = false;
  const job: LifecycleJob<Failure> = Object.freeze({
    signal: controller.signal,
    get finished() {
      return isFinished;
    },
    finish(outcome: LifecycleOutcome, error: Failure | null = null) {
      if (isFinished) return false;
      isFinished = true;
      timers.clearTimeout(timer);
      options.onFinish(outcome, error);
      return true;
    },
    abort(reason: string, outcome: LifecycleOutcome = "cancelled", error: Failure | null = null) {
      if (isFinished) return false;
      controller.abort(reason);
      return job.finish(outcome, error);
    },
  });
  const timer = timers.setTimeout(() => job.abort("host-job-timeout", "timeout", timeoutError), deadlineMilliseconds);
  const work = Promise.resolve().then(() => (isFinished ? undefined : options.run(controller.signal)));
  void work.then(
    () => job.finish("success"),
    (error: unknown) => job.finish("failed", options.mapFailure(error)),
  );
  return job;
}

/*
 * Queues requests for text and answers them one by one with a backend that holds one model.
 * `generate` puts a job into `waiting`, `startNext` makes it `active`, and `run` sees it through
 * loading, prompt and answer before it starts the next. Failures are thrown as `RequestFailure`
 * and become the job's last event in `run`. Cancelling and the time limit are noticed between
 * steps, through `checkInterruption` and `shouldStop`. The model stays loaded between jobs until
 * another one is needed, the idle timer fires, memory is short or `unload` is called.
 */
import {
  type GenerateEvent,
  type GenerateRequest,
  type GenerationHandle,
  type LocalLlmErrorCode,
  messageText,
} from "../../shared/ai/local/ports";
import { clamp } from "../../shared/clamp";
import { type LlmBackend, LlmBackendError, type LlmSequence, type LoadedModel } from "./llm-backend";

export const DEFAULT_LIMITS = Object.freeze({
  maxOutputTokens: 2048,
  /** From the moment a request runs, with the loading of its model. */
  maxWallClockMs: 180_000,
  promptBudgetMs: 30_000,
  /** Without the running request. */
  maxQueued: 16,
  /** The prompt is taken in by chunks, so that a request can be stopped meanwhile. */
  chunkTokens: 256,
  /** How long one chunk should take; with 0 all chunks are as large as they may be. */
  chunkTargetMs: 250,
  initialChunkTokens: 32,
  minChunkTokens: 8,
});
export type RuntimeLimits = { readonly [Name in keyof typeof DEFAULT_LIMITS]: number };

export const DEFAULT_IDLE_UNLOAD_MS = 5 * 60_000;

const DEFAULT_OUTPUT_TOKENS = 1024;
/**
 * A load reports its progress again only after this much more of it, so that a window isn't
 * flooded with events.
 */
const PROGRESS_STEP = 0.02;

export type ResolvedModel =
  | { readonly ok: true; readonly path: string; readonly contextTokens: number }
  | { readonly ok: false; readonly code: LocalLlmErrorCode };

export interface LocalLlmRuntimeOptions {
  readonly backend: LlmBackend;
  readonly resolveModel: (modelId: string) => Promise<ResolvedModel>;
  readonly limits?: Partial<RuntimeLimits>;
  /** 0 keeps the model loaded. */
  readonly idleUnloadMs?: number;
  readonly now?: () => number;
  readonly setTimer?: (callback: () => void, ms: number) => unknown;
  readonly clearTimer?: (timer: unknown) => void;
  /** Hears sizes, times and codes, never a word of a prompt or an answer. */
  readonly log?: (event: string, fields?: Readonly<Record<string, number | string>>) => void;
}

interface Job {
  readonly request: GenerateRequest;
  readonly onEvent: (event: GenerateEvent) => void;
  readonly abort: AbortController;
  /** Its last event is out. */
  finished: boolean;
  /** 0 while it waits. */
  startedAt: number;
}

/** Ends a request with the given error. */
class RequestFailure extends Error {
  constructor(
    readonly code: LocalLlmErrorCode,
    message: string,
  ) {
    super(message);
  }
}

/** Runs one request after another on one loaded model at a time, whatever engine computes the answers. */
export class LocalLlmRuntime {
  private readonly backend: LlmBackend;
  private readonly limits: RuntimeLimits;
  private readonly now: () => number;
  private readonly log: NonNullable<LocalLlmRuntimeOptions["log"]>;
  private readonly setTimer: NonNullable<LocalLlmRuntimeOptions["setTimer"]>;
  private readonly clearTimer: NonNullable<LocalLlmRuntimeOptions["clearTimer"]>;
  private idleUnloadMs: number;
  private idleTimer: unknown = null;
  /**
   * Set only after a load has succeeded, and cleared before an unload begins.
   */
  private resident: { readonly modelId: string; readonly model: LoadedModel } | null = null;
  /**
   * Stays set until the job has ended and an unload due after it is over. No other job can start
   * before that.
   */
  private active: Job | null = null;
  /** In the order of arrival. */
  private waiting: readonly Job[] = [];
  private unloadAfterJob = false;
  private idleWaiters: (() => void)[] = [];
  private loadCount = 0;
  private sequencesCreated = 0;
  private sequencesDisposed = 0;

  constructor(private readonly options: LocalLlmRuntimeOptions) {
    this.backend = options.backend;
    this.limits = { ...DEFAULT_LIMITS, ...options.limits };
    this.idleUnloadMs = options.idleUnloadMs ?? DEFAULT_IDLE_UNLOAD_MS;
    this.now = options.now ?? Date.now;
    this.log = options.log ?? (() => {});
    this.setTimer = options.setTimer ?? setTimeout;
    this.clearTimer = options.clearTimer ?? ((timer) => clearTimeout(timer as NodeJS.Timeout));
  }

  /** Takes a request in. Its first event comes before the answer, unless the queue is full. */
  generate(request: GenerateRequest, onEvent: (event: GenerateEvent) => void): GenerationHandle {
    const job: Job = { request, onEvent, abort: new AbortController(), finished: false, startedAt: 0 };
    // Only waiting jobs count, so with the default limit 17 requests can be in hand at once: one
    // running and 16 waiting.
    if (this.waiting.length >= this.limits.maxQueued) {
      // Sent later, so that the caller has its handle before it hears of the refusal.
      queueMicrotask(() => fail(job, "queue-full", "The request queue is full."));
      return Object.freeze({ cancel: () => {} });
    }
    // Counted before the job joins the queue: with one job running and two waiting, the new one
    // hears 3. It isn't told again when an interactive request overtakes it.
    tell(job, { type: "queued", position: this.waiting.length + (this.active ? 1 : 0) });
    this.waiting = [...this.waiting, job];
    this.stopIdleTimer();
    this.startNext();
    return Object.freeze({ cancel: () => this.cancel(job) });
  }

  /** Goes on beside a running request. Fails with an error that has a `code` when the model isn't there. */
  async countTokens(modelId: string, texts: readonly string[]): Promise<readonly number[]> {
    // Neither the queue nor `resident` is touched, so counting doesn't change which model is
    // loaded here.
    const model = await this.options.resolveModel(modelId);
    if (!model.ok) throw new LlmBackendError(model.code, "The model is not available.");
    return this.backend.countTokens(model.path, texts);
  }

  /** Frees the model once nothing runs or waits. */
  async unload(): Promise<void> {
    // A new request may come in between the wake-up and this line going on, so the state is
    // checked again each time.
    while (this.isBusy) await new Promise<void>((resolve) => this.idleWaiters.push(resolve));
    await this.drop();
  }

  /** Frees the model now, or as soon as the running request has ended. */
  onMemoryPressure(): void {
    if (this.active) {
      // `run` acts on this before it gives up `active`. Dropping the model here would take it away
      // from the answer that uses it.
      this.unloadAfterJob = true;
      return;
    }
    this.log("model_unload_memory_pressure");
    this.dropQuietly();
  }

  setIdleUnloadMs(ms: number): void {
    this.idleUnloadMs = ms;
    // Starts the wait anew with the new time. While a job runs or waits no timer is set, and the
    // new value counts once the queue is empty.
    this.scheduleIdleUnload();
  }

  inspect() {
    const { loadCount, sequencesCreated, sequencesDisposed } = this;
    return { residentModelId: this.resident?.modelId ?? null, loadCount, sequencesCreated, sequencesDisposed };
  }

  private get isBusy(): boolean {
    return this.active !== null || this.waiting.length > 0;
  }

  private cancel(job: Job): void {
    if (job.finished || job.abort.signal.aborted) return;
    // The signal reaches a load that is under way, and `interruption` reads it at the next check.
    // A waiting job has nobody to check it, so it is taken out of the queue and told here.
    job.abort.abort();
    if (!this.waiting.includes(job)) return; // A running job notices by itself.
    this.waiting = this.waiting.filter((other) => other !== job);
    queueMicrotask(() => fail(job, "cancelled", "Cancelled."));
  }

  private startNext(): void {
    if (this.active) return;
    // The oldest interactive request goes first, and the others in order of arrival when there is
    // none. A running job isn't interrupted for it.
    const next = this.waiting.find(({ request }) => request.priority === "interactive") ?? this.waiting[0];
    if (!next) return;
    this.waiting = this.waiting.filter((job) => job !== next);
    // Set in the same turn as the choice, so a second `generate` right after it finds the runtime
    // occupied and only queues.
    this.active = next;
    void this.run(next);
  }

  private async run(job: Job): Promise<void> {
    try {
      // Whoever asked has the handle to cancel before any work starts.
      await Promise.resolve();
      await this.answer(job);
    } catch (error) {
      if (error instanceof RequestFailure) fail(job, error.code, error.message);
      else fail(job, "engine-crashed", "The engine stopped unexpectedly.");
    }
    // `active` is still set here, so the next job can't begin to load while the old model is being
    // freed. A failed unload is swallowed, or the queue would stand still.
    if (this.unloadAfterJob) await this.drop().catch(() => {});
    this.unloadAfterJob = false;
    this.active = null;
    // Comes before the waiters are woken, so that they stay asleep while there is another job. The
    // idle timer is last, since it is set only when nothing was started.
    this.startNext();
    this.wakeIdleWaiters();
    this.scheduleIdleUnload();
  }

  private async answer(job: Job): Promise<void> {
    const { request } = job;
    job.startedAt = this.now();
    this.checkInterruption(job);
    const model = await this.loadedModel(job);
    this.checkInterruption(job);
    const maxTokens = clampInt(request.maxOutputTokens, DEFAULT_OUTPUT_TOKENS, this.limits.maxOutputTokens);
    const prompt = promptOf(request, model);
    // The whole output allowance is set aside beforehand. With a context of 4096 and the default
    // of 1024, a prompt of 3072 tokens fits and one of 3073 is refused.
    if (prompt.length + maxTokens > model.contextTokens) {
      throw new RequestFailure("context-too-long", "The prompt is too long for this model.");
    }
    if (prompt.length === 0) throw new RequestFailure("context-too-long", "The prompt is empty.");

    const sequence = model.createSequence();
    this.sequencesCreated++;
    try {
      // The last token is held back, because `generate` starts from it. A prompt of one token
      // therefore evaluates nothing here.
      await this.evaluatePrompt(job, sequence, prompt.slice(0, -1));
      this.checkInterruption(job);
      const { stop, outputTokens } = await sequence.generate({
        tokens: prompt.slice(-1),
        maxTokens,
        temperature: clamp(request.temperature || 0, 0, 2),
        constraint: request.constraint,
        // Asked by the engine during the answer. It is true after a cancel as well as after the
        // time limit.
        shouldStop: () => this.interruption(job) !== null,
        onText: (text) => {
          if (text !== "") tell(job, { type: "delta", text });
        },
      });
      // The engine says only that it stopped. Asking again finds the reason, "cancelled" or
      // "timeout", and throws it.
      if (stop === "stopped") this.checkInterruption(job);
      // Free text that is cut off can still be read, but a constrained value would be incomplete.
      // The request fails then, even though its deltas may already be out.
      if (stop === "max-tokens" && request.constraint) {
        throw new RequestFailure("output-truncated", "The constrained output was cut off by the token limit.");
      }
      const usage = { inputTokens: prompt.length, outputTokens };
      tell(job, { type: "done", usage });
      this.log("generate_done", { ...usage, totalMs: this.now() - job.startedAt, promptChars: lengthOf(request) });
    } finally {
      // Runs on success, failure and cancelling alike, so the two counters agree again after each
      // job.
      this.sequencesDisposed++;
      sequence.dispose();
    }
  }

  /** Takes the prompt in, by chunks whose size follows the speed of the machine. */
  private async evaluatePrompt(job: Job, sequence: LlmSequence, tokens: readonly number[]): Promise<void> {
    const { chunkTokens, chunkTargetMs, initialChunkTokens, minChunkTokens, promptBudgetMs } = this.limits;
    const isAdaptive = chunkTargetMs > 0;
    const beganAt = this.now();
    let size = isAdaptive ? Math.min(initialChunkTokens, chunkTokens) : chunkTokens;
    let rate: number | null = null;
    for (let at = 0; at < tokens.length; ) {
      this.checkInterruption(job);
      const chunk = tokens.slice(at, at + size);
      const chunkBeganAt = this.now();
      await sequence.evaluate(chunk);
      const endedAt = this.now();
      at += chunk.length;
      if (isAdaptive) {
        // A chunk may end within the same millisecond, and the lower bound of 1 keeps the rate
        // finite.
        const measured = chunk.length / Math.max(1, endedAt - chunkBeganAt);
        // Half of the new rate comes from the last chunk, so one slow chunk doesn't decide alone:
        // 1 token per ms followed by 0.5 gives 0.75.
        rate = rate === null ? measured : (rate + measured) / 2;
        size = chunkSizeFor(rate, chunkTargetMs, minChunkTokens, chunkTokens);
      }
      // Checked after a chunk, so a chunk under way is never cut short and the budget can be
      // exceeded by the length of one.
      if (endedAt - beganAt > promptBudgetMs) {
        throw new RequestFailure("timeout", "The prompt took too long to process.");
      }
    }
  }

  private async loadedModel(job: Job): Promise<LoadedModel> {
    const { modelId } = job.request;
    // Asked even when the model is already loaded, so a model that can no longer be resolved is
    // refused although it is still in memory.
    const resolved = await this.options.resolveModel(modelId);
    if (!resolved.ok) throw new RequestFailure(resolved.code, "The model is not available.");
    this.checkInterruption(job);
    if (this.resident?.modelId === modelId) return this.resident.model;
    // Awaited before the load, so that two models don't need memory at the same time.
    if (this.resident) await this.drop();

    const beganAt = this.now();
    let reported = Number.NEGATIVE_INFINITY;
    const onProgress = (fraction: number) => {
      const progress = clamp(fraction, 0, 1);
      // After 0.5 a report of 0.51 is dropped and 0.52 is the next that may pass. A 1 goes through
      // even right after 0.99, but only once.
      if (progress < reported + PROGRESS_STEP && (progress < 1 || reported === 1)) return;
      reported = progress;
      tell(job, { type: "loading", progress });
    };
    const { path, contextTokens } = resolved;
    const model = await this.backend
      .load({ modelId, path, contextTokens, signal: job.abort.signal, onProgress })
      .catch((error: unknown) => {
        // What the backend throws after an abort isn't known here, so the signal decides whether
        // this was a cancel or a failed load.
        throw job.abort.signal.aborted ? cancelled() : this.loadFailure(error);
      });
    // Kept even if the job was cancelled just as the load ended. `answer` then stops the job, and
    // the next one can use the model.
    this.resident = { modelId, model };
    this.loadCount++;
    this.log("model_loaded", { loadMs: this.now() - beganAt, contextTokens: model.contextTokens });
    // Makes sure that listeners hear the end of the loading when the backend didn't report it.
    if (reported < 1) onProgress(1);
    return model;
  }

  private loadFailure(error: unknown): RequestFailure {
    const code = error instanceof LlmBackendError ? error.code : "load-failed";
    this.log("model_load_failed", { code });
    const isMemory = code === "insufficient-memory";
    return new RequestFailure(code, isMemory ? "Not enough memory for this model." : "The model could not be loaded.");
  }

  private interruption(job: Job): RequestFailure | null {
    // A cancel comes before the time limit, so a job that is both cancelled and late ends as
    // "cancelled".
    if (job.abort.signal.aborted) return cancelled();
    const isLate = this.now() - job.startedAt > this.limits.maxWallClockMs;
    return isLate ? new RequestFailure("timeout", "The request took too long.") : null;
  }

  private checkInterruption(job: Job): void {
    const interruption = this.interruption(job);
    if (interruption) throw interruption;
  }

  private async drop(): Promise<void> {
    // Cleared before the wait, so that nobody picks up a model that is being freed, and it stays
    // cleared if the unload fails.
    this.resident = null;
    this.stopIdleTimer();
    await this.backend.unload();
  }

  private dropQuietly(): void {
    this.drop().catch(() => {});
  }

  private wakeIdleWaiters(): void {
    if (this.isBusy) return;
    for (const wake of this.idleWaiters.splice(0)) wake();
  }

  private scheduleIdleUnload(): void {
    this.stopIdleTimer();
    if (!this.resident || this.isBusy || this.idleUnloadMs <= 0) return;
    this.idleTimer = this.setTimer(() => {
      this.idleTimer = null;
      if (this.isBusy) return;
      this.log("model_unload_idle");
      this.dropQuietly();
    }, this.idleUnloadMs);
  }

  private stopIdleTimer(): void {
    if (this.idleTimer !== null) this.clearTimer(this.idleTimer);
    this.idleTimer = null;
  }
}

/** The largest chunk that takes no longer than `targetMs`. Only doublings of the smallest are quick on every device. */
export function chunkSizeFor(tokensPerMs: number, targetMs: number, least: number, most: number): number {
  // At 0.05 tokens per ms and a target of 250 ms, 8 tokens take 160 ms and 16 would take 320, so 8
  // is given. `least` is given even when it takes longer than the target.
  let size = least;
  while (size * 2 <= most && (size * 2) / tokensPerMs <= targetMs) size *= 2;
  return size;
}

/** A request hears nothing after "done" or "error". */
function tell(job: Job, event: GenerateEvent): void {
  if (job.finished) return;
  // Set before the listener is called, so a cancel from within its "done" or "error" finds the job
  // finished and does nothing.
  job.finished = event.type === "done" || event.type === "error";
  job.onEvent(event);
}

function fail(job: Job, code: LocalLlmErrorCode, message: string): void {
  tell(job, { type: "error", code, message });
}

function cancelled(): RequestFailure {
  return new RequestFailure("cancelled", "Cancelled.");
}

function promptOf({ system, messages }: GenerateRequest, model: LoadedModel): readonly number[] {
  try {
    return model.tokenizePrompt(system, messages);
  } catch {
    throw new RequestFailure("unsupported-model", "The model has no usable chat template.");
  }
}

function clampInt(value: number | undefined, fallback: number, most: number): number {
  // A missing value, 0 and NaN give the fallback. 0.5 and negative numbers end up at 1, and 1e9 at
  // `most`.
  return clamp(Math.floor(value || fallback), 1, most);
}

function lengthOf({ system = "", messages }: GenerateRequest): number {
  return messages.reduce((sum, message) => sum + messageText(message).length, system.length);
}

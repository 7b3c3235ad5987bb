/*
 * Holds everything a plug-in opens while it runs, and lets go of it when the scope ends. Resources
 * come in through track and timers through schedule, and both give back a frozen handle for
 * letting go early. In staging, what subscribe and schedule would start waits in a queue that
 * commitDormant runs. An abort closes the scope to new resources and signals the controllers,
 * while dispose aborts first, then stops timers and releases resources, and settles with the
 * errors it met.
 */
import type { Disposable, PluginWorkspaceContext } from "../../records/plugin-api/method-types";
import { PluginHostError, type ReportPluginError } from "../contracts/errors";
import type { DisposalResult, PluginScope, Releasable } from "../contracts/scope";
import { PLATFORM_TIMERS, type PluginTimers } from "./timers";

export interface PluginScopeOptions {
  readonly pluginId: string;
  readonly workspaceContext: { readonly kind: string };
  /** In "staging", timers and subscriptions wait until the scope is committed. */
  readonly mode?: "active" | "staging";
  readonly timers?: PluginTimers;
  readonly createScopeId?: () => string;
  readonly reportError?: ReportPluginError;
}

/** Something that is let go of once, early or with the scope. */
interface Tracked {
  readonly release: () => unknown;
  /**
   * Set before release is called, both by an early handle and by the scope's end, so a release
   * that disposes itself again isn't run twice.
   */
  released: boolean;
}

interface ScopeTimer {
  readonly start: () => unknown;
  readonly clear: (timer: unknown) => void;
  platformTimer: unknown;
  /**
   * Moves forward only. A timer that is over while still waiting is never started, and one that is
   * over after being armed ignores late ticks.
   */
  state: "waiting" | "armed" | "over";
}

/** What goes first when a scope ends: the plug-in's own interface, then what feeds it, then what it registered. */
const RELEASE_ORDER = ["component", "subscription", "registration", "style", "custom"] as const;
type ResourceKind = (typeof RELEASE_ORDER)[number];

export function createPluginScope(options: PluginScopeOptions): PluginScope {
  return new ActivationScope(options);
}

class ActivationScope implements PluginScope {
  readonly pluginId: string;
  readonly scopeId: string;
  readonly workspaceContext: PluginWorkspaceContext;
  readonly preview: boolean;

  private readonly timers: PluginTimers;
  private readonly reportError: ReportPluginError;
  private readonly controller = new AbortController();
  private readonly controllers: { abort(reason?: unknown): void }[] = [];
  /**
   * Holds timers that wait for the commit as well as armed ones, so that the scope's end reaches
   * both.
   */
  private readonly running: ScopeTimer[] = [];
  private readonly resources: Readonly<Record<ResourceKind, Tracked[]>> = {
    ...{ component: [], subscription: [], registration: [] },
    ...{ style: [], custom: [] },
  };
  private dormant: (() => void)[] = [];
  /**
   * Null means active. The getter compares with null, so even an empty reason counts as aborted.
   */
  private reason: string | null = null;
  private isCommitted: boolean;
  private isComplete = false;
  private disposal: Promise<DisposalResult> | null = null;

  constructor(options: PluginScopeOptions) {
    const { pluginId, workspaceContext, mode = "active", timers = PLATFORM_TIMERS } = options;
    if (typeof pluginId !== "string" || pluginId === "") {
      throw new TypeError("PluginScope requires a host-authenticated plugin ID.");
    }
    if (workspaceContext.kind !== "personal") {
      throw new TypeError("PluginScope can only be created for a personal workspace.");
    }
    this.pluginId = pluginId;
    this.scopeId = (options.createScopeId ?? (() => crypto.randomUUID()))();
    this.workspaceContext = Object.freeze({ kind: "personal", scopeId: this.scopeId });
    // Stays true after the commit, unlike isCommitted, which changes.
    this.preview = mode === "staging";
    this.isCommitted = !this.preview;
    this.timers = timers;
    this.reportError = options.reportError ?? (() => undefined);
  }

  get signal(): AbortSignal {
    return this.controller.signal;
  }

  get aborted(): boolean {
    return this.reason !== null;
  }

  get abortReason(): string | null {
    return this.reason;
  }

  /**
   * True from the moment disposal begins, not only once the slow releases have settled.
   */
  get disposed(): boolean {
    return this.disposal !== null;
  }

  get committed(): boolean {
    return this.isCommitted;
  }

  get activationComplete(): boolean {
    return this.isComplete;
  }

  assertActive(): void {
    // An abort is enough to get here, even if dispose was never called.
    if (this.aborted) throw new PluginHostError("scope.disposed", "The plugin scope is disposed.");
  }

  createAbortController(): AbortController {
    return this.trackAbortController(new AbortController());
  }

  trackAbortController<T extends { abort(reason?: unknown): void }>(controller: T): T {
    this.assertActive();
    if (typeof controller?.abort !== "function") throw new TypeError("Expected an AbortController-like resource.");
    this.controllers.push(controller);
    return controller;
  }

  trackComponent(resource: Releasable): Disposable {
    return this.track("component", resource);
  }

  trackSubscription(resource: Releasable): Disposable {
    return this.track("subscription", resource);
  }

  trackRegistration(resource: Releasable): Disposable {
    return this.track("registration", resource);
  }

  trackStyle(resource: Releasable): Disposable {
    return this.track("style", resource);
  }

  trackDisposable(resource: Releasable): Disposable {
    return this.track("custom", resource);
  }

  onDispose(callback: () => unknown): Disposable {
    return this.trackDisposable(callback);
  }

  private track(kind: ResourceKind, resource: Releasable): Disposable {
    this.assertActive();
    const list = this.resources[kind];
    // releaseOf throws for something that can't be released, and does so before the list is
    // touched, so nothing half tracked stays behind.
    const entry: Tracked = { release: releaseOf(resource), released: false };
    list.push(entry);
    const dispose = () => {
      // Once dispose has emptied the lists, the flag alone tells an old handle that its resource
      // is gone.
      if (entry.released) return;
      entry.released = true;
      remove(list, entry);
      this.runSafely(entry.release, "resource-dispose");
    };
    return Object.freeze({ dispose });
  }

  /**
   * Starts at once in a committed scope, otherwise on commit. The handle covers both phases:
   * before the start it cancels, afterwards it disposes the tracked subscription.
   */
  subscribe(start: () => Releasable): Disposable {
    this.assertActive();
    if (typeof start !== "function") throw new TypeError("Expected a subscription factory.");
    let isCancelled = false;
    let subscription: Disposable | null = null;
    this.whenCommitted(() => {
      if (isCancelled || this.aborted) return;
      const started = start();
      // What started it may have ended the scope as well.
      if (this.aborted) this.runSafely(releaseOf(started), "resource-dispose");
      else subscription = this.trackSubscription(started);
    });
    return Object.freeze({
      dispose: () => {
        isCancelled = true;
        subscription?.dispose();
      },
    });
  }

  setTimeout(callback: () => unknown, delayMs = 0): Disposable {
    const { timers } = this;
    return this.schedule(callback, {
      start: (tick) => timers.setTimeout(tick, delayMs),
      clear: (timer) => timers.clearTimeout(timer),
      repeats: false,
    });
  }

  setInterval(callback: () => unknown, delayMs: number): Disposable {
    const { timers } = this;
    return this.schedule(callback, {
      start: (tick) => timers.setInterval(tick, delayMs),
      clear: (timer) => timers.clearInterval(timer),
      repeats: true,
    });
  }

  private schedule(
    callback: () => unknown,
    kind: {
      readonly start: (tick: () => void) => unknown;
      readonly clear: (timer: unknown) => void;
      readonly repeats: boolean;
    },
  ): Disposable {
    this.assertActive();
    if (typeof callback !== "function") throw new TypeError("Expected a timer callback.");
    const tick = () => {
      // Aborting doesn't clear platform timers, only disposing does, so ticks that arrive in
      // between are dropped here.
      if (timer.state !== "armed" || this.aborted) return;
      if (!kind.repeats) {
        // Over before the callback runs, so a callback that disposes its own handle doesn't clear
        // a timer that has already fired.
        timer.state = "over";
        remove(this.running, timer);
      }
      this.runSafely(callback, "timer");
    };
    const timer: ScopeTimer = {
      start: () => kind.start(tick),
      clear: kind.clear,
      platformTimer: null,
      state: "waiting",
    };
    this.running.push(timer);
    this.whenCommitted(() => {
      if (timer.state !== "waiting" || this.aborted) return;
      // Armed before the platform timer is started, since tick ignores a timer in any other state,
      // even if the given timers call back at once.
      timer.state = "armed";
      timer.platformTimer = timer.start();
    });
    return Object.freeze({
      dispose: () => {
        remove(this.running, timer);
        stopTimer(timer);
      },
    });
  }

  /** Now, or after everything else that waits for the scope to be committed. */
  private whenCommitted(start: () => void): void {
    // Without the queue, an error from start reaches whoever called subscribe or set the timer.
    // From the queue it is reported instead, because nobody is there to catch it.
    if (this.isCommitted) start();
    else this.dormant.push(start);
  }

  commitDormant(): void {
    this.assertActive();
    if (this.isCommitted) return;
    // Comes before the queue is run, so what a waiting start sets up itself begins at once and
    // isn't added to a queue that no longer gets read.
    this.isCommitted = true;
    const waiting = this.dormant;
    this.dormant = [];
    // One failing start doesn't hold back the others. If one of them ends the scope, the remaining
    // ones see that and do nothing.
    for (const start of waiting) this.runSafely(start, "staging-commit");
  }

  markActivationComplete(): void {
    this.isComplete = true;
  }

  abort(reason = "scope-disposed"): void {
    // The first reason stays: abort("x") followed by dispose leaves "x" as the abort reason.
    if (this.aborted) return;
    this.reason = reason;
    // The scope's own signal goes first, then the tracked controllers, newest first. Timers and
    // resources are left for dispose.
    for (const controller of [this.controller, ...this.controllers.toReversed()]) {
      this.runSafely(() => controller.abort(reason), "abort");
    }
  }

  dispose({ timeoutMs = 0 }: { readonly timeoutMs?: number } = {}): Promise<DisposalResult> {
    if (this.disposal) return this.disposal;
    // Set before anything is let go, so that whoever is let go finds the scope disposed.
    let resolve!: (result: DisposalResult) => void;
    const disposal = new Promise<DisposalResult>((settle) => {
      resolve = settle;
    });
    this.disposal = disposal;
    // Errors thrown by abort handlers are reported, but they aren't part of the result, which
    // collects only from the steps below.
    this.abort("scope-disposed");
    const errors: unknown[] = [];
    const pending: Promise<unknown>[] = [];
    const attempt = (work: () => unknown, phase: string) => {
      const settled = this.runSafely(work, phase, (error) => errors.push(error));
      if (settled) pending.push(settled);
    };
    for (const timer of this.running.splice(0).reverse()) attempt(() => stopTimer(timer), "timer-dispose");
    this.dormant = [];
    for (const kind of RELEASE_ORDER) {
      // The list is emptied before the first release. If A and then B were tracked, B goes first;
      // should B dispose A's handle, A is marked released and the loop passes over it.
      for (const entry of this.resources[kind].splice(0).reverse()) {
        if (entry.released) continue;
        entry.released = true;
        attempt(entry.release, `${kind}-dispose`);
      }
    }
    // Copies the errors, so a release that fails after the time limit is still reported but no
    // longer changes the result. Only the first call settles the promise.
    const finish = (timedOut: boolean) => resolve(Object.freeze({ timedOut, errors: Object.freeze([...errors]) }));
    if (pending.length === 0) {
      finish(false);
    } else if (timeoutMs <= 0) {
      // With the default of 0 nothing is waited for: one release that returns a promise is enough
      // for timedOut to be true.
      finish(true);
    } else {
      // Uses the platform's timers directly, because the scope's own setTimeout refuses once
      // aborted. With Infinity no timer is set, and the wait lasts until every release has
      // settled.
      const timer = Number.isFinite(timeoutMs) ? this.timers.setTimeout(() => finish(true), timeoutMs) : null;
      void Promise.all(pending).then(() => {
        if (timer !== null) this.timers.clearTimeout(timer);
        finish(false);
      });
    }
    return disposal;
  }

  /** Runs code that may fail now or later, and reports it. Gives the promise of what takes longer; it never fails. */
  private runSafely(work: () => unknown, phase: string, onError?: (error: unknown) => void): Promise<unknown> | null {
    const failed = (error: unknown) => {
      // Collected before it is reported, so the result has the error even when reportError throws.
      onError?.(error);
      try {
        this.reportError(error, { pluginId: this.pluginId, phase });
      } catch {
        // Nobody is left to hear of it.
      }
    };
    try {
      const result = work();
      return isThenable(result) ? Promise.resolve(result).catch(failed) : null;
    } catch (error) {
      failed(error);
      return null;
    }
  }
}

/** What lets go of a resource. */
export function releaseOf(resource: Releasable): () => unknown {
  // Functions come first: one that also has a dispose method is called, not disposed.
  if (typeof resource === "function") return resource;
  if (typeof resource === "object" && resource !== null) {
    // Where several methods exist, dispose wins over destroy, and destroy over unsubscribe. Each
    // is called on the resource, so it keeps its this.
    if ("dispose" in resource && typeof resource.dispose === "function") return () => resource.dispose();
    if ("destroy" in resource && typeof resource.destroy === "function") return () => resource.destroy();
    if ("unsubscribe" in resource && typeof resource.unsubscribe === "function") return () => resource.unsubscribe();
  }
  throw new TypeError("Expected a function or disposable lifecycle resource.");
}

function stopTimer(timer: ScopeTimer): void {
  // Read before the state changes. A timer that is still waiting has no platform timer to clear.
  const wasArmed = timer.state === "armed";
  timer.state = "over";
  if (wasArmed) timer.clear(timer.platformTimer);
}

function remove<T>(list: T[], item: T): void {
  const index = list.indexOf(item);
  // Without this check a missing item would give index -1, and splice would take out the last
  // entry instead.
  if (index >= 0) list.splice(index, 1);
}

export function isThenable(value: unknown): value is PromiseLike<unknown> {
  return typeof value === "object" && value !== null && "then" in value && typeof value.then === "function";
}

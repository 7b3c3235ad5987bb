import type { Disposable, PluginWorkspaceContext } from "../../records/plugin-api/method-types";

/** Whatever can be let go: a function, or an object with one of these. */
export type Releasable = (() => unknown) | { dispose(): unknown } | { destroy(): unknown } | { unsubscribe(): unknown };

export interface DisposalResult {
  /** Whether something was still busy with letting go when the time was over. */
  readonly timedOut: boolean;
  readonly errors: readonly unknown[];
}

/**
 * The life of one activation of a plug-in. What it starts through the host is kept here, and all of it ends with the
 * scope. Every operation that starts or keeps something throws "scope.disposed" once the scope has been aborted.
 */
export interface PluginScope {
  readonly pluginId: string;
  readonly scopeId: string;
  readonly workspaceContext: PluginWorkspaceContext;
  /** Whether this is an update on trial. Until it is committed, its timers and subscriptions wait. */
  readonly preview: boolean;
  readonly committed: boolean;
  /** Until then the plug-in builds no interface. */
  readonly activationComplete: boolean;

  readonly signal: AbortSignal;
  readonly aborted: boolean;
  readonly abortReason: string | null;
  readonly disposed: boolean;

  assertActive(): void;
  createAbortController(): AbortController;
  trackAbortController<T extends { abort(reason?: unknown): void }>(controller: T): T;
  trackComponent(resource: Releasable): Disposable;
  trackSubscription(resource: Releasable): Disposable;
  trackRegistration(resource: Releasable): Disposable;
  trackStyle(resource: Releasable): Disposable;
  trackDisposable(resource: Releasable): Disposable;
  onDispose(callback: () => unknown): Disposable;
  /** Starts a subscription, now or when the scope is committed. */
  subscribe(start: () => Releasable): Disposable;
  setTimeout(callback: () => unknown, delayMs?: number): Disposable;
  setInterval(callback: () => unknown, delayMs: number): Disposable;

  commitDormant(): void;
  markActivationComplete(): void;
  /** Tells everybody to stop. The first reason stays. */
  abort(reason?: string): void;
  /** Lets go of everything. The first call's time limit holds for all. */
  dispose(options?: { readonly timeoutMs?: number }): Promise<DisposalResult>;
}

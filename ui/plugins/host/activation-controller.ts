/*
 * Takes native plug-ins from "disabled" through "activating" to "active", and through "disabling"
 * back or to "failed". Each has one entry, where `current` is the activation that runs, `staged`
 * an update on trial, and `busy` the start, swap or teardown under way, which `disable` waits for.
 * A start runs the activation, commits its generation to the registry and starts its jobs; an
 * update first runs beside the old version and then takes its place. Listeners hear of states
 * through `publish`, and failures are kept by `diagnose`. New plug-ins and updates are accepted
 * only in a personal workspace.
 */
import { compareNames } from "../../../shared/name-order";
import type { PluginManifestV2 } from "../../records/plugin-api/manifest";
import type { SettingsDeclaration } from "../../records/plugin-api/settings";
import type { PluginHostDiagnostic, ReportPluginError } from "../contracts/errors";
import { PluginHostError } from "../contracts/errors";
import type { ContributionTransaction } from "../contracts/registry";
import type { PluginScope } from "../contracts/scope";
import type { OpenServices } from "../contracts/sessions";
import { describeFailure } from "./diagnostics";
import type { LoadPlugin } from "./loaded-plugin";
import { PluginActivation, TEARDOWN_MS } from "./plugin-activation";
import { PluginRegistry } from "./plugin-registry";
import { activationCancelled, withTimeLimit } from "./time-limit";
import { PLATFORM_TIMERS, type PluginTimers } from "./timers";

/**
 * A plug-in that was never started counts as "disabled". "failed" stays until `retry` or
 * `disable`; `activatePlugin` leaves it alone.
 */
export type ActivationStateName = "disabled" | "activating" | "active" | "disabling" | "failed";

export interface PluginActivationState {
  readonly pluginId: string;
  readonly state: ActivationStateName;
  /** Of the activation to which the state belongs. */
  readonly scopeId: string | null;
  /** Oldest first. */
  readonly diagnostics: readonly PluginHostDiagnostic[];
}

/**
 * A version that fails on trial gives `ok: false`, and the running one stays. Staging at the wrong
 * moment throws instead.
 */
export type StagedPluginUpdate =
  | {
      readonly ok: true;
      readonly pluginId: string;
      readonly scopeId: string;
      commit(): Promise<PluginActivationState>;
      abort(): Promise<boolean>;
    }
  | { readonly ok: false; readonly pluginId: string; readonly diagnostic: PluginHostDiagnostic };

/** Carries the open views of a plug-in over an update. */
export interface PluginViewTransition {
  /**
   * Called before the swap, while the old version still holds its place. What it gives goes to
   * `remount` as it is.
   */
  capture(pluginId: string): unknown;
  remount(pluginId: string, captured: unknown): Promise<void>;
  unmount(pluginId: string): void | Promise<void>;
}

export interface ActivationControllerOptions {
  readonly workspaceKind?: string;
  readonly registries?: PluginRegistry;
  /**
   * Counts only when `registries` is absent, since it goes to the registry made here.
   */
  readonly transactionSink?: (transaction: ContributionTransaction) => void;
  readonly openServices?: OpenServices;
  readonly viewTransition?: PluginViewTransition;
  readonly onStateChange?: (state: PluginActivationState) => void;
  readonly reportError?: ReportPluginError;
  readonly timers?: PluginTimers;
  readonly now?: () => number;
}

/** What the controller knows of one plug-in. */
interface PluginEntry {
  state: PluginActivationState;
  /**
   * Set from the start of an activation until its end, so also while the state is "activating" or
   * "disabling".
   */
  current: PluginActivation | null;
  /**
   * At most one. It leaves this place when it is committed, aborted or fails.
   */
  staged: PluginActivation | null;
  /** The activation or the teardown that runs. */
  busy: Promise<PluginActivationState> | null;
  diagnostics: readonly PluginHostDiagnostic[];
}

interface Teardown {
  /**
   * A moment on the clock of `now`, not a duration: the steps of a teardown share it.
   */
  readonly deadline: number;
  readonly destroyViews?: boolean;
  readonly removeRegistry?: boolean;
  readonly stopAdmission?: boolean;
}

const MAX_DIAGNOSTICS = 20;

/** Starts, updates and ends native plug-ins. Whatever one of them does, it ends in one of the named states. */
export class PluginActivationController {
  readonly registries: PluginRegistry;
  private readonly plugins = new Map<string, PluginEntry>();
  private readonly openServices: OpenServices;
  private readonly viewTransition: PluginViewTransition | null;
  private readonly onStateChange: (state: PluginActivationState) => void;
  private readonly reportError: ReportPluginError;
  private readonly timers: PluginTimers;
  private readonly now: () => number;
  private workspace: string;
  private isAccepting: boolean;

  constructor(options: ActivationControllerOptions = {}) {
    const { workspaceKind = "unavailable", transactionSink } = options;
    this.reportError = options.reportError ?? (() => undefined);
    this.registries = options.registries ?? new PluginRegistry({ transactionSink, reportError: this.reportError });
    this.openServices = options.openServices ?? (() => ({ methods: {}, jobs: null }));
    this.viewTransition = options.viewTransition ?? null;
    this.onStateChange = options.onStateChange ?? (() => undefined);
    this.timers = options.timers ?? PLATFORM_TIMERS;
    this.now = options.now ?? Date.now;
    this.workspace = workspaceKind;
    this.isAccepting = workspaceKind === "personal";
    if (!this.isAccepting) this.registries.stopAdmission();
  }

  get workspaceKind(): string {
    return this.workspace;
  }

  get acceptingWork(): boolean {
    return this.isAccepting;
  }

  get diagnostics(): readonly PluginHostDiagnostic[] {
    return Object.freeze([...this.plugins.values()].flatMap(({ diagnostics }) => diagnostics));
  }

  state(pluginId: string): PluginActivationState {
    return this.plugins.get(pluginId)?.state ?? stateOf(pluginId, "disabled");
  }

  states(): readonly PluginActivationState[] {
    const states = [...this.plugins.values()].map(({ state }) => state);
    return Object.freeze(states.sort((a, b) => compareNames(a.pluginId, b.pluginId)));
  }

  private active(pluginId: string): PluginActivation | null {
    const entry = this.plugins.get(pluginId);
    // `current` is also set while a plug-in starts or ends, so the state decides: the getters
    // below answer null then.
    return entry?.state.state === "active" ? entry.current : null;
  }

  getActiveScope(pluginId: string): PluginScope | null {
    return this.active(pluginId)?.scope ?? null;
  }

  activeManifest(pluginId: string): PluginManifestV2 | null {
    return this.active(pluginId)?.loaded.manifest ?? null;
  }

  activeSettingsContribution(pluginId: string): SettingsDeclaration | null {
    return this.activeManifest(pluginId)?.contributes.settings ?? null;
  }

  /** The digest of the package that runs. */
  activeDigest(pluginId: string): string | null {
    return this.active(pluginId)?.loaded.digest ?? null;
  }

  /**
   * Only notes the failure, and the plug-in keeps its state. `failPlugin` is what ends it.
   */
  reportContributionDiagnostic(pluginId: string, error: unknown, phase = "contribution"): PluginHostDiagnostic {
    return this.diagnose(this.entryOf(pluginId), pluginId, error, phase);
  }

  /** Starts a plug-in, unless it runs or failed before. It never rejects: what went wrong is in the state. */
  activatePlugin(pluginId: string, load: LoadPlugin): Promise<PluginActivationState> {
    const entry = this.entryOf(pluginId);
    // A second caller joins the start under way, and its own `load` isn't used. `busy` isn't set
    // yet when the listener first hears "activating", so a call from there gets the plain state
    // below.
    if (entry.state.state === "activating" && entry.busy) return entry.busy;
    if (entry.state.state !== "disabled") return Promise.resolve(entry.state);
    if (!this.isAccepting) {
      this.diagnose(entry, pluginId, workspaceChanged(), "activation");
      return Promise.resolve(this.publish(entry, "failed"));
    }
    return this.keepBusy(entry, this.start(entry, pluginId, load));
  }

  private async start(entry: PluginEntry, pluginId: string, load: LoadPlugin): Promise<PluginActivationState> {
    const activation = this.createActivation(pluginId, "active");
    entry.current = activation;
    this.publish(entry, "activating");
    try {
      await activation.run(load);
      // Commits only after the plug-in's own code has run through, so that a start failing there
      // shows none of its contributions.
      this.registries.commitGeneration(activation.generation);
      activation.scope.markActivationComplete();
      await activation.startJobs();
      // Somebody may have turned it off meanwhile.
      if (activation.scope.aborted) throw activationCancelled();
      return this.publish(entry, "active");
    } catch (error) {
      await this.discard(entry, activation, error, "activation");
      entry.current = null;
      return this.publish(entry, "failed");
    }
  }

  private createActivation(pluginId: string, mode: "active" | "staging"): PluginActivation {
    const { registries, openServices, timers, reportError } = this;
    return new PluginActivation(pluginId, { registries, openServices, timers, reportError }, mode);
  }

  /** Notes why an activation failed, and ends at once what it had begun. */
  private async discard(
    entry: PluginEntry,
    activation: PluginActivation,
    error: unknown,
    phase: string,
  ): Promise<PluginHostDiagnostic> {
    const isLate = error instanceof PluginHostError && error.code === "plugin.activation-timeout";
    // When the scope was aborted, the error merely followed from that, so the cancellation is
    // noted instead. This has to be read before the abort below, or every failure would look
    // cancelled.
    const cause = activation.scope.aborted ? activationCancelled() : error;
    const diagnostic = this.diagnose(entry, activation.pluginId, cause, isLate ? "activation-timeout" : phase);
    activation.scope.abort(isLate ? "activation-timeout" : "activation-failed");
    await activation.scope.dispose({ timeoutMs: TEARDOWN_MS });
    return diagnostic;
  }

  /**
   * Ends a plug-in from whichever state it is in. Work under way is aborted and awaited, and then
   * the state is looked at afresh, since the work may have ended well or badly. Turned off while
   * "activating", for example, the start ends in "failed" without a `current`, and the second pass
   * only publishes "disabled".
   */
  async disable(pluginId: string): Promise<PluginActivationState> {
    const entry = this.entryOf(pluginId);
    if (entry.busy) {
      entry.current?.scope.abort("plugin-disabled");
      entry.staged?.scope.abort("plugin-disabled");
      // An update that failed to commit rejects here. Its own caller hears of that.
      await entry.busy.catch(() => undefined);
      return this.disable(pluginId);
    }
    if (entry.state.state === "disabled") return entry.state;
    if (!entry.current) return this.publish(entry, "disabled");
    return this.end(entry, pluginId, "plugin-disabled", "disabled");
  }

  /** Ends a plug-in whose own code failed while it ran. */
  async failPlugin(pluginId: string, error: unknown): Promise<PluginActivationState> {
    const entry = this.entryOf(pluginId);
    // Errors that trail in after the end change nothing and aren't noted.
    if (entry.state.state !== "active") return entry.state;
    this.diagnose(entry, pluginId, error, "runtime");
    return this.end(entry, pluginId, "plugin-runtime-failed", "failed");
  }

  /**
   * Needs a `current`, which both callers have made sure of. Before this returns, the plug-in is
   * "disabling", its admission is closed and its signal is aborted; only the cleaning up takes
   * time.
   */
  private end(
    entry: PluginEntry,
    pluginId: string,
    reason: string,
    state: "disabled" | "failed",
  ): Promise<PluginActivationState> {
    const activation = entry.current!;
    const deadline = this.now() + TEARDOWN_MS;
    this.publish(entry, "disabling");
    this.registries.setPluginAdmission(pluginId, false);
    activation.scope.abort(reason);
    const ending = async () => {
      // The update on trial goes first, and what it uses up is missing from the teardown's time.
      await this.abortStagedUpdate(pluginId, { timeoutMs: this.timeLeft(deadline) });
      await this.tearDown(entry, activation, { deadline });
      entry.current = null;
      return this.publish(entry, state);
    };
    return this.keepBusy(entry, ending());
  }

  /** Tries a plug-in that failed once more. */
  async retry(pluginId: string, load: LoadPlugin): Promise<PluginActivationState> {
    const entry = this.entryOf(pluginId);
    if (entry.state.state !== "failed") return entry.state;
    // Not published: listeners see "failed" turn straight into "activating", or into "failed"
    // again if the workspace takes no plug-ins.
    entry.state = stateOf(pluginId, "disabled");
    return this.activatePlugin(pluginId, load);
  }

  /** Ends an activation within its time, whatever of it fails or hangs. */
  private async tearDown(entry: PluginEntry, activation: PluginActivation, options: Teardown): Promise<void> {
    // The defaults are for a plug-in that ends as a whole; `replace` turns all three off.
    const { deadline, destroyViews = true, removeRegistry = true, stopAdmission = true } = options;
    const { pluginId, scope } = activation;
    // Catches what the work throws, so that the next step gets its turn. False means only that the
    // time ran out: work that failed by itself is noted and counts as over.
    const attempt = async (work: () => Promise<unknown>, phase: string, what: string): Promise<boolean> => {
      const code = "plugin.teardown-timeout";
      try {
        const message = `${what} exceeded the 5-second limit.`;
        // Asks for the time left at each step: after 2 seconds spent on views, 3 of the 5 remain
        // for `deactivate`.
        await withTimeLimit(work(), { timers: this.timers, limitMs: this.timeLeft(deadline), code, message });
        return true;
      } catch (error) {
        const isLate = error instanceof PluginHostError && error.code === code;
        this.diagnose(entry, pluginId, error, isLate ? "teardown-timeout" : phase);
        return !isLate;
      }
    };
    // Changes nothing after `end`, whose reason came first. In an update it is what tells the old
    // version to stop.
    scope.abort("plugin-disabling");
    if (stopAdmission) this.registries.setPluginAdmission(pluginId, false);
    if (destroyViews) {
      const destroyed = () => this.registries.destroyPluginViewInstances(pluginId);
      await attempt(destroyed, "view-destroy", "Plugin view teardown");
      await attempt(async () => this.viewTransition?.unmount(pluginId), "view-destroy", "Plugin view teardown");
    }
    const isOver = await attempt(() => activation.deactivate(), "teardown", "Plugin teardown");
    if (removeRegistry) this.registries.removePlugin(pluginId);
    // If `deactivate` hangs, the scope gets no more time; otherwise it gets what is left.
    const { timedOut } = await scope.dispose({ timeoutMs: isOver ? this.timeLeft(deadline) : 0 });
    if (!timedOut) return;
    const message = "Plugin scope cleanup exceeded the 5-second limit.";
    this.diagnose(entry, pluginId, new PluginHostError("plugin.teardown-timeout", message), "teardown-timeout");
  }

  /**
   * Never negative: with a deadline of 5000, a clock at 3200 leaves 1800 and one at 5600 leaves 0.
   */
  private timeLeft(deadline: number): number {
    return Math.max(0, deadline - this.now());
  }

  /** Starts another version beside the one that runs, hidden and without effects. */
  async stageUpdate(pluginId: string, load: LoadPlugin): Promise<StagedPluginUpdate> {
    if (!this.isAccepting) throw workspaceChanged();
    const entry = this.entryOf(pluginId);
    if (entry.state.state !== "active") {
      const message = "A plugin update can be staged only while its previous generation is active.";
      throw new PluginHostError("plugin.update-not-active", message);
    }
    if (entry.staged) {
      throw new PluginHostError("plugin.update-already-staged", "This plugin already has a staged update.");
    }
    const staged = this.createActivation(pluginId, "staging");
    // Set before the code runs, so that `disable` and a workspace change can reach the update
    // while it still loads.
    entry.staged = staged;
    try {
      await staged.run(load);
      if (staged.scope.aborted) throw activationCancelled();
    } catch (error) {
      // After an abort the place is empty or holds a later update, which must stay.
      if (entry.staged === staged) entry.staged = null;
      const diagnostic = await this.discard(entry, staged, error, "preview");
      return Object.freeze({ ok: false, pluginId, diagnostic });
    }
    return Object.freeze({
      ok: true,
      pluginId,
      scopeId: staged.scope.scopeId,
      commit: () => this.commitStagedUpdate(pluginId),
      abort: () => this.abortStagedUpdate(pluginId),
    });
  }

  /** Puts a staged update in the place of the version that runs, with its open views and their states. */
  async commitStagedUpdate(pluginId: string): Promise<PluginActivationState> {
    const entry = this.entryOf(pluginId);
    const { staged, current: previous } = entry;
    if (!staged || !previous || entry.busy) {
      throw new PluginHostError("plugin.update-not-staged", "No plugin update is ready to commit.");
    }
    if (!this.isAccepting || staged.scope.aborted) {
      await this.abortStagedUpdate(pluginId);
      const message = "The workspace changed before the plugin update committed.";
      throw new PluginHostError("plugin.update-scope-changed", message);
    }
    return this.keepBusy(entry, this.replace(entry, previous, staged));
  }

  /**
   * Has a point of no return. Up to the end of `swap`, a failure rejects and the old version stays
   * in `current`. After that the new version holds the place, and what goes wrong with styles,
   * views or the old version's teardown is noted without undoing the update.
   */
  private async replace(
    entry: PluginEntry,
    previous: PluginActivation,
    staged: PluginActivation,
  ): Promise<PluginActivationState> {
    const { pluginId } = staged;
    const deadline = this.now() + TEARDOWN_MS;
    const replaced = previous.generation;
    const attempt = async (work: () => unknown, phase: string) => {
      try {
        await work();
      } catch (error) {
        this.diagnose(entry, pluginId, error, phase);
      }
    };
    this.registries.setPluginAdmission(pluginId, false);
    const captured = this.viewTransition?.capture(pluginId);
    await this.swap(previous, staged);
    await attempt(() => staged.commitStyles(), "style-commit");
    entry.current = staged;
    entry.staged = null;
    this.publish(entry, "active");
    await attempt(() => this.viewTransition?.remount(pluginId, captured), "view-remount");
    await attempt(() => {
      const message = "Plugin view teardown exceeded the 5-second limit.";
      const limitMs = this.timeLeft(deadline);
      // By generation, since ending the views of the whole plug-in would take the remounted ones
      // too.
      const views = this.registries.destroyGenerationViewInstances(replaced.generationId);
      return withTimeLimit(views, { timers: this.timers, limitMs, code: "plugin.teardown-timeout", message });
    }, "teardown-timeout");
    // What the plug-in contributes is the new version's by now.
    const keep = { destroyViews: false, removeRegistry: false, stopAdmission: false };
    await this.tearDown(entry, previous, { deadline, ...keep });
    return entry.state;
  }

  /** Gives the new version the old one's place, or leaves everything as it was. */
  private async swap(previous: PluginActivation, staged: PluginActivation): Promise<void> {
    const { pluginId } = staged;
    // Tells whether the registry already has the new generation: if the commit itself throws,
    // there is nothing to put back.
    let isSwapped = false;
    try {
      this.registries.commitGeneration(staged.generation);
      isSwapped = true;
      // Timers and subscriptions that waited during the trial begin here, once its contributions
      // are in place.
      staged.scope.commitDormant();
      staged.scope.markActivationComplete();
      await staged.startJobs();
      if (staged.scope.aborted) throw activationCancelled();
    } catch (error) {
      // An old version that was aborted meanwhile isn't brought back, and the next line keeps its
      // admission closed.
      if (isSwapped && !previous.scope.aborted) this.registries.restoreGeneration(previous.generation);
      this.registries.setPluginAdmission(pluginId, !previous.scope.aborted);
      // Still finds the update, since `replace` empties `staged` only after this method has
      // succeeded.
      await this.abortStagedUpdate(pluginId);
      throw error;
    }
  }

  async abortStagedUpdate(pluginId: string, { timeoutMs = TEARDOWN_MS } = {}): Promise<boolean> {
    const entry = this.plugins.get(pluginId);
    const staged = entry?.staged;
    if (!entry || !staged) return false;
    // Emptied before the wait, so that a second call finds nothing to abort and answers false.
    entry.staged = null;
    staged.scope.abort("staging-aborted");
    await staged.scope.dispose({ timeoutMs });
    return true;
  }

  /** Ends every plug-in, and starts accepting others when the workspace is the person's own. */
  async transitionWorkspace(workspaceKind: string): Promise<void> {
    this.workspace = workspaceKind;
    // Closed even when the new workspace is personal too: nothing may start until the plug-ins of
    // the old one have ended.
    this.isAccepting = false;
    this.registries.stopAdmission();
    for (const { current, staged } of this.plugins.values()) {
      current?.scope.abort("workspace-transition");
      staged?.scope.abort("workspace-transition");
    }
    // Failed plug-ins become "disabled" too, so the next workspace can start them without `retry`.
    await Promise.all([...this.plugins.keys()].map((pluginId) => this.disable(pluginId)));
    // Another transition may have begun meanwhile. All are over by now, since nothing starts between them.
    this.isAccepting = this.workspace === "personal";
    if (this.isAccepting) this.registries.resumeAdmission();
  }

  /**
   * Entries are never removed, so failures stay on record after the plug-in has ended.
   */
  private entryOf(pluginId: string): PluginEntry {
    const known = this.plugins.get(pluginId);
    if (known) return known;
    const state = stateOf(pluginId, "disabled");
    const entry: PluginEntry = { state, current: null, staged: null, busy: null, diagnostics: [] };
    this.plugins.set(pluginId, entry);
    return entry;
  }

  private keepBusy(entry: PluginEntry, work: Promise<PluginActivationState>): Promise<PluginActivationState> {
    // `busy` settles only after this has emptied the place, so whoever waited for it, as `disable`
    // does, doesn't find the same work again.
    const busy = work.finally(() => {
      // Leaves later work alone: `failPlugin` may have begun a teardown while an update was
      // finishing.
      if (entry.busy === busy) entry.busy = null;
    });
    entry.busy = busy;
    return busy;
  }

  private publish(entry: PluginEntry, state: ActivationStateName): PluginActivationState {
    const { pluginId } = entry.state;
    const scopeId = state === "disabled" || state === "failed" ? null : (entry.current?.scope.scopeId ?? null);
    // Takes the diagnostics as they are now, so a failure has to be noted before publishing to
    // show in the state.
    entry.state = stateOf(pluginId, state, scopeId, entry.diagnostics);
    // A listener that throws is reported and can't break the change of state.
    try {
      this.onStateChange(entry.state);
    } catch (error) {
      this.reportError(error, { pluginId, phase: "state-sink" });
    }
    return entry.state;
  }

  /**
   * Gives the failure in two forms: its description is kept in the entry, and the error itself
   * goes to `reportError`.
   */
  private diagnose(entry: PluginEntry, pluginId: string, error: unknown, phase: string): PluginHostDiagnostic {
    const diagnostic = describeFailure(pluginId, error, phase);
    // Makes a new list, since published states hold on to the old one. With 20 entries there, the
    // next one pushes out the oldest.
    entry.diagnostics = Object.freeze([...entry.diagnostics, diagnostic].slice(-MAX_DIAGNOSTICS));
    this.reportError(error, { pluginId, phase });
    return diagnostic;
  }
}

function stateOf(
  pluginId: string,
  state: ActivationStateName,
  scopeId: string | null = null,
  diagnostics: readonly PluginHostDiagnostic[] = [],
): PluginActivationState {
  return Object.freeze({ pluginId, state, scopeId, diagnostics });
}

function workspaceChanged(): PluginHostError {
  return new PluginHostError("plugin.workspace-unavailable", "Plugins run only in your own vault.");
}

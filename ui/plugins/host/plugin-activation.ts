/*
 * Carries one run of a plug-in from loading its code to ending it, with what it opens tied to one
 * scope. `run` puts a time limit around the private `activate`, which loads, checks the version,
 * builds generation, styles and gate, and only then starts the plug-in's own code. What it builds
 * is left in `prepared`, which the getters, `commitStyles` and `startJobs` need, so these come
 * after a run. `deactivate` can also follow a run that failed early.
 */
import { checkPluginApiCompatibility } from "../../records/plugin-api/compatibility";
import { ACTIVATE_MISSING, PluginHostError, type ReportPluginError } from "../contracts/errors";
import type { PluginScope } from "../contracts/scope";
import type { ActivationServices, OpenServices, PluginIdentity } from "../contracts/sessions";
import { createPluginActivationApi } from "./activation-api";
import type { ContributionRegistry } from "./contribution-generation";
import type { LoadedPlugin, LoadPlugin, PluginStyleHandle } from "./loaded-plugin";
import { PluginGate } from "./plugin-gate";
import type { PluginRegistry } from "./plugin-registry";
import { createPluginScope } from "./plugin-scope";
import { activationCancelled, withTimeLimit } from "./time-limit";
import type { PluginTimers } from "./timers";

/**
 * The message in `run` names this limit in words, so the two have to change together.
 */
export const ACTIVATION_MS = 10_000;
export const TEARDOWN_MS = 5_000;

export interface PluginActivationPorts {
  readonly registries: PluginRegistry;
  readonly openServices: OpenServices;
  readonly timers: PluginTimers;
  readonly reportError: ReportPluginError;
}

/** One run of a plug-in, from its code to everything that it started. */
export class PluginActivation {
  readonly scope: PluginScope;
  /**
   * Set in one step once the checks have passed, so its parts are there together or not at all.
   * Before that, the getters throw.
   */
  private prepared: {
    readonly loaded: LoadedPlugin;
    readonly generation: ContributionRegistry;
    /** Pages have theirs in their cages. */
    readonly styles: PluginStyleHandle | null;
    readonly gate: PluginGate;
    readonly jobs: ActivationServices["jobs"];
  } | null = null;
  /**
   * Stays undefined for a plug-in that runs as a page, which leaves `deactivate` nothing to end
   * here.
   */
  private result: unknown;

  constructor(
    readonly pluginId: string,
    private readonly ports: PluginActivationPorts,
    mode: "active" | "staging",
  ) {
    const { timers, reportError } = ports;
    this.scope = createPluginScope({ pluginId, workspaceContext: { kind: "personal" }, mode, timers, reportError });
  }

  /** Known once it has run. */
  get loaded(): LoadedPlugin {
    return this.prepared!.loaded;
  }

  get generation(): ContributionRegistry {
    return this.prepared!.generation;
  }

  /** To be called when an update takes its place. */
  commitStyles(): void {
    this.prepared!.styles?.commit();
  }

  /** To be called once the plug-in has its place. */
  async startJobs(): Promise<void> {
    const { gate, jobs } = this.prepared!;
    // The jobs get the method by way of the gate, so each call they make is checked like one of
    // the plug-in itself.
    await jobs?.activate(gate.enter("assets.watch"));
  }

  /**
   * Loads the plug-in and lets it register what it declared, all within one time limit: a module can wait at its top
   * level as long as in `activate`.
   */
  async run(load: LoadPlugin): Promise<void> {
    const { timers } = this.ports;
    // The limit ends the waiting, not the work: `activate` may still go on, which is why it looks
    // at the scope again after its waits.
    await withTimeLimit(this.activate(load), {
      timers,
      limitMs: ACTIVATION_MS,
      signal: this.scope.signal,
      code: "plugin.activation-timeout",
      message: "Plugin activation exceeded the 10-second limit.",
    });
  }

  private async activate(load: LoadPlugin): Promise<void> {
    const { scope } = this;
    const loaded = await load();
    const { manifest } = loaded;
    const native = "module" in loaded ? loaded : null;
    if (scope.aborted) {
      // The scope doesn't track the resources yet, so they have to be let go by hand.
      native?.resources.dispose();
      throw activationCancelled();
    }
    // Comes before the checks that can throw, so that the scope already holds the resources when a
    // plug-in is refused.
    if (native) scope.trackDisposable(native.resources);
    const compatibility = checkPluginApiCompatibility(manifest.apiVersion);
    if (!compatibility.ok) {
      const message = `The plugin needs version ${manifest.apiVersion} of the plugin interface.`;
      throw new PluginHostError(compatibility.code, message);
    }
    if (native && typeof native.module.activate !== "function") {
      throw new PluginHostError("plugin.activation-missing", ACTIVATE_MISSING);
    }
    const { pluginId } = this;
    const generation = this.ports.registries.createGeneration({
      pluginId,
      manifest,
      // A function, so that the generation learns the state at the time it asks, not the one at
      // its creation.
      scopeDisposed: () => scope.disposed,
    });
    scope.trackRegistration(generation);
    const styles = native?.resources.createStyleHandle({ mode: scope.preview ? "preview" : "active" }) ?? null;
    if (styles) scope.trackStyle(styles);
    const activation = {
      plugin: identityOf(loaded),
      manifest,
      scope,
      caller: native ? "native" : "page-controller",
      preview: scope.preview,
    } as const;
    const { openServices, timers } = this.ports;
    const services = openServices(activation);
    const { methods, jobs } = services;
    const own = native && { "packageAssets.getUrl": native.resources.packageAssets.getUrl };
    // `own` comes last and so replaces a service method of the same name. For a page it is null,
    // which spreads to nothing.
    const gate = new PluginGate(activation, { ...methods, ...own }, timers);
    // Has to precede the plug-in's code: if that throws, `deactivate` still finds the module to
    // end.
    this.prepared = { loaded, generation, styles, gate, jobs };
    if ("module" in loaded) {
      const { version: negotiatedVersion } = compatibility;
      const api = createPluginActivationApi({ activation, negotiatedVersion, generation, gate, jobs });
      // Stored before the scope is checked, so that `deactivate` can end what a late `activate`
      // gave back.
      this.result = await loaded.module.activate(api);
    } else await loaded.startPage({ activation, generation, services, openServices });
    if (scope.aborted) throw activationCancelled();
    // The declared items are added before the check for completeness, which comes last because the
    // plug-in registers its own things while it starts.
    generation.registerDeclaredNavigationItems();
    generation.validateComplete();
    jobs?.validateComplete();
  }

  /** Lets the plug-in end its own things: what `activate` gave back, then its module. */
  async deactivate(): Promise<void> {
    const { result } = this;
    if (typeof result === "function") await result();
    else if (hasDispose(result)) await result.dispose();
    // May be missing, unlike in the getters: a plug-in refused for its version never got this far,
    // and its module isn't called.
    const loaded = this.prepared?.loaded;
    if (loaded && "module" in loaded) await loaded.module.deactivate?.();
  }
}

function identityOf({ digest, manifest }: LoadedPlugin): PluginIdentity {
  const { id, name, version, runtime, permissions } = manifest;
  return Object.freeze({ id, name, version, runtime, digest, permissions });
}

function hasDispose(value: unknown): value is { dispose(): unknown } {
  // `typeof null` is "object" too, and `in` would throw on null, so the order of these tests
  // matters.
  return typeof value === "object" && value !== null && "dispose" in value && typeof value.dispose === "function";
}

/*
 * Assembles the frozen object through which the code of a native plug-in reaches the host. Methods
 * that the gate offers become nested namespaces, storage gets one object for each area, and the
 * registries pass what the plug-in registers on to the generation, some of it wrapped. The scope
 * tracks these registrations, so they end with the activation. Which members exist is decided
 * once, when the object is built, and `features` names those that were offered.
 */
import { PLUGIN_HOST_API_VERSION } from "../../records/plugin-api/constants";
import type { Disposable } from "../../records/plugin-api/method-types";
import { PLUGIN_METHODS, type PluginMethodName } from "../../records/plugin-api/methods";
import type { PluginActivationApiV1, PluginStorageApi, PluginViewContext } from "../../records/plugin-api/native-api";
import type { ContributionGeneration } from "../contracts/registry";
import type { ActivationRequest, ActivationServices } from "../contracts/sessions";
import type { PluginGate } from "./plugin-gate";

export interface ActivationApiOptions {
  readonly activation: ActivationRequest;
  readonly negotiatedVersion: string;
  readonly generation: ContributionGeneration;
  readonly gate: PluginGate;
  readonly jobs: ActivationServices["jobs"];
}

type Members = Record<string, unknown>;

/** Builds what `activate` of a native plug-in is given: its only door into the application. */
export function createPluginActivationApi(options: ActivationApiOptions): PluginActivationApiV1 {
  const { activation, negotiatedVersion, generation, gate, jobs } = options;
  const { scope, plugin, manifest } = activation;
  // Without this method the plug-in gets no `storage` at all, and `features` doesn't name it
  // either.
  const storage = gate.offers("storage.get")
    ? Object.freeze({ synced: storageOf(gate, "synced"), local: storageOf(gate, "local") })
    : null;
  // The registries get a function instead of the interface, which doesn't exist yet at this point.
  // It is called only when an action or a viewer runs.
  const offered: Members = { ...registriesOf(options, () => api), ...(storage && { storage }), ...namespacesOf(gate) };
  const features = Object.fromEntries(Object.keys(offered).map((name) => [name, true]));
  const lifecycle = Object.freeze({
    // A getter, because the object is frozen: a plain value would stay what it was at the start.
    get aborted() {
      return scope.aborted;
    },
    onDispose: (callback: () => unknown) => scope.onDispose(callback),
  });
  // The host's own members come after `offered` and so win over one of the same name.
  const api = Object.freeze({
    ...offered,
    version: PLUGIN_HOST_API_VERSION,
    negotiatedVersion,
    mode: activation.preview ? "preview" : "active",
    runtime: manifest.runtime,
    plugin,
    workspaceContext: scope.workspaceContext,
    lifecycle,
    commands: Object.freeze({
      register: (...values: Parameters<PluginActivationApiV1["commands"]["register"]>) =>
        scope.trackRegistration(registerCommand(scope, generation, jobs, ...values)),
    }),
    features: Object.freeze(features),
  }) as PluginActivationApiV1;
  return api;
}

/** The services that stand in the interface under their names: "notes.get" is `notes.get` of it. */
function namespacesOf(gate: PluginGate): Members {
  const root: Members = {};
  for (const name of Object.keys(PLUGIN_METHODS) as PluginMethodName[]) {
    // Commands are registered through `commands` above, and storage needs its area filled in, so
    // both are built elsewhere.
    if (name === "commands.register" || name.startsWith("storage.") || !gate.offers(name)) continue;
    const steps = name.split(".");
    const last = steps.pop()!;
    let at = root;
    // For "notes.get" the steps are "notes" alone and the last is "get", so `root.notes.get`
    // receives the gate's function. A second "notes" method finds the object already there.
    for (const step of steps) {
      at[step] ??= {};
      at = at[step] as Members;
    }
    at[last] = gate.enter(name);
  }
  return freezeAll(root);
}

function freezeAll(members: Members): Members {
  for (const member of Object.values(members)) if (typeof member === "object") freezeAll(member as Members);
  return Object.freeze(members);
}

function storageOf(gate: PluginGate, area: "synced" | "local"): PluginStorageApi {
  return Object.freeze<PluginStorageApi>({
    get: (key) => gate.enter("storage.get")(area, key),
    set: (key, value) => gate.enter("storage.set")(area, key, value),
    delete: (key) => gate.enter("storage.delete")(area, key),
  });
}

/** Offers a command, which runs the jobs that go with it when it has ended. */
export function registerCommand(
  scope: ActivationRequest["scope"],
  generation: ContributionGeneration,
  jobs: ActivationServices["jobs"],
  declaration: Parameters<PluginActivationApiV1["commands"]["register"]>[0],
  handler: Parameters<PluginActivationApiV1["commands"]["register"]>[1],
): Disposable {
  const { scopeId, workspaceContext, signal } = scope;
  const context = Object.freeze({ scopeId, workspaceContext, signal });
  // A handler that throws runs no jobs. Otherwise the caller gets the result only once the jobs
  // have ended.
  const run = async (input: unknown) => {
    const result = await handler(input, context);
    await jobs?.triggerCommand(declaration.id);
    return result;
  };
  // Anything but a function goes on unwrapped, so that the generation still sees what was really
  // passed.
  return generation.registerCommand(declaration, typeof handler === "function" ? run : (handler as never));
}

/**
 * What registers the code of a native plug-in. Its functions run with a signal that ends with the plug-in, and none runs
 * after that.
 */
function registriesOf({ activation, generation }: ActivationApiOptions, getApi: () => PluginActivationApiV1): Members {
  const { scope, plugin, manifest } = activation;
  if (manifest.runtime !== "native") return {};
  // Ends with whichever signal comes first. If what it is given is no AbortSignal, the scope's
  // alone counts.
  const untilEnd = (signal: unknown) =>
    signal instanceof AbortSignal ? AbortSignal.any([scope.signal, signal]) : scope.signal;
  const registry = <T>(register: (registration: T) => Disposable) =>
    Object.freeze({ register: (registration: T) => scope.trackRegistration(register(registration)) });
  /** Puts the host's function around the plug-in's own, if it has one; without one, the generation refuses it. */
  const around = <T extends object, Name extends keyof T>(registration: T, name: Name, wrapped: T[Name]): T =>
    typeof registration?.[name] === "function" ? { ...registration, [name]: wrapped } : registration;
  type Of<Name extends keyof ContributionGeneration> = ContributionGeneration[Name] extends (value: infer V) => unknown
    ? V
    : never;

  // Without the permission the registry is left out altogether, not merely made to refuse.
  const holds = (permission: (typeof plugin.permissions)[number]) => plugin.permissions.includes(permission);
  return {
    views: registry((view: Of<"registerView">) =>
      generation.registerView(
        around(view, "create", (context, container) =>
          view.create(guardViewContext(context, activation, untilEnd(context.signal)), container),
        ),
      ),
    ),
    searchPresentations: registry((value: Of<"registerSearchPresentation">) =>
      generation.registerSearchPresentation(value),
    ),
    markdownBlocks: registry((block: Of<"registerMarkdownBlock">) => generation.registerMarkdownBlock(block)),
    ...(holds("ui.editor.extension") && {
      editorExtensions: registry((extension: Of<"registerEditorExtension">) =>
        generation.registerEditorExtension({ ...extension, scopeId: scope.scopeId }),
      ),
    }),
    ...(holds("ui.note.action") && {
      noteActions: registry((action: Of<"registerNoteAction">) => {
        // The signal is looked at on each run, since a caller can hold this function longer than
        // the plug-in lives. The plug-in's own function is called on its registration, which keeps
        // its `this`.
        const run: typeof action.run = (target, options) => {
          const signal = untilEnd((options as { signal?: unknown } | undefined)?.signal);
          return signal.aborted ? undefined : action.run(target, Object.freeze({ signal, api: getApi() }));
        };
        // `scopeSignal` comes last, so a field of that name in the plug-in's registration doesn't
        // count.
        return generation.registerNoteAction({ ...around(action, "run", run), scopeSignal: scope.signal });
      }),
    }),
    ...(holds("ui.file.viewer") && {
      fileViewers: registry((viewer: Of<"registerFileViewer">) => {
        const mount: typeof viewer.mount = (container, file, host) => {
          // The viewer gets this joined signal in place of the host's, so it hears of both ends.
          const signal = untilEnd(host.signal);
          if (signal.aborted) return undefined;
          return viewer.mount(container, file, Object.freeze({ ...host, signal, api: getApi() }));
        };
        return generation.registerFileViewer({ ...around(viewer, "mount", mount), scopeSignal: scope.signal });
      }),
    }),
  };
}

/** A view whose plug-in has ended can no longer open or name anything. */
function guardViewContext(
  context: PluginViewContext,
  { scope }: ActivationRequest,
  signal: AbortSignal,
): PluginViewContext {
  // Looks at the signal on each call, so that a function which the view kept does nothing after
  // the end. One that the host didn't give does nothing as well.
  const guard = <Values extends readonly unknown[]>(run: ((...values: Values) => unknown) | undefined) => {
    return (...values: Values) => (signal.aborted ? undefined : run?.(...values));
  };
  // Whatever else the context has passes through unchanged, so a function added to it needs its
  // own guard here.
  return Object.freeze({
    ...context,
    workspaceContext: scope.workspaceContext,
    signal,
    openNote: guard(context.openNote),
    openAsset: guard(context.openAsset),
    openView: guard(context.openView),
    setTitle: guard(context.setTitle),
    pushState: guard(context.pushState),
  });
}

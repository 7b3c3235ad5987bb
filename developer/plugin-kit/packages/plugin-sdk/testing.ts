/*
 * Builds an in-memory plug-in host around one `api` object. Registrations go into plain maps or,
 * when a manifest is given, into the application's own `ContributionRegistry`; commands are kept
 * in a map in both cases, because `invokeCommand` looks the handler up there. One
 * `AbortController` holds the state of the host: `disposed` and `lifecycle.aborted` read its
 * signal, and command handlers receive it. A test passes `api` to `activate`, then calls
 * `assertComplete`, runs commands, and calls `dispose` last.
 */
import type { JsonValue, NativePluginApiV1, PluginManifestV2 } from "@quimbel/plugin-api";
import { ContributionRegistry } from "../../../../ui/plugins/host/contribution-generation";

export interface FixtureOptions {
  readonly runtime: "native";
  readonly notes?: readonly { readonly id: string; readonly title: string }[];
  readonly settings?: Readonly<Record<string, JsonValue>>;
  /** What `manifest.json` says. */
  readonly manifest?: PluginManifestV2;
}

export interface FixtureHost {
  /** For `activate`. What the fixture doesn't know is absent. */
  readonly api: NativePluginApiV1;
  readonly disposed: boolean;
  /** Throws when something that the manifest declares was not registered, as the application does after `activate`. */
  assertComplete(): void;
  /** Runs what the plug-in registered for a command. */
  invokeCommand(id: string): Promise<void>;
  dispose(): Promise<void>;
}

type Handler = Parameters<NativePluginApiV1["commands"]["register"]>[1];
type CommandContext = Parameters<Handler>[1];

/**
 * `Extract` keeps only names that the registry really has, so renaming one of its methods makes
 * the matching `registry("register…")` call below fail to compile.
 */
type Registration = Extract<
  keyof ContributionRegistry,
  `register${"View" | "EditorExtension" | "NoteAction" | "FileViewer" | "MarkdownBlock" | "SearchPresentation"}`
>;

const OWNER = { assertGlobalIdAvailable() {}, get: () => null, removeOwnedRecord() {}, removeGeneration: () => true };

/**
 * Stands in for the application in tests, with notes and settings of its own. With the plug-in's manifest, it refuses
 * registrations as the application does.
 */
export function createFixtureHost({ runtime, notes = [], settings = {}, manifest }: FixtureOptions): FixtureHost {
  const ending = new AbortController();
  const endings: (() => unknown)[] = [];
  const commands = new Map<string, Handler>();
  // An ID can be held once per map, and a second registration throws. Disposing the handle frees
  // the ID for another registration.
  const keep = (registrations: Map<string, unknown>, id: string, value: unknown) => {
    if (registrations.has(id)) throw new Error(`Contribution ID "${id}" is already registered.`);
    registrations.set(id, value);
    return { dispose: () => void registrations.delete(id) };
  };
  const declared =
    manifest && new ContributionRegistry({ owner: OWNER, token: Symbol("fixture"), generationId: "fixture", manifest });
  const registry = (register: Registration) => {
    const registrations = new Map<string, unknown>();
    return {
      register: (each: { readonly id: string }) =>
        declared ? declared[register](each as never) : keep(registrations, each.id, each),
    };
  };
  const workspaceContext = { kind: "personal", scopeId: "fixture" } as const;
  const api = {
    version: "1.0.0",
    negotiatedVersion: "1.0.0",
    mode: "active",
    runtime,
    workspaceContext,
    lifecycle: {
      get aborted() {
        return ending.signal.aborted;
      },
      onDispose(callback: () => unknown) {
        endings.push(callback);
        return { dispose: () => void endings.splice(endings.indexOf(callback), 1) };
      },
    },
    commands: {
      register(declaration: Parameters<NativePluginApiV1["commands"]["register"]>[0], handler: Handler) {
        // The manifest check comes first: when it throws, the handler isn't kept, and
        // `invokeCommand` doesn't find the command.
        declared?.registerCommand(declaration, handler as never);
        return keep(commands, declaration.id, handler);
      },
    },
    views: registry("registerView"),
    editorExtensions: registry("registerEditorExtension"),
    noteActions: registry("registerNoteAction"),
    fileViewers: registry("registerFileViewer"),
    markdownBlocks: registry("registerMarkdownBlock"),
    searchPresentations: registry("registerSearchPresentation"),
    settings: {
      // A missing key reads as `null`, while `false`, `0` and `""` come back as they are.
      get: async (key: string) => settings[key] ?? null,
      subscribe: () => ({ dispose: () => undefined }),
    },
    packageAssets: { getUrl: async (path: string) => path },
    notes: { get: async (id: string) => notes.find((note) => note.id === id) ?? null },
  } as unknown as NativePluginApiV1;
  return {
    api,
    get disposed() {
      return ending.signal.aborted;
    },
    assertComplete() {
      // Without a manifest there is nothing to compare with, and both calls are skipped.
      declared?.registerDeclaredNavigationItems();
      declared?.validateComplete();
    },
    async invokeCommand(id) {
      const handler = commands.get(id);
      if (!handler) throw new Error(`The plug-in has registered no command "${id}".`);
      // All commands share the host's signal, so `dispose` also aborts a handler that is still
      // running.
      const context: CommandContext = { scopeId: workspaceContext.scopeId, workspaceContext, signal: ending.signal };
      await handler(null, context);
    },
    async dispose() {
      // Aborting first lets each callback see `aborted` as true.
      ending.abort();
      // Callbacks run one after another, the last added first: A then B ends as B then A.
      // `splice(0)` empties the list, so a second `dispose` doesn't run them again.
      for (const callback of endings.splice(0).reverse()) await callback();
    },
  };
}

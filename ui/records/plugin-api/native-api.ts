import type * as Language from "@codemirror/language";
import type * as State from "@codemirror/state";
import type * as View from "@codemirror/view";
import type { BlockConfig } from "./block-config";
import type { NoteActionSurface, PluginPermission, PluginRuntime } from "./constants";
import type { ContributionDeclaration, NavigationItemDeclaration } from "./contributions";
import type { EditorExtensionDeclaration } from "./editor-extensions";
import type { FileViewerDeclaration } from "./file-viewers";
import type { MarkdownBlockDeclaration } from "./markdown-blocks";
import type { Disposable, PluginCommandContext, PluginMethods, PluginWorkspaceContext } from "./method-types";
import type { PLUGIN_METHODS, PluginMethodName } from "./methods";
import type { NoteActionDeclaration } from "./note-actions";
import type { JsonValue } from "./shapes";

// What a native plug-in gives the application, and what it gets.

/** What the application gives a view of a plug-in. */
export interface PluginViewContext {
  readonly instanceId: string;
  readonly initialState: JsonValue | null;
  readonly workspaceContext: PluginWorkspaceContext;
  /** Ends with the view, or with the plug-in. */
  readonly signal: AbortSignal;
  openNote(noteId: string, options?: { readonly newPane?: boolean }): unknown;
  openAsset(path: string, options?: { readonly newPane?: boolean }): unknown;
  openView(viewId: string, state?: JsonValue | null): unknown;
  setTitle(title: string): void;
  /** Keeps the state with which the view comes back. */
  pushState(state: JsonValue): void;
}

/** A view that stands in a pane. */
export interface PluginViewInstance {
  getState?(): unknown;
  /** Takes the state of another place to which somebody went within the view. */
  navigate?(state: JsonValue | null): unknown;
  destroy?(): unknown;
}

/** A block of a note, as the code that draws it sees it. */
export interface MarkdownBlockInput {
  readonly version: 1;
  readonly blockId: string;
  /** The global id of the contribution. */
  readonly typeId: string;
  readonly configVersion: number;
  readonly config: BlockConfig;
  readonly sourceNote: { readonly id: string };
  readonly workspaceContext: { readonly kind: "personal" };
  readonly readOnly: boolean;
  /** Whether somebody is working with the note, and not only reading it. */
  readonly interactive: boolean;
  /** Ends with the place where the block stands. */
  readonly signal: AbortSignal;
}

export interface MarkdownBlockInstance {
  /** Takes other settings. Without it the block is drawn anew. */
  update?(config: BlockConfig): unknown;
  destroy?(): unknown;
}

/** A note or file that a search found. */
export type SearchPresentationRow = Readonly<Record<string, JsonValue>>;

/** What a search view shows at the moment. */
export interface SearchPresentationSnapshot {
  readonly presentationId: string;
  readonly viewId: string;
  readonly options: BlockConfig;
  readonly rows: readonly SearchPresentationRow[];
  /** Empty unless the view is grouped. */
  readonly groups: readonly {
    readonly key: string;
    readonly label: string;
    readonly rows: readonly SearchPresentationRow[];
  }[];
  readonly loaded: number;
  readonly total: number;
  /** All that match, whether they are loaded or not. */
  readonly queryTotal: number;
  readonly hasNextPage: boolean;
  readonly selection: readonly string[];
}

/** What draws the results of a search view in a plug-in's own way is given this. */
export interface SearchPresentationController {
  /** The latest. */
  readonly snapshot: SearchPresentationSnapshot;
  loadMore(): Promise<SearchPresentationSnapshot>;
  /** Searches again. */
  retry(): void;
}

export interface SearchPresentationInstance {
  onDataUpdated?(snapshot: SearchPresentationSnapshot): unknown;
  destroy?(): unknown;
}

/** A file that a plug-in is to show. */
export interface FileViewerInput {
  readonly asset: {
    readonly path: string;
    readonly extension: string;
    readonly mediaType: string;
    readonly sizeBytes: number;
    readonly updatedAt: string;
  };
  /** As the viewer declared to take it. */
  readonly content:
    | { readonly kind: "text"; readonly text: string }
    | { readonly kind: "bytes"; readonly bytes: Uint8Array };
  /** What the viewer published when it last showed this file here. */
  readonly initialState: JsonValue | null;
  /** Whether the person chose the viewer for this file, or for all of its kind. */
  readonly selection: "explicit" | "default";
}

export interface FileViewerHost {
  /** Ends with the place where the file is shown, or with the plug-in. */
  readonly signal: AbortSignal;
  publishState(state: JsonValue): void;
  setTitle(title: string): void;
}

export interface FileViewerInstance {
  getState?(): unknown;
  destroy?(): unknown;
}

/**
 * What extensions are built with. The editor knows only what comes from its own copy of these modules, so that a plug-in
 * can't bring them along.
 */
export interface EditorExtensionModules {
  readonly version: string;
  readonly state: Pick<typeof State, "StateEffect" | "StateField" | "Facet" | "RangeSetBuilder">;
  readonly view: Pick<typeof View, "Decoration" | "ViewPlugin" | "WidgetType" | "keymap"> & {
    readonly EditorView: Pick<typeof View.EditorView, "theme" | "baseTheme" | "domEventHandlers" | "updateListener">;
  };
  readonly language: Pick<typeof Language, "syntaxTree">;
}

/** The editor that an extension is made for. Another note, or another mode, gets an extension of its own. */
export interface EditorExtensionContext {
  readonly noteId: string;
  readonly noteType: string;
  readonly readOnly: boolean;
  readonly mode: "read" | "edit";
  /** The defaults that the manifest declares. */
  readonly configuration: BlockConfig;
}

/** The note that somebody chose an action for. */
export interface NoteActionTarget {
  readonly note: {
    readonly id: string;
    readonly title: string;
    readonly path: string;
    readonly type: string;
    readonly tags: readonly string[];
    readonly properties: Readonly<Record<string, JsonValue>>;
    readonly updatedAt: string;
  };
  /** Where they chose it. */
  readonly surface: NoteActionSurface;
  readonly userGesture: true;
}

export interface NoteActionOptions {
  /** Ends with the plug-in. */
  readonly signal: AbortSignal;
  readonly api: PluginActivationApiV1;
}

/** What a plug-in registers of each kind: its declaration, word for word, and the code that goes with it. */
export interface ContributionRegistrations {
  readonly views: ContributionDeclaration & {
    create(context: PluginViewContext, container: HTMLElement): unknown;
  };
  readonly commands: ContributionDeclaration;
  readonly navigationItems: NavigationItemDeclaration;
  readonly searchPresentations: ContributionDeclaration & {
    /** What can be set, as a closed object schema. */
    readonly options: Readonly<Record<string, unknown>>;
    /** May give back a `SearchPresentationInstance`. */
    create(controller: SearchPresentationController, container: HTMLElement): unknown;
  };
  readonly markdownBlocks: MarkdownBlockDeclaration & {
    /** Whether the host draws what the plug-in gives it. */
    readonly hostRendered?: boolean;
    /** May give back a `MarkdownBlockInstance`. */
    render(container: HTMLElement, block: MarkdownBlockInput): unknown;
  };
  readonly editorExtensions: EditorExtensionDeclaration & {
    create(modules: EditorExtensionModules, context: EditorExtensionContext): State.Extension;
  };
  readonly noteActions: NoteActionDeclaration & {
    run(target: NoteActionTarget, options: NoteActionOptions): unknown;
  };
  readonly fileViewers: FileViewerDeclaration & {
    /** May give back a `FileViewerInstance`. */
    mount(container: HTMLElement, file: FileViewerInput, host: FileViewerHost): unknown;
  };
}

interface Registry<Kind extends keyof ContributionRegistrations> {
  register(registration: ContributionRegistrations[Kind]): Disposable;
}

type Rows = typeof PLUGIN_METHODS;
/** Methods that stand in the interface under their own names. */
type ServiceName = {
  [Name in PluginMethodName]: "native" extends Rows[Name]["callers"][number]
    ? Name extends "commands.register" | `storage.${string}` | `components.${string}`
      ? never
      : Name
    : never;
}[PluginMethodName];
type Namespace = ServiceName extends infer Name ? (Name extends `${infer First}.${string}` ? First : never) : never;

/** What a plug-in keeps, on this device or on all. */
export interface PluginStorageApi {
  get(key: string): Promise<JsonValue | null>;
  set(key: string, value: JsonValue): Promise<void>;
  delete(key: string): Promise<void>;
}

/** What `activate` of a native plug-in is given. Members that its permissions or this version lack are absent. */
export type PluginActivationApiV1 = {
  readonly version: string;
  readonly negotiatedVersion: string;
  /** "preview" while an update is tried beside the version that runs: nothing is written or sent then. */
  readonly mode: "preview" | "active";
  readonly runtime: PluginRuntime;
  readonly plugin: {
    readonly id: string;
    readonly name: string;
    readonly version: string;
    readonly runtime: PluginRuntime;
    readonly digest: string;
    readonly permissions: readonly PluginPermission[];
  };
  readonly workspaceContext: PluginWorkspaceContext;
  readonly lifecycle: { readonly aborted: boolean; onDispose(callback: () => unknown): Disposable };
  readonly commands: {
    register(
      declaration: ContributionDeclaration,
      handler: (input: unknown, context: PluginCommandContext) => unknown,
    ): Disposable;
  };
  readonly views?: Registry<"views">;
  readonly searchPresentations?: Registry<"searchPresentations">;
  readonly markdownBlocks?: Registry<"markdownBlocks">;
  readonly editorExtensions?: Registry<"editorExtensions">;
  readonly noteActions?: Registry<"noteActions">;
  readonly fileViewers?: Registry<"fileViewers">;
  readonly components?: {
    readonly [Name in "searchView" | "noteEditor" | "markdown"]?: {
      readonly mount: PluginMethods[`components.${Name}.mount`];
    };
  };
  readonly storage?: { readonly synced: PluginStorageApi; readonly local: PluginStorageApi };
  readonly features: Readonly<Record<string, boolean>>;
} & {
  readonly [Name in Namespace]?: {
    readonly [Method in ServiceName as Method extends `${Name}.${infer Rest}` ? Rest : never]: PluginMethods[Method];
  };
};

/** What the entry module of a native plug-in exports, by these names or as its default. */
export interface NativePluginModule {
  /** May give back what ends the plug-in: a function, or an object with `dispose`. */
  activate(api: PluginActivationApiV1): unknown;
  deactivate?(): unknown;
}

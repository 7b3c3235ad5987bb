import type { PluginPermission } from "../../records/plugin-api/constants";
import type { EditorExtensionDeclaration } from "../../records/plugin-api/editor-extensions";
import type { FileViewerDeclaration } from "../../records/plugin-api/file-viewers";
import type { MarkdownBlockDeclaration } from "../../records/plugin-api/markdown-blocks";
import type { Disposable } from "../../records/plugin-api/method-types";
import type {
  ContributionRegistrations,
  FileViewerHost,
  FileViewerInput,
  MarkdownBlockInput,
  PluginViewContext,
  SearchPresentationController,
} from "../../records/plugin-api/native-api";
import type { NoteActionDeclaration } from "../../records/plugin-api/note-actions";

/** The kinds of contributions that are registered, in the order in which they are always handled. */
export const REGISTRY_KINDS = Object.freeze([
  "views",
  "commands",
  "navigationItems",
  "searchPresentations",
  "markdownBlocks",
  "editorExtensions",
  "noteActions",
  "fileViewers",
] as const);
export type RegistryKind = (typeof REGISTRY_KINDS)[number];

interface RecordOf<Kind extends RegistryKind> {
  readonly kind: Kind;
  /** The plug-in's id, a colon and the declared id: unique in the application. `globalId` says the same. */
  readonly id: string;
  readonly globalId: string;
  readonly localId: string;
  readonly pluginId: string;
  readonly generationId: string;
  readonly title: string;
  readonly icon?: string;
}

/** What is common to contributions whose code other parts of the application run. */
interface ApprovedCode {
  /** Those of the plug-in when it registered this. */
  readonly approvedPermissions: readonly PluginPermission[];
}

export interface ViewRecord extends RecordOf<"views"> {
  create(context: PluginViewContext, container: HTMLElement): unknown;
}

export interface CommandRecord extends RecordOf<"commands"> {
  run(input: unknown): unknown;
}

export interface NavigationItemRecord extends RecordOf<"navigationItems"> {
  /** The global id of the view that it opens. */
  readonly view: string;
  readonly localViewId: string;
}

export interface SearchPresentationRecord extends RecordOf<"searchPresentations"> {
  readonly options: Readonly<Record<string, unknown>>;
  create(controller: SearchPresentationController, container: HTMLElement): unknown;
}

export interface MarkdownBlockRecord
  extends RecordOf<"markdownBlocks">,
    ApprovedCode,
    Pick<MarkdownBlockDeclaration, "runtime" | "rendererMode" | "configSchema" | "permissions"> {
  /** Whether the host draws what the plug-in gives it. */
  readonly hostRendered: boolean;
  render(container: HTMLElement, block: MarkdownBlockInput): unknown;
}

export interface EditorExtensionRecord
  extends RecordOf<"editorExtensions">,
    ApprovedCode,
    Pick<EditorExtensionDeclaration, "hostApiVersion" | "appliesTo" | "priority" | "configSchema"> {
  readonly scopeId?: string;
  create(modules: unknown, context: unknown): unknown;
}

export interface NoteActionRecord
  extends RecordOf<"noteActions">,
    ApprovedCode,
    Scoped,
    Pick<NoteActionDeclaration, "runtime" | "permissions" | "surfaces" | "appliesTo"> {
  run(target: unknown, options: { readonly signal?: AbortSignal }): unknown;
}

export interface FileViewerRecord
  extends RecordOf<"fileViewers">,
    ApprovedCode,
    Scoped,
    Pick<
      FileViewerDeclaration,
      "runtime" | "rendererMode" | "permissions" | "extensions" | "mediaTypes" | "maxBytes" | "content"
    > {
  mount(container: HTMLElement, file: FileViewerInput, host: FileViewerHost): unknown;
}

export interface ContributionRecords {
  readonly views: ViewRecord;
  readonly commands: CommandRecord;
  readonly navigationItems: NavigationItemRecord;
  readonly searchPresentations: SearchPresentationRecord;
  readonly markdownBlocks: MarkdownBlockRecord;
  readonly editorExtensions: EditorExtensionRecord;
  readonly noteActions: NoteActionRecord;
  readonly fileViewers: FileViewerRecord;
}

/** Something that a plug-in added to the application. It never changes. */
export type ContributionRecord = ContributionRecords[RegistryKind];

export type ContributionSnapshot = { readonly [Kind in RegistryKind]: readonly ContributionRecords[Kind][] };

/** Everything that plug-ins contribute, after one of them changed. */
export interface ContributionTransaction {
  readonly pluginId: string;
  readonly previousGenerationId: string | null;
  /** Null when the plug-in has gone. */
  readonly generationId: string | null;
  readonly snapshot: ContributionSnapshot;
}

/** Whoever runs such code stops with the plug-in's scope. */
interface Scoped {
  readonly scopeSignal?: AbortSignal;
}

/** What one activation of a plug-in contributes. Nobody sees it before it is committed, all at once. */
export interface ContributionGeneration {
  readonly pluginId: string;
  readonly generationId: string;
  readonly disposed: boolean;
  readonly sealed: boolean;
  registerView(registration: ContributionRegistrations["views"]): Disposable;
  registerCommand(registration: ContributionRegistrations["commands"], run: CommandRecord["run"]): Disposable;
  registerNavigationItem(registration: ContributionRegistrations["navigationItems"]): Disposable;
  registerSearchPresentation(registration: ContributionRegistrations["searchPresentations"]): Disposable;
  registerMarkdownBlock(registration: ContributionRegistrations["markdownBlocks"]): Disposable;
  registerEditorExtension(
    registration: ContributionRegistrations["editorExtensions"] & Pick<EditorExtensionRecord, "scopeId">,
  ): Disposable;
  registerNoteAction(registration: ContributionRegistrations["noteActions"] & Scoped): Disposable;
  registerFileViewer(registration: ContributionRegistrations["fileViewers"] & Scoped): Disposable;
  registerDeclaredNavigationItems(): void;
  validateComplete(): true;
  dispose(): void;
}

/** Where the rest of the application finds what plug-ins contribute. */
export interface ContributionLookup {
  get<Kind extends RegistryKind>(kind: Kind, globalId: string): ContributionRecords[Kind] | null;
  /** Sorted by id. */
  list<Kind extends RegistryKind>(kind: Kind): readonly ContributionRecords[Kind][];
  snapshot(): ContributionSnapshot;
  invokeCommand(globalId: string, input?: unknown): unknown;
}

import type { ContributionDeclaration } from "./contributions";
import type { JobDeclaration } from "./jobs";
import type { PluginJobRunContext, PluginSearchObservation, PluginSearchPageDto } from "./method-values";
import type { PLUGIN_METHODS, PluginMethodName } from "./methods";
import type { JsonValue, Shape, ShapeOf } from "./shapes";

/** What was started or registered, and ends here. Letting go twice is harmless. */
export interface Disposable {
  dispose(): void;
}

/** A search whose result stays current. */
export interface PluginSearchStore {
  /** The page that was fetched last. */
  readonly snapshot: PluginSearchPageDto;
  readonly diagnostics: PluginSearchPageDto["diagnostics"];
  readonly hasNextPage: boolean;
  /** Hears the present page at once, and every later one. */
  subscribe(listener: (page: PluginSearchPageDto) => void): Disposable;
  unsubscribe(listener: (page: PluginSearchPageDto) => void): void;
  setVisible(isVisible: boolean): void;
  nextPage(): Promise<PluginSearchPageDto>;
  loadMore(): Promise<PluginSearchPageDto>;
  retry(): void;
  destroy(): void;
}

/** What a command is told beside its input. */
export interface PluginCommandContext {
  readonly scopeId: string;
  readonly workspaceContext: PluginWorkspaceContext;
  readonly signal: AbortSignal;
}

/** All that a plug-in learns of the open vault: that it is the person's own. */
export interface PluginWorkspaceContext {
  readonly kind: "personal";
  readonly scopeId: string;
}

export interface PluginSearchViewOptions {
  readonly configuration: Readonly<Record<string, unknown>>;
  readonly query?: string;
  readonly resultsReadOnly: boolean;
  readonly configurationReadOnly: boolean;
  readonly allowMutations: boolean;
  readonly allowCreate: boolean;
  readonly configurationPersistence: "callback" | "none";
  readonly onConfigurationChange?: (configuration: Readonly<Record<string, unknown>>) => void;
  readonly includeBare?: boolean;
  readonly includeAssets?: boolean;
  readonly pageSize?: number;
}

export interface PluginNoteEditorOptions {
  readonly noteId: string;
  readonly mode?: "edit" | "read";
  readonly features?: { readonly properties?: boolean; readonly backlinks?: boolean; readonly toc?: boolean };
}

export interface PluginNoteEditor extends PluginComponent {
  focus(): void;
  getSelection(): {
    readonly anchor: number;
    readonly head: number;
    readonly direction: "forward" | "backward" | "none";
  } | null;
  revealBlock(blockId: string): void;
}

export interface PluginMarkdownOptions {
  readonly markdown: string;
  readonly sourceNoteId: string;
  /** Whether links and buttons answer. */
  readonly interactive: boolean;
}

/** A part of the application that stands in a plug-in's view. */
export interface PluginComponent {
  destroy(): void;
}

/** Methods whose functions say more than their row can. */
interface SpecialMethods {
  "search.observe": (request: PluginSearchObservation) => PluginSearchStore;
  "commands.register": (
    declaration: ContributionDeclaration,
    handler: (input: JsonValue | null, context: PluginCommandContext) => unknown,
  ) => Disposable;
  "jobs.register": (declaration: JobDeclaration, run: (context: PluginJobRunContext) => unknown) => Disposable;
  "components.searchView.mount": (container: HTMLElement, options: PluginSearchViewOptions) => PluginComponent;
  "components.noteEditor.mount": (
    container: HTMLElement,
    options: PluginNoteEditorOptions,
  ) => Promise<PluginNoteEditor>;
  "components.markdown.mount": (
    container: HTMLElement,
    options: PluginMarkdownOptions,
  ) => PluginComponent & { update(options: Pick<PluginMarkdownOptions, "markdown">): void };
}

type ArgumentsOf<P> = P extends readonly [readonly [string, infer S extends Shape<unknown>], ...infer Rest]
  ? S extends { readonly optional: true }
    ? [value?: ShapeOf<S>, ...rest: ArgumentsOf<Rest>]
    : [value: ShapeOf<S>, ...rest: ArgumentsOf<Rest>]
  : [];

type Rows = typeof PLUGIN_METHODS;
type FunctionOf<Row> = Row extends { readonly params: infer P; readonly result: infer R; readonly kind: infer K }
  ? K extends "subscription"
    ? (...values: [...ArgumentsOf<P>, listener: (value: ShapeOf<R>) => void]) => Disposable
    : (...values: ArgumentsOf<P>) => Promise<[ShapeOf<R>] extends [null] ? void : ShapeOf<R>>
  : never;

/**
 * Every method as the function that answers it, by its name. Arguments come in the order of the method's row; a
 * subscription takes its listener after them.
 */
export type PluginMethods = {
  readonly [Name in PluginMethodName]: Name extends keyof SpecialMethods
    ? SpecialMethods[Name]
    : FunctionOf<Rows[Name]>;
};

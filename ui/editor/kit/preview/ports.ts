import type { WikilinkTarget } from "../../../note/links/records";
import type { LinkTargetResolution, WikilinkResolutionOptions } from "../../../note/links/resolve-link-target";
import type { PropertyFieldSpec } from "../../../note/properties/field-spec";
import type { TagRegistry } from "../../../note/tags/records";
import type { TextSpan } from "../../../note/text/inline-code";
import type { AggregateWidgetConfig } from "../../../records/canvas/aggregate-widget";
import type { NoteBlock } from "../../../records/editor/note-blocks";
import type { SearchConfig } from "../../../records/search/search-config";
import type { AssetReferenceOptions } from "../../../vault/data-layer/operations/assets";
import type { AssetLookup, NoteMeta } from "../../../vault/index/records";

/** What links and embeds ask of the vault. Every operation may be missing, as in plug-ins and in tests. */
export interface LinkData {
  /** In somebody else's shared folders all texts are somebody else's. */
  readonly workspaceContext: { readonly kind: string };
  /** The Markdown file that a target names. */
  resolveTitle?(
    target: string,
    options?: { readonly sourceNoteId?: string; readonly targetSpec?: WikilinkTarget },
  ): string | null | undefined;
  /** A Markdown link into the vault as the wikilink that leads there. */
  markdownLinkTarget?(destination: string, options?: { readonly sourceNoteId?: string }): string | null;
  resolveAssetSync?(reference: string): AssetLookup;
  isLinkName?(name: string): boolean;
  resolveWikilinkTarget?(
    target: WikilinkTarget,
    options?: WikilinkResolutionOptions,
  ): LinkTargetResolution | Promise<LinkTargetResolution>;
  /** The path of the file that a reference names, HTML files included. */
  resolveAssetPath?(reference: string, options?: AssetReferenceOptions): Promise<string | null>;
  /** Where a page finds a picture of the vault. */
  getAssetUrl?(
    path: string,
    options?: { readonly signal?: AbortSignal; readonly sourceNoteId?: string },
  ): Promise<string | null>;
  /** Fails with the code "size-limit", unread, when the file is larger than it may be. */
  readFile?(path: string, options?: { readonly maxBytes: number }): Promise<Uint8Array>;
  onVaultFileChange?(path: string, listener: () => void): (() => void) | undefined;
  getFile?(noteId: string): LinkedMeta | null | undefined;
  listFiles?(): Iterable<LinkedMeta>;
  get?(noteId: string): Promise<object | null>;
  update?(noteId: string, fields: { readonly status: string }, body: undefined, origin: string): Promise<unknown>;
  completeTaskOccurrence?(noteId: string, options: { readonly source: "manual" }): Promise<unknown>;
}

export type LinkedMeta = Pick<NoteMeta, "id" | "type" | "title"> &
  Partial<Pick<NoteMeta, "subdir" | "status" | "priority" | "custom" | "locked" | "private">>;

/** One plug-in block that is shown in a preview. */
export interface MountedBlock {
  destroy(): void;
}

export interface MarkdownBlockRequest {
  /** The text between the fences. */
  readonly rawBody: string;
  readonly sourceNote: { readonly id: string };
  readonly readOnly: boolean;
  readonly interactive: boolean;
  readonly signal?: AbortSignal;
  /** Hears of settings that the person has changed in the block: those of before, and the new ones. */
  readonly onSetup?: (block: Pick<NoteBlock, "id" | "type" | "props">, before: NoteBlock["props"]) => void;
}

/** Shows the blocks of plug-ins in rendered notes. */
export interface MarkdownBlockHost {
  mount(element: HTMLElement, request: MarkdownBlockRequest): Promise<MountedBlock>;
}

export interface PropertyToken {
  readonly from: number;
  readonly to: number;
  readonly key: string;
  readonly raw: string;
}

/** Finds and words the properties that a text names, as `{=status}`. */
export interface PropertyTokens {
  scan(text: string, options: { readonly protectedRanges: readonly TextSpan[] }): readonly PropertyToken[];
  format(field: PropertyFieldSpec, value: unknown): string;
}

/** Opens locked notes for reading. */
export interface Locker {
  getLockerStatus(): { readonly state: "unconfigured" | "locked" | "unlocked" };
  onLockerChange(listener: () => void): () => void;
  /** Fails with a `LockedNoteError`, or with "LockerNotUnlockedError" when the locker was locked meanwhile. */
  readLockedNoteContent(noteId: string): Promise<{ readonly content: string }>;
  /** Asks for the password. True once the locker is open. */
  ensureLockerUnlocked(): Promise<boolean>;
}

/** A live view that shows another configuration when its host has read one. */
export interface MountedView extends MountedBlock {
  update(config: unknown): void;
}

export interface LiveSearchOptions {
  readonly noteId?: string;
  readonly includePrivate: boolean;
  /** What is found can't be changed. */
  readonly readOnly: boolean;
  readonly configurationReadOnly?: boolean;
  readonly configurationEditToggle?: boolean;
  readonly onConfigurationEditingChange?: (isEditing: boolean) => void;
  readonly allowCreate?: boolean;
  readonly allowCreateSavedView?: boolean;
  readonly allowDataExport?: boolean;
  readonly rowHandlePlacement?: "inline" | "gutter";
  readonly importRoutineSourceKind?: string;
  readonly importRoutineProvenanceLabel?: string;
  readonly actions?: { importRoutine?(seed: object): void };
}

export interface SearchView {
  mountSearchView(
    element: HTMLElement,
    config: unknown,
    onConfigChange: ((config: SearchConfig) => void) | null,
    serialized: string,
    options: LiveSearchOptions,
  ): MountedView | null;
}

export interface AggregateView {
  mountAggregateWidget(
    element: HTMLElement,
    options: {
      readonly config: unknown;
      readonly noteId: string | null;
      readonly widgetId: string;
      readonly hostKind: "note" | "region" | "canvas-preview";
      readonly onConfigChange?: ((config: AggregateWidgetConfig) => void) | null;
    },
  ): MountedView | null;
}

/** What previews take from the application around them. Each is read when it is needed. */
export interface PreviewServices {
  readonly markdownBlockHost?: () => MarkdownBlockHost | null;
  /** The colours of tags as last read. */
  readonly tagRegistry?: () => TagRegistry;
  readonly propertyTokens?: PropertyTokens;
  /** Opens a file by the application's usual way, where the workspace doesn't. True when it did. */
  readonly openAsset?: (target: string, options: Readonly<Record<string, unknown>>) => boolean | Promise<boolean>;
  /** A button that lists what refers to a file. It calls `beforeOpening` first. */
  readonly createReferencesButton?: (path: string, beforeOpening: () => void) => HTMLElement;
  readonly locker?: () => Locker | null;
  /** Live searches and figures, loaded when a preview first shows one. */
  readonly loadSearchView?: () => Promise<SearchView>;
  readonly loadAggregateView?: () => Promise<AggregateView>;
}

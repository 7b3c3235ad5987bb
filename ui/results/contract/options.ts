import type { HoverWikilink } from "../../editor/properties/contracts";
import type { IconName } from "../../kit/icons";
import type { SearchConfig } from "../../records/search/search-config";
import type { AnchorRect, HoverFloatOptions } from "../../records/workspace/page-context";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { ViewRow } from "./columns";
import type { SearchViewDialogs } from "./dialogs";
import type { RowSourceFactory } from "./session";

/** What a view asks of the vault. A host may give another source of these. */
export type SearchViewData = VaultDataLayer;

export interface OpenRowOptions {
  readonly newPane?: boolean;
}

/** What the view may do to files. An absent flag means allowed. */
export interface MutationPermissions {
  readonly properties?: boolean;
  readonly rename?: boolean;
  readonly move?: boolean;
  readonly trash?: boolean;
  readonly reveal?: boolean;
}

/** Files that a host keeps at the top of its list. */
export interface TopFilesStore {
  isAtTop(row: ViewRow): boolean;
  subscribe(listener: () => void): () => void;
}

/** An order of files made by hand that a host keeps, whatever view shows them. */
export interface ManualRanksStore {
  /** Sorts among the ranks of other rows as text; null for a file without one. */
  rankOf(row: ViewRow): string | null;
  move(movingIds: readonly string[], orderedIds: readonly string[], index: number): Promise<void>;
  subscribe(listener: () => void): () => void;
}

export interface ListActions {
  onSelectionChange?(ids: readonly string[]): void;
  onSelectionContextMenu?(event: MouseEvent, ids: readonly string[]): void;
  onDragStart?(event: DragEvent, ids: readonly string[]): boolean | undefined;
  onDragEnd?(): void;
}

export interface ListKeyboard {
  onKeyboardSelect?(id: string): void;
  onKeyboardLeave?(direction: "previous" | "next", event: KeyboardEvent): boolean;
  getSelectedId?(): string | null;
  readonly openOnRowClick?: boolean;
}

/** All optional: a host passes what it needs. */
export interface SearchViewOptions {
  /** Rows can't be changed, and have no file menu. */
  readonly readOnly?: boolean;
  readonly configurationReadOnly?: boolean;
  /** The configuration is edited only after the user has said so. */
  readonly configurationEditToggle?: boolean;
  onConfigurationEditingChange?(isEditing: boolean): void;
  readonly queryReadOnly?: boolean;
  /** Whether people add views of their own; by default where they can change the query. */
  readonly allowNewViews?: boolean;
  readonly includePrivate?: boolean;
  /** The note that holds the view: the query can speak of it, and it keeps the view's collapsed groups. */
  readonly noteId?: string;
  /** Names the view in that note, for a configuration without an id. `searchNodeId` wins. */
  readonly searchNodeId?: string;
  readonly searchNodeKey?: string;
  /** Where this device keeps collapsed groups when no note does. */
  readonly viewStateStorageKey?: string;
  /** The kind of host: "saved-view", "inbox", "meals". */
  readonly source?: string;
  /** An absent flag means allowed. */
  readonly allowCreate?: boolean;
  readonly allowCreateSavedView?: boolean;
  readonly allowDataExport?: boolean;
  readonly rowHandlePlacement?: "inline" | "gutter";
  readonly autoAssignIdOnConfigWrite?: boolean;
  /** False keeps the choice of a view to this mount. */
  readonly persistActiveView?: boolean;
  /** The host stores layouts by itself: changes of them go to `onPresentationChange`. */
  readonly presentationLocal?: boolean;
  onPresentationChange?(config: SearchConfig): void;
  onActiveViewChange?(viewId: string): void;
  /** Somebody has said which view opens first. The configuration that has it in the first place follows at once. */
  onDefaultViewChange?(viewId: string): void;
  openNote?(id: string, options?: OpenRowOptions): void;
  openAsset?(path: string, options?: OpenRowOptions): void;
  openHoverFloat?(title: string, anchorRect: AnchorRect, options?: HoverFloatOptions): void;
  scheduleTopHoverDismiss?(): void;
  readonly onHoverWikilink?: HoverWikilink;
  readonly mutationPermissions?: MutationPermissions;
  onIgnoreEvent?(row: { readonly title: string; readonly noteId: string }): void;
  readonly importRoutineSourceKind?: string;
  readonly importRoutineProvenanceLabel?: string;
  readonly actions?: { importRoutine?(seed: object): void };
  readonly fileContextMenuDetail?: Readonly<Record<string, unknown>>;
  openFileContextMenu?(event: MouseEvent, row: ViewRow): void;
  /** The page of a long table to begin with, from 0. */
  readonly firstPage?: number;
  /** Tells which page of a table is shown, so that the host can come back to it. */
  onPageChange?(index: number): void;
  readonly dataAdapter?: SearchViewData;
  /** Gives the rows in place of the search of the open vault. */
  readonly rowSource?: RowSourceFactory;
  presentationRowSnapshot?(row: ViewRow): unknown;
  readonly topFiles?: TopFilesStore;
  readonly manualRanks?: ManualRanksStore;
  /** Shown in place of "No results" while nothing narrows the view. */
  readonly emptyState?: { readonly icon: IconName; readonly title: string; readonly text: string };
  listFolderBase?(): string | null;
  readonly listActions?: ListActions;
  readonly listKeyboard?: ListKeyboard;
  /** Dialogs in place of the application's own. */
  readonly dialogs?: Partial<SearchViewDialogs>;
}

export interface SearchViewHandle {
  /** Takes a configuration that the host changed or read again. The host isn't told of it. */
  update(config: unknown, serializedConfig?: string | null): void;
  /** Opens the line for a new row, where the view may create notes. */
  openNewRow(): void;
  /** Turns a long table to the page that has one of these rows. */
  showPageOf(ids: readonly string[]): Promise<void>;
  destroy(): void;
}

/** Receives the whole configuration in its stored form. */
export type ConfigChangeHandler = (config: SearchConfig) => void;

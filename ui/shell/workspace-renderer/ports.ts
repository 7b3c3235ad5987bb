import type { PageEntry, PluginPageEntry } from "../../records/workspace/core-pages";
import type { PageParams, PageRequest } from "../../records/workspace/layout";
import type { PathMove } from "../../records/workspace/navigation-paths";
import type { PageContext, PageModule, PageSubject } from "../../records/workspace/page-context";

/** Strings kept on this device, such as `localStorage`. Reading and writing may throw. */
export interface DeviceStore {
  getItem(key: string): string | null;
  setItem(key: string, value: string): void;
  removeItem(key: string): void;
}

/** What the workspace reads of an item's record in the vault's index. */
export interface ItemRecord {
  readonly id: string;
  readonly type?: string;
  readonly title?: string;
  readonly subdir?: string;
  readonly filename?: string;
  readonly custom?: Readonly<Record<string, unknown>> | null;
}

/** The open vault. Before one is open, and for what a vault lacks, members are absent or find nothing. */
export interface WorkspaceVault {
  getMetaById?(id: string): ItemRecord | null | undefined;
  listFiles?(): readonly ItemRecord[];
  /** The note that a title names. */
  resolveTitle?(title: string): string | null | undefined;
  resolveBlock?(noteId: string, blockId: string): Promise<{ readonly lineStart?: number } | null | undefined>;
  resolveWikilinkTarget?(
    target: { readonly target: string; readonly heading: string },
    context: { readonly targetNoteId: string; readonly targetSpec: unknown; readonly sourceNoteId?: string },
  ): Promise<{ readonly kind: string; readonly lineStart?: number } | null | undefined>;
  /** The file that a link names. One in a Markdown link may count from its note's folder. */
  resolveAssetPath?(reference: string, options: { readonly sourceNoteId?: string }): Promise<string | null | undefined>;
  /** Runs the callback for every vault that becomes the open one. */
  whenDataLayerReady?(callback: () => void): () => void;
  /** Throws while no vault is open. */
  vaultChangeFeed?(): { subscribe(listener: () => void): () => void };
  subscribeFilePathMoves?(listener: (moves: readonly PathMove[]) => void): () => void;
  /** Hears of files that go by another key now, by their old keys. */
  subscribeFileKeys?(listener: (keys: ReadonlyMap<string, string>) => void): () => void;
  /** Gives a file that has no id one, if its disk takes it, and answers with its key. Null for a note. */
  openFile?(key: string): Promise<string> | null;
}

export interface Favourites {
  /** Whether menus offer them: those of other people's folders are their owner's. */
  readonly isOffered: boolean;
  isFavourite(itemId: string): boolean;
  addFavouriteWithDialog(itemId: string, alias: string): unknown;
  remove(itemId: string): unknown;
}

/** Everything the workspace needs of the rest of the application. Only the first three are always there. */
export interface WorkspacePorts {
  readonly store: DeviceStore;
  /** Tells the vaults of this device apart; the same after every start. */
  vaultKey(): string;
  loadPage(page: PageEntry): Promise<PageModule>;
  /** Whether nothing but a new window brings back a page that failed, which this then asks for. */
  reloadFor?(page: PageEntry): Promise<boolean>;
  readonly vault?: WorkspaceVault;
  /** The page that shows a file of the vault; none for files that the application can't show. */
  assetRoute?(path: string): PageRequest | null;
  /** The parameters with which a plug-in's file viewer shows a file, if one does. */
  pluginFileViewer?(path: string, preferredViewerId: string | null): PageParams | null;
  readonly favourites?: Favourites;
  /** Shows a folder in the pinned file browser; the empty text is the top of the vault. */
  revealFolder?(path: string): void;
  /** Members of a page's context that the shell provides, such as dialogs and note actions. */
  pageServices?(leafId: string): Partial<PageContext>;
  /** Hears what each pane says it shows. */
  onSubjectChange?(leafId: string, subject: PageSubject): void;
  /** Offered where a plug-in's view failed. */
  disablePlugin?(page: PluginPageEntry): Promise<void>;
  /** Entries of the recent list follow their files. */
  readonly recentItems?: {
    rewriteRecentItemPaths(moves: readonly PathMove[]): void;
    renameRecentItems(keys: ReadonlyMap<string, string>): void;
  };
  /** Runs work when the window has nothing else to do. */
  whenIdle?(work: () => void): void;
}

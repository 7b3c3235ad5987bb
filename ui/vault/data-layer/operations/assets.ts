import type { AssetLookup, AssetMeta, FileKey } from "../../index/records";
import type { UnreadableEntry } from "../../index/unreadable-entries";

/** Where files lie that were put into notes without a folder of their own. */
export const ATTACHMENTS_FOLDER = "assets";
/** Where those of e-mails lie that were made into notes, in a folder for each. */
export const EMAIL_ATTACHMENTS_FOLDER = "attachments/email";

export type VaultReadErrorCode =
  "cancelled" | "invalid-path" | "not-indexed" | "size-limit" | "type-mismatch" | "unavailable";

/** A read with conditions was refused. */
export class VaultReadError extends Error {
  override readonly name = "VaultReadError";

  constructor(
    readonly code: VaultReadErrorCode,
    message: string,
  ) {
    super(message);
  }
}

export interface IndexedAsset {
  readonly path: string;
  readonly extension: string;
  readonly lastModified: number;
  readonly size: number;
}

export type IndexedAssetPath = Pick<IndexedAsset, "path" | "extension">;

export interface AssetReadOptions {
  readonly maxBytes: number;
  readonly signal?: AbortSignal;
}

export interface AssetReferenceOptions {
  /** The note with a Markdown link: its paths count from the note's folder, as far as that leads to a file. */
  readonly sourceNoteId?: string;
  /** The note in which any other reference stands: others may have another file under that name, which it means. */
  readonly standsIn?: string;
}

/** The files that notes embed and link to. A reference is a whole path, or a name with or without the end of its folder. */
export interface AssetOperations {
  /** Answers at once. "unknown" also for HTML files, which only `resolveAssetPath` finds. */
  resolveAssetSync(reference: string): AssetLookup;
  resolveAssetPath(reference: string, options?: AssetReferenceOptions): Promise<string | null>;
  /**
   * Where the file may lie that a canvas or drawing shows, if it isn't at its path: each of those who share it names files by
   * their paths in their own vault. The first place that has one is meant.
   */
  listOtherPlaces(board: FileKey, path: string): Promise<readonly string[]>;
  /** The file that a canvas or drawing shows by a path, as far as that is known right now. */
  fileOnBoard(board: FileKey, path: string): string;
  /** What a canvas or drawing has to say of a file: others may see that, and not the folders around theirs. */
  pathOnBoard(board: FileKey, path: string): string;
  /** An address under which the window can show a file. It holds until the file changes. */
  getAssetUrl(reference: string, options?: AssetReferenceOptions): Promise<string | null>;
  /** The files that are no Markdown, as far as this workspace may see them. */
  listAssets(): Promise<readonly AssetMeta[]>;
  /** Files and folders that are in no other list, because they couldn't be read. The same list until that changes. */
  listUnreadable(): readonly UnreadableEntry[];
  listHtmlFiles(): Promise<readonly AssetMeta[]>;
  /**
   * Stores a file; a name without a folder goes to "assets". Another file of that name is kept in the safety trash. `madeOf` as
   * in `writeFileNew`, such as the note that is to show it.
   */
  saveAsset(path: string, file: Blob, madeOf?: string): Promise<void>;
  /** Stores a file where none is. Fails with an `AlreadyExistsError` where there is one. `madeOf` as in `writeFileNew`. */
  saveNewAsset(path: string, bytes: Uint8Array, madeOf?: string): Promise<void>;

  /** Stores a picture that stands for a value of a yes-or-no property, and gives its path. */
  saveBooleanPropertyImage(file: Blob): Promise<string>;
  deleteBooleanPropertyImage(path: string): Promise<void>;
  getBooleanPropertyImageUrl(path: string): Promise<string | null>;

  // For plug-ins, which see exactly the files that the index lists.

  /** All of them, by the order of their paths' code units. The same list until its generation rises. */
  listIndexedPluginAssets(): Promise<readonly IndexedAssetPath[]>;
  /** Rises when a file comes, goes or moves, and not when its content changes. */
  getIndexedPluginAssetGeneration(): number;
  /** Hears when a file changes, comes or goes. */
  onIndexedPluginAssetChange(path: string, listener: () => void): () => void;
  statIndexedPluginAsset(path: string, options?: { readonly signal?: AbortSignal }): Promise<IndexedAsset | null>;
  /** The same of many at once, in their order. */
  statIndexedPluginAssets(paths: readonly string[]): Promise<readonly (IndexedAsset | null)[]>;
  readIndexedPluginAsset(path: string, options: AssetReadOptions): Promise<Uint8Array>;

  /** Forgets what was read of an asset, or of all. */
  _clearAssetCaches(path?: string): void;
}

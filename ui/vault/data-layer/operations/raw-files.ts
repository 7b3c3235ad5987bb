import type { VaultFsStat } from "../../../../shared/fs/types";

export interface PluginCandidates {
  /** Names of folders, sorted. */
  readonly candidates: readonly string[];
  readonly overflow: boolean;
}

export interface PluginPackageEntry {
  /** Below the package's folder. */
  readonly path: string;
  readonly kind: "file" | "directory" | "symlink" | "other";
  readonly sizeBytes: number;
  readonly modifiedAt: number;
  /** `path` is then a whole vault path. */
  readonly escapesPackageRoot?: true;
}

export interface PluginPackageFile {
  readonly bytes: Uint8Array;
  readonly sizeBytes: number;
  readonly modifiedAt: number;
}

/** Bytes of any file, for features that keep files of their own. */
export interface RawFileOperations {
  /**
   * The whole file. With a limit, a larger file and one that changes meanwhile fail with a `VaultReadError`.
   */
  readFile(path: string, options?: { readonly maxBytes: number; readonly signal?: AbortSignal }): Promise<Uint8Array>;
  /** What is at the path; null when nothing is. A failure says nothing about whether the path is free. */
  statFile(path: string): Promise<VaultFsStat | null>;
  writeFile(path: string, bytes: Uint8Array): Promise<void>;
  /** Fails where something is already. */
  /** Lets a file be written that is set to read-only. To be called only when its owner says so. */
  allowWriting(path: string): Promise<void>;
  writeFileNew(path: string, bytes: Uint8Array): Promise<void>;
  /** Calls whenever the file at the path changes, also by sync. */
  onVaultFileChange(path: string, listener: () => void): () => void;
  /** Refuses changes that would tear an ink note's files apart. */
  _assertRawInkFileMutation(path: string, bytes?: Uint8Array): void;

  // The packages of plug-ins that the person installed, in their own vault.

  listPersonalPluginCandidates(limit: number): Promise<PluginCandidates>;
  listPersonalPluginPackage(
    pluginId: string,
    limits: { readonly maxEntries: number; readonly maxBytes: number },
  ): Promise<{ readonly entries: readonly PluginPackageEntry[]; readonly overflow: boolean }>;
  /** Null without such a file. */
  readPersonalPluginFile(path: string, maxBytes: number): Promise<PluginPackageFile | null>;
  removePersonalPluginPackage(pluginId: string): Promise<void>;
}

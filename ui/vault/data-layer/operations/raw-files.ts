import type { LastWords } from "../../../../shared/fs/last-words";
import type { VaultFsStat } from "../../../../shared/fs/types";

/** Bytes of any file, for features that keep files of their own. */
export interface RawFileOperations {
  /**
   * The whole file. With a limit, a larger file and one that changes meanwhile fail with a `VaultReadError`.
   */
  readFile(path: string, options?: { readonly maxBytes: number; readonly signal?: AbortSignal }): Promise<Uint8Array>;
  /** What is at the path; null when nothing is. A failure says nothing about whether the path is free. */
  statFile(path: string): Promise<VaultFsStat | null>;
  writeFile(path: string, bytes: Uint8Array): Promise<void>;
  /** Lets a file be written that is set to read-only. To be called only when its owner says so. */
  allowWriting(path: string): Promise<void>;
  /**
   * Writes a text anew whose letters have another encoding, as they are shown. What the file held stays in the trash. To
   * be called only when its owner says so.
   */
  saveAsUtf8(path: string): Promise<void>;
  /** Has a note's newest text written should this window end before it saves that itself. Null takes it back. */
  keepLastWords(path: string, words: LastWords | null): Promise<void>;
  /** Fails where something is already. What is made of another file, such as a copy, is as secret as `madeOf`. */
  writeFileNew(path: string, bytes: Uint8Array, madeOf?: string): Promise<void>;
  /** Calls whenever the file at the path changes, also by sync. */
  onVaultFileChange(path: string, listener: () => void): () => void;
  /** Refuses changes that would tear an ink note's files apart. */
  _assertRawInkFileMutation(path: string, bytes?: Uint8Array): void;
}

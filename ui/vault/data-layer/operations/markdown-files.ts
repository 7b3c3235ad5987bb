import type { VaultChange } from "../../index/changes";
import type { FileKey, NoteMeta } from "../../index/records";

/**
 * All Markdown files alike, whoever wrote them. Operations on notes take their keys too: a change of text, ticks or
 * properties gives a file its id first, and moves, deletions and what follows them leave it without one.
 */
export interface MarkdownFileOperations {
  /** The same list until the vault changes. */
  listFiles(): readonly NoteMeta[];
  /** Of one built-in type. */
  listFilesOfType(type: string): readonly NoteMeta[];
  /** A file's record, if this workspace may read it. A key that the file had before leads to it, too. */
  getFile(key: FileKey): NoteMeta | null;
  /**
   * For a file that is about to be edited: gives it an id, if its disk takes one, and answers with its key. Fails where
   * there is no such file.
   */
  openFile(key: FileKey): Promise<FileKey>;
  /** Tells of each change of one file, also once it has another key. */
  onFileChange(key: FileKey, listener: (change: VaultChange) => void): () => void;
  /** The id of a file, for what names notes by their ids, such as a card on a canvas. One that has none gets it. */
  ensureId(key: FileKey): Promise<string>;
}

import type { VaultChange } from "../../index/changes";
import type { FileKey, NoteMeta } from "../../index/records";

/** For whom a note is read: its owner, their assistant, or what is outside, such as plug-ins and guests. */
export type NoteReader = "owner" | "assistant" | "outside";

/**
 * All Markdown files alike, whoever wrote them. Operations on notes take their keys too: a change of text, ticks or
 * properties gives a file its id first, and moves, deletions and what follows them leave it without one.
 */
export interface MarkdownFileOperations {
  /** The same list until the vault changes. */
  listFiles(): readonly NoteMeta[];
  /** Of one built-in type. */
  listFilesOfType(type: string): readonly NoteMeta[];
  /** Those that this workspace may change and in which two versions stand until somebody chooses. */
  listClashedFiles(): readonly NoteMeta[];
  /** A file's record, if this workspace may read it. A key that the file had before leads to it, too. */
  getFile(key: FileKey): NoteMeta | null;
  /**
   * Where lists say that a file lies: `folder`, however they show that, with the name of the file where another one of its
   * folder has its title, too.
   */
  shownPlaceOf(key: FileKey, folder: string): string;
  /**
   * The one answer to who may see a note. Private and locked ones are the owner's alone, and so are meals that are called
   * after such a recipe. What is outside never sees notes whose id another file has too.
   */
  mayRead(file: Pick<NoteMeta, "id" | "private" | "locked" | "mealPlanning">, reader: NoteReader): boolean;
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

import type { IndexedDocumentHook } from "../../index/ports";

/** What a search needs of the vault beyond the records of its notes. */
export interface SearchSourceOperations {
  /** Another one whenever the note's text may be another; at most 128 characters. Null for an unknown note. */
  getSearchRevision(noteId: string): string | null;
  /** First for whoever wants the revisions of many notes, which takes a moment just after a start. */
  readSearchRevisions(): Promise<void>;
  /** The path or address of the picture that stands for the note in cards. */
  getFirstBodyImage(noteId: string): string | null;
  /**
   * A note's text and nothing else, for reading many notes: half the calls of `get`. Null when the file is gone, can't
   * be read, is locked, or belongs to another note by now.
   */
  readNoteBody(noteId: string, options?: { readonly backgroundIo?: boolean }): Promise<string | null>;
  /** Rises with every change of the vault that a search could see. */
  getSourceGeneration(): number;
  /** Where the links of a note lead: to notes, without itself, and to other files by their paths. */
  getOutgoingLinkTargets(noteId: string): Promise<OutgoingLinkTargets>;
  /** Sees the texts of each batch of changes, and may tell what changed in them. */
  onIndexedDocuments(hook: IndexedDocumentHook): () => void;
  /** Lets everybody who shows search results look again: the tags in all texts are known from now on. */
  announceSearchIndex(): void;
  /** Whether the file's time of change is that of this application's own last write. */
  isOwnWrite(noteId: string, modifiedAt: number): boolean;
}

export interface OutgoingLinkTargets {
  readonly noteIds: readonly string[];
  readonly paths: readonly string[];
}

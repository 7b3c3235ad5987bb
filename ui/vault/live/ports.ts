import type * as Y from "yjs";

/** A note held as a document of several replicas: what editors, sync and the data layer change together. */
export interface LiveDoc {
  readonly ydoc: Y.Doc;
  /** The Markdown body. Its lines end in a line feed alone. */
  readonly body: Y.Text;
  /** Texts are held as shared texts, lists as shared arrays, anything else as plain values. */
  readonly frontmatter: Y.Map<unknown>;
}

/** One holder's share of an open live document. The document closes with its last holder. */
export interface LiveDocHandle extends LiveDoc {
  /** A second call does nothing. */
  release(): void;
}

/** What keeps live documents and writes them to their files. There is none without an account. */
export interface LiveDocRunner {
  /** Fails with "getOrCreateLiveDoc: runner not started" before the runner has started. */
  getOrCreateLiveDoc(path: string, options?: { readonly resetFromDisk: true }): Promise<LiveDoc>;
  /** False while the runner holds a state of this path that its file must not replace. */
  shouldResetLiveDocFromDisk?(path: string): boolean;
  /**
   * Keeps the document of a path from being replaced by its file until the answer is called. The hold follows
   * the document to another path.
   */
  holdLiveDoc?(path: string): () => void;
  /** Null when the runner has no live document for `from`. */
  prepareLiveDocPathChange?(from: string, to: string): Promise<RunnerPathChange | null>;
  registerOpenFileSession?(session: OpenFileSession): () => void;
}

export interface RunnerPathChange {
  /** The document as its file would be written now. */
  readonly bytes: Uint8Array;
  /** Takes the document along to its new path, whose file holds `bytes`. `fields` become texts of the frontmatter. */
  commit(bytes: Uint8Array, fields?: Readonly<Record<string, string>>): Promise<void>;
  abort(): void;
}

/** An editor that works on a file directly, without a live document. */
export interface NoteFileSession {
  /** The file as the editor would save it now. */
  getCurrentBytes(): Uint8Array;
  /** Puts merged file bytes into the editor; `origin` tells where they come from, such as "remote" or "merge". */
  applyMergedBytes(bytes: Uint8Array, origin: string): void | Promise<void>;
  /** Whether the editor's content changed since the file had this SHA-256. */
  isDirtySinceBase(contentHash: string): boolean | Promise<boolean>;
}

export interface OpenFileSession extends NoteFileSession {
  readonly path: string;
  /** Grows with each local edit. */
  getLocalMutationGeneration?(): number;
}

/** The live documents of a vault, as editors and note sessions use them. */
export interface LiveDocs {
  /**
   * Fails with "openLiveDoc: note not found: …", with `NoteLockedError`, and without a runner with
   * "openLiveDoc: sync runner not initialised".
   */
  openLiveDoc(noteId: string): Promise<LiveDocHandle>;
  /** Whether the note is open in any way, or has a live state that its file must not replace. */
  hasLiveDocState(noteId: string): boolean;
  /** Tells sync and the data layer of an editor that works on the note's file. Returns what takes it away again. */
  registerNoteFileSession(noteId: string, session: NoteFileSession): () => void;
  /** Settles at once where no runner will come. */
  readonly liveDocRunnerReady: Promise<void>;
}

/** A note that a full-text query found. */
export interface SearchIndexHit {
  readonly noteId: string;
  /** The smaller, the better. */
  readonly rank: number;
  /** Plain text in which `<mark>` tags stand around the terms. Null until somebody asks for it by `snippets`. */
  readonly snippet: string | null;
}

/** What the query engine needs of the full-text index. */
export interface SearchIndexPort {
  /** Whether the index holds the text of all notes. Until then the engine reads the notes themselves. */
  readonly ready: boolean;
  /** The data layer that the index serves, or null. Only its notes may be asked for. */
  readonly owner: object | null;
  query(
    expression: string,
    candidateIds: ReadonlySet<string>,
    signal?: AbortSignal,
  ): Promise<readonly SearchIndexHit[]>;
  /**
   * Looks only through the notes that the index holds as they are now, and tells which of the candidates those were.
   * For the time before it is ready, when the others have to be read.
   */
  queryHeld?(
    expression: string,
    candidateIds: ReadonlySet<string>,
    signal?: AbortSignal,
  ): Promise<{ readonly hits: readonly SearchIndexHit[]; readonly held: ReadonlySet<string> }>;
  /** The snippets of hits that came without one. */
  snippets?(expression: string, ids: readonly string[]): Promise<readonly { id: string; text: string }[]>;
  /** Notes that the index couldn't take in, with their revisions: they have to be read. */
  readonly unindexed?: ReadonlyMap<string, string>;
  /** The tags in a note's text, without "#", and its mentions, with "@"; undefined while the note isn't indexed. */
  getInlineTags(noteId: string): ReadonlySet<string> | undefined;
}

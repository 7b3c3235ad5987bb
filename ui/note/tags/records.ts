/** What the vault remembers about a tag. Fields of other versions stay as they are. */
export interface TagRegistryEntry {
  /** The tag's text colour; null or missing for the default look. */
  readonly color?: string | null;
  readonly bg?: string | null;
  readonly [field: string]: unknown;
}

/** Every tag the vault has seen. A tag stands without its "#", a mention with its "@". */
export type TagRegistry = { [tag: string]: TagRegistryEntry };

export interface TagColours {
  readonly color: string | null;
  readonly bg: string | null;
}

export interface TagCount {
  readonly tag: string;
  readonly count: number;
}

/** Where a tag is used, for the tag manager. */
export interface TagUsage {
  /** Notes whose properties list the tag. */
  count: number;
  readonly noteIds: string[];
  /** Notes whose text holds it. */
  inlineCount: number;
  readonly inlineNoteIds: string[];
}

export interface TaggedNoteMeta {
  readonly id: string;
  readonly tags?: unknown;
  readonly private?: unknown;
}

/** One note of a batch of changes. */
export interface TagNoteChange {
  readonly kind: string;
  readonly id: string;
  readonly meta?: TaggedNoteMeta | null;
  readonly changedKeys?: readonly string[] | null;
  readonly bodyChanged?: boolean;
  /** The body properties that changed, when only some did. */
  readonly bodyChangedKeys?: readonly string[] | null;
}

/** What tags ask of the vault's data. */
export interface TagData {
  /** A fresh object each time; empty without a registry file. */
  getTagRegistry(): Promise<TagRegistry>;
  /**
   * Gives the registry after `change`, which says whether it did anything. It gets another fresh one when another
   * program writes meanwhile.
   */
  changeTagRegistry(change: (registry: TagRegistry) => boolean): Promise<TagRegistry>;
  getInlineTags(): Promise<Readonly<Record<string, number>> | null>;
  putInlineTags(counts: Readonly<Record<string, number>>): Promise<void>;
  listFiles(): readonly TaggedNoteMeta[];
  get(noteId: string): Promise<{ readonly content?: string | null } | null>;
  subscribeChanges?(listener: (changes: readonly TagNoteChange[]) => void): (() => void) | Promise<() => void>;
  /** Tells when another device or program has changed the registry. */
  onRegistryChange?(listener: () => void): () => void;
  /** The inline tags of a note as the search index knows them. */
  getNoteInlineTags?(noteId: string): Iterable<string> | null | undefined;
  getSearchIndexStatus?(): { readonly state: string };
  _rebuildNoteInlineTags?(noteId: string, tags: readonly string[]): void;
}

import type { LocalLinkDestination } from "./link-destinations";
import type {
  BacklinkEntry,
  BacklinkRecord,
  FileReferenceSpecs,
  LinkedNoteMeta,
  LinkFragmentKind,
  LinkLocation,
  OutgoingLink,
  ResolvedOutgoingLink,
  StoredFileReferenceSpecs,
  StoredLinks,
  StoredNoteLinks,
  WikilinkOccurrence,
  WikilinkTarget,
} from "./records";

/**
 * What the link index asks of the vault it serves. Markdown files without an id are sources and targets too, under a
 * key of the vault's choice.
 */
export interface LinkIndexPorts<Meta extends LinkedNoteMeta = LinkedNoteMeta> {
  /**
   * The note a link of this source means now; the link comes without its alias. The answer must not change while one
   * call of the index runs.
   */
  resolveWikilink(sourceId: string, target: WikilinkTarget): string | null;
  /** The same for the path of a Markdown link, which may count from its source's folder. */
  resolvePath?(sourceId: string, link: LocalLinkDestination): string | null;
  getNoteMeta(noteId: string): Meta | null;
  /** Without it, only notes are known. */
  getFile?(key: string): Meta | null;
  /** What was stored of a file's links is damaged: only the file itself can tell them. */
  readAgain?(key: string): void;
}

/**
 * The links between the Markdown files of the open vault, in memory: wikilinks, those in properties, and Markdown links
 * from file to file.
 */
export interface LinkIndex<Meta extends LinkedNoteMeta = LinkedNoteMeta> {
  /**
   * Takes the links in the note's properties from its record, which has to be there before. Whoever still has the body
   * that was indexed last spares a long note being read anew.
   */
  indexNoteLinks(noteId: string, body: string, indexedBody?: string): void;
  /** Only the note's properties have changed. */
  indexPropertyLinks(noteId: string): void;
  /** A file without an id has another path, and so another key. */
  moveFileLinks(from: string, to: string): void;
  removeNoteLinks(noteId: string): void;
  /** A note appeared (no old title), went (no new title) or was retitled: its links are looked up again. */
  refreshLinksForTitle(noteId: string, oldTitle: string | null, newTitle: string | null): void;
  /** The same step by step, for a title that thousands of notes may name. Links lead where they did until their step. */
  refreshLinksForTitleInSteps(
    noteId: string,
    oldTitle: string | null,
    newTitle: string | null,
  ): Generator<void, void, void>;
  /** Looks up every link again, as after loading the index or a change of bindings. */
  rebuildLinkBacklinks(): void;
  clearLinkIndex(): void;
  /** Between these two, indexing only collects links; the end looks them all up in one go. Always end what you begin. */
  beginLinkIndexBulk(): void;
  endLinkIndexBulk(): void;
  /** The same, one note at each step, so that others get their turn. */
  endLinkIndexBulkInSteps(): Iterable<void>;

  serializeLinkIndex(): StoredLinks;
  serializeFileReferenceSpecs(): StoredFileReferenceSpecs;
  /**
   * Gives a note the links that the file of the index has for it. They are read when somebody asks what the note links
   * to, or by `readStoredLinks`. Until all are read, backlinks may be missing; then everybody is told of them.
   */
  keepStoredLinks(noteId: string, stored: StoredNoteLinks): void;
  hasStoredLinks(): boolean;
  /** Whether links that aren't read yet may name a title, one note at each step. Only reading them tells for sure. */
  mayNameUnread(title: string): Iterable<void, boolean>;
  /** Some links at each step, so that others get their turn. What changes between two steps is minded. */
  readStoredLinks(): Iterable<void>;
  /** The two members of `StoredNoteLinks` of all notes, worked out note by note while they are taken. */
  compactLinks(): Iterable<readonly [noteId: string, links: unknown]>;
  compactFileReferenceSpecs(): Iterable<readonly [noteId: string, references: unknown]>;

  hasNoteLinks(noteId: string): boolean;
  getOutgoingLinks(noteId: string): ResolvedOutgoingLink[];
  /** The same links as the index has them. To describe a hundred thousand takes its time. */
  listOutgoingLinks(noteId: string): readonly OutgoingLink[];
  /** Something else each time that the note's body is indexed. */
  indexingOf(noteId: string): unknown;
  /** The note's wikilinks by their text. */
  getOutgoingLinkMap(noteId: string): ReadonlyMap<string, OutgoingLink>;
  getFileReferenceSpecs(noteId: string): FileReferenceSpecs | null;
  fileReferenceSpecsInSteps(noteId: string): Generator<void, FileReferenceSpecs | null, void>;
  /** How many there are. Null where only the file can tell them. */
  countFileReferences(noteId: string): number | null;
  listLinkSources(): string[];
  /** The notes that link to this one at the moment of the call. */
  getBacklinkSources(noteId: string): ReadonlySet<string>;
  /** Those that link to one part of it. */
  getFragmentSources(noteId: string, kind: LinkFragmentKind, ref: string): ReadonlySet<string>;
  /** Those that link to any heading of it. */
  getHeadingSources(noteId: string): ReadonlySet<string>;
  /** How often other files link to the note. */
  countBacklinks(noteId: string): number;
  /** The notes with links, not qualified by a folder, that name this title. */
  linkSourcesForTitle(title: string): string[];

  listBacklinks(noteId: string): BacklinkEntry<Meta>[];
  listFragmentBacklinks(noteId: string, kind: LinkFragmentKind, ref: string): BacklinkEntry<Meta>[];
  /** Offers the backlinks after the first `offset` one by one, until the visitor answers false. */
  visitBacklinks(
    noteId: string,
    blockRef: string | null,
    offset: number,
    visitor: (item: { source: Meta; occurrence: LinkLocation | null }) => boolean,
  ): { nextOffset: number; exhausted: boolean };
  forEachBacklink(noteId: string, blockRef: string | null, callback: (record: BacklinkRecord<Meta>) => void): void;

  /** Tells, after each change, the notes whose backlinks are no longer the same. */
  onBacklinksChanged(listener: (noteIds: ReadonlySet<string>) => void): () => void;
  /** Tells when the backlinks of one note change, and when that note goes or gets another title. */
  watchBacklinks(noteId: string, listener: () => void): () => void;
}

/** What link maintenance asks of the index of the vault's notes. */
export interface LinkedNotes {
  getNoteMeta(noteId: string): LinkedNoteMeta | null;
  listNotesByTitle(title: string): readonly LinkedNoteMeta[];
  listIndexedNotes(): readonly LinkedNoteMeta[];
  lookupNoteIdByTitle(target: string): string | null;
  /** The Markdown file without a note id that a link names. */
  findBareFileForTarget(target: string): { title: string; subdir: string; filename: string } | null;
}

/** A link that was rewritten, so that its binding can follow. */
export interface LinkBindingRewrite {
  readonly oldRaw: string;
  readonly newRaw: string;
}

/** How link maintenance finds out where a link leads at this moment. */
export interface LinkResolutionPort {
  /** Honours bindings. Without it, titles decide. */
  resolveWikilinkNow?(sourceId: string, target: WikilinkTarget): string | null;
  resolveTitleNow(target: string): string | null;
  /**
   * Whether a link may say this of the note that it leads to: people may see the link who don't have that note. Without it,
   * all links may.
   */
  maySay?(sourceId: string, targetId: string, link: WikilinkOccurrence, text: string): boolean;
}

/** How link maintenance reads and writes the notes whose links it keeps right. */
export interface LinkRewritePort extends LinkResolutionPort {
  readBody(sourceId: string): Promise<string>;
  /** The texts in the note's properties that may hold links. */
  readPropertyTexts?(sourceId: string): readonly string[];
  /** Writes the body, and makes the same change in the texts of the note's properties, by `redo`. */
  writeBody(
    sourceId: string,
    body: string,
    details: {
      readonly origin: string;
      readonly sessionId: string;
      readonly bindingRewrites?: readonly LinkBindingRewrite[];
      /**
       * Makes the same change in a body that is no longer the one that was read, or in a property. Null where nothing is
       * to change.
       */
      redo(body: string): { readonly newBody: string; readonly bindingRewrites?: readonly LinkBindingRewrite[] } | null;
    },
  ): Promise<void>;
  shouldSkipSource?(sourceId: string): boolean;
}

/** Follows a run of link maintenance, and can stop it between two notes. */
export interface LinkRewriteProgress {
  onStart?(sourceCount: number): void;
  onProgress?(written: number, sourceId: string): void;
  shouldCancel?(): boolean;
}

export interface LinkRewriteResult {
  readonly sessionId: string;
  readonly sourcesRewritten: number;
  readonly sourcesScanned: number;
  /** Links of other notes that were given a folder so that they keep their target. */
  readonly sideEffectRewrites: number;
  readonly cancelled: boolean;
  /** The notes a cancelled run did not reach, in order. */
  readonly remaining: readonly string[];
}

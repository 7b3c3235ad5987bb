import type {
  PropertyFields,
  ReferenceKind,
  ReferenceSource,
  ReferenceSourceRecord,
  ReferenceSpecification,
  ReferenceStatus,
  ReferenceTarget,
} from "./records";

/** What finding a reference's target asks of the vault. */
export interface ReferenceResolutionContext {
  /** Whether the index knows a file at exactly this path. */
  exists(path: string): boolean;
  /** Where else a file may lie that somebody else has put on a canvas or the like, as its path is in their vault. */
  otherPlaces?(path: string, source: ReferenceSource): readonly string[];
  /** The file that a path means which is written in another letter case than the file's own. */
  findInAnyCase?(path: string): string | null;
  noteExists(id: string): boolean;
  /** The note that a wikilink means, for a link of `sourceNoteId` by its bindings. */
  resolveNote(spec: string, sourceNoteId?: string): string | null;
  /** The Markdown file without an id that a wikilink means. Notes stand before it. */
  resolveBareFile?(spec: string, source: ReferenceSource): string | null;
  /** Files other than notes with the name that ends `path`, in a folder that ends like its folder; likeliest first. */
  assetCandidates(path: string): readonly string[];
  readonly propertyDefinitions: Readonly<Record<string, { readonly type?: string } | undefined>>;
}

/** A file as a scan of the vault has seen it. */
export interface ObservedFile {
  readonly path: string;
  readonly size: number;
  readonly modifiedAt: number;
  readonly bytes?: Uint8Array;
  readonly contentHash?: string;
}

export interface ReferenceWorkOptions {
  readonly signal?: AbortSignal | undefined;
  readonly onProgress?: ((status: ReferenceStatus) => void) | undefined;
}

/** Where the index of references learns about the files of the vault, and keeps what it found out. */
export interface FileReferenceSourcePort {
  /** Every source of the workspace once, whether or not its file exists. */
  sources(): Iterable<ReferenceSource> | AsyncIterable<ReferenceSource>;
  source(path: string): ReferenceSource | null;
  /** Whether the source is still what it says, and may be read. */
  readable(source: ReferenceSource): boolean;
  /** Stored records count as current without a look at their files. */
  readonly trustPersistedFreshness: boolean;
  /** Asked between the steps of a pass over all sources; resolves when more urgent work has had its turn. */
  giveWay?(): Promise<void>;
  cachedSourceCurrent?(record: ReferenceSourceRecord): boolean;
  /** An open view may hold something newer than the file. */
  hasLiveSource(source: ReferenceSource): boolean;
  sourceMetadata(source: ReferenceSource): Promise<{ readonly size: number; readonly modifiedAt: number } | null>;
  /** One text for all names of one target: a note and its file are the same. */
  targetIdentity(target: ReferenceTarget): string;
  /** The Markdown file of a note. */
  targetSource(target: ReferenceTarget): ReferenceSource | null;
  /** Another number for every workspace. */
  epoch(): number;
  resolution(): Promise<ReferenceResolutionContext>;
  /** SHA-256 of the text's UTF-8 bytes in hexadecimal. */
  revision(text: string): Promise<string>;
  /** SHA-256 of the source's file, if the vault's data has read the file as it is now. */
  knownRevision?(source: ReferenceSource, file: { readonly size: number; readonly modifiedAt: number }): string | null;
  /** The record of a note whose links the vault's index holds for exactly this content. */
  indexed?(
    source: ReferenceSource,
    context: ReferenceResolutionContext,
    revision: string,
  ): ReferenceSourceRecord | null | Promise<ReferenceSourceRecord | null>;
  /** The records of all such notes, with references that lead where they lead now. They are never saved. */
  indexedRecords?(context: ReferenceResolutionContext): Iterable<ReferenceSourceRecord>;
  /** The whole text as it is now, in an open view if there is one; null when there is no file. */
  read(source: ReferenceSource): Promise<string | null>;
  readBody(source: ReferenceSource): Promise<string | null>;
  currentSourceRevision?(source: ReferenceSource): Promise<string | null> | string | null;
  /** The records of earlier starts. */
  loadRecords(): AsyncIterable<ReferenceSourceRecord>;
  save(records: readonly ReferenceSourceRecord[], deletedPaths: readonly string[]): Promise<void>;
  /** The sources whose work was not finished. */
  loadProgress?(): Promise<{ readonly pending: readonly string[] } | null>;
  saveProgress?(pending: readonly string[]): Promise<void>;
}

/** Lets the previews of many cards share what they read. */
export interface ReferenceReadContext {
  readOnce<T>(key: string, read: () => Promise<T>): Promise<T>;
  parseOnce<T>(key: string, parse: () => Promise<T> | T): Promise<T>;
}

export interface CanvasDetailOptions {
  readonly signal?: AbortSignal | undefined;
  readonly context?: ReferenceReadContext | undefined;
}

/** A new text for one reference. */
export interface ReferenceRepairEdit {
  readonly kind: ReferenceKind;
  readonly locator: string;
  readonly before: string;
  readonly after: string;
  /** A text of others, whose own links by this name mean another file and stay. */
  readonly others?: string;
}

/** What was found in a source, before the targets are looked up. */
export interface ReferenceExtract {
  readonly specifications: readonly ReferenceSpecification[];
  readonly propertyFields?: PropertyFields;
  readonly unsupported: boolean;
}

import type { SearchIndexHit } from "../index-port";
import type { ManifestRecord, PreviewRecord, SearchDocument, SearchIndexStatus, SearchSource } from "./records";

/** Where the texts are kept and searched. */
export interface SearchTextStore {
  manifest(after: string): Promise<readonly ManifestRecord[]>;
  apply(documents: readonly SearchDocument[], removed: readonly string[]): Promise<void>;
  /** Looks among these notes alone. The same array again costs nothing to send. */
  query(expression: string, rows: readonly SearchSource[], signal?: AbortSignal): Promise<readonly SearchIndexHit[]>;
  /** Gets ready for a search, which is then faster. */
  expectQuery?(): Promise<void>;
  snippets?(expression: string, ids: readonly string[]): Promise<readonly PreviewRecord[]>;
  previews?(sources: readonly SearchSource[]): Promise<readonly PreviewRecord[]>;
  /** Afterwards it holds nothing. */
  clear(): Promise<void>;
  dispose(): void;
}

/** What the index needs of the vault whose notes it holds. */
export interface SearchIndexDeps {
  readonly port: SearchTextStore;
  /** Throws once the vault or workspace isn't open any more. */
  active(): void;
  /** All notes to be found. The same array as long as nothing changed. */
  sources(): readonly SearchSource[] | Promise<readonly SearchSource[]>;
  /** Once, before the notes are compared with the index. */
  prepare?(): Promise<void>;
  /** Null when the note has changed or gone meanwhile. Fails when it can't be read. */
  read(source: SearchSource): Promise<SearchDocument | null>;
  /** Hears once of each note that the index holds, takes in or finds too long. The note may have changed since. */
  restore(record: ManifestRecord): void;
  changed(status: SearchIndexStatus): void;
}

/** A write that sync is told of. */
export interface LocalWriteRecord {
  readonly path: string;
}

/**
 * Tells sync where the application has written, so that it looks there at once. Everything works without one, as it does
 * without an account.
 */
export interface SyncWriteHook {
  beginLocalWrite(path: string): Promise<LocalWriteRecord>;
  commitLocalWrite(record: LocalWriteRecord): Promise<void>;
  abortLocalWrite(record: LocalWriteRecord): Promise<void>;
  /** Resolves once nothing leaves any more that the vault's ".quimbelignore" keeps here by now. */
  takeIgnoreRules?(): Promise<void>;
  readonly hasInkConflict?: (path: string) => boolean;
  readonly inkConflictsKnown?: boolean;
  onInkConflictChange?(listener: () => void): () => void;
}

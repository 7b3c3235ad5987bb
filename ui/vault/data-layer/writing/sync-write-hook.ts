import type { SourceLocalWriteRecord, SourceLocalWriteRequest } from "../../startup/source-write-runtime";

/** A write that sync knows of. */
export interface LocalWriteRecord {
  readonly path: string;
}

export interface SyncCommitOptions {
  readonly markExpectedWrite?: boolean;
  /** The server need not hear of the change at once. */
  readonly deferDelivery?: boolean;
}

/**
 * Tells sync of the application's own writes, so that it delivers them and never takes them for somebody else's.
 * Everything works without one, as it does without an account.
 */
export interface SyncWriteHook {
  beginLocalWrite(path: string, bytes?: Uint8Array | null): Promise<LocalWriteRecord>;
  commitLocalWrite(record: LocalWriteRecord, options?: SyncCommitOptions): Promise<void>;
  abortLocalWrite(record: LocalWriteRecord): Promise<void>;
  /** Runs a whole write while no other touches the path. Settings documents need it. */
  runLocalWrite?(path: string, request: SourceLocalWriteRequest): Promise<SourceLocalWriteRecord>;
  getInkWriteOwner?(): unknown;
  readonly hasInkConflict?: (path: string) => boolean;
  readonly inkConflictsKnown?: boolean;
  onInkConflictChange?(listener: () => void): () => void;
}

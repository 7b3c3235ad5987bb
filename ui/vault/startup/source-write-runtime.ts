import type { VaultWriterAuthority } from "../../../shared/fs/writer-authority-types";

/** A write of one file of the vault, run while no other write touches that path. */
export interface SourceLocalWriteRequest {
  /** The new bytes, null to delete the file, undefined when there is nothing to write. */
  computeBytes(): Promise<Uint8Array | null | undefined>;
  /** Of the computed bytes, by whoever knows it: a large file takes long. */
  contentHash?(): string;
  writeToDisk(record: SourceLocalWriteRecord): Promise<void>;
  onCommitted?(record: SourceLocalWriteRecord): void | Promise<void>;
}

export interface SourceLocalWriteRecord {
  readonly id: string;
  readonly path: string;
  readonly bytes: Uint8Array | null;
  /** SHA-256 in lower-case hexadecimal, null without bytes. */
  readonly contentHash: string | null;
  readonly source: "local";
  readonly expiresAt: number;
  /** There was nothing to write. */
  readonly ignored: boolean;
}

export type SourceBatchWrite = (path: string, request: SourceLocalWriteRequest) => Promise<SourceLocalWriteRecord>;

/** Writes files of the vault in step with everything that syncs it. */
export interface SourceLocalWriter {
  readonly authority: VaultWriterAuthority;
  /** The coordinator of the runtime, as sync knows it. */
  readonly sourceScope: object;
  runLocalWrite(path: string, request: SourceLocalWriteRequest): Promise<SourceLocalWriteRecord>;
  /** Several writes as one; without paths the batch runs alone. */
  runSourceBatch<T>(paths: readonly string[] | null, body: (write: SourceBatchWrite) => Promise<T>): Promise<T>;
}

/**
 * The one writer of an open vault. Sync builds it, over storages that can grant exclusive writing, and reads
 * its own coordinator back from it.
 */
export interface SourceWriteRuntime {
  readonly authority: VaultWriterAuthority;
  readonly coordinator: object;
  readonly localWriter: SourceLocalWriter;
  close(): Promise<void>;
}

import type { RecoveryAuthority } from "./types";

export type AtomicWritePhase = "temp-writing" | "temp-written" | "renaming" | "published" | "failed";

/** How far the write of one temporary file has come; stored, so that a crash can be repaired. */
export interface AtomicWriteJournalEntry {
  readonly path: string;
  readonly tempPath: string;
  readonly phase: AtomicWritePhase;
  readonly updatedAt: number;
  /** Of a prepared write: what a recovery does with its temporary file. */
  readonly recoveryIntent?: "discard" | "publish";
  readonly expectedSha256?: string;
  readonly expectedByteLength?: number;
  readonly recoveryAuthority?: RecoveryAuthority;
}

export interface AtomicWriteJournal {
  /** Stores the entry in place of an earlier one of the same temporary file. */
  record(entry: AtomicWriteJournalEntry): Promise<void>;
  clear(tempPath: string): Promise<void>;
}

/** Content that lies staged beside its target until it is committed. */
export interface PreparedAtomicWrite<T> {
  readonly path: string;
  readonly tempPath: string;
  /** Moves the content over the target and gives what the publishing step answered. */
  commit(): Promise<T>;
  abort(): Promise<void>;
  /** Clears the record that proves the write, once the caller has stored its own. */
  finalize(): Promise<void>;
}

export interface PrepareAtomicWriteOptions {
  readonly preparedTempPath?: string;
  readonly expectedSha256?: string;
  readonly expectedByteLength?: number;
  readonly recoveryAuthority?: RecoveryAuthority;
}

/** That a staged write has reached its target with the content its caller recorded. */
export interface AtomicWritePublishProof {
  readonly tempPath: string;
  readonly path: string;
  readonly expectedSha256: string;
  readonly byteLength: number;
  readonly recoveryAuthority: RecoveryAuthority;
}

export interface AtomicWriteRecovery {
  readonly recovered: number;
  readonly failed: number;
  readonly publishProofs: readonly AtomicWritePublishProof[];
}

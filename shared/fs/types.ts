import type { LastWords } from "./last-words";

/**
 * The one road to the files of a vault. Every path is relative to the vault's root, with "/" between its
 * components; the empty path names the root where an operation allows it. Times are milliseconds since
 * the epoch (with a fraction on some systems), sizes are bytes. Bytes given to a write stay unchanged until it has ended.
 *
 * The `name` of an error is part of the contract (see `errors.ts`): "NotFoundError" for a missing file or one
 * that exists only under another letter case or Unicode form, "AlreadyExistsError" from `writeNew`,
 * "AbortError" for a cancelled operation, "TypeError" for a malformed argument, "RangeError" for a size limit,
 * "PathIdentityError" for a write or rename that would hit such a lookalike entry.
 */
export interface IVaultFs {
  /**
   * The entries of a folder, without the folder itself; a folder's entry comes before its contents.
   * A missing folder fails. Symbolic links appear only on request and are never entered.
   */
  list(folder: string, options?: VaultListOptions): AsyncIterable<VaultFsEntry>;
  /** The whole file. */
  read(path: string): Promise<VaultBytes>;
  /** The whole file if it holds at most `maxBytes`; a larger one fails before any byte is read. */
  readBounded(path: string, maxBytes: number, signal?: AbortSignal): Promise<VaultBytes>;
  /** Creates a file where nothing is yet, whole or not at all, with missing parents. */
  writeNew(path: string, bytes: Uint8Array, options?: VaultNewFileOptions): Promise<void>;
  /** Creates or replaces a file, with missing parents; readers see the old bytes or the new, never a mixture. */
  write(path: string, bytes: Uint8Array, options?: VaultWriteOptions): Promise<void>;
  /**
   * Writes a file in place, with missing parents, and flushes it to stable storage. Only an adapter's own
   * `write` and the atomic writes use it.
   */
  rawWrite?(path: string, bytes: Uint8Array): Promise<void>;
  /** Removes a file; a missing one is fine. */
  delete(path: string, condition?: VaultCondition): Promise<void>;
  /** Creates a folder with missing parents; an existing one and the root are fine. */
  mkdir(path: string): Promise<void>;
  /** Removes a folder; a missing one is fine, the root is refused, and so is a filled one unless `recursive`. */
  deleteDir(path: string, options?: VaultDeleteDirOptions): Promise<void>;
  /** Moves a file, creates missing parents and replaces a file at the new path. Durable once it returns. */
  rename(from: string, to: string, options?: VaultMoveOptions): Promise<void>;
  /** Moves a folder with all it holds. */
  renameDir(from: string, to: string): Promise<void>;
  /** What is at the path, or null. A symbolic link is reported as such, never followed. */
  stat(path: string): Promise<VaultFsStat | null>;
  /** Every file and folder below `root` (by default the whole vault), without symbolic links. */
  walk(root?: string): AsyncIterable<VaultFsEntry>;
  /** `stat` of many paths; the map holds only those that exist. */
  statMany(paths: readonly string[]): Promise<Map<string, VaultFsStat>>;
  /** Whether `renameDir` can move a folder: this one, or else any. `moveFolderByFiles` moves the others. */
  supportsNativeDirectoryMove(from?: string, to?: string): boolean;
  /** Whether this storage can hold a path at all. Missing means yes. */
  canRepresentPath?(path: string): boolean;
  /** Tries to become the vault's single writer; null when another one holds it. */
  acquireWriterGrant?(): Promise<VaultWriterGrant | null>;

  // What only some storages offer. Callers look before they use it.

  /** Files that are in no list, since others have the same names in another Unicode form. */
  readonly doubledNames?: ReadonlySet<string>;
  /** Takes the protection off a file that refuses to be written, which only its owner may ask for. */
  allowWriting?(path: string): Promise<void>;
  /** Has a note's newest text written should this window end before it saves that itself. Null takes it back. */
  keepLastWords?(path: string, words: LastWords | null): Promise<void>;

  /** The storage's own atomic replace. */
  writeAtomicDirect?(path: string, bytes: Uint8Array): Promise<void>;
  /** An atomic write that fails unless what was stored has the expected SHA-256 (hexadecimal). */
  writeVerified?(
    path: string,
    bytes: Uint8Array,
    expectedSha256: string,
    condition?: VaultCondition,
  ): Promise<VerifiedWriteResult>;
  copyVerified?(from: string, to: string, expectedSha256: string): Promise<VerifiedWriteResult>;
  /** Hash, size and time of a stored file, without its bytes. */
  hashFile?(path: string): Promise<VerifiedWriteResult>;
  /** One shallow listing for each folder, in the order given. */
  listMany?(folders: readonly string[]): Promise<VaultFsEntry[][]>;
  /**
   * Reads up to `MAX_READ_MANY_PATHS` small files in far less time than one by one, and answers in their order. Null
   * says nothing of a file but that it has to be read alone: `read` then gives it, or tells why not.
   */
  readMany?(paths: readonly string[]): Promise<(FileReading | null)[]>;
  /**
   * The same, but gives what the interface's index makes of each file in place of its content, which never gets here
   * then. Null when the storage can't do that for these files.
   */
  summarizeMany?(paths: readonly string[]): Promise<readonly unknown[] | null>;
  /** Exactly one observation for each path, or null when the storage can't answer this batch. */
  statManyExact?(paths: readonly string[]): Promise<Map<string, ExactStatObservation> | null>;
  /** Asks the storage now. */
  probeStorageAvailability?(): Promise<StorageAvailability>;
  /** The last known answer. */
  storageAvailability?(): StorageAvailability;
  /** Hears every change of `kind`; the answer removes the listener. */
  onStorageAvailabilityChange?(listener: (availability: StorageAvailability) => void): () => void;
  initializeStorageHealth?(): Promise<StorageAvailability>;
  /** Stages several verified writes; null when the caller should write them one by one. */
  prepareVerifiedWriteSession?(items: readonly VerifiedWriteItem[]): Promise<VerifiedWriteSession | null>;
  /** The same storage, with its work done at background priority. */
  createBackgroundIoScope?(): IVaultFs;
  /** The adapter itself refuses paths that leave the vault or differ in identity. */
  readonly enforcesVaultJail?: boolean;
  /** The adapter's writes are atomic and verified. */
  readonly writesAreAtomicAndVerified?: boolean;
}

/** Bytes in memory of their own, as every read gives them. */
export type VaultBytes = Uint8Array<ArrayBuffer>;

export const MAX_READ_MANY_PATHS = 256;
/** Larger files are read alone, so that what is read in one go never takes much memory. */
export const MAX_READ_MANY_FILE_BYTES = 256 * 1024;
/** What is made of a file is much smaller, and a long one would hold up the window. */
export const MAX_SUMMARIZED_FILE_BYTES = 32 * 1024 * 1024;

/** A file that was read together with others. */
export interface FileReading {
  /** May share its memory with theirs: copy what you keep or hand on. */
  readonly bytes: VaultBytes;
  /** Hexadecimal, where the storage has worked it out. */
  readonly sha256?: string;
}

export interface VaultMoveOptions {
  /** Fails with an "AlreadyExistsError" where a file is at the new path, looked for at the last moment. */
  readonly isNew?: boolean;
}

export interface VaultCondition {
  /**
   * What the caller read in the file. The storage looks once more at the last moment, and fails with a
   * "FileChangedError" rather than replace or remove anything else. Times play no part: some disks keep them too
   * coarsely to tell two writes apart, and some tell another one at each look.
   */
  readonly replaces?: { readonly size: number; readonly sha256: string };
}

export interface VaultWriteOptions extends VaultCondition {
  /** The storage may take the memory behind the bytes away from the caller: copying many megabytes holds up the window. */
  readonly handOver?: boolean;
  /** Told what the file is now, by a storage that knows: it spares the caller a look. */
  readonly onWritten?: (stat: VaultFsStat) => void;
}

export type VaultNewFileOptions = Omit<VaultWriteOptions, keyof VaultCondition>;

export interface VaultListOptions {
  readonly recursive?: boolean;
  readonly includeSymbolicLinks?: boolean;
}

export interface VaultDeleteDirOptions {
  readonly recursive?: boolean;
}

export interface VaultFsStat {
  readonly kind: "file" | "dir";
  /** 0 for a folder. */
  readonly size: number;
  /** 0 for a folder. */
  readonly modifiedAt: number;
  /**
   * When anything about a file changed last, be it its name. No program can put this time back, as some do with the other
   * one. Missing where the storage doesn't tell.
   */
  readonly changedAt?: number;
  /**
   * The storage's own number for a file, which goes with it to another name, while a copy has another one. Once the file is
   * no more, the next one may get it. Missing where the storage has none.
   */
  readonly inode?: number;
  /** When it was made, which goes with it to another name. Lists don't tell, nor does every storage. */
  readonly createdAt?: number;
  /** Set on a symbolic link only; its `kind` is "file", and size and time are its own. */
  readonly symbolicLink?: true;
}

/** A listed entry; `path` starts at the vault's root, not at the listed folder. */
export interface VaultFsEntry extends VaultFsStat {
  readonly path: string;
  /**
   * Its name isn't text, as one that an old system wrote in another encoding, or is that of another entry in a second
   * Unicode form, so that no path leads to it: the one here only shows what can be made out. Whoever hands listings on
   * leaves it out.
   */
  readonly unreachable?: true;
}

/** The right to be a vault's only writer, held until released. Releasing twice is releasing once. */
export interface VaultWriterGrant {
  release(): Promise<void>;
  /** The same, for who goes on with the storage and may ask for the grant again. */
  letGo?(): Promise<void>;
}

export interface VerifiedWriteResult {
  readonly size: number;
  readonly modifiedAt: number;
  /** 64 lower-case hexadecimal digits. */
  readonly sha256: string;
}

export type ExactStatObservation =
  | { readonly kind: "entry"; readonly stat: VaultFsStat }
  | { readonly kind: "absent" }
  /** Something is there, but under another letter case or Unicode form. */
  | { readonly kind: "identity-mismatch" };

export type StorageAvailability =
  | { readonly kind: "available" }
  | {
      readonly kind: "temporarily-unavailable" | "permission-lost" | "recovery-required";
      /** When the storage stopped being available. */
      readonly since: number;
    };

/** Under which names a caller has recorded a staged write, so that a crash recovery may publish it. */
export interface RecoveryAuthority {
  readonly version: 1;
  readonly itemReceiptId: string;
  readonly sourceEntryId: string;
}

export interface VerifiedWriteItem {
  readonly path: string;
  readonly expectedSha256: string;
  readonly byteLength: number;
  readonly recoveryAuthority?: RecoveryAuthority;
}

export interface VerifiedWriteSession {
  stage(path: string, bytes: Uint8Array): Promise<StagedVerifiedWrite>;
  /** Gives up every staged write that wasn't committed. */
  close(): Promise<void>;
}

export interface StagedVerifiedWrite {
  readonly path: string;
  readonly expectedSha256: string;
  commit(): Promise<VerifiedWriteResult>;
  abort(): Promise<void>;
  finalize(): Promise<void>;
}

export type VaultWatchEvent =
  | { readonly type: "created" | "modified" | "deleted"; readonly path: string }
  | { readonly type: "renamed"; readonly from: string; readonly to: string };

/** Tells what changes in a vault's files, whoever changed them. */
export interface IVaultWatcher {
  /** Watches a folder (the empty path for the whole vault); the answer ends the subscription. */
  subscribe(root: string, listener: (event: VaultWatchEvent) => void): () => void;
  /** Ends every subscription and waits until all is cleared away. */
  dispose?(): Promise<void>;
}

import type { PackedWords } from "../fs/last-words";
import type {
  VaultBytes,
  VaultCondition,
  VaultDeleteDirOptions,
  VaultFsEntry,
  VaultFsStat,
  VaultListOptions,
  VaultMoveOptions,
  VaultWatchEvent,
  VaultWriteOptions,
} from "../fs/types";
import type { PackedReadings } from "./packed-readings";

/** A vault as the window knows it. Its folder's path stays in the host. */
export interface VaultSelection {
  /** Names the vault in every call; a folder that moves gets a new one. */
  readonly identity: string;
  readonly displayName: string;
}

export interface RecentVault extends VaultSelection {
  /** Milliseconds since the epoch. */
  readonly lastOpened: number;
  readonly folderName: string;
}

/** `message` may say what went wrong when the status isn't "opened". */
export interface OpenReply {
  readonly status: "opened" | "failed";
  readonly message?: string;
}

/** What the host pushes for one watch subscription, in the order in which it happened. */
export interface VaultWatchBatch {
  readonly identity: string;
  readonly subscriptionId: number;
  readonly events: readonly VaultWatchEvent[];
}

/**
 * The file operations on the open vault. `identity` names it, followed by `#writer:<grant id>` once the
 * caller holds a writer grant; the host then refuses the call when the grant is gone.
 */
export interface VaultFileBridge {
  /** The grant's id; `null` while another writer holds the vault. */
  acquireWriterGrant(identity: string): Promise<string | null>;
  releaseWriterGrant(identity: string, grantId: string): Promise<void>;
  list(identity: string, folder: string, options?: VaultListOptions): Promise<VaultFsEntry[]>;
  read(identity: string, path: string): Promise<VaultBytes>;
  readBounded(identity: string, path: string, maxBytes: number): Promise<VaultBytes>;
  /** Reads many small files, which costs little more than reading one. Answers in the order of the paths. */
  readMany(identity: string, paths: readonly string[]): Promise<PackedReadings>;
  /** What the index makes of many notes, as the JSON text of a list; `null` when they have to be read instead. */
  summarizeMany(identity: string, paths: readonly string[]): Promise<VaultBytes | null>;
  /** Gives what the file is now, if that is known. So does `write`. */
  writeNew(
    identity: string,
    path: string,
    bytes: Uint8Array,
    options?: Pick<VaultWriteOptions, "handOver">,
  ): Promise<VaultFsStat | null>;
  write(identity: string, path: string, bytes: Uint8Array, options?: VaultWriteOptions): Promise<VaultFsStat | null>;
  allowWriting(identity: string, path: string): Promise<void>;
  keepLastWords(identity: string, path: string, words: PackedWords | null): Promise<void>;
  delete(identity: string, path: string, condition?: VaultCondition): Promise<void>;
  mkdir(identity: string, path: string): Promise<void>;
  deleteDir(identity: string, path: string, options?: VaultDeleteDirOptions): Promise<void>;
  supportsNativeDirectoryMove(identity: string): Promise<boolean>;
  rename(identity: string, from: string, to: string, options?: VaultMoveOptions): Promise<void>;
  renameDir(identity: string, from: string, to: string): Promise<void>;
  /** `null` when nothing is there. */
  stat(identity: string, path: string): Promise<VaultFsStat | null>;
  walk(identity: string, root: string): Promise<VaultFsEntry[]>;
  /** Pairs of the paths that exist. */
  statMany(identity: string, paths: readonly string[]): Promise<[path: string, stat: VaultFsStat][]>;
  /** Answers the subscription's id, always before its first batch. */
  subscribe(identity: string, root: string): Promise<number>;
  unsubscribe(identity: string, subscriptionId: number): Promise<void>;
  /** Hears the batches of every subscription; the answer removes the listener. */
  onWatchBatch(listener: (batch: VaultWatchBatch) => void): () => void;
}

/** Which folder is the vault, and the file operations on it. */
export interface VaultBridge extends VaultFileBridge {
  /** `null` when no vault is open. */
  status(): Promise<VaultSelection | null>;
  /** Lets the user choose the vault's folder; `null` when the dialog was dismissed. */
  select(): Promise<VaultSelection | null>;
  /** Prepares the folder of a shared workspace, named by two segments; `null` when the dialog was dismissed. */
  pickSetupFolder(segments: readonly string[]): Promise<VaultSelection | null>;
  /** The next set-up folder asks again where shared files go. */
  forgetShareFolder(): Promise<void>;
  /** Makes the prepared folder the open vault. */
  activateSetupFolder(identity: string): Promise<VaultSelection>;
  cancelSetupFolder(): Promise<void>;
  listRecent(): Promise<readonly RecentVault[]>;
  activateRecent(identity: string): Promise<VaultSelection>;
  /** Whether its folder can be opened where it was. */
  hasRecent(identity: string): Promise<boolean>;
  forgetRecent(identity: string): Promise<void>;
  /** Labels a recent vault; its folder keeps its name. An empty name removes the label. */
  renameRecent(identity: string, name: string): Promise<void>;
  revealRecent(identity: string): Promise<OpenReply>;
  /** Puts the path of a recent vault's folder on the clipboard. The interface never gets it. */
  copyRecentPath(identity: string): Promise<void>;
}

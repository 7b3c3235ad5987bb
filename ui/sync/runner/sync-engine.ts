import type { FileSyncSubscribe, VaultClientFrame, VaultServerFrame } from "../../../shared/account/vault-frames";
import type { SyncedBefore } from "../../records/sync/apply";
import type { AskForDeletions, AskForLeftovers } from "../../records/sync/deletions";
import type { SyncEndpoint } from "../../records/sync/endpoint";
import type { FileMark } from "../../records/sync/manifest";
import type { HandwritingMerger } from "../../records/sync/merge-outcome";
import type { FileTraits, ShareRouteTable } from "../../records/sync/share-routes";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { SyncedVault } from "../../records/sync/synced-vault";
import type { PathMove } from "../../records/workspace/navigation-paths";
import type { EngineProgress } from "../engine/progress";
import type { SyncReview } from "./sync-runner";

/** What a runner gives the engine of one vault. */
export interface SyncEngineOptions {
  readonly vaultId: string;
  readonly deviceId: string;
  readonly vaultKey: Uint8Array;
  readonly vault: SyncedVault;
  readonly state: SyncStateStore;
  readonly handwriting: HandwritingMerger;
  readonly transfer: {
    upload(address: string, bytes: Uint8Array | Blob): Promise<void>;
    download(address: string): Promise<Uint8Array | Blob>;
  };
  /** Resolves once the line has taken the message. */
  send(message: VaultClientFrame | Uint8Array): Promise<void>;
  readonly askForDeletions: AskForDeletions;
  readonly askForLeftovers: AskForLeftovers;
  /** Which files a shared folder carries instead. */
  readonly routes: ShareRouteTable;
  /** Called once all is here that the server had when somebody connected the folder, before anything leaves. */
  onFirstMeeting(): Promise<void>;
  /** Called whenever there may be more or less to do than before. */
  onProgress(): void;
  onError(error: unknown): void;
  now(): number;
}

/** The engine as a runner drives it. */
export interface SyncEngine extends SyncEndpoint, SyncReview, SyncedBefore {
  /** What goes first over a new line, but for what the account adds to it. */
  buildSubscribe(credential: string): Promise<readonly FileSyncSubscribe[]>;
  /** Whatever has changed is at rest: nobody needs to wait for more. */
  hurry(): void;
  takeIgnoreRules(): Promise<void>;
  readPart(part: number): Promise<void>;
  /** Other files are to travel than before. These folders and files may have to leave. */
  reconsider(places: readonly string[]): void;
  /** Shares have more files than before, or this one: what they have may go from here. */
  letGo(file?: string): void;
  /** Whether the note lies in this vault, or a file with this content. */
  hasLike(file: FileTraits): boolean;
  /** Files have gone along with a shared folder that another device has moved. Never waits. */
  followFolder(moves: readonly PathMove[]): void;
  /** How many files still have to go from here to shared folders. */
  readonly leaving: number;
  markAt(path: string): FileMark | undefined;
  keepSecret(path: string, contentHash?: string): Promise<void>;
  /** Seals what earlier versions of the application kept readable of files, outside the vault. Never fails. */
  sealKept(): Promise<void>;
  /** Whether the folder may have been an older copy of the vault when this began, as after a restored backup. */
  readonly mayBeOlderCopy: boolean;
  setConnected(isConnected: boolean): void;
  /** Resolves once the vault has everything that the server had when the line came up. Uploads may still be under way. */
  caughtUp(): Promise<void>;
  handleServerMessage(frame: VaultServerFrame): void;
  progress(): EngineProgress;
  /** Tries a change of another device again that couldn't be used here. */
  retryQuarantinedRevision(path: string): Promise<void>;
  /** Says no more of it. */
  dismissQuarantinedRevision(path: string): Promise<void>;
  /** Tries again to send what the server didn't take. */
  retryUploads(): Promise<void>;
}

export type CreateSyncEngine = (options: SyncEngineOptions) => SyncEngine;

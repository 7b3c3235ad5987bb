import type { ShareClientFrame, ShareServerFrame, ShareSyncSubscribe } from "../../shared/account/share-frames";
import type { FileSyncSubscribe, VaultClientFrame, VaultServerFrame } from "../../shared/account/vault-frames";
import type { ConflictResolutionRequest, ConflictResolutionResult } from "../../ui/records/sync/conflict-resolution";
import type { ConflictReview } from "../../ui/records/sync/conflict-review";
import type { ShareRefusal } from "../../ui/records/sync/share-refusals";
import type { SyncStateStore } from "../../ui/records/sync/state-store";
import type { SyncConflictSummary } from "../../ui/records/sync/sync-status";
import type { SyncedVault } from "../../ui/records/sync/synced-vault";
import type { EngineOptions } from "../../ui/sync/engine/internals";
import type { EngineProgress } from "../../ui/sync/engine/progress";
import type { KnownFile, SharingOperations } from "../../ui/vault/data-layer/operations/sharing";

/** What a device gives its engine. */
export interface EnginePorts {
  readonly vaultId: string;
  readonly deviceId: string;
  readonly vaultKey: Uint8Array;
  readonly vault: SyncedVault;
  readonly state: SyncStateStore;
  readonly transfer: {
    upload(address: string, bytes: Uint8Array): Promise<void>;
    download(address: string): Promise<Uint8Array>;
  };
  send(message: object | Uint8Array): Promise<void>;
  /** Begins the line anew, if there is one. */
  reconnect(): void;
  now(): number;
  setTimer(work: () => void, ms: number): unknown;
  clearTimer(timer: unknown): void;
  randomBytes(count: number): Uint8Array;
  /** Whether only what changed of a note leaves. */
  sendsUpdates(): boolean;
  /** Why a file may not go to the others in these folders. */
  refusalOf(
    path: string,
    bytes: Uint8Array,
    folders: readonly string[],
    known: KnownFile,
  ): Promise<ShareRefusal | null>;
  filesShownIn: SharingOperations["filesShownIn"];
  isSecretFile: SharingOperations["isSecretFile"];
  /** Told of what must not happen. */
  onError(error: unknown): void;
  readonly onTaken?: NonNullable<EngineOptions["onTaken"]>;
}

/** What the model asks of an engine. */
export interface ModelEngine {
  look(paths: readonly string[]): void;
  /** What goes first over a new line, but for what only the account knows. */
  buildSubscribe(vaultKey: string): Promise<readonly SubscribeFrame[]>;
  /** Files that wait for somebody to choose a version. */
  conflicts(): readonly SyncConflictSummary[];
  /** How far it is, as the person is told. */
  progress?(): EngineProgress;
  /** What somebody sees who chooses. */
  inspectConflict(path: string, conflictId: string): Promise<ConflictReview>;
  resolveConflict(request: ConflictResolutionRequest): Promise<ConflictResolutionResult>;
  /** Where others see a part of the vault: a file that is about to be written is this person's alone. */
  keepSecret?(path: string, contentHash: string): Promise<void>;
  /** The person shares the vault from now on. */
  beginSharing?(): void;
  /** Whether the vault has the folder again that the person shares no longer. */
  readonly hasGivenBack?: boolean;
  /** Nothing is left to do of a share that they have stopped. */
  endSharing?(): void;
  /** Whether nothing that is changed here may ever leave, as the person was told last. */
  readonly isReader?: boolean;
  setConnected(isConnected: boolean): void;
  handleServerMessage(frame: ServerFrame): void | Promise<void>;
}

export type CreateEngine = (ports: EnginePorts) => ModelEngine;

/** The server as devices know it. */
export interface ModelServer {
  /** Revisions and moves that it took. */
  readonly taken: number;
  readonly credential: string;
  readonly vaultId: string;
  ownerOf(device: string): string;
  /** Somebody has another device, and joins the shared folder if they weren't in it. */
  welcome?(device: string, person: string): void;
  /** Lets somebody write in a shared folder, or only read. */
  setReader?(device: string, isReader: boolean): void;
  /** Whether there is room for more than moves and deletions. */
  setFull(isFull: boolean): void;
  backUp(): void;
  /** Replaces all that it has by the last backup, as its manual says. False if there is none. Its lines end before. */
  setBack(): Promise<boolean>;
  /** Gives out an old revision as a new one, and believes that itself. Says which. */
  repeat(random: () => number): string;
  takeBlob(address: string, bytes: Uint8Array): Promise<void>;
  giveBlob(address: string): Promise<Uint8Array>;
  /** The first frame of a line opens it. */
  open(frame: SubscribeFrame, take: (frame: ServerFrame) => void, close: (reason: string) => void): LineEnd;
}

export type SubscribeFrame = FileSyncSubscribe | ShareSyncSubscribe;
export type ClientFrame = VaultClientFrame | ShareClientFrame;
export type ServerFrame = VaultServerFrame | ShareServerFrame;

export interface LineEnd {
  receive(frame: ClientFrame): void;
  leave(): void;
}

/** What is tried: an engine, and what it talks to. */
export interface ModelSync {
  createServer(): ModelServer;
  readonly createEngine: CreateEngine;
  /** A note that one device moves and another changes is to end in one place. */
  readonly movesMeetChanges?: true;
  /** Notes get an id before they leave. The model's don't, and one that is made private can't be told from others then. */
  readonly knowsNotesByIds?: boolean;
  /** Somebody shares their vault some day, or its folder F. */
  readonly sharesVault?: boolean;
  /** And no longer from the second rest on. */
  readonly stopsSharing?: boolean;
  /** Whose devices join later, by their names. */
  readonly newcomers?: Readonly<Record<string, string>>;
  /** Whether a file of this name goes to the others. */
  travels?(path: string): boolean;
  /** What lies on each device from the start, and never travels. */
  readonly files?: Readonly<Record<string, string>>;
}

import type { SyncedBefore } from "../../records/sync/apply";
import type { AskForDeletions, AskForLeftovers } from "../../records/sync/deletions";
import type { SyncEndpoint } from "../../records/sync/endpoint";
import type { FileMark } from "../../records/sync/manifest";
import type { HandwritingMerger } from "../../records/sync/merge-outcome";
import type { FileTraits, ShareRouteTable } from "../../records/sync/share-routes";
import type { SharedTrash } from "../../records/sync/shared-trash";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { ShareHealth } from "../../records/sync/sync-status";
import type { SyncedVault } from "../../records/sync/synced-vault";
import type { PathMove } from "../../records/workspace/navigation-paths";
import type { FileMarks, MeantFiles, SharePresenceProvider } from "../../vault/data-layer/operations/sharing";
import type { EngineProgress } from "../engine/progress";
import type { LineState, ServerLine } from "./server-line";
import type { SyncReview } from "./sync-runner";

/** What keeps the files of a folder equal, as a runner drives it. Paths are those of the folder. */
export interface RunningEngine extends SyncEndpoint, SyncReview {
  /** Whatever has changed is at rest: nobody needs to wait for more. */
  hurry(): void;
  /** Resolves once nothing leaves any more that the person keeps on this device by now. */
  takeIgnoreRules(): Promise<void>;
  /** Looks into one of `CONTENT_PARTS` parts of all files, also where nothing shows that they have changed. */
  readPart(part: number): Promise<void>;
  progress(): EngineProgress;
  /** Tries a change of another device again that couldn't be used here. */
  retryQuarantinedRevision(path: string): Promise<void>;
  /** Says no more of it. */
  dismissQuarantinedRevision(path: string): Promise<void>;
  /** Tries again to send what the server didn't take. */
  retryUploads(): Promise<void>;
  /** Who may see the file at a path, as far as that is known; undefined for notes and what belongs to them. */
  markAt(path: string): FileMark | undefined;
  /** What lies at a path, or is about to be written there with this content, is its owner's alone from now on. */
  keepSecret(path: string, contentHash?: string): Promise<void>;
}

/** Sync at work: there is one only while this window has the folder to itself. */
export interface RunningSync {
  readonly engine: RunningEngine;
  readonly line: Pick<ServerLine, "state" | "suspend" | "resume" | "close">;
  /** How many changes the server still keeps back. */
  remaining(): number;
  /** Who else is there; missing for files that nobody else has. */
  readonly presence?: FilePresence;
  /** What was deleted from folders that others have, too. */
  readonly trash?: SharedTrash;
  /** Which files are their owner's alone. */
  readonly marks: FileMarks;
}

export interface FilePresence extends SharePresenceProvider {
  /** Somebody writes in a file here. */
  showWriting(path: string): void;
}

/** What a folder gives to whatever keeps it equal. */
export interface SourcePorts {
  readonly localStateId: string;
  /** Of this very folder, whatever scope is asked for. `apart` gives those that keep their scopes. */
  readonly records: SyncStateStore & { apart(): SyncStateStore };
  readonly vault: SyncedVault;
  readonly handwriting: HandwritingMerger;
  readonly askForDeletions: AskForDeletions;
  readonly askForLeftovers: AskForLeftovers;
  /** A file of a folder that others have, too, isn't for them. It lies in another one from now on. */
  onTakenOut(path: string, folder: string): void;
  /** Called whenever there may be more or less to do than before. */
  onProgress(): void;
  onLine(state: LineState): void;
}

/** The other end of a folder's sync, whose key is on this device. */
export interface SyncSource {
  open(ports: SourcePorts): Promise<RunningSync>;
  /** Forgets the key. */
  close(): void;
}

export type OwnedSharesPorts = Pick<
  SourcePorts,
  "localStateId" | "vault" | "handwriting" | "askForDeletions" | "askForLeftovers" | "onProgress" | "onTakenOut"
> & {
  /** For records of any scope. */
  readonly records: SyncStateStore;
  /** Seals what they hold of files' contents. */
  readonly baseKey: Uint8Array;
  /** Told of what is shared, and of what each share has. */
  readonly routes: ShareRouteTable;
  /** The vault, which had all of it before. */
  readonly before: SyncedBefore;
  /** Whether the vault may have been an older copy when its sync began. */
  isOlderCopy(): boolean;
  /** Whether a file that was taken out of a shared folder is still in the vault. */
  livesElsewhere(file: FileTraits): boolean;
  /** A share has everything that it can have for now. */
  onSettled(): void;
  /** Files have gone along with a shared folder that another device has moved. Never waits. */
  followFolder?(moves: readonly PathMove[]): void;
  /** Has the vault send at once what has changed there, instead of waiting until it is at rest. */
  hurryVault(): void;
  /** Resolves once the vault has done all it can for now, with whether the server has whatever it carries. */
  vaultSettled(): Promise<boolean>;
};

/** Folders of the vault that others have, too. */
export interface RunningShares {
  readonly presence?: FilePresence;
  /** What was deleted from them. */
  readonly trash: SharedTrash;
  /** How sync goes with each of them, by the ids of their shares. */
  health(): Readonly<Record<string, ShareHealth>>;
  engines(): readonly (RunningEngine & MeantFiles)[];
  /** Opens what is shared now. */
  refresh(): void;
  /** Nothing of the shared folders is left with the vault. */
  finishMoves(): void;
  suspend(): void;
  resume(): void;
  stop(): Promise<void>;
}

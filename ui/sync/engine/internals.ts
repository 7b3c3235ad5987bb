import type { FileRevision } from "../../../shared/account/vault-frames";
import type { RemoteApplyContext, SyncedBefore } from "../../records/sync/apply";
import type { AskForDeletions, AskForLeftovers } from "../../records/sync/deletions";
import type { IgnoreRules } from "../../records/sync/ignore-rules";
import type { HandwritingMerger } from "../../records/sync/merge-outcome";
import type { PassedClashStore } from "../../records/sync/passed-clashes";
import type { ShareRefusal } from "../../records/sync/share-refusals";
import type { FileTraits } from "../../records/sync/share-routes";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { SyncedVault } from "../../records/sync/synced-vault";
import type { NoteText } from "../../vault/data-layer/operations/sharing";
import type { PrivatePlaces, RecentKeys } from "../apply/private-places";
import type { FileOutbox } from "../safety/file-outbox";
import type { FileState, News } from "../safety/file-state";
import type { StoredManifest } from "../safety/manifest-store";
import type { UnfinishedReports } from "../safety/unfinished-reports";
import type { DeletionQuestion } from "./deletion-question";
import type { Departed } from "./departed";
import type { Downloads } from "./downloads";
import type { ExcludedByName } from "./excluded-by-name";
import type { FirstMeeting } from "./first-meeting";
import type { ForNobody } from "./for-nobody";
import type { Handovers } from "./handovers";
import type { IncomingQueue } from "./incoming-queue";
import type { LongFiles } from "./long-files";
import type { OlderCopy } from "./older-copy";
import type { SyncRemote } from "./remote";
import type { RenamedFolders } from "./renamed-folders";
import type { Resting } from "./resting";
import type { SetAside } from "./set-aside";
import type { ShareWaits } from "./share-waits";
import type { Worklist } from "./worklist";

/** What notes of a shared folder show. Paths are those of the folder. */
export interface ShownFiles {
  /**
   * The files that a note with this text shows and that are no notes: with true where they stand in it, and with false where
   * only links lead to them.
   */
  shownIn(notePath: string, text: Uint8Array): Promise<ReadonlyMap<string, boolean>>;
  /** The same folder under its share's last key, while all goes out under the next one. */
  readonly lastKey: {
    acceptedContent(file: string): Promise<Uint8Array | null>;
    reveal(path: string): Promise<void>;
  } | null;
  /** Whether a note names a private file only since others have. `changed` is what one says that was there before. */
  isOthersWish(path: string, changed?: NoteText): Promise<boolean>;
  /** Whether a note for others shows a file, whoever has it. Fails with an `UndecidedError` while nobody can tell. */
  isShownToOthers(path: string): Promise<boolean>;
  /** Has nobody find deleted files that all these texts name, and no note for others. */
  hideDeleted(texts: readonly Uint8Array[]): Promise<void>;
  /** Whether a new file is its owner's alone. Fails with an `UndecidedError` while nobody can tell. */
  isPrivate(path: string): Promise<boolean>;
}

export interface EngineOptions {
  /** Names what the engine remembers on this device. */
  readonly vaultId: string;
  readonly deviceId: string;
  readonly vault: SyncedVault;
  readonly state: SyncStateStore;
  /**
   * Seals what the state holds of files' contents, and has to open that for as long as the state lasts. Missing in the
   * folder of a member, where no note can be locked.
   */
  readonly baseKey?: Uint8Array;
  readonly handwriting: HandwritingMerger;
  /** Resolves once the line has taken the message. */
  send(message: Uint8Array): Promise<void>;
  /** Called whenever there may be more or less to do than before. */
  onProgress?(): void;
  readonly askForDeletions?: AskForDeletions;
  /** Missing where nobody can be asked: then such files are sent like all others. */
  readonly askForLeftovers?: AskForLeftovers;
  /** Whether the vault around a shared folder may be an older copy, as after a restored backup. */
  readonly isInOlderCopy?: boolean;
  /** Told of what must not happen. */
  onError(error: unknown): void;
  /** Told how a file stood here when news of it came, and how it stands now that they are taken in. */
  onTaken?(news: News, before: FileState, after: FileState): void;
  /** Told whenever another file has to stay here, or for another reason. */
  onWithheld?(path: string | null, reason: ShareRefusal): void;
  now(): number;
  readonly setTimer?: (work: () => void, ms: number) => unknown;
  readonly clearTimer?: (timer: unknown) => void;
  /** Where this device synced the same files before, if that was elsewhere. */
  readonly before?: SyncedBefore;
  readonly shownFiles?: ShownFiles;
  readonly isPersonal?: RemoteApplyContext["isPersonal"];
  readonly noteOf?: RemoteApplyContext["noteOf"];
  /** Whether the rest of the vault has such a file. */
  livesElsewhere?(file: FileTraits): boolean;
  /** Called once all is here that the server had when somebody connected the folder, before anything leaves. */
  onFirstMeeting?(): Promise<void>;
  /**
   * Puts a file where it goes to nobody. False if it isn't there as this device thought. Only folders that others share
   * need it.
   */
  putOutside?(path: string): Promise<boolean>;
  /** Whether people find it there. Where a whole vault is shared, there is only the trash. */
  hasPlaceOutside?(): boolean;
  /** Replaces the secure random source. */
  readonly randomBytes?: (count: number) => Uint8Array;
}

/** What the modules of the engine share. All that changes records runs one after the other. */
export interface EngineInternals extends RemoteApplyContext {
  readonly options: EngineOptions;
  readonly manifest: StoredManifest;
  readonly unfinishedReports: UnfinishedReports;
  readonly passedClashes: PassedClashStore;
  readonly privatePlaces: PrivatePlaces;
  /** What files held that were their owner's alone, and are gone. */
  readonly secretContents: RecentKeys;
  readonly ignoreRules: IgnoreRules;
  readonly outbox: FileOutbox;
  readonly worklist: Worklist;
  readonly incoming: IncomingQueue;
  readonly remote: SyncRemote;
  /** Of content that doesn't come with its revision. */
  readonly downloads: Downloads;
  /** Notes that take up what became of them elsewhere. */
  readonly joining: Set<string>;
  /** Files that weren't where they had been, with the time since when. They may turn up elsewhere. */
  readonly missing: Map<string, number>;
  /** Files that this device's storage doesn't give, with the time since when. */
  readonly unreadable: Map<string, number>;
  readonly longFiles: LongFiles;
  readonly deletions: DeletionQuestion;
  readonly olderCopy: OlderCopy;
  readonly forNobody: ForNobody;
  readonly firstMeeting: FirstMeeting;
  readonly setAside: SetAside;
  readonly excludedByName: ExcludedByName;
  /** Why files may not leave as they are, by their numbers. They are tried again now and then. */
  readonly withheld: Map<string, ShareRefusal>;
  /** Files and revisions with which this device's storage had trouble. */
  readonly resting: Resting;
  readonly shareWaits: ShareWaits;
  readonly handedOver: Handovers;
  /** Notes whose words may leave before all is here. */
  readonly written: Set<string>;
  readonly departed: Departed;
  /** Who waits for more news of a file, by its number. */
  readonly awaited: Map<string, () => void>;
  readonly renamedFolders: RenamedFolders;
  /** "live" once this device has everything that the server had. */
  line: "none" | "catching-up" | "live";
  /** Whether a file here belongs to what syncs. Its name may still keep it from travelling. */
  isSyncedHere(path: string): boolean;
  /** Whether a shared folder carries what lies at a path. */
  isShared(path: string): boolean;
  /** Looks into these files before anything else happens: they aren't as this device thought. */
  lookNow(paths: readonly string[]): void;
  /** Looks at them after this time. */
  lookLater(paths: readonly string[], ms: number): void;
  /** Nothing can be said of a file now, least of all that it is gone. Looks at it again in a moment. */
  couldNotRead(path: string, error: unknown): void;
  /** Asks the server again for what was passed over at this path, unless that has come since. */
  fetchLater(path: string, ms: number): void;
  /** Takes in a revision, in its turn or as the answer to something that was sent of `file`. */
  receive(revision: FileRevision, options?: { readonly isAnswer: boolean; readonly file?: string }): void;
  /** Sends what is ready. Nobody waits for it: that takes as long as the line does. */
  sendNow(): void;
  /** Does something for one file. If this device's storage fails, the file rests for a while, and the others go on. */
  guard<T>(file: string, work: () => Promise<T>): Promise<T | null>;
  setTimer(work: () => void, ms: number): unknown;
}

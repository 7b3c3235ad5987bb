import { bytesToHex } from "@noble/hashes/utils.js";
import type { FileRevision, FileSyncSubscribe, VaultServerFrame } from "../../../shared/account/vault-frames";
import { messageOf } from "../../../shared/error-message";
import { isErrorNamed } from "../../../shared/fs/errors";
import { isMarkdownPath } from "../../../shared/fs/paths";
import type { VaultFsStat } from "../../../shared/fs/types";
import { hashOf } from "../../../shared/json/digest";
import type {
  AgreedBefore,
  MovedFile,
  NewFile,
  NoteMovedOut,
  PresentEntry,
  SeenFile,
  SyncedBefore,
  Underway,
  WrittenNote,
} from "../../records/sync/apply";
import type { ConflictResolutionRequest, ConflictResolutionResult } from "../../records/sync/conflict-resolution";
import type { ConflictReview } from "../../records/sync/conflict-review";
import { STATE_KEYS } from "../../records/sync/constants";
import type { SyncEndpoint } from "../../records/sync/endpoint";
import { IGNORE_FILE, IgnoreRules } from "../../records/sync/ignore-rules";
import type { FileMark, FileSight, ManifestEntry, ServerHead } from "../../records/sync/manifest";
import type { FileOutboxEntry } from "../../records/sync/outbox";
import type { PassedClashStore } from "../../records/sync/passed-clashes";
import type { ShareRefusal } from "../../records/sync/share-refusals";
import type { FileTraits, LeftShare, SecretFile } from "../../records/sync/share-routes";
import type { TrashedFile } from "../../records/sync/shared-trash";
import type { StartPhase, StartProgress, SyncConflictSummary } from "../../records/sync/sync-status";
import type { PathMove } from "../../records/workspace/navigation-paths";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { noteBeside } from "../../vault/fs/classification";
import { UndecidedError } from "../../vault/fs/share-admission";
import { freeNumber } from "../apply/apply-by-file";
import { movedAside } from "../apply/arrival";
import { isFromHere } from "../apply/decide";
import {
  areOtherNotes,
  hasAllOf,
  hasNoteAt,
  isNoteAt,
  isVersionOf,
  noteIdIn,
  partLeftIn,
} from "../apply/note-identity";
import { hideHere, isHiddenNote, withoutMark } from "../apply/private-note";
import { PrivatePlaces, RecentKeys } from "../apply/private-places";
import { canBeMarked, isTakenBack } from "../apply/secrecy";
import { removeSections } from "../conflicts/report-file";
import { FileOutbox, type PutDelay, type PutForbidden } from "../safety/file-outbox";
import { fileState } from "../safety/file-state";
import { keptBytes } from "../safety/kept-bytes";
import {
  agreedAt,
  isDirty,
  isInPlace,
  isNewer,
  lastHashOf,
  mayBeOneFile,
  newManifestEntry,
} from "../safety/manifest-entry";
import { StoredManifest } from "../safety/manifest-store";
import { StoredPassedClashes } from "../safety/passed-clashes";
import { isAfter } from "../safety/payload";
import { QuietPaths } from "../safety/quiet-paths";
import { StoredRevisions } from "../safety/revision-store";
import { SuppressedPathStore } from "../safety/set-aside";
import { UnfinishedReports } from "../safety/unfinished-reports";
import { acceptedContent } from "./accepted-content";
import { findMovedHere } from "./between-shares";
import { bringBack } from "./bring-back";
import { DeletionQuestion } from "./deletion-question";
import { Departed } from "./departed";
import { isOutOfPlace, mayDelete } from "./dispatch";
import { Downloads } from "./downloads";
import { ExcludedByName } from "./excluded-by-name";
import {
  isBornSecret,
  isCopyOfSecret,
  isMarked,
  isWithheld,
  keepSecret,
  leaveName,
  makeWay,
  markOf,
  markSecret,
  reveal,
  revealFollowing,
  revealShown,
} from "./file-marks";
import { type FilesByNumber, filesByNumber, hasMadeWay } from "./files-across";
import { FirstMeeting } from "./first-meeting";
import { ForNobody } from "./for-nobody";
import { filesHandedOver, isCarriedByShare, missDeleted } from "./handover";
import { Handovers } from "./handovers";
import { IncomingQueue, type WaitingRevision } from "./incoming-queue";
import { inspectConflict } from "./inspect";
import type { EngineInternals, EngineOptions } from "./internals";
import { hasLeftShare } from "./left-share";
import { LongFiles } from "./long-files";
import { EngineLoop } from "./loop";
import { fileMeantBy, namesInNotes } from "./meant-files";
import { isWhereItWas, joinMoved } from "./moved-out";
import { namesakesOf, textMovedFrom, textsWithNumberOf } from "./moved-text";
import {
  hasGoneToShare,
  hasUnreadFiles,
  isAsSeen,
  isBelow,
  isCopyOfPrivate,
  isNewInPrivatePlace,
  lookAtFile,
  notesInShares,
  UNREADABLE_MS,
  unknownNotes,
} from "./observe";
import { OlderCopy } from "./older-copy";
import { openRevision } from "./open-revision";
import { giveBack } from "./own-changes";
import { conflictsOf, type EngineProgress, placeOf, progressOf } from "./progress";
import { LineLostError } from "./questions";
import {
  type ContentOfFile,
  type FileHistory,
  isOnlyVersion,
  NO_HISTORY,
  SHARED,
  type SyncRemote,
  WithheldError,
} from "./remote";
import { refusalOfPath } from "./remote-path";
import { RenamedFolders } from "./renamed-folders";
import { fetchIncoming, keptVersion, resolveConflict } from "./resolve";
import { Resting, UNDECIDED_TRIES } from "./resting";
import { hasReturned, isPrivateAgain } from "./returned-files";
import { scan } from "./scan";
import { sealDeletion } from "./seal";
import { SetAside } from "./set-aside";
import { findWritten, settleApplying } from "./settle-applying";
import { ShareWaits } from "./share-waits";
import { moveHere, writtenBeside } from "./step-aside";
import { buildSubscribe } from "./subscribe";
import { asksAbout, settleForgotten } from "./unfinished-reports";
import { unseenChanges } from "./unseen-changes";
import { passOn } from "./value-clashes";
import { isDeletedBetween, isPrivateElsewhere } from "./vault-or-share";
import { VaultRemote, type VaultRemoteOptions } from "./vault-remote";
import { doubtNote, releaseWhatNotesShow, resumeWithdrawals } from "./withdrawals";
import { Worklist } from "./worklist";

const START_RETRY_MS = 5000;
/** By then, whoever has moved a note has told that it isn't at its old place any more. */
const LEFT_BEHIND_MS = 60_000;
/** Whoever writes a canvas and its note has written both by then. */
const JUST_MADE_MS = 60_000;
/** Timers may ring a moment before the clock has come so far. Whatever waits for its time would wait on for ever then. */
const EARLY_MS = 20;
/** Another program may have a file to itself for a moment. */
const UNREADABLE_TRIES = 3;
/** By then, whoever has put a file into the vault has saved the note that shows it, and the index knows that. */
const NEW_MS = 4000;
const ROOT = "";

export type FileSyncEngineOptions = EngineOptions & VaultRemoteOptions;

/** Keeps the files of one vault equal on the devices of a person. */
export function createVaultEngine(options: FileSyncEngineOptions): FileSyncEngine {
  const own = { ...options, baseKey: options.vaultKey };
  return new FileSyncEngine(own, (manifest) => new VaultRemote(options, manifest));
}

/** Keeps a folder equal on all devices that have the same remote. */
export class FileSyncEngine implements SyncEndpoint, SyncedBefore {
  private readonly engine: EngineInternals;
  private readonly loop: EngineLoop;
  private readonly quiet: QuietPaths;
  /** These places wait to be looked at again. */
  private toReconsider: Set<string> | null = null;
  private readonly departed = new Departed();
  readonly passedClashes: PassedClashStore;
  /** When what was passed over at these paths is asked for again. */
  private readonly toFetch = new Map<string, number>();
  /** Why the last try to start failed, until one works. */
  private startFailure: string | null = null;
  private startup: StartProgress | null = { phase: "loading-manifest" };
  private readonly endPassing: () => void;
  /** Once the records of this device are read, or sync has ended. */
  readonly started: Promise<void>;

  constructor(options: EngineOptions, createRemote: (manifest: StoredManifest) => SyncRemote) {
    this.quiet = new QuietPaths({ ...options, onQuiet: (paths) => this.lookAt(paths) });
    const { before, state, vaultId, now, baseKey } = options;
    this.passedClashes = before?.passedClashes ?? new StoredPassedClashes(state, vaultId, now, baseKey);
    this.engine = this.createInternals(options, createRemote);
    this.loop = new EngineLoop(this.engine);
    this.endPassing = this.passedClashes.onPassed(() => this.loop.wake());
    this.started = this.start();
  }

  look(paths: readonly string[]): void {
    const { engine } = this;
    if (paths.includes(IGNORE_FILE)) this.reconsider();
    const isOfOurs = (path: string) => path === ROOT || engine.isSyncedHere(path);
    // What somebody else syncs may have been in the way of a name, or its folder's.
    this.nameFreed(paths.filter((path) => !isOfOurs(path)));
    this.quiet.look(paths.filter((path) => isOfOurs(path) || engine.excludedByName.concerns(path)));
    engine.options.onProgress?.();
  }

  takeIgnoreRules(): Promise<void> {
    return this.engine.ignoreRules.load(this.engine.vault.fs);
  }

  private nameFreed(paths: readonly string[]): void {
    const { worklist } = this.engine;
    for (const path of paths) worklist.nameFreed(path);
    if (worklist.renamable.size > 0) this.loop.wake();
  }

  private lookAt(paths: readonly string[]): void {
    // Something changed, and nobody could say what.
    if (paths.includes(ROOT)) this.reconsider();
    this.loop.look(
      paths.filter((path) => path !== ROOT),
      true,
    );
  }

  /** Other files are to travel than before. These folders and files may have to leave: the whole vault if nobody can say. */
  reconsider(places: readonly string[] = [ROOT]): void {
    const { toReconsider } = this;
    this.toReconsider = new Set([...(toReconsider ?? []), ...places]);
    if (toReconsider) return;
    const look = async () => {
      const due = [...this.toReconsider!];
      this.toReconsider = null;
      await this.takeRules(due).catch((error: unknown) => {
        // The next line brings whatever wasn't asked for yet.
        if (error instanceof LineLostError) return;
        this.engine.options.onError(error);
        this.engine.setTimer(() => this.reconsider(due), START_RETRY_MS);
      });
    };
    this.loop.do(look).catch(this.engine.options.onError);
  }

  /** Whether something that was set aside is to be asked for again, since this device could take it by now. */
  async wantsSetAside(): Promise<boolean> {
    await this.started;
    return this.engine.setAside.releaseUsable("invalid-revision", "custom-ignore");
  }

  /** Whether the server has the file that lies at a path here, or knows that there is none. */
  hasSettled(path: string, isHere: boolean): boolean {
    const { manifest, line, incoming } = this.engine;
    const entry = manifest.at(path);
    const isUnknownThere = () => {
      const file = manifest.head(path)?.file ?? null;
      const other = file === null ? undefined : manifest.get(file);
      // What has another name here, since a private note had this one, isn't that note. Nor is one that was taken back there.
      const isApart = other !== undefined && other.path !== path;
      const isOther = isApart && (isInPlace(other) || (other.path !== null && isTakenBack(this.engine, other)));
      return (file === null || isOther) && !incoming.concerns(path, null);
    };
    if (entry?.isWithdrawn) return false;
    if (line !== "live" || !entry) return line === "live" && !isHere && isUnknownThere();
    return isHere && entry.serverRevId !== null && !isDirty(entry) && !entry.conflict && !manifest.outgoing(entry.file);
  }

  async numberOf(path: string, noteId: string | null, seen?: SeenFile): Promise<string | null> {
    const number = await this.knownNumberOf(path, noteId, seen);
    if (number === null) return null;
    this.departed.givenToShare.add(number);
    if (noteId !== null) this.departed.keepNumber(noteId, number);
    return number;
  }

  recallGiven(file: string): void {
    const { departed, manifest, onError } = this.engine;
    departed.givenToShare.add(file);
    const note = () => {
      const entry = manifest.get(file);
      return entry?.path === null ? { files: new Map([[file, { ...entry, wentToShare: true as const }]]) } : {};
    };
    // The vault has missed it since the start, before the share was open.
    if (manifest.get(file)?.path === null) manifest.write(note).catch(onError);
  }

  private async knownNumberOf(path: string, noteId: string | null, seen?: SeenFile): Promise<string | null> {
    const { addressing, incoming, manifest, outbox, vault, worklist } = this.engine;
    // In a vault, a new file without an id goes on with the note in whose place it is. In a share, that takes its number along.
    const isStillAt = addressing === "by-path" ? isNoteAt : hasNoteAt;
    // Of two new files of one name in a share, the later one gets another number as soon as the first has come.
    const isTaken = (file: string) => addressing === "by-file" && incoming.concerns(null, file);
    const mayHaveArrived = (file: string) => outbox.mayHaveArrived(file) && !isTaken(file);
    // A file about which somebody is asked has its number from the server, also if it was deleted there.
    const isKnown = ({ file, serverRevId, applying, conflict }: ManifestEntry) =>
      serverRevId !== null || conflict !== null || applying !== undefined || mayHaveArrived(file);
    const here = manifest.at(path) ?? this.broughtTo(path)?.entry;
    // In a share that has yet to look, a note may have come to the place of a file without an id. Or that has got one.
    const mayBeOther = addressing === "by-file" && here?.noteId === null && noteId !== null;
    const isOther = mayBeOther && (await this.hasMoved(noteId));
    const exchanged = here && noteId === null && seen ? await this.numberOfExchanged(here, seen, isKnown) : null;
    if (exchanged !== null) return exchanged;
    if (here && !isOther && !areOtherNotes(here.noteId, noteId)) {
      if (!isKnown(here)) return null;
      if (noteId === here.noteId)
        return noteId === null && (await hasMadeWay(this.engine, here, path, seen)) ? null : here.file;
      if (isBeforeWrite(here, seen)) return null;
      // Neither the vault nor a share may have noticed yet that the note lies elsewhere. Under one number for both, the new
      // file would come back after its deletion, as if it had only moved out.
      if (await isNewInPrivatePlace(this.engine, here, path)) return null;
      const isOfFolder = addressing === "by-file" || this.engine.isShared(path);
      const hasLeft = isOfFolder && noteId === null && (await this.isOutside(here.noteId!, here.inode));
      if (!hasLeft) return here.file;
      const moved = await this.findMovedTo(path);
      return moved && isKnown(moved) ? moved.file : null;
    }
    let isCopy = false;
    // Of several that have one id, the storage's number tells which one was moved.
    const isVeryFile = ({ inode }: ManifestEntry) => inode !== undefined && inode === seen?.inode;
    const likes = [...manifest.withNoteId(noteId)].sort((a, b) => Number(isVeryFile(b)) - Number(isVeryFile(a)));
    for (const entry of likes) {
      if (!isKnown(entry)) continue;
      if (await isCopyOfPrivate(this.engine, entry, path, seen?.inode)) {
        isCopy = true;
        continue;
      }
      // One that is still where it was has been copied. What has the place of the very file by now is a new one.
      const isAt = isVeryFile(entry) ? hasNoteAt : isStillAt;
      const isThere = entry.path !== null && entry.path !== path && (await isAt(vault.fs, entry.path, noteId));
      return !isThere || (isVeryFile(entry) && (await this.isReplacedByCopy(entry))) ? entry.file : null;
    }
    // A start has forgotten what went along with another device. Taken for new, it would come once more for everybody.
    const { left } = worklist.left.find(({ leftTo }) => leftTo === path) ?? {};
    if (noteId === null) return left ?? (seen?.inode === undefined ? null : this.numberOfMoved(seen, isKnown));
    if (isCopy) return null;
    if (left) return left;
    // Somebody may have moved it on where it has followed another device, before the folder there has seen it.
    const followed = [...this.departed.brought.values()].find(({ entry }) => entry.noteId === noteId)?.entry;
    const hasMovedOn = followed?.path != null && !(await hasNoteAt(vault.fs, followed.path, noteId));
    return hasMovedOn ? followed.file : this.departed.numberOf(noteId);
  }

  /** The same of one that somebody has just put in the place of another file, as by exchanging the two. */
  private async numberOfExchanged(
    here: ManifestEntry,
    { inode, contentHash, size }: SeenFile,
    isKnown: (entry: ManifestEntry) => boolean,
  ): Promise<string | null> {
    const isOther = here.noteId === null && here.inode !== inode && here.contentHash !== contentHash;
    return isOther && inode !== undefined ? this.numberOfMoved({ inode, contentHash, size }, isKnown) : null;
  }

  /** The same of a file without an id, by the number that the storage has for it, or by its name and words. */
  private async numberOfMoved(seen: SeenFile, isKnown: (entry: ManifestEntry) => boolean): Promise<string | null> {
    const { manifest, vault } = this.engine;
    for (const entry of manifest.withContent(seen.contentHash)) {
      const { file, path, noteId, inode } = entry;
      // One that was moved as soon as it was written has no number yet.
      const isMoved = inode === undefined ? path !== null && seen.size > 0 : inode === seen.inode;
      const isSame = noteId === null && isMoved && lastHashOf(entry) === seen.contentHash;
      if (!isSame || !isKnown(entry)) continue;
      if (path !== null && (await vault.fs.stat(path))?.inode === seen.inode) continue;
      await this.noteMoved(entry);
      return file;
    }
    const gone: ManifestEntry[] = [];
    for (const entry of namesakesOf(this.engine, seen.text)) {
      if (entry.path === null || (await vault.fs.stat(entry.path)) === null) gone.push(entry);
    }
    // A new file may have its place by now.
    for (const entry of textsWithNumberOf(this.engine, seen)) {
      if (entry.path === null || (await vault.fs.stat(entry.path))?.inode !== seen.inode) gone.push(entry);
    }
    const moved = await textMovedFrom(this.engine, seen, gone);
    if (moved) await this.noteMoved(moved);
    return moved?.file ?? null;
  }

  /**
   * What lies in the place of a file that was moved is a new one. A look at that very moment may have taken it for the
   * same file with another text.
   */
  private async noteMoved(entry: ManifestEntry): Promise<void> {
    const { file, path, noteId, contentHash, size, mtime, changedAt, inode } = entry;
    const { departed, manifest, lookNow } = this.engine;
    departed.movedOver.set(file, inode);
    const present = manifest.get(file);
    const isTaken = present?.path === path && present.contentHash !== contentHash && present.inode !== inode;
    if (path === null || !isTaken) return;
    const before = { noteId, contentHash, size, mtime, changedAt, inode };
    await manifest.write(() =>
      manifest.get(file) === present ? { files: new Map([[file, { ...present, ...before }]]) } : {},
    );
    lookNow([path]);
  }

  /** Whether another note with its id has the place of one by now. */
  private async isReplacedByCopy({ file, path, noteId }: ManifestEntry): Promise<boolean> {
    const { manifest, vault } = this.engine;
    const inode = path === null ? undefined : (await vault.fs.stat(path))?.inode;
    return [...manifest.withNoteId(noteId)].some((other) => other.file !== file && other.inode === inode);
  }

  /** Whether a note isn't where this engine last saw it. */
  private async hasMoved(noteId: string): Promise<boolean> {
    const { manifest, vault } = this.engine;
    for (const { path } of manifest.withNoteId(noteId)) {
      if (path !== null && !(await hasNoteAt(vault.fs, path, noteId))) return true;
    }
    return false;
  }

  /** Of files without an id, only the storage's number tells which one somebody has moved to a path. */
  private async findMovedTo(path: string): Promise<ManifestEntry | null> {
    const { manifest, vault } = this.engine;
    const sight = await lookAtFile(vault.fs, path);
    const isMoved = (entry: ManifestEntry) => entry.noteId === null && entry.inode === sight?.inode;
    const known = sight?.inode === undefined ? [] : [...manifest.withContent(sight.contentHash)];
    return known.find(isMoved) ?? null;
  }

  async agreedOn(file: string, path: string, theirs: string, isOwn: boolean): Promise<AgreedBefore | null> {
    const { manifest, line, remote, vault } = this.engine;
    // As long as the vault writes what others did to it, nobody can tell.
    const isWriting = manifest.get(file)?.applying || (isOwn && manifest.at(path)?.applying);
    if (isWriting) await this.loop.do(async () => {});
    await this.recallBrought(file, path);
    const same = this.departed.brought.get(file)?.entry ?? manifest.get(file);
    // The share may have got to know a private note by another number.
    const brought = this.departed.brought.get(file) ?? (same ? undefined : this.broughtTo(path));
    const entry = same ?? brought?.entry ?? manifest.at(path);
    // Somebody has moved it out of the folder here before the share had heard of it, and nobody else knows of that yet.
    const isUnsentElsewhere = same?.serverRevId === null && same.path !== null && same.path !== path;
    if (isUnsentElsewhere && same.contentHash === theirs && !same.conflict)
      return { contentHash: theirs, bytes: null, theirs: "earlier", isGone: true };
    if (!entry || entry.conflict || entry.applying) return null;
    // The others may have what this device has sent before it hears so from the server. Whatever is here now came after it.
    const isFromHere = same !== undefined && entry.contentHash === theirs;
    const contentHash = isFromHere ? theirs : entry.baseHash;
    if (contentHash === null) return null;
    // What others call like a file that its owner keeps to themselves is another one.
    if (!same && !isOwn && entry.mark === "secret" && entry.baseHash !== theirs) return null;
    const { staysAt } = entry;
    const place = entry.serverPath ?? (isFromHere ? entry.path : null);
    // What lies there may be another file without an id, which the folder has brought since.
    const isMissing = entry.noteId === null && this.engine.missing.has(entry.file);
    const isThere = async () => !isMissing && (await isNoteAt(vault.fs, entry.path!, entry.noteId));
    const isGone = hasLeftShare(this.engine, entry) || (entry.path === null ? staysAt !== null : !(await isThere()));
    if (brought && !same && isGone) return null;
    // The vault itself has taken it away from where somebody had moved it, since another device has it in the folder.
    const isTakenAway = isGone && entry.noteId !== null && this.departed.takenAway.has(file);
    if (isTakenAway && !(await this.isOutside(entry.noteId!))) return null;
    // What lies at the path is another file, about which nothing was agreed on, unless that one has a number of its own:
    // then the two exchange their places.
    const there = manifest.at(path);
    const isCopy = there !== undefined && there.noteId !== null && there.noteId === entry.noteId;
    const isExchanged = same !== undefined && there !== undefined && there.serverRevId !== null && !isCopy;
    // One that gave way to another file in the folder is still the one that comes.
    const isOutside = entry.path !== null && entry.path !== path && !remote.isInSharedFolder(entry.path);
    const isAway = !isGone && !isExchanged && isOutside;
    // A copy may lack what the note itself has taken in since.
    const isCopiedThere = async () => {
      const copy = remote.placeInShare(path, entry.noteId);
      return ((await vault.fs.stat(path)) ?? (copy && (await vault.fs.stat(copy)))) !== null;
    };
    if (isAway && (await isCopiedThere())) return null;
    // The folder has never had it here. What else has its id outside is a copy, and wasn't moved out of there.
    if (isAway && same) this.departed.foundOutside.add(file);
    const agreed = { contentHash, bytes: null, ...(same && { place, isGone, inode: same.inode }) };
    if (theirs === contentHash) return { ...agreed, theirs: "earlier" };
    const historyAt = async (at: string): Promise<FileHistory> => {
      const known = line === "none" ? NO_HISTORY : await remote.historyAt(at).catch(() => NO_HISTORY);
      const { versions } = known;
      // What this device has said of its old place tells nothing of what whoever moved it had by then.
      return this.departed.toldLeft.has(file) && versions[0] === SHARED
        ? { ...known, versions: versions.slice(1) }
        : known;
    };
    const history = await historyAt(place ?? path);
    const { versions, isMoved, file: present = file } = history;
    const [agreedAt, theirsAt] = [versions.indexOf(contentHash), versions.indexOf(theirs)];
    // The vault goes on alone with a file of which nothing more goes to the folder, such as a copy of a private note. The folder
    // still has what it began with.
    const isOfVault = same !== undefined && agreedAt === 0 && history.after !== undefined;
    if (isOfVault && isAfter(history, theirs)) return { ...agreed, place: path, theirs: "earlier" };
    // Whoever takes a file off the server has put all that was there into the share, or moved it there. Once the vault has
    // the folder again, nobody knows which came first, nor of a file that has only moved within the vault.
    const isReplaced = present !== file;
    const isLeftHere = this.departed.toldLeft.has(file);
    const hasLeft = !isLeftHere && (isReplaced || versions[0] === null) && !isMoved;
    const isMovedThere = hasLeft && same && !this.engine.isShared(place ?? path) && !manifest.head(path)?.file;
    // A file that was moved to its old place has another past.
    const isKnown = agreedAt >= 0 || (isReplaced && isMovedThere);
    // It has moved on there, and its new place is about to come.
    if (!isKnown && same && isReplaced && this.engine.incoming.concerns(place, file))
      return { ...agreed, theirs: "unknown" };
    if (!isKnown || isDeletedBetween(versions, agreedAt, theirsAt)) return null;
    // Somebody may as well have gone back to that text. Whoever takes the file off the server has put all into the share.
    const isBack = theirsAt > agreedAt;
    const isInShare = isMovedThere || versions[0] === SHARED;
    if (isBack && !isInShare) return { ...agreed, theirs: "earlier", mayBeBack: true };
    // Somebody may have moved it before its folder was shared.
    const isShared = async () =>
      isSharedSince(history, contentHash) || (place !== path && isSharedSince(await historyAt(path), contentHash));
    const isOnly = isOnlyVersion(history, file, contentHash) && !this.departed.hasHeldElse(file, contentHash);
    // Nor is what this device has taken out of the folder what somebody there began with.
    const isKnownBase = isMovedThere || (same && isOnly && !remote.wasDeletedInShare(path, file));
    const bytes = brought ? brought.bytes : await acceptedContent(this.engine, entry.file, entry.serverRevId);
    // Its owner has published it as it was, and may have done no more than that.
    const isShown = async () =>
      bytes !== null && isHiddenNote(place ?? path, bytes) && (await hashOf(withoutMark(bytes))) === theirs;
    const isLater = theirsAt >= 0 || isKnownBase || (await isShared()) || (await isShown());
    return isLater
      ? { ...agreed, bytes, theirs: "later", ...(isBack && { mayBeBack: true }) }
      : { ...agreed, theirs: "unknown" };
  }

  awaitNews(file: string, heard: () => void): void {
    this.engine.awaited.set(file, heard);
  }

  private broughtTo(path: string) {
    return [...this.departed.brought.values()].find(({ entry }) => entry.path === path);
  }

  bring(file: string, to: string, noteId: string | null, revId: string): Promise<boolean | "later"> {
    const { engine, loop } = this;
    const { manifest, vault, outbox, incoming } = engine;
    return loop.do(async () => {
      const entry = manifest.get(file);
      // Whoever moved it has taken it off the server, and it has changed here since.
      const isGoneThere = entry?.conflict?.remote === null;
      // Once the folder is shared no longer, the vault tells where its notes lie, and this one may just have left.
      if (!engine.isShared(to) && !isGoneThere) return false;
      const path = entry?.path ?? null;
      // It was there already, and somebody has moved it on.
      if (path !== null && this.departed.brought.get(file)?.broughtBy === revId) return false;
      const isSame = entry?.noteId === noteId && entry.mark !== "secret";
      const isAway = path !== null && path !== to && !engine.isShared(path) && isSame;
      const isMovedHere = ({ file: other, received }: WaitingRevision) =>
        other === file && received.path === to && !received.deleted && engine.resting.has(received.revId);
      if (isAway && incoming.revisions().some(isMovedHere)) return "later";
      // Whoever moved it has taken it off the server. What was written here goes along before the note could seem deleted.
      const isLeaving = isAway && !isGoneThere && isChangedAndGone(engine, entry!);
      const isComing = !isLeaving && incoming.concerns(path, isGoneThere ? null : file);
      const isOfVault = isComing && !isGoneThere;
      if (!isAway || hasLeftShare(engine, entry!) || isOfVault || (await vault.fs.stat(to))) return false;
      // What has just been taken in may come once more. Nothing else brings a note along about which somebody is asked.
      if (isComing) return "later";
      // Somebody has put another file in its place, as by exchanging the two, and the next look tells where it went.
      if (await isReplaced(engine, { ...entry!, path })) {
        engine.lookNow([path]);
        return "later";
      }
      const deleted = await versionBeforeDeletion(engine, entry!);
      const bytes = deleted?.bytes ?? (await acceptedContent(engine, file, entry!.serverRevId));
      const isPrivate = !deleted && bytes !== null && isHiddenNote(path, bytes);
      // Whoever has published it says so to the vault in a moment. Told of its new place first, they would take it for private.
      if (isPrivate && engine.line !== "none") return "later";
      if (!(await outbox.withdraw([file]))) return false;
      try {
        return await this.takeAlong({ entry: { ...entry!, path }, to, broughtBy: revId, deleted, bytes, isPrivate });
      } catch (error) {
        // Gone from its old place, the note would seem to be deleted.
        this.departed.brought.delete(file);
        await moveHere(engine, to, path);
        throw error;
      }
    });
  }

  isLeftOutside(file: string, path: string): boolean {
    const { manifest, isShared } = this.engine;
    const entry = manifest.get(file);
    return entry?.path != null && entry.path !== path && isWhereItWas(entry, path) && !isShared(entry.path);
  }

  private async takeAlong({ entry, to, broughtBy, deleted, bytes, isPrivate }: Follower): Promise<boolean> {
    const { engine } = this;
    const { manifest } = engine;
    const { file, path, serverPath, serverRevId: revId } = entry;
    if (!(await moveHere(engine, path, to))) return false;
    // A private one stays with the vault: the other device may have published it before it heard of its new place.
    if (isPrivate) {
      await manifest.write({ files: new Map([[file, { ...entry, path: to }]]) });
      return true;
    }
    const agreed = deleted && {
      serverPath: deleted.path ?? path,
      baseHash: await hashOf(deleted.bytes),
      conflict: null,
    };
    // Its owner may have published it a moment ago: then the vault remembers what was agreed on here alone.
    const last = revId === null ? this.departed.brought.get(file) : undefined;
    const known = last ?? { entry: { ...entry, ...agreed }, bytes };
    this.departed.brought.set(file, { ...known, entry: { ...known.entry, path: to }, broughtBy });
    // The other device takes it off the server. What lies at its old path from now on is another file.
    const files = new Map([[file, null]]);
    await settleForgotten(engine, files);
    const isOnServer = serverPath !== null && revId !== null;
    const left = { file: null, left: file, leftTo: to };
    const heads = new Map(isOnServer ? [[serverPath, { path: serverPath, revId, ...left }]] : []);
    await manifest.write({ files, heads });
    engine.setTimer(() => this.leaveToShare(file), LEFT_BEHIND_MS);
    return true;
  }

  /**
   * The other device may know nothing of a note's old place, or have a copy there. As long as the server has it, so must all
   * devices: then this one says that it went along, and whoever has a copy makes it a note of its own.
   */
  private leaveToShare(file: string): void {
    const { engine, loop } = this;
    const { brought } = this.departed;
    const say = async () => {
      const { entry, bytes } = brought.get(file) ?? {};
      const { serverPath: path = null, serverRevId: baseRevId = null } = entry ?? {};
      if (entry && bytes && path !== null && baseRevId !== null)
        await this.sayLeft({ ...entry, serverPath: path }, bytes);
    };
    loop.overLine(say).catch(engine.options.onError);
  }

  /** The same after a start, which has forgotten what the server had. */
  private leaveAfterStart(head: ServerHead): void {
    const { engine, loop } = this;
    const say = async () => {
      const { entry, bytes } = (await this.askForLeft(head)) ?? {};
      if (entry && bytes) await this.sayLeft(entry, bytes);
    };
    loop.overLine(say).catch(engine.options.onError);
  }

  /** A note that went into a shared folder before a start, and that the folder's share is still to take in there. */
  private async recallBrought(file: string, path: string): Promise<void> {
    const { worklist, manifest } = this.engine;
    const { brought } = this.departed;
    const head = worklist.left.find(({ left }) => left === file);
    if (!head || brought.has(file) || manifest.get(file)) return;
    const { entry, bytes } = (await this.askForLeft(head).catch(() => null)) ?? {};
    if (entry && bytes) brought.set(file, { entry: { ...entry, path, noteId: noteIdIn(path, bytes) }, bytes });
    else await this.recallMovedOn(head, file, path);
  }

  /**
   * The same of one that somebody has moved on here before the share could take it in, if another file has its old place on the
   * server by now. That only tells which text it was, which may still lie where the note is now.
   */
  private async recallMovedOn(head: ServerHead, file: string, path: string): Promise<void> {
    const { manifest, remote, vault } = this.engine;
    const { brought, shared } = this.departed;
    // What its share has had here since the start, and has no more, others may have deleted and brought back.
    if (shared.of(file).length > 0 || (await vault.fs.stat(path)) !== null) return;
    const { versions, revIds = [] } = await remote.historyAt(head.path).catch(() => NO_HISTORY);
    const contentHash = versions[revIds.indexOf(head.revId)] ?? null;
    if (contentHash === null) return;
    const like = [...manifest.withContent(contentHash)].find((entry) => entry.path !== null);
    const text = like ? await readOrNull(vault.fs, like.path!) : null;
    const bytes = text && (await hashOf(text)) === contentHash ? text : null;
    const agreed = { serverPath: head.path, serverRevId: head.revId, baseHash: contentHash, contentHash };
    const noteId = bytes && noteIdIn(path, bytes);
    brought.set(file, { entry: { ...newManifestEntry(file), ...agreed, path, noteId }, bytes });
  }

  /** What the server still has of a file that went into a shared folder from there. */
  private async askForLeft({ path, revId, left }: ServerHead) {
    const { manifest, remote } = this.engine;
    const last = manifest.head(path);
    const head = last?.left === left && last?.revId === revId ? await remote.askForHead(path) : null;
    if (head?.revId !== revId || !head.encryptedContent) return null;
    const { bytes } = await remote.openRevision(head, head.encryptedContent);
    const contentHash = bytes && (await hashOf(bytes));
    const agreed = { serverPath: path, serverRevId: revId, baseHash: contentHash, contentHash };
    return { entry: { ...newManifestEntry(left!), ...agreed }, bytes };
  }

  private async sayLeft(entry: ManifestEntry & { readonly serverPath: string }, bytes: Uint8Array): Promise<void> {
    const { engine } = this;
    const { manifest, incoming } = engine;
    const { file, serverPath: path, serverRevId: baseRevId } = entry;
    // Others would take it for one that its owner has published.
    if (isHiddenNote(path, bytes)) return;
    const head = await engine.remote.askForHead(path);
    const isKnown = manifest.get(file) || manifest.at(path) || manifest.outgoing(file) || incoming.concerns(path, file);
    if (isKnown || !head || head.deleted) return;
    // Another file has the place by now, which this device took for a version of the note that went along.
    if (head.revId !== baseRevId) return engine.receive(head, { isAnswer: true });
    this.departed.toldLeft.add(file);
    await sealDeletion(engine, { entry, path, baseRevId, moved: "share" });
    engine.sendNow();
  }

  async joinMoved(note: NoteMovedOut): Promise<boolean> {
    const { manifest, options } = this.engine;
    if (note.changed === null) this.takeBrought(note.file);
    // As long as the vault writes what others did to the note, nothing can join it.
    if (!options.before && manifest.get(note.file)?.applying) await this.loop.do(async () => {});
    if (await joinMoved(this.engine, note)) return true;
    return (await this.engine.remote.joinMoved({ ...note, isFromShare: true })) === true;
  }

  bringBackMoved(file: string, from?: string): void {
    const { engine, loop } = this;
    const { manifest, remote } = engine;
    const take = async () => {
      const entry = manifest.get(file);
      if (entry && (await this.isNowhere(entry, from))) await bringBack(engine, [file]);
    };
    this.takeBrought(file);
    // Once the folder is shared no longer, the vault alone tells what became of its notes.
    if (manifest.get(file) && !remote.isReadOnly) loop.do(take).catch(engine.options.onError);
  }

  /** Whether a note that the server has isn't here any more, nor in a shared folder but at this path. */
  private async isNowhere(entry: ManifestEntry, from: string | undefined): Promise<boolean> {
    const { path, noteId, inode, serverPath, staysAt, conflict } = entry;
    if (serverPath === null || staysAt === null || conflict) return false;
    if (noteId === null) return path === null || this.engine.missing.has(entry.file);
    // No look may have found out yet that it isn't at its place any more, or that it lies elsewhere.
    if (path !== null && (await this.isOutside(noteId, inode))) return false;
    return (
      from === undefined || !(await hasGoneToShare(this.engine, { ...entry, path: from }, notesInShares(this.engine)))
    );
  }

  /** The number of a note that followed another device into a shared folder, and stays with the vault since it is private. */
  private numberBroughtTo(path: string, noteId: string | null): string | null {
    const isSame = ({ entry }: { readonly entry: ManifestEntry }) => entry.path === path && entry.noteId === noteId;
    const { file } = [...this.departed.brought.values()].find(isSame)?.entry ?? {};
    return noteId === null || file === undefined || this.engine.manifest.get(file) ? null : file;
  }

  /**
   * A shared folder has a file no more that went along with it. If another device had moved it out of there, and not into
   * it, the server still has it where it was.
   */
  private takeBrought(file: string): void {
    const { engine, loop } = this;
    const { brought } = this.departed;
    // After a start, only the records tell where the server may still have it.
    const left = engine.worklist.left.find((head) => engine.manifest.head(head.path)?.left === file);
    const path = brought.get(file)?.entry.serverPath ?? left?.path ?? null;
    if (path === null || !(brought.delete(file) || left)) return;
    const ask = async () => {
      const revision = await engine.remote.askForHead(path);
      if (revision) engine.receive(revision, { isAnswer: true });
    };
    // The next line wouldn't bring it by itself: the server knows that this device has had it.
    loop.overLine(ask).catch(engine.options.onError);
  }

  isIgnored(path: string): boolean {
    return this.engine.ignoreRules.has(path);
  }

  async isMovedBack(there: ManifestEntry, file?: string, since = 0): Promise<boolean> {
    const { manifest, vault, isShared } = this.engine;
    const { noteId, inode } = there;
    // Once the folder is shared no longer, the vault may be about to send the note from there. Whoever asks next has to know.
    const isBegun = ({ path, serverRevId }: ManifestEntry) => path !== null && serverRevId === null && !isShared(path);
    if ([...manifest.withNoteId(noteId)].some(isBegun)) await this.loop.do(async () => {});
    // Of one that isn't at its old place any more, whoever took it out of the folder knew if this device had brought it there.
    const isAway = (path: string | null) => (path === null ? !isFromHere(there) : !isShared(path));
    // A copy of it may have been deleted there.
    const isSame = ({ path, inode: last }: ManifestEntry) => isAway(path) && inode !== undefined && last === inode;
    const hasNumber = (entry: ManifestEntry) => entry.file === file && (entry.path === null || !isShared(entry.path));
    // It has followed another device there, as a start that came just then can't tell any more.
    const hasFollowed = (entry: ManifestEntry) =>
      entry.path === null &&
      entry.serverRevId !== null &&
      there.serverRevId !== null &&
      agreedAt(there) > agreedAt(entry);
    const isMeant = (entry: ManifestEntry) =>
      (entry.serverRevId !== null || this.engine.outbox.mayHaveArrived(entry.file)) &&
      (since === 0 || (entry.lastAppliedRemoteAt ?? 0) > since) &&
      !hasFollowed(entry) &&
      (isSame(entry) || hasNumber(entry));
    for (const entry of manifest.withNoteId(noteId)) {
      if (isMeant(entry) && (entry.path === null || !(await hasNoteAt(vault.fs, entry.path, noteId)))) return true;
    }
    return false;
  }

  async isPrivateAway(noteId: string): Promise<boolean> {
    const { manifest, vault } = this.engine;
    for (const { file, path, serverPath, serverRevId } of manifest.withNoteId(noteId)) {
      if (serverPath === null || (path !== null && (await vault.fs.stat(path)))) continue;
      const bytes = await acceptedContent(this.engine, file, serverRevId);
      if (bytes && isHiddenNote(serverPath, bytes)) return true;
    }
    return false;
  }

  expects(path: string): boolean {
    const { incoming, manifest, setAside } = this.engine;
    const isComing = incoming.revisions().some(({ received }) => received.path === path && !received.deleted);
    const { file = null, revId = null } = manifest.head(path) ?? {};
    // Since something was set aside, the server may have said that nothing is there any more.
    return isComing || file !== null || setAside.hasNewer(path, revId);
  }

  async isOutside(noteId: string, inode?: number): Promise<boolean> {
    for await (const _ of this.placesOutside(noteId, inode)) return true;
    return false;
  }

  /** Only where this engine knows it to be: to look at the whole vault for each of many deleted notes would take too long. */
  async isNotePrivateOutside(noteId: string): Promise<boolean> {
    const { manifest, vault, isShared } = this.engine;
    for (const { path } of manifest.withNoteId(noteId)) {
      const bytes = path === null || isShared(path) ? null : await readOrNull(vault.fs, path);
      if (bytes && noteIdIn(path!, bytes) === noteId && isHiddenNote(path!, bytes)) return true;
    }
    return false;
  }

  /** Where a note lies in this vault that a shared folder had. */
  private async *placesOutside(noteId: string, inode?: number): AsyncGenerator<string> {
    const { manifest, vault, isShared } = this.engine;
    const known = [...manifest.withNoteId(noteId)].flatMap(({ path }) => (path === null || isShared(path) ? [] : path));
    for (const path of known) if (await hasNoteAt(vault.fs, path, noteId)) yield path;
    // Another program may have moved it just now, maybe to the name of another one, and have written in it as well.
    const isOther = (entry: ManifestEntry, there: VaultFsStat) =>
      (inode !== undefined && there.inode === inode) || !isAsSeen(entry, there);
    for (const path of await unknownNotes(this.engine, isOther)) {
      if (await hasNoteAt(vault.fs, path, noteId)) yield path;
    }
  }

  findWritten(note: WrittenNote): Promise<FileSight | null> {
    return findWritten(this.engine, note);
  }

  isLooking(): boolean {
    return this.loop.unseen > 0 || hasUnreadFiles(this.engine);
  }

  isPrivateElsewhere(file: string, path: string, noteId: string | null): Promise<boolean> {
    return isPrivateElsewhere(this.engine, file, path, noteId);
  }

  isOtherFile(path: string, file: string): boolean {
    const there = this.engine.manifest.at(path);
    return there !== undefined && there.serverRevId !== null && there.file !== file;
  }

  filesOutside(): Promise<FilesByNumber> {
    return filesByNumber(this.engine, (path) => !this.engine.isShared(path));
  }

  async hideSuccessor(path: string): Promise<void> {
    const { privatePlaces } = this.engine;
    if (privatePlaces.has(path) && (await hideHere(this.engine, path, null))) await privatePlaces.settle(path);
  }

  isPrivatePlace(path: string): boolean {
    return this.engine.privatePlaces.has(path);
  }

  followMove(from: string, to: string): void {
    const { engine, loop } = this;
    const { manifest, missing, handedOver, remote, vault } = engine;
    const follow = async () => {
      const entry = manifest.at(from);
      if (!entry || manifest.at(to)) return;
      // The share has moved the file that had the name before this one came, in which somebody may have written since.
      const there = await lookAtFile(vault.fs, from);
      const isSameFile = there?.inode !== undefined && there.inode === entry.inode;
      const isSame = entry.noteId === null ? isSameFile : there?.noteId === entry.noteId;
      if (isSame || there?.contentHash === entry.contentHash) return;
      // Files that no share carries are looked at here anyway. But what the share puts in the place of one could be taken
      // for that one, as long as it isn't sure that the share has nothing more to bring.
      const isGivenBack = async () =>
        remote.isGivenBack(from) && (await lookAtFile(vault.fs, to))?.contentHash === entry.contentHash;
      if (!isCarriedByShare(engine, entry) && !(await isGivenBack())) return;
      await manifest.write({ files: new Map([[entry.file, movedAside(entry, to)]]) });
      missing.delete(entry.file);
      handedOver.add(entry.file);
      handedOver.askAgain(entry.file);
    };
    loop.do(follow).catch(engine.options.onError);
  }

  followFolder(moves: readonly PathMove[]): void {
    const { engine, loop } = this;
    const { manifest, missing } = engine;
    const follow = async () => {
      const files = moves.flatMap(({ from, to }) => {
        const entry = manifest.at(from);
        const isMeant = entry?.noteId === null && !entry.applying && !manifest.at(to);
        return isMeant ? [[entry.file, movedAside(entry, to)] as const] : [];
      });
      await manifest.write({ files: new Map(files) });
      for (const [file] of files) missing.delete(file);
    };
    loop.do(follow).catch(engine.options.onError);
  }

  /** Whether the note lies in this vault, or a file with this content or number. */
  hasLike({ noteId, baseHash, number, before = number, besides, moved }: FileTraits): boolean {
    const { manifest, isShared, remote } = this.engine;
    // The vault may still know a note in the folder that somebody deleted there just as it was shared.
    const isElsewhere = ({ path }: ManifestEntry) => path !== null && !isShared(path);
    if (noteId !== null) return [...manifest.withNoteId(noteId)].some(isElsewhere);
    // Without an id, it may have changed since somebody moved it here.
    const same = number !== undefined ? manifest.get(number) : undefined;
    if (same?.path != null && !remote.isInSharedFolder(same.path)) return true;
    // In a folder that is shared no longer, the vault also sees the very file that is asked about.
    const isNewThere = ({ path, serverRevId }: ManifestEntry) =>
      path !== null && serverRevId === null && remote.isGivenBack(path);
    const isMeant = (entry: ManifestEntry) =>
      !isNewThere(entry) &&
      (!moved || entry.file === moved.file || mayBeOneFile(entry, moved)) &&
      (besides === undefined || entry.inode !== besides) &&
      (entry.path === null || !isShared(entry.path) || (entry.file === before && entry.baseHash === baseHash));
    return manifest.hasLike(null, baseHash, isMeant);
  }

  goneSince(file: string): number {
    return this.departed.goneSince(file);
  }

  async hasMovedHere(file: MovedFile): Promise<boolean> {
    return (await findMovedHere(this.engine, file)).some(({ path }) => path !== null);
  }

  /** Where a note lies that the server has, by its id, or at this path if one of them has none. With a number, that file. */
  placeOf(path: string | null, noteId: string | null, file?: string): string | null {
    const { manifest } = this.engine;
    if (file !== undefined) return manifest.get(file)?.path ?? null;
    for (const entry of manifest.withNoteId(noteId)) if (entry.path !== null) return entry.path;
    const there = path === null ? undefined : manifest.at(path);
    return there && there.serverRevId !== null && there.noteId === noteId ? path : null;
  }

  /** Shares have more files than before, or this one: what they have may go from here. */
  letGo(file?: string): void {
    if (this.engine.handedOver.askAgain(file) || file === undefined) this.loop.wake();
  }

  keepShared(...version: Parameters<SyncedBefore["keepShared"]>): void {
    this.departed.shared.keep(...version);
  }

  async hasFromShare(file: string, path: string, contentHash: string): Promise<boolean> {
    const { manifest, remote, line } = this.engine;
    // As long as the vault writes what others did to it, nobody can tell.
    if (manifest.get(file)?.applying) await this.loop.do(async () => {});
    const { serverPath = null, baseHash = null, conflict = null } = manifest.get(file) ?? {};
    if (line === "none" || serverPath !== path || baseHash === null || conflict) return false;
    const history = await remote.historyAt(path).catch(() => NO_HISTORY);
    return hasComeWith(history, baseHash, contentHash);
  }

  /** How many files still have to go from here to shared folders. */
  get leaving(): number {
    return this.engine.handedOver.size;
  }

  /** Whether the file at a path may not leave as it is. */
  isWithheld(path: string): boolean {
    return isWithheld(this.engine, this.engine.manifest.at(path)?.file ?? "");
  }

  /** Whether nobody has found out yet if the file at a path may leave now that it holds this. */
  isUndecided(path: string, contentHash: string): boolean {
    const { manifest, resting, incoming } = this.engine;
    const entry = manifest.at(path);
    if (!entry) return false;
    if (entry.contentHash !== contentHash) return true;
    if (!this.isWithheld(path)) return false;
    // What others wrote before they heard that it is private is still to join it.
    const isComing = incoming.concerns(entry.serverPath, entry.file);
    return isComing || (!entry.isWithdrawn && !resting.has(entry.file));
  }

  /** Who may see the file at a path, as far as somebody has asked; undefined for notes and what belongs to them. */
  markAt(path: string): FileMark | undefined {
    const entry = this.engine.manifest.at(path);
    return entry && markOf(this.engine, entry);
  }

  fileMeantBy(note: string, path: string): string | null {
    return fileMeantBy(this.engine, note, path);
  }

  namesInNotes(path: string): readonly string[] {
    const entry = this.engine.manifest.at(path);
    return entry ? namesInNotes(entry) : [];
  }

  isSecret(path: string | null): boolean {
    const { privatePlaces, worklist } = this.engine;
    if (path === null) return worklist.secret.size > 0 || privatePlaces.hasFiles;
    return isMarked(this.engine, path) || this.isToBeSecret(path);
  }

  /** Whether another device of the owner says so of a file, as the vault is yet to take in here. */
  private isToBeSecret(path: string): boolean {
    const { addressing, incoming, manifest } = this.engine;
    const { file } = (addressing === "by-path" && incoming.size > 0 && manifest.at(path)) || {};
    const isMeant = ({ file: other, meta }: WaitingRevision) => other === file && meta?.secret === true;
    return file !== undefined && incoming.revisions().some(isMeant);
  }

  isBornSecret(...file: Parameters<SyncedBefore["isBornSecret"]>): boolean {
    return isBornSecret(this.engine, ...file);
  }

  asksAbout(conflictId: string, report: string): boolean {
    return asksAbout(this.engine, conflictId, report);
  }

  placesWith(contentHash: string): readonly string[] {
    const entries = [...this.engine.manifest.withContent(contentHash)];
    const places = entries.flatMap(({ path, serverPath }) => [path, serverPath]);
    return [...new Set(places)].filter((place) => place !== null);
  }

  /** Whether a deleted file is here again, or belongs to what its owner keeps private by now. */
  hasReturned(file: TrashedFile): boolean {
    return hasReturned(this.engine, file, (path) => this.isSecret(path) || this.isWithheld(path));
  }

  isPrivateAgain(note: TrashedFile): boolean {
    return isPrivateAgain(this.engine, note, (path) => this.isSecret(path) || this.isWithheld(path));
  }

  isCopyOfSecret(content: ContentOfFile): Promise<boolean> {
    return isCopyOfSecret(this.engine, content);
  }

  async keepSecret(path: string, contentHash?: string): Promise<void> {
    await this.started;
    await keepSecret(this.engine, path, contentHash);
    this.loop.wake();
  }

  takeMark(path: string): void {
    this.engine.lookNow([path]);
  }

  reveal(path: string): Promise<void> {
    return reveal(this.engine, path);
  }

  /** Has the others see what a note shows from now on that is about to leave. */
  revealShown(note: ContentOfFile): Promise<void> {
    return revealShown(this.engine, note);
  }

  /** Never waits. */
  makeWay(path: string, file: SecretFile | null): void {
    if (file) this.loop.do(() => makeWay(this.engine, path, file)).catch(this.engine.options.onError);
    else this.nameFreed([path]);
  }

  /** The same for one that comes back from the trash. */
  leaveName(path: string, contentHash: string): Promise<boolean> {
    return this.loop.do(() => leaveName(this.engine, path, contentHash));
  }

  /** Whether a file has only just come to a path. */
  isNew(path: string): boolean {
    const { made } = this.engine.manifest.at(path) ?? {};
    const age = this.engine.now() - (made?.at ?? 0);
    return age >= 0 && age < NEW_MS;
  }

  /**
   * Whether somebody else has written in the note at a path. Fails with an `UndecidedError` if no look has found one there yet: it
   * may be a note of others that was moved just now.
   */
  isByOthers(path: string): boolean {
    const { manifest, isSyncedHere, lookNow } = this.engine;
    const entry = manifest.at(path);
    if (!entry && isSyncedHere(path)) {
      lookNow([path]);
      throw new UndecidedError("A note that shows it has only just come there.");
    }
    return entry?.isByOthers === true;
  }

  /** The same of one of which nothing is still to leave: what it names may have been named by others. */
  isKnownByOthers(path: string): boolean {
    const entry = this.engine.manifest.at(path);
    if (!entry || isDirty(entry)) return false;
    // Earlier versions took no note of who had written in what lies beside a note.
    const isBesideNote = !isMarkdownPath(path) && !canBeMarked(path);
    return entry.isByOthers === true || (isBesideNote && entry.lastAppliedRemoteAt !== null);
  }

  /** Whether the others have the note at a path, under this id. */
  isWithOthers(path: string, noteId: string): boolean {
    const entry = this.engine.manifest.at(path);
    return entry?.noteId === noteId && entry.serverRevId !== null && !isTakenBack(this.engine, entry);
  }

  /** Whether the owner of a shared folder has taken a file back. */
  isWithdrawn(file: string): boolean {
    return this.engine.worklist.withdrawn.has(file);
  }

  /** This device of the owner knows by now why it has to stay here. */
  async settleWithdrawal(file: string): Promise<void> {
    const { manifest } = this.engine;
    const entry = manifest.get(file);
    if (entry) await manifest.write({ files: new Map([[file, { ...entry, isWithdrawn: undefined }]]) });
  }

  /**
   * What the server has of a file, as far as this device knows and still keeps it. It may be deleted here. Without a path, its
   * number tells which one is meant.
   */
  async acceptedContent(path: string | null, file = ""): Promise<Uint8Array | null> {
    await this.started;
    const { manifest } = this.engine;
    const entry = this.findAccepted(path, file);
    const bytes = entry ? await acceptedContent(this.engine, entry.file, entry.serverRevId) : null;
    if (bytes || path !== null) return bytes;
    // Another device has taken it away from there, and somebody may be asked since it has changed here.
    const deleted = entry && (await versionBeforeDeletion(this.engine, entry));
    if (deleted) return deleted.bytes;
    // The server may have accepted its deletion just then, and this engine has let go of what it kept.
    return entry && manifest.get(file) ? null : this.departed.contentOf(file);
  }

  /** The hash of that for a file at this path, also where nobody keeps the content. */
  async acceptedHash(path: string, file: string): Promise<string | null> {
    await this.started;
    return this.findAccepted(path, file)?.baseHash ?? null;
  }

  private findAccepted(path: string | null, file: string): ManifestEntry | undefined {
    const { manifest } = this.engine;
    const same = manifest.get(file);
    // One that never found room here is nothing that somebody has moved or deleted.
    const isMeant = same !== undefined && same.staysAt !== null && (path === null || same.serverPath === path);
    const there = path === null ? undefined : (manifest.at(path) ?? manifest.get(manifest.head(path)?.file ?? ""));
    return isMeant ? same : there;
  }

  /**
   * Which text of a note here was the last one before it left. If that never came to this device, an earlier one is as
   * good of which the note still has all: with that, nothing seems to be removed there.
   */
  async contentBefore(file: string, { after, path, bytes }: LeftShare): Promise<Uint8Array | null> {
    const known = this.departed.lastTexts(file);
    for (const text of known) if (isAfter({ after }, await hashOf(text))) return text;
    return known.find((text) => hasAllOf({ path, bytes }, text)) ?? null;
  }

  /**
   * Whether the others had a newer version of a file as its owner took it back, which never came here. With a hash, also
   * whether the version that holds this is still to be taken in here, or was only replaced as the file had gone from here.
   * Undefined if this device doesn't know of it, such as after a start.
   */
  isOutdated(file: string, contentHash?: string): boolean | undefined {
    const { incoming, manifest } = this.engine;
    const entry = manifest.get(file);
    const isOutdated = entry ? entry.isOutdated === true : this.departed.hasLeftOutdated(file);
    if (contentHash === undefined) return isOutdated;
    const isMeant = ({ file: other, meta }: WaitingRevision) => other === file && meta?.contentHash === contentHash;
    const missed = this.departed.revisionWith(file, contentHash);
    const last = entry?.serverRevId ?? this.departed.leftWith(file);
    const isMissed = missed !== null && last !== null && isNewer(missed, last);
    if (isMissed || incoming.revisions().some(isMeant) || entry?.isOutdated) return true;
    return missed === null ? isOutdated || undefined : false;
  }

  /**
   * Whether the last thing that the others have heard of the file at a path is that its owner has taken it back. If it is gone
   * from there, its number tells which one is meant.
   */
  wasTakenBack(path: string, file: string): boolean {
    const { manifest } = this.engine;
    const there = manifest.at(path);
    if (there) return there.isWithdrawn === true;
    const head = manifest.head(file);
    return head?.isWithdrawn === true && !isNewer(manifest.get(file)?.serverRevId ?? head.revId, head.revId);
  }

  /**
   * Whether somebody has taken a file away on this device, and the others have heard of that last. With a hash, also whether they
   * are still to hear that one is gone which held this.
   */
  wasDeletedHere(file: string, contentHash?: string): boolean {
    const { manifest } = this.engine;
    const entry = manifest.get(file);
    if (entry?.serverRevId == null) return manifest.head(file)?.isDeleted === true;
    return fileState(entry) === "deleted" && entry.baseHash === contentHash;
  }

  /** Whether the owner of a shared folder has published a file again that they had taken back, and did so after this time. */
  wasPublishedSince(file: string, time: number): boolean {
    return (this.engine.departed.publishedAgain.get(file) ?? 0) > time;
  }

  /** What is on its way of a file between this device and the server, or may have arrived by now. */
  underway(file: string): Underway | null {
    const { departed, incoming, manifest, now, setAside, worklist } = this.engine;
    const outgoing = manifest.outgoing(file);
    if (outgoing?.kind === "put" && !outgoing.deleted && !outgoing.blockedReason) return "text";
    // What has lost its place on the server is about to go from here, too, unless its new one comes.
    const isComing = incoming.concerns(null, file) || worklist.homeless.has(file);
    if (isComing || setAside.skippedFiles().includes(file)) return "news";
    // One that is gone here is about to be told, before that lies ready to leave.
    const isLeaving = (outgoing?.kind === "put" && outgoing.deleted) || fileState(manifest.get(file)) === "deleted";
    return isLeaving || departed.isJustTold(file, now()) ? "deletion" : null;
  }

  /** Files of which this device can't take in the last revision just now, also those that it is trying again. */
  passedOver(): ReadonlySet<string> {
    const { setAside, incoming } = this.engine;
    return new Set([...setAside.skippedFiles(), ...incoming.files()]);
  }

  /** What the others had of a file about which somebody is asked, as far as this device keeps it. */
  async keptVersionOf(file: string): Promise<Uint8Array | null> {
    const conflict = this.engine.manifest.get(file)?.conflict;
    return conflict ? keptVersion(this.engine, conflict) : null;
  }

  /** How many files would leave if this device's storage gave them. */
  countUnreadable(): number {
    const { worklist, withheld, resting } = this.engine;
    const isWaiting = (file: string) => worklist.dirty.has(file) && !worklist.arriving.has(file) && !withheld.has(file);
    return resting.refused(UNREADABLE_TRIES).filter(isWaiting).length;
  }

  /** Whether the others keep what is gone here, since nobody has said yet that it was meant. */
  get hasUndecidedDeletions(): boolean {
    return !mayDelete(this.engine);
  }

  /** What the others have of a file comes back. What was changed here lies elsewhere from then on. */
  giveBack(path: string): Promise<void> {
    const { engine, loop } = this;
    return loop.do(async () => {
      const isMeant = (entry: ManifestEntry) => entry.path === null && entry.serverPath === path;
      const entry = engine.manifest.at(path) ?? [...engine.manifest.entries()].find(isMeant);
      if (entry) await giveBack(engine, [entry.file]);
    });
  }

  /** The files that may mean a new file of this device by its name, and not one that others have. */
  writtenBeside(file: NewFile): readonly string[] {
    return writtenBeside(this.engine, file);
  }

  /** Takes back what is ready to leave of a file, which is then looked at anew. */
  holdBack(path: string): void {
    const { engine, loop } = this;
    const withdraw = async () => {
      const entry = engine.manifest.at(path);
      if (entry) await engine.outbox.withdraw([entry.file]);
      engine.lookNow([path]);
    };
    loop.do(withdraw).catch(engine.options.onError);
  }

  /** Whether what others did to the file at a path, or null for any, is still to come, or to be done here. */
  isChanging(path: string | null): boolean {
    const { manifest, incoming, line } = this.engine;
    if (path === null) return line !== "live" || incoming.size > 0;
    const entry = manifest.at(path) ?? manifest.get(manifest.head(path)?.file ?? "");
    const { file = null, serverPath = null, conflict = null } = entry ?? {};
    return line !== "live" || conflict !== null || incoming.concerns(path, file) || incoming.concerns(serverPath, null);
  }

  /** Whoever works here may only read from now on. */
  beginReading(): void {
    const { engine, loop } = this;
    engine.forNobody.begin().catch((error: unknown) => {
      engine.options.onError(error);
      // It stores that as soon as it can.
      loop.wake();
    });
  }

  /** Whatever has changed is at rest: nobody needs to wait for more. */
  hurry(): void {
    this.lookAt(this.quiet.takeAll());
    // What was ready as nothing might leave.
    this.engine.sendNow();
  }

  /** Looks into one of `CONTENT_PARTS` parts of all files, also where nothing shows that they have changed. */
  async readPart(part: number): Promise<void> {
    await this.started;
    const changed = await unseenChanges(this.engine, part);
    if (changed.length > 0) this.look(changed);
  }

  get mayBeOlderCopy(): boolean {
    return this.engine.olderCopy.wasPossible;
  }

  async caughtUp(): Promise<void> {
    await this.started;
    await this.loop.caughtUp();
  }

  async settled(): Promise<void> {
    await this.started;
    this.hurry();
    await this.loop.settled();
  }

  /** Once the records are read and the vault was looked at: no file may stay readable in this device's database. */
  async sealKept(): Promise<void> {
    await this.started;
    if (await this.loop.settled()) await this.engine.revisions.sealKept().catch(this.engine.options.onError);
  }

  async stop(): Promise<void> {
    this.quiet.dispose();
    this.endPassing();
    this.engine.longFiles.dispose();
    this.setConnected(false);
    await this.loop.stop();
  }

  /** What goes first over a new line, but for the account's own members. */
  async buildSubscribe(vaultKey: string): Promise<readonly FileSyncSubscribe[]> {
    await this.started;
    // A server that was restored since has lost what it had taken. It says so only of revisions that this device names.
    if (this.loop.storing) await this.loop.storing;
    return buildSubscribe(this.engine, vaultKey);
  }

  /** Files that wait for somebody to choose a version. */
  conflicts(): readonly SyncConflictSummary[] {
    return conflictsOf(this.engine);
  }

  progress(): EngineProgress {
    const { engine, loop, quiet } = this;
    const unseen = quiet.size + loop.unseen + engine.longFiles.unseen;
    const progress = progressOf(engine, { unseen, unread: loop.unread });
    const failure = this.startFailure ?? loop.failure;
    return {
      ...progress,
      ...(loop.isOutOfRoom && { isOutOfRoom: true }),
      ...(failure !== null && { startFailure: failure }),
      ...(this.startup !== null && { startup: this.startup }),
    };
  }

  /** Both versions of a file in conflict, for the person who chooses. */
  inspectConflict(path: string, conflictId: string, isWhole?: boolean): Promise<ConflictReview> {
    return inspectConflict(this.engine, path, conflictId, isWhole);
  }

  async resolveConflict(request: ConflictResolutionRequest): Promise<ConflictResolutionResult> {
    const { engine, loop } = this;
    try {
      const fetched = await fetchIncoming(engine, request);
      return await loop.do(() => resolveConflict(engine, request, fetched));
    } catch (error) {
      engine.options.onError(error);
      const failure = { stage: "unknown", retryable: true, resolutionApplied: false } as const;
      return { ...request, kind: "retryable-failure", ...failure };
    }
  }

  /** All that another program has deleted. What others have changed since is in conflict with that. */
  private async bringBack(): Promise<void> {
    const { engine, loop } = this;
    const changed = engine.manifest
      .summary()
      .conflicts.filter(({ path, isMeantGone, conflict }) => path === null && !isMeantGone && conflict?.remote);
    await loop.do(() => bringBack(engine));
    for (const entry of changed) {
      const { conflictId } = entry.conflict!;
      await this.resolveConflict({ path: placeOf(entry), conflictId, resolution: "keep-incoming" });
    }
  }

  /** Tries a change of another device again that couldn't be used here. */
  retryQuarantinedRevision(path: string): Promise<void> {
    return this.loop.do(() => this.fetchAgain(path));
  }

  /** Says no more of a change that couldn't be used here. */
  dismissQuarantinedRevision(path: string): Promise<void> {
    return this.loop.do(() => this.engine.setAside.dismiss(path));
  }

  /** Tries again to send what the server didn't take, and asks again what somebody has put off. */
  async retryUploads(): Promise<void> {
    const { outbox, deletions, olderCopy } = this.engine;
    await outbox.unblock();
    deletions.askAgain();
    olderCopy.askAgain();
    // Some have to be sealed anew.
    this.loop.wake();
  }

  setConnected(isConnected: boolean): void {
    const { engine } = this;
    engine.line = isConnected ? "catching-up" : "none";
    if (!isConnected) {
      engine.incoming.clear();
      engine.written.clear();
      engine.remote.lineLost();
      this.loop.lineLost();
    }
    engine.outbox.setConnected(isConnected);
    this.loop.changed();
  }

  handleServerMessage(frame: VaultServerFrame | PutDelay | PutForbidden): void {
    const { engine, loop } = this;
    const isOfShare = frame.type === "put-delayed" || frame.type === "put-forbidden";
    if (!isOfShare && engine.remote.takeAnswer(frame)) return;
    switch (frame.type) {
      case "file-sync-catch-up":
        for (const revision of frame.revisions) engine.receive(revision);
        engine.incoming.push({ kind: "page", catchUpId: frame.catchUpId, needsAll: engine.addressing === "by-file" });
        break;
      case "file-sync-ok":
        for (const revision of frame.changes) engine.receive(revision);
        engine.incoming.push({ kind: "all", missingLocal: frame.missingLocal });
        break;
      case "file-revision":
        engine.receive(frame.revision);
        break;
      case "file-head":
        // Whoever asked waits no longer, and nobody would ask again.
        if (frame.revision) engine.receive(frame.revision);
        break;
      case "file-revision-renamed":
        engine.receive(frame.toRevision);
        engine.receive(frame.fromRevision);
        break;
      case "put-delayed":
      case "put-forbidden":
      case "file-revision-ack":
      case "file-revision-conflict":
      case "file-revision-rename-ack":
        loop.answer(frame);
        break;
      case "error":
        if ("clientSeq" in frame) loop.answer(frame);
        break;
    }
    loop.wake();
    engine.options.onProgress?.();
  }

  /** What may travel from now on goes both ways. What may no longer stays as it is, here and on the server. */
  private async takeRules(places: readonly string[]): Promise<void> {
    const { engine, loop } = this;
    const isAll = places.includes(ROOT);
    if (isAll) await engine.ignoreRules.load(engine.vault.fs);
    // What the storage had no room to note of a file would be lost as that goes to a share, and the file a new one there.
    await settleApplying(engine, engine.manifest.entries());
    const handedOver = await filesHandedOver(engine);
    await missDeleted(
      engine,
      [...handedOver].filter((file) => !engine.handedOver.has(file)),
    );
    engine.handedOver.replace(handedOver);
    // Where files lie by now tells which of the revisions below are the vault's.
    await loop.lookAtOnce(isAll ? await scan(engine) : places);
    const folders = new Set(places);
    // Of a look at the whole vault, nobody knows which files a share had.
    for (const file of isAll ? [] : engine.worklist.dirty) {
      const { path = null, serverRevId } = engine.manifest.get(file) ?? {};
      if (path !== null && serverRevId === null && isBelow(path, folders)) engine.olderCopy.returns(file);
    }
    for (const { path, reason } of engine.setAside.list()) {
      const isRule = reason === "custom-ignore" || reason === "moved-to-share" || reason === "made-private";
      const last = engine.manifest.get(engine.manifest.head(path)?.file ?? "");
      // Its file lies where the share doesn't take it, such as a private note.
      const isOfVault = reason === "moved-to-share" && last?.serverPath === path && !isCarriedByShare(engine, last);
      if (isRule && (isOfVault || refusalOfPath(engine, path) !== reason)) await this.fetchAgain(path);
    }
    // What was ready to leave may have had to wait for the rules.
    engine.sendNow();
  }

  private async fetchAgain(path: string): Promise<void> {
    const { engine } = this;
    const file = engine.setAside.skippedFile(path) ?? engine.manifest.head(path)?.file ?? undefined;
    await engine.setAside.release(path);
    // A share's next line begins after it, unless it is told that something is missing.
    const isOutOfReach = file === undefined || engine.line === "none";
    if (isOutOfReach && engine.remote.fetchUnknown) return engine.remote.fetchUnknown();
    // Without a line, the next one brings it.
    const revision = engine.line === "none" ? null : await engine.remote.askForHead(path, file);
    if (!revision) return;
    engine.receive(revision);
    // This device may have the file elsewhere, and must not send it from there before this is taken in.
    const item = engine.incoming.revision(revision.revId);
    const meta = item?.file === null ? await engine.remote.openMeta(revision).catch(() => null) : null;
    if (item && meta) item.file = meta.file;
  }

  /** Tries until this device's storage gives what it knows. */
  private async start(): Promise<void> {
    const { engine, loop } = this;
    for (;;) {
      try {
        await this.loadManifest();
        await engine.setAside.load();
        await engine.unfinishedReports.load();
        // A shared folder has those of its vault, which begins first.
        if (!engine.options.before) await engine.passedClashes.load();
        await engine.privatePlaces.load();
        await engine.secretContents.load();
        await engine.forNobody.load();
        this.enter("recovering-changes");
        await settleApplying(engine);
        this.enter("restoring-queue");
        await engine.outbox.unblock("storage-full");
        await engine.olderCopy.load();
        await engine.deletions.load();
        await engine.firstMeeting.load();
        this.enter("preparing-uploads");
        await engine.worklist.fill();
        resumeWithdrawals(engine);
        await engine.ignoreRules.load(engine.vault.fs);
        engine.handedOver.replace(await filesHandedOver(engine));
        this.enter("checking-local");
        loop.look(await scan(engine));
        for (const head of engine.worklist.left) engine.setTimer(() => this.leaveAfterStart(head), LEFT_BEHIND_MS);
        this.enter(null);
        this.tellStart(null);
        return loop.begin();
      } catch (error) {
        engine.options.onError(error);
        this.tellStart(messageOf(error));
        if (!(await loop.rest(START_RETRY_MS))) return;
      }
    }
  }

  private async loadManifest(): Promise<void> {
    const { state, vaultId } = this.engine.options;
    const prefixes = [STATE_KEYS.file, STATE_KEYS.head, STATE_KEYS.outbox];
    const counts = await Promise.all(prefixes.map((prefix) => state.count?.(vaultId, prefix) ?? 0));
    const total = counts.reduce((sum, count) => sum + count, 0);
    await this.engine.manifest.hydrate((completed) => {
      if (completed <= total) this.enter("loading-manifest", { completed, total });
    });
    const { options, manifest } = this.engine;
    for (const { file, wentToShare, lastUploadedAt, lastAppliedRemoteAt } of manifest.entries()) {
      if (wentToShare) this.departed.givenToShare.add(file);
      // The vault may have yet to miss it, and another device may have moved it on from the folder by then.
      const isFromHere = lastUploadedAt !== null || lastAppliedRemoteAt === null;
      if (isFromHere) options.before?.recallGiven(file);
    }
  }

  private enter(phase: StartPhase | null, counts: Omit<StartProgress, "phase"> = {}): void {
    this.startup = phase && { phase, ...counts };
    this.engine.options.onProgress?.();
  }

  private tellStart(failure: string | null): void {
    if (failure === this.startFailure) return;
    this.startFailure = failure;
    this.engine.options.onProgress?.();
  }

  private createInternals(
    options: EngineOptions,
    createRemote: (manifest: StoredManifest) => SyncRemote,
  ): EngineInternals {
    // A window's own one can't be called as a method of anything else.
    const { vaultId, vault, state, handwriting, now, setTimer = (...timer) => setTimeout(...timer) } = options;
    const manifest = new StoredManifest(state, vaultId, (entry) => passOn(this.engine, entry));
    const renamedFolders = new RenamedFolders(vault.fs, now);
    // It hears of each change before those who then ask how things stand.
    const secretContents = new RecentKeys(state, vaultId, STATE_KEYS.secretContent, now);
    const worklist = new Worklist(manifest, {
      onMove: (from, to) => {
        options.before?.followMove(from, to);
        if (this.engine.departed.published.size === 0 || !canBeMarked(to)) return;
        this.loop.do(() => revealFollowing(this.engine, to)).catch(options.onError);
      },
      onSecret: (path) => options.before?.takeMark(path),
      onSecretGone: (contentHash) => secretContents.keep(contentHash).catch(options.onError),
      onLeft: (path) => remote.makeWayInShare(path, null),
      onNoneGone: () => this.engine.deletions.noneGone(this.engine.missing),
    });
    const remote = createRemote(manifest);
    const outbox: FileOutbox = new FileOutbox({
      ...options,
      manifest,
      onStateChange: () => {
        this.loop.changed();
        options.onProgress?.();
      },
      wire: remote,
      // What may have arrived before goes first, also while there is news to take in.
      canPublish: (entry) =>
        ((this.engine.line === "live" || this.engine.written.has(entry.file)) && !isOutOfPlace(this.engine, entry)) ||
        outbox.mayHaveArrived(entry.file),
    });
    // A video is refused beside the loop, or turns out not to have left before the last start. Whoever waits for it must
    // not do so for ever. What is taken back there, such as a deletion whose content a full server refuses, is sealed anew.
    const isNews = (entry: FileOutboxEntry | null) =>
      !entry || entry.blockedReason || (entry.kind === "put" && entry.blobRef);
    manifest.onChange(({ outbox: changed, files }) => {
      for (const [file, entry] of files ?? []) if (entry?.serverRevId !== null) this.engine.olderCopy.hasSettled(file);
      if ([...(changed?.values() ?? [])].some(isNews)) this.loop.wake();
    });
    const incoming = new IncomingQueue();
    const ignoreRules = new IgnoreRules();
    return {
      options,
      vault,
      handwriting,
      manifest,
      revisions: new StoredRevisions(state, vaultId, options.baseKey),
      unfinishedReports: new UnfinishedReports(state, vaultId),
      passedClashes: this.passedClashes,
      privatePlaces: new PrivatePlaces(state, vaultId, now),
      secretContents,
      keptBefore: new Map(),
      ignoreRules,
      outbox,
      worklist,
      incoming,
      remote,
      downloads: new Downloads(),
      joining: new Set(),
      missing: new Map(),
      unreadable: new Map(),
      withheld: new Map(),
      handedOver: new Handovers(),
      written: new Set(),
      departed: this.departed,
      renamedFolders,
      placeInRenamed: (file) => renamedFolders.placeFor(file),
      lastInRenamed: (file) => renamedFolders.lastBeside(file),
      line: "none",
      now,
      tookIn: () => this.loop.tookIn(),
      addressing: remote.addressing,
      lineageOf: (revision) => remote.lineageOf(revision),
      ...(options.isPersonal && { isPersonal: options.isPersonal }),
      ...(options.noteOf && { noteOf: options.noteOf }),
      onError: options.onError,
      livesElsewhere: (number, { contentHash: baseHash }, besides) =>
        options.livesElsewhere?.({ number, noteId: null, baseHash, besides }) === true,
      wasGivenToShare: (file) => remote.addressing === "by-path" && this.departed.givenToShare.has(file),
      isHeldElsewhere: (before, { contentHash: baseHash, inode }) => {
        // Whoever moved the file out can't have had what was written in it here since, although the vault may know that.
        const isNews = baseHash !== null && this.departed.hasOnlyHeldElse(before, baseHash);
        const meant = isNews ? { besides: inode } : { before };
        return options.livesElsewhere?.({ ...meant, noteId: null, baseHash }) === true;
      },
      isSuccessor: async ({ file, path, noteId, serverRevId }) => {
        if (path === null || (options.before && noteId !== null)) return false;
        const before = await acceptedContent(this.engine, file, serverRevId);
        const here = await readOrNull(vault.fs, path);
        if (!before || !here) return false;
        const formerId = noteIdIn(path, before);
        const isVersion = isVersionOf(before, here);
        if (options.before) return !isVersion && formerId !== null && options.before.isOutside(formerId);
        // A member has deleted theirs, and begun another note, in which no line of it is left.
        return (formerId === null ? !isVersion : formerId !== noteId) && partLeftIn(here, before) === 0;
      },
      isOtherInVault: (path, file) => options.before?.isOtherFile(path, file) === true,
      memberLabel: () => remote.memberLabel?.() ?? null,
      isReadOnly: () => remote.isReadOnly,
      mayWithdraw: () => remote.mayWithdraw,
      asksAboutLeftovers: () => options.isInOlderCopy === true && options.askForLeftovers !== undefined,
      isForNobody: (path, entry) => this.engine.forNobody.covers(path, entry),
      followForNobody: (from, to) => this.engine.forNobody.follow(from, to),
      isPrivatePlace: (path) => options.before?.isPrivatePlace(path) === true,
      sharedContent: (path, file) => remote.sharedContent(path, file),
      broughtContent: (path, file) => this.departed.contentBroughtTo(path, file),
      isInShareAs: (path, file) => remote.placeInShare(path, null, file) === path,
      isSyncedHere: (path) =>
        remote.refusalOf(path) === null && !ignoreRules.has(path) && remote.isOfAnother?.(path) !== true,
      isShared: (path) => remote.refusalOf(path) === "moved-to-share",
      createNumber: (path, noteId) =>
        remote.addressing === "by-file"
          ? freeNumber(manifest, path)
          : (this.numberBroughtTo(path, noteId) ?? bytesToHex((options.randomBytes ?? secureRandomBytes)(16))),
      deletions: new DeletionQuestion({
        ...options,
        gone: worklist.gone,
        placeOf: (file) => placeOf(manifest.get(file)!),
        bringBack: () => this.bringBack(),
        wake: () => this.loop.wake(),
      }),
      olderCopy: new OlderCopy({
        ...{ ...options, manifest, addressing: remote.addressing },
        do: (work) => this.loop.do(work),
      }),
      firstMeeting: new FirstMeeting(state, vaultId),
      forNobody: new ForNobody({
        ...{ state, scope: vaultId, remote },
        lookAtAll: async () => this.loop.look(await scan(this.engine)),
      }),
      excludedByName: new ExcludedByName(remote),
      longFiles: new LongFiles({
        ...options,
        remote,
        fs: vault.fs,
        lookNow: (paths) => this.loop.look(paths, true),
        couldNotRead: (path, error) => this.engine.couldNotRead(path, error),
        guard: (file, work) => this.engine.guard(file, work),
        wake: () => {
          this.loop.wake();
          // For one that has to stay here there is nothing more to do.
          options.onProgress?.();
        },
      }),
      lookNow: (paths) => this.loop.look(paths, true),
      fetchLater: (path, ms) => {
        // Each line brings what was passed over, too, and would have it fetched once more each time from then on.
        const due = now() + ms;
        if ((this.toFetch.get(path) ?? Number.POSITIVE_INFINITY) <= due) return;
        this.toFetch.set(path, due);
        setTimer(() => {
          if (this.toFetch.get(path) !== due) return;
          this.toFetch.delete(path);
          // The next line brings it by itself.
          const isDue = this.engine.line !== "none" && this.engine.setAside.has(path);
          if (isDue) this.loop.do(() => this.fetchAgain(path)).catch(options.onError);
        }, ms);
      },
      lookLater: (paths, ms) => void setTimer(() => this.loop.look(paths), ms + EARLY_MS),
      couldNotRead: (path, error) => {
        options.onError(error);
        const { unreadable, lookLater } = this.engine;
        if (!unreadable.has(path)) unreadable.set(path, now());
        lookLater([path], UNREADABLE_MS);
      },
      receive: (revision, { isAnswer, file = null } = { isAnswer: false }) => this.receive(revision, isAnswer, file),
      setAside: new SetAside(
        new SuppressedPathStore(state, vaultId),
        ({ path, reason, problem }) =>
          // What is wrong with a revision stays so. An earlier version of this application knew fewer kinds of files.
          (reason === "invalid-revision" && problem !== "path") ||
          refusalOfPath({ vault, ignoreRules, remote }, path) === reason,
        () => options.onProgress?.(),
      ),
      awaited: new Map(),
      resting: new Resting(now, (ms) => void setTimer(() => this.loop.wake(), ms + EARLY_MS)),
      shareWaits: new ShareWaits(
        remote,
        options.before,
        now,
        setTimer,
        () => this.loop.wake(),
        (file) => this.departed.foundOutside.has(file),
      ),
      sendNow: () => void outbox.drain().catch(options.onError),
      guard: async (file, work) => {
        const { mark } = manifest.get(file) ?? {};
        try {
          const result = await work();
          this.engine.resting.delete(file);
          // It has changed since it was seen: whether it may leave is yet to be found out.
          if (result === null) return null;
          if (this.engine.withheld.get(file) === "private-note") releaseWhatNotesShow(this.engine);
          this.engine.withheld.delete(file);
          return result;
        } catch (error) {
          if (error instanceof LineLostError) throw error;
          // A note that left meanwhile has told whose it is.
          if (isErrorNamed(error, "UndecidedError") && manifest.get(file)?.mark !== mark) return null;
          const { failures } = this.engine.resting.add(file);
          if (error instanceof WithheldError) await this.withhold(file, error.code, failures);
          else if (!isErrorNamed(error, "UndecidedError")) options.onError(error);
          // Its owner's other devices needn't wait for that.
          else if (failures >= UNDECIDED_TRIES) await this.withhold(file, "undecided", failures);
          return null;
        }
      },
      setTimer,
    };
  }

  private async withhold(file: string, reason: ShareRefusal, times: number): Promise<void> {
    const { engine } = this;
    if (reason === "private-asset") {
      await markSecret(engine, file, "unless shown").catch(engine.options.onError);
      const { mark, path = null } = engine.manifest.get(file) ?? {};
      if (mark === "shared" && path !== null) {
        engine.resting.delete(file);
        return engine.lookNow([path]);
      }
    }
    // A private note that has another ending by now is a file like any other.
    const entry = reason === "private-note" ? engine.manifest.get(file) : undefined;
    if (entry && !markOf(engine, entry)) await markSecret(engine, file).catch(engine.options.onError);
    if (times <= UNDECIDED_TRIES) {
      // A note gets its id in a moment. Until then, the vault isn't to bring it to the owner's other devices, where it would
      // get another one.
      if (reason === "missing-note-identity") return;
      if (reason === "sidecar-owner-unavailable" && (await this.isNoteMoving(file))) return;
    }
    const isKnown = engine.withheld.get(file) === reason;
    engine.withheld.set(file, reason);
    if (!isKnown) engine.options.onWithheld?.(engine.manifest.get(file)?.path ?? null, reason);
    // Nobody hears yet what was chosen for it. Whoever has chosen needs the report no more.
    const settles = engine.manifest.get(file)?.settles;
    if (settles) await removeSections(engine, settles.report, settles.sections).catch(engine.options.onError);
    if (reason === "private-note" && !isKnown) await doubtNote(engine, file).catch(engine.options.onError);
  }

  /**
   * Whether the note beside a new file is yet to come here: whoever makes both may write the file first. Or whether that of
   * one that the others have lies outside this shared folder as well: another device may have moved both there, as the folder
   * is about to hear.
   */
  private async isNoteMoving(file: string): Promise<boolean> {
    const { manifest, now, options, vault } = this.engine;
    const entry = manifest.get(file);
    if (entry?.path == null) return false;
    const note = manifest.at(noteBeside(entry.path));
    // What has lain there without one for long goes on to do so.
    if (entry.serverRevId === null) return !note && now() - (entry.changedAt ?? entry.mtime) < JUST_MADE_MS;
    if (note?.noteId == null) return false;
    // The vault has one that is private, and takes it for one outside.
    const text = await readOrNull(vault.fs, note.path!);
    return !(text && isHiddenNote(note.path!, text)) && (await options.before?.isOutside(note.noteId)) === true;
  }

  private receive(received: FileRevision, isAnswer: boolean, sent: string | null): void {
    const { engine, loop } = this;
    const opening = Promise.resolve();
    // Elsewhere another file may have taken the path.
    const file = engine.addressing === "by-file" ? sent : null;
    const unopened = { opened: null, opening, meta: null, isCompared: false, isBegun: false };
    const untried = { looks: 0, awaitsNote: false };
    const item: WaitingRevision = { kind: "revision", received, isAnswer, file, ...unopened, ...untried };
    if (isAnswer) engine.incoming.unshift(item);
    else engine.incoming.push(item);
    item.opening = openRevision(engine, item);
    void item.opening.then(() => loop.wake());
  }
}

/** A note that follows another device into a shared folder. */
interface Follower {
  readonly entry: PresentEntry;
  readonly to: string;
  readonly broughtBy: string;
  /** What the server had of it last. */
  readonly bytes: Uint8Array | null;
  /** The same if that device has taken it off the server already. */
  readonly deleted: Awaited<ReturnType<typeof versionBeforeDeletion>>;
  readonly isPrivate: boolean;
}

/**
 * What both sides began with if a note changed here that another device has taken away from its place, maybe to a shared
 * folder, and where it lay on the server: here, somebody may have moved it on since. Null for all else.
 */
async function versionBeforeDeletion(engine: EngineInternals, { conflict }: ManifestEntry) {
  if (conflict?.remote !== null) return null;
  const bytes = await keptBytes(engine, conflict.evidenceRefs?.ancestorBytesRef);
  const deletion = [...engine.manifest.heads()].find(({ revId }) => revId === conflict.remoteRevId);
  return bytes && { bytes, path: deletion?.path };
}

/** Whether a file has changed here that another device has taken off the server, as this one hears in a moment. */
function isChangedAndGone({ incoming }: EngineInternals, { path, contentHash, baseHash }: ManifestEntry): boolean {
  const isDeletion = ({ received }: WaitingRevision) => received.deleted && received.path === path;
  return contentHash !== baseHash && incoming.revisions().some(isDeletion);
}

/** Whether another file may have the place of this one, which somebody has moved on. */
async function isReplaced({ vault }: EngineInternals, entry: PresentEntry): Promise<boolean> {
  const there = await vault.fs.stat(entry.path);
  if (there === null) return false;
  if (entry.noteId !== null) return !(await hasNoteAt(vault.fs, entry.path, entry.noteId));
  return there.inode !== entry.inode && !isAsSeen(entry, there);
}

/** Whether something else had the place of a new note here before that could be written: then it is another file. */
function isBeforeWrite({ serverRevId, conflict, applying }: ManifestEntry, seen: SeenFile | undefined): boolean {
  const isNew = serverRevId === null && !conflict && applying !== undefined;
  return isNew && seen !== undefined && seen.contentHash !== applying.contentHash;
}

/** Whether a file went into a shared folder after it had this content. */
function isSharedSince({ versions }: FileHistory, contentHash: string): boolean {
  return versions.slice(0, Math.max(versions.indexOf(contentHash), 0)).includes(SHARED);
}

/**
 * Whether a version of a folder that is shared no longer is in what both agreed on since, or was that earlier. What the file
 * held before it went into the folder may have come back there.
 */
function hasComeWith({ versions, inShare = [] }: FileHistory, agreed: string, contentHash: string): boolean {
  const agreedAt = versions.indexOf(agreed);
  if (agreedAt < 0) return false;
  const begin = versions.findIndex((version, at) => at > agreedAt && (version === null || version === SHARED));
  const isNamedAt = (at: number) => inShare[at]?.some((after) => isAfter({ after }, contentHash)) === true;
  const since = versions.slice(0, begin < 0 ? versions.length : begin);
  return since.some((version, at) => at >= agreedAt && (version === contentHash || isNamedAt(at)));
}

function secureRandomBytes(count: number): Uint8Array {
  return crypto.getRandomValues(new Uint8Array(count));
}

import { isMissingEntryError } from "../../../shared/fs/errors";
import { fileNameOf, fileOfStub, folderOf, isInFolder, isMarkdownPath } from "../../../shared/fs/paths";
import type { IVaultFs, VaultFsEntry, VaultFsStat } from "../../../shared/fs/types";
import { hashOfFile, sha256Hex } from "../../../shared/json/digest";
import { runWithConcurrency } from "../../../shared/run-with-concurrency";
import { Slices } from "../../../shared/slices";
import type { SeenFile } from "../../records/sync/apply";
import { COARSE_TIME_MS, LONGEST_READ_BYTES, MOVE_WINDOW_MS } from "../../records/sync/constants";
import type { Doubt, ManifestEntry } from "../../records/sync/manifest";
import { NOTE_COMPANION_SUFFIXES, pathBesideNote } from "../../vault/data-layer/vault-files";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { extensionOf } from "../../vault/fs/classification";
import { timesOf } from "../apply/local-files";
import { areOtherNotes, hasNoteAt, identityIn, noteIdIn, partLeftIn } from "../apply/note-identity";
import { isHiddenNote, isPublished, withMark } from "../apply/private-note";
import { canBeMarked, isTakenBack, noteOf } from "../apply/secrecy";
import { isDirty, isStillOwn, NOWHERE, newManifestEntry, withFormerNames } from "../safety/manifest-entry";
import { acceptedContent, rememberGone } from "./accepted-content";
import { hasNumberOf, hasNumberOfSecret, isBornSecret, isMadeOfDoubtful, isOfHiddenNote } from "./file-marks";
import { type FilesByNumber, filesAcross, filesByNumber, hasCrossed, hasMadeWay } from "./files-across";
import type { EngineInternals } from "./internals";
import type { LongFiles } from "./long-files";
import { joinFromShare, takePlaceOfLeft } from "./moved-out";
import { namesakesOf, textAt, textMovedFrom } from "./moved-text";
import { placeOf } from "./progress";
import { preserveReplacedBase } from "./replaced-base";
import type { Sight } from "./sight";
import { bringLate } from "./step-aside";
import { settleForgotten } from "./unfinished-reports";
import { untilGone } from "./until-gone";

/** Whatever this device's storage refuses is tried again after this time. */
export const UNREADABLE_MS = 5000;
/** For so long, one that this device's storage doesn't give may be a file that was moved. */
const UNREADABLE_MOVE_MS = 60_000;
const READ_AT_ONCE = 8;
const STATS_AT_ONCE = 128;
const NEW_FILES_AT_ONCE = 500;

/**
 * Looks at what is at these paths, and finds out which file is which: by its place, unless another note lies there, else
 * by its bytes, else by its note's id. A file that is nowhere may still turn up, so it counts as deleted only at the
 * second look. Calls `onRead` for each file that it has looked into.
 */
export async function observe(
  engine: EngineInternals,
  paths: ReadonlyMap<string, boolean>,
  onRead: () => void = () => {},
): Promise<void> {
  await new Observation(engine, paths, onRead).run();
}

class Observation {
  /** Null where nothing is. */
  private readonly sights = new Map<string, Sight | null>();
  private readonly byInode = new Map<number, string>();
  /** The files in folders, by their numbers. */
  private readonly inodes = new Map<string, ReadonlyMap<number, string>>();
  private allInodes: ReadonlyMap<number, string> | null = null;
  private newNotes: readonly string[] | null = null;
  private inShares: ReturnType<typeof notesInShares> | null = null;
  private across: Promise<FilesByNumber> | null = null;
  private notes: Promise<FilesByNumber> | null = null;
  private readonly unreadable = new Set<string>();
  /** Of new files, this device's storage doesn't give some yet. Null until all was looked at. */
  private hasUnread: boolean | null = null;
  /** Where another note lies now than the private one that was there, as their texts tell. */
  private readonly replaced = new Set<string>();
  private readonly files = new Map<string, ManifestEntry | null>();
  /** What was known of these files as they were looked at. */
  private readonly known = new Map<string, ManifestEntry>();
  /** The links in each folder; null for one that isn't there. */
  private readonly links = new Map<string, ReadonlySet<string> | null>();
  private readonly slices = new Slices();

  constructor(
    private readonly engine: EngineInternals,
    /** With those whose files are read even if they seem unchanged. */
    private readonly paths: ReadonlyMap<string, boolean>,
    private readonly onRead: () => void,
  ) {}

  async run(): Promise<void> {
    await this.lookAtAll(await this.expand([...this.paths.keys()]));
    // Where a file came from, nobody may have said yet.
    for (let others = await this.unseenCandidates(); others.size > 0; others = await this.unseenCandidates()) {
      await this.lookAtAll([...others]);
    }
    for (const [path, sight] of this.sights) if (!sight) this.engine.worklist.nameFreed(path);
    await this.restIfDue();
    await this.assign();
    this.expire();
    await runWithConcurrency([...this.files], READ_AT_ONCE, ([file, entry]) => this.keepReplaced(file, entry));
    if (this.files.size === 0) return;
    await settleForgotten(this.engine, this.files);
    await this.rememberTakenBack();
    await this.noteMoves();
    this.followRenamed();
    await this.store();
    await bringLate(this.engine);
    const { addressing, privatePlaces } = this.engine;
    for (const { path, mark } of [...this.files.values()].filter((entry) => entry !== null)) {
      if (path === null || !privatePlaces.has(path)) continue;
      // The vault goes on remembering where a private note was. A share has only left the name to one.
      if (mark === "secret" || (addressing === "by-file" && !canBeMarked(path))) await privatePlaces.settle(path);
    }
  }

  private async noteMoves(): Promise<void> {
    const { manifest, renamedFolders } = this.engine;
    const moves = [...this.files].flatMap(([file, entry]) => {
      const [from, to] = [manifest.get(file)?.path, entry?.path];
      return from != null && to != null && from !== to ? [{ from, to }] : [];
    });
    const listFiles = (folder: string) =>
      [...manifest.entries()].flatMap(({ path }) => (path !== null && isInFolder(path, folder) ? [path] : []));
    await renamedFolders.takeMoves(moves, listFiles);
  }

  /** What names a file that another program has renamed is to follow. Notes are known by their ids. */
  private followRenamed(): void {
    const { manifest, vault } = this.engine;
    const moves = [...this.files].flatMap(([file, entry]) => {
      const { path: from = null, lastSeenAt = 0 } = manifest.get(file) ?? {};
      const to = entry?.path ?? null;
      if (from === null || to === null || from === to || entry?.isOwn || !canBeMarked(from)) return [];
      const isOurs = [from, to].some((path) => (vault.writtenAt?.(path) ?? 0) > lastSeenAt);
      return isOurs ? [] : [{ from, to }];
    });
    if (moves.length > 0) vault.renamedOutside?.(moves);
  }

  private async rememberTakenBack(): Promise<void> {
    for (const [file, entry] of this.files) {
      const before = entry === null ? this.engine.manifest.get(file) : undefined;
      if (before && isTakenBack(this.engine, before)) await rememberGone(this.engine, before);
    }
  }

  /** Thousands of new files go to the disk part by part: after a crash, the next look finds the rest again. */
  private async store(): Promise<void> {
    const { manifest } = this.engine;
    const added = [...this.files].filter(([file]) => !manifest.get(file));
    const later = added.slice(NEW_FILES_AT_ONCE);
    for (const [file] of later) this.files.delete(file);
    const last: ManifestEntry[] = [];
    await manifest.write(() => {
      for (const [file, entry] of this.files) {
        const present = manifest.get(file);
        if (present) last.push(present);
        // What a full server refused may just be leaving again: then there is a deletion to tell.
        const before = entry === null && this.mayLeave(file) ? manifest.get(file) : undefined;
        if (before) this.files.set(file, { ...before, ...NOWHERE });
        else if (entry) this.files.set(file, withNoted(entry, this.known.get(file)!, manifest.get(file)));
      }
      return { files: this.files, outbox: this.outdated() };
    });
    await this.lookAgainAt(last.filter((entry) => this.isMovedOver(entry)));
    for (let from = 0; from < later.length; from += NEW_FILES_AT_ONCE) {
      await manifest.write({ files: new Map(later.slice(from, from + NEW_FILES_AT_ONCE)) });
    }
  }

  /**
   * Whether a shared folder has found a file meanwhile that was at its place until now, and has another number of the storage
   * than what lies there: that is a new one.
   */
  private isMovedOver({ file, path, contentHash, inode }: ManifestEntry): boolean {
    const { departed, manifest } = this.engine;
    const entry = manifest.get(file);
    if (path === null || entry?.path !== path || this.replaced.has(path)) return false;
    const isChanged = entry.contentHash !== contentHash && entry.inode !== inode;
    return isChanged && departed.movedOver.has(file) && departed.movedOver.get(file) === inode;
  }

  private async lookAgainAt(entries: readonly ManifestEntry[]): Promise<void> {
    if (entries.length === 0) return;
    await this.engine.manifest.write({ files: new Map(entries.map((entry) => [entry.file, entry])) });
    this.engine.lookNow(entries.map(({ path }) => path!));
  }

  private async keepReplaced(file: string, entry: ManifestEntry | null): Promise<void> {
    const { manifest, options, lookLater } = this.engine;
    try {
      if (entry) await preserveReplacedBase(this.engine, entry);
    } catch (error) {
      options.onError(error);
      const path = entry?.path ?? null;
      if (path === null || manifest.get(file)?.path !== path) return;
      // As long as nothing is known of the change, the old text stays with this device.
      this.files.delete(file);
      lookLater([path], UNREADABLE_MS);
    }
  }

  /** What the server didn't take is sealed anew once it is something else. */
  private outdated(): ReadonlyMap<string, null> {
    const { manifest } = this.engine;
    const isChanged = ([file, entry]: readonly [string, ManifestEntry | null]) => {
      const before = manifest.get(file);
      return before?.path !== entry?.path || before?.contentHash !== entry?.contentHash;
    };
    const changed = [...this.files].filter(([file]) => manifest.outgoing(file)?.blockedReason).filter(isChanged);
    return new Map(changed.map(([file]) => [file, null]));
  }

  /** The files that a path stands for: a folder for all that is or was in it. */
  private async expand(paths: readonly string[]): Promise<string[]> {
    const { engine } = this;
    const { fs } = engine.vault;
    const all = new Set<string>();
    const folders = new Set<string>();
    const take = (path: string) => (engine.isSyncedHere(path) ? all.add(path) : engine.excludedByName.add(path));
    for (let from = 0; from < paths.length; from += STATS_AT_ONCE) {
      const part = paths.slice(from, from + STATS_AT_ONCE);
      const stats = await Promise.all(part.map((path) => (engine.manifest.at(path) ? null : fs.stat(path))));
      for (const [index, path] of part.entries()) {
        const kind = stats[index]?.kind;
        if (kind === "dir") {
          for await (const entry of untilGone(fs.walk(path))) if (entry.kind === "file") take(entry.path);
        } else if (kind === "file") take(path);
        else {
          all.add(path);
          engine.excludedByName.forget(path);
        }
        if (kind !== "file") folders.add(path);
      }
    }
    for (const { path } of folders.size > 0 ? engine.manifest.entries() : []) {
      if (path !== null && isBelow(path, folders)) all.add(path);
    }
    const files = new Set([...all].filter((path) => engine.isSyncedHere(path)));
    // Nobody reads a folder, which may only have been made since the storage gave nothing there.
    for (const path of paths) if (!files.has(path)) this.nothingToRead(path);
    return [...files];
  }

  private nothingToRead(path: string): void {
    const { forNobody, manifest, unreadable } = this.engine;
    unreadable.delete(path);
    // Whether a file has gone from there for nobody else is asked once it is nowhere.
    if (!manifest.at(path)) forNobody.seen(path);
  }

  private async lookAtAll(paths: readonly string[]): Promise<void> {
    await runWithConcurrency(paths, READ_AT_ONCE, (path) => this.lookAt(path));
    const copied = this.copiedOf(paths);
    await runWithConcurrency(copied, READ_AT_ONCE, (path) => this.lookAt(path));
    for (const path of new Set([...paths, ...copied])) {
      await this.restIfDue();
      if (await this.isReplaced(path)) this.replaced.add(path);
    }
  }

  /**
   * Where the notes lie of which new ones seem to be copies. Somebody may have moved such a note after it was looked at, and
   * before its new place was: taken for a copy, it would be another file for everybody else.
   */
  private copiedOf(paths: readonly string[]): readonly string[] {
    const { manifest } = this.engine;
    const copied = new Set<string>();
    for (const path of paths) {
      const noteId = this.sights.get(path)?.noteId ?? null;
      if (noteId === null || manifest.at(path)) continue;
      for (const { path: other } of someOf(manifest.withNoteId(noteId))) {
        if (other !== null && this.sights.get(other)?.noteId === noteId) copied.add(other);
      }
    }
    return [...copied];
  }

  private async restIfDue(): Promise<void> {
    if (this.slices.due()) await this.slices.rest();
  }

  private async lookAt(path: string): Promise<void> {
    const { vault, manifest, unreadable, longFiles } = this.engine;
    try {
      const sight = await lookAtFile(vault.fs, path, manifest.at(path), this.paths.get(path), longFiles);
      if (sight === undefined) this.unreadable.add(path);
      else {
        this.sights.set(path, sight);
        if (sight?.inode !== undefined) this.byInode.set(sight.inode, path);
        if (sight) unreadable.delete(path);
        else this.nothingToRead(path);
      }
    } catch (error) {
      this.unreadable.add(path);
      this.engine.couldNotRead(path, error);
    }
    this.onRead();
  }

  /** Members of a shared folder, too, give their notes the names of private ones. */
  private async isReplaced(path: string): Promise<boolean> {
    const { departed, manifest, options, outbox, remote, withheld } = this.engine;
    const [entry, sight] = [manifest.at(path), this.sights.get(path)];
    if (!entry || !sight || entry.contentHash === sight.contentHash) return false;
    const isMovedOver = departed.movedOver.has(entry.file) && departed.movedOver.get(entry.file) === entry.inode;
    if (isMovedOver && entry.inode !== sight.inode) return true;
    if (entry.isWithdrawn && (await this.isBesideAnother(path))) return true;
    // Under the number of what its owner keeps to themselves, it would replace that on their other devices.
    // After a start, only what the others were told of it says so.
    const isTakenNote = isMarkdownPath(path) && !entry.isWithdrawn && isTakenBack(this.engine, entry);
    const wasKeptHere = isTakenNote || withheld.get(entry.file) === "private-note";
    // One that has yet to leave may turn out to be private, and lie elsewhere in the vault by now.
    const isUnsent = options.before !== undefined && entry.serverRevId === null && !outbox.mayHaveArrived(entry.file);
    // Nor does a note that a member has put there since belong to one that its owner has taken back.
    const isTakenFrom = isMarkdownPath(path) && entry.isWithdrawn === true && !remote.mayWithdraw;
    if (isTakenFrom && (await this.engine.isSuccessor?.({ ...entry, noteId: sight.noteId }))) return true;
    if (entry.noteId !== null && sight.noteId === null) {
      if (wasKeptHere || isUnsent) return true;
      // The note that had the place has left the folder, or has come to a shared one, and has taken its number along.
      if (await options.before?.isOutside(entry.noteId, entry.inode)) return true;
      // A program may have taken the ids out of thousands of notes.
      this.inShares ??= notesInShares(this.engine);
      if (await hasGoneToShare(this.engine, entry, this.inShares)) return true;
    }
    // A note hasn't got its id just now if the vault knows it from another place. Nor has one lost it if the vault has put a
    // private one there, after somebody deleted it.
    if ((entry.noteId === null) !== (sight.noteId === null)) {
      const known = await options.before?.numberOf(path, sight.noteId, sight);
      if (known && known !== entry.file) return true;
    }
    if (entry.noteId === null && sight.noteId !== null) {
      if (await options.before?.isMovedBack({ ...newManifestEntry(entry.file), ...sight })) return true;
      // Nor is it that file if a shared folder has had the note until now.
      const shared = remote.hasShares ? await remote.numberInShare(path, sight.noteId, sight) : null;
      if (shared !== null && shared !== entry.file) return true;
    }
    if (entry.noteId === null && ((await this.isExchanged(entry, path)) || (await this.isLeftFrom(entry, path))))
      return true;
    // The share of a folder that ends may still have put another file there, and this one elsewhere.
    const known = entry.serverRevId === null ? await this.numberGivenBack(path) : null;
    if (known !== null && known !== entry.file) return true;
    if (!wasKeptHere && !remote.isInSharedFolder(path) && !remote.isGivenBack(path)) return false;
    return isNewInPrivatePlace(this.engine, entry, path, wasKeptHere);
  }

  /**
   * Whether a canvas or the like, which its owner has taken back from this member, belongs to another note by now: then it is
   * another one, too, and for everybody.
   */
  private async isBesideAnother(path: string): Promise<boolean> {
    const { manifest, missing, remote, vault } = this.engine;
    if (remote.mayWithdraw || isMarkdownPath(path) || canBeMarked(path)) return false;
    const place = noteOf(this.engine, path);
    const note = manifest.at(place);
    if (!note || missing.has(note.file) || !isTakenBack(this.engine, note)) return true;
    // Nobody may have looked at the note since it was put there.
    const bytes = await readOrNull(vault.fs, place);
    return bytes === null || noteIdIn(place, bytes) !== note.noteId;
  }

  /**
   * Whether somebody has put a file that lay elsewhere in the place of this one, which has no id either: from over the edge of a
   * shared folder, or one that only its owner may see.
   */
  private async isExchanged(entry: ManifestEntry, path: string): Promise<boolean> {
    const { options, secretContents } = this.engine;
    const { contentHash, inode } = this.sights.get(path)!;
    if (inode === entry.inode) return false;
    if (entry.mark !== "secret" && contentHash !== null && secretContents.has(contentHash)) return true;
    // What the vault still has at this very path tells nothing of a move.
    return !options.before?.isOtherFile(path, entry.file) && this.isFromAcross(entry, path);
  }

  /** Whether somebody has moved a file over the edge of a shared folder, and put a new one in its place. */
  private async isLeftFrom(entry: ManifestEntry, path: string): Promise<boolean> {
    const sight = this.sights.get(path)!;
    if (sight.noteId !== null) return this.hasMadeWay(entry, path, sight);
    const listAcross = () => {
      this.across ??= filesAcross(this.engine);
      return this.across;
    };
    return hasCrossed(this.engine, entry, path, sight, listAcross);
  }

  /** Whether a note with an id has come to the place of one without, which lies elsewhere. Mostly, that has just got its id. */
  private async hasMadeWay(entry: ManifestEntry, path: string, sight: Sight): Promise<boolean> {
    const before = await acceptedContent(this.engine, entry.file, entry.serverRevId);
    const bytes = before && (await readOrNull(this.engine.vault.fs, path));
    if (!before || !bytes || partLeftIn(bytes, before) > 0.5) return false;
    // Thousands of notes may get their ids at once.
    const listNotes: typeof filesByNumber = (...notes) => {
      this.notes ??= filesByNumber(...notes);
      return this.notes;
    };
    return hasMadeWay(this.engine, entry, path, sight, listNotes);
  }

  /** By which number the share knows a file of a folder that the vault has again. */
  private async numberGivenBack(path: string): Promise<string | null> {
    const { remote } = this.engine;
    return remote.isGivenBack(path) ? remote.numberInShare(path, this.sights.get(path)!.noteId) : null;
  }

  private isSeen(path: string): boolean {
    return this.sights.has(path) || this.unreadable.has(path);
  }

  /** Paths with a file that isn't the one that was there. */
  private unclaimed(): string[] {
    return [...this.sights].flatMap(([path, sight]) => {
      const entry = this.engine.manifest.at(path);
      return sight && (!entry || this.replaced.has(path) || this.isOther(entry, sight)) ? [path] : [];
    });
  }

  /**
   * Whether another file lies in this one's place. A note may have got or lost its id where it is, unless the note with
   * that id was here before, and isn't where it was. One without an id may have a copy with its old text, but the file
   * itself is somewhere else only if the storage says so, too.
   */
  private isOther(entry: ManifestEntry, sight: Sight): boolean {
    const { noteId, inode, contentHash } = sight;
    if (entry.noteId === null && entry.inode !== undefined && entry.inode !== inode) {
      const at = this.byInode.get(entry.inode);
      // Editors that keep the text before as "a.md~" write the file anew, which is still the same for everybody.
      const isMoved = at !== undefined && extensionOf(at) === extensionOf(entry.path!);
      // What only its owner may see never goes out in its place, also if both were changed since.
      const isSame = isMoved && this.sights.get(at)?.contentHash === entry.contentHash;
      if (isSame || (isMoved && hasNumberOfSecret(this.engine, sight))) return true;
    }
    const isNews = entry.inode !== inode && entry.contentHash !== contentHash;
    if (isNews && inode !== undefined) {
      const { manifest, withheld } = this.engine;
      const isNameless = entry.noteId === null && noteId === null;
      // A copy that nobody else has yet takes the place of its note as a new version of it.
      const isWaitingCopy = ({ file }: ManifestEntry) => withheld.get(file) === "duplicate-note-identity";
      // It was elsewhere until now, and may be for other people. Copies of a note may have its id.
      const likes = isNameless ? manifest.withContent(contentHash) : manifest.withNoteId(noteId);
      const isThere = (other: ManifestEntry) => other.file !== entry.file && other.inode === inode;
      if (someOf(likes).some((other) => isThere(other) && !isWaitingCopy(other))) return true;
    }
    if (entry.noteId === noteId) return false;
    if (entry.noteId !== null && noteId !== null) return true;
    if (noteId === null) return this.isNoteSeen(entry.noteId!) || this.wasElsewhere(entry, sight);
    return someOf(this.engine.manifest.withNoteId(noteId)).some(
      ({ path }) => path === null || this.sights.get(path)?.noteId !== noteId,
    );
  }

  /** Whether a file without an id lay elsewhere until now, as the storage's numbers tell. */
  private wasElsewhere({ file }: ManifestEntry, sight: Sight): boolean {
    const isIt = (other: ManifestEntry) => other.file !== file && other.noteId === null && hasNumberOf(sight, other);
    return [...this.engine.manifest.withInode(sight.inode)].some(isIt);
  }

  /**
   * Files that were renamed, and whose old names others have now. Nobody may have spoken of the new names yet, but mostly
   * they are in the same folders. A note whose id is gone is looked for everywhere: that is rare, and what takes its place
   * would be that note for everybody else. So is one that its owner has taken back: it would go out again as a new file.
   * So is one that a shared folder has never sent, which may be private. And so is one in whose place lies what only its
   * owner may see.
   */
  private async movedAway(): Promise<string[]> {
    const { manifest, vault, isSyncedHere } = this.engine;
    const found: string[] = [];
    for (const [path, sight] of this.sights) {
      const entry = manifest.at(path);
      if (!entry || !sight) continue;
      const { inode, noteId, lastSeenAt } = entry;
      if (noteId !== null && sight.noteId === null && !this.isNoteSeen(noteId)) {
        this.newNotes ??= await unknownNotes(this.engine);
        found.push(...this.newNotes.filter((other) => !this.isSeen(other)));
      }
      if (inode === undefined || inode === sight.inode || this.byInode.has(inode)) continue;
      // The application gives a file another number with each save. But the note to which it has just given an id may be a
      // new one in the place of the one that was there.
      const hasNewId = noteId === null && sight.noteId !== null;
      if (!hasNewId && (sight.noteId !== null || (vault.writtenAt?.(path) ?? 0) > lastSeenAt)) continue;
      const folder = folderOf(path);
      if (!this.inodes.has(folder)) this.inodes.set(folder, await inodesOf(vault.fs.list(folder)));
      let other = this.inodes.get(folder)!.get(inode);
      const isLookedFor = noteId !== null || this.mayBeKept(entry, sight) || hasNumberOfSecret(this.engine, sight);
      if (other === undefined && isLookedFor) {
        this.allInodes ??= await inodesOf(vault.fs.walk(""));
        other = this.allInodes.get(inode);
      }
      if (other === undefined || !isSyncedHere(other)) continue;
      if (!this.isSeen(other)) found.push(other);
      // Until that one can be read, nobody can tell which of them is which.
      if (this.unreadable.has(other)) this.leaveForLater(path);
    }
    return found;
  }

  /** Whether the file that was here may be its owner's alone, while what lies there now is for the whole folder. */
  private mayBeKept(entry: ManifestEntry, { isHidden }: Sight): boolean {
    const isUnsent = this.engine.options.before !== undefined && entry.serverRevId === null;
    return isTakenBack(this.engine, entry) || (isUnsent && !isHidden);
  }

  private isNoteSeen(noteId: string): boolean {
    return [...this.sights.values()].some((sight) => sight?.noteId === noteId);
  }

  private leaveForLater(path: string): void {
    const { lookLater, manifest, now, unreadable } = this.engine;
    this.sights.delete(path);
    this.unreadable.add(path);
    // Until then, a file that may be this one isn't gone.
    if (!manifest.at(path)) unreadable.set(path, now());
    lookLater([path], UNREADABLE_MS);
  }

  private async unseenCandidates(): Promise<ReadonlySet<string>> {
    const unseen = new Set<string>(await this.movedAway());
    const changed = [...this.sights].flatMap(([path, sight]) => {
      const entry = this.engine.manifest.at(path);
      return sight && entry?.noteId !== sight.noteId ? [path] : [];
    });
    for (const path of [...this.unclaimed(), ...changed]) {
      await this.restIfDue();
      for (const like of [...this.filesLike(path), ...this.namesakesOf(path)]) {
        if (like.path !== null && !this.isSeen(like.path)) unseen.add(like.path);
      }
      const before = (await this.beforeShare(path))?.path;
      if (before != null && !this.isSeen(before)) unseen.add(before);
      if (!this.mayBeOneOfTwo(path)) continue;
      this.newNotes ??= await unknownNotes(this.engine);
      for (const other of this.newNotes) if (!this.isSeen(other)) unseen.add(other);
    }
    return unseen;
  }

  /**
   * Whether a note that a shared folder leaves to the vault, or that folder as a whole, is one that the vault had elsewhere
   * until now. Another device had moved it there, and somebody may have moved it on just now.
   */
  private mayBeOneOfTwo(path: string): boolean {
    const { manifest, remote } = this.engine;
    const noteId = this.sights.get(path)?.noteId ?? null;
    if (noteId === null || manifest.at(path)) return false;
    if (!remote.isInSharedFolder(path) && !remote.isGivenBack(path)) return false;
    return someOf(manifest.withNoteId(noteId)).some(
      (like) => like.path !== null && this.sights.get(like.path) === null,
    );
  }

  private filesLike(path: string): readonly ManifestEntry[] {
    const { noteId, contentHash } = this.sights.get(path)!;
    const { manifest } = this.engine;
    return [...someOf(manifest.withNoteId(noteId)), ...someOf(manifest.withContent(contentHash))];
  }

  private seenAt(path: string): SeenFile {
    const sight = this.sights.get(path)!;
    return { ...sight, text: textAt(this.engine, path, sight.noteId) };
  }

  private namesakesOf(path: string): readonly ManifestEntry[] {
    return namesakesOf(this.engine, this.seenAt(path).text);
  }

  private async assign(): Promise<void> {
    const { manifest } = this.engine;
    const unclaimed = new Set(this.unclaimed());
    for (const path of this.unreadable.size > 0 ? unclaimed : []) {
      await this.restIfDue();
      // Until the storage tells of the old place, nobody knows whether the file was moved or copied.
      if (!this.filesLike(path).some((like) => this.mayHaveLeft(like))) continue;
      this.leaveForLater(path);
      unclaimed.delete(path);
    }
    const lost = new Map<string, ManifestEntry>();
    for (const [path, sight] of this.sights) {
      const entry = this.engine.manifest.at(path);
      if (entry && sight && !unclaimed.has(path)) this.found(entry, path, sight);
      else if (entry) lost.set(entry.file, entry);
    }
    for (const path of unclaimed) {
      await this.restIfDue();
      for (const entry of [...this.filesLike(path), ...this.namesakesOf(path)]) {
        // One that never could be here, since another file has its name, can't have been moved either.
        if (entry.path === null && entry.staysAt !== null) lost.set(entry.file, entry);
      }
    }
    await this.followShare(unclaimed, lost);
    // Where several look like a file that was moved, the storage tells which of them it is.
    const inodes = new Set([...lost.values()].map(({ inode }) => inode));
    const isMoved = (path: string) => {
      const { inode } = this.sights.get(path)!;
      return inode !== undefined && inodes.has(inode);
    };
    const moved = [...unclaimed].filter(isMoved);
    const candidates = new Set([...moved, ...unclaimed]);
    const places = new Map(moved.map((path) => [this.sights.get(path)!.inode, path]));
    // Somebody may have written in it since, while what looks as it did is the copy that a shared folder had of it.
    const isOnlyLike = ({ inode, noteId }: ManifestEntry, path: string) => {
      const place = noteId === null ? undefined : places.get(inode);
      return place !== undefined && place !== path && this.sights.get(place)!.noteId === noteId;
    };
    const withBytes = ({ contentHash, noteId }: Sight) =>
      [...manifest.withContent(contentHash)].filter((entry) => !areOtherNotes(entry.noteId, noteId));
    const withNoteId = ({ noteId }: Sight) => [...manifest.withNoteId(noteId)];
    for (const filesLike of [withBytes, withNoteId]) {
      for (const path of candidates) {
        await this.restIfDue();
        if (!unclaimed.has(path)) continue;
        const sight = this.sights.get(path)!;
        const likeness = (entry: ManifestEntry) =>
          (entry.inode === sight.inode ? 2 : 0) + Number(isNamesake(entry, path));
        const matches = filesLike(sight)
          .filter((entry) => lost.has(entry.file) && !isOnlyLike(entry, path) && !hasOnlyContentOf(entry, path, sight))
          .sort((a, b) => likeness(b) - likeness(a));
        for (const match of matches) {
          if (await this.isElsewhereInShare(match, path, sight.inode)) continue;
          if (await (filesLike === withNoteId ? this.isCopy(match, path) : this.isFromAcross(match, path))) continue;
          this.found(match, path, sight);
          lost.delete(match.file);
          unclaimed.delete(path);
          break;
        }
      }
    }
    await this.followTexts(unclaimed, lost);
    for (const path of unclaimed) {
      await this.restIfDue();
      const { addressing, now, createNumber } = this.engine;
      const known = await this.numberElsewhere(path);
      if (known === "of another") continue;
      // Its share has only brought it now. The vault may have had it before, and deleted it.
      if (known !== null && this.engine.remote.isGivenBack(path)) this.engine.olderCopy.returns(known);
      if (known !== null && !this.engine.options.before) this.engine.departed.foundOutside.add(known);
      const entry = newManifestEntry(known ?? createNumber(path, this.sights.get(path)!.noteId));
      const sight = this.sights.get(path)!;
      const made = addressing === "by-file" && { made: { at: now() } };
      const isSecret = isBornSecret(this.engine, path, sight) || this.isExchangedWithSecret(path, lost);
      const mark = isSecret && ({ mark: "secret" } as const);
      const doubt = isMadeOfDoubtful(this.engine, path, sight) && ({ doubt: "shown" } as const);
      this.found({ ...entry, ...made, ...mark, ...doubt }, path, sight, known !== null);
    }
    for (const entry of lost.values()) if (entry.path !== null) await this.lose(entry, entry.path);
  }

  /** Whether the file that was here lies in the place of one that only its owner may see, and that is nowhere: it was changed. */
  private isExchangedWithSecret(path: string, lost: ReadonlyMap<string, ManifestEntry>): boolean {
    const { manifest } = this.engine;
    const place = this.files.get(manifest.at(path)?.file ?? "")?.path;
    const there = place == null || place === path ? undefined : manifest.at(place);
    return canBeMarked(path) && there?.mark === "secret" && lost.has(there.file);
  }

  /** Somebody may have written in a text without an id as they moved it. */
  private async followTexts(unclaimed: Set<string>, lost: Map<string, ManifestEntry>): Promise<void> {
    for (const path of unclaimed) {
      await this.restIfDue();
      // What has the place of one that was moved is another one, however much they are alike.
      const gone = this.namesakesOf(path).filter((entry) => lost.has(entry.file) && entry.path !== path);
      const entry = await textMovedFrom(this.engine, this.seenAt(path), gone);
      if (!entry) continue;
      this.found(entry, path, this.sights.get(path)!);
      lost.delete(entry.file);
      unclaimed.delete(path);
    }
  }

  /** The share of a folder that ends may have files here which the vault still knows from elsewhere: they are the same. */
  private async followShare(unclaimed: Set<string>, lost: Map<string, ManifestEntry>): Promise<void> {
    for (const path of unclaimed) {
      await this.restIfDue();
      const entry = await this.beforeShare(path);
      if (!entry || !(entry.path === null || lost.has(entry.file))) continue;
      // Somebody has moved that note on, and begun another one in its place.
      if (this.sights.get(path)!.noteId === null && entry.noteId !== null && this.isNoteSeen(entry.noteId)) continue;
      this.found(entry, path, this.sights.get(path)!);
      lost.delete(entry.file);
      unclaimed.delete(path);
    }
  }

  /** What the vault knows of a file that it has again, if nothing but its number in the share tells which one it is. */
  private async beforeShare(path: string): Promise<ManifestEntry | undefined> {
    const { manifest, remote } = this.engine;
    const number = await this.numberGivenBack(path);
    const entry = number === null ? undefined : manifest.get(number);
    if (entry?.serverRevId == null || this.sights.get(path)!.noteId === null) return entry;
    // It may have got its id in the folder. A private note that the vault had there all the time is another one.
    const isNameless = entry.noteId === null && entry.serverPath !== null && !remote.isGivenBack(entry.serverPath);
    return isNameless ? entry : undefined;
  }

  /**
   * Whether a note is another one than the file that has gone, though both have one id. Else what others see would take the
   * place of a private copy, and publish that.
   */
  private async isCopy(gone: ManifestEntry, path: string): Promise<boolean> {
    const { options, remote } = this.engine;
    const sight = this.sights.get(path)!;
    const { inode, noteId } = sight;
    const isOfShare = remote.isInSharedFolder(path) || remote.isGivenBack(path);
    const known = isOfShare ? await remote.numberInShare(path, noteId) : null;
    // The share may not have looked since the very note came to the place of a file without an id.
    const isVeryFile = inode !== undefined && inode === gone.inode;
    if (known !== null && known !== gone.file && !isVeryFile) return true;
    // Until the share is open that had the folder, only the storage's number tells if this note has always been there.
    const isUnknown = known === null && remote.isGivenBack(path) && remote.placeInShare(path, noteId) === undefined;
    if (isUnknown && inode !== undefined && inode !== gone.inode) return true;
    const { before } = options;
    if (!before) return hasCopyOf(this.engine, gone, path) && isCopyOfPrivate(this.engine, gone, path, inode);
    // A shared folder has never sent a private note. Which one it was, the vault knows.
    const mayBePrivate = inode !== gone.inode && noteId !== null && (await before.isPrivateAway(noteId));
    return mayBePrivate && (await before.numberOf(path, noteId, sight)) !== gone.file;
  }

  /** Whether a note that has gone lies in a shared folder by now: what else has its id is a copy, which may lack words of it. */
  private async isElsewhereInShare(
    { file, noteId, inode }: ManifestEntry,
    path: string,
    inodeHere: number | undefined,
  ): Promise<boolean> {
    const { remote, vault } = this.engine;
    // The very note was moved. Another device had taken it out of the folder, as its share is yet to hear.
    if (noteId === null || (inode !== undefined && inode === inodeHere)) return false;
    const place = remote.placeInShare(path, null, file) ?? path;
    if (place !== path && (await hasNoteAt(vault.fs, place, noteId))) return true;
    if (inode === undefined) return false;
    // The folder's share may not have looked yet.
    this.inShares ??= notesInShares(this.engine);
    const there = (await this.inShares).find((note) => note.inode === inode);
    return there !== undefined && hasNoteAt(vault.fs, there.path, noteId);
  }

  /**
   * Whether a file without an id, which holds what one did that has gone, has come over the edge of a shared folder instead. As
   * the two cross there, the storage's numbers tell which of them is which.
   */
  private async isFromAcross(gone: ManifestEntry, path: string): Promise<boolean> {
    const { options, remote } = this.engine;
    const sight = this.sights.get(path)!;
    if (sight.noteId !== null || sight.inode === undefined || sight.inode === gone.inode) return false;
    const known = await (options.before?.numberOf(path, null, sight) ?? remote.numberInShare(path, null, sight));
    return known !== null && known !== gone.file;
  }

  /** One that was synced elsewhere before keeps the number by which other devices know it, wherever it lies now. */
  private async numberElsewhere(path: string): Promise<string | "of another" | null> {
    const { options, manifest, remote, lookNow } = this.engine;
    const sight = this.sights.get(path)!;
    const { noteId } = sight;
    const seen = this.seenAt(path);
    const known = await (options.before?.numberOf(path, noteId, seen) ?? remote.numberInShare(path, noteId, seen));
    if (known !== null && (await takePlaceOfLeft(this.engine, { ...newManifestEntry(known), ...sight, path })))
      return "of another";
    const other = known === null || options.before ? undefined : manifest.get(known);
    if (other && (this.files.get(other.file)?.path ?? other.path) !== other.path) {
      // It joins the note where that lies now, once that is known.
      lookNow([path]);
      return "of another";
    }
    if (other && other.path !== path && (await joinFromShare(this.engine, path, other))) {
      lookNow([path, other.path!]);
      return "of another";
    }
    // A shared folder may have had it, and lost it as it became private.
    const number = known ?? this.numberGiven(path, noteId) ?? (await this.numberBrought(sight));
    const isFree = number !== null && !this.files.has(number) && !manifest.get(number) && !manifest.head(number)?.file;
    return isFree ? number : null;
  }

  /**
   * The number of a note that somebody has moved into a folder here which isn't shared any more by now. Its share had that
   * from this engine, and has never sent the note.
   */
  private numberGiven(path: string, noteId: string | null): string | null {
    const { departed, remote } = this.engine;
    const isThere = remote.isGivenBack(path) && (remote.placeInShare(path, noteId) ?? path) === path;
    const number = isThere ? departed.numberOf(noteId) : null;
    // Of several copies that have one id, its share knows which one has the number.
    return number === null || (remote.placeInShare(path, null, number) ?? path) === path ? number : null;
  }

  /**
   * The same of a note that has followed another device into a shared folder, if somebody has moved it on here before that
   * folder's share could find it.
   */
  private async numberBrought({ noteId, inode, contentHash }: Sight): Promise<string | null> {
    const { departed, vault } = this.engine;
    // Without an id, it is the one that the storage has under its number, with the same text.
    const isVeryFile = (entry: ManifestEntry) =>
      inode !== undefined && entry.inode === inode && entry.contentHash === contentHash;
    const isIt = (entry: ManifestEntry) => entry.noteId === noteId && (noteId !== null || isVeryFile(entry));
    const { entry } = [...departed.brought.values()].find((one) => isIt(one.entry)) ?? {};
    if (entry?.path == null) return null;
    if (noteId === null) return (await vault.fs.stat(entry.path))?.inode === inode ? null : entry.file;
    return (await hasNoteAt(vault.fs, entry.path, noteId)) ? null : entry.file;
  }

  private found(entry: ManifestEntry, path: string, sight: Sight, isKnownElsewhere = false): void {
    const { contentHash, size, mtime, changedAt, inode, noteId, readAt } = sight;
    const { forNobody, handedOver, isShared, manifest, missing, now, remote, resting } = this.engine;
    missing.delete(entry.file);
    // What kept it from leaving may be gone with that.
    if (entry.contentHash !== contentHash) resting.delete(entry.file);
    // What belongs to a new note may have waited for it.
    const beside = entry.contentHash === null && isMarkdownPath(path) ? NOTE_COMPANION_SUFFIXES : [];
    for (const suffix of beside) resting.delete(manifest.at(pathBesideNote(path, suffix))?.file ?? "");
    // It was found there as another one was looked for, and lies on the server where it was.
    if (isShared(path)) handedOver.add(entry.file);
    // One that somebody has moved out since waits for no share.
    else if (entry.path !== path) handedOver.askAgain(entry.file);
    const isSame = entry.path === path && entry.contentHash === contentHash;
    if (!isSame && entry.mark === "secret") this.rememberExchanged(entry, sight);
    // Its owner's other devices are to know, too.
    const hasLeftNote = canBeMarked(path) && isOfHiddenNote(this.engine, entry);
    const isMarked = entry.mark !== "secret" && (hasLeftNote || remote.isSecretInShare(path));
    // Something in it may be older that isn't for others.
    const isOwn = forNobody.covers(path, entry, isKnownElsewhere) || isStillOwn(entry);
    for (const place of [path, entry.path]) forNobody.seen(place);
    if (isSame && sight.changedAt === entry.changedAt && isSettled(entry, mtime) && !isMarked) return;
    // Somebody has given it the server's place after all.
    const staysAt = path === entry.serverPath ? undefined : entry.staysAt;
    const seen = { path, staysAt, contentHash, size, mtime, changedAt, inode, noteId, lastSeenAt: readAt ?? now() };
    // What nobody else has yet may have changed places with a private one.
    const isOther = entry.serverRevId === null && entry.contentHash !== contentHash && entry.inode !== inode;
    const marked: Partial<ManifestEntry> = isMarked
      ? { mark: "secret", mustSend: entry.serverRevId === null ? entry.mustSend : true }
      : isOther && entry.mark === "shared"
        ? { mark: undefined }
        : {};
    const doubt = sight.isHidden === undefined ? entry.doubt : this.doubtAbout(entry, sight.isHidden);
    this.note(entry, { ...entry, ...seen, doubt, ...marked, ...(!isSame && { isOwn: isOwn || undefined }) });
  }

  /** Whether the others had a note that is private by now. Of what they see no longer, somebody has found out the rest. */
  private doubtAbout(entry: ManifestEntry, isHidden: boolean): Doubt | undefined {
    if (!isHidden) return entry.doubt === "shown" ? "shown" : undefined;
    // Whoever writes in it without a line needn't wait each time.
    if (entry.doubt === "noted") return "noted";
    const isShared = (entry.serverRevId !== null || entry.conflict !== null) && !isTakenBack(this.engine, entry);
    return entry.doubt || (isShared && this.engine.remote.mayWithdraw) ? "hidden" : undefined;
  }

  /** Another file may have the place of a private one, which is about to be found where everybody has that. */
  private rememberExchanged(entry: ManifestEntry, sight: Sight): void {
    const { departed, manifest, now, onError, secretContents } = this.engine;
    const { file, inode: before, contentHash, changedAt } = entry;
    if (contentHash === null || before === undefined || sight.inode === before) return;
    if (![...manifest.entries()].some((other) => other.file !== file && hasNumberOf(sight, other))) return;
    departed.exchanged.set(before, { at: now(), changedAt });
    secretContents.keep(contentHash).catch(onError);
  }

  private async lose(entry: ManifestEntry, path: string): Promise<void> {
    const { departed, missing, now, lookLater, resting } = this.engine;
    const since = missing.get(entry.file);
    const isReplaced = this.sights.get(path) !== null;
    // At the second look, since that goes through the whole folder: most files are only moved or written anew.
    const mayBeBehindLink = since !== undefined && !isReplaced && entry.serverRevId !== null;
    if (mayBeBehindLink && (await this.isBehindLink(path))) {
      missing.delete(entry.file);
      if (!isDirty(entry)) return;
      // What was still to be sent can't be read any more. If it comes back, it counts as written then.
      if (entry.contentHash === entry.baseHash) resting.add(entry.file);
      else this.note(entry, { ...entry, contentHash: entry.baseHash, size: entry.baseSize, mtime: 0 });
      return;
    }
    const mayTurnUp = this.mayTurnUp(entry);
    if (since === undefined) {
      missing.set(entry.file, now());
      departed.miss(entry.file, now());
      // What somebody deletes in a window is gone, and the storage may tell where it is now.
      const isMeant = (this.engine.vault.writtenAt?.(path) ?? 0) > entry.lastSeenAt;
      const isElsewhere = entry.inode !== undefined && this.byInode.has(entry.inode);
      if (entry.mark === "secret" && !isMeant && !isElsewhere) departed.loseSecret(path, now());
    }
    if (since === undefined || mayTurnUp) lookLater([path], MOVE_WINDOW_MS);
    const isGone = since !== undefined && now() - since >= MOVE_WINDOW_MS && !mayTurnUp;
    if (isGone) missing.delete(entry.file);
    if (isGone || isReplaced) this.note(entry, this.withoutPlace(entry, isGone));
  }

  /** Whether a file that is nowhere may be a new one of which nobody knows yet what it holds. */
  private mayTurnUp(entry: ManifestEntry): boolean {
    this.hasUnread ??= hasUnreadFiles(this.engine);
    return this.hasUnread || this.engine.longFiles.mayBeReading(entry);
  }

  /** Whether this device's storage doesn't tell for now if a file is where it was. */
  private mayHaveLeft({ path }: ManifestEntry): boolean {
    if (path === null || !this.unreadable.has(path)) return false;
    const since = this.engine.unreadable.get(path);
    return since !== undefined && this.engine.now() - since < UNREADABLE_MOVE_MS;
  }

  /**
   * Whether a link has taken the place of a file, or of a folder above it. Links don't travel. But whoever put one there
   * has deleted nothing: it may lead to a disk that isn't connected now.
   */
  private async isBehindLink(path: string): Promise<boolean> {
    const { vault, couldNotRead } = this.engine;
    try {
      for (let at = path; at !== ""; at = folderOf(at)) {
        const folder = folderOf(at);
        if (!this.links.has(folder)) this.links.set(folder, await linksIn(vault.fs, folder));
        const links = this.links.get(folder);
        if (links) return links.has(at);
      }
      return false;
    } catch (error) {
      couldNotRead(path, error);
      return true;
    }
  }

  /** Files whose place another one has taken, and that turned up nowhere. */
  private expire(): void {
    const { missing, manifest, now } = this.engine;
    for (const [file, since] of missing) {
      const entry = this.files.get(file) ?? manifest.get(file);
      // Nobody here looks for it where a shared folder or another file has its place by now.
      const hasPlace = entry?.path != null && (manifest.at(entry.path)?.file ?? file) === file;
      if (hasPlace && !this.engine.isShared(entry.path!)) continue;
      if (entry && (now() - since < MOVE_WINDOW_MS || this.mayTurnUp(entry))) continue;
      missing.delete(file);
      if (entry) this.note(entry, this.withoutPlace(entry, true));
    }
  }

  private note(entry: ManifestEntry, next: ManifestEntry | null): void {
    const { file } = entry;
    if (!this.known.has(file)) this.known.set(file, entry);
    this.files.set(file, next && withFormerNames(entry, next));
  }

  /** The entry of a file that is nowhere. Nobody else knows of one that was never sent. */
  private withoutPlace(entry: ManifestEntry, isGone: boolean): ManifestEntry | null {
    const { departed, forNobody, vault } = this.engine;
    const isOwn = forNobody.coversLoss(entry.path);
    forNobody.seen(entry.path);
    const isSecret = entry.serverRevId === null && !entry.conflict && !this.mayLeave(entry.file);
    // Nor does it concern them what becomes of one that its owner has taken back.
    if (isGone && (isSecret || isTakenBack(this.engine, entry))) return null;
    // Another program may have deleted it since somebody wrote here.
    const isMeant = entry.path !== null && (vault.writtenAt?.(entry.path) ?? 0) > entry.lastSeenAt;
    const isMeantGone = isMeant || (entry.path === null && entry.isMeantGone) || undefined;
    const mayBeOutside = entry.noteId !== null && this.engine.remote.mayWithdraw;
    const doubt = entry.doubt ?? (mayBeOutside ? "gone" : undefined);
    const wentToShare = departed.givenToShare.has(entry.file) || undefined;
    return { ...entry, ...NOWHERE, doubt, isMeantGone, wentToShare, ...(isOwn && { isOwn }) };
  }

  private mayLeave(file: string): boolean {
    const outgoing = this.engine.manifest.outgoing(file);
    return outgoing !== undefined && !outgoing.blockedReason;
  }
}

/**
 * Whether a file that has gone is another one than the new one here, which only has its content. Taken for it, this one would
 * get what others write in that, or the version that somebody chooses who is asked about it.
 */
function hasOnlyContentOf(gone: ManifestEntry, path: string, { noteId, inode, mtime, size }: Sight): boolean {
  // Programs that move files may write them anew, and be slow at it.
  const isTelling = size > 0 && !gone.conflict && (gone.path !== null || isNamesake(gone, path));
  if (isTelling || noteId !== null || placeOf(gone) === path) return false;
  if (inode === undefined) return gone.path === null;
  // Some storages give the number of a deleted file to the next one, which was written later.
  return inode !== gone.inode || mtime > gone.lastSeenAt;
}

/** What somebody else has noted of a file since it was looked at holds, such as that only its owner may see it. */
function withNoted(next: ManifestEntry, known: ManifestEntry, present: ManifestEntry | undefined): ManifestEntry {
  if (!present || present === known) return next;
  const members = Object.keys({ ...known, ...present }) as (keyof ManifestEntry)[];
  const noted = members.filter((member) => present[member] !== known[member] && next[member] === known[member]);
  return { ...next, ...Object.fromEntries(noted.map((member) => [member, present[member]])) };
}

/**
 * Whether a new file has the place of a private note: it neither says so nor came of that one. `wasKeptHere` if the note was
 * private, whatever the server has of it.
 */
export async function isNewInPrivatePlace(
  engine: EngineInternals,
  { file, serverRevId, contentHash }: ManifestEntry,
  path: string,
  wasKeptHere = false,
): Promise<boolean> {
  const before = await acceptedContent(engine, file, serverRevId);
  if (before === null || !(wasKeptHere || isHiddenNote(path, before))) return false;
  const bytes = await readOrNull(engine.vault.fs, path);
  if (bytes === null || isHiddenNote(path, bytes) || isPublished(path, before, bytes)) return false;
  // The version before may have had other words than the private one, which was never sent.
  return (await hashOfFile(withMark(bytes))) !== contentHash;
}

/**
 * Whether a note that anybody may see is another one than a private note with its id that has gone. Its owner may have moved
 * and published that: then this device's storage still has the same number for it.
 */
export async function isCopyOfPrivate(
  engine: EngineInternals,
  gone: ManifestEntry,
  path: string,
  inode: number | undefined,
): Promise<boolean> {
  const before = await acceptedContent(engine, gone.file, gone.serverRevId);
  if (before === null || !isHiddenNote(path, before) || inode === gone.inode) return false;
  const bytes = await readOrNull(engine.vault.fs, path);
  return bytes !== null && !isHiddenNote(path, bytes);
}

/** Whether another note with the id of one that has gone is known here, of which that at this path may be a copy. */
function hasCopyOf({ departed, manifest, remote }: EngineInternals, gone: ManifestEntry, path: string): boolean {
  const { file, noteId } = gone;
  if (someOf(manifest.withNoteId(noteId)).some((other) => other.file !== file && other.path !== path)) return true;
  const place = remote.placeInShare(path, noteId) ?? gone.path;
  return (departed.numberOf(noteId) ?? file) !== file || (place !== gone.path && place !== path);
}

/**
 * Whether the note that was at a path lies in a shared folder by now, among these files that the vault itself doesn't look at.
 */
export async function hasGoneToShare(
  { vault }: EngineInternals,
  { path: from, noteId, lastSeenAt }: ManifestEntry,
  notes: Promise<readonly SharedNote[]>,
): Promise<boolean> {
  for (const { path, changedAt } of await notes) {
    if (changedAt >= lastSeenAt && path !== from && (await hasNoteAt(vault.fs, path, noteId))) return true;
  }
  return false;
}

/** What lies in shared folders, all of them or a part of one. */
export async function notesInShares(
  { isShared, remote, vault }: EngineInternals,
  folder = "",
): Promise<readonly SharedNote[]> {
  const notes: SharedNote[] = [];
  if (!remote.hasShares) return notes;
  for await (const { path, kind, inode, modifiedAt, changedAt = modifiedAt } of untilGone(vault.fs.walk(folder))) {
    if (kind === "file" && isMarkdownPath(path) && isShared(path)) notes.push({ path, inode, changedAt });
  }
  return notes;
}

interface SharedNote {
  readonly path: string;
  readonly inode: number | undefined;
  readonly changedAt: number;
}

/** Whether this device's storage doesn't give some new files for now. */
export function hasUnreadFiles({ manifest, now, unreadable }: EngineInternals): boolean {
  return [...unreadable].some(([path, since]) => !manifest.at(path) && now() - since < UNREADABLE_MOVE_MS);
}

/**
 * Notes at names of which nothing is known yet. One in which somebody types has another number with each save, so that only
 * its id tells where it went. It may have taken a known name, too: `isOther` tells whether something else lies there now.
 */
export async function unknownNotes(
  { manifest, vault, isSyncedHere }: EngineInternals,
  isOther: (known: ManifestEntry, there: VaultFsStat) => boolean = () => false,
): Promise<readonly string[]> {
  const unknown: string[] = [];
  for await (const there of untilGone(vault.fs.walk(""))) {
    const { path, kind } = there;
    if (kind !== "file" || !isMarkdownPath(path) || !isSyncedHere(path)) continue;
    const known = manifest.at(path);
    if (!known || isOther(known, there)) unknown.push(path);
  }
  return unknown;
}

/**
 * What a file holds now; null where there is none, and undefined while it is read beside everything else. It isn't read
 * if it still is as its entry says, unless in doubt.
 */
export async function lookAtFile(
  fs: Pick<IVaultFs, "stat" | "read">,
  path: string,
  entry?: ManifestEntry,
  isDoubted = false,
  longFiles?: LongFiles,
): Promise<Sight | null | undefined> {
  try {
    const stat = await fs.stat(path);
    if (stat?.kind !== "file" || stat.symbolicLink) return null;
    if (entry && !isDoubted && isAsSeen(entry, stat)) return entry;
    const { size, modifiedAt: mtime, createdAt } = stat;
    const times = { ...timesOf(stat), createdAt };
    // Size and time stand for what it holds: so it is found again after a move, too.
    if (size > LONGEST_READ_BYTES) return { contentHash: sha256Hex(`${size} ${mtime}`), size, ...times, noteId: null };
    if (longFiles?.isLong(path, size)) {
      const sight = longFiles.sightOf(path, stat);
      return sight && { ...sight, createdAt };
    }
    const bytes = await fs.read(path);
    const contentHash = await hashOfFile(bytes);
    const { noteId, isHidden } = identityIn(path, bytes);
    // A file without an id is known by its number. Another one may have taken its place between the two looks. Once is
    // enough: some disks have another number for it each time.
    const isInDoubt = entry !== undefined && noteId === null && contentHash !== entry.contentHash;
    if (isInDoubt && (await fs.stat(path))?.inode !== stat.inode)
      return lookAtFile(fs, path, undefined, true, longFiles);
    return { contentHash, size: bytes.length, ...times, noteId, isHidden };
  } catch (error) {
    if (isMissingEntryError(error)) return null;
    throw error;
  }
}

async function inodesOf(entries: AsyncIterable<VaultFsEntry>): Promise<ReadonlyMap<number, string>> {
  const inodes = new Map<number, string>();
  for await (const { path, inode } of untilGone(entries)) if (inode !== undefined) inodes.set(inode, path);
  return inodes;
}

/** Where links are in a folder, or what stands for a file just as they do. */
async function linksIn(fs: Pick<IVaultFs, "list">, folder: string): Promise<ReadonlySet<string> | null> {
  const links = new Set<string>();
  try {
    for await (const { path, symbolicLink } of fs.list(folder, { includeSymbolicLinks: true })) {
      if (symbolicLink) links.add(path);
      const inCloud = fileOfStub(path);
      if (inCloud !== null) links.add(inCloud);
    }
    return links;
  } catch (error) {
    if (isMissingEntryError(error)) return null;
    throw error;
  }
}

/**
 * A file of this size and these times needn't be read, unless it was written so shortly before the last look that nobody
 * can tell, or somebody says that it has changed.
 */
export function isAsSeen(entry: ManifestEntry, stat: VaultFsStat): boolean {
  const isTouched = [entry.changedAt, stat.changedAt].every(isKnown) && entry.changedAt !== stat.changedAt;
  return stat.size === entry.size && !isTouched && isSettled(entry, stat.modifiedAt);
}

function isKnown(time: number | undefined): boolean {
  return time !== undefined;
}

function isSettled({ mtime, lastSeenAt }: ManifestEntry, modifiedAt: number): boolean {
  return modifiedAt === mtime && lastSeenAt - mtime > COARSE_TIME_MS;
}

/** Whether a path lies in any of these folders, however deep. */
export function isBelow(path: string, folders: ReadonlySet<string>): boolean {
  for (let folder = folderOf(path); folder !== ""; folder = folderOf(folder)) if (folders.has(folder)) return true;
  return folders.has("");
}

function isNamesake({ path, serverPath }: ManifestEntry, other: string): boolean {
  return fileNameOf(path ?? serverPath ?? "") === fileNameOf(other);
}

/** Of many equal files, which one moved makes no difference. */
const MAX_LIKE = 16;

function someOf(files: Iterable<ManifestEntry>): readonly ManifestEntry[] {
  const found: ManifestEntry[] = [];
  for (const entry of files) {
    found.push(entry);
    if (found.length === MAX_LIKE) break;
  }
  return found;
}

import { commonPrefix, commonSuffix } from "../../../shared/common-parts";
import { alreadyExistsError, fileChangedError, isErrorNamed } from "../../../shared/fs/errors";
import { fileNameOf, folderOf, isInFolder, isMarkdownPath } from "../../../shared/fs/paths";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { diffTextToEdits } from "../../note/text/diff-text";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import type { ApplyResult, IncomingRevision, RemoteApplyContext } from "../../records/sync/apply";
import { type SyncConflictRecord, sectionsOf } from "../../records/sync/conflict";
import type {
  AcceptedVersion,
  ManifestEntry,
  ManifestStore,
  SyncRecordsChange,
  ValueClashes,
} from "../../records/sync/manifest";
import { syncedFileKind } from "../../records/sync/path-kinds";
import type { RemoteChangeDecision } from "../../records/sync/remote-change";
import type { FindUnseen, SharedBodyAccess, SyncedPathChange } from "../../records/sync/synced-vault";
import { editRun } from "../../vault/history/edit-run";
import { recordConflict } from "../conflicts/record-conflict";
import { removeSectionsInTurn } from "../conflicts/report-file";
import { conflictReportPath } from "../conflicts/report-path";
import { agreedBytes } from "../safety/kept-bytes";
import {
  isDirty,
  isNewer,
  isStillOwn,
  NOWHERE,
  newManifestEntry,
  TAKEN_IN,
  withFormerNames,
} from "../safety/manifest-entry";
import { fileAbove } from "../safety/manifest-store";
import { releaseBases } from "../safety/release-bases";
import { placeBesideNote } from "./beside-notes";
import { clashesAfter } from "./clashing-values";
import { type Choice, decide, isFromHere } from "./decide";
import { freePathBeside, freePathHere, pathAsSpelledHere, spareNameHere } from "./free-path";
import { isOutdated, type LocalContent, LocalFiles } from "./local-files";
import { areOtherNotes, hasNoteAt, isHandwritten, isNoteAt, noteIdIn } from "./note-identity";
import { isHiddenNote, isPrivateNote, isPublished, isReplaced, withMark } from "./private-note";
import { canBeMarked, isSecretHere, keepsItsName } from "./secrecy";

/** Where a file lies after a revision. `staysAt` as in its entry. */
interface Place {
  readonly path: string | null;
  readonly staysAt?: string | null;
}

/** Of so many letters that go at once, a copy is worth its place. */
const MANY_LETTERS = 20;
/** Nobody waits until longer texts, or longer changes, are compared: they count as many letters. */
const LONGEST_COMPARED = 4 * 1024 * 1024;
const LONGEST_CHANGE = 20_000;

/** One revision on its way into the vault. What it says of the file's content and of its place is decided apart. */
export class Arrival {
  private readonly local: LocalFiles;
  /** The entries that change with it, by the file's number. */
  private readonly files: Map<string, ManifestEntry | null>;
  private readonly isMovedThere: boolean;
  /** Where it goes if the note beside which others have it has another name here. */
  private readonly beside: string | null;
  /** The server has the file at two paths, and this is the older one. Its place goes once its words are here. */
  private readonly isSecondPlace: boolean;
  private clashes: ValueClashes | undefined;
  /** What was written here is in the result, too. */
  private isJoined = false;
  /** Where another file lies since this one has its name. */
  private aside: { readonly file: string; readonly path: string } | null = null;

  constructor(
    private readonly context: RemoteApplyContext,
    private readonly revision: IncomingRevision,
    private readonly entry: ManifestEntry | undefined,
    /** What else changes with it, and where it goes if another file keeps its place. */
    private readonly besides: Pick<SyncRecordsChange, "files" | "heads"> & { readonly place?: string },
    private readonly choice?: Choice,
  ) {
    this.files = new Map(besides.files);
    this.clashes = entry?.clashes;
    this.local = new LocalFiles(context, revision.revId);
    if (revision.bytes) this.local.hashes.know(revision.bytes, revision.meta.contentHash);
    const isElsewhere = revision.bytes !== null && entry?.serverPath !== revision.path;
    const latest = entry?.conflict?.remoteRevId ?? entry?.serverRevId;
    const hasPlaces = context.addressing === "by-path";
    this.isSecondPlace = hasPlaces && isElsewhere && latest != null && !isNewer(revision.revId, latest);
    this.isMovedThere = isElsewhere && !this.isSecondPlace;
    this.beside = placeBesideNote(context, revision.path);
  }

  async run(): Promise<ApplyResult> {
    const { context, revision, entry, local } = this;
    const from = entry?.path ?? null;
    const { manifest } = context;
    // Whoever renames the folder now has the others follow, once that is seen.
    const unseen = await this.findUnseen(from);
    if (unseen !== null) return { kind: "retry", look: [folderOf(unseen)] };
    const to = this.besides.place ?? this.wantedPlace(from);
    const { createdPath = to } = entry?.conflict ?? {};
    const reports = [conflictReportPath(manifest, to), conflictReportPath(manifest, createdPath), createdPath];
    const paths = [from, to, ...reports].filter((path) => path != null);
    const inTheWay = to === from ? null : placeInTheWay(manifest, from, to);
    if (inTheWay !== null) paths.push(inTheWay, await freePathHere(context, inTheWay));
    try {
      return await context.vault.inTurn(paths, async (open) => {
        const result = await this.settle(from, to, open).catch(async (error: unknown) => {
          await this.tellAside();
          throw error;
        });
        const changes = revision.meta.vouched ? local.changes.map(vouched) : local.changes;
        await context.vault.changed(changes.map(this.withOthers), findUnseenAt(context, revision.revId));
        return result;
      });
    } catch (error) {
      if (isOutdated(error)) return { kind: "retry", look: [...paths, ...foldersAbove(to)] };
      throw error;
    }
  }

  /** A file that has come to the same folder, from which it is gone by now. */
  private async findUnseen(from: string | null): Promise<string | null> {
    const { context, revision } = this;
    if (from === null || !this.isMovedThere) return null;
    for (const path of context.lastInRenamed?.({ from, to: revision.path }) ?? []) {
      if (context.manifest.at(path) && !(await context.vault.fs.stat(path))) return path;
    }
    return null;
  }

  private wantedPlace(from: string | null): string {
    const { context, entry, revision } = this;
    const { revId } = revision;
    const to = this.beside ?? revision.path;
    if (from === null || !this.isMovedThere) return from ?? to;
    const { serverPath, staysAt } = entry!;
    if (staysAt !== undefined || this.choice) return to;
    const place = context.placeInRenamed?.({ path: from, serverPath, to, revId }) ?? to;
    // What goes into a shared folder, only the person says.
    return context.isShared?.(place) ? to : place;
  }

  /**
   * With the time since which a file has its name by somebody else, who made it or named it so: what they only changed, its
   * owner may have moved there.
   */
  private readonly withOthers = (change: SyncedPathChange): SyncedPathChange => {
    const { context, revision, entry } = this;
    const { isOwn, meta, parentRevId } = revision;
    if (context.addressing !== "by-file" || isOwn || change.kind === "delete") return change;
    if (change.kind === "move") {
      const isRenamed = fileNameOf(change.from) !== fileNameOf(change.to);
      return isRenamed ? { ...change, othersSince: meta.createdAt } : change;
    }
    const isNew = parentRevId === null && (entry?.path ?? null) === null;
    return isNew && meta.made ? { ...change, othersSince: meta.made.at } : change;
  };

  /** What this device knows of the file, with what the others say of where it is from. */
  private known(): ManifestEntry {
    const { entry, revision } = this;
    const { file, made = entry?.made } = revision.meta;
    const { clashes } = this;
    return { ...(entry ?? newManifestEntry(file)), clashes, ...(made && { made }), ...this.secrecy() };
  }

  /** Who may see the file from now on, and whether what it shows may be somebody else's idea. */
  private secrecy(): Pick<ManifestEntry, "mark" | "isByOthers"> {
    const { context, revision, entry } = this;
    const { isOwn, meta, path, bytes } = revision;
    if (context.addressing === "by-path") return meta.secret && canBeMarked(path) ? { mark: "secret" } : {};
    const isByOthers = !isOwn && bytes !== null && !canBeMarked(path);
    // Its owner lets the others see it on another device.
    const isShown = isOwn && bytes !== null && entry?.mark === "secret";
    return { ...(isByOthers && { isByOthers }), ...(isShown && { mark: undefined }) };
  }

  private async settle(
    from: string | null,
    to: string,
    open: ReadonlyMap<string, SharedBodyAccess>,
  ): Promise<ApplyResult> {
    const { context, revision, entry } = this;
    // The note may have taken up what became of it in a shared folder since this revision was looked at.
    this.clashes = context.manifest.get(revision.meta.file)?.clashes ?? entry?.clashes;
    const before = from === null ? null : await this.local.read(from, open.get(from));
    // Files were exchanged, and nobody has said so yet.
    if (before && areOtherNotes(entry!.noteId, noteIdIn(from!, before.onDisk.bytes))) throw fileChangedError();
    if (before && (await this.mayBeNew(from!, before))) throw fileChangedError();
    const decision = await decide({ context, revision, entry, choice: this.choice, local: before });
    if (decision.kind === "conflict") {
      // Nobody is to bring it back there, as another file than the one that its owner has.
      if (before && revision.isTakenOut && !entry!.conflict) return { kind: "left", path: from! };
      if (before && this.isWrittenAsItLeft(before)) throw fileChangedError();
      const place = before ? await this.takePlace(from, to, before) : { path: null };
      return this.conflict(decision, before, place);
    }
    const wanted = decision.kind === "remote" ? revision.bytes : await this.withSecrets(to, decision.bytes, before);
    // Nobody but its owner makes a private note public.
    const isHidden = (bytes: Uint8Array) => isPrivateNote(context, to, bytes);
    const wasHidden = before ? isHidden(before.bytes) : revision.isPrivate;
    const isOpened = wasHidden && wanted && !isHidden(wanted);
    const after = isOpened && before && !this.choice ? before.bytes : this.keepPrivate(to, wanted, before);
    for (const backup of decision.kind === "merged" && decision.localBackup ? [decision.localBackup] : []) {
      for (const { bytes, reason } of [backup, ...(backup.additional ?? [])]) {
        await this.local.keep(from ?? to, bytes, "sync-merge", reason);
      }
    }
    // What somebody has typed since they looked is in no file yet, and not in the version that they chose.
    if (this.choice?.version === "incoming" && before && before.hash !== before.onDisk.sha256) {
      await this.local.keep(from!, before.bytes, "sync-remote", "clean-replacement");
    }
    const members = (decision.kind !== "local" && after === wanted && decision.clashes) || [];
    if (before && after && members.length + (this.clashes ? 1 : 0) > 0) {
      const { revId, meta } = revision;
      const [asked, hash] = [this.clashes, await this.local.hashes.of(after)];
      const file = { path: revision.path, file: meta.file, revId, asked, members };
      this.clashes = await clashesAfter(context, { ...file, before, after: { bytes: after, hash } });
    }
    this.isJoined = decision.kind === "merged" && members.length === 0;
    const accepted = await this.accept();
    const place = before || after ? await this.takePlace(from, to, before) : { path: null };
    const written = await this.write(place, before, after, accepted);
    await this.finish(written, before, after, accepted);
    return { kind: "applied" };
  }

  /**
   * On one of two devices, a new file for everybody may lie where a private note was. Without an id, it counts as the next version
   * of that. Joined with it, what the other one has written in the note stays private.
   */
  private async withSecrets(path: string, joined: Uint8Array | null, before: LocalContent | null) {
    const { context, revision, entry } = this;
    if (!joined || !before || !entry || !revision.bytes || context.addressing === "by-file") return joined;
    const isHidden = (bytes: Uint8Array) => isHiddenNote(path, bytes);
    const versions = [before.bytes, revision.bytes];
    const [hidden, open] = [versions.find(isHidden), versions.find((bytes) => !isHidden(bytes))];
    if (!hidden || !open || isHidden(joined)) return joined;
    const agreed = (await agreedBytes(context, entry)) ?? hidden;
    return isPublished(path, agreed, open) && !isReplaced(path, agreed, hidden) ? joined : withMark(joined);
  }

  /**
   * Whoever chooses between two texts says nothing of who may see them: if one of a note's versions is private, so is what
   * comes of both. And so is one that its owner has elsewhere as a private note.
   */
  private keepPrivate(path: string, wanted: Uint8Array | null, before: LocalContent | null): Uint8Array | null {
    const { choice, revision } = this;
    const versions = choice ? [before?.bytes, revision.bytes] : [];
    const isPrivate =
      (!before && revision.isPrivate) || versions.some((bytes) => bytes != null && isHiddenNote(path, bytes));
    return wanted && isPrivate && !isHiddenNote(path, wanted) ? withMark(wanted) : wanted;
  }

  /**
   * Whether somebody has just written in a note that its owner has taken out of a shared folder. Once that was seen, the note
   * may join the one that lies elsewhere now, and nobody needs to be asked.
   */
  private isWrittenAsItLeft({ onDisk }: LocalContent): boolean {
    const { context, revision, entry } = this;
    const isTakenOut = revision.bytes === null && revision.meta.size === 0 && context.mayWithdraw?.() === true;
    return isTakenOut && !entry!.conflict && onDisk.sha256 !== entry!.contentHash;
  }

  /** Whether another program has put a file there that no look has found yet: it may have moved this one elsewhere. */
  private async mayBeNew(path: string, { onDisk }: LocalContent): Promise<boolean> {
    const { context, entry } = this;
    const { inode, contentHash, lastSeenAt } = entry!;
    if (inode === undefined || onDisk.inode === undefined || onDisk.sha256 === contentHash) return false;
    // The vault doesn't look at what a share carries. Of a note, its id tells enough.
    const isNote = entry!.noteId !== null && entry!.noteId === noteIdIn(path, onDisk.bytes);
    if (isNote && context.isShared?.(path)) return false;
    // One without an id may have come between the look at the file's number and the reading.
    const isInDoubt = inode === onDisk.inode && noteIdIn(path, onDisk.bytes) === null;
    const isSame = inode === (isInDoubt ? (await context.vault.fs.stat(path))?.inode : onDisk.inode);
    return !isSame && (context.vault.writtenAt?.(path) ?? 0) <= lastSeenAt;
  }

  /** What is agreed on with the server once the file holds the result. */
  private async accept(): Promise<AcceptedVersion | null> {
    const { context, revision, entry } = this;
    const { path, revId, meta, bytes } = revision;
    if (this.isSecondPlace) return entry!;
    if (bytes === null) return null;
    const isMergeable = syncedFileKind(path) !== "opaque";
    return {
      serverPath: path,
      serverRevId: revId,
      baseBytesRef: isMergeable
        ? await context.revisions.putBaseBytes(meta.file, revId, bytes, meta.contentHash)
        : null,
      baseHash: meta.contentHash,
      baseSize: meta.size,
      baseCompression: meta.compression,
    };
  }

  /** Gives the place again, unless the name can't be used here after all. */
  private async write(
    place: Place,
    before: LocalContent | null,
    after: Uint8Array | null,
    accepted: AcceptedVersion | null,
  ): Promise<Place> {
    const { context, revision, entry, local } = this;
    const { path } = place;
    if (path === null || (before && after && (await local.hashes.areSame(before.onDisk.bytes, after)))) return place;
    if (!after) {
      await local.delete(path, before!, null, revision.isTakenOut);
      return { path: null };
    }
    // Nobody could tell it later from this revision with somebody's changes.
    const there = before ? null : await context.vault.fs.stat(path);
    if (there?.kind === "file" && !there.symbolicLink) throw alreadyExistsError();
    if (accepted) {
      const applying = { ...accepted, staysAt: place.staysAt, contentHash: await local.hashes.of(after) };
      const { file } = revision.meta;
      const noteId = entry?.noteId ?? noteIdIn(path, after);
      // Somebody may move a new one before this device says that it is there. Whatever was written earlier isn't that.
      const next = { ...this.known(), path, noteId, applying, ...(!entry && { lastSeenAt: context.now() }) };
      await this.record({ files: new Map<string, ManifestEntry | null>(this.files).set(file, next) });
    }
    const run = before && this.isOneOfMany(before, after) ? editRun(context.now()) : undefined;
    const isWritten = await local.write(path, before, after, run).catch(async (error: unknown) => {
      // Somebody has just put another file there, in which nothing is from this revision.
      if (!before && accepted && isErrorNamed(error, "AlreadyExistsError")) {
        await context.manifest.write({ files: new Map([[revision.meta.file, entry ?? null]]) });
      }
      throw error;
    });
    if (isWritten) return place;
    // Somebody has changed the letter case of its folder there. Here it joins the files that are in it.
    const spelled = before ? path : await pathAsSpelledHere(context.vault.fs, path);
    const isFree = spelled !== path && !context.isShared?.(spelled) && (await context.vault.fs.stat(spelled)) === null;
    if (isFree && !context.manifest.at(spelled)) {
      return this.write({ path: spelled, staysAt: spelled }, before, after, accepted);
    }
    return { path: null, staysAt: null };
  }

  /**
   * Whether this is one of many small changes, in which no word goes that was written here alone. Whoever works elsewhere
   * saves every few words.
   */
  private isOneOfMany({ onDisk, bytes }: LocalContent, after: Uint8Array): boolean {
    const { baseHash, lastAppliedRemoteAt, lastUploadedAt } = this.entry ?? newManifestEntry("");
    const isSent = onDisk.sha256 === baseHash;
    const isFromElsewhere = isSent && (lastAppliedRemoteAt ?? 0) > (lastUploadedAt ?? 0);
    // Of a picture, the next one has nothing.
    if (this.choice || syncedFileKind(this.revision.path) === "opaque") return !this.choice && isFromElsewhere;
    return (isSent || this.isJoined) && !losesMuch(bytes, after);
  }

  /** Whether a shared folder whose server was set back has again what this device wrote. It alone sends that after the next time. */
  private get isOnceMore(): boolean {
    const { entry, revision } = this;
    return entry?.mayBeLost === true && isFromHere(entry) && revision.meta.contentHash === entry.baseHash;
  }

  private async finish(
    { path, staysAt }: Place,
    before: LocalContent | null,
    content: Uint8Array | null,
    accepted: AcceptedVersion | null,
  ): Promise<void> {
    const { context, revision, entry, files } = this;
    const { file } = revision.meta;
    const isThere = path !== null && content !== null;
    let settles = this.choice?.settles ?? entry?.settles;
    const conflict = entry?.conflict;
    // Both sides came to the same by themselves, or somebody has chosen elsewhere, perhaps for other devices as well.
    if (conflict && !this.choice) {
      const settled = [...sectionsOf(conflict), ...(revision.meta.settles ?? [])];
      await removeSectionsInTurn(context, conflict.createdPath, settled);
    }
    // What is locked or private goes to nobody in a shared folder.
    const isKept = isThere ? isPrivateNote(context, path, content) : !accepted || staysAt === null;
    const isToldByNobody = isKept || context.isReadOnly?.() === true;
    if (settles && isToldByNobody) {
      await removeSectionsInTurn(context, settles.report, settles.sections);
      settles = undefined;
    }
    if (!accepted && !isThere) files.set(file, null);
    else {
      const next: ManifestEntry = {
        ...this.known(),
        // Deleted there, but not here: it goes up as if it had never been sent.
        ...(accepted ? acceptedMembers(accepted) : acceptedMembers(newManifestEntry(file))),
        ...(isThere ? await this.local.describe(path, content, before) : this.nowhere()),
        staysAt,
        lastAppliedRemoteAt: this.isOnceMore ? entry!.lastAppliedRemoteAt : context.now(),
        conflict: null,
        clashes: isThere ? this.clashes : undefined,
        ...TAKEN_IN,
        // A choice is still to be told. So is what the server has lost, if this was only the older place.
        settles,
        mustSend: settles || (this.isSecondPlace && entry?.mustSend) ? true : undefined,
        isOwn:
          !this.choice && ((entry && isStillOwn(entry)) || (isThere && this.isForNobody(path, before)))
            ? true
            : undefined,
        keptApart: isKept && isThere && this.choice?.version === "local" ? true : undefined,
        ...(isThere && !accepted && (await this.mayHide(path)) && { doubt: "hidden" }),
      };
      files.set(file, isDirty(next) ? next : { ...next, isOwn: undefined });
    }
    await this.store();
  }

  /**
   * Whether something is for nobody else that was changed in the file since the last look. What this device had to send before that
   * is still for everybody.
   */
  private isForNobody(path: string, before: LocalContent | null): boolean {
    const { context, entry } = this;
    const isSeen = before !== null && entry?.contentHash === before.hash;
    return !isSeen && context.isForNobody?.(path, entry) === true;
  }

  /**
   * Whether a private note stays here that others have deleted, or what stands beside one. Nothing else tells any more that
   * they had what it shows.
   */
  private async mayHide(path: string): Promise<boolean> {
    const { context } = this;
    return context.mayWithdraw?.() === true && !canBeMarked(path) && isSecretHere(context, path);
  }

  /** What others write in a note that this device has moved away is to follow it there. */
  private nowhere(): Partial<ManifestEntry> {
    const { path, bytes, agreedBefore } = this.revision;
    return agreedBefore?.isGone && bytes ? { ...NOWHERE, noteId: noteIdIn(path, bytes) } : NOWHERE;
  }

  private async store(): Promise<void> {
    const { context, revision, entry, files, besides } = this;
    const heads = new Map(besides.heads);
    // Until its deletion comes, the server has the file in its old place as well.
    const { serverPath, serverRevId, file } = entry ?? {};
    const mayHaveBoth = this.isMovedThere && context.addressing === "by-path";
    if (mayHaveBoth && serverPath != null && serverRevId != null && !heads.has(serverPath)) {
      heads.set(serverPath, { path: serverPath, revId: serverRevId, file: file! });
    }
    await this.record({ files, heads });
    await releaseBases(context, revision.meta.file);
  }

  /** The owner of a private file may let others see it at this very moment. */
  private record(change: SyncRecordsChange): Promise<void> {
    const { context, revision, entry } = this;
    const { manifest, addressing } = context;
    const { file } = revision.meta;
    if (addressing === "by-file" || entry?.mark !== "secret") return manifest.write(change);
    return manifest.write(() => {
      const next = change.files?.get(file);
      if (next?.mark !== "secret" || manifest.get(file)?.mark !== "shared") return change;
      return { ...change, files: new Map(change.files).set(file, { ...next, mark: "shared" }) };
    });
  }

  // Where the file lies

  /** Moves the file to its place on the server, and whatever is there to a free name. Private notes stay where they are. */
  private async takePlace(from: string | null, to: string, before: LocalContent | null): Promise<Place> {
    const { context, entry, local, isMovedThere } = this;
    const staysBeside = to === this.beside ? to : undefined;
    if (from === to) return { path: to, staysAt: isMovedThere ? staysBeside : entry?.staysAt };
    const isFixed = from !== null && before !== null && isPrivateNote(context, from, before.bytes);
    if (isFixed) return { path: from, staysAt: from };
    const { bytes } = this.revision;
    // Handwriting names its file. Everything else that belongs to a note has its name.
    const hasName = canBeMarked(to) || (isMarkdownPath(to) && bytes !== null && !isHandwritten(bytes));
    if (hasName && context.manifest.at(to) && (await isSecretHere(context, to))) {
      // Everybody else has it under its own name. One that was here before gets the same as where it was given that name.
      const spare = await spareNameHere(context, to, entry?.file);
      if (from === spare) return { path: from, staysAt: from };
      if (from !== null && before) await context.privatePlaces.leave(from, before.bytes);
      const path = from === null || (await local.move(from, spare)) ? spare : from;
      return { path, staysAt: path };
    }
    // The note beside which others have it by now is yet to come.
    const isAhead = from !== null && !hasName && !isMarkdownPath(to) && (await isSecretHere(context, to));
    if (isAhead) return { path: from, staysAt: from };
    // Two devices have sent the same picture. Were each to make room for the other one's, no note would show it any more.
    if (from === null && this.isTwinOfEarlier(to)) return { path: await freePathHere(context, to) };
    // A shared folder has another file there by now. This one was taken out of it here, as the others are to hear.
    if (!(await this.makeRoomAt(to, from))) return { path: from, staysAt: this.isTakenOut(from) ? undefined : from };
    if (from === null) return { path: to, staysAt: staysBeside };
    if (before) await context.privatePlaces.leave(from, before.bytes);
    let at = from;
    if (isInFolder(to, from) || isInFolder(from, to)) {
      // Its old name is that of its folder from now on, or the other way round.
      at = freePathBeside(context.manifest, isInFolder(to, from) ? from : to);
      if (!(await local.move(from, at))) return { path: from, staysAt: from };
    }
    return (await local.move(at, to)) ? { path: to, staysAt: staysBeside } : { path: at, staysAt: at };
  }

  private isTwinOfEarlier(path: string): boolean {
    const { context, revision } = this;
    const { file, contentHash } = revision.meta;
    const there = context.addressing === "by-file" && canBeMarked(path) ? context.manifest.at(path) : undefined;
    return there?.serverPath === path && there.contentHash === contentHash && there.file < file;
  }

  private isTakenOut(from: string | null): boolean {
    const { context, entry } = this;
    const isShared = (path: string | null | undefined) => path != null && context.isShared?.(path) === true;
    return from !== null && isShared(entry?.serverPath) && !isShared(from);
  }

  /** False for a name that isn't to be had. */
  private async makeRoomAt(path: string, from: string | null): Promise<boolean> {
    const { context, files, local } = this;
    const above = context.manifest.at(path) ? null : fileAbove(context.manifest, path);
    const occupant = context.manifest.at(above ?? path);
    // Nobody here can give another name to a file that a share carries.
    if (!occupant && context.isShared?.(path)) {
      const isFree = (await context.vault.fs.stat(path)) === null;
      // The share has brought it just now, maybe this very note as the members have it.
      if (!isFree && from === null) throw alreadyExistsError();
      return isFree;
    }
    if (!occupant || occupant.path === from) return true;
    if (await keepsItsName(context, occupant)) return false;
    // Somebody has just put another note there, which may be this very one.
    const isOther = !(await isNoteAt(context.vault.fs, occupant.path!, occupant.noteId));
    if (isOther || (occupant.noteId === null && (await this.isNoteThere(occupant.path!)))) throw fileChangedError();
    const at = above ?? path;
    // Where a private file has its own name, it gets the same other one as where it comes only now.
    const own = context.addressing === "by-file" && occupant.staysAt !== undefined ? occupant.serverPath : null;
    const given = own && (await spareNameHere(context, await pathAsSpelledHere(context.vault.fs, own)));
    const isGiven = given !== null && (await local.move(at, given));
    // A storage may take that name for one that differs from it in letter case alone.
    const spare = isGiven ? given : await this.freeNameFor(occupant, at);
    if (!isGiven && !(await local.move(at, spare))) throw alreadyExistsError();
    files.set(occupant.file, movedAside(files.get(occupant.file) ?? occupant, spare));
    this.aside = { file: occupant.file, path: spare };
    return true;
  }

  /**
   * The revision comes again. If somebody changes the file that gave way until then, and puts another one in its old place, no
   * look could tell any more which of them is which.
   */
  private async tellAside(): Promise<void> {
    const { manifest, onError } = this.context;
    const entry = manifest.get(this.aside?.file ?? "");
    if (!this.aside || !entry || entry.path === this.aside.path) return;
    await manifest.write({ files: new Map([[entry.file, movedAside(entry, this.aside.path)]]) }).catch(onError);
  }

  /** Whether the note that comes lies at a path already. */
  private async isNoteThere(at: string): Promise<boolean> {
    const { path, bytes } = this.revision;
    const noteId = bytes && noteIdIn(path, bytes);
    return noteId !== null && hasNoteAt(this.context.vault.fs, at, noteId);
  }

  /**
   * In a shared folder, another device may give the file that comes another name at this very moment, since this one lies there
   * as well. If both took the same one, they would meet again and again.
   */
  private async freeNameFor({ file }: ManifestEntry, path: string): Promise<string> {
    const { context, revision } = this;
    const free = await freePathHere(context, path);
    const isFirst = context.addressing === "by-path" || file < revision.meta.file;
    return isFirst ? free : freePathHere(context, path, free);
  }

  private async conflict(
    { conflictKind, reason, baseHash }: Extract<RemoteChangeDecision, { kind: "conflict" }>,
    local: LocalContent | null,
    place: Place,
  ): Promise<ApplyResult> {
    const { context, revision, entry, files, isSecondPlace } = this;
    const { file, contentHash, size, compression, createdAt } = revision.meta;
    const open = entry?.conflict ?? null;
    // Whoever deletes it for good says nothing of what it held.
    const deleted = open?.remote === null && !revision.bytes ? open : null;
    const recorded = await recordConflict(context, {
      file,
      path: place.path ?? revision.path,
      kind: conflictKind,
      reason,
      local: local?.bytes ?? null,
      localHash: local?.hash ?? null,
      baseHash: baseHash ?? deleted?.baseHash,
      incoming: revision.bytes,
      // Whatever is chosen follows the latest revision.
      revId: (isSecondPlace && (open?.remoteRevId ?? entry?.serverRevId)) || revision.revId,
      remote: revision.bytes && { contentHash, size, compression, createdAt },
      ancestor: entry?.baseBytesRef ?? deleted?.evidenceRefs?.ancestorBytesRef ?? null,
      previous: open,
    });
    // The choice stays one about the latest version. The report has the other one as well.
    const conflict = isSecondPlace && open ? joinedWith(open, recorded) : recorded;
    files.set(file, {
      ...this.known(),
      ...(revision.bytes
        ? { serverPath: isSecondPlace ? entry!.serverPath : revision.path }
        : acceptedMembers(newManifestEntry(file))),
      staysAt: place.staysAt,
      ...(place.path !== null && local ? await this.local.describe(place.path, local.onDisk.bytes, local) : NOWHERE),
      // Whoever sends a version lets everybody have the file again.
      ...(revision.bytes && { isWithdrawn: undefined }),
      conflict,
      applying: undefined,
    });
    await this.store();
    await context.unfinishedReports.end(recorded.conflictId);
    return { kind: "conflicted" };
  }
}

function vouched(change: SyncedPathChange): SyncedPathChange {
  return change.kind === "upsert" ? { ...change, isVouched: true } : change;
}

/** Whether many letters of a note's text are gone from the next one. Its header has another time with each change. */
function losesMuch(before: Uint8Array, after: Uint8Array): boolean {
  if (before.length + after.length > LONGEST_COMPARED) return true;
  const [old, next] = [before, after].map((bytes) => parseFrontmatter(decodeUtf8(bytes) ?? "").content) as [
    string,
    string,
  ];
  const start = commonPrefix(old, next);
  const end = commonSuffix(old, next, start);
  const [removed, inserted] = [old.slice(start, old.length - end), next.slice(start, next.length - end)];
  if (removed.length < MANY_LETTERS) return false;
  if (removed.length + inserted.length > LONGEST_CHANGE) return true;
  const gone = diffTextToEdits(removed, inserted).reduce((sum, edit) => sum + edit.removed.length, 0);
  return gone >= MANY_LETTERS;
}

/** An open conflict, with whose choice the section of another one goes from the report, too. */
function joinedWith(open: SyncConflictRecord, { conflictId, createdPath }: SyncConflictRecord): SyncConflictRecord {
  const earlier = [...new Set([...(open.earlier ?? []), conflictId])].filter((id) => id !== open.conflictId);
  return { ...open, createdPath, ...(earlier.length > 0 && { earlier }) };
}

/** The path whose name has to become free before a file can go from one place to another. Null if none has to. */
function placeInTheWay(manifest: ManifestStore, from: string | null, to: string): string | null {
  if (manifest.at(to)) return to;
  return fileAbove(manifest, to) ?? (from !== null && isInFolder(from, to) ? to : null);
}

function* foldersAbove(path: string): Generator<string> {
  for (let folder = folderOf(path); folder !== ""; folder = folderOf(folder)) yield folder;
}

/** A file that gives way. One that can't have its own name here anyway is left where it is then. */
export function movedAside(entry: ManifestEntry, path: string): ManifestEntry {
  return withFormerNames(entry, { ...entry, path, ...(entry.staysAt !== undefined && { staysAt: path }) });
}

function acceptedMembers(version: AcceptedVersion): AcceptedVersion {
  const { serverPath, serverRevId, baseBytesRef, baseHash, baseSize, baseCompression } = version;
  return { serverPath, serverRevId, baseBytesRef, baseHash, baseSize, baseCompression };
}

/**
 * Which files hold what was written here, and hadn't reached the server by the time of a revision. Thousands of them may
 * be waited for, so this holds no content.
 */
function findUnseenAt(context: RemoteApplyContext, revId: string): FindUnseen {
  return async () => {
    await context.tookIn();
    return (path) => {
      const there = context.manifest.at(path);
      // What a shared folder carries, its members have.
      if (!there) return context.isShared?.(path) !== true;
      const { serverRevId } = there;
      return isDirty(there) || (isFromHere(there) && serverRevId !== null && isNewer(serverRevId, revId));
    };
  };
}

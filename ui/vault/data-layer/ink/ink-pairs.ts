/*
 * Changes the place of an ink note's files as one step that can be finished or undone after a
 * crash. Move, trash and restore each work out a source and a destination and give them to run,
 * which plans an intent, saves it, marks the note's lifecycle as pending and lets finish carry the
 * files. When that fails, giveUp carries them back. After a crash, resume reads the saved intent
 * and picks one of these two ends. The begun ids tell finish and publish whether a caller in this
 * run reports the change itself.
 */
import { alreadyExistsError } from "../../../../shared/fs/errors";
import { splitPath } from "../../../../shared/fs/paths";
import { hashOf } from "../../../../shared/json/digest";
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { patchNoteFile } from "../../../note/text/note-file";
import { noteFilenameForTitle } from "../../../note/text/note-filename";
import { COMPANION_ENDINGS } from "../../../records/files/companions";
import {
  INK_ATTACHMENT_SUFFIXES,
  INK_TRASH_FOLDER,
  INK_TRASH_OWNER_MAX_BYTES,
  NOTE_TRASH_FOLDER,
} from "../../../records/ink/constants";
import { InkFileOperationError } from "../../../records/ink/errors";
import { encodeInkDocument, parseInkDocument } from "../../../records/ink/ink-document";
import { isInkOperationId } from "../../../records/ink/lifecycle";
import { type InkNoteLocation, type InkPair, inkSidecarPaths } from "../../../records/ink/note-paths";
import { type InkPairIntent, inkPairFileMoves } from "../../../records/ink/pair-intent";
import {
  createInkTrashOwner,
  encodeInkTrashOwner,
  type InkTrashOwner,
  inkTrashBundlePaths,
  parseInkTrashBundlePath,
  parseInkTrashOwner,
} from "../../../records/ink/trash";
import { createIndexChangeBatch, recordPathRename } from "../../index/change-batch";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { inLinkTurn } from "../links/link-turns";
import { type RenamedNote, retitle } from "../moves/note-renames";
import { addFolders } from "../notes/note-creation";
import { readNoteFile } from "../notes/note-files";
import { isSameEntry } from "../notes/note-names";
import { requireNote } from "../notes/note-store";
import type { TrashEntry } from "../operations/history";
import { pathBesideNote } from "../vault-files";
import { readFileExactly } from "../writing/exact-files";
import { copyOf } from "./ink-copies";
import {
  beginInkLifecycleOperation,
  finishInkLifecycleOperation,
  isPendingFor,
  readInkLifecycleRecord,
} from "./ink-lifecycle";
import { carryInkPair, carryInkPairBack, type RewrittenWrapper } from "./ink-pair-files";
import { clearInkPairIntent, readInkPairIntent, saveInkPairIntent } from "./ink-pair-journal";
import { listPending } from "./ink-recovery";
import type { InkEditorEvents } from "./ink-watch";
import { withInkWriter } from "./ink-writer";

/**
 * A check that never throws, for functions that ask for one. A change under way is thus not broken
 * off between two files by a workspace check.
 */
const NEVER = () => {};

/**
 * Only a deletion brings its own operationId, as its destination is built from it. The rewritten
 * texts are there only when a move changes the title.
 */
interface PairChange {
  readonly noteId: string;
  readonly kind: InkPairIntent["kind"];
  readonly source: InkPair;
  readonly destination: InkPair;
  readonly operationId?: string;
  readonly rewritten?: RewrittenWrapper | null;
}

/** Moves, deletes and restores ink notes with all their files: all of them or none, also over a crash. */
export class InkPairs {
  constructor(
    private readonly data: DataLayerInternals,
    private readonly events: InkEditorEvents,
    /** Operations of this run, which nobody else shall take up. */
    private readonly begun: Set<string>,
  ) {}

  /** The caller has the note's turn, and tells others of its new title or place. */
  async move(noteId: string, title: string, folder: string): Promise<void> {
    const { data } = this;
    const meta = requireNote(data, noteId);
    // Without a change the editors are not told either, so they don't have to let go of the note
    // for nothing.
    if (title === meta.title && folder === meta.subdir) return;
    await this.withEditors(noteId, async () => {
      const renamed = title === meta.title ? null : await retitle(data, noteId, meta, title);
      // The old text goes to the history before any file is touched, and only when the title
      // changes, since a mere move keeps the text.
      if (renamed) await data._snapshotNote(noteId, meta, "rename", renamed.oldText);
      // A note that only changes its folder keeps its filename, even if that differs from its
      // title: Sketch-2.md with the title Sketch stays Sketch-2.md.
      const filename = renamed ? noteFilenameForTitle(title) : meta.filename;
      // Throwing alreadyExistsError in here asks for the next free name. With a stray
      // Sketch.ink.json, a note renamed to Sketch ends as Sketch-2.md.
      await data._withFreeFilename(folder, filename, { noteId }, async ({ path, isOwnFile }) => {
        const source = pairOf(meta);
        const destination = pairOf({ ...meta, ...splitPath(path) });
        // Where the offered path is the note's own entry, its own files would count as taken and
        // no name would do, so the test below is skipped.
        const isElsewhere = !isSameEntry(source.wrapperPath, path);
        // A copy of the note that another program made, or handwriting that lost its note, keeps its name.
        if (isElsewhere && (isOwnFile || (await this.isTaken(source, destination)))) throw alreadyExistsError();
        const rewritten = renamed && { before: new TextEncoder().encode(renamed.oldText), after: renamed.bytes };
        // Tells the index that a write is under way. A failure has to be reported before the error
        // goes on, or the index would go on waiting for this write.
        data.index.markNoteWriteStarted(noteId);
        try {
          await this.run({ noteId, kind: "move", source, destination, rewritten });
        } catch (error) {
          data.index.markNoteWriteFailed(noteId);
          throw error;
        }
        // Only now, when the files have arrived. Had run failed, it would have carried them back,
        // and the index would still be right about the old place.
        await this.index(meta, title, path, renamed);
      });
    });
  }

  /** The caller has the note's turn. Gives the paths of the files beside the note. */
  async trash(noteId: string): Promise<readonly string[]> {
    const { data } = this;
    const source = pairOf(requireNote(data, noteId));
    // Drawn here and not in plan, because the paths in the trash are built from the id.
    const operationId = crypto.randomUUID();
    const { wrapperPath, sidecarPath } = inkTrashBundlePaths(operationId);
    const destination = { wrapperPath, sidecarPath };
    const gone = await this.run({ noteId, kind: "trash", source, destination, operationId });
    // The caller knows the note's own path, so it is left out. Ink.md with blocks gives
    // Ink.ink.json and Ink.blocks.json.
    return gone.map(({ from }) => from).filter((path) => path !== source.wrapperPath);
  }

  async list(): Promise<readonly TrashEntry[]> {
    // One bundle that can't be read must not hide the others, so its error becomes a warning and a
    // null. A bundle without an owner record also gives null, but without a warning.
    const owners = await Promise.all(
      (await listPending(this.data, INK_TRASH_FOLDER)).map((operationId) =>
        this.readOwner(operationId).catch((error) => {
          console.warn("A deleted ink note can't be listed", operationId, error);
          return null;
        }),
      ),
    );
    // The trash filename is the path inside the trash folder, with the bundle's own folder in it.
    // That is how restore gets back from an entry to the operation id.
    return owners
      .filter((owner) => owner !== null)
      .map(({ operationId, noteId, original, title, deletedAt }) => ({
        kind: "note-trash",
        trashFilename: inkTrashBundlePaths(operationId).wrapperPath.slice(NOTE_TRASH_FOLDER.length + 1),
        originalPath: original.wrapperPath,
        id: noteId,
        type: "ink",
        title,
        deletedAt,
      }));
  }

  async restore({ trashFilename = "", id, originalPath }: TrashEntry): Promise<string> {
    const { data } = this;
    const operationId = parseInkTrashBundlePath(`${NOTE_TRASH_FOLDER}/${trashFilename}`);
    const owner = operationId && (await this.readOwner(operationId));
    if (!owner) throw new Error("Ink restoration requires its complete owned Trash bundle.");
    const { noteId, original, title, deletedAt } = owner;
    // The entry may be from an older listing. What counts is the owner record on disk, and the two
    // must agree on the id and the path.
    if (noteId !== id || original.wrapperPath !== originalPath) throw new InkFileOperationError("operation-conflict");
    // Both paths are tested before anything is moved, since the ink may lie in another folder than
    // the note.
    data.workspace.policy.assertCanMutate(original.wrapperPath, "restore");
    data.workspace.policy.assertCanMutate(original.sidecarPath, "restore");
    // In the trash a note can be seen before its deletion is done.
    const copy = await data._lockedWrite(noteId, async () => data.index.getNoteMeta(noteId));
    // After the wait for a running deletion, an id that is still known belongs to another file of
    // the vault, such as a copy.
    if (copy) return this.restoreBeside(copy, owner);
    return inLinkTurn(data, () =>
      data._lockedWrite(noteId, async () => {
        // The turn was given up in between, so another file may have brought the id in since the
        // first look.
        const present = data.index.getNoteMeta(noteId);
        if (present) throw new Error(`This note is still in the vault: ${notePath(present)}`);
        const { wrapperPath, sidecarPath } = inkTrashBundlePaths(owner.operationId);
        const source = { wrapperPath, sidecarPath };
        // Read from the note in the trash. With an inkFile the handwriting goes back to that very
        // path, without one it goes beside the note, under whatever name the note gets.
        const { inkFile } = (await readNoteFile(data.fs, wrapperPath)).frontmatter;
        // No other name of the note would help.
        if (inkFile !== undefined && (await data.fs.stat(original.sidecarPath))) {
          throw new Error(`Another file is there now: ${original.sidecarPath}`);
        }
        const { subdir, filename } = splitPath(original.wrapperPath);
        // Where another file has its name by now, it gets one beside it.
        return data._withFreeFilename(subdir, filename, {}, async ({ path }) => {
          // With Ink-3.md and no inkFile this gives Ink-3.ink.json, so the files stay together
          // under the new name.
          const destination = pairOf({ type: "ink", inkFile, ...splitPath(path) });
          if (await this.isTaken(source, destination)) throw alreadyExistsError();
          // The time of deletion is passed on only if the note returns to its old path. Under
          // another name it counts as new there.
          const goneSince = path === original.wrapperPath ? deletedAt : undefined;
          const keepLinkTargets = await data._prepareCreateDisambiguation(title, goneSince);
          // The trash change is told the id and path beforehand, and the files move inside it.
          await data._runTrashChange({ noteId, restored: [{ path, noteId }] }, () =>
            this.run({ noteId, kind: "restore", source, destination }),
          );
          // Has to wait until the note's turn is over. There is nothing to run when the title
          // needs no care.
          if (keepLinkTargets) data._afterLockedWrite(noteId, () => keepLinkTargets());
          return path;
        });
      }),
    );
  }

  /** A copy of the note has its id by now, so that it comes back under another one. */
  private async restoreBeside(copy: NoteMeta, { operationId, original }: InkTrashOwner): Promise<string> {
    const { data } = this;
    const { fs } = data;
    const source = inkTrashBundlePaths(operationId);
    const noteId = data.createId();
    // Missing or unreadable ink can't be given another id. The restoration then stops before it
    // has written or deleted anything, and the bundle stays in the trash.
    const ink = await fs
      .read(source.sidecarPath)
      .then(parseInkDocument)
      .catch(() => null);
    if (!ink) throw new Error(`This note is still in the vault: ${notePath(copy)}`);
    // The sheet names its note, so it is copied under the new id. The attachments below are taken
    // over as bytes.
    const files = new Map([[COMPANION_ENDINGS.ink as string, encodeInkDocument(copyOf(ink, noteId))]]);
    const left = [source.sidecarPath];
    for (const suffix of INK_ATTACHMENT_SUFFIXES) {
      const path = pathBesideNote(source.wrapperPath, suffix);
      if (!(await fs.stat(path))) continue;
      files.set(suffix, await fs.read(path));
      left.push(path);
    }
    const { rawText, frontmatter, content } = await readNoteFile(fs, source.wrapperPath);
    // The ink is written beside the new note, so a path from the old text must not stay: the note
    // that has the old id may be using that file.
    const text = patchNoteFile(rawText, { ...frontmatter, inkFile: undefined }, content);
    const path = await withInkWriter(this.data, () =>
      data._restoreNoteBytes(noteId, new TextEncoder().encode(text), undefined, original.wrapperPath, files),
    );
    // The bundle is emptied only after the new note is written. The old note has to be gone before
    // clearBundle, which keeps a bundle that still holds it.
    for (const file of [...left, source.wrapperPath]) await fs.delete(file);
    await this.clearBundle(source);
    return path;
  }

  /** Goes on with what a crash has interrupted. */
  async resume(operationId: string): Promise<void> {
    const { data } = this;
    const saved = await readInkPairIntent(data, operationId, NEVER);
    // The intent is saved last, so without it no file was moved. Only texts of an unfinished save
    // can be here.
    if (!saved) return clearInkPairIntent(data, operationId);
    const { intent, rewritten } = saved;
    await withInkWriter(this.data, () =>
      data._lockedWrite(intent.noteId, async () => {
        // The pending mark decides together with the files. If the crash came after the lifecycle
        // was finished, the mark is gone: giveUp then moves nothing and only clears the record,
        // and a deleted note stays in its bundle.
        const lifecycle = await readInkLifecycleRecord(data, intent.noteId, NEVER);
        // The note itself moves last. Where it is, all that names it looks for it, and there its other files go.
        if (isPendingFor(lifecycle, operationId) && (await this.hasArrived(intent))) {
          await this.finish(intent, rewritten);
        } else await this.giveUp(intent, rewritten);
      }),
    );
  }

  private async hasArrived({ source, destination, hashes }: InkPairIntent): Promise<boolean> {
    const { fs } = this.data;
    const path = destination.wrapperPath;
    if (!(await fs.stat(path))) return false;
    // When a new title leads to the same filename, a file at that path proves nothing. The hash
    // tells whether it already has the new text.
    return path !== source.wrapperPath || (await hashOf(await fs.read(path))) === hashes.wrapperAfter;
  }

  /** Files whose content stays are renamed. A note with another title is written anew. */
  private async run(change: PairChange) {
    const { data } = this;
    const intent = await this.plan(change);
    const rewritten = change.rewritten ?? null;
    // Added before the record is saved, so that recovery running beside this never sees a record
    // whose id it can't recognise as current work.
    this.begun.add(intent.operationId);
    return withInkWriter(this.data, async () => {
      // Comes before the pending mark and before any file moves. The other way round, a crash
      // could leave a pending note with no record of where its files belong.
      await saveInkPairIntent(data, intent, rewritten);
      const { noteId, operationId, expectedLifecycleRevision } = intent;
      try {
        await beginInkLifecycleOperation(data, noteId, operationId, expectedLifecycleRevision, NEVER);
        await this.finish(intent, rewritten);
      } catch (error) {
        // giveUp catches its own errors, so the caller gets the one that stopped the change.
        await this.giveUp(intent, rewritten);
        throw error;
      }
      // Files that stay where they are don't count as moved, such as ink at a path that the note
      // names itself.
      return inkPairFileMoves(intent).filter(({ from, to }) => from !== to);
    });
  }

  private async plan({ noteId, kind, source, destination, rewritten, ...given }: PairChange): Promise<InkPairIntent> {
    const { fs } = this.data;
    // A missing file is hashed as zero bytes, so a note without ink can be planned, too.
    const hash = async (path: string) => hashOf((await fs.stat(path)) ? await fs.read(path) : new Uint8Array());
    const attachments: { suffix: (typeof INK_ATTACHMENT_SUFFIXES)[number]; hash: string }[] = [];
    for (const suffix of INK_ATTACHMENT_SUFFIXES) {
      // Only attachments that exist now go into the intent, and later steps carry just these.
      const path = pathBesideNote(source.wrapperPath, suffix);
      if (await fs.stat(path)) attachments.push({ suffix, hash: await hash(path) });
    }
    // Without a new text this hash is used for both before and after. Carrying and the journal
    // read two equal hashes as a plain move.
    const wrapperBefore = await hash(source.wrapperPath);
    // The generation seen now is stored as the one expected, and is handed over when the operation
    // begins.
    const { generation } = await readInkLifecycleRecord(this.data, noteId, NEVER);
    return {
      version: 3,
      operationId: given.operationId ?? crypto.randomUUID(),
      noteId,
      kind,
      stage: 0,
      expectedLifecycleRevision: generation,
      hashes: {
        wrapperBefore,
        wrapperAfter: rewritten ? await hashOf(rewritten.after) : wrapperBefore,
        inkBefore: await hash(source.sidecarPath),
      },
      source,
      destination,
      attachments,
    };
  }

  private async finish(intent: InkPairIntent, rewritten: RewrittenWrapper | null): Promise<void> {
    const { data } = this;
    const { noteId, operationId, kind, source, destination } = intent;
    // Must come before the files move: it reads the note at its old place, and a bundle without an
    // owner record could be neither listed nor restored.
    if (kind === "trash") await this.keepOwner(intent);
    await carryInkPair(data, intent, rewritten);
    for (const { from, to } of inkPairFileMoves(intent)) {
      if (kind === "move" && from !== to) data._recordFileMove(from, to);
    }
    // The lifecycle is finished after the index is told, and the record goes last. A crash before
    // that leaves both record and mark, and the next start comes through here again, where files
    // that have already arrived are passed over.
    await this.publish(intent);
    await finishInkLifecycleOperation(data, noteId, operationId, kind === "trash" ? "deleted" : "active", NEVER);
    await clearInkPairIntent(data, operationId);
    // The source of a restoration is the bundle, which by now holds only its owner record.
    if (kind === "restore") await this.clearBundle(source);
    if (kind === "trash") data.index.notifyVaultFileChanged(destination.wrapperPath, "created");
    // Whoever moves the note tells of it, once the index has its new place: at the old one its ink would seem lost.
    else if (kind === "restore" || !this.begun.has(operationId)) this.events.tell(noteId, { kind: "moved" });
  }

  /** After a failure the note is where it was, or the next start brings it to where it was to go. */
  private async giveUp(intent: InkPairIntent, rewritten: RewrittenWrapper | null): Promise<void> {
    const { data } = this;
    const { noteId, operationId } = intent;
    try {
      // Files are carried back only while the mark belongs to this operation. Without it, either
      // none had moved yet or all had arrived.
      if (isPendingFor(await readInkLifecycleRecord(data, noteId, NEVER), operationId)) {
        await carryInkPairBack(data, intent, rewritten);
        // The phase from before the change: a note that could not be restored is still deleted,
        // one that could not be moved or deleted is still active.
        const phase = intent.kind === "restore" ? "deleted" : "active";
        await finishInkLifecycleOperation(data, noteId, operationId, phase, NEVER);
      }
      if (intent.kind === "trash") await this.clearBundle(intent.destination);
      await clearInkPairIntent(data, operationId);
    } catch (error) {
      // The record was not cleared in this case, and that is what lets the next start find it.
      console.warn("The files of a handwritten note are brought together at the next start", noteId, error);
    }
  }

  /** Takes an emptied folder out of the trash. One that still holds anything stays. */
  private async clearBundle({ wrapperPath }: InkPair): Promise<void> {
    const { fs } = this.data;
    const operationId = parseInkTrashBundlePath(wrapperPath);
    // Paths outside the trash give no id, and a bundle that still has its note is kept.
    if (operationId === null || (await fs.stat(wrapperPath))) return;
    // The owner record goes first, as the folder is deleted without its contents and would
    // otherwise never be empty.
    await fs.delete(inkTrashBundlePaths(operationId).ownerPath);
    await fs.deleteDir(splitPath(wrapperPath).subdir).catch(() => {});
  }

  /** Tells the trash whose files they are, and keeps a version of both, as of every deleted note. */
  private async keepOwner({ operationId, noteId, source, attachments }: InkPairIntent): Promise<void> {
    const { data } = this;
    const { fs, history } = data;
    // When a deletion is resumed after the note has arrived in the trash, its owner record and
    // version were already made.
    if (!(await fs.stat(source.wrapperPath))) return;
    const bytes = await fs.read(source.wrapperPath);
    const wrapper = decodeNoteText(bytes);
    const { ownerPath } = inkTrashBundlePaths(operationId);
    const deletedAt = data.now();
    // An owner record that is there stays, and with it the first time of deletion.
    if (!(await fs.stat(ownerPath))) {
      const suffixes = attachments.map(({ suffix }) => suffix);
      const note = { operationId, noteId, original: source, deletedAt, attachments: suffixes, wrapper };
      await fs.write(ownerPath, encodeInkTrashOwner(createInkTrashOwner(note)));
    }
    await data.keepNoteVersion(noteId, wrapper, "trash");
    // Without ink there is nothing more to keep, and the deletion goes on.
    if (!(await fs.stat(source.sidecarPath))) return;
    const ink = await fs.read(source.sidecarPath);
    await history.preserveInkHistory(
      noteId,
      ink,
      `sha256:${await hashOf(ink)}`,
      deletedAt,
      data._versionRetentionDays(),
    );
  }

  private async publish({ kind, source, destination, noteId, ...intent }: InkPairIntent): Promise<void> {
    const { index, fs } = this.data;
    // Looked up before the index is changed below, as it tells whether a caller can still report
    // the note.
    const isKnown = index.getNoteMeta(noteId) !== null;
    // Whoever deletes or moves a note tells of it. After a crash nobody does.
    if (kind !== "restore" && isKnown && this.begun.has(intent.operationId)) return;
    const batch = createIndexChangeBatch(kind === "restore" ? "ink-restore" : undefined);
    // The old path leaves the index before the new one enters, as both stand for the same id. A
    // restoration has no old path in the vault and a deletion no new one, so each does only its
    // half.
    if (kind !== "restore") {
      await index.reindexVaultPath(fs, source.wrapperPath, "deleted", batch, { authoritative: true });
    }
    if (kind !== "trash") {
      await index.reindexVaultPath(fs, destination.wrapperPath, "created", batch, { authoritative: true });
    }
    const note = index.getNoteMeta(noteId);
    // After a deletion the index may no longer have the note, and then no folder has to be added.
    if (note) addFolders(this.data, batch, note.subdir);
    // The last move is that of the note itself, which the two steps above have already told the
    // index. Only the files beside it are recorded as renamed.
    const moves = inkPairFileMoves({ kind, source, destination, noteId, ...intent });
    for (const { from, to } of moves.slice(0, -1)) recordPathRename(batch, from, to);
    await index.commitAndSaveIndexChanges(batch, { deferSave: true });
  }

  private async index(meta: NoteMeta, title: string, path: string, renamed: RenamedNote | null): Promise<void> {
    const { index, fs, ownWrites } = this.data;
    const { id: noteId } = meta;
    // The files are already in place, so a failing stat must not fail the move. The time known
    // before is used instead.
    const stat = await fs.stat(path).catch(() => null);
    const lastModified = stat?.modifiedAt ?? meta.lastModified;
    const updated = renamed?.updated;
    index.patchNoteMeta(noteId, { title, ...splitPath(path), lastModified, ...(updated !== undefined && { updated }) });
    // Only a new title writes new bytes. A plain move has no new content to announce, so size and
    // hash are left alone.
    if (renamed) {
      const size = renamed.bytes.length;
      ownWrites.set(noteId, { lastModified, size });
      index.setSourceFingerprint(path, { size, modifiedAt: lastModified, hash: await hashOf(renamed.bytes) });
    }
    index.links.refreshLinksForTitle(noteId, meta.title, title);
    index.recordNoteWriteTime(noteId, lastModified);
    const batch = createIndexChangeBatch();
    addFolders(this.data, batch, splitPath(path).subdir);
    const [source, destination] = [pairOf(meta), pairOf({ ...meta, ...splitPath(path) })];
    // Ink at a path that the note names itself doesn't move with it, so there is no rename to
    // record.
    if (source.sidecarPath !== destination.sidecarPath) {
      recordPathRename(batch, source.sidecarPath, destination.sidecarPath);
    }
    await index.commitAndSaveIndexChanges(batch, { deferSave: true });
  }

  private async isTaken(source: InkPair, { wrapperPath, sidecarPath }: InkPair): Promise<boolean> {
    const { fs } = this.data;
    const besides = INK_ATTACHMENT_SUFFIXES.map((suffix) => pathBesideNote(wrapperPath, suffix));
    // Ink that stays at its path would otherwise block every name. Beyond that a single hit is
    // enough: Ink-2.ink.json alone rules out Ink-2.md.
    const ink = sidecarPath === source.sidecarPath ? [] : [sidecarPath];
    return (await fs.statMany([wrapperPath, ...ink, ...besides])).size > 0;
  }

  private async readOwner(operationId: string): Promise<InkTrashOwner | null> {
    // The id becomes part of a path, so anything of another form is turned away first.
    if (!isInkOperationId(operationId)) return null;
    const { ownerPath } = inkTrashBundlePaths(operationId);
    const bytes = await readFileExactly(this.data.fs, ownerPath, INK_TRASH_OWNER_MAX_BYTES, NEVER);
    return bytes && parseInkTrashOwner(bytes, operationId);
  }

  private async withEditors<T>(noteId: string, work: () => Promise<T>): Promise<T> {
    // Covers the whole move with its index update. The second event is sent on failure, too, or
    // the editors would wait for a move that is over.
    this.events.tell(noteId, { kind: "moving" });
    try {
      return await work();
    } finally {
      this.events.tell(noteId, { kind: "moved" });
    }
  }
}

function pairOf(note: InkNoteLocation): InkPair {
  const pair = inkSidecarPaths(note);
  // A note for which no ink path can be worked out has no pair to move, so the change ends before
  // anything is planned.
  if (!pair) throw new InkFileOperationError("invalid-input");
  return pair;
}

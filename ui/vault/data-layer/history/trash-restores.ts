import { isInFolder, isMarkdownPath, joinPath, splitPath } from "../../../../shared/fs/paths";
import { hashOf } from "../../../../shared/json/digest";
import { jsonEqual } from "../../../../shared/json/values";
import { VAULT_CONFIG_FOLDER } from "../../../note/registry-files";
import { patchNoteFile } from "../../../note/text/note-file";
import { DRAWING_FILE_SUFFIX } from "../../../records/drawing/constants";
import { SYNC_TRASH_FOLDER } from "../../../records/history/constants";
import { restoredNote } from "../../../records/history/note-records";
import { contentMark, parseSafetyTrashEntryName } from "../../../records/history/trash-name";
import { historyVersionPath, parseHistoryVersionName, UNSAVED_SOURCE } from "../../../records/history/version-name";
import { isLockedNoteHeader } from "../../../records/locked-notes/locked-note-file";
import { SAVED_VIEWS_PATH } from "../../../records/search/constants";
import { parseSavedViewRecord } from "../../../records/search/saved-views";
import { createIndexChangeBatch, recordPathChange } from "../../index/change-batch";
import { isAssetPath, isNotePath, notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import { renewPropertyNames } from "../audit/followed-names";
import { joinDeletedEvent } from "../calendar/deleted-events";
import { writeSceneBeside } from "../files/drawings";
import { MAX_BOUNDED_READ } from "../files/raw-files";
import type { DataLayerInternals } from "../internals";
import { inLinkTurn } from "../links/link-turns";
import { parseNoteFile } from "../notes/note-files";
import type { ReplacedByRestore, TrashEntry } from "../operations/history";
import {
  ATTACHED_SIDECAR_SUFFIXES,
  DUPLICATE_TRASH_FOLDER,
  pathBesideNote,
  SAVED_VIEW_TRASH_FOLDER,
  TRASH_FOLDER,
} from "../vault-files";
import { WorkspacePolicyError } from "../workspace/workspace-context";
import { sameBytes } from "../writing/file-comparison";
import { assertNotEmptied, ifStill, untilReplaced } from "../writing/replacing";
import { companionsOf, forgetCopies, isOfInk, noteOfCompanion, readCopies, restoreInkCopy } from "./companion-copies";
import { renewLinks } from "./former-names";
import { INK_RESTORE_REFUSAL, isRestoredFrom, NoteStillThereError, restoreNoteBytes } from "./note-restores";
import { listSyncCopies } from "./trash-listing";
import { deleteTrashFile, parseNoteTrashName } from "./trash-names";

/** Brings something back and takes it out of the trash. Until all of it is back, the trash keeps it. */
export async function restoreTrashEntry(data: DataLayerInternals, entry: TrashEntry, keptAt?: number): Promise<string> {
  if (data.workspace.isPersonal) data.triggerDeferredScan();
  const writtenAt = entry.deletedAt ?? entry.latestVersionAt;
  const path = await bringBack(data, entry, keptAt);
  if (!isNotePath(path)) return path;
  if (writtenAt !== undefined) {
    await renewLinks(data, path, writtenAt).catch((error: unknown) => {
      console.warn("The links of a restored note keep their old names", path, error);
    });
  }
  await renewPropertyNames(data, path);
  return path;
}

function bringBack(data: DataLayerInternals, entry: TrashEntry, keptAt?: number): Promise<string> {
  switch (entry.kind) {
    case "note-trash":
      return restoreNote(data, entry);
    case "saved-view-trash":
      return restoreSavedView(data, entry);
    case "orphan-version":
      return restoreOrphan(data, entry);
    case "sync-trash":
    case "duplicate-trash":
      return restoreCopy(data, COPY_FOLDERS[entry.kind]!, entry, keptAt);
  }
}

/** The name of an entry's file. It comes from a list, and may lead nowhere else. */
function trashNameOf(data: DataLayerInternals, { trashFilename: name = "" }: TrashEntry): string {
  const isInside = name.split("/").every((part) => part !== "" && part !== "." && part !== "..");
  const isPortable = !name.includes("\\") && name === name.normalize("NFC");
  if (!isInside || (!data.workspace.isPersonal && !isPortable)) {
    throw new WorkspacePolicyError("invalid-path", "restore", name);
  }
  return name;
}

async function restoreNote(data: DataLayerInternals, entry: TrashEntry): Promise<string> {
  const { fs, workspace } = data;
  const name = trashNameOf(data, entry);
  if (entry.type === "ink") {
    if (!data.ink) throw new Error(INK_RESTORE_REFUSAL);
    return data.ink.restoreTrash(entry);
  }
  const id = parseNoteTrashName(name)?.id;
  if (id === undefined) throw new WorkspacePolicyError("invalid-path", "restore", name);
  const { originalPath } = entry;
  if (!workspace.isPersonal) {
    if (originalPath === undefined) throw new WorkspacePolicyError("outside-authorized-root", "restore");
    data._assertNoDuplicateNoteId(id, "restore");
  }
  // What an earlier try has left there, or another program has just put there.
  if (originalPath !== undefined && !data.index.getFileKey(originalPath) && (await fs.stat(originalPath))) {
    await takeInRestored(data, originalPath);
  }
  const there = data.index.getNoteMeta(id);
  if (there?.type === "event" && (await joinEvent(data, there, name))) return notePath(there);
  const isBack = there && (await isRestoredFrom(data, there, await fs.read(`${TRASH_FOLDER}/${name}`), originalPath));
  // A copy of the note may have its id by now.
  const noteId = there && !isBack ? data.createId() : id;
  const restore = async () => {
    const bytes = await fs.read(`${TRASH_FOLDER}/${name}`);
    // A sealed text opens only under its own id.
    if (noteId !== id && isLockedNoteHeader(parseNoteFile(bytes).frontmatter)) throw new NoteStillThereError(data, id);
    const sidecars = new Map<string, Uint8Array>();
    for (const suffix of ATTACHED_SIDECAR_SUFFIXES) {
      const content = await readTrashed(data, pathBesideNote(name, suffix));
      if (content) sidecars.set(suffix, content);
    }
    const drawingName = pathBesideNote(name, DRAWING_FILE_SUFFIX);
    const drawing = entry.hasDrawing ? await readTrashed(data, drawingName) : null;

    const batch = createIndexChangeBatch("restore");
    const trashed = {
      path: `${TRASH_FOLDER}/${name}`,
      deletedAt: entry.deletedAt,
      othersBeside: drawing ? [DRAWING_FILE_SUFFIX] : [],
      async bringDrawing(path: string) {
        if (drawing && !(await hasScene(data, path, drawing))) {
          await restoreDrawing(data, noteId, path, drawing, batch);
        }
      },
      async leave() {
        for (const suffix of sidecars.keys()) await deleteTrashFile(fs, TRASH_FOLDER, pathBesideNote(name, suffix));
        if (drawing) await deleteTrashFile(fs, TRASH_FOLDER, drawingName);
        await deleteTrashFile(fs, TRASH_FOLDER, name);
      },
    };
    try {
      if (isBack) {
        const path = notePath(there);
        for (const [suffix, content] of sidecars) await restoreBeside(data, pathBesideNote(path, suffix), content);
        await trashed.bringDrawing(path);
        await leaveTrash(trashed.leave);
        return path;
      }
      return await restoreNoteBytes(data, noteId, bytes, batch, originalPath, sidecars, trashed);
    } finally {
      // Also after a failure: a note that is back has to be seen.
      await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
    }
  };
  // One turn for all of it: were the note deleted again meanwhile, its new copies would be taken for these.
  return inLinkTurn(data, () => data._lockedWrite(noteId, restore));
}

/** A calendar makes the note of its event anew. Another one beside it would be a second event. */
async function joinEvent(data: DataLayerInternals, there: NoteMeta, name: string): Promise<boolean> {
  for (const suffix of ATTACHED_SIDECAR_SUFFIXES) {
    if (await data.fs.stat(`${TRASH_FOLDER}/${pathBesideNote(name, suffix)}`)) return false;
  }
  if (!(await joinDeletedEvent(data, there, await data.fs.read(`${TRASH_FOLDER}/${name}`)))) return false;
  await deleteTrashFile(data.fs, TRASH_FOLDER, name);
  return true;
}

async function readTrashed(data: DataLayerInternals, name: string): Promise<Uint8Array | null> {
  const path = `${TRASH_FOLDER}/${name}`;
  const stat = await data.fs.stat(path);
  if (!stat) return null;
  if (stat.kind !== "file") throw new Error(`Trash sidecar is not a file: ${path}`);
  return data.fs.read(path);
}

async function restoreBeside(data: DataLayerInternals, path: string, content: Uint8Array): Promise<void> {
  if (await data.fs.stat(path)) return;
  await data._mutateSynced([path], () => data.fs.writeNew(path, content));
  data.index.notifyVaultFileChanged(path, "created");
}

async function hasScene({ fs }: DataLayerInternals, notePath: string, scene: Uint8Array): Promise<boolean> {
  const path = pathBesideNote(notePath, DRAWING_FILE_SUFFIX);
  return (await fs.stat(path)) !== null && sameBytes(await fs.read(path), scene);
}

async function restoreDrawing(
  data: DataLayerInternals,
  noteId: string,
  path: string,
  scene: Uint8Array,
  batch: ReturnType<typeof createIndexChangeBatch>,
): Promise<void> {
  const wanted = pathBesideNote(path, DRAWING_FILE_SUFFIX);
  const scenePath = await writeSceneBeside(data, wanted, scene);
  recordPathChange(batch, scenePath, "created");
  // Beside its note, a scene needs no mention.
  const drawingFile = scenePath === wanted ? undefined : scenePath;
  if (data.index.getNoteMeta(noteId)?.drawingFile === drawingFile) return;
  await data._doUpdate(noteId, { fields: { drawingFile }, source: "restore", batch, skipSnapshot: true });
}

async function restoreSavedView(data: DataLayerInternals, entry: TrashEntry): Promise<string> {
  const name = trashNameOf(data, entry);
  const { id = "" } = entry;
  const stored = await data._readJson<unknown>(`${SAVED_VIEW_TRASH_FOLDER}/${name}`, null).catch(() => null);
  if (!parseSavedViewRecord(id, stored)) throw new Error("Invalid Saved View trash entry.");
  await data._withSavedViewMutation((document) => {
    // An earlier try may have brought it back, and left it in the trash.
    if (jsonEqual(document[id], stored)) return { changed: false, value: undefined };
    if (Object.hasOwn(document, id) && parseSavedViewRecord(id, document[id])) {
      throw new Error("A Saved View with this identity already exists.");
    }
    document[id] = stored;
    return { changed: true, value: undefined };
  });
  await leaveTrash(() => deleteTrashFile(data.fs, SAVED_VIEW_TRASH_FOLDER, name));
  return SAVED_VIEWS_PATH;
}

async function restoreOrphan(data: DataLayerInternals, { id = "", originalPath }: TrashEntry): Promise<string> {
  if (!data.workspace.isPersonal) throw new WorkspacePolicyError("outside-authorized-root", "restore");
  const latest = await data._readLatestVersion(id);
  if (!latest) throw new Error("no version snapshots to restore");
  const bytes = await data.fs.read(historyVersionPath(id, latest.filename));
  // A note also disappears when the vault begins to hide its folder. There nobody would see it again.
  const isHidden = originalPath !== undefined && data.index.getIgnorePredicate()(originalPath);
  return data._restoreNoteBytes(id, bytes, undefined, isHidden ? undefined : originalPath);
}

/** The name of a copy, checked, and what it tells. */
function copyNameOf(data: DataLayerInternals, entry: TrashEntry) {
  const name = trashNameOf(data, entry);
  const parsed = parseSafetyTrashEntryName(name);
  const path = parsed?.originalPath;
  if (path === undefined || path !== entry.originalPath) throw new Error("Invalid safety-trash restore identity.");
  return { name, path, replacedBy: parsed?.version === "kept-v1" ? parsed.replacedBy : undefined };
}

export async function whatRestoreReplaces(
  data: DataLayerInternals,
  entry: TrashEntry,
): Promise<ReplacedByRestore | null> {
  const folder = COPY_FOLDERS[entry.kind];
  if (folder === undefined) return null;
  const { name, path } = copyNameOf(data, entry);
  const [copy, there] = await Promise.all([data.fs.stat(`${folder}/${name}`), data.fs.stat(path)]);
  // One that is too large to be copied replaces nothing.
  if (!copy || !there || copy.size > MAX_BOUNDED_READ) return null;
  const [bytes, present] = await Promise.all([data.fs.read(`${folder}/${name}`), data.fs.read(path)]);
  if (sameBytes(bytes, present)) return null;
  // Nothing reads settings or handwriting under another name: what is there goes into the trash, or into History.
  if (standsAlone(path)) return { path, isWrittenSince: false };
  const isWrittenSince = await isOtherNow(data, entry, present);
  return !isWrittenSince && (await isStillThere(data, path, bytes, entry)) ? null : { path, isWrittenSince };
}

const COPY_FOLDERS: Partial<Record<TrashEntry["kind"], string>> = {
  "sync-trash": SYNC_TRASH_FOLDER,
  "duplicate-trash": DUPLICATE_TRASH_FOLDER,
};

function standsAlone(path: string): boolean {
  const isOfNote = noteOfCompanion(path) !== null && !path.endsWith(DRAWING_FILE_SUFFIX);
  return isInFolder(path, VAULT_CONFIG_FOLDER) || isOfNote;
}

/** Whether a file holds something else by now than what replaced the copy. False where nobody has noted that. */
async function isOtherNow(data: DataLayerInternals, entry: TrashEntry, present: Uint8Array): Promise<boolean> {
  const { replacedBy } = copyNameOf(data, entry);
  return replacedBy !== undefined && contentMark(await hashOf(present)) !== replacedBy;
}

async function restoreCopy(
  data: DataLayerInternals,
  folder: string,
  entry: TrashEntry,
  keptAt?: number,
): Promise<string> {
  const { name, path } = copyNameOf(data, entry);
  data.workspace.policy.assertCanMutate(path, "restore");
  const trashPath = `${folder}/${name}`;
  const isLarge = ((await data.fs.stat(trashPath))?.size ?? 0) > MAX_BOUNDED_READ;
  const target = isLarge ? await moveBack(data, trashPath, path) : await copyBack(data, trashPath, path, entry, keptAt);
  await leaveTrash(() => deleteTrashFile(data.fs, folder, name));
  return target;
}

/** What is back is restored, whether or not the trash lets go of it. Restored again, it is found where it is. */
async function leaveTrash(work: () => Promise<void>): Promise<void> {
  await work().catch((error: unknown) => console.warn("What was restored is still in the trash, too", error));
}

async function copyBack(
  data: DataLayerInternals,
  trashPath: string,
  path: string,
  entry: TrashEntry,
  keptAt: number | undefined,
): Promise<string> {
  const bytes = await withLastWords(data, await data.fs.read(trashPath), entry);
  const companions = companionsOf(await listSyncCopies(data), entry);
  const beside = await readCopies(data, companions);
  const restored = isOfInk(path, bytes)
    ? await restoreInkCopy(data, path, bytes, beside)
    : await restoreText(data, path, bytes, { entry, keptAt, beside });
  await leaveTrash(() => forgetCopies(data, companions));
  return restored;
}

/** Somebody may have typed on in a note that another device had deleted. Only its History has that. */
async function withLastWords(data: DataLayerInternals, bytes: Uint8Array, entry: TrashEntry): Promise<Uint8Array> {
  const { id } = isNotePath(entry.originalPath ?? "") ? parseNoteFile(bytes).frontmatter : {};
  if (typeof id !== "string" || entry.deletedAt === undefined || data.index.getNoteMeta(id)) return bytes;
  const latest = await data._readLatestVersion(id);
  const version = latest && parseHistoryVersionName(latest.filename);
  if (!version || !LAST_WORDS.includes(version.source) || version.timestamp < entry.deletedAt) return bytes;
  const last = await data.fs.read(historyVersionPath(id, latest!.filename));
  // Whoever only had it open typed nothing, and its header may be newer than what they saw of it.
  return parseNoteFile(last).content === parseNoteFile(bytes).content ? bytes : last;
}

/** What an open note keeps of its text while it has no file, and as it is closed. */
const LAST_WORDS: readonly string[] = [UNSAVED_SOURCE, "external-change"];

interface CopyToRestore {
  readonly entry: TrashEntry;
  readonly keptAt: number | undefined;
  /** The files that went with it, by their endings. */
  readonly beside: ReadonlyMap<string, Uint8Array>;
}

async function restoreText(
  data: DataLayerInternals,
  path: string,
  bytes: Uint8Array,
  { entry, keptAt, beside }: CopyToRestore,
): Promise<string> {
  const isBack = beside.size === 0 && (await data.fs.stat(path)) && sameBytes(await data.fs.read(path), bytes);
  if (isBack) return path;
  const hasOther = async () =>
    (await isStillThere(data, path, bytes, entry)) || (await isWrittenSince(data, path, bytes, entry));
  if (await hasOther()) await data._leaveNameTo(path, bytes);
  const isTaken = await hasOther();
  const target = isTaken ? await freePathBeside(data, path) : path;
  const noteId = target === path ? data.index.getNoteMetaByPath(path)?.id : undefined;
  // Before the note: whoever opens it finds all of it.
  for (const [suffix, content] of beside) {
    await restoreFile(data, pathBesideNote(target, suffix), content, { noteId: undefined, keptAt });
  }
  const restore = () => restoreFile(data, target, bytes, { noteId, keptAt });
  await (noteId === undefined ? restore() : data._lockedWrite(noteId, restore));
  return target;
}

/** Whether somebody has written in a file since its older text was kept. That stays, and the older one gets a file beside it. */
async function isWrittenSince(
  data: DataLayerInternals,
  path: string,
  bytes: Uint8Array,
  entry: TrashEntry,
): Promise<boolean> {
  if (standsAlone(path)) return false;
  if (!(await data.fs.stat(path)) || !(await isOtherNow(data, entry, await data.fs.read(path)))) return false;
  const note = data.index.getNoteMetaByPath(path);
  if (!note || parseNoteFile(bytes).frontmatter["id"] !== note.id) return true;
  throw new Error(`“${note.title}” was written in since then. Its History has this text, too.`);
}

/** For a file that is too large to be copied. */
async function moveBack(data: DataLayerInternals, trashPath: string, path: string): Promise<string> {
  const target = (await data.fs.stat(path)) ? await freePathBeside(data, path) : path;
  await data._runTrashChange({ noteId: undefined, restored: [{ path: target }] }, () =>
    data._mutateSynced([target], () => data.fs.rename(trashPath, target, { isNew: true })),
  );
  await takeInRestored(data, target);
  return target;
}

/**
 * Whether a file of the person is where a copy comes from. It isn't replaced: they may never have deleted it. An old
 * text of the same note or file takes the place of its text, as a version from History does.
 */
async function isStillThere(
  data: DataLayerInternals,
  path: string,
  bytes: Uint8Array,
  { cause }: TrashEntry,
): Promise<boolean> {
  if (!isNotePath(path) && !isAssetPath(path)) return false;
  const note = data.index.getNoteMetaByPath(path);
  if (!note && cause === "replaced") return false;
  if (note && parseNoteFile(bytes).frontmatter["id"] === note.id) return false;
  return (await data.fs.stat(path)) !== null;
}

async function freePathBeside({ fs }: DataLayerInternals, path: string): Promise<string> {
  const { subdir, filename } = splitPath(path);
  const [, stem = filename, ending = ""] = /^(.+?)(\.[^.]+)?$/s.exec(filename) ?? [];
  for (let number = 2; ; number += 1) {
    const free = joinPath(subdir, `${stem}-${number}${ending}`);
    if (!(await fs.stat(free))) return free;
  }
}

/**
 * Writes a file back at its path. What is there by now goes into the safety trash. With an id, that is the same note, which
 * keeps what was recorded since.
 */
async function restoreFile(
  data: DataLayerInternals,
  path: string,
  given: Uint8Array,
  { noteId, keptAt }: { readonly noteId: string | undefined; readonly keptAt: number | undefined },
): Promise<void> {
  const { fs } = data;
  data._assertRawInkFileMutation(path, given);
  data._assertSharedIncomingNoteIdentity(path, given, "restore");
  assertNoteIsElsewhere(data, path, given);
  const id = isNotePath(path) ? parseNoteFile(given).frontmatter["id"] : undefined;
  const restored = [{ path, ...(typeof id === "string" && { noteId: id }) }];
  await data._runTrashChange({ noteId, restored }, () =>
    untilReplaced(path, async (isFirst) => {
      const replaced = (await fs.stat(path)) ? await fs.read(path) : null;
      const bytes = replaced && noteId !== undefined ? withPresentRecords(given, replaced) : given;
      if (replaced) {
        if (!isFirst) assertNotEmptied(replaced.length);
        await data.preserveSyncPreimage({
          path,
          bytes: replaced,
          source: "restore",
          reason: "replaced by a restored copy",
          retention: "safety-trash",
          replacedBy: await hashOf(bytes),
          ...(keptAt && { keptAt }),
        });
      }
      const condition = replaced && (await ifStill(replaced));
      await data._mutateSynced([path], () => {
        data._assertRawInkFileMutation(path, bytes);
        return condition ? fs.write(path, bytes, condition) : fs.writeNew(path, bytes);
      });
    }),
  );
  await takeInRestored(data, path);
}

function withPresentRecords(earlier: Uint8Array, present: Uint8Array): Uint8Array {
  const [before, now] = [parseNoteFile(earlier), parseNoteFile(present)];
  // A sealed text can't be joined with anything.
  if (!before.isUtf8 || [before, now].some(({ frontmatter }) => isLockedNoteHeader(frontmatter))) return earlier;
  const { frontmatter, content } = restoredNote(before, now);
  return new TextEncoder().encode(patchNoteFile(before.rawText, frontmatter, content));
}

async function takeInRestored({ fs, index }: DataLayerInternals, path: string): Promise<void> {
  const batch = createIndexChangeBatch("restore");
  await index.reindexVaultPath(fs, path, "created", batch, { authoritative: true });
  await index.commitAndSaveIndexChanges(batch, { deferSave: true });
  index.notifyVaultFileChanged(path);
}

/** Sync also removes a file when its note was moved on another device. The note must not be there twice. */
function assertNoteIsElsewhere(data: DataLayerInternals, path: string, bytes: Uint8Array): void {
  if (!isMarkdownPath(path)) return;
  const { id } = parseNoteFile(bytes).frontmatter;
  const note = typeof id === "string" ? data.index.getNoteMeta(id) : null;
  if (!note || notePath(note) === path) return;
  const error = new WorkspacePolicyError("duplicate-note-identity", "restore", path);
  error.message = `This note is in the vault under another path: ${notePath(note)}`;
  throw error;
}

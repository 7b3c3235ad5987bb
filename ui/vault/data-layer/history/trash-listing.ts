import { isMissingEntryError } from "../../../../shared/fs/errors";
import { isMarkdownPath, splitPath } from "../../../../shared/fs/paths";
import { declaredNoteType, noteTypeOf } from "../../../note/types/type-names";
import { DRAWING_FILE_SUFFIX } from "../../../records/drawing/constants";
import { HISTORY_FOLDER, SYNC_TRASH_FOLDER } from "../../../records/history/constants";
import { parseSafetyTrashEntryName } from "../../../records/history/trash-name";
import { noteFolderName } from "../../../records/history/version-name";
import { isInkSidecarPath } from "../../../records/ink/note-paths";
import { parseSavedViewRecord } from "../../../records/search/saved-views";
import { type ListedSafetyTrashEntry, listSafetyTrashEntries } from "../../history/safety-trash";
import { baseNameOf } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { parseNoteFile } from "../notes/note-files";
import type { TrashEntry } from "../operations/history";
import {
  DUPLICATE_TRASH_FOLDER,
  NOTE_COMPANION_SUFFIXES,
  pathBesideNote,
  SAVED_VIEW_TRASH_FOLDER,
  TRASH_FOLDER,
} from "../vault-files";
import { canRead } from "../workspace/workspace-policies";
import { noteOfCompanion } from "./companion-copies";
import { type NoteTrashName, parseNoteTrashName } from "./trash-names";

/** So many files are read at once. */
const READS_AT_ONCE = 16;

/**
 * Everything that can be brought back, the newest first. Copies of files that are still there come last: one renamed
 * note may leave hundreds, and what was deleted must not be looked for among them.
 */
export async function listTrash(data: DataLayerInternals): Promise<readonly TrashEntry[]> {
  const { isPersonal } = data.workspace;
  // A note that the index hasn't met yet must not look as if only its History were left.
  if (isPersonal) await data._runDeferredScan();
  const notes = await listNotes(data);
  const copies = await listSyncCopies(data);
  const lists = await Promise.all([
    data.ink?.listTrash() ?? [],
    withTitles(data, copies),
    listCopies(data, DUPLICATE_TRASH_FOLDER, "duplicate-trash"),
    isPersonal ? listSavedViews(data) : [],
    isPersonal ? listOrphans(data, notes, copies) : [],
  ]);
  const timeOf = ({ deletedAt, latestVersionAt }: TrashEntry) => deletedAt ?? latestVersionAt ?? 0;
  const isReplaced = ({ cause }: TrashEntry) => cause === "replaced";
  return [...notes, ...lists.flat()]
    .filter(
      ({ originalPath }) =>
        isPersonal || (originalPath !== undefined && canRead(data.workspace.policy, originalPath, "trash")),
    )
    .sort((a, b) => Number(isReplaced(a)) - Number(isReplaced(b)) || timeOf(b) - timeOf(a));
}

/** The file of a deleted note, as far as its name tells. */
export interface TrashedNoteFile {
  readonly id: string;
  readonly trashFilename: string;
  readonly originalPath: string;
  /** Other files have gone into the trash with it. */
  readonly hasCompanions: boolean;
}

/** The notes in the trash by their ids, without a look into any of them. */
export async function listTrashedNotes(data: DataLayerInternals): Promise<ReadonlyMap<string, TrashedNoteFile>> {
  const names = new Set((await filesOf(data, TRASH_FOLDER)).map(({ name }) => name));
  const notes = new Map<string, TrashedNoteFile>();
  for (const trashFilename of names) {
    const parsed = isMarkdownPath(trashFilename) ? parseNoteTrashName(trashFilename) : null;
    if (!parsed) continue;
    const hasCompanions = NOTE_COMPANION_SUFFIXES.some((suffix) => names.has(pathBesideNote(trashFilename, suffix)));
    // A name without a folder is that of a note from the vault's root.
    const originalPath = parsed.originalPath ?? parsed.filename;
    notes.set(parsed.id, { id: parsed.id, trashFilename, originalPath, hasCompanions });
  }
  return notes;
}

/** Many cards may ask at once, and need the notes in the trash but once. */
const notesBeingListed = new WeakMap<DataLayerInternals, ReturnType<typeof listTrashedNotes>>();

/** What a note was called that was deleted. Null when the trash and History know nothing of it. */
export async function titleOfDeleted(data: DataLayerInternals, noteId: string): Promise<string | null> {
  const { isPersonal, policy } = data.workspace;
  if (data.index.getNoteMeta(noteId)) return null;
  let listing = notesBeingListed.get(data);
  if (!listing) {
    listing = listTrashedNotes(data);
    notesBeingListed.set(data, listing);
    const forget = () => notesBeingListed.delete(data);
    listing.then(forget, forget);
  }
  const note = (await listing).get(noteId);
  if (note && (isPersonal || canRead(policy, note.originalPath, "trash"))) {
    const { frontmatter } = parseNoteFile(await data.fs.read(`${TRASH_FOLDER}/${note.trashFilename}`));
    return titleInTrash(frontmatter, splitPath(note.originalPath));
  }
  const latest = isPersonal ? await data._readLatestVersion(noteId) : null;
  // Without a title in its header, a version has only its own name.
  return latest && latest.title !== latest.filename ? latest.title : null;
}

function titleInTrash(
  { title }: Readonly<Record<string, unknown>>,
  { filename }: Pick<NoteTrashName, "filename">,
): string {
  return typeof title === "string" && title !== "" ? title : baseNameOf(filename);
}

/** When notes came into the trash whose files don't tell: on a full disk they are moved there, and not written anew. */
const movedAt = new WeakMap<DataLayerInternals, Map<string, number>>();

export function keepTrashTime(data: DataLayerInternals, trashPath: string): void {
  const times = movedAt.get(data) ?? new Map<string, number>();
  movedAt.set(data, times.set(trashPath, data.now()));
}

async function listNotes(data: DataLayerInternals): Promise<TrashEntry[]> {
  const files = await filesOf(data, TRASH_FOLDER);
  const names = new Set(files.map(({ name }) => name));
  const notes = files.filter(({ name }) => isMarkdownPath(name));
  return readEach(notes, async ({ name, path, modifiedAt }) => {
    const parsed = parseNoteTrashName(name);
    if (!parsed) return null;
    const { frontmatter } = parseNoteFile(await data.fs.read(path));
    return {
      kind: "note-trash",
      trashFilename: name,
      // A name without a folder is that of a note from the vault's root.
      originalPath: parsed.originalPath ?? parsed.filename,
      id: parsed.id,
      type: declaredNoteType(frontmatter),
      title: titleInTrash(frontmatter, parsed),
      deletedAt: Math.max(Math.floor(modifiedAt), movedAt.get(data)?.get(path) ?? 0),
      ...(noteTypeOf(frontmatter) === "drawing" && {
        hasDrawing: names.has(pathBesideNote(name, DRAWING_FILE_SUFFIX)),
      }),
    };
  });
}

export function listSyncCopies(data: DataLayerInternals): Promise<TrashEntry[]> {
  return listCopies(data, SYNC_TRASH_FOLDER, "sync-trash");
}

/** Copies of notes by what these are called. Whatever went with a note comes back with it, and is no thing of its own. */
async function withTitles(data: DataLayerInternals, copies: readonly TrashEntry[]): Promise<TrashEntry[]> {
  const isDeleted = ({ cause }: TrashEntry) => cause !== "replaced";
  const notes = new Set(copies.flatMap((copy) => (isDeleted(copy) ? (copy.originalPath ?? []) : [])));
  return readEach(copies, async (copy) => {
    const { originalPath = "", trashFilename } = copy;
    const owner = noteOfCompanion(originalPath);
    const path = owner ?? originalPath;
    if (!isMarkdownPath(path)) return copy;
    if (owner !== null && isDeleted(copy) && notes.has(owner)) return null;
    const there = data.index.getNoteMetaByPath(path)?.title;
    if (there !== undefined && !(owner === null && isDeleted(copy))) return { ...copy, title: there };
    // A drawing may have no note.
    if (owner !== null && !isInkSidecarPath(originalPath)) return copy;
    if (owner !== null || !isDeleted(copy)) return { ...copy, title: baseNameOf(splitPath(path).filename) };
    const { frontmatter } = parseNoteFile(await data.fs.read(`${SYNC_TRASH_FOLDER}/${trashFilename}`));
    return { ...copy, title: titleInTrash(frontmatter, splitPath(path)) };
  });
}

async function listCopies(
  data: DataLayerInternals,
  folder: string,
  kind: "sync-trash" | "duplicate-trash",
): Promise<TrashEntry[]> {
  const entries: TrashEntry[] = [];
  for (const { name, size } of await filesOf(data, folder)) {
    const parsed = parseSafetyTrashEntryName(name);
    if (!parsed) continue;
    const { originalPath, timestamp: deletedAt } = parsed;
    const cause = "cause" in parsed ? { cause: parsed.cause } : {};
    entries.push({ kind, trashFilename: name, originalPath, deletedAt, size, ...cause });
  }
  return entries;
}

async function listSavedViews(data: DataLayerInternals): Promise<TrashEntry[]> {
  return readEach(await filesOf(data, SAVED_VIEW_TRASH_FOLDER), async ({ name, path, modifiedAt }) => {
    const id = name.replace(/\.json$/, "");
    const view = parseSavedViewRecord(id, await data._readJson<unknown>(path, null));
    if (!view) return null;
    const type = view.config.views.find((candidate) => candidate.id === view.defaultPresentationId)?.type;
    return {
      kind: "saved-view-trash",
      trashFilename: name,
      id,
      title: view.name,
      deletedAt: Math.floor(modifiedAt),
      ...(type !== undefined && { type }),
    };
  });
}

/** Up to when copies in the trash have the texts of deleted notes, by the names of their History's folders. */
async function copiedUntil(
  data: DataLayerInternals,
  copies: readonly TrashEntry[],
): Promise<ReadonlyMap<string, number>> {
  const times = new Map<string, number>();
  const deleted = copies.filter(({ cause, originalPath = "" }) => cause !== "replaced" && isMarkdownPath(originalPath));
  await readEach(deleted, async ({ trashFilename, deletedAt = 0 }) => {
    const { id } = parseNoteFile(await data.fs.read(`${SYNC_TRASH_FOLDER}/${trashFilename}`)).frontmatter;
    const folder = typeof id === "string" && id !== "" ? noteFolderName(id) : "";
    times.set(folder, Math.max(deletedAt, times.get(folder) ?? 0));
    return null;
  });
  return times;
}

/** Notes of which nothing is left but their History, as when another program deleted them. */
async function listOrphans(
  data: DataLayerInternals,
  notes: readonly TrashEntry[],
  copies: readonly TrashEntry[],
): Promise<TrashEntry[]> {
  const trashed = new Set(notes.map(({ id = "" }) => noteFolderName(id)));
  // Few ids can't name a folder, such as those of files without one. They are looked for only where a folder stands for
  // one: there may be many notes.
  let encoded: ReadonlySet<string> | null = null;
  const isKnown = (folder: string) => {
    if (data.index.getNoteMeta(folder)) return true;
    if (!/^id-[0-9a-f]{64}$/.test(folder)) return false;
    encoded ??= new Set(
      [...data.index.listNoteMeta(), ...data.index.listBareFiles()].map(({ id }) => noteFolderName(id)),
    );
    return encoded.has(folder);
  };
  const folders: string[] = [];
  try {
    for await (const { kind, path } of data.fs.list(HISTORY_FOLDER)) {
      const folder = path.slice(HISTORY_FOLDER.length + 1);
      if (kind === "dir" && !isKnown(folder) && !trashed.has(folder)) folders.push(folder);
    }
  } catch (error) {
    if (!isMissingEntryError(error)) throw error;
  }
  // Each copy has to be read for that, and mostly there is nothing to compare it with.
  const copied = folders.length > 0 ? await copiedUntil(data, copies) : new Map<string, number>();
  return readEach(folders, async (folder) => {
    const latest = await data._readLatestVersion(folder);
    if (!latest || latest.type === "ink" || latest.timestamp <= (copied.get(folder) ?? 0)) return null;
    const { title, type, timestamp } = latest;
    const id = noteFolderName(latest.id) === folder ? latest.id : folder;
    return { kind: "orphan-version", id, title, type, latestVersionAt: timestamp };
  });
}

/** The files of a trash folder and of the entry folders in it. */
async function filesOf(data: DataLayerInternals, folder: string): Promise<ListedSafetyTrashEntry[]> {
  const files: ListedSafetyTrashEntry[] = [];
  try {
    for await (const file of listSafetyTrashEntries(data.fs, folder)) files.push(file);
  } catch (error) {
    if (!isMissingEntryError(error)) throw error;
  }
  return files;
}

/** Reads what there is. One damaged file must not hide the others. */
async function readEach<T>(items: readonly T[], read: (item: T) => Promise<TrashEntry | null>): Promise<TrashEntry[]> {
  const entries: TrashEntry[] = [];
  for (let start = 0; start < items.length; start += READS_AT_ONCE) {
    const some = items.slice(start, start + READS_AT_ONCE);
    for (const entry of await Promise.all(some.map((item) => read(item).catch(() => null)))) {
      if (entry) entries.push(entry);
    }
  }
  return entries;
}

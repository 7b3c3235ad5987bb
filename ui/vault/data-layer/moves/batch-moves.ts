/*
 * Moves a mixed selection of notes, files without an id and folders into one folder, and can tell
 * beforehand which filenames collide there. Callers name items by strings, which selected() turns
 * into a kind, a path and the note's record. A move goes from moveFiles through
 * moveOnceThereIsRoom to moveIntoFolder, which hands a plan and the work itself to
 * _runReferenceMove. The steps of the work share one change batch. An item that can't be moved
 * becomes a MoveFailure in the result, and the others go on.
 */
import { joinPath, splitPath } from "../../../../shared/fs/paths";
import { inSlices } from "../../../../shared/slices";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { notePath, pathOfFileKey } from "../../index/path-rules";
import { prepareAhead } from "../../index/prepare-ahead";
import type { FileKey, NoteMeta } from "../../index/records";
import { orderMoves } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import { findTellingNotes } from "../links/telling-links";
import { knownFolder, renamedFilename } from "../notes/note-names";
import { requireNote } from "../notes/note-store";
import type { PlannedMove } from "../operations/file-operations";
import type { MoveConflict, MoveFailure, MoveFilesOptions, NewPlace } from "../operations/moves";
import { plannedNoteMoves } from "../references/reference-follower";
import { folderPathOf } from "./folder-listings";
import { moveFolderInto } from "./folder-moves";
import { moveOnceThereIsRoom } from "./making-way";
import { assertMovable } from "./note-moves";
import { moveVaultFileCore } from "./vault-file-moves";

/** So many notes move at the same time. */
const MOVED_AT_ONCE = 16;

export async function moveFiles(
  data: DataLayerInternals,
  given: readonly string[],
  targetFolder: string,
  options: MoveFilesOptions = {},
): Promise<readonly MoveFailure[]> {
  const folder = knownFolder(data, folderPathOf(targetFolder));
  // Without onConflict the index and the disk aren't asked at all, and nothing counts as a
  // conflict.
  const conflicts = options.onConflict ? await findMoveConflicts(data, given, folder) : [];
  // A conflict is reported just for items the index has a file for, so the path is there.
  const placed = conflicts.map((conflict) => ({ ...conflict, path: selected(data, conflict.item).path! }));
  // The items are passed on by their given names, not as resolved above, so moveIntoFolder finds
  // their places anew after whatever was done to make room.
  return moveOnceThereIsRoom(data, placed, folder, options, (hasWay) =>
    moveIntoFolder(data, given.filter(hasWay), folder, options),
  );
}

async function moveIntoFolder(
  data: DataLayerInternals,
  given: readonly string[],
  folder: string,
  options: MoveFilesOptions,
): Promise<readonly MoveFailure[]> {
  const items = withoutContents([...new Set(given)].map((item) => selected(data, item)));
  if (items.length === 0) return [];
  if (!data.workspace.isPersonal) for (const item of items) assertItemMovable(data, item, folder);
  // Other moves may come first.
  const present = () => items.map(({ item }) => selected(data, item));
  // A function, so that the paths are read when the plan is asked for: a note moved since the
  // selection was made is planned from where it lies now.
  const plan = () => present().flatMap((item) => plannedMoves(data, item, { folder }));
  const changeSet = createIndexChangeBatch();
  const left = new Set<string>();
  const move = async () => {
    const notMoved = await moveItems(data, present(), folder, changeSet, options);
    // The set fills while the work runs, so hasFailed means something only after it: before, it
    // answers false for every note. The key is looked up after the attempt, to match the id by
    // which hasFailed is asked.
    for (const { item } of notMoved) left.add(data.index.currentKeyOf(item));
    return notMoved;
  };
  const hasFailed = (noteId: string) => left.has(noteId);
  return data._runReferenceMove(plan, move, { changeSet, hasFailed, links: options.links });
}

/**
 * Parts of the place left out stay as they are. With the path "a/x.md", the folder "b" alone gives
 * "b/x.md" and the name "y.md" alone gives "a/y.md".
 */
function plannedMoves(
  data: DataLayerInternals,
  { path, meta }: SelectedItem,
  { folder, name, title }: NewPlace,
): readonly PlannedMove[] {
  if (path === null) return [];
  const { subdir, filename } = splitPath(path);
  // Whoever gives a file without an id a title makes it a note.
  const note = meta ?? (title === undefined ? null : data.index.getBareFile(path));
  // A title that differs from the present one decides the filename, and a name given with it is
  // ignored. The same title again counts as none.
  const given = title === undefined || title === note?.title ? name : renamedFilename(note!, title);
  const to = joinPath(folder ?? subdir, given ?? filename);
  return note ? plannedNoteMoves(data, note, to, title) : [{ from: path, to }];
}

export async function findNotesTelling(
  data: DataLayerInternals,
  items: readonly string[],
  place: NewPlace,
): Promise<readonly FileKey[]> {
  const folder = place.folder === undefined ? undefined : knownFolder(data, folderPathOf(place.folder));
  const present = withoutContents(items.map((item) => selected(data, item)));
  const moves = present.flatMap((item) => plannedMoves(data, item, { ...place, folder }));
  // A move onto its own path changes nothing and is dropped, unless it carries a title.
  return findTellingNotes(data, orderMoves(moves.filter(({ from, to, title }) => from !== to || title !== undefined)));
}

interface SelectedItem {
  /** As the caller named it. */
  readonly item: string;
  readonly kind: "note" | "raw" | "folder";
  /** Null for a note that isn't there. */
  readonly path: string | null;
  readonly meta: NoteMeta | null;
}

/**
 * "raw:a/x.png" and "folder:a" carry their path with them. Whatever has no such prefix is taken
 * for a key and looked up in the index, so the answer holds only for the moment of the call.
 */
function selected(data: DataLayerInternals, item: string): SelectedItem {
  // The s flag lets the path contain line breaks. Without a match kind is undefined and the lookup
  // by key follows.
  const [, kind, path = ""] = /^(raw|folder):(.*)$/s.exec(item) ?? [];
  if (kind) return { item, kind: kind as "raw" | "folder", path: folderPathOf(path), meta: null };
  const key = data.index.currentKeyOf(item);
  const filePath = pathOfFileKey(key);
  // A key can itself stand for a path. Such a file has no id and moves as a raw one.
  if (filePath !== null) return { item, kind: "raw", path: filePath, meta: null };
  const meta = data.index.getNoteMeta(key);
  return { item, kind: "note", path: meta && notePath(meta), meta };
}

/** What lies in a selected folder moves with it. */
function withoutContents(items: readonly SelectedItem[]): SelectedItem[] {
  // An empty path isn't put in the set: the walk below ends at the root and would never meet it.
  const folders = new Set(items.flatMap(({ kind, path }) => (kind === "folder" && path ? [path] : [])));
  return items.filter(({ path }) => {
    // With the folder "a" selected, "a/b/x.md" is tried as "a/b" and then as "a", and is dropped.
    // The folder "a" itself stays, as the walk starts at its parent.
    for (let parent = splitPath(path ?? "").subdir; parent !== ""; parent = splitPath(parent).subdir) {
      if (folders.has(parent)) return false;
    }
    return true;
  });
}

/** In a shared workspace one refusal stops all, before anything moves. */
function assertItemMovable(data: DataLayerInternals, { item, kind, path, meta }: SelectedItem, folder: string): void {
  const to = joinPath(folder, splitPath(path ?? "").filename);
  if (kind === "note") assertMovable(data, meta ?? requireNote(data, item), to);
  else data.workspace.policy.assertCanMove(path ?? "", to, "move");
}

async function moveItems(
  data: DataLayerInternals,
  items: readonly SelectedItem[],
  folder: string,
  batch: IndexChangeBatch,
  { onFileMoved, signal }: MoveFilesOptions,
): Promise<MoveFailure[]> {
  const failures: MoveFailure[] = [];
  // Being async, it turns a stop into a rejection, which attempt records for that item. After a
  // stop, items not yet begun are thus listed as failures, while work under way runs to its end.
  const unlessStopped = async <T>(work: () => Promise<T>): Promise<T> => {
    signal?.throwIfAborted();
    return work();
  };
  const attempt = async <T>(item: string, work: Promise<T>): Promise<T | null> => {
    try {
      return await work;
    } catch (reason) {
      failures.push({ item, reason });
      return null;
    }
  };
  const of = (kind: SelectedItem["kind"]) => items.filter((item) => item.kind === kind);
  // Folders go one after another and before the rest. What lay in them has left the selection, so
  // the paths used further down don't depend on these moves.
  for (const { item, path } of of("folder")) {
    await attempt(
      item,
      unlessStopped(() => moveFolderInto(data, path!, folder, batch)),
    );
  }
  const move = ({ path }: SelectedItem) => unlessStopped(() => moveVaultFileCore(data, path!, folder, batch));
  for await (const { item, result } of prepareAhead(of("raw"), MOVED_AT_ONCE, move)) {
    const path = await attempt(item.item, result);
    // Told for raw files alone, with the path they ended up at. Null stands for a failure that is
    // already recorded.
    if (path !== null) onFileMoved?.(item.item, path);
  }
  const moveNote = ({ item, meta }: SelectedItem) => {
    const id = meta?.id ?? item;
    // The signal is looked at before the lock is asked for, so a note that waits for its turn
    // still moves after a stop.
    return unlessStopped(() => data._lockedWrite(id, () => data._moveFileCore(id, folder, {}, { changeSet: batch })));
  };
  await moveNotes(data, of("note"), moveNote, attempt);
  return failures;
}

async function moveNotes(
  data: DataLayerInternals,
  items: readonly SelectedItem[],
  move: (item: SelectedItem) => Promise<void>,
  attempt: (item: string, work: Promise<void>) => Promise<unknown>,
): Promise<void> {
  if (items.length === 0) return;
  const { links } = data.index;
  // Link index updates of all these notes are bracketed as one bulk. The end stands in finally,
  // since an error in the loop would otherwise leave the bulk open.
  links.beginLinkIndexBulk();
  try {
    for await (const { item, result } of prepareAhead(items, MOVED_AT_ONCE, move)) await attempt(item.item, result);
  } finally {
    await inSlices(links.endLinkIndexBulkInSteps());
  }
}

/**
 * Files that already lie in the target folder are no conflict. Nothing is moved or reserved, so
 * the answer can be out of date by the time of the move.
 */
export async function findMoveConflicts(
  data: DataLayerInternals,
  items: readonly string[],
  targetFolder: string,
): Promise<readonly MoveConflict[]> {
  const { index, fs } = data;
  const folder = knownFolder(data, folderPathOf(targetFolder));
  const moving = [...new Set(items)].flatMap((item) => {
    const { meta, path } = selected(data, item);
    const file = meta ?? index.getBareFile(path ?? "");
    return file && file.subdir !== folder ? [{ item, filename: file.filename }] : [];
  });
  const present = await fs.statMany(moving.map(({ filename }) => joinPath(folder, filename)));
  const seen = new Set<string>();
  return moving.flatMap(({ item, filename }) => {
    const path = joinPath(folder, filename);
    const occupantId = index.getFileKey(path);
    // A file on disk that the index doesn't know counts too, and then occupantId is null.
    const isOccupied = occupantId !== null || present.has(path);
    // Compared without regard to case: of "a/Plan.md" and "b/plan.md" the second is reported as
    // withinSelection, the first just when its place is occupied.
    const withinSelection = seen.has(filename.toLowerCase());
    seen.add(filename.toLowerCase());
    return isOccupied || withinSelection ? [{ item, filename, occupantId, withinSelection }] : [];
  });
}

import { fileNameOf, folderOf, isInFolder } from "../../../../shared/fs/paths";
import { COMPANION_ENDINGS } from "../../../records/files/companions";
import { changedBy } from "../../index/changed-by";
import type { VaultIndexChangeEvent } from "../../index/changes";
import { fileChangesOf } from "../../index/file-changes";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import { pathAfterMoves } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import type { FileMove, PlannedMove } from "../operations/file-operations";
import { ATTACHED_SIDECAR_SUFFIXES, pathBesideNote } from "../vault-files";
import { finishNoteStep } from "./interrupted-files";

/** So many files of a folder are looked for elsewhere: it may have held thousands. */
const MAX_TRIED = 10;
/** So many notes are known by where they were before. */
const MAX_MOVED = 1000;
/** What belongs to a moved folder may be known bit by bit, unless more than this has changed. */
const MAX_OPEN = 10_000;
/** A file that is still being written is only known somewhat later than its folder is gone. */
const WRITING_MS = 5000;

/** Calls `follow` with every folder that has another name or place now, whoever moved it. */
export function followMovedFolders(data: DataLayerInternals, follow: (move: PlannedMove) => Promise<void>): void {
  /** Where notes were, by their places: sync may write in one of them before it is known that all of its folder has moved. */
  const moved = new Map<string, string>();
  /** What has changed since a folder was gone of which nobody knows yet where it is. */
  let open = { paths: [] as readonly string[], until: 0, before: new Set<string>() };
  /** Those that there were at the last event. */
  let folders = new Set<string>();
  const rememberFolders = () => {
    folders = new Set(data.index.listFolders());
  };
  data.phases.onChange(async (phase) => {
    if (phase === "active") rememberFolders();
  });
  data.index.onVaultIndexChange((event) => {
    const changes = fileChangesOf(event);
    for (const { meta, oldPath } of changes) if (meta && oldPath !== undefined) moved.set(notePath(meta), oldPath);
    for (const path of moved.size > MAX_MOVED ? [...moved.keys()].slice(0, -MAX_MOVED) : []) moved.delete(path);
    const isOpen = open.paths.length > 0 && data.now() < open.until;
    if (event.fullReset) rememberFolders();
    if (event.fullReset || !(event.folderStructureChanged || isOpen)) return;
    const isElsewhere = changes.some(({ origin }) => changedBy(origin).kind === "device");
    const paths = isOpen ? [...new Set([...open.paths, ...event.paths])] : event.paths;
    const before = isOpen ? open.before : folders;
    const { moves, isUnknown } = findMovedFolders(data, { ...event, paths }, moved, before);
    const until = event.folderStructureChanged ? data.now() + WRITING_MS : open.until;
    const isFound = (path: string) => moves.some(({ from, to }) => isInFolder(path, from) || isInFolder(path, to));
    const isKept = isUnknown && paths.length <= MAX_OPEN;
    open = { paths: isKept ? paths.filter((path) => !isFound(path)) : [], until, before };
    rememberFolders();
    for (const move of moves) {
      follow({ ...move, isElsewhere }).catch((error) => {
        console.warn("Shortcuts could not follow what another program has moved", error);
      });
    }
  });
}

/** Brings the files beside a note after it when another program has renamed or moved the note's file alone. */
export function followMovedNotes(data: DataLayerInternals, ownMoves: () => readonly FileMove[]): void {
  /** Programs that write a file anew under another name let it disappear first. */
  const gone = new Map<string, string>();
  data.index.onVaultIndexChange(({ changes, fullReset }) => {
    if (fullReset) gone.clear();
    const own = ownMoves();
    let folders: ReadonlySet<string> | null = null;
    for (const { kind, id, meta, origin, oldPath } of changes) {
      if (!meta || origin !== undefined) continue;
      const to = notePath(meta);
      const from = kind === "created" ? gone.get(id) : oldPath;
      if (kind === "deleted") gone.set(id, to);
      else gone.delete(id);
      if (from === undefined || from === to || kind === "deleted" || pathAfterMoves(from, own) === to) continue;
      // All that was in a folder has moved with it.
      folders ??= new Set(["", ...data.index.listFolders()]);
      if (!folders.has(folderOf(from))) continue;
      data
        ._lockedWrite(id, () => bringFilesOf(data, meta, from))
        .catch((error) => console.warn("The files beside a note could not follow it:", to, error));
    }
  });
}

async function bringFilesOf(data: DataLayerInternals, meta: NoteMeta, from: string): Promise<void> {
  const to = notePath(meta);
  const suffixes: string[] = [...ATTACHED_SIDECAR_SUFFIXES];
  if (!meta.drawingFile) suffixes.push(COMPANION_ENDINGS.drawing);
  if (!meta.inkFile) suffixes.push(COMPANION_ENDINGS.ink);
  const files = suffixes.map((suffix) => ({ from: pathBesideNote(from, suffix), to: pathBesideNote(to, suffix) }));
  const left = await data.fs.statMany(files.map((file) => file.from));
  if (left.size === 0) return;
  const paths = files.filter((file) => left.has(file.from)).flatMap((file) => [file.from, file.to]);
  const others = files.slice(ATTACHED_SIDECAR_SUFFIXES.length);
  await data._mutateSynced(paths, () => finishNoteStep(data, { noteId: meta.id, from, to, others }));
  for (const path of paths) data.index.notifyVaultFileChanged(path);
}

/**
 * Tells which folders were renamed or moved, from the files that changed: most of what was in one is now in another. Its old
 * name may be taken again, by a new folder or by a program that saves what it had open. Then all went to a folder that is
 * new, too.
 */
function findMovedFolders(
  { index }: DataLayerInternals,
  event: VaultIndexChangeEvent,
  moved: ReadonlyMap<string, string>,
  before: ReadonlySet<string>,
): { readonly moves: readonly PlannedMove[]; readonly isUnknown: boolean } {
  const folders = new Set(index.listFolders());
  const boards = new Set(index.listBoardFiles().map(({ path }) => path));
  const changes = fileChangesOf(event).flatMap(({ kind, meta, oldPath }) =>
    meta ? [{ kind, path: notePath(meta), oldPath }] : [],
  );
  /** Files that were there before have only another text. One that has moved may have that, too. */
  const stayed = new Set(changes.flatMap(({ kind, path }) => (kind === "updated" ? [path] : [])));
  for (const { path, oldPath = path } of changes) if (oldPath !== path) stayed.delete(path);
  const changed = event.paths.filter((path) => !stayed.has(path));
  const isHere = (path: string) => index.getFileKey(path) !== null || index.getAssetMeta(path) || boards.has(path);
  const come = new Set(changed.filter(isHere));
  const gone = changed.filter((path) => !come.has(path));
  const goneNames = new Set(gone.map(fileNameOf));
  const left = leftFolders(gone, folders);
  const sizes = left.some(([from]) => folders.has(from)) ? countFiles(index) : new Map<string, number>();
  const moves: PlannedMove[] = [];
  let isUnknown = false;
  for (const [from, names] of left) {
    const isThere = folders.has(from);
    const to = findPlace(names, come, (folder) => !(isThere && before.has(folder)));
    const isLeft = !isThere || (sizes.get(from) ?? 0) < names.length;
    // What is gone may be known later than what has come.
    if (isLeft !== (to !== undefined)) isUnknown = true;
    if (!isLeft || to === undefined) continue;
    const known = new Set(names);
    // Whoever moves a folder may write in it at once. All else came from elsewhere, or was there before.
    const isNew = (path: string) => come.has(path) && !goneNames.has(fileNameOf(path));
    const isExpected = (path: string) => {
      const place = moved.get(path);
      return known.has(path.slice(to.length)) || (place === undefined ? isNew(path) : isInFolder(place, from));
    };
    moves.push({ from, to, isMerged: listFiles(index).some((path) => isInFolder(path, to) && !isExpected(path)) });
  }
  return { moves, isUnknown };
}

/** The folder to which most of the files with these names have come. */
function findPlace(
  names: readonly string[],
  come: ReadonlySet<string>,
  isPossible: (folder: string) => boolean,
): string | undefined {
  const candidates = names
    .slice(0, MAX_TRIED)
    .flatMap((name) => [...come].filter((path) => path.endsWith(name)).map((path) => path.slice(0, -name.length)));
  return [...new Set(candidates)].find(
    (folder) => folder !== "" && isPossible(folder) && isMostOf(names, (name) => come.has(folder + name)),
  );
}

/**
 * What is gone, by each folder with which it may have gone, and without that: the outermost one that is gone, and all that
 * are there.
 */
function leftFolders(gone: readonly string[], folders: ReadonlySet<string>): readonly [string, readonly string[]][] {
  const left = new Map<string, string[]>();
  for (const path of gone) {
    for (let parent = folderOf(path); parent !== ""; parent = folderOf(parent)) {
      const around = folderOf(parent);
      if (!folders.has(parent) && around !== "" && !folders.has(around)) continue;
      const names = left.get(parent);
      if (names) names.push(path.slice(parent.length));
      else left.set(parent, [path.slice(parent.length)]);
    }
  }
  return [...left];
}

/** How many files are in each folder, however deep. */
function countFiles(index: DataLayerInternals["index"]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const path of listFiles(index)) {
    for (let folder = folderOf(path); folder !== ""; folder = folderOf(folder)) {
      counts.set(folder, (counts.get(folder) ?? 0) + 1);
    }
  }
  return counts;
}

function listFiles(index: DataLayerInternals["index"]): readonly string[] {
  const files = [...index.listNoteMeta(), ...index.listBareFiles()].map(notePath);
  for (const { path } of index.listAssetMeta()) files.push(path);
  return files;
}

function isMostOf<T>(items: readonly T[], test: (item: T) => boolean): boolean {
  return items.filter(test).length * 2 > items.length;
}

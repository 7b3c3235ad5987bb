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
/** A file that is still being written is only known somewhat later than its folder is gone. */
const WRITING_MS = 5000;

/** Calls `follow` with every folder that has another name or place now, whoever moved it. */
export function followMovedFolders(data: DataLayerInternals, follow: (move: PlannedMove) => Promise<void>): void {
  /** Where notes were, by their places: sync may write in one of them before it is known that all of its folder has moved. */
  const moved = new Map<string, string>();
  /** What has changed since a folder was gone of which nobody knows yet where it is. */
  let open = { paths: [] as readonly string[], until: 0 };
  data.index.onVaultIndexChange((event) => {
    const changes = fileChangesOf(event);
    for (const { meta, oldPath } of changes) if (meta && oldPath !== undefined) moved.set(notePath(meta), oldPath);
    for (const path of moved.size > MAX_MOVED ? [...moved.keys()].slice(0, -MAX_MOVED) : []) moved.delete(path);
    const isOpen = open.paths.length > 0 && data.now() < open.until;
    if (event.fullReset || !(event.folderStructureChanged || isOpen)) return;
    const isElsewhere = changes.some(({ origin }) => changedBy(origin).kind === "device");
    const paths = isOpen ? [...new Set([...open.paths, ...event.paths])] : event.paths;
    const { moves, isUnknown } = findMovedFolders(data, { ...event, paths }, moved);
    const until = event.folderStructureChanged ? data.now() + WRITING_MS : open.until;
    const isFound = (path: string) => moves.some(({ from, to }) => isInFolder(path, from) || isInFolder(path, to));
    const isKept = isUnknown && paths.length <= MAX_MOVED;
    open = { paths: isKept ? paths.filter((path) => !isFound(path)) : [], until };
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

/** Tells which folders were renamed or moved, from the files that changed: most of what was in one is now in another. */
function findMovedFolders(
  { index }: DataLayerInternals,
  event: VaultIndexChangeEvent,
  moved: ReadonlyMap<string, string>,
): { readonly moves: readonly PlannedMove[]; readonly isUnknown: boolean } {
  const folders = new Set(index.listFolders());
  const boards = new Set(index.listBoardFiles().map(({ path }) => path));
  /** Files that were there before have only another text. */
  const stayed = new Set(
    fileChangesOf(event).flatMap(({ kind, meta, oldPath }) =>
      kind === "updated" && meta && (oldPath ?? notePath(meta)) === notePath(meta) ? [notePath(meta)] : [],
    ),
  );
  const come = new Set<string>();
  const goneNames = new Set<string>();
  /** What is gone with its folder, by the outermost folder that is gone, without that. */
  const gone = new Map<string, string[]>();
  for (const path of event.paths) {
    if (stayed.has(path)) continue;
    if (index.getFileKey(path) !== null || index.getAssetMeta(path) || boards.has(path)) come.add(path);
    else {
      goneNames.add(fileNameOf(path));
      let from = "";
      for (let parent = folderOf(path); parent !== "" && !folders.has(parent); parent = folderOf(parent)) from = parent;
      if (from === "") continue;
      const names = gone.get(from);
      if (names) names.push(path.slice(from.length));
      else gone.set(from, [path.slice(from.length)]);
    }
  }
  const moves = [...gone].flatMap(([from, names]) => {
    const candidates = names
      .slice(0, MAX_TRIED)
      .flatMap((name) => [...come].filter((path) => path.endsWith(name)).map((path) => path.slice(0, -name.length)));
    const to = [...new Set(candidates)].find(
      (folder) => folder !== "" && isMostOf(names, (name) => come.has(folder + name)),
    );
    if (to === undefined) return [];
    const known = new Set(names);
    // Whoever moves a folder may write in it at once. All else came from elsewhere, or was there before.
    const isNew = (path: string) => come.has(path) && !goneNames.has(fileNameOf(path));
    const isExpected = (path: string) => {
      const before = moved.get(path);
      return known.has(path.slice(to.length)) || (before === undefined ? isNew(path) : isInFolder(before, from));
    };
    return [{ from, to, isMerged: hasOthers(index, to, isExpected) }];
  });
  return { moves, isUnknown: moves.length < gone.size };
}

/** Whether a folder has files besides those that are expected there. */
function hasOthers(index: DataLayerInternals["index"], folder: string, isExpected: (path: string) => boolean): boolean {
  const files = [...index.listNoteMeta(), ...index.listBareFiles()].map(notePath);
  for (const { path } of index.listAssetMeta()) files.push(path);
  return files.some((path) => isInFolder(path, folder) && !isExpected(path));
}

function isMostOf<T>(items: readonly T[], test: (item: T) => boolean): boolean {
  return items.filter(test).length * 2 > items.length;
}

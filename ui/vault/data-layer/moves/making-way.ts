import { messageOf } from "../../../../shared/error-message";
import { joinPath, splitPath } from "../../../../shared/fs/paths";
import { noteFilenameForTitle } from "../../../note/text/note-filename";
import { pathOfFileKey } from "../../index/path-rules";
import type { FileKey, NoteMeta } from "../../index/records";
import { keepUnfinished } from "../file-operations/operation-records";
import type { DataLayerInternals } from "../internals";
import type { FileFollower } from "../operations/file-operations";
import type { TrashEntry } from "../operations/history";
import type { LinkAnswer, MoveConflict, MoveFailure, MoveFilesOptions } from "../operations/moves";

/** What happens for a file that moves to a folder where its name is taken. It is JSON, for a start that has to take it back. */
interface Way {
  readonly item: string;
  /** Where the file is before. */
  readonly path: string;
  /** What has its name there, and goes to the trash. */
  readonly replaced?: { readonly key: FileKey; readonly path: string };
  /** Or the note gets another title. */
  readonly title?: { readonly before: string; readonly now: string };
}

/** With the path of the file that is to move. */
export type PlacedConflict = MoveConflict & { readonly path: string };

/** Whoever sees links to these notes has read the old names in them before. */
const KNOWN = { tellsOthers: true };
const NAME = "making-way";

/**
 * Makes way for files that are about to move: the notes in their place go to the trash, or they get other titles. A file without
 * an id finds a free name by itself. For what doesn't move after all, that is taken back, if need be at the next start.
 */
export async function moveOnceThereIsRoom(
  data: DataLayerInternals,
  conflicts: readonly PlacedConflict[],
  folder: string,
  { onConflict, links }: MoveFilesOptions,
  move: (hasWay: (item: string) => boolean) => Promise<readonly MoveFailure[]>,
): Promise<readonly MoveFailure[]> {
  const ways = await planWays(data, conflicts, folder, onConflict);
  if (ways.length === 0) return move(() => true);
  const forget = await keepUnfinished(data, { [NAME]: { ways } });
  const failures: MoveFailure[] = [];
  const stuck = new Map<string, unknown>();
  try {
    for (const way of ways) {
      await makeWay(data, way, links).catch((reason: unknown) => failures.push({ item: way.item, reason }));
    }
    const failed = new Set(failures.map(({ item }) => item));
    failures.push(...(await move((item) => !failed.has(item))));
  } finally {
    for (const way of ways) await takeBack(data, way).catch((error: unknown) => stuck.set(way.item, error));
    if (stuck.size === 0) await forget();
    else console.warn("What made way for a file is not back yet", ...stuck);
  }
  return failures.map((failure) => {
    const way = stuck.has(failure.item) && ways.find(({ item }) => item === failure.item);
    return way ? { item: way.item, reason: new StrandedError(way, failure.reason) } : failure;
  });
}

/** A file didn't move, and what made way for it could not be brought back either. */
export class StrandedError extends Error {
  override readonly name = "StrandedError";

  constructor({ replaced, title }: Way, cause: unknown) {
    const left = replaced ? `“${replaced.path}” is in the Trash` : `It is called “${title?.now}”`;
    super(`${messageOf(cause)} ${left} until the next start.`, { cause });
  }
}

/** Takes back at a start what was done for files that a crash has left where they were. */
export function makingWayFollower(data: DataLayerInternals): FileFollower<{ readonly ways: readonly Way[] }> {
  return {
    name: NAME,
    plan: async () => null,
    async apply(_, { ways }) {
      const takeAllBack = async () => {
        for (const way of ways) await takeBack(data, way);
      };
      // It changes what links lead to, and waits for its turn.
      return { later: takeAllBack() };
    },
  };
}

async function planWays(
  data: DataLayerInternals,
  conflicts: readonly PlacedConflict[],
  folder: string,
  mode: MoveFilesOptions["onConflict"],
): Promise<Way[]> {
  const chosen = new Set<string>();
  const ways: Way[] = [];
  for (const { item, path, filename, occupantId, withinSelection } of conflicts) {
    const note = data.index.getNoteMetaByPath(path);
    if (mode === "replace" && occupantId !== null && !withinSelection) {
      ways.push({ item, path, replaced: { key: occupantId, path: joinPath(folder, filename) } });
    } else if (note) {
      ways.push({ item, path, title: { before: note.title, now: await freeTitle(data, note, folder, chosen) } });
    }
  }
  return ways;
}

async function makeWay(data: DataLayerInternals, way: Way, links: LinkAnswer | undefined): Promise<void> {
  if (way.replaced) await data.delete_(way.replaced.key);
  else if (way.title) await data.rename(way.item, way.title.now, links);
}

async function takeBack(data: DataLayerInternals, { item, path, replaced, title }: Way): Promise<void> {
  const { index, fs } = data;
  const note = index.getNoteMeta(index.currentKeyOf(item));
  if (title) {
    if (note?.title !== title.now || note.subdir !== splitPath(path).subdir) return;
    await data.rename(note.id, title.before, KNOWN);
    // Other programs write titles with blanks around them.
    if (index.getNoteMeta(note.id)?.title !== title.before) {
      await data.reviseNote(note.id, "undo-move", () => ({ fields: { title: title.before } }));
    }
  }
  if (!replaced || !(await fs.stat(path)) || (await fs.stat(replaced.path))) return;
  const entry = findDeleted(await data.listTrash(), replaced.key);
  if (entry) await data.restoreTrashEntry(entry);
}

/** What the trash got last of a note or file. */
export function findDeleted(trash: readonly TrashEntry[], key: FileKey): TrashEntry | undefined {
  const path = pathOfFileKey(key);
  return trash
    .filter(({ kind, id, originalPath }) =>
      path === null ? kind === "note-trash" && id === key : kind === "sync-trash" && originalPath === path,
    )
    .sort((a, b) => (b.deletedAt ?? 0) - (a.deletedAt ?? 0))[0];
}

/** A title whose file name is free where the note is and where it goes. */
async function freeTitle(
  { index, fs }: DataLayerInternals,
  { title, subdir }: NoteMeta,
  folder: string,
  chosen: Set<string>,
): Promise<string> {
  for (let number = 2; ; number += 1) {
    const candidate = `${title}-${number}`;
    const filename = noteFilenameForTitle(candidate);
    const paths = [joinPath(folder, filename), joinPath(subdir, filename)];
    if (chosen.has(filename.toLowerCase()) || paths.some((path) => index.getNoteMetaByPath(path))) continue;
    if (await fs.stat(paths[0]!)) continue;
    chosen.add(filename.toLowerCase());
    return candidate;
  }
}

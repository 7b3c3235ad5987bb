import { isInFolder } from "../../../../shared/fs/paths";
import { keepLast } from "../../../../shared/keep-last";
import { valueNamed } from "../../../note/properties/plain-data";
import type { NewNames } from "../../../records/search/new-names";
import type { FindUnseen, SyncedPathChange } from "../../../records/sync/synced-vault";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { FileFollower, FileMove, FileOperation, PlannedMove } from "../operations/file-operations";
import type { SearchRenameScope } from "../operations/renames";
import { favouritesTakeTitles, type OldTitle } from "../settings/favourite-files";
import { FAVOURITES_PATH } from "../vault-files";

interface SearchPlan {
  /** The notes that get other titles, with those that they had. */
  readonly titles: readonly OldTitle[];
  readonly isElsewhere?: boolean;
}

/** Searches ask for folders and notes by their names. Nobody who moves or renames one waits for them. */
export function searchFollower(data: DataLayerInternals): FileFollower<SearchPlan> {
  const rename = async ({ moves, options }: FileOperation, { titles, isElsewhere }: SearchPlan) => {
    const isUnseen = isElsewhere ? await findUnseenOf(data, moves) : undefined;
    // Another device has the searches follow that it has, and sends them.
    if (isUnseen === null) return;
    const scope = {
      tellsOthers: options.links ? options.links.tellsOthers : undefined,
      ...(isUnseen && { mayFollow: isUnseen }),
    };
    await followFolders(data, moves, scope);
    for (const title of titles) await followTitle(data, title, scope);
  };
  return {
    name: "searches",
    async plan({ moves }) {
      const titles = oldTitlesIn(data, moves);
      const folders = new Set(data.index.listFolders());
      const hasFolder = moves.some(({ from, to }) => from !== to && folders.has(from));
      return hasFolder || titles.length > 0 ? { titles } : null;
    },
    planAfter: async ({ moves }) => ({ titles: [], isElsewhere: moves.some((move) => move.isElsewhere) }),
    apply: async (operation, plan) => ({ later: rename(operation, plan) }),
  };
}

/** The notes that are about to get other titles, with those that they have. */
export function oldTitlesIn({ index }: DataLayerInternals, moves: readonly PlannedMove[]): readonly OldTitle[] {
  return moves.flatMap(({ from, title }) => {
    const note = title === undefined ? null : index.getFile(index.getFileKey(from) ?? "");
    return note && note.title !== title ? [{ note: note.id, from: note.title }] : [];
  });
}

/** What tells which files those haven't who moved others, by where these were. */
const unseen = new WeakMap<DataLayerInternals, Map<string, FindUnseen>>();
const MAX_MOVED = 1000;

/** To be called before the index takes in files that were moved elsewhere: it may tell of a folder then. */
export function noteMovedElsewhere(
  data: DataLayerInternals,
  changes: readonly SyncedPathChange[],
  findUnseen: FindUnseen,
): void {
  const moved = unseen.get(data) ?? new Map<string, FindUnseen>();
  unseen.set(data, moved);
  for (const change of changes) if (change.kind === "move") keepLast(moved, change.from, findUnseen, MAX_MOVED);
}

async function findUnseenOf(data: DataLayerInternals, folders: readonly FileMove[]) {
  const moved = [...(unseen.get(data) ?? [])].findLast(([path]) => folders.some(({ from }) => isInFolder(path, from)));
  return moved ? moved[1]() : null;
}

/** Has searches ask for notes that got other titles elsewhere, as far as nobody there has them. Never waits. */
export function followTitlesElsewhere(
  data: DataLayerInternals,
  before: readonly NoteMeta[],
  findUnseen: FindUnseen,
): void {
  const { index } = data;
  const titles = before.flatMap(({ id, title }) => {
    const now = index.getFile(index.currentKeyOf(id))?.title ?? title;
    return now === title ? [] : [{ note: id, from: title }];
  });
  if (titles.length === 0) return;
  const follow = async () => {
    const mayFollow = await findUnseen();
    if (mayFollow(FAVOURITES_PATH)) await favouritesTakeTitles(data, titles);
    for (const title of titles) await followTitle(data, title, { mayFollow });
  };
  follow().catch((error: unknown) => console.warn("Searches could not follow a new title", error));
}

/** Has searches ask for folders where they are now. */
async function followFolders(
  data: DataLayerInternals,
  moves: readonly FileMove[],
  scope: SearchRenameScope,
): Promise<void> {
  const folders = new Set(data.index.listFolders());
  const names = moves.flatMap(({ from, to }) => (from !== to && folders.has(to) ? [{ from, to }] : []));
  await data.renameInSearches({ of: "folder", names }, scope);
}

async function followTitle(
  data: DataLayerInternals,
  { note: key, from }: OldTitle,
  scope: SearchRenameScope,
): Promise<void> {
  const note = data.index.getFile(data.index.currentKeyOf(key));
  if (!note || note.title === from) return;
  const names: NewNames = {
    of: "note",
    note: note.id,
    names: [{ from, to: note.title }],
    isMeantIn: meaningOf(data, note.id, from, note.title),
  };
  await data.renameInSearches(names, scope);
}

/** Tells whether who asked for an old title meant the note: no other one is found by it, and the note no longer is. */
function meaningOf(data: DataLayerInternals, noteId: string, from: string, to: string) {
  const sought = from.toLowerCase();
  const others = { part: undefined as boolean | undefined, whole: undefined as boolean | undefined };
  const isFound = (title: string, as: keyof typeof others) =>
    as === "part" ? title.toLowerCase().includes(sought) : title.toLowerCase() === sought;
  const referring = new Map<string, boolean>();
  const refers = (property: string) =>
    data.listFiles().some(({ id, custom }) => {
      const value = valueNamed(custom, property);
      return value !== undefined && data.readReference(value, id).some(({ key }) => key === noteId);
    });
  return (property: string | null, as: keyof typeof others): boolean => {
    if (isFound(to, as)) return false;
    others[as] ??= data.listFiles().some(({ id, title }) => id !== noteId && isFound(title, as));
    if (others[as]) return false;
    if (property === null) return true;
    if (!referring.has(property)) referring.set(property, refers(property));
    return referring.get(property)!;
  };
}

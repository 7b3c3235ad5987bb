import { applyFavouritesEdit } from "../../favourites/edit";
import type { FavouriteItem } from "../../favourites/favourites";
import { parseFavourites } from "../../favourites/replica";
import { fileKeyOf } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { FAVOURITES_PATH } from "../vault-files";

/** A note that gets another title, by its key. */
export interface OldTitle {
  readonly note: FileKey;
  readonly from: string;
}

/** Lets favourites follow what became of their files. Null takes one out. Without the document there is nothing to do. */
export async function followFavourites(
  data: DataLayerInternals,
  follow: (item: FavouriteItem) => FavouriteItem | null,
): Promise<void> {
  if (!data.workspace.isPersonal) return;
  await data._updateSettings(FAVOURITES_PATH, (current) => {
    const unchanged = { bytes: null, value: undefined };
    if (!current) return unchanged;
    const { revision, groups, items } = parseFavourites(current);
    const next = items.flatMap((item) => follow(item) ?? []);
    if (next.length === items.length && next.every((item, at) => item === items[at])) return unchanged;
    const edit = { baseRevision: revision, next: { version: 2, groups, items: next } } as const;
    return { bytes: applyFavouritesEdit(current, edit), value: undefined };
  });
}

/** The favourites of files that have got an id, by the keys that these had, are those of notes now. */
export async function favouritesBecomeNotes(
  data: DataLayerInternals,
  ids: ReadonlyMap<FileKey, string>,
): Promise<void> {
  const seen = new Set<string>();
  await followFavourites(data, (item) => {
    const { path, ...others } = item;
    const isAsset = item.kind === "asset" && path !== undefined;
    const id = item.kind === "session" ? undefined : ids.get(isAsset ? fileKeyOf(path) : item.id);
    const next: FavouriteItem = id === undefined ? item : { ...others, id, kind: "file" };
    if (seen.has(next.id)) return null;
    seen.add(next.id);
    return next;
  });
}

/** A favourite that bears the old title of its note gets the new one. A name that somebody gave it stays. */
export async function favouritesTakeTitles(data: DataLayerInternals, titles: readonly OldTitle[]): Promise<void> {
  if (titles.length === 0) return;
  const { index } = data;
  const renamed = new Map(
    titles.flatMap(({ note, from }) => {
      const file = index.getFile(index.currentKeyOf(note));
      return file && file.title !== from ? [[file.id, { from, to: file.title }] as const] : [];
    }),
  );
  await followFavourites(data, (item) => {
    const title = renamed.get(item.id);
    return title && item.displayName === title.from ? { ...item, displayName: title.to } : item;
  });
}

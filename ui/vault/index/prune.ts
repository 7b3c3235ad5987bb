/*
 * Walks notes, bare files, assets, folders and duplicate claims in turn, then brings backlinks and
 * the saved index in line with what is left.
 */
import type { IndexInternals } from "./internals";
import { notePath } from "./path-rules";

/** Drops everything whose path fails the test, as when less of a vault is shared. Publishing it is the caller's. */
export function pruneVaultIndex(index: IndexInternals, keeps: (path: string) => boolean): number {
  const { store, links } = index;
  let removed = 0;
  for (const note of store.listNoteMeta()) {
    if (keeps(notePath(note))) continue;
    store.removeNoteMeta(note.id);
    links.removeNoteLinks(note.id);
    removed += 1;
  }
  for (const file of store.listBareFiles()) {
    if (keeps(notePath(file))) continue;
    store.removeBareFile(file.subdir, file.filename);
    removed += 1;
  }
  for (const { path } of store.listAssetMeta()) {
    if (keeps(path)) continue;
    store.removeAsset(path);
    removed += 1;
  }
  for (const folder of store.listFolders()) if (!keeps(folder)) store.removeFolder(folder);
  // A claim can go while the note shown for its id stays, so this marks the store itself to have
  // the save below happen.
  if (store.duplicates.forget((path) => !keeps(path))) store.dirty = true;
  // Once, after all removals; folders and claims alone don't lead here.
  if (removed > 0) links.rebuildLinkBacklinks();
  if (store.dirty) index.scheduleSave();
  // Two notes and one folder dropped give 2: folders and claims aren't counted, so 0 doesn't mean
  // that nothing changed.
  return removed;
}

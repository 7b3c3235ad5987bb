import { splitPath } from "../../../shared/fs/paths";
import {
  forgetKeyChange,
  recordAffectedType,
  recordKeyChange,
  recordNoteCreated,
  recordNoteDeleted,
  recordNoteUpdate,
  recordPathChange,
} from "./change-batch";
import type { IndexChangeBatch } from "./changes";
import type { IndexInternals } from "./internals";
import type { NoteSource } from "./note-source";
import { fileKeyOf, notePath } from "./path-rules";
import type { AssetMeta, NoteMeta } from "./records";

// Each of these brings one path of the index in line with what was found there, and records in the batch what
// changed. None of them waits, so nobody sees a change half done.

export function applyNote(index: IndexInternals, note: NoteMeta, source: NoteSource, batch: IndexChangeBatch): void {
  const { store, links } = index;
  const path = notePath(note);
  const before = store.getNoteMeta(note.id);
  const sameText = store.getSourceFingerprint(before ? notePath(before) : path)?.hash === source.fingerprint.hash;
  const bareFile = store.getBareFile(path);
  const holder = store.getNoteMetaByPath(path);
  // A note that was taken for one with another id, and now shows up elsewhere.
  if (!before && store.currentKeyOf(note.id) !== note.id) forgetKeyChange(batch, note.id);
  if (holder && holder.id !== note.id) dropNote(index, holder, batch);
  if (bareFile) store.promoteBareFile(note.subdir, note.filename, note);
  else store.upsertNoteMeta(note);
  store.setSourceFingerprint(path, source.fingerprint);
  const after = store.getNoteMeta(note.id)!;
  if (!before) recordNoteCreated(batch, after);
  else recordNoteUpdate(batch, before, after, { bodyChanged: !sameText });
  if (bareFile) {
    recordAffectedType(batch, bareFile.type);
    recordKeyChange(batch, { kind: "adopted", from: bareFile.id, id: note.id, meta: after });
  }
  const former = before ? null : holder && isSameWithOtherId(holder, note) ? holder : goneFrom(store, path, note);
  if (former) {
    store.followNoteId(former.id, note.id);
    recordKeyChange(batch, { kind: "adopted", from: former.id, id: note.id, meta: after });
  }
  if (!before || !sameText) {
    links.indexNoteLinks(note.id, source.body);
    batch.indexedDocuments.set(note.id, {
      kind: "upsert",
      id: note.id,
      title: note.title,
      content: source.body,
    });
  }
  if (!before || before.title !== after.title || notePath(before) !== path) {
    links.refreshLinksForTitle(note.id, before?.title ?? null, after.title);
  }
}

/**
 * Whether another program, or another device, has only given a note another id, and maybe another title. What stands open behind a password must
 * not go on as a plain text.
 */
function isSameWithOtherId(before: NoteMeta, after: NoteMeta): boolean {
  const isSame = before.title === after.title || (before.created !== undefined && before.created === after.created);
  return isSame && !before.locked && !after.locked;
}

/** Sync deletes a note first whose id was changed on another device, and brings it a moment later. */
function goneFrom(store: IndexInternals["store"], path: string, note: NoteMeta): NoteMeta | null {
  const former = store.getFormerNote(path);
  const isSame = former !== null && former.created !== undefined && former.created === note.created && !note.locked;
  return isSame && store.getNoteMeta(former.id) === null ? former : null;
}

export function applyBareFile(
  index: IndexInternals,
  file: NoteMeta,
  source: NoteSource,
  batch: IndexChangeBatch,
): void {
  const { store, links } = index;
  const path = notePath(file);
  const note = store.getNoteMetaByPath(path);
  if (note) dropNote(index, note, batch);
  const before = store.getBareFile(path);
  const sameText = before !== null && store.getSourceFingerprint(path)?.hash === source.fingerprint.hash;
  store.putBareFile(file);
  store.setSourceFingerprint(path, source.fingerprint);
  if (!sameText) links.indexNoteLinks(fileKeyOf(path), source.body);
  if (before?.title !== file.title) links.refreshLinksForTitle(fileKeyOf(path), before?.title ?? null, file.title);
  const after = store.getBareFile(path)!;
  if (before) recordNoteUpdate(batch, before, after, { bodyChanged: !sameText });
  else recordNoteCreated(batch, after);
  if (!sameText) {
    batch.indexedDocuments.set(after.id, { kind: "upsert", id: after.id, title: file.title, content: source.body });
  }
}

export function applyAsset(index: IndexInternals, asset: AssetMeta, batch: IndexChangeBatch): void {
  const before = index.store.getAssetMeta(asset.path);
  index.store.putAsset(asset);
  recordPathChange(batch, asset.path, before ? "modified" : "created");
  batch.assetIndexChanged = true;
}

/** Drops whatever the index holds at a path, and tells whether that was anything. */
export function dropPath(index: IndexInternals, path: string, batch: IndexChangeBatch): boolean {
  const { store } = index;
  const note = store.getNoteMetaByPath(path);
  if (note) dropNote(index, note, batch);
  const file = store.getBareFile(path);
  if (file) {
    store.removeBareFile(file.subdir, file.filename);
    recordNoteDeleted(batch, file);
    batch.indexedDocuments.set(file.id, { kind: "delete", id: file.id });
  }
  const asset = store.getAssetMeta(path);
  if (asset) {
    store.removeAsset(path);
    recordPathChange(batch, path, "deleted");
    batch.assetIndexChanged = true;
  }
  const isDuplicate = store.duplicates.forget((candidate) => candidate === path);
  if (isDuplicate) {
    store.setSourceFingerprint(path, null);
    recordPathChange(batch, path, "deleted");
    batch.indexChanged = true;
  }
  return Boolean(note || file || asset || isDuplicate);
}

function dropNote({ store, links }: IndexInternals, note: NoteMeta, batch: IndexChangeBatch): void {
  // What stands open behind a password must not go on under its id as a plain text.
  if (!note.locked) store.rememberFormerNote(note);
  store.removeNoteMeta(note.id);
  links.removeNoteLinks(note.id);
  links.refreshLinksForTitle(note.id, note.title, null);
  recordNoteDeleted(batch, note);
  batch.indexedDocuments.set(note.id, { kind: "delete", id: note.id });
}

/** Takes the folders above a file into the list of folders. */
export function addFoldersOf(index: IndexInternals, path: string, batch: IndexChangeBatch): void {
  const known = index.store.folders;
  for (let folder = splitPath(path).subdir; folder !== "" && !known.has(folder); folder = splitPath(folder).subdir) {
    index.store.addFolder(folder);
    batch.folderStructureChanged = true;
  }
}

/** Forgets folders that are gone, but for those in which somebody has found a file since. */
export function dropFolders({ store }: IndexInternals, gone: readonly string[], batch: IndexChangeBatch): void {
  const dropped = gone.filter((folder) => store.folders.has(folder));
  if (dropped.length === 0) return;
  const filled = new Set<string>();
  for (const path of store.listIndexedPaths()) {
    for (let { subdir } = splitPath(path); subdir !== "" && !filled.has(subdir); { subdir } = splitPath(subdir)) {
      filled.add(subdir);
    }
  }
  for (const folder of dropped) {
    if (filled.has(folder)) continue;
    store.removeFolder(folder);
    batch.folderStructureChanged = true;
  }
}

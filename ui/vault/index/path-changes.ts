import { splitPath } from "../../../shared/fs/paths";
import { buildAssetMeta } from "./build-records";
import { recordAffectedType, recordKeyChange, recordNoteUpdate, recordPathRename } from "./change-batch";
import type { IndexChangeBatch } from "./changes";
import { canonicalPath, fileKeyOf, notePath } from "./path-rules";
import type { VaultIndex } from "./ports";

/** A file that has moved on the disk. */
export interface PathChangeDescription {
  readonly oldPath: string;
  readonly newPath: string;
  /** The id that a Markdown file names in its header. */
  readonly noteId?: string;
}

/** Moves whatever the index knows of a file to its new path. */
export function applyPathChangeToIndex(
  index: VaultIndex,
  batch: IndexChangeBatch,
  { oldPath: from, newPath: to, noteId }: PathChangeDescription,
): void {
  const [oldPath, newPath] = [canonicalPath(from), canonicalPath(to)];
  if (oldPath === "" || newPath === "" || oldPath === newPath) return;
  const before = noteId === undefined ? null : index.getNoteMeta(noteId);
  // Another file may hold the same id, and be the one that the index shows.
  if (before && notePath(before) === oldPath) {
    index.patchNoteMeta(before.id, splitPath(newPath));
    const after = index.getNoteMeta(before.id);
    if (!after) return;
    index.links.refreshLinksForTitle(after.id, before.title, after.title);
    recordNoteUpdate(batch, before, after, { oldPath, newPath, bodyChanged: false });
    return;
  }
  const bare = index.moveBareFile(oldPath, newPath);
  const asset = index.getAssetMeta(oldPath);
  if (bare) {
    recordAffectedType(batch, bare.type);
    recordKeyChange(batch, { kind: "moved", from: fileKeyOf(oldPath), id: bare.id, meta: bare });
  } else if (asset) {
    index.removeAsset(oldPath);
    index.putAsset(buildAssetMeta(newPath, asset.lastModified));
    batch.assetIndexChanged = true;
  }
  recordPathRename(batch, oldPath, newPath);
}

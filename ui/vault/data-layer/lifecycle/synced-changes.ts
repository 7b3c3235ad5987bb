/*
 * Brings the index in line with files that sync has already changed on disk, then lets what
 * depends on names and paths catch up. applySyncedPathChanges first keeps the files as the index
 * knew them, since old paths and titles can't be looked up there later. It hands the changes one
 * by one to applyChange, which collects them in a shared batch, and commits that batch. Only then,
 * with the new index in place, do former names, renamed notes, late heading links, shown pictures
 * and loaded note links get their turn.
 */
import { isInFolder, isMarkdownPath } from "../../../../shared/fs/paths";
import { PLUGIN_FOLDER } from "../../../records/plugin-api/constants";
import type { FindUnseen, SyncedPathChange } from "../../../records/sync/synced-vault";
import { metrics } from "../../fs/metrics";
import { createIndexChangeBatch } from "../../index/change-batch";
import { applyPathChangeToIndex } from "../../index/path-changes";
import { noteFormerNames } from "../history/former-names";
import type { DataLayerInternals } from "../internals";
import { lateHeadingLinks } from "../links/late-heading-links";
import { followRenamesElsewhere } from "../links/link-followups";
import { followTitlesElsewhere, noteMovedElsewhere } from "../moves/search-follower";
import { noteCopyOutside, noteGone } from "../notes/copies-outside";
import { keepFilesShown } from "../references/newcomers";
import { followFilesRenamedElsewhere } from "../references/renamed-elsewhere";
import { WorkspacePolicyError } from "../workspace/workspace-context";

/** Takes files that sync has written, moved or deleted into the index: one event, however many there are. */
export async function applySyncedPathChanges(
  data: DataLayerInternals,
  changes: readonly SyncedPathChange[],
  findUnseen?: FindUnseen,
): Promise<void> {
  if (changes.length === 0) return;
  const before = changes.flatMap((change) => {
    const file = data.index.getFile(data.index.getFileKey(change.kind === "move" ? change.from : change.path) ?? "");
    return file ? [file] : [];
  });
  metrics.counter("data.sync_index_batches").inc();
  metrics.counter("data.sync_index_changes").inc(changes.length);
  const batch = createIndexChangeBatch("sync");
  // Called before the index changes, but what it returns runs after the commit, also when that
  // fails. Without findUnseen it is undefined, which finally ignores.
  const followFiles = findUnseen && followFilesRenamedElsewhere(data, changes, findUnseen);
  if (findUnseen) noteMovedElsewhere(data, changes, findUnseen);
  try {
    // One after another, because a move may be followed by an upsert of its new path. An error
    // ends the loop and still reaches the caller after the commit, so nothing below the finally
    // block runs then.
    for (const change of changes) await applyChange(data, change, batch);
  } finally {
    // What was taken in before a failure is in the index already, so everybody has to hear of it. What the index's own
    // file misses after a crash, the next start finds by the files' times.
    await data.index.commitAndSaveIndexChanges(batch, { deferSave: true }).finally(followFiles);
  }
  const moves = changes.filter((change) => change.kind === "move");
  void noteFormerNames(data, moves, Object.fromEntries(before.map(({ id, title }) => [id, title])));
  if (findUnseen) {
    followRenamesElsewhere(data, before, findUnseen);
    followTitlesElsewhere(data, before, findUnseen);
  }
  const changed = changes.map((change) => (change.kind === "move" ? change.to : change.path));
  lateHeadingLinks(data).follow(changed.flatMap((path) => data.index.getFileKey(path) ?? []));
  keepFilesShown(data, changes);
  for (const change of changes) {
    const path = change.kind === "move" ? change.to : change.path;
    // The links of Plan.md lie in Plan.links.json, so a change to that file leads to the note
    // beside it. If that note isn't in the index, nothing is loaded.
    if (!/\.links\.json$/i.test(path)) continue;
    const meta = data.index.getNoteMetaByPath(path.replace(/\.links\.json$/i, ".md"));
    if (meta) await data.sharedScope?.loadCollaborativeNoteLinks(meta, true);
  }
}

async function applyChange(
  data: DataLayerInternals,
  change: SyncedPathChange,
  batch: ReturnType<typeof createIndexChangeBatch>,
): Promise<void> {
  if (change.kind === "move") {
    const noteId = data.index.getNoteMetaByPath(change.from)?.id;
    const description = { oldPath: change.from, newPath: change.to, ...(noteId !== undefined && { noteId }) };
    // If the watcher has been there first, the index knows the file already, and maybe another one at the old path.
    const isSeen = data.index.getFileKey(change.to) !== null;
    if (!isSeen) applyPathChangeToIndex(data.index, batch, description);
    data.deps.observer?.markExpectedPathChange(change.from, { kind: "delete", modifiedAt: null });
    // No bytes are passed on, so the moved file is read from disk, and a text that changed along
    // with the move is taken in too.
    await applyChange(data, { kind: "upsert", path: change.to }, batch);
    if (!isSeen) return;
    // The disk decides what becomes of the old path: a file that is there now is taken in, and if
    // there is none, the path is deleted from the index.
    const isThere = (await data.fs.stat(change.from)) !== null;
    return applyChange(data, { kind: isThere ? "upsert" : "delete", path: change.from }, batch);
  }
  const { path } = change;
  if (change.kind === "delete" && change.copy !== undefined) await noteCopyOutside(data, path, change.copy);
  if (change.kind === "delete") noteGone(data, path, change.isUnshared === true);
  data.workspace.policy.assertCanRead(path, "sync-apply");
  const isMarkdown = isMarkdownPath(path);
  // A shared workspace may refuse a note by its path. Such an upsert goes on below as a deletion,
  // so that a note which was in the index before leaves it.
  const isAdmitted = !isMarkdown || data.workspace.isPersonal || (data.sharedScope?.admitsNotePath(path) ?? true);
  const isUpsert = change.kind === "upsert";
  const bytes = isUpsert ? change.bytes : undefined;
  if (isUpsert && isAdmitted && isMarkdown && !data.workspace.isPersonal) {
    try {
      const content = bytes ?? (await data.fs.read(path));
      data._assertSharedIncomingNoteIdentity(path, content, "sync-apply");
    } catch (error) {
      // Only a refusal by the policy stops the change here. After a failed read it goes on to the
      // index as usual.
      if (error instanceof WorkspacePolicyError) throw error;
    }
  }
  if (isUpsert && bytes && change.isVouched && isInFolder(path, PLUGIN_FOLDER)) data._noteSyncedPlugin(path, bytes);
  const stat = isUpsert && change.lastModified === undefined ? await data.fs.stat(path).catch(() => null) : null;
  const modifiedAt = isUpsert ? (change.lastModified ?? stat?.modifiedAt ?? data.now()) : null;
  // Even an empty file gives a snapshot, since a byte array of length 0 is truthy. The time can't
  // be null here, as an upsert without one takes the file's time or else the present.
  const snapshot = isUpsert && bytes && { bytes, size: change.size ?? bytes.length, modifiedAt: modifiedAt! };
  await data.index.reindexVaultPath(data.fs, path, isUpsert && isAdmitted ? "modified" : "deleted", batch, {
    authoritative: true,
    confirmedMissing: !isUpsert || !isAdmitted,
    ...(snapshot && { snapshot }),
  });
  data.deps.observer?.markExpectedPathChange(path, {
    kind: change.kind,
    modifiedAt,
    size: snapshot ? snapshot.size : stat?.size,
  });
}

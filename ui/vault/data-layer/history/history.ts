/*
 * Assembles the history part of the data layer from the version, safety copy and AI action
 * operations, and adds listing and restoring of trash. It also listens to index changes to
 * remember the last path of each deleted note, which a later restore of its versions uses.
 */
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { inLinkTurn } from "../links/link-turns";
import type { HistoryOperations } from "../operations/history";
import { aiActionOperations } from "./ai-actions";
import { restoreNoteBytes } from "./note-restores";
import { safetyCopyOperations } from "./safety-copies";
import { listTrash, titleOfDeleted } from "./trash-listing";
import { formatNoteTrashName } from "./trash-names";
import { restoreTrashEntry, whatRestoreReplaces } from "./trash-restores";
import { versionOperations } from "./versions";

/** Versions, the trash and the copies that nobody asked for until they need them. */
export function historyOperations(data: DataLayerInternals): HistoryOperations {
  /** Where notes were that are gone. Their versions don't tell. */
  const lastPaths = new Map<string, string>();
  data.index.onVaultIndexChange(({ changes }) => {
    for (const { kind, id, meta } of changes) {
      // Any other change to the same id forgets the path, so a note that is back doesn't keep an
      // outdated one. The map lives in memory only.
      if (kind === "deleted" && meta) lastPaths.set(id, notePath(meta));
      else lastPaths.delete(id);
    }
  });
  return {
    ...versionOperations(data),
    ...safetyCopyOperations(data),
    ...aiActionOperations(data),
    listTrash: () => listTrash(data),
    titleOfDeleted: (noteId) => titleOfDeleted(data, noteId),
    restoreTrashEntry: (entry, keptAt) => {
      // Only orphan versions get the remembered path; without one, the entry goes on unchanged.
      const lastPath = entry.kind === "orphan-version" ? lastPaths.get(entry.id ?? "") : undefined;
      return restoreTrashEntry(data, lastPath === undefined ? entry : { ...entry, originalPath: lastPath }, keptAt);
    },
    whatRestoreReplaces: (entry) => whatRestoreReplaces(data, entry),
    _noteTrashFilename: (meta, path) => formatNoteTrashName(meta.id, path),
    // The link turn is taken first and the note's lock inside it. restoreNoteBytes asserts that
    // lock.
    _restoreNoteBytes: (noteId, ...args) =>
      inLinkTurn(data, () => data._lockedWrite(noteId, () => restoreNoteBytes(data, noteId, ...args))),
  };
}

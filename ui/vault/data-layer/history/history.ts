import type { DataLayerInternals } from "../internals";
import { inLinkTurn } from "../links/link-turns";
import type { HistoryOperations } from "../operations/history";
import { aiActionOperations } from "./ai-actions";
import { restoreNoteBytes } from "./note-restores";
import { safetyCopyOperations } from "./safety-copies";
import { listTrash } from "./trash-listing";
import { formatNoteTrashName } from "./trash-names";
import { restoreTrashEntry } from "./trash-restores";
import { versionOperations } from "./versions";

/** Versions, the trash and the copies that nobody asked for until they need them. */
export function historyOperations(data: DataLayerInternals): HistoryOperations {
  return {
    ...versionOperations(data),
    ...safetyCopyOperations(data),
    ...aiActionOperations(data),
    listTrash: () => listTrash(data),
    restoreTrashEntry: (...args) => restoreTrashEntry(data, ...args),
    _noteTrashFilename: (meta, path) => formatNoteTrashName(meta.id, path),
    _restoreNoteBytes: (noteId, ...args) =>
      inLinkTurn(data, () => data._lockedWrite(noteId, () => restoreNoteBytes(data, noteId, ...args))),
  };
}

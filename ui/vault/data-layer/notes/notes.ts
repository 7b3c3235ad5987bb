import { createIndexChangeBatch } from "../../index/change-batch";
import { pathOfFileKey } from "../../index/path-rules";
import {
  keepNoteVersion,
  snapshotNote,
  snapshotNoteForSession,
  snapshotSidecar,
  versionRetentionDays,
} from "../history/note-history";
import type { DataLayerInternals } from "../internals";
import { deleteNote, trashNote } from "../moves/note-removal";
import {
  moveDrawingFile,
  moveSidecarTo,
  readAttachedSidecars,
  reconcileSameIdCollider,
  renameNoteFile,
} from "../moves/note-renames";
import type { NoteOperations } from "../operations/notes";
import { reviseBareFile } from "./bare-files";
import {
  adoptBareFile,
  createNote,
  createNoteInTurn,
  registerPathDefinitions,
  subdirForType,
  writeNewNote,
} from "./note-creation";
import { withFreeFilename } from "./note-names";
import { doUpdate, getNote, requireNote, updateNote } from "./note-store";
import { inBodyTurn, reviseNote } from "./open-bodies";
import { keepPresentVersion } from "./present-version";

export function noteOperations(data: DataLayerInternals): NoteOperations {
  return {
    get: (...args) => getNote(data, ...args),
    getOpenBody: (noteId) => data._openBody(noteId),
    update: (...args) => updateNote(data, ...args),
    async reviseNote(id, source, revise, origin = source) {
      const barePath = pathOfFileKey(id);
      // It may have got an id meanwhile.
      const adopted = barePath === null ? undefined : data.index.getNoteMetaByPath(barePath);
      if (barePath !== null && !adopted) {
        const batch = createIndexChangeBatch(origin);
        await reviseBareFile(data, barePath, { source, batch }, revise);
        await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
        return;
      }
      const noteId = adopted?.id ?? id;
      await inBodyTurn(data, noteId, () => {
        data._assertNoteMutation(requireNote(data, noteId), "update");
        return reviseNote(data, noteId, { origin, source }, revise);
      });
    },
    _doUpdate: (...args) => doUpdate(data, ...args),
    delete_: (...args) => deleteNote(data, ...args),
    _trashNote: (...args) => trashNote(data, ...args),
    keepNoteVersion: (...args) => keepNoteVersion(data, ...args),
    keepPresentVersion: (noteId, source) => keepPresentVersion(data, noteId, source),
    keepUnsavedText: (noteId, text, run) => data.history.keepUnsavedText(noteId, text, run),
    _snapshotNote: (...args) => snapshotNote(data, ...args),
    _snapshotNoteForSession: (...args) => snapshotNoteForSession(data, ...args),
    _snapshotSidecar: (...args) => snapshotSidecar(data, ...args),
    _versionRetentionDays: () => versionRetentionDays(data),
    create: (...args) => createNoteInTurn(data, ...args),
    _createNote: (...args) => createNote(data, ...args),
    getSubdirForType: (type) => subdirForType(data, type),
    _writeNewNote: (...args) => writeNewNote(data, ...args),
    _adoptBareFile: (...args) => adoptBareFile(data, ...args),
    _registerMarkdownPathPropertyDefinitions: (path) => registerPathDefinitions(data, path),
    _renameFile: (...args) => renameNoteFile(data, ...args),
    _reconcileSameIdCollider: (...args) => reconcileSameIdCollider(data, ...args),
    _readAttachedSidecars: (meta) => readAttachedSidecars(data, meta),
    _moveSidecarTo: (...args) => moveSidecarTo(data, ...args),
    _moveDrawingFile: (...args) => moveDrawingFile(data, ...args),
    _withFreeFilename: (...args) => withFreeFilename(data, ...args),
  };
}

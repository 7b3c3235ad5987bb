/*
 * Gathers the note functions of several modules into one object bound to a single data layer.
 * Nearly every method hands its arguments on with `data` put in front and returns what the
 * function returns. No state is kept here, so whatever the methods share lies in `data`, and
 * through it the functions can also reach one another.
 */
import {
  keepNoteVersion,
  snapshotNote,
  snapshotNoteForSession,
  snapshotSidecar,
  versionRetentionDays,
} from "../history/note-history";
import type { DataLayerInternals } from "../internals";
import { deleteInTurn, deleteNote, trashNote } from "../moves/note-removal";
import {
  moveDrawingFile,
  moveSidecarTo,
  readAttachedSidecars,
  reconcileSameIdCollider,
  renameNoteFile,
} from "../moves/note-renames";
import type { NoteOperations } from "../operations/notes";
import { copyOutsideOf, isUnshared, keepUnsavedText } from "./copies-outside";
import {
  adoptBareFile,
  createNote,
  createNoteInTurn,
  registerPathDefinitions,
  subdirForType,
  writeNewNote,
} from "./note-creation";
import { withFreeFilename } from "./note-names";
import { doUpdate, getNote, updateNote } from "./note-store";
import { keepPresentVersion } from "./present-version";
import { setValues } from "./set-values";

/**
 * The arrow functions look up nothing until they are called, so the object can be built before the
 * rest of `data` is ready.
 */
export function noteOperations(data: DataLayerInternals): NoteOperations {
  return {
    get: (...args) => getNote(data, ...args),
    update: (...args) => updateNote(data, ...args),
    // The one method that goes through `data._text` and not through an imported function. `origin`
    // falls back to `source`, so a call with only "board" uses that for both.
    reviseNote: (key, source, revise, origin = source) => data._text(key).revise(revise, { origin, source }),
    setValues: (...args) => setValues(data, ...args),
    _doUpdate: (...args) => doUpdate(data, ...args),
    delete_: (...args) => deleteNote(data, ...args),
    // Kept apart from `delete_` for callers that already have the note's turn.
    _deleteInTurn: (...args) => deleteInTurn(data, ...args),
    _trashNote: (...args) => trashNote(data, ...args),
    keepNoteVersion: (...args) => keepNoteVersion(data, ...args),
    keepPresentVersion: (...args) => keepPresentVersion(data, ...args),
    keepUnsavedText: (...args) => keepUnsavedText(data, ...args),
    copyOutsideOf: (noteId) => copyOutsideOf(data, noteId),
    isUnshared: (noteId) => isUnshared(data, noteId),
    _snapshotNote: (...args) => snapshotNote(data, ...args),
    _snapshotNoteForSession: (...args) => snapshotNoteForSession(data, ...args),
    _snapshotSidecar: (...args) => snapshotSidecar(data, ...args),
    _versionRetentionDays: () => versionRetentionDays(data),
    // The public name leads to the variant that takes a turn, while `_createNote` calls
    // `createNote` directly. Swapping the two would change which calls wait for each other.
    create: (...args) => createNoteInTurn(data, ...args),
    _createNote: (...args) => createNote(data, ...args),
    getSubdirForType: (...args) => subdirForType(data, ...args),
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

import type { IndexChangeBatch } from "../../index/changes";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { requireNote } from "../notes/note-store";
import { scenePathBeside } from "../vault-files";

/** The files that belong to a note, as they were before the note moved. */
interface NoteCompanions {
  readonly sidecars: ReadonlyMap<string, Uint8Array>;
  readonly drawing: Uint8Array | null;
}

async function readCompanions(data: DataLayerInternals, meta: NoteMeta): Promise<NoteCompanions> {
  return { sidecars: await data._readAttachedSidecars(meta), drawing: await readDrawing(data, meta) };
}

/** Moves a note's file with `move`, and then the files that belong to it. `to` is where the note is to go. */
export async function moveWithCompanions(
  data: DataLayerInternals,
  before: NoteMeta,
  to: string,
  batch: IndexChangeBatch,
  move: () => Promise<unknown>,
): Promise<void> {
  const companions = await readCompanions(data, before);
  if (companions.sidecars.size > 0) await data._keepNoteStep({ noteId: before.id, from: notePath(before), to });
  await move();
  await moveCompanions(data, before, companions, batch);
}

/** Lets the files of a note follow it to where it is now. `before` is the note as they know it. */
async function moveCompanions(
  data: DataLayerInternals,
  before: NoteMeta,
  { sidecars, drawing }: NoteCompanions,
  batch: IndexChangeBatch,
): Promise<void> {
  const { id } = before;
  const { subdir, filename } = requireNote(data, id);
  for (const [suffix, bytes] of sidecars) await data._moveSidecarTo(before, subdir, filename, suffix, bytes, batch);
  if (!drawing) return;
  await nameDrawing(data, id, await data._moveDrawingFile(before, subdir, filename, drawing, batch), batch);
}

/** Writes into a drawing's note where its scene is. The caller has the note's turn. */
export async function nameDrawing(
  data: DataLayerInternals,
  noteId: string,
  path: string,
  batch: IndexChangeBatch,
): Promise<void> {
  const note = requireNote(data, noteId);
  // Beside its note a scene needs no mention, which would be wrong once another program has moved both.
  const drawingFile = path === scenePathBeside(notePath(note)) ? undefined : path;
  if (note.drawingFile === drawingFile) return;
  // No text is lost by it, and the rename has kept a version already.
  await data._doUpdate(noteId, { fields: { drawingFile }, source: "rename", batch, skipSnapshot: true });
}

/** The same for handwriting. */
export async function nameInkFile(
  data: DataLayerInternals,
  noteId: string,
  path: string,
  batch: IndexChangeBatch,
): Promise<void> {
  if (requireNote(data, noteId).inkFile === path) return;
  await data._doUpdate(noteId, { fields: { inkFile: path }, source: "rename", batch, skipSnapshot: true });
}

async function readDrawing(data: DataLayerInternals, meta: NoteMeta): Promise<Uint8Array | null> {
  if (meta.type !== "drawing") return null;
  const path = await data._findDrawingPath(meta);
  return (await data.fs.stat(path))?.kind === "file" ? data.fs.read(path) : null;
}

/*
 * Creates, finds, reads and saves the scene files that belong to drawing notes. A note's scene is
 * the file named in its drawingFile, if that is acceptable, or else the one beside the note, and
 * reading and saving both settle this through resolveDrawingPath. A new drawing gets its note
 * first and its scene second, while an ingested scene stays put and gets a note. Paths, rights and
 * the note's type are checked before a scene is read or written.
 */
import { isErrorNamed } from "../../../../shared/fs/errors";
import { isHiddenVaultPath, normalizeVaultPath, splitPath } from "../../../../shared/fs/paths";
import type { VaultFsStat } from "../../../../shared/fs/types";
import { readDrawingCardElement } from "../../../records/drawing/card-elements";
import { DRAWING_FILE_SUFFIX } from "../../../records/drawing/constants";
import { encodeDrawingScene } from "../../../records/drawing/encode-scene";
import { type DrawingScene, normalizeExcalidrawDocument } from "../../../records/drawing/scene";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { requireNote } from "../notes/note-store";
import type { DrawingInput, DrawingWriteOptions, SidecarOperations } from "../operations/sidecars";
import { scenePathBeside } from "../vault-files";
import { noteNotFoundError } from "../workspace/workspace";
import { readOrNull } from "../writing/vault-documents";
import type { WritingRuns } from "../writing/writing-runs";
import { listUnclaimedBoardFiles, openBoardFile } from "./board-files";
import { assertSharedSidecar } from "./shared-sidecars";
import { writeInPlace } from "./write-in-place";

type DrawingOperations = Pick<
  SidecarOperations,
  | "_drawingPathOf"
  | "_findDrawingPath"
  | "createDrawing"
  | "ingestExcalidraw"
  | "openBoardFile"
  | "listUnclaimedBoardFiles"
  | "resolveDrawingPath"
  | "getDrawing"
  | "saveDrawingScene"
>;

export function drawingOperations(data: DataLayerInternals, runs: WritingRuns): DrawingOperations {
  return {
    _drawingPathOf: (meta) => drawingPathOf(data, meta),
    _findDrawingPath: (meta) => findDrawingPath(data, meta),
    createDrawing: (input) => createDrawing(data, input),
    ingestExcalidraw: (...args) => ingestExcalidraw(data, ...args),
    openBoardFile: (...args) => openBoardFile(data, ...args),
    listUnclaimedBoardFiles: () => listUnclaimedBoardFiles(data),
    resolveDrawingPath: (noteId) => resolveDrawingPath(data, noteId),
    getDrawing: (noteId) => getDrawing(data, noteId),
    // The path is looked up inside the callback, so a run of it works with the place that the note
    // has at that moment.
    saveDrawingScene: (noteId, scene, options) =>
      writeInPlace(data, noteId, () => saveScene(data, runs, noteId, scene, options)),
  };
}

/**
 * Answers from the index alone, without a look at the disk, so the file may not exist. Callers
 * that need the real one go through findDrawingPath.
 */
function drawingPathOf(data: DataLayerInternals, meta: NoteMeta): string {
  const { drawingFile } = meta;
  return drawingFile && isSceneFile(drawingFile) && !isOfAnother(data, meta, drawingFile)
    ? drawingFile
    : scenePathBeside(notePath(meta));
}

/** Any other file would be overwritten by the first stroke. */
function isSceneFile(path: string): boolean {
  return path.toLowerCase().endsWith(DRAWING_FILE_SUFFIX) && !isHiddenVaultPath(path);
}

/** Another program has copied the note of a drawing: the copy still names the scene beside the first one. */
function isOfAnother({ index }: DataLayerInternals, meta: NoteMeta, scene: string): boolean {
  // For Sketch.excalidraw this looks up Sketch.md. If that is a drawing with another ID that names
  // this scene or none at all, the scene is its own. If it names a different scene, this one is
  // free for others.
  const owner = index.getNoteMetaByPath(`${scene.slice(0, -DRAWING_FILE_SUFFIX.length)}.md`);
  return owner?.type === "drawing" && owner.id !== meta.id && (owner.drawingFile ?? scene) === scene;
}

/**
 * The named file may have been moved along with its note by another program, which leaves the old
 * path in drawingFile. So if it is gone and a scene lies beside the note, that one counts. If
 * neither exists, the named path stands.
 */
async function findDrawingPath(data: DataLayerInternals, meta: NoteMeta): Promise<string> {
  const path = drawingPathOf(data, meta);
  const beside = scenePathBeside(notePath(meta));
  if (path === beside || (await data.fs.stat(path))) return path;
  return (await data.fs.stat(beside)) ? beside : path;
}

async function createDrawing(
  data: DataLayerInternals,
  { title, subdir, scene, tags, private: isPrivate }: DrawingInput,
): Promise<string> {
  // Encoding comes before the note is created: a scene that fails here leaves no note without a
  // drawing behind.
  const bytes = await encodeDrawingScene(normalizeExcalidrawDocument(scene ?? {}));
  const fields = { title, ...(tags?.length && { tags: [...tags] }), ...(isPrivate && { private: true }) };
  const id = await data.create("drawing", fields, "", subdir);
  const wanted = data._drawingPathOf(requireNote(data, id));
  const path = await writeSceneBeside(data, wanted, bytes);
  // The note has to name a numbered scene, because by its own name it would look for the one
  // without a number.
  if (path !== wanted) await data.update(id, { drawingFile: path }, undefined, "drawing-create");
  return id;
}

/**
 * Writes a new scene file and gives its path. The name may be taken, by the scene of a note that is gone or one that
 * another program put there: then it gets a number.
 */
export async function writeSceneBeside(data: DataLayerInternals, wanted: string, bytes: Uint8Array): Promise<string> {
  // If Sketch.excalidraw is taken, the next tries are Sketch-2.excalidraw and Sketch-3.excalidraw.
  // Trying to write, and not asking first whether the name is free, leaves no gap in which
  // somebody else could take it. Any other error ends the loop.
  for (let number = 1; ; number += 1) {
    const path =
      number === 1 ? wanted : `${wanted.slice(0, -DRAWING_FILE_SUFFIX.length)}-${number}${DRAWING_FILE_SUFFIX}`;
    try {
      await data.writeFileNew(path, bytes);
      return path;
    } catch (error) {
      if (!isErrorNamed(error, "AlreadyExistsError")) throw error;
    }
  }
}

async function ingestExcalidraw(
  data: DataLayerInternals,
  given: string,
  { isPrivate }: { readonly isPrivate: boolean } = { isPrivate: false },
): Promise<string> {
  const path = normalizeVaultPath(given);
  if (!path.toLowerCase().endsWith(DRAWING_FILE_SUFFIX)) {
    throw new Error("Only .excalidraw files can be ingested as drawings");
  }
  data.workspace.policy.assertCanMutate(path, "asset");
  const bytes = await data.fs.read(path);
  // The result is dropped. This is here to throw on a file that isn't JSON before a note is made
  // for it.
  parseScene(path, bytes);
  const { subdir, filename } = splitPath(path);
  const title = filename.slice(0, -DRAWING_FILE_SUFFIX.length) || "Untitled Drawing";
  const id = await data.create("drawing", { title, ...(isPrivate && { private: true }) }, "", subdir);
  // The new note may have got another name than the scene, as when Sketch.md was taken already.
  // Then it wouldn't find the scene beside itself and has to name it.
  if (data._drawingPathOf(requireNote(data, id)) !== path) {
    await data.update(id, { drawingFile: path }, undefined, "drawing-ingest");
  }
  data.index.notifyVaultFileChanged(path);
  // The file stays as it is, but from now on sync has to take it along.
  await data._mutateSynced([path], async () => {});
  return id;
}

async function resolveDrawingPath(data: DataLayerInternals, noteId: string): Promise<string> {
  const meta = data.getFile(noteId);
  if (!meta) throw noteNotFoundError(noteId);
  data._assertNoteRead(meta, "sidecar");
  if (meta.type !== "drawing") throw new Error(`Note is not a drawing: ${noteId}`);
  const path = await findDrawingPath(data, meta);
  data.workspace.policy.assertCanRead(path, "sidecar");
  return path;
}

async function getDrawing(data: DataLayerInternals, noteId: string): Promise<DrawingScene> {
  let path = await resolveDrawingPath(data, noteId);
  if (!(await data.fs.stat(path))) {
    // A copy begins as what it was copied from, and gets a file of its own with the first stroke.
    const first = data.getFile(noteId)?.drawingFile;
    // The path in the note is checked again here, since resolveDrawingPath has just passed it
    // over. With no scene to begin from, the drawing is empty and not an error.
    if (!first || !isSceneFile(first) || !(await data.fs.stat(first))) return normalizeExcalidrawDocument({});
    // The check in resolveDrawingPath was for the copy's own path, not for this one.
    data.workspace.policy.assertCanRead(first, "sidecar");
    path = first;
  }
  const scene = parseScene(path, await data.fs.read(path));
  assertSharedSidecar(data, path, scene);
  return scene;
}

async function saveScene(
  data: DataLayerInternals,
  runs: WritingRuns,
  noteId: string,
  scene: unknown,
  { source = "manual", isStill }: DrawingWriteOptions = {},
): Promise<VaultFsStat | null> {
  const path = await resolveDrawingPath(data, noteId);
  data._assertNoteMutation(requireNote(data, noteId), "sidecar");
  data.workspace.policy.assertCanMutate(path, "sidecar");
  // Reads the file when it is called, not now, so it has to run before the new scene replaces the
  // old one.
  const keep = async () => {
    const text = new TextDecoder().decode(await data.fs.read(path));
    await data.history.writeHistorySnapshot(noteId, text, source, {
      dedupKey: `${noteId}:${DRAWING_FILE_SUFFIX}`,
      filenameTag: `drawing-${source}`,
      retentionDays: data._versionRetentionDays(),
    });
  };
  const next = normalizeExcalidrawDocument(scene);
  // Few drawings show files, and some are too long to be read at each stroke.
  const showsFiles = next.elements.some((element) => readDrawingCardElement(element)?.target.kind === "asset");
  // This must come before the write, after which the old text is gone. A file that doesn't exist
  // yet gives null, which is decoded below as an empty text.
  const before = showsFiles ? await readOrNull(data.fs, path) : null;
  const written = await runs.write(path, await encodeDrawingScene(next), source, keep, { isStill });
  if (showsFiles) data._takeOwnText(noteId, "drawing", new TextDecoder().decode(before ?? undefined), { by: source });
  return written;
}

/**
 * Throws with the path if the bytes are no JSON. Whatever does parse is left to
 * normalizeExcalidrawDocument, even if it is no object.
 */
function parseScene(path: string, bytes: Uint8Array): DrawingScene {
  let value: unknown;
  try {
    value = JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    throw new Error(`Invalid Excalidraw JSON: ${path}`);
  }
  return normalizeExcalidrawDocument(value);
}

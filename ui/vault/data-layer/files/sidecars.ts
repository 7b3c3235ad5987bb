/*
 * Reads and writes the files that lie beside a note, and joins these operations with those for
 * drawings, PDF annotations and view states. Reads pass through readSidecar, which checks
 * permissions and what shared files contain. Most writes wait in writeInPlace until the note's
 * file is found where the index has it, then run in the note's turn. Code that already has that
 * turn calls _putSidecar, since putSidecar asks for the turn itself.
 */
import { isPlainObject, jsonEqual } from "../../../../shared/json/values";
import { NOTE_BLOCKS_BOUNDS } from "../../../records/editor/constants";
import { INK_SIDECAR_SUFFIX } from "../../../records/ink/constants";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { requireFile, requireNote } from "../notes/note-store";
import type { PluginBlockEdit, SidecarOperations } from "../operations/sidecars";
import { viewStateOperations } from "../settings/view-states";
import { pathBesideNote, SIDECAR_KINDS } from "../vault-files";
import { noteNotFoundError } from "../workspace/workspace";
import { WritingRuns } from "../writing/writing-runs";
import { keepCanvasVersion, reviseCanvas, saveCanvas } from "./canvases";
import { drawingOperations } from "./drawings";
import { pdfAnnotationOperations } from "./pdf-annotations";
import { assertNotLocked, reviseSidecar, type SidecarFile } from "./revise-sidecar";
import { assertSharedSidecar } from "./shared-sidecars";
import { writeInPlace } from "./write-in-place";

const BLOCKS_FILE: SidecarFile = { suffix: SIDECAR_KINDS.blocks, kind: "blocks", bounds: NOTE_BLOCKS_BOUNDS };

export function sidecarOperations(data: DataLayerInternals): SidecarOperations {
  const { blocks, canvas } = SIDECAR_KINDS;
  // Drawings, blocks and canvases get the same runs, so a write of one kind meets the state that
  // the others left there.
  const runs = new WritingRuns(data);
  return {
    ...drawingOperations(data, runs),
    ...pdfAnnotationOperations(data),
    ...viewStateOperations(data),
    // The first read takes no lock; only a null leads to the second, in the note's turn. If that
    // gives null too, the caller gets the fallback, so a file that holds just null counts as
    // absent.
    async getSidecar(noteId, suffix, fallback) {
      const found = await readSidecar(data, noteId, suffix);
      // While the note moves, the file may be on its way: it must not be taken for one that was never there.
      const value = found ?? (await data._lockedWrite(noteId, () => readSidecar(data, noteId, suffix)));
      return (value as typeof fallback) ?? fallback;
    },
    putSidecar: (noteId, suffix, kind, value, options) =>
      writeInPlace(data, noteId, () => data._putSidecar(noteId, suffix, kind, value, options?.source ?? "manual")),
    _putSidecar: (...args) => putSidecar(data, runs, ...args),
    getNoteBlocks: (noteId) => data.getSidecar<unknown>(noteId, blocks, null),
    putNoteBlocks: (noteId, value, options) => data.putSidecar(noteId, blocks, "blocks", value, options),
    reviseNoteBlocks: (noteId, revise, { source = "manual" } = {}) =>
      writeInPlace(data, noteId, () => reviseSidecar(data, runs, noteId, BLOCKS_FILE, revise, source)),
    onNoteBlocksChange: (noteId, listener) => followSidecar(data, noteId, blocks, listener),
    getCanvas: (noteId) => data.getSidecar<unknown>(noteId, canvas, null),
    putCanvas: (noteId, value, options) => data.putSidecar(noteId, canvas, "canvas", value, options),
    reviseCanvas: (noteId, revise, { source = "manual" } = {}) =>
      writeInPlace(data, noteId, () => reviseCanvas(data, runs, noteId, revise, source)),
    saveCanvas: (noteId, merge, { source = "canvas" } = {}) =>
      writeInPlace(data, noteId, () => saveCanvas(data, runs, noteId, merge, source)),
    keepCanvasVersion: (noteId, value, { source = "canvas" } = {}) =>
      data._lockedWrite(noteId, () => keepCanvasVersion(data, noteId, value, source)),
    updatePluginBlockConfig: (noteId, edit, { source = "plugin-block-config" } = {}) =>
      writeInPlace(data, noteId, () => updatePluginBlockConfig(data, noteId, edit, source)),
  };
}

/** The file goes where its note goes, and is followed there. */
function followSidecar(data: DataLayerInternals, noteId: string, suffix: string, listener: () => void): () => void {
  let path = pathBesideNote(notePath(requireFile(data, noteId)), suffix);
  let stopFile = data.onVaultFileChange(path, listener);
  const stopNotes = data.onVaultChange(() => {
    const meta = data.getFile(noteId);
    const next = meta && pathBesideNote(notePath(meta), suffix);
    // A note that has left the index keeps its old watch, so a file that comes back to that path
    // is still heard of. A vault change that leaves the path as it was needs no new watch.
    if (!next || next === path) return;
    stopFile();
    path = next;
    stopFile = data.onVaultFileChange(path, listener);
  });
  // stopFile is looked up when this runs, so it ends the watch on the latest path rather than the
  // first.
  return () => {
    stopNotes();
    stopFile();
  };
}

/** Null where there is no such file. */
async function readSidecar(data: DataLayerInternals, noteId: string, suffix: string): Promise<unknown> {
  data.triggerDeferredScan();
  const meta = data.getFile(noteId);
  if (!meta) throw noteNotFoundError(noteId);
  data._assertNoteRead(meta, "sidecar");
  const path = pathBesideNote(notePath(meta), suffix);
  // Leave to read the note is not enough: the policy is asked about the sidecar's own path as
  // well, before anything is read.
  data.workspace.policy.assertCanRead(path, "sidecar");
  const value = await data._readJson<unknown>(path, null);
  if (value !== null) assertSharedSidecar(data, path, value);
  return value;
}

async function putSidecar(
  data: DataLayerInternals,
  runs: WritingRuns,
  noteId: string,
  suffix: string,
  kind: string,
  value: unknown,
  source: string,
): Promise<void> {
  // Compared in lower case, so that another spelling of the ending doesn't get past this check.
  if (suffix.toLowerCase() === INK_SIDECAR_SUFFIX) throw new Error("Ink sidecars require conditional ink persistence.");
  // The caller must hold the note's turn. This only asserts it and takes no lock.
  data._assertLockedForNote(noteId);
  data.triggerDeferredScan();
  const meta = requireNote(data, noteId);
  assertNotLocked(meta);
  const path = pathBesideNote(notePath(meta), suffix);
  data._assertNoteMutation(meta, "sidecar");
  data.workspace.policy.assertCanMutate(path, "sidecar");
  const bytes = new TextEncoder().encode(JSON.stringify(value, null, 2));
  // With data.ink present, handwriting leaves here: neither the runs nor the snapshot below take
  // part in its write.
  if (meta.type === "ink" && data.ink) return data.ink.writeSidecar(noteId, suffix, kind, bytes, source);

  // The snapshot goes along as a callback, so that it is made from within the run, not before it.
  await runs.write(path, bytes, source, () => data._snapshotSidecar(noteId, meta, source, suffix, kind));
}

/**
 * Replaces a block's config only if it is still the one the caller saw. With an expected { a: 1 }
 * and a stored { a: 2 } the answer is "stale" and nothing is written. The read and the write must
 * share one turn, or a change between them would be lost.
 */
async function updatePluginBlockConfig(
  data: DataLayerInternals,
  noteId: string,
  { blockId, type, expectedConfig, config }: PluginBlockEdit,
  source: string,
): Promise<{ readonly status: "updated" | "not-found" | "stale" }> {
  requireNote(data, noteId);
  const document = await readSidecar(data, noteId, SIDECAR_KINDS.blocks);
  const blocks = isPlainObject(document) ? document["blocks"] : null;
  // An own key is required, so an id such as "constructor" doesn't find something inherited.
  const block = isPlainObject(blocks) && Object.hasOwn(blocks, blockId) ? blocks[blockId] : null;
  if (!isPlainObject(block) || block["id"] !== blockId || !isPlainObject(block["props"])) {
    return { status: "not-found" };
  }
  const { props } = block;
  if (block["type"] !== type || !jsonEqual(props["config"], expectedConfig)) return { status: "stale" };
  // The config is replaced whole, not merged: { a: 1, b: 2 } given { a: 3 } becomes { a: 3 }.
  // Other props stay.
  const changed = { ...block, props: { ...props, config: { ...config } } };
  const next = { ...(document as object), blocks: { ...(blocks as object), [blockId]: changed } };
  await data._putSidecar(noteId, SIDECAR_KINDS.blocks, "blocks", next, source);
  return { status: "updated" };
}

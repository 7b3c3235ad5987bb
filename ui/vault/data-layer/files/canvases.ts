/*
 * Saves the canvas of a note and keeps versions of it. A save from an open canvas and a change
 * from elsewhere both end in reviseSidecar, which is handed a function from the stored canvas to
 * the next one. What is written and what is kept as a version both pass through
 * withoutProtectedQuotes.
 */
import { CANVAS_FILE_BOUNDS } from "../../../records/canvas/constants";
import { emptyCanvas } from "../../../records/canvas/normalize";
import type { DataLayerInternals } from "../internals";
import { withoutProtectedQuotes } from "../locked/canvas-quotes";
import { SIDECAR_KINDS } from "../vault-files";
import type { WritingRuns } from "../writing/writing-runs";
import { reviseSidecar, type SidecarFile } from "./revise-sidecar";

const { canvas: SUFFIX } = SIDECAR_KINDS;
const CANVAS_FILE: SidecarFile = { suffix: SUFFIX, kind: "canvas", bounds: CANVAS_FILE_BOUNDS };

/** One save of an open canvas. */
export function saveCanvas(
  data: DataLayerInternals,
  runs: WritingRuns,
  noteId: string,
  merge: (stored: unknown) => unknown,
  source: string,
  keepStored?: (stored: unknown) => Promise<void>,
): Promise<void> {
  const next = (stored: unknown) => withoutProtectedQuotes(data, noteId, merge(stored));
  return reviseSidecar(data, runs, noteId, CANVAS_FILE, next, source, keepStored);
}

/** A change by someone who doesn't have the canvas open. Each is a version of its own. */
export function reviseCanvas(
  data: DataLayerInternals,
  runs: WritingRuns,
  noteId: string,
  revise: (stored: unknown) => unknown,
  source: string,
): Promise<void> {
  // Where nothing is stored yet, an empty canvas is kept, so the first change has a version before
  // it too.
  return saveCanvas(data, runs, noteId, revise, source, (stored) =>
    keepCanvasVersion(data, noteId, stored ?? emptyCanvas(), source),
  );
}

export function keepCanvasVersion(
  data: DataLayerInternals,
  noteId: string,
  canvas: unknown,
  source: string,
): Promise<void> {
  const kept = withoutProtectedQuotes(data, noteId, canvas);
  // The key leaves out the source, so all versions of one canvas share it. The source goes into
  // the tag of the file name.
  return data.history.writeHistorySnapshot(noteId, JSON.stringify(kept, null, 2), source, {
    dedupKey: `${noteId}:${SUFFIX}`,
    filenameTag: `canvas-${source}`,
    retentionDays: data._versionRetentionDays(),
    always: true,
  });
}

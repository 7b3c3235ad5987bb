import { isErrorNamed } from "../../../../shared/fs/errors";
import { readJsonText } from "../../../../shared/json/bounds";
import { CANVAS_FILE_BOUNDS } from "../../canvas/records/constants";
import { emptyCanvas } from "../../canvas/records/normalize";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { requireNote } from "../notes/note-store";
import { pathBesideNote, SIDECAR_KINDS } from "../vault-files";
import { ifStill, untilReplaced } from "../writing/replacing";
import type { WritingRuns } from "../writing/writing-runs";
import { assertSharedSidecar } from "./shared-sidecars";

const { canvas: SUFFIX } = SIDECAR_KINDS;

export async function saveCanvas(
  data: DataLayerInternals,
  runs: WritingRuns,
  noteId: string,
  merge: (stored: unknown) => unknown,
  source: string,
  keepStored?: (stored: unknown) => Promise<void>,
): Promise<void> {
  data.triggerDeferredScan();
  const meta = requireNote(data, noteId);
  const path = pathBesideNote(notePath(meta), SUFFIX);
  data._assertNoteMutation(meta, "sidecar");
  data.workspace.policy.assertCanMutate(path, "sidecar");
  await untilReplaced(path, async () => {
    const before = await readIfThere(data, path);
    const stored = before && parseCanvasJson(before);
    if (stored) assertSharedSidecar(data, path, stored);
    const next = merge(stored);
    if (next === null) return;
    await keepStored?.(stored);
    const bytes = new TextEncoder().encode(JSON.stringify(next, null, 2));
    const keep = () => data._snapshotSidecar(noteId, meta, source, SUFFIX, "canvas");
    await runs.write(path, bytes, source, keep, before ? await ifStill(before) : undefined);
  });
}

/** A change by someone who doesn't have the canvas open. Each is a version of its own. */
export function reviseCanvas(
  data: DataLayerInternals,
  runs: WritingRuns,
  noteId: string,
  revise: (stored: unknown) => unknown,
  source: string,
): Promise<void> {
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
  return data.history.writeHistorySnapshot(noteId, JSON.stringify(canvas, null, 2), source, {
    dedupKey: `${noteId}:${SUFFIX}`,
    filenameTag: `canvas-${source}`,
    retentionDays: data._versionRetentionDays(),
    always: true,
  });
}

async function readIfThere(data: DataLayerInternals, path: string): Promise<Uint8Array | null> {
  try {
    return await data.fs.read(path);
  } catch (error) {
    if (isErrorNamed(error, "NotFoundError")) return null;
    throw error;
  }
}

/** Null for a blank file. One that can't be read is never written over. */
function parseCanvasJson(bytes: Uint8Array): unknown {
  const text = new TextDecoder().decode(bytes);
  if (text.trim() === "") return null;
  const json = readJsonText(text, CANVAS_FILE_BOUNDS);
  if (!json.ok) throw new Error(`The canvas file can't be read: ${json.message}`);
  return json.value;
}

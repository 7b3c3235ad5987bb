import { isErrorNamed } from "../../../../shared/fs/errors";
import { type JsonBounds, readJsonText } from "../../../../shared/json/bounds";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { requireNote } from "../notes/note-store";
import { pathBesideNote } from "../vault-files";
import { ifStill, untilReplaced } from "../writing/replacing";
import type { WritingRuns } from "../writing/writing-runs";
import { assertSharedSidecar } from "./shared-sidecars";

/** A kind of JSON file that stands beside notes. */
export interface SidecarFile {
  readonly suffix: string;
  /** Names its versions in History. */
  readonly kind: "blocks" | "canvas";
  readonly bounds: JsonBounds;
}

/**
 * Changes the file beside a note from what it holds at that moment, for a caller that has the note's turn. `revise`
 * gets null where there is no file or a blank one, and gives null to leave it. It is called again when another program
 * writes in between. A file that can't be read is never written over.
 */
export async function reviseSidecar(
  data: DataLayerInternals,
  runs: WritingRuns,
  noteId: string,
  { suffix, kind, bounds }: SidecarFile,
  revise: (stored: unknown) => unknown,
  source: string,
  keepStored?: (stored: unknown) => Promise<void>,
): Promise<void> {
  data.triggerDeferredScan();
  const meta = requireNote(data, noteId);
  assertNotLocked(meta);
  const path = pathBesideNote(notePath(meta), suffix);
  data._assertNoteMutation(meta, "sidecar");
  data.workspace.policy.assertCanMutate(path, "sidecar");
  await untilReplaced(path, async () => {
    const before = await readIfThere(data, path);
    const stored = before && parseSidecar(before, kind, bounds);
    if (stored) assertSharedSidecar(data, path, stored);
    const next = revise(stored);
    if (next === null) return;
    await keepStored?.(stored);
    const bytes = new TextEncoder().encode(JSON.stringify(next, null, 2));
    if (meta.type === "ink" && data.ink) return data.ink.writeSidecar(noteId, suffix, kind, bytes, source);
    const keep = () => data._snapshotSidecar(noteId, meta, source, suffix, kind);
    await runs.write(path, bytes, source, keep, { condition: before ? await ifStill(before) : {} });
    data._takeOwnText(noteId, kind, before ? new TextDecoder().decode(before) : "", { by: source });
  });
}

/** Nothing seals what lies beside a locked note. */
export function assertNotLocked({ locked }: NoteMeta): void {
  if (locked) throw new UnsealedBlocksError();
}

class UnsealedBlocksError extends Error {
  override readonly name = "UnsealedBlocksError";
  readonly code = "locked-sidecar";

  constructor() {
    super("This note is locked, and the settings of blocks would lie readable beside it.");
  }
}

async function readIfThere(data: DataLayerInternals, path: string): Promise<Uint8Array | null> {
  try {
    return await data.fs.read(path);
  } catch (error) {
    if (isErrorNamed(error, "NotFoundError")) return null;
    throw error;
  }
}

/** Null for a blank file. */
function parseSidecar(bytes: Uint8Array, kind: string, bounds: JsonBounds): unknown {
  const text = new TextDecoder().decode(bytes);
  if (text.trim() === "") return null;
  const json = readJsonText(text, bounds);
  if (!json.ok) throw new Error(`The ${kind} file can't be read: ${json.message}`);
  return json.value;
}

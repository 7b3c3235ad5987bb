import { hashOf } from "../../../../shared/json/digest";
import { INK_LIMITS } from "../../../ink/records/constants";
import { parseInkDocument } from "../../../ink/records/ink-document";
import { inkSheetId } from "../../../ink/records/note-paths";
import { historyVersionPath, parseHistoryVersionName } from "../../history/records/version-name";
import type { DataLayerInternals } from "../internals";
import type { InkVersionResult } from "../operations/ink";
import { readFileExactly } from "../writing/exact-files";

/** The handwriting of a version. Its name holds the hash of its content, so that damage is found. */
export async function readInkVersionSnapshot(
  data: DataLayerInternals,
  noteId: string,
  filename: string,
  check: () => void,
): Promise<InkVersionResult> {
  const [, digest] = /^ink-([0-9a-f]{64})$/.exec(parseHistoryVersionName(filename)?.source ?? "") ?? [];
  if (digest === undefined || /[/\\]/.test(filename)) return { status: "unavailable" };
  const isActive = () => {
    try {
      check();
      return data.workspace.isPersonal;
    } catch {
      return false;
    }
  };
  if (!isActive()) return { status: "inaccessible" };
  try {
    const bytes = await readFileExactly(data.fs, historyVersionPath(noteId, filename), INK_LIMITS.bytes, check);
    if (!bytes) return { status: "unavailable" };
    if ((await hashOf(bytes)) !== digest) return { status: "corrupt" };
    const sheet = parseInkDocument(bytes, { expectedId: inkSheetId(noteId) });
    return { status: "ready", bytes, revision: `sha256:${digest}`, sheet };
  } catch {
    return { status: isActive() ? "corrupt" : "inaccessible" };
  }
}

/** Gives a note the handwriting of a version. What it holds now becomes a version first. */
export async function restoreInkVersion(data: DataLayerInternals, noteId: string, filename: string): Promise<void> {
  const version = await data.readInkVersion(noteId, filename);
  const current = await data.readInk(noteId);
  if (version.status !== "ready" || current.status !== "ready") {
    throw new Error("The ink note is not available for restore.");
  }
  const result = await data.commitInk(noteId, {
    expectedRevision: current.revision,
    expectedLifecycleRevision: current.lifecycleRevision,
    sheet: version.sheet,
  });
  if (result.status !== "committed" && result.status !== "unchanged") {
    throw new Error(`Ink restore did not complete: ${result.status}`);
  }
}

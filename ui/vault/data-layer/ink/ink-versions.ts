/*
 * Reads handwriting kept as a version of a note and puts such handwriting back. `putInkBack` looks
 * at what the note holds now: a readable sheet is replaced through an ordinary commit, while a
 * damaged or vanished sidecar goes to `replaceLostInk`, which writes the file itself. That direct
 * way takes the right to write ink first and the note's lock inside it, and keeps the bytes it
 * finds as a version before replacing them. An empty page for a note whose handwriting is gone
 * takes the same way.
 */
import { hashOf } from "../../../../shared/json/digest";
import { historyVersionPath, parseHistoryVersionName } from "../../../records/history/version-name";
import { INK_LIMITS } from "../../../records/ink/constants";
import { INK_WRITTEN_ELSEWHERE } from "../../../records/ink/errors";
import { createEmptyInkSheet, encodeInkDocument, parseInkDocument } from "../../../records/ink/ink-document";
import { inkSheetId, inkSidecarPaths } from "../../../records/ink/note-paths";
import type { InkSheet } from "../../../records/ink/types";
import type { DataLayerInternals } from "../internals";
import { requireNote } from "../notes/note-store";
import type { InkVersionResult } from "../operations/ink";
import { readFileExactly } from "../writing/exact-files";
import { ifStill } from "../writing/replacing";
import { assertCanWriteInk } from "./ink-commits";
import { acquireInkWriter } from "./ink-writer";

/** The handwriting of a version. Its name holds the hash of its content, so that damage is found. */
export async function readInkVersionSnapshot(
  data: DataLayerInternals,
  noteId: string,
  filename: string,
  check: () => void,
): Promise<InkVersionResult> {
  // The part of the name that tells its source must be `ink-` and 64 lowercase hex digits. A name
  // that can't be parsed becomes "" here, matches nothing and leaves `digest` undefined.
  const [, digest] = /^ink-([0-9a-f]{64})$/.exec(parseHistoryVersionName(filename)?.source ?? "") ?? [];
  // The filename becomes part of a path, so one with a slash or backslash is turned down before
  // anything is read.
  if (digest === undefined || /[/\\]/.test(filename)) return { status: "unavailable" };
  // Turns the throwing check into an answer, asked before the reading and again after a failure.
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
    // Compared before parsing: altered bytes might still parse as a sheet.
    if ((await hashOf(bytes)) !== digest) return { status: "corrupt" };
    const sheet = parseInkDocument(bytes, { expectedId: inkSheetId(noteId) });
    return { status: "ready", bytes, revision: `sha256:${digest}`, sheet };
  } catch {
    // A failed read, hash or parse ends here. If access was lost meanwhile, the failure says
    // nothing about the file, so it isn't called corrupt.
    return { status: isActive() ? "corrupt" : "inaccessible" };
  }
}

/** Gives a note the handwriting of a version. */
export async function restoreInkVersion(data: DataLayerInternals, noteId: string, filename: string): Promise<void> {
  const version = await data.readInkVersion(noteId, filename);
  if (version.status !== "ready") throw new Error("The ink note is not available for restore.");
  await putInkBack(data, noteId, version.sheet, version.bytes);
}

/** Gives a note earlier handwriting of its own. What it holds now becomes a version first. */
export async function putInkBack(
  data: DataLayerInternals,
  noteId: string,
  sheet: InkSheet,
  bytes: Uint8Array,
): Promise<void> {
  const current = await data.readInk(noteId);
  // A note that is missing for another reason than its sidecar isn't lost ink, and fails below.
  const isLost = current.status === "corrupt" || (current.status === "missing" && current.part === "sidecar");
  if (isLost) return replaceLostInk(data, noteId, bytes);
  if (current.status !== "ready") throw new Error("The ink note is not available for restore.");
  // Both revisions come from the reading above, so the commit names the state it means to replace.
  const result = await data.commitInk(noteId, {
    expectedRevision: current.revision,
    expectedLifecycleRevision: current.lifecycleRevision,
    sheet,
  });
  // `unchanged` is a success too. Any other status becomes an error, since callers get no result
  // to look at.
  if (result.status !== "committed" && result.status !== "unchanged") {
    throw new Error(`Ink restore did not complete: ${result.status}`);
  }
}

/** Gives a note an empty page whose handwriting is gone. */
export async function startEmptyInk(data: DataLayerInternals, noteId: string): Promise<void> {
  const { status } = await data.readInk(noteId);
  // Damaged handwriting is turned down here as well, so an empty page can't take its place.
  if (status !== "missing") throw new Error("The note has handwriting again.");
  const [paragraphId, styleId] = [`p-${crypto.randomUUID()}`, `pen-${crypto.randomUUID()}`];
  const sheet = createEmptyInkSheet({ id: inkSheetId(noteId), paragraphId, styleId });
  await replaceLostInk(data, noteId, encodeInkDocument(sheet));
}

/** Puts handwriting where the note's own is damaged or gone. What is left of it becomes a version, too. */
async function replaceLostInk(data: DataLayerInternals, noteId: string, bytes: Uint8Array): Promise<void> {
  const { fs, history, index } = data;
  const writer = await acquireInkWriter(data);
  if (!writer) throw new Error(INK_WRITTEN_ELSEWHERE);
  await writer.authority.run(() =>
    data._lockedWrite(noteId, async () => {
      // Looked up inside the lock, because the note may have moved or gone during the wait for it.
      const pair = inkSidecarPaths(requireNote(data, noteId));
      if (!pair) throw new Error("The ink note is not available for restore.");
      assertCanWriteInk(data, noteId, pair);
      const { sidecarPath: path } = pair;
      // An empty file still counts as something left, as an empty byte array is truthy.
      const left = (await fs.stat(path)) ? await fs.read(path) : null;
      if (left) {
        const revision = `sha256:${await hashOf(left)}`;
        // Has to succeed before the write below, which replaces these bytes. If it throws, the
        // file stays as it is.
        await history.preserveInkHistory(noteId, left, revision, data.now(), data._versionRetentionDays());
      }
      const condition = left && (await ifStill(left));
      // The condition is made from the very bytes that were just kept. With no file there is
      // nothing to compare, hence `writeNew`.
      await data._mutateSynced([path], () => (condition ? fs.write(path, bytes, condition) : fs.writeNew(path, bytes)));
      index.notifyVaultFileChanged(path);
    }),
  );
}

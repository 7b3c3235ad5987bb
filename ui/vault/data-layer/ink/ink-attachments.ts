/*
 * Writes an attachment beside a handwritten note after checking its suffix, its size and the
 * note's lifecycle. A missing file is created, equal bytes are left alone, and differing ones are
 * kept as a version before they are replaced.
 */
import { INK_ATTACHMENT_SUFFIXES, INK_LIMITS } from "../../../records/ink/constants";
import { InkFileOperationError } from "../../../records/ink/errors";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { requireNote } from "../notes/note-store";
import { pathBesideNote } from "../vault-files";
import { sameBytes } from "../writing/file-comparison";
import { ifStill, untilReplaced } from "../writing/replacing";
import { readInkLifecycleRecord } from "./ink-lifecycle";

/** Writes a file beside a handwritten note, unless the note's files are on their way. The caller has the note's turn. */
export async function writeInkAttachment(
  data: DataLayerInternals,
  noteId: string,
  suffix: string,
  kind: string,
  bytes: Uint8Array,
  source: string,
): Promise<void> {
  const { fs, index } = data;
  const isSound = INK_ATTACHMENT_SUFFIXES.some((known) => known === suffix) && bytes.length <= INK_LIMITS.bytes;
  if (!isSound) throw new InkFileOperationError("invalid-input");
  const { phase } = await readInkLifecycleRecord(data, noteId, data.workspace.guard());
  if (phase === "pending") throw new InkFileOperationError("source-changed");
  const note = requireNote(data, noteId);
  const path = pathBesideNote(notePath(note), suffix);
  await untilReplaced(path, async () => {
    // Read anew on each run of this callback, so the comparison and the write condition rest on
    // the same bytes.
    const present = (await fs.stat(path)) ? await fs.read(path) : null;
    // Ends the callback only; the notification below is still sent.
    if (present && sameBytes(present, bytes)) return;
    if (present) await data._snapshotSidecar(noteId, note, source, suffix, kind);
    const condition = present && (await ifStill(present));
    // The condition ties the replacement to the bytes that were just kept, so content that arrived
    // since isn't overwritten unseen.
    await data._mutateSynced([path], () => (condition ? fs.write(path, bytes, condition) : fs.writeNew(path, bytes)));
  });
  index.notifyVaultFileChanged(path);
}

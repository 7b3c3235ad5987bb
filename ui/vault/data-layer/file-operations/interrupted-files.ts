import { hashOf } from "../../../../shared/json/digest";
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { baseNameOf } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { isSameEntry, probeNoteFile } from "../notes/note-names";
import type { FileMove, NoteStep } from "../operations/file-operations";
import { ATTACHED_SIDECAR_SUFFIXES, pathBesideNote } from "../vault-files";
import { sameBytes } from "../writing/file-comparison";

type Files = Pick<DataLayerInternals, "fs">;
type FilesWithHistory = Pick<DataLayerInternals, "fs" | "history" | "_versionRetentionDays">;

/** Brings a note to one place that a crash left between two, with the files beside it. Its text is in History. */
export async function finishNoteStep(files: FilesWithHistory, step: NoteStep): Promise<void> {
  const { noteId, from, copied, copy, others = [] } = step;
  if (step.from === step.to) return;
  const beside = ATTACHED_SIDECAR_SUFFIXES.map((suffix) => pathBesideNote(from, suffix));
  const left = await files.fs.statMany([from, ...beside, ...others.map((other) => other.from)]);
  if (left.size === 0) return;
  const to = await findMovedNote(files, step);
  if (to === null) return;
  const old = left.get(from);
  // The new name may lead to the old file: in other letter case, or when others have taken the names before it.
  if (old && copied && !isSameEntry(from, to)) {
    // Once it is anything else, it isn't ours to remove.
    const isCopied = old.size === copied.size && old.modifiedAt === copied.modifiedAt;
    if ((await probeNoteFile(files.fs, from)).id === noteId) {
      // A note that only moves stays as it is. With other words, what is there is somebody's own copy of it.
      const isMoved = copy !== undefined || sameBytes(await files.fs.read(from), await files.fs.read(to));
      if (isCopied && isMoved) await files.fs.delete(from);
      else if (copy && (await removeCopy(files, noteId, to, copy))) return;
    }
  }
  if ((await probeNoteFile(files.fs, from)).id !== noteId) {
    const besideNote = ATTACHED_SIDECAR_SUFFIXES.map((suffix) => ({
      from: pathBesideNote(from, suffix),
      to: pathBesideNote(to, suffix),
    }));
    for (const companion of [...besideNote, ...others]) await bringCompanion(files, companion);
  }
}

/**
 * Another program has written into the old file since it was copied, so the note stays there, as if it had never begun to
 * move. False when somebody has written into the copy, too.
 */
async function removeCopy(
  { fs, history, _versionRetentionDays }: FilesWithHistory,
  noteId: string,
  path: string,
  sha256: string,
): Promise<boolean> {
  const bytes = await fs.read(path);
  if ((await hashOf(bytes)) !== sha256) return false;
  await history.writeHistorySnapshot(noteId, decodeNoteText(bytes), "rename", {
    retentionDays: _versionRetentionDays(),
  });
  await fs.delete(path, { replaces: { size: bytes.length, sha256 } });
  return true;
}

/** Names with a higher number are not looked for. */
const MAX_NUMBER = 50;

async function findMovedNote({ fs }: Files, { noteId, to }: NoteStep): Promise<string | null> {
  for (let number = 1; number <= MAX_NUMBER; number += 1) {
    const path = number === 1 ? to : `${baseNameOf(to)}-${number}.md`;
    const { exists, id } = await probeNoteFile(fs, path);
    if (id === noteId) return path;
    if (!exists) return null;
  }
  return null;
}

async function bringCompanion({ fs }: Files, { from, to }: FileMove): Promise<void> {
  if (!(await fs.stat(from))) return;
  if (!(await fs.stat(to))) await fs.rename(from, to);
  else if (sameBytes(await fs.read(from), await fs.read(to))) await fs.delete(from);
}

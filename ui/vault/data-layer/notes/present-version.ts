/*
 * Saves a note's present body, or a given one, as a history version and returns it, leaving the
 * file itself unwritten.
 */
import { patchNoteFile } from "../../../note/text/note-file";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { readNoteFile } from "./note-files";
import { requireNote } from "./note-store";

export async function keepPresentVersion(
  data: DataLayerInternals,
  noteId: string,
  source: string,
  given?: string,
): Promise<string> {
  data._assertNoteMutation(requireNote(data, noteId), "update");
  const keepInTurn = async () => {
    // Looked up again in the turn, since the note may have moved meanwhile.
    const file = await readNoteFile(data.fs, notePath(requireNote(data, noteId)));
    const body = given ?? data._text(noteId).join(file.content);
    // An unchanged body keeps the file's raw text exactly, without a patch.
    const text = body === file.content ? file.rawText : patchNoteFile(file.rawText, file.frontmatter, body);
    const retentionDays = data._versionRetentionDays();
    await data.history.writeHistorySnapshot(noteId, text, source, { retentionDays, always: true });
    return body;
  };
  return data._text(noteId).pause(() => data._lockedWrite(noteId, keepInTurn));
}

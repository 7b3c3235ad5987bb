import { patchNoteFile } from "../../../note/text/note-file";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { readNoteFile } from "./note-files";
import { requireNote } from "./note-store";
import { inBodyTurn, joinedBody } from "./open-bodies";

export async function keepPresentVersion(data: DataLayerInternals, noteId: string, source: string): Promise<void> {
  data._assertNoteMutation(requireNote(data, noteId), "update");
  await inBodyTurn(data, noteId, async () => {
    const file = await readNoteFile(data.fs, notePath(requireNote(data, noteId)));
    const session = data._openBodySession(noteId);
    const body = session ? joinedBody(session, file.content) : file.content;
    const text = body === file.content ? file.rawText : patchNoteFile(file.rawText, file.frontmatter, body);
    const retentionDays = data._versionRetentionDays();
    await data.history.writeHistorySnapshot(noteId, text, source, { retentionDays, always: true });
  });
}

import { decodeNoteText } from "../../../note/text/decode-utf8";
import { listHistoryVersions } from "../../history/versions";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { promiseRemoval, removePlaintextCopies } from "./plaintext-copies";

/** Deletes a note with all that the vault keeps of it. False when something is left. */
export async function deleteForGood(data: DataLayerInternals, noteId: string, origin: string): Promise<boolean> {
  const meta = data.getFile(noteId);
  if (!meta) return true;
  const path = notePath(meta);
  await promiseRemoval(data, noteId, path, { isGone: true });
  await data.delete_(noteId, origin);
  return removePlaintextCopies(data, noteId, path);
}

/** Takes words out of the versions of a note in which they stood for a while. */
export async function forgetWords(data: DataLayerInternals, noteId: string, words: string): Promise<void> {
  if (words.trim() === "") return;
  // An editor that has the note open may not have saved yet that they are gone. It would make one more version with them.
  if (data._text(noteId).isOpen) await data.reviseNote(noteId, "forget-words", (body) => ({ body }));
  const written = [words, words.replaceAll("\n", "\r\n")];
  await data._lockedWrite(noteId, async () => {
    for (const { path } of await listHistoryVersions(data.fs, noteId)) {
      const text = decodeNoteText(await data.fs.read(path));
      const left = written.reduce((rest, each) => rest.replaceAll(each, ""), text);
      if (left !== text) await data.fs.write(path, new TextEncoder().encode(left));
    }
  });
}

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

/** When words of locked notes first came into a note, since the vault was opened. */
const arrivals = new WeakMap<DataLayerInternals, Map<string, number>>();

export function noteArrival(data: DataLayerInternals, noteId: string): void {
  const times = arrivals.get(data) ?? new Map<string, number>();
  arrivals.set(data, times.set(noteId, times.get(noteId) ?? data.now()));
}

/** Takes words out of the versions of a note in which they stood for a while. */
export async function forgetWords(data: DataLayerInternals, noteId: string, words: string): Promise<void> {
  if (words.trim() === "") return;
  // An editor that has the note open may not have saved yet that they are gone. It would make one more version with them.
  if (data._text(noteId).isOpen) await data.reviseNote(noteId, "forget-words", (body) => ({ body }));
  const written = [words, words.replaceAll("\n", "\r\n")];
  const present = (await data.readText(noteId)) ?? "";
  // What a note says by itself is no secret of another one.
  if (written.some((each) => present.includes(each))) return;
  const since = arrivals.get(data)?.get(noteId) ?? 0;
  await data._lockedWrite(noteId, async () => {
    for (const { path, parsed } of await listHistoryVersions(data.fs, noteId)) {
      if (parsed.timestamp < since) continue;
      const text = decodeNoteText(await data.fs.read(path));
      const left = written.reduce((rest, each) => rest.replaceAll(each, ""), text);
      if (left !== text) await data.fs.write(path, new TextEncoder().encode(left));
    }
  });
}

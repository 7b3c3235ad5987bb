import { countOf } from "../../shared/count-of";
import { showToast } from "../kit/toast";
import type { NoteRecord } from "../vault/data-layer/operations/notes";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { notePath } from "../vault/index/path-rules";
import { liveBodyText } from "../vault/live/file-bytes";

/**
 * Puts notes into the trash that were made of a text, once undo has brought that text back. Those that somebody has
 * changed since, or linked to from elsewhere than the text's own note, stay, and the person hears of it.
 */
export async function trashUntouched(
  data: VaultDataLayer,
  made: readonly (NoteRecord | null)[],
  {
    sourceNoteId,
    source,
    isSealed = false,
  }: {
    readonly sourceNoteId: string | null;
    readonly source: string;
    /** The text is from a locked note: it may not lie readable in the trash. */
    readonly isSealed?: boolean;
  },
): Promise<void> {
  const home = sourceNoteId === null ? undefined : data.getFile(sourceNoteId);
  const deletedOwnerPaths = home ? [notePath(home)] : [];
  const isUntouched = async ({ id, content, rawText }: NoteRecord) => {
    const isSame = (await data.get(id))?.rawText === rawText;
    // What is being typed in it isn't in its file yet.
    if (!isSame || liveBodyText((await data.readText(id)) ?? "") !== liveBodyText(content)) return false;
    const target = { kind: "note", id } as const;
    return (await data.getFileReferences([target], { deletedOwnerPaths, withoutOwn: true, limit: 0 })).count === 0;
  };
  let kept = 0;
  let isClean = true;
  for (const note of made) {
    if (!note || !data.getFile(note.id)) continue;
    if (!(await isUntouched(note))) kept += 1;
    else if (isSealed) isClean = (await data.deleteForGood(note.id, source)) && isClean;
    else await data.delete_(note.id, source);
  }
  if (!isClean) showToast({ message: "Some copies of these words could not be removed." });
  if (kept > 0) showToast({ message: `${countOf(kept, "note")} made of this text stayed: changed or linked since.` });
}

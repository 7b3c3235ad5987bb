import type { NoteFrontmatter } from "../../../note/text/records";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { pathOfFileKey } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { NoteRevision } from "../operations/notes";
import { reviseBareFile } from "./bare-files";
import { requireNote } from "./note-store";
import { inBodyTurn, reviseNote } from "./open-bodies";

/**
 * Changes any Markdown file from what it holds, with what is typed in it. One without an id gets none. With a batch, the
 * caller commits it.
 */
export async function reviseFile(
  data: DataLayerInternals,
  key: FileKey,
  { source, origin, batch }: { readonly source: string; readonly origin: string; readonly batch?: IndexChangeBatch },
  revise: (body: string, frontmatter: NoteFrontmatter) => NoteRevision | null,
): Promise<void> {
  const barePath = pathOfFileKey(key);
  // It may have got an id meanwhile.
  const adopted = barePath === null ? undefined : data.index.getNoteMetaByPath(barePath);
  if (barePath !== null && !adopted) {
    const changes = batch ?? createIndexChangeBatch(origin);
    await reviseBareFile(data, barePath, { source, batch: changes }, revise);
    if (!batch) await data.index.commitAndSaveIndexChanges(changes, { deferSave: true });
    return;
  }
  const noteId = adopted?.id ?? key;
  await inBodyTurn(data, noteId, () => {
    data._assertNoteMutation(requireNote(data, noteId), "update");
    return reviseNote(data, noteId, { origin, source, batch }, revise);
  });
}

import { locateBlockRange } from "../../../ui/note/structure/markdown-blocks";
import type { NoteOperations } from "../../../ui/vault/data-layer/operations/notes";

/** The text of a block as the person sees it now, a heading's with all below it in mode "section". Null when it is gone. */
export async function readBlockText(
  data: Pick<NoteOperations, "get" | "getOpenBody">,
  noteId: string,
  blockId: string,
  mode: "block" | "section" = "block",
): Promise<{ readonly text: string } | null> {
  const body = data.getOpenBody(noteId) ?? (await data.get(noteId))?.content;
  const found = body === undefined ? null : locateBlockRange(body, blockId, mode);
  return found && { text: found.text };
}

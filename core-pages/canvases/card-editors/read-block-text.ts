import { locateBlockRange } from "../../../ui/note/structure/markdown-blocks";
import type { TextOperations } from "../../../ui/vault/data-layer/operations/texts";

/** The text of a block as the person sees it now, a heading's with all below it in mode "section". Null when it is gone. */
export async function readBlockText(
  data: Pick<TextOperations, "readText">,
  noteId: string,
  blockId: string,
  mode: "block" | "section" = "block",
): Promise<{ readonly text: string } | null> {
  const body = await data.readText(noteId);
  const found = body === null ? null : locateBlockRange(body, blockId, mode);
  return found && { text: found.text };
}

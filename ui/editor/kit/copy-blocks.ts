import type { VaultDataLayer } from "../../vault/data-layer/internals";
import { copyNoteBlocksForText, findBlockAnchors } from "../records/block-anchors";

export type NoteBlocksData = Pick<VaultDataLayer, "getNoteBlocks" | "reviseNoteBlocks">;

export interface BlocksCopy {
  readonly from: string;
  readonly to: string;
  /** The text that goes from one note to the other. */
  readonly text: string;
  readonly source: string;
}

/** Gives a note the live blocks that a text from another one names, and tells which. Fails when one can't go along. */
export async function copyBlocksOfText(
  data: NoteBlocksData,
  { from, to, text, source }: BlocksCopy,
): Promise<readonly string[]> {
  if (findBlockAnchors(text).length === 0) return [];
  const blocks = await data.getNoteBlocks(from);
  let ids: readonly string[] = [];
  const add = (stored: unknown) => {
    const copy = copyNoteBlocksForText(blocks, stored, text);
    ids = copy.blockIds;
    return copy.changed ? copy.targetBlocks : null;
  };
  await data.reviseNoteBlocks(to, add, { source });
  return ids;
}

/** The same for a text that a template gave. The text stands without its blocks, too, and says what is missing. */
export async function copyTemplateBlocks(
  data: NoteBlocksData,
  templateId: string | null | undefined,
  to: string,
  text: string,
): Promise<void> {
  if (!templateId) return;
  try {
    await copyBlocksOfText(data, { from: templateId, to, text, source: "template" });
  } catch (error) {
    console.warn("The live blocks of a template could not be copied:", error);
  }
}

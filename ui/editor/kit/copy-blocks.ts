import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

export type NoteBlocksData = Pick<VaultDataLayer, "carryBlocks">;

/**
 * Gives a note the live blocks of a text that a template gave. The text stands without its blocks, too, and says what is
 * missing.
 */
export async function copyTemplateBlocks(
  data: NoteBlocksData,
  templateId: string | null | undefined,
  to: string,
  text: string,
): Promise<void> {
  if (!templateId) return;
  try {
    await data.carryBlocks(text, { from: templateId, to, source: "template" });
  } catch (error) {
    console.warn("The live blocks of a template could not be copied:", error);
  }
}

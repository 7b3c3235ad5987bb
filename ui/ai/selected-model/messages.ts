import type { ChatMessage, ContentBlock } from "../../records/ai/chat";

/** A message's blocks; a text counts as a single one. */
export function contentBlocks({ content }: Pick<ChatMessage, "content">): readonly ContentBlock[] {
  return typeof content === "string" ? [{ type: "text", text: content }] : content;
}

/** The text of the text blocks, run together. */
export function blocksText(blocks: readonly ContentBlock[]): string {
  return blocks.map((block) => (block.type === "text" ? block.text : "")).join("");
}

/**
 * Whether the newest turn shows the model a picture. Pictures of earlier turns don't count: what can't be shown to
 * the chosen model any more stands in the conversation as a remark.
 */
export function hasImageBlocks(messages: readonly ChatMessage[]): boolean {
  const last = messages.at(-1);
  return last !== undefined && contentBlocks(last).some(({ type }) => type === "image");
}

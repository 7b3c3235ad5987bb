import type { ChatMessage, ContentBlock } from "../records/chat";

export const WITHHELD = "This note is private or locked by now. Its text was taken out of the conversation.";
const WITHHELD_ROW = "- (a note that is private or locked by now)";

/** How tools name the notes of a list, each in a row with an excerpt, and a note that they have written. */
const ROW = /^- .*\(id: ([^;)\n]+)[;)].*$/gm;
const WRITTEN = /^[^-].*\(id: ([^;)\n]+)\)\.$/m;

/**
 * The conversation without what tools read or wrote of notes that nobody outside may see any more. It is the same list
 * when there is nothing of them in it.
 */
export function withholdNotes(
  history: readonly ChatMessage[],
  isHidden: (noteId: string) => boolean,
): readonly ChatMessage[] {
  const calls = new Set<string>();
  for (const block of history.flatMap(blocksOf)) {
    if (block.type === "tool_use" && isHidden(String(block.input["id"]))) calls.add(block.id);
    if (block.type !== "tool_result" || typeof block.content !== "string") continue;
    const written = WRITTEN.exec(block.content)?.[1];
    if (written && isHidden(written)) calls.add(block.tool_use_id);
  }
  const withhold = (block: ContentBlock): ContentBlock => {
    if (block.type === "tool_use" && calls.has(block.id)) {
      const { id } = block.input;
      const isBare = Object.keys(block.input).every((name) => name === "id");
      return isBare ? block : { ...block, input: id === undefined ? {} : { id } };
    }
    if (block.type !== "tool_result" || block.is_error || typeof block.content !== "string") return block;
    const content = calls.has(block.tool_use_id)
      ? WITHHELD
      : block.content.replace(ROW, (row, id: string) => (isHidden(id) ? WITHHELD_ROW : row));
    return content === block.content ? block : { ...block, content };
  };
  let isSame = true;
  const kept = history.map((message) => {
    const before = blocksOf(message);
    const content = before.map(withhold);
    if (content.every((block, index) => block === before[index])) return message;
    isSame = false;
    // The provider's own record of an answer would tell it all once more.
    return { role: message.role, content };
  });
  return isSame ? history : kept;
}

function blocksOf({ content }: ChatMessage): readonly ContentBlock[] {
  return typeof content === "string" ? [] : content;
}

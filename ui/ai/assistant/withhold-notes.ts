import type { ChatMessage, ContentBlock, ToldOfNotes, ToolResultBlock } from "../../records/ai/chat";
import type { ToolAnswer } from "./contracts";

export const WITHHELD = "This note is private or locked by now. Its text was taken out of the conversation.";
const WITHHELD_LINES = "- (a note that is private or locked by now)";

/** What a tool answered as one text, with the places at which it tells of notes. */
export function joinToolAnswer(answer: ToolAnswer): {
  readonly content: string;
  readonly notes: readonly ToldOfNotes[];
} {
  if (typeof answer === "string") return { content: answer, notes: [] };
  const notes: ToldOfNotes[] = [];
  let content = "";
  answer.forEach((lines, index) => {
    if (index > 0) content += "\n";
    const from = content.length;
    content += typeof lines === "string" ? lines : lines.text;
    if (typeof lines !== "string") notes.push({ ids: lines.ids, from, to: content.length });
  });
  return { content, notes };
}

/**
 * The conversation without what tools read or wrote of notes that nobody outside may see any more. It is the same list
 * when there is nothing of them in it.
 */
export function withholdNotes(
  history: readonly ChatMessage[],
  isHidden: (noteId: string) => boolean,
): readonly ChatMessage[] {
  const tellsOfHidden = ({ ids }: ToldOfNotes) => ids.some(isHidden);
  // What a call wrote into a note stands in its input, also when it failed.
  const hiddenInputs = new Set<string>();
  for (const block of history.flatMap(blocksOf)) {
    if (block.type === "tool_use" && isHidden(String(block.input["id"]))) hiddenInputs.add(block.id);
    if (block.type === "tool_result" && block.isWrite && block.notes?.some(tellsOfHidden)) {
      hiddenInputs.add(block.tool_use_id);
    }
  }
  const withhold = (block: ContentBlock): ContentBlock => {
    if (block.type === "tool_use" && hiddenInputs.has(block.id)) {
      const { id } = block.input;
      const isBare = Object.keys(block.input).every((name) => name === "id");
      return isBare ? block : { ...block, input: id === undefined ? {} : { id } };
    }
    return block.type === "tool_result" && block.notes?.some(tellsOfHidden)
      ? withoutLines(block, tellsOfHidden)
      : block;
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

function withoutLines(block: ToolResultBlock, isHidden: (lines: ToldOfNotes) => boolean): ToolResultBlock {
  const told = String(block.content);
  const notes: ToldOfNotes[] = [];
  let content = "";
  let end = 0;
  for (const lines of block.notes ?? []) {
    content += told.slice(end, lines.from);
    end = lines.to;
    const from = content.length;
    if (!isHidden(lines)) {
      content += told.slice(lines.from, end);
      notes.push({ ...lines, from, to: content.length });
    } else content += end - lines.from === told.length ? WITHHELD : WITHHELD_LINES;
  }
  return { ...block, content: content + told.slice(end), notes };
}

function blocksOf({ content }: ChatMessage): readonly ContentBlock[] {
  return typeof content === "string" ? [] : content;
}

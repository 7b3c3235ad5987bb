import type { ChatMessage, ContentBlock, ToldOfNotes, ToolResultBlock } from "../../records/ai/chat";
import type { ContextScope, ToolAnswer } from "./contracts";

export const WITHHELD = "This note is private or locked by now. Its text was taken out of the conversation.";
export const WITHHELD_ANSWER =
  "This answer drew on a note that is private or locked by now. It was taken out of the conversation.";
const WITHHELD_QUESTION = "This question held words of a note that is private or locked by now.";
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
 * The conversation without what the model was told, wrote and said of notes that nobody outside may see any more. It is the
 * same list when there is nothing of them in it. `scope` is what the conversation is about.
 */
export function withholdNotes(
  history: readonly ChatMessage[],
  isHidden: (noteId: string) => boolean,
  scope: ContextScope = { type: "none" },
): readonly ChatMessage[] {
  const tellsOfHidden = ({ ids }: ToldOfNotes) => ids.some(isHidden);
  const before = scope.type === "file" ? [scope.fileId] : [];
  // What a call wrote into a note stands in its input, also when it failed.
  const hiddenInputs = new Set<string>();
  for (const block of history.flatMap(blocksOf)) {
    if (block.type === "tool_use" && isHidden(String(block.input["id"]))) hiddenInputs.add(block.id);
    if (block.type === "tool_result" && block.isWrite && block.notes?.some(tellsOfHidden)) {
      hiddenInputs.add(block.tool_use_id);
    }
  }
  const told = new ToldWords();
  const withhold = (block: ContentBlock): ContentBlock => {
    switch (block.type) {
      case "tool_use": {
        const isQuote = hiddenInputs.has(block.id) || told.areIn(block.input);
        if (hiddenInputs.has(block.id)) told.add(JSON.stringify(block.input));
        const { id } = block.input;
        const isBare = Object.keys(block.input).every((name) => name === "id");
        return !isQuote || isBare ? block : { ...block, input: id === undefined ? {} : { id } };
      }
      case "tool_result": {
        const hidden = block.notes?.filter(tellsOfHidden) ?? [];
        if (hidden.length === 0) return block;
        const text = String(block.content);
        for (const { from, to } of hidden) told.add(text.slice(from, to));
        const length = hidden.reduce((sum, { from, to }) => sum + to - from, 0);
        told.isFresh ||= length * 2 >= text.length;
        return withoutLines(block, tellsOfHidden);
      }
      default:
        return block;
    }
  };
  const withholdAnswer = (block: ContentBlock): ContentBlock => {
    if (block.type !== "text" || block.text === WITHHELD_ANSWER || !(told.isFresh || told.areIn(block.text))) {
      return withhold(block);
    }
    // What was said of a note may be said again.
    told.add(block.text);
    return { type: "text", text: WITHHELD_ANSWER };
  };
  let isSame = true;
  const kept = history.map((message) => {
    const { role, attached = before, quoted = [] } = message;
    const blocks = blocksOf(message);
    const isQuestion = role === "user" && !blocks.some(({ type }) => type === "tool_result");
    if (isQuestion) told.isFresh = attached.some(isHidden);
    if (isQuestion && quoted.some(isHidden)) {
      isSame = false;
      return { role, content: [{ type: "text" as const, text: WITHHELD_QUESTION }], attached };
    }
    const content = blocks.map(role === "assistant" ? withholdAnswer : withhold);
    // The provider's own record of an answer would tell it all once more, with what the model thought.
    const hasRecord = message.providerMetadata !== undefined && told.isFresh;
    if (!hasRecord && content.every((block, index) => block === blocks[index])) return message;
    isSame = false;
    return { role, content, ...(message.attached && { attached: message.attached }) };
  });
  return isSame ? history : kept;
}

/** As many words in a row are no coincidence. */
const QUOTED_WORDS = 5;

/** Whether a text is from another one, or has words of it. */
export function isQuoteOf(text: string, source: string): boolean {
  if (text.trim() === "") return false;
  if (source.includes(text.trim())) return true;
  const [runs, known] = [new Set(wordRuns(text)), new Set(wordsOf(text))];
  const words = wordsOf(source);
  let inRow = 0;
  // Both may be long: each word is looked at once.
  return words.some((word, at) => {
    inRow = known.has(word) ? inRow + 1 : 0;
    const end = at + 1;
    return runs.has(word) || (inRow >= QUOTED_WORDS && runs.has(words.slice(end - QUOTED_WORDS, end).join(" ")));
  });
}

/** What the model knows of hidden notes at some point of a conversation. */
class ToldWords {
  /** It had the text of such a note before it when it answered. */
  isFresh = false;
  private readonly known = new Set<string>();

  add(text: string): void {
    for (const words of wordRuns(text)) this.known.add(words);
  }

  areIn(said: string | object): boolean {
    if (this.known.size === 0) return false;
    return wordRuns(typeof said === "string" ? said : JSON.stringify(said)).some((words) => this.known.has(words));
  }
}

/** The runs of words in a text, and the long numbers, which say something by themselves. */
function wordRuns(text: string): readonly string[] {
  const words = wordsOf(text);
  const runs = words.slice(QUOTED_WORDS - 1).map((_, from) => words.slice(from, from + QUOTED_WORDS).join(" "));
  return [...runs, ...words.filter((word) => /^\p{N}{5,}$/u.test(word))];
}

/** Some write whole sentences without a blank. */
const UNSPACED = /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}]/u;
/** So many signs of them count as a word, from each sign on: ten in a row make a quote. */
const UNSPACED_SIGNS = 6;

function wordsOf(text: string): readonly string[] {
  const words = text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  if (!UNSPACED.test(text)) return words;
  return words.flatMap((word) => {
    if (word.length <= UNSPACED_SIGNS || !UNSPACED.test(word)) return word;
    return Array.from({ length: word.length - UNSPACED_SIGNS + 1 }, (_, at) => word.slice(at, at + UNSPACED_SIGNS));
  });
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

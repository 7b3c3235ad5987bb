import type { ContextScope } from "../../../ui/ai/assistant/contracts";
import { BacktickRuns } from "../../../ui/note/text/inline-code";
import { webPicturesIn } from "../../../ui/plugins/services/web-pictures";
import type { ChatMessage } from "../../../ui/records/ai/chat";

/** A conversation as the text of a note. What tools were asked and said is left out. */
export function exportAssistantConversationMarkdown(history: readonly ChatMessage[], scope?: ContextScope): string {
  const source = scope?.type === "file" ? `Source file: ${scope.fileId}` : "No source context";
  const sections = history.flatMap(({ role, content }) => {
    const blocks = Array.isArray(content) ? (content as readonly { type: string; text?: string }[]) : [];
    const said = blocks
      .filter(({ type }) => type === "text")
      .map((block) => block.text ?? "")
      .join("\n\n")
      .trim();
    const text = role === "user" ? said : inDollarSigns(said);
    return text === "" ? [] : [`## ${role === "user" ? "You" : "Assistant"}\n\n${text}`];
  });
  return `${[`# Assistant conversation\n\n_${source}_`, ...sections].join("\n\n")}\n`;
}

/**
 * An answer with its formulas between dollar signs, as notes have them. Some models write `\(x\)` and `\[x\]`, of which
 * Markdown would show little more than brackets.
 */
export function inDollarSigns(answer: string): string {
  if (!/\\[([]/.test(answer)) return answer;
  const signs = /`+|\\[\s\S]/g;
  const code = new BacktickRuns(answer);
  const unclosed = new Set<string>();
  let text = "";
  let from = 0;
  for (let match = signs.exec(answer); match; match = signs.exec(answer)) {
    const [sign] = match;
    const closing = CLOSINGS[sign];
    if (sign.startsWith("`")) signs.lastIndex = code.skip(match.index);
    if (!closing || unclosed.has(sign)) continue;
    const to = answer.indexOf(closing.sign, signs.lastIndex);
    if (to < 0) unclosed.add(sign);
    const formula = answer.slice(signs.lastIndex, to).trim();
    if (to < 0 || formula === "") continue;
    text += answer.slice(from, match.index) + closing.dollars + formula + closing.dollars;
    from = to + closing.sign.length;
    signs.lastIndex = from;
  }
  return text + answer.slice(from);
}

const CLOSINGS: Readonly<Record<string, { readonly sign: string; readonly dollars: string }>> = {
  "\\(": { sign: "\\)", dollars: "$" },
  "\\[": { sign: "\\]", dollars: "$$" },
};

const SHOWN_PICTURES = 5;
const SHOWN_CHARACTERS = 500;

/** What somebody is told before they save a conversation. */
export function describeCopy(history: readonly ChatMessage[]): string {
  const answers = exportAssistantConversationMarkdown(history.filter(({ role }) => role === "assistant"));
  const copy = "Save a reviewable Markdown copy in your vault.";
  const warning = warnOfPictures(answers);
  return warning === null ? copy : `${copy}\n\n${warning}`;
}

/**
 * What somebody is told before words of the assistant become those of a note. Pictures of the web aren't loaded in
 * answers, but in notes: the address of one could carry off what the model has read. Null for words without any.
 */
export function warnOfPictures(body: string): string | null {
  const pictures = [...new Set(webPicturesIn({ body }))];
  if (pictures.length === 0) return null;
  const shown = pictures.slice(0, SHOWN_PICTURES).map((address) => address.slice(0, SHOWN_CHARACTERS));
  const more = pictures.length > shown.length ? `\nand ${pictures.length - shown.length} more` : "";
  const warning = "The note will load pictures of the web, whose sites learn what their addresses hold:";
  return `${warning}\n${shown.join("\n")}${more}`;
}

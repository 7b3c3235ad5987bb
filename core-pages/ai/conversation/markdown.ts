import type { ContextScope } from "../../../ui/ai/assistant/contracts";
import type { ChatMessage } from "../../../ui/ai/records/chat";

/** A conversation as the text of a note. What tools were asked and said is left out. */
export function exportAssistantConversationMarkdown(history: readonly ChatMessage[], scope?: ContextScope): string {
  const source = scope?.type === "file" ? `Source file: ${scope.fileId}` : "No source context";
  const sections = history.flatMap(({ role, content }) => {
    const blocks = Array.isArray(content) ? (content as readonly { type: string; text?: string }[]) : [];
    const text = blocks
      .filter(({ type }) => type === "text")
      .map((block) => block.text ?? "")
      .join("\n\n")
      .trim();
    return text === "" ? [] : [`## ${role === "user" ? "You" : "Assistant"}\n\n${text}`];
  });
  return `${[`# Assistant conversation\n\n_${source}_`, ...sections].join("\n\n")}\n`;
}

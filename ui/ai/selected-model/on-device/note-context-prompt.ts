import { escapeMarkup } from "../../../../shared/escape-markup";

/** The note that the user is looking at, or what stands for it. */
export interface NoteContext {
  readonly missing?: boolean;
  readonly private?: boolean;
  readonly title?: string;
  readonly items?: readonly { readonly title: string; readonly type: string; readonly content: string }[];
}

const BASE_PROMPT =
  "You are the assistant in Quimbel, an application for notes. You run on the user's own device. " +
  "Answer briefly and plainly, in the language of the user, and say so when you don't know something. " +
  "You can't open, search or change notes.";

/** What the on-device assistant is told before a conversation. It never holds the text of a private note. */
export function buildNoteContextPrompt(context: NoteContext | null): string {
  if (!context || context.missing) return BASE_PROMPT;
  const { title = "", items = [] } = context;
  if (context.private) {
    return (
      `${BASE_PROMPT}\n\nThe user opened a private note ("${title}"); its content is not available to you. ` +
      "If they want help with it they must paste the relevant parts into the chat."
    );
  }
  if (items.length === 0) return BASE_PROMPT;
  const notes = items.flatMap((item) => [
    `<note title="${escapeMarkup(item.title)}" type="${escapeMarkup(item.type)}">`,
    item.content,
    "</note>",
  ]);
  const scope = title === "" ? [] : [`<scope>${escapeMarkup(title)}</scope>`];
  return [BASE_PROMPT, "", "<context>", ...scope, ...notes, "</context>"].join("\n");
}

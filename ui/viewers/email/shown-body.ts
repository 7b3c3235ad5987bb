import { isParsedSoon } from "../../../shared/html-embed/parsing-work";
import { wordsOfHtml } from "./email-markdown";
import type { EmailMessage } from "./message";

/** Markup is checked on the window's own thread, and longer texts than any mail has would hold it up. */
const MAX_HTML = 1_000_000;
const MAX_TEXT = 2_000_000;

export interface ShownBody {
  readonly html: string | null;
  readonly text: string | null;
  /** The body is longer than what is shown of it, or has lost its formatting. */
  readonly isReduced: boolean;
}

/** What is shown of a message: its HTML, or its text where there is none or it is far too much to parse. */
export function shownBody({ html, text }: Pick<EmailMessage, "html" | "text">): ShownBody {
  if (html !== null && html.length <= MAX_HTML && isParsedSoon(html)) return { html, text: null, isReduced: false };
  const plain = text ?? wordsOfHtml(html ?? "");
  return { html: null, text: plain.slice(0, MAX_TEXT), isReduced: html !== null || plain.length > MAX_TEXT };
}

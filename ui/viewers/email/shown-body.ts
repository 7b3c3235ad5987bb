import { isParsedSoon } from "../../../shared/html-embed/parsing-work";
import { wordsOfEmail } from "./email-markdown";
import type { EmailMessage } from "./message";
import { withWrittenPictures } from "./note-plan";

/** Markup is checked on the window's own thread, and longer texts than any mail has would hold it up. */
const MAX_HTML = 1_000_000;
const MAX_TEXT = 2_000_000;

/** A message with the part of its body that is shown. */
export interface ShownEmail {
  readonly message: EmailMessage;
  readonly body: ShownBody;
}

export interface ShownBody {
  readonly html: string | null;
  readonly text: string | null;
  /** The body is longer than what is shown of it, or has lost its formatting. */
  readonly isReduced: boolean;
}

export function shownEmail(received: EmailMessage): ShownEmail {
  // A photograph in the markup doesn't make a message too long.
  const message = (received.html?.length ?? 0) > MAX_HTML ? withWrittenPictures(received) : received;
  return { message: { ...message, html: null, text: null }, body: shownBody(message) };
}

/** What is shown of a message: its HTML, or its words where there is none or it is far too much to parse. */
function shownBody({ html, text }: Pick<EmailMessage, "html" | "text">): ShownBody {
  if (html !== null && html.length <= MAX_HTML && isParsedSoon(html)) return { html, text: null, isReduced: false };
  const plain = wordsOfEmail({ html, text });
  return { html: null, text: plain.slice(0, MAX_TEXT), isReduced: html !== null || plain.length > MAX_TEXT };
}

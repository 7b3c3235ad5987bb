import { inlineMentionPattern, inlineTagPattern, tagToken } from "../../note/text/inline-tags";

/** What parts tags, also where the key for a comma writes another sign. */
const SEPARATORS = "[\\s,;:、，；：،؛]";
const BETWEEN = new RegExp(`${SEPARATORS}+`);
const AT_END = new RegExp(`${SEPARATORS}$`);

/** Whether a typed text ends with a finished tag. */
export function endsTag(text: string): boolean {
  return AT_END.test(text);
}

/**
 * The tags of a typed text, each once: `work, #home @ann` gives work, home and @ann. Words that can't be tags
 * are left out.
 */
export function parseTagListText(text: unknown): string[] {
  const words = String(text ?? "").split(BETWEEN);
  return [...new Set(words.flatMap((word) => readTag(word) ?? []))];
}

/** The same for the text of a list after an edit. Tags from other programs that nobody could type stay if untouched. */
export function reparseTagListText(text: string, before: readonly string[]): string[] {
  let rest = ` ${text} `;
  const kept = before.filter((tag) => {
    const written = ` ${formatTagListText([tag])} `;
    if (readTag(tag) === tag || !rest.includes(written)) return false;
    rest = rest.replace(written, " ");
    return true;
  });
  return [...kept, ...parseTagListText(rest)];
}

/** The text that gives the same list again, and shows as pills where Markdown is drawn. */
export function formatTagListText(tags: readonly string[]): string {
  return tags.map(tagToken).join(" ");
}

function readTag(word: string): string | null {
  const isMention = word.startsWith("@");
  const written = tagToken(word);
  const [match] = written.matchAll(isMention ? inlineMentionPattern : inlineTagPattern);
  if (match?.[0] !== written) return null;
  return isMention ? written : (match[1] ?? null);
}

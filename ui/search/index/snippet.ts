import { withoutLineStart } from "../../note/text/line-start";
import { MARKDOWN_LINK } from "../../note/text/plain-links";
import { foldText, unfoldPosition } from "../fold-text";
import { escapePattern } from "../term-place";

const MARGIN = 40;
/** So much before and after is looked at, so that no half of a link or an address is left over. */
const REACH = 1_000;

/**
 * The words around a place in a text, in one line, with `<mark>` tags around what was found in the folded text, and
 * around those of the terms that stand beside it.
 */
export function cutSnippet(text: string, foundAt: number, foundLength: number, terms: readonly string[] = []): string {
  const position = unfoldPosition(text, foundAt);
  return cutSnippetAt(text, position, unfoldPosition(text.slice(position), foundLength), terms);
}

// They stand around what was found while signs around it go.
const OPEN = "\u{f8f0}";
const CLOSE = "\u{f8f1}";

/** The same for a place in the text itself. */
export function cutSnippetAt(text: string, position: number, length: number, terms: readonly string[] = []): string {
  const end = position + length;
  const from = Math.max(text.lastIndexOf("\n", position - REACH) + 1, position - 2 * REACH, 0);
  const lineEnd = text.indexOf("\n", end + REACH);
  const to = Math.min(lineEnd < 0 ? text.length : lineEnd, end + 2 * REACH);
  const found = OPEN + text.slice(position, end) + CLOSE;
  const words = withoutMarkup(text.slice(from, position) + found + text.slice(end, to));
  const [opened, closed] = [words.indexOf(OPEN), words.indexOf(CLOSE)];
  const first = startOfWord(words, opened - MARGIN, opened);
  const last = endOfWord(words, closed + 1 + MARGIN, closed);
  const before = markTerms(words.slice(first, opened), terms);
  const after = markTerms(words.slice(closed + 1, last), terms);
  const line = `${before}<mark>${words.slice(opened + 1, closed)}</mark>${after}`.trim();
  return `${first > 0 || from > 0 ? "…" : ""}${line}${last < words.length || to < text.length ? "…" : ""}`;
}

/** Marks the words that begin with one of several terms. */
function markTerms(text: string, terms: readonly string[]): string {
  const folded = foldText(text);
  if (terms.length < 2 || folded.length !== text.length) return text;
  const beginnings = new RegExp(`(?<![\\p{L}\\p{N}])(?:${terms.map(escapePattern).join("|")})`, "gu");
  let marked = "";
  let at = 0;
  for (const { index, 0: found } of folded.matchAll(beginnings)) {
    const end = index + found.length;
    marked += `${text.slice(at, index)}<mark>${text.slice(index, end)}</mark>`;
    at = end;
  }
  return marked + text.slice(at);
}

/** A line with `<mark>` tags in it as one reads it. */
export function readMarkedLine(line: string): string {
  const words = withoutMarkup(line.replaceAll("<mark>", OPEN).replaceAll("</mark>", CLOSE));
  return words.replaceAll(OPEN, "<mark>").replaceAll(CLOSE, "</mark>").trim();
}

/** The words of a text as one reads them, in one line. Of what nobody reads, only that which was found stays. */
function withoutMarkup(text: string): string {
  return text
    .split("\n")
    .flatMap((line) => (/^\s*\|?[\s|:-]*-[\s|:-]*$/.test(line) ? [] : withoutLineStart(line)))
    .map((line) => (line.startsWith("|") ? line.replace(/(?<!\\)\|/g, " ").replaceAll("\\|", "|") : line))
    .join("\n")
    .replace(/<!--[\s\S]*?-->|<\/?[A-Za-z][^<>\n]*>|^[`~]{3,}.*$/gm, (part) => (isFound(part) ? part : " "))
    .replace(/!?\[\[([^[\]\n]*)\]\]/g, (_, inner: string) => readPart(inner.split(/\\?\|/)))
    .replace(MARKDOWN_LINK, (_, label: string, address: string) => readPart([address, label]))
    .replace(/\[\[|\]\]|`|\*\*|__|~~|==/g, "")
    .replace(/(^|[\s(])([*_])([^*_\n]+)\2(?=[\s).,;:!?]|$)/g, "$1$3")
    .replace(/\s+/g, " ");
}

function isFound(part: string): boolean {
  return part.includes(OPEN) || part.includes(CLOSE);
}

/** Of where a link leads and what stands there, the last is read. */
function readPart(parts: readonly string[]): string {
  return parts.filter(isFound).join(" ") || (parts.at(-1) ?? "");
}

/** The first word that begins between two places. */
function startOfWord(text: string, at: number, end: number): number {
  if (at <= 0) return 0;
  const space = text.indexOf(" ", at - 1);
  return space >= 0 && space < end ? space + 1 : startOfCharacter(text, at);
}

function endOfWord(text: string, at: number, start: number): number {
  if (at >= text.length) return text.length;
  const space = text.lastIndexOf(" ", at);
  return space > start ? space : startOfCharacter(text, at);
}

/** Never cuts a character of two code units apart. */
function startOfCharacter(text: string, at: number): number {
  const unit = text.charCodeAt(at);
  return at > 0 && unit >= 0xdc00 && unit <= 0xdfff ? at - 1 : at;
}

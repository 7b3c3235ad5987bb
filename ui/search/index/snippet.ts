import { withoutLineStart } from "../../note/text/line-start";
import { unfoldPosition } from "../fold-text";

const MARGIN = 40;

/** The words around a place in a text, in one line, with `<mark>` tags around what was found in the folded text. */
export function cutSnippet(text: string, foundAt: number, foundLength: number): string {
  const position = unfoldPosition(text, foundAt);
  return cutSnippetAt(text, position, unfoldPosition(text.slice(position), foundLength));
}

/** The same for a place in the text itself. */
export function cutSnippetAt(text: string, position: number, length: number): string {
  const from = startOfCharacter(text, Math.max(0, position - MARGIN));
  const to = startOfCharacter(text, Math.min(text.length, position + length + MARGIN));
  const before = withoutMarkers(text.slice(from, position), from === 0 || text[from - 1] === "\n");
  const found = text.slice(position, position + length);
  const after = withoutMarkers(text.slice(position + length, to), false);
  const line = `${before}<mark>${found}</mark>${after}`.replace(/\s+/g, " ").trim();
  return `${from > 0 ? "…" : ""}${line}${to < text.length ? "…" : ""}`;
}

/** Signs of lists, headings and links only confuse once the lines stand in a row. */
function withoutMarkers(text: string, startsLine: boolean): string {
  return text
    .split("\n")
    .map((line, index) => (index > 0 || startsLine ? withoutLineStart(line) : line))
    .join("\n")
    .replace(/!?\[\[(?:[^[\]|\n]*\|)?|\]\]/g, "");
}

/** Never cuts a character of two code units apart. */
function startOfCharacter(text: string, at: number): number {
  const unit = text.charCodeAt(at);
  return at > 0 && unit >= 0xdc00 && unit <= 0xdfff ? at - 1 : at;
}

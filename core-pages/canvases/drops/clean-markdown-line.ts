const MAX_LENGTH = 60;
const MINDMAP_MARKER = /(?<![ \t])[ \t]*<!--mm:[A-Za-z0-9]{2,16}(?: bg=#[0-9A-Fa-f]{6})?-->/g;
const COMMENT_ANCHOR = /<!--\^=[A-Za-z0-9_-]{8,}-->/g;
const BLOCK_ID = /(?<!\s)\s+\^[A-Za-z0-9-]+\s*$/;

/** The beginning of a block's text, without the marks that only programs read. Shown when the block is gone. */
export function cleanMarkdownLine(text: string, keepLineBreaks = false): string {
  const words = text
    .replace(MINDMAP_MARKER, "")
    .replace(COMMENT_ANCHOR, "")
    .replace(BLOCK_ID, "")
    .replace(/\r\n?/g, "\n")
    .replace(keepLineBreaks ? /[^\S\n]+/g : /\s+/g, " ")
    .trim();
  // Half an emoji would be a broken sign.
  return words.slice(0, MAX_LENGTH).replace(/[\uD800-\uDBFF]$/, "");
}

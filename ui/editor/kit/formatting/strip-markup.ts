import { findHighlights, withoutHighlights } from "../../../note/text/highlights";
import type { TextRange } from "../contracts/view-modes";
import { readHighlightColorMarker } from "../markdown/highlight-markup";

/** The formats whose signs stand around words. */
export type InlineMarkupKind = "bold" | "italic" | "strikethrough" | "highlight" | "code";

const COLOR_MARKER = /<!--quimbel-highlight:[^<>]*-->/g;

/** Each pair of signs with the text between them, the longest signs first, and the end of such a pair. */
const PAIRS: readonly (readonly [pair: RegExp, end: RegExp])[] = [
  [/\*\*\*(?=\S)(.+?)(?<=\S)\*\*\*/g, /(?<=\S)\*\*\*/g],
  [/\*\*(?=\S)(.+?)(?<=\S)\*\*/g, /(?<=\S)\*\*/g],
  [/~~(?=\S)(.+?)(?<=\S)~~/g, /(?<=\S)~~/g],
  [/\*(?=[^\s*])(.+?)(?<=[^\s*])\*/g, /(?<=[^\s*])\*/g],
  [/(?<!\w)__(?=\S)(.+?)(?<=\S)__(?!\w)/g, /(?<=\S)__(?!\w)/g],
  [/(?<!\w)_(?=[^\s_])(.+?)(?<=[^\s_])_(?!\w)/g, /(?<=[^\s_])_(?!\w)/g],
];
/** The same for one format alone, whose signs may touch those of others. */
const PAIRS_OF: Readonly<Record<Exclude<InlineMarkupKind, "highlight" | "code">, typeof PAIRS>> = {
  bold: [PAIRS[1]!],
  italic: [
    // Of three signs on each side, two are bold.
    [/(?<=(?<!\*)\*\*)\*(?=[^\s*])(.+?)(?<=[^\s*])\*(?=\*\*(?!\*))/g, /(?<=[^\s*])\*{3}(?!\*)/g],
    [/(?<!\*)\*(?=[^\s*])(.+?)(?<=[^\s*])\*(?!\*)/g, /(?<=[^\s*])\*(?!\*)/g],
  ],
  strikethrough: [PAIRS[2]!],
};
/** Nobody writes more signs around each other. */
const MAX_DEPTH = 10;

/** What stands in code, in formulas and in the addresses of links is no markup. */
const VERBATIM =
  /(?<!`)(`+)(?!`)([^`]+)\1|!?\[\[[^[\]]*\]\]|!?\[[^[\]]*\]\([^()]*(?:\([^()]*\)[^()]*)*\)|(?<![\\$\w])(\${1,2})(?=[^\s$])[^$\n]*[^\s$\\]\3(?![$\d])/g;

/** Most headings and lines have none, and a map asks for thousands of them at once. */
const ANY_SIGN = /[*_~=`]/;

/** A text without bold, italic, strikethrough, highlight and code signs. Links stay links. */
export function stripInlineMarkup(text: string): string {
  if (!ANY_SIGN.test(text)) return text;
  return aroundVerbatim(text, true, (words) => {
    let stripped = words;
    for (let depth = 0, before = ""; before !== stripped && depth < MAX_DEPTH; depth += 1) {
      before = stripped;
      stripped = stripLines(stripHighlights(stripped), PAIRS);
    }
    return stripped;
  });
}

/** A text without the signs of one format. All others stay. */
export function stripMarkupOf(text: string, kind: InlineMarkupKind): string {
  return aroundVerbatim(text, kind === "code", (words) => {
    if (kind === "code") return words;
    return kind === "highlight" ? stripHighlights(words) : stripLines(words, PAIRS_OF[kind]);
  });
}

/** Words between the signs of a format. `to` is behind the colour that a highlight may have. */
export interface MarkupRange extends TextRange {
  readonly contentFrom: number;
  readonly contentTo: number;
}

/** The words of a line that have a format. */
export function findMarkup(line: string, kind: InlineMarkupKind): MarkupRange[] {
  if (kind === "code") return findVerbatim(line).filter(({ from }) => line[from] === "`");
  const words = line.replace(VERBATIM, (whole) => "\uE000".repeat(whole.length));
  if (kind === "highlight") {
    return findHighlights(words).map((highlight) => {
      return { ...highlight, to: highlight.to + readHighlightColorMarker(words, highlight.to).markerLength };
    });
  }
  return PAIRS_OF[kind].flatMap(([pair]) =>
    Array.from(words.matchAll(pair), ({ 0: whole, 1: content = "", index }) => {
      const contentFrom = index + whole.indexOf(content, 1);
      const contentTo = contentFrom + content.length;
      // Of three signs on each side, the two at the words are bold.
      const isBoth = kind === "bold" && content.startsWith("*") && words[index + whole.length] === "*";
      const from = isBoth ? index + 1 : index;
      return { from, contentFrom: isBoth ? contentFrom + 1 : contentFrom, contentTo, to: index + whole.length };
    }),
  );
}

function stripHighlights(text: string): string {
  return withoutHighlights(text).replace(COLOR_MARKER, "");
}

/** Code and links, which can have a format only as a whole. */
export function findVerbatim(line: string): MarkupRange[] {
  return Array.from(line.matchAll(VERBATIM), ({ 0: whole, 1: ticks = "", index: from }) => {
    const to = from + whole.length;
    return { from, contentFrom: from + ticks.length, contentTo: to - ticks.length, to };
  });
}

/** Changes what stands around code and links. Code may lose its signs, but nothing of what stands in it. */
function aroundVerbatim(text: string, stripsCode: boolean, change: (words: string) => string): string {
  const kept: string[] = [];
  // Each stands as one character that no note holds while the signs around it go.
  const words = text.replace(VERBATIM, (whole, ticks, code) => {
    kept.push(stripsCode && ticks !== undefined ? code : whole);
    return "\uE000";
  });
  return change(words).replace(/\uE000/g, () => kept.shift() ?? "");
}

function stripLines(text: string, pairs: typeof PAIRS): string {
  return text
    .split("\n")
    .map((line) => stripLine(line, pairs))
    .join("\n");
}

/** Behind the last end of a pair none begins, and each beginning there would be followed to the end of the line. */
function stripLine(line: string, pairs: typeof PAIRS): string {
  return pairs.reduce((text, [pair, end]) => {
    const last = [...text.matchAll(end)].at(-1);
    const until = last ? last.index + last[0].length : 0;
    return until === 0 ? text : text.slice(0, until).replace(pair, "$1") + text.slice(until);
  }, line);
}

import { openFence } from "../../../note/text/fences";
import { parseAtxHeadingLine } from "../../../note/text/headings";
import { readLineStart } from "../../../note/text/line-start";
import { embedOfLine } from "../../../note/text/plain-links";
import { openRawBlock } from "../../../note/text/raw-blocks";
import type { SourceLine } from "../../../note/text/source-lines";
import { endsTable } from "../../../note/text/table-row";
import { DRAWING_FILE_SUFFIX } from "../../../records/drawing/constants";
import { isImageTarget } from "../../kit/preview/asset-links";
import { indentWidth } from "../../kit/structure/list-lines";

// What a line is, told by its text alone.

export interface ListLine {
  /** In columns, as lists are read: a tab reaches to the next level. */
  readonly indent: number;
  readonly marker: string;
  readonly checked: boolean | null;
  readonly text: string;
  /** Where the text begins within the line. */
  readonly textFrom: number;
}

export function readListLine(text: string): ListLine | null {
  const { quote, indent, marker, box, itemTo } = readLineStart(text);
  if (quote !== "" || marker === "") return null;
  // Other programs have further signs for boxes. Here they are part of the text.
  const isBox = box !== null && /[ xX]/.test(box.sign);
  const textFrom = box && !isBox ? box.at : itemTo;
  return {
    indent: indentWidth(indent),
    marker,
    checked: isBox ? box.sign !== " " : null,
    text: text.slice(textFrom),
    textFrom,
  };
}

export function isBlankLine(text: string): boolean {
  return text.trim() === "";
}

export function isQuoteLine(text: string): boolean {
  return /^\s*>/.test(text);
}

/** A line that is indented as code is, and begins no list. */
export function isIndentedLine(text: string): boolean {
  return /^(?: {4}| {0,3}\t)/.test(text) && !isBlankLine(text) && !readListLine(text);
}

/** Text that an indented line below it would go on with. */
export function isParagraphLine(text: string): boolean {
  return (
    !isBlankLine(text) &&
    !parseAtxHeadingLine(text) &&
    !openFence(text) &&
    !/^ {0,3}([-*_])(?:[ \t]*\1){2,}[ \t]*$/.test(text)
  );
}

export interface EmbedLine {
  readonly kind: "excalidraw" | "image" | "widget";
  readonly label: string;
}

/** A line that consists of one embed. */
export function classifyEmbedLine(text: string): EmbedLine | null {
  const target = embedOfLine(text)?.trim() ?? "";
  if (target === "") return null;
  const name = target.split(/[|#]/)[0]!.trim() || target;
  if (name.toLowerCase().endsWith(DRAWING_FILE_SUFFIX)) return { kind: "excalidraw", label: `Excalidraw: ${name}` };
  if (isImageTarget(name)) return { kind: "image", label: `Image: ${name}` };
  return { kind: "widget", label: `Embed: ${name}` };
}

/** The label of a block of code, by its first line. */
export function codeBlockLabel(firstLine: string, incomplete = false): string {
  const info = openFence(firstLine)
    ? firstLine
        .trim()
        .replace(/^[`~]+/, "")
        .trim()
    : "";
  const widget = /^quimbel-([a-z][a-z\d-]*)/i.exec(info)?.[1];
  if (widget) return `Widget: ${widget[0]!.toUpperCase()}${widget.slice(1).replaceAll("-", " ")}`;
  if (info.startsWith("quimbel-")) return "Widget";
  if (incomplete) return "Code (incomplete)";
  return info ? `Code: ${info}` : "Code";
}

/** One past the last line of the table that begins here; null where none does. `end` is exclusive. */
export function tableEnd(lines: readonly SourceLine[], first: number, end: number): number | null {
  const delimiters = lines[first + 1]?.text.trim().replace(/^\||\|$/g, "");
  if (!lines[first]?.text.includes("|") || delimiters === undefined || first + 1 >= end) return null;
  if (!delimiters.split("|").every((cell) => /^\s*:?-+:?\s*$/.test(cell))) return null;
  let next = first + 2;
  while (next < end && lines[next]!.text.includes("|") && !endsTable(lines[next]!.text)) next += 1;
  return next;
}

/** One past the last line of the HTML that begins here; null where none does. */
export function htmlEnd(lines: readonly SourceLine[], first: number): number | null {
  const text = lines[first]!.text;
  if (text.includes("quimbel:columns-") || text.includes("quimbel:column ")) return null;
  const opened = openRawBlock(text);
  const rawTag = /^ {0,3}<(pre|script|style|textarea)\b/i.exec(text)?.[1];
  if (rawTag) {
    const closing = new RegExp(`</${rawTag}\\s*>`, "i");
    let last = first;
    while (last < lines.length - 1 && !closing.test(lines[last]!.text)) last += 1;
    return last + 1;
  }
  if (!opened && !/^ {0,3}<[!?]/.test(text)) return null;
  let next = first + 1;
  if (opened?.kind === "comment" && first < lastCommentEnd(lines)) {
    while (!lines[next]!.text.includes("-->")) next += 1;
    return next + 1;
  }
  while (next < lines.length && !isBlankLine(lines[next]!.text)) {
    next += 1;
    if (/^ {0,3}<\/[a-z][a-z\d-]*\s*>/i.test(lines[next - 1]!.text)) break;
  }
  return next;
}

const lastCommentEnds = new WeakMap<readonly SourceLine[], number>();

/** Looked for once in a text: it may hold any number of comments that nobody has closed. */
function lastCommentEnd(lines: readonly SourceLine[]): number {
  const last = lastCommentEnds.get(lines) ?? lines.findLastIndex(({ text }) => text.includes("-->"));
  lastCommentEnds.set(lines, last);
  return last;
}

import { CANONICAL_FRONTMATTER_KEYS } from "../frontmatter-keys";
import type { FrontmatterMap, FrontmatterValue, NoteFrontmatter, ParsedNoteFile } from "./records";

/**
 * Splits a note's text into its header and its Markdown body. Reads a small part of YAML and never fails:
 * what it doesn't know reads as text.
 */
export function parseFrontmatter(text: string): ParsedNoteFile {
  const layout = locateHeader(text);
  if (!layout) return { data: newMap(), content: text };
  return { data: readHeaderLines(layout.lines).data, content: text.slice(layout.bodyStart) };
}

/** Where the header of a note stands in its text. */
export interface HeaderLayout {
  /** Offset of the first line after the opening `---`. */
  readonly linesStart: number;
  /** Offset of the closing `---`. */
  readonly closingStart: number;
  /** Offset of the body, past the line breaks that follow the header. */
  readonly bodyStart: number;
  /** The lines between, cut at line feeds; all but the last keep a carriage return. */
  readonly lines: readonly string[];
}

export function locateHeader(text: string): HeaderLayout | null {
  if (!text.startsWith("---")) return null;
  const openingEnd = text.startsWith("\r\n", 3) ? 4 : 3;
  if (text[openingEnd] !== "\n") return null;
  const linesStart = openingEnd + 1;
  const lastBreak = text.indexOf("\n---", openingEnd);
  if (lastBreak < 0) return null;
  const closingStart = lastBreak + 1;
  let bodyStart = closingStart + 3;
  while (true) {
    if (text[bodyStart] === "\n") bodyStart += 1;
    else if (text[bodyStart] === "\r" && text[bodyStart + 1] === "\n") bodyStart += 2;
    else break;
  }
  if (closingStart === linesStart) return { linesStart, closingStart, bodyStart, lines: [] };
  const linesEnd = text[lastBreak - 1] === "\r" && lastBreak > linesStart ? lastBreak - 1 : lastBreak;
  return { linesStart, closingStart, bodyStart, lines: text.slice(linesStart, linesEnd).split("\n") };
}

/** One key of a header with the lines it was read from. */
export interface HeaderEntry {
  readonly key: string;
  readonly value: FrontmatterValue;
  readonly indent: number;
  readonly line: number;
  /** The line after the last one that belongs to the value. */
  readonly end: number;
}

export interface HeaderContent {
  readonly data: NoteFrontmatter;
  readonly entries: readonly HeaderEntry[];
  /** Of the entries with the same key, the one whose value counts. */
  readonly holders: ReadonlyMap<string, HeaderEntry>;
}

export function readHeaderLines(lines: readonly string[]): HeaderContent {
  const data = newMap();
  const entries: HeaderEntry[] = [];
  const holders = new Map<string, HeaderEntry>();
  let outerIndent = Number.POSITIVE_INFINITY;
  let line = 0;
  while (line < lines.length) {
    const text = lines[line]!.trim();
    const colon = text.indexOf(":");
    if (colon < 0 || text.startsWith("#")) {
      line += 1;
      continue;
    }
    const key = text.slice(0, colon).trim();
    const indent = indentOf(lines[line]!);
    const written = text.slice(colon + 1).trim();
    const { value: read, end } = readKeyValue(lines, line, written, -1);
    const value = asKeyNeeds(key, read, written);
    const entry = { key, value, indent, line, end };
    entries.push(entry);
    outerIndent = Math.min(outerIndent, indent);
    // Keys of nested maps read as keys of the note. They may add to it, but the `id` of an author or the `title`
    // of a picture never says what the note itself is. A slip of the space bar must not make a private note public.
    const isForeign = indent > outerIndent && !makesPrivate(entry) && CANONICAL_FRONTMATTER_KEYS.includes(key);
    if (!isForeign && indent <= (holders.get(key)?.indent ?? Number.POSITIVE_INFINITY)) {
      data[key] = value;
      holders.set(key, entry);
    }
    line = end;
  }
  return { data, entries, holders };
}

/** Such a line counts wherever it stands in the header. */
export function makesPrivate({ key, value }: HeaderEntry): boolean {
  return key === "private" && value === true;
}

function asKeyNeeds(key: string, read: FrontmatterValue, written: string): FrontmatterValue {
  if (written === "" || read === null) return read;
  // A note may be called 2024, 007, true or [Draft].
  if (key === "title") return typeof read === "string" ? read : written;
  if (key !== "tags" || Array.isArray(read) || /^[[{>|&*!]|(?:^|\s)#\s/.test(written)) return read;
  // Other programs list tags without brackets. Read as no tags, they would be lost with the first that is added.
  const text = typeof read === "string" ? read : written;
  return readInlineList(text.includes(",") ? text : text.replace(/\s+/g, ","));
}

export function isCommentOrBlank(line: string): boolean {
  const text = line.trim();
  return text === "" || text.startsWith("#");
}

export function indentOf(line: string): number {
  let indent = 0;
  while (line[indent] === " " || line[indent] === "\t") indent += 1;
  return indent;
}

type Read<T> = { readonly value: T; readonly end: number };

/** Reads what stands after the colon in `line`. A list below it must be indented deeper than `outerIndent`. */
function readKeyValue(
  lines: readonly string[],
  line: number,
  valueText: string,
  outerIndent: number,
): Read<FrontmatterValue> {
  if (valueText === "|" || valueText === "|-" || valueText === "|+") {
    return readBlockText(lines, line + 1, valueText === "|+");
  }
  const folded = valueText[0] === ">" && /^>[-+]?$/.test(valueText) ? readFoldedText(lines, line) : null;
  if (folded) return folded;
  if (valueText !== "") return { value: readScalar(valueText), end: line + 1 };
  const next = lines[line + 1];
  if (next?.trim().startsWith("- ") && indentOf(next) > outerIndent) {
    return readBlockList(lines, line + 1, indentOf(next));
  }
  return { value: null, end: line + 1 };
}

function readBlockText(lines: readonly string[], start: number, keepLast: boolean): Read<string> {
  let first = start;
  while (first < lines.length && lines[first]!.trim() === "") first += 1;
  const indent = first < lines.length ? indentOf(lines[first]!) : 0;
  if (indent === 0) return { value: "", end: start };
  const content: string[] = [];
  let line = start;
  for (; line < lines.length; line += 1) {
    const text = lines[line]!;
    if (text.trim() === "") content.push("");
    else if (indentOf(text) >= indent) content.push(text.slice(indent));
    else break;
  }
  if (!keepLast) while (content.at(-1) === "") content.pop();
  // In a file with Windows line ends the last line brings a carriage return that isn't part of the text.
  return { value: content.join("\n").replace(/\r$/, ""), end: line };
}

/** The text below `key: >`, as other programs write long ones: its lines are one paragraph. Null without a text. */
function readFoldedText(lines: readonly string[], keyLine: number): Read<string> | null {
  const { value, end } = readBlockText(lines, keyLine + 1, false);
  const first = lines.slice(keyLine + 1, end).find((line) => line.trim() !== "");
  if (first === undefined || indentOf(first) <= indentOf(lines[keyLine]!)) return null;
  const text = value.replaceAll("\r", "");
  return { value: text.replace(/^(\S.*)\n(\n*)(?=\S)/gm, (_, line, breaks) => line + (breaks || " ")), end };
}

function readBlockList(lines: readonly string[], start: number, indent: number): Read<FrontmatterValue[]> {
  const items: FrontmatterValue[] = [];
  let line = start;
  while (line < lines.length) {
    if (isCommentOrBlank(lines[line]!)) {
      line += 1;
      continue;
    }
    const text = lines[line]!.trim();
    if (indentOf(lines[line]!) < indent || !text.startsWith("- ")) break;
    const itemText = text.slice(2).trim();
    const colon = findItemColon(itemText);
    if (colon < 0) {
      items.push(readScalar(itemText));
      line += 1;
      continue;
    }
    const item = readItemMap(lines, line, indent, itemText, colon);
    items.push(item.value);
    line = item.end;
  }
  return { value: items, end: line };
}

function readItemMap(
  lines: readonly string[],
  start: number,
  indent: number,
  itemText: string,
  colon: number,
): Read<FrontmatterMap> {
  const map = newMap();
  const first = readKeyValue(lines, start, itemText.slice(colon + 1).trim(), indent);
  map[itemText.slice(0, colon).trim()] = first.value;
  let line = first.end;
  while (line < lines.length) {
    if (isCommentOrBlank(lines[line]!)) {
      line += 1;
      continue;
    }
    if (indentOf(lines[line]!) < indent + 2) break;
    const text = lines[line]!.trim();
    const split = text.indexOf(":");
    if (split < 0) {
      line += 1;
      continue;
    }
    const entry = readKeyValue(lines, line, text.slice(split + 1).trim(), indent);
    map[text.slice(0, split).trim()] = entry.value;
    line = entry.end;
  }
  return { value: map, end: line };
}

/**
 * The colon that makes a list item a map, or -1. An address, a time of day and text in quotes or brackets
 * have colons too, so it must stand outside quotes and before a blank or the line's end.
 */
export function findItemColon(itemText: string): number {
  const opener = itemText[0];
  if ((opener === "{" && itemText.endsWith("}")) || (opener === "[" && itemText.endsWith("]"))) return -1;
  let from = 0;
  if (opener === '"' || opener === "'") from = Math.max(0, findClosingQuote(itemText, 0));
  const found = /:(?=\s|$)/.exec(itemText.slice(from));
  return found ? from + found.index : -1;
}

function readScalar(text: string): FrontmatterValue {
  if (text === "true") return true;
  if (text === "false") return false;
  if (text === "null" || text === "~") return null;
  const first = text[0];
  const last = text.at(-1);
  if (first === "[" && last === "]") return readInlineList(text.slice(1, -1).trim());
  if ((first === '"' || first === "'") && first === last) return unquote(text);
  // The numbers of the format are those of the language, which alone reads an empty text as one.
  const number = Number(text);
  return Number.isNaN(number) || text === "" ? text : number;
}

function unquote(text: string): string {
  const inner = text.slice(1, -1);
  if (text[0] === "'") return inner;
  try {
    return JSON.parse(text) as string;
  } catch {
    return inner;
  }
}

const AFTER_QUOTED_ITEM = /\s*(?:,|$)/y;

function readInlineList(text: string): string[] {
  const items: string[] = [];
  let at = 0;
  while (true) {
    while (text[at] === " " || text[at] === "\t") at += 1;
    if (at >= text.length) return items;
    if (text[at] === '"' || text[at] === "'") {
      const closing = findClosingQuote(text, at);
      AFTER_QUOTED_ITEM.lastIndex = closing + 1;
      if (closing > 0 && AFTER_QUOTED_ITEM.test(text)) {
        items.push(unquote(text.slice(at, closing + 1)));
        at = AFTER_QUOTED_ITEM.lastIndex;
        continue;
      }
    }
    const comma = text.indexOf(",", at);
    const end = comma < 0 ? text.length : comma;
    const item = text.slice(at, end).trim();
    if (item !== "") items.push(item);
    at = end + 1;
  }
}

/** The quote that closes the one at `start`, or -1. Only a double quote can be escaped. */
function findClosingQuote(text: string, start: number): number {
  const quote = text[start];
  for (let at = start + 1; at < text.length; at += 1) {
    if (quote === '"' && text[at] === "\\") at += 1;
    else if (text[at] === quote) return at;
  }
  return -1;
}

function newMap(): FrontmatterMap {
  return Object.create(null) as FrontmatterMap;
}

import { CANONICAL_FRONTMATTER_KEYS } from "../frontmatter-keys";
import { readForeignHeader } from "./foreign-headers";
import { locateHeader } from "./header-layout";
import {
  findClosingQuote,
  indentOf,
  isCommentOrBlank,
  type KeyLine,
  splitKeyLine,
  splitListItem,
  unquote,
} from "./header-lines";
import type { FrontmatterMap, FrontmatterValue, NoteFrontmatter, ParsedNoteFile } from "./records";

/**
 * Splits a note's text into its header and its Markdown body. Reads a small part of YAML, and the headers that other
 * programs write in TOML or JSON. Never fails: what it doesn't know reads as text.
 */
export function parseFrontmatter(text: string): ParsedNoteFile {
  const layout = locateHeader(text);
  if (layout) return { data: readHeaderLines(layout.lines).data, content: text.slice(layout.bodyStart) };
  const foreign = readForeignHeader(text);
  if (foreign) return { data: foreign.data, content: text.slice(foreign.bodyStart) };
  return { data: newMap(), content: text };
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
    const split = splitKeyLine(lines[line]!);
    if (!split) {
      line += 1;
      continue;
    }
    const { key } = split;
    const indent = indentOf(lines[line]!);
    const written = split.value.replace(ANCHOR, "");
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

/** A name that other lines refer to stands before the value. It isn't part of it. */
export const ANCHOR = /^&[^\s,[\]{}]+(?:\s+|$)/;

/** People write links without quotes. To YAML that is a list in a list, which nobody means by it. */
const LINKS = /^\[\[[^[\]]+\]\](?:,? *\[\[[^[\]]+\]\])*$/;

/** Such a line counts wherever it stands in the header. */
export function makesPrivate({ key, value }: HeaderEntry): boolean {
  return key === "private" && value === true;
}

function asKeyNeeds(key: string, read: FrontmatterValue, written: string): FrontmatterValue {
  if (written === "" || read === null) return read;
  // A note may be called 2024, 007, true or [Draft], and its id may have more digits than a number can hold.
  if (key === "title" || key === "id") return typeof read === "string" ? read : written;
  if (key !== "tags" || Array.isArray(read)) return read;
  if (!LINKS.test(written) && /^[[{>|&*!]|(?:^|\s)#\s/.test(written)) return read;
  // Other programs list tags without brackets. Read as no tags, they would be lost with the first that is added.
  return inlineListItems(written).map((item) => item.value);
}

/**
 * The items of a list that stands on the line of its key, each with the text it was read from. Without brackets, they
 * are words, or whatever stands between commas.
 */
export function inlineListItems(written: string): readonly InlineItem[] {
  if (written.startsWith("[") && written.endsWith("]")) return readInlineItems(written.slice(1, -1).trim());
  const read = readScalar(written);
  const text = typeof read === "string" ? read : written;
  return readInlineItems(text.includes(",") ? text : text.replace(/\s+/g, ","));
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
  const list = valueText[0] === "[" && !valueText.endsWith("]") ? readWrappedList(lines, line, valueText) : null;
  if (list) return list;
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

/** A list in brackets that goes on below, as long ones do. Null when it doesn't end, or holds comments. */
function readWrappedList(lines: readonly string[], line: number, opening: string): Read<string[]> | null {
  const indent = indentOf(lines[line]!);
  const parts = [opening];
  for (let end = line + 1; end < lines.length; end += 1) {
    const text = lines[end]!.trim();
    const isInside = indentOf(lines[end]!) > indent || text === "" || text === "]";
    if (!isInside || /(?:^|\s)#/.test(text)) return null;
    parts.push(text);
    if (text.endsWith("]")) return { value: readInlineList(parts.join(" ").slice(1, -1).trim()), end: end + 1 };
  }
  return null;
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
    const first = splitListItem(itemText);
    if (!first) {
      items.push(readScalar(itemText));
      line += 1;
      continue;
    }
    const item = readItemMap(lines, line, indent, first);
    items.push(item.value);
    line = item.end;
  }
  return { value: items, end: line };
}

function readItemMap(
  lines: readonly string[],
  start: number,
  indent: number,
  { key, value }: KeyLine,
): Read<FrontmatterMap> {
  const map = newMap();
  const first = readKeyValue(lines, start, value, indent);
  map[key] = first.value;
  let line = first.end;
  while (line < lines.length) {
    if (isCommentOrBlank(lines[line]!)) {
      line += 1;
      continue;
    }
    if (indentOf(lines[line]!) < indent + 2) break;
    const split = splitKeyLine(lines[line]!);
    if (!split) {
      line += 1;
      continue;
    }
    const entry = readKeyValue(lines, line, split.value, indent);
    map[split.key] = entry.value;
    line = entry.end;
  }
  return { value: map, end: line };
}

function readScalar(text: string): FrontmatterValue {
  if (text === "true") return true;
  if (text === "false") return false;
  if (text === "null" || text === "~") return null;
  const first = text[0];
  const last = text.at(-1);
  if (first === "[" && LINKS.test(text)) return text;
  if (first === "[" && last === "]") return readInlineList(text.slice(1, -1).trim());
  if ((first === '"' || first === "'") && first === last) return unquote(text);
  // The numbers of the format are those of the language, which alone reads an empty text as one.
  const number = Number(text);
  return Number.isNaN(number) || text === "" ? text : number;
}

const AFTER_QUOTED_ITEM = /\s*(?:,|$)/y;

interface InlineItem {
  readonly value: string;
  readonly written: string;
}

function readInlineList(text: string): string[] {
  return readInlineItems(text).map((item) => item.value);
}

function readInlineItems(text: string): InlineItem[] {
  const items: InlineItem[] = [];
  let at = 0;
  while (true) {
    while (text[at] === " " || text[at] === "\t") at += 1;
    if (at >= text.length) return items;
    if (text[at] === '"' || text[at] === "'") {
      const closing = findClosingQuote(text, at);
      AFTER_QUOTED_ITEM.lastIndex = closing + 1;
      if (closing > 0 && AFTER_QUOTED_ITEM.test(text)) {
        const written = text.slice(at, closing + 1);
        items.push({ value: unquote(written), written });
        at = AFTER_QUOTED_ITEM.lastIndex;
        continue;
      }
    }
    const comma = text.indexOf(",", at);
    const end = comma < 0 ? text.length : comma;
    const item = text.slice(at, end).trim();
    if (item !== "") items.push({ value: item, written: item });
    at = end + 1;
  }
}

function newMap(): FrontmatterMap {
  return Object.create(null) as FrontmatterMap;
}

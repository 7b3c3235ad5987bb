import { keepsDigits } from "../../../shared/json/values";
import {
  endOfPlain,
  findClosingQuote,
  indentOf,
  isComment,
  isCommentOrBlank,
  isItem,
  isRestEmpty,
  skipBlanks,
  splitKeyLine,
  splitMapLine,
} from "./header-lines";
import { blockPieces, joinPieces, plainPieces, quotedPieces, type TextPiece } from "./header-texts";
import { saysPrivate } from "./own-keys";
import type { FrontmatterMap, FrontmatterValue } from "./records";
import type { SourceLine } from "./source-lines";

/** A stretch of a header's text. */
export interface Stretch {
  readonly from: number;
  readonly to: number;
}

/** A value as it is written in a header, without the comments behind it. */
export type Written = WrittenText | WrittenList | WrittenMap;

export interface WrittenText extends Stretch {
  /** An absent value is an empty stretch, where one could be written. */
  readonly form: "absent" | "plain" | "quoted" | "literal" | "folded";
  readonly value: null | boolean | number | string;
  /** Of a text that isn't written as it reads. */
  readonly pieces?: readonly TextPiece[];
}

export interface WrittenList extends Stretch {
  /** In brackets, as words without any, or with a line for each item. */
  readonly form: "brackets" | "words" | "lines";
  readonly value: FrontmatterValue[];
  readonly items: readonly WrittenItem[];
  /** Where a value could stand behind the key, also when the list has lines of its own. */
  readonly place: number;
}

export interface WrittenMap extends Stretch {
  readonly form: "map";
  readonly value: FrontmatterMap;
  readonly fields: readonly WrittenField[];
}

/** An item of a list, with the lines that it has for itself. */
export interface WrittenItem {
  readonly written: Written;
  readonly lines: Stretch;
}

export interface WrittenField extends WrittenItem {
  readonly key: string;
  /** How far the key is set in. */
  readonly column: number;
}

/** A letter, or a text in quotes, between two brackets. */
export interface FlowSign extends Stretch {
  /** How many brackets are open behind it. */
  readonly depth: number;
  readonly isColon: boolean;
}

interface ReadValue {
  readonly written: Written;
  /** The line after the last one that belongs to the value. */
  readonly end: number;
}

/** Nobody writes so many maps into each other. Deeper ones read as one. */
const MAX_DEPTH = 50;
/** For each bracket that isn't closed, a list is read to its end. In one that has so many, the others are letters. */
const MAX_UNCLOSED = 10;

/** A name that other lines refer to stands before the value. It isn't part of it. */
const ANCHOR = /&[^\s,[\]{}]+(?=\s|$)/y;
const BLOCK = /([|>])([-+]?)([1-9]?)([-+]?)(?=\s*$|\s+#)/y;
/** People write links without quotes. To YAML that is a list in a list, which nobody means by it. */
const LINKS = /^\[\[[^[\]]+\]\](?:,? *\[\[[^[\]]+\]\])*$/;

/** Reads the values in the lines of a header. What it doesn't know reads as text. */
export class HeaderReader {
  /** The line in which a comment was looked for last, and its last separator: lines may be very long. */
  private innerLine = { start: 0, end: 0, separator: 0 };

  constructor(
    private readonly source: string,
    private readonly lines: readonly SourceLine[],
  ) {}

  /** Reads what stands in `line` from `column` on, for a key or a dash that is set in by `outer`. */
  readValue(line: number, column: number, outer: number): ReadValue {
    const { text, start } = this.lines[line]!;
    let at = skipBlanks(text, column);
    ANCHOR.lastIndex = at;
    const anchor = text[at] === "&" ? ANCHOR.exec(text) : null;
    if (anchor) at = skipBlanks(text, at + anchor[0].length);
    if (at >= text.length || isComment(text, at)) {
      const place = start + (anchor ? anchor.index + anchor[0].length : column);
      return this.readBelow(line, outer, place) ?? this.absent(line, place);
    }
    const opener = text[at]!;
    const special =
      opener === '"' || opener === "'"
        ? this.readQuoted(line, at, outer)
        : opener === "[" || opener === "{"
          ? this.readBrackets(line, at, outer)
          : opener === "|" || opener === ">"
            ? this.readBlock(line, at, outer)
            : null;
    return special ?? this.readPlain(line, at, outer);
  }

  /** Reads what stands below a key without a value as a map, with the maps in it. Null when it is none. */
  readMapBelow(line: number, outer: number, depth = 1): ReadValue | null {
    if (depth > MAX_DEPTH) return null;
    const start = this.firstBelow(line, outer);
    const { text } = this.lines[start]!;
    return start > line && !isItem(text) && isOwnLine(text) ? this.readFields(start, outer, depth) : null;
  }

  private readFields(start: number, outer: number, depth: number): ReadValue | null {
    const fields: WrittenField[] = [];
    const value = newMap();
    let end = start;
    for (let line = start; line < this.lines.length; ) {
      const { text } = this.lines[line]!;
      const column = indentOf(text);
      if (!isCommentOrBlank(text) && column <= outer) break;
      const split = isCommentOrBlank(text) ? null : splitKeyLine(text);
      if (!split) {
        line += 1;
        continue;
      }
      const read = this.readValue(line, split.valueFrom, column);
      const field = (read.written.form === "absent" && this.readMapBelow(line, column, depth + 1)) || read;
      fields.push({ key: split.key, column, written: field.written, lines: this.stretchOf(line, field.end) });
      value[split.key] = field.written.value;
      end = field.end;
      line = end;
    }
    const [first] = fields;
    if (!first) return null;
    const from = first.lines.from + first.column;
    return { written: { form: "map", value, fields, from, to: this.lines[end - 1]!.contentEnd }, end };
  }

  /** Reads a text as a list: between its brackets, also where they look like a link, or else as words. */
  asList({ from, to }: Stretch): WrittenList {
    if (this.source[from] === "[" && this.closingBracket(from, to) === to - 1) return this.bracketList({ from, to });
    const isQuoted = this.source[from] === '"' || this.source[from] === "'";
    const inner = isQuoted && findClosingQuote(this.source, from, to) === to - 1 ? 1 : 0;
    const words = { from: from + inner, to: to - inner };
    const hasCommas = this.source.slice(words.from, words.to).includes(",");
    return this.listOf(
      "words",
      { from, to },
      this.readItems(words, (character) => character === "," || (!hasCommas && isSpace(character))),
    );
  }

  /** A list whose numbers and truth values are the words that stand there. */
  withTexts(list: WrittenList): WrittenList {
    const items = list.items.map((item) => {
      const { value, from, to } = item.written;
      return typeof value === "number" || typeof value === "boolean"
        ? { ...item, written: this.plainText(from, to) }
        : item;
    });
    return this.listOf(list.form, list, items, list.place);
  }

  private bracketList({ from, to }: Stretch): WrittenList {
    const inner = { from: from + 1, to: to - 1 };
    return this.listOf(
      "brackets",
      { from, to },
      this.readItems(inner, (character) => character === ","),
    );
  }

  private absent(line: number, at: number): ReadValue {
    return { written: { form: "absent", value: null, from: at, to: at }, end: line + 1 };
  }

  /** A list below its key, or a value that begins there. */
  private readBelow(line: number, outer: number, place: number): ReadValue | null {
    let below = line + 1;
    while (below < this.lines.length && isCommentOrBlank(this.lines[below]!.text)) below += 1;
    const text = this.lines[below]?.text;
    if (text === undefined) return null;
    const indent = indentOf(text);
    // The items below a key may stand as far out as it does. Below a dash, that is the next item.
    const least = isItem(this.lines[line]!.text, outer) ? outer + 1 : outer;
    if (isItem(text, indent)) return indent >= least ? this.readList(below, indent, place) : null;
    return indent > outer && !isOwnLine(text) ? this.readValue(below, indent, outer) : null;
  }

  private readPlain(line: number, at: number, outer: number): ReadValue {
    const { text, start, contentEnd } = this.lines[line]!;
    const end = endOfPlain(text, at);
    // Nothing goes on behind a comment.
    const last = text.includes("#", end) ? line : this.lastLineOfText(line, outer);
    const from = start + at;
    if (last === line) {
      const to = start + end;
      return { written: { form: "plain", value: readScalar(text.slice(at, end)), from, to }, end: line + 1 };
    }
    const { text: lastText, start: lastStart } = this.lines[last]!;
    const to = Math.max(contentEnd, lastStart + endOfPlain(lastText, indentOf(lastText)));
    return { written: this.plainText(from, to), end: last + 1 };
  }

  /** Deeper lines go on with a text. When one of them has a key, none does: such a header is damaged. */
  private lastLineOfText(line: number, outer: number): number {
    let last = line;
    for (let next = line + 1; next < this.lines.length; next += 1) {
      const { text } = this.lines[next]!;
      const indent = indentOf(text);
      if (indent === text.length) continue;
      if (indent <= outer || text[indent] === "#") break;
      if (isOwnLine(text)) return line;
      last = next;
      if (text.includes("#", endOfPlain(text, indent))) break;
    }
    return last;
  }

  private readQuoted(line: number, at: number, outer: number): ReadValue | null {
    const from = this.lines[line]!.start + at;
    const closing = this.closingIn(line, outer, (limit) => findClosingQuote(this.source, from, limit));
    if (!closing) return null;
    const pieces = quotedPieces(this.source, from + 1, closing.at);
    const isVerbatim = pieces.length === 1 && pieces[0]!.text.length === closing.at - from - 1;
    const written = { form: "quoted", value: joinPieces(pieces), from, to: closing.at + 1 } as const;
    return { written: isVerbatim ? written : { ...written, pieces }, end: closing.line + 1 };
  }

  private readBrackets(line: number, at: number, outer: number): ReadValue | null {
    const from = this.lines[line]!.start + at;
    const closing = this.closingIn(line, outer, (limit) => this.closingBracket(from, limit));
    if (!closing) return null;
    return { written: this.flowValue({ from, to: closing.at + 1 }), end: closing.line + 1 };
  }

  /** A value in brackets, or one that stands within them. */
  flowValue({ from, to }: Stretch): Written {
    const { source } = this;
    const text = source.slice(from, to);
    if (text[0] === "[" && !LINKS.test(text)) return this.bracketList({ from, to });
    if ((text[0] === '"' || text[0] === "'") && findClosingQuote(source, from, to) === to - 1) {
      return this.quotedText(from, to);
    }
    if (text[0] === "{" || text[0] === "[" || text.includes("\n")) return this.plainText(from, to);
    return { form: "plain", value: readScalar(text), from, to };
  }

  private quotedText(from: number, to: number): WrittenText {
    const pieces = quotedPieces(this.source, from + 1, to - 1);
    return { form: "quoted", value: joinPieces(pieces), pieces, from, to };
  }

  /** A text without quotes, whatever it looks like. */
  plainText(from: number, to: number): WrittenText {
    const text = this.source.slice(from, to);
    if (!text.includes("\n")) return { form: "plain", value: text, from, to };
    const pieces = plainPieces(this.source, from, to);
    return { form: "plain", value: joinPieces(pieces), pieces, from, to };
  }

  /** Finds what closes a value: in its own line, or else below. Null when something stands behind it. */
  private closingIn(
    line: number,
    outer: number,
    find: (limit: number) => number,
  ): { readonly at: number; readonly line: number } | null {
    const own = find(this.lines[line]!.contentEnd);
    let last = line;
    if (own < 0) {
      while (last + 1 < this.lines.length) {
        const { text } = this.lines[last + 1]!;
        if (indentOf(text) <= outer && text.trim() !== "" && !/^\s*[\]}]/.test(text)) break;
        last += 1;
      }
    }
    const at = own < 0 ? find(this.lines[last]!.contentEnd) : own;
    if (at < 0) return null;
    while (last > line && this.lines[last]!.start > at) last -= 1;
    const { text, start } = this.lines[last]!;
    return isRestEmpty(text, at + 1 - start) ? { at, line: last } : null;
  }

  private readBlock(line: number, at: number, outer: number): ReadValue | null {
    const { text, start } = this.lines[line]!;
    BLOCK.lastIndex = at;
    const match = BLOCK.exec(text);
    if (!match) return null;
    const [header, sign, before, digit, after] = match;
    const isFolded = sign === ">";
    let first = line + 1;
    while (first < this.lines.length && this.lines[first]!.text.trim() === "") first += 1;
    const found = first < this.lines.length ? indentOf(this.lines[first]!.text) : 0;
    const indent = digit ? Math.max(outer, 0) + Number(digit) : found;
    const from = start + at;
    if (found <= outer || found < indent) {
      // Without a text below it, the sign may be one.
      const written = { form: "literal", value: "", pieces: [], from, to: from + header.length } as const;
      return isFolded ? null : { written, end: line + 1 };
    }
    let end = line + 1;
    let last = end;
    for (; end < this.lines.length; end += 1) {
      const { text: content } = this.lines[end]!;
      if (content.trim() === "") continue;
      if (indentOf(content) < indent) break;
      last = end;
    }
    const keepsLast = !isFolded && (before || after) === "+";
    if (!keepsLast) end = last + 1;
    const pieces = blockPieces(this.lines.slice(line + 1, end), indent, isFolded);
    const form = isFolded ? "folded" : "literal";
    return { written: { form, value: joinPieces(pieces), pieces, from, to: this.lines[end - 1]!.contentEnd }, end };
  }

  private readList(start: number, indent: number, place: number): ReadValue {
    const items: WrittenItem[] = [];
    let end = start;
    for (let line = start; line < this.lines.length; ) {
      const { text } = this.lines[line]!;
      const column = indentOf(text);
      if (isCommentOrBlank(text)) {
        line += 1;
        continue;
      }
      if (column < indent || !isItem(text, column)) break;
      const item = this.readItem(line, column);
      // A dash with nothing behind it is left by whoever began another item. It stays in the file, and is no value.
      if (item.written.form !== "absent") items.push({ written: item.written, lines: this.stretchOf(line, item.end) });
      end = item.end;
      line = end;
    }
    return { written: this.listOf("lines", this.stretchOf(start, end), items, place), end };
  }

  private readItem(line: number, dash: number): ReadValue {
    const { text } = this.lines[line]!;
    const column = skipBlanks(text, dash + 1);
    const isEmpty = column >= text.length || isComment(text, column);
    const first = isEmpty ? this.firstBelow(line, dash) : line;
    const { text: firstText } = this.lines[first]!;
    const keyColumn = first === line ? column : indentOf(firstText);
    return splitMapLine(firstText, keyColumn) && (!isEmpty || first > line)
      ? this.readMap(first, keyColumn, dash)
      : this.readValue(line, dash + 1, dash);
  }

  /** The first line with something below a dash that stands alone, if it is deeper; else the dash's own. */
  private firstBelow(line: number, dash: number): number {
    let below = line + 1;
    while (below < this.lines.length && isCommentOrBlank(this.lines[below]!.text)) below += 1;
    return below < this.lines.length && indentOf(this.lines[below]!.text) > dash ? below : line;
  }

  private readMap(start: number, keyColumn: number, dash: number): ReadValue {
    const fields: WrittenField[] = [];
    const value = newMap();
    let end = start;
    for (let line = start; line < this.lines.length; ) {
      const { text, start: lineStart } = this.lines[line]!;
      const column = line === start ? keyColumn : indentOf(text);
      if (isCommentOrBlank(text) && line > start) {
        line += 1;
        continue;
      }
      if (column <= dash || (line > start && isItem(text, column))) break;
      const split = line === start ? splitMapLine(text, keyColumn) : splitKeyLine(text);
      if (!split) {
        line += 1;
        continue;
      }
      const field = this.readValue(line, split.valueFrom, column);
      const lines = {
        from: line === start ? lineStart + keyColumn : lineStart,
        to: this.stretchOf(line, field.end).to,
      };
      fields.push({ key: split.key, column, written: field.written, lines });
      value[split.key] = field.written.value;
      end = field.end;
      line = end;
    }
    const from = this.lines[start]!.start + keyColumn;
    return { written: { form: "map", value, fields, from, to: this.lines[end - 1]!.contentEnd }, end };
  }

  private stretchOf(line: number, end: number): Stretch {
    return { from: this.lines[line]!.start, to: this.lines[end - 1]!.end };
  }

  private listOf(
    form: WrittenList["form"],
    { from, to }: Stretch,
    items: readonly WrittenItem[],
    place = from,
  ): WrittenList {
    return { form, value: items.map(({ written }) => written.value), items, from, to, place };
  }

  /** The items in a stretch between separators. All are texts. */
  private readItems({ from, to }: Stretch, separates: (character: string) => boolean): readonly WrittenItem[] {
    const { source } = this;
    const items: WrittenItem[] = [];
    let unclosed = 0;
    const add = (written: Written) => items.push({ written, lines: written });
    for (let at = from; at < to; at += 1) {
      const character = source[at]!;
      if (isSpace(character) || separates(character)) continue;
      if (this.isInnerComment(at, to)) {
        at = source.indexOf("\n", at);
        continue;
      }
      const closing = this.closingQuote(at, to, separates);
      if (closing >= 0) {
        add(this.quotedText(at, closing + 1));
        at = closing;
        continue;
      }
      let end = at;
      let bracket = 0;
      while (end < to && !separates(source[end]!) && !this.isInnerComment(end, to)) {
        // After one that isn't closed, the others are letters, too.
        if (bracket >= 0 && unclosed < MAX_UNCLOSED && OPENING.includes(source[end]!)) {
          bracket = this.closingBracket(end, to);
          if (bracket < 0) unclosed += 1;
        }
        end = Math.max(end, bracket) + 1;
      }
      const next = end;
      while (isSpace(source[end - 1]!)) end -= 1;
      add(this.plainText(at, end));
      at = next - 1;
    }
    return items;
  }

  /** Where the quotes of an item close that begins at `at`. A quote amid words is one of their letters. */
  private closingQuote(at: number, limit: number, separates: (character: string) => boolean): number {
    if (this.source[at] !== '"' && this.source[at] !== "'") return -1;
    const closing = findClosingQuote(this.source, at, limit);
    if (closing < 0) return -1;
    let next = closing + 1;
    while (next < limit && isSpace(this.source[next]!)) next += 1;
    const isEnd = next >= limit || separates(this.source[next]!) || separates(this.source[closing + 1]!);
    return isEnd || this.isInnerComment(next, limit) ? closing : -1;
  }

  /** The bracket that closes the one at `from`, or -1. `visit` is told of all that stands between them but comments. */
  closingBracket(from: number, limit: number, visit?: (sign: FlowSign) => void): number {
    const { source } = this;
    const separates = (character: string) => ",:]}".includes(character);
    let depth = 0;
    // Quotes amid words are letters. A colon ends a word before a blank, or behind a key in quotes.
    let isStart = true;
    let wasQuoted = false;
    for (let at = from; at < limit; at += 1) {
      const character = source[at]!;
      if (isSpace(character)) continue;
      if (this.isInnerComment(at, limit)) {
        at = source.indexOf("\n", at);
        continue;
      }
      const start = at;
      const closing: number = isStart ? this.closingQuote(at, limit, separates) : -1;
      if (closing >= 0) at = closing;
      else if (OPENING.includes(character)) depth += 1;
      else if (character === "]" || character === "}") depth -= 1;
      const next = source[at + 1]!;
      const isColon = character === ":" && (wasQuoted || isSpace(next) || ",]}".includes(next));
      visit?.({ from: start, to: at + 1, depth, isColon });
      if (depth === 0) return at;
      isStart = closing < 0 && (isColon || "[{,".includes(character));
      wasQuoted = closing >= 0;
    }
    return -1;
  }

  /** Whether a comment stands among the items of a list over several lines. `#home,` is an item. */
  private isInnerComment(at: number, limit: number): boolean {
    const { source } = this;
    if (source[at] !== "#" || !isSpace(source[at - 1]!)) return false;
    if (at < this.innerLine.start || at >= this.innerLine.end) {
      const end = source.indexOf("\n", at);
      let separator = end;
      while (separator > at && !",]}".includes(source[separator]!)) separator -= 1;
      this.innerLine = { start: at, end: end < 0 ? source.length : end, separator };
    }
    const { end, separator } = this.innerLine;
    return end < limit && (isSpace(source[at + 1]!) || separator <= at);
  }
}

const OPENING = "[{";

function isSpace(character: string): boolean {
  return character === " " || character === "\t" || character === "\n" || character === "\r";
}

/** Whether a line stands for itself, and doesn't go on with the value above. */
function isOwnLine(line: string): boolean {
  return isItem(line) || /^\s*\?\s/.test(line) || splitMapLine(line) !== null || saysPrivate(line);
}

/** The value of a text that stands without quotes. */
export function readScalar(text: string): null | boolean | number | string {
  if (text === "true") return true;
  if (text === "false") return false;
  if (text === "null" || text === "~") return null;
  // The numbers of the format are those of the language, which alone reads an empty text as one.
  const number = Number(text);
  // An article's long number would be another one.
  return Number.isNaN(number) || text === "" || !keepsDigits(text) ? text : number;
}

export function newMap(): FrontmatterMap {
  return Object.create(null) as FrontmatterMap;
}

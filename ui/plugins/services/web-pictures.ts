import { classifyMediaUrl, PICTURE_NAME } from "../../note/links/media-url";
import type { NoteFrontmatter } from "../../note/text/records";

/** Words of a note: its text, values of its header, or both. */
export interface NoteWords {
  readonly body?: string;
  readonly header?: NoteFrontmatter;
}

/**
 * The addresses of the web that load by themselves wherever the words are shown. Rather one too many: whatever one of
 * the views takes for a picture, and all that looks like the address of one. No text takes long, however hostile.
 */
export function* webPicturesIn({ body = "", header = {} }: NoteWords): Iterable<string> {
  for (const value of Object.values(header)) {
    const texts = textsIn(value);
    for (const text of texts) {
      const media = classifyMediaUrl(text);
      if (media?.type === "external-image") yield media.url;
    }
    // The values of a list are shown as one text.
    yield* picturesOf(texts.join(", "));
  }
  yield* picturesOf(body);
}

/**
 * Those that weren't in the words before, nor are expected anyway. Whoever wrote them could have put anything into them
 * that it has read. Each of the others is a step without an address, since there may be thousands.
 */
export function* newWebPicturesIn(
  words: NoteWords,
  before: NoteWords,
  isExpected: (address: string) => boolean = () => false,
): Generator<string | null, void, void> {
  let old: Set<string> | null = null;
  for (const address of webPicturesIn(words)) {
    const isKnown = isExpected(address);
    if (!isKnown && !old) {
      old = new Set();
      for (const each of webPicturesIn(before)) {
        old.add(each);
        yield null;
      }
    }
    yield isKnown || old?.has(address) ? null : address;
  }
}

function textsIn(value: unknown): readonly string[] {
  if (typeof value === "string") return [value];
  return typeof value === "object" && value !== null ? Object.values(value).flatMap(textsIn) : [];
}

function* picturesOf(text: string): Iterable<string> {
  const filled = filledIn(text);
  const shown = new Set([text, ...LEFT_OUT.flatMap((marks) => [text, filled].map((each) => without(marks, each)))]);
  for (const each of shown) {
    yield* markedPictures(each);
    yield* barePictures(each);
  }
}

/**
 * Marks by which mind maps and links find a place. Previews leave out the first, mind maps both. What only looks like one
 * stays in an address, and would hide words there if it were left out here.
 */
const MIND_MAP_MARK = "mm:[a-z\\d]{2,16}(?: bg=#[\\da-f]{6})?";
const LEFT_OUT = [MIND_MAP_MARK, `(?:${MIND_MAP_MARK}|\\^=[\\w-]{8,})`].map(
  (marks) => new RegExp(`(?<!\\s)\\s*<!--${marks}-->`, "gi"),
);

function without(marks: RegExp, text: string): string {
  return text.includes("<!--") ? text.replace(marks, "") : text;
}

/** What a note says that is made from the text: what a placeholder holds stands in its place. */
function filledIn(text: string): string {
  if (!text.includes("{{")) return text;
  return text.replace(/\{\{[^{}:]*:([^{}]*)\}\}/g, "$1").replaceAll("{{cursor}}", "");
}

/** Some views also understand an address with escapes. */
const SCHEME = /(?:h|%[46]8)(?:t|%[57]4){2}(?:p|%[57]0)(?:s|%[57]3)?(?:\\?:|%3a)/.source;
const SCHEMES = new RegExp(SCHEME, "gi");
const ADDRESS_START = new RegExp(String.raw`(<\s*)?${SCHEME}`, "iy");
const EMBEDS = new RegExp(String.raw`!\[\[\s*(${SCHEME}[^\r\n|\]]*)`, "gi");

/** Those of pictures as Markdown has them. */
function* markedPictures(text: string): Iterable<string> {
  const first = text.indexOf("![");
  if (first < 0) return;
  for (const [, address = ""] of text.matchAll(EMBEDS)) yield address;
  let hasNames = false;
  for (const close of pictureBrackets(text, first)) {
    const address = text[close + 1] === "(" ? addressAt(text, close + 2, true) : "";
    if (address) yield address;
    hasNames ||= text[close + 1] !== "(";
  }
  if (!hasNames) return;
  for (let at = text.indexOf("]:"); at >= 0; at = text.indexOf("]:", at + 2)) {
    const address = addressAt(text, at + 2, false);
    if (address) yield address;
  }
}

/** As deep as parentheses may be nested in an address. Without a limit, open ones cost quadratic time. */
const MAX_NESTING = 32;

/** The address behind blanks, or nothing. A parenthesis that wasn't opened within it may close it. */
function addressAt(text: string, from: number, isClosed: boolean): string {
  let start = from;
  while (isBlank(text.charCodeAt(start))) start += 1;
  ADDRESS_START.lastIndex = start;
  const found = ADDRESS_START.exec(text);
  if (!found) return "";
  const [, quote = ""] = found;
  start += quote.length;
  let end = start;
  if (quote) {
    while (end < text.length && !"<>\n".includes(text[end]!)) end += 1;
    // Not every view ends it there. With the sign it is no address that anybody knows.
    return text.slice(start, text[end] === ">" ? end : end + 1);
  }
  for (let nesting = 0; end < text.length && nesting <= MAX_NESTING; end += 1) {
    const code = text.charCodeAt(end);
    if (isBlank(code)) break;
    if (code === BACKSLASH) end += 1;
    else if (isClosed && code === PARENTHESIS) nesting += 1;
    else if (isClosed && code === PARENTHESIS + 1) {
      if (nesting === 0) break;
      nesting -= 1;
    }
  }
  return text.slice(start, end);
}

const BACKSLASH = 92;
const PARENTHESIS = 40;
const OPEN = 91;
const CLOSE = 93;
const MARK = 33;
const RARE_BLANKS = new Set(
  Array.from("\u00a0\u1680\u2028\u2029\u202f\u205f\u3000\ufeff", (sign) => sign.charCodeAt(0)),
);

/** As "\s" has them. */
function isBlank(code: number): boolean {
  if (code < 0xa0) return code === 32 || (code >= 9 && code <= 13);
  return (code >= 0x2000 && code <= 0x200a) || RARE_BLANKS.has(code);
}

/**
 * The brackets that may close the words of a picture, after which its address follows. Not every view knows escapes,
 * and brackets within brackets.
 */
function* pictureBrackets(text: string, first: number): Iterable<number> {
  // Where those stand that are still open. A list that grows takes far longer in a text of nothing else.
  const opened = new Uint32Array(text.length - first);
  let depth = 0;
  let isOpen = false;
  let isEscaped = false;
  for (let at = first; at < text.length; at += 1) {
    const code = text.charCodeAt(at);
    if (code === OPEN) {
      isOpen ||= text.charCodeAt(at - 1) === MARK;
      if (!isEscaped) opened[depth++] = at;
    } else if (code === CLOSE) {
      const opening = isEscaped || depth === 0 ? undefined : opened[--depth];
      const isPicture = opening !== undefined && text.charCodeAt(opening - 1) === MARK && !isEmbed(text, opening, at);
      if (isPicture || (isOpen && text.charCodeAt(at + 1) !== CLOSE)) yield at;
      isOpen = false;
    }
    isEscaped = code === BACKSLASH && !isEscaped;
  }
}

function isEmbed(text: string, opening: number, close: number): boolean {
  if (text[opening + 1] !== "[" || text[close - 1] !== "]") return false;
  const name = text.slice(opening + 2, close - 1);
  return !/[[\]\r\n]/.test(name) && name.trim() !== "";
}

/** Lists, cards and previews show an address as a picture where it has the name of one. */
function* barePictures(text: string): Iterable<string> {
  if (text.search(SCHEMES) < 0) return;
  const names = new RegExp(PICTURE_NAME, "gi");
  for (let name = names.exec(text); name; name = names.exec(text)) {
    let start = name.index;
    while (start > 0 && !isBlank(text.charCodeAt(start - 1))) start -= 1;
    let end = name.index;
    while (end < text.length && !isBlank(text.charCodeAt(end))) end += 1;
    names.lastIndex = end;
    yield* addressesIn(text.slice(start, end));
  }
}

function* addressesIn(word: string): Iterable<string> {
  const starts = Array.from(word.matchAll(SCHEMES), ({ index }) => index);
  for (const [at, from] of starts.entries()) {
    const rest = word.slice(from, starts[at + 1]);
    yield withoutClosing(word[from - 1] === "(" ? addressAt(rest, 0, true) : rest);
  }
}

/** What may stand right after an address isn't part of it. */
function withoutClosing(address: string): string {
  let end = address.length;
  while (end > 0 && ")]>.,;:|*_~\"'`".includes(address[end - 1]!)) end -= 1;
  return address.slice(0, end);
}

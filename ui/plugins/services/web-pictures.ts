import { classifyMediaUrl, PICTURE_NAME } from "../../note/links/media-url";
import type { NoteFrontmatter } from "../../note/text/records";

/** Words of a note: its text, values of its header, or both. */
export interface NoteWords {
  readonly body?: string;
  readonly header?: NoteFrontmatter;
}

/**
 * The addresses of the web that load by themselves wherever the words are shown. Rather one too many: whatever one of
 * the views takes for a picture, and all that looks like the address of one.
 */
export function* webPicturesIn({ body = "", header = {} }: NoteWords): Iterable<string> {
  for (const value of textsIn(header)) {
    const media = classifyMediaUrl(value);
    if (media?.type === "external-image") yield media.url;
    yield* picturesOf(value);
  }
  yield* picturesOf(body);
}

function textsIn(value: unknown): readonly string[] {
  if (typeof value === "string") return [value];
  return typeof value === "object" && value !== null ? Object.values(value).flatMap(textsIn) : [];
}

function* picturesOf(text: string): Iterable<string> {
  // A note that is made from a template has what a placeholder says in its place.
  const filled = text.replace(/\{\{(?:[^{}:]*:)?([^{}]*)\}\}/g, "$1");
  for (const shown of filled === text ? [text] : [text, filled]) {
    yield* markedPictures(shown);
    yield* barePictures(shown);
  }
}

/** Some views also understand an address with escapes. */
const SCHEME = /(?:h|%[46]8)(?:t|%[57]4){2}(?:p|%[57]0)(?:s|%[57]3)?(?:\\?:|%3a)/.source;
const ADDRESS_HERE = new RegExp(String.raw`^(?:<\s*(${SCHEME}[^>]*)|(${SCHEME}\S*))`, "i");
/** In characters. Without a limit, a hostile text would take quadratic time. */
const LONGEST = 2000;
const EMBEDS = new RegExp(String.raw`!\[\[\s*(${SCHEME}[^\r\n|\]]*)`, "gi");
const DEFINITIONS = new RegExp(String.raw`\]:\s*(?:<\s*)?(${SCHEME}\S*)`, "gi");

/** Those of pictures as Markdown has them. */
function* markedPictures(text: string): Iterable<string> {
  if (!text.includes("![")) return;
  for (const [, address = ""] of text.matchAll(EMBEDS)) yield address;
  let hasNames = false;
  for (const close of pictureBrackets(text)) {
    if (text[close + 1] !== "(") {
      hasNames = true;
      continue;
    }
    let start = close + 2;
    while (/\s/.test(text[start] ?? "")) start += 1;
    const [, quoted, bare = ""] = ADDRESS_HERE.exec(text.slice(start, start + LONGEST)) ?? [];
    const address = quoted ?? withinParentheses(bare);
    if (address) yield address;
  }
  if (hasNames) for (const [, address = ""] of text.matchAll(DEFINITIONS)) yield address;
}

function withinParentheses(address: string): string {
  const [inner = ""] = /^(?:\\.|[^()\\]|\((?:\\.|[^()\\])*\))*/.exec(address) ?? [];
  return address[inner.length] === ")" ? inner : address;
}

/**
 * The brackets that may close the words of a picture, after which its address follows. Not every view knows escapes,
 * and brackets within brackets.
 */
function pictureBrackets(text: string): readonly number[] {
  const closing: number[] = [];
  const opened: number[] = [];
  let isOpen = false;
  let isEscaped = false;
  for (let at = text.indexOf("!["); at < text.length; at += 1) {
    const sign = text[at];
    if (sign === "[") {
      isOpen ||= text[at - 1] === "!";
      if (!isEscaped) opened.push(at);
    } else if (sign === "]") {
      const opening = isEscaped ? undefined : opened.pop();
      const isPicture = opening !== undefined && text[opening - 1] === "!" && !isEmbed(text, opening, at);
      if (isPicture || (isOpen && text[at + 1] !== "]")) closing.push(at);
      isOpen = false;
    }
    isEscaped = sign === "\\" && !isEscaped;
  }
  return closing;
}

function isEmbed(text: string, opening: number, close: number): boolean {
  if (text[opening + 1] !== "[" || text[close - 1] !== "]") return false;
  const name = text.slice(opening + 2, close - 1);
  return !/[[\]\r\n]/.test(name) && name.trim() !== "";
}

/** Lists, cards and previews show an address as a picture where it has the name of one. */
function* barePictures(text: string): Iterable<string> {
  const names = new RegExp(PICTURE_NAME, "gi");
  for (let name = names.exec(text); name; name = names.exec(text)) {
    let start = name.index;
    while (start > 0 && /\S/.test(text[start - 1]!)) start -= 1;
    const [word = ""] = /^\S*/.exec(text.slice(start)) ?? [];
    names.lastIndex = start + word.length;
    const schemes = [...word.matchAll(new RegExp(SCHEME, "gi"))].map(({ index }) => index);
    for (const [at, from] of schemes.entries()) {
      const rest = word.slice(from, schemes[at + 1]);
      yield withoutClosing(word[from - 1] === "(" ? withinParentheses(rest) : rest);
    }
  }
}

/** What may stand right after an address isn't part of it. */
function withoutClosing(address: string): string {
  let end = address.length;
  while (/[)\]>.,;:|*_~"'`]/.test(address[end - 1] ?? "")) end -= 1;
  return address.slice(0, end);
}

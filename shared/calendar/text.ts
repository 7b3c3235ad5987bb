import { upToLast, withoutComments } from "../up-to-last";
import { CALENDAR_MAX_URL_CHARS } from "./constants";

// Providers send titles, descriptions and links as loose text, often HTML. Records hold them in one plain form.

export interface CalendarTextOptions {
  /** The limit in code points. */
  readonly maxChars: number;
  readonly multiline?: boolean;
}

/** A text field without markup, invisible characters and needless space. Throws for what is neither text nor absent. */
export function normalizeCalendarText(value: unknown, { maxChars, multiline = false }: CalendarTextOptions): string {
  if (value === undefined || value === null) return "";
  if (typeof value !== "string") {
    throw Object.assign(new TypeError("Calendar text fields must be strings."), { code: "invalid-text" });
  }
  const plain = stripCalendarHtml(value)
    .replace(/\r\n?/g, "\n")
    .replace(INVISIBLE, "")
    .replace(/\t/g, " ")
    .normalize("NFC");
  const tidy = multiline ? tidyLines : tidyLine;
  const text = tidy(plain);
  // The cut can leave a space at the end, which would count as a change the next time.
  return hasAtMostChars(text, maxChars) ? text : tidy(firstChars(text, maxChars));
}

/** Control characters, and those that hide text or turn its direction. */
const INVISIBLE = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f-\u009f\u200b-\u200f\u202a-\u202e\u2060-\u206f\ufeff]/g;

function tidyLine(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

function tidyLines(text: string): string {
  const lines = text.split("\n").map((line) => line.replace(/(?<![ \t])[ \t]+$/, ""));
  const first = lines.findIndex((line) => line !== "");
  return first < 0 ? "" : lines.slice(first, lines.findLastIndex((line) => line !== "") + 1).join("\n");
}

/** A web address without credentials in its one form, or null. */
export function normalizeCalendarUrl(value: unknown): string | null {
  const text = normalizeCalendarText(value, { maxChars: CALENDAR_MAX_URL_CHARS + 1 });
  if (text === "" || !hasAtMostChars(text, CALENDAR_MAX_URL_CHARS) || !URL.canParse(text)) return null;
  const url = new URL(text);
  if (!/^https?:$/.test(url.protocol) || url.username !== "" || url.password !== "") return null;
  return hasAtMostChars(url.href, CALENDAR_MAX_URL_CHARS) ? url.href : null;
}

const NAMED_ENTITIES: Readonly<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  nbsp: " ",
  colon: ":",
};

export function decodeCalendarHtmlEntities(text: string): string {
  return text.replace(
    /&(?:(amp|lt|gt|quot|apos|nbsp|colon)|#(\d+)|#x([0-9a-f]+));/gi,
    (_, name?: string, decimal?: string, hexadecimal?: string) => {
      if (name !== undefined) return NAMED_ENTITIES[name.toLowerCase()]!;
      const code = decimal === undefined ? Number.parseInt(hexadecimal!, 16) : Number(decimal);
      return code <= 0x10ffff && (code < 0xd800 || code > 0xdfff) ? String.fromCodePoint(code) : "";
    },
  );
}

const ESCAPED_AMPERSANDS = /&(?:(?:amp|#0*38|#x0*26);)+/gi;
const MAX_PASSES = 50;

/** The text of a piece of HTML, however often its signs were escaped. Reading the result again changes nothing. */
export function stripCalendarHtml(text: string): string {
  let result = text;
  for (let pass = 0; pass < MAX_PASSES; pass += 1) {
    const before = result;
    result = withoutTags(decodeCalendarHtmlEntities(result.replace(ESCAPED_AMPERSANDS, "&")));
    if (result === before) return result;
  }
  // Nobody escapes a text that often but to keep its reader busy.
  return result.replace(/[&<>]/g, "");
}

const HIDDEN_ELEMENT = /<(\/?)(script|style|template|iframe|object|embed|svg|math|form)\b[^>]*>/gi;

function withoutTags(text: string): string {
  return upToLast(">", withoutComments(text), (part) => {
    const visible = withoutHiddenElements(part)
      .replace(HIDDEN_ELEMENT, "")
      .replace(/<br\s*(?:\/\s*)?>/gi, "\n")
      .replace(/<\/(?:p|div|li|tr|h[1-6]|blockquote)\s*>/gi, "\n");
    return upToLast(">", visible, (tagged) => tagged.replace(/<\/?[a-z][^>]*>/gi, ""));
  });
}

/** Takes out the elements whose content nobody reads, each up to the next end tag of its name. */
function withoutHiddenElements(text: string): string {
  const kept: string[] = [];
  let from = 0;
  let open: { readonly name: string; readonly start: number } | null = null;
  const tags = [...text.matchAll(HIDDEN_ELEMENT)].map((tag) => ({
    name: tag[2]!.toLowerCase(),
    closes: tag[1] !== "",
    start: tag.index,
    end: tag.index + tag[0].length,
  }));
  const lastEnd = new Map(tags.filter(({ closes }) => closes).map(({ name, start }) => [name, start]));
  for (const { name, closes, start, end } of tags) {
    if (open === null) {
      if (!closes && (lastEnd.get(name) ?? -1) > start) open = { name, start };
    } else if (closes && name === open.name) {
      kept.push(text.slice(from, open.start));
      from = end;
      open = null;
    }
  }
  return kept.join("") + text.slice(from);
}

/** Whether a text has no more code points than that, counted only where its length doesn't tell. */
export function hasAtMostChars(text: string, most: number): boolean {
  if (text.length <= most) return true;
  return text.length <= 2 * most && firstChars(text, most).length === text.length;
}

export function firstChars(text: string, count: number): string {
  let end = 0;
  for (let taken = 0; taken < count && end < text.length; taken += 1) end += text.codePointAt(end)! > 0xffff ? 2 : 1;
  return text.slice(0, end);
}

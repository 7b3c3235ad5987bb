import { parse, TomlDate, type TomlValue } from "smol-toml";
import { headerKeyOrder } from "./frontmatter-writer";
import { applyEdits } from "./header-edits";
import { HeaderReader } from "./header-reader";
import { sameValue } from "./header-values";
import { changedItems, changeItems } from "./list-change";
import { isRecordKey, ownKeyOf, ownValueOf } from "./own-keys";
import type { FrontmatterValue, NoteFrontmatter } from "./records";

// Some programs know their header only in the first line of a file, and in TOML or JSON. Such a header is kept, and
// the note's own keys are added to it.

export interface ForeignHeader {
  /** The keys at the outer level that hold texts, numbers and lists. */
  readonly data: NoteFrontmatter;
  readonly bodyStart: number;
  /** The text before the body with other properties. Only what belongs to them changes. */
  patch(next: NoteFrontmatter): string;
}

export function readForeignHeader(text: string): ForeignHeader | null {
  if (text.startsWith("+++")) return readTomlHeader(text);
  return text[0] === "{" ? readJsonHeader(text) : null;
}

/** The stretch of a header that belongs to one key. */
interface Entry {
  readonly key: string;
  /** Undefined for what can't be shown as a property. */
  readonly value: FrontmatterValue | undefined;
  readonly start: number;
  readonly end: number;
}

/** How one of the formats is written. */
interface Format {
  entry(key: string, value: FrontmatterValue): string;
  value(value: FrontmatterValue): string;
  /** Where the value stands in the text of an entry. */
  valueIn(entry: string): { readonly from: number; readonly to: number };
}

/** What becomes of an entry: null when it goes, else its text, in which only the value changes. */
function patchEntries(
  text: string,
  entries: readonly Entry[],
  next: NoteFrontmatter,
  format: Format,
): { readonly texts: readonly (string | null)[]; readonly added: readonly string[] } {
  const texts = entries.map(({ key, value, start, end }) => {
    const wanted = next[key] ?? null;
    const entry = text.slice(start, end);
    if (value === undefined ? wanted === null : sameValue(value, wanted)) return entry;
    if (wanted === null) return null;
    const { from, to } = format.valueIn(entry);
    return entry.slice(0, from) + changedText(entry.slice(from, to), value, wanted, format) + entry.slice(to);
  });
  const known = new Set(entries.map((entry) => entry.key));
  const newKeys = headerKeyOrder(next).filter((key) => !known.has(key) && (next[key] ?? null) !== null);
  return { texts, added: newKeys.map((key) => format.entry(key, next[key]!)) };
}

/** The items that stay in a list are written as they were. */
function changedText(
  written: string,
  value: FrontmatterValue | undefined,
  next: FrontmatterValue,
  format: Format,
): string {
  if (!Array.isArray(value) || !Array.isArray(next) || next.length === 0) return format.value(next);
  const { items } = new HeaderReader(written, []).asList({ from: 0, to: written.length });
  if (items.length === 0 || items.length !== value.length) return format.value(next);
  const lineEnd = written.includes("\r\n") ? "\r\n" : "\n";
  const edits = changeItems(written, items, changedItems(value, next), { lineEnd, spell: format.value });
  return applyEdits(written, edits);
}

function dataOf(entries: readonly Entry[]): NoteFrontmatter {
  const data = Object.create(null) as NoteFrontmatter;
  for (const { key, value } of entries) if (value !== undefined) data[key] = value;
  return data;
}

const TOML = /^\+\+\+[ \t]*(\r?\n)([\s\S]*?)(?<=\n)\+\+\+[ \t]*(?:(?:\r?\n)+|$)/;

function readTomlHeader(text: string): ForeignHeader | null {
  const match = TOML.exec(text);
  if (!match) return null;
  const [{ length: bodyStart }, lineEnd, block] = match as unknown as [string, string, string];
  if (!tryToml(block)) return null;
  const linesStart = text.indexOf("\n") + 1;
  const entries = tomlEntries(block, linesStart);
  return {
    data: dataOf(entries),
    bodyStart,
    patch(next) {
      const { texts, added } = patchEntries(text, entries, next, {
        entry: (key, value) => `${/^[\w-]+$/.test(key) ? key : JSON.stringify(key)} = ${tomlText(value)}${lineEnd}`,
        value: tomlText,
        valueIn: tomlValueIn,
      });
      let at = 0;
      const parts = entries.flatMap(({ start, end }, index) => {
        const before = text.slice(at, start);
        at = end;
        return [before, texts[index] ?? commentOf(text.slice(start, end), lineEnd)];
      });
      // Below the first table, they would belong to it.
      const place = entries.length > 0 ? at : linesStart;
      return [...parts, text.slice(at, place), ...added, text.slice(place, bodyStart)].join("");
    },
  };
}

/** The keys above the first table, each with all lines of its value. */
function tomlEntries(block: string, linesStart: number): Entry[] {
  const entries: Entry[] = [];
  let from = 0;
  for (const { sign, at } of outerSigns(block)) {
    if (sign !== "\n") continue;
    const written = block.slice(from, at + 1);
    if (/^\s*\[/.test(written)) break;
    const read = tryToml(written);
    if (!read) continue;
    const [key] = Object.keys(read);
    const value = key === undefined ? undefined : fromToml(read[key]!);
    if (key !== undefined) entries.push(entryOf(key, value, linesStart + from, linesStart + at + 1));
    from = at + 1;
  }
  return entries;
}

const TOML_SIGNS =
  /"""(?:[^\\]|\\[\s\S])*?"{3,5}(?!")|'''[\s\S]*?'{3,5}(?!')|"(?:[^"\\\n]|\\.)*"|'[^'\n]*'|#[^\n]*|[[\]{}\n]/g;

/** The line ends and comments that stand in no text, list or map. */
function* outerSigns(toml: string): Generator<{ readonly sign: string; readonly at: number }> {
  let depth = 0;
  for (const { 0: sign, index: at } of toml.matchAll(TOML_SIGNS)) {
    if (sign === "[" || sign === "{") depth += 1;
    else if (sign === "]" || sign === "}") depth -= 1;
    else if (depth === 0 && /^[\n#]/.test(sign)) yield { sign, at };
  }
}

function entryOf(written: string, value: FrontmatterValue | undefined, start: number, end: number): Entry {
  const key = ownKeyOf(written);
  return { key, value: value === undefined ? undefined : ownValueOf(key, value), start, end };
}

function tomlValueIn(entry: string): { readonly from: number; readonly to: number } {
  const from = /^(?:"(?:[^"\\]|\\.)*"|'[^']*'|[^="'])+=[ \t]*/.exec(entry)![0].length;
  const comment = [...outerSigns(entry)].find(({ sign }) => sign.startsWith("#"));
  return { from, to: from + entry.slice(from, comment?.at).trimEnd().length };
}

/** What stays of a key that goes: nobody has seen its comment. */
function commentOf(entry: string, lineEnd: string): string {
  const comment = entry.slice(tomlValueIn(entry).to).trim();
  return comment === "" ? "" : comment + lineEnd;
}

function tryToml(text: string): Record<string, TomlValue> | null {
  try {
    return parse(text, { integersAsBigInt: "asNeeded" });
  } catch {
    return null;
  }
}

function fromToml(value: TomlValue): FrontmatterValue | undefined {
  if (value instanceof TomlDate) return value.toISOString();
  if (typeof value === "bigint") return String(value);
  if (Array.isArray(value)) {
    const items = value.map(fromToml);
    return items.includes(undefined) ? undefined : (items as FrontmatterValue[]);
  }
  return typeof value === "object" ? undefined : value;
}

function tomlText(value: FrontmatterValue | undefined): string {
  if (typeof value === "number") return String(value).replace("Infinity", "inf");
  if (Array.isArray(value)) return `[${value.map(tomlText).join(", ")}]`;
  if (typeof value === "object" && value !== null) {
    const fields = Object.entries(value).filter(([, field]) => (field ?? null) !== null);
    return `{ ${fields.map(([key, field]) => `${JSON.stringify(key)} = ${tomlText(field)}`).join(", ")} }`;
  }
  return JSON.stringify(value ?? "").replaceAll("\u007f", "\\u007f");
}

/** A text may begin with a brace for many reasons. One of these keys tells that a program keeps its header there. */
const JSON_HEADER_KEYS = ["title", "date", "id", "tags", "private", "slug", "draft", "layout", "description"];

function readJsonHeader(text: string): ForeignHeader | null {
  const object = findJsonObject(text);
  const after = object && /^[ \t]*(?:(?:\r?\n)+|$)/.exec(text.slice(object.end));
  if (!after) return null;
  let entries: readonly Entry[];
  try {
    entries = object.members.map(([start, end]) => {
      const [key, value] = Object.entries(JSON.parse(`{${text.slice(start, end)}}`) as NoteFrontmatter)[0]!;
      const isMap = typeof value === "object" && value !== null && !Array.isArray(value);
      return entryOf(key, isMap && !isRecordKey(key) ? undefined : (value ?? null), start, end);
    });
  } catch {
    return null;
  }
  if (!entries.some(({ key }) => JSON_HEADER_KEYS.includes(key))) return null;
  const bodyStart = object.end + after[0].length;
  return {
    data: dataOf(entries),
    bodyStart,
    patch(next) {
      const { texts, added } = patchEntries(text, entries, next, {
        entry: (key, value) => `${JSON.stringify(key)}: ${JSON.stringify(value)}`,
        value: (value) => JSON.stringify(value),
        valueIn: (entry) => ({ from: /^"(?:[^"\\]|\\.)*"\s*:\s*/.exec(entry)![0].length, to: entry.length }),
      });
      const opening = text.slice(1, entries[0]!.start);
      const members = entries.flatMap(({ start }, index) => {
        const written = texts[index];
        const between = index === 0 ? `,${opening}` : text.slice(entries[index - 1]!.end, start);
        return typeof written === "string" ? [between + written] : [];
      });
      // Above the others, so that none of their lines needs another comma.
      const all = [...added.map((written) => `,${opening}${written}`), ...members].join("");
      return `{${all.replace(/^\s*,/, "")}${text.slice(entries.at(-1)!.end, bodyStart)}`;
    },
  };
}

/** Where the object at the start of a text ends, and from where to where each of its members goes. */
function findJsonObject(text: string): { readonly members: readonly [number, number][]; readonly end: number } | null {
  // A text that nobody closes goes on to the end: looking for others in it would take hours.
  const token = /"(?:[^"\\]|\\.)*(?:"|$)|[{}[\],]|[^\s"{}[\],]+/gs;
  const members: [number, number][] = [];
  let depth = 0;
  let start = -1;
  let last = 0;
  for (let match = token.exec(text); match; match = token.exec(text)) {
    const [written] = match;
    if (depth === 1 && start < 0) {
      if (written[0] !== '"') return null;
      start = match.index;
    }
    if (depth === 1 && (written === "," || written === "}")) {
      members.push([start, last]);
      start = -1;
    }
    if (written === "{" || written === "[") depth += 1;
    if (written === "}" || written === "]") depth -= 1;
    last = token.lastIndex;
    if (depth === 0) return { members, end: last };
  }
  return null;
}

import { encodeText } from "../../../shared/encode-text";
import { isPlainObject } from "../../../shared/json/values";
import { Slices } from "../../../shared/slices";

const ENTRIES_AT_ONCE = 200;
/** So much of a document is read at once, to the end of its last line. Nor is more written at once, but for a single entry. */
const BLOCK_BYTES = 64 * 1024;
const [LINE_FEED, CLOSING_BRACKET, CLOSING_BRACE] = [10, 93, 125];

/** A member of the document; large maps and lists are written and read part by part. Entries without a value are left out. */
export type SlicedMember =
  | { readonly name: string; readonly value: unknown }
  | { readonly name: string; readonly entries: Iterable<readonly [key: string, value: unknown]> }
  | { readonly name: string; readonly items: Iterable<unknown> };

/**
 * Writes a JSON object whose large members are broken into lines. To everybody it is plain JSON; `readSliced` uses
 * the lines to read it without holding up the window. Values are taken when their turn comes, and must not change in place.
 */
export async function writeSliced(members: readonly SlicedMember[]): Promise<Uint8Array<ArrayBuffer>> {
  const slices = new Slices();
  const lines: Uint8Array[] = [];
  const put = (line: string) => lines.push(encodeText(`${line}\n`));
  for (const [position, member] of members.entries()) {
    const end = position === members.length - 1 ? "}" : ",";
    const start = `${position === 0 ? "{" : ""}${JSON.stringify(member.name)}:`;
    if ("value" in member) {
      put(`${start}${JSON.stringify(member.value)}${end}`);
      if (slices.due()) await slices.rest();
      continue;
    }
    const isMap = "entries" in member;
    put(start + (isMap ? "{" : "["));
    const texts = isMap ? entryTexts(member.entries) : itemTexts(member.items);
    // With each entry on a line of its own, `readInParts` can tell its key from its value.
    const separator = isMap ? ",\n" : ",";
    let entries: string[] = [];
    let length = 0;
    /** What parts the next entry from a long one, which stands already. */
    let gap = "";
    for (const text of texts) {
      if (slices.due()) await slices.rest();
      if (text === null) continue;
      if (
        entries.length === ENTRIES_AT_ONCE ||
        length >= BLOCK_BYTES ||
        (entries.length > 0 && typeof text !== "string")
      ) {
        put(`${entries.join(separator)},`);
        entries = [];
        length = 0;
      }
      if (gap !== "") lines.push(encodeText(gap));
      gap = "";
      if (typeof text === "string") {
        entries.push(text);
        length += text.length;
        continue;
      }
      for (const part of text) {
        lines.push(encodeText(part));
        if (slices.due()) await slices.rest();
      }
      gap = ",\n";
    }
    if (gap !== "") put("");
    if (entries.length > 0) put(entries.join(separator));
    put((isMap ? "}" : "]") + end);
  }
  return concat(lines, slices);
}

function* entryTexts(entries: Iterable<readonly [string, unknown]>): Generator<string | Iterable<string> | null> {
  for (const [key, value] of entries) {
    if (value === undefined) yield null;
    else if (isLong(value)) yield longEntry(key, value);
    else yield `${JSON.stringify(key)}:${JSON.stringify(value)}`;
  }
}

/** Longer lists are made into text part by part. */
const ITEMS_AT_ONCE = 1000;

/** Whether a value holds a long list, as the record of a note with very many links does. */
function isLong(value: unknown): value is Readonly<Record<string, unknown>> {
  if (!isPlainObject(value)) return false;
  for (const name in value) {
    const member = value[name];
    if (Array.isArray(member) && member.length > ITEMS_AT_ONCE) return true;
  }
  return false;
}

function* longEntry(key: string, value: Readonly<Record<string, unknown>>): Generator<string, void, void> {
  let start = `${JSON.stringify(key)}:{`;
  for (const [name, member] of Object.entries(value)) {
    if (member === undefined) continue;
    yield `${start}${JSON.stringify(name)}:`;
    start = ",";
    if (!Array.isArray(member)) {
      yield JSON.stringify(member);
      continue;
    }
    yield "[";
    for (let from = 0; from < member.length; from += ITEMS_AT_ONCE) {
      const items = JSON.stringify(member.slice(from, from + ITEMS_AT_ONCE)).slice(1, -1);
      yield from === 0 ? items : `,${items}`;
    }
    yield "]";
  }
  yield "}";
}

function* itemTexts(items: Iterable<unknown>): Generator<string> {
  for (const item of items) yield JSON.stringify(item);
}

/** Reads a JSON object, part by part where `writeSliced` wrote it. Fails with a SyntaxError for anything else. */
export async function readSliced(bytes: Uint8Array): Promise<Record<string, unknown>> {
  const slices = new Slices();
  const document = await readInParts(bytes);
  for (const [name, member] of Object.entries(document)) {
    if (!(member instanceof MapParts)) continue;
    const map: Record<string, unknown> = Object.create(null);
    for (const [key, value] of member) {
      map[key] = value;
      if (slices.due()) await slices.rest();
    }
    document[name] = map;
  }
  return document;
}

/** The same for whoever only goes through its maps, with `entriesOf`: they are not put together. */
export async function readInParts(bytes: Uint8Array): Promise<Record<string, unknown>> {
  try {
    return await readLines(bytes);
  } catch {
    // Another program may have written it anew: then it is read in one go.
    const value: unknown = JSON.parse(new TextDecoder().decode(bytes));
    if (typeof value === "object" && value !== null && !Array.isArray(value)) return value as Record<string, unknown>;
    throw new SyntaxError("The document is no JSON object.");
  }
}

/** The entries of a member that `readInParts` gave, null when it is no map. */
export function entriesOf(member: unknown): Iterable<readonly [key: string, value: unknown]> | null {
  if (member instanceof MapParts) return member;
  return isPlainObject(member) ? Object.entries(member) : null;
}

/**
 * The same with each value as its JSON text, for whoever may never need most of them. Where the document wasn't written
 * by `writeSliced`, they are values.
 */
export function entryTextsOf(member: unknown): Iterable<readonly [key: string, value: unknown]> | null {
  return member instanceof MapParts ? member.texts() : entriesOf(member);
}

/** One value of a map that `readInParts` gave. It looks through the whole text, so it is for whoever wants few. */
export function entryOf(member: unknown, key: string): unknown {
  if (member instanceof MapParts) return member.find(key);
  return isPlainObject(member) && Object.hasOwn(member, key) ? member[key] : undefined;
}

/**
 * The entries of a map, read from their lines when somebody goes through them. Until then they stay bytes: the text of a
 * large map takes its time, and memory that somebody else could use.
 */
class MapParts {
  /** Of whole lines. What somebody has looked through stays text. */
  private readonly parts: (Uint8Array | string)[];

  constructor(parts: readonly Uint8Array[]) {
    this.parts = [...parts];
  }

  *[Symbol.iterator](): Generator<[string, unknown], void, void> {
    for (const part of this.parts) {
      for (const line of linesOf(part)) yield [keyIn(line), JSON.parse(valueIn(line))];
    }
  }

  *texts(): Generator<[string, string], void, void> {
    for (const part of this.parts) for (const line of linesOf(part)) yield [keyIn(line), valueIn(line)];
  }

  find(key: string): unknown {
    const start = `${JSON.stringify(key)}:`;
    for (const [part, given] of this.parts.entries()) {
      const lines = textOf(given);
      this.parts[part] = lines;
      const at = lines.startsWith(start) ? 0 : lines.indexOf(`\n${start}`) + 1;
      if (at === 0 && !lines.startsWith(start)) continue;
      const end = lines.indexOf("\n", at);
      return JSON.parse(withoutSeparator(lines.slice(at + start.length, end < 0 ? undefined : end)));
    }
  }
}

function linesOf(part: Uint8Array | string): string[] {
  return withoutSeparator(textOf(part)).split("\n");
}

/** A text of its own: a part of the line would keep all lines in memory. */
function keyIn(line: string): string {
  return JSON.parse(keyOf(line) ?? "");
}

function valueIn(line: string): string {
  return line.slice(keyOf(line)!.length + 1, line.endsWith(",") ? -1 : undefined);
}

function textOf(part: Uint8Array | string): string {
  return typeof part === "string" ? part : new TextDecoder().decode(part);
}

/** The key with which the line of an entry begins, in its quotes. */
function keyOf(line: string): string | null {
  if (!line.startsWith('"')) return null;
  const end = line.indexOf('"', 1);
  // Nearly all keys are ids and paths, in which nothing is written another way.
  if (line[end + 1] === ":" && line[end - 1] !== "\\") return line.slice(0, end + 1);
  return /^("(?:[^"\\]|\\.)*"):/.exec(line)?.[1] ?? null;
}

async function readLines(bytes: Uint8Array): Promise<Record<string, unknown>> {
  const slices = new Slices();
  const decoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
  const document: Record<string, unknown> = Object.create(null);
  let ended = false;
  for (let at = 0; at < bytes.length; ) {
    if (ended) throw new SyntaxError("Something follows the document.");
    const start = at;
    at = lineEnd(bytes, start);
    const line = decoder.decode(bytes.subarray(start, at)).replace(/\n$/, "");
    const member = line.startsWith("{") ? line.slice(1) : line;
    const table = /^("[^"\\]*"):([{[])$/.exec(member);
    if (!table) {
      const isClosing = /^[}\]][,}]$/.test(line);
      if (!isClosing) Object.assign(document, JSON.parse(`{${member.replace(/[,}]$/, "")}}`));
      ended = line.endsWith("}");
      continue;
    }
    const isMap = table[2] === "{";
    const parts: Uint8Array[] = [];
    for (let from = at; at < bytes.length && bytes[at] !== (isMap ? CLOSING_BRACE : CLOSING_BRACKET); ) {
      at = lineEnd(bytes, at);
      const isLast = at === bytes.length || bytes[at] === (isMap ? CLOSING_BRACE : CLOSING_BRACKET);
      if (!isLast && at - from < BLOCK_BYTES) continue;
      parts.push(bytes.subarray(from, at));
      from = at;
      if (slices.due()) await slices.rest();
    }
    document[JSON.parse(table[1]!) as string] = isMap ? new MapParts(parts) : parts.flatMap(itemsOf);
  }
  if (!ended) throw new SyntaxError("The document ends too early.");
  return document;
}

function itemsOf(lines: Uint8Array): unknown[] {
  return JSON.parse(`[${withoutSeparator(textOf(lines))}]`) as unknown[];
}

/** Where the next line begins. */
function lineEnd(bytes: Uint8Array, at: number): number {
  return bytes.indexOf(LINE_FEED, at) + 1 || bytes.length;
}

function withoutSeparator(lines: string): string {
  const end = lines.length - (lines.endsWith("\n") ? 1 : 0);
  return lines.slice(0, end - (lines[end - 1] === "," ? 1 : 0));
}

async function concat(parts: readonly Uint8Array[], slices: Slices): Promise<Uint8Array<ArrayBuffer>> {
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
    if (slices.due()) await slices.rest();
  }
  // Handing over a large document is a task's work by itself.
  if (whole.length > 1024 * 1024) await slices.rest();
  return whole;
}

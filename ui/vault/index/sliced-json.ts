import { isPlainObject } from "../../../shared/json/values";
import { Slices } from "../../../shared/slices";

const ENTRIES_PER_LINE = 200;
const LINE_FEED = 10;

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
  const encoder = new TextEncoder();
  const lines: Uint8Array[] = [];
  const put = (line: string) => lines.push(encoder.encode(`${line}\n`));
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
    let line: string[] = [];
    for (const text of texts) {
      if (slices.due()) await slices.rest();
      if (text === null) continue;
      if (line.length === ENTRIES_PER_LINE) {
        put(`${line.join(",")},`);
        line = [];
      }
      line.push(text);
    }
    if (line.length > 0) put(line.join(","));
    put((isMap ? "}" : "]") + end);
  }
  return concat(lines, slices);
}

function* entryTexts(entries: Iterable<readonly [string, unknown]>): Generator<string | null> {
  for (const [key, value] of entries) {
    yield value === undefined ? null : `${JSON.stringify(key)}:${JSON.stringify(value)}`;
  }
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
    for (const part of member.parts) {
      Object.assign(map, part);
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

class MapParts {
  readonly parts: Readonly<Record<string, unknown>>[] = [];

  *[Symbol.iterator](): Generator<[string, unknown], void, void> {
    for (const part of this.parts) for (const key of Object.keys(part)) yield [key, part[key]];
  }
}

async function readLines(bytes: Uint8Array): Promise<Record<string, unknown>> {
  const slices = new Slices();
  const decoder = new TextDecoder("utf-8", { fatal: true });
  const document: Record<string, unknown> = Object.create(null);
  let open: MapParts | unknown[] | null = null;
  let ended = false;
  for (let start = 0; start < bytes.length; ) {
    const feed = bytes.indexOf(LINE_FEED, start);
    const line = decoder.decode(bytes.subarray(start, feed < 0 ? bytes.length : feed));
    start = feed < 0 ? bytes.length : feed + 1;
    if (ended) throw new SyntaxError("Something follows the document.");
    if (open && /^[}\]][,}]$/.test(line)) {
      open = null;
      ended = line.endsWith("}") && line.length === 2;
    } else if (open) {
      const part = line.endsWith(",") ? line.slice(0, -1) : line;
      if (Array.isArray(open)) for (const item of JSON.parse(`[${part}]`)) open.push(item);
      else open.parts.push(JSON.parse(`{${part}}`));
    } else {
      const text = line.startsWith("{") ? line.slice(1) : line;
      const table = /^("[^"\\]*"):([{[])$/.exec(text);
      if (table) {
        open = table[2] === "{" ? new MapParts() : [];
        document[JSON.parse(table[1]!) as string] = open;
      } else {
        ended = text.endsWith("}") && !text.endsWith(",");
        Object.assign(document, JSON.parse(`{${text.replace(/[,}]$/, "")}}`));
      }
    }
    if (slices.due()) await slices.rest();
  }
  if (!ended) throw new SyntaxError("The document ends too early.");
  return document;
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

import { CANONICAL_FRONTMATTER_KEYS } from "../frontmatter-keys";
import { readForeignHeader } from "./foreign-headers";
import { locateHeader } from "./header-layout";
import { indentOf, splitKeyLine } from "./header-lines";
import { HeaderReader, newMap, type Stretch, type Written } from "./header-reader";
import { ownKeyOf, ownValueOf } from "./own-keys";
import type { FrontmatterValue, NoteFrontmatter, ParsedNoteFile } from "./records";
import type { SourceLine } from "./source-lines";

/**
 * Splits a note's text into its header and its Markdown body. Reads the part of YAML that headers are written in, and the
 * headers that other programs write in TOML or JSON. Never fails: what it doesn't know reads as text.
 */
export function parseFrontmatter(text: string): ParsedNoteFile {
  const layout = locateHeader(text);
  if (layout) return { data: readHeader(layout.source, layout.lines).data, content: text.slice(layout.bodyStart) };
  const foreign = readForeignHeader(text);
  if (foreign) return { data: foreign.data, content: text.slice(foreign.bodyStart) };
  return { data: newMap(), content: text };
}

/** One key of a header with the lines it was read from. */
export interface HeaderEntry {
  readonly key: string;
  readonly value: FrontmatterValue;
  readonly written: Written;
  /** The key as it is written, with its quotes. */
  readonly name: Stretch;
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

/** Reads the lines between the rules of a header. */
export function readHeader(source: string, lines: readonly SourceLine[]): HeaderContent {
  const data = newMap();
  const entries: HeaderEntry[] = [];
  const holders = new Map<string, HeaderEntry>();
  const reader = new HeaderReader(source, lines);
  let outerIndent = Number.POSITIVE_INFINITY;
  let line = 0;
  while (line < lines.length) {
    const { text, start } = lines[line]!;
    const split = splitKeyLine(text);
    if (!split) {
      line += 1;
      continue;
    }
    const key = ownKeyOf(split.key);
    const indent = indentOf(text);
    const { written: read, end } = reader.readValue(line, split.valueFrom, indent);
    const written = asKeyNeeds(key, read, source, reader);
    const value = ownValueOf(key, written.value);
    const name = { from: start + split.from, to: start + split.to };
    const entry: HeaderEntry = { key, value, written, name, indent, line, end };
    entries.push(entry);
    outerIndent = Math.min(outerIndent, indent);
    if (counts(entry, outerIndent, holders.get(key))) {
      data[key] = value;
      holders.set(key, entry);
    }
    line = end;
  }
  return { data, entries, holders };
}

/**
 * The properties that a note has only because a map is written below `key`: it goes when the key gets a value of its own,
 * and they with it. A private note stays private.
 */
export function propertiesBelow(text: string, key: string): readonly string[] {
  const layout = locateHeader(text);
  if (!layout) return [];
  const { entries, holders } = readHeader(layout.source, layout.lines);
  const parent = holders.get(key);
  if (!parent || parent.value !== null) return [];
  const after = entries.slice(entries.indexOf(parent) + 1);
  const end = after.findIndex(({ indent }) => indent <= parent.indent);
  const below = end < 0 ? after : after.slice(0, end);
  return below.filter((entry) => holders.get(entry.key) === entry && !makesPrivate(entry)).map((entry) => entry.key);
}

/** Such a line counts wherever it stands in the header: a slip of the space bar must not make a private note public. */
export function makesPrivate({ key, value }: HeaderEntry): boolean {
  return key === "private" && value === true;
}

/**
 * Whether an entry says more than the one with its key before it. Keys of nested maps read as keys of the note. They may
 * add to it, but the `id` of an author or the `title` of a picture never says what the note itself is.
 */
function counts(entry: HeaderEntry, outerIndent: number, holder: HeaderEntry | undefined): boolean {
  const isNearest = entry.indent <= (holder?.indent ?? Number.POSITIVE_INFINITY);
  const wasPrivate = holder !== undefined && makesPrivate(holder);
  if (makesPrivate(entry)) return isNearest || !wasPrivate;
  const isForeign = entry.indent > outerIndent && CANONICAL_FRONTMATTER_KEYS.includes(entry.key);
  return isNearest && !wasPrivate && !isForeign;
}

function asKeyNeeds(key: string, written: Written, source: string, reader: HeaderReader): Written {
  const { value, from, to } = written;
  if (value === null || written.form === "lines") return written;
  // A note may be called 2024, 007, true or [Draft], and its id may have more digits than a number can hold.
  if ((key === "title" || key === "id") && typeof value !== "string") return reader.plainText(from, to);
  if (key !== "tags" || written.form === "brackets") return written;
  // Other programs list tags without brackets. Read as no tags, they would be lost with the first that is added.
  const isUnread = written.form === "literal" || written.form === "folded" || /[{*!]/.test(source[from]!);
  return isUnread ? written : reader.asList(written);
}

import { CANONICAL_FRONTMATTER_KEYS } from "../frontmatter-keys";
import { type BracedHeader, readBracedHeader } from "./braced-header";
import { readFlowMap } from "./flow-values";
import { readForeignHeader } from "./foreign-headers";
import { locateHeader } from "./header-layout";
import { indentOf, splitKeyLine } from "./header-lines";
import { HeaderReader, newMap, type Stretch, type Written, type WrittenField, type WrittenMap } from "./header-reader";
import { sameValue } from "./header-values";
import { isRecordKey, ownKeyOf, ownValueOf } from "./own-keys";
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

/**
 * The properties of a note as people see them, and as they are written back with `patchNoteFile`: maps are whole, and
 * numbers are spelt as the file spells them, such as 01234. What stands within a map is no property of its own. It is only
 * read, as `parseFrontmatter` reads it.
 */
export interface NoteProperties {
  readonly own: NoteFrontmatter;
  readonly inner: NoteFrontmatter;
  readonly content: string;
}

export function parseProperties(text: string, isSpelt: (key: string) => boolean = () => true): NoteProperties {
  const layout = locateHeader(text);
  if (!layout) {
    const { data, content } = parseFrontmatter(text);
    return { own: data, inner: newMap(), content };
  }
  const { data, holders, inner } = readHeader(layout.source, layout.lines);
  const own = newMap();
  const within = newMap();
  for (const key of Object.keys(data)) {
    const holder = holders.get(key);
    if (inner.has(key) && key !== "private") within[key] = data[key];
    else own[key] = holder && (holder.spelling === undefined || isSpelt(key)) ? shownValue(holder) : data[key];
  }
  return { own, inner: within, content: text.slice(layout.bodyStart) };
}

/** One key of a header with the lines it was read from. */
export interface HeaderEntry {
  readonly key: string;
  readonly value: FrontmatterValue;
  readonly written: Written;
  /** The text of a number that isn't written as it is counted. */
  readonly spelling?: string;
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
  /** The keys of `data` that stand only within the maps of others. */
  readonly inner: ReadonlySet<string>;
  /** Of a map in braces, which has an entry for each of its fields. */
  readonly braced?: BracedHeader;
}

/** What says the value of a key. */
type Holder = Pick<HeaderEntry, "key" | "value" | "indent">;

/** Reads the lines between the rules of a header. */
export function readHeader(source: string, lines: readonly SourceLine[]): HeaderContent {
  const reader = new HeaderReader(source, lines);
  const braced = readBracedHeader(source, reader);
  if (braced) return contentOf(braced, source, reader);
  const data = newMap();
  const entries: HeaderEntry[] = [];
  const holders = new Map<string, HeaderEntry>();
  const known = new Map<string, Holder>();
  const inner = new Set<string>();
  let outerIndent = Number.POSITIVE_INFINITY;
  const take = (holder: Holder): boolean => {
    outerIndent = Math.min(outerIndent, holder.indent);
    if (!counts(holder, outerIndent, known.get(holder.key))) return false;
    data[holder.key] = holder.value;
    known.set(holder.key, holder);
    return true;
  };
  for (let line = 0; line < lines.length; ) {
    const { text, start } = lines[line]!;
    const split = splitKeyLine(text);
    if (!split) {
      line += 1;
      continue;
    }
    const key = ownKeyOf(split.key);
    const indent = indentOf(text);
    const read = reader.readValue(line, split.valueFrom, indent);
    const map = read.written.form === "absent" ? reader.readMapBelow(line, indent) : null;
    const { written: given, end } = map ?? read;
    const written = map ? given : asKeyNeeds(key, given, source, reader);
    const fields = written.form === "map" ? fieldsIn(written) : [];
    // The names in a note's own records say nothing of the note, unless one of them hides it.
    const isRecord = isRecordKey(key) && !fields.some((field) => makesPrivate(holderOf(field)));
    const value = map && !isRecord ? null : readOwnValue(key, written);
    const name = { from: start + split.from, to: start + split.to };
    const entry = { key, value, written, ...spellingOf(value, written, source), name, indent, line, end };
    entries.push(entry);
    if (take(entry)) {
      holders.set(key, entry);
      inner.delete(key);
    }
    for (const field of isRecord ? [] : fields) {
      const holder = holderOf(field);
      if (take(holder)) inner.add(holder.key);
    }
    line = end;
  }
  return { data, entries, holders, inner };

  function holderOf({ key: written, column, written: value }: WrittenField): Holder {
    const key = ownKeyOf(written);
    const isMap = value.form === "map";
    return { key, indent: column, value: isMap ? null : ownValueOf(key, asKeyNeeds(key, value, source, reader).value) };
  }
}

/** What a map in braces says. */
function contentOf(braced: BracedHeader, source: string, reader: HeaderReader): HeaderContent {
  const data = newMap();
  const holders = new Map<string, HeaderEntry>();
  const entries = braced.fields.map((field): HeaderEntry => {
    const key = ownKeyOf(field.key);
    const written = asKeyNeeds(key, field.written, source, reader);
    const value = readOwnValue(key, written);
    const place = { name: field.name, indent: 0, line: 0, end: 0 };
    const entry = { key, value, written, ...spellingOf(value, written, source), ...place };
    if (counts(entry, 0, holders.get(key))) {
      data[key] = value;
      holders.set(key, entry);
    }
    return entry;
  });
  if (braced.hides) data["private"] = true;
  return { data, entries, holders, inner: new Set(), braced };
}

/** The text of a number that isn't written as it is counted. */
function spellingOf(value: FrontmatterValue, { from, to }: Stretch, source: string): Pick<HeaderEntry, "spelling"> {
  const spelling = source.slice(from, to);
  return typeof value === "number" && spelling !== String(value) ? { spelling } : {};
}

/** Another program may write a record without the quotes of JSON. */
function readOwnValue(key: string, { value }: Written): FrontmatterValue {
  const isOpen = isRecordKey(key) && typeof value === "string" && /^\{\s*[^\s"}]/.test(value);
  return (isOpen && readFlowMap(value)) || ownValueOf(key, value);
}

/** All keys within a map, and within those in it, in their order. */
export function fieldsIn({ fields }: WrittenMap): readonly WrittenField[] {
  return fields.flatMap((field) => (field.written.form === "map" ? [field, ...fieldsIn(field.written)] : [field]));
}

/** The value of an entry as people see it. */
export function shownValue({ value, written, spelling }: HeaderEntry): FrontmatterValue {
  return written.form === "map" ? written.value : (spelling ?? value);
}

/** Whether an entry has this value, in either way of reading it. */
export function says(entry: HeaderEntry, value: FrontmatterValue | undefined): boolean {
  return sameValue(entry.value, value) || sameValue(shownValue(entry), value);
}

/** Such a line counts wherever it stands in the header: a slip of the space bar must not make a private note public. */
export function makesPrivate({ key, value }: Pick<HeaderEntry, "key" | "value">): boolean {
  return key === "private" && value === true;
}

/**
 * Whether an entry says more than the one with its key before it. Keys of nested maps read as keys of the note. They may
 * add to it, but the `id` of an author or the `title` of a picture never says what the note itself is.
 */
function counts(entry: Holder, outerIndent: number, holder: Holder | undefined): boolean {
  const isNearest = entry.indent <= (holder?.indent ?? Number.POSITIVE_INFINITY);
  const wasPrivate = holder !== undefined && makesPrivate(holder);
  if (makesPrivate(entry)) return isNearest || !wasPrivate;
  const isForeign = entry.indent > outerIndent && CANONICAL_FRONTMATTER_KEYS.includes(entry.key);
  return isNearest && !wasPrivate && !isForeign;
}

function asKeyNeeds(key: string, written: Written, source: string, reader: HeaderReader): Written {
  const { value, from, to } = written;
  // A tag is a text, also one like 2024.
  if (written.form === "lines") return key === "tags" ? reader.withTexts(written) : written;
  if (value === null) return written;
  // A note may be called 2024, 007, true or [Draft], and its id may have more digits than a number can hold.
  if ((key === "title" || key === "id") && typeof value !== "string") return reader.plainText(from, to);
  if (key !== "tags" || written.form === "brackets") return written;
  // Other programs list tags without brackets. Read as no tags, they would be lost with the first that is added.
  const isUnread = written.form === "literal" || written.form === "folded" || /[{*!]/.test(source[from]!);
  return isUnread ? written : reader.asList(written);
}

import { CANONICAL_FRONTMATTER_KEYS } from "../frontmatter-keys";
import { changeBraced } from "./braced-change";
import { fieldsIn, type HeaderContent, type HeaderEntry, readHeader, says, shownValue } from "./frontmatter-reader";
import { headerKeyOrder, isCanonicalEntry, isMap, keyText, writeInlineItem, writeKey } from "./frontmatter-writer";
import { commentLines, textsOf } from "./header-comments";
import { applyEdits } from "./header-edits";
import { type HeaderLayout, splitHeaderLines } from "./header-layout";
import { indentOf, isCommentOrBlank } from "./header-lines";
import type { WrittenField } from "./header-reader";
import { sameValue } from "./header-values";
import { saysPrivate } from "./own-keys";
import type { FrontmatterValue, NoteFrontmatter } from "./records";
import type { SourceLine } from "./source-lines";
import { changeValue } from "./value-change";

/**
 * The header of `text` with new properties. Only the characters of values that are other ones now change; all else stays
 * as it is, where it is, also what means nothing here. What stands within a map belongs to it: its names are only read.
 */
export function patchHeader(text: string, layout: HeaderLayout, frontmatter: NoteFrontmatter): string {
  const { linesStart, closingStart, source, lines } = layout;
  const content = readHeader(source, lines);
  // Without a prototype, so that asking for `constructor` finds only a key of that name.
  const next: NoteFrontmatter = Object.assign(Object.create(null), frontmatter);
  const closing = text.slice(closingStart, closingStart + 3);
  if (isUnchanged(content, next)) return text.slice(0, closingStart) + closing;
  const lineEnd = text[linesStart - 2] === "\r" ? "\r\n" : "\n";
  const patched = content.braced
    ? changeBraced(source, content, content.braced, next, lineEnd)
    : keepAnchors(source, content, new HeaderPatch(source, lines, content, next, lineEnd).text());
  return text.slice(0, linesStart) + patched + closing;
}

/** A key with what stands around it. */
interface Part {
  readonly entry: HeaderEntry;
  /** The comments and blank lines above. */
  readonly lead: string;
  /** The lines of the key and its value. */
  readonly own: string;
  /** Deeper lines below in a form that the reader doesn't know. */
  readonly unread: string;
  /** Other lines below that belong to no key. */
  readonly stray: string;
}

/** Lines of the new header that belong together. */
interface Unit {
  /** Place among the canonical keys, or -1 for all others. */
  readonly rank: number;
  readonly indent: number;
  readonly text: string;
}

class HeaderPatch {
  private readonly handled = new Set<string>();

  constructor(
    private readonly source: string,
    private readonly lines: readonly SourceLine[],
    private readonly content: HeaderContent,
    private readonly frontmatter: NoteFrontmatter,
    private readonly lineEnd: string,
  ) {}

  text(): string {
    const { before, parts, tail } = this.cut();
    const units: Unit[] = [];
    for (const part of parts) {
      const { key, indent } = part.entry;
      const text = this.writePart(part);
      const last = units.at(-1);
      // After a slip of the space bar, a key stands deeper than the one above. It stays below that.
      if (last && indent > last.indent) units.push({ ...units.pop()!, text: last.text + text });
      else units.push({ rank: rankOf(key), indent, text });
    }
    const outerIndent = units.at(-1)?.indent ?? 0;
    for (const key of headerKeyOrder(this.frontmatter)) {
      if (this.handled.has(key) || this.isInner(key)) continue;
      const value = this.frontmatter[key];
      const rank = isCanonicalEntry(key, value) ? rankOf(key) : -1;
      const at = rank < 0 ? units.length : placeOf(rank, units);
      const indent = rank < 0 ? outerIndent : (units[Math.max(0, at - 1)]?.indent ?? 0);
      const text = this.fresh(writeKey(key, value, indent));
      if (text !== "") units.splice(at, 0, { rank, indent, text });
    }
    return joinUnits([before, ...units.map((unit) => unit.text), tail]);
  }

  private fresh(lines: readonly string[]): string {
    return lines.map((line) => line.replace(/\r$/, "") + this.lineEnd).join("");
  }

  private cut(): { readonly before: string; readonly parts: readonly Part[]; readonly tail: string } {
    const { entries } = this.content;
    const starts = entries.map(({ line, indent }, index) => this.leadStart(line, indent, entries[index - 1]?.end ?? 0));
    const end = entries[0] ? this.leadStart(this.lines.length, entries[0].indent, entries.at(-1)!.end) : 0;
    const parts = entries.map((entry, index) => {
      const next = starts[index + 1] ?? end;
      const isOutside = ({ text }: SourceLine) => text.trim() !== "" && indentOf(text) <= entry.indent;
      const outside = this.lines.slice(entry.end, next).findIndex(isOutside);
      const unreadEnd = outside < 0 ? next : entry.end + outside;
      return {
        entry,
        lead: this.slice(starts[index]!, entry.line),
        own: this.slice(entry.line, entry.end),
        unread: this.slice(entry.end, unreadEnd),
        stray: this.slice(unreadEnd, next),
      };
    });
    return { before: this.slice(0, starts[0] ?? 0), parts, tail: this.slice(end, this.lines.length) };
  }

  private slice(line: number, end: number): string {
    return line < end ? this.source.slice(this.lines[line]!.start, this.lines[end - 1]!.end) : "";
  }

  /**
   * Where the lines above `line` begin that don't belong to what stands before them: comments, blank lines, and
   * the `? key` whose value follows after a colon.
   */
  private leadStart(line: number, indent: number, consumed: number): number {
    const question = this.lines
      .slice(consumed, line)
      .findIndex(({ text }) => indentOf(text) <= indent && /^\s*\?\s/.test(text));
    let start = question < 0 ? line : consumed + question;
    while (start > consumed) {
      const above = this.lines[start - 1]!.text;
      if (!isCommentOrBlank(above) || (above.trim() !== "" && indentOf(above) > indent)) break;
      start -= 1;
    }
    return start;
  }

  private writePart(part: Part): string {
    const { entry, lead, own, unread, stray } = part;
    const { key, indent } = entry;
    const next = this.frontmatter[key];
    const isRemoved = next === undefined || (next === null && this.content.data[key] !== null);
    const holder = this.content.holders.get(key);
    if (holder !== entry) {
      // Another line about that would still hide the note, or say something else.
      if (key === "private") return next === this.content.data[key] ? this.kept(part) : lead + this.leftOver(part);
      // Nobody was shown this value. It must neither go with the one that was, nor take its place.
      const isNext = isRemoved && indent <= (holder?.indent ?? -1);
      return isNext ? lead + this.asComment(own + unread, indent) + stray : this.kept(part);
    }
    this.handled.add(key);
    if (!isRemoved && says(entry, next)) return this.kept(part);
    const name = isRemoved ? this.newNameOf(entry) : undefined;
    if (name !== undefined) {
      this.handled.add(name);
      const at = entry.name.from - this.lines[entry.line]!.start;
      return lead + own.slice(0, at) + keyText(name) + own.slice(at + entry.name.to - entry.name.from) + unread + stray;
    }
    if (isRemoved) return lead + this.leftOver(part);
    if (isUnseen(part, next)) {
      return lead + this.asComment(own + unread, indent) + this.fresh(writeKey(key, next, indent)) + stray;
    }
    return this.kept({ ...part, own: changeValue(own, next!, this.lineEnd, unread) });
  }

  /** Whether a value is the one that was read from within a map: it stays there. */
  private isInner(key: string): boolean {
    return isReadWithin(this.content, key, this.frontmatter[key]);
  }

  /** The lines of a key that stays. A note that is private no more has nothing in them that hides it. */
  private kept(part: Part): string {
    const { written } = part.entry;
    const hiding = written.form === "map" && /private/i.test(part.own) ? hidingLines(part.own) : [];
    if (hiding.length === 0) return textOf(part);
    if (this.frontmatter["private"] === true) {
      if (this.content.inner.has("private")) this.handled.add("private");
      return textOf(part);
    }
    const edits = hiding.map(({ written: value, lines, column }) => {
      const comments = commentLines(part.own, lines, value).map((text) => " ".repeat(column) + text);
      return { ...lines, insert: this.fresh(comments) };
    });
    return textOf({ ...part, own: applyEdits(part.own, edits) });
  }

  /** What stays of a key that goes. Nobody has seen its comments, so they must not go with it. */
  private leftOver({ entry, unread, stray }: Part): string {
    const { line, end, written, indent } = entry;
    const stretch = { from: this.lines[line]!.start, to: this.lines[end - 1]!.end };
    const comments = commentLines(this.source, stretch, written).map((text) => " ".repeat(indent) + text);
    return this.fresh(comments) + this.asComment(unread, indent) + stray;
  }

  private asComment(text: string, indent: number): string {
    const pad = " ".repeat(indent);
    const lines = splitHeaderLines(text).map(({ text: line }) =>
      isCommentOrBlank(line) ? pad + line.trimStart() : `${pad}# ${line.slice(Math.min(indent, indentOf(line)))}`,
    );
    return this.fresh(lines);
  }

  /** The name that a key has now, if its value stands under another one. */
  private newNameOf(entry: HeaderEntry): string | undefined {
    if (rankOf(entry.key) >= 0) return undefined;
    return Object.keys(this.frontmatter).find(
      (other) =>
        !this.handled.has(other) &&
        !this.content.holders.has(other) &&
        rankOf(other) < 0 &&
        this.frontmatter[other] !== undefined &&
        !this.isInner(other) &&
        says(entry, this.frontmatter[other]),
    );
  }
}

function textOf({ lead, own, unread, stray }: Part): string {
  return lead + own + unread + stray;
}

/** Whether a value was never shown whole, or goes with more than was shown. Replaced, it stays in the file as a comment. */
function isUnseen({ entry, unread }: Part, next: FrontmatterValue | undefined): boolean {
  const { key, value, written } = entry;
  if (written.form === "map") {
    const { fields } = written;
    return value === null && !(isMap(next) && fields.every((field) => Object.hasOwn(next, field.key)));
  }
  if (value === null) return splitHeaderLines(unread).some(({ text }) => !isCommentOrBlank(text));
  return key === "tags" && !Array.isArray(value) && Array.isArray(next);
}

/** The lines within a map that make its note private. */
function hidingLines(own: string): readonly WrittenField[] {
  const [entry] = entriesOf(own);
  const fields = entry?.written.form === "map" ? fieldsIn(entry.written) : [];
  return fields.filter(({ lines }) => saysPrivate(own.slice(lines.from, lines.to).trimEnd()));
}

/** A text that keeps its last empty lines must not gain those of what now follows it. */
function joinUnits(units: readonly string[]): string {
  let joined = "";
  let isGrowing = false;
  for (const text of units) {
    joined += isGrowing ? text.replace(/^(?:[ \t]*\r?\n)+/, "") : text;
    if (text.trim() !== "") isGrowing = /:[ \t]*\|\d?\+/.test(text);
  }
  return joined;
}

/**
 * Other lines may refer to a value by the name before it. When it goes, or is another one, the first of them takes name and
 * value over: a reference to nothing would make the whole header unreadable for others.
 */
function keepAnchors(source: string, { entries }: HeaderContent, patched: string): string {
  let text = patched;
  let current = anchorsIn(text);
  for (const [anchor, entry] of anchorsIn(source, entries)) {
    const { written, value } = entry;
    const holder = current.get(anchor);
    if (written.form === "absent" || (holder && says(holder, shownValue(entry)))) continue;
    const alias = `*${anchor.slice(1)}`;
    const reference = text.includes(alias)
      ? entriesOf(text)
          .flatMap((entry) => textsOf(entry.written))
          .find(({ from, to }) => text.slice(from, to) === alias)
      : undefined;
    if (!reference) continue;
    const raw = source.slice(written.from, written.to);
    const isLong = raw.includes("\n");
    const inline = isMap(written.value) ? JSON.stringify(written.value) : isLong ? writeInlineItem(value) : raw;
    const named = `${anchor} ${inline}`;
    text = text.slice(0, reference.from) + named + text.slice(reference.to);
    if (holder) {
      const at = text.indexOf(anchor, holder.name.to);
      text = text.slice(0, at) + text.slice(at).replace(/^\S+[ \t]*/, "");
    }
    current = anchorsIn(text);
  }
  return text;
}

function anchorsIn(source: string, known?: readonly HeaderEntry[]): ReadonlyMap<string, HeaderEntry> {
  const anchors = new Map<string, HeaderEntry>();
  if (!source.includes("&")) return anchors;
  for (const entry of known ?? entriesOf(source)) {
    const anchor = ANCHOR.exec(source.slice(entry.name.to, entry.written.from))?.[1];
    if (anchor !== undefined) anchors.set(anchor, entry);
  }
  return anchors;
}

function entriesOf(source: string): readonly HeaderEntry[] {
  return readHeader(source, splitHeaderLines(source)).entries;
}

const ANCHOR = /^\s*:[ \t]*(&[^\s,[\]{}]+)/;

function rankOf(key: string): number {
  return CANONICAL_FRONTMATTER_KEYS.indexOf(key);
}

/** A new canonical key stands below the one that comes before it in their order, or above everything. */
function placeOf(rank: number, units: readonly Unit[]): number {
  let place = 0;
  let nearest = -1;
  units.forEach((unit, index) => {
    if (unit.rank < rank && unit.rank > nearest) {
      nearest = unit.rank;
      place = index + 1;
    }
  });
  return place;
}

function isUnchanged(content: HeaderContent, next: NoteFrontmatter): boolean {
  const { data, holders, inner } = content;
  // Where a map hides the note, its own line says nothing of that.
  if (inner.has("private") && next["private"] !== true) return false;
  for (const [key, entry] of holders) {
    if (key === "private" && inner.has(key)) continue;
    if ((data[key] === null && next[key] === undefined) || !says(entry, next[key])) return false;
  }
  return Object.keys(next).every(
    (key) => holders.has(key) || (next[key] ?? null) === null || isReadWithin(content, key, next[key]),
  );
}

function isReadWithin({ data, inner }: HeaderContent, key: string, value: FrontmatterValue | undefined): boolean {
  return inner.has(key) && key !== "private" && sameValue(data[key], value);
}

import { CANONICAL_FRONTMATTER_KEYS } from "../frontmatter-keys";
import {
  ANCHOR,
  type HeaderContent,
  type HeaderEntry,
  inlineListItems,
  makesPrivate,
  readHeaderLines,
} from "./frontmatter-reader";
import { headerKeyOrder, isCanonicalEntry, writeInlineItem, writeKey, writeListItem } from "./frontmatter-writer";
import type { HeaderLayout } from "./header-layout";
import { indentOf, isCommentOrBlank, splitKeyLine } from "./header-lines";
import { isObject, sameValue } from "./header-values";
import type { FrontmatterValue, NoteFrontmatter } from "./records";

/**
 * The header of `text` with new properties. Only the lines of keys that got another value change; all others stay as
 * they are, where they are, also those that mean nothing here.
 */
export function patchHeader(text: string, layout: HeaderLayout, frontmatter: NoteFrontmatter): string {
  const content = readHeaderLines(layout.lines);
  // Without a prototype, so that asking for `constructor` finds only a key of that name.
  const next: NoteFrontmatter = Object.assign(Object.create(null), frontmatter);
  if (sameFrontmatter(content.data, next)) return text.slice(0, layout.closingStart + 3);
  const lineEnd = text[layout.linesStart - 2] === "\r" ? "\r\n" : "\n";
  const lines = text.slice(layout.linesStart, layout.closingStart).split(/(?<=\n)/);
  const patched = new HeaderPatch(lines, content, next, lineEnd).lines();
  return `${text.slice(0, layout.linesStart)}${patched.join("")}${text.slice(layout.closingStart, layout.closingStart + 3)}`;
}

/** The lines of one key, its value's included, and the comments and blank lines above. */
interface Segment {
  readonly entry: HeaderEntry;
  readonly lead: readonly string[];
  readonly lines: readonly string[];
  /** Keys that were only read from the later lines of this one's text. */
  readonly absorbed: readonly string[];
}

/** One key at the outer level with those nested below it. */
interface Group {
  readonly root: Segment;
  readonly nested: readonly Segment[];
}

/** Lines of the new header that belong together. */
interface Unit {
  /** Place among the canonical keys, or -1 for all others and where nothing may be added below. */
  readonly rank: number;
  readonly indent: number;
  readonly lines: readonly string[];
}

class HeaderPatch {
  private readonly handled = new Set<string>();

  constructor(
    private readonly source: readonly string[],
    private readonly content: HeaderContent,
    private readonly frontmatter: NoteFrontmatter,
    private readonly lineEnd: string,
  ) {}

  lines(): string[] {
    const { before, segments, tail } = this.cut();
    const groups = groupSegments(segments);
    const units: Unit[] = groups.map((group) => ({
      rank: isClosed(group) ? rankOf(group.root.entry.key) : -1,
      indent: group.root.entry.indent,
      lines: this.writeGroup(group),
    }));
    const outerIndent = groups.at(-1)?.root.entry.indent ?? 0;
    for (const key of headerKeyOrder(this.frontmatter)) {
      if (this.handled.has(key)) continue;
      const value = this.frontmatter[key];
      const rank = isCanonicalEntry(key, value) ? rankOf(key) : -1;
      const at = rank < 0 ? units.length : placeOf(rank, units);
      const indent = rank < 0 ? outerIndent : (units[Math.max(0, at - 1)]?.indent ?? 0);
      const lines = this.fresh(writeKey(key, value, indent));
      if (lines.length > 0) units.splice(at, 0, { rank, indent, lines });
    }
    return keepAnchors(this.source, joinUnits([before, ...units.map((unit) => unit.lines), tail]));
  }

  private fresh(lines: readonly string[]): string[] {
    return lines.map((line) => line.replace(/\r$/, "") + this.lineEnd);
  }

  private cut(): { before: readonly string[]; segments: Segment[]; tail: readonly string[] } {
    const heads: { entry: HeaderEntry; start: number; absorbed: string[] }[] = [];
    const strays = new Set<number>();
    let consumed = 0;
    for (const entry of this.content.entries) {
      const last = heads.at(-1);
      // Below a key that has a text of its own, deeper lines go on with that text, colon or not.
      if (last && last.entry.value !== null && entry.indent > last.entry.indent) {
        // Whether a note is private must not depend on that text. When either changes, it gets a line of its own.
        const staysAsItIs =
          sameValue(last.entry.value, this.frontmatter[last.entry.key]) &&
          sameValue(this.content.data["private"], this.frontmatter["private"]);
        if (makesPrivate(entry) && !staysAsItIs) strays.add(entry.line);
        else if (this.isHolder(entry)) last.absorbed.push(entry.key);
      } else {
        heads.push({ entry, start: this.leadStart(entry.line, entry.indent, consumed), absorbed: [] });
      }
      consumed = entry.end;
    }
    const end = heads[0] ? this.leadStart(this.source.length, heads[0].entry.indent, consumed) : 0;
    const segments = heads.map(({ entry, start, absorbed }, index) => ({
      entry,
      lead: this.source.slice(start, entry.line),
      lines: this.source
        .slice(entry.line, heads[index + 1]?.start ?? end)
        .filter((_, at) => !strays.has(entry.line + at)),
      absorbed,
    }));
    return { before: this.source.slice(0, heads[0]?.start ?? 0), segments, tail: this.source.slice(end) };
  }

  /**
   * Where the lines above `line` begin that don't belong to what stands before them: comments, blank lines, and
   * the `? key` whose value follows after a colon.
   */
  private leadStart(line: number, indent: number, consumed: number): number {
    const question = this.source
      .slice(consumed, line)
      .findIndex((text) => indentOf(text) <= indent && /^\s*\?\s/.test(text));
    let start = question < 0 ? line : consumed + question;
    while (start > consumed) {
      const above = this.source[start - 1]!;
      if (!isCommentOrBlank(above) || (above.trim() !== "" && indentOf(above) > indent)) break;
      start -= 1;
    }
    return start;
  }

  private writeGroup({ root, nested }: Group): string[] {
    if (nested.length > 0 && (this.frontmatter[root.entry.key] ?? null) !== null && this.isHolder(root.entry)) {
      // Nothing can be nested below a key with a value. The map stays as a comment; its properties get lines of their own.
      const lines = [...root.lines, ...nested.flatMap(({ lead, lines }) => [...lead, ...lines])];
      return this.writeSegment({ ...root, lines });
    }
    return [...this.writeSegment(root, nested.length > 0), ...nested.flatMap((segment) => this.writeSegment(segment))];
  }

  private isHolder(entry: HeaderEntry): boolean {
    return this.content.holders.get(entry.key) === entry;
  }

  private writeSegment(segment: Segment, isParent = false): string[] {
    const { entry, lead, lines } = segment;
    const { key, value } = entry;
    const next = this.frontmatter[key];
    const isHolder = this.isHolder(entry);
    const removed = next === undefined || (next === null && this.content.data[key] !== null);
    if (isHolder) this.handled.add(key);
    const outerIndent = this.content.holders.get(key)?.indent ?? -1;
    if (!isHolder && (!removed || (entry.indent > outerIndent && !makesPrivate(entry)))) return [...lead, ...lines];
    if (isHolder && !removed && sameValue(value, next)) {
      for (const other of segment.absorbed) {
        if (sameValue(this.content.data[other], this.frontmatter[other])) this.handled.add(other);
      }
      return [...lead, ...lines];
    }
    const renamed = removed && isHolder && !isParent ? this.renamed(segment) : null;
    if (renamed) return [...lead, ...renamed];
    for (const other of segment.absorbed) this.handled.add(other);
    if (!removed) return [...lead, ...unreadAsComments(segment), ...this.rewrite(segment, next)];
    if (isParent) return [...lead, ...lines];
    // What someone wrote beside a key isn't shown anywhere, so it must not go with it unseen.
    return [...lead.filter((line) => line.trim() !== ""), ...unreadAsComments(segment), ...listComments(segment)];
  }

  /**
   * The lines of a key that has another name now: its value stays as it was written. Written anew, 007 would become 7,
   * and a long number another one. Null when the key is gone with its value.
   */
  private renamed({ entry, lines, absorbed }: Segment): string[] | null {
    const { key, value, indent } = entry;
    if (value === null || rankOf(key) >= 0 || absorbed.length > 0) return null;
    const isSame = (other: string) =>
      !this.handled.has(other) &&
      !this.content.holders.has(other) &&
      rankOf(other) < 0 &&
      sameValue(value, this.frontmatter[other]);
    const name = Object.keys(this.frontmatter).find(isSame);
    const [first = "", ...rest] = lines;
    const line = first.trimEnd();
    const written = splitKeyLine(line)?.value;
    if (name === undefined || written === undefined || !line.endsWith(written)) return null;
    this.handled.add(name);
    const [named = ""] = writeKey(name, "x", indent);
    return [`${named.slice(0, -1)}${written}`.trimEnd() + first.slice(line.length), ...rest];
  }

  private rewrite(segment: Segment, next: FrontmatterValue): string[] {
    const { entry, lines } = segment;
    const isBlockList = Array.isArray(entry.value) && lines[0]!.trim().endsWith(":");
    if (isBlockList && Array.isArray(next) && next.length > 0 && ![...entry.value, ...next].some(isObject)) {
      return this.rewriteBlockList(entry.value, lines.slice(0, entry.end - entry.line), next);
    }
    if (!isBlockList && Array.isArray(entry.value) && Array.isArray(next) && !next.some(isObject)) {
      return this.rewriteInlineList(segment, next);
    }
    const written = writeKey(entry.key, next, entry.indent);
    // To other programs "|" adds a line break that a text with "|-" doesn't have.
    if (/:\s*\|-\s*$/.test(lines[0]!) && written[0]!.endsWith(": |")) written[0] += "-";
    return [...listComments(segment), ...this.fresh(written)];
  }

  /** The items that stay in a list on one line are written as they were: other programs may read numbers there. */
  private rewriteInlineList({ entry, lines }: Segment, next: readonly FrontmatterValue[]): string[] {
    const { key, indent, line, end } = entry;
    const written = lines.slice(0, end - line).map((text) => text.trim());
    const old = inlineListItems((splitKeyLine(written.join(" "))?.value ?? "").replace(ANCHOR, ""));
    const isBracketed = old.length > 0 && /^[^"']*:\s*(?:&\S+\s+)?\[/.test(written[0]!);
    const kept = new Map(
      old.filter((item) => isBracketed || BARE_SCALAR.test(item.written)).map((item) => [item.value, item.written]),
    );
    const holdsNumbers = key !== "tags" && old.some((item) => BARE_SCALAR.test(item.written));
    const items = next.map((item) => {
      if (typeof item !== "string") return writeInlineItem(item);
      return kept.get(item) ?? (holdsNumbers && BARE_SCALAR.test(item) ? item : writeInlineItem(item));
    });
    const [empty = ""] = writeKey(key, [], indent);
    return this.fresh([`${empty.slice(0, -1)}${items.join(", ")}]`]);
  }

  /** A list with an item on each line keeps that form, and the lines of the items that stay. */
  private rewriteBlockList(
    old: readonly FrontmatterValue[],
    lines: readonly string[],
    next: readonly FrontmatterValue[],
  ): string[] {
    const itemLines = lines.slice(1).filter((line) => line.trim().startsWith("- "));
    const indent = " ".repeat(indentOf(itemLines[0]!));
    const kept = new Map(old.map((item, index) => [item, itemLines[index]!]));
    const comments = lines.slice(1).filter((line) => line.trim().startsWith("#"));
    const items = next.map((item) => kept.get(item) ?? this.fresh([`${indent}- ${writeListItem(item)}`])[0]!);
    return [lines[0]!, ...items, ...comments];
  }
}

/** A value in a form that the reader doesn't know was never shown whole. Replaced, it stays in the file as a comment. */
function unreadAsComments({ entry, lines }: Segment): string[] {
  const hasUnreadLines = lines.slice(entry.end - entry.line).some((line) => line.trim() !== "");
  const hasUnreadTags = entry.key === "tags" && entry.value !== null && !Array.isArray(entry.value);
  if (!hasUnreadLines && !hasUnreadTags) return [];
  return lines.map((line) => `${" ".repeat(entry.indent)}# ${dedent(line, entry.indent)}`);
}

/** The comments among and after the items of a list. Deeper lines may be an item's text. */
function listComments({ entry, lines }: Segment): string[] {
  if (!Array.isArray(entry.value)) return [];
  const [, first = "", ...rest] = lines.slice(0, entry.end - entry.line);
  const comments = rest.filter((line) => line.trim().startsWith("#") && indentOf(line) <= indentOf(first));
  return comments.map((line) => " ".repeat(entry.indent) + line.trimStart());
}

function dedent(line: string, by: number): string {
  return line.slice(Math.min(by, indentOf(line)));
}

/** What other programs read as a number or a truth value. Within brackets it is text to us. */
const BARE_SCALAR = /^(?:true|false|-?(?:0|[1-9]\d*)(?:\.\d+)?)$/;

/** A text that keeps its last empty lines must not gain those of what now follows it. */
function joinUnits(units: readonly (readonly string[])[]): string[] {
  const joined: string[] = [];
  let growing = false;
  for (const lines of units) {
    const start = lines.findIndex((line) => line.trim() !== "");
    if (start < 0 && growing) continue;
    joined.push(...(growing ? lines.slice(start) : lines));
    if (start >= 0) growing = lines.some((line) => /:\s*\|\+\s*$/.test(line));
  }
  return joined;
}

/**
 * Other lines may refer to a value by the name before it. When it goes, the first of them takes both over: a reference
 * to nothing would make the whole header unreadable for others.
 */
function keepAnchors(source: readonly string[], lines: string[]): string[] {
  for (const line of source) {
    const written = splitKeyLine(line)?.value;
    const anchor = written && ANCHOR.exec(written)?.[0];
    if (!anchor || lines.some((kept) => kept === line || splitKeyLine(kept)?.value === written)) continue;
    const name = anchor.trim().slice(1);
    const reference = new RegExp(`(?<=[\\s[,])\\*${name.replace(/[^\p{L}\p{N}_]/gu, "\\$&")}(?=[\\s,\\]]|$)`);
    const first = lines.findIndex((text) => !isCommentOrBlank(text) && reference.test(text));
    if (first >= 0) lines[first] = lines[first]!.replace(reference, () => written);
  }
  return lines;
}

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

/** Whether a line added below a key is surely not taken for a part of its value. */
function isClosed({ root, nested }: Group): boolean {
  return nested.length === 0 && root.lines.slice(1).every((line) => line.trim().startsWith("- "));
}

function groupSegments(segments: readonly Segment[]): Group[] {
  const groups: { root: Segment; nested: Segment[] }[] = [];
  for (const segment of segments) {
    const last = groups.at(-1);
    if (last && segment.entry.indent > last.root.entry.indent) last.nested.push(segment);
    else groups.push({ root: segment, nested: [] });
  }
  return groups;
}

function sameFrontmatter(old: NoteFrontmatter, next: NoteFrontmatter): boolean {
  const keys = new Set([...Object.keys(old), ...Object.keys(next)]);
  for (const key of keys) {
    if (old[key] === null && next[key] === undefined) return false;
    if (!sameValue(old[key], next[key])) return false;
  }
  return true;
}

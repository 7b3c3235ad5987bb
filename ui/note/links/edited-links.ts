import { blocksOfLines } from "../text/line-blocks";
import { ownText } from "../text/own-text";
import { singleReplacementChange } from "../text/single-replacement";
import { holdsOnlyWikilinks } from "./link-destinations";
import { IndexedLink, type LinkAddresses, NOT_COUNTED } from "./outgoing-links";
import type { LinkLocation, WikilinkSpan } from "./records";
import { findWikilinks } from "./wikilinks";

/** What an edit made of the links of a body. */
export interface EditedLinks {
  /** All of them, in the order in which they first stand there. */
  readonly links: readonly IndexedLink[];
  /** Those of the changed lines, as they were and as they are. */
  readonly before: readonly IndexedLink[];
  readonly after: readonly IndexedLink[];
  /** Those that only stand in other lines now. */
  readonly moved: readonly IndexedLink[];
}

/**
 * Brings the links of a long body in line with an edit by reading the changed lines alone. Gives null where other links
 * than wikilinks, or code, may matter too: then the whole body has to be read.
 */
export function editLinks(
  links: readonly IndexedLink[],
  before: string,
  after: string,
  addresses: LinkAddresses,
): EditedLinks | null {
  const edit = changedLines(before, after);
  if (!edit) return null;
  if (edit.lines.length === 0) return { links, before: [], after: [], moved: [] };
  const isPlain = (text: string) => holdsOnlyWikilinks(text, links);
  if (!isPlain(after) || !edit.lines.every((line) => isPlain(line.before))) return null;
  const [gone, come] = [new Map<string, Occurrence[]>(), new Map<string, Occurrence[]>()];
  let isSameOrder = true;
  for (const line of edit.lines) {
    const [old, now] = [findWikilinks(line.before), findWikilinks(line.after)];
    if ([...old, ...now].some(({ raw }) => raw !== raw.trim())) return null;
    isSameOrder &&= old.length === now.length && old.every(({ raw }, at) => raw === now[at]!.raw);
    addOccurrences(gone, old, line.before, line.number);
    addOccurrences(come, now, line.after, line.number);
  }

  const touched = new Set([...gone.keys(), ...come.keys()]);
  const olds = new Map<string, IndexedLink>();
  if (touched.size > 0) for (const link of links) if (touched.has(link.raw)) olds.set(link.raw, link);
  const news = new Map<string, IndexedLink>();
  for (const raw of touched) {
    const old = olds.get(raw);
    const left = (old?.occurrenceCount ?? 0) - (gone.get(raw)?.length ?? 0);
    // The links are of another text.
    if (left < 0) return null;
    const occurrences = come.get(raw) ?? [];
    if (left + occurrences.length === 0) continue;
    const link = withOccurrences(raw, old, left, occurrences, edit, addresses);
    if (!link) return null;
    news.set(raw, link);
  }

  const others = () => links.filter(({ raw }) => !touched.has(raw));
  const edited = isSameOrder ? links.map((link) => news.get(link.raw) ?? link) : inOrder(after, others(), news);
  const isMoved = (link: IndexedLink) => !touched.has(link.raw) && link.moveLines(edit.last, edit.added);
  const moved = edit.added === 0 ? [] : edited.filter(isMoved);
  return { links: edited, before: [...olds.values()], after: [...news.values()], moved };
}

interface Edit {
  /** The changed lines, or all between the first and the last of them where lines have come or gone. */
  readonly lines: readonly { readonly number: number; readonly before: string; readonly after: string }[];
  /** Whether a line is among them, as it was numbered. */
  isChanged(line: number): boolean;
  /** The last one, as it was numbered. */
  readonly last: number;
  /** How many more lines there are now. */
  readonly added: number;
}

/** With more than this to compare, reading the whole body isn't slower. */
const MAX_CHANGED_LENGTH = 256 * 1024;

function changedLines(before: string, after: string): Edit | null {
  const change = singleReplacementChange(before, after);
  if (!change) return { lines: [], last: 0, added: 0, isChanged: () => false };
  const start = change.from === 0 ? 0 : before.lastIndexOf("\n", change.from - 1) + 1;
  const lineFeed = before.indexOf("\n", change.to);
  const end = lineFeed < 0 ? before.length : lineFeed;
  const [old, now] = [before.slice(start, end), after.slice(start, end + after.length - before.length)];
  const first = countLineFeeds(before.slice(0, start)) + 1;
  const count = countLineFeeds(old);
  const added = countLineFeeds(now) - count;
  const last = first + count;
  if (added !== 0) {
    const isShort = old.length + now.length <= MAX_CHANGED_LENGTH;
    const isChanged = (line: number) => line >= first && line <= last;
    return isShort ? { lines: [{ number: first, before: old, after: now }], last, added, isChanged } : null;
  }
  // A link may have got another name wherever it stands.
  const nowLines = now.split("\n");
  const lines = old.split("\n").flatMap((line, at) => {
    const next = nowLines[at]!;
    return line === next ? [] : [{ number: first + at, before: line, after: next }];
  });
  const length = lines.reduce((sum, line) => sum + line.before.length + line.after.length, 0);
  if (length > MAX_CHANGED_LENGTH) return null;
  const numbers = new Set(lines.map(({ number }) => number));
  return { lines, last, added, isChanged: (line) => numbers.has(line) };
}

interface Occurrence extends LinkLocation {
  readonly isTransclusion: boolean;
}

/** The link with other occurrences in the changed lines. Null when it is both embedded and not. */
function withOccurrences(
  raw: string,
  old: IndexedLink | undefined,
  left: number,
  come: readonly Occurrence[],
  { isChanged, last, added }: Edit,
  addresses: LinkAddresses,
): IndexedLink | null {
  const isTransclusion = come[0]?.isTransclusion ?? old?.hasTransclusion ?? false;
  const isMixed =
    come.some((occurrence) => occurrence.isTransclusion !== isTransclusion) ||
    (left > 0 && (old!.hasTransclusion !== isTransclusion || old!.hasWikilink === isTransclusion));
  if (isMixed) return null;
  const link = new IndexedLink(raw, addresses, NOT_COUNTED);
  const known = old?.locations ?? [];
  if (old && known.length !== old.occurrenceCount) {
    link.countWithoutLines(isTransclusion, left + come.length);
    return link;
  }
  const stayed = known
    .filter(({ line }) => !isChanged(line))
    .map(({ line, lineText }) => ({ line: line > last ? line + added : line, lineText }));
  const locations: readonly LinkLocation[] = [...stayed, ...come].sort((a, b) => a.line - b.line);
  for (const { line, lineText } of locations) link.addOccurrence(isTransclusion, line, lineText);
  return link;
}

/** Adds the links of some lines by their text. */
function addOccurrences(
  groups: Map<string, Occurrence[]>,
  spans: readonly WikilinkSpan[],
  text: string,
  firstLine: number,
): void {
  let [line, lineStart, lineText] = [firstLine, 0, ""];
  for (const { raw, start, isTransclusion } of spans) {
    for (let end = text.indexOf("\n", lineStart); end >= 0 && end < start; end = text.indexOf("\n", lineStart)) {
      line += 1;
      lineStart = end + 1;
      lineText = "";
    }
    if (lineText === "") {
      const end = text.indexOf("\n", lineStart);
      lineText = ownText(text.slice(lineStart, end < 0 ? undefined : end).replace(/\r$/, ""));
    }
    const group = groups.get(raw);
    const occurrence = { line, lineText, isTransclusion };
    if (group) group.push(occurrence);
    else groups.set(raw, [occurrence]);
  }
}

/** Puts links among others, in the order in which they first stand in a body. */
function inOrder(
  body: string,
  others: readonly IndexedLink[],
  links: ReadonlyMap<string, IndexedLink>,
): readonly IndexedLink[] {
  const ordered: IndexedLink[] = [];
  const left = new Map(links);
  let next = 0;
  for (const block of blocksOfLines(body)) {
    if (left.size === 0) break;
    for (const { raw } of findWikilinks(block)) {
      const link = left.get(raw);
      if (link) {
        ordered.push(link);
        left.delete(raw);
      } else if (others[next]?.raw === raw) ordered.push(others[next++]!);
    }
  }
  return ordered.concat(others.slice(next));
}

function countLineFeeds(text: string): number {
  let count = 0;
  for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) count += 1;
  return count;
}

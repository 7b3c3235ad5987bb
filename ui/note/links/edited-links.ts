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
  const change = singleReplacementChange(before, after);
  if (!change) return { links, before: [], after: [], moved: [] };
  const start = change.from === 0 ? 0 : before.lastIndexOf("\n", change.from - 1) + 1;
  const lineFeed = before.indexOf("\n", change.to);
  const end = lineFeed < 0 ? before.length : lineFeed;
  const lines = {
    old: before.slice(start, end),
    new: after.slice(start, end + after.length - before.length),
  };
  const isPlain = (text: string) => holdsOnlyWikilinks(text, links);
  if (!isPlain(lines.old) || !isPlain(after)) return null;
  const [gone, come] = [findWikilinks(lines.old), findWikilinks(lines.new)];
  if ([...gone, ...come].some(({ raw }) => raw !== raw.trim())) return null;

  const first = countLineFeeds(before.slice(0, start)) + 1;
  const region = { first, last: first + countLineFeeds(lines.old), added: 0 };
  region.added = countLineFeeds(lines.new) - countLineFeeds(lines.old);
  const touched = new Set([...gone, ...come].map(({ raw }) => raw));
  const olds = new Map<string, IndexedLink>();
  if (touched.size > 0) for (const link of links) if (touched.has(link.raw)) olds.set(link.raw, link);
  const news = new Map<string, IndexedLink>();
  const comeByText = groupByText(come, lines.new, first);
  const goneByText = groupByText(gone, lines.old, first);
  for (const raw of touched) {
    const old = olds.get(raw);
    const left = (old?.occurrenceCount ?? 0) - (goneByText.get(raw)?.length ?? 0);
    // The links are of another text.
    if (left < 0) return null;
    const link = withOccurrences(raw, old, left, comeByText.get(raw) ?? [], region, addresses);
    if (link === "mixed") return null;
    if (link) news.set(raw, link);
  }

  const isSameOrder = gone.length === come.length && gone.every(({ raw }, at) => raw === come[at]!.raw);
  const edited = isSameOrder
    ? links.map((link) => news.get(link.raw) ?? link)
    : inOrder(
        after,
        links.filter(({ raw }) => !touched.has(raw)),
        news,
      );
  const moved =
    region.added === 0
      ? []
      : edited.filter((link) => !touched.has(link.raw) && link.moveLines(region.last, region.added));
  return { links: edited, before: [...olds.values()], after: [...news.values()], moved };
}

interface Region {
  /** The changed lines, as they were numbered. */
  readonly first: number;
  readonly last: number;
  /** How many more there are now. */
  readonly added: number;
}

interface Occurrence extends LinkLocation {
  readonly isTransclusion: boolean;
}

/** The link with other occurrences in the changed lines; null when it has none any more. */
function withOccurrences(
  raw: string,
  old: IndexedLink | undefined,
  left: number,
  come: readonly Occurrence[],
  { first, last, added }: Region,
  addresses: LinkAddresses,
): IndexedLink | null | "mixed" {
  if (left + come.length === 0) return null;
  const isTransclusion = come[0]?.isTransclusion ?? old?.hasTransclusion ?? false;
  const isMixed =
    come.some((occurrence) => occurrence.isTransclusion !== isTransclusion) ||
    (left > 0 && (old!.hasTransclusion !== isTransclusion || old!.hasWikilink === isTransclusion));
  if (isMixed) return "mixed";
  const link = new IndexedLink(raw, addresses, NOT_COUNTED);
  const known = old?.locations ?? [];
  const areLinesKnown = old === undefined || known.length === old.occurrenceCount;
  if (!areLinesKnown) {
    link.countWithoutLines(isTransclusion, left + come.length);
    return link;
  }
  const add = ({ line, lineText }: LinkLocation) => link.addOccurrence(isTransclusion, line, lineText);
  for (const location of known) if (location.line < first) add(location);
  for (const location of come) add(location);
  for (const { line, lineText } of known) if (line > last) add({ line: line + added, lineText });
  return link;
}

function groupByText(spans: readonly WikilinkSpan[], text: string, firstLine: number): Map<string, Occurrence[]> {
  const groups = new Map<string, Occurrence[]>();
  let [line, lineStart, lineText] = [firstLine, 0, ""];
  for (const { raw, start, isTransclusion } of spans) {
    for (let end = text.indexOf("\n", lineStart); end >= 0 && end < start; end = text.indexOf("\n", lineStart)) {
      line += 1;
      lineStart = end + 1;
      lineText = "";
    }
    lineText ||= ownText(text.slice(lineStart).split("\n", 1)[0]!.replace(/\r$/, ""));
    const group = groups.get(raw);
    const occurrence = { line, lineText, isTransclusion };
    if (group) group.push(occurrence);
    else groups.set(raw, [occurrence]);
  }
  return groups;
}

const BLOCK_LENGTH = 64 * 1024;

/** Puts links among others, in the order in which they first stand in a body. */
function inOrder(
  body: string,
  others: readonly IndexedLink[],
  links: ReadonlyMap<string, IndexedLink>,
): readonly IndexedLink[] {
  const ordered: IndexedLink[] = [];
  const left = new Map(links);
  let next = 0;
  for (let from = 0; from < body.length && left.size > 0; ) {
    const lineFeed = body.indexOf("\n", from + BLOCK_LENGTH);
    const to = lineFeed < 0 ? body.length : lineFeed + 1;
    for (const { raw } of findWikilinks(body.slice(from, to))) {
      const link = left.get(raw);
      if (link) {
        ordered.push(link);
        left.delete(raw);
      } else if (others[next]?.raw === raw) ordered.push(others[next++]!);
    }
    from = to;
  }
  return ordered.concat(others.slice(next));
}

function countLineFeeds(text: string): number {
  let count = 0;
  for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) count += 1;
  return count;
}

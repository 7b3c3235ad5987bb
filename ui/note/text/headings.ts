import { closesFence, type Fence, isInFence, openFence, openItemFence } from "./fences";
import { beginsComment } from "./raw-blocks";
import { withoutReturn } from "./source-lines";

/** A heading line that begins with `#`. Offsets are those within the line. */
export interface AtxHeading {
  readonly level: number;
  readonly indent: number;
  readonly hashFrom: number;
  readonly hashTo: number;
  readonly contentFrom: number;
  readonly contentTo: number;
  readonly text: string;
}

export interface MarkdownLineClass {
  readonly fenced: boolean;
  readonly opens: boolean;
  readonly closes: boolean;
  readonly heading: AtxHeading | null;
  /** The fence left open after the line. */
  readonly openFence: Fence | null;
}

export interface FencedRange {
  readonly lineStart: number;
  readonly lineEnd: number;
  readonly closed: boolean;
  readonly fence: Fence;
}

export interface HeadingAtLine extends AtxHeading {
  readonly lineStart: number;
}

export interface MarkdownLineScan {
  readonly lines: readonly string[];
  /** One byte for each line, 1 when it belongs to fenced code, its fences included. */
  readonly fenced: Uint8Array;
  readonly fences: readonly FencedRange[];
  readonly headings: readonly HeadingAtLine[];
}

export interface HeadingOutlineNode {
  readonly type: "heading" | "bulleted-heading";
  readonly level: number;
  readonly text: string;
  readonly lineStart: number;
  /** The line before the next heading of any level. */
  readonly lineEnd: number;
  readonly children: readonly HeadingOutlineNode[];
}

export function parseAtxHeadingLine(line: string): AtxHeading | null {
  const text = withoutReturn(line);
  const match = /^( {0,3})(#{1,6})(?=[ \t]|$)/.exec(text);
  if (!match) return null;
  const indent = match[1]!.length;
  const level = match[2]!.length;
  let contentFrom = indent + level;
  while (isBlank(text[contentFrom])) contentFrom += 1;
  let contentTo = text.length;
  while (contentTo > contentFrom && isBlank(text[contentTo - 1])) contentTo -= 1;
  let closing = contentTo;
  while (closing > contentFrom && text[closing - 1] === "#") closing -= 1;
  if (closing < contentTo && (closing === contentFrom || isBlank(text[closing - 1]))) {
    contentTo = closing;
    while (contentTo > contentFrom && isBlank(text[contentTo - 1])) contentTo -= 1;
  }
  return {
    level,
    indent,
    hashFrom: indent,
    hashTo: indent + level,
    contentFrom,
    contentTo,
    text: text.slice(contentFrom, contentTo),
  };
}

/** The heading line with another level's hashes, all else as it was; null for a line that is no heading. */
export function rewriteHeadingLevel(line: string, level: number): string | null {
  const heading = parseAtxHeadingLine(line);
  return heading && line.slice(0, heading.hashFrom) + "#".repeat(level) + line.slice(heading.hashTo);
}

/** Says what a line is, given the fence that the lines before it left open. Code within a list item is text of the item. */
export function classifyMarkdownLine(line: string, fence: Fence | null): MarkdownLineClass {
  const text = { fenced: false, opens: false, closes: false, heading: null };
  if (fence?.indent !== undefined) {
    if (!isInFence(line, fence)) return classifyMarkdownLine(line, null);
    return { ...text, openFence: closesFence(line, fence) ? null : fence };
  }
  if (fence) {
    const closes = closesFence(line, fence);
    return { fenced: true, opens: false, closes, heading: null, openFence: closes ? null : fence };
  }
  const opened = openFence(line);
  if (opened) return { fenced: true, opens: true, closes: false, heading: null, openFence: opened };
  return { ...text, heading: parseAtxHeadingLine(line), openFence: openItemFence(line) };
}

/** Finds the fenced code and the headings outside it and outside comments, in a body or in its lines. */
export function scanFencesAndHeadings(source: string | readonly string[]): MarkdownLineScan {
  const lines = (typeof source === "string" ? source.split("\n") : source).map(withoutReturn);
  const fenced = new Uint8Array(lines.length);
  const fences: FencedRange[] = [];
  const headings: HeadingAtLine[] = [];
  let open: { lineStart: number; fence: Fence } | null = null;
  let fence: Fence | null = null;
  let isInComment = false;
  const lastEnd = lines.findLastIndex((line) => line.includes("-->"));
  lines.forEach((line, lineStart) => {
    if (isInComment) {
      isInComment = !line.includes("-->");
      return;
    }
    const found = classifyMarkdownLine(line, fence);
    fence = found.openFence;
    if (found.fenced) fenced[lineStart] = 1;
    if (found.heading) headings.push({ ...found.heading, lineStart });
    isInComment = lineStart < lastEnd && !found.fenced && !fence && beginsComment(line);
    if (found.opens) open = { lineStart, fence: found.openFence! };
    if (found.closes && open) {
      fences.push({ lineStart: open.lineStart, lineEnd: lineStart + 1, closed: true, fence: open.fence });
      open = null;
    }
  });
  const unclosed = open as { lineStart: number; fence: Fence } | null;
  if (unclosed) fences.push({ ...unclosed, lineEnd: lines.length, closed: false });
  return { lines, fenced, fences, headings };
}

/** For each heading the last line of its own text, and the last line of its section with all below it. */
export function computeHeadingExtents(
  headings: readonly { readonly lineStart: number; readonly level: number }[],
  lineCount: number,
): { bodyEnd: number[]; sectionEnd: number[] } {
  const bodyEnd = headings.map((_, index) => (headings[index + 1]?.lineStart ?? lineCount) - 1);
  const sectionEnd = headings.map(() => lineCount - 1);
  const open: number[] = [];
  headings.forEach(({ level, lineStart }, index) => {
    while (open.length > 0 && headings[open.at(-1)!]!.level >= level) sectionEnd[open.pop()!] = lineStart - 1;
    open.push(index);
  });
  return { bodyEnd, sectionEnd };
}

/** The headings of a body as a tree. */
export function parseHeadingOutline(body: string, { includeBulleted = false } = {}): HeadingOutlineNode[] {
  const { lines, fenced, headings } = scanFencesAndHeadings(body);
  const entries: Omit<HeadingOutlineNode, "lineEnd" | "children">[] = headings.map(({ level, text, lineStart }) => ({
    type: "heading",
    level,
    text,
    lineStart,
  }));
  if (includeBulleted) {
    lines.forEach((line, lineStart) => {
      const found = fenced[lineStart] ? null : parseBulletedHeading(line);
      if (found && found.text !== "") entries.push({ type: "bulleted-heading", ...found, lineStart });
    });
    entries.sort((a, b) => a.lineStart - b.lineStart);
  }
  const roots: HeadingOutlineNode[] = [];
  const open: { level: number; children: HeadingOutlineNode[] }[] = [];
  entries.forEach((entry, index) => {
    const children: HeadingOutlineNode[] = [];
    const node = { ...entry, lineEnd: (entries[index + 1]?.lineStart ?? lines.length) - 1, children };
    while (open.length > 0 && open.at(-1)!.level >= entry.level) open.pop();
    (open.at(-1)?.children ?? roots).push(node);
    open.push(node);
  });
  return roots;
}

/** The heading that a list item consists of, as in `- ## Aims`, or null. */
export function parseBulletedHeading(line: string): { level: number; text: string } | null {
  const marker = /^[ \t]*(?:[-*+]|\d{1,9}[.)])[ \t]+/.exec(line);
  const heading = marker && parseAtxHeadingLine(line.slice(marker[0].length));
  return heading && { level: heading.level, text: heading.text };
}

/**
 * Finds headings by what links call them. The answer is the first heading that the name fits, behind those above it
 * that the name tells, too.
 */
export function headingFinder(body: string): (name: string) => readonly HeadingOutlineNode[] {
  const find = headingsByName([...eachHeading(parseHeadingOutline(body))]);
  return (name) => find(name)[0] ?? [];
}

/** A heading without the anchors that stand in its text. */
interface CleanHeading {
  readonly level: number;
  readonly text: string;
}

/**
 * The rule for all that names headings: by their text, by their names in Markdown links, and written more freely, as
 * "our goals". "Aims#First year" is the heading "First year" below "Aims". Whatever fits a name is found, in the order
 * of the text, each with a heading for every part of the name.
 */
export function headingsByName<Heading extends CleanHeading>(
  headings: readonly Heading[],
): (name: string) => readonly (readonly Heading[])[] {
  let maps: readonly HeadingMap<Heading>[] | null = null;
  return (name) => {
    maps ??= mapHeadings(headings);
    const [byText, byLinkName, byLooseName] = maps;
    const found =
      byText!.get(name.trim()) ?? byLinkName!.get(name.trim().toLowerCase()) ?? byLooseName!.get(looseName(name));
    if (found) return found.map((heading) => [heading]);
    return name.includes("#") ? findBelow(headings, name.split("#").map(looseName)) : [];
  };
}

type HeadingMap<Heading> = ReadonlyMap<string, readonly Heading[]>;

function mapHeadings<Heading extends CleanHeading>(headings: readonly Heading[]): readonly HeadingMap<Heading>[] {
  const maps = [new Map<string, Heading[]>(), new Map<string, Heading[]>(), new Map<string, Heading[]>()];
  for (const { heading, linkName } of withLinkNames(headings)) {
    for (const [at, name] of [heading.text, linkName, looseName(heading.text)].entries()) {
      const known = maps[at]!.get(name);
      if (known) known.push(heading);
      else maps[at]!.set(name, [heading]);
    }
  }
  return maps;
}

function findBelow<Heading extends CleanHeading>(
  headings: readonly Heading[],
  names: readonly string[],
): (readonly Heading[])[] {
  const parents: number[] = [];
  return headings.flatMap((heading, place) => {
    let parent = place - 1;
    while (parent >= 0 && headings[parent]!.level >= heading.level) parent = parents[parent]!;
    parents.push(parent);
    if (looseName(heading.text) !== names.at(-1)) return [];
    const path = [heading];
    for (let at = parent; at >= 0 && path.length < names.length; at = parents[at]!) {
      if (looseName(headings[at]!.text) === names.at(-1 - path.length)) path.unshift(headings[at]!);
    }
    return path.length === names.length ? [path] : [];
  });
}

/** Letter case, blanks, formats and signs that a link can't hold, or that other programs leave out, make no difference. */
function looseName(heading: string): string {
  return heading
    .toLowerCase()
    .replace(/[*_`~]/g, "")
    .replace(/(?:[\s|^#[\]\\:]|%%)+/g, " ")
    .trim();
}

/** The text of a heading as a link can name it: some signs would end the link, or begin another part of it. */
export function linkableHeading(heading: string): string {
  return heading
    .replace(/[|^#[\]\\]+/g, " ")
    .replace(/\s+/g, " ")
    .trim();
}

/** The headings in their order, each with its name in Markdown links. */
export function listHeadingNames(body: string): { readonly text: string; readonly linkName: string }[] {
  const headings = [...eachHeading(parseHeadingOutline(body))];
  return withLinkNames(headings).map(({ heading, linkName }) => ({ text: heading.text, linkName }));
}

function withLinkNames<Heading extends CleanHeading>(
  headings: readonly Heading[],
): { readonly heading: Heading; readonly linkName: string }[] {
  const counts = new Map<string, number>();
  return headings.map((heading) => {
    const own = headingLinkName(heading.text);
    const count = counts.get(own) ?? 0;
    counts.set(own, count + 1);
    return { heading, linkName: count === 0 ? own : `${own}-${count}` };
  });
}

function* eachHeading(nodes: readonly HeadingOutlineNode[]): Iterable<HeadingOutlineNode> {
  for (const node of nodes) {
    yield { ...node, text: cleanHeadingText(node.text) };
    yield* eachHeading(node.children);
  }
}

function headingLinkName(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}\p{Pc}\- ]/gu, "")
    .replaceAll(" ", "-");
}

/** A heading's text without the anchors that links and mind maps leave in it. */
export function cleanHeadingText(text: string): string {
  return text
    .replace(/(?<![ \t])[ \t]*<!--mm:[a-z\d]{2,16}(?: bg=#[a-f\d]{6})?-->/gi, "")
    .replace(/(?<!\s)\s*<!--\^=[\w-]{8,}-->\s*$/, "")
    .replace(/(?<!\s)\s+\^[a-z\d-]+\s*$/i, "")
    .trim();
}

function isBlank(char: string | undefined): boolean {
  return char === " " || char === "\t";
}

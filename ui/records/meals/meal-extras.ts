import { type MarkdownLineScan, scanFencesAndHeadings } from "../../note/text/headings";
import { readListItem } from "./list-items";

/** More than that many are not counted. */
export const MAX_COUNTED_EXTRAS = 200;
const EXTRAS_HEADING = "## Also buy";
const HEADING_NAMES = /^(?:also buy|to buy|extras?):?$/i;

interface ExtrasSection {
  readonly start: number;
  readonly end: number;
}

/** Where a meal lists what to buy besides its recipe: from each such heading to the next heading. */
function findExtras(body: string): MarkdownLineScan & { readonly sections: readonly ExtrasSection[] } {
  const scan = scanFencesAndHeadings(body.replace(/\r\n?/g, "\n"));
  const { lines, headings } = scan;
  const sections = headings.flatMap(({ text, lineStart }, index) =>
    HEADING_NAMES.test(text) ? [{ start: lineStart, end: headings[index + 1]?.lineStart ?? lines.length }] : [],
  );
  return { ...scan, sections };
}

export function readMealExtras(body: string): string[] {
  const { lines, fenced, sections } = findExtras(body);
  return sections.flatMap(({ start, end }) =>
    lines
      .slice(start + 1, end)
      .flatMap((line, index) => (fenced[start + 1 + index] ? [] : (readListItem(line)?.text.trim() ?? []))),
  );
}

/** Each on one line, without the empty ones. */
export function normalizeMealExtras(extras: unknown): string[] {
  const listed: unknown[] = Array.isArray(extras) ? extras : [];
  return listed.flatMap((extra) => (typeof extra === "string" && extra.trim().replace(/\s+/g, " ")) || []);
}

/** The section of a new meal; empty without extras. */
export function writeMealExtras(extras: readonly string[]): string {
  const items = normalizeMealExtras(extras).map((extra) => `- ${extra}`);
  return items.length === 0 ? "" : `${[EXTRAS_HEADING, "", ...items].join("\n")}\n`;
}

/**
 * Puts new extras in place of the old ones. Those that were there before keep their ticks, and the remarks below them.
 * Whatever else somebody wrote among them stays.
 */
export function setMealExtras(body: string, extras: readonly string[]): string {
  const unified = body.replace(/\r\n?/g, "\n");
  const { lines, fenced, fences, sections } = findExtras(unified.trimEnd());
  if (sections.length === 0) {
    if (normalizeMealExtras(extras).length === 0) return unified;
    // What follows a fence that never closes is all code, and a list within it would never be found.
    const at = fences.find(({ closed }) => !closed)?.lineStart ?? lines.length;
    const parts = [lines.slice(0, at).join("\n"), writeMealExtras(extras), lines.slice(at).join("\n")];
    return `${parts
      .map((part) => part.trimEnd())
      .filter(Boolean)
      .join("\n\n")}\n`;
  }
  const contents = sections.map(({ start, end }) =>
    readContent(lines.slice(start + 1, end), fenced.subarray(start + 1, end)),
  );
  const items = listExtras(
    normalizeMealExtras(extras),
    contents.flatMap((content) => content.items),
  );
  const result: string[] = [];
  let from = 0;
  sections.forEach(({ start, end }, index) => {
    result.push(...lines.slice(from, start));
    const { before, after } = contents[index]!;
    const parts = [before, index === 0 ? items : [], after].map(withoutOuterBlanks).filter((part) => part.length > 0);
    if (parts.length > 0) result.push(lines[start]!, "", ...parts.flatMap((part) => [...part, ""]));
    from = end;
  });
  result.push(...lines.slice(from));
  const text = withoutOuterBlanks(result).join("\n");
  return text === "" ? "" : `${text}\n`;
}

/** The line of an item, and those below it that belong to it. */
type ItemLines = readonly [first: string, ...remarks: string[]];

/** The lines of the extras: as they were, where they were there before. */
function listExtras(extras: readonly string[], held: readonly ItemLines[]): string[] {
  const names = held.map(([first]) => normalizeMealExtras([readListItem(first)?.text])[0]);
  let last = -2;
  let outdent = 0;
  return extras.flatMap((extra) => {
    const at = names.indexOf(extra);
    if (at < 0) {
      last = -2;
      return [`- ${extra}`];
    }
    const lines = held[at]!;
    // What stood below an item that is gone would be code, or belong to another one.
    const indent = lines[0].search(/\S/);
    outdent = at === last + 1 ? Math.min(outdent, indent) : indent;
    last = at;
    delete names[at];
    return lines.map((line) => line.slice(Math.min(outdent, line.search(/\S/))));
  });
}

/** The items of a section, and what else stands there, before and after the place of the first. */
function readContent(
  lines: readonly string[],
  fenced: Uint8Array,
): { readonly items: ItemLines[]; readonly before: string[]; readonly after: string[] } {
  const before: string[] = [];
  const after: string[] = [];
  const items: [string, ...string[]][] = [];
  let isInItem = false;
  for (const [index, line] of lines.entries()) {
    const isItem = !fenced[index] && /^\s*(?:[-*+]|\d+[.)])(?:\s|$)/.test(line);
    isInItem = isItem || (isInItem && !fenced[index] && /^\s+\S/.test(line));
    if (isItem) items.push([line]);
    else if (isInItem) items.at(-1)!.push(line);
    else (items.length > 0 ? after : before).push(line);
  }
  return items.length > 0 ? { items, before, after } : { items, before: [], after: before };
}

function withoutOuterBlanks(lines: readonly string[]): string[] {
  const isText = (line: string) => line.trim() !== "";
  const first = lines.findIndex(isText);
  return first < 0 ? [] : lines.slice(first, lines.findLastIndex(isText) + 1);
}

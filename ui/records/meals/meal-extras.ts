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

/** Puts new extras in place of the old ones. Whatever else somebody wrote among them stays. */
export function setMealExtras(body: string, extras: readonly string[]): string {
  const items = normalizeMealExtras(extras).map((extra) => `- ${extra}`);
  const unified = body.replace(/\r\n?/g, "\n");
  const { lines, fenced, fences, sections } = findExtras(unified.trimEnd());
  if (sections.length === 0) {
    if (items.length === 0) return unified;
    // What follows a fence that never closes is all code, and a list within it would never be found.
    const at = fences.find(({ closed }) => !closed)?.lineStart ?? lines.length;
    const parts = [lines.slice(0, at).join("\n"), writeMealExtras(extras), lines.slice(at).join("\n")];
    return `${parts
      .map((part) => part.trimEnd())
      .filter(Boolean)
      .join("\n\n")}\n`;
  }
  const result: string[] = [];
  let from = 0;
  sections.forEach(({ start, end }, index) => {
    result.push(...lines.slice(from, start));
    const { before, after } = withoutItems(lines.slice(start + 1, end), fenced.subarray(start + 1, end));
    const parts = [before, index === 0 ? items : [], after].map(withoutOuterBlanks).filter((part) => part.length > 0);
    if (parts.length > 0) result.push(lines[start]!, "", ...parts.flatMap((part) => [...part, ""]));
    from = end;
  });
  result.push(...lines.slice(from));
  const text = withoutOuterBlanks(result).join("\n");
  return text === "" ? "" : `${text}\n`;
}

/** What else stands in a section, before and after the place of its first item. */
function withoutItems(lines: readonly string[], fenced: Uint8Array): { before: string[]; after: string[] } {
  const before: string[] = [];
  const after: string[] = [];
  let hasItems = false;
  let isInItem = false;
  for (const [index, line] of lines.entries()) {
    const isItem: boolean = /^\s*(?:[-*+]|\d+[.)])(?:\s|$)/.test(line) || (isInItem && /^\s+\S/.test(line));
    isInItem = isItem && !fenced[index];
    hasItems ||= isInItem;
    if (!isInItem) (hasItems ? after : before).push(line);
  }
  return hasItems ? { before, after } : { before: [], after: before };
}

function withoutOuterBlanks(lines: readonly string[]): string[] {
  const isText = (line: string) => line.trim() !== "";
  const first = lines.findIndex(isText);
  return first < 0 ? [] : lines.slice(first, lines.findLastIndex(isText) + 1);
}

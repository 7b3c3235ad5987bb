/*
 * Builds lookup tables over a list of headings: groups by trimmed text, headings by line, and the
 * place of a heading in the list. The tables hold the same objects as the list.
 */
import { type AtxHeading, cleanHeadingText } from "../../../note/text/headings";
import type { ProjectionHeading, ProjectionIndex } from "./contracts";

/** Two headings with the same key are one to a link. */
export function headingIdentity(text: string): string {
  return text.trim();
}

export function projectionHeading({ level, text }: AtxHeading, lineStart: number): ProjectionHeading {
  return Object.freeze({ level, text: cleanHeadingText(text), sourceText: text, lineStart });
}

/** The headings of a body with all ways to find them. */
export function indexHeadings(
  headings: readonly ProjectionHeading[],
): Pick<ProjectionIndex, "headings" | "headingsByIdentity" | "headingsByLine" | "headingIndexes"> {
  // The places are keyed by object identity, so an equal copy of a heading finds none.
  return {
    headings,
    headingsByIdentity: groupBy(headings, ({ text }) => headingIdentity(text)),
    headingsByLine: new Map(headings.map((heading) => [heading.lineStart, heading])),
    headingIndexes: new Map(headings.map((heading, index) => [heading, index])),
  };
}

/**
 * Groups keep the order of the items, and keys that of their first item.
 */
export function groupBy<T>(items: readonly T[], keyOf: (item: T) => string): Map<string, T[]> {
  const groups = new Map<string, T[]>();
  for (const item of items) {
    const group = groups.get(keyOf(item));
    if (group) group.push(item);
    else groups.set(keyOf(item), [item]);
  }
  return groups;
}

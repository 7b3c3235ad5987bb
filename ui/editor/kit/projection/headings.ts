import { type AtxHeading, cleanHeadingText, headingsByName } from "../../../note/text/headings";
import type { ProjectionHeading } from "./contracts";

const finders = new WeakMap<readonly ProjectionHeading[], ReturnType<typeof headingsByName<ProjectionHeading>>>();

/** The headings that a link of this name may mean. */
export function findHeadings(headings: readonly ProjectionHeading[], name: string): readonly ProjectionHeading[] {
  const find = finders.get(headings) ?? headingsByName(headings);
  finders.set(headings, find);
  return find(name).map((path) => path.at(-1)!);
}

export function projectionHeading({ level, text }: AtxHeading, lineStart: number): ProjectionHeading {
  return Object.freeze({ level, text: cleanHeadingText(text), sourceText: text, lineStart });
}

/** The place among the headings of the one on a line; -1 when the line is none. */
export function headingPlaceAt(headings: readonly ProjectionHeading[], line: number): number {
  let low = 0;
  let high = headings.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (headings[middle]!.lineStart < line) low = middle + 1;
    else high = middle;
  }
  return headings[low]?.lineStart === line ? low : -1;
}

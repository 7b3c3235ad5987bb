import { type AtxHeading, cleanHeadingText } from "../../../note/text/headings";
import type { ProjectionHeading } from "./contracts";

/** Two headings with the same key are one to a link. */
export function headingIdentity(text: string): string {
  return text.trim();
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

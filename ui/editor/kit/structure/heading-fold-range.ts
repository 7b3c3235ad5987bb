import type { EditorState } from "@codemirror/state";
import type { FoldRange, StructureHeading } from "../contracts/structure";
import { getStructureIndex } from "./structure-index";

/** What folding hides below the heading on a position's line; null without a heading or without text below it. */
export function headingFoldRange(state: EditorState, position: number): FoldRange | null {
  const heading = headingAtLine(getStructureIndex(state).headings, state.doc.lineAt(position).number - 1);
  return heading && sectionFoldRange(state, heading);
}

/** The fold range of a heading that is already at hand. */
export function sectionFoldRange(state: EditorState, heading: StructureHeading): FoldRange | null {
  if (heading.sectionEnd <= heading.lineStart) return null;
  const to = state.doc.line(heading.sectionEnd + 1).to;
  return to > heading.to ? { from: heading.to, to } : null;
}

/** The heading on a line, counted from 0. */
export function headingAtLine(headings: readonly StructureHeading[], lineStart: number): StructureHeading | null {
  let low = 0;
  let high = headings.length - 1;
  while (low <= high) {
    const middle = (low + high) >> 1;
    const heading = headings[middle]!;
    if (heading.lineStart === lineStart) return heading;
    if (heading.lineStart < lineStart) low = middle + 1;
    else high = middle - 1;
  }
  return null;
}

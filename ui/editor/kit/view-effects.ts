import { StateEffect } from "@codemirror/state";
import type { ContentFilterCriterion, TextRange, ZoomBounds } from "./contracts/view-modes";

// What changes how an editor shows its text. None of them changes the text.

/** Shows only the heading or list item on a line, counted from 0, with all that stands below it. */
export const focusLine = StateEffect.define<{ readonly lineNumber: number }>();
export const leaveFocus = StateEffect.define<null>();

/** Hides headings deeper than a level, and the text below them. */
export const setStructureLevel = StateEffect.define<number>();
export const setStructureBounds = StateEffect.define<ZoomBounds | null>();
export const revealStructureRange = StateEffect.define<TextRange>({ map: mapRange });
export const hideStructureRange = StateEffect.define<TextRange>({ map: mapRange });

/** Shows only the text that meets a criterion; null shows everything. */
export const setFilterCriterion = StateEffect.define<ContentFilterCriterion | null>();
export const setFilterHeadingContext = StateEffect.define<boolean>();
export const toggleFilterGap = StateEffect.define<TextRange>({ map: mapRange });
export const revealFilterGapAt = StateEffect.define<number>({ map: (position, changes) => changes.mapPos(position) });

function mapRange(range: TextRange, changes: { mapPos(position: number, assoc?: number): number }): TextRange {
  return { from: changes.mapPos(range.from, 1), to: changes.mapPos(range.to, -1) };
}

import { foldEffect, unfoldEffect } from "@codemirror/language";
import type { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import type { FoldRange } from "../contracts/structure";
import type { TextRange } from "../contracts/view-modes";
import { listFoldedRanges } from "../hidden-ranges";
import { headingAtLine, sectionFoldRange } from "../structure/heading-fold-range";
import { getStructureIndex } from "../structure/structure-index";

/** Whether the caret stands in a heading with others below it that can be folded. */
export function hasSubheadings(state: EditorState): boolean {
  return subheadingSectionRanges(state).length > 0;
}

/** Folds or unfolds all headings below the one at the caret, and leaves its own section as it is. */
export function setSubheadingsFolded(view: EditorView, fold: boolean): boolean {
  const { state } = view;
  const folded = new Map<number, TextRange>(listFoldedRanges(state).map((range) => [range.from, range]));
  const effects = subheadingSectionRanges(state).flatMap((range) => {
    const current = folded.get(range.from);
    if (fold) return current ? [] : [foldEffect.of(range)];
    return current ? [unfoldEffect.of(current)] : [];
  });
  if (effects.length > 0) view.dispatch({ effects });
  return true;
}

/** What folds below the headings of the section at the caret, top to bottom. */
function subheadingSectionRanges(state: EditorState): FoldRange[] {
  const { headings } = getStructureIndex(state);
  const line = state.doc.lineAt(state.selection.main.head);
  const top = headingAtLine(headings, line.number - 1);
  const section = top && sectionFoldRange(state, top);
  if (!section) return [];
  return headings.flatMap((heading) => {
    if (heading.lineNumber <= line.number || heading.from > section.to) return [];
    const range = sectionFoldRange(state, heading);
    return range ? [{ from: range.from, to: Math.min(range.to, section.to) }] : [];
  });
}

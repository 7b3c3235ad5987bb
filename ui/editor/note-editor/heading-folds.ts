import { foldEffect, unfoldEffect } from "@codemirror/language";
import type { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import type { FoldRange } from "../kit/contracts/structure";
import { listFoldedRanges } from "../kit/hidden-ranges";
import { sectionFoldRange } from "../kit/structure/heading-fold-range";
import { getStructureIndex } from "../kit/structure/structure-index";

/** The folded headings of a document, named so that they are found again in another version of its text. */
export type FoldedHeadings = ReadonlySet<string>;

export function takeFoldedHeadings(state: EditorState): FoldedHeadings {
  const folded = new Set(listFoldedRanges(state).map(({ from }) => from));
  if (folded.size === 0) return new Set();
  return new Set(headingFolds(state).flatMap(({ identity, range }) => (folded.has(range.from) ? [identity] : [])));
}

/** Folds exactly the headings that were folded before. */
export function restoreFoldedHeadings(view: EditorView, headings: FoldedHeadings): void {
  const folded = new Map(listFoldedRanges(view.state).map((range) => [range.from, range]));
  if (headings.size === 0 && folded.size === 0) return;
  const effects = headingFolds(view.state).flatMap(({ identity, range }) => {
    const current = folded.get(range.from);
    if (headings.has(identity)) return current ? [] : [foldEffect.of(range)];
    return current ? [unfoldEffect.of(current)] : [];
  });
  if (effects.length > 0) view.dispatch({ effects });
}

/** Headings with the same text are told apart by their order. */
function headingFolds(state: EditorState): { identity: string; range: FoldRange }[] {
  const seen = new Map<string, number>();
  return getStructureIndex(state).headings.flatMap((heading) => {
    const count = seen.get(heading.text) ?? 0;
    seen.set(heading.text, count + 1);
    const range = sectionFoldRange(state, heading);
    return range ? [{ identity: JSON.stringify([heading.text, count]), range }] : [];
  });
}

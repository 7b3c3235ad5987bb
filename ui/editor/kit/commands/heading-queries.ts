import { foldEffect, unfoldEffect } from "@codemirror/language";
import type { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import type { FoldRange } from "../contracts/structure";
import type { TextRange } from "../contracts/view-modes";
import { listFoldedRanges } from "../hidden-ranges";
import { headingAtLine, sectionFoldRange } from "../structure/heading-fold-range";
import { getStructureIndex } from "../structure/structure-index";

export interface HeadingFoldEntry {
  readonly level: number;
  readonly foldRange: FoldRange;
  readonly folded: boolean;
}

/** The headings that have something to fold. */
export function headingFoldEntries(state: EditorState): HeadingFoldEntry[] {
  const folded = new Set(listFoldedRanges(state).map(({ from }) => from));
  return getStructureIndex(state).headings.flatMap((heading) => {
    const foldRange = sectionFoldRange(state, heading);
    return foldRange ? [{ level: heading.level, foldRange, folded: folded.has(foldRange.from) }] : [];
  });
}

/** For the start of each heading's line the way to it, as "# A > ## B". */
export function headingPathMap(state: EditorState): Map<number, string> {
  const paths = new Map<number, string>();
  const open: { readonly level: number; readonly path: string }[] = [];
  for (const { level, text, from } of getStructureIndex(state).headings) {
    while (open.length > 0 && open.at(-1)!.level >= level) open.pop();
    const own = `${"#".repeat(level)} ${text}`;
    const above = open.at(-1);
    const path = above ? `${above.path} > ${own}` : own;
    open.push({ level, path });
    paths.set(from, path);
  }
  return paths;
}

/** What folds below the headings of a section, top to bottom. */
export function subheadingSectionRanges(
  state: EditorState,
  headingLine: { readonly number: number },
  foldRange: FoldRange,
): FoldRange[] {
  return getStructureIndex(state).headings.flatMap((heading) => {
    if (heading.lineNumber <= headingLine.number || heading.from > foldRange.to) return [];
    const range = sectionFoldRange(state, heading);
    return range ? [{ from: range.from, to: Math.min(range.to, foldRange.to) }] : [];
  });
}

/** Folds or unfolds all headings below the one at the caret, and leaves its own section as it is. */
export function setSubheadingsFolded(view: EditorView, fold: boolean): boolean {
  const { state } = view;
  const line = state.doc.lineAt(state.selection.main.head);
  const heading = headingAtLine(getStructureIndex(state).headings, line.number - 1);
  const section = heading && sectionFoldRange(state, heading);
  if (!section) return true;
  const folded = new Map<number, TextRange>(listFoldedRanges(state).map((range) => [range.from, range]));
  const effects = subheadingSectionRanges(state, line, section).flatMap((range) => {
    const current = folded.get(range.from);
    if (fold) return current ? [] : [foldEffect.of(range)];
    return current ? [unfoldEffect.of(current)] : [];
  });
  if (effects.length > 0) view.dispatch({ effects });
  return true;
}

import { type EditorState, type Extension, RangeSetBuilder, StateEffect, StateField } from "@codemirror/state";
import { Decoration, type DecorationSet, type EditorView, ViewPlugin } from "@codemirror/view";
import { findTextMatches } from "../kit/find-text-matches";

/** Marks a text wherever it stands, in upper or lower case; an empty one marks nothing. */
export const setFindQuery = StateEffect.define<string>();

const findQuery = StateField.define<string>({
  create: () => "",
  update: (query, { effects }) =>
    effects.reduce((current, effect) => (effect.is(setFindQuery) ? effect.value : current), query),
});

const match = Decoration.mark({ class: "cm-find-in-file-match" });
const activeMatch = Decoration.mark({ class: "cm-find-in-file-match cm-find-in-file-match--active" });

const findMatches = ViewPlugin.define(
  (view) => ({
    decorations: markMatches(view),
    update({ startState, state, docChanged, selectionSet, viewportChanged, view }) {
      const hasNewQuery = startState.field(findQuery) !== state.field(findQuery);
      if (hasNewQuery || (state.field(findQuery) && (docChanged || selectionSet || viewportChanged))) {
        this.decorations = markMatches(view);
      }
    },
  }),
  { decorations: (plugin) => plugin.decorations },
);

export const findInEditor: Extension = [findQuery, findMatches];

/** Whether the selected match can be seen once the view has come to it. */
export function showsSelectedMatch(view: EditorView): boolean {
  // Asked for a place, the editor scrolls first.
  view.coordsAtPos(view.state.selection.main.from);
  return view.contentDOM.querySelector(".cm-find-in-file-match--active") !== null;
}

function markMatches(view: EditorView): DecorationSet {
  const query = view.state.field(findQuery);
  if (query === "") return Decoration.none;
  const builder = new RangeSetBuilder<Decoration>();
  for (const { from, to } of searchedRanges(view, query.length)) {
    for (const found of findTextMatches(view.state.sliceDoc(from, to), query)) {
      const range = { from: from + found.from, to: from + found.to };
      builder.add(range.from, range.to, isSelected(view.state, range) ? activeMatch : match);
    }
  }
  return builder.finish();
}

/** The visible text, with enough around it for a match that is cut by its edge. */
function searchedRanges(view: EditorView, margin: number): { from: number; to: number }[] {
  const ranges: { from: number; to: number }[] = [];
  for (const { from, to } of view.visibleRanges) {
    const last = ranges.at(-1);
    if (last && from <= last.to + 2 * margin) last.to = to;
    else ranges.push({ from, to });
  }
  return ranges.map(({ from, to }) => ({
    from: Math.max(from - margin, 0),
    to: Math.min(to + margin, view.state.doc.length),
  }));
}

function isSelected(state: EditorState, { from, to }: { from: number; to: number }): boolean {
  return state.selection.ranges.some((range) => range.from === from && range.to === to);
}

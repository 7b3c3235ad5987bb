import { type EditorState, type Extension, StateEffect, type Transaction } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import type { TextRange } from "./contracts/view-modes";
import { listHiddenRanges } from "./hidden-ranges";

/** Asks everything that is drawn in place of text to be drawn anew, as after a change outside the editor. */
export const refreshDecorations = StateEffect.define<null>();

export function isDecorationRefresh(transaction: Transaction): boolean {
  return transaction.effects.some((effect) => effect.is(refreshDecorations));
}

/**
 * Tells whether a block may be drawn in place of a range. What a view mode hides stays hidden: a block over its
 * edge would show part of it.
 */
export function blockRangeFilter(state: EditorState): (from: number, to: number) => boolean {
  const hidden = listHiddenRanges(state);
  return (from, to) => !hidden.some((range) => range.from < to && range.to > from);
}

/** The same for a single range. */
export function allowsBlockWidget(state: EditorState, from: number, to: number): boolean {
  return blockRangeFilter(state)(from, to);
}

/**
 * At the edge of a drawn block the browser has no place for a letter: it drops it, or puts it into some other line.
 * This opens a line there before the key arrives. `gap` parts that line from the block.
 */
export function roomBesideBlocks(
  gap: string,
  blockAt: (view: EditorView, position: number) => TextRange | null,
): Extension {
  return EditorView.domEventHandlers({
    keydown({ key, ctrlKey, metaKey, altKey }, view) {
      const { head, empty } = view.state.selection.main;
      const isText = (key.length === 1 || key === "Dead" || key === "Process") && !metaKey && ctrlKey === altKey;
      const block = isText && empty && !view.state.readOnly ? blockAt(view, head) : null;
      if (block?.from !== head && block?.to !== head) return false;
      const anchor = head === block.from ? head : head + gap.length;
      view.dispatch({ changes: { from: head, insert: gap }, selection: { anchor }, userEvent: "input.type" });
      return false;
    },
  });
}

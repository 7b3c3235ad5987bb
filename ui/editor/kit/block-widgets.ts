import { type EditorState, StateEffect, type Transaction } from "@codemirror/state";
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

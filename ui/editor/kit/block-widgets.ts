import { EditorState, type Extension, type Range, StateEffect, type Transaction } from "@codemirror/state";
import { Decoration, EditorView, type WidgetType } from "@codemirror/view";
import type { TextRange } from "./contracts/view-modes";
import { listHiddenRanges } from "./hidden-ranges";
import { lasting } from "./lasting-widgets";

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
 * The edge of a block at which the caret stands, or at which a selection that holds the block begins. What `drawBlock`
 * made holds only while this stays the same.
 */
export function caretEdge(state: EditorState, { from, to }: TextRange): "from" | "to" | null {
  const { main } = state.selection;
  if (main.from === from && (main.empty || main.to >= to)) return state.readOnly ? null : "from";
  return main.from === to && main.empty && !state.readOnly ? "to" : null;
}

/**
 * Draws a widget in place of whole lines. A caret at its edge gets a line without height to stand in: outside of a line
 * the browser sends what is dictated, composed or pasted to some other line, or drops it without any event.
 * Nothing may be written in that line: use `roomBesideBlocks` with it.
 */
export function drawBlock(state: EditorState, range: TextRange, widget: WidgetType): Range<Decoration>[] {
  const edge = caretEdge(state, range);
  const block = Decoration.replace({
    widget: lasting(widget),
    block: true,
    inclusiveStart: edge !== "from",
    inclusiveEnd: edge !== "to",
  });
  return [block.range(range.from, range.to), ...(edge ? [edgeLine.range(range[edge])] : [])];
}

const edgeLine = Decoration.line({ class: "cm-block-edge" });

/**
 * What is written or pasted at the edge of a drawn block would become a part of its first or last line. This gives it a
 * line of its own. `gap` parts that line from the block.
 */
export function roomBesideBlocks(
  gap: string,
  blockAt: (state: EditorState, position: number) => TextRange | null,
): Extension {
  // Before the text arrives, as an input method would lose its place if its text were moved.
  const openLine = (view: EditorView) => {
    const { head, empty } = view.state.selection.main;
    const block = empty ? blockAt(view.state, head) : null;
    const edge = block && caretEdge(view.state, block);
    if (!edge) return;
    const anchor = edge === "from" ? head : head + gap.length;
    view.dispatch({ changes: { from: head, insert: gap }, selection: { anchor }, userEvent: "input.type" });
  };
  return [
    EditorView.domEventObservers({
      beforeinput({ inputType }, view) {
        if (inputType.startsWith("insert")) openLine(view);
      },
      compositionstart: (_, view) => openLine(view),
      // A picture goes below the line of the caret, which would be inside the block.
      paste({ clipboardData }, view) {
        if (clipboardData?.files.length) openLine(view);
      },
    }),
    EditorState.transactionFilter.of((transaction) => {
      if (!transaction.isUserEvent("input.paste") && !transaction.isUserEvent("input.drop")) return transaction;
      const gaps: { from: number; insert: string }[] = [];
      transaction.changes.iterChanges((from, to, fromB, toB, text) => {
        const block = from === to ? blockAt(transaction.startState, from) : null;
        if (!block) return;
        const isAbove = block.from === from;
        // The line breaks that the text brings along count towards the gap.
        const breaks = (isAbove ? /(?<!\n)\n*$/ : /^\n*/).exec(text.toString())![0].length;
        if (breaks < gap.length) gaps.push({ from: isAbove ? toB : fromB, insert: gap.slice(breaks) });
      });
      return gaps.length > 0 ? [transaction, { changes: gaps, sequential: true }] : transaction;
    }),
  ];
}

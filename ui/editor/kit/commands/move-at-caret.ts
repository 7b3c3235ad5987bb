import { foldEffect } from "@codemirror/language";
import { EditorSelection, type EditorState } from "@codemirror/state";
import type { Command, EditorView } from "@codemirror/view";
import type { TextRange } from "../contracts/view-modes";
import { listFoldedRanges } from "../hidden-ranges";
import { headingAtLine, headingFoldRange } from "../structure/heading-fold-range";
import { listItemFoldRange } from "../structure/list-lines";
import { getStructureIndex } from "../structure/structure-index";
import { getFocusBounds } from "../view-modes/focus-mode";
import { blocksAt, firstTextOffset, nodeRange } from "./block-ranges";
import { renumberOrderedLists } from "./ordered-lists";

type Direction = "up" | "down";

/** Moves the section or list item at the caret past the one above it. Other lines move as in any text. */
export const moveBlockUp: Command = (view) => moveBlock(view, "up");

export const moveBlockDown: Command = (view) => moveBlock(view, "down");

function moveBlock(view: EditorView, direction: Direction): boolean {
  const { state } = view;
  const { from, to } = state.selection.main;
  const line = state.doc.lineAt(from);
  if (state.selection.ranges.length > 1 || to > line.to) return false;
  const blocks = sectionAndNeighbour(state, line.number, direction) ?? itemAndNeighbour(state, line.from, direction);
  if (!blocks) return false;
  const { block, neighbour } = blocks;
  const focus = getFocusBounds(state);
  const isHidden = neighbour && focus && (neighbour.from < focus.from || neighbour.to > focus.to);
  if (neighbour && !isHidden && !state.readOnly) swap(view, block, neighbour);
  return true;
}

interface Neighbours {
  readonly block: TextRange;
  /** Null at the end of what the block belongs to. */
  readonly neighbour: TextRange | null;
}

function sectionAndNeighbour(state: EditorState, lineNumber: number, direction: Direction): Neighbours | null {
  const { headings } = getStructureIndex(state);
  const heading = headingAtLine(headings, lineNumber - 1);
  if (!heading) return null;
  const siblings = headings.filter(
    ({ parentIndex, level }) => parentIndex === heading.parentIndex && level === heading.level,
  );
  const neighbour = siblings[siblings.indexOf(heading) + (direction === "up" ? -1 : 1)];
  const rangeOf = ({ from, sectionEnd, lineStart }: typeof heading) => {
    // The blank lines below a section divide it from the next one, and stay where they are.
    let last = sectionEnd;
    while (last > lineStart && state.doc.line(last + 1).text.trim() === "") last -= 1;
    return { from, to: state.doc.line(last + 1).to };
  };
  return { block: rangeOf(heading), neighbour: neighbour ? rangeOf(neighbour) : null };
}

function itemAndNeighbour(state: EditorState, lineFrom: number, direction: Direction): Neighbours | null {
  const { item } = blocksAt(state, firstTextOffset(state.doc.lineAt(lineFrom)));
  // Further lines of an item move like lines of a text.
  if (!item || state.doc.lineAt(item.from).from !== lineFrom) return null;
  const sibling = direction === "up" ? item.prevSibling : item.nextSibling;
  return {
    block: nodeRange(state, item),
    neighbour: sibling?.name === "ListItem" ? nodeRange(state, sibling) : null,
  };
}

/** Moves the neighbour, so that the caret and the folds of the block stay with it. */
function swap(view: EditorView, block: TextRange, neighbour: TextRange): void {
  const { state } = view;
  const { doc, selection } = state;
  const isDown = neighbour.from > block.from;
  const between = isDown ? doc.sliceString(block.to, neighbour.from) : doc.sliceString(neighbour.to, block.from);
  const text = doc.sliceString(neighbour.from, neighbour.to);
  const changes = state.changes(
    isDown
      ? [
          { from: block.from, insert: text + between },
          { from: block.to, to: neighbour.to },
        ]
      : [
          { from: neighbour.from, to: block.from },
          { from: block.to, insert: between + text },
        ],
  );
  const shift = isDown ? text.length + between.length : neighbour.from - block.from;
  const neighbourStart = isDown ? block.from : neighbour.from + (block.to - block.from) + between.length;
  const after = state.update({ changes, filter: false }).state;
  const numbers = renumberOrderedLists(after, [firstTextOffset(after.doc.lineAt(block.from + shift))]);
  const place = (position: number) => numbers.mapPos(position + shift, 1);
  const folds = listFoldedRanges(state).flatMap(({ from }) => {
    if (from < neighbour.from || from > neighbour.to) return [];
    const position = from - neighbour.from + neighbourStart;
    const range = headingFoldRange(after, position) ?? listItemFoldRange(after, position);
    return range ? [foldEffect.of({ from: numbers.mapPos(range.from), to: numbers.mapPos(range.to) })] : [];
  });
  view.dispatch({
    changes: changes.compose(numbers),
    selection: EditorSelection.range(place(selection.main.anchor), place(selection.main.head)),
    effects: folds,
    scrollIntoView: true,
    userEvent: "move.line",
  });
}

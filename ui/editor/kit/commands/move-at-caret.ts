/*
 * Moves the section, list item or other block at the caret one place up or down, and announces it
 * when the text has changed. A press tries a section first, then a list item, then selected items,
 * and last any other block. The first three yield a block and its neighbour for swap to exchange,
 * while the last goes through applySameDocumentMove. The boolean result tells the keymap whether
 * the key was taken: true also covers a block with nowhere to go, and false leaves the key to the
 * next binding.
 */
import { foldEffect } from "@codemirror/language";
import { EditorSelection, type EditorState, type Line } from "@codemirror/state";
import type { Command, EditorView } from "@codemirror/view";
import type { SyntaxNode } from "@lezer/common";
import { announce } from "../../../kit/announce";
import type { TextRange } from "../contracts/view-modes";
import { listFoldedRanges } from "../hidden-ranges";
import { headingAtLine, headingFoldRange } from "../structure/heading-fold-range";
import { indentWidth, listItemFoldRange, parseListLine } from "../structure/list-lines";
import { getStructureIndex } from "../structure/structure-index";
import { getFocusBounds } from "../view-modes/focus-mode";
import { withoutGap } from "./block-gaps";
import { applySameDocumentMove, isPartOf } from "./block-move";
import { blockRangeAtLine, blocksAt, firstTextOffset, nodeRange } from "./block-ranges";
import { isBlank } from "./list-depth";
import { renumberOrderedLists } from "./ordered-lists";

type Direction = "up" | "down";

/**
 * Moves the section or list item at the caret past the one above it, and any other block past the block above it. Of a
 * paragraph only the selected lines move, if there are any.
 */
export const moveBlockUp: Command = (view) => moveAndTell(view, "up");

export const moveBlockDown: Command = (view) => moveAndTell(view, "down");

/** The caret goes along, and its line reads as before. */
function moveAndTell(view: EditorView, direction: Direction): boolean {
  // Kept for comparison, since moveBlock also returns true where nothing moved, as at the end of a
  // list.
  const { doc } = view.state;
  const isDone = moveBlock(view, direction);
  if (!view.state.doc.eq(doc)) announce(`Moved ${direction}`);
  return isDone;
}

/**
 * Takes the key even if the neighbour is missing or outside the focus bounds, or the editor is
 * read-only. Otherwise the next binding could still act on the bare line.
 */
function moveBlock(view: EditorView, direction: Direction): boolean {
  const { state } = view;
  const { from, to } = state.selection.main;
  const line = state.doc.lineAt(from);
  if (state.selection.ranges.length > 1) return false;
  const isOneLine = to <= line.to;
  // A heading line stands for its whole section, so that is tried before the list item. A
  // selection over several lines goes straight to itemsAndNeighbour.
  const blocks =
    (isOneLine ? sectionAndNeighbour(state, line.number, direction) : null) ??
    (isOneLine ? itemAndNeighbour(state, line, direction) : null) ??
    itemsAndNeighbour(state, direction);
  // A list line without a match returns false and doesn't go on to movePastBlock.
  if (!blocks) return parseListLine(line.text) === null && movePastBlock(view, direction);
  const { block, neighbour } = blocks;
  const focus = getFocusBounds(state);
  const isHidden = neighbour && focus && (neighbour.from < focus.from || neighbour.to > focus.to);
  if (neighbour && !isHidden && !state.readOnly) swap(view, block, neighbour);
  return true;
}

/**
 * The two ranges must not overlap. What lies between them keeps its place in the middle.
 */
interface Neighbours {
  readonly block: TextRange;
  /** Null at the end of what the block belongs to. */
  readonly neighbour: TextRange | null;
}

function sectionAndNeighbour(state: EditorState, lineNumber: number, direction: Direction): Neighbours | null {
  const { headings } = getStructureIndex(state);
  const heading = headingAtLine(headings, lineNumber - 1);
  if (!heading) return null;
  // Sharing a parent isn't enough: headings of different levels don't trade places. For the first
  // sibling, going up reads index -1, which is undefined and becomes a null neighbour.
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

function itemAndNeighbour(state: EditorState, line: Line, direction: Direction): Neighbours | null {
  const { item } = blocksAt(state, firstTextOffset(line));
  // The further lines of an item move with it, but not words at the left edge, which seem to stand below the list.
  if (!item || (state.doc.lineAt(item.from).from !== line.from && !/^[\s>]/.test(line.text))) return null;
  const siblingOf = (node: SyntaxNode) => (direction === "up" ? node.prevSibling : node.nextSibling);
  let sibling = siblingOf(item);
  // In a quote, QuoteMark nodes can lie between two items and would hide the real sibling.
  while (sibling?.name === "QuoteMark") sibling = siblingOf(sibling);
  return {
    block: nodeRange(state, item),
    neighbour: sibling?.name === "ListItem" ? nodeRange(state, sibling) : null,
  };
}

/** Null where the selected items don't meet one with others below it. Between them, they would part the two. */
function itemsAndNeighbour(state: EditorState, direction: Direction): Neighbours | null {
  const { doc, selection } = state;
  const { from, to, empty } = selection.main;
  const first = doc.lineAt(from);
  const end = doc.lineAt(to);
  // A selection that ends at the very start of a line doesn't include that line. As it isn't
  // empty, there is a line above to fall back on.
  const last = !empty && to === end.from ? doc.line(end.number - 1) : end;
  const block = { from: first.from, to: last.to };
  const width = indentWidth(first.text);
  let number = direction === "up" ? first.number - 1 : last.number + 1;
  if (parseListLine(first.text) === null || number < 1 || number > doc.lines || doc.line(number).text.trim() === "")
    return null;
  // The line right above may be nested below the item to pass. With "- a", "    - b", "- c" and "-
  // d", and the last two selected, the walk skips b and stops at a.
  if (direction === "up") {
    const isDeeper = ({ text }: Line) => text.trim() === "" || indentWidth(text) > width;
    while (number > 1 && isDeeper(doc.line(number))) number -= 1;
  }
  const head = doc.line(number);
  const { item } = blocksAt(state, firstTextOffset(head));
  if (!item || doc.lineAt(item.from).from !== head.from) return null;
  const headWidth = indentWidth(head.text);
  // The first lines of an item stay below it.
  if (direction === "up" && headWidth < width) return { block, neighbour: null };
  // A deeper line, or an item with nothing to fold, gives null, and the key goes on to the next
  // command.
  const below = headWidth > width ? null : listItemFoldRange(state, head.from);
  if (!below) return null;
  return { block, neighbour: { from: head.from, to: direction === "up" ? doc.line(first.number - 1).to : below.to } };
}

function movePastBlock(view: EditorView, direction: Direction): boolean {
  const { state } = view;
  const { doc, selection } = state;
  const { from, to, empty } = selection.main;
  const end = doc.lineAt(to);
  const lines = { from: doc.lineAt(from).from, to: !empty && to === end.from ? to - 1 : end.to };
  if (isBlank(state.sliceDoc(lines.from, lines.to))) return false;
  const paragraph = blockRangeAtLine(state, from);
  // Only a selection within one paragraph moves by its lines. Any other is widened to the whole
  // blocks at both of its ends.
  const isReordered = !empty && isPartOf(lines, paragraph);
  const block = isReordered
    ? lines
    : { from: paragraph.from, to: Math.max(blockRangeAtLine(state, lines.to).to, paragraph.to) };
  const sourceRange = withoutGap(doc, block);
  const step = direction === "up" ? -1 : 1;
  let number = doc.lineAt(step < 0 ? sourceRange.from : sourceRange.to).number + step;
  // Blank lines are no block to pass. Running off the document takes the key without a move.
  while (number >= 1 && number <= doc.lines && isBlank(doc.line(number).text)) number += step;
  if (number < 1 || number > doc.lines || state.readOnly) return true;
  const next = doc.line(number);
  const isInParagraph = isReordered && next.from >= paragraph.from && next.to <= paragraph.to;
  const neighbour = isInParagraph ? next : outerBlockAt(state, next);
  const focus = getFocusBounds(state);
  if (focus && (next.from < focus.from || next.to > focus.to)) return true;
  const { changes, movedTextStart } = applySameDocumentMove(state, {
    invalidReason: null,
    sourceRange,
    insertPos: direction === "up" ? neighbour.from : Math.min(neighbour.to + 1, doc.length),
    transformedText: state.sliceDoc(sourceRange.from, sourceRange.to),
  });
  if (!changes || movedTextStart === null) return true;
  // A position in the gap below the moved text is held to the end of that text.
  const place = (position: number) => movedTextStart + Math.min(position, sourceRange.to) - sourceRange.from;
  view.dispatch({
    changes,
    selection: EditorSelection.range(place(selection.main.anchor), place(selection.main.head)),
    scrollIntoView: true,
    userEvent: "move.line",
  });
  return true;
}

/** What is passed as a whole: a list, but of a section only its heading. */
function outerBlockAt(state: EditorState, line: Line): TextRange {
  if (getStructureIndex(state).levelByLineNumber.has(line.number)) return line;
  const { top, item } = blocksAt(state, firstTextOffset(line));
  return top && item ? nodeRange(state, top) : blockRangeAtLine(state, line.from);
}

/** Moves the neighbour, so that the caret and the folds of the block stay with it. */
function swap(view: EditorView, block: TextRange, neighbour: TextRange): void {
  const { state } = view;
  const { doc, selection } = state;
  const isDown = neighbour.from > block.from;
  const between = isDown ? doc.sliceString(block.to, neighbour.from) : doc.sliceString(neighbour.to, block.from);
  const text = doc.sliceString(neighbour.from, neighbour.to);
  // With "- a" at 0 to 3 moving below "- b" at 4 to 7, "- b" and the line break are inserted at 0
  // and 3 to 7 is deleted. The block itself isn't rewritten, only shifted by 3 + 1 = 4.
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
  // A trial state that is never dispatched: the lists have to be read as they stand after the
  // swap. Without filters, its positions match the changes exactly.
  const after = state.update({ changes, filter: false }).state;
  const numbers = renumberOrderedLists(after, [firstTextOffset(after.doc.lineAt(block.from + shift))]);
  // Lines may be selected with their last line break, and the last line of a note has none.
  const place = (position: number) => numbers.mapPos(Math.min(position + shift, after.doc.length), 1);
  // The neighbour is deleted and inserted anew, so its folds don't survive by themselves. Each is
  // looked up again at its new place and mapped through the renumbering. Where nothing folds any
  // more, it is dropped.
  const folds = listFoldedRanges(state).flatMap(({ from }) => {
    if (from < neighbour.from || from > neighbour.to) return [];
    const position = from - neighbour.from + neighbourStart;
    const range = headingFoldRange(after, position) ?? listItemFoldRange(after, position);
    return range ? [foldEffect.of({ from: numbers.mapPos(range.from), to: numbers.mapPos(range.to) })] : [];
  });
  // Composed into one transaction, swap and renumbering are undone together. The selection is set
  // explicitly because a caret at block.from would by default stay in front of text inserted
  // there.
  view.dispatch({
    changes: changes.compose(numbers),
    selection: EditorSelection.range(place(selection.main.anchor), place(selection.main.head)),
    effects: folds,
    scrollIntoView: true,
    userEvent: "move.line",
  });
}

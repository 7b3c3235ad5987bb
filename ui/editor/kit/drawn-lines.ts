import { syntaxTree } from "@codemirror/language";
import type { ChangeDesc, EditorState, Extension, Line } from "@codemirror/state";
import { type Decoration, type DecorationSet, ViewPlugin, type ViewUpdate } from "@codemirror/view";
import type { Tree, TreeCursor } from "@lezer/common";
import { readLineStart } from "../../note/text/line-start";
import { caretPosition } from "./caret";
import type { TextRange } from "./contracts/view-modes";
import { changesViewMode } from "./hidden-ranges";
import { getStructureIndex } from "./structure/structure-index";
import { type TextInView, withoutCrowdedLines } from "./visible-lines";

/** Longer lines are drawn in parts. */
const MAX_LINE_LENGTH = 2000;

/** What a line must begin with so that no further letter makes it part of a block with others. */
const BEGINS_WORDS = /^(?:[\p{L}\p{N}*_"'(]|\[(?!!))/u;

/**
 * The decorations of the text in view. Typing in a line redraws that line alone, and only moves the rest: a screen
 * full of links and lists takes longer to draw than everything else that a key does.
 */
export class DrawnLines {
  decorations: DecorationSet;
  private drawn: readonly TextRange[];
  private isMovable: boolean;
  private readonly build: (text: TextInView) => DecorationSet;

  constructor(
    view: TextInView,
    draw: (text: TextInView) => DecorationSet,
    /** Such a decoration tells its own place in the text, so it can't just be moved. */
    private readonly knowsPlace: (decoration: Decoration) => boolean = () => false,
  ) {
    this.build = (text) => draw(withoutCrowdedLines(text));
    this.decorations = this.build(view);
    this.drawn = view.visibleRanges;
    this.isMovable = this.canMove(this.decorations);
  }

  /** `isOther` tells whether the update may have changed how anything in view looks. */
  update(update: ViewUpdate, isOther: boolean): void {
    if (!isOther) return;
    try {
      if (this.redrawLine(update)) return;
      this.decorations = this.build(update.view);
      this.drawn = update.view.visibleRanges;
      this.isMovable = this.canMove(this.decorations);
    } catch (error) {
      // The editor would go on without whoever draws here, and the whole note would show its source.
      console.error("A line could not be drawn", error);
      this.decorations = this.decorations.map(update.changes);
      this.drawn = [];
    }
  }

  /** Takes the decorations along with the text; false when they don't reach as far as one sees now. */
  move({ changes, view }: ViewUpdate): boolean {
    const drawn = this.movedBy(changes);
    if (!this.isMovable || !view.visibleRanges.every(isWithinOne(drawn))) return false;
    this.decorations = this.decorations.map(changes);
    this.drawn = drawn;
    return true;
  }

  private redrawLine(update: ViewUpdate): boolean {
    const typed = this.isMovable ? typedLine(update) : null;
    if (!typed) return false;
    const line = typed.visibleRanges[0]!;
    const { changes, view } = update;
    const drawn = this.movedBy(changes);
    const isDrawn = isWithinOne(drawn);
    // Nothing is drawn of a line in a column, which has an editor of its own.
    if (!drawn.some(({ from, to }) => from <= line.to && to >= line.from)) return this.move(update);
    if (!isDrawn(line) || !view.visibleRanges.every(isDrawn)) return false;
    const moved = this.decorations.map(changes);
    const before = decorationsWithin(moved, line);
    const redrawn = this.build(typed);
    const add = decorationsWithin(redrawn, line);
    // What reaches into other lines is theirs, too.
    if (!before || !add || !this.canMove(redrawn)) return false;
    const isSame = before.length === add.length && before.every((range, index) => isSameRange(range, add[index]!));
    this.decorations = isSame
      ? moved
      : moved.update({
          filterFrom: line.from,
          filterTo: line.to,
          filter: () => false,
          add: add.map(({ from, to, value }) => value.range(from, to)),
        });
    this.drawn = drawn;
    return true;
  }

  private movedBy(changes: ChangeDesc): readonly TextRange[] {
    return this.drawn.map(({ from, to }) => ({ from: changes.mapPos(from, -1), to: changes.mapPos(to, 1) }));
  }

  private canMove(decorations: DecorationSet): boolean {
    for (const cursor = decorations.iter(); cursor.value; cursor.next())
      if (this.knowsPlace(cursor.value)) return false;
    return true;
  }
}

/** Shows what `build` makes of the text in view. The other two are those of `DrawnLines`. */
export function drawLines(
  build: (text: TextInView) => DecorationSet,
  isOther: (update: ViewUpdate) => boolean,
  knowsPlace?: (decoration: Decoration) => boolean,
): Extension {
  return ViewPlugin.define(
    (view) => {
      const lines = new DrawnLines(view, build, knowsPlace);
      return { lines, update: (update) => lines.update(update, isOther(update)) };
    },
    { decorations: ({ lines }) => lines.decorations },
  );
}

function isWithinOne(ranges: readonly TextRange[]): (part: TextRange) => boolean {
  return (part) => ranges.some(({ from, to }) => from <= part.from && to >= part.to);
}

interface PlacedDecoration extends TextRange {
  readonly value: Decoration;
}

/** In their order. Null when one of them reaches out of the line. The mark of words that were deleted may be empty. */
function decorationsWithin(decorations: DecorationSet, line: TextRange): PlacedDecoration[] | null {
  const found: PlacedDecoration[] = [];
  let isWithin = true;
  decorations.between(line.from, line.to, (from, to, value) => {
    isWithin = from >= line.from && to <= line.to;
    found.push({ from, to, value });
    return isWithin ? undefined : false;
  });
  return isWithin ? found.sort((a, b) => a.from - b.from || a.value.startSide - b.value.startSide) : null;
}

function isSameRange(a: PlacedDecoration, b: PlacedDecoration): boolean {
  return a.from === b.from && a.to === b.to && (a.value === b.value || a.value.eq(b.value));
}

/** Everything that draws asks about the same update. */
const known = new WeakMap<ViewUpdate, TextInView | null>();

/** The line that somebody typed into, where nothing else can look different for it; null after all other updates. */
function typedLine(update: ViewUpdate): TextInView | null {
  let typed = known.get(update);
  if (typed === undefined) {
    const line = findTypedLine(update);
    typed = line && { state: update.state, visibleRanges: [line] };
    known.set(update, typed);
  }
  return typed;
}

function findTypedLine(update: ViewUpdate): Line | null {
  const { changes, startState, state, view } = update;
  if (!update.docChanged || startState.readOnly !== state.readOnly || changesViewMode(update)) return null;
  if (update.transactions.some(({ effects }) => effects.length > 0)) return null;
  const edits: { fromA: number; toA: number; fromB: number; toB: number }[] = [];
  changes.iterChangedRanges((fromA, toA, fromB, toB) => edits.push({ fromA, toA, fromB, toB }));
  const [edit] = edits;
  if (!edit || edits.length > 1) return null;
  const before = startState.doc.lineAt(edit.fromA);
  const line = state.doc.lineAt(edit.fromB);
  if (edit.toA > before.to || edit.toB > line.to || Math.max(before.length, line.length) > MAX_LINE_LENGTH) return null;
  // Links in any line may take their address from this one.
  if (before.text.includes("]:") || line.text.includes("]:")) return null;
  if (!keepsStart(before, line, edit.fromA - before.from)) return null;
  const { fenced } = getStructureIndex(state);
  if (fenced[line.number - 1] || getStructureIndex(startState).fenced[before.number - 1]) return null;
  if (!isWithin(before, caretsOf(startState)) || !isWithin(line, caretsOf(state))) return null;
  return view.visibleRanges.every((range) => isSameAround(update, before, line, range)) ? line : null;
}

/** Whether the signs before the words are the same, and the line has words behind them. */
function keepsStart(before: Line, after: Line, column: number): boolean {
  const start = readLineStart(before.text);
  const { textFrom } = readLineStart(after.text);
  return (
    column >= textFrom &&
    start.textFrom === textFrom &&
    BEGINS_WORDS.test(before.text.slice(textFrom, textFrom + 2)) &&
    BEGINS_WORDS.test(after.text.slice(textFrom, textFrom + 2))
  );
}

/** Where raw Markdown shows. */
function caretsOf(state: EditorState): number[] {
  const caret = caretPosition(state);
  return caret < 0 ? [] : [caret, ...state.selection.ranges.flatMap(({ from, to }) => [from, to])];
}

function isWithin({ from, to }: TextRange, positions: readonly number[]): boolean {
  return positions.every((position) => position >= from && position <= to);
}

/** Whether the parser reads the lines around the changed one as it did before. */
function isSameAround({ changes, startState, state }: ViewUpdate, before: Line, line: Line, range: TextRange): boolean {
  const [oldTree, tree] = [syntaxTree(startState), syntaxTree(state)];
  const grown = line.length - before.length;
  const isAbove = range.from >= line.from || isSameTree(oldTree, tree, changes, range.from, line.from - 1, 0);
  return isAbove && (range.to <= line.to || isSameTree(oldTree, tree, changes, line.to + 1, range.to, grown));
}

/** The parser gives an unchanged block as the same tree again, so only blocks at the changed line are looked into. */
function isSameTree(before: Tree, after: Tree, changes: ChangeDesc, from: number, to: number, by: number): boolean {
  const isSamePlace = (a: TreeCursor, b: TreeCursor) =>
    a.type === b.type && changes.mapPos(a.from, -1) === b.from && changes.mapPos(a.to, 1) === b.to;
  const isSameWithin = (a: TreeCursor, b: TreeCursor): boolean => {
    let [inA, inB] = [a.childAfter(from - by), b.childAfter(from)];
    if (!inA || !inB) return inA === inB;
    while (inA && inB && (a.from <= to - by || b.from <= to)) {
      const isShared = a.tree !== null && a.tree === b.tree;
      if (!isSamePlace(a, b) || !(isShared || isSameWithin(a, b))) return false;
      [inA, inB] = [a.nextSibling(), b.nextSibling()];
    }
    const isSame = (!inA || a.from > to - by) && (!inB || b.from > to);
    a.parent();
    b.parent();
    return isSame;
  };
  return isSameWithin(before.cursor(), after.cursor());
}

/*
 * Keeps a level, zoom bounds and revealed ranges in one state field, and hides the lines that
 * these leave out. Effects and document changes reach the field through updateStructureModeState,
 * which also reveals hidden text that an edit runs into. Drawing, caret skipping and the list of
 * hidden ranges take their lines from hiddenLines, so they agree on what is out of sight. That
 * function caches its result per mode object and document, so a mode must be replaced and never
 * changed in place.
 */
import { type EditorState, type Extension, type Range, StateField, type Transaction } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, WidgetType } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import { STRUCTURE_LEVEL_OFF, type StructureModeState, type TextRange, type ZoomBounds } from "../contracts/view-modes";
import { textHiders } from "../hidden-ranges";
import { structureLevelReader } from "../state-values";
import { getStructureIndex } from "../structure/structure-index";
import { hideStructureRange, revealStructureRange, setStructureBounds, setStructureLevel } from "../view-effects";
import { keepCaretOutOf } from "./caret-skips";
import {
  computeHiddenLines,
  computeStructureUnits,
  type HiddenLines,
  type StructureToggleState,
  toggleStateOf,
} from "./structure-units";
import { bindToggleActivation } from "./toggle-activation";
import "./view-modes.css";

/**
 * Serves both as the first value of the field and as the answer for a state without the field.
 */
const OFF: StructureModeState = Object.freeze({ level: STRUCTURE_LEVEL_OFF, revealed: [], bounds: null });

export const structureModeField = StateField.define<StructureModeState>({
  create: () => OFF,
  update: updateStructureModeState,
});

/** Hides all but the headings down to a level, and shows again what is asked for. */
export const structureMode: Extension = [
  structureModeField,
  structureLevelReader.of((state) => modeOf(state).level),
  EditorView.decorations.compute([structureModeField, "doc"], drawHiddenLines),
  keepCaretOutOf((state) =>
    hiddenLines(state).map(({ firstLine, lastLine }) => ({
      from: state.doc.line(firstLine).from,
      to: state.doc.line(lastLine).to,
    })),
  ),
  textHiders.of({
    reason: "structure",
    hiddenRanges: (state) => hiddenLines(state).map(({ range }) => range),
    reveal(view, position) {
      const { number } = view.state.doc.lineAt(position);
      // Goes by line numbers, as the range of blank lines alone ends at the start of the next
      // line, which may be showing.
      const hidden = hiddenLines(view.state).find(
        ({ firstLine, lastLine }) => firstLine <= number && number <= lastLine,
      );
      if (hidden) view.dispatch({ effects: revealStructureRange.of(hidden.range) });
      return hidden !== undefined;
    },
  }),
];

/** How much of what lies below a heading is shown; null when structure mode has no say there. */
export function getStructureToggleState(state: EditorState, position: number): StructureToggleState | null {
  return toggleStateOf(state, modeOf(state), position);
}

export function isStructureModeOn(state: EditorState): boolean {
  return modeOf(state).level < STRUCTURE_LEVEL_OFF;
}

export function updateStructureModeState(before: StructureModeState, transaction: Transaction): StructureModeState {
  // Positions in effects count in the changed document, so the old ranges have to be mapped before
  // any effect is applied.
  let mode = transaction.docChanged ? mapMode(before, transaction) : before;
  for (const effect of transaction.effects) {
    // A new level or new bounds starts with nothing revealed, and leaves the other of the two as
    // it was.
    if (effect.is(setStructureLevel)) mode = { ...mode, level: normalizeLevel(effect.value), revealed: [] };
    else if (effect.is(setStructureBounds)) mode = { ...mode, bounds: effect.value, revealed: [] };
    else if (effect.is(revealStructureRange)) mode = revealRange(mode, effect.value);
    else if (effect.is(hideStructureRange)) {
      const { from, to } = effect.value;
      // Drops overlapping ranges whole and keeps those that only touch: hiding 10 to 20 removes 15
      // to 30, but not 20 to 30.
      mode = { ...mode, revealed: mode.revealed.filter((range) => range.to <= from || range.from >= to) };
    }
  }
  if (!transaction.docChanged || mode.level >= STRUCTURE_LEVEL_OFF) return mode;
  // The caret comes last. Had it gone first, it would reveal the full range around a new line of
  // which only that line is to be seen.
  mode = revealInsertedLineBreak(revealWhereDeleted(mode, transaction), transaction);
  return revealStructureAtCaret(mode, transaction.state);
}

function modeOf(state: EditorState): StructureModeState {
  return state.field(structureModeField, false) ?? OFF;
}

/**
 * Zero, fractions and NaN all mean off, so comparing with STRUCTURE_LEVEL_OFF is enough elsewhere.
 */
function normalizeLevel(level: number): number {
  return Number.isInteger(level) && level >= 1 && level < STRUCTURE_LEVEL_OFF ? level : STRUCTURE_LEVEL_OFF;
}

/** Text written at the edges of a revealed range belongs to it. */
function mapMode(mode: StructureModeState, { changes }: Transaction): StructureModeState {
  if (mode.revealed.length === 0 && !mode.bounds) return mode;
  // The start stays in front of text inserted there and the end moves behind it: with 9 to 10
  // revealed, three letters typed at 10 make it 9 to 13.
  const map = ({ from, to }: TextRange) => ({ from: changes.mapPos(from, -1), to: changes.mapPos(to, 1) });
  const bounds: ZoomBounds | null = mode.bounds && {
    ...map(mode.bounds),
    rootFrom: changes.mapPos(mode.bounds.rootFrom, -1),
  };
  // Revealed ranges whose text is gone are dropped, while bounds stay even when they have become
  // empty.
  return { ...mode, revealed: mode.revealed.map(map).filter(({ from, to }) => from < to), bounds };
}

function revealRange(mode: StructureModeState, { from, to }: TextRange): StructureModeState {
  if (mode.revealed.some((range) => range.from === from && range.to === to)) return mode;
  return { ...mode, revealed: [...mode.revealed, { from, to }] };
}

/** Deleting at the edge of hidden text joins it to what shows. As with a fold, nobody does that blindly. */
function revealWhereDeleted(mode: StructureModeState, transaction: Transaction): StructureModeState {
  const { startState, changes } = transaction;
  if (!transaction.isUserEvent("delete")) return mode;
  return hiddenLines(startState).reduce((next, { range, firstLine, lastLine }) => {
    // Tests the lines and not the range, which for blank lines reaches the start of the next line.
    // Deleting the first character there would otherwise count as a touch.
    if (!changes.touchesRange(startState.doc.line(firstLine).from, startState.doc.line(lastLine).to)) return next;
    const left = { from: changes.mapPos(range.from, -1), to: changes.mapPos(range.to, 1) };
    return left.from < left.to ? revealRange(next, left) : next;
  }, mode);
}

/** Enter in front of a heading makes a line at the end of hidden text. Only that line is to be seen. */
function revealInsertedLineBreak(mode: StructureModeState, { changes, state }: Transaction): StructureModeState {
  let next = mode;
  const caret = state.selection.main.head;
  changes.iterChanges((fromA, toA, fromB, toB, inserted) => {
    if (fromA !== toA || inserted.lines < 2 || caret < fromB || caret > toB) return;
    const line = state.doc.lineAt(toB);
    // Only a break that ends right at the start of a heading qualifies; breaks elsewhere are left
    // to the caret rule.
    if (line.from !== toB || !getStructureIndex(state).levelByLineNumber.has(line.number)) return;
    const unit = computeStructureUnits(state, mode.level, mode.bounds).find(
      ({ range }) => range.to >= fromB && range.to <= toB,
    );
    if (!unit || next.revealed.some(({ from, to }) => from <= unit.range.from && to >= unit.range.to)) return;
    const above = state.doc.lineAt(Math.max(fromB - 1, 0)).to;
    next = revealRange(next, { from: Math.max(unit.range.from, above), to: unit.range.to });
  });
  return next;
}

function revealStructureAtCaret(mode: StructureModeState, state: EditorState): StructureModeState {
  const { number } = state.doc.lineAt(state.selection.main.head);
  // Computes from the mode passed in, because hiddenLines would read the field from the new state
  // while its value is still being worked out.
  const hidden = computeHiddenLines(state, mode).find(
    ({ firstLine, lastLine }) => firstLine <= number && number <= lastLine,
  );
  return hidden ? revealRange(mode, hidden.range) : mode;
}

interface KnownLines {
  readonly doc: unknown;
  readonly lines: readonly HiddenLines[];
}

/**
 * Holds one document per mode, compared by identity, which works because CodeMirror documents are
 * immutable. An entry goes when its mode is no longer referenced.
 */
const hiddenByMode = new WeakMap<StructureModeState, KnownLines>();

function hiddenLines(state: EditorState): readonly HiddenLines[] {
  const mode = modeOf(state);
  if (mode.level >= STRUCTURE_LEVEL_OFF) return [];
  const known = hiddenByMode.get(mode);
  if (known?.doc === state.doc) return known.lines;
  const lines = computeHiddenLines(state, mode);
  hiddenByMode.set(mode, { doc: state.doc, lines });
  return lines;
}

class PreamblePlaceholder extends WidgetType {
  constructor(readonly range: TextRange) {
    super();
  }

  /**
   * Equal widgets keep their button, whose handler holds the range, so a changed range has to
   * count as a different widget.
   */
  override eq({ range }: PreamblePlaceholder): boolean {
    return range.from === this.range.from && range.to === this.range.to;
  }

  override toDOM(view: EditorView): HTMLElement {
    const title = "Show text before first heading";
    const reveal = () => view.dispatch({ effects: revealStructureRange.of(this.range) });
    const button = buildElement("button", {
      type: "button",
      class: "cm-foldPlaceholder cm-structure-preamble-placeholder",
      text: "...",
      title,
      "aria-label": title,
      onClick: reveal,
    });
    bindToggleActivation(button, reveal);
    return button;
  }
}

const hiddenLine = Decoration.line({ class: "cm-hidden-line" });
const hiddenBlock = Decoration.replace({ block: true });

/**
 * CodeMirror takes block replacements only from the state and not from a view plugin's function,
 * so this must depend on the state alone.
 */
function drawHiddenLines(state: EditorState): DecorationSet {
  const { doc } = state;
  const ranges: Range<Decoration>[] = [];
  const hide = (firstLine: number, lastLine: number, widget?: WidgetType) => {
    const { from } = doc.line(firstLine);
    const { to } = doc.line(lastLine);
    // An empty line has no text to replace and gets a class instead.
    if (from === to) ranges.push(hiddenLine.range(from));
    else ranges.push((widget ? Decoration.replace({ block: true, widget }) : hiddenBlock).range(from, to));
  };
  // Headings and texts that are hidden one after the other are one piece to the page.
  let first = 0;
  let last = 0;
  for (const { range, kind, firstLine, lastLine } of hiddenLines(state)) {
    // Drawn by itself, so that its placeholder is not lost in a block with a hidden heading right
    // below it.
    if (kind === "leading-preamble") {
      hide(firstLine, lastLine, new PreamblePlaceholder(range));
      continue;
    }
    if (first > 0 && firstLine !== last + 1) hide(first, last);
    if (first === 0 || firstLine !== last + 1) first = firstLine;
    last = lastLine;
  }
  if (first > 0) hide(first, last);
  // Nothing is sorted here, so the ranges must have been pushed from top to bottom.
  return Decoration.set(ranges);
}

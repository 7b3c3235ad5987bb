/*
 * Shows one heading section or list item alone and keeps caret, edits and folds consistent with
 * that. The state holds just the line on which the node begins; getFocusBounds derives its extent
 * from that line, and hiding, filters, breadcrumb and commands build on this extent. Commands and
 * breadcrumb only dispatch focusLine or leaveFocus, and the field takes up the new line.
 * FocusFoldKeeper sees the same effects in the view update and follows with a transaction of its
 * own, which adjusts folds, caret, structure bounds and scroll position.
 */
import { foldEffect, unfoldEffect } from "@codemirror/language";
import {
  type ChangeSpec,
  EditorSelection,
  EditorState,
  type Extension,
  Facet,
  StateField,
  type Transaction,
} from "@codemirror/state";
import {
  type Command,
  Decoration,
  type DecorationSet,
  EditorView,
  keymap,
  type PluginValue,
  ViewPlugin,
  type ViewUpdate,
} from "@codemirror/view";
import type { FoldRange } from "../contracts/structure";
import type { FocusNode, FocusNodeSummary, FocusSnapshot, ZoomBounds } from "../contracts/view-modes";
import { bindEditorKeys } from "../editor-keys";
import { textHiders } from "../hidden-ranges";
import { headingAtLine, headingFoldRange } from "../structure/heading-fold-range";
import { foldedRangeStartsAt, listItemFoldRange } from "../structure/list-lines";
import { getStructureIndex } from "../structure/structure-index";
import { focusLine, leaveFocus, setStructureBounds } from "../view-effects";
import { FocusBreadcrumb } from "./focus-breadcrumb";
import { buildFocusTree, bulletLevel, endsItem, findFocusNode, focusNodeAround } from "./focus-tree";
import "./view-modes.css";

/** The line of the focused node, counted from 0. */
const focusedLineField = StateField.define<number | null>({
  create: () => null,
  update(line, transaction) {
    for (const effect of transaction.effects) {
      // The line counts in the document after the transaction, so it isn't mapped through the
      // changes. The first of these effects decides; later ones in the same transaction are not
      // looked at.
      if (effect.is(focusLine)) return effect.value.lineNumber;
      if (effect.is(leaveFocus)) return null;
    }
    return line !== null && transaction.docChanged ? followLine(line, transaction) : line;
  },
});

/** What a page needs to go back to where the focus was entered from; whoever builds the editor sets it. */
const focusReturnEvidence = Facet.define<unknown, unknown>({ combine: (values) => values[0] ?? null });

function followLine(line: number, { startState, newDoc, changes, state }: Transaction): number | null {
  if (line >= startState.doc.lines) return null;
  const moved = newDoc.lineAt(changes.mapPos(startState.doc.line(line + 1).from, 1)).number - 1;
  // An edit that leaves no heading or item on the line ends the focus. The state is still being
  // computed here, so nothing that nodeEnd reads may depend on focusedLineField; CodeMirror throws
  // on such a cycle.
  return nodeEnd(state, moved) === null ? null : moved;
}

/** The last line of the node that begins on a line, without building the tree; null when none does. */
function nodeEnd(state: EditorState, lineStart: number): number | null {
  const { headings, fenced, lineCount, classes } = getStructureIndex(state);
  if (lineStart < 0 || lineStart >= lineCount || fenced[lineStart]) return null;
  const heading = headingAtLine(headings, lineStart);
  if (heading) return heading.sectionEnd;
  const lines = state.doc.iterLines(lineStart + 1);
  let above: string = lines.next().value;
  const level = bulletLevel(above);
  if (level === null) return null;
  const indent = above.length - above.trimStart().length;
  for (let line = lineStart + 1; line < lineCount; line += 1) {
    const text: string = lines.next().value;
    if (classes.levels[line]) return line - 1;
    const next = fenced[line] ? null : bulletLevel(text);
    if (next === null ? (!fenced[line] || classes.opens[line]) && endsItem(text, above, indent) : next <= level)
      return line - 1;
    above = text;
  }
  return lineCount - 1;
}

/**
 * A state never changes, so its bounds are worked out once. A stored null means that there is no
 * focus, undefined that nobody has asked yet.
 */
const boundsByState = new WeakMap<EditorState, ZoomBounds | null>();

/** The text of the focused node; null while the whole document shows. */
export function getFocusBounds(state: EditorState): ZoomBounds | null {
  const line = state.field(focusedLineField, false) ?? null;
  if (line === null) return null;
  let bounds = boundsByState.get(state);
  if (bounds === undefined) {
    const end = nodeEnd(state, line);
    const from = end === null ? 0 : state.doc.line(line + 1).from;
    // A line that begins no node gives null, so the field can hold a number while nothing is
    // focused. The end leaves out the line break behind the last line.
    bounds = end === null ? null : { from, to: state.doc.line(end + 1).to, rootFrom: from };
    boundsByState.set(state, bounds);
  }
  return bounds;
}

function isFocused(state: EditorState): boolean {
  return getFocusBounds(state) !== null;
}

export function getFocusSnapshot(state: EditorState): FocusSnapshot | null {
  const bounds = getFocusBounds(state);
  const lineNumber = state.field(focusedLineField, false) ?? null;
  if (!bounds || lineNumber === null) return null;
  // Unlike the bounds, this takes the tree of the whole document, so callers that only need the
  // extent should ask getFocusBounds.
  const found = findFocusNode(buildFocusTree(getStructureIndex(state)), lineNumber);
  if (!found) return null;
  const { node, ancestors } = found;
  const crumb = ({ type, text, lineStart }: FocusNode) => Object.freeze({ kind: type, title: text, lineStart });
  return Object.freeze({
    active: true,
    lineNumber,
    node: summarize(node),
    ancestors: Object.freeze(ancestors.map(summarize)),
    bounds: Object.freeze(bounds),
    breadcrumb: Object.freeze([...ancestors, node].map(crumb)),
    returnEvidence: state.facet(focusReturnEvidence),
  });
}

/**
 * The copy leaves out the links to other nodes, and freezing it doesn't touch the node in the
 * cached tree.
 */
function summarize({ children: _children, parent: _parent, ...summary }: FocusNode): FocusNodeSummary {
  return Object.freeze(summary);
}

/**
 * CodeMirror accepts block decorations only directly from the state, not from a view plugin's
 * function, which is why focusHiddenLines is computed from the state.
 */
const hidden = Decoration.replace({ block: true });

/** Takes the lines outside the focused node out of view. */
export function focusHiddenLines(state: EditorState): DecorationSet {
  const bounds = getFocusBounds(state);
  if (!bounds) return Decoration.none;
  const { doc } = state;
  const ranges = [];
  // Replaced blocks cover whole lines without the line break next to the node. In "a", "# B", "c"
  // the node runs from 2 to 5, so 0 to 1 and 6 to 7 are hidden. A start of 1 means that a single
  // empty line stands above, which gets a line class instead; the same holds for an empty last
  // line below.
  if (bounds.from > 1) ranges.push(hidden.range(0, bounds.from - 1));
  else if (bounds.from === 1) ranges.push(hiddenLine.range(0));
  if (bounds.to + 1 < doc.length) ranges.push(hidden.range(bounds.to + 1, doc.length));
  else if (bounds.to < doc.length) ranges.push(hiddenLine.range(doc.length));
  return Decoration.set(ranges);
}

/** An empty line can't be replaced. */
const hiddenLine = Decoration.line({ class: "cm-hidden-line" });

/** Shows the heading or list item around the caret alone. */
const focusNodeAtCaret: Command = (view) => {
  const line = view.state.doc.lineAt(view.state.selection.main.head).number - 1;
  const node = focusNodeAround(buildFocusTree(getStructureIndex(view.state)), line);
  // Outside any node nothing happens, but the key still counts as handled.
  if (node) view.dispatch({ effects: focusLine.of({ lineNumber: node.lineStart }) });
  return true;
};

/** Shows the node around the focused one, or everything. */
const widenFocus: Command = (view) => {
  const lineNumber = view.state.field(focusedLineField, false) ?? null;
  if (lineNumber === null) return true;
  const parent = findFocusNode(buildFocusTree(getStructureIndex(view.state)), lineNumber)?.ancestors.at(-1);
  // The last ancestor is the nearest one, so repeated presses climb from item to heading and
  // finally to the whole document.
  view.dispatch({ effects: parent ? focusLine.of({ lineNumber: parent.lineStart }) : leaveFocus.of(null) });
  return true;
};

const leaveFocusMode: Command = (view) => {
  // Without a focus, Escape stays free for other key bindings.
  if ((view.state.field(focusedLineField, false) ?? null) === null) return false;
  view.dispatch({ effects: leaveFocus.of(null) });
  return true;
};

export const focusKeyHandler: Extension = [
  bindEditorKeys({ focusNode: focusNodeAtCaret, widenFocus }),
  keymap.of([{ key: "Escape", run: leaveFocusMode }]),
];

/** Selecting everything means everything that shows. */
const keepSelectionInFocus = EditorState.transactionFilter.of((transaction) => {
  const { selection, startState, docChanged, effects } = transaction;
  // The bounds belong to the state before the transaction. Changed text would shift them, and an
  // effect may be about to change the focus, so such transactions pass as they are.
  if (!selection || docChanged || effects.length > 0 || !transaction.isUserEvent("select")) return transaction;
  const bounds = getFocusBounds(startState);
  if (!bounds || selection.ranges.every(({ from, to }) => from >= bounds.from && to <= bounds.to)) return transaction;
  // With bounds of 10 and 50, a selection from 0 to 120 becomes 10 to 50. Anchor and head are
  // clamped separately, which keeps the direction.
  const clamp = (position: number) => Math.max(bounds.from, Math.min(position, bounds.to));
  const ranges = selection.ranges.map((range) =>
    EditorSelection.range(clamp(range.anchor), clamp(range.head), range.goalColumn),
  );
  return [transaction, { selection: EditorSelection.create(ranges, selection.mainIndex) }];
});

/** Deleting ends where the focused node does, as at the ends of a note. */
const keepTextAroundFocus = EditorState.transactionFilter.of((transaction) => {
  const bounds = transaction.isUserEvent("delete") ? getFocusBounds(transaction.startState) : null;
  if (!bounds) return transaction;
  const changes: ChangeSpec[] = [];
  let isKept = true;
  transaction.changes.iterChanges((from, to, _fromB, _toB, insert) => {
    const reachesOut = (from < bounds.from && to >= bounds.from) || (from <= bounds.to && to > bounds.to);
    // For a node from 10 to 50, deleting 30 to 60 is cut to 30 to 50. Backspace at 10 would remove
    // 9 to 10, of which nothing is left, so that change is dropped and the line above stays
    // separate. Changes wholly outside pass unaltered.
    const inside = reachesOut ? { from: Math.max(from, bounds.from), to: Math.min(to, bounds.to) } : { from, to };
    if (reachesOut) isKept = false;
    if (!reachesOut || inside.from < inside.to) changes.push({ ...inside, insert });
  });
  if (isKept) return transaction;
  // The new transaction carries nothing else over from the old one, so it has to name its user
  // event again.
  return changes.length === 0 ? [] : { changes, userEvent: "delete", scrollIntoView: true };
});

/**
 * Keeps what somebody works on in sight: a folded node opens while it is focused, and the caret never stays
 * in text that doesn't show.
 */
class FocusFoldKeeper implements PluginValue {
  /**
   * The fold that was opened on entering, to be closed again on leaving.
   */
  private folded: FoldRange | null = null;
  private isDestroyed = false;

  constructor(private readonly view: EditorView) {}

  update(update: ViewUpdate): void {
    if (this.folded && update.docChanged) {
      const { from, to } = this.folded;
      // Both ends lean inwards, so text inserted at an edge stays out of the fold. This comes
      // before the effects are read, because enter sets a range that already fits the new
      // document.
      this.folded = { from: update.changes.mapPos(from, 1), to: update.changes.mapPos(to, -1) };
    }
    for (const { effects } of update.transactions) {
      for (const effect of effects) {
        if (effect.is(focusLine)) this.enter(update.state, effect.value.lineNumber);
        else if (effect.is(leaveFocus) && isFocused(update.startState)) this.leave();
      }
    }
    if (!update.docChanged || !isFocused(update.startState)) return;
    if (!isFocused(update.state)) {
      // An edit ended the focus, so the node that the fold belonged to no longer begins there;
      // nothing is folded again.
      this.folded = null;
      this.leave();
    } else if (update.transactions.some(isByUser)) this.afterUpdate(() => this.showCaret());
  }

  destroy(): void {
    this.isDestroyed = true;
  }

  private enter(state: EditorState, lineNumber: number): void {
    if (lineNumber < 0 || lineNumber >= state.doc.lines) return;
    const { from } = state.doc.line(lineNumber + 1);
    const range = headingFoldRange(state, from) ?? listItemFoldRange(state, from);
    this.folded = range && foldedRangeStartsAt(state, range.from) ? range : null;
    const { folded } = this;
    // CodeMirror refuses a dispatch while an update runs. By the time this runs the focus may have
    // changed again, hence the fresh look at the bounds.
    this.afterUpdate(() => {
      const bounds = getFocusBounds(this.view.state);
      if (!bounds) return;
      // What is typed next belongs to what shows.
      const { head } = this.view.state.selection.main;
      const isInside = head >= bounds.from && head <= bounds.to;
      // A caret from outside goes to the end of the node's first line.
      const anchor = isInside ? head : this.view.state.doc.lineAt(bounds.from).to;
      this.view.dispatch({
        ...(isInside ? {} : { selection: { anchor } }),
        effects: [
          ...(folded ? [unfoldEffect.of(folded)] : []),
          setStructureBounds.of(bounds),
          EditorView.scrollIntoView(anchor),
        ],
      });
    });
  }

  private leave(): void {
    const { folded } = this;
    // Cleared at once, so that a second call can't fold the same range again.
    this.folded = null;
    this.afterUpdate(() => {
      const { state } = this.view;
      // Edits may have emptied the range or left it beyond the end of the text.
      const canFold = folded && folded.from < folded.to && folded.to <= state.doc.length;
      this.view.dispatch({
        effects: [
          ...(canFold ? [foldEffect.of(folded)] : []),
          setStructureBounds.of(null),
          // The text above comes back, and would push away what somebody looked at.
          EditorView.scrollIntoView(state.selection.main.head, { y: "center" }),
        ],
      });
    });
  }

  /** A new heading ends the focused section, and undo may change another one. */
  private showCaret(): void {
    const bounds = getFocusBounds(this.view.state);
    const { head } = this.view.state.selection.main;
    if (bounds && (head < bounds.from || head > bounds.to)) this.view.dispatch({ effects: leaveFocus.of(null) });
  }

  private afterUpdate(run: () => void): void {
    queueMicrotask(() => {
      // The view may be destroyed between the update and the microtask.
      if (!this.isDestroyed) run();
    });
  }
}

function isByUser(transaction: Transaction): boolean {
  // Subtypes count too, so "input.type" matches "input". Changes without such an event don't end
  // the focus through showCaret.
  return ["input", "delete", "move", "undo", "redo"].some((event) => transaction.isUserEvent(event));
}

/** Shows one heading or list item alone, with the way to it above the text. */
export const focusMode: Extension = [
  focusedLineField,
  EditorView.decorations.compute([focusedLineField, "doc"], focusHiddenLines),
  focusKeyHandler,
  keepSelectionInFocus,
  keepTextAroundFocus,
  ViewPlugin.fromClass(FocusFoldKeeper),
  ViewPlugin.define((view) => new FocusBreadcrumb(view, getFocusSnapshot, isFocused)),
  textHiders.of({
    reason: "focus",
    hiddenRanges(state) {
      const bounds = getFocusBounds(state);
      if (!bounds) return [];
      // A node at the very start or end of the document yields an empty range, which is dropped.
      return [
        { from: 0, to: bounds.from },
        { from: bounds.to, to: state.doc.length },
      ].filter(({ from, to }) => from < to);
    },
    reveal(view, position) {
      const bounds = getFocusBounds(view.state);
      // Both edges count as visible. False tells that nothing had to be revealed here.
      if (!bounds || (position >= bounds.from && position <= bounds.to)) return false;
      view.dispatch({ effects: leaveFocus.of(null) });
      return true;
    },
  }),
];

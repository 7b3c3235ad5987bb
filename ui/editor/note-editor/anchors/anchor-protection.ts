import {
  EditorSelection,
  EditorState,
  type Extension,
  findClusterBreak,
  Prec,
  Transaction,
  type TransactionSpec,
} from "@codemirror/state";
import { Direction, type EditorView, keymap } from "@codemirror/view";
import { refuseEdit } from "../../kit/refused-edits";
import { type BlockAnchorEntry, listBlockAnchors } from "./anchor-entries";

/**
 * Keeps the caret before a hidden anchor, where it is seen, so that text is typed there at once. An input method
 * would lose its place if its text were moved.
 */
const caretBeforeAnchors = EditorState.transactionFilter.of((transaction) => {
  const { selection, startState } = transaction;
  if (!selection || transaction.docChanged || selection.ranges.length > 1 || !selection.main.empty) return transaction;
  const { head, goalColumn } = selection.main;
  const gap = gapAround(startState, head);
  if (gap === null) return transaction;
  // Up and down go on in the column that they began in.
  const caret = EditorSelection.cursor(gap, undefined, undefined, goalColumn);
  return [transaction, { selection: EditorSelection.create([caret]) }];
});

/**
 * A selection that seems to end with the last word of a block does end there. With the anchor in it, it could be
 * neither deleted nor typed over, and a copy would have the same anchor.
 */
const selectionBeforeAnchors = EditorState.transactionFilter.of((transaction) => {
  const { selection, startState } = transaction;
  if (!selection || transaction.docChanged || selection.ranges.length > 1 || selection.main.empty) return transaction;
  const { anchor, head, from, to, goalColumn } = selection.main;
  const gap = transaction.isUserEvent("select") ? gapAround(startState, to) : null;
  if (gap === null || from >= gap || from <= listBlockAnchors(startState, to, to)[0]!.blockFrom) return transaction;
  // A step to the right from there goes on to the next line.
  const before = startState.selection.main;
  const isStep =
    before.anchor === anchor && before.head === gap && to === gap + 1 && !transaction.isUserEvent("select.pointer");
  const lineEnd = startState.doc.lineAt(to).to;
  const end = isStep && lineEnd < startState.doc.length ? lineEnd + 1 : gap;
  const range = EditorSelection.range(anchor === to ? end : anchor, head === to ? end : head, goalColumn);
  return [transaction, { selection: EditorSelection.create([range]) }];
});

/** From the last letter seen, the next step to the right is the next line, not the hidden text. */
const stepOverAnchors = Prec.high(
  keymap.of([
    { key: "ArrowRight", run: (view) => stepOver(view, Direction.LTR) },
    { key: "ArrowLeft", run: (view) => stepOver(view, Direction.RTL) },
    { key: "Ctrl-ArrowRight", mac: "Alt-ArrowRight", run: (view) => stepOver(view, Direction.LTR) },
    { key: "Ctrl-ArrowLeft", mac: "Alt-ArrowLeft", run: (view) => stepOver(view, Direction.RTL) },
    { key: "Delete", run: deleteFromLineEnd },
    { key: "Mod-Delete", mac: "Alt-Delete", run: deleteFromLineEnd },
  ]),
);

export const keepCaretBeforeAnchors: Extension = [caretBeforeAnchors, selectionBeforeAnchors, stepOverAnchors];

function stepOver(view: EditorView, direction: Direction): boolean {
  const { main } = view.state.selection;
  const line = view.state.doc.lineAt(main.head);
  if (!main.empty || view.textDirectionAt(main.head) !== direction) return false;
  if (main.head === line.to || gapAround(view.state, line.to) !== main.head) return false;
  const next = Math.min(line.to + 1, view.state.doc.length);
  if (next > line.to)
    view.dispatch({ selection: EditorSelection.cursor(next), scrollIntoView: true, userEvent: "select" });
  return true;
}

/** Behind the last letter seen comes the line break. The key's other commands find the caret before it. */
function deleteFromLineEnd(view: EditorView): boolean {
  const { doc, selection, readOnly } = view.state;
  const { empty, head } = selection.main;
  const { to } = doc.lineAt(head);
  if (readOnly || !empty || selection.ranges.length > 1 || gapAround(view.state, to) !== head) return false;
  if (to < doc.length) view.dispatch({ selection: { anchor: to }, filter: false });
  return to === doc.length;
}

/** Where the caret belongs instead of a position behind an anchor's first blank; null for all others. */
function gapAround(state: EditorState, position: number): number | null {
  for (const entry of listBlockAnchors(state, position, position)) {
    const gap = gapStart(state, entry);
    // A heading may have two of them, one after the other.
    if (position > gap && position <= entry.to) return gapAround(state, gap) ?? gap;
  }
  return null;
}

/**
 * Keeps hidden anchors whole. What is typed behind one goes before it, a backspace there deletes the last
 * letter that is seen, and an anchor goes only together with its block.
 */
export const protectBlockAnchors = EditorState.transactionFilter.of((transaction) => {
  // A copied line stands beside its first one, and changes none.
  if (!transaction.docChanged || !isUserEdit(transaction) || transaction.isUserEvent("input.copyline"))
    return transaction;
  const changes = changesOf(transaction);
  const state = transaction.startState;
  const found = changes.flatMap(({ from, to }) => listBlockAnchors(state, from, to));
  const entries = found.length > 0 && transaction.isUserEvent("move") ? withoutMoved(transaction, found) : found;
  if (entries.length === 0) return transaction;
  const [first, ...others] = changes as [Change, ...Change[]];
  const redirected =
    redirectNewLine(transaction, first, others, entries) ??
    (others.length === 0 ? redirectEdit(transaction, first, entries) : null);
  if (redirected) return redirected;
  const isHarmless = !changes.some((change) => entries.some((entry) => wouldHarm(state, change, entry)));
  return isHarmless ? transaction : aroundAnchors(transaction, changes, entries);
});

/** Anchors that don't go along with their blocks. What stood right above such a block, as a rule does, must not get one. */
function withoutMoved({ state }: Transaction, entries: readonly BlockAnchorEntry[]): BlockAnchorEntry[] {
  const left = new Set(listBlockAnchors(state).map(({ anchorId }) => anchorId));
  return entries.filter(({ anchorId }) => anchorId === null || !left.has(anchorId));
}

/** The edit with the anchors in its way left whole: nobody sees them, so nobody means them. */
function aroundAnchors(
  transaction: Transaction,
  changes: readonly Change[],
  entries: readonly BlockAnchorEntry[],
): TransactionSpec {
  const state = transaction.startState;
  const around: Change[] = [];
  for (const change of changes) {
    const harmed = entries.filter((entry) => wouldHarm(state, change, entry));
    const [first] = harmed;
    if (!first) {
      around.push(change);
      continue;
    }
    // A heading may have two of them, one after the other.
    const isOneBlock = harmed.every(({ blockTo }) => blockTo === first.blockTo);
    const { to } = harmed.reduce((last, entry) => (entry.to > last.to ? entry : last));
    const moved = isOneBlock ? aroundAnchor(state, change, { ...first, to }) : null;
    if (!moved) return refuseEdit("This would destroy the link ID of a block, and links to it would break.");
    around.push(...moved);
  }
  const set = state.changes(around);
  if (set.empty) return {};
  const isTypedOver = changes.length === 1 && changes[0]!.insert !== "" && transaction.newSelection.main.empty;
  const ranges = state.selection.ranges.map(({ anchor, head, from, to, empty }) => {
    // The next letter comes behind the first.
    if (isTypedOver && !empty) return EditorSelection.cursor(set.mapPos(from, -1) + changes[0]!.insert.length);
    if (empty) return EditorSelection.cursor(set.mapPos(gapAround(state, head) ?? head, 1));
    const [start, end] = [set.mapPos(from, 1), set.mapPos(gapAround(state, to) ?? to, -1)];
    return anchor <= head ? EditorSelection.range(start, end) : EditorSelection.range(end, start);
  });
  return {
    changes: set,
    selection: EditorSelection.create(ranges, state.selection.mainIndex),
    scrollIntoView: transaction.scrollIntoView,
    userEvent: transaction.annotation(Transaction.userEvent),
    filter: false,
  };
}

/** One change that leaves an anchor at the end of its block. Null where the next block has one of its own. */
function aroundAnchor(state: EditorState, { from, to, insert }: Change, entry: BlockAnchorEntry): Change[] | null {
  const gap = gapStart(state, entry);
  if (from >= gap && to <= entry.to) return insert === "" ? [] : [{ from: gap, to: gap, insert }];
  const line = state.doc.lineAt(entry.from);
  const isWholeLine = insert === "" && from === line.from && from > entry.blockFrom;
  if (isWholeLine && to <= line.to + 1) return [{ from: from - 1, to: gap, insert }];
  if (to <= entry.to) return [{ from, to: gap, insert }];
  const last = state.doc.lineAt(to);
  if (listBlockAnchors(state, to, last.to).some((other) => other.from >= to)) return null;
  return [
    { from, to, insert },
    { from: last.to, to: last.to, insert: state.sliceDoc(gap, entry.to) },
  ];
}

/** A copy of a block can't have the same anchor, or links would lead to either. */
export const keepAnchorsUnique = EditorState.transactionFilter.of((transaction) => {
  if (transaction.isUserEvent("input.copyline")) return withoutCopiedAnchors(transaction);
  if (!transaction.isUserEvent("input.paste")) return transaction;
  const { startState } = transaction;
  const changes = changesOf(transaction);
  if (!changes.some(({ insert }) => insert.includes("^"))) return transaction;
  const taken = new Set(
    listBlockAnchors(startState)
      .filter((entry) => !changes.some(({ from, to }) => from <= entry.from && to >= entry.to))
      .map(({ anchorId }) => anchorId),
  );
  const withoutCopies = changes.map((change) => ({
    ...change,
    insert: change.insert.replace(PASTED_ANCHOR, (text, hidden, plain) => (taken.has(hidden ?? plain) ? "" : text)),
  }));
  if (withoutCopies.every(({ insert }, at) => insert === changes[at]!.insert)) return transaction;
  const set = startState.changes(withoutCopies);
  return {
    changes: set,
    selection: { anchor: set.mapPos(startState.selection.main.to, 1) },
    scrollIntoView: true,
    userEvent: "input.paste",
  };
});

/** Of a line and its copy, the one that the caret goes on in is the new one. */
function withoutCopiedAnchors(transaction: Transaction): readonly TransactionSpec[] {
  const { newDoc, newSelection } = transaction;
  const changes = newSelection.ranges.flatMap((range) => {
    const from = newDoc.lineAt(range.from).from;
    const text = newDoc.sliceString(from, newDoc.lineAt(range.to).to);
    return Array.from(text.matchAll(PASTED_ANCHOR), ({ 0: anchor, index }) => ({
      from: from + index,
      to: from + index + anchor.length,
    }));
  });
  return changes.length === 0 ? [transaction] : [transaction, { changes, sequential: true }];
}

const PASTED_ANCHOR = /(?<![ \t])[ \t]*(?:<!--\^=([A-Za-z0-9_-]{8,})-->|(?<=[ \t])\^([A-Za-z0-9-]+)(?=[ \t]*$))/gm;

/** A block has room for one anchor. Two blocks with one each aren't joined, as the links to one would lead nowhere. */
export const keepAnchoredBlocksApart = EditorState.transactionFilter.of((transaction) => {
  if (!transaction.isUserEvent("delete")) return transaction;
  const { startState, changes } = transaction;
  const isLost = ({ from, anchorId }: BlockAnchorEntry) => {
    const at = changes.mapPos(from, 1);
    return !listBlockAnchors(transaction.state, at, at).some((entry) => entry.anchorId === anchorId);
  };
  if (!changesOf(transaction).some((change) => anchorsAround(startState, change).some(isLost))) return transaction;
  const { head, empty } = startState.selection.main;
  // The Delete key has stepped behind the anchor.
  const gap = empty ? gapAround(startState, head) : null;
  return {
    ...refuseEdit("These blocks can't be joined: each has its own link ID, and links to one of them would break."),
    ...(gap !== null && { selection: { anchor: gap } }),
  };
});

/** The anchors of the two blocks that meet when a range with a line break goes; none unless both have one. */
function anchorsAround(state: EditorState, { from, to }: Change): BlockAnchorEntry[] {
  const { doc } = state;
  const [first, last] = [doc.lineAt(from), doc.lineAt(to)];
  if (first.number === last.number) return [];
  const above = doc.sliceString(first.from, from).trim() === "" ? Math.max(first.from - 1, 0) : from;
  const upper = listBlockAnchors(state, above, above).find((entry) => entry.anchorId !== null && entry.to <= from);
  if (!upper) return [];
  const below = doc.sliceString(to, last.to).trim() === "" ? Math.min(last.to + 1, doc.length) : to;
  let end = doc.lineAt(below);
  while (end.number < doc.lines && end.text.trim() !== "") end = doc.line(end.number + 1);
  const lower = listBlockAnchors(state, below, end.to).find(
    (entry) => entry.anchorId !== null && entry.from >= to && entry.blockFrom <= below,
  );
  return lower ? [upper, lower] : [];
}

interface Change {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
  readonly isTyped?: boolean;
}

function isUserEdit(transaction: Transaction): boolean {
  return ["input", "delete", "move"].some((event) => transaction.isUserEvent(event));
}

function changesOf(transaction: Transaction): Change[] {
  const changes: Change[] = [];
  transaction.changes.iterChanges((from, to, _fromB, _toB, text) => {
    changes.push({ from, to, insert: text.toString(), isTyped: transaction.isUserEvent("input.type") });
  });
  return changes;
}

/** A line that is begun before an anchor begins behind it. `below` are the numbers that a new item shifts. */
function redirectNewLine(
  transaction: Transaction,
  { from, to, insert }: Change,
  below: readonly Change[],
  entries: readonly BlockAnchorEntry[],
): TransactionSpec | null {
  const state = transaction.startState;
  if (!insert.startsWith("\n") || !transaction.isUserEvent("input") || state.selection.ranges.length > 1) return null;
  const entry = entries.find((one) => from >= gapStart(state, one) && to <= one.from);
  if (!entry || below.some((change) => change.from <= entry.to)) return null;
  return { ...replacement(transaction, entry.to, null, insert), changes: [{ from: entry.to, insert }, ...below] };
}

function redirectEdit(
  transaction: Transaction,
  { from, to, insert }: Change,
  entries: readonly BlockAnchorEntry[],
): TransactionSpec | readonly TransactionSpec[] | null {
  const state = transaction.startState;
  if (insert !== "" && transaction.isUserEvent("input")) {
    const isNewLine = insert.startsWith("\n");
    for (const entry of entries) {
      if (from === entry.to && to === from) {
        return replacement(transaction, isNewLine ? entry.to : gapStart(state, entry), null, insert);
      }
      // Without a blank before it, "^id" would no longer be an anchor.
      if (entry.isPlain && from === entry.from && to === from) return replacement(transaction, from, null, insert, " ");
    }
  }
  if (insert === "" && from === state.doc.lineAt(from).to) return joinLines(transaction, from, to);
  if (insert === "" && transaction.isUserEvent("delete.backward")) {
    const entry = entries.find((one) => to === one.to && from >= gapStart(state, one) && from <= one.from);
    if (!entry) return null;
    const gap = gapStart(state, entry);
    const line = state.doc.lineAt(gap);
    if (gap === line.from) return [];
    return replacement(transaction, line.from + findClusterBreak(line.text, gap - line.from, false), gap, "");
  }
  return null;
}

/** A line that is joined to one with an anchor goes before the anchor, which links find only at the end. */
function joinLines(transaction: Transaction, lineEnd: number, to: number): TransactionSpec | null {
  const state = transaction.startState;
  const gap = gapAround(state, lineEnd);
  const next = state.doc.lineAt(to);
  // A line has room for one anchor.
  if (gap === null || listBlockAnchors(state, to, to).length > 0) return null;
  const moved = { from: next.to, insert: state.sliceDoc(gap, lineEnd) };
  return {
    ...replacement(transaction, gap, to, ""),
    changes: to === next.to ? { from: lineEnd, to } : [{ from: gap, to }, moved],
  };
}

/** The same edit in another place. It isn't filtered again, which would send it back. */
function replacement(
  transaction: Transaction,
  from: number,
  to: number | null,
  insert: string,
  after = "",
): TransactionSpec {
  return {
    changes: { from, to: to ?? from, insert: insert + after },
    selection: EditorSelection.cursor(from + insert.length),
    scrollIntoView: transaction.scrollIntoView,
    userEvent: transaction.annotation(Transaction.userEvent),
    filter: false,
  };
}

/** Where the blanks before an anchor begin. */
function gapStart(state: EditorState, { from, blockFrom }: BlockAnchorEntry): number {
  const line = state.doc.lineAt(from);
  const before = line.text.slice(0, from - line.from);
  return Math.max(line.from + before.replace(/(?<![ \t])[ \t]+$/, "").length, blockFrom);
}

/** Whether a change would destroy an anchor, or leave it where no link finds it. */
function wouldHarm(state: EditorState, change: Change, entry: BlockAnchorEntry): boolean {
  const { from, to, insert } = change;
  // A command that wrote the whole line anew has kept it.
  if (insert.includes(state.sliceDoc(entry.from, entry.to))) return false;
  const isBehind = from === to && from === entry.to && insert !== "" && !insert.startsWith("\n");
  return isBehind || rewrites(state, change, entry) || cutsInto(state, change, entry);
}

/** Whoever types over a whole block writes it anew. Links to it stay. */
function rewrites({ doc }: EditorState, { from, to, insert, isTyped }: Change, entry: BlockAnchorEntry): boolean {
  const { blockFrom, blockTo } = entry;
  if (!isTyped || insert === "" || from < blockFrom || from > entry.from || to < entry.to) return false;
  return to <= blockTo || (to === blockTo + 1 && doc.lineAt(to).text.trim() === "");
}

function cutsInto(state: EditorState, { from, to, insert }: Change, entry: BlockAnchorEntry): boolean {
  if (from < entry.to && to > entry.from) return !(from <= entry.blockFrom && to >= entry.blockTo);
  if (!entry.isPlain || to !== entry.from || from === to) return false;
  // "^id" needs a blank before it, or the start of its line.
  return !/(?:^|\s)$/.test(state.sliceDoc(Math.max(from - 1, 0), from) + insert);
}

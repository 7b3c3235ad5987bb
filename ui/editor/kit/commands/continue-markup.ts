import { insertNewlineContinueMarkupCommand } from "@codemirror/lang-markdown";
import { ChangeSet, type EditorState, type Line, type StateCommand, type Transaction } from "@codemirror/state";
import { readLineStart } from "../../../note/text/line-start";
import { listFoldedRanges } from "../hidden-ranges";
import { LIST_LEVEL_WIDTH, parseListLine } from "../structure/list-lines";
import { getStructureIndex } from "../structure/structure-index";
import { getFocusBounds } from "../view-modes/focus-mode";
import { quotedTextAt } from "./quoted-text";

const continueMarkup = insertNewlineContinueMarkupCommand({ nonTightLists: false });

/** Enter in a list or quote begins the next line with the same markup, and leaves both from an empty line. */
export const continueMarkupOnEnter: StateCommand = (target) => continueMarkupBy("Enter", target);

function continueMarkupBy(key: "Enter" | "Backspace", { state, dispatch }: Parameters<StateCommand>[0]): boolean {
  const left = state.readOnly
    ? null
    : (addItemBelowFold(state) ?? leaveEmptyQuote(state) ?? pushHeadingDown(state) ?? continueQuote(state));
  if (left) {
    dispatch(left);
    return true;
  }
  const unboxed = state.readOnly ? null : withoutNumberedBox(state);
  const [continued] = state.readOnly ? [] : transactionsOf(continueMarkup, unboxed?.state ?? state);
  if (!continued) return false;
  const mend = (key === "Enter" && partFromList(continued)) || mendMarkup(continued);
  const changes = unboxed ? unboxed.changes.compose(continued.changes) : continued.changes;
  dispatch(
    mend || unboxed
      ? state.update({
          changes: mend ? changes.compose(mend) : changes,
          selection: mend ? continued.newSelection.map(mend, 1) : continued.newSelection,
          scrollIntoView: true,
          userEvent: "input",
          // The command's own change went through the filters.
          filter: false,
        })
      : continued,
  );
  return true;
}

const NUMBERED = /^\d+[.)]/;

/** The command takes the box of a numbered item for its text, and would never leave an empty one. */
function withoutNumberedBox(state: EditorState): Transaction | null {
  const { ranges, main } = state.selection;
  const line = state.doc.lineAt(main.head);
  const { marker, box } = readLineStart(line.text);
  if (!box || !NUMBERED.test(marker) || !isEmptyItem(line.text)) return null;
  if (ranges.length > 1 || !main.empty || main.head < line.to) return null;
  return state.update({ changes: { from: line.from + box.at, to: line.to }, filter: false });
}

/** Enter at the end of a folded item begins the next one below all that it hides. */
function addItemBelowFold(state: EditorState): Transaction | null {
  const { ranges, main } = state.selection;
  const lineEnd = state.doc.lineAt(main.head).to;
  const fold = listFoldedRanges(state).find(({ from, to }) => from === lineEnd || to === main.head);
  if (!fold || ranges.length > 1 || !main.empty || !parseListLine(state.doc.lineAt(fold.from).text)) return null;
  const onItem = main.head === fold.to ? state.update({ selection: { anchor: fold.from } }).state : state;
  const [continued] = transactionsOf(continueMarkup, onItem);
  if (continued?.newDoc.lines !== state.doc.lines + 1) return null;
  const { changes, newDoc, newSelection } = continued;
  const item = newDoc.lineAt(newSelection.main.head);
  if (newSelection.main.head < item.to) return null;
  const end = changes.mapPos(fold.to, -1);
  const moved = [
    { from: item.from - 1, to: item.to },
    { from: end, insert: `\n${item.text}` },
  ];
  return state.update({
    changes: changes.compose(ChangeSet.of(moved, newDoc.length)),
    selection: { anchor: end },
    scrollIntoView: true,
    userEvent: "input",
    // The command's own change went through the filters.
    filter: false,
  });
}

const EMPTY_QUOTE = /^([ \t]*(?:>[ \t]?)*)>[ \t]*$/;

/** An empty line ends the quote: right below it, the next words would still belong to it. */
function leaveEmptyQuote(state: EditorState): Transaction | null {
  const { ranges, main } = state.selection;
  const line = state.doc.lineAt(main.head);
  const outer =
    ranges.length === 1 && main.empty && main.head === line.to ? EMPTY_QUOTE.exec(line.text)?.[1] : undefined;
  if (outer === undefined) return null;
  const { fenced, firstLine } = quotedTextAt(state, line.number);
  if (fenced[line.number - firstLine] === 1) return null;
  const isBelowQuote = line.number > 1 && /^[ \t]*>/.test(state.doc.line(line.number - 1).text);
  const insert = isBelowQuote ? `${outer.trimEnd()}\n${outer}` : outer;
  return state.update({
    changes: { from: line.from, to: line.to, insert },
    selection: { anchor: line.from + insert.length },
    scrollIntoView: true,
    userEvent: "input",
  });
}

/** Text and code in a quote go on with what stands before them, also where the text belongs to an item above. */
function continueQuote(state: EditorState): Transaction | null {
  const { ranges, main } = state.selection;
  const line = state.doc.lineAt(main.head);
  const { quote, indent, marker } = readLineStart(line.text);
  const column = main.head - line.from;
  if (quote === "" || marker !== "" || column < quote.length + indent.length || ranges.length > 1 || !main.empty)
    return null;
  if (getStructureIndex(state).fenced[line.number - 1] === 1) return null;
  const from = line.from + line.text.slice(0, column).trimEnd().length;
  return state.update({
    changes: { from, to: main.head, insert: `\n${quote}${indent}` },
    selection: { anchor: from + 1 + quote.length + indent.length },
    scrollIntoView: true,
    userEvent: "input",
  });
}

/** Where the heading begins before whose first word the caret stands, and the signs of the quote around it. */
function headingAtCaret(state: EditorState): { readonly from: number; readonly quote: string } | null {
  const { ranges, main } = state.selection;
  const line = state.doc.lineAt(main.head);
  const { quote, marker, level, textFrom } = readLineStart(line.text);
  const isAtWords = level > 0 && marker === "" && main.head === line.from + textFrom && main.head < line.to;
  if (!isAtWords || ranges.length > 1 || !main.empty || getStructureIndex(state).fenced[line.number - 1]) return null;
  return { from: line.from, quote };
}

/** Enter there makes room above the heading. Its signs go with the words. */
function pushHeadingDown(state: EditorState): Transaction | null {
  const heading = headingAtCaret(state);
  if (!heading) return null;
  const changes = { from: heading.from, insert: `${heading.quote.trimEnd()}\n` };
  return state.update({ changes, scrollIntoView: true, userEvent: "input" });
}

/** A backspace there makes plain text of the heading, as it does of an item. */
export const leaveHeading: StateCommand = ({ state, dispatch }) => {
  const heading = state.readOnly ? null : headingAtCaret(state);
  if (!heading) return false;
  const changes = { from: heading.from + heading.quote.length, to: state.selection.main.head };
  dispatch(state.update({ changes, scrollIntoView: true, userEvent: "delete.backward" }));
  return true;
};

/** A backspace in an item without text leaves the list as Enter does, a level at a time. */
export const leaveEmptyItem: StateCommand = (target) => {
  const { doc, selection } = target.state;
  const { head, empty } = selection.main;
  const line = doc.lineAt(head);
  return empty && head === line.to && isEmptyItem(line.text) && continueMarkupBy("Backspace", target);
};

function isEmptyItem(text: string): boolean {
  const { marker, level, textFrom } = readLineStart(text);
  return marker !== "" && level === 0 && textFrom === text.length && text.endsWith(" ");
}

/** A backspace before a line's signs joins its text with the line above, where the signs would be mere letters. */
export const joinLineBackward: StateCommand = (target) => {
  const { doc, selection } = target.state;
  const line = doc.lineAt(selection.main.head);
  return selection.main.head === line.from && joinWithoutSigns(target, line, "delete.backward");
};

/** The same from the end of the line above. */
export const joinLineForward: StateCommand = (target) => {
  const { doc, selection } = target.state;
  const { number, to } = doc.lineAt(selection.main.head);
  return (
    selection.main.head === to && number < doc.lines && joinWithoutSigns(target, doc.line(number + 1), "delete.forward")
  );
};

function joinWithoutSigns({ state, dispatch }: Parameters<StateCommand>[0], line: Line, userEvent: string): boolean {
  const { ranges, main } = state.selection;
  const { quote, marker, level, textFrom } = readLineStart(line.text);
  const hasSigns = quote !== "" || marker !== "" || level > 0;
  if (!hasSigns || state.readOnly || ranges.length > 1 || !main.empty || line.number === 1) return false;
  const above = state.doc.line(line.number - 1);
  if (above.text.trim() === "" || getStructureIndex(state).fenced[line.number - 1] === 1) return false;
  const { fenced, firstLine } = quotedTextAt(state, line.number);
  const signs = fenced[line.number - firstLine] === 1 ? quote.length : textFrom;
  // Below an empty line of the quote, that line is what goes.
  const [from, to, anchor] =
    quote !== "" && EMPTY_QUOTE.test(above.text)
      ? [above.from, line.from, above.from + signs]
      : [above.to, line.from + signs, above.to];
  dispatch(state.update({ changes: { from, to }, selection: { anchor }, scrollIntoView: true, userEvent }));
  return true;
}

/** What a command would dispatch. */
function transactionsOf(command: StateCommand, state: EditorState): Transaction[] {
  const transactions: Transaction[] = [];
  command({ state, dispatch: (transaction) => transactions.push(transaction) });
  return transactions;
}

/** An item without text and without the blank that makes it one. */
const BARE_MARKER = /^[\s>]*(?:[-+*]|\d+[.)])(?: \[[^\]]\])?$/;

/** An empty line ends the list: right below an item, the next words would still belong to it. */
function partFromList({ startState, newDoc, newSelection }: Transaction): ChangeSet | null {
  const line = newDoc.lineAt(newSelection.main.head);
  const { quote } = readLineStart(line.text);
  const isLeft = line.text === quote && isEmptyItem(startState.doc.lineAt(startState.selection.main.head).text);
  if (!isLeft || line.number === 1 || /^[\s>]*$/.test(newDoc.line(line.number - 1).text)) return null;
  return ChangeSet.of({ from: line.from, insert: `${quote.trimEnd()}\n` }, newDoc.length);
}

/** Whether the next item of a numbered list of tasks still needs a box. */
function isNumberedWithoutBox(above: string, added: string): boolean {
  const [task, item] = [readLineStart(above), readLineStart(added)];
  return task.box !== null && !item.box && NUMBERED.test(task.marker) && NUMBERED.test(item.marker);
}

/** What a new line and the one above it still need; null for most. */
function mendMarkup({ startState, newDoc, newSelection }: Transaction): ChangeSet | null {
  const caret = newSelection.main.head;
  const line = newDoc.lineAt(caret);
  const added = newDoc.lines - startState.doc.lines;
  // Where blank lines part the items, they part the new one, too.
  const isParted = added === 2 && line.number > 2 && newDoc.line(line.number - 1).text.trim() === "";
  if (newSelection.ranges.length > 1 || (added !== 1 && !isParted)) return null;
  const above = newDoc.line(line.number - added);
  const lacksBox = isNumberedWithoutBox(above.text, line.text);
  if (BARE_MARKER.test(above.text)) {
    const [left, own] = [above, line].map(({ from, text }) => {
      const box = readLineStart(text).box;
      return box && { from: from + box.at + 1, to: from + box.at + 2, sign: box.sign };
    });
    // What was done stays done: the words take their tick along.
    const ticks =
      left && own
        ? [
            { ...left, insert: own.sign },
            { ...own, insert: left.sign },
          ]
        : left && lacksBox
          ? [
              { ...left, insert: " " },
              { from: caret - 1, insert: ` [${left.sign}]` },
            ]
          : [];
    return ChangeSet.of([...ticks, { from: above.to, insert: " " }], newDoc.length);
  }
  if (lacksBox) {
    const blanks = /^ */.exec(line.text.slice(caret - line.from))![0].length;
    const room = { from: caret, to: caret + blanks };
    return ChangeSet.of([{ from: caret - 1, insert: " [ ]" }, room], newDoc.length);
  }
  // What is added to the one item that shows goes below it, where it shows too.
  const isFocused = getFocusBounds(startState)?.rootFrom === startState.doc.lineAt(startState.selection.main.head).from;
  if (isFocused && /^[ \t]*[-*+] /.test(line.text)) {
    return ChangeSet.of({ from: line.from, insert: " ".repeat(LIST_LEVEL_WIDTH) }, newDoc.length);
  }
  // An item that was split before a blank would begin with two.
  const blanks = parseListLine(line.text) && /^ +(?=\S)/.exec(line.text.slice(caret - line.from));
  if (blanks) return ChangeSet.of({ from: caret, to: caret + blanks[0].length }, newDoc.length);
  // Text below an item goes on where it stands, which may be deeper than the item's own text.
  const indent = parseListLine(above.text) ? "" : /^[ \t]*/.exec(above.text)![0];
  const begun = newDoc.sliceString(line.from, caret);
  if (indent === "" || indent === begun || /\S/.test(begun)) return null;
  return ChangeSet.of({ from: line.from, to: caret, insert: indent }, newDoc.length);
}

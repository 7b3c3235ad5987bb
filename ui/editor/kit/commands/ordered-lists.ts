import { ensureSyntaxTree, syntaxTree } from "@codemirror/language";
import { ChangeSet, type ChangeSpec, EditorState, type Text } from "@codemirror/state";
import type { SyntaxNode } from "@lezer/common";
import type { TextRange } from "../contracts/view-modes";
import { PARSE_MS } from "../markdown/parse-progress";
import { indentWidth, parseListLine } from "../structure/list-lines";
import { getStructureIndex } from "../structure/structure-index";
import { joins } from "./block-gaps";
import { blocksAt, firstTextOffset } from "./block-ranges";

/** Where the marks of the other items of an ordered list stand, when a range lies in one. */
export function orderedListSiblingMarks(state: EditorState, { from, to }: TextRange): number[] {
  let list = blocksAt(state, firstTextOffset(state.doc.lineAt(from))).item?.parent ?? null;
  while (list && list.name !== "OrderedList") list = list.parent;
  if (!list) return [];
  return list.getChildren("ListItem").flatMap((item) => {
    const mark = item.getChild("ListMark");
    return mark && (item.to <= from || item.from >= to) ? [mark.from] : [];
  });
}

/** Numbers the ordered lists around the positions from 1 on. */
export function renumberOrderedLists(state: EditorState, positions: readonly number[]): ChangeSet {
  const begun = beginLists(state, positions);
  if (begun.empty) return renumberParsedLists(state, positions);
  const { state: after } = state.update({ changes: begun, filter: false });
  return begun.compose(
    renumberParsedLists(
      after,
      positions.map((position) => begun.mapPos(position, -1)),
    ),
  );
}

/** Right below words, only an item with the number 1 begins a list. */
function beginLists(state: EditorState, positions: readonly number[]): ChangeSet {
  const lines = new Map(positions.map((position) => state.doc.lineAt(position)).map((line) => [line.number, line]));
  const changes = [...lines.values()].flatMap(({ number, from, text }) => {
    const [, blanks = "", digits] = NUMBERED.exec(text) ?? [];
    const above = number > 1 ? state.doc.line(number - 1).text : "";
    const isFirst = digits !== undefined && digits !== "1" && joins(above, "words") && !parseListLine(above);
    return isFirst ? [{ from: from + blanks.length, to: from + blanks.length + digits.length, insert: "1" }] : [];
  });
  return state.changes(changes);
}

function renumberParsedLists(state: EditorState, positions: readonly number[]): ChangeSet {
  const last = Math.min(Math.max(0, ...positions), state.doc.length);
  const tree = ensureSyntaxTree(state, state.doc.lineAt(last).to, PARSE_MS) ?? syntaxTree(state);
  const lists = new Map<number, SyntaxNode>();
  for (const position of positions) {
    let node: SyntaxNode | null = tree.resolveInner(position, 1);
    while (node && node.name !== "OrderedList") node = node.parent;
    if (node) lists.set(node.from, node);
  }
  const changes = [...lists.values()].flatMap((list) =>
    list.getChildren("ListItem").flatMap((item, index) => {
      const mark = item.getChild("ListMark");
      if (!mark) return [];
      const text = state.sliceDoc(mark.from, mark.to);
      const insert = `${index + 1}${text.endsWith(")") ? ")" : "."}`;
      return text === insert ? [] : [{ from: mark.from, to: mark.to, insert }];
    }),
  );
  return state.changes(changes);
}

const NUMBERED = /^([ \t]*)(\d{1,9})[.)](?:[ \t]|$)/;

/**
 * The numbers of both levels after a numbered item has changed its own. Read from the text: to the parser, a list
 * below an item is none unless it begins with 1.
 */
export function renumberAfterIndent(before: Text, after: Text, lineNumber: number): ChangeSet {
  const [left, entered] = [indentWidth(before.line(lineNumber).text), indentWidth(after.line(lineNumber).text)];
  if (left === entered || !isCounted(before, lineNumber)) return ChangeSet.empty(after.length);
  const changes = [countOn(before, after, lineNumber + 1, left), countOn(before, after, lineNumber, entered)];
  return ChangeSet.of(changes, after.length);
}

/** Other numbers are the writer's own: years, or the same one for all items. */
function isCounted(doc: Text, lineNumber: number): boolean {
  const { text } = doc.line(lineNumber);
  return Number(NUMBERED.exec(text)?.[2]) === numberAbove(doc, lineNumber, indentWidth(text)) + 1;
}

/** The number of the last item of this depth above a line; 0 where its list begins. */
export function numberAbove(doc: Text, lineNumber: number, width: number): number {
  for (let number = lineNumber - 1; number >= 1; number -= 1) {
    const { text } = doc.line(number);
    if (text.trim() === "" || indentWidth(text) > width) continue;
    return indentWidth(text) === width ? Number(NUMBERED.exec(text)?.[2] ?? 0) : 0;
  }
  return 0;
}

/**
 * Numbers the items of a depth from a line on, as far as they were counted before. There they stood `shift` lines further
 * down. `first` is the number that begins the list.
 */
function countOn(before: Text, doc: Text, lineNumber: number, width: number, shift = 0, first = 1): ChangeSpec[] {
  const changes: ChangeSpec[] = [];
  let count = numberAbove(doc, lineNumber, width) || first - 1;
  for (let number = lineNumber; number <= doc.lines; number += 1) {
    const line = doc.line(number);
    if (line.text.trim() === "" || indentWidth(line.text) > width) continue;
    const [, blanks = "", digits] = NUMBERED.exec(line.text) ?? [];
    if (digits === undefined || indentWidth(line.text) < width || !isCounted(before, number + shift)) break;
    count += 1;
    const from = line.from + blanks.length;
    if (Number(digits) !== count) changes.push({ from, to: from + digits.length, insert: String(count) });
  }
  return changes;
}

/** Items below a deleted one count on without a gap. */
export const countOnBelowDeleted = EditorState.transactionFilter.of((transaction) => {
  const { docChanged, startState, newDoc, changes } = transaction;
  const { doc } = startState;
  const isDeletion = transaction.isUserEvent("delete") || transaction.isUserEvent("input.type");
  if (!docChanged || !isDeletion || newDoc.lines >= doc.lines) return transaction;
  const numbers: ChangeSpec[] = [];
  let ranges = 0;
  changes.iterChangedRanges((from, to, _from, end) => {
    ranges += 1;
    const deleted = deletedNumbers(startState, { from, to });
    const last = doc.lineAt(to);
    const below = newDoc.lineAt(end).number + (to === last.from ? 0 : 1);
    const shift = doc.lines - newDoc.lines;
    let width = deleted.size > 0 ? Number.POSITIVE_INFINITY : 0;
    // Behind an item, those around it go on.
    for (let number = below; number <= newDoc.lines && width > 0; number += 1) {
      const { text } = newDoc.line(number);
      if (text.trim() === "" || indentWidth(text) >= width) continue;
      width = indentWidth(text);
      const first = deleted.get(width);
      if (first !== undefined) numbers.push(...countOn(doc, newDoc, number, width, shift, first));
    }
  });
  return ranges === 1 && numbers.length > 0 ? [transaction, { changes: numbers, sequential: true }] : transaction;
});

/** The number of the first item of each depth whose line begins in a range. */
function deletedNumbers(state: EditorState, { from, to }: TextRange): ReadonlyMap<number, number> {
  const { doc } = state;
  const { fenced } = getStructureIndex(state);
  const numbers = new Map<number, number>();
  for (let line = doc.lineAt(from); ; line = doc.line(line.number + 1)) {
    const digits = line.from >= from && line.from < to && !fenced[line.number - 1] && NUMBERED.exec(line.text)?.[2];
    const width = indentWidth(line.text);
    if (digits && !numbers.has(width)) numbers.set(width, Number(digits));
    if (line.to >= to) return numbers;
  }
}

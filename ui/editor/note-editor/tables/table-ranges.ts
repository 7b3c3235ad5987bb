import type { EditorState, Text, Transaction } from "@codemirror/state";
import { endsTable, isDrawableTable } from "../../../note/text/table-row";
import type { DocumentStructureIndex, FenceSpan } from "../../kit/contracts/structure";
import { documentReading } from "../../kit/structure/read-ahead";
import { getStructureIndex, indexOfDocument } from "../../kit/structure/structure-index";

/** A table in the text: whole lines, from the header to the last row. */
export interface TableRange {
  readonly from: number;
  readonly to: number;
  readonly block: true;
  readonly source: string;
}

/** Dashes and colons between bars, and at least one bar. */
const DELIMITER_ROW = /^(?=[^|]*\|)\s*(?:\|\s*)?:?-+:?\s*(?:\|\s*:?-+:?\s*)*(?:\|\s*)?$/;
/** Quotes and items hold text of their own. */
const OTHER_BLOCK = /^\s*(?:>|[-+*]\s|\d+[.)]\s)/;

const tablesOfDocument = documentReading((doc) => tablesOfLines(doc, indexOfDocument(doc), 0, doc.lines));

/** All tables of a new document but those in fenced code. */
export function findTables({ doc }: EditorState): readonly TableRange[] {
  return tablesOfDocument(doc);
}

/** Every line of a table has a bar, so text that stands right below a table is no row of it. */
function tablesOfLines(doc: Text, { fenced }: DocumentStructureIndex, first: number, end: number): TableRange[] {
  const lines = [...doc.iterLines(first + 1, end + 1)];
  const found: TableRange[] = [];
  for (let index = first + 1; index < end; index += 1) {
    const line = lines[index - first]!;
    if (!line.includes("|") || fenced[index] || fenced[index - 1] || !DELIMITER_ROW.test(line)) continue;
    const header = lines[index - 1 - first]!;
    if (!header.includes("|") || OTHER_BLOCK.test(header)) continue;
    let last = index;
    const isRow = (at: number) => at < end && lines[at - first]!.includes("|") && !fenced[at];
    while (isRow(last + 1) && !endsTable(lines[last + 1 - first]!)) last += 1;
    if (isDrawableTable(header, last - index)) {
      const from = doc.line(index).from;
      const to = doc.line(last + 1).to;
      found.push({ from, to, block: true, source: doc.sliceString(from, to) });
    }
    index = last + 1;
  }
  return found;
}

/** The tables after a change. Only the lines around it are read again. */
export function followTables(tables: readonly TableRange[], transaction: Transaction): readonly TableRange[] {
  const { startState, state, changes } = transaction;
  const index = getStructureIndex(state);
  const { lineCount, fences } = index;
  if (!hasSameFences(getStructureIndex(startState).fences, fences)) {
    return tablesOfLines(state.doc, index, 0, lineCount);
  }
  const touched: { first: number; end: number; to: number }[] = [];
  changes.iterChangedRanges((_fromA, _toA, fromB, toB) => {
    const before = touched.at(-1);
    // A column that grows changes every row, and all of them are found with the first.
    if (before && toB <= before.to) return;
    let first = state.doc.lineAt(fromB).number - 1;
    let end = state.doc.lineAt(toB).number;
    while (first > 0 && state.doc.line(first).text.includes("|")) first -= 1;
    while (end < lineCount && state.doc.line(end + 1).text.includes("|")) end += 1;
    const { to } = state.doc.line(end);
    if (before && first <= before.end) Object.assign(before, { end, to });
    else touched.push({ first, end, to });
  });
  const found = touched.flatMap(({ first, end }) => tablesOfLines(state.doc, index, first, end));
  if (tables.length === 0 && found.length === 0) return tables;
  const ranges = touched.map(({ first, to }) => ({ from: state.doc.line(first + 1).from, to }));
  const kept = tables.flatMap((table) => {
    const from = changes.mapPos(table.from, 1);
    const to = changes.mapPos(table.to, -1);
    return ranges.some((range) => range.from <= to && range.to >= from) ? [] : [{ ...table, from, to }];
  });
  return [...kept, ...found].sort((a, b) => a.from - b.from);
}

function hasSameFences(before: readonly FenceSpan[], after: readonly FenceSpan[]): boolean {
  if (before === after) return true;
  return (
    before.length === after.length &&
    before.every(({ lineStart, lineEnd, closed }, index) => {
      const other = after[index]!;
      return closed === other.closed && lineEnd - lineStart === other.lineEnd - other.lineStart;
    })
  );
}

import { commonPrefix, commonSuffix } from "../../../../shared/common-parts";
import { diffLists } from "../../../note/text/compare-lists";
import { diffTextToEdits } from "../../../note/text/diff-text";
import { changedLines } from "../../../note/text/line-changes";
import { splitTableRow } from "../../../note/text/table-row";
import type { TextChange } from "../minimal-change";

/**
 * The changes that turn one source of a table into another. A longer cell makes its column wider in all rows: there, only
 * the blanks and dashes change. Undo takes these back, and leaves whatever others have written into the rows since.
 */
export function tableEdits(source: string, next: string): TextChange[] {
  const lines = source.split("\n");
  // In a long table, most rows usually stay as they are.
  const { start, before, after } = changedLines(lines, next.split("\n"));
  const changes: TextChange[] = [];
  let [line, newLine] = [0, 0];
  let offset = lines.slice(0, start).reduce((at, row) => at + row.length + 1, 0);
  const changeRows = (end: number, editsOf: (row: string, next: string) => readonly TextChange[]) => {
    for (; line < end; line += 1, newLine += 1) {
      const row = before[line]!;
      for (const { from, to, insert } of editsOf(row, after[newLine]!)) {
        changes.push({ from: offset + from, to: offset + to, insert });
      }
      offset += row.length + 1;
    }
  };
  for (const { before: old, after: rows } of diffLists(before.map(wordsOf), after.map(wordsOf))) {
    changeRows(old[0], paddingEdits);
    const end = line + old[1];
    if (old[1] === rows[1]) changeRows(end, rowEdits);
    else {
      const behind = before.slice(line, end).reduce((at, row) => at + row.length + 1, offset);
      changes.push(rowsEdit(source, offset, behind, after.slice(newLine, newLine + rows[1])));
      [line, newLine, offset] = [end, newLine + rows[1], behind];
    }
  }
  changeRows(before.length, paddingEdits);
  return changes;
}

/** Puts other rows in place of those from `start` to `end`, which is behind the line break of the last. */
function rowsEdit({ length }: string, start: number, end: number, rows: readonly string[]): TextChange {
  const isLast = end > length;
  const insert = rows.join("\n");
  if (start < end && rows.length > 0) return { from: start, to: end - 1, insert };
  if (isLast) return { from: start - 1, to: length, insert: rows.length > 0 ? `\n${insert}` : "" };
  return { from: start, to: end, insert: rows.length > 0 ? `${insert}\n` : "" };
}

/** What a row says, however its columns are lined up. */
function wordsOf(row: string): string {
  return splitTableRow(row)
    .map((cell) => cell.replace(/^(:?)-+(:?)$/, "$1-$2"))
    .join("\n");
}

/** Turns a row into one with the same words. */
function paddingEdits(row: string, next: string): TextChange[] {
  const changes: TextChange[] = [];
  const isPadding = (letter: string | undefined) => letter === " " || letter === "-";
  const grows = next.length >= row.length;
  let at = 0;
  let to = 0;
  while (at < row.length || to < next.length) {
    const [from, start] = [at, to];
    if (row[at] === next[to]) {
      at += 1;
      to += 1;
      continue;
    }
    if (isPadding(next[to]) && (grows || !isPadding(row[at])))
      while (isPadding(next[to]) && next[to] !== row[at]) to += 1;
    else if (isPadding(row[at])) while (isPadding(row[at]) && row[at] !== next[to]) at += 1;
    else [at, to] = [row.length, next.length];
    changes.push({ from, to: at, insert: next.slice(start, to) });
  }
  return changes;
}

/** Turns a row into one with other words in some of its cells. */
function rowEdits(row: string, next: string): TextChange[] {
  return diffTextToEdits(row, next).map(({ position, removed, inserted }) => {
    const start = commonPrefix(removed, inserted);
    const end = commonSuffix(removed, inserted, start);
    const insert = inserted.slice(start, inserted.length - end);
    return { from: position + start, to: position + removed.length - end, insert };
  });
}

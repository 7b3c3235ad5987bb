import { escapeCell, splitTableRow } from "../../../note/text/table-row";

export type ColumnAlignment = "left" | "center" | "right" | null;

/** A Markdown table. Its cells hold the text that a person reads and types, without escapes. */
export interface TableModel {
  readonly headers: readonly string[];
  /** One for each column. */
  readonly alignments: readonly ColumnAlignment[];
  /** At least one text for each column. What a row holds beyond the last column isn't shown, but stays. */
  readonly rows: readonly (readonly string[])[];
}

/** With more rows, lining them all up takes longer than a pause in the typing may. */
const MAX_ALIGNED_ROWS = 500;

const DELIMITER_CELL = /^(:?)-+(:?)$/;

/** What links lead to the table by. It stands behind the last row, and is no cell of that. */
const ANCHOR = /(?<![ \t])[ \t]*(<!--\^=[\w-]{8,}-->)(?:[ \t]*\|)?[ \t]*$/gm;

/** The anchors of a table's source, as they belong behind its last row. */
export function tableAnchors(source: string): string {
  return Array.from(source.matchAll(ANCHOR), ([, anchor]) => ` ${anchor}`).join("");
}

/** The header, the delimiter and the rows. */
function linesOf(source: string): string[] {
  const lines = source.replace(ANCHOR, "").split("\n");
  return lines.filter((line) => line.trim() !== "");
}

/** Reads the source of a table; null for a text that is none. */
export function parseMarkdownTable(source: string): TableModel | null {
  const [header, delimiter, ...body] = linesOf(source);
  if (header === undefined || delimiter === undefined) return null;
  const headers = splitTableRow(header);
  const marks = splitTableRow(delimiter).map((cell) => DELIMITER_CELL.exec(cell));
  if (marks.includes(null)) return null;
  return {
    headers,
    alignments: headers.map((_, column) => {
      const [, left, right] = marks[column] ?? [];
      return left ? (right ? "center" : "left") : right ? "right" : null;
    }),
    rows: body.map((line) => {
      const cells = splitTableRow(line);
      while (cells.length < headers.length) cells.push("");
      return cells;
    }),
  };
}

/** Writes a table with its columns lined up. */
export function serializeMarkdownTable({ headers, alignments, rows }: TableModel): string {
  const lines = [headers, ...rows].map((cells) => cells.map(escapeCell));
  const widths = headers.map((_, column) => lines.reduce((width, line) => Math.max(width, line[column]!.length), 3));
  const delimiter = `|${widths.map((width, column) => ` ${delimiterCell(alignments[column] ?? null, width)} `).join("|")}|`;
  const [header, ...body] = lines.map((cells) => writeRow(cells, widths));
  return [header, delimiter, ...body].join("\n");
}

function writeRow(cells: readonly string[], widths: readonly number[]): string {
  return `|${cells.map((cell, column) => ` ${cell.padEnd(widths[column] ?? 0)} `).join("|")}|`;
}

/**
 * Writes a changed table into the source that it was read from. Of a long one, only the rows that changed are written: a
 * longer cell would make its column wider in thousands of others, at each pause in the typing.
 */
export function rewriteMarkdownTable(source: string, before: TableModel, table: TableModel): string {
  const indent = /^[ \t]*/.exec(source)![0];
  const anchors = tableAnchors(source);
  const isSameShape = table.headers.length === before.headers.length && table.alignments === before.alignments;
  if (!isSameShape || before.rows.length <= MAX_ALIGNED_ROWS) {
    return serializeMarkdownTable(table).replace(/^/gm, indent) + anchors;
  }
  const [header, delimiter, ...body] = linesOf(source);
  const widths = splitTableRow(delimiter!).map(({ length }) => length);
  const lines = new Map([[before.headers, header!], ...before.rows.map((row, index) => [row, body[index]!] as const)]);
  const writeLine = (row: readonly string[]) => lines.get(row) ?? indent + writeRow(row.map(escapeCell), widths);
  return [writeLine(table.headers), delimiter, ...table.rows.map(writeLine)].join("\n") + anchors;
}

function delimiterCell(alignment: ColumnAlignment, width: number): string {
  const left = alignment === "left" || alignment === "center" ? ":" : "";
  const right = alignment === "right" || alignment === "center" ? ":" : "";
  return left + "-".repeat(width - left.length - right.length) + right;
}

/** The same table with another text in one cell. Row -1 is the header. */
export function withCell(table: TableModel, row: number, column: number, text: string): TableModel {
  const replace = (cells: readonly string[]) => cells.map((cell, index) => (index === column ? text : cell));
  if (row < 0) return { ...table, headers: replace(table.headers) };
  return { ...table, rows: table.rows.map((cells, index) => (index === row ? replace(cells) : cells)) };
}

export function withRowInserted(table: TableModel, row: number): TableModel {
  return {
    ...table,
    rows: table.rows.toSpliced(
      row,
      0,
      table.headers.map(() => ""),
    ),
  };
}

export function withoutRow(table: TableModel, row: number): TableModel {
  return { ...table, rows: table.rows.toSpliced(row, 1) };
}

export function withColumnInserted({ headers, alignments, rows }: TableModel, column: number): TableModel {
  return {
    headers: headers.toSpliced(column, 0, ""),
    alignments: alignments.toSpliced(column, 0, null),
    rows: rows.map((cells) => cells.toSpliced(column, 0, "")),
  };
}

export function withoutColumn({ headers, alignments, rows }: TableModel, column: number): TableModel {
  return {
    headers: headers.toSpliced(column, 1),
    alignments: alignments.toSpliced(column, 1),
    rows: rows.map((cells) => cells.toSpliced(column, 1)),
  };
}

export function withAlignment(table: TableModel, column: number, alignment: ColumnAlignment): TableModel {
  return { ...table, alignments: table.alignments.with(column, alignment) };
}

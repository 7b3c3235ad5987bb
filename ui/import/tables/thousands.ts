import type { NormalizedTable } from "../normalized-table";
import { parseDecimal } from "./values";

/** 2500 where points part thousands, and elsewhere 2.5. */
const DOUBTFUL = /^\s*[+-]?[1-9]\d{0,2}\.\d{3}\s*$/;
/** What nobody writes whose points are decimal: "1.234,50 €", "1.234.567", "3,5". */
const WITH_COMMA = /^\D{0,4}(?:\d{1,3}(?:\.\d{3})+,\d+|\d{1,3}(?:\.\d{3}){2,}|\d+,(?:\d{1,2}|\d{4,}))\D{0,4}$/;

export function isDoubtfulNumber(text: string | undefined): boolean {
  return text !== undefined && DOUBTFUL.test(text);
}

/** Whether other values of a column tell that its points part thousands: then "2.500" can't be read without guessing. */
export function hasPointsInThousands(table: NormalizedTable, sourceField: string): boolean {
  return cellsOf(table, sourceField).some((text) => WITH_COMMA.test(text));
}

/** Many countries write 83,200 as 83.200, which is a number here, too, and another one. Null where nothing points to it. */
export function describeThousands(table: NormalizedTable, sourceField: string): string | null {
  const parted = cellsOf(table, sourceField).filter((text) => text.includes(".") && parseDecimal(text) !== null);
  const [first] = parted;
  if (first === undefined || !parted.every(isDoubtfulNumber) || hasPointsInThousands(table, sourceField)) return null;
  return `“${first.trim()}” is read as ${Number(first)}. If these points part thousands, take them out of the table.`;
}

function cellsOf({ headers, rows }: NormalizedTable, sourceField: string): readonly string[] {
  const column = headers.indexOf(sourceField);
  return column < 0 ? [] : rows.slice(1).map((row) => row[column] ?? "");
}

/*
 * Puts into sentences what a sample table shows about its columns: values that can't be converted,
 * names that occur twice, and whether a column can identify rows. The answers about values and
 * identity go through findOnce, which keeps them for as long as the table object lives. A table
 * must therefore not be changed once it has been asked about; a new sample needs a new object. Row
 * 0 holds the headers, so the values start at row 1.
 */
import { countOf } from "../../../shared/count-of";
import type { NormalizedTable } from "../../../ui/import/normalized-table";
import { foldedName } from "../../../ui/import/routines/names";
import { doubledColumns } from "../../../ui/import/tables/columns";
import { type CellConversion, convertCell } from "../../../ui/import/tables/convert-cell";
import { prepareTable } from "../../../ui/import/tables/prepare-table";
import { describeThousands, hasPointsInThousands, isDoubtfulNumber } from "../../../ui/import/tables/thousands";
import type { IdentityType } from "../../../ui/import/tables/values";

/** How each kind of value has to be written. */
const FORMS: Readonly<Record<CellConversion, string>> = {
  text: "It stands for a value that the table doesn't have, or for a formula without a saved result.",
  number: "Numbers are written like 1234.56.",
  date: "Use YYYY-MM-DD or an ISO timestamp.",
  boolean: "Use true, false, yes, no, y, or n.",
};

/** What was found out about a table, which every drawing asks for again. */
const findings = new WeakMap<NormalizedTable, Map<string, unknown>>();

/**
 * The question has to name everything besides the table that the answer depends on, its type
 * included, because the stored answer is cast without a check. If find throws, nothing is stored
 * and the next call tries again.
 */
function findOnce<Found>(table: NormalizedTable, question: string, find: () => Found): Found {
  const known = findings.get(table) ?? new Map<string, unknown>();
  findings.set(table, known);
  // Null is an answer too, for a column without problems, so has is asked here; testing the value
  // would search such columns again each time.
  if (known.has(question)) return known.get(question) as Found;
  const answer = find();
  known.set(question, answer);
  return answer;
}

/** Why a column can't become what it is to become, or which of its values; null when all can. */
export function describeUnreadableValues(
  table: NormalizedTable,
  sourceField: string,
  conversion: CellConversion,
  headerRow: number,
): string | null {
  const { headers, rows } = table;
  const column = headers.indexOf(sourceField);
  if (column < 0) return null;
  // The header row belongs to the key because the text names rows by their place in the file.
  return findOnce(table, `${conversion} ${column} ${headerRow}`, () => {
    const isNumber = conversion === "number";
    const isDoubtful = isNumber && hasPointsInThousands(table, sourceField) ? isDoubtfulNumber : () => false;
    let count = 0;
    let first = "";
    for (const [index, row] of rows.entries()) {
      const cell = row[column] ?? "";
      if (index === 0 || (convertCell(cell, conversion, "ignore").kind !== "invalid" && !isDoubtful(cell))) continue;
      // Keeps the first bad value only. With the headers in row 3 of the file, the value at index
      // 2 is in row 5.
      first ||= `“${short(cell)}” in row ${headerRow + index}`;
      count += 1;
    }
    const thousands = isNumber ? describeThousands(table, sourceField) : null;
    // The remark on thousands can stand alone, even if every value can be read.
    if (count === 0) return thousands;
    const problem = count === 1 ? `${first} can't be read.` : `${count} values can't be read, such as ${first}.`;
    return [problem, FORMS[conversion], thousands].filter((sentence) => sentence !== null).join(" ");
  });
}

/** Why some columns can't be chosen; null when all can. */
export function describeDoubledColumns({ headers }: NormalizedTable): string | null {
  const names = doubledColumns(headers).map((name) => `“${short(name)}”`);
  if (names.length === 0) return null;
  return `Several columns are called ${names.join(" or ")}, and an import can't tell them apart. Rename them in the table to choose one.`;
}

interface TableIdentity {
  readonly sourceField: string;
  readonly type: IdentityType;
}

interface IdentityFinding {
  readonly text: string;
  readonly isSound: boolean;
}

/** Whether a column tells the rows apart. */
export function describeIdentityColumn(table: NormalizedTable, identity: TableIdentity): IdentityFinding | null {
  if (!table.headers.includes(identity.sourceField)) return null;
  return findOnce(table, `identity ${identity.type} ${identity.sourceField}`, () =>
    judgeIdentityColumn(table, identity),
  );
}

function judgeIdentityColumn(table: NormalizedTable, identity: TableIdentity): IdentityFinding {
  try {
    const { counts } = prepareTable(table, identity, []);
    const { sourceRecords, blankRecords, actionableRecords, duplicateSourceIdentities: twins } = counts;
    // What remains after blank, usable and repeated rows: of 100 records with 2 blank, 90
    // actionable and 5 twins, 3 have no usable value. Blank rows aren't held against the column.
    const others = sourceRecords - blankRecords - actionableRecords - twins;
    const problems = [
      twins > 0 && `${rowsOf(twins)} the same value as another one`,
      others > 0 && `${rowsOf(others)} no usable value`,
    ].filter((problem) => problem !== false);
    if (problems.length === 0) return { text: "Every row of the sample has a value of its own.", isSound: true };
    return { text: `${problems.join(", and ")}. They would be left alone.`, isSound: false };
  } catch {
    return { text: "This column is there twice. Choose another one.", isSound: false };
  }
}

const rowsOf = (count: number) => countOf(count, "row has", "rows have");
const short = (text: string) => (text.length > 40 ? `${text.slice(0, 39)}…` : text);

/** The first values of a column, to recognise it by. */
export function exampleValues({ headers, rows }: NormalizedTable, sourceField: string): string {
  // Names are compared folded here, while the checks above want the exact header. An unknown
  // column yields no values and so an empty string.
  const column = headers.findIndex((header) => foldedName(header) === foldedName(sourceField));
  const values = rows.slice(1, 50).map((row) => row[column] ?? "");
  // Repeats go before the cut to three, so a, a, b, c, d shows a, b, c.
  return [...new Set(values.filter((value) => value.trim() !== ""))].slice(0, 3).map(short).join(", ");
}

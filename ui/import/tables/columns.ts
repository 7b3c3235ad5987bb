import type { NormalizedTable } from "../normalized-table";
import { foldedName } from "../routines/names";

type Columns = Pick<NormalizedTable, "headers" | "rows">;

/** Names that several columns share, each once. Nobody can tell which of them a routine means. */
export function doubledColumns(headers: readonly string[]): readonly string[] {
  const first = new Map<string, string>();
  const doubled = new Set<string>();
  for (const header of headers) {
    const known = first.get(foldedName(header));
    if (known === undefined) first.set(foldedName(header), header);
    else doubled.add(known);
  }
  return [...doubled];
}

/** The columns that an import can choose. One that has neither a name nor a value is none. */
export function usableColumns({ headers, rows }: Columns): readonly string[] {
  const doubled = new Set(doubledColumns(headers).map(foldedName));
  return headers.filter(
    (header, column) =>
      !doubled.has(foldedName(header)) && (hasName(rows, column) || valuesOf(rows, column).length > 0),
  );
}

/** The column that most likely tells the rows apart: the first whose values are all there and differ. */
export function findIdentityColumn({ headers, rows }: Columns): string | null {
  const usable = new Set(usableColumns({ headers, rows }));
  const filled = rows.slice(1).filter((row) => row.some((cell) => cell.trim() !== ""));
  const isTelling = (column: number) => {
    if (!usable.has(headers[column] as string)) return false;
    const values = valuesOf(rows, column);
    return values.length === filled.length && new Set(values).size === values.length;
  };
  // A column without a name mostly counts the rows, and would count others the next time.
  const [named, nameless] = [true, false].map((has) =>
    [...headers.keys()].filter((column) => hasName(rows, column) === has),
  );
  const found = named!.find(isTelling) ?? nameless!.find(isTelling);
  return found === undefined ? null : (headers[found] ?? null);
}

const hasName = (rows: Columns["rows"], column: number) => (rows[0]?.[column] ?? "").trim() !== "";

const valuesOf = (rows: Columns["rows"], column: number) =>
  rows.slice(1).flatMap((row) => (row[column] ?? "").trim() || []);

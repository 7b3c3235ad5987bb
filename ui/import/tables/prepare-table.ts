import { atOnce } from "../../../shared/slices";
import { isCellError, type NormalizedTable } from "../normalized-table";
import { MAX_IMPORT_DIAGNOSTICS } from "../routines/limits";
import { type IdentityType, parseIdentityScalar, scalarKey, type TabularScalar } from "./values";

/** A table that lacks what an import needs of it. Codes about columns hold the word "header". */
export class TableError extends Error {
  override readonly name = "TableError";

  constructor(
    readonly code:
      | "empty-table"
      | "missing-header-row"
      | "missing-header-column"
      | "duplicate-header"
      | "preview-limit",
    /** The column that it is about. */
    readonly field: string | null = null,
  ) {
    super(`The table can't be imported: ${code}${field === null ? "" : ` (${field})`}.`);
  }
}

/** A row that can be looked up. Rows count from 1, the header being the first. */
export interface TypedRow {
  readonly coordinate: { readonly row: number; readonly column: number; readonly field: string };
  readonly identity: TabularScalar;
  readonly identityKey: string;
  /** The text of each cell, by its column's header. */
  readonly fields: Readonly<Record<string, string>>;
}

export type RowIssueCode =
  "blank-record" | "malformed-record" | "missing-identity" | "invalid-identity" | "duplicate-source-identity";

/** Why a row can't be imported. */
export interface PreparedTableRowIssue {
  readonly row: number;
  readonly code: RowIssueCode;
  readonly field?: string;
  readonly identity?: TabularScalar;
  readonly identityKey?: string;
}

export interface TabularDiagnostic {
  readonly code: RowIssueCode;
  readonly severity: "error";
  readonly coordinate: { readonly row: number; readonly column: 0; readonly field: null };
}

export interface PreparedTable {
  readonly headers: readonly string[];
  readonly records: readonly TypedRow[];
  /** The identities of the records, in their order. */
  readonly lookupValues: readonly TabularScalar[];
  readonly rowIssues: readonly PreparedTableRowIssue[];
  /** The first of the issues, for who only tells of them. */
  readonly diagnostics: readonly TabularDiagnostic[];
  readonly diagnosticCount: number;
  readonly counts: {
    readonly sourceRecords: number;
    readonly actionableRecords: number;
    readonly blankRecords: number;
    readonly malformedRecords: number;
    readonly missingIdentities: number;
    readonly invalidIdentities: number;
    readonly duplicateSourceIdentities: number;
  };
}

interface TableIdentity {
  readonly sourceField: string;
  readonly type: IdentityType;
}

type NeededColumn = { readonly sourceField: string };

/** An exported table can end with its totals, and they are no note. A column of texts has these two alone. */
const TOTAL = /^(?:Count|Filled): [\p{Nd}\p{P}\p{Zs}]+$/u;

/** Sorts the rows of a table into those that can be looked up and those that can't, each with the reason. */
export function prepareTable(
  table: NormalizedTable,
  identity: TableIdentity,
  mappings: readonly NeededColumn[],
): PreparedTable {
  return atOnce(prepareTableSteps(table, identity, mappings));
}

/** The same, row by row, for a caller that must not hold up a window. */
export function* prepareTableSteps(
  { headers, rows }: Pick<NormalizedTable, "headers" | "rows">,
  { sourceField, type }: TableIdentity,
  mappings: readonly NeededColumn[],
): Generator<void, PreparedTable> {
  if (rows.length === 0) throw new TableError("empty-table");
  for (const field of [sourceField, ...mappings.map((mapping) => mapping.sourceField)]) assertColumn(headers, field);
  const column = headers.indexOf(sourceField);
  const issues: PreparedTableRowIssue[] = [];
  const byKey = new Map<string, TypedRow[]>();
  for (const [index, cells] of rows.entries()) {
    if (index === 0) continue;
    const row = index + 1;
    const cell = cells[column] ?? "";
    const identity = parseIdentityScalar(cell, type);
    if (cells.every((text) => text === "")) issues.push({ row, code: "blank-record" });
    else if (cells.length !== headers.length) issues.push({ row, code: "malformed-record" });
    else if (cell.trim() === "") issues.push({ row, code: "missing-identity", field: sourceField });
    else if (identity === null || TOTAL.test(cell) || isCellError(cell))
      issues.push({ row, code: "invalid-identity", field: sourceField });
    else {
      const identityKey = scalarKey(identity);
      const typed = {
        coordinate: { row, column: column + 1, field: sourceField },
        identity,
        identityKey,
        fields: fieldsOf(headers, cells),
      };
      const others = byKey.get(identityKey);
      if (others) others.push(typed);
      else byKey.set(identityKey, [typed]);
    }
    yield;
  }
  const records: TypedRow[] = [];
  for (const group of byKey.values()) {
    if (group.length === 1) records.push(group[0] as TypedRow);
    else {
      // Nobody can tell which of them counts.
      for (const { coordinate, identity, identityKey } of group) {
        const { row, field } = coordinate;
        issues.push({ row, code: "duplicate-source-identity", field, identity, identityKey });
      }
    }
  }
  yield;
  records.sort((a, b) => a.coordinate.row - b.coordinate.row);
  issues.sort((a, b) => a.row - b.row);
  const count = (code: RowIssueCode) => issues.reduce((sum, issue) => sum + (issue.code === code ? 1 : 0), 0);
  return {
    headers,
    records,
    lookupValues: records.map((record) => record.identity),
    rowIssues: issues,
    diagnostics: issues.slice(0, MAX_IMPORT_DIAGNOSTICS).map(({ code, row }) => ({
      code,
      severity: "error",
      coordinate: { row, column: 0, field: null },
    })),
    diagnosticCount: issues.length,
    counts: {
      sourceRecords: rows.length - 1,
      actionableRecords: records.length,
      blankRecords: count("blank-record"),
      malformedRecords: count("malformed-record"),
      missingIdentities: count("missing-identity"),
      invalidIdentities: count("invalid-identity"),
      duplicateSourceIdentities: count("duplicate-source-identity"),
    },
  };
}

/** Files of banks have empty headers, and some twice. That harms nobody who doesn't need the column. */
export function assertColumn(headers: readonly string[], field: string): void {
  const at = headers.indexOf(field);
  if (at < 0) throw new TableError("missing-header-column", field);
  if (headers.indexOf(field, at + 1) >= 0) throw new TableError("duplicate-header", field);
}

function fieldsOf(headers: readonly string[], cells: readonly string[]): Readonly<Record<string, string>> {
  // Any text can be a header.
  const fields: Record<string, string> = Object.create(null);
  headers.forEach((header, index) => {
    fields[header] = cells[index] as string;
  });
  return fields;
}

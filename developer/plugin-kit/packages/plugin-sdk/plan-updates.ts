/*
 * Compares the typed rows of a prepared table with notes that the caller has looked up by identity
 * key, and gives back the property changes as plans, without writing anything. Each row finds its
 * notes, each note has its mapped cells converted and compared, and only differences become a
 * plan. Problems are gathered beside the plans and don't stop the planning, but too many plans do.
 * A table without a header first gets made-up column names and then takes the usual way through
 * prepareTable.
 */
import { compareText } from "../../../../shared/json/values";
import { MAX_IMPORT_DIAGNOSTICS, MAX_IMPORT_PREVIEW_OPERATIONS } from "../../../../ui/import/routines/limits";
import type { ImportMapping } from "../../../../ui/import/routines/routine";
import { convertCell } from "../../../../ui/import/tables/convert-cell";
import {
  type PreparedTable,
  prepareTable,
  type TabularDiagnostic as RowDiagnostic,
  TableError,
  type TypedRow,
} from "../../../../ui/import/tables/prepare-table";
import {
  type IdentityType,
  sameTabularValue,
  type TabularScalar,
  type TabularValue,
} from "../../../../ui/import/tables/values";

/** A plan names no more notes than one import can change. */
export const MAX_IMPORT_PLANS = MAX_IMPORT_PREVIEW_OPERATIONS;
const MAX_TITLE = 256;

/** A column whose cells go to a property, and how they are read. */
export type RoutineMapping = ImportMapping;

/** A note as the application answers for a property's value. */
export interface TabularNoteSnapshot {
  readonly id: string;
  readonly title: string;
  readonly path: string;
  readonly values: Readonly<Record<string, TabularValue>>;
  readonly propertiesRevision: string;
  readonly updatedAt: string;
}

export interface TabularDiagnostic {
  readonly code: RowDiagnostic["code"] | "unmatched-identity" | "duplicate-note-match" | "invalid-conversion";
  readonly severity: "error" | "warning";
  readonly coordinate: { readonly row: number; readonly column: 0; readonly field: string | null };
}

export interface TableUpdatePlan extends Pick<TabularNoteSnapshot, "id" | "title" | "path" | "updatedAt"> {
  /** Counts from 1, the header being the first. */
  readonly row: number;
  readonly identity: TabularScalar;
  readonly identityKey: string;
  /** Null takes the property away. */
  readonly changes: Readonly<Record<string, TabularScalar | null>>;
  /**
   * The same changes as above, in the order of the mappings and with the value that the note has
   * now.
   */
  readonly displayChanges: readonly {
    readonly property: string;
    readonly current: TabularValue;
    readonly desired: TabularScalar | null;
  }[];
  /**
   * The revision of the properties that the changes were worked out from, taken from the snapshot.
   */
  readonly expectedPropertiesRevision: string;
}

export interface TablePlanningResult {
  readonly plans: readonly TableUpdatePlan[];
  readonly diagnostics: readonly TabularDiagnostic[];
  /** Also of those that are no longer listed. */
  readonly diagnosticCount: number;
  readonly unmatchedValues: readonly TabularScalar[];
  /** What identifies several notes. All of them are planned. */
  readonly duplicateNoteValues: readonly TabularScalar[];
}

/** Works out what the rows of a table would change in notes that are found already. It creates none. */
export function planTableUpdates(
  { records, diagnostics, diagnosticCount }: PreparedTable,
  notesByKey: ReadonlyMap<string, readonly TabularNoteSnapshot[]>,
  mappings: readonly RoutineMapping[],
): TablePlanningResult {
  const found: TabularDiagnostic[] = [...diagnostics];
  // Starts from the table's own count rather than the length of its list, since the list may hold
  // fewer than were found.
  let count = diagnosticCount;
  const plans: TableUpdatePlan[] = [];
  const unmatchedValues: TabularScalar[] = [];
  const duplicateNoteValues: TabularScalar[] = [];
  for (const record of records) {
    const { identity, identityKey, coordinate } = record;
    const { row } = coordinate;
    // Counts each problem, but lists it only while there is room, so the count can exceed the
    // length of the list.
    const report = (code: TabularDiagnostic["code"], field: string | null = null) => {
      count += 1;
      if (found.length < MAX_IMPORT_DIAGNOSTICS) {
        found.push({ code, severity: "error", coordinate: { row, column: 0, field } });
      }
    };
    // Sorted by id, so that the plans come in the same order however the caller gathered the
    // notes. The copy leaves the caller's list as it was.
    const notes = [...(notesByKey.get(identityKey) ?? [])].sort((a, b) => compareText(a.id, b.id));
    if (notes.length === 0) {
      unmatchedValues.push(identity);
      report("unmatched-identity");
    } else if (notes.length > 1) {
      duplicateNoteValues.push(identity);
      report("duplicate-note-match");
    }
    for (const note of notes) {
      const displayChanges = changesOf(note, record, mappings, (field) => report("invalid-conversion", field));
      // A note that agrees already gets no plan and takes none of the room below.
      if (displayChanges.length === 0) continue;
      // Checked before adding, so exactly MAX_IMPORT_PLANS plans are allowed and the next one
      // throws. The caller then gets no partial result.
      if (plans.length === MAX_IMPORT_PLANS) throw new TableError("preview-limit");
      const { id, title, path, propertiesRevision, updatedAt } = note;
      plans.push({
        ...{ id, title: title.slice(0, MAX_TITLE), path, row, identity, identityKey, displayChanges, updatedAt },
        changes: Object.fromEntries(displayChanges.map(({ property, desired }) => [property, desired])),
        expectedPropertiesRevision: propertiesRevision,
      });
    }
  }
  // The table's own diagnostics stand in front until here. The sort is stable, so those of one row
  // keep the order in which they were found.
  found.sort((a, b) => a.coordinate.row - b.coordinate.row);
  return { plans, diagnostics: found, diagnosticCount: count, unmatchedValues, duplicateNoteValues };
}

/**
 * Converts the mapped cells of one row and keeps those that differ from the note. An invalid cell
 * is passed to refuse and left out, while the row's other cells still count.
 */
function changesOf(
  { values }: TabularNoteSnapshot,
  { fields }: TypedRow,
  mappings: readonly RoutineMapping[],
  refuse: (field: string) => void,
): TableUpdatePlan["displayChanges"] {
  return mappings.flatMap(({ sourceField, property, conversion, blank }) => {
    const cell = convertCell(fields[sourceField], conversion, blank);
    if (cell.kind === "invalid") refuse(sourceField);
    if (cell.kind !== "value") return [];
    // Looks at own properties only, so that a property called "constructor" isn't read from the
    // prototype. One that the note lacks compares as null.
    const current = (Object.hasOwn(values, property) ? values[property] : null) ?? null;
    return sameTabularValue(current, cell.value) ? [] : [{ property, current, desired: cell.value }];
  });
}

/** Prepares a table without a header. Its columns are called column1, column2 and so on, and its first row is row 2. */
export function prepareHeaderlessTable(
  rows: readonly (readonly string[])[],
  identity: { readonly sourceField: string; readonly type: IdentityType },
  mappings: readonly { readonly sourceField: string }[],
): PreparedTable {
  // The first row sets how many columns there are, so a table without rows can't be named and is
  // refused.
  const [first] = rows;
  if (!first) throw new TableError("empty-table");
  const headers = first.map((_, index) => `column${index + 1}`);
  const source = { kind: "csv", sheet: null } as const;
  // The made-up names also stand in as the header row. Three columns give column1 to column3, and
  // the first row of data comes second.
  return prepareTable({ version: 1, headers, rows: [headers, ...rows], source }, identity, mappings);
}

import type { PluginNotePropertiesDto, PluginPropertyMutationResult } from "@quimbel/plugin-api";
import {
  type PreparedTable,
  planTableUpdates,
  type TablePlanningResult,
  type TableUpdatePlan,
  type TabularNoteSnapshot,
} from "@quimbel/plugin-sdk/tables";

// What the rows of a table would change, and how that is told. It asks for nothing and writes nothing.

/** A column whose cells go to a property. */
export interface CsvMapping {
  readonly column: string;
  readonly property: string;
}

/** Works out what the rows would change. An empty cell changes nothing. */
export function planCsvImport(
  table: PreparedTable,
  notesByKey: ReadonlyMap<string, readonly PluginNotePropertiesDto[]>,
  mappings: readonly CsvMapping[],
): TablePlanningResult {
  const planned = planTableUpdates(
    table,
    notesByKey as ReadonlyMap<string, readonly TabularNoteSnapshot[]>,
    mappings.map(({ column, property }) => ({
      ...{ id: column, sourceField: column, property, conversion: "text", blank: "ignore", audit: null },
    })),
  );
  return { ...planned, plans: planned.plans.flatMap(withoutSameText) };
}

/** A number in a note says the same as its digits in a cell, and a list the same as its items there. */
function withoutSameText(plan: TableUpdatePlan): readonly TableUpdatePlan[] {
  const displayChanges = plan.displayChanges.filter(({ current, desired }) => {
    return current === null || (Array.isArray(current) ? current.join(", ") : String(current)) !== desired;
  });
  if (displayChanges.length === 0) return [];
  const changes = Object.fromEntries(displayChanges.map(({ property, desired }) => [property, desired]));
  return [{ ...plan, displayChanges, changes }];
}

export interface CsvPreviewRow {
  readonly row: number;
  readonly identity: string | number | boolean;
  readonly title: string;
  readonly changes: string;
  readonly updatedAt: string;
}

const MAX_TEXT = 200;
/** Of the notes to be changed, so many are named before somebody agrees. */
const NAMED_NOTES = 10;

export function previewRowOf({ row, identity, title, displayChanges, updatedAt }: TableUpdatePlan): CsvPreviewRow {
  const changes = displayChanges.map(({ property, desired }) => `${property}: ${desired}`).join("; ");
  return { row, identity, title, changes: changes.slice(0, MAX_TEXT), updatedAt };
}

export function previewMarkdownOf(rows: readonly CsvPreviewRow[]): string {
  const cell = (text: string) => text.replace(/[\\|[\]<`*_]/g, "\\$&").replace(/\s+/g, " ");
  const lines = rows.map(({ row, title, changes }) => `| ${row} | ${cell(title)} | ${cell(changes)} |`);
  return ["| Row | Note | Changes |", "| --- | --- | --- |", ...lines].join("\n");
}

export function describePlans(plans: readonly TableUpdatePlan[]): string {
  const names = plans.slice(0, NAMED_NOTES).map(({ title, changes }) => {
    return `${title.slice(0, 60)} (${Object.keys(changes).join(", ").slice(0, 60)})`;
  });
  const more = plans.length > NAMED_NOTES ? `, and ${plans.length - NAMED_NOTES} more` : "";
  return `${plans.length} ${plans.length === 1 ? "note" : "notes"} would change: ${names.join(", ")}${more}.`;
}

export interface CsvApplyResult {
  readonly row: number;
  readonly status: PluginPropertyMutationResult["status"];
  /** Why the note couldn't be changed. */
  readonly message: string | null;
}

/** How many notes of each outcome there are, and the rows that are still to be brought in. */
export function summarizeApplyResults(results: readonly CsvApplyResult[]) {
  const counts = { updated: 0, unchanged: 0, stale: 0, denied: 0, failed: 0 };
  for (const { status } of results) counts[status] += 1;
  const retry = results.filter(({ status }) => status !== "updated" && status !== "unchanged").map(({ row }) => row);
  return { counts, retry };
}

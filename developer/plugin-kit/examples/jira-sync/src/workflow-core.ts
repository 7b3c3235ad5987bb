import type { PluginPropertyMutationResult, PluginSearchPageDto } from "@quimbel/plugin-api";
import type { JiraIssueProjection } from "./jira-client";

// What becomes of notes and issues, wherever it runs: it asks for nothing and writes nothing.

export type PluginSearchRowDto = PluginSearchPageDto["rows"][number];

/** The property in which a note names its issue. */
export const KEY_PROPERTY = "JiraNumber";
export const SEARCH_QUERY = `has:${KEY_PROPERTY}`;
/** As many issues come in one answer. */
export const SEARCH_PAGE_SIZE = 100;

const ISSUE_KEY = /^[A-Z][A-Z0-9_]{1,31}-[1-9]\d{0,9}$/;
const NAMED_NOTES = 10;

export interface JiraNote {
  readonly row: PluginSearchRowDto & { readonly id: string; readonly propertiesRevision: string };
  readonly key: string;
}

export interface JiraNotes {
  readonly keys: readonly string[];
  readonly notes: readonly JiraNote[];
  readonly invalid: readonly PluginSearchRowDto[];
}

/** Only what can be a key gets into a query. */
export function collectJiraNotes(rows: readonly PluginSearchRowDto[]): JiraNotes {
  const notes: JiraNote[] = [];
  const invalid: PluginSearchRowDto[] = [];
  for (const row of rows) {
    const key = String(row.properties[KEY_PROPERTY] ?? "").trim();
    if (row.id !== null && row.propertiesRevision !== null && ISSUE_KEY.test(key)) {
      notes.push({ row: row as JiraNote["row"], key });
    } else invalid.push(row);
  }
  return { keys: [...new Set(notes.map(({ key }) => key))], notes, invalid };
}

export interface JiraProjectionPlan {
  readonly note: JiraNote["row"];
  readonly changes: Readonly<Record<string, string>>;
}

/** What would change in the notes. The time of the sync alone is no change. */
export function planJiraProjections(
  notes: readonly JiraNote[],
  issues: ReadonlyMap<string, JiraIssueProjection>,
  now: string,
): readonly JiraProjectionPlan[] {
  return notes.flatMap(({ row, key }) => {
    const issue = issues.get(key);
    if (!issue) return [];
    const wanted = { JiraStatus: issue.status, JiraAssignee: issue.assignee };
    const changed = Object.entries(wanted).filter(([name, value]) => (row.properties[name] ?? "") !== value);
    if (changed.length === 0) return [];
    return [{ note: row, changes: { ...Object.fromEntries(changed), JiraLastSynced: now } }];
  });
}

export function buildBoundedPreview(plans: readonly JiraProjectionPlan[], missing: readonly string[]): string {
  const names = plans.slice(0, NAMED_NOTES).map(({ note, changes }) => {
    return `${note.title.slice(0, 60)} (${(changes["JiraStatus"] ?? "assignee").slice(0, 40)})`;
  });
  const more = plans.length > NAMED_NOTES ? `, and ${plans.length - NAMED_NOTES} more` : "";
  const lost = missing.length > 0 ? ` Jira has no issue ${missing.slice(0, NAMED_NOTES).join(", ")}.` : "";
  const what = `${plans.length} ${plans.length === 1 ? "note" : "notes"} would change`;
  return plans.length === 0 ? `There is nothing to change.${lost}` : `${what}: ${names.join(", ")}${more}.${lost}`;
}

export function toPropertyBatchOperations(plans: readonly JiraProjectionPlan[]) {
  return plans.map(({ note, changes }) => {
    return { id: note.id, expectedPropertiesRevision: note.propertiesRevision, changes };
  });
}

export function summarizeApplyResults(results: readonly PluginPropertyMutationResult[]): string {
  const changed = results.filter(({ status }) => status === "updated").length;
  const left = results.filter(({ status }) => status !== "updated" && status !== "unchanged").length;
  const rest = left === 0 ? "" : ` ${left} couldn’t be, or changed meanwhile. Load the notes again.`;
  return `${changed} ${changed === 1 ? "note was" : "notes were"} changed.${rest}`;
}

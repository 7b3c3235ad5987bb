import type { PluginPropertyMutationResult, PluginSearchPageDto } from "@quimbel/plugin-api";

// What becomes of notes and issues, wherever it runs: it asks for nothing and writes nothing.

export type PluginSearchRowDto = PluginSearchPageDto["rows"][number];

/** The property in which a note names its issue. */
export const KEY_PROPERTY = "JiraNumber";
export const SEARCH_QUERY = `has:${KEY_PROPERTY}`;
export const SEARCH_PAGE_SIZE = 100;
/** As many notes as the application changes in one call. */
export const UPDATE_BATCH_SIZE = 100;

const ISSUE_KEY = /^[A-Z][A-Z0-9_]{1,31}-[1-9]\d{0,9}$/;
const NAMED_NOTES = 10;

/** What the notes take over of an issue. */
export interface JiraIssueProjection {
  readonly key: string;
  readonly updated: string;
  readonly status: string;
  /** Empty for an issue that nobody has. */
  readonly assignee: string;
}

/** The properties that follow an issue. */
export interface JiraMappings {
  readonly status: string;
  readonly assignee: string;
  readonly lastSynced: string;
}

export const JIRA_MAPPINGS: JiraMappings = {
  status: "JiraStatus",
  assignee: "JiraAssignee",
  lastSynced: "JiraLastSynced",
};

/** Gives no mappings when two things would go to one property, or one to none. */
export function normalizePropertyMappings(given: JiraMappings): { readonly mappings: JiraMappings | null } {
  const mappings = {
    status: given.status.trim(),
    assignee: given.assignee.trim(),
    lastSynced: given.lastSynced.trim(),
  };
  const names = configuredPropertyNames(mappings);
  return { mappings: names.includes("") || new Set(names).size < names.length ? null : mappings };
}

/** The mappings of this example, which it asks nobody for. */
export function fixedMappings(): JiraMappings {
  const { mappings } = normalizePropertyMappings(JIRA_MAPPINGS);
  if (!mappings) throw new Error("The fixed Jira example mappings are invalid.");
  return mappings;
}

export const configuredPropertyNames = ({ status, assignee, lastSynced }: JiraMappings): readonly string[] => [
  ...[KEY_PROPERTY, status, assignee, lastSynced],
];

export interface JiraNote {
  readonly row: PluginSearchRowDto & { readonly id: string; readonly propertiesRevision: string };
  readonly key: string;
}

export interface JiraNotes {
  readonly keys: readonly string[];
  /** Keys that several notes name. All of them follow the issue. */
  readonly duplicateKeys: readonly string[];
  readonly notes: readonly JiraNote[];
  readonly invalid: readonly PluginSearchRowDto[];
}

/** Only what can be a key gets into a query. */
export function collectJiraNotes(rows: readonly PluginSearchRowDto[]): JiraNotes {
  const notes: JiraNote[] = [];
  const invalid: PluginSearchRowDto[] = [];
  const keys = new Set<string>();
  const duplicateKeys = new Set<string>();
  for (const row of rows) {
    const key = String(row.properties[KEY_PROPERTY] ?? "").trim();
    if (row.id === null || row.propertiesRevision === null || !ISSUE_KEY.test(key)) {
      invalid.push(row);
      continue;
    }
    notes.push({ row: row as JiraNote["row"], key });
    if (keys.has(key)) duplicateKeys.add(key);
    keys.add(key);
  }
  return { keys: [...keys], duplicateKeys: [...duplicateKeys], notes, invalid };
}

export interface JiraProjectionPlan {
  readonly note: JiraNote["row"];
  readonly changes: Readonly<Record<string, string>>;
}

type Values = Readonly<Record<string, unknown>>;

/** What the notes of an issue say when they follow it. */
export function projectionOf({ status, assignee }: JiraIssueProjection, mappings: JiraMappings): Values {
  return { [mappings.status]: status, [mappings.assignee]: assignee };
}

/** What would change in the notes. The time of the sync alone is no change. */
export function planJiraProjections(
  notes: readonly JiraNote[],
  issues: ReadonlyMap<string, JiraIssueProjection>,
  mappings: JiraMappings,
  now: string,
): readonly JiraProjectionPlan[] {
  return notes.flatMap(({ row, key }) => {
    const issue = issues.get(key);
    if (!issue) return [];
    const wanted = Object.entries(projectionOf(issue, mappings) as JiraProjectionPlan["changes"]);
    const changed = wanted.filter(([name, value]) => (row.properties[name] ?? "") !== value);
    if (changed.length === 0) return [];
    return [{ note: row, changes: { ...Object.fromEntries(changed), [mappings.lastSynced]: now } }];
  });
}

export interface JiraPreview {
  readonly message: string;
  /** One line for each of the first notes. */
  readonly items: readonly string[];
}

/** Tells what would change. It fits into a question of the application's. */
export function buildBoundedPreview(
  plans: readonly JiraProjectionPlan[],
  {
    missing,
    invalid,
    failed,
  }: { readonly missing: readonly string[]; readonly invalid: number; readonly failed: number },
  mappings: JiraMappings,
): JiraPreview {
  const items = plans.slice(0, NAMED_NOTES).map(({ note, changes }) => {
    return `${note.title.slice(0, 60)} (${(changes[mappings.status] ?? "assignee").slice(0, 40)})`;
  });
  const more = plans.length > NAMED_NOTES ? `, and ${plans.length - NAMED_NOTES} more` : "";
  const what = `${plans.length} ${plans.length === 1 ? "note" : "notes"} would change: ${items.join(", ")}${more}.`;
  const rest = [
    missing.length > 0 && ` Jira has no issue ${missing.slice(0, NAMED_NOTES).join(", ")}.`,
    invalid > 0 && ` ${invalid} ${invalid === 1 ? "note names" : "notes name"} no issue.`,
    failed > 0 && ` ${failed} ${failed === 1 ? "issue" : "issues"} couldn’t be loaded.`,
  ];
  const message = [plans.length === 0 ? "There is nothing to change." : what, ...rest.filter(Boolean)].join("");
  return { message, items };
}

/** The question before notes are changed. */
export const confirmationOf = (message: string) => ({
  ...{ title: "Apply Jira property preview?", message },
  ...{ confirmLabel: "Apply updates", cancelLabel: "Keep preview only" },
});

export function toPropertyBatchOperations(plans: readonly JiraProjectionPlan[]) {
  return plans.map(({ note, changes }) => {
    return { id: note.id, expectedPropertiesRevision: note.propertiesRevision, changes };
  });
}

export type ApplySummary = Readonly<Record<PluginPropertyMutationResult["status"], number>>;

export function summarizeApplyResults(results: readonly Pick<PluginPropertyMutationResult, "status">[]): ApplySummary {
  const counts = { updated: 0, unchanged: 0, stale: 0, denied: 0, failed: 0 };
  for (const { status } of results) counts[status] += 1;
  return counts;
}

export function describeSummary({ updated, stale, denied, failed }: ApplySummary): string {
  const left = stale + denied + failed;
  const rest = left === 0 ? "" : ` ${left} couldn’t be, or changed meanwhile. Load the notes again.`;
  return `${updated} ${updated === 1 ? "note was" : "notes were"} changed.${rest}`;
}

export function chunkBounded<Item>(items: readonly Item[], size: number): readonly (readonly Item[])[] {
  const count = Math.ceil(items.length / size);
  return Array.from({ length: count }, (_, index) => items.slice(index * size, (index + 1) * size));
}

// What a run leaves for the next one

export interface JiraCheckpointBatch {
  readonly id: string;
  readonly etag: string;
  readonly mapping: string;
  /** What the notes of each issue say when they follow it, in short. */
  readonly projections: Readonly<Record<string, string>>;
  readonly missing: readonly string[];
  readonly updatedThrough: string | null;
}

export interface JiraCheckpoint {
  readonly version: 1;
  readonly batches: readonly JiraCheckpointBatch[];
}

/** Anything else than a checkpoint is as good as none: the next run asks for everything. */
export function parseCheckpoint(value: unknown): JiraCheckpoint {
  const { version, batches } = (value ?? {}) as Partial<JiraCheckpoint>;
  return version === 1 && Array.isArray(batches) ? { version, batches } : { version: 1, batches: [] };
}

/** Of a batch that failed, the next run still knows what the last one did. */
export function mergeCheckpointBatches(
  previous: JiraCheckpoint,
  loaded: readonly (JiraCheckpointBatch | null)[],
  failedIds: readonly string[],
): JiraCheckpoint {
  const kept = previous.batches.filter(({ id }) => failedIds.includes(id));
  return { version: 1, batches: [...loaded.filter((batch) => batch !== null), ...kept] };
}

export const mappingSignature = (mappings: JiraMappings) => fingerprintOf(configuredPropertyNames(mappings));

export const providerBatchId = (keys: readonly string[], mappings: JiraMappings) => {
  return fingerprintOf([...keys, ...configuredPropertyNames(mappings)]);
};

export const projectionFingerprint = (values: Values) => fingerprintOf(Object.entries(values).flat());

/** Whether all notes still say what they took over. */
export function isCheckpointProjectionCurrent(
  { projections }: JiraCheckpointBatch,
  notesByKey: ReadonlyMap<string, readonly JiraNote[]>,
  { status, assignee }: JiraMappings,
): boolean {
  return Object.entries(projections).every(([key, fingerprint]) =>
    (notesByKey.get(key) ?? []).every(({ row: { properties } }) => {
      const own = { [status]: properties[status] ?? "", [assignee]: properties[assignee] ?? "" };
      return projectionFingerprint(own) === fingerprint;
    }),
  );
}

/** Short, since a plug-in can't keep much. It tells texts apart, and guards against nobody. */
function fingerprintOf(parts: readonly unknown[]): string {
  let a = 0x811c9dc5;
  let b = 0x9e3779b9;
  const text = JSON.stringify(parts);
  for (let at = 0; at < text.length; at += 1) {
    const code = text.charCodeAt(at);
    a = Math.imul(a ^ code, 0x01000193);
    b = Math.imul((b << 13) | (b >>> 19), 5) ^ Math.imul(code, 0x85ebca6b);
  }
  return [a, b].map((half) => (half >>> 0).toString(36)).join("-");
}

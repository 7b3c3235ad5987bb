/*
 * Brings the Jira properties of notes in line with their issues in one pass, working through ports
 * that the caller supplies. The pass searches for notes, loads their issues, plans the differences
 * and, where allowed, writes them in batches; the pure steps come from workflow-core. A checkpoint
 * is read before loading and written before any question or change, so that the next pass can
 * build on it. A pass that doesn't throw ends in a status, which is stored and returned, and which
 * describeStatus puts into words.
 */
import type { JsonValue, PluginJobReason, PluginMethods, PluginSearchPageDto } from "@quimbel/plugin-api";
import { greatest, type JiraClientPorts, type JiraProviderFailure, loadJiraIssues } from "./jira-client";
import {
  buildBoundedPreview,
  chunkBounded,
  collectJiraNotes,
  type JiraMappings,
  type JiraProjectionPlan,
  mergeCheckpointBatches,
  type PluginSearchRowDto,
  parseCheckpoint,
  planJiraProjections,
  providerBatchId,
  SEARCH_PAGE_SIZE,
  SEARCH_QUERY,
  summarizeApplyResults,
  toPropertyBatchOperations,
  UPDATE_BATCH_SIZE,
} from "./workflow-core";

// Lets all notes follow their issues in one run, which also works while nobody looks.

/** Where the plug-in keeps how the last run went. */
export const STATUS_STORAGE_KEY = "jira-status";
/** Where this device keeps that somebody let runs change notes without a question. */
export const AUTO_APPLY_CONSENT_KEY = "jira-auto-apply-consent";
/**
 * Bounds the search: with full pages of 100 rows, that is 100 queries. Notes beyond it take no
 * part in the run.
 */
export const MAX_SEARCH_ROWS = 10_000;

export const TRANSPORT_GUIDANCE =
  "This platform cannot reach arbitrary Atlassian tenant origins. Use the Quimbel desktop or Android app (a registered native-capable platform), then approve the exact Atlassian connection.";
export const PERMISSION_GUIDANCE =
  "Review the Jira token permissions and the device-local approval for the exact Atlassian connection.";

/**
 * A status starts from these zeros, so an early end still carries all counts. providerFailures
 * counts issue keys, while failed counts notes. The last five names are those of ApplySummary,
 * whose values replace them after a write.
 */
const NO_COUNTS = {
  ...{ searched: 0, validNotes: 0, invalidNotes: 0, uniqueKeys: 0, duplicateKeys: 0, missingIssues: 0 },
  ...{ providerFailures: 0, proposed: 0, updated: 0, unchanged: 0, stale: 0, denied: 0, failed: 0 },
};

export type JiraWorkflowOutcome =
  "applied" | "preview" | "cancelled" | "configuration-error" | "transport-unavailable" | "partial" | "failed";

export interface JiraWorkflowStatus {
  readonly version: 1;
  readonly outcome: JiraWorkflowOutcome;
  readonly reason: PluginJobReason;
  readonly finishedAt: string;
  readonly guidance: typeof TRANSPORT_GUIDANCE | typeof PERMISSION_GUIDANCE | null;
  readonly counts: Readonly<typeof NO_COUNTS>;
  /**
   * Holds at most ten lines, even when counts.proposed is larger.
   */
  readonly preview: readonly string[];
  readonly providerUpdatedThrough: string | null;
}

export interface JiraWorkflowPorts extends JiraClientPorts {
  readonly search: { query(query: string, options: object): Promise<PluginSearchPageDto> };
  readonly notes: {
    /**
     * The outcome relies on one result for each operation, since refresh compares their number
     * with that of the plans.
     */
    updatePropertiesBatch(
      operations: readonly ReturnType<typeof toPropertyBatchOperations>[number][],
      options: { readonly operation: string },
    ): ReturnType<PluginMethods["notes.updatePropertiesBatch"]>;
  };
  readonly settings: { get(key: string): Promise<unknown> };
  readonly secrets: { has(key: string): Promise<boolean> };
  readonly statusStorage: { set(key: string, value: JsonValue): Promise<void> };
  now(): string;
  /** Whether the changes may be written. */
  confirmPreview?(preview: {
    readonly message: string;
    readonly items: readonly string[];
    readonly proposed: number;
    /** Yes also stands for all later runs that nobody asked for. */
    readonly isConsent: boolean;
  }): Promise<boolean>;
}

export interface JiraWorkflowOptions {
  readonly reason: PluginJobReason;
  readonly signal: Parameters<JiraClientPorts["delay"]>[1];
  readonly checkpoint: { get(): Promise<JsonValue | null>; set(value: JsonValue): Promise<void> };
  readonly mappings: JiraMappings;
  /**
   * Matters only to runs that aren't manual. The caller reads it from storage, because this module
   * writes the consent but doesn't read it back.
   */
  readonly scheduledAutoApplyConfirmed: boolean;
}

export async function runJiraWorkflow(
  ports: JiraWorkflowPorts,
  options: JiraWorkflowOptions,
): Promise<JiraWorkflowStatus> {
  // When this throws, as on an abort, nothing is stored and the status of an earlier run stays.
  const status = await refresh(ports, options);
  await ports.statusStorage.set(STATUS_STORAGE_KEY, status as unknown as JsonValue);
  return status;
}

async function refresh(ports: JiraWorkflowPorts, options: JiraWorkflowOptions): Promise<JiraWorkflowStatus> {
  const { reason, signal, mappings } = options;
  // Builds the status for each way out. What is found comes last in the spread, so it replaces the
  // empty defaults, and finishedAt is the time of this call.
  const end = (
    outcome: JiraWorkflowOutcome,
    found: Partial<Omit<JiraWorkflowStatus, "version" | "outcome" | "reason" | "finishedAt">> = {},
  ): JiraWorkflowStatus => ({
    ...{ version: 1, outcome, reason, finishedAt: ports.now() },
    ...{ guidance: null, counts: NO_COUNTS, preview: [], providerUpdatedThrough: null },
    ...found,
  });
  // Site and email must be non-empty, but of the token only its existence is asked. Without all
  // three, the run ends before it searches or sends anything.
  const needed = await Promise.all([
    ...["site", "email"].map(async (key) => Boolean(await ports.settings.get(key))),
    ports.secrets.has("apiToken"),
  ]);
  if (needed.includes(false)) return end("configuration-error");

  const rows = await searchNotes(ports, signal);
  const { keys, duplicateKeys, notes, invalid } = collectJiraNotes(rows);
  const checkpoint = parseCheckpoint(await options.checkpoint.get());
  const results = await loadJiraIssues(keys, { ports, signal, mappings, notes, checkpoint });
  // A result has either a code or issues, and these two filters split the batches accordingly.
  const failures = results.filter((result) => "code" in result);
  const loaded = results.filter((result) => "issues" in result);
  const issues = loaded.flatMap((result) => result.issues);
  const missing = loaded.flatMap((result) => result.missing);
  // The id is derived again from the keys and mappings of a failed batch, so that its old entry is
  // found and kept. Old entries that are neither loaded again nor failed drop out here.
  const next = mergeCheckpointBatches(
    checkpoint,
    loaded.map((result) => result.checkpoint),
    failures.map((failure) => providerBatchId(failure.keys, mappings)),
  );
  const byKey = new Map(issues.map((issue) => [issue.key, issue]));
  const plans = planJiraProjections(notes, byKey, mappings, ports.now());
  // Counts keys and not batches: two failed batches of 50 and 20 keys give 70.
  const failed = failures.reduce((sum, failure) => sum + failure.keys.length, 0);
  const { message, items } = buildBoundedPreview(plans, { missing, invalid: invalid.length, failed }, mappings);
  const counts = {
    ...{ ...NO_COUNTS, searched: rows.length, validNotes: notes.length, invalidNotes: invalid.length },
    ...{ uniqueKeys: keys.length, duplicateKeys: duplicateKeys.length, missingIssues: missing.length },
    ...{ providerFailures: failed, proposed: plans.length },
  };
  const found = {
    ...{ counts, preview: items, guidance: guidanceOf(failures) },
    providerUpdatedThrough: greatest([
      ...loaded.map((result) => result.checkpoint?.updatedThrough ?? ""),
      ...issues.map(({ updated }) => updated),
    ]),
  };
  // With nothing loaded, the run ends before the checkpoint is written, so the earlier one stays
  // as it was. A run with no batches at all isn't a failure and goes on.
  if (loaded.length === 0 && failures.length > 0) {
    const isUnreachable = failures.some(({ code }) => code === "transport-unavailable");
    return end(isUnreachable ? "transport-unavailable" : "failed", found);
  }
  // What it says of notes is compared with them, so that it holds whether or not they are changed now.
  await options.checkpoint.set(next as unknown as JsonValue);
  if (plans.length === 0) return end(failures.length > 0 ? "partial" : "preview", found);

  const isScheduled = reason !== "manual";
  // The setting must be exactly true; any other value leaves a scheduled run at its preview,
  // without a question.
  const mayChange = !isScheduled || (await ports.settings.get("autoApply")) === true;
  if (!mayChange) return end("preview", found);
  // A manual run asks each time. A scheduled one asks only until consent is there.
  if (!isScheduled || !options.scheduledAutoApplyConfirmed) {
    const question = { message, items, proposed: plans.length, isConsent: isScheduled };
    // Where the port has no confirmPreview, the answer is undefined and counts as no.
    if (!(await ports.confirmPreview?.(question))) return end("cancelled", found);
    // Only a yes in a scheduled run is kept, since a manual yes covers just its own changes. It is
    // stored before writing, so a failed write doesn't lose it.
    if (isScheduled) await ports.statusStorage.set(AUTO_APPLY_CONSENT_KEY, true);
  }
  const applied = await applyPlans(ports, plans, signal);
  // Of 3 plans, 2 updated and 1 stale give 2, not 3, and so "partial"; with none updated it would
  // be "failed". An issue that couldn't be loaded also rules out "applied".
  const isComplete = applied.updated + applied.unchanged === plans.length && failures.length === 0;
  const outcome = isComplete ? "applied" : applied.updated > 0 ? "partial" : "failed";
  return end(outcome, { ...found, counts: { ...counts, ...applied } });
}

/**
 * Follows the cursor until it is null or the limit is reached. The first query goes out without a
 * cursor, as spreading false adds nothing.
 */
async function searchNotes(
  { search }: JiraWorkflowPorts,
  signal: JiraWorkflowOptions["signal"],
): Promise<readonly PluginSearchRowDto[]> {
  const rows: PluginSearchRowDto[] = [];
  let cursor: string | null = null;
  do {
    signal.throwIfAborted();
    const options = { includeBare: false, includeAssets: false, limit: SEARCH_PAGE_SIZE };
    const page: PluginSearchPageDto = await search.query(SEARCH_QUERY, {
      ...options,
      ...(cursor !== null && { cursor }),
    });
    rows.push(...page.rows);
    cursor = page.cursor;
  } while (cursor !== null && rows.length < MAX_SEARCH_ROWS);
  // The last page can overshoot: 9,950 rows and another 100 make 10,050, which are cut to 10,000.
  return rows.slice(0, MAX_SEARCH_ROWS);
}

/**
 * Writes one batch after the other: 250 plans go out as 100, 100 and 50. A batch that throws
 * counts as failed as a whole, and the next one is still tried.
 */
async function applyPlans(
  { notes }: JiraWorkflowPorts,
  plans: readonly JiraProjectionPlan[],
  signal: JiraWorkflowOptions["signal"],
) {
  const results: Parameters<typeof summarizeApplyResults>[0][number][] = [];
  for (const batch of chunkBounded(toPropertyBatchOperations(plans), UPDATE_BATCH_SIZE)) {
    signal.throwIfAborted();
    try {
      results.push(...(await notes.updatePropertiesBatch(batch, { operation: "jira-refresh" })));
    } catch (error) {
      // An abort during the call must end the run here, or it would be counted as failed notes.
      signal.throwIfAborted();
      console.error(error);
      // What was written before stays, and is told.
      results.push(...batch.map(() => ({ status: "failed" }) as const));
    }
  }
  return summarizeApplyResults(results);
}

/**
 * An unreachable server comes before missing permission when both occur, and other codes give no
 * guidance.
 */
function guidanceOf(failures: readonly JiraProviderFailure[]): JiraWorkflowStatus["guidance"] {
  const has = (code: JiraProviderFailure["code"]) => failures.some((failure) => failure.code === code);
  return has("transport-unavailable") ? TRANSPORT_GUIDANCE : has("permission-denied") ? PERMISSION_GUIDANCE : null;
}

/** What a person is told of a run. */
export function describeStatus({ outcome, guidance, counts, preview }: JiraWorkflowStatus): string {
  const { updated, proposed, providerFailures, stale, denied, failed } = counts;
  const left = stale + denied + failed;
  const said: Readonly<Record<JiraWorkflowOutcome, string>> = {
    applied: `${updated} of ${proposed} notes follow their issues again.`,
    preview:
      proposed === 0
        ? "All notes say what their issues say."
        : `${proposed} notes would change: ${preview.join(", ")}.`,
    cancelled: "Nothing was changed.",
    "configuration-error": "Fill in your Jira account in the settings of this plug-in first.",
    "transport-unavailable": "Jira can’t be reached.",
    partial: `${updated} of ${proposed} notes follow their issues again.`,
    failed: "The notes couldn’t be brought up to date.",
  };
  // Conditions that don't hold leave false, and missing guidance is null; the filter below removes
  // both. With 2 of 3 updated and 1 stale, the text is "2 of 3 notes follow their issues again. 1
  // notes couldn’t be changed, or changed meanwhile."
  const problems = [
    providerFailures > 0 && `${providerFailures} issues couldn’t be loaded.`,
    left > 0 && `${left} notes couldn’t be changed, or changed meanwhile.`,
    guidance,
  ];
  return [said[outcome], ...problems.filter(Boolean)].join(" ");
}

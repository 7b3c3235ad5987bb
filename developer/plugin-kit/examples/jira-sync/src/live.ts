/*
 * Shows a panel in which somebody syncs notes with Jira step by step, and registers the background
 * refresh beside it. Each button sends an action to the panel's handler, which runs one step on
 * the panel's state and redraws the view with a sentence about the result. Notes give the keys,
 * keys give the issues, and both give the plans, which are written only after a confirmation. The
 * state lives in memory, one per mounted panel.
 */
import type {
  LivePluginApiV1,
  LiveUiActionEvent,
  LiveUiView,
  LiveViewApiV1,
  PluginNetworkResponseDto,
  PluginPropertyMutationResult,
  PluginSearchPageDto,
} from "@quimbel/plugin-api";
import { parseJiraIssuePageResponse, searchRequest } from "./jira-client";
import { registerRefresh } from "./job";
import { describeStatus, type JiraWorkflowStatus, STATUS_STORAGE_KEY } from "./workflow";
import {
  buildBoundedPreview,
  collectJiraNotes,
  confirmationOf,
  describeSummary,
  fixedMappings,
  type JiraIssueProjection,
  type JiraProjectionPlan,
  type PluginSearchRowDto,
  planJiraProjections,
  SEARCH_PAGE_SIZE,
  SEARCH_QUERY,
  summarizeApplyResults,
  toPropertyBatchOperations,
} from "./workflow-core";

export async function activate(api: LivePluginApiV1): Promise<void> {
  const { lifecycle, forLifecycle } = api;
  lifecycle.onMount(async ({ instanceId }) => {
    const view = forLifecycle(instanceId);
    // Greets with the status stored under this key, if there is one, so the panel opens with a
    // result from before it was mounted.
    const last = await view.request("storage.get", { area: "local", key: STATUS_STORAGE_KEY });
    await view.ui.setView(viewOf(last ? describeStatus(last as JiraWorkflowStatus) : ""));
    return view.ui.onAction(createJiraActionHandler(view));
  });
  await registerRefresh(api);
}

/** What one panel has loaded. It ends with the panel. */
export interface JiraLiveState {
  /**
   * The issue keys aren't kept: later steps derive them from these rows again, so the two can't
   * drift apart.
   */
  rows: readonly PluginSearchRowDto[];
  issues: ReadonlyMap<string, JiraIssueProjection>;
  /**
   * Plans and preview are set in the same step, so the text somebody confirms describes the
   * changes that get applied, even if notes or issues are loaded again in between.
   */
  plans: readonly JiraProjectionPlan[];
  preview: string;
  /** Somebody has agreed to the preview, which counts once. */
  confirmed: boolean;
}

/**
 * Creates the state once and keeps it in the closure, so the steps of one panel build on each
 * other.
 */
export function createJiraActionHandler(
  view: LiveViewApiV1,
): (event: Pick<LiveUiActionEvent, "action">) => Promise<void> {
  const state: JiraLiveState = { rows: [], issues: new Map(), plans: [], preview: "No preview yet.", confirmed: false };
  return async ({ action }) => {
    let said: string;
    try {
      said = await runJiraAction(view, state, action);
    } catch (error) {
      // A failed step becomes the sentence shown in the panel. What earlier steps have loaded
      // stays, so the step can be tried again.
      said = error instanceof Error ? error.message : String(error);
    }
    await view.ui.setView(viewOf(said));
  };
}

/** Does one step, and tells how it went. */
export async function runJiraAction(view: LiveViewApiV1, state: JiraLiveState, action: string): Promise<string> {
  // Handled before the others because it replaces the rows from which they take their keys and
  // notes.
  if (action === "load-jira-notes") {
    const options = { includeBare: false, includeAssets: false, limit: SEARCH_PAGE_SIZE };
    const page = (await view.request("search.query", { query: SEARCH_QUERY, options })) as PluginSearchPageDto;
    state.rows = page.rows;
    state.confirmed = false;
    const { notes, invalid } = collectJiraNotes(state.rows);
    const refused = invalid.length === 0 ? "" : ` ${invalid.length} name no issue.`;
    return `${notes.length} of ${page.total} notes are loaded.${refused}`;
  }
  const { keys, notes, invalid } = collectJiraNotes(state.rows);
  switch (action) {
    case "load-jira-issues":
      state.issues = await loadIssues(view, keys);
      // Newly loaded data withdraws the agreement, so applying needs another confirmation.
      state.confirmed = false;
      return `${state.issues.size} of ${keys.length} issues are loaded.`;
    case "prepare-jira-preview": {
      const mappings = fixedMappings();
      state.plans = planJiraProjections(notes, state.issues, mappings, new Date().toISOString());
      // Keys without a loaded issue: with A-1 and A-2 in the notes and only A-1 loaded, this is
      // A-2. The failed count is 0 because loading here succeeds or throws as a whole.
      const missing = keys.filter((key) => !state.issues.has(key));
      const { message } = buildBoundedPreview(state.plans, { missing, invalid: invalid.length, failed: 0 }, mappings);
      state.preview = message;
      state.confirmed = false;
      return state.preview;
    }
    case "confirm-jira-preview": {
      const options = confirmationOf(state.preview);
      state.confirmed = (await view.request("dialogs.confirm", { options })) === true;
      return state.confirmed ? "The preview is confirmed." : "Nothing is confirmed.";
    }
    case "apply-jira-preview": {
      // Both checks matter: the initial text can be confirmed too, but then there are no plans to
      // apply.
      if (!state.confirmed || state.plans.length === 0) return "Prepare and confirm a preview first.";
      const operations = toPropertyBatchOperations(state.plans);
      // Withdrawn before the request is awaited, so a second press during the write, or after a
      // failed one, can't reuse the same agreement.
      state.confirmed = false;
      const params = { operations, options: { operation: "jira-refresh" } };
      const results = (await view.request("notes.updatePropertiesBatch", params)) as PluginPropertyMutationResult[];
      return describeSummary(summarizeApplyResults(results));
    }
    default:
      return "";
  }
}

/**
 * Sends one request, without the retries and further pages of the background run. A refusal or an
 * unreadable answer throws, and the handler shows the message.
 */
async function loadIssues(
  view: LiveViewApiV1,
  keys: readonly string[],
): Promise<ReadonlyMap<string, JiraIssueProjection>> {
  // Without keys the query would have an empty list, so no request is sent.
  if (keys.length === 0) return new Map();
  const request = searchRequest(keys);
  const { status, body } = (await view.request("network.request", { request })) as PluginNetworkResponseDto;
  if (status < 200 || status > 299) throw new Error(`Jira refused the request (${status}).`);
  const issues = parseJiraIssuePageResponse(body);
  if (!issues) throw new Error("Jira answered with something else than issues.");
  // Drops issues nobody asked for. If a key comes twice, the later issue wins.
  return new Map(issues.filter(({ key }) => keys.includes(key)).map((issue) => [issue.key, issue]));
}

/**
 * Builds the whole view anew each time. The text comes last and is left out when empty, as after
 * an unknown action. The table runs its own search and doesn't show the loaded rows.
 */
function viewOf(said: string): LiveUiView {
  const button = (id: string, label: string, action: string) => ({ id, type: "button", label, action }) as const;
  return {
    version: 1,
    root: {
      ...{ id: "jira-root", type: "stack", gap: "md" },
      children: [
        { id: "title", type: "heading", level: 2, text: "Jira property sync" },
        {
          ...{ id: "instructions", type: "text" },
          text: "Load notes, load issues, prepare and confirm the preview, then apply it.",
        },
        {
          ...{ id: "notes", type: "search", query: SEARCH_QUERY, columns: ["title", "JiraNumber", "JiraStatus"] },
          ...{ presentation: "table", pageSize: SEARCH_PAGE_SIZE, includeBare: false, includeAssets: false },
        },
        button("load-notes", "1. Load Jira notes", "load-jira-notes"),
        button("load-issues", "2. Load Jira issues", "load-jira-issues"),
        button("prepare", "3. Prepare preview", "prepare-jira-preview"),
        button("confirm", "4. Confirm preview", "confirm-jira-preview"),
        button("apply", "5. Apply confirmed preview", "apply-jira-preview"),
        ...(said === "" ? [] : [{ id: "said", type: "text", text: said } as const]),
      ],
    },
  };
}

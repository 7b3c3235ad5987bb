import type { LiveSignal, PluginNetworkRequestDto, PluginNetworkResponseDto } from "@quimbel/plugin-api";
import {
  chunkBounded,
  isCheckpointProjectionCurrent,
  type JiraCheckpoint,
  type JiraCheckpointBatch,
  type JiraIssueProjection,
  type JiraMappings,
  type JiraNote,
  mappingSignature,
  projectionFingerprint,
  projectionOf,
  providerBatchId,
} from "./workflow-core";

// Asks Jira for the issues of many notes. Whatever goes wrong there is an answer; only a run that was cancelled throws.

/** As many issues come in one answer, so that most batches are one page. */
export const ISSUES_PER_PAGE = 100;
const MAX_PAGES = 20;
/** Together they outlast the minute in which the application counts requests. */
const RETRY_DELAYS_MS = [2_000, 10_000, 30_000, 60_000];
const RETRYABLE_STATUSES: readonly number[] = [408, 429, 502, 503, 504];

type Json = Readonly<Record<string, unknown>>;

const recordOf = (value: unknown): Json => (typeof value === "object" && value !== null ? (value as Json) : {});
const isText = (value: unknown): value is string => typeof value === "string";

export interface JiraClientPorts {
  readonly network: { request(request: PluginNetworkRequestDto): Promise<PluginNetworkResponseDto> };
  /** Ends early, with an error, when the run is cancelled. */
  delay(milliseconds: number, signal: LiveSignal): Promise<void>;
}

export type JiraFailureCode =
  "cancelled" | "permission-denied" | "transport-unavailable" | "throttled" | "provider-failed" | "malformed-response";

export interface JiraFailure {
  readonly code: JiraFailureCode;
  /** The same may work later. */
  readonly retryable: boolean;
}

export interface JiraProviderFailure extends JiraFailure {
  readonly keys: readonly string[];
}

export type BatchResult =
  | JiraProviderFailure
  | {
      readonly issues: readonly JiraIssueProjection[];
      readonly missing: readonly string[];
      /** Whose issues are as they were when the notes followed them. */
      readonly unchanged: readonly string[];
      readonly checkpoint: JiraCheckpointBatch | null;
    };

interface Run {
  readonly ports: JiraClientPorts;
  readonly signal: LiveSignal;
}

interface JiraIssuePage {
  readonly issues: readonly JiraIssueProjection[];
  /** How the next page is asked for; null after the last. */
  readonly next: Readonly<Record<string, string>> | null;
}

/** The request for the issues of some notes. Only what can be a key gets into it. */
export function searchRequest(keys: readonly string[]): PluginNetworkRequestDto {
  return {
    connection: "atlassian",
    path: "/rest/api/3/search/jql",
    method: "GET",
    query: {
      jql: `key in (${keys.join(", ")})`,
      fields: ["key", "status", "assignee", "updated"],
      maxResults: String(ISSUES_PER_PAGE),
    },
    headers: { Accept: "application/json" },
    responseType: "json",
    timeoutMs: 30_000,
    // The application fills it in. The plug-in sees neither.
    credential: { type: "basic", usernameSetting: "email", secret: "apiToken" },
  };
}

/** The issues of one answer, or null when it isn't shaped like one. */
export function parseJiraIssuePageResponse(body: unknown): readonly JiraIssueProjection[] | null {
  const { issues } = recordOf(body);
  if (!Array.isArray(issues)) return null;
  const found: JiraIssueProjection[] = [];
  for (const issue of issues) {
    const { key, fields } = recordOf(issue);
    const { status, assignee, updated } = recordOf(fields);
    const { name } = recordOf(status);
    if (!isText(key) || !isText(name)) return null;
    const { displayName } = recordOf(assignee);
    found.push({
      ...{ key, status: name, assignee: isText(displayName) ? displayName : "" },
      updated: isText(updated) ? updated : "",
    });
  }
  return found;
}

/** Jira's pages are followed by a token, those of older servers by the number of issues before them. */
function parsePage(body: unknown, issuesBefore: number): JiraIssuePage | null {
  const issues = parseJiraIssuePageResponse(body);
  if (!issues) return null;
  const { isLast, nextPageToken, total } = recordOf(body);
  if (isText(nextPageToken) && isLast !== true) return { issues, next: { nextPageToken } };
  const count = issuesBefore + issues.length;
  if (typeof total === "number" && count < total) {
    return issues.length === 0 ? null : { issues, next: { startAt: String(count) } };
  }
  return isLast === false ? null : { issues, next: null };
}

/** Loads all issues of a run. What refuses one batch for good refuses the others, which aren't tried. */
export async function loadJiraIssues(
  keys: readonly string[],
  options: Run & {
    readonly mappings: JiraMappings;
    readonly notes: readonly JiraNote[];
    readonly checkpoint: JiraCheckpoint;
  },
): Promise<readonly BatchResult[]> {
  const { checkpoint, notes, mappings } = options;
  const notesByKey = new Map<string, JiraNote[]>();
  for (const note of notes) notesByKey.set(note.key, [...(notesByKey.get(note.key) ?? []), note]);
  const results: BatchResult[] = [];
  let refusal: JiraFailure | null = null;
  // In one order, so that most batches are those of the last run.
  for (const batch of chunkBounded([...keys].sort(), ISSUES_PER_PAGE)) {
    if (refusal) {
      results.push({ ...refusal, keys: batch });
      continue;
    }
    const id = providerBatchId(batch, mappings);
    const previous = checkpoint.batches.find((each) => each.id === id) ?? null;
    const result = await loadJiraBatch(batch, { ...options, notesByKey, previous });
    results.push(result);
    if ("code" in result && (result.retryable || REFUSALS.includes(result.code))) refusal = result;
  }
  return results;
}

const REFUSALS: readonly JiraFailureCode[] = ["cancelled", "permission-denied", "transport-unavailable"];

/** Loads the issues of one batch, or learns that none of them has changed. */
export async function loadJiraBatch(
  keys: readonly string[],
  options: Run & {
    readonly mappings: JiraMappings;
    readonly notesByKey: ReadonlyMap<string, readonly JiraNote[]>;
    readonly previous: JiraCheckpointBatch | null;
  },
): Promise<BatchResult> {
  const { ports, signal, mappings, notesByKey, previous } = options;
  const mapping = mappingSignature(mappings);
  const known = previous?.mapping === mapping ? previous : null;
  let pages = await requestBatchPages(keys, { ports, signal, etag: known?.etag ?? null });
  if (known && "notModified" in pages && pages.notModified) {
    const subset = new Map(keys.map((key) => [key, notesByKey.get(key) ?? []]));
    if (isCheckpointProjectionCurrent(known, subset, mappings)) {
      const { missing } = known;
      return { issues: [], missing, unchanged: keys.filter((key) => !missing.includes(key)), checkpoint: known };
    }
    // The issues are as they were, but somebody has changed the notes.
    pages = await requestBatchPages(keys, { ports, signal, etag: null });
  }
  if ("code" in pages) return { ...pages, keys };
  const { issues, etag, singlePage } = pages;
  const found = new Set(issues.map(({ key }) => key));
  if (found.size < issues.length || issues.some(({ key }) => !keys.includes(key))) {
    return { code: "malformed-response", retryable: false, keys };
  }
  const missing = keys.filter((key) => !found.has(key));
  const projections = issues.map((issue) => [issue.key, projectionFingerprint(projectionOf(issue, mappings))]);
  const checkpoint = {
    ...{ id: providerBatchId(keys, mappings), mapping, missing, projections: Object.fromEntries(projections) },
    updatedThrough: greatest(issues.map(({ updated }) => updated)),
  };
  // A tag tells of its own page only.
  const isWhole = singlePage && etag !== null;
  return { issues, missing, unchanged: [], checkpoint: isWhole ? { ...checkpoint, etag } : null };
}

/** The last of some times, as texts of one form. */
export function greatest(times: readonly string[]): string | null {
  return times.reduce<string | null>(
    (last, time) => (time !== "" && (last === null || time > last) ? time : last),
    null,
  );
}

interface BatchPages {
  readonly issues: readonly JiraIssueProjection[];
  readonly etag: string | null;
  readonly singlePage: boolean;
  readonly notModified: boolean;
}

/** Follows the pages of one batch. With the tag of an earlier answer, an unchanged one costs a short answer. */
export async function requestBatchPages(
  keys: readonly string[],
  { ports, signal, etag }: Run & { readonly etag: string | null },
): Promise<JiraFailure | BatchPages> {
  const request = searchRequest(keys);
  const issues: JiraIssueProjection[] = [];
  let firstTag: string | null = null;
  let next: JiraIssuePage["next"] = {};
  for (let page = 0; page < MAX_PAGES; page += 1) {
    signal.throwIfAborted();
    const headers = { ...request.headers, ...(page === 0 && etag !== null && { "If-None-Match": etag }) };
    const query = { ...request.query, ...next };
    const answer = await requestWithRetry(() => ports.network.request({ ...request, headers, query }), {
      ports,
      signal,
    });
    if ("code" in answer) return answer;
    const { status, body, headers: received } = answer.response;
    if (status === 304) {
      if (page > 0 || etag === null) return { code: "malformed-response", retryable: false };
      return { issues: [], etag, singlePage: true, notModified: true };
    }
    if (status === 401 || status === 403) return { code: "permission-denied", retryable: false };
    if (status < 200 || status > 299) return { code: "provider-failed", retryable: status >= 500 };
    const parsed = parsePage(body, issues.length);
    if (!parsed) return { code: "malformed-response", retryable: false };
    if (page === 0) firstTag = readTag(received["etag"]);
    issues.push(...parsed.issues);
    next = parsed.next;
    if (next === null) return { issues, etag: firstTag, singlePage: page === 0, notModified: false };
  }
  return { code: "malformed-response", retryable: false };
}

const readTag = (text: string | undefined) =>
  text !== undefined && /^(?:W\/)?"[\x21\x23-\x7e]*"$/.test(text) ? text : null;

/** Sends a request, again and again where that may help. */
export async function requestWithRetry(
  send: () => Promise<PluginNetworkResponseDto>,
  { ports, signal }: Run,
): Promise<JiraFailure | { readonly response: PluginNetworkResponseDto }> {
  for (let attempt = 0; ; attempt += 1) {
    signal.throwIfAborted();
    const delay = RETRY_DELAYS_MS[attempt];
    let response: PluginNetworkResponseDto;
    try {
      response = await send();
    } catch (error) {
      signal.throwIfAborted();
      const { code } = recordOf(error);
      const isPassing = code === "timeout" || code === "rate-limit";
      if (isPassing && delay !== undefined) {
        await ports.delay(delay, signal);
        continue;
      }
      const isKnown = code === "cancelled" || code === "permission-denied" || code === "transport-unavailable";
      return { code: isKnown ? code : "provider-failed", retryable: isPassing };
    }
    const { status, headers } = response;
    if (!RETRYABLE_STATUSES.includes(status)) return { response };
    if (delay === undefined) return { code: status === 429 ? "throttled" : "provider-failed", retryable: true };
    await ports.delay(readRetryAfter(headers["retry-after"]) ?? delay, signal);
  }
}

/** Seconds, or the time itself. */
function readRetryAfter(text = ""): number | null {
  if (/^\d{1,5}$/.test(text)) return Number(text) * 1000;
  const time = Date.parse(text);
  return Number.isNaN(time) ? null : Math.max(0, time - Date.now());
}

/*
 * Runs the whole workflow, with the real client, against a vault and a server held in memory.
 * openVault keeps notes, checkpoint and consent between runs, so a test can call run several times
 * and see what one run leaves for the next. Each run takes a queue of server answers and gives its
 * outcome with the number of updated notes.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { JsonValue, PluginJobReason, PluginNetworkRequestDto } from "@quimbel/plugin-api";
import { type JiraWorkflowPorts, runJiraWorkflow } from "../src/workflow";
import { JIRA_MAPPINGS } from "../src/workflow-core";

interface Answer {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: unknown;
}

const issueOf = (key: string, status: string) => ({ key, fields: { status: { name: status }, updated: "2026-01-01" } });
const pageOf = (status: string, ...keys: readonly string[]) => ({ issues: keys.map((key) => issueOf(key, status)) });

/** Notes that name the issues DEMO-1 and DEMO-2, and a server that answers what it is told to. */
function openVault() {
  // Each note has its issue key as its id, so tests and writes find it by that key.
  const notes = new Map(
    ["DEMO-1", "DEMO-2"].map((JiraNumber) => [JiraNumber, { JiraNumber } as Record<string, unknown>]),
  );
  const requests: PluginNetworkRequestDto[] = [];
  const waits: number[] = [];
  const asked: string[] = [];
  // Checkpoint, status and consent share this map under different keys, and it outlives a single
  // run.
  const kept = new Map<string, JsonValue>();
  const checkpoint = {
    get: async () => kept.get("checkpoint") ?? null,
    set: async (value: JsonValue) => void kept.set("checkpoint", value),
  };
  const run = async (answers: readonly Answer[], reason: PluginJobReason = "manual", settings = {}) => {
    const open = [...answers];
    const values: Readonly<Record<string, unknown>> = { site: "https://a.example", email: "a@a.example", ...settings };
    const ports = {
      search: {
        // Properties are copied, so a later write to the vault can't alter rows that were already
        // handed out.
        query: async () => ({
          rows: [...notes].map(([id, properties]) => ({
            ...{ kind: "note", id, title: id, path: "", properties: { ...properties }, propertiesRevision: "1" },
          })),
          cursor: null,
        }),
      },
      network: {
        // Each request takes the next answer, whose own headers and body replace the empty
        // defaults.
        async request(request: PluginNetworkRequestDto) {
          requests.push(request);
          return { headers: {}, body: null, ...open.shift() };
        },
      },
      notes: {
        async updatePropertiesBatch(operations: readonly { readonly id: string; readonly changes: object }[]) {
          // Writes reach the notes themselves, so the next search sees them.
          for (const { id, changes } of operations) Object.assign(notes.get(id)!, changes);
          return operations.map(({ id }) => ({ id, status: "updated" }));
        },
      },
      settings: { get: async (key: string) => values[key] ?? null },
      secrets: { has: async () => true },
      statusStorage: { set: async (key: string, value: JsonValue) => void kept.set(key, value) },
      now: () => "2026-01-02T00:00:00.000Z",
      // Records the wait and returns at once, which keeps the tests fast.
      delay: async (milliseconds: number) => void waits.push(milliseconds),
      async confirmPreview({ message }: { readonly message: string }) {
        asked.push(message);
        return true;
      },
    } as unknown as JiraWorkflowPorts;
    const { signal } = new AbortController();
    // Read anew for each run, so a yes given in one run counts in the next.
    const scheduledAutoApplyConfirmed = kept.get("jira-auto-apply-consent") === true;
    const options = { reason, signal, checkpoint, mappings: JIRA_MAPPINGS, scheduledAutoApplyConfirmed };
    const { outcome, counts } = await runJiraWorkflow(ports, options);
    // Fails when the workflow sent fewer requests than the test has answers for.
    assert.equal(open.length, 0);
    return [outcome, counts.updated];
  };
  // Gives the entity tag or page token of each request, or undefined for one with neither. It
  // empties the list, so the next call covers only later requests.
  const tags = () =>
    requests.splice(0).map(({ headers, query }) => headers?.["If-None-Match"] ?? query?.["nextPageToken"]);
  return { notes, run, waits, asked, tags };
}

const ETAG = { etag: '"7"' };

test("asks only for what has changed since the last run", async () => {
  const { notes, run, tags } = openVault();
  assert.deepEqual(await run([{ status: 200, headers: ETAG, body: pageOf("Open", "DEMO-1", "DEMO-2") }]), [
    "applied",
    2,
  ]);
  // The stored tag goes along, and 304 means that nothing has to be planned or written.
  assert.deepEqual(await run([{ status: 304 }]), ["preview", 0]);
  assert.deepEqual(tags(), [undefined, '"7"']);
  // The note no longer matches the fingerprint in the checkpoint, so a 304 isn't enough: the
  // issues are asked for again without the tag, and only this note is updated.
  notes.get("DEMO-1")!["JiraStatus"] = "Mine";
  assert.deepEqual(await run([{ status: 304 }, { status: 200, body: pageOf("Open", "DEMO-1", "DEMO-2") }]), [
    "applied",
    1,
  ]);
  assert.deepEqual(tags(), ['"7"', undefined]);
});

test("follows pages, and waits as long as it is told to", async () => {
  const { run, waits, tags } = openVault();
  const first = { ...pageOf("Open", "DEMO-1"), isLast: false, nextPageToken: "two" };
  const answers = [
    { status: 429, headers: { "retry-after": "7" } },
    { status: 200, headers: ETAG, body: first },
    { status: 503 },
    { status: 200, body: { ...pageOf("Open", "DEMO-2"), isLast: true } },
  ];
  assert.deepEqual(await run(answers), ["applied", 2]);
  // The header's 7 seconds become 7000 milliseconds; the 503 has no such header and leads to a
  // wait of 2000.
  assert.deepEqual(waits, [7000, 2000]);
  // Each page is asked for twice, and the retry of the second keeps its token.
  assert.deepEqual(tags(), [undefined, undefined, "two", "two"]);
});

test("changes nothing after an answer that can't be right, or none", async () => {
  const { run, notes, waits } = openVault();
  for (const answers of [
    [{ status: 200, body: pageOf("Open", "DEMO-1", "DEMO-1") }],
    [{ status: 200, body: pageOf("Open", "OTHER-1") }],
    [{ status: 304 }],
    [{ status: 401 }],
    Array.from({ length: 5 }, () => ({ status: 429 })),
  ]) {
    // The answers are, in turn, an issue given twice, an issue nobody asked for, a 304 with no
    // checkpoint to go with it, a refused login and endless throttling.
    assert.deepEqual(await run(answers), ["failed", 0]);
  }
  // All four waits belong to the last case, where five attempts have four gaps between them.
  assert.equal(waits.length, 4);
  // Not even the time of the sync was written.
  assert.deepEqual(notes.get("DEMO-1"), { JiraNumber: "DEMO-1" });
});

test("changes notes by itself only when that was wished, and agreed to once", async () => {
  const { run, asked } = openVault();
  const answer = (status: string) => [{ status: 200, body: pageOf(status, "DEMO-1", "DEMO-2") }];
  // Without the setting, a scheduled run stops at the preview and asks nothing.
  assert.deepEqual(await run(answer("Open"), "interval"), ["preview", 0]);
  assert.deepEqual(await run(answer("Open"), "interval", { autoApply: true }), ["applied", 2]);
  // The new status makes sure there is something to write, now without a question.
  assert.deepEqual(await run(answer("Done"), "interval", { autoApply: true }), ["applied", 2]);
  assert.equal(asked.length, 1);
});

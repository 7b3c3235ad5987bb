/*
 * Sends actions to the live view's handler against a fake application that records the name of
 * each method called. The test then counts those names to see what was written and loaded.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { test } from "node:test";
import type { LiveViewApiV1 } from "@quimbel/plugin-api";
import { createJiraActionHandler } from "../src/live";

const NOTE = {
  ...{ kind: "note", id: "synthetic-note", title: "Synthetic note", path: "notes/synthetic.md" },
  ...{ properties: { JiraNumber: "DEMO-1", JiraStatus: "Open" }, propertiesRevision: "properties-1" },
};

test("writes once what was confirmed, and nothing else", async () => {
  const body = JSON.parse(await readFile("test/fixtures/jira-issues.json", "utf8"));
  // The first question is answered with no, the second with yes.
  const answers = [false, true];
  const asked: string[] = [];
  const view = {
    ui: { setView: async () => {} },
    async request(method: string) {
      asked.push(method);
      if (method === "search.query") return { rows: [NOTE], total: 1 };
      if (method === "network.request") return { status: 200, headers: {}, body };
      return method === "dialogs.confirm" ? answers.shift() : [{ id: NOTE.id, status: "updated" }];
    },
  } as unknown as LiveViewApiV1;
  const handle = createJiraActionHandler(view);
  const run = async (...actions: readonly string[]) => {
    for (const action of actions) await handle({ action: `${action}` });
    // Counts all writes since the test began, not just those of this call.
    return asked.filter((method) => method === "notes.updatePropertiesBatch").length;
  };
  const steps = ["load-jira-notes", "load-jira-issues", "prepare-jira-preview", "apply-jira-preview"];
  // Neither applying without a confirmation nor applying after a no may write.
  assert.equal(await run(...steps, "confirm-jira-preview", "apply-jira-preview"), 0);
  // After the yes, the first apply writes and the second adds nothing, so the total stays 1.
  assert.equal(await run("confirm-jira-preview", "apply-jira-preview", "apply-jira-preview"), 1);
  assert.equal(asked.filter((method) => method === "network.request").length, 1);
});

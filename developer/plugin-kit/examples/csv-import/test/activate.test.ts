/*
 * Runs the CSV import against ports held in memory and checks two things: the status that comes
 * back, and the property changes that would reach the notes. The file is read from a fixture,
 * while the search answers with one fixed note for the value A and none for B. Updates aren't
 * carried out but collected in an array that the tests compare. Most tests call the workflow
 * directly; one goes through the sandbox entry point, with dialogs of its own.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { test } from "node:test";
import type { SandboxControllerApiV1 } from "@quimbel/plugin-sdk/sandbox";
import { runCsvFromSandbox } from "../src/activate";
import { type CsvWorkflowPorts, runCsvImportWorkflow } from "../src/workflow";

const SETTINGS: Readonly<Record<string, string>> = {
  ...{ csvPath: "sample.csv", encoding: "auto", delimiter: "comma", headerMode: "present", identityType: "string" },
  ...{ noteIdentityProperty: "ExternalId", csvIdentityField: "id", mappings: "name=ImportedName" },
};

const NOTE = { id: "ada", title: "Ada", path: "Ada.md", propertiesRevision: "1", updatedAt: "" };

/**
 * The ports and the written array belong together: the batch update pushes into the very array
 * that is returned, so a test sees the writes after the run. The search ignores its arguments, so
 * other settings don't change which note it finds.
 */
function createPorts(isAccepted: boolean, settings: Readonly<Record<string, unknown>>) {
  const written: unknown[] = [];
  const ports = {
    assets: { readBytes: async () => new Uint8Array(await readFile("test/fixtures/sample.csv")) },
    metadata: {
      findByPropertyValues: async () => ({
        rows: [{ value: "A", matches: [{ ...NOTE, values: { ExternalId: "A", ImportedName: "Old" } }] }],
        missingValues: ["B"],
        cursor: null,
      }),
    },
    notes: {
      async updatePropertiesBatch(operations: readonly { readonly id: string }[]) {
        written.push(...operations);
        return operations.map(({ id }) => ({ id, status: "updated" }));
      },
    },
    settings: { get: async (key: string) => settings[key] ?? null },
    statusStorage: { set: async () => {} },
    now: () => "2026-01-01T00:00:00.000Z",
    confirmPreview: async () => isAccepted,
  } as unknown as CsvWorkflowPorts;
  return { ports, written };
}

/**
 * Makes new ports each time, so that two runs in one test don't share their writes. The flag turns
 * a manual run into one started by a changed file.
 */
async function run(isAccepted: boolean, settings: Readonly<Record<string, unknown>> = SETTINGS, changed = false) {
  const { ports, written } = createPorts(isAccepted, settings);
  const status = await runCsvImportWorkflow(ports, {
    ...{ reason: changed ? "asset-change" : "manual", signal: new AbortController().signal },
    scheduledAutoApplyConfirmed: false,
  });
  return { status, written };
}

test("writes nothing that somebody declined", async () => {
  const { status, written } = await run(false);
  assert.deepEqual([status.outcome, status.counts["proposed"], written], ["cancelled", 1, []]);
});

test("changes the notes of the rows", async () => {
  const { status, written } = await run(true);
  assert.deepEqual([status.outcome, status.counts["updated"]], ["applied", 1]);
  assert.deepEqual(written, [
    { id: "ada", changes: { ImportedName: "Ada Lovelace" }, expectedPropertiesRevision: "1" },
  ]);
});

// The dialog ends the run and still answers yes, so the test shows that a cancelled run outweighs
// a late agreement: nothing is written, yet one message is shown.
test("says so when the run has ended before somebody agreed", async () => {
  const { ports, written } = createPorts(true, SETTINGS);
  const run = new AbortController();
  const told: string[] = [];
  const dialogs = {
    async confirm() {
      run.abort();
      return true;
    },
    message: async ({ message }: { readonly message: string }) => void told.push(message),
  };
  // The sandbox API is put together from the same ports; only the storage has to move, to where
  // the entry point looks for it.
  const api = { ...ports, storage: { local: ports.statusStorage }, dialogs } as unknown as SandboxControllerApiV1;
  const { outcome } = await runCsvFromSandbox(api, "manual", run.signal);
  assert.deepEqual([outcome, told.length, written], ["cancelled", 1, []]);
});

// Agreement is on offer in both runs, so only the autoApply setting decides: without it the change
// stays a preview, with it one note is written.
test("changes nothing when only the file has changed, unless that is wished", async () => {
  const { status, written } = await run(true, SETTINGS, true);
  assert.deepEqual(
    [status.outcome, status.previewRows[0]?.changes, written],
    ["preview", "ImportedName: Ada Lovelace", []],
  );
  assert.equal((await run(true, { ...SETTINGS, autoApply: true }, true)).written.length, 1);
});

// Each case replaces one good setting. The mappings cover built-in or sensitive names, the
// identity property in another case, one property filled from two columns, and a name of 100
// emoji, which is 200 UTF-16 units or 400 bytes in UTF-8.
test("tells what is missing in the settings, and of a property that nobody may change", async () => {
  for (const [key, value] of [
    ["csvPath", ""],
    ["mappings", "name=title"],
    ["mappings", "name=apiKey"],
    ["mappings", "name=externalId"],
    ["mappings", "id=Name\nname=Name"],
    ["mappings", `name=${"😀".repeat(100)}`],
  ] as const) {
    const { status, written } = await run(true, { ...SETTINGS, [key]: value });
    assert.deepEqual([status.outcome, written], ["configuration-error", []]);
  }
});

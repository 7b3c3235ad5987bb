/*
 * Takes one routine through three runs in a test vault: an update, a run whose folder for new
 * notes is gone, and one after that folder is back. Each run builds on the notes and the file that
 * the steps before it left, so their order matters.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { testRoutine } from "../import/routines/test-routine";
import { readImportSource, sourceFingerprint } from "../import/tables/read-source";
import type { TableRequest } from "../import/tables/table-worker";
import { noteText, openTestVault } from "../vault/data-layer/test-vault";
import { compileImportScopeQuery } from "./plans/compile-scope";
import { runImportRoutineJob } from "./run-routine";

// Parses within the test, using the real reader and fingerprint. Vitest hoists this call above the
// imports, so the job gets this readTable too.
vi.mock("../import/tables/read-table", () => ({
  readTable: ({ bytes, source }: TableRequest) =>
    readImportSource(source, { read: async () => bytes, fingerprint: sourceFingerprint }),
}));

it("makes no folder anew that was deleted, and says that it is gone", async () => {
  const vault = await openTestVault(
    { "Customers/Ada.md": noteText("a", "Ada", "", "customer: A-1\n"), "list.csv": "ID,Name,Amount\nA-1,Ada,1\n" },
    { loadImportScopes: async () => compileImportScopeQuery },
  );
  const { data } = vault;
  onTestFinished(() => data.shutdown());
  await data.registerPropertyDefs({ customer: { type: "text" }, amount: { type: "number" } });
  const { id: _, version: _version, revision: _revision, ...input } = testRoutine();
  const routine = await data.createImportRoutine({
    ...input,
    source: { ...input.source, assetPath: "list.csv", filePerRun: false },
    query: { query: 'path:"Customers"' },
    automation: { watchSource: true, autoApply: true },
  });
  // The run id is the work id itself, so equal work gets an equal run id.
  const writes = {
    ...{ approvalId: "yes", runIdOf: (work: string) => work },
    authorize: async () => ({ allowed: true, code: null }),
  };
  const run = () => runImportRoutineJob({ data, routine, writes, signal: new AbortController().signal });
  const addRow = (row: string) =>
    data.writeFile("list.csv", new TextEncoder().encode(`ID,Name,Amount\nA-1,Ada,2\n${row}`));
  expect(await run()).toMatchObject({ outcome: "applied", counts: { updated: 1, leftOut: 0 } });
  // Ada keeps customer A-1 but leaves the path of the query, so her row matches a note out of
  // scope. Together with the new row A-2 and the deleted folder, that is what hasLostFolder looks
  // for.
  await data.moveFile("a", "People");
  await data.deleteFolder("Customers");
  await addRow("A-2,Bob,3\n");
  expect(await run()).toMatchObject({ outcome: "folder-missing" });
  expect(await data.statFile("Customers")).toBeNull();
  await data.createFolder("Customers");
  await addRow("A-2,Bob,3\nA-3,Cem,#N/A\nA-4,Dan,4\nA-4,Eve,5\n,,\n");
  // Six rows, less Bob's new note and the blank one, leave 4: A-1 out of scope, A-3 with its error
  // value, and both rows that claim A-4.
  expect(await run()).toMatchObject({ outcome: "applied", counts: { created: 1, leftOut: 4 } });
  expect(await vault.text("Customers/Bob.md")).toContain("amount: 3");
});

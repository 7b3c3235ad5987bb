/*
 * Tests how a run counts and repeats its work, with stubs that have just the one data layer method
 * it calls. The first test cuts an import short and goes on with the remainder; the second lets
 * the chosen file become unreadable.
 */
import { expect, it } from "vitest";
import type { ImportApplyRequest } from "../../../ui/import/apply/contracts";
import { buildRunDetail, importOperationResult } from "../../../ui/import/apply/results";
import type { ImportPreviewOperation, ImportPreviewV1 } from "../../../ui/import/preview/contracts";
import { testRoutine } from "../../../ui/import/routines/test-routine";
import type { ImportApplyOptions } from "../../../ui/vault/data-layer/operations/imports";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { ImportRun } from "./import-run";

it.each([
  ["between two batches", "cancelled" as const],
  ["while its progress could not be saved", "failed" as const],
])("counts what an import never came to that ended %s, and takes it up again", async (_name, terminal) => {
  // There are four operations, but only three get selected: “d” must never be asked for or
  // counted.
  const operations = ["a", "b", "c", "d"].map((operationId) => ({ operationId, kind: "create" }));
  const asked: (readonly string[] | undefined)[] = [];
  const data = {
    async applyImportPreview({ operationIds }: ImportApplyRequest) {
      asked.push(operationIds);
      const isFirst = asked.length === 1;
      // The first call gets through one operation, “a”, and the second through all that it is
      // asked for.
      const done = operations
        .filter(({ operationId }) => operationIds!.includes(operationId))
        .slice(0, isFirst ? 1 : 4);
      const statuses = done.map((each) => importOperationResult(each as ImportPreviewOperation, "created"));
      // Three were selected and one was attempted. The two that are missing from the statuses are
      // what the run has to account for.
      const progress = { selected: operationIds!.length, checkpointed: 0, attempted: done.length, sourceLabel: "" };
      return { detail: buildRunDetail({ ...progress, statuses, ...(isFirst && { terminal }) }) };
    },
  } as unknown as VaultDataLayer;
  const run = new ImportRun(testRoutine(), data, () => {});
  // The preview and the selection are set directly, which spares the test a file and the steps
  // that lead to them.
  run.preview = { operations, token: { id: "p" } } as unknown as ImportPreviewV1;
  run.selection = new Set(["a", "b", "c"]);
  await run.apply(run.confirmSelection());
  // “b” and “c” count as cancelled in both cases, even where the import itself ended as failed:
  // they were never tried.
  expect([run.countOf("created"), run.countOf("cancelled"), run.countOf("failed")]).toEqual([1, 2, 0]);
  // Takes up just those two. With “a” from the first round, three are created and nothing is left
  // to retry.
  await run.apply(run.retryableIds);
  expect([run.countOf("created"), run.countOf("cancelled"), run.retryableIds.length]).toEqual([3, 0, 0]);
  expect(asked).toEqual([
    ["a", "b", "c"],
    ["b", "c"],
  ]);
});

it("asks for the file again once another program has changed it", async () => {
  // The stub does nothing but read the source through the run, so the outcome depends on that
  // reading alone.
  const data = {
    applyImportPreview: (_request: unknown, { source }: ImportApplyOptions) =>
      source.readCurrentSource(testRoutine().source, {}),
  } as unknown as VaultDataLayer;
  const run = new ImportRun(testRoutine(), data, () => {});
  // The system gives nobody a file that isn't the chosen one any more.
  const stream = () => new ReadableStream({ start: (controller) => controller.error(new Error("NotReadable")) });
  // The file keeps its name and type, but its own `stream` hides the inherited one and fails at
  // the first read.
  run.chooseFile(Object.assign(new File(["ID"], "list.csv"), { stream }) as File);
  run.preview = { operations: [], token: { id: "p" } } as unknown as ImportPreviewV1;
  // The failure comes back as an outcome and not as a rejection; the advice for the user is in
  // `error`.
  expect(await run.apply([])).toBe("failed");
  expect(run.error).toContain("Choose it again");
});

/*
 * Runs the apply step against previews made by the real planner, with ports that live in memory.
 * Most tests put one broken port or one changed field in the place of a working one, then look at
 * the batches that were sent and at the counts in the result. The last ones check the summing up
 * of outcomes, the reading of errors and the validation of checkpoints without a broken port.
 */
import { expect, it, vi } from "vitest";
import type { ImportPreviewOperation, ImportPreviewV1 } from "../preview/contracts";
import { planImportRoutinePreview } from "../preview/plan-preview";
import { testPlannerPorts } from "../preview/test-ports";
import { testRoutine } from "../routines/test-routine";
import { applyTableImportPreview } from "./apply-preview";
import { validateImportApplyCheckpoint } from "./checkpoint";
import type { ImportApplyCheckpointV1, ImportApplyPorts, ImportApplyRequest } from "./contracts";
import { buildRunDetail, importOperationFailure, importOperationResult } from "./results";

const routine = testRoutine();

/**
 * Each row has its own ID and name, so count rows lead to count operations; the tests below rely
 * on that.
 */
async function previewOf(count: number): Promise<ImportPreviewV1> {
  const rows = Array.from({ length: count }, (_, index) => [`id-${index}`, `Name ${index}`, "1"]);
  return planImportRoutinePreview("r1", testPlannerPorts(routine, [["ID", "Name", "Amount"], ...rows]));
}

/**
 * The change is spread last and so replaces the defaults. Without one, the request is a confirmed
 * manual run of the whole preview.
 */
function requestFor(preview: ImportPreviewV1, change: Partial<ImportApplyRequest> = {}): ImportApplyRequest {
  const execution = { mode: "manual", confirmed: true } as const;
  return { preview, acceptedPreviewId: preview.token.id, runId: "run-1", execution, ...change };
}

/** Ports that remember what was written, over one store of checkpoints. */
function testPorts(preview: ImportPreviewV1, stored = new Map<string, unknown>()) {
  // The size of each batch, and the ids in the order in which they were written. Passing the
  // stored map of earlier ports lets a new run find the old checkpoints.
  const batches: number[] = [];
  const written: string[] = [];
  const apply = async (operations: readonly ImportPreviewOperation[]) => {
    batches.push(operations.length);
    written.push(...operations.map(({ operationId }) => operationId));
    // Every operation is answered as created, so the counts of created show how much a run has
    // applied.
    return operations.map((operation) => importOperationResult(operation, "created", { label: "Note" }));
  };
  const ports: ImportApplyPorts = {
    preflight: {
      getCurrentRoutine: async () => routine,
      readCurrentSource: async () => preview.source,
      validateContext: async () => true,
      authorize: async () => ({ allowed: true, code: null }),
    },
    mutations: {
      applyBatch: apply,
      // Verified operations come back as unchanged, which keeps them apart from the newly created
      // in the counts.
      verifySuccessfulOperations: async (operations) =>
        operations.map((operation) => importOperationResult(operation, "unchanged", { code: "checkpoint-verified" })),
    },
    checkpoints: {
      read: async (key) => stored.get(key) ?? null,
      // The trip through JSON keeps a copy as a real store would, so that the run shares no object
      // with what is stored.
      write: async (checkpoint) => void stored.set(checkpoint.key, JSON.parse(JSON.stringify(checkpoint))),
    },
    clock: { now: () => "2026-01-01T00:00:00.000Z" },
  };
  return { ports, batches, written, stored };
}

it("writes in batches, and goes on where a run was killed", async () => {
  const preview = await previewOf(250);
  const first = testPorts(preview);
  const { applyBatch } = first.ports.mutations;
  // Killed in the second batch: nobody hears of what it has written.
  const killed = new Promise<never>(() => {});
  // The second batch is recorded as written, but its answer never arrives. That is how a process
  // looks that dies between writing and saving its checkpoint.
  const dying = {
    ...first.ports.mutations,
    applyBatch: async (...args: Parameters<typeof applyBatch>) => {
      const results = await applyBatch(...args);
      return first.batches.length === 2 ? killed : results;
    },
  };
  // Must not be awaited, because this run never settles.
  void applyTableImportPreview(requestFor(preview), { ...first.ports, mutations: dying });
  // Once the second batch has begun, the checkpoint of the first is stored, since the run waits
  // for that write before it goes on.
  await vi.waitFor(() => expect(first.batches).toEqual([100, 100]));

  const second = testPorts(preview, first.stored);
  const { status, detail } = await applyTableImportPreview(requestFor(preview), second.ports);
  // The checkpoint knows of 100 operations, so 150 are left: one batch of 100 and one of 50. The
  // batch whose answer was lost is sent again.
  expect(second.batches).toEqual([100, 50]);
  expect(status).toBe("applied");
  expect(detail?.counts).toMatchObject({
    selected: 250,
    checkpointed: 100,
    attempted: 150,
    created: 150,
    unchanged: 100,
  });
  // What the checkpoint knew and what the second run wrote add up to all 250 operations, without a
  // gap.
  expect(new Set([...first.written.slice(0, 100), ...second.written]).size).toBe(250);
});

it("ends after the batch in which it is called off", async () => {
  const preview = await previewOf(250);
  const { ports, batches } = testPorts(preview);
  const calledOff = new AbortController();
  // The first report says 0 and does nothing. The one after the first batch says 100 and aborts,
  // which the run sees before it starts the next.
  const onProgress = (done: number) => done === 100 && calledOff.abort();
  const request = requestFor(preview, { signal: calledOff.signal });
  const { detail } = await applyTableImportPreview(request, { ...ports, onProgress });
  expect(batches).toEqual([100]);
  // No operation was answered as cancelled, so the one counted here stands for the run that was
  // cut short.
  expect(detail).toMatchObject({ status: "cancelled", counts: { created: 100, cancelled: 1 } });
});

// One port rejects, the other answers with an operation that isn't in the batch. Both have to end
// in the same way.
it.each<[string, () => Promise<unknown>]>([
  ["fails", () => Promise.reject(new Error("The disk is full."))],
  ["is answered for another operation", async () => [{ operationId: "x" }]],
])("ends with a batch that %s, and says so for each of its operations", async (_, applyBatch) => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const preview = await previewOf(150);
  const { ports } = testPorts(preview);
  const mutations = { ...ports.mutations, applyBatch: applyBatch as typeof ports.mutations.applyBatch };
  const { detail } = await applyTableImportPreview(requestFor(preview), { ...ports, mutations });
  // Of 150 operations only the first batch of 100 is tried; the other 50 are selected but not
  // attempted.
  expect(detail).toMatchObject({ status: "failed", counts: { selected: 150, attempted: 100, failed: 100 } });
  expect(detail?.statuses[0]).toMatchObject({ code: "mutation-batch-failed", retryable: true });
});

it("tells when its progress can't be saved, and goes no further", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const preview = await previewOf(150);
  const { ports, batches } = testPorts(preview);
  const checkpoints = { ...ports.checkpoints, write: () => Promise.reject(new Error("full")) };
  const { detail } = await applyTableImportPreview(requestFor(preview), { ...ports, checkpoints });
  // The second batch of 50 isn't sent, although the first one was written without trouble.
  expect(batches).toEqual([100]);
  // The 100 created notes are still reported. The one failure comes from the lost checkpoint, not
  // from an operation.
  expect(detail).toMatchObject({ status: "failed", counts: { created: 100, failed: 1 } });
});

// Each row gives the expected code, a change to the request and preflight ports to replace. The
// first row has an empty run id as well, so it also fixes that the accepted token is checked
// before the run id.
it.each<[string, (preview: ImportPreviewV1) => Partial<ImportApplyRequest>, Partial<ImportApplyPorts["preflight"]>]>([
  ["preview-token-not-accepted", () => ({ acceptedPreviewId: "tip1:x", runId: "" }), {}],
  ["invalid-run-id", () => ({ runId: "-" }), {}],
  ["preview-not-confirmed", () => ({ execution: { mode: "manual", confirmed: false } }), {}],
  ["invalid-automation-approval", () => ({ execution: { mode: "automation", approvalId: "" } }), {}],
  ["invalid-selection", ({ operations }) => ({ operationIds: [operations[0]!.operationId, "x"] }), {}],
  ["invalid-preview", (preview) => ({ preview: { ...preview, token: { ...preview.token, query: "x" } } }), {}],
  ["routine-changed", () => ({}), { getCurrentRoutine: async () => ({ ...routine, revision: "rev-2" }) }],
  ["source-changed", () => ({}), { readCurrentSource: async () => ({ ...(await previewOf(1)).source, headerRow: 2 }) }],
  ["scope-changed", () => ({}), { validateContext: async () => false }],
  ["approval-required", () => ({}), { authorize: async () => ({ allowed: false, code: "approval-required" }) }],
])("refuses before it writes anything: %s", async (code, change, preflight) => {
  const preview = await previewOf(2);
  const { ports, batches } = testPorts(preview);
  const refused = { ...ports, preflight: { ...ports.preflight, ...preflight } };
  const result = await applyTableImportPreview(requestFor(preview, change(preview)), refused);
  expect(result).toMatchObject({ status: "invalid", preflightFailure: code, detail: null });
  // A refusal must come before the first batch, not just before the first success.
  expect(batches).toEqual([]);
});

it("applies what was chosen, in the order of the preview", async () => {
  const preview = await previewOf(3);
  const { ports, written } = testPorts(preview);
  const [first, , third] = preview.operations.map(({ operationId }) => operationId) as [string, string, string];
  // Chosen as third, first, but written as first, third.
  await applyTableImportPreview(requestFor(preview, { operationIds: [third, first] }), ports);
  expect(written).toEqual([first, third]);
  // An empty list means nothing, unlike a list left out, which means everything. A run with
  // nothing to do counts as applied. The new run id keeps it away from the checkpoint of the run
  // above.
  const { detail } = await applyTableImportPreview(requestFor(preview, { operationIds: [], runId: "run-2" }), ports);
  expect(detail).toMatchObject({ status: "applied", counts: { selected: 0 } });
});

// One success among failures makes a run partial, no success makes it failed, and a cancelled
// operation decides the status even beside a success.
it.each<[readonly Parameters<typeof importOperationResult>[1][], string]>([
  [["updated", "created", "unchanged"], "applied"],
  [["updated", "updated", "stale"], "partial"],
  [["updated", "failed", "stale"], "partial"],
  [["updated", "cancelled"], "cancelled"],
  [["failed", "failed"], "failed"],
])("sums %j up as %s", (outcomes, status) => {
  const statuses = outcomes.map((outcome, index) =>
    importOperationResult({ operationId: `o${index}`, kind: "update" }, outcome),
  );
  const run = { selected: outcomes.length, checkpointed: 0, attempted: outcomes.length, statuses, sourceLabel: "x" };
  expect(buildRunDetail(run).status).toBe(status);
  // With room for one status, three outcomes keep the first and report two as omitted.
  expect(buildRunDetail(run, 1)).toMatchObject({
    omittedStatuses: outcomes.length - 1,
    statuses: [{ operationId: "o0" }],
  });
});

// The code of a policy error gets a prefix, while that of an audit error stays as it is. An error
// without a known name falls back to a general code.
it.each([
  [{ name: "WorkspacePolicyError", code: "outside-authorized-root" }, "denied", "workspace-outside-authorized-root"],
  [
    { name: "PropertyAuditError", code: "property-audit-record-limit" },
    "audit-capacity",
    "property-audit-record-limit",
  ],
  [{ name: "PropertyAuditError", code: "property-audit-stale" }, "failed", "property-audit-stale"],
  [{ name: "AbortError" }, "cancelled", "cancelled"],
  [{}, "failed", "import-write-failed"],
])("takes the error %j for what it says of an operation", (fields, outcome, code) => {
  const error = Object.assign(new Error("x"), fields);
  expect(importOperationFailure({ operationId: "o", kind: "update" }, error)).toMatchObject({ outcome, code });
});

it("believes no checkpoint that isn't whole", async () => {
  const preview = await previewOf(1);
  const { ports, stored } = testPorts(preview);
  await applyTableImportPreview(requestFor(preview), ports);
  const [checkpoint] = stored.values() as Iterable<ImportApplyCheckpointV1>;
  // A whole checkpoint comes back with equal content.
  expect(validateImportApplyCheckpoint(checkpoint)).toEqual(checkpoint);
  // Gives the code of the error that a changed checkpoint causes, or null if it is accepted.
  const codeOf = (change: object) => {
    try {
      validateImportApplyCheckpoint({ ...checkpoint, ...change });
      return null;
    } catch (error) {
      return (error as { code?: string }).code;
    }
  };
  expect(codeOf({ extra: 1 })).toBe("invalid-checkpoint");
  // The run id is well formed, but the stored key was derived from run-1 and no longer fits.
  expect(codeOf({ runId: "run-2" })).toBe("invalid-checkpoint-key");
  // The same instant, but without the milliseconds that toISOString writes.
  expect(codeOf({ updatedAt: "2026-01-01T00:00:00Z" })).toBe("invalid-checkpoint");
  expect(codeOf({ detail: { ...checkpoint!.detail, sourceLabel: "x".repeat(257) } })).toBe("invalid-checkpoint");
});

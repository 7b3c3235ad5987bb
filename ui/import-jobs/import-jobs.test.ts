/*
 * Runs the jobs controller against a test vault, with a routine runner that only records its
 * requests and waits until the test lets it end. This way a test can change files, consent or the
 * designated device in the middle of a run. Most steps work without being awaited by the
 * controller's caller, so the tests wait for the number of runs or for a status before they go on.
 */
import { afterEach, expect, it, vi } from "vitest";
import { testRoutine } from "../import/routines/test-routine";
import { MemoryStateStore } from "../platform/test-state-store";
import { openTestVault, type TestVault } from "../vault/data-layer/test-vault";
import { IMPORT_ROUTINES_PATH } from "../vault/data-layer/vault-files";
import { ImportRoutineJobsController } from "./jobs-controller";
import { type ImportJobResult, NO_COUNTS, readJobStates, writeJobStates } from "./records";
import type { ImportRoutineJobRequest } from "./run-routine";

const { id: _, version: _version, revision: _revision, ...input } = testRoutine();
/**
 * Watches a file of its own and would like to write by itself. Consent and a designated device are
 * still lacking, so its first run is a preview.
 */
const ROUTINE = {
  ...input,
  source: { ...input.source, assetPath: "list.csv", filePerRun: false },
  automation: { watchSource: true, autoApply: true },
};

const opened: TestVault[] = [];
afterEach(async () => {
  // `splice(0)` empties the list as well, so no vault is shut down a second time after the next
  // test.
  for (const { data } of opened.splice(0)) await data.shutdown();
});

/** A vault with a routine that has run once. `finish` lets the run that goes on end. */
async function openRoutine(change: object = {}, failure: Error | null = null) {
  const vault = await openTestVault({ "list.csv": "1" }, { personalVaultIdentity: "vault" });
  opened.push(vault);
  const { data } = vault;
  await data.registerPropertyDefs({ customer: { type: "text" }, amount: { type: "number" } });
  const { id } = await data.createImportRoutine({ ...ROUTINE, ...change });
  const runs: ImportRoutineJobRequest[] = [];
  // Does nothing until a run has begun; each run then puts its own `resolve` here.
  let finish = () => {};
  const takeBackNotice = vi.fn();
  const ports = {
    ...{ stateStore: new MemoryStateStore(), device: { id: "laptop", label: "Laptop" }, timers: globalThis },
    now: Date.now,
    getReadiness: () => ({ known: true, syncConfigured: false, initialCatchUpComplete: false, online: false }),
    async runRoutine(request: ImportRoutineJobRequest): Promise<ImportJobResult> {
      // Recorded before the wait, so the length of `runs` counts the runs that have begun, not
      // those that have ended.
      runs.push(request);
      await new Promise<void>((resolve) => {
        finish = resolve;
      });
      // Thrown only after `finish`, so a failing run can be seen as running first, like the
      // others.
      if (failure) throw failure;
      // The outcome mirrors whether the job was handed the means to write, which lets the tests
      // tell a preview from a real run by its status.
      return { outcome: request.writes ? "applied" : "preview", previewId: "p", counts: NO_COUNTS };
    },
    confirmAutoApply: vi.fn(async () => true),
    confirmRunnerTakeover: vi.fn(async () => true),
    tellOfEndedConsent: vi.fn((_routine: object) => takeBackNotice),
  } as const;
  const jobs = new ImportRoutineJobsController(ports);
  await jobs.transitionWorkspace(data);
  // `times` is the total since the vault was opened, not the number of further runs. The last wait
  // makes sure that the status already holds the outcome.
  const ran = async (times: number) => {
    await vi.waitFor(() => expect(runs).toHaveLength(times));
    finish();
    await vi.waitFor(() => expect(jobs.status(id)?.running).toBe(false));
  };
  const write = (text: string) => data.writeFile("list.csv", new TextEncoder().encode(text));
  const update = async (next: Partial<typeof ROUTINE>) => {
    // Read anew each time, because every update has to name the revision that it starts from.
    const { revision } = (await data.getImportRoutine(id))!;
    await data.updateImportRoutine(id, revision, next);
  };
  const pause = () => jobs.status(id)?.automationPausedReason;
  // `finish` is wrapped, since the variable changes with each run; handing out its value would
  // give the tests a function of an earlier moment.
  return { vault, data, id, runs, ports, takeBackNotice, jobs, ran, write, update, pause, finish: () => finish() };
}

/**
 * Brings a routine to the point where it writes by itself: a preview at the start, consent,
 * designation, and the second run that these two set off without any change of the file.
 */
async function openAutomatic() {
  const routine = await openRoutine();
  await routine.ran(1);
  await routine.jobs.approveAutoApply(routine.id);
  await routine.jobs.designateRunner(routine.id);
  await routine.ran(2);
  return routine;
}

it("only looks what there is to do until this device may write, and then runs with each change of the file", async () => {
  const { id, jobs, runs, ran, write, pause, update, ports, takeBackNotice } = await openRoutine();
  await ran(1);
  expect([runs[0]!.writes, pause(), jobs.status(id)?.lastRun?.outcome]).toEqual([null, "approval-required", "preview"]);
  await jobs.approveAutoApply(id);
  // Consent alone isn't enough: the vault must also name the device that is to write.
  expect(pause()).toBe("runner-not-designated");
  await jobs.designateRunner(id);
  await ran(2);
  expect([pause(), jobs.status(id)?.lastRun?.outcome]).toEqual([null, "applied"]);
  await write("2");
  await ran(3);
  // Belongs to a run that has ended, but `authorize` reads the current state on every call. The
  // same request is therefore allowed here and refused further below, once the query has changed.
  const { approvalId, authorize } = runs[2]!.writes!;
  const request = { approvalId, routine: runs[2]!.routine, previewId: "p", signal: undefined };
  expect(await authorize(request)).toEqual({ allowed: true, code: null });

  // Its name decides nothing of what it writes.
  await update({ name: "Clients" });
  // The query is part of the signature that the consent was given for, so the consent ends and the
  // fourth run only previews.
  await update({ query: { query: "type:task" } });
  await ran(4);
  expect([pause(), runs[3]!.writes]).toEqual(["approval-required", null]);
  expect(await authorize(request)).toEqual({ allowed: false, code: "approval-invalid" });
  expect(ports.tellOfEndedConsent.mock.calls).toEqual([[expect.objectContaining({ id, name: "Clients" })]]);
  await jobs.approveAutoApply(id);
  // The notice is withdrawn by the new consent, not by the run that came in between.
  expect(takeBackNotice).toHaveBeenCalledOnce();
});

it("remembers why a run has failed, also after a restart", async () => {
  // The code is kept as it is, while the message is made from the code and the field; the “x”
  // appears nowhere.
  const failure = Object.assign(new Error("x"), { code: "missing-header-column", field: "Amount" });
  const { id, jobs, ran } = await openRoutine({}, failure);
  await ran(1);
  const lastRun = jobs.status(id)?.lastRun;
  const error = { code: "missing-header-column", message: "There is no column “Amount”." };
  expect(lastRun).toMatchObject({ outcome: "failed", reasons: ["startup"], error });
  const state = { approval: null, localRunner: false, lastRun: lastRun!, runId: null };
  // Goes through JSON text, as stored state would, so a value that JSON can't hold would show up
  // in the comparison.
  const stored = JSON.parse(JSON.stringify(writeJobStates(new Map([[id, state]]))));
  expect(readJobStates(stored).get(id)).toEqual(state);
});

it("runs once more for all that changed during a run, and begins anew when somebody sees the window again", async () => {
  const { jobs, runs, ran, write, finish, id } = await openRoutine();
  await vi.waitFor(() => expect(runs).toHaveLength(1));
  // While a run goes on, reasons are only gathered. Both writes therefore lead to one further run,
  // not two.
  await write("2");
  await write("3");
  finish();
  await vi.waitFor(() => expect(runs).toHaveLength(2));
  jobs.setSuspended(true);
  // The job counts as cancelled at once, though its `runRoutine` is still waiting.
  expect([runs[1]!.signal.aborted, jobs.status(id)?.lastRun?.outcome]).toEqual([true, "cancelled"]);
  // Releases the aborted run before the third one replaces `finish`.
  finish();
  jobs.setSuspended(false);
  await ran(3);
});

it("stops writing as soon as another device is to do that", async () => {
  const { data, id, jobs, runs, write, pause } = await openAutomatic();
  // The third run is left waiting on purpose, so that the change of device meets a run that may
  // write.
  await write("2");
  await vi.waitFor(() => expect(runs).toHaveLength(3));
  const hint = { version: 1, deviceId: "desk", label: "Desk", updatedAt: new Date().toISOString() } as const;
  await data.setImportRoutineRunnerHint(id, hint);
  await vi.waitFor(() => expect(pause()).toBe("runner-taken-over"));
  expect([runs[2]!.signal.aborted, jobs.status(id)?.expectedRunner?.label]).toEqual([true, "Desk"]);
});

it("remembers what it may do while a routine can't be used, and forgets it with the routine", async () => {
  const { vault, data, id, jobs, pause, ports } = await openAutomatic();
  const stored = (await vault.text(IMPORT_ROUTINES_PATH))!;
  const writeRoutines = (text: string) => data.writeFile(IMPORT_ROUTINES_PATH, new TextEncoder().encode(text));
  // A number in place of the query makes the stored routine unusable, but its id stays in the
  // file. That is not a deletion, so consent and designation are back with the old text.
  await writeRoutines(stored.replace('"type:note"', "7"));
  await vi.waitFor(() => expect(jobs.status(id)).toBeNull());
  await writeRoutines(stored);
  await vi.waitFor(() => expect(pause()).toBeNull());
  const { revision } = (await data.getImportRoutine(id))!;
  await data.deleteImportRoutine(id, revision);
  await vi.waitFor(async () => expect((await data.readImportRoutineRunnerHints()).size).toBe(0));
  // The same text with the same id, but after a real deletion: nothing of the former consent may
  // return with it.
  await writeRoutines(stored);
  await vi.waitFor(() => expect(pause()).toBe("approval-required"));
  // A second controller on the same state store shows that the consent is gone from what was
  // stored, too.
  const again = new ImportRoutineJobsController(ports);
  await again.transitionWorkspace(data);
  await vi.waitFor(() => expect(again.status(id)?.approved).toBe(false));
});

it.each([
  ["no file of its own", { source: input.source, automation: { watchSource: false, autoApply: false } }],
  ["nothing to watch", { automation: { watchSource: false, autoApply: false } }],
])("runs no routine with %s, and asks for no consent", async (_name, change) => {
  const { id, jobs, runs, ports } = await openRoutine(change);
  // Wait until the controller knows the routine; otherwise the checks for nothing happening would
  // pass too early.
  await vi.waitFor(() => expect(jobs.status(id)).not.toBeNull());
  expect(await jobs.approveAutoApply(id)).toBe(false);
  expect([runs.length, ports.confirmAutoApply.mock.calls.length]).toEqual([0, 0]);
});

/*
 * Drives a real PluginJobsController through whole plug-in sessions on fake time, with storage,
 * notes and files held in memory. openDevice builds one controller and the sources it listens to;
 * start then makes a manifest, opens a session, registers each job and activates it. After that a
 * test changes a setting, a note, a vault value or the clock, lets pending work finish with
 * settle, and compares `runs` and `pauses()` with what it expects. Devices that are given the same
 * SharedValues share a vault, while their settings stay their own.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { MemoryStateStore } from "../../../platform/test-state-store";
import type { JobDeclaration, JobTrigger } from "../../../records/plugin-api/jobs";
import { assertPluginManifestV2, type PackagedManifest } from "../../../records/plugin-api/manifest";
import type { PluginJobRunContext } from "../../../records/plugin-api/method-values";
import type { JsonValue } from "../../../records/plugin-api/shapes";
import { nativeManifest } from "../../../records/plugin-api/test-manifest";
import type { StorageSession } from "../../contracts/sessions";
import { createPluginScope } from "../../host/plugin-scope";
import { PLATFORM_TIMERS } from "../../host/timers";
import type { NoteChange } from "../note-changes";
import type { PluginJobReadiness } from "./job-records";
import { PluginJobsController, type PluginJobsPorts } from "./jobs-controller";
import { PluginJobRunnerStore, readRunnerRecord } from "./runner-record";

// openDevice takes Date.now as it finds it, so the fake clock must be in place before a device
// opens. Otherwise the controller would go by real time while the tests move the fake one.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Run = (context: PluginJobRunContext) => unknown;
/**
 * Gives a new promise that never settles. A job that returns it keeps its place until the
 * controller ends it, by timeout or by cancelling.
 */
const never = () => new Promise<never>(() => undefined);
/**
 * Jobs are expected to start under these values although the initial catch-up isn't complete, as
 * no sync is configured. The test that needs another state lays its own values over these.
 */
const READY: PluginJobReadiness = {
  ...{ dataReady: true, syncConfigured: false, initialCatchUpComplete: false, secretMigrationComplete: true },
  online: true,
};

/** What all devices of a vault see of a plug-in. */
class SharedValues {
  readonly values = new Map<string, JsonValue>();
  readonly listeners = new Set<() => void>();

  /**
   * These are arrow functions in fields, so they keep their `this` when openDevice hands them on
   * singly as `settings.get` and the like. A missing key reads as null, not undefined.
   */
  get = async (key: string) => this.values.get(key) ?? null;
  set = async (key: string, value: JsonValue) => this.change(() => this.values.set(key, value));
  delete = async (key: string) => this.change(() => this.values.delete(key));

  /**
   * The value changes first and the listeners hear of it after, in the same call, so a listener
   * that reads at once finds the new value. They are also told when a value is set to what it
   * already was, and the device that wrote is told like the others.
   */
  private change(work: () => void): void {
    work();
    for (const listener of this.listeners) listener();
  }
}

/**
 * `more` is spread last and so replaces any port. Without it each device gets a runner store of
 * its own, which is what makes two devices differ; passing one store to two calls plays a device
 * that starts again.
 */
function openDevice(synced = new SharedValues(), more: Partial<PluginJobsPorts> = {}, name = "laptop") {
  const controller = new PluginJobsController({
    runnerStore: new PluginJobRunnerStore(new MemoryStateStore()),
    device: { id: name, label: name },
    now: Date.now,
    timers: PLATFORM_TIMERS,
    getReadiness: () => READY,
    // Agrees to every question, so that manual runs aren't held up where asking isn't the point.
    confirmManual: async () => true,
    reportError: () => undefined,
    ...more,
  });
  const settings = new SharedValues();
  const notes = new Set<(changes: readonly NoteChange[]) => void>();
  // Holds one listener for each watched path. Disposing removes the entry, so the size of the map
  // tells how many watches are open.
  const assets = new Map<string, () => void>();
  const listenTo = <T>(listeners: Set<T>, listener: T) => {
    listeners.add(listener);
    return { dispose: () => void listeners.delete(listener) };
  };

  /** Starts a plug-in with these jobs. Without a function, a job never ends. */
  async function start(
    jobs: Readonly<Record<string, { readonly triggers?: readonly JobTrigger[]; readonly run?: Run }>>,
    { id = "hello", permissions = [] as readonly string[] } = {},
  ) {
    // Left-out triggers arrive as undefined, which lets declarationOf put in its startup trigger.
    // An empty list would stay empty.
    const declarations = Object.entries(jobs).map(([id, { triggers }]) => declarationOf(id, triggers));
    // Triggers name these settings by key: "every" for minutes, "note" for a note and "file" for a
    // path.
    const fields = [
      { key: "every", type: "number", title: "Every", storage: "local" },
      { key: "note", type: "note", title: "Note", storage: "local" },
      { key: "file", type: "asset", title: "File", storage: "local" },
    ];
    const manifest = assertPluginManifestV2(
      nativeManifest({
        id,
        permissions: ["jobs.schedule", ...permissions],
        ...(permissions.includes("network.request") && { network: [{ id: "api", origin: "https://api.example.com" }] }),
        contributes: {
          commands: [{ id: "greet", title: "Greet" }],
          settings: { sections: [{ id: "general", title: "General", fields }] },
          jobs: declarations,
        },
      }),
    ) as PackagedManifest;
    const scope = createPluginScope({ pluginId: id, workspaceContext: { kind: "personal" } });
    const { name, version, runtime } = manifest;
    const session = controller.createSession({
      plugin: { id, name, version, runtime, digest: "", permissions: manifest.permissions },
      manifest,
      scope,
      storage: {
        vaultIdentity: "vault",
        storage: { synced, local: synced },
        settings: {
          ...{ get: settings.get, set: settings.set, delete: settings.delete },
          // Passes on all keys that have a value, not just the one that changed. The controller
          // must therefore cope with hearing of settings that are as before.
          subscribe: (listener) => listenTo(settings.listeners, () => listener([...settings.values.keys()])),
        },
        observeSynced: (listener) => listenTo(synced.listeners, listener),
      } satisfies StorageSession,
      subscribeNotes: (listener) => listenTo(notes, listener),
    });
    // Written before the job's own function is called, so a job that fails or hangs counts as
    // well. Several reasons for one run are joined, as in "a startup+manual".
    const runs: string[] = [];
    const registrations = declarations.map((declaration) =>
      session.register(declaration, (context) => {
        runs.push(`${declaration.id} ${context.reasons.join("+")}`);
        return (jobs[declaration.id]?.run ?? never)(context);
      }),
    );
    // Activation comes after all jobs are registered, since a session whose declared jobs aren't
    // all there doesn't pass validateComplete. The function given here watches files: it throws
    // for "secret.csv" before anything is put in the map, which plays a file that the plug-in may
    // not read.
    await session.activate((path, listener) => {
      if (path === "secret.csv") throw new Error("permission-denied");
      assets.set(path, () => listener(null));
      return { dispose: () => void assets.delete(path) };
    });
    // Startup jobs begin in pending work, so without this `runs` could still be empty when start
    // returns.
    await settle();
    return { session, scope, runs, registrations, declarations };
  }
  const pauses = (id = "hello") => controller.inspect(id).statuses.map(({ pausedReason }) => pausedReason);
  // One call stands for one operation: all its changes reach a listener together, as a single
  // list.
  const changeNote = (...changes: readonly NoteChange[]) => {
    for (const listener of notes) listener(changes);
  };
  return { controller, settings, assets, start, pauses, changeNote, settle };
}

function declarationOf(id: string, triggers: readonly JobTrigger[] = [{ type: "startup" }]): JobDeclaration {
  return { id, title: `Job ${id}`, triggers, concurrency: "skip-if-running" };
}

/**
 * Runs due timers and pending promise work without moving the clock. Jobs that wait for minutes
 * stay where they are, and timestamps taken before and after are equal.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
const many = (count: number, run: Run = never) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`job-${index}`, { run }]));

describe("the queue", () => {
  it("runs four jobs of a plug-in at once, and the next when one ends", async () => {
    // All five jobs want to start at once. Four get a place and the fifth waits with "capacity".
    const { controller, start, pauses } = openDevice();
    const { session, runs } = await start(many(5));
    expect([runs.length, pauses()]).toEqual([4, [null, null, null, null, "capacity"]]);
    // The job would never end by itself, so the test ends it through the session. The freed place
    // goes to job-4, and job-2 then has neither a run nor a pause.
    session.jobs.get("job-2")!.running!.finish("success");
    await settle();
    expect([runs.length, pauses()]).toEqual([5, [null, null, null, null, null]]);
    expect(controller.inspect("hello").statuses[2]).toMatchObject({ running: false, lastRun: { outcome: "success" } });
  });

  it("runs sixteen jobs in all, and those of earlier plug-ins first", async () => {
    const { controller, start } = openDevice();
    const all = Array.from({ length: 20 }, (_, index) => `plugin-${index}`);
    // Each start only settles, so all plug-ins begin at the same fake moment and the first sixteen
    // also time out at the same moment.
    for (const id of all) await start(many(1), { id });
    const running = () => all.filter((id) => controller.inspect(id).statuses[0]!.running);
    expect(running()).toEqual(all.slice(0, 16));
    // Not awaited here: the promise settles when the run is over, and the clock stands still until
    // the next line. The job is already waiting for its startup run, so the request joins that
    // one, which the two reasons in the record show.
    const ended = controller.runManual("plugin-17", "job-0");
    // Fifteen minutes end the sixteen hanging jobs. Their places go to plugin-16 to plugin-19,
    // which need another fifteen minutes to time out in turn.
    await vi.advanceTimersByTimeAsync(900_000);
    expect(running()).toEqual(all.slice(16));
    await vi.advanceTimersByTimeAsync(900_000);
    expect(await ended).toMatchObject({ reason: "manual", reasons: ["startup", "manual"], outcome: "timeout" });
  });

  it("never runs a job twice at once, and counts what it passed over", async () => {
    const { controller, start, settings, changeNote } = openDevice();
    // The note is chosen before the start, so that the vault-change trigger has something to watch
    // from the beginning.
    await settings.set("note", "a");
    const triggers = [{ type: "startup" }, { type: "vault-change", noteSetting: "note" }] as const;
    const { runs } = await start({ fetch: { triggers } });
    // The startup run still goes on, so this request is passed over and gives null. The note
    // change below is the second one passed over, hence the count of 2.
    expect(await controller.runManual("hello", "fetch")).toBe(null);
    changeNote({ id: "a" });
    await settle();
    // The clock hasn't moved since the change, so the present time is exactly the one that the
    // controller noted.
    const lastSkippedAt = new Date().toISOString();
    expect(controller.inspect("hello").statuses).toMatchObject([{ skippedWhileRunning: 2, lastSkippedAt }]);
    expect(runs).toEqual(["fetch startup"]);
  });

  // Each row gives what a job does, the outcome and the error code. A rejection without a code of
  // its own gets "plugin-job-failed", and a run that is cut off has "timeout" as both outcome and
  // code.
  it.each([
    ["ends", () => "done", "success", null],
    ["fails", () => Promise.reject(Object.assign(new Error("my token"), { code: "no-net" })), "failed", "no-net"],
    ["fails without a code", () => Promise.reject("my token"), "failed", "plugin-job-failed"],
    ["hangs", never, "timeout", "timeout"],
  ] as [string, Run, string, string | null][])("tells how a job %s", async (_, run, outcome, code) => {
    const { controller, start } = openDevice();
    // With a command as its trigger the job doesn't start by itself, so the record is that of the
    // manual run alone.
    await start({ fetch: { run, triggers: [{ type: "command", command: "greet" }] } });
    const asked = controller.runManual("hello", "fetch");
    await vi.advanceTimersByTimeAsync(900_000);
    const record = await asked;
    expect([record?.outcome, record?.error?.code ?? null]).toEqual([outcome, code]);
    // The errors say "my token". A record may carry the code of an error but not its message, as
    // the message can hold what the plug-in keeps secret.
    expect(JSON.stringify(record)).not.toContain("token");
  });

  it("asks before it runs by hand what may do harm with old data", async () => {
    const confirmManual = vi.fn(async () => false);
    // Sync has caught up once, but the device is offline now. That leaves "offline" as the one
    // reason to ask.
    const getReadiness = () => ({ ...READY, syncConfigured: true, initialCatchUpComplete: true, online: false });
    const { controller, start } = openDevice(new SharedValues(), { confirmManual, getReadiness });
    const triggers = [{ type: "command", command: "greet" }] as const;
    // The write permission makes the difference: this job has to be confirmed, and as the answer
    // is no, it gives null and never starts.
    const writing = await start({ send: { triggers } }, { permissions: ["notes.write"] });
    expect([await controller.runManual("hello", "send"), writing.runs]).toEqual([null, []]);
    const request = { pluginId: "hello", jobId: "hello:send", title: "Job send", reasons: ["offline"] };
    expect(confirmManual.mock.calls).toEqual([[request]]);
    // A plug-in that asks for no permission to write or send runs in the same state without a
    // question, so the count of calls stays at one.
    const reading = await start({ look: { triggers, run: () => 1 } }, { id: "other" });
    expect(await reading.session.triggerCommand("greet")).toMatchObject([{ outcome: "success" }]);
    expect(confirmManual.mock.calls).toHaveLength(1);
  });
});

describe("what triggers a job", () => {
  it("is a clock, whose setting may change", async () => {
    const { start, settings, pauses } = openDevice();
    const triggers = [{ type: "interval-while-active", minutesSetting: "every" }] as const;
    const fixed = [{ type: "interval-while-active", minutes: 60 }] as const;
    const { runs, scope } = await start({ a: { triggers, run: () => 1 }, b: { triggers: fixed, run: () => 1 } });
    // Too few minutes, too many, not a whole number, and text instead of a number. Each pauses the
    // job that reads the setting and leaves the one with fixed minutes alone.
    for (const wrong of [4, 1441, 7.5, "10"]) {
      await settings.set("every", wrong);
      await settle();
      expect(pauses()).toEqual(["invalid-trigger-setting", null]);
    }
    await settings.set("every", 5);
    // Eleven minutes hold two ticks of five, at 5 and at 10, and none of the sixty-minute job.
    await vi.advanceTimersByTimeAsync(11 * 60_000);
    expect([runs, pauses()]).toEqual([
      ["a interval", "a interval"],
      [null, null],
    ]);
    // Ending the scope must end the clocks too. If they went on, two more hours would add 24 runs
    // of the first job and two of the second.
    scope.abort();
    await vi.advanceTimersByTimeAsync(120 * 60_000);
    expect(runs).toHaveLength(2);
  });

  it("is a note that others change, once for all changes of one operation", async () => {
    const { start, settings, changeNote } = openDevice();
    await settings.set("note", "a");
    const triggers = [{ type: "vault-change", noteSetting: "note" }] as const;
    const { runs } = await start({ x: { triggers, run: () => 1 }, y: { triggers, run: () => 1 } });
    // A job isn't woken by its own change: the origin names x, so only y runs. Nobody watches note
    // b.
    changeNote({ id: "a", origin: "plugin:hello/x" }, { id: "b" });
    await settle();
    // Splicing empties the list as it is compared, so the next check sees later runs alone.
    expect(runs.splice(0)).toEqual(["y vault-change"]);
    // Two changes to the watched note in one operation still give each job a single run. The first
    // change has no origin, so it counts for both jobs.
    changeNote({ id: "a" }, { id: "a", origin: "plugin:hello/apply-text-edits" });
    await settle();
    expect(runs).toEqual(["x vault-change", "y vault-change"]);
  });

  it("is a file, if the plug-in may read it", async () => {
    const { start, settings, assets, pauses } = openDevice();
    await settings.set("file", "list.csv");
    const triggers = [{ type: "asset-change", pathSetting: "file" }] as const;
    const { runs } = await start({ read: { triggers, run: () => 1 } });
    assets.get("list.csv")!();
    await settings.set("file", "secret.csv");
    await settle();
    // No watch is left: the one on list.csv was disposed, and the one on secret.csv threw before
    // it was entered.
    expect([runs, pauses(), assets.size]).toEqual([["read asset-change"], ["invalid-trigger-setting"], 0]);
  });
});

describe("jobs that write or send", () => {
  // With this permission jobs count as writing, so they wait for a chosen device. Plug-ins without
  // such a permission run on any device.
  const permissions = ["notes.properties.write"];

  it("run on the chosen device alone, and stop when another one is chosen", async () => {
    const synced = new SharedValues();
    const laptop = openDevice(synced);
    const desk = openDevice(synced, {}, "desk");
    const jobs = { send: { triggers: [{ type: "startup" }, { type: "interval-while-active", minutes: 5 }] } } as const;
    const first = await laptop.start(jobs, { permissions });
    const second = await desk.start(jobs, { permissions });
    // Nobody has been chosen yet, so the startup jobs wait on both devices instead of running
    // twice.
    expect([first.runs, laptop.pauses(), desk.pauses()]).toEqual([
      [],
      ["runner-not-designated"],
      ["runner-not-designated"],
    ]);
    // The laptop starts the job it had held back. The desk was never chosen, yet it reports
    // "runner-taken-over", as that is the pause whenever a record names another device.
    await laptop.controller.designateRunner("hello");
    await settle();
    expect([first.runs, second.runs, desk.pauses()]).toEqual([["send startup"], [], ["runner-taken-over"]]);
    // Choosing the desk writes the shared record. The laptop hears of it, gives up its local mark
    // and cancels the run that is under way.
    await desk.controller.designateRunner("hello");
    await settle();
    expect(laptop.controller.inspect("hello")).toMatchObject({
      runner: { localRunner: false, expectedRunner: { label: "desk", isThisDevice: false } },
      statuses: [{ pausedReason: "runner-taken-over", lastRun: { outcome: "cancelled" } }],
    });
    expect(second.runs).toEqual(["send startup"]);
    // Whoever isn't chosen can't take the choice from another one.
    await laptop.controller.releaseRunner("hello");
    expect(desk.controller.inspect("hello").runner).toMatchObject({ expectedRunner: { isThisDevice: true } });
    await desk.controller.releaseRunner("hello");
    await settle();
    // Once the chosen device lets go, the record is deleted. Both lists are spread into one, so a
    // single entry proves that no key is left and that the laptop is back to
    // "runner-not-designated".
    expect([...synced.values.keys(), ...laptop.pauses()]).toEqual(["runner-not-designated"]);
  });

  it("wait until a chosen device that starts again finds the record in the vault", async () => {
    const synced = new SharedValues();
    // The store outlives the first controller, so the second one knows that this device was
    // chosen.
    const runnerStore = new PluginJobRunnerStore(new MemoryStateStore());
    const first = openDevice(synced, { runnerStore });
    await first.start({ send: {} }, { permissions });
    await first.controller.designateRunner("hello");
    first.controller.dispose();
    const record = synced.values.get("quimbel.jobs.runner")!;
    // Clears the map directly, past the listeners, as if the device came up before the vault had
    // its record.
    synced.values.clear();
    const again = openDevice(synced, { runnerStore });
    const { runs } = await again.start({ send: {} }, { permissions });
    // The local mark is there but no record confirms it, so nothing runs yet. The mark has to
    // survive this state: if a missing record took it away on opening, the record that arrives
    // below would no longer start the job.
    expect([runs, again.pauses()]).toEqual([[], ["runner-taken-over"]]);
    await synced.set("quimbel.jobs.runner", record);
    await settle();
    expect([runs, again.pauses()]).toEqual([["send startup"], [null]]);
  });

  it("go on by hand without their approval, and by themselves only with it", async () => {
    const { controller, start, pauses } = openDevice();
    const { runs, session } = await start({ a: {}, b: {} }, { permissions: ["network.request"] });
    await controller.designateRunner("hello");
    await settle();
    // Withdrawing the approval stops both startup runs. Job a could not start again by hand
    // otherwise, as a running job is passed over.
    session.setApproval(false);
    const asked = controller.runManual("hello", "a");
    await settle();
    expect([runs, pauses()]).toEqual([
      ["a startup", "b startup", "a manual"],
      [null, "approval-required"],
    ]);
    // A manual run doesn't hang on the approval. It lives through a second withdrawal and ends by
    // timeout, not as cancelled.
    session.setApproval(true);
    session.setApproval(false);
    await vi.advanceTimersByTimeAsync(900_000);
    expect(await asked).toMatchObject({ outcome: "timeout" });
  });
});

describe("a session", () => {
  it("rests while the window is hidden, and starts nothing again by itself", async () => {
    const { controller, start, pauses } = openDevice();
    const { runs } = await start({ a: {}, b: { triggers: [{ type: "interval-while-active", minutes: 5 }] } });
    const asked = controller.runManual("hello", "b");
    await settle();
    // Hiding the window cuts off what runs. A manual run that is cut off answers null, just like
    // one that is asked for while hidden.
    controller.setSuspended(true);
    expect([await asked, await controller.runManual("hello", "a"), pauses()]).toEqual([
      null,
      null,
      ["app-suspended", "app-suspended"],
    ]);
    expect(controller.inspect("hello").statuses[0]?.lastRun?.outcome).toBe("cancelled");
    // Twelve ticks of five minutes would fall into this hour. None is made up for later: the one
    // interval run comes five minutes after the window is back, and the startup job isn't started
    // again.
    await vi.advanceTimersByTimeAsync(3_600_000);
    controller.setSuspended(false);
    await vi.advanceTimersByTimeAsync(300_000);
    expect(runs).toEqual(["a startup", "b manual", "b interval"]);
  });

  it("keeps a checkpoint that a run which is over can't touch", async () => {
    const synced = new SharedValues();
    const { start } = openDevice(synced);
    const contexts: PluginJobRunContext[] = [];
    // push gives the new length, which is never zero, so the job goes on to return the hanging
    // promise and stays active.
    await start({ a: { run: (context) => contexts.push(context) && never() } });
    const { checkpoint } = contexts[0]!;
    await checkpoint.set({ page: 2 });
    expect([await checkpoint.get(), [...synced.values.keys()]]).toEqual([{ page: 2 }, ["quimbel.jobs.checkpoint.a"]]);
    // The timeout ends the run, but the plug-in still holds its checkpoint object. Writing through
    // it is refused with "cancelled", and page 2 stays for the next run.
    await vi.advanceTimersByTimeAsync(900_000);
    await expect(checkpoint.set({ page: 9 })).rejects.toMatchObject({ code: "cancelled" });
    expect(synced.values.get("quimbel.jobs.checkpoint.a")).toEqual({ page: 2 });
  });

  it("gives its place to that of an update once the update runs", async () => {
    const { controller, start } = openDevice();
    const { runs, scope } = await start({ a: {} });
    // A second session for the same plug-in opens while the first still has its scope. When the
    // old scope ends afterwards, it must not take the new session with it, so inspect still shows
    // two running jobs.
    const next = await start({ a: {}, b: {} });
    scope.abort();
    expect([runs, next.runs]).toEqual([["a startup"], ["a startup", "b startup"]]);
    expect(controller.inspect("hello").statuses.map(({ running }) => running)).toEqual([true, true]);
    next.scope.abort();
    // Without a session, inspect gives an empty, inactive answer instead of failing.
    expect(controller.inspect("hello")).toEqual({ pluginId: "hello", active: false, runner: null, statuses: [] });
  });

  it("takes exactly the jobs of the manifest", async () => {
    const { start } = openDevice();
    const { session, declarations, registrations } = await start({ a: {}, b: {} });
    const run = () => undefined;
    const [a, b] = declarations;
    // Each case breaks one rule: an id that the manifest lacks, triggers that differ from it, no
    // function to run, and a job that start has registered already.
    const cases = [
      [{ ...a!, id: "c" }, run, "undeclared"],
      [{ ...a!, triggers: [] }, run, "declaration-mismatch"],
      [a!, null as never, "invalid-runner"],
      [a!, run, "duplicate"],
    ] as const;
    for (const [declaration, work, problem] of cases) {
      const code = `plugin-jobs.${problem}`;
      expect(() => session.register(declaration, work)).toThrow(expect.objectContaining({ code }));
    }
    // Disposing a registration frees its job. The session is incomplete until b is registered
    // again, which doesn't count as a duplicate.
    registrations[1]!.dispose();
    expect(() => session.validateComplete()).toThrow("Activation did not register every declared job: b.");
    session.register(b!, run);
    expect(session.validateComplete()).toBe(true);
  });

  it("tells how its jobs are doing, whatever another listener does", async () => {
    const { controller, start } = openDevice();
    const { session, scope } = await start({ a: { run: () => 1 }, b: {} });
    const told: boolean[][] = [];
    const shown: string[] = [];
    // This listener comes first and throws each time, so the next one hears something only if the
    // controller goes on after a failure.
    session.subscribe(() => {
      throw new Error("broken");
    });
    session.subscribe((statuses) => told.push(statuses.map(({ running }) => running)));
    controller.subscribe(({ pluginId, active }) => shown.push(`${pluginId} ${active}`));
    controller.setSuspended(true);
    await settle();
    scope.abort();
    await settle();
    // The first message shows b still running, the last one shows it stopped. For the controller's
    // listener the plug-in goes from active to inactive when its scope ends.
    expect([told[0], told.at(-1), shown[0], shown.at(-1)]).toEqual([
      ...[
        [false, true],
        [false, false],
      ],
      ...["hello true", "hello false"],
    ]);
  });
});

// The lengths 129 and 257 lie one above their limits of 128 and 256. A label of blanks and a
// control character passes the length check, shrinks to nothing when cleaned and gets the general
// name. A time with an offset is turned into UTC, so 01:00+01:00 becomes 00:00Z.
it.each([
  [{ version: 2 }, null],
  [{ label: "" }, null],
  [{ label: "x".repeat(129) }, null],
  [{ deviceId: "x".repeat(257) }, null],
  [{ updatedAt: "soon" }, null],
  [{ label: " \u0000 " }, { label: "Another device" }],
  [{ updatedAt: "2026-01-01T01:00:00+01:00" }, { updatedAt: "2026-01-01T00:00:00.000Z" }],
])("reads who runs the jobs, case %#", (change, read) => {
  // A valid record in which each row changes one field, so a null can come from that field alone.
  const record = { version: 1, deviceId: "a", label: "Laptop", updatedAt: "2026-01-01T00:00:00.000Z" };
  expect(readRunnerRecord({ ...record, ...change })).toEqual(read && { ...record, ...read });
});

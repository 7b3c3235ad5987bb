// @vitest-environment happy-dom
import { readFileSync } from "node:fs";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { StartupProgressView } from "./startup-progress-view";
import { createStartupTracker, type StartupStage } from "./startup-tracker";

/**
 * The clock of every tracker made here. Tests move it by hand, and it goes back to 0 before each
 * of them.
 */
let time = 0;
const createTracker = () => createStartupTracker(() => time);
/**
 * The message holds a path, so that a test can tell whether any of it gets into a snapshot.
 */
const named = (name: string) => Object.assign(new Error("/home/somebody/vault is gone"), { name });

beforeEach(() => {
  time = 0;
});

describe("the start-up tracker", () => {
  it("times each stage and drops its counter with it", () => {
    const tracker = createTracker();
    expect(tracker.snapshot()).toEqual({
      version: 1,
      status: "loading",
      stage: "modules",
      vault: "unknown",
      totalMs: 0,
      stages: [{ stage: "modules", startedAtMs: 0, durationMs: 0, status: "running" }],
    });
    // Rounded to 40, so modules lasts 40 ms and storage runs from 40 to 90.
    time = 40.4;
    tracker.stage("storage");
    // Neither the stage that already runs nor an unknown one may close storage, or the list below
    // would have more than three entries.
    tracker.stage("storage");
    tracker.stage("nonsense" as StartupStage);
    tracker.work(1, 3);
    expect(tracker.snapshot().work).toEqual({ completed: 1, total: 3 });
    time = 90;
    tracker.stage("data");
    // The clock has not moved since data began at 90, hence its duration of 0.
    tracker.finish();
    expect(tracker.snapshot()).toMatchObject({ status: "ready", stage: "data", totalMs: 90 });
    expect(tracker.snapshot()).not.toHaveProperty("work");
    expect(tracker.snapshot().stages.map(({ stage, durationMs }) => [stage, durationMs])).toEqual([
      ["modules", 40],
      ["storage", 50],
      ["data", 0],
    ]);
  });

  it("refuses counts that make no sense", () => {
    const tracker = createTracker();
    // In turn: more done than there is, a negative count, a fraction, and the first whole number
    // past the safe integers.
    for (const [completed, total] of [
      [3, 2],
      [-1, 4],
      [1.5, 4],
      [0, 2 ** 53],
    ] as const)
      tracker.work(completed, total);
    expect(tracker.snapshot()).not.toHaveProperty("work");
    // Nothing to do is a valid count, as the total is not below what is completed.
    tracker.work(0, 0);
    expect(tracker.snapshot().work).toEqual({ completed: 0, total: 0 });
  });

  it("stays bounded when stages alternate without end", () => {
    const tracker = createTracker();
    // Each turn closes the stage before it until 63 are closed; later changes are ignored.
    // Finishing adds the one still running as the 64th.
    for (let turn = 0; turn < 100; turn++) tracker.stage(turn % 2 ? "data" : "storage");
    tracker.finish();
    expect(tracker.snapshot().stages).toHaveLength(64);
  });

  it.each([
    ["QuotaExceededError", "QuotaExceededError"],
    ["NotFoundError", "unknown"],
  ])("keeps the name of a known failure and never its message: %s", (name, reason) => {
    const tracker = createTracker();
    tracker.finish(true, named(name));
    // A second finish, this time as a success, must not turn the failure around, and a failed
    // start takes no milestones.
    tracker.finish();
    tracker.milestone("editor-ready");
    expect(tracker.snapshot()).toMatchObject({ status: "failed", failureReason: reason });
    expect(tracker.snapshot()).not.toHaveProperty("milestones");
    expect(JSON.stringify(tracker.snapshot())).not.toContain("somebody");
  });

  it("takes milestones after the end, while the total stands still", () => {
    const tracker = createTracker();
    time = 100;
    tracker.finish();
    time = 250;
    tracker.milestone("editor-ready");
    time = 300;
    // Only the first report of a milestone counts, so it stays at 250. The total stays at 100,
    // where finish fixed it.
    tracker.milestone("editor-ready");
    expect(tracker.snapshot()).toMatchObject({ totalMs: 100, milestones: { "editor-ready": 250 } });
    const late = vi.fn();
    // After the end a listener hears the present state once and is not kept, so its one call comes
    // from subscribing.
    tracker.subscribe(late);
    tracker.stage("data");
    expect(late).toHaveBeenCalledTimes(1);
  });
});

describe("the start-up overlay", () => {
  const byId = (id: string) => document.getElementById(id)!;

  beforeEach(() => {
    // Has to come before the view is made, so that its interval runs on the fake clock and shows
    // in the timer count.
    vi.useFakeTimers();
    // Uses the body of the page itself, so the ids that the view looks up are tested against the
    // real markup. The 6 skips the length of "<body>".
    const page = readFileSync(`${import.meta.dirname}/../../index.html`, "utf8");
    document.body.innerHTML = page.slice(page.indexOf("<body>") + 6, page.indexOf("</body>"));
  });
  afterEach(() => vi.useRealTimers());

  it("says what happens, for how long and how far, and then makes way", () => {
    const tracker = createTracker();
    StartupProgressView(tracker, document);
    tracker.stage("data-metadata-index");
    tracker.work(1, 8);
    expect(byId("startup-message").textContent).toBe("Loading the vault index…");
    expect(byId("startup-work").textContent).toBe("1 of 8 change records checked");
    const bar = document.querySelector<HTMLElement>(".startup-bar")!;
    expect([bar.dataset.determinate, bar.style.getPropertyValue("--startup-fraction")]).toEqual(["true", "0.125"]);

    // Sets the tracker's clock first and then lets one refresh pass, whose render reads the new
    // time. The two clocks are separate: the fake timers do not move `time`.
    const linesAt = (ms: number) => {
      time = ms;
      vi.advanceTimersByTime(1000);
      return [byId("startup-elapsed").hidden, byId("startup-hint").hidden];
    };
    // 4999 ms is rounded down to 4 seconds, one short of the 5 from which the line shows.
    expect(linesAt(4999)).toEqual([true, true]);
    expect(linesAt(5000)).toEqual([false, true]);
    expect(byId("startup-elapsed").textContent).toBe("5 seconds elapsed");
    expect(linesAt(15_000)).toEqual([false, false]);

    expect(byId("workspace").getAttribute("aria-busy")).toBe("true");
    tracker.finish();
    expect(byId("startup-progress").hidden).toBe(true);
    expect(byId("workspace").getAttribute("aria-busy")).toBe("false");
    // The render that finish sets off has cleared the interval, without the view being unbound.
    expect(vi.getTimerCount()).toBe(0);
  });

  it("stays after a failure and names the step", () => {
    const tracker = createTracker();
    StartupProgressView(tracker, document);
    tracker.stage("data-metadata-index");
    // No error is given, since the message is made from the stage that was running and not from
    // the reason.
    tracker.finish(true);
    expect(byId("startup-progress").hidden).toBe(false);
    expect(byId("startup-message").textContent).toBe(
      "Quimbel could not start while loading the vault index. Reload to try again.",
    );
  });
});

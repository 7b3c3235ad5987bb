/*
 * Checks the order and the failure rules of `AppLifecycleRegistry` by having participants write
 * into a shared log. `recorder` makes such a participant, and its log line for resting appears
 * only once its suspension has ended. The later tests depend on when promise callbacks run, so
 * adding or removing an `await` there changes which case is tested.
 */
import { describe, expect, it } from "vitest";
import { AppLifecycleRegistry } from "./app-lifecycle";

function recorder(log: string[], id: string, order: number, suspend?: () => Promise<void>) {
  return {
    id,
    order,
    // If `suspend` rejects, the line is never logged, so a failed participant leaves only what the
    // failure reporter writes.
    suspend: async () => {
      await suspend?.();
      log.push(`${id} rests`);
    },
    resume: () => {
      log.push(`${id} works`);
    },
  };
}

describe("AppLifecycleRegistry", () => {
  it("refuses a participant without an id and a second one under the same id", () => {
    const registry = new AppLifecycleRegistry();
    expect(() => registry.register(recorder([], "", 1))).toThrow(
      new TypeError("App lifecycle participant id is required"),
    );
    registry.register(recorder([], "vault-data-layer", 10));
    expect(() => registry.register(recorder([], "vault-data-layer", 10))).toThrow(
      "App lifecycle participant already registered: vault-data-layer",
    );
  });

  it("keeps a later registration when an earlier one is removed again", async () => {
    const log: string[] = [];
    const registry = new AppLifecycleRegistry();
    const removeFirst = registry.register(recorder(log, "data", 1));
    removeFirst();
    registry.register(recorder(log, "data", 1));
    // The id now belongs to the second registration. The stale remover must notice that and leave
    // it alone.
    removeFirst();
    await registry.transition("background");
    expect(log).toEqual(["data rests"]);
  });

  it("suspends from the top down, resumes from the ground up, and goes on past a failure", async () => {
    const log: string[] = [];
    const registry = new AppLifecycleRegistry((id, state) => log.push(`${id} failed: ${state}`));
    registry.register(recorder(log, "sync", 20));
    // Its suspension fails, yet it was already marked as being in the background, so the return to
    // the foreground resumes it as well.
    registry.register(recorder(log, "data", 10, () => Promise.reject(new Error("disk"))));
    registry.register(recorder(log, "recovery", 5));
    await registry.transition("background");
    await registry.transition("foreground");
    expect(log).toEqual([
      "sync rests",
      "data failed: background",
      "recovery rests",
      "recovery works",
      "data works",
      "sync works",
    ]);
  });

  it("never resumes a service that is still suspending", async () => {
    const log: string[] = [];
    const registry = new AppLifecycleRegistry();
    let finish = () => {};
    const slow = new Promise<void>((resolve) => {
      finish = resolve;
    });
    registry.register(recorder(log, "data", 10, () => slow));
    registry.transition("background");
    // Lets the queued transition begin. Without this turn the next call would overtake it, and it
    // would be left out instead of still running.
    await Promise.resolve();
    const back = registry.transition("foreground");
    await Promise.resolve();
    expect(log).toEqual([]);
    finish();
    await back;
    expect(log).toEqual(["data rests", "data works"]);
  });

  it("leaves out a transition that was taken back before it began", async () => {
    const log: string[] = [];
    const registry = new AppLifecycleRegistry();
    registry.register(recorder(log, "data", 10));
    await registry.transition("foreground");
    // Not awaited, so the next call changes the wanted state before this one begins. The last
    // transition then finds the participant already in the foreground, which leaves a single log
    // line.
    registry.transition("background");
    await registry.transition("foreground");
    expect(log).toEqual(["data works"]);
  });
});

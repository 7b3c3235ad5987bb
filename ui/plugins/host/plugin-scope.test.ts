/*
 * Checks how a plug-in's scope owns what the plug-in starts: timers, subscriptions, components and
 * clean-up functions. The tests register such things, end the scope by abort or dispose, and look
 * at what was released, in which order, and which failures were reported. Time is faked
 * throughout, so intervals and time limits pass only when a test moves the clock. Each test makes
 * its own scope, and no scope outlives its test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createPluginScope, type PluginScopeOptions } from "./plugin-scope";

const personal = { kind: "personal" };

/**
 * Keeps only the phase of each reported failure. The given options come last, so a test can
 * replace any default, even the reporter.
 */
function createScope(options: Partial<PluginScopeOptions> = {}) {
  const phases: string[] = [];
  const reportError = (_error: unknown, { phase }: { phase: string }) => phases.push(phase);
  const scope = createPluginScope({ pluginId: "hello", workspaceContext: personal, reportError, ...options });
  return { scope, phases };
}

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  // Without this the faked clock would stay in place after the test.
  vi.useRealTimers();
});

describe("a plug-in's scope", () => {
  it("lets go in one order, newest first, and of nothing twice", async () => {
    const { scope } = createScope();
    const released: string[] = [];
    const note = (name: string) => () => released.push(name);
    scope.onDispose(note("custom"));
    scope.trackStyle({ dispose: note("style") });
    scope.trackRegistration({ dispose: note("registration 1") });
    const early = scope.trackRegistration(note("registration 2"));
    scope.trackRegistration(note("registration 3"));
    scope.trackSubscription({ unsubscribe: note("subscription") });
    scope.trackComponent({ destroy: note("component") });
    // Let go ahead of the scope, and twice, to show that the second call does nothing and that the
    // scope later skips it.
    early.dispose();
    early.dispose();
    expect(await scope.dispose()).toEqual({ timedOut: false, errors: [] });
    await scope.dispose();
    // After the early one, the rest come back in exactly the reverse of the order in which they
    // were added.
    expect(released).toEqual([
      ...["registration 2", "component", "subscription", "registration 3", "registration 1", "style", "custom"],
    ]);
  });

  it("starts nothing and keeps nothing once it was aborted, and its first reason stays", async () => {
    const { scope } = createScope();
    const tick = vi.fn();
    scope.setTimeout(tick, 10);
    // A controller made by the scope must abort along with it and carry the same reason.
    const own = scope.createAbortController();
    scope.abort("plugin-disabled");
    vi.advanceTimersByTime(100);
    expect(tick).not.toHaveBeenCalled();
    expect([scope.signal.aborted, own.signal.reason]).toEqual([true, "plugin-disabled"]);
    for (const start of [() => scope.setInterval(tick, 1), () => scope.onDispose(tick), () => scope.subscribe(tick)]) {
      expect(start).toThrow(expect.objectContaining({ code: "scope.disposed" }));
    }
    // Disposing after an abort must not put another reason in place of the first.
    await scope.dispose();
    expect(scope.abortReason).toBe("plugin-disabled");
    expect(vi.getTimerCount()).toBe(0);
  });

  it("holds timers and subscriptions of an update back until it is committed", async () => {
    const { scope, phases } = createScope({ mode: "staging" });
    const tick = vi.fn();
    const subscribed: string[] = [];
    scope.setInterval(tick, 10);
    // Its failure comes out only at the commit, as "staging-commit", and must not keep the later
    // subscription from starting.
    scope.subscribe(() => {
      throw new Error();
    });
    // Given up before the commit, so it never starts and "cancelled" never appears in the list.
    scope.subscribe(() => () => subscribed.push("cancelled")).dispose();
    scope.subscribe(() => {
      subscribed.push("on");
      return () => subscribed.push("off");
    });
    vi.advanceTimersByTime(100);
    // Even the clock has no timer yet: the interval is held back, not merely silenced.
    expect([tick.mock.calls.length, subscribed, vi.getTimerCount()]).toEqual([0, [], 0]);
    scope.commitDormant();
    // An interval of 10 ms fires at 10 and at 20 within these 25 ms, hence two calls.
    vi.advanceTimersByTime(25);
    expect([tick.mock.calls.length, subscribed, phases]).toEqual([2, ["on"], ["staging-commit"]]);
    await scope.dispose();
    expect([subscribed, vi.getTimerCount()]).toEqual([["on", "off"], 0]);
  });

  it("reports what fails, now or later, and goes on", async () => {
    const { scope, phases } = createScope();
    const last = vi.fn();
    // Added first and so released last: its one call shows that the two failures before it stopped
    // nothing.
    scope.onDispose(last);
    scope.trackComponent(() => Promise.reject(new Error("later")));
    scope.trackSubscription(() => {
      throw new Error("now");
    });
    const result = await scope.dispose({ timeoutMs: 1000 });
    expect([result.timedOut, result.errors.length, last.mock.calls.length]).toEqual([false, 2, 1]);
    // Sorted because one failure comes at once and the other through a promise, and their order is
    // not what is tested.
    expect(phases.sort()).toEqual(["component-dispose", "subscription-dispose"]);
  });

  it.each([0, 5000])("doesn't wait longer than %i ms for what never ends", async (timeoutMs) => {
    const { scope } = createScope();
    scope.onDispose(() => new Promise(() => undefined));
    // Not awaited yet, since the clock must be moved first; the promise under test never settles,
    // so only the time limit can end the wait.
    const disposal = scope.dispose({ timeoutMs });
    vi.advanceTimersByTime(timeoutMs);
    expect(await disposal).toEqual({ timedOut: true, errors: [] });
  });

  it("lets go of a subscription whose start ended the scope", async () => {
    const { scope } = createScope();
    const release = vi.fn();
    scope.subscribe(() => {
      // The scope ends before it has been given the release function, so it must call that
      // function as soon as the start returns it.
      scope.abort();
      return release;
    });
    expect(release).toHaveBeenCalledOnce();
  });

  it("exists in the person's own vault only", () => {
    // The text need only be part of the error's message.
    expect(() => createScope({ workspaceContext: { kind: "shared-workspace" } })).toThrow("personal workspace");
    expect(() => createScope({ pluginId: "" })).toThrow("host-authenticated");
  });
});

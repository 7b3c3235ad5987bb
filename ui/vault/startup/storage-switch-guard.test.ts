/*
 * Checks the guard around a store whose reads stay open until the test settles them, oldest first.
 * That makes it possible to pause while calls are in flight and to choose how each one ends.
 */
import { describe, expect, it } from "vitest";
import { createStorageSwitchGuard } from "./storage-switch-guard";

class Store {
  readonly kind = "desktop";
  /**
   * A private field exists only on the real instance: read or settle called with a proxy as this
   * would throw a TypeError.
   */
  #pending: { resolve(value: string): void; reject(error: Error): void }[] = [];

  read(): Promise<string> {
    return new Promise((resolve, reject) => {
      this.#pending.push({ resolve, reject });
    });
  }

  settle(outcome: string | Error): void {
    const call = this.#pending.shift();
    if (outcome instanceof Error) call?.reject(outcome);
    else call?.resolve(outcome);
  }

  createBackgroundIoScope(): Store {
    // Returns the bare store, so a refusal on the background view has to come from the guard.
    return this;
  }
}

const SWITCHING = "Storage is switching. Please retry when the vault is ready.";

describe("createStorageSwitchGuard", () => {
  it("lets calls in flight end, refuses new ones until resumed, and covers the background view", async () => {
    const store = new Store();
    const guard = createStorageSwitchGuard(store);
    const background = guard.value.createBackgroundIoScope();
    const running = background.read();
    const log: string[] = [];
    const paused = guard.pause().then(() => log.push("paused"));
    expect(guard.value.kind).toBe("desktop");
    // The refusal is thrown at once, not given as a rejected promise.
    expect(() => guard.value.read()).toThrow(SWITCHING);
    expect(() => background.read()).toThrow(SWITCHING);
    running.then(() => log.push("read"));
    store.settle("text");
    await paused;
    expect(log).toEqual(["read", "paused"]);
    guard.resume();
    const next = guard.value.read();
    store.settle("more");
    expect(await next).toBe("more");
  });

  it("fails the pause with the first call that failed", async () => {
    const store = new Store();
    const guard = createStorageSwitchGuard(store, new Set(["settle"]));
    const calls = [guard.value.read(), guard.value.read()];
    // Handles both rejections before they happen, so neither counts as unhandled.
    const outcomes = Promise.allSettled(calls);
    const paused = guard.pause();
    guard.value.settle(new Error("disk full"));
    guard.value.settle(new Error("later"));
    await expect(paused).rejects.toThrow("disk full");
    await outcomes;
  });

  it("guards a frozen service", () => {
    // A proxy must return a frozen property's own value, so one placed directly over this object
    // couldn't hand out a wrapped size.
    const guard = createStorageSwitchGuard(Object.freeze({ size: () => 3 }));
    expect(guard.value.size()).toBe(3);
    expect("size" in guard.value).toBe(true);
  });
});

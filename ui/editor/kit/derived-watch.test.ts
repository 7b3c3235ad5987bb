/*
 * Hands single changes and a jumping clock to watchDerivedValues and counts the calls of its
 * listener. watch() catches the function that the vault is given, so a test can send changes by
 * hand. The dependencies stay fixed and ready, so only the change or the clock decides the
 * outcome.
 */
import { expect, it, vi } from "vitest";
import { watchDerivedValues } from "./derived-watch";
import { vaultWith } from "./test-editor";

const dependencies = { active: true, ready: true, ids: new Set(["used"]), rollupProperties: new Set(["book"]) };
// Runs before the imports, so the constant may be read only in the inner function, which is called
// later.
vi.mock("../../note/properties/derived-values", () => ({ derivedDependencies: () => dependencies }));

function watch() {
  let tell = (_: object) => {};
  const vault = vaultWith({
    onVaultChange(listener) {
      tell = listener as typeof tell;
      return () => {};
    },
  });
  const listener = vi.fn();
  const stop = watchDerivedValues(vault, "note", () => "book", listener);
  return { tell: (change: object) => tell({ changes: [change], files: [] }), listener, stop };
}

const relation = (property: string, newTarget: string) => ({ property, oldTarget: null, newTarget });

it.each([
  ["a note that a value comes from", { id: "used" }, 1],
  ["another note", { id: "other" }, 0],
  ["the note's own properties", { id: "note", changedKeys: ["pages"] }, 1],
  ["the note's own text", { id: "note", changedKeys: [], bodyChanged: true }, 0],
  ["a note that now belongs to this one", { id: "new", relationChanges: [relation("book", "note")] }, 1],
  ["a note that belongs to another one", { id: "new", relationChanges: [relation("book", "other")] }, 0],
])("hears of calculated values that may have changed: %s", (_, change, times) => {
  const { tell, listener, stop } = watch();
  tell(change);
  expect(listener).toHaveBeenCalledTimes(times);
  stop();
});

it("hears the next morning that fewer days are left", () => {
  vi.useFakeTimers({ now: new Date(2026, 11, 31, 22) });
  const { listener, stop } = watch();
  vi.advanceTimersByTime(60_000);
  expect(listener).not.toHaveBeenCalled();
  // Moves the clock without running timers. Only three minutes of timer time pass in all, so one
  // timeout set for midnight, two hours ahead, would not have fired.
  vi.setSystemTime(new Date(2027, 0, 1, 8));
  vi.advanceTimersByTime(120_000);
  expect(listener).toHaveBeenCalledOnce();
  stop();
  vi.useRealTimers();
});

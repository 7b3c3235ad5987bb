/*
 * Checks that mergeBeside still merges two separate edits when creating a Worker throws.
 */
import { expect, it, vi } from "vitest";
import { mergeBeside } from "./merge-beside";

it("merges a long note in the window when no worker can be had", async () => {
  const start = vi.fn(function start() {
    throw new Error("There is no memory for another thread.");
  });
  vi.stubGlobal("Worker", start);
  // The repeated part alone has 5000 times 6, so 30,000 characters, enough for a worker to be
  // tried.
  const text = (first: string, last: string) => `${first}\n${"x y z\n".repeat(5000)}${last}\n`;
  const encode = (...lines: [string, string]) => new TextEncoder().encode(text(...lines));
  const merged = await mergeBeside(
    { path: "a.md", base: encode("a", "b"), ours: encode("A", "b"), theirs: encode("a", "B") },
    { check: () => null, merge: () => expect.fail("This is no handwriting.") },
  );
  vi.unstubAllGlobals();
  // Without this, the test would also pass if no worker had been tried.
  expect(start).toHaveBeenCalledOnce();
  expect(merged).toEqual({ kind: "clean", bytes: encode("A", "B") });
});

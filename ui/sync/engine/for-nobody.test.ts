/*
 * Runs ForNobody against an in-memory store whose writes, like the look at the folder, can be made
 * to fail a set number of times. One test restarts on the same store, the other calls `end` until
 * nothing is held.
 */
import { expect, it } from "vitest";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { ForNobody } from "./for-nobody";

const SCOPE = "folder";

/** Its storage fails as often as `failures` says, and so does a look at the folder. */
function createForNobody(state: MemorySyncStateStore, isForNobody: boolean) {
  // Handed out as well, since ForNobody reads the flag anew each time and a test can flip it
  // midway.
  const remote = { isForNobody };
  const failures = { storage: 0, look: 0 };
  const failIf = (kind: keyof typeof failures) => {
    if (failures[kind] === 0) return;
    failures[kind] -= 1;
    throw new Error(kind);
  };
  const store = {
    get: state.get.bind(state),
    entries: state.entries.bind(state),
    write: async (...change: Parameters<typeof state.write>) => {
      // Thrown before the real write, so the store keeps what it had.
      failIf("storage");
      await state.write(...change);
    },
  };
  const forNobody = new ForNobody({ state: store, scope: SCOPE, remote, lookAtAll: async () => failIf("look") });
  return { forNobody, remote, failures };
}

it("lets the next start know what a reader did, although the storage failed as they could only read", async () => {
  const state = new MemorySyncStateStore();
  const { forNobody, failures } = createForNobody(state, true);
  failures.storage = 1;
  await expect(forNobody.begin()).rejects.toThrow("storage");
  expect(forNobody.isToBeStored).toBe(true);
  await forNobody.store();
  expect(forNobody.isToBeStored).toBe(false);

  // This one may send, so only the stored "all" can make `covers` true.
  const { forNobody: next } = createForNobody(state, false);
  await next.load();
  expect(next.covers("a.md", undefined)).toBe(true);
});

it("keeps what a reader did to them until the whole folder was looked at", async () => {
  const { forNobody, remote, failures } = createForNobody(new MemorySyncStateStore(), true);
  await forNobody.begin();
  remote.isForNobody = false;
  failures.look = 1;
  await expect(forNobody.end([])).rejects.toThrow("look");
  // The failed look didn't count: this call looks again and returns, and only the next one lets
  // go.
  await forNobody.end([]);
  expect(forNobody.holds).toBe(true);
  await forNobody.end([]);
  expect(forNobody.holds).toBe(false);
  expect(forNobody.isToBeStored).toBe(false);
});

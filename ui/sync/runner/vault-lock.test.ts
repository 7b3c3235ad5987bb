/*
 * Runs several lock managers against one in-memory folder under fake timers, to see who ends up as
 * owner when windows start together, let go, claim, vanish, meet an unreadable record or lose the
 * storage. The tests get their managers from openFolder, move the clock by hand, then compare the
 * managers' states with the record in the file. The clock starts at 1,000,000, so an expected time
 * is that number plus whatever was advanced.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import type { VaultWatchEvent } from "../../../shared/fs/types";
import { createVaultLockManager, type OwnerLiveness, type VaultLockManager, type VaultLockOptions } from "./vault-lock";
import { VAULT_LOCK_PATH } from "./vault-lock-record";

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => vi.useRealTimers());

/** A folder that several windows have open. They see each other's writes at once unless they are deaf. */
function openFolder() {
  const fs = new MemoryVaultFs();
  const listeners = new Set<(event: VaultWatchEvent) => void>();
  fs.watch((path) => {
    // Goes through a copy, since a listener may be added or removed while the others are called.
    for (const listener of [...listeners]) listener({ type: "modified", path });
  });
  const watcher = {
    subscribe(_: string, listener: (event: VaultWatchEvent) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  // The options come last, so a test can replace the watcher or any other default.
  const open = (name: string, options: Partial<VaultLockOptions> = {}): VaultLockManager =>
    createVaultLockManager({ fs, watcher, vaultRoot: "", runnerId: name, runnerLabel: `${name}’s window`, ...options });
  const record = () => JSON.parse(fs.texts()[VAULT_LOCK_PATH]!) as Record<string, unknown>;
  return { fs, open, record, deaf: { subscribe: () => () => {} } };
}

it("belongs to one window, whoever comes first, and passes on as soon as that one lets go", async () => {
  const { open, record } = openFolder();
  const [a, b] = [open("a"), open("b")];
  const states = await Promise.all([a.start(), b.start()]);
  // Sorted, because either window may win the race.
  expect(states.map(({ kind }) => kind).sort()).toEqual(["observer", "owner"]);
  const [owner, other] = states[0]!.kind === "owner" ? [a, b] : [b, a];
  expect(other.state()).toMatchObject({ ownerLabel: `${record()["ownerId"]}’s window` });
  // Ten minutes are five times the 120 seconds an owner may be silent, so this one must have kept
  // renewing.
  await vi.advanceTimersByTimeAsync(600_000);
  expect([owner.state().kind, other.state().kind]).toEqual(["owner", "observer"]);
  await owner.stop();
  // No time passes here, only pending promises run. The release has to arrive through the watcher,
  // not through the 5-second poll.
  await vi.advanceTimersByTimeAsync(0);
  expect([owner.state().kind, other.state().kind]).toEqual(["idle", "owner"]);
  await other.stop();
  expect(record()["renewedAt"]).toBe(0);
});

it("is taken over at somebody's wish, and never by two at once", async () => {
  const { open } = openFolder();
  const [a, b] = [open("a"), open("b")];
  await a.start();
  await b.start();
  expect(await b.claim()).toMatchObject({ kind: "owner", ownerId: "b" });
  await vi.advanceTimersByTimeAsync(0);
  expect(a.state()).toMatchObject({ kind: "observer", ownerLabel: "b’s window" });
  await b.stop();
  expect(await b.claim()).toEqual({ kind: "error", error: "Lock manager stopped" });
});

// The number is the age of the last renewal at which the newcomer takes over. 40,000 comes from
// the default times: the larger of 20,000 + 3 × 5000 and 4 × 10,000, which is below the cap of
// 120,000.
it.each<[string, Partial<VaultLockOptions>, number]>([
  ["its time is over", {}, 120_000],
  ["sooner for a window that is looked at", { isForeground: () => true }, 40_000],
  ["it is this very window, reloaded", { runnerSessionId: "tab" }, 0],
  ["its window is known to be gone", { ownerLiveness: liveness("dead") }, 0],
])("is taken from an owner who doesn't answer any more: %s", async (_, options, after) => {
  const { fs, open, record } = openFolder();
  const gone = open("gone", { runnerSessionId: "tab", ownerLiveness: liveness("unknown") });
  await gone.start();
  // stop() marks the record as let go, so the earlier text is put back afterwards. The folder then
  // looks as if the window had vanished without a word.
  const left = fs.texts()[VAULT_LOCK_PATH]!;
  await gone.stop();
  fs.put(VAULT_LOCK_PATH, left);
  const next = open("next", options);
  await next.start();
  if (after > 0) {
    // Looks 10 seconds before the limit and again 5 seconds after it, so that a poll falls in
    // between.
    await vi.advanceTimersByTimeAsync(after - 10_000);
    expect(next.state().kind).toBe("observer");
    await vi.advanceTimersByTimeAsync(15_000);
  }
  expect(next.state().kind).toBe("owner");
  expect(record()).toMatchObject({ ownerId: "next", heldSince: (next.state() as { acquiredAt: number }).acquiredAt });
});

function liveness(answer: "dead" | "unknown"): OwnerLiveness {
  return { scopeId: "profile", announce: () => () => {}, probe: async () => answer };
}

it("is left alone while its file can't be made out, for as long as an owner may be silent", async () => {
  const { fs, open } = openFolder();
  fs.put(VAULT_LOCK_PATH, '{"ownerId":');
  const lock = open("a");
  expect(await lock.start()).toMatchObject({ kind: "observer", ownerLabel: "another window" });
  // A broken record tells no time, so the 120 seconds count from the first look at it.
  await vi.advanceTimersByTimeAsync(110_000);
  expect(fs.texts()[VAULT_LOCK_PATH]).toBe('{"ownerId":');
  await vi.advanceTimersByTimeAsync(15_000);
  expect(lock.state().kind).toBe("owner");
});

it("stays with its owner through a passing fault of the disk, and comes back after a long one", async () => {
  const { fs, open, deaf } = openFolder();
  const lock = open("a", { watcher: deaf });
  await lock.start();
  const write = vi.spyOn(fs, "write").mockRejectedValueOnce(new Error("EIO"));
  await vi.advanceTimersByTimeAsync(20_000);
  expect(lock.state().kind).toBe("owner");
  await vi.advanceTimersByTimeAsync(2000);
  expect(lock.state()).toMatchObject({ kind: "owner", renewedAt: 1_022_000 });
  write.mockRejectedValue(Object.assign(new Error("no room"), { code: "ENOSPC" }));
  // Renewal fails 20, 22, 26 and 32 seconds after the last good one, which uses up the three
  // retries. Recovery then waits 2, 4, 8, 16, 32 and 60 seconds, so its next attempt after the
  // disk works again comes at second 154, within the 180 advanced in all.
  await vi.advanceTimersByTimeAsync(120_000);
  expect(lock.state()).toMatchObject({ kind: "error", error: expect.stringContaining("is full") });
  write.mockRestore();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(lock.state().kind).toBe("owner");
});

it.each([
  ["comes back to its owner", 0, "owner"],
  ["stays with whoever took it over meanwhile", 1, "observer"],
])("rests while the storage is away, and %s", async (_, others, kind) => {
  const { open, fs } = openFolder();
  const lock = open("a");
  await lock.start();
  lock.suspendForStorageOutage();
  expect(lock.state().kind).toBe("error");
  const { steps } = fs;
  await vi.advanceTimersByTimeAsync(600_000);
  expect(fs.steps).toBe(steps);
  // The record is ten minutes old by now, so the other window gets the lock as soon as it starts.
  for (let other = 0; other < others; other++) await open("b").start();
  expect((await lock.resumeAfterStorageOutage()).kind).toBe(kind);
});

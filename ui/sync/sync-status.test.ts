// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { ShareHealth, SyncStatus } from "../records/sync/sync-status";
import { summarizeSyncStatus } from "../sync-screens/sync-diagnostics";
import { createRuntimeLiveness, selectRuntimeTabSessionId } from "./runtime-identity";
import { recentSyncFailures, recordSyncFailure } from "./sync-measurements";
import { publishSyncState, syncStatusProgress, syncStatusWord } from "./sync-status";
import { showVaultGone } from "./vault-gone-notice";

/**
 * Only total and completed enter the sums of syncStatusProgress; the other counts are there for
 * the type.
 */
const part = (total: number, completed: number) => ({
  total,
  completed,
  remaining: 0,
  queued: 0,
  inFlight: 0,
  retrying: 0,
});
/**
 * Without a third number the status has no remote part at all, while 0 gives one with an empty
 * total; syncStatusProgress has to skip both.
 */
const syncing = (local: number, completed: number, remote?: number): SyncStatus => ({
  kind: "syncing",
  pendingLocal: 1,
  pendingRemote: 0,
  progress: {
    phase: "upload",
    local: part(local, completed),
    ...(remote !== undefined && { remote: { ...part(remote, 0), applied: 0, skipped: 0, conflicts: 0 } }),
  },
});

// Seven of five is capped to 5 of 5, and two directions are added up: 2 + 0 of 5 + 5. Where the
// total is 0 the answer is null, even with 3 steps completed.
it.each([
  ["never more than all", syncing(5, 7, 0), { completed: 5, total: 5 }],
  ["both directions", syncing(5, 2, 5), { completed: 2, total: 10 }],
  ["nothing to do", syncing(0, 0), null],
  [
    "an empty start",
    { kind: "initializing", startup: { phase: "connecting", startedAt: 1, completed: 3, total: 0 } },
    null,
  ],
] as const)("tells how far sync has come: %s", (_, status, progress) => {
  expect(syncStatusProgress(status)).toEqual(progress);
});

// A missing key is caught before the AT_REST table is asked; "revoked" isn't in that table and
// falls back to "off", just as no reason does.
it.each([
  ["signed-out", "disconnected"],
  ["stale-generation", "disconnected"],
  ["rotation-pending", "reconnecting"],
  ["revoked", "off"],
  ["missing-key", "needs-passphrase"],
  [undefined, "off"],
])("tells a folder that waits for somebody from one that isn't to sync: %s", (reason, word) => {
  expect(syncStatusWord({ kind: "idle", ...(reason !== undefined && { reason }) })).toBe(word);
});

it("tells the owner of a shared folder that it waits for them, and never that all is safe while it is out of reach", () => {
  // The share "plans" stays online throughout, so one share of two is enough to change the word,
  // although the connection itself is online.
  const word = (health: ShareHealth) =>
    syncStatusWord({ kind: "online", shares: { plans: "online", recipes: health } });
  for (const health of ["needs-password", "paused", "no-room", "folder-gone"] as const) {
    expect(word(health)).toBe("attention");
  }
  for (const health of ["replacing-key", "offline"] as const) expect(word(health)).toBe("syncing");
  for (const health of ["online", "syncing"] as const) expect(word(health)).toBe("synced");
});

it("tells the window a word and the whole status, and keeps that for latecomers", () => {
  const heard: unknown[] = [];
  // Both listeners fill one array, so the order counts, too: the summary comes first, then the
  // status. With once they are gone before another test publishes.
  for (const name of ["quimbel:sync-state", "quimbel:sync-state-detail"]) {
    window.addEventListener(name, (event) => heard.push((event as CustomEvent).detail), { once: true });
  }
  const status: SyncStatus = { kind: "online", safetyCopyWarning: { count: 2 } };
  publishSyncState(status);
  expect(heard).toEqual([{ status: "attention", conflictCount: 0, conflicts: [] }, status]);
  expect((globalThis as { __quimbelLastSyncStateDetail?: unknown }).__quimbelLastSyncStateDetail).toBe(status);
});

it("says that the vault was deleted for as long as the folder belongs to it", async () => {
  const told = () => document.body.textContent?.includes("was deleted from your account");
  const gone: SyncStatus = { kind: "error", error: "", errorCode: "not_found" };
  // Being refused is an error, too, but it doesn't mean that the vault is gone.
  showVaultGone({ kind: "error", error: "", errorCode: "forbidden" });
  expect(told()).toBe(false);
  showVaultGone(gone);
  // A further status of a vault that is gone must not add a second notice.
  showVaultGone({ ...gone, conflictCount: 1 });
  expect(document.body.textContent?.match(/was deleted/g)).toHaveLength(1);
  showVaultGone({ kind: "idle" });
  await expect.poll(told).toBe(false);
});

it("leaves names and paths out of what support sees", () => {
  // The same word goes into each field here that could carry a name, a path or an error's text, so
  // one search of the JSON finds a leak at any depth.
  const secret = "diary.md";
  const summary = summarizeSyncStatus({
    kind: "observer",
    ownerId: secret,
    ownerLabel: secret,
    conflictCount: 1,
    conflicts: [{ path: secret }],
    repair: { needed: true, running: false, paths: [secret], lastError: secret },
    recovery: { required: true, paths: [secret] },
    nonPortablePaths: [secret],
  });
  expect(JSON.stringify(summary)).not.toContain(secret);
  expect(summarizeSyncStatus({ kind: "error", error: secret, errorCode: "startup-failed" })).toMatchObject({
    errorCode: "startup-failed",
  });
  recordSyncFailure("engine", new TypeError(secret));
  // An array has to match in length as well, and the module keeps its failures: one recorded
  // earlier in this file would fail the test.
  expect(recentSyncFailures()).toMatchObject([{ operation: "engine", error: "TypeError" }]);
  expect(summary).toMatchObject({
    readOnly: true,
    conflictCount: 1,
    ...{ word: "locked", heldFileCount: 1 },
    repair: { hasError: true },
    recoveryRequired: true,
  });
});

// A duplicated window may bring the old id along, so having one isn't enough: the page must have
// been reloaded, too.
it("keeps a window's id over a reload, but gives a duplicated one its own", () => {
  expect(selectRuntimeTabSessionId("old", "reload", "new")).toBe("old");
  expect(selectRuntimeTabSessionId("old", "navigate", "new")).toBe("new");
  expect(selectRuntimeTabSessionId(null, "reload", "new")).toBe("new");
});

it("takes a runner for dead only when others are seen without it", async () => {
  const held = new Set<string>();
  const locks = {
    // The name is held until the promise of work settles, as with the browser's own locks.
    request: async (name: string, _: object, work: () => Promise<void>) => {
      held.add(name);
      await work();
      held.delete(name);
    },
    // A lock of somebody else is always listed; it must not count as a sign that runners can be
    // seen.
    query: async () => ({ held: [...held, "other program"].map((name) => ({ name })) }),
  };
  Object.defineProperty(navigator, "locks", { value: locks, configurable: true });
  const liveness = createRuntimeLiveness("vault")!;
  expect(await liveness.probe("a")).toBe("unknown");
  const release = liveness.announce("a");
  expect(await liveness.probe("a")).toBe("unknown");
  // With "a" in sight, the absence of "b" means something; before, it could not be told from
  // seeing nobody.
  expect(await liveness.probe("b")).toBe("dead");
  release();
  // Calling release doesn't free the name at once: the fake gives it up some microtasks later.
  await Promise.resolve();
  await Promise.resolve();
  expect(await liveness.probe("b")).toBe("unknown");
});

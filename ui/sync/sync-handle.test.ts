// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../shared/fs/memory-vault-fs";
import { SYNC_BINDING_PATH } from "../records/sync/binding-path";
import type { SyncStatus } from "../records/sync/sync-status";
import { WindowSync } from "./sync-handle";
import { SyncReadinessSource } from "./sync-readiness";
import type { SyncEntry } from "./sync-screens-port";

// Fake timers stand in for the 30 seconds between two attempts. The controller never opens, so
// what is told comes from WindowSync itself.
it("says that a synced folder doesn't sync, and starts it once the device's storage can be opened", async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const openFolderController = vi.fn().mockRejectedValue(new Error("The disk is full."));
  const entry = { publishFolderWorkspace: async () => {}, openFolderController };
  const sync = new WindowSync(async () => entry as unknown as SyncEntry);
  const told: SyncStatus[] = [];
  sync.onStatusChange((status) => void told.push(status));
  const readiness = new SyncReadinessSource(sync, () => {});
  sync.openFolder(new MemoryVaultFs({ [SYNC_BINDING_PATH]: "{}" }));
  await readiness.folderOpened();
  // The list must match in length too: one failed attempt tells exactly one status.
  expect(told).toMatchObject([{ kind: "error", error: expect.stringContaining("The disk is full.") }]);
  // Nothing may work with old data meanwhile.
  expect(readiness.get()).toMatchObject({ syncConfigured: true, initialCatchUpComplete: false });
  // Attempts fall at 0, 30 and 60 seconds, which makes three. Each failure drops the rejected
  // promise, or the next start would get it again.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(openFolderController).toHaveBeenCalledTimes(3);
  // There is no controller to stop, but the timer for the next attempt must be cleared.
  await sync.stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(openFolderController).toHaveBeenCalledTimes(3);
  vi.useRealTimers();
});

it("tells what a folder syncs with once sync has begun, and at once of one that doesn't sync", async () => {
  const folder = { vaultId: "v", localStateId: "here" };
  // Until this is true the controller has no folder to name, as in a start that has only just
  // begun.
  let begun = false;
  const listeners: ((status: SyncStatus) => void)[] = [];
  const controller = {
    syncedFolder: () => (begun ? folder : null),
    onStatusChange: (listener: (status: SyncStatus) => void) => void listeners.push(listener),
    onWorkspaceStatusChange: () => {},
    // The server is far away.
    start: () => new Promise(() => {}),
  };
  const calendars = { manager: { start: async () => {} } };
  const entry = {
    publishFolderWorkspace: async () => {},
    openFolderController: async () => controller,
    openWindowCalendars: () => calendars,
  };
  const sync = new WindowSync(async () => entry as unknown as SyncEntry);
  sync.openFolder(new MemoryVaultFs({}));
  // No binding means that nothing is to start, so null comes without the wait of up to ten
  // seconds.
  expect(await sync.whenSynced()).toBeNull();

  sync.openFolder(new MemoryVaultFs({ [SYNC_BINDING_PATH]: "{}" }));
  const known = sync.whenSynced();
  // This promise never settles, so it can't be awaited. The answer therefore has to come from a
  // status report, not from the end of the start.
  void sync.start();
  // The controller is opened asynchronously, and before its listener is there no status can be
  // passed on.
  await vi.waitFor(() => expect(listeners).toHaveLength(1));
  // Must come before the report, which is what makes the waiting call look at the folder again.
  begun = true;
  listeners[0]!({ kind: "initializing" });
  expect(await known).toBe(folder);
});

// Only a binding whose text says "personal" spares the wait. The damaged "{" doesn't, so it is
// treated like somebody else's folder.
it.each([
  [
    "waits for what is known of a folder that somebody else shares",
    '{"version": 1, "kind": "shared-workspace"}',
    false,
  ],
  ["waits for what is known of a folder whose owner can't be told", "{", false],
  ["waits for nothing in a synced folder of one's own", '{"version": 1, "kind": "personal"}', true],
])("%s before anybody works in it", async (_, binding, opensAtOnce) => {
  let publish = () => {};
  // The promise stays open until the test calls publish, which holds back publishFolderWorkspace
  // for that long.
  const published = new Promise<void>((resolve) => {
    publish = resolve;
  });
  const sync = new WindowSync(async () => ({ publishFolderWorkspace: () => published }) as unknown as SyncEntry);
  sync.openFolder(new MemoryVaultFs({ [SYNC_BINDING_PATH]: binding }));
  let isKnown = false;
  const known = sync.whenOwnerKnown().then(() => {
    isKnown = true;
  });
  // A promise that is still pending can't be awaited, so a short real delay lets everything that
  // can settle do so first.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(isKnown).toBe(opensAtOnce);
  publish();
  await known;
});

/*
 * Plays a series of inventories to PluginNotices and compares the toasts shown with those taken
 * away. Several notices share one device store, as after a restart, so what one has announced is
 * known to the next, while failures are remembered by each instance alone. Fake timers let the
 * delay before an update is told pass at once.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { PluginCandidate, PluginInventory } from "../contracts/inventory";
import { PluginNotices } from "./notices";
import { deviceStorage } from "./test-packages";
import { PLATFORM_TIMERS } from "./timers";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const snapshot = { digest: "old", handle: "old", version: "1", runtime: "native", permissions: [] };

/**
 * The active snapshot is always there, which makes a plug-in that awaits approval count as an
 * update.
 */
function inventory(status: PluginCandidate["status"], digest: string): PluginInventory {
  const candidate = {
    ...{ directoryName: "a", id: "a", name: "A", status, digest, activeSnapshot: snapshot },
    ...(status === "failed" && { failedAt: "work" as const }),
  };
  const candidates = [{ ...candidate, executable: false, enabled: true, diagnostics: [] }];
  return { workspace: "personal", vaultIdentity: "v", candidates, diagnostics: [] };
}

it("tells once of an update that waits, and of a plug-in when it fails", () => {
  const store = deviceStorage();
  const told: string[] = [];
  const gone: string[] = [];
  let isSeen = true;
  const open = () =>
    new PluginNotices({
      store,
      showToast: ({ message }) => {
        told.push(message);
        // Taking a toast away records its message, so both lists can be compared.
        return () => gone.push(message);
      },
      isSeen: () => isSeen,
      ...{ openDetails: () => undefined, timers: PLATFORM_TIMERS },
    });
  const hear = (notices: PluginNotices, status: PluginCandidate["status"], digest: string) => {
    notices.hear(inventory(status, digest));
    vi.runAllTimers();
  };
  // The person is looking already, so nothing is told and the digest isn't stored. It can still be
  // told below.
  hear(open(), "approval-required", "new");
  isSeen = false;
  const first = open();
  // The first tells and stores the digest; the second finds it there and keeps quiet.
  for (const notices of [first, open()]) hear(notices, "approval-required", "new");
  expect([told, gone]).toEqual([["“A” has changed and needs your OK to update."], []]);
  isSeen = true;
  hear(first, "approval-required", "new");
  expect(gone).toEqual(told);
  isSeen = false;
  hear(first, "admitted", "new");
  // Approved by whoever made it, before anybody is told.
  first.hear(inventory("approval-required", "newer"));
  // Comes before the timers run, so the waiting toast is cancelled.
  hear(first, "admitted", "newer");
  expect(told).toHaveLength(1);

  const notices = open();
  // The first failure is silent, as nothing was known before it. Only the change from admitted to
  // failed tells; the last repeats it.
  for (const status of ["failed", "admitted", "failed", "failed"] as const) notices.hear(inventory(status, "new"));
  expect(told.slice(1)).toEqual(["“A” was stopped by an error."]);
  expect(gone).not.toContain(told[1]);
  // Somebody tried it again, and it runs.
  notices.hear(inventory("admitted", "new"));
  expect(gone).toContain(told[1]);
});

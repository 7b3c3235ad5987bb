// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { WorkspaceSyncStatus } from "../records/sync/sync-handle";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import { openOwnedFolders, shareFolder } from "./sharing-entry";

/**
 * Somebody is signed in, so the null expected below can't come from a missing session.
 */
const session = { getSession: async () => ({}) };
// Vitest moves this above the imports. `session` is read only when `getDeviceAccount` is called,
// and has its value by then.
vi.mock("./sync-entry", () => ({ deviceRecords: {}, getDeviceAccount: () => ({ session }) }));

it("doesn't tell a member of a shared folder that only they have it", async () => {
  const sync = getGlobalSyncHandle();
  vi.spyOn(sync, "workspaceStatus").mockReturnValue({ kind: "shared-workspace" } as WorkspaceSyncStatus);
  // With a vault id given as well, only the kind of workspace is left to refuse.
  vi.spyOn(sync, "syncedFolder").mockReturnValue({ vaultId: "share", localStateId: "here" });
  await expect(shareFolder("Projects")).rejects.toThrow("Only the owner of this folder can share it with others.");
  expect(await openOwnedFolders()).toBeNull();
});

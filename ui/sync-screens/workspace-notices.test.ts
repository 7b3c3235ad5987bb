// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { WorkspaceSyncStatus } from "../records/sync/sync-handle";
import { showWorkspaceNotice } from "./workspace-notices";

it("says that somebody has lost access to a shared folder only until they are let in again", async () => {
  // The ports can be empty, as only the block for another account's vault uses them.
  const show = (state: "running" | "revoked") =>
    showWorkspaceNotice({ kind: "shared-workspace", state } as WorkspaceSyncStatus, {} as never);
  show("revoked");
  expect(document.body.textContent).toContain("You no longer have access to this shared folder.");
  // "running" has no message of its own, but it is a new status, so the earlier toast is taken
  // back. Its removal may take a moment.
  show("running");
  await vi.waitFor(() => expect(document.body.textContent).not.toContain("no longer have access"));
});

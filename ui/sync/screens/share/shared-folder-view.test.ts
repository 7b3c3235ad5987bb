// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { SyncViewContext } from "../view-context";
import { type SharedFolderStatus, sharedFolderView } from "./shared-folder-view";

function show(status: Partial<SharedFolderStatus>) {
  const controller = { syncMeta: () => ({ vaultName: "Projects" }), status: () => ({ kind: "online" }) };
  const context = {
    ...{ controller, record: () => null, follow() {} },
    live: (read: () => string) => Object.assign(document.createElement("span"), { textContent: read() }),
  };
  const [section] = sharedFolderView(context as unknown as SyncViewContext, status as SharedFolderStatus);
  return { text: section!.textContent, buttons: section!.querySelectorAll("button").length };
}

it("says of a shared folder that doesn't sync why, and never that all is well", () => {
  expect(show({ state: "running", role: "viewer" })).toEqual({
    text: expect.stringContaining("Everything is in sync. You can read this folder, but not change it."),
    buttons: 1,
  });
  for (const state of ["starting", "wrong-share-space", "wrong-origin-vault", "revoked"] as const) {
    const { text, buttons } = show({ state, role: "editor" });
    expect(text).not.toContain("in sync");
    expect(buttons).toBe(2);
  }
});

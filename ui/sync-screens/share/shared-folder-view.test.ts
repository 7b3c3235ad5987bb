// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { SyncViewContext } from "../view-context";
import { type SharedFolderStatus, sharedFolderView } from "./shared-folder-view";

function show(status: Partial<SharedFolderStatus>) {
  const deps = { secrets: { get: async () => null } };
  const controller = { deps, syncMeta: () => ({ vaultName: "Projects" }), status: () => ({ kind: "online" }) };
  const context = {
    ...{ controller, record: () => null, follow() {} },
    live: (read: () => string) => Object.assign(document.createElement("span"), { textContent: read() }),
  };
  const [section] = sharedFolderView(context as unknown as SyncViewContext, status as SharedFolderStatus);
  return { text: section!.textContent, buttons: section!.querySelectorAll("button").length };
}

it("says of a shared folder that doesn't sync why, and never that all is well", () => {
  const all = expect.stringMatching(/You can read this folder.*Everything is in sync/);
  expect(show({ state: "running", role: "viewer" })).toEqual({ text: all, buttons: 2 });
  for (const [state, heading, buttons] of [
    ["starting", "Checking your access", 1],
    ["wrong-share-space", "This is another shared folder now", 2],
    ["wrong-origin-vault", "This folder comes from another vault now", 2],
    ["unknown-folder", "Not joined on this device", 1],
    ["revoked", "You no longer have access", 3],
  ] as const) {
    const shown = show({ state, role: "editor" });
    expect(shown).toEqual({ text: expect.stringContaining(heading), buttons });
    expect(shown.text).not.toMatch(/in sync|connected/);
  }
});

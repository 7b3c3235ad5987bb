// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { SyncViewContext } from "../view-context";
import { type SharedFolderStatus, sharedFolderView } from "./shared-folder-view";

/**
 * Draws the view against a stub controller. `status` is what the view is drawn from, `afterStart`
 * what the controller answers when asked again; they are the same unless a test passes both.
 */
function build(status: Partial<SharedFolderStatus>, afterStart = status) {
  const controller = {
    deps: { secrets: { get: async () => null } },
    syncMeta: () => ({ vaultName: "Projects" }),
    status: () => ({ kind: "online" }),
    start: vi.fn(async () => {}),
    workspaceStatus: () => ({ kind: "shared-workspace", ...afterStart }),
  };
  const context = {
    ...{ controller, record: () => null, follow() {} },
    // Reads once, so the texts checked are those from the moment of building.
    live: (read: () => string) => Object.assign(document.createElement("span"), { textContent: read() }),
  };
  // The account section comes second and is left out, so its buttons aren't counted.
  const [section] = sharedFolderView(context as unknown as SyncViewContext, status as SharedFolderStatus);
  return { section: section!, controller };
}

function show(status: Partial<SharedFolderStatus>) {
  const { section } = build(status);
  return { text: section.textContent, buttons: section.querySelectorAll("button").length };
}

it("says of a shared folder that doesn't sync why, and never that all is well", () => {
  // A running folder shows both texts in this order: first what the role may do, then the sync
  // line.
  const all = expect.stringMatching(/Viewer workspace — read-only.*Everything is in sync/);
  expect(show({ state: "running", role: "viewer" })).toEqual({ text: all, buttons: 2 });
  // “Export a copy…” is there in each of these states. A state that can be retried adds
  // “Reconnect”, and "revoked" also adds the button for removal: 1 + 1 + 1 = 3.
  for (const [state, heading, buttons] of [
    ["starting", "Checking your access", 1],
    ["wrong-share-space", "This is another shared folder now", 2],
    ["wrong-origin-vault", "This folder comes from another vault now", 2],
    ["unknown-folder", "Not joined on this device", 1],
    ["revoked", "Access removed — local copy retained", 3],
  ] as const) {
    const shown = show({ state, role: "editor" });
    expect(shown).toEqual({ text: expect.stringContaining(heading), buttons });
    expect(shown.text).not.toMatch(/in sync|connected/);
  }
});

it("answers a press on “Reconnect” also where access is still gone", async () => {
  // Drawn as "revoked" both times: the same state afterwards gets a message, while "running"
  // differs from it and gets none.
  for (const [state, isAnswered] of [
    ["revoked", true],
    ["running", false],
  ] as const) {
    const { section, controller } = build({ state: "revoked", role: "editor" }, { state });
    const reconnect = [...section.querySelectorAll("button")].find(({ textContent }) => textContent === "Reconnect")!;
    reconnect.click();
    await vi.waitUntil(() => reconnect.ariaBusy === null);
    expect(controller.start).toHaveBeenCalledOnce();
    expect(section.textContent.includes("You still have no access")).toBe(isAnswered);
  }
});

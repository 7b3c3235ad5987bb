/*
 * Checks how the tabs of a failed window are kept, offered and brought back, with a map in place
 * of the device's storage. Each test saves a layout as the last one, calls keepClosed as a start
 * would, and then looks at the toasts, the commands and the layout handed to restoreWorkspace.
 */
import { expect, it, vi } from "vitest";
import type { ToastOptions } from "../kit/toast";
import type { WorkspaceLayout } from "../records/workspace/layout";
import { defaultLayout, leavesOf, newLeaf, newTabGroup } from "../records/workspace/layout-tree";
import { ClosedTabs } from "./closed-tabs";
import { loadWorkspaceLayout, saveWorkspaceLayout } from "./workspace-renderer/layout-store";

const notes = (...noteIds: string[]): WorkspaceLayout => {
  const leaves = noteIds.map((noteId) => newLeaf("notes", { noteId }, noteId));
  return { root: newTabGroup(leaves), activeLeafId: leaves[0]!.id, floats: [] };
};
/**
 * A leaf without a note gives undefined, which is how the default layout is recognised below.
 */
const shown = (layout: WorkspaceLayout) => leavesOf(layout.root).map(({ params }) => params["noteId"]);

/** One vault, whose window starts as often as one likes. */
function openDevice(last: WorkspaceLayout) {
  const strings = new Map<string, string>();
  const store = {
    getItem: (key: string) => strings.get(key) ?? null,
    setItem: (key: string, value: string) => void strings.set(key, value),
    removeItem: (key: string) => void strings.delete(key),
  };
  const device = { store, vaultKey: () => "home" };
  const toasts: ToastOptions[] = [];
  const restoreWorkspace = vi.fn<(layout: WorkspaceLayout) => void>();
  const state = { workspace: defaultLayout() };
  saveWorkspaceLayout(device, last);
  const tabs = new ClosedTabs({
    ...device,
    state,
    workspace: () => ({ restoreWorkspace }),
    showToast: (options) => void toasts.push(options),
  });
  return { device, state, tabs, toasts, restoreWorkspace };
}

it("keeps the tabs of a window that failed, and joins them with what was opened since", () => {
  const { device, state, tabs, toasts, restoreWorkspace } = openDevice(notes("a", "b"));
  tabs.keepClosed();
  expect(shown(loadWorkspaceLayout(device))).toEqual([undefined]);
  // The next window fails as well, with other tabs.
  saveWorkspaceLayout(device, notes("c", "b"));
  tabs.keepClosed();
  // By now the saved layout is the empty default, so this call returns early and leaves the kept
  // tabs alone.
  tabs.keepClosed();
  tabs.offer();
  state.workspace = notes("d", "c");
  toasts[0]?.action?.onClick();
  // The second failure's c and b come first, then a from the first failure, since b is already
  // there. Of the tabs opened since, d is added and c isn't doubled.
  expect(shown(restoreWorkspace.mock.lastCall![0])).toEqual(["c", "b", "a", "d"]);
  expect(tabs.commands()).toEqual([]);
});

it("asks no more once the offer was declined, but Quick Open still has the tabs", () => {
  const { tabs, toasts, restoreWorkspace } = openDevice(notes("a"));
  tabs.keepClosed();
  tabs.offer();
  // Just the reason "close" is stored as a refusal.
  toasts[0]?.onDismiss?.({ reason: "close" });
  tabs.offer();
  expect(toasts).toHaveLength(1);
  const { target } = tabs.commands()[0]!;
  if (target.kind === "command") target.run();
  expect(shown(restoreWorkspace.mock.lastCall![0])).toEqual(["a"]);
});

// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { CORE_PAGES, type PluginPageEntry } from "../records/workspace/core-pages";
import { defaultLayout, newLeaf, newTabGroup } from "../records/workspace/layout-tree";
import { workspaceState } from "../records/workspace/workspace-state";
import { checkBuildVersion } from "./build-version";
import { mountMaintenanceBadge } from "./maintenance-badge";
import { ShellNavigationModel } from "./navigation-model";
import { createNoteCommands } from "./note-commands";
import { createPageNavigation, rememberShownPage } from "./page-navigation";
import { showSwitchedVaultToast } from "./switched-vault-notice";
import { vaultIsOpening } from "./vault-opening";
import { RecentItems } from "./workspace-renderer/recent-items";
import type { Workspace } from "./workspace-renderer/workspace-contract";

// `workspaceState` is one object shared by all tests here, so pages or a workspace left in it
// would leak into the next test. Emptying the body also drops the row that the note commands look
// for.
afterEach(() => {
  workspaceState.workspace = null;
  workspaceState.pages = [];
  document.body.replaceChildren();
});

/**
 * Builds page navigation over a workspace that records instead of acting. Each method call becomes
 * one entry, its name first: `openInActiveLeaf("notes", params)` is kept as `["openInActiveLeaf",
 * "notes", params]` and returns undefined.
 */
function navigation() {
  const calls: unknown[][] = [];
  const workspace = new Proxy({} as Workspace, {
    // Any property that is read gives a recorder, even `then`. A promise resolved with this object
    // would therefore wait forever, so hand it over through the getter.
    get:
      (_, name) =>
      (...args: unknown[]) =>
        void calls.push([name, ...args]),
  });
  const recordRecentOpen = vi.fn(() => null);
  workspaceState.pages = CORE_PAGES;
  const actions = createPageNavigation({
    state: workspaceState,
    workspace: () => workspace,
    recentItems: { recordRecentOpen },
    findItem: (id) => ({ id, title: "Plan" }),
  });
  return { actions, calls, recordRecentOpen };
}

it("remembers what is opened, and ignores pages that are gone", () => {
  const { actions, calls, recordRecentOpen } = navigation();
  actions.navigateToNote("n1");
  // No page in `CORE_PAGES` answers to this id, so neither the workspace nor the recent items may
  // hear of it. The expectations below count one call each.
  actions.shellNavigate("plugin:view");
  expect(calls).toEqual([["openInActiveLeaf", "notes", { noteId: "n1" }, undefined]]);
  expect(recordRecentOpen).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ meta: { id: "n1", title: "Plan" } }),
  );
});

it("shows the settings while a vault is being opened, and once more in its workspace, where all else waits", async () => {
  const { actions, calls } = navigation();
  let end = () => {};
  // A promise runs its executor at once, so `end` already holds the resolver when `vaultIsOpening`
  // receives the promise.
  vaultIsOpening(new Promise<void>((resolve) => (end = resolve)));
  actions.shellNavigate("settings");
  actions.shellNavigate("meals");
  const shown = () => calls.map(([, pageId]) => pageId);
  // Checked before `end()`: the settings went through in the same turn, while the request for
  // meals is held back.
  expect(shown()).toEqual(["settings"]);
  end();
  // The held requests run after the promise has settled, hence the polling. The settings come a
  // second time, ahead of meals, which keeps the order in which they were asked for.
  await expect.poll(shown).toEqual(["settings", "settings", "meals"]);
});

it("remembers what a link or a search led to, under its title", () => {
  const recentItems = new RecentItems({ store: localStorage, vaultKey: () => "v" });
  const findItem = (id: string) => (id === "unread" ? null : { id, title: `Note ${id}` });
  const show = (noteId: string) => rememberShownPage("notes", { noteId }, { recentItems, findItem });
  // The second "b" adds no entry, "unread" has no item and is skipped, and the last "a" moves to
  // the front. The search that follows has no item either, which leaves a, then b.
  for (const id of ["a", "b", "b", "unread", "a"]) show(id);
  rememberShownPage("search", { searchQuery: "x" }, { recentItems, findItem });
  expect(recentItems.loadRecentItems().map(({ title }) => title)).toEqual(["Note a", "Note b"]);
});

it("goes back to the assistant that is about the same thing", () => {
  const { actions, calls } = navigation();
  const file = newLeaf("ai", { scope: { type: "file", fileId: "a" } }, "AI");
  const general = newLeaf("ai", {}, "AI");
  // Both tabs must be in the shared state, because the search for a fitting assistant reads the
  // layout there and not the recorder.
  workspaceState.workspace = { ...defaultLayout(), root: newTabGroup([file, general]) };
  actions.openAiForScope({ type: "file", fileId: "a" });
  actions.openAiForScope({ type: "none" });
  // No tab is about file "b", so this is the one request that opens a tab. The blank question
  // after it adds no entry to the list.
  actions.openAiForScope({ type: "file", fileId: "b" });
  actions.openAiForQuestion({ question: "  " });
  expect(calls.filter(([name]) => name !== "sendToActivePage")).toEqual([
    ["activateLeaf", file.id],
    ["activateLeaf", general.id],
    ["openInNewTab", "ai", { scope: { type: "file", fileId: "b" } }],
  ]);
});

it("lists the views of plug-ins after its own pages, and draws a button for each that wants one", () => {
  const iconSidebar = document.createElement("nav");
  iconSidebar.innerHTML = '<div class="sidebar-primary"><button>Notes</button></div>';
  const actions = { renderNavTree: vi.fn() };
  const model = new ShellNavigationModel({ corePages: CORE_PAGES, state: workspaceState, actions, iconSidebar });
  const live: PluginPageEntry = { id: "l:v", title: "Live", pluginView: true, pluginId: "l" };
  // Counts on the built-in pages standing first in the list, so that whatever follows them came
  // from plug-ins.
  const plugIns = () => workspaceState.pages.slice(CORE_PAGES.length).map(({ id }) => id);
  const buttons = () => [...iconSidebar.querySelectorAll("button")].map((button) => button.textContent);

  model.setLiveViews([live]);
  expect(plugIns()).toEqual(["l:v"]);
  // Two navigation items but a single view: buttons follow the items, pages follow the views. So
  // "B" gets a button without getting a page.
  const navigationItems = ["A", "B"].map((title) => ({ view: `p:${title}`, pluginId: "p", title }));
  const views = [{ globalId: "p:A", title: "A", pluginId: "p" }];
  model.apply({ snapshot: { views, commands: [], navigationItems } });
  expect([plugIns(), buttons()]).toEqual([
    ["p:A", "l:v"],
    ["Notes", "A", "B"],
  ]);
  // An empty snapshot takes away what the last one brought, page "p:A" and both buttons. The live
  // view was set by `setLiveViews` and the Notes button was in the markup, so both stay.
  model.apply({ snapshot: { views: [], commands: [], navigationItems: [] } });
  expect([plugIns(), buttons()]).toEqual([["l:v"], ["Notes"]]);
});

// Each row holds the running build, the server's answer, the expected kind and the number of
// requests. Without a running build nothing is asked. A null body stands for a 404, and a build
// that isn't a string, such as 7, can't be compared.
it.each([
  ["", {}, "unknown", 0],
  ["a", { build: "a" }, "current", 1],
  ["a", { build: "b" }, "stale", 1],
  ["a", { build: 7 }, "unknown", 1],
  ["a", null, "unknown", 1],
])("compares the running build %j with the server's %j: %s", async (running, body, kind, requests) => {
  const request = vi.fn(async () => (body ? Response.json(body) : new Response("", { status: 404 })));
  expect((await checkBuildVersion(running, request)).kind).toBe(kind);
  expect(request).toHaveBeenCalledTimes(requests);
});

it("says once after a switch that a vault doesn't sync", async () => {
  // `removeItem` really deletes, since the second start must find the mark gone. Writes are
  // ignored.
  const store = (values: Record<string, string>) => ({
    getItem: (key: string) => values[key] ?? null,
    setItem: () => {},
    removeItem: (key: string) => void delete values[key],
  });
  const toasts = async (isSynced: boolean, starts = 1) => {
    const showToast = vi.fn();
    const session = store({ "quimbel-switched-vault": "1" });
    for (let start = 0; start < starts; start++) {
      await showSwitchedVaultToast({ session, isSynced: async () => isSynced, showToast, navigate() {} });
    }
    return showToast.mock.calls.length;
  };
  // Two starts share one session, so the first uses up the mark and the second stays silent: one
  // toast. A synced vault gets none.
  expect([await toasts(false, 2), await toasts(true)]).toEqual([1, 0]);
});

it("shows local checks while they run or are incomplete", () => {
  const button = document.createElement("button");
  const target = new EventTarget();
  mountMaintenanceBadge(button, target);
  // `dispatchEvent` calls its listeners before it returns, so the button can be read straight
  // away.
  const hear = (kind: string, reason: string) => {
    target.dispatchEvent(new CustomEvent("quimbel:vault-maintenance-status", { detail: { kind, reason } }));
    return button.hidden ? "hidden" : button.textContent;
  };
  // The badge remembers earlier reports, so the order counts. "Incomplete" wins over a running
  // check, stays when the startup check ends, and goes when "external-discovery" is reported idle.
  // An unknown reason changes nothing.
  expect([
    hear("running", "something-else"),
    hear("running", "startup-reconciliation"),
    hear("idle", "external-discovery-incomplete"),
    hear("running", "external-discovery-incomplete"),
    hear("idle", "startup-reconciliation"),
    hear("idle", "external-discovery"),
  ]).toEqual(["hidden", "Checking changes", "Checking changes", "Checks incomplete", "Checks incomplete", "hidden"]);
});

it("moves and tags the note that has the focus, and says what failed", async () => {
  document.body.innerHTML = '<div data-note-id="row"><button></button></div>';
  // The move fails on purpose, yet the mock still records its arguments, so one test covers both
  // the target and the message.
  const moveFile = vi.fn(async () => {
    throw new Error("read-only");
  });
  const writeNoteProperty = vi.fn(async () => {});
  const headings: (string | undefined)[] = [];
  const toasts: string[] = [];
  const commands = createNoteCommands({
    activeParams: () => ({ noteId: "open" }),
    // The tag is a number, as YAML may deliver it, and must reach the dialog and the write as
    // "2024". Other ids have no metadata, so the heading for "open" names no file.
    getMeta: (id) => (id === "row" ? { filename: "Row.md", title: "Row", tags: [2024] } : null),
    isRefused: () => false,
    folderTree: async () => ({ name: "", path: "", children: [], files: [] }),
    moveFile,
    writeNoteProperty,
    showNoteTagsDialog: async ({ tags }) => [...tags, "new"],
    showFolderPickerDialog: async ({ message }) => {
      headings.push(message);
      return "Home";
    },
    showToast: ({ message }) => void toasts.push(message),
  });
  const button = document.querySelector("button");
  await commands.moveNoteToFolder(button);
  // Without a focused element the note comes from `activeParams`, hence "open" in the second move.
  await commands.moveNoteToFolder(null);
  await commands.editNoteTags(button);
  expect(headings).toEqual(["Choose a destination folder for “Row.md”", "Choose a destination folder"]);
  expect(moveFile.mock.calls).toEqual([
    ["row", "Home"],
    ["open", "Home"],
  ]);
  expect(toasts[0]).toBe("Could not move file: read-only");
  expect(writeNoteProperty).toHaveBeenCalledWith("row", "tags", ["2024", "new"], { current: ["2024"] });
});

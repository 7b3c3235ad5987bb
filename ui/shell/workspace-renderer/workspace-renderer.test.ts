// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { isTypingKept } from "../../kit/keep-typing";
import { CORE_PAGES, type PageId } from "../../records/workspace/core-pages";

import { leavesOf, newLeaf, newTabGroup } from "../../records/workspace/layout-tree";
import type { PathMove } from "../../records/workspace/navigation-paths";
import type { PageContext, PageInstance, PageModule } from "../../records/workspace/page-context";
import { shellActions } from "../../records/workspace/shell-actions";
import { workspaceState } from "../../records/workspace/workspace-state";
import type { ItemRecord, WorkspacePorts } from "./ports";
import type { Workspace } from "./workspace-contract";
import { initWorkspaceRenderer } from "./workspace-renderer";

/** Everything that happened to pages, as "mount notes a", "navigate notes …", "destroy notes a". */
let log: string[];
let contexts: Map<string, PageContext>;
let items: Record<string, ItemRecord>;
let frames: (() => void)[];
let idle: (() => void)[];
let vaultChanged: () => void;
let filesMoved: (moves: PathMove[]) => void;
let workspace: Workspace;
/** Replaces the pages of some ids. */
let pages: Record<string, PageModule>;
const store = new Map<string, string>();

function page(id: string): PageModule {
  return {
    mount(container, ctx): PageInstance {
      const item = Object.values(ctx.initialParams ?? {})[0] ?? "";
      const name = `${id} ${item}`.trim();
      log.push(`mount ${name}`);
      contexts.set(name, ctx);
      container.append(name);
      ctx.onNavigate((params) => log.push(`navigate ${id} ${JSON.stringify(params)}`));
      return { destroy: () => log.push(`destroy ${name}`) };
    },
  };
}

const ports = (): WorkspacePorts => ({
  store: {
    getItem: (key) => store.get(key) ?? null,
    setItem: (key, value) => void store.set(key, value),
    removeItem: (key) => void store.delete(key),
  },
  vaultKey: () => "home",
  loadPage: async ({ id }) => pages[id] ?? page(id),
  whenIdle: (work) => void idle.push(work),
  assetRoute: (pdfPath) => ({ pageId: "pdf", params: { pdfPath } }),
  vault: {
    getMetaById: (id) => items[id],
    whenDataLayerReady: (ready) => {
      ready();
      return () => {};
    },
    vaultChangeFeed: () => ({
      subscribe(listener) {
        vaultChanged = listener;
        return () => {};
      },
    }),
    subscribeFilePathMoves(listener) {
      filesMoved = listener;
      return () => {};
    },
  },
});

async function start(): Promise<void> {
  document.body.innerHTML = '<main id="workspace"></main>';
  workspace = initWorkspaceRenderer(document.getElementById("workspace")!, ports());
  await workspace.visiblePagesMounted;
}

/** Lets everything that waits for a promise, but for no frame or idle time, come to rest. */
const settle = () => new Promise<void>((resolve) => setTimeout(resolve));

const shown = () =>
  leavesOf(workspaceState.workspace!.root).map(({ pageId, params }) => [pageId, ...Object.values(params)].join(" "));
const nextFrame = () => {
  for (const draw of frames.splice(0)) draw();
};

beforeEach(async () => {
  log = [];
  contexts = new Map();
  items = {};
  frames = [];
  idle = [];
  pages = {};
  store.clear();
  vi.stubGlobal("requestAnimationFrame", (draw: () => void) => frames.push(draw));
  workspaceState.pages = CORE_PAGES;
  workspaceState.vaultReady = true;
  await start();
  workspace.openInActiveLeaf("notes", { noteId: "a" });
  await settle();
  log = [];
});

afterEach(() => {
  workspace.destroy();
  vi.unstubAllGlobals();
});

describe("opening", () => {
  it("keeps what is typed as long as a page says that its caret is due, and else not for long", async () => {
    pages["journal"] = {
      mount(container) {
        container.innerHTML = "<div data-caret-due><textarea></textarea></div>";
        return {};
      },
    };
    const clock = vi.spyOn(performance, "now");
    const isKeptFor = async (pageId: PageId, milliseconds: number) => {
      const now = clock.getMockImplementation()?.() ?? 0;
      clock.mockImplementation(() => now);
      workspace.openInActiveLeaf(pageId);
      await settle();
      clock.mockImplementation(() => now + milliseconds);
      nextFrame();
      await settle();
      return isTypingKept();
    };
    expect([await isKeptFor("search", 6000), await isKeptFor("journal", 6000)]).toEqual([false, true]);
    document.querySelector("[data-caret-due]")?.removeAttribute("data-caret-due");
    document.querySelector("textarea")?.focus();
    nextFrame();
    await settle();
    expect(isTypingKept()).toBe(false);
    clock.mockRestore();
  });

  it("shows an open item where it is, and another one in the active tab", async () => {
    workspace.openInNewTab("notes", { noteId: "b" });
    workspace.openInNewTab("notes", { noteId: "a" });
    workspace.openInActiveLeaf("notes", { noteId: "b", lineNumber: 7 });
    await settle();
    expect(shown()).toEqual(["notes a", "notes b 7"]);
    workspace.openInActiveLeaf("calendar");
    await settle();
    expect(shown()).toEqual(["notes a", "calendar"]);
    expect(log).toEqual([
      "mount notes b",
      'navigate notes {"noteId":"b","lineNumber":7}',
      "destroy notes b",
      "mount calendar",
    ]);
  });

  it.each([
    ["notes", "noteId"],
    ["saved-views", "savedViewId"],
  ] as const)("tells those who mark what is shown that another item is, on the page %s", async (pageId, param) => {
    const told = vi.fn();
    shellActions.onPageChanged = told;
    workspace.openInActiveLeaf(pageId, { [param]: "first" });
    workspace.openInActiveLeaf(pageId, { [param]: "second" });
    workspace.openInActiveLeaf(pageId, { [param]: "second" });
    delete shellActions.onPageChanged;
    expect(told).toHaveBeenCalledTimes(2);
  });

  it("never replaces what a pinned tab shows", async () => {
    workspace.togglePin();
    workspace.openInActiveLeaf("notes", { noteId: "b" });
    workspace.activateLeaf(leavesOf(workspaceState.workspace!.root)[0]!.id);
    workspace.openInActiveLeaf("notes", { noteId: "c" });
    await settle();
    expect(shown()).toEqual(["notes a", "notes c"]);
  });

  it("opens an item beside the page, and an ink note on its own page", async () => {
    items["i"] = { id: "i", type: "ink", title: "Sketch" };
    const page = contexts.get("notes") ?? contexts.get("notes a")!;
    // A double click on a link asks twice.
    for (let click = 0; click < 2; click++) page.openItemToRight?.({ kind: "meta", id: "b" });
    workspace.openInNewTab("notes", { noteId: "i" });
    expect(workspaceState.workspace?.root).toMatchObject({ type: "split", direction: "horizontal" });
    expect(shown()).toEqual(["notes a", "notes b", "ink i"]);
  });

  it("takes words to the assistant that may be those of a locked note, and stores none of them", async () => {
    workspace.openPageToRight("ai", { question: "Dear diary", conversationId: "c" });
    await settle();
    expect(log).toEqual(["mount ai Dear diary"]);
    expect(store.get("quimbel:workspace:home")).toContain('"conversationId":"c"');
    expect(store.get("quimbel:workspace:home")).not.toContain("Dear diary");
  });

  it("asks the assistant nothing that stands in a saved session", async () => {
    const tab = newLeaf("ai", { question: "Pay my bill", conversationId: "c" }, "AI");
    workspace.restoreWorkspace({ root: newTabGroup([tab]), activeLeafId: tab.id, floats: [] });
    await settle();
    expect(log.filter((entry) => entry.startsWith("mount"))).toEqual(["mount ai c"]);
  });
});

describe("the history of a tab", () => {
  it("leads back to the line where the reader was, without flashing it again", async () => {
    workspace.sendToActivePage({});
    const first = contexts.get("notes") ?? contexts.get("notes a")!;
    first.setNavSnapshotProvider?.(() => ({ noteId: "a", lineNumber: 120, caret: 9 }));
    first.pushNav?.({ noteId: "a", lineNumber: 3, highlightLine: true });
    workspace.openInActiveLeaf("calendar");
    await settle();
    workspace.navigateLeafBack();
    await settle();
    expect(contexts.get("notes a")?.initialParams).toEqual({ noteId: "a", lineNumber: 120, caret: 9 });
    workspace.navigateLeafForward();
    workspace.navigateLeafForward();
    await settle();
    expect(shown()).toEqual(["calendar"]);
  });

  it("leads back to a step that somebody else recorded", async () => {
    workspace.pushNavEntry({ pageId: "notes", params: { noteId: "a", lineNumber: 7 } });
    workspace.openInActiveLeaf("calendar");
    workspace.navigateLeafBack();
    await settle();
    expect(workspace.getActiveParams()).toEqual({ noteId: "a", lineNumber: 7 });
  });

  it("follows files that were moved", async () => {
    workspace.openInActiveLeaf("pdf", { pdfPath: "old/x.pdf" });
    workspace.openInActiveLeaf("calendar");
    await settle();
    filesMoved([{ from: "old", to: "new" }]);
    workspace.navigateLeafBack();
    await settle();
    expect(contexts.get("pdf new/x.pdf")?.initialParams).toEqual({ pdfPath: "new/x.pdf" });
  });

  it("shows a file where it is now in a tab that nobody has looked at since the start", async () => {
    workspace.openInNewTab("pdf", { pdfPath: "old/x.pdf" });
    workspace.openInNewTab("calendar");
    await start();
    filesMoved([{ from: "old", to: "new" }]);
    workspace.openInActiveLeaf("pdf", { pdfPath: "new/x.pdf" });
    await settle();
    expect(contexts.get("pdf new/x.pdf")?.initialParams).toEqual({ pdfPath: "new/x.pdf" });
  });
});

describe("mounting", () => {
  it("draws once for a burst of changes and leaves the pages alone", () => {
    const lookups = vi.fn();
    items = new Proxy({}, { get: lookups });
    for (let change = 0; change < 1000; change++) vaultChanged();
    expect(lookups).not.toHaveBeenCalled();
    nextFrame();
    expect(lookups).toHaveBeenCalledTimes(1);
    expect(log).toEqual([]);
  });

  it("destroys a page that arrives after its tab went on to something else", async () => {
    let arrive = (_: PageInstance) => {};
    const destroy = vi.fn();
    pages["tasks"] = { mount: () => new Promise((resolve) => (arrive = resolve)) };
    workspace.openInActiveLeaf("tasks");
    await settle();
    workspace.openInActiveLeaf("calendar");
    await settle();
    arrive({ destroy });
    await settle();
    expect(destroy).toHaveBeenCalledOnce();
    expect(document.querySelector(".ws-leaf")?.textContent).toBe("calendar");
  });

  it("shows the visible tabs first after a restart, and mounts the hidden ones one by one in idle time", async () => {
    workspace.openInNewTab("notes", { noteId: "b" });
    workspace.openInNewTab("notes", { noteId: "c" });
    workspace.openPageToRight("calendar");
    await settle();
    log = [];
    await start();
    await settle();
    expect(log.filter((entry) => entry.startsWith("mount"))).toEqual(["mount calendar", "mount notes c"]);
    idle.shift()!();
    await settle();
    expect(log.at(-1)).toBe("mount notes a");
    expect(idle).toHaveLength(1);
  });

  it("keeps a page that fails inside its pane, where it can be closed or tried again", async () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    let broken = true;
    pages["trash"] = {
      mount(container) {
        if (broken) throw new Error("No trash here");
        container.append("Trash");
      },
    };
    workspace.openInNewTab("trash");
    await settle();
    const pane = document.querySelector<HTMLElement>(".ws-leaf:not([hidden])")!;
    expect(pane.querySelector('[role="alert"]')?.textContent).toContain("No trash here");
    broken = false;
    [...pane.querySelectorAll("button")].find((button) => button.textContent === "Reload Page")?.click();
    await settle();
    expect(pane.textContent).toBe("Trash");
    workspace.closeActiveLeaf();
    expect(shown()).toEqual(["notes a"]);
  });

  it("lets a field hand over what was typed before its page goes", async () => {
    workspace.openInNewTab("notes", { noteId: "b" });
    await settle();
    const field = document.createElement("input");
    field.addEventListener("blur", () => log.push("left"));
    document.querySelector(".ws-leaf:not([hidden])")!.append(field);
    field.focus();
    workspace.closeActiveLeaf();
    expect(log.slice(-2)).toEqual(["left", "destroy notes b"]);
  });

  it("waits for pages that appear later", async () => {
    workspaceState.pages = [];
    await start();
    expect(document.querySelector(".ws-leaf")?.textContent).toBe("Waiting for this page to become available…");
    workspaceState.pages = CORE_PAGES;
    workspace.refreshWorkspacePages();
    await workspace.visiblePagesMounted;
    expect(log).toContain("mount notes a");
  });
});

describe("floating panes", () => {
  const anchor = { top: 10, left: 10, bottom: 20, right: 50, width: 40, height: 10 };
  const floats = () =>
    workspaceState.workspace!.floats.map(({ params, hover }) => `${params.noteId}${hover ? "?" : ""}`);

  it("opens a preview only while it is still wanted, and keeps it when it is opened for good", async () => {
    workspace.openHoverFloat("B", anchor, null, { noteId: "b" });
    workspace.scheduleTopHoverDismiss();
    await settle();
    expect(floats()).toEqual([]);
    workspace.openHoverFloat("B", anchor, null, { noteId: "b" });
    await settle();
    expect(floats()).toEqual(["b?"]);
    expect(store.get("quimbel:workspace:home")).not.toContain('"b"');
    workspace.openFloat("notes", { noteId: "b" });
    expect(floats()).toEqual(["b"]);
    expect(store.get("quimbel:workspace:home")).toContain('"b"');
    await settle();
    expect(log).toEqual(["mount notes b"]);
  });

  it("keeps the preview whose link asks without telling where it stands, and closes both when the pointer leaves", async () => {
    const move = (type: string) =>
      document.querySelector(".floating-editor")!.dispatchEvent(new PointerEvent(type, { pointerType: "mouse" }));
    workspace.openHoverFloat("b", anchor, null, { noteId: "b" });
    await settle();
    move("pointerenter");
    workspace.openHoverFloat("c", anchor, null, { noteId: "c" });
    await settle();
    expect(floats()).toEqual(["b?", "c?"]);
    workspace.scheduleTopHoverDismiss();
    move("pointerleave");
    await vi.waitFor(() => expect(floats()).toEqual([]));
  });

  it("keeps the preview in which somebody writes, until they go elsewhere", async () => {
    workspace.openHoverFloat("b", anchor, null, { noteId: "b" });
    await settle();
    const pane = document.querySelector(".floating-editor")!;
    const text = document.createElement("textarea");
    pane.append(text);
    text.focus();
    text.dispatchEvent(new InputEvent("beforeinput", { bubbles: true }));
    vi.useFakeTimers();
    pane.dispatchEvent(new PointerEvent("pointerleave"));
    vi.advanceTimersByTime(1000);
    vi.useRealTimers();
    workspace.openHoverFloat("c", anchor, null, { noteId: "c" });
    await settle();
    expect(floats()).toEqual(["b?", "c?"]);
    text.blur();
    await vi.waitFor(() => expect(floats()).toEqual(["c?"]));
  });

  it("leaves a preview open that is drawn anew because its file was moved, while somebody writes in it", async () => {
    workspace.openHoverFloat("x", anchor, null, { pdfPath: "old/x.pdf" });
    await settle();
    const text = document.querySelector(".floating-page")!.appendChild(document.createElement("textarea"));
    text.focus();
    text.dispatchEvent(new InputEvent("beforeinput", { bubbles: true }));
    vi.useFakeTimers();
    filesMoved([{ from: "old", to: "new" }]);
    vi.advanceTimersByTime(1000);
    vi.useRealTimers();
    expect(workspaceState.workspace!.floats.map(({ params }) => params.pdfPath)).toEqual(["new/x.pdf"]);
  });

  it("gives a pane that covers all its size back once the keys go to something beneath", () => {
    workspace.openFloat("notes", { noteId: "b" }, "", { maximized: true });
    const covers = () => workspaceState.workspace!.floats[0]!.maximized;
    const frame = document.createElement("div");
    frame.className = "app-frame";
    frame.innerHTML = "<aside><button></button></aside>";
    document.body.append(frame);
    document.querySelector<HTMLElement>(".floating-editor button")!.focus();
    expect(covers()).toBe(true);
    frame.querySelector("button")!.focus();
    expect(covers()).toBe(false);
  });

  it("closes the pane that has the focus, and then the tab beneath", () => {
    const tabs = () => document.querySelectorAll(".ws-leaf").length;
    const before = tabs();
    workspace.openFloat("notes", { noteId: "b" });
    document.querySelector<HTMLElement>(".floating-editor button:not([hidden])")!.focus();
    workspace.closeActiveLeaf();
    expect([floats(), tabs()]).toEqual([[], before]);
  });

  it("closes only the previews above the one that asks", async () => {
    for (const noteId of ["b", "c", "d"]) {
      const parent = workspaceState.workspace!.floats.at(-1)?.id ?? null;
      workspace.openHoverFloat(noteId, anchor, parent, { noteId });
      await settle();
    }
    expect(floats()).toEqual(["b?", "c?", "d?"]);
    workspace.openHoverFloat("e", anchor, workspaceState.workspace!.floats[0]!.id, { noteId: "e" });
    await settle();
    expect(floats()).toEqual(["b?", "e?"]);
    expect([workspace.closeTopPreview(), workspace.closeTopPreview(), workspace.closeTopPreview()]).toEqual([
      true,
      true,
      false,
    ]);
  });
});

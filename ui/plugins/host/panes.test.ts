// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { PluginViewContext, PluginViewInstance } from "../../records/plugin-api/native-api";
import type { PluginPageEntry } from "../../records/workspace/core-pages";
import type { PageParams } from "../../records/workspace/layout";
import type { PageContext, PageInstance } from "../../records/workspace/page-context";
import { resolveOpenTarget } from "../../shell/workspace-renderer/open-targets";
import { PluginPanes } from "./panes";
import { PluginNavigation } from "./plugin-navigation";
import { PLATFORM_TIMERS } from "./timers";

/**
 * The part after the colon is what a plug-in names in `openView`: "panel" asked for by plug-in "a"
 * leads to "a:panel".
 */
const page: PluginPageEntry = { id: "a:panel", title: "Panel", pluginView: true, pluginId: "a" };
/**
 * Only "board" is a canvas, so that one call of `openNote` ends at the canvases and another at the
 * notes.
 */
const vault = { getMetaById: (id: string) => ({ id, type: id === "board" ? "canvas" : "note" }) };
const assetRoute = (path: string) => ({ pageId: "file-preview", params: { path } }) as const;

/** A view that stands in a pane, through versions of its plug-in. */
async function openView(initialParams: PageParams = {}) {
  const kept: PageParams[] = [];
  const failures: unknown[] = [];
  const log: string[] = [];
  let navigate = (_: PageParams) => {};
  let version = "1";
  // The view reports where it began plus the version: "page 3" becomes "page 3+1", and no state at
  // all gives "start+1". The version is read when the state is asked for, so a test has to capture
  // before it calls `update`.
  let create = async (context: PluginViewContext): Promise<PluginViewInstance> => {
    const state = context.initialState as { readonly at: string } | null;
    return { getState: () => ({ at: `${state?.at ?? "start"}+${version}` }) };
  };
  const contexts: PluginViewContext[] = [];
  const panes = new PluginPanes({
    timers: PLATFORM_TIMERS,
    reportError: () => undefined,
    navigation: new PluginNavigation({
      pages: () => [page],
      openInActiveLeaf: (id, params) => log.push(`open ${id} ${JSON.stringify(params)}`),
      openInNewTab: (id, params) => log.push(`tab ${id} ${JSON.stringify(params)}`),
      route: (target) => resolveOpenTarget({ vault, assetRoute }, target),
    }),
    async createView(_page, context, container) {
      contexts.push(context);
      // Taken before the wait, so that the label stays that of the version which was asked for,
      // even if `update` runs meanwhile.
      const mine = version;
      const instance = await create(context);
      container.append(`view ${mine}`);
      return { instance, destroy: () => log.push(`destroy ${mine}`) };
    },
  });
  const container = document.createElement("div");
  const ctx = {
    initialParams,
    setTitle: (title: string) => log.push(`title ${title}`),
    keepNav: (params: PageParams) => kept.push(params),
    onNavigate: (listener: typeof navigate) => {
      navigate = listener;
      return () => {};
    },
    fail: (error: unknown) => failures.push(error),
  } as unknown as PageContext;
  const instance = (await panes.moduleOf(page).mount(container, ctx)) as PageInstance;
  return {
    ...{
      panes,
      container,
      instance,
      kept,
      failures,
      log,
      contexts,
      navigate: (params: PageParams) => navigate(params),
    },
    // Changes only what the next `createView` does. The view that stands there stays until
    // `remount`.
    update(next: string, how = create) {
      version = next;
      create = how;
    },
  };
}

it("keeps what a view shows through an update, which takes its place once it is there", async () => {
  const { panes, container, kept, contexts, update, log } = await openView({ pluginViewState: { at: "page 3" } });
  panes.capture("a");
  // No wait is needed: `guarded` runs a `getState` that answers at once before `capture` returns.
  expect(kept).toEqual([{ pluginViewState: { at: "page 3+1" } }]);
  let arrive = () => {};
  // The view stays pending until `arrive` is called. `remount` gets as far as this function before
  // it first waits, so `arrive` is already the real one below.
  update("2", () => new Promise((resolve) => (arrive = () => resolve({}))));
  const remounted = panes.remount("a");
  // Both elements stand in the container now, and the selector passes over the staged one.
  expect(container.querySelector(".plugin-view:not([data-staged])")?.textContent).toBe("view 1");
  arrive();
  await remounted;
  expect(container.textContent).toBe("view 2");
  expect(contexts.map(({ initialState, signal }) => [initialState, signal.aborted])).toEqual([
    [{ at: "page 3" }, true],
    [{ at: "page 3+1" }, false],
  ]);
  // The earlier version ends its own views.
  expect(log).toEqual([]);
});

it("shows the failure of a view that its update can't draw", async () => {
  const { panes, failures, update } = await openView();
  const broken = new Error("broken");
  update("2", () => Promise.reject(broken));
  // This resolves although the view was refused: `remount` catches the error of each pane and
  // hands it to `fail`, so one broken view doesn't keep the others from their update.
  await panes.remount("a");
  expect(failures).toEqual([broken]);
});

it("ends with its pane, and speaks for it no longer", async () => {
  const { instance, container, contexts, log, kept } = await openView();
  const [context] = contexts;
  context!.setTitle("  A\u0007 title  ");
  instance.destroy?.();
  context!.setTitle("Late");
  // The call still counts toward the limit, but the aborted signal keeps its state from the pane,
  // so `kept` stays empty.
  context!.pushState({});
  expect([log, kept, container.textContent]).toEqual([["title A title", "destroy 1"], [], ""]);
});

it("leads to notes, files and the plug-in's other views, and not to those of others", async () => {
  const { contexts, log } = await openView();
  const context = contexts[0]!;
  context.openNote("n", { newPane: true });
  context.openNote("board");
  context.openAsset("a.png");
  context.openView("panel", { at: "x" });
  expect(log).toEqual([
    'tab notes {"noteId":"n"}',
    'open canvases {"canvasId":"board"}',
    'open file-preview {"path":"a.png"}',
    'tab a:panel {"pluginViewState":{"at":"x"}}',
  ]);
  // Both refusals are thrown at the call itself, before anything is opened.
  expect(() => context.openAsset("../a.png")).toThrow("The asset path is invalid.");
  expect(() => context.openView("other")).toThrow("The requested plugin view is not registered.");
});

it("stores no more than ten states in a second", async () => {
  // Stops the clock, so that all eleven calls fall into the same second however slow the test
  // runs.
  vi.spyOn(Date, "now").mockReturnValue(0);
  const { contexts, kept } = await openView();
  for (let state = 0; state < 10; state++) contexts[0]!.pushState({ state });
  // States 0 to 9 used up the ten. The eleventh is refused before it is stored, so `kept` doesn't
  // grow.
  expect(() => contexts[0]!.pushState({})).toThrow("limited to 10");
  expect(kept).toHaveLength(10);
});

// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { PageContext } from "../../ui/records/workspace/page-context";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { DrawingPage } from "./drawing-page";

// Both ways of leaving raise the page's request count while openBoardFile is still pending:
// destroy does it directly, the empty navigation through receive. The id that arrives afterwards
// no longer belongs to the newest request.
it.each([
  ["the tab shows another page", (page: DrawingPage) => page.destroy()],
  ["the page was asked for its list", (_: DrawingPage, navigate: (params: object) => void) => navigate({})],
])("doesn't open a scene file that comes late: %s", async (_, leave) => {
  let isOpen = (_: string) => {};
  const opening = new Promise<string>((resolve) => {
    isOpen = resolve;
  });
  const pushNav = vi.fn();
  let navigate = (_: object) => {};
  const ctx = {
    initialParams: { path: "Plan.excalidraw" },
    // Keeps the page's own listener, so that a row can navigate as the workspace would.
    onNavigate(listener: typeof navigate) {
      navigate = listener;
      return () => {};
    },
    pushNav,
    setTitle() {},
    setContext() {},
  };
  const data = {
    workspacePolicy: {},
    subscribeWithHints: () => () => {},
    listFilesOfType: () => [],
    listUnclaimedBoardFiles: async () => [],
    openBoardFile: () => opening,
    getFile: () => null,
  };
  const container = document.createElement("div");
  const page = new DrawingPage(container, ctx as unknown as PageContext, data as unknown as VaultDataLayer);
  leave(page, navigate);
  isOpen("plan");
  // One timer turn lets the waiting steps of openOnceKnown run. Without it the expectation would
  // hold even if the page did call pushNav a moment later.
  await new Promise((resolve) => setTimeout(resolve));
  expect(pushNav).not.toHaveBeenCalled();
});

// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { openTestVault } from "../../ui/vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../ui/vault/data-layer/workspace-scope";
import { SavedViewPage } from "./saved-view-page";

it("opens with the view that was made its default, wherever that stands", async () => {
  const { data } = await openTestVault({});
  installActiveDataLayer(data);
  onTestFinished(() => installActiveDataLayer(null));
  const views = ["table", "board"].map((type) => ({ id: type, name: type, type }));
  const { id } = await data.createSavedView({
    name: "Trips",
    parent: { kind: "folder", path: "" },
    config: { query: "type:note", views, activeView: "board" },
  });
  const ctx = { initialParams: { savedViewId: id }, setTitle() {}, setContext() {}, onNavigate: () => () => {} };
  const page = new SavedViewPage(document.body, ctx as unknown as PageContext);
  onTestFinished(() => page.destroy());
  const makeDefault = async (name: string) => {
    const tab = () => document.querySelector(`[data-view-id="${name}"]`);
    await vi.waitFor(() => expect(tab()).not.toBeNull());
    tab()!.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true }));
    const entries = [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')];
    entries.find(({ textContent }) => textContent === "Set as default")!.click();
  };
  for (const name of ["table", "board", "table"]) {
    await makeDefault(name);
    await vi.waitFor(async () => expect((await data.getSavedView(id))?.defaultPresentationId).toBe(name));
  }
});

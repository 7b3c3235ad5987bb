// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { openTestVault } from "../../ui/vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../ui/vault/data-layer/workspace-scope";
import { createIndexChangeBatch, recordPathChange } from "../../ui/vault/index/change-batch";
import { SavedViewPage } from "./saved-view-page";

// Each view's id equals its type, so the `data-view-id` looked up below is also the id expected as
// the stored default. The config names "board" as its active view, yet the first round makes
// "table" the default.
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
  // The context has only what the page calls here. `onNavigate` must hand back a function, since
  // `destroy()` calls it.
  const ctx = { initialParams: { savedViewId: id }, setTitle() {}, setContext() {}, onNavigate: () => () => {} };
  const page = new SavedViewPage(document.body, ctx as unknown as PageContext);
  onTestFinished(() => page.destroy());
  const makeDefault = async (name: string) => {
    const tab = () => document.querySelector(`[data-view-id="${name}"]`);
    // The tabs come only after the record has been read and the search view mounted, so the first
    // round has to wait for them.
    await vi.waitFor(() => expect(tab()).not.toBeNull());
    tab()!.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true }));
    const entries = [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')];
    entries.find(({ textContent }) => textContent === "Set as default")!.click();
  };
  // Ending on "table" again makes the default move both ways between the two views.
  for (const name of ["table", "board", "table"]) {
    await makeDefault(name);
    // The click returns before the write is done. Waiting for the stored value keeps a round from
    // starting on top of the last one's write.
    await vi.waitFor(async () => expect((await data.getSavedView(id))?.defaultPresentationId).toBe(name));
  }
});

it("is back once the damaged file of all Saved Views is whole again", async () => {
  const { data, fs } = await openTestVault({});
  installActiveDataLayer(data);
  onTestFinished(() => installActiveDataLayer(null));
  const config = { query: "type:note", views: [{ id: "v", name: "Trips", type: "table" }], activeView: "v" };
  const { id } = await data.createSavedView({ name: "Trips", parent: { kind: "folder", path: "" }, config });
  const ctx = { initialParams: { savedViewId: id }, setTitle() {}, setContext() {}, onNavigate: () => () => {} };
  const page = new SavedViewPage(document.body, ctx as unknown as PageContext);
  onTestFinished(() => page.destroy());
  const file = ".quimbel/saved-views.json";
  const isShown = () => document.querySelector(".quimbel-search-root") !== null;
  await vi.waitFor(() => expect(isShown()).toBe(true));
  const text = fs.texts()[file]!;
  const write = (content: string) => {
    fs.put(file, content);
    const batch = createIndexChangeBatch();
    recordPathChange(batch, file, "modified");
    data.index.commitIndexChanges(batch);
  };
  // A lone brace is not valid JSON, so the record can't be read and the results have to go.
  write("{");
  await vi.waitFor(() => expect(isShown()).toBe(false));
  // The same text brings back the same revision. A mere comparison of revisions would see nothing
  // new, so the page has to load the record afresh.
  write(text);
  await vi.waitFor(() => expect(isShown()).toBe(true));
});

it("keeps the name that somebody was typing as they went back to another Saved View", async () => {
  const { data } = await openTestVault({});
  installActiveDataLayer(data);
  onTestFinished(() => installActiveDataLayer(null));
  const config = { query: "type:note", views: [{ id: "v", name: "All", type: "table" }], activeView: "v" };
  const create = (name: string) => data.createSavedView({ name, parent: { kind: "folder", path: "" }, config });
  const [trips, films] = [await create("Trips"), await create("Films")];
  const onNavigate = vi.fn((_listener: (params: object) => void) => () => {});
  const ctx = { initialParams: { savedViewId: trips.id }, setTitle() {}, setContext() {}, onNavigate };
  const page = new SavedViewPage(document.body, ctx as unknown as PageContext);
  onTestFinished(() => page.destroy());
  const title = () => document.querySelector<HTMLInputElement>(".saved-view-title");
  await vi.waitFor(() => expect(title()?.value).toBe("Trips"));
  // Without focus, the `blur()` in the page would fire no event, and the typed name would never
  // reach `saveName`.
  title()!.focus();
  title()!.value = "Journeys";
  // The first argument of the first call is the listener that the page registered, so this plays a
  // navigation to the other Saved View.
  onNavigate.mock.calls[0]![0]({ savedViewId: films.id });
  await vi.waitFor(() => expect(title()?.value).toBe("Films"));
  const names = async () => (await data.listSavedViews()).map(({ name }) => name).sort();
  await vi.waitFor(async () => expect(await names()).toEqual(["Films", "Journeys"]));
  // Also what can't be saved by then is told.
  title()!.focus();
  title()!.value = "Movies";
  // This error has no `code`, so the writer returns it as "failed". The page has left by then and
  // tells it in a toast, which has the last saved name, “Films”, and not the typed “Movies”.
  vi.spyOn(data, "updateSavedView").mockRejectedValue(new Error("The disk is full."));
  onNavigate.mock.calls[0]![0]({ savedViewId: trips.id });
  await vi.waitFor(() => expect(document.body.textContent).toContain("“Films” was not saved"));
});

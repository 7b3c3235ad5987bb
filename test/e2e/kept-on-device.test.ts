/*
 * Opens a small vault, visits the pages of `CORE_PAGES`, types a marker word where a page has a
 * field for it, and restarts. What then lies in the device texts and in the browser's storage is
 * held against `DEVICE_STORES`, so a place that isn't listed there fails the test. Afterwards the
 * vault is taken off the list, and its identity and the marker word have to vanish from the
 * device. Both are seen present first, since their absence would prove nothing otherwise.
 */
import { mkdir, readdir } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { textOfFile } from "../../shared/bridge/device-texts";
import { DEVICE_STORES, type DeviceStoreId, textNamesOf } from "../../ui/platform/device-stores";
import { CORE_PAGES } from "../../ui/records/workspace/core-pages";
import { pickVault } from "../driven-application";
import { Application } from "./application";
import { savedViewsFile } from "./saved-views-file";
import { filesWith } from "./words-on-disk";

/**
 * The id `drawing` is also that of a page: a page that takes an item asks for its own id, unless
 * `SHOWN` names another, as it does with `plan` for `notes`.
 */
const FILES = {
  "Plan.md": "---\nid: plan\ntitle: Plan\n---\nText\n",
  "Board.md": "---\nid: canvases\ntype: canvas\ntitle: Board\n---\n",
  "Sketch.md": "---\nid: drawing\ntype: drawing\ntitle: Sketch\n---\n",
  "Pen.md": "---\nid: ink\ntype: ink\ntitle: Pen\n---\n",
  "tasks/Ring.md": "---\nid: tasks\ntype: task\nstatus: todo\n---\n",
  "Cities.csv": "Name\nLima\n",
  ".quimbel/saved-views.json": savedViewsFile("All", "type:note", { type: "table", columns: [{ key: "title" }] }),
};
/** Where somebody writes on a page. */
const WRITTEN_IN: Readonly<Record<string, string>> = {
  drawing: "Drawing name",
  notes: "Note text",
  journal: "Note text",
  search: "Search query",
  ai: "Message",
};
/** What a page shows, where that isn't the note with the page's name. */
const SHOWN: Readonly<Record<string, string>> = { notes: "plan", "file-preview": "Cities.csv" };

it("keeps nothing outside of the vault that isn't on the list, and nothing of a vault that was removed", async () => {
  const application = await Application.start({ files: FILES });
  await pickVault(application.page);
  await application.page.getByRole("treeitem", { name: "Plan" }).waitFor();
  for (const { id, item } of CORE_PAGES) {
    const params = item ? { [item.param]: SHOWN[id] ?? id } : {};
    await application.page.evaluate((detail) => dispatchEvent(new CustomEvent("quimbel:navigate", { detail })), {
      pageId: id,
      params,
    });
    // A page visited earlier may still be in the document, only hidden, so the filter picks the
    // one that can be typed into.
    const shown = application.page.locator(`[data-page="${id}"]`).filter({ visible: true }).first();
    await shown.waitFor();
    if (!WRITTEN_IN[id]) continue;
    await shown.getByLabel(WRITTEN_IN[id], { exact: true }).first().click();
    await application.page.keyboard.type("Quokka");
  }
  // Typing returns before anything is stored. Restarting sooner could lose the word, and the
  // checks below would pass without having tested anything.
  await expect.poll(() => application.readDeviceTexts()).toContain("Quokka");
  await application.restart();
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).waitFor();

  const stores = Object.keys(DEVICE_STORES) as DeviceStoreId[];
  const listed = stores.flatMap((id) => textNamesOf(id));
  const texts = async () => {
    const files = await readdir(path.join(application.userData, "texts"));
    // A file that `textOfFile` can't name stays in the list under its file name, so that it counts
    // as unlisted instead of being dropped.
    return files.filter((file) => !file.endsWith(".new")).map((file) => textOfFile(file) ?? file);
  };
  expect((await texts()).filter((name) => !listed.some((start) => name.startsWith(start)))).toEqual([]);
  const places: readonly string[] = Object.values(DEVICE_STORES).flatMap((store) => [
    ...("databases" in store ? store.databases : []),
    ...("folders" in store ? store.folders : []),
    ...("caches" in store ? store.caches : []),
  ]);
  const kept = await keptByBrowser(page);
  // `settings` is the name `keptByBrowser` gives to `localStorage`, not a place of its own, so it
  // is left out here and checked below.
  expect(Object.keys(kept).filter((name) => name !== "settings" && !places.includes(name))).toEqual([]);

  // Whoever reads the browser's own store finds there for weeks what was taken out of it.
  expect(kept["settings"]).not.toContain("Quokka");

  const [vault] = await page.evaluate(() => quimbelNative!.vault.listRecent());
  // Names each place whose keys hold the vault's identity, and each text with the identity in its
  // name. An empty list means that nothing points to the vault any more.
  const traces = async () => {
    const ofVault = Object.entries(await keptByBrowser(page)).filter(([, keys]) => keys.includes(vault!.identity));
    return [...ofVault.map(([name]) => name), ...(await texts()).filter((name) => name.includes(vault!.identity))];
  };
  await expect.poll(traces).toContain("settings");
  const other = path.join(application.vault, "../other");
  await mkdir(other);
  // The folder has to exist and be set as the answer before the button below asks for one. With
  // the other vault open, the first can be removed from the list.
  await application.chooseFolder(other);
  await page.getByRole("button", { name: "Switch vault" }).click();
  await page.getByRole("button", { name: "Open another folder…" }).click();
  await page.getByRole("button", { name: "other", exact: true }).waitFor();
  await page.getByRole("button", { name: "Switch vault" }).click();
  await page.getByRole("button", { name: "Remove vault from the list" }).click();
  await page.getByRole("button", { name: "Remove", exact: true }).click();
  await expect.poll(traces).toEqual([]);
  await expect.poll(() => filesWith("Quokka", [application.userData])).toEqual([]);
});

/** The browser's own store, with all of its settings, and its databases, caches and folders with their keys. */
function keptByBrowser(page: Page): Promise<Readonly<Record<string, string>>> {
  // The callback runs in the page and sees nothing of this module; what it returns must survive
  // the way back, hence plain strings.
  return page.evaluate(async () => {
    const kept: Record<string, string> = { settings: JSON.stringify({ ...localStorage }) };
    const done = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error);
      });
    for (const { name = "" } of await indexedDB.databases()) {
      const database = await done(indexedDB.open(name));
      const keys = [];
      for (const store of database.objectStoreNames) {
        // Only keys are read, not values, so an identity that stands in a value alone isn't found
        // here.
        keys.push(await done(database.transaction(store).objectStore(store).getAllKeys()));
      }
      // A connection left open would block the deletion of this database when the vault is
      // removed.
      database.close();
      kept[name] = JSON.stringify(keys);
    }
    for (const name of await caches.keys()) kept[name] = "";
    for await (const name of (await navigator.storage.getDirectory()).keys()) kept[name] = "";
    return kept;
  });
}

// @vitest-environment happy-dom
import { afterEach, expect, it } from "vitest";
import { nextTurn } from "../../../shared/fs/next-turn";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { createPersonalPluginPackageSource } from "../host/package-source";
import { openPackages, packageFiles } from "../host/test-packages";
import { PluginManagementController, type PluginManagementOptions } from "./controller";
import { PluginSettingsSection } from "./plugins-tab";
import type { PluginPlace, PluginsTabPorts } from "./tab-view";

// Leaves no data layer active, so that the vault of one test doesn't reach the next.
afterEach(() => installActiveDataLayer(null));

const field = { key: "name", type: "text", title: "Name", storage: "synced" };
const settings = { sections: [{ id: "main", title: "Main", fields: [field] }] };

async function openVault() {
  const { manager, listeners } = await openPackages({ hello: packageFiles(undefined, { contributes: { settings } }) });
  // No plug-in has an open choice here, so rows show the status that statusOf() finds.
  const revisions = { findChoice: () => null, onChoiceChange: () => () => undefined };
  const values = { get: async () => null, subscribe: () => ({ dispose() {} }) };
  // The owners are picked to overlap: "gone" has data and secrets, "old" has secrets only, and
  // "hello" has both but is installed.
  const secrets = ["old", "gone", "hello"].map((pluginId) => ({ pluginId, key: "token" }));
  const storage = { open: () => ({ settings: values }), listOwners: async () => ["gone", "hello"] };
  const controller = new PluginManagementController({
    ...{ manager, runtimes: [], services: { secrets: { list: async () => secrets } }, storage },
    revisions: () => revisions,
  } as unknown as PluginManagementOptions);
  // Passes each change of the manager on to the controller, to which the tab listens. Without it,
  // discover() would change nothing on the page.
  listeners.push(() => controller.publish(manager.inventory));
  // The tests never destroy their tab, so what an earlier one drew must go before the document is
  // searched.
  document.body.replaceChildren();
  const openTab = (place: PluginPlace | null) =>
    new PluginSettingsSection(document.body, { controller } as unknown as PluginsTabPorts, place);
  return { manager, openTab, openAtPlugin: () => openTab({ pluginId: "hello", settingsAt: "" }) };
}

it("goes to the plug-in that it was opened at once its package is found", async () => {
  const { manager, openAtPlugin } = await openVault();
  // Opened before anything is discovered: the tab remembers the folder, but has to show the list
  // until a candidate with that folder turns up.
  openAtPlugin();
  const headings = () => [...document.querySelectorAll("h2")].map(({ textContent }) => textContent);
  expect(headings()).toContain("Plugins");
  await manager.discover();
  expect(headings()).toEqual(["Hello"]);
});

it("asks for a vault only until one is open", async () => {
  const { manager, openAtPlugin } = await openVault();
  manager.clearWorkspace();
  openAtPlugin();
  expect(document.body.textContent).toContain("Open a personal vault");
  // Nothing is discovered here; that the workspace is personal is enough for the hint to go.
  manager.setWorkspace(createPersonalPluginPackageSource());
  expect(document.body.textContent).not.toContain("Open a personal vault");
});

it("leads to the data of plug-ins that are no longer there", async () => {
  const { manager, openTab } = await openVault();
  manager.clearWorkspace();
  openTab(null);
  const source = createPersonalPluginPackageSource()!;
  manager.setWorkspace(source);
  void manager.discover();
  const offers = () =>
    [...document.querySelectorAll('[data-part="data"] button')].map((offer) => offer.getAttribute("aria-label"));
  // The buttons need both the scan and the list of owners, which arrive in their own time, so the
  // test yields until they are there.
  while (offers().length === 0) await nextTurn();
  expect(offers(), "Also while the others are still looked for").toEqual([
    "Remove plugin data of gone",
    "Remove secret data of gone",
    "Remove secret data of old",
  ]);

  // When the listing fails, a plug-in that isn't seen may still be installed, so no removal of
  // data may be offered.
  manager.setWorkspace({ ...source, listCandidates: () => Promise.reject(new Error("The disk fails")) });
  await manager.discover();
  await expect.poll(offers, { message: "Nobody knows which ones are there" }).toEqual([]);
});

it.each([
  ["its settings", true, "INPUT"],
  ["what is said of an update, before its settings", false, "BUTTON"],
])("leads whoever opens a plug-in to %s", async (_, isApproved, focused) => {
  const { manager, openAtPlugin } = await openVault();
  await manager.discover();
  await manager.setEnabled("hello", true);
  if (isApproved) await manager.approve("hello");
  openAtPlugin();
  await nextTurn();
  // The settings are drawn in both cases. Only the focus differs, depending on whether the package
  // still waits for approval.
  expect(document.querySelector(".plugin-settings input")).not.toBeNull();
  expect(document.activeElement?.tagName).toBe(focused);
});

// @vitest-environment happy-dom
import { afterEach, expect, it } from "vitest";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { openPackages, packageFiles } from "../host/test-packages";
import { PluginManagementController, type PluginManagementOptions } from "./controller";
import { PluginSettingsSection } from "./plugins-tab";
import type { PluginsTabPorts } from "./tab-view";

afterEach(() => installActiveDataLayer(null));

it("goes to the plug-in that it was opened at once its package is found", async () => {
  const { manager, listeners } = await openPackages({ hello: packageFiles() });
  const revisions = { findChoice: () => null, onChoiceChange: () => () => undefined };
  const controller = new PluginManagementController({
    ...{ manager, runtimes: [], revisions: () => revisions },
  } as unknown as PluginManagementOptions);
  listeners.push(() => controller.publish(manager.inventory));
  const section = new PluginSettingsSection(document.body, { controller } as unknown as PluginsTabPorts, {
    pluginId: "hello",
    settingsAt: "",
  });
  const headings = () => [...document.querySelectorAll("h2")].map(({ textContent }) => textContent);
  expect(headings()).toContain("Plugins");
  await manager.discover();
  expect(headings()).toEqual(["Hello"]);
  section.destroy();
});

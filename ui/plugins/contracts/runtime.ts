import type { PluginRuntime } from "../../records/plugin-api/constants";
import type { PluginManifestV2 } from "../../records/plugin-api/manifest";
import type { PluginHostDiagnostic } from "./errors";
import type { PluginInventory } from "./inventory";

/** What runs packages. */
export interface PackageRuntime {
  readonly kinds: readonly PluginRuntime[];
  /** Brings what runs in line with the inventory. Whoever publishes one doesn't wait for it. */
  reconcile(): Promise<void>;
  /** Starts a plug-in if it may run, and answers when it runs or has failed. */
  start(pluginId: string): Promise<void>;
  /** Turns a plug-in off on this device, however it is doing. */
  disable(pluginId: string): Promise<PluginInventory>;
  /** Tries a plug-in that failed once more. */
  retry(pluginId: string): Promise<void>;
  isRunning(pluginId: string): boolean;
  /** Of the package that runs, which may be an earlier one than lies in the folder. */
  activeManifest(pluginId: string): PluginManifestV2 | null;
  /** What went wrong since the window opened, oldest first. */
  diagnosticsOf(pluginId: string): readonly PluginHostDiagnostic[];
}

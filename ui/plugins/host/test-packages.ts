/*
 * Sets up a plug-in manager over a test vault, with a state store and a snapshot cache, for tests
 * that need the parts to work together. `packageFiles` makes the contents of one folder, and
 * `openPackages` lays such folders into the vault, connects the manager and returns it with its
 * surroundings. Inventories are collected in an array as the manager reports them.
 */
import type { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { packageOf } from "../../records/plugin-api/test-manifest";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import type { DeviceStore } from "../../vault/startup/device-keys";
import type { PluginInventory } from "../contracts/inventory";
import { scanNativeEntryImports } from "./entry-imports";
import { createPersonalPluginPackageSource } from "./package-source";
import { PluginManager } from "./plugin-manager";
import { PluginSnapshotCache } from "./snapshot-cache";
import { PluginStateStore } from "./state-store";

type Files = Readonly<Record<string, string>>;

/** A package as it lies in the vault. */
export function packageFiles(
  files: Files = { "main.js": "export function activate() {}\n" },
  changes: object = {},
): Files {
  const manifest = packageOf(files, { ...changes });
  // The given files are spread last, so a test can pass its own "manifest.json" to replace the
  // generated one.
  return { "manifest.json": JSON.stringify(manifest, null, 2), ...files };
}

/**
 * Keeps texts in memory. Passing the same storage to `openPackages` twice lets the second state
 * store read what the first one saved.
 */
export function deviceStorage(): DeviceStore {
  const texts = new Map<string, string>();
  return {
    getItem: (key) => texts.get(key) ?? null,
    setItem: (key, text) => void texts.set(key, text),
    removeItem: (key) => void texts.delete(key),
  };
}

/** A manager of the packages in a vault of this test's own. */
export async function openPackages(packages: Readonly<Record<string, Files>>, device = deviceStorage()) {
  // A folder "clock" with a file "main.js" becomes the one path ".quimbel/plugins/clock/main.js".
  const files = Object.entries(packages).flatMap(([folder, contents]) =>
    Object.entries(contents).map(([path, text]) => [`.quimbel/plugins/${folder}/${path}`, text]),
  );
  const vault = await openTestVault(Object.fromEntries(files), { personalVaultIdentity: "vault" });
  installActiveDataLayer(vault.data);
  const inventories: PluginInventory[] = [];
  const listeners: (() => void)[] = [];
  const cache = new PluginSnapshotCache();
  let time = 1000;
  // The clock starts at 1000 and moves on by one at each reading: 1000, 1001, 1002. Tests can
  // foretell the times, and no two are equal.
  const trustStore = new PluginStateStore({ store: device, now: () => time++ });
  const manager = new PluginManager({
    cache,
    trustStore,
    onInventory(inventory) {
      // The inventory is added before the listeners are called, so a listener finds the newest one
      // at the end of the array.
      inventories.push(inventory);
      for (const listener of listeners) listener();
    },
    findEntryImports: async (source) => scanNativeEntryImports(source),
    // Every live package passes here, so tests with this manager say nothing about the checks of
    // live content.
    checkLiveContent: async () => undefined,
  });
  manager.setWorkspace(createPersonalPluginPackageSource());
  const encoder = new TextEncoder();
  return {
    ...{ manager, inventories, listeners, cache, trustStore, vault, fs: vault.fs as MemoryVaultFs },
    // Writes straight to the vault's file system, with a path that starts at the plug-in's folder,
    // such as "clock/main.js".
    write: (path: string, text: string) => vault.fs.write(`.quimbel/plugins/${path}`, encoder.encode(text)),
    /** Each candidate as "folder status", with the codes of its findings. */
    statuses: () =>
      manager.inventory.candidates.map(({ directoryName, status, diagnostics }) =>
        [directoryName, status, ...diagnostics.map(({ code }) => code)].join(" "),
      ),
  };
}

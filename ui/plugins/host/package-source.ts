import type { LiveEnabledIntents } from "../../records/live-plugins/enabled-intent";
import { LIVE_BUNDLE_FILE, PLUGIN_FOLDER } from "../../records/plugin-api/constants";
import type { PluginCandidates, PluginPackageEntry } from "../../vault/data-layer/operations/plugins";
import { PluginHostError } from "../contracts/errors";
import { ScopedVault } from "../services/scoped-vault";

/** How the folder of packages is read. Each call fails once another vault is open, also when it had begun before. */
export interface PersonalPluginPackageSource {
  readonly vaultIdentity: string;
  listCandidates(limit: number): Promise<PluginCandidates>;
  /** Null without a manifest. */
  readManifest(directoryName: string, maxBytes: number): Promise<Uint8Array | null>;
  /** The live plug-in in a folder that holds no package. */
  readLiveBundle(directoryName: string, maxBytes: number): Promise<Uint8Array | null>;
  /** The revision that a revision of a live plug-in has replaced; null when it is the first, or isn't there. */
  readLiveParent(pluginId: string, revision: string): Promise<string | null>;
  /** Whether a revision of a live plug-in came from another device of the person. */
  cameWithSync(pluginId: string, revision: string): Promise<boolean>;
  /** What the person wants of all their devices, by live plug-in. */
  readLiveIntents(): Promise<LiveEnabledIntents>;
  writeLiveIntent(pluginId: string, enabledIntent: boolean): Promise<void>;
  listPackageEntries(
    directoryName: string,
    limits: { readonly maxEntries: number; readonly maxBytes: number },
  ): Promise<{ readonly entries: readonly PluginPackageEntry[]; readonly overflow: boolean }>;
  readPackageFile(directoryName: string, path: string, maxBytes: number): Promise<Uint8Array>;
}

/** The packages of the vault that is open now, or null when it isn't the person's own. */
export function createPersonalPluginPackageSource(): PersonalPluginPackageSource | null {
  const vault = ScopedVault.current();
  if (!vault) return null;
  const read = (directoryName: string, path: string, maxBytes: number) =>
    vault.run((data) => data.readPersonalPluginFile(`${PLUGIN_FOLDER}/${directoryName}/${path}`, maxBytes));
  return Object.freeze<PersonalPluginPackageSource>({
    vaultIdentity: vault.identity,
    listCandidates: (limit) => vault.run((data) => data.listPersonalPluginCandidates(limit)),
    readManifest: async (directoryName, maxBytes) =>
      (await read(directoryName, "manifest.json", maxBytes))?.bytes ?? null,
    readLiveBundle: async (directoryName, maxBytes) =>
      (await read(directoryName, LIVE_BUNDLE_FILE, maxBytes))?.bytes ?? null,
    readLiveParent: (pluginId, revision) =>
      vault.run(async (data) => (await data.readLivePluginRevision(pluginId, revision))?.parentRevision ?? null),
    cameWithSync: (pluginId, revision) => vault.run((data) => data.cameLivePluginWithSync(pluginId, revision)),
    readLiveIntents: () => vault.run((data) => data.getLivePluginEnabledIntents()),
    writeLiveIntent: (pluginId, enabledIntent) =>
      vault.run((data) => data.setLivePluginEnabledIntent({ pluginId, enabledIntent })),
    listPackageEntries: (directoryName, limits) =>
      vault.run((data) => data.listPersonalPluginPackage(directoryName, limits)),
    readPackageFile: async (directoryName, path, maxBytes) => {
      const file = await read(directoryName, path, maxBytes);
      if (file) return file.bytes;
      throw new PluginHostError("package.missing-file", `Missing plugin package file "${path}".`);
    },
  });
}

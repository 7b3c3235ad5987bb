import type { PluginCandidates, PluginPackageEntry } from "../../vault/data-layer/operations/raw-files";
import {
  assertWorkspaceScopeCurrent,
  getWorkspaceScope,
  type WorkspaceScope,
} from "../../vault/data-layer/workspace-scope";
import { PluginHostError } from "../contracts/errors";
import { PLUGIN_FOLDER } from "../plugin-api/records/constants";

/** How the folder of packages is read. Each call fails once another vault is open, also when it had begun before. */
export interface PersonalPluginPackageSource {
  readonly vaultIdentity: string;
  listCandidates(limit: number): Promise<PluginCandidates>;
  /** Null without a manifest. */
  readManifest(directoryName: string, maxBytes: number): Promise<Uint8Array | null>;
  listPackageEntries(
    directoryName: string,
    limits: { readonly maxEntries: number; readonly maxBytes: number },
  ): Promise<{ readonly entries: readonly PluginPackageEntry[]; readonly overflow: boolean }>;
  readPackageFile(directoryName: string, path: string, maxBytes: number): Promise<Uint8Array>;
}

/** The packages of the vault that is open now, or null when it isn't the person's own. */
export function createPersonalPluginPackageSource(): PersonalPluginPackageSource | null {
  const scope = getWorkspaceScope();
  const { context, dataLayer } = scope;
  if (context.kind !== "personal" || !dataLayer) return null;
  const vaultIdentity = requireVaultIdentity(scope);
  const read = (directoryName: string, path: string, maxBytes: number) =>
    whileCurrent(scope, () => dataLayer.readPersonalPluginFile(`${PLUGIN_FOLDER}/${directoryName}/${path}`, maxBytes));
  return Object.freeze<PersonalPluginPackageSource>({
    vaultIdentity,
    listCandidates: (limit) => whileCurrent(scope, () => dataLayer.listPersonalPluginCandidates(limit)),
    readManifest: async (directoryName, maxBytes) =>
      (await read(directoryName, "manifest.json", maxBytes))?.bytes ?? null,
    listPackageEntries: (directoryName, limits) =>
      whileCurrent(scope, () => dataLayer.listPersonalPluginPackage(directoryName, limits)),
    readPackageFile: async (directoryName, path, maxBytes) => {
      const file = await read(directoryName, path, maxBytes);
      if (file) return file.bytes;
      throw new PluginHostError("package.missing-file", `Missing plugin package file "${path}".`);
    },
  });
}

/** The name under which this device keeps what belongs to plug-ins of the vault. */
export function requireVaultIdentity({ dataLayer }: WorkspaceScope): string {
  const identity = dataLayer?.getPersonalPluginVaultIdentity();
  if (identity) return identity;
  throw new PluginHostError("plugin-vault-identity-unavailable", "Personal vault identity is unavailable.");
}

/** Runs work on the data of one vault. Its answer is dropped when another vault was opened meanwhile. */
export async function whileCurrent<T>(scope: WorkspaceScope, work: () => Promise<T>): Promise<T> {
  assertWorkspaceScopeCurrent(scope);
  const result = await work();
  assertWorkspaceScopeCurrent(scope);
  return result;
}

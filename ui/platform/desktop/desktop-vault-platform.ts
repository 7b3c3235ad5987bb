import type { QuimbelNative } from "../../../shared/bridge/objects";
import type { RecentVault, VaultBridge, VaultSelection } from "../../../shared/bridge/vault";
import type { IVaultFs, IVaultWatcher } from "../../../shared/fs/types";
import { wrapVaultBridge } from "./vault-bridge";

/** Other parts of the interface file what they keep for each vault under the identity they find here. */
const ACTIVE_VAULT_KEY = "quimbel-active-vault";

/** Which folder is the vault: choosing it, the ones before, and the way to its files. */
export interface DesktopVaultPlatform {
  status(): Promise<VaultSelection | null>;
  /** `null` when the person dismissed the dialog. */
  select(): Promise<VaultSelection | null>;
  forgetShareFolder(): Promise<void>;
  pickSetupFolder(segments: readonly string[]): Promise<{ identity: string; fs: IVaultFs } | null>;
  activateSetupFolder(identity: string): Promise<VaultSelection>;
  cancelSetupFolder(): Promise<void>;
  listRecent(): Promise<readonly RecentVault[]>;
  activateRecent(identity: string): Promise<VaultSelection>;
  hasRecent(identity: string): Promise<boolean>;
  forgetRecent(identity: string): Promise<void>;
  renameRecent(identity: string, name: string): Promise<void>;
  revealRecent(identity: string): Promise<void>;
  /** Puts the path of the vault's folder on the clipboard. */
  copyRecentPath(identity: string): Promise<void>;
  /** The selected vault with the way to its files; fails when none is selected. */
  createAdapters(): Promise<{ selection: VaultSelection; fs: IVaultFs; watcher: IVaultWatcher }>;
}

export interface DesktopVaultPorts {
  readonly createFs: (identity: string) => IVaultFs;
  readonly createWatcher: (identity: string) => IVaultWatcher;
  readonly store: Pick<Storage, "setItem">;
}

/** The host's vault operations, as the page finds them. */
export function getDesktopVaultBridge(): VaultBridge {
  const bridge = globalThis.quimbelNative?.vault;
  if (!bridge) throw new Error("The desktop vault bridge is unavailable.");
  return bridge;
}

/** The identity of the selected vault; fails when none is selected. */
export async function requireSelection(vault: Pick<QuimbelNative["vault"], "status">): Promise<VaultSelection> {
  const selection = await vault.status();
  if (!selection) throw new Error("No native desktop vault folder is selected.");
  return selection;
}

export function createDesktopVaultPlatform(ports: DesktopVaultPorts): DesktopVaultPlatform {
  function remembered(selection: VaultSelection): VaultSelection;
  function remembered(selection: VaultSelection | null): VaultSelection | null;
  function remembered(selection: VaultSelection | null): VaultSelection | null {
    if (!selection) return null;
    try {
      ports.store.setItem(ACTIVE_VAULT_KEY, selection.identity);
    } catch {
      // The vault opens all the same.
    }
    return Object.freeze({ ...selection });
  }
  const bridge = () => wrapVaultBridge(getDesktopVaultBridge());
  const status = async () => remembered(await bridge().status());

  return Object.freeze<DesktopVaultPlatform>({
    status,
    select: async () => remembered(await bridge().select()),
    forgetShareFolder: async () => bridge().forgetShareFolder(),
    async pickSetupFolder(segments) {
      const folder = await bridge().pickSetupFolder(segments);
      return folder && { identity: folder.identity, fs: ports.createFs(folder.identity) };
    },
    activateSetupFolder: async (identity) => remembered(await bridge().activateSetupFolder(identity)),
    cancelSetupFolder: async () => bridge().cancelSetupFolder(),
    listRecent: async () => bridge().listRecent(),
    activateRecent: async (identity) => remembered(await bridge().activateRecent(identity)),
    hasRecent: async (identity) => bridge().hasRecent(identity),
    forgetRecent: async (identity) => bridge().forgetRecent(identity),
    renameRecent: async (identity, name) => bridge().renameRecent(identity, name),
    async revealRecent(identity) {
      const reply = await bridge().revealRecent(identity);
      if (reply.status !== "opened") throw new Error(reply.message || "Could not show the folder.");
    },
    copyRecentPath: async (identity) => bridge().copyRecentPath(identity),
    async createAdapters() {
      const selection = await requireSelection({ status });
      const { identity } = selection;
      return { selection, fs: ports.createFs(identity), watcher: ports.createWatcher(identity) };
    },
  });
}

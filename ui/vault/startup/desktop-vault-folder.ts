import type { IVaultFs } from "../../../shared/fs/types";
import { type DeviceStore, ONBOARDING_CHOICE_KEY, writeDeviceKey } from "./device-keys";
import type { DesktopVaultPort, DesktopVaultSelection } from "./ports";
import { type EstablishedWorkspace, VAULT_FOLDER_CHANGED, type VaultFolderChoice } from "./vault-folder";

/** Lets the person choose the vault's folder; fails with an abort error when they cancel. */
export async function requestDesktopVaultFolder(
  vault: Pick<DesktopVaultPort, "select">,
  window: EventTarget,
): Promise<void> {
  if (!(await vault.select())) throw cancelled();
  window.dispatchEvent(new CustomEvent(VAULT_FOLDER_CHANGED, { detail: { handle: null } }));
}

/** The set-up of a shared workspace in a folder, before the application switches to it. */
export interface DesktopSetupPort {
  pickSetupFolder(segments: readonly string[]): Promise<{ identity: string; fs: IVaultFs } | null>;
  cancelSetupFolder(): Promise<unknown>;
  activateSetupFolder(identity: string): Promise<DesktopVaultSelection>;
  renameRecent(identity: string, name: string): Promise<unknown>;
}

export interface DesktopSetupPorts {
  readonly vault: DesktopSetupPort;
  readonly store: DeviceStore;
  /** Stores everything pending and stops input, until resumed. */
  quiesceForVaultSwitch(): Promise<{ resume(): void | Promise<void> }>;
}

export async function chooseDesktopVaultFolder<T extends EstablishedWorkspace>(
  establish: (fs: IVaultFs) => Promise<T>,
  segments: readonly string[],
  { vault, store, quiesceForVaultSwitch }: DesktopSetupPorts,
): Promise<VaultFolderChoice<T>> {
  const folder = await vault.pickSetupFolder(segments);
  if (!folder) throw cancelled();
  const { identity, fs } = folder;
  let result: T;
  try {
    result = await establish(fs);
  } catch (error) {
    await vault.cancelSetupFolder().catch(() => {});
    throw error;
  }
  return {
    result,
    record: { kind: "desktop", key: identity },
    async activate() {
      const pause = await quiesceForVaultSwitch();
      try {
        await vault.activateSetupFolder(identity);
      } catch (error) {
        await pause.resume();
        throw error;
      }
      // The name is only what the list of recent vaults shows.
      await vault.renameRecent(identity, result.display.name).catch(() => {});
      writeDeviceKey(store, ONBOARDING_CHOICE_KEY, null);
    },
  };
}

function cancelled(): DOMException {
  return new DOMException("Folder selection cancelled.", "AbortError");
}

import type { IVaultFs } from "../../../shared/fs/types";
import { type DeviceStore, ONBOARDING_CHOICE_KEY, writeDeviceKey } from "./device-keys";
import type { DesktopVaultPort, DesktopVaultSelection } from "./ports";

/** Sent on the window after a folder was chosen; `detail.handle` is the browser's handle of it, or null. */
export const VAULT_FOLDER_CHANGED = "quimbel:vault-folder-changed";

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

/** What `establish` has to tell of the workspace that it built. */
export interface EstablishedWorkspace {
  readonly display: { readonly name: string };
}

/** A workspace that stands in a folder of its own and waits to be switched to. */
export interface VaultFolderChoice<T> {
  readonly result: T;
  /** How the folder is found again. */
  readonly record: { readonly kind: "android" | "desktop" | "browser"; readonly key: string };
  /** Makes the folder the vault; the caller reloads the window. */
  activate(): Promise<void>;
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

import type { ToastOptions } from "../kit/toast";
import type { PageId } from "../records/workspace/core-pages";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../vault/startup/device-keys";

/** Left by a vault switch for the window that opens the other vault. */
export const SWITCHED_KEY = "quimbel-switched-vault";

export interface SwitchedVaultPorts {
  readonly session: DeviceStore;
  /** Whether the vault that is open now syncs. */
  isSynced(): Promise<boolean>;
  showToast(options: ToastOptions): void;
  navigate(pageId: PageId, params: Readonly<Record<string, unknown>>): void;
}

/** Says once after a switch that the vault doesn't sync, since the one before may have. */
export async function showSwitchedVaultToast(ports: SwitchedVaultPorts): Promise<void> {
  const { session, showToast, navigate } = ports;
  if (readDeviceKey(session, SWITCHED_KEY) === null) return;
  writeDeviceKey(session, SWITCHED_KEY, null);
  if (await ports.isSynced()) return;
  showToast({
    message: "Sync is not configured for this vault. Set it up in Settings → Sync.",
    action: { label: "Open sync settings", onClick: () => navigate("settings", { section: "sync" }) },
    duration: 10_000,
  });
}

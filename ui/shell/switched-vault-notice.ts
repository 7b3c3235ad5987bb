import {
  ACTIVE_VAULT_KEY,
  type DeviceStore,
  readDeviceKey,
  SYNC_META_KEY,
  writeDeviceKey,
} from "../vault/startup/device-keys";
import type { ToastOptions } from "./kit/toast";

/** Left by a vault switch for the window that opens the other vault. */
export const SWITCHED_KEY = "quimbel-switched-vault";

export interface SwitchedVaultPorts {
  readonly session: DeviceStore;
  readonly device: DeviceStore;
  showToast(options: ToastOptions): void;
  navigate(pageId: string, params: Readonly<Record<string, unknown>>): void;
}

/** Says once after a switch that the vault doesn't sync, since the one before may have. */
export function showSwitchedVaultToast({ session, device, showToast, navigate }: SwitchedVaultPorts): void {
  if (readDeviceKey(session, SWITCHED_KEY) === null) return;
  writeDeviceKey(session, SWITCHED_KEY, null);
  if (syncsActiveVault(device)) return;
  showToast({
    message: "Sync is not configured for this vault. Set it up in Settings → Sync.",
    action: { label: "Open sync settings", onClick: () => navigate("settings", { section: "sync" }) },
    duration: 10_000,
  });
}

function syncsActiveVault(device: DeviceStore): boolean {
  const key = readDeviceKey(device, ACTIVE_VAULT_KEY);
  try {
    const records = JSON.parse(readDeviceKey(device, SYNC_META_KEY) ?? "{}") as Record<string, { vaultId?: unknown }>;
    return key !== null && Object.hasOwn(records, key) && Boolean(records[key]?.vaultId);
  } catch {
    return false;
  }
}

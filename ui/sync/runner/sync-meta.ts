import { isPlainObject } from "../../../shared/json/values";
import {
  ACTIVE_VAULT_KEY,
  type DeviceStore,
  readDeviceKey,
  SYNC_META_KEY,
  writeDeviceKey,
} from "../../vault/startup/device-keys";

/** What this device remembers of the open vault's sync, to tell people without asking the server. */
export interface SyncMeta {
  readonly vaultId: string;
  readonly serverUrl: string;
  readonly vaultName: string | null;
}

export function getSyncMeta(store: DeviceStore): SyncMeta | null {
  const key = readDeviceKey(store, ACTIVE_VAULT_KEY);
  const records = readRecords(store);
  const meta = key !== null && Object.hasOwn(records, key) ? records[key] : null;
  if (!isPlainObject(meta) || typeof meta["vaultId"] !== "string" || typeof meta["serverUrl"] !== "string") return null;
  const { vaultId, serverUrl, vaultName } = meta;
  return { vaultId, serverUrl, vaultName: typeof vaultName === "string" ? vaultName : null };
}

/** Null forgets it. */
export function setSyncMeta(store: DeviceStore, meta: SyncMeta | null): void {
  const key = readDeviceKey(store, ACTIVE_VAULT_KEY);
  if (key === null) return;
  const { [key]: _, ...others } = readRecords(store);
  const records = meta ? { ...others, [key]: meta } : others;
  writeDeviceKey(store, SYNC_META_KEY, Object.keys(records).length > 0 ? JSON.stringify(records) : null);
}

function readRecords(store: DeviceStore): Record<string, unknown> {
  try {
    const records: unknown = JSON.parse(readDeviceKey(store, SYNC_META_KEY) ?? "{}");
    return isPlainObject(records) ? { ...records } : {};
  } catch {
    return {};
  }
}

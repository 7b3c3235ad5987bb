import { isPlainObject } from "../../../shared/json/values";
import type { IStateStore } from "../../platform/state-store";
import { SYNC_META_KEY } from "../../vault/startup/device-keys";

/** What this device remembers of a folder's sync, to tell people without asking the server. */
export interface SyncMeta {
  readonly vaultId: string;
  readonly serverUrl: string;
  readonly vaultName: string | null;
}

/** Folders go by the key that this device knows them under. */
export async function readSyncMeta(device: IStateStore, folderKey: string): Promise<SyncMeta | null> {
  const meta = await device.get(folderKey, SYNC_META_KEY);
  if (!isPlainObject(meta) || typeof meta["vaultId"] !== "string" || typeof meta["serverUrl"] !== "string") return null;
  const { vaultId, serverUrl, vaultName } = meta;
  return { vaultId, serverUrl, vaultName: typeof vaultName === "string" ? vaultName : null };
}

/** Null forgets it. */
export function writeSyncMeta(device: IStateStore, folderKey: string, meta: SyncMeta | null): Promise<void> {
  return meta ? device.put(folderKey, SYNC_META_KEY, meta) : device.delete(folderKey, SYNC_META_KEY);
}

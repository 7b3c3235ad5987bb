import type { IVaultFs } from "../../../../shared/fs/types";
import type { VaultDataLayer } from "../../data-layer/vault-data-layer";
import type { DeviceStore } from "../../startup/device-keys";
import type { VaultStorageConfig } from "../../startup/storage-config";
import type { AndroidBackend, AndroidVaultBinding } from "../binding-records";
import type { AndroidVaultBindings } from "../vault-bindings";
import type { ValidationCheckpoint } from "./controls";

/** A change as if another device had made it. */
export interface ValidationRevision {
  readonly path: string;
  /** Null for a deletion. */
  readonly bytes: Uint8Array<ArrayBuffer> | null;
}

export interface BurstResult {
  readonly revisionCount: number;
  readonly uniquePathCount: number;
  readonly plaintextByteCount: number;
  readonly delivery: "live-burst" | "catch-up-page";
  /** All of it is in the vault, and stays there whatever happens next. */
  readonly pageDurable: boolean;
}

/** Takes changes in as sync does. */
export interface BurstReceiver {
  receive(revisions: readonly ValidationRevision[], delivery: BurstResult["delivery"]): Promise<BurstResult>;
  stop(): Promise<void>;
}

export interface ValidationPorts {
  readonly store: DeviceStore;
  readonly bindings: Pick<AndroidVaultBindings, "getAndroidStorageAccessState">;
  /** Of the open vault. */
  storage(): VaultStorageConfig | null;
  data(): VaultDataLayer;
  /** Leaves the restart to the caller. */
  switchBackend(backend: AndroidBackend): Promise<AndroidVaultBinding>;
  createReceiver(checkpoint: (name: ValidationCheckpoint) => Promise<void>): Promise<BurstReceiver>;
  counters(): Readonly<Record<string, number>>;
}

/** What came in and is still to be kept of what it replaces. */
export function pendingWork({ counters }: Pick<ValidationPorts, "counters">) {
  const { [PENDING_ITEMS]: items = 0, [PENDING_BYTES]: bytes = 0 } = counters();
  return { items, bytes };
}

export const PENDING_ITEMS = "sync.preimage_pending_items";
export const PENDING_BYTES = "sync.preimage_pending_bytes";

export function filesOf(ports: Pick<ValidationPorts, "storage">): IVaultFs {
  const fs = ports.storage()?.fs;
  if (!fs) throw new Error("Android validation storage adapter is unavailable.");
  return fs;
}

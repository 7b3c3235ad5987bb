import type { FileSyncSubscribe, VaultServerFrame } from "../../shared/account/vault-frames";
import type { SyncStateStore } from "../../ui/sync/records/state-store";
import type { SyncedVault } from "../../ui/sync/records/synced-vault";

/** What a device gives its engine. */
export interface EnginePorts {
  readonly vaultId: string;
  readonly deviceId: string;
  readonly vaultKey: Uint8Array;
  readonly vault: SyncedVault;
  readonly state: SyncStateStore;
  send(message: object | Uint8Array): Promise<void>;
  now(): number;
  setTimer(work: () => void, ms: number): unknown;
  clearTimer(timer: unknown): void;
  randomBytes(count: number): Uint8Array;
}

/** What the model asks of an engine. */
export interface ModelEngine {
  start(): Promise<void>;
  look(paths: readonly string[]): void;
  /** What goes first over a new line, but for what only the account knows. */
  buildSubscribe(vaultKey: string): Promise<readonly FileSyncSubscribe[]>;
  setConnected(isConnected: boolean): void;
  handleServerMessage(frame: VaultServerFrame): void | Promise<void>;
}

export type CreateEngine = (ports: EnginePorts) => ModelEngine;

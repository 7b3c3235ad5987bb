import type { StorageAvailability } from "../../../shared/fs/types";
import type { AndroidBackend } from "./binding-records";

/** How the vault's storage is doing since the interface started. */
export interface AndroidStorageRuntimeState {
  /** How far a switch of access is. */
  readonly transition?: "waiting-permission" | "saving" | "checking" | "restarting" | "failed";
  /** The sentence for the person that goes with it. */
  readonly message?: string;
  /** The access that the vault was opened with. */
  readonly activeBackend?: AndroidBackend;
  readonly health?: StorageAvailability;
}

export class AndroidStorageRuntime {
  private current: AndroidStorageRuntimeState = {};
  private readonly listeners = new Set<(state: AndroidStorageRuntimeState) => void>();

  get state(): AndroidStorageRuntimeState {
    return this.current;
  }

  update(changed: AndroidStorageRuntimeState): void {
    this.current = { ...this.current, ...changed };
    for (const listener of [...this.listeners]) listener(this.current);
  }

  onChange(listener: (state: AndroidStorageRuntimeState) => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }
}

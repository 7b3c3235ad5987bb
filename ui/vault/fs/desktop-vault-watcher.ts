import type { VaultFileBridge, VaultWatchBatch } from "../../../shared/bridge/vault";
import type { IVaultWatcher, VaultWatchEvent } from "../../../shared/fs/types";
import { getDesktopVaultBridge } from "../../platform/desktop/desktop-vault-platform";
import { wrapVaultBridge } from "../../platform/desktop/vault-bridge";
import { requireVaultIdentity } from "./desktop-vault-fs";

type Listener = (event: VaultWatchEvent) => void;

/** Hears from the host what changes in the open vault's folder. */
export class DesktopVaultWatcher implements IVaultWatcher {
  private readonly bridge: VaultFileBridge;
  private readonly listeners = new Map<number, Listener>();
  private readonly pending = new Set<Promise<unknown>>();
  private readonly stopListening: () => void;
  private disposal: Promise<void> | null = null;

  constructor(
    private readonly identity: string,
    bridge: VaultFileBridge = getDesktopVaultBridge(),
  ) {
    requireVaultIdentity(identity);
    this.bridge = wrapVaultBridge(bridge);
    this.stopListening = bridge.onWatchBatch((batch) => this.deliver(batch));
  }

  subscribe(root: string, listener: Listener): () => void {
    if (this.disposal) throw new Error("The vault watcher is disposed.");
    let stopped = false;
    let subscriptionId: number | null = null;
    const subscribing = this.bridge.subscribe(this.identity, root).then((id) => {
      if (stopped || this.disposal) return this.unsubscribe(id);
      subscriptionId = id;
      this.listeners.set(id, listener);
    });
    this.track(
      subscribing.catch((error) => {
        console.warn("Changes made outside the application will not show: the folder can't be watched.", error);
      }),
    );
    return () => {
      if (stopped) return;
      stopped = true;
      // Without an id yet, the answer to the subscription ends it.
      if (subscriptionId !== null && this.listeners.delete(subscriptionId))
        this.track(this.unsubscribe(subscriptionId));
    };
  }

  dispose(): Promise<void> {
    this.disposal ??= this.endAll();
    return this.disposal;
  }

  private deliver(batch: VaultWatchBatch): void {
    if (batch.identity !== this.identity) return;
    for (const event of batch.events) this.listeners.get(batch.subscriptionId)?.(event);
  }

  private async endAll(): Promise<void> {
    this.stopListening();
    const ids = [...this.listeners.keys()];
    this.listeners.clear();
    for (const id of ids) this.track(this.unsubscribe(id));
    while (this.pending.size > 0) await Promise.allSettled(this.pending);
  }

  private unsubscribe(id: number): Promise<void> {
    return this.bridge.unsubscribe(this.identity, id);
  }

  private track(request: Promise<unknown>): void {
    // A watch that can't be ended changes nothing for the one who asked.
    const settled = request.catch(() => {}).finally(() => this.pending.delete(settled));
    this.pending.add(settled);
  }
}

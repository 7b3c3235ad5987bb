import type { VaultFileBridge, VaultWatchBatch } from "../../../shared/bridge/vault";
import type { IVaultWatcher, VaultWatchEvent } from "../../../shared/fs/types";
import { getDesktopVaultBridge } from "../../platform/desktop/desktop-vault-platform";
import { wrapVaultBridge } from "../../platform/desktop/vault-bridge";
import { requireVaultIdentity } from "./desktop-vault-fs";

type Listener = (event: VaultWatchEvent) => void;

/** Everybody who follows one folder. */
interface FolderWatch {
  readonly listeners: Set<Listener>;
  /** That of the host, once it watches the folder. */
  id: number | null;
}

/**
 * Hears from the host what changes in the open vault's folder. All who follow the same folder share one watch: who comes
 * later needn't wait until it stands, and so misses nothing.
 */
export class DesktopVaultWatcher implements IVaultWatcher {
  private readonly bridge: VaultFileBridge;
  private readonly watches = new Map<string, FolderWatch>();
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
    const watch = this.watches.get(root) ?? this.begin(root);
    const hear: Listener = (event) => listener(event);
    watch.listeners.add(hear);
    return () => {
      if (watch.listeners.delete(hear) && watch.listeners.size === 0) this.end(root, watch);
    };
  }

  dispose(): Promise<void> {
    this.disposal ??= this.endAll();
    return this.disposal;
  }

  private begin(root: string): FolderWatch {
    const watch: FolderWatch = { listeners: new Set(), id: null };
    this.watches.set(root, watch);
    const subscribing = this.bridge.subscribe(this.identity, root).then((id) => {
      if (this.watches.get(root) !== watch) return this.unsubscribe(id);
      watch.id = id;
    });
    this.track(
      subscribing.catch((error) => {
        // Whoever comes next tries again.
        if (this.watches.get(root) === watch) this.watches.delete(root);
        console.warn("Changes made outside the application will not show: the folder can't be watched.", error);
      }),
    );
    return watch;
  }

  /** Without an id yet, the host's answer ends it. */
  private end(root: string, watch: FolderWatch): void {
    if (this.watches.get(root) !== watch) return;
    this.watches.delete(root);
    if (watch.id !== null) this.track(this.unsubscribe(watch.id));
  }

  private deliver({ identity, subscriptionId, events }: VaultWatchBatch): void {
    if (identity !== this.identity) return;
    for (const { id, listeners } of [...this.watches.values()]) {
      if (id !== subscriptionId) continue;
      for (const event of events) for (const listener of [...listeners]) tell(listener, event);
    }
  }

  private async endAll(): Promise<void> {
    this.stopListening();
    for (const [root, watch] of [...this.watches]) this.end(root, watch);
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

/** One who fails keeps nothing from the others. */
function tell(listener: Listener, event: VaultWatchEvent): void {
  try {
    listener(event);
  } catch (error) {
    console.error("A change in the vault's folder was missed:", error);
  }
}

/*
 * Gathers file events from the vault and sends them to one window in batches. An entry is put into
 * the map before the host's watch stands, its events pile up in pending, and a single setImmediate
 * sends off what has come together by then. The map decides what is live: once an entry is gone
 * from it, a batch already scheduled is dropped as well.
 */
import { VAULT_IPC } from "../../shared/bridge/channels";
import type { VaultWatchBatch } from "../../shared/bridge/vault";
import type { VaultWatchEvent } from "../../shared/fs/types";
import type { WindowContents } from "../platform/ports";
import type { VaultHost } from "./vault-host";

interface Subscription {
  readonly identity: string;
  /** Events that the window hasn't got yet. */
  pending: VaultWatchEvent[];
  /** Ends the watch; `null` until it stands. */
  unsubscribe: (() => void) | null;
  scheduled: boolean;
}

/** The watches that one window has asked for. */
export class WatchSubscriptions {
  private readonly subscriptions = new Map<number, Subscription>();
  private lastId = 0;

  constructor(
    private readonly host: VaultHost,
    private readonly window: WindowContents,
  ) {}

  async subscribe(identity: unknown, root: unknown): Promise<number> {
    const id = ++this.lastId;
    const subscription: Subscription = { identity: String(identity), pending: [], unsubscribe: null, scheduled: false };
    // What happens while the watch is set up waits here.
    this.subscriptions.set(id, subscription);
    try {
      const end = await this.host.withIdentity(identity, (files) =>
        files.subscribe(root, (event) => {
          subscription.pending.push(event);
          this.schedule(id, subscription);
        }),
      );
      // endAll may have emptied the map during the await. It found no unsubscribe to call yet, so
      // the new watch is ended here.
      if (this.subscriptions.get(id) !== subscription) end();
      subscription.unsubscribe = end;
      // Events that came during setup scheduled nothing, because unsubscribe was still null.
      // Without this call they would wait for the next event.
      this.schedule(id, subscription);
      return id;
    } catch (error) {
      this.subscriptions.delete(id);
      throw error;
    }
  }

  unsubscribe(identity: unknown, id: unknown): void {
    if (!Number.isSafeInteger(id) || (id as number) < 1) throw new TypeError("Invalid watcher subscription.");
    const subscription = this.subscriptions.get(id as number);
    // Ending a watch twice, or after endAll, does nothing.
    if (!subscription) return;
    if (subscription.identity !== identity) throw new Error("Watcher subscription belongs to another vault session.");
    this.subscriptions.delete(id as number);
    subscription.unsubscribe?.();
  }

  endAll(): void {
    for (const subscription of this.subscriptions.values()) subscription.unsubscribe?.();
    this.subscriptions.clear();
  }

  private schedule(id: number, subscription: Subscription): void {
    if (!subscription.unsubscribe || subscription.scheduled || subscription.pending.length === 0) return;
    subscription.scheduled = true;
    // Later than any pending reply: the window drops batches of a subscription whose id it hasn't got yet.
    setImmediate(() => {
      subscription.scheduled = false;
      if (this.subscriptions.get(id) !== subscription || this.window.isDestroyed()) return;
      // The frozen array goes out, so pending needs a new one at once: a later push to the frozen
      // one would throw.
      const events = Object.freeze(subscription.pending);
      subscription.pending = [];
      const batch: VaultWatchBatch = { identity: subscription.identity, subscriptionId: id, events };
      this.window.send(VAULT_IPC.watchBatch, Object.freeze(batch));
    });
  }
}

/*
 * Turns the changes that the plugin tells of into events for any number of subscribers. The first
 * subscriber starts an observation, the last one to leave ends it through dispose, and `ending`
 * makes a new start wait until the old end is over. Native events pass through handleNativeEvent,
 * which drops the application's own changes as far as they can be told apart.
 */
import type { IVaultWatcher, VaultWatchEvent } from "../../../shared/fs/types";
import type { MobileListener } from "../../platform/mobile/mobile-shell";
import type { SafChange, SafPlugin } from "./saf-plugin";
import { mapSafUriToVaultPath, ROOT_MARKER } from "./saf-uris";

/** Hears from Android what changes in a granted folder. */
export class AndroidSafWatcher implements IVaultWatcher {
  private readonly subscribers = new Set<(event: VaultWatchEvent) => void>();
  /** What stops the observation that all subscribers share. */
  private stop: (() => Promise<void>) | null = null;
  /** The end of the observation before, while that lasts. */
  private ending: Promise<void> | null = null;

  constructor(
    private readonly plugin: SafPlugin,
    private readonly treeUri: string,
    private readonly fs: { isRecentAppSafActivityForRootMarker(): boolean },
  ) {}

  subscribe(_root: string, listener: (event: VaultWatchEvent) => void): () => void {
    // The same function may subscribe twice.
    const subscriber = (event: VaultWatchEvent) => listener(event);
    this.subscribers.add(subscriber);
    this.stop ??= this.start();
    // A second call finds the subscriber gone and does nothing. The last to leave doesn't wait for
    // the observation to end.
    return () => {
      if (!this.subscribers.delete(subscriber) || this.subscribers.size > 0) return;
      void this.dispose();
    };
  }

  /**
   * The fields are reset before anything is awaited, so somebody who subscribes meanwhile gets a
   * new observation. A call while an end is going on waits for it as well.
   */
  async dispose(): Promise<void> {
    const { stop } = this;
    this.subscribers.clear();
    this.stop = null;
    if (stop) {
      const ending = stop().finally(() => {
        // A later end may have taken the field by now, and must not be wiped out.
        if (this.ending === ending) this.ending = null;
      });
      this.ending = ending;
    }
    await this.ending;
  }

  /** The bridge has one observation for all: the end of the last one would end a new one, too. */
  private start(): () => Promise<void> {
    if (!this.ending) return this.observe();
    const observed = this.ending.then(() => this.observe());
    // If everybody leaves before the delayed start has happened, the stop waits for that start and
    // then undoes it.
    return async () => (await observed)();
  }

  private observe(): () => Promise<void> {
    const { plugin, treeUri } = this;
    // The listener is asked for before the observation starts, so that early changes find it. If
    // either fails, it is a warning and subscribing still works.
    const listening = Promise.resolve(plugin.addListener("safChanged", (change) => this.handleNativeEvent(change)));
    const observing = plugin.startObserving({ treeUri });
    const warn = (error: unknown) => console.warn("Changes of other programs are only found by looking", error);
    listening.catch(warn);
    observing.catch(warn);
    return async () => {
      // Waits for the start to be settled, whatever came of it, so that the stop can't overtake
      // it.
      await observing.catch(() => {});
      await plugin.stopObserving({}).catch(warn);
      await listening.then((listener: MobileListener) => listener.remove()).catch(warn);
    };
  }

  handleNativeEvent({ selfChange, changedUri }: SafChange): void {
    if (selfChange) return;
    const path = mapSafUriToVaultPath(this.treeUri, changedUri);
    if (path === ROOT_MARKER && this.fs.isRecentAppSafActivityForRootMarker()) return;
    // Goes through a copy, since a subscriber may leave or join while it is being told.
    for (const subscriber of [...this.subscribers]) {
      try {
        subscriber({ type: "modified", path });
      } catch (error) {
        console.warn("A change of the vault could not be followed", error);
      }
    }
  }
}

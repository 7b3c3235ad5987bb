import { cardAssetPath } from "./asset-path";
import { canvasTargetKey, type ItemTarget } from "./targets";

/** What cards hear of the open vault. Both calls answer with what ends them. */
export interface CardChangeSource {
  /** Each call of the listener brings the ids of the notes that changed together. */
  subscribeChanges(listener: (noteIds: readonly string[]) => void): () => void;
  onVaultFileChange(path: string, listener: () => void): () => void;
}

/**
 * Tells the cards of one page that their note or file changed. A card reads the revision of its target as the
 * version of what it shows, and draws again when its listener is called.
 */
export interface ItemCardChangeHub {
  /** Begins to hear of changed notes. */
  start(): void;
  /** The answer removes the listener. */
  subscribe(target: ItemTarget | null, listener: () => void): () => void;
  getRevision(target: ItemTarget | null): number;
  /** Watches a file until everyone who asked for it let go. */
  retainAsset(path: string): () => void;
  /** Ends everything. Later calls do nothing. */
  destroy(): void;
}

export function createItemCardChangeHub(source: CardChangeSource): ItemCardChangeHub {
  const listeners = new Map<string, Set<() => void>>();
  const revisions = new Map<string, number>();
  const watches = new Map<string, { holders: number; stop: () => void }>();
  let stopNoteChanges: (() => void) | null = null;
  let isDestroyed = false;

  const bump = (key: string) => {
    if (isDestroyed) return;
    revisions.set(key, (revisions.get(key) ?? 0) + 1);
    // A copy: a listener may leave while it is called.
    for (const listener of [...(listeners.get(key) ?? [])]) listener();
  };

  return {
    start() {
      if (isDestroyed || stopNoteChanges) return;
      stopNoteChanges = source.subscribeChanges((noteIds) => {
        for (const id of new Set(noteIds)) {
          const key = id ? canvasTargetKey({ kind: "meta", id }) : "";
          if (listeners.has(key)) bump(key);
        }
      });
    },

    subscribe(target, listener) {
      const key = canvasTargetKey(target);
      if (isDestroyed || !key || typeof listener !== "function") return () => {};
      const own = listeners.get(key) ?? new Set();
      listeners.set(key, own.add(listener));
      return () => {
        own.delete(listener);
        if (own.size === 0 && listeners.get(key) === own) listeners.delete(key);
      };
    },

    getRevision: (target) => revisions.get(canvasTargetKey(target)) ?? 0,

    retainAsset(value) {
      const path = cardAssetPath(value);
      if (isDestroyed || !path) return () => {};
      const watch = watches.get(path) ?? {
        holders: 0,
        stop: source.onVaultFileChange(path, () => bump(canvasTargetKey({ kind: "asset", path }))),
      };
      watch.holders += 1;
      watches.set(path, watch);
      let isReleased = false;
      return () => {
        if (isReleased || isDestroyed) return;
        isReleased = true;
        watch.holders -= 1;
        if (watch.holders > 0) return;
        watches.delete(path);
        watch.stop();
      };
    },

    destroy() {
      if (isDestroyed) return;
      isDestroyed = true;
      stopNoteChanges?.();
      for (const watch of watches.values()) watch.stop();
      for (const store of [listeners, revisions, watches]) store.clear();
    },
  };
}

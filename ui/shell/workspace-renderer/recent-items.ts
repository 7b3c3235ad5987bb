import { splitPath } from "../../../shared/fs/paths";
import type { PageId } from "../../records/workspace/core-pages";
import { shownPath } from "../../records/workspace/item-identity";
import type { PageParams } from "../../records/workspace/layout";
import type { PathMove } from "../../records/workspace/navigation-paths";
import {
  moveRecentItems,
  normalizeRecentItem,
  type RecentItem,
  recentItemKey,
  recentItemParams,
  renameRecentItems,
} from "../../records/workspace/recent-items";
import type { DeviceStore, ItemRecord } from "./ports";

/** How many visits are remembered. */
const MAX_RECENT_ITEMS = 100;

export interface RecentItemsPorts {
  readonly store: DeviceStore;
  /** The key of the open vault; each vault has a list of its own. */
  vaultKey(): string;
  now?(): number;
}

export interface RecentOpen {
  readonly pageId: PageId;
  readonly params: PageParams;
  readonly meta?: ItemRecord | null;
  readonly title?: string;
  readonly openedAt?: number;
}

/** The recently opened items of each vault, on this device. */
export class RecentItems {
  private items: readonly RecentItem[] = [];
  private readUnder: string | null = null;
  private readonly listeners = new Set<() => void>();

  constructor(private readonly ports: RecentItemsPorts) {}

  /** The list, newest first. */
  loadRecentItems(): readonly RecentItem[] {
    const key = this.storageKey();
    if (key !== this.readUnder) {
      this.readUnder = key;
      this.items = this.read(key);
    }
    return this.items;
  }

  /** Puts a visit in front. Pages that show no single item are not remembered. */
  recordRecentOpen({ pageId, params, meta, title, openedAt }: RecentOpen): RecentItem | null {
    const kept = recentItemParams(pageId, params);
    if (!kept) return null;
    const { subdir, filename } = splitPath(shownPath(pageId, kept) ?? "");
    const item: RecentItem = {
      key: recentItemKey(pageId, kept),
      pageId,
      params: kept,
      type: meta?.type || (pageId === "file-preview" ? "file" : pageId),
      title: meta?.title || title || filename || "Untitled",
      subdir: meta?.subdir ?? subdir,
      filename: meta?.filename || filename,
      openedAt: openedAt ?? this.ports.now?.() ?? Date.now(),
    };
    this.save([item, ...this.loadRecentItems().filter(({ key }) => key !== item.key)]);
    return item;
  }

  rewriteRecentItemPaths(moves: readonly PathMove[]): void {
    this.replace(moveRecentItems(this.loadRecentItems(), moves));
  }

  renameRecentItems(keys: ReadonlyMap<string, string>): void {
    this.replace(renameRecentItems(this.loadRecentItems(), keys));
  }

  removeRecentItem(key: string): void {
    this.save(this.loadRecentItems().filter((item) => item.key !== key));
  }

  /** Hears every change of the list. The answer removes the listener. */
  subscribeRecentItems(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private replace(items: readonly RecentItem[]): void {
    if (items !== this.loadRecentItems()) this.save(items);
  }

  private storageKey(): string {
    return `quimbel:recent:${this.ports.vaultKey()}`;
  }

  private read(key: string): readonly RecentItem[] {
    try {
      const stored: unknown = JSON.parse(this.ports.store.getItem(key) ?? "[]");
      const items = (Array.isArray(stored) ? stored : []).flatMap((value) => normalizeRecentItem(value) ?? []);
      return items.sort((a, b) => b.openedAt - a.openedAt).slice(0, MAX_RECENT_ITEMS);
    } catch {
      return [];
    }
  }

  private save(items: readonly RecentItem[]): void {
    this.items = items.slice(0, MAX_RECENT_ITEMS);
    try {
      this.ports.store.setItem(this.storageKey(), JSON.stringify(this.items));
    } catch {
      // A full or closed store costs the list at the next start, not now.
    }
    for (const listener of [...this.listeners]) listener();
  }
}

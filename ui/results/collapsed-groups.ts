import { asPlainObject, type PlainObject } from "../../shared/json/values";
import { type SearchConfig, serializeSearchConfig } from "../records/search/search-config";
import { MAX_COLLAPSED_GROUPINGS } from "./constants";
import type { SearchViewData, SearchViewOptions } from "./contract/options";

/** Stands between the id of a view and the key of its grouping. */
const SEPARATOR = "\u001f";

/** Under what a note or this device keeps the state of a search. */
export function searchNodeViewStateKey(
  config: SearchConfig,
  serialized: string | null,
  explicitKey: string | undefined,
): string {
  if (config.id?.trim()) return `id:${config.id.trim()}`;
  if (explicitKey?.trim()) return explicitKey.trim();
  return `legacy:${fnv1a(serialized ?? serializeSearchConfig(config)).toString(36)}`;
}

/** FNV-1a over UTF-16 units. Stored states rely on it. */
export function fnv1a(text: string): number {
  let hash = 2166136261;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16777619);
  return hash >>> 0;
}

export interface CollapsedGroupsPorts {
  readonly options: SearchViewOptions;
  readonly data: Pick<SearchViewData, "getViewState" | "updateViewState">;
  /** Of this device. */
  readonly store: Pick<Storage, "getItem" | "setItem">;
  readonly now?: () => number;
}

/** Which groups of a search are folded away. The note that holds it remembers them, or else this device. */
export class CollapsedGroups {
  private readonly groups = new Map<string, readonly string[]>();
  private writing: Promise<void> = Promise.resolve();
  private nodeKey = "";

  constructor(private readonly ports: CollapsedGroupsPorts) {}

  /** Takes the groups that a configuration folds, where nothing is known yet. */
  seed(config: SearchConfig): void {
    for (const { id, group } of config.views) {
      const { key, collapsed } = asPlainObject(group);
      if (typeof key !== "string" || !Array.isArray(collapsed)) continue;
      const place = id + SEPARATOR + key;
      if (!this.groups.has(place)) this.groups.set(place, textsOf(collapsed));
    }
  }

  /** Reads what is remembered under a key. True when that is another than before. */
  async load(nodeKey: string): Promise<boolean> {
    if (nodeKey === this.nodeKey) return false;
    this.nodeKey = nodeKey;
    let state: unknown;
    try {
      state = await this.read();
    } catch (error) {
      console.warn("failed to read search-node view state", error);
    }
    if (this.nodeKey !== nodeKey) return false;
    const node = asPlainObject(asPlainObject(asPlainObject(state)["searchNodes"])[nodeKey]);
    for (const [viewId, view] of Object.entries(asPlainObject(node["views"]))) {
      for (const [key, group] of Object.entries(asPlainObject(asPlainObject(view)["collapsedByGroup"]))) {
        const { collapsed } = asPlainObject(group);
        if (Array.isArray(collapsed)) this.groups.set(viewId + SEPARATOR + key, textsOf(collapsed));
      }
    }
    return true;
  }

  /** From now on: what is known stays, and is written there next time. */
  keepUnder(nodeKey: string): void {
    this.nodeKey = nodeKey;
  }

  of(viewId: string, groupBy: string): readonly string[] {
    return this.groups.get(viewId + SEPARATOR + groupBy) ?? [];
  }

  set(viewId: string, groupBy: string, collapsed: readonly string[]): void {
    this.groups.set(viewId + SEPARATOR + groupBy, collapsed);
    this.persist([[viewId, groupBy, collapsed]]);
  }

  persistAll(): void {
    this.persist(
      [...this.groups].flatMap(([place, collapsed]) => {
        const at = place.indexOf(SEPARATOR);
        return at < 0 ? [] : [[place.slice(0, at), place.slice(at + 1), collapsed] as const];
      }),
    );
  }

  /** Resolves once all that was asked for is written. */
  settled(): Promise<void> {
    return this.writing;
  }

  private persist(
    entries: readonly (readonly [viewId: string, groupBy: string, collapsed: readonly string[]])[],
  ): void {
    const { nodeKey } = this;
    const { noteId, viewStateStorageKey } = this.ports.options;
    if (entries.length === 0 || (!noteId && !viewStateStorageKey)) return;
    const updatedAt = (this.ports.now ?? Date.now)();
    const change = (state: unknown): PlainObject => {
      const next = { ...asPlainObject(state) };
      for (const [viewId, groupBy, collapsed] of entries) {
        const groups = openPath(next, ["searchNodes", nodeKey, "views", viewId, "collapsedByGroup"]);
        groups[groupBy] = { collapsed, updatedAt };
        dropOldest(groups);
      }
      return next;
    };
    this.writing = this.writing
      .then(() => this.write(change))
      .catch((error: unknown) => console.warn("failed to persist search-node view state", error));
  }

  private async read(): Promise<unknown> {
    const { noteId, viewStateStorageKey } = this.ports.options;
    if (noteId) return this.ports.data.getViewState(noteId);
    const stored = viewStateStorageKey ? this.ports.store.getItem(viewStateStorageKey) : null;
    return stored ? JSON.parse(stored) : null;
  }

  private async write(change: (state: unknown) => PlainObject): Promise<void> {
    const { noteId, viewStateStorageKey } = this.ports.options;
    if (noteId) {
      await this.ports.data.updateViewState(noteId, change);
      return;
    }
    if (!viewStateStorageKey) return;
    const state = await this.read().catch(() => null);
    this.ports.store.setItem(viewStateStorageKey, JSON.stringify(change(state)));
  }
}

function textsOf(values: readonly unknown[]): string[] {
  return values.filter((value): value is string => typeof value === "string");
}

/** Copies each level on the way, and makes those that are missing. */
function openPath(root: PlainObject, path: readonly string[]): PlainObject {
  let level = root;
  for (const name of path) {
    const copy = { ...asPlainObject(level[name]) };
    level[name] = copy;
    level = copy;
  }
  return level;
}

function dropOldest(groups: PlainObject): void {
  const keys = Object.keys(groups);
  if (keys.length <= MAX_COLLAPSED_GROUPINGS) return;
  const timeOf = (key: string) => Number(asPlainObject(groups[key])["updatedAt"]) || 0;
  const kept = new Set(keys.sort((a, b) => timeOf(b) - timeOf(a)).slice(0, MAX_COLLAPSED_GROUPINGS));
  for (const key of keys) if (!kept.has(key)) delete groups[key];
}

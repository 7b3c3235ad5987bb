import { isPlainObject } from "../../../../shared/json/values";
import { normalizeSearchConfig, type SearchConfig } from "../../../records/search/search-config";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../../vault/startup/device-keys";

/** How the notes list looks: its views, columns, sorting and options. What it lists is no part of it. */
export type ListLayout = Omit<SearchConfig, "query">;

const LAYOUT_KEY = "quimbel:notes-list-layout";

const DEFAULT_LAYOUT: ListLayout = layoutOf({
  activeView: "notes",
  views: [
    {
      id: "notes",
      name: "Notes",
      type: "list",
      columns: [{ key: "title", visible: true }],
      sort: [{ key: "updated", dir: "desc" }],
      group: null,
      options: { listDensity: "standard", keepAtTop: true, controls: "hover" },
    },
  ],
})!;

/** The layout that a stored value or an edited configuration means; null for one without views. */
export function layoutOf(value: unknown): ListLayout | null {
  if (!isPlainObject(value) || !Array.isArray(value["views"]) || value["views"].length === 0) return null;
  const { query: _query, id: _id, ...layout } = normalizeSearchConfig(value);
  return layout as ListLayout;
}

/** The one layout of all folders that have none of their own. This device keeps it. */
export class SharedLayout {
  private layout: ListLayout;

  constructor(private readonly store: DeviceStore) {
    this.layout = layoutOf(parsed(readDeviceKey(store, LAYOUT_KEY))) ?? DEFAULT_LAYOUT;
  }

  get(): ListLayout {
    return this.layout;
  }

  set(layout: ListLayout): void {
    this.layout = layout;
    writeDeviceKey(this.store, LAYOUT_KEY, JSON.stringify(layout));
  }
}

export function parsed(text: string | null): unknown {
  try {
    return text === null ? null : JSON.parse(text);
  } catch {
    return null;
  }
}

import type { LayoutEntry, ResultLayout } from "./contract/layouts";

/** The application's own layouts, in the order of menus. Add yours here. */
export const SEARCH_LAYOUTS: readonly LayoutEntry[] = [
  {
    type: "table",
    title: "table",
    context: "table",
    load: async () => (await import("./table/table-part")).tableLayout,
  },
  {
    type: "board",
    title: "board",
    context: "cards",
    load: async () => (await import("./layouts/board/board-layout")).boardLayout,
  },
  {
    type: "bento",
    title: "cards",
    context: "cards",
    load: async () => (await import("./layouts/bento/bento-layout")).bentoLayout,
  },
  {
    type: "list",
    title: "list",
    context: "list",
    load: async () => (await import("./layouts/list/list-layout")).listLayout,
  },
  {
    type: "calendar",
    title: "calendar",
    context: "table",
    load: async () => (await import("./layouts/calendar/calendar-layout")).calendarLayout,
  },
];

let ofPlugins: readonly LayoutEntry[] = [];
const loaded = new WeakMap<LayoutEntry, ResultLayout<never>>();
const listeners = new Set<() => void>();

/** All layouts that people choose from. */
export function searchLayouts(): readonly LayoutEntry[] {
  return [...SEARCH_LAYOUTS, ...ofPlugins];
}

/** Those that plug-ins add. The same entry means the same layout. */
export function setPluginLayouts(entries: readonly LayoutEntry[]): void {
  ofPlugins = entries;
  for (const listener of [...listeners]) listener();
}

/** Told when layouts came or went. The answer ends that. */
export function onLayoutsChange(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function layoutEntry(type: string): LayoutEntry {
  // A layout of a later version, or of a plug-in that isn't here, is shown as a table, and stays what it is.
  return searchLayouts().find((entry) => entry.type === type) ?? SEARCH_LAYOUTS[0]!;
}

/** A layout whose code has been loaded, or null. */
export function loadedLayout(entry: LayoutEntry): ResultLayout<never> | null {
  return loaded.get(entry) ?? null;
}

export async function loadLayout(entry: LayoutEntry): Promise<void> {
  loaded.set(entry, (await entry.load()) as ResultLayout<never>);
}

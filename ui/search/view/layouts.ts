import type { LayoutEntry, ResultLayout } from "./contract/layouts";

/** The layouts that people choose from, in the order of menus. Add yours here. */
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
    load: async () => (await import("../layouts/board/board-layout")).boardLayout,
  },
  {
    type: "bento",
    title: "cards",
    context: "cards",
    load: async () => (await import("../layouts/bento/bento-layout")).bentoLayout,
  },
  {
    type: "list",
    title: "list",
    context: "list",
    load: async () => (await import("../layouts/list/list-layout")).listLayout,
  },
  {
    type: "calendar",
    title: "calendar",
    context: "table",
    load: async () => (await import("../layouts/calendar/calendar-layout")).calendarLayout,
  },
];

const loaded = new Map<string, ResultLayout<never>>();

export function layoutEntry(type: string): LayoutEntry {
  // A layout of a later version, or of a plug-in that isn't here, is shown as a table, and stays what it is.
  return SEARCH_LAYOUTS.find((entry) => entry.type === type) ?? SEARCH_LAYOUTS[0]!;
}

/** A layout whose code has been loaded, or null. */
export function loadedLayout(entry: LayoutEntry): ResultLayout<never> | null {
  return loaded.get(entry.type) ?? null;
}

export async function loadLayout(entry: LayoutEntry): Promise<void> {
  loaded.set(entry.type, (await entry.load()) as ResultLayout<never>);
}

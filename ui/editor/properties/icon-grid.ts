import type { IconEntry } from "./icon-data";

export interface IconSection {
  readonly title: string;
  readonly entries: readonly IconEntry[];
}

export interface IconItem extends IconEntry {
  readonly index: number;
  readonly row: number;
  readonly section: string;
}

export interface IconRow {
  readonly top: number;
  readonly height: number;
  /** Of a heading; item rows have none. */
  readonly title: string;
  readonly items: readonly IconItem[];
}

export interface IconGridLayout {
  readonly rows: readonly IconRow[];
  readonly items: readonly IconItem[];
  readonly height: number;
}

export const RECENT = "Recent";
const ITEM_HEIGHT = 36;
const HEADING_HEIGHT = 28;

/** Cuts sections into rows, so that only those in view need to be drawn. */
export function layOutIcons(sections: readonly IconSection[], columns: number): IconGridLayout {
  const rows: IconRow[] = [];
  const items: IconItem[] = [];
  let top = 0;
  const addRow = (height: number, title: string, rowItems: readonly IconItem[]) => {
    rows.push({ top, height, title, items: rowItems });
    top += height;
  };
  for (const { title, entries } of sections) {
    if (entries.length === 0) continue;
    if (title) addRow(HEADING_HEIGHT, title, []);
    for (let from = 0; from < entries.length; from += columns) {
      const row = rows.length;
      const rowItems = entries
        .slice(from, from + columns)
        .map((entry, at) => ({ ...entry, index: items.length + at, row, section: title }));
      items.push(...rowItems);
      addRow(ITEM_HEIGHT, "", rowItems);
    }
  }
  return { rows, items, height: top };
}

/** The place of an icon among the items, rather in its own section than among the recent ones; 0 when it has none. */
export function indexOfIcon({ items }: IconGridLayout, ref: string): number {
  const found = items.filter((item) => item.ref === ref);
  const item = found.find(({ section }) => section !== RECENT) ?? found[0] ?? items[0];
  return item ? item.index : -1;
}

/** The item one row further, in the same column where that row has one. */
export function indexInNextRow({ rows, items }: IconGridLayout, index: number, step: 1 | -1): number | null {
  const item = items[index];
  if (!item) return null;
  const column = index - rows[item.row]!.items[0]!.index;
  for (let row = item.row + step; row >= 0 && row < rows.length; row += step) {
    const next = rows[row]!.items;
    if (next.length > 0) return next[Math.min(column, next.length - 1)]!.index;
  }
  return null;
}

/** The entries that hold all words, those first whose name begins with the first of them. */
export function searchIcons<T extends IconEntry>(entries: readonly T[], text: string): readonly T[] {
  const words = text.toLowerCase().split(/\s+/).filter(Boolean);
  const found = entries.filter((entry) => {
    const searched = `${entry.label} ${entry.keywords}`.toLowerCase();
    return words.every((word) => searched.includes(word));
  });
  const isFirst = ({ label }: T) => label.toLowerCase().startsWith(words[0] ?? "");
  return [...found.filter(isFirst), ...found.filter((entry) => !isFirst(entry))];
}

/** One item of a list in a recipe, a meal or a shopping list. */
export interface ListItem {
  /** All that stands before the text: indentation, marker and box. */
  readonly prefix: string;
  readonly text: string;
  /** How far its marker stands from the left. Only beside other items does it say what the item belongs to. */
  readonly column: number;
  /** Null for an item without a box. */
  readonly checked: boolean | null;
}

const ITEM = /^(\s*)(?:[-*+]|\d+[.)])\s+(?:\[(.)\]\s+)?(?=\S)/;
const TAB_WIDTH = 4;

/** The item that a line is, or null. Empty items are none. */
export function readListItem(line: string): ListItem | null {
  const match = ITEM.exec(line);
  if (!match) return null;
  const [prefix, indentation, box] = match;
  let column = 0;
  for (const sign of indentation!) column += sign === "\t" ? TAB_WIDTH - (column % TAB_WIDTH) : 1;
  return { prefix, text: line.slice(prefix.length), column, checked: box === undefined ? null : box !== " " };
}

/** Whether an item belongs to one above it. A list may be indented as a whole. */
export function isBelowItem(item: ListItem, above: ListItem): boolean {
  return item.column >= above.column + 2;
}

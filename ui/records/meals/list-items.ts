/** One item of a list in a recipe, a meal or a shopping list. */
export interface ListItem {
  /** All that stands before the text: indentation, marker and box. */
  readonly prefix: string;
  readonly text: string;
  /** It belongs to the item above. */
  readonly isNested: boolean;
  /** Null for an item without a box. */
  readonly checked: boolean | null;
}

const ITEM = /^(\s*)(?:[-*+]|\d+[.)])\s+(?:\[(.)\]\s+)?(?=\S)/;

/** The item that a line is, or null. Empty items are none. */
export function readListItem(line: string): ListItem | null {
  const match = ITEM.exec(line);
  if (!match) return null;
  const [prefix, indentation, box] = match;
  const isNested = indentation!.includes("\t") || indentation!.length >= 2;
  return { prefix, text: line.slice(prefix.length), isNested, checked: box === undefined ? null : box !== " " };
}

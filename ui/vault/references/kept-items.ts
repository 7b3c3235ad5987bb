/** Two lists of which most items are the same. */
export interface KeptItems<Item> {
  /** The new list, with the old items themselves where they are the same. */
  readonly items: Item[];
  readonly gone: readonly Item[];
  /** With their places in the new list. */
  readonly come: readonly (readonly [at: number, item: Item])[];
}

/** Puts the old items in place of new ones that are the same, so that only the others have to be looked at. */
export function keepSame<Item extends { readonly raw: string; readonly locator: string; readonly kind: string }>(
  before: readonly Item[],
  after: readonly Item[],
  isSame: (a: Item, b: Item) => boolean,
): KeptItems<Item> {
  const items = [...after];
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  for (; start < shorter && isSame(before[start]!, after[start]!); start += 1) items[start] = before[start]!;
  let end = 0;
  for (; end < shorter - start && isSame(before.at(-1 - end)!, after.at(-1 - end)!); end += 1) {
    items[after.length - 1 - end] = before.at(-1 - end)!;
  }
  const textOf = ({ kind, locator, raw }: Item) => `${kind}\n${locator}\n${raw}`;
  const gone = new Map<string, Item[]>();
  for (const item of before.slice(start, before.length - end)) {
    const alike = gone.get(textOf(item));
    if (alike) alike.push(item);
    else gone.set(textOf(item), [item]);
  }
  const come: [number, Item][] = [];
  for (let at = start; at < after.length - end; at += 1) {
    const item = after[at]!;
    const alike = gone.get(textOf(item)) ?? [];
    const place = alike.findIndex((old) => isSame(old, item));
    if (place < 0) come.push([at, item]);
    else items[at] = alike.splice(place, 1)[0]!;
  }
  return { items, gone: [...gone.values()].flat(), come };
}

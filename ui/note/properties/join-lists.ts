import type { FrontmatterValue } from "../text/records";

/**
 * A list that was changed in two places: as `next` has it, with what others have added to `current` meanwhile, and
 * without what they have taken away. Both began with `before`.
 */
export function joinLists<Item>(
  current: readonly Item[],
  before: readonly unknown[],
  next: readonly Item[],
): readonly Item[] {
  const [held, known, wanted] = [current, before, next].map((list) => new Set(list.map(keyOf)));
  return [
    ...next.filter((item) => held!.has(keyOf(item)) || !known!.has(keyOf(item))),
    ...current.filter((item) => !known!.has(keyOf(item)) && !wanted!.has(keyOf(item))),
  ];
}

/** The items of a property, which may hold a single one without a list. */
export function itemsOf(value: FrontmatterValue | undefined): readonly FrontmatterValue[] {
  if (Array.isArray(value)) return value;
  return value === undefined || value === null || value === "" ? [] : [value];
}

function keyOf(item: unknown): string {
  return typeof item === "object" ? JSON.stringify(item) : String(item);
}

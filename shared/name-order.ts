// One for all: making a collator takes far longer than asking it, and `localeCompare` may make one each time.
const collator = new Intl.Collator(undefined, { numeric: true });

/** The order in which people read names: "Note 9" comes before "Note 10". */
export function compareNames(a: string, b: string): number {
  return collator.compare(a, b);
}

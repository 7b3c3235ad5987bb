const MOST_NAMES = 5;

/** The first names of a list, for a sentence, and how many more there are. */
export function listNames(names: readonly string[]): string {
  const more = names.length - MOST_NAMES;
  return [...names.slice(0, MOST_NAMES), ...(more > 0 ? [more === 1 ? "one more" : `${more} more`] : [])].join(", ");
}

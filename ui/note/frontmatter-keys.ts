/**
 * The keys every header begins with, in this order. All others are the note's own properties and follow in
 * the order in which they came.
 */
export const CANONICAL_FRONTMATTER_KEYS: readonly string[] = [
  "id",
  "type",
  "title",
  "created",
  "updated",
  "tags",
  "private",
];

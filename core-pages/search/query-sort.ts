import { parseSearchQuery } from "../../ui/search/language/parse";
import type { SearchSort } from "../../ui/search/language/query";

/** The orders that the list offers. The best matches first is that of a query without `sort:`. */
export const SORTS: readonly { readonly value: SearchSort | "relevance"; readonly label: string }[] = [
  { value: "relevance", label: "Best match" },
  { value: "modified", label: "Last changed" },
  { value: "created", label: "Newest" },
  { value: "title", label: "Title" },
  { value: "start", label: "Start" },
  { value: "end", label: "End" },
];

/** The same query in another order. All else in it stays as it was written. */
export function queryWithSort(text: string, sort: string): string {
  const { sort: present } = parseSearchQuery(text);
  const bare = present ? text.replace(SORT_DIRECTIVE, (match, quoted) => (quoted ? match : " ")).trim() : text.trim();
  return sort === "relevance" ? bare : `${bare} sort:${sort}`.trim();
}

/** A text in quotes comes first, so that what is sought for isn't taken for a directive. */
const SORT_DIRECTIVE = /("(?:\\.|[^"\\])*(?:"|$))|(?:^|\s)sort:[^\s"()]+/gi;

/*
 * Searches a text for a query and returns the matches frozen, together with the column structure
 * of that same text. The structure is parsed here unless the caller passes one it already has.
 */
import { type ColumnsDocument, parseColumnsDocument } from "../../note/structure/columns-document";
import type { TextRange } from "../kit/contracts/view-modes";
import { findTextMatches } from "../kit/find-text-matches";

export interface FindInFileResult {
  readonly query: string;
  readonly matches: readonly TextRange[];
  readonly matchCount: number;
  /** The columns of the text, for callers that place matches inside them. */
  readonly structure: ColumnsDocument;
}

export function findInFile(
  source: string,
  query: string,
  { document = parseColumnsDocument(source) }: { readonly document?: ColumnsDocument } = {},
): FindInFileResult {
  // Matches are offsets into `source`, so the columns of another text would place them wrongly; a
  // structure kept from before an edit throws here.
  if (document.source !== source) throw new TypeError("Find-in-file structure must describe the current source.");
  const matches = Object.freeze(findTextMatches(source, query));
  return Object.freeze({ query, matches, matchCount: matches.length, structure: document });
}

import type { SearchDateContext } from "../../records/search/date-groups";
import type { FieldComparison } from "../../records/search/search-config";
import type { HeldVault } from "../../vault/data-layer/workspace-scope";
import type { SortRule } from "../filters/sort";
import type { SearchIndexPort } from "../index-port";
import type { ParsedSearchQuery } from "../language/query";
import type { SearchFailure, SearchResultRow, SearchTotal } from "../result";

export interface SearchOptions {
  /** 50 rows unless given. */
  readonly limit?: number;
  readonly offset?: number;
  readonly signal?: AbortSignal;
  /** The clock for relative dates; now, unless given. */
  readonly dateContext?: SearchDateContext;
  /** Looks for words in titles alone. */
  readonly textScope?: "names";
  /** False leaves out the lines in which tags and mentions stand, for which notes have to be read. */
  readonly matchLines?: boolean;
  /** The note in which the search stands. */
  readonly contextNoteId?: string;
  readonly includePrivate?: boolean;
  /** Bare Markdown files and assets are found unless this is false. */
  readonly includeBare?: boolean;
  readonly includeAssets?: boolean;
  /** False leaves out assets that private notes alone show. */
  readonly includePrivateAssets?: boolean;
  /** Lookups and rollups by column ids. */
  readonly derivedColumns?: Readonly<Record<string, unknown>>;
  readonly presentationFilters?: readonly FieldComparison[];
  readonly presentationSortRules?: readonly SortRule[];
  readonly totals?: Readonly<Record<string, unknown>>;
  /** The vault to search; the open one, unless given. */
  readonly workspaceScope?: HeldVault;
  /** In place of the window's own index. */
  readonly index?: SearchIndexPort;
}

/** The older form: with a type or a tag, and neither signal nor limit, the answer is a plain list of rows. */
export interface LegacySearchOptions extends Omit<SearchOptions, "signal" | "limit"> {
  readonly type?: string;
  readonly tag?: string;
}

export interface SearchReply {
  readonly results: readonly SearchResultRow[];
  /** All matches, on this page or not. */
  readonly total: number;
  readonly parsed: ParsedSearchQuery | null;
  readonly generation?: number;
  readonly totals?: Readonly<Record<string, SearchTotal>>;
  readonly error?: SearchFailure;
}

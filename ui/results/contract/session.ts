import type { SearchDateContext } from "../../records/search/date-groups";
import type { SearchOptions } from "../../search/engine/options";
import type { SubscriptionHints } from "../../search/language/analyze";
import type { ParsedSearchQuery } from "../../search/language/query";
import type { DerivedDependencies } from "../../search/live/row-changes";
import type { SearchResult } from "../../search/result";
import type { HeldVault } from "../../vault/data-layer/workspace-scope";
import type { ViewRow } from "./columns";

/** What a view's search is run with besides its text: its filters, sorting, lookups and totals. */
export type ViewPresentationOptions = Pick<
  SearchOptions,
  | "includePrivate"
  | "includeBare"
  | "includeAssets"
  | "contextNoteId"
  | "presentationFilters"
  | "presentationSortRules"
  | "derivedColumns"
  | "totals"
>;

export interface ViewPageOptions extends ViewPresentationOptions {
  /** Only given when the view shows one page at a time. */
  readonly pageSize?: number;
  readonly offset?: number;
}

/** What a view tells whoever gives it rows. Functions are asked anew for each run or batch of changes. */
export interface ViewSessionOptions {
  readonly hints?: SubscriptionHints | null;
  readonly parsedQuery: ParsedSearchQuery & { readonly _raw?: string };
  /** An expression that rows have to fulfil besides each query. */
  readonly narrowedBy?: string;
  /** The keys of all that the view displays. */
  getVisibleProps(): ReadonlySet<string>;
  /** The vault whose notes are found. */
  readonly workspaceScope: HeldVault;
  /** Changes with this origin are the view's own: its rows have them already. */
  readonly originToken: string;
  onRows(rows: readonly ViewRow[], result: SearchResult<ViewRow>): void;
  /** Another day has begun, or weeks begin on another: all that is shown is to be drawn anew. */
  onDateContextChange(context: SearchDateContext): void;
  getPageOptions(): ViewPageOptions;
  getDerivedDependencies(): DerivedDependencies | null;
  onSlowSearchChange(isSlow: boolean): void;
  readonly contextNoteId?: string | null;
  readonly debounceMs?: number;
  readonly refreshIntervalMs?: number;
  readonly slowSearchThresholdMs?: number;
}

/** Where the rows of a view come from. Without another, it is the search of the open vault. */
export interface ViewRowSource {
  start(container: HTMLElement): void;
  /** For good. Nothing is delivered any more. */
  stop(): void;
  refresh(): void;
  updateQuery(text: string): void;
  /** The rows of all pages. */
  loadAll?(): Promise<readonly ViewRow[]>;
  /** Where the first of some rows stands among those of all pages, or -1. */
  placeOf?(ids: readonly string[]): Promise<number>;
  loadMore?(): Promise<unknown>;
  readonly hasNextPage?: boolean;
}

export type RowSourceFactory = (options: ViewSessionOptions) => ViewRowSource;

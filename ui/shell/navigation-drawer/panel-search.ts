/*
 * Turns the text of the panel's search box into a scope of the tree. The text is classified first:
 * plain words are matched against names at once, while other valid text starts a live query whose
 * answers arrive later as sets of keys. Both ways end in a matcher, which scopeIn applies to a
 * root and its placed items. A new text replaces mode, matcher and live query together and drops
 * the last result, so that answers of one text aren't shown for another.
 */
import { searchVault } from "../../search/engine/search-vault";
import { parseSearchQuery } from "../../search/language/parse";
import { walkQueryNodes } from "../../search/language/walk";
import { createLiveQuery, type LiveQuery, type LiveQueryRequest } from "../../search/live/live-query";
import { searchPage } from "../../search/live/paged-search";
import type { SearchResult } from "../../search/result";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { HeldVault } from "../../vault/data-layer/workspace-scope";
import { selectKeyOf } from "./panel-items";
import type { PlacedItems } from "./placed-items";
import {
  type ContainerItem,
  computeSearchScope,
  keysMatcher,
  namesMatcher,
  type PanelMatcher,
  type SearchScope,
} from "./search-scope";

/** More files than anybody reads in a tree. The Search page shows the rest. */
const SEARCH_LIMIT = 1000;
const FAILED = "The search could not run.";

export type FilePanelSearchMode =
  /** Plain words, found in names without a search. */
  | { readonly kind: "names"; readonly words: readonly string[] }
  | { readonly kind: "invalid"; readonly message: string; readonly words: readonly string[] }
  | { readonly kind: "query" };

/** Whether a text only names things, or asks something of them. */
export function classifyPanelSearch(text: string): FilePanelSearchMode {
  // Splitting an empty string gives one empty word, so without the filter blank text would count
  // as a word.
  const words = text.trim().split(/\s+/).filter(Boolean);
  if (words.length === 0) return { kind: "names", words };
  const { diagnostics, sort, expression } = parseSearchQuery(text.trim());
  const error = diagnostics.find(({ severity }) => severity === "error");
  // Only an error makes the text invalid; a mere warning lets it go on. The raw words go along so
  // that names can still be matched while the query is half typed.
  if (error) return { kind: "invalid", message: error.message, words };
  const terms: string[] = [];
  // A sort order already asks something of the results, so even plain words with one go to the
  // engine.
  let isPlain = sort === null;
  // Two words joined by an "and" node stay plain and give two terms. A phrase stays one term with
  // its spaces, which splitting at white space would lose.
  walkQueryNodes(expression, (node) => {
    if (node.type === "text" || node.type === "phrase") terms.push(node.value);
    else if (node.type !== "and") isPlain = false;
  });
  return isPlain ? { kind: "names", words: terms } : { kind: "query" };
}

export type PanelSearchResult =
  | {
      readonly ok: true;
      readonly keys: ReadonlySet<string>;
      readonly total: number;
      readonly shown: number;
      /** What may be meant otherwise, where nothing is found. */
      readonly warning?: string | undefined;
    }
  | { readonly ok: false; readonly message: string };

/** Asks the search engine. Plain words in the question mean names here too. */
function runPanelSearch(
  workspaceScope: HeldVault,
  { query, signal, dateContext }: LiveQueryRequest,
): Promise<SearchResult> {
  return searchPage(query, {
    workspaceScope,
    pageSize: SEARCH_LIMIT,
    signal,
    dateContext,
    includePrivate: true,
    // The two settings follow the spread so that they win over whatever the paging passes in.
    searchFn: (text, options) => searchVault(text, { ...options, textScope: "names", matchLines: false }),
  });
}

function panelResultOf({ rows, total, error, diagnostics }: SearchResult): PanelSearchResult {
  if (error) {
    const refusal = diagnostics.find(({ severity }) => severity === "error");
    // An empty message falls through as well, because of ||, so there is always something to show.
    return { ok: false, message: refusal?.message || error.message || FAILED };
  }
  const keys = rows.map(({ id, _asset, path }) => (_asset ? `raw:${path}` : selectKeyOf(id)));
  // A page holds at most 1000 rows, so 1500 matches give a total of 1500 and 1000 shown. The
  // warning is the first diagnostic of whatever severity.
  return { ok: true, keys: new Set(keys), total, shown: keys.length, warning: diagnostics[0]?.message };
}

/** What the line under the search box says. */
export interface SearchStatus {
  readonly text: string;
  readonly isError: boolean;
  /** The Search page has more to say. */
  readonly canOpenSearch: boolean;
}

/** The search of the panel: what it finds in the tree, while the user types and while the vault changes. */
export class PanelSearch {
  private text = "";
  private mode: FilePanelSearchMode = { kind: "names", words: [] };
  private matcher: PanelMatcher = namesMatcher([]);
  private live: LiveQuery | null = null;
  private result: PanelSearchResult | null = null;
  /**
   * The last computed scope with the three inputs it came from, which are compared by identity.
   */
  private scope: {
    readonly root: ContainerItem;
    readonly placed: PlacedItems | null;
    readonly matcher: PanelMatcher;
    readonly scope: SearchScope;
  } | null = null;

  constructor(
    private readonly vault: () => VaultDataLayer | null,
    private readonly onResult: () => void,
  ) {}

  get isActive(): boolean {
    return this.text !== "";
  }

  /** Asks something of files; folders are found by their names alone. */
  get isQuery(): boolean {
    return this.mode.kind === "query";
  }

  /** The engine hasn't answered this text yet. */
  get isRunning(): boolean {
    return this.isQuery && !this.result;
  }

  setText(text: string): void {
    const trimmed = text.trim();
    // Typing a space at either end changes nothing and leaves a running query alone.
    if (trimmed === this.text) return;
    this.text = trimmed;
    this.mode = classifyPanelSearch(trimmed);
    this.result = null;
    // The old query has to end even if the new text needs none, or it would go on replacing the
    // matcher.
    this.live?.destroy();
    this.live = null;
    // Until the engine answers, a query matches nothing, rather than what the last text found.
    // Invalid text is matched by its raw words.
    this.matcher = this.mode.kind === "query" ? keysMatcher(new Set()) : namesMatcher(this.mode.words);
    if (!this.isQuery) return;
    const onResult = (result: SearchResult) => this.take(panelResultOf(result));
    // The vault is read once for each text; the query keeps this data layer until the text
    // changes.
    const workspaceScope = { dataLayer: this.vault() };
    this.live = createLiveQuery({
      query: trimmed,
      workspaceScope,
      execute: (request) => runPanelSearch(workspaceScope, request),
      onResult,
    });
  }

  /** Null while nothing is searched. */
  scopeIn(root: ContainerItem, placed: PlacedItems | null): SearchScope | null {
    if (!this.isActive) return null;
    const { matcher } = this;
    if (this.scope?.root !== root || this.scope.placed !== placed || this.scope.matcher !== matcher) {
      this.scope = { root, placed, matcher, scope: computeSearchScope(root, matcher, placed) };
    }
    return this.scope.scope;
  }

  get status(): SearchStatus | null {
    const { mode, result } = this;
    const say = (text: string, isError = false): SearchStatus => ({ text, isError, canOpenSearch: !isError });
    if (!this.isActive || mode.kind === "names") return null;
    if (mode.kind === "invalid") return say(`${mode.message} Matching names instead.`, true);
    if (!result) return { ...say("Searching names and properties…"), canOpenSearch: false };
    if (!result.ok) return say(result.message, true);
    if (result.total === 0 && result.warning) return say(result.warning);
    // One match reads "1 match"; with 1000 of 1500 shown, the line names both numbers.
    const count = `${result.total.toLocaleString()} match${result.total === 1 ? "" : "es"}`;
    return say(
      result.total > result.shown
        ? `Showing the first ${result.shown.toLocaleString()} of ${count}.`
        : `${count} by name or property.`,
    );
  }

  private take(result: PanelSearchResult): void {
    this.result = result;
    // A failed search empties the tree's matches and leaves the reason to the status. The new
    // matcher must be in place before onResult, whose listener may ask for the scope.
    this.matcher = keysMatcher(result.ok ? result.keys : new Set());
    this.onResult();
  }
}

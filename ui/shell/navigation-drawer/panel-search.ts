import { getSearchDateContext } from "../../search/dates/context";
import { parseSearchQuery } from "../../search/language/parse";
import { walkQueryNodes } from "../../search/language/walk";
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
  const words = text.trim().split(/\s+/).filter(Boolean);
  if (words.length === 0) return { kind: "names", words };
  const { diagnostics, sort, expression } = parseSearchQuery(text.trim());
  const error = diagnostics.find(({ severity }) => severity === "error");
  if (error) return { kind: "invalid", message: error.message, words };
  const terms: string[] = [];
  let isPlain = sort === null;
  walkQueryNodes(expression, (node) => {
    if (node.type === "text" || node.type === "phrase") terms.push(node.value);
    else if (node.type !== "and") isPlain = false;
  });
  return isPlain ? { kind: "names", words: terms } : { kind: "query" };
}

export type PanelSearchResult =
  | { readonly ok: true; readonly keys: ReadonlySet<string>; readonly total: number; readonly shown: number }
  | { readonly ok: false; readonly message: string };

export type RunPanelSearch = (text: string, signal: AbortSignal) => Promise<PanelSearchResult>;

/** Asks the search engine, which is loaded for the first question. Plain words in it mean names here too. */
export const runPanelSearch: RunPanelSearch = async (text, signal) => {
  const { searchVault } = await import("../../search/engine/search-vault");
  const reply = await searchVault(text, {
    limit: SEARCH_LIMIT,
    offset: 0,
    signal,
    dateContext: getSearchDateContext(),
    includePrivate: true,
    textScope: "names",
  });
  if (reply.error) {
    const message = reply.error.diagnostics?.find((diagnostic) => diagnostic.message)?.message;
    return { ok: false, message: message ?? FAILED };
  }
  const keys = reply.results.map(({ id, _bare, _asset, path }) => {
    if (_asset) return `raw:${path}`;
    return _bare ? `bare:${path}` : `meta:${id}`;
  });
  return { ok: true, keys: new Set(keys), total: reply.total, shown: keys.length };
};

/** What the line under the search box says. */
export interface SearchStatus {
  readonly text: string;
  readonly isError: boolean;
  /** The Search page has more to say. */
  readonly canOpenSearch: boolean;
}

/** The search of the panel: what it finds in the tree, while the user types and once the engine has answered. */
export class PanelSearch {
  private text = "";
  private mode: FilePanelSearchMode = { kind: "names", words: [] };
  private matcher: PanelMatcher = namesMatcher([]);
  private running: AbortController | null = null;
  private result: PanelSearchResult | null = null;
  private scope: {
    readonly root: ContainerItem;
    readonly placed: PlacedItems | null;
    readonly matcher: PanelMatcher;
    readonly scope: SearchScope;
  } | null = null;

  constructor(
    private readonly onResult: () => void,
    private readonly run: RunPanelSearch = runPanelSearch,
  ) {}

  get isActive(): boolean {
    return this.text !== "";
  }

  /** Asks something of files; folders are found by their names alone. */
  get isQuery(): boolean {
    return this.mode.kind === "query";
  }

  get isRunning(): boolean {
    return this.running !== null;
  }

  setText(text: string): void {
    const trimmed = text.trim();
    if (trimmed === this.text) return;
    this.text = trimmed;
    this.mode = classifyPanelSearch(trimmed);
    this.result = null;
    this.running?.abort();
    this.running = null;
    if (this.mode.kind === "query") void this.ask();
    else this.matcher = namesMatcher(this.mode.words);
  }

  /** Asks again, for a vault that has changed. What was found stays until then. */
  refresh(): void {
    if (this.mode.kind === "query" && !this.running) void this.ask();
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
    const count = `${result.total.toLocaleString()} match${result.total === 1 ? "" : "es"}`;
    return say(
      result.total > result.shown
        ? `Showing the first ${result.shown.toLocaleString()} of ${count}.`
        : `${count} by name or property.`,
    );
  }

  private async ask(): Promise<void> {
    const running = new AbortController();
    this.running = running;
    if (!this.result) this.matcher = keysMatcher(new Set());
    let result: PanelSearchResult;
    try {
      result = await this.run(this.text, running.signal);
    } catch (error) {
      result = { ok: false, message: (error instanceof Error && error.message) || FAILED };
    }
    if (this.running !== running) return;
    this.running = null;
    this.result = result;
    this.matcher = keysMatcher(result.ok ? result.keys : new Set());
    this.onResult();
  }
}

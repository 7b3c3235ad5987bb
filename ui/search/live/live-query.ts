/*
 * Runs a search, hands its rows to the owner and keeps them current while the vault changes.
 * Changes come in through `hearChanges`; `takeChanges` then ignores them, patches rows where they
 * stand, or asks `schedule` for a new run, and `start` searches and shows the result. The counter
 * `run` and the abort controller keep late results of older runs out. While the owner or the
 * window is hidden, all subscriptions and timers are ended, and coming back begins with a full
 * run, so missed changes need no record.
 */
import { messageOf } from "../../../shared/error-message";
import { isErrorNamed } from "../../../shared/fs/errors";
import { referenceNames } from "../../note/properties/references";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { onNoteTypesChange } from "../../note/types/shared-registry";
import type { SearchDateContext } from "../../records/search/date-groups";
import { getWorkspaceScope, type HeldVault } from "../../vault/data-layer/workspace-scope";
import type { VaultChange, VaultIndexChangeEvent } from "../../vault/index/changes";
import { fileChangesOf } from "../../vault/index/file-changes";
import type { NoteMeta } from "../../vault/index/records";
import { getSearchDateContext, subscribeSearchWeekStart } from "../dates/context";
import { getSearchSourceGeneration } from "../engine/search-vault";
import { analyzeSearchQuery, type QueryAnalysis } from "../language/analyze";
import type { SearchResult, SearchResultRow } from "../result";
import { type Arrangement, arrangementKeys } from "./arrangement";
import {
  LIVE_DEBOUNCE_MS,
  LIVE_PAGE_SIZE,
  MAX_DROPPED_RESULTS,
  MAX_OVERTAKEN_DELAY_MS,
  MAX_POSTPONED_MS,
  OVERTAKEN_DELAY_MS,
  RELATIVE_DATE_INTERVAL_MS,
} from "./limits";
import { runPagedSearch, type SearchFunction } from "./paged-search";
import { classifyRowChange, patchRowFromMeta, type RowChangeInputs } from "./row-changes";
import { checkQuery, normalizeSearchResult } from "./search-result";

/**
 * A source may answer with a function, an object to dispose of, or nothing; `endSubscription`
 * takes them all.
 */
type Unsubscribe = (() => void) | { dispose(): void } | null | undefined;
type ChangeHandler = (changes: readonly VaultChange[] | Partial<VaultIndexChangeEvent>) => void;

/** What shown rows hang on, beyond their query. */
export interface RowDependencies extends Pick<RowChangeInputs, "watchedProps" | "derived" | "contextNoteId"> {
  readonly arrangement?: Arrangement;
}

export interface LiveQueryRequest {
  readonly query: string;
  readonly pageSize: number;
  readonly signal: AbortSignal;
  readonly dateContext: SearchDateContext;
  readonly includeBare?: boolean;
  readonly includeAssets?: boolean;
}

export interface LiveQueryOptions<Row extends { readonly id: string } = SearchResultRow> {
  readonly query?: string;
  /** The properties that the owner shows. */
  readonly watchedProps?: Iterable<string> | null;
  /** The same, asked anew for each batch of changes, with all else that rows hang on. It wins over `watchedProps`. */
  dependencies?(): RowDependencies;
  /** Changes with this origin are the owner's own: its rows show them, but may belong elsewhere now. */
  readonly originToken?: string;
  isSelfOrigin?(change: VaultChange): boolean;
  onRows?(rows: readonly Row[], result: SearchResult<Row>): void;
  onResult?(result: SearchResult<Row>): void;
  /** The vault to search and to follow; the open one, unless given. */
  readonly workspaceScope?: HeldVault;
  readonly pageSize?: number;
  readonly debounceMs?: number;
  readonly includeBare?: boolean;
  readonly includeAssets?: boolean;
  readonly searchFn?: SearchFunction;
  /** Takes the place of the search in the vault. */
  execute?(request: LiveQueryRequest): Promise<Partial<SearchResult<Row>>>;
  subscribe?(handler: ChangeHandler): Unsubscribe;
  getDateContext?(): SearchDateContext;
  subscribeWeekStart?(listener: () => void): Unsubscribe;
  /** Changes the row in place, or gives another one for it. */
  patchRow?(row: Row, meta: NoteMeta | null, changedKeys: readonly string[], change: VaultChange): unknown;
  readonly patchAllDisplayed?: boolean;
  readonly visible?: boolean;
}

/** A query's result, kept current while the vault changes. Nothing runs while its owner or the window is hidden. */
export interface LiveQuery<Row extends { readonly id: string } = SearchResultRow> {
  update(options: { readonly query?: string; readonly watchedProps?: Iterable<string> | null }): void;
  refresh(): void;
  setVisible(visible: boolean): void;
  /** Shows a result as if a run had given it. */
  adopt(result: Partial<SearchResult<Row>>): void;
  /** Drops what runs or waits to run. */
  cancel(): void;
  destroy(): void;
}

/**
 * A visible query starts at once. If its text is refused, `onRows` and `onResult` are called
 * before this returns, since nothing is awaited on that path; the owner's callbacks must not count
 * on having the returned object yet.
 */
export function createLiveQuery<Row extends { readonly id: string } = SearchResultRow>(
  options: LiveQueryOptions<Row> = {},
): LiveQuery<Row> {
  return new LiveQuerySession(options);
}

class LiveQuerySession<Row extends { readonly id: string }> implements LiveQuery<Row> {
  private readonly options: LiveQueryOptions<Row>;
  private checked: ReturnType<typeof checkQuery>;
  private analysis: QueryAnalysis;
  private watched: ReadonlySet<string> | null;
  /**
   * The session's own list, in the order of display. `rowIndex` holds the same row objects by id,
   * so whatever changes one has to change the other.
   */
  private rows: Row[] = [];
  private rowIndex = new Map<string, Row>();
  private result: SearchResult<Row>;
  private alive = true;
  private ownerVisible: boolean;
  private documentVisible = isDocumentVisible();
  /**
   * The number of the latest run. Raising it makes the result of any earlier run unwanted, even if
   * its search doesn't heed the abort signal.
   */
  private run = 0;
  /** Results in a row that were out of date when they came. */
  private dropped = 0;
  private timer: ReturnType<typeof setTimeout> | null = null;
  /** Since when a search is put off by further changes. */
  private waitingSince = 0;
  private interval: ReturnType<typeof setInterval> | null = null;
  private inFlight: AbortController | null = null;
  private subscriptions: Unsubscribe[] = [];

  constructor(options: LiveQueryOptions<Row>) {
    this.options = options;
    this.checked = checkQuery(options.query);
    this.analysis = analyzeSearchQuery(this.checked.parsed);
    this.watched = watchedSet(options.watchedProps);
    this.ownerVisible = options.visible !== false;
    this.result = normalizeSearchResult<Row>({ parsed: this.checked.parsed });
    // Stays in place while the query is paused, as it has to hear when the window comes back. Only
    // `destroy` removes it.
    if (typeof document !== "undefined") document.addEventListener("visibilitychange", this.followDocument);
    if (this.active) this.resume();
  }

  update(changes: { readonly query?: string; readonly watchedProps?: Iterable<string> | null }): void {
    if (!this.alive) return;
    let changed = false;
    // The presence of the key counts, not its value: `{ query: undefined }` sets a new query,
    // while `{}` leaves the old one.
    if ("query" in changes) {
      const checked = checkQuery(changes.query);
      if (checked.text !== this.checked.text) {
        this.checked = checked;
        this.analysis = analyzeSearchQuery(checked.parsed);
        changed = true;
      }
    }
    // The names aren't compared with the old ones, so giving `watchedProps` leads to a new run
    // even if they are the same.
    if ("watchedProps" in changes) {
      this.watched = watchedSet(changes.watchedProps);
      changed = true;
    }
    if (!changed) return;
    this.dropRun();
    // The new query may have relative dates where the old one had none, or the other way round. A
    // hidden query gets its interval when it resumes.
    if (this.active) this.restartInterval();
    void this.start();
  }

  refresh(): void {
    if (!this.alive) return;
    if (this.active) this.dropRun();
    void this.start();
  }

  setVisible(visible: boolean): void {
    if (!this.alive || typeof visible !== "boolean" || visible === this.ownerVisible) return;
    this.changeVisibility(() => {
      this.ownerVisible = visible;
    });
  }

  adopt(result: Partial<SearchResult<Row>>): void {
    if (!this.alive) return;
    // A search that is still under way must not replace the adopted result. A rerun that is
    // already waiting on the timer stays, and will.
    this.run += 1;
    this.inFlight?.abort();
    this.show(result);
  }

  cancel(): void {
    if (!this.alive) return;
    // Aborting alone isn't enough, as a search that ignores the signal could still deliver. The
    // subscriptions go on, so later changes can start a new run.
    this.run += 1;
    this.dropRun();
  }

  destroy(): void {
    // After the first call every public method returns at once, this one included.
    if (!this.alive) return;
    this.pause();
    this.alive = false;
    if (typeof document !== "undefined") document.removeEventListener("visibilitychange", this.followDocument);
  }

  private get scope(): HeldVault {
    return this.options.workspaceScope ?? getWorkspaceScope();
  }

  private get active(): boolean {
    return this.alive && this.ownerVisible && this.documentVisible;
  }

  private readonly followDocument = () => {
    this.changeVisibility(() => {
      this.documentVisible = isDocumentVisible();
    });
  };

  /**
   * Only a change of the combined state counts. If the owner hides the query and then the window
   * is hidden too, the second does nothing, and the window's return alone doesn't wake it.
   */
  private changeVisibility(change: () => void): void {
    const wasActive = this.active;
    change();
    if (wasActive && !this.active) this.pause();
    else if (!wasActive && this.active) this.resume();
  }

  /**
   * The rows and the result stay, so the owner can go on showing them.
   */
  private pause(): void {
    this.run += 1;
    this.dropRun();
    if (this.interval !== null) clearInterval(this.interval);
    this.interval = null;
    for (const subscription of this.subscriptions) endSubscription(subscription);
    this.subscriptions = [];
  }

  private resume(): void {
    const { subscribe, subscribeWeekStart = subscribeSearchWeekStart } = this.options;
    // Subscribing comes before the search, so that a change during the first run isn't missed.
    this.subscriptions = [
      subscribe ? subscribe(this.hearChanges) : this.scope.dataLayer?.onVaultChange(this.hearChanges),
      subscribeWeekStart(this.hearWeekStart),
      // Filters and orders go by the kinds of properties.
      onNoteTypesChange(() => this.schedule()),
    ];
    this.restartInterval();
    void this.start();
  }

  private restartInterval(): void {
    if (this.interval !== null) clearInterval(this.interval);
    // A tick uses the same timer as other changes: it brings a waiting rerun forward instead of
    // adding a second one.
    this.interval = this.analysis.relativeDateSensitive
      ? setInterval(() => this.active && this.schedule(0), RELATIVE_DATE_INTERVAL_MS)
      : null;
  }

  /** Drops the pending rerun, and what runs. */
  private dropRun(): void {
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = null;
    this.inFlight?.abort();
    this.inFlight = null;
  }

  private schedule(delay = this.options.debounceMs ?? LIVE_DEBOUNCE_MS): void {
    // Whoever comes back into view starts with a run.
    if (!this.active) return;
    const now = performance.now();
    if (this.timer !== null) clearTimeout(this.timer);
    else this.waitingSince = now;
    // A vault that never rests must not put it off for good.
    const latest = this.waitingSince + MAX_POSTPONED_MS - now;
    const run = () => {
      // `takeChanges` reads a set timer as a search that lies ahead. If it stayed set, later
      // changes would no longer be classified.
      this.timer = null;
      void this.start();
    };
    // An example with the usual wait of 150 ms: if the first change comes at 0 and another at
    // 2950, `latest` is 50, so the search runs at 3000 and not at 3100.
    this.timer = setTimeout(run, Math.max(0, Math.min(delay, latest)));
  }

  private async start(): Promise<void> {
    if (!this.active) return;
    // Counted before the check for a refused query, so that an older search can't come in later
    // and replace the message.
    this.run += 1;
    const { run } = this;
    this.inFlight?.abort();
    this.inFlight = null;
    const { refused, parsed } = this.checked;
    if (refused) return this.show(refused);
    const controller = new AbortController();
    this.inFlight = controller;
    // Read before the search begins. Read afterwards, it would hide a change that happened while
    // the search ran.
    const generation = getSearchSourceGeneration(this.scope);
    const isCurrent = () => run === this.run && this.active;
    try {
      const result = await this.search(controller.signal);
      // A newer run, `adopt`, `cancel` or hiding has made this result unwanted.
      if (!isCurrent()) return;
      const isOvertaken = this.wasOvertaken(generation, result.generation);
      // This raises `dropped` before the next line reads it. With a limit of 2, the first two
      // overtaken results in a row are dropped and the third is shown, while a rerun is scheduled
      // all the same.
      if (isOvertaken) this.runAgainSoon();
      // While somebody writes all the time, an older result is better than none.
      if (isOvertaken && this.dropped <= MAX_DROPPED_RESULTS) return;
      if (!isOvertaken) this.dropped = 0;
      this.show(result);
    } catch (error) {
      if (!isCurrent() || controller.signal.aborted || isErrorNamed(error, "AbortError")) return;
      // The failure may come from the change itself, so the search is tried again and the rows
      // stay as they are.
      if (this.wasOvertaken(generation)) return this.runAgainSoon();
      const { code = "search-failed" } = error as { code?: string };
      const message = messageOf(error);
      this.show({ rows: [], total: 0, parsed, error: { code, message } });
    } finally {
      // A newer run may have put its own controller here by now, which must stay so that it can be
      // aborted.
      if (this.inFlight === controller) this.inFlight = null;
    }
  }

  /** Whether the vault has changed since a run began, or the result belongs to another state of it. */
  private wasOvertaken(before: number | null, ofResult?: number): boolean {
    // Without a known generation nothing can be compared, and the result is taken as it is.
    if (before === null) return false;
    const now = getSearchSourceGeneration(this.scope);
    return (now !== null && now !== before) || (ofResult !== undefined && ofResult !== before);
  }

  /** At once the first time, then at ever longer distances. */
  private runAgainSoon(): void {
    this.dropped += 1;
    // The waits are 0, 100, 200, 400, 800 and 1600 ms. The next would be 3200, which the limit
    // cuts to 3000, as it does from then on.
    const delay = this.dropped === 1 ? 0 : OVERTAKEN_DELAY_MS * 2 ** (this.dropped - 2);
    this.schedule(Math.min(delay, MAX_OVERTAKEN_DELAY_MS));
  }

  private search(signal: AbortSignal): Promise<Partial<SearchResult<Row>>> {
    const { execute, searchFn, workspaceScope, includeBare, includeAssets } = this.options;
    const { getDateContext = getSearchDateContext } = this.options;
    // The two `include` options are left out when they aren't given, instead of being passed on as
    // undefined.
    const request = {
      pageSize: this.options.pageSize ?? LIVE_PAGE_SIZE,
      signal,
      dateContext: getDateContext(),
      ...(includeBare !== undefined && { includeBare }),
      ...(includeAssets !== undefined && { includeAssets }),
    };
    const { text } = this.checked;
    if (execute) return execute({ query: text, ...request });
    const vault = { ...(workspaceScope && { workspaceScope }), ...(searchFn && { searchFn }) };
    const found = runPagedSearch(text, { ...request, ...vault });
    return found as Promise<SearchResult<unknown>> as Promise<SearchResult<Row>>;
  }

  private show(result: Partial<SearchResult<Row>>): void {
    // A copy, because rows are removed and replaced in this list later and the array of the given
    // result must not change with it.
    this.rows = [...(result.rows ?? [])];
    this.reindex();
    this.emit(result);
  }

  private emit(result: Partial<SearchResult<Row>>): void {
    // The session's rows replace those of the given result, which matters after a patch:
    // `this.result` is then sent again with the changed list.
    this.result = normalizeSearchResult<Row>({ ...result, rows: this.rows });
    this.options.onRows?.(this.result.rows, this.result);
    this.options.onResult?.(this.result);
  }

  private reindex(): void {
    this.rowIndex = new Map(this.rows.map((row) => [row.id, row]));
  }

  private readonly hearWeekStart = () => {
    if (!this.alive || !this.analysis.weekStartSensitive) return;
    this.refresh();
  };

  private readonly hearChanges: ChangeHandler = (event) => {
    if (!this.alive) return;
    if (Array.isArray(event)) return this.takeChanges(event);
    const {
      changes = [],
      files = [],
      assetIndexChanged,
      fullReset,
      folderStructureChanged,
      indexChanged,
    } = event as Partial<VaultIndexChangeEvent>;
    const all = fileChangesOf({ changes, files });
    // Single changes are taken before a broad one schedules a run. The other way round, the timer
    // would already be set and no row would be patched.
    this.takeChanges(all);
    // A file that goes by another key stays where it is until then.
    const isBroad =
      assetIndexChanged || fullReset || folderStructureChanged || all.length < changes.length + files.length;
    // An index change that names no notes says nothing about what to patch, so only a new search
    // will do.
    if (isBroad || (indexChanged && all.length === 0)) this.schedule();
  };

  private takeChanges(changes: readonly VaultChange[]): void {
    if (changes.length === 0) return;
    const gone = new Set<string>();
    // With a search ahead, all that matters of a burst is which rows go.
    let needsRun = this.timer !== null;
    let isPatched = false;
    // Built once for a batch, and not at all when a search is coming anyway. Each batch asks the
    // owner's `dependencies` anew, so its answer may change between batches.
    const inputs = needsRun ? null : this.changeInputs();
    for (const change of changes) {
      if (change.kind === "deleted" && this.rowIndex.has(change.id)) gone.add(change.id);
      if (needsRun || !inputs) continue;
      const { type } = classifyRowChange(change, inputs);
      // `patch` stands before `||` so that it runs for each change. The other way round, only the
      // first row of a batch would be patched.
      if (type === "patch") isPatched = this.patch(change) || isPatched;
      else needsRun = type !== "ignore";
    }
    if (gone.size > 0) {
      this.rows = this.rows.filter(({ id }) => !gone.has(id));
      this.reindex();
    }
    // If the batch needs a run, rows patched before that was clear aren't announced on their own;
    // the new result replaces them.
    if (needsRun) this.schedule();
    else if (isPatched) this.emit(this.result);
  }

  private changeInputs(): RowChangeInputs {
    const { originToken, isSelfOrigin, patchAllDisplayed = false } = this.options;
    const { arrangement, ...dependencies } = this.options.dependencies?.() ?? {};
    // The sort of the arrangement wins over the query's, as it is spread later.
    const arrangedBy = arrangementKeys({ sort: this.analysis.sort, ...arrangement });
    const references = referenceNames(currentPropertyDefinitions());
    // The owner's dependencies are spread last, so their `watchedProps` replace those of the
    // session. The result counts as a page when its total exceeds the rows held, for then notes
    // that aren't shown matter too.
    return {
      originToken,
      isSelfOrigin,
      hints: this.analysis.subscriptionHints,
      rerunAnalysis: this.analysis,
      rowIndex: this.rowIndex,
      watchedProps: this.watched,
      patchAllDisplayed,
      isPage: this.result.total > this.rows.length,
      arrangedBy,
      readsTitles: [...this.analysis.dependencyKeys, ...arrangedBy].some((key) => references.has(key.toLowerCase())),
      ...dependencies,
    };
  }

  private patch(change: VaultChange): boolean {
    const row = this.rowIndex.get(change.id);
    if (!row) return false;
    const patchRow = (this.options.patchRow ?? patchRowFromMeta) as NonNullable<LiveQueryOptions<Row>["patchRow"]>;
    // Another object in return takes the row's place. The same row, or anything that is no object,
    // means that the row was changed in place.
    const other = patchRow(row, change.meta, change.changedKeys ?? [], change);
    if (typeof other === "object" && other !== null && other !== row) {
      // The new row keeps the old position, as a patch doesn't sort. The map is changed along with
      // the list, so that the next change finds the new object.
      this.rows[this.rows.indexOf(row)] = other as Row;
      this.rowIndex.set(change.id, other as Row);
    }
    return true;
  }
}

/**
 * The names are copied, so later changes to the owner's collection go unnoticed until `update`.
 * Null for no list stays distinct from an empty set.
 */
function watchedSet(props: Iterable<string> | null | undefined): ReadonlySet<string> | null {
  return props ? new Set(props) : null;
}

function endSubscription(subscription: Unsubscribe): void {
  if (typeof subscription === "function") subscription();
  else subscription?.dispose?.();
}

/**
 * Where there is no document, the window counts as visible and only the owner's setting decides.
 */
function isDocumentVisible(): boolean {
  return typeof document === "undefined" || document.visibilityState !== "hidden";
}

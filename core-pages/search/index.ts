/*
 * Shows one query over the vault, either as the page's own list or through a mounted layout.
 * Typing, navigation, sort and layout choices, vault changes and a new day all lead to `search`,
 * which aborts the run before it and hands a fresh controller to `find`. That ends in an empty
 * state, an error, the list or a layout, and the controller also tells a late answer from a
 * current one. Query and layout go into the navigation state, where `hasLed` decides between
 * `pushNav` and `keepNav`. Keys pressed before the results are in wait in `early`, and `search`
 * replays them.
 */
import { messageOf } from "../../shared/error-message";
import { isErrorNamed } from "../../shared/fs/errors";
import { cloneJson } from "../../shared/json/values";
import { ignoreCalendarSeries } from "../../ui/calendar/views/planner/ignore-series";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createEmptyState, createIconButton, createSelect } from "../../ui/kit/controls";
import { whenDayChanges } from "../../ui/kit/day-change";
import { createIcon } from "../../ui/kit/icons";
import { openWhenLoaded } from "../../ui/kit/keep-typing";
import { showToast } from "../../ui/kit/toast";
import { whenShown } from "../../ui/kit/when-shown";
import type { SearchDateContext } from "../../ui/records/search/date-groups";
import {
  DEFAULT_CONFIG,
  parseSearchConfig,
  type SearchConfig,
  type SearchViewDefinition,
  serializeSearchConfig,
} from "../../ui/records/search/search-config";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import type { SearchViewHandle } from "../../ui/results/contract/options";
import { SEARCH_LAYOUTS } from "../../ui/results/layouts";
import { withBoardDefaults, withCardDefaults } from "../../ui/results/layouts/layout-defaults";
import { getSearchDateContext } from "../../ui/search/dates/context";
import { searchVault } from "../../ui/search/engine/search-vault";
import { expectSearch } from "../../ui/search/index/installed";
import { createSearchQueryControl, type SearchQueryControl } from "../../ui/search/inputs/search-query-control";
import { toggleSearchSyntaxHelp } from "../../ui/search/inputs/syntax-help";
import { hasQueryError, parseSearchQuery } from "../../ui/search/language/parse";
import type { ParsedSearchQuery, QueryDiagnostic } from "../../ui/search/language/query";
import { withSearchQuery } from "../../ui/search/query-columns";
import { pathOfAssetId, type SearchFailure, type SearchResultRow } from "../../ui/search/result";
import { importRoutineActions, openFromPage, pageViewOptions } from "../../ui/shell/page-host";
import { whenVaultOpens } from "../../ui/shell/workspace-vault";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { mountIndexStatus } from "./index-status";
import { queryWithSort, SORTS } from "./query-sort";
import { ResultList } from "./result-list";
import "./search.css";

export { queryWithSort } from "./query-sort";

/**
 * Rows asked for at a time. It is also the limit up to which `followVault` refreshes the list:
 * with 51 rows or more, the list is left alone.
 */
const PAGE_SIZE = 50;
/** The pause after a key before the page looks. */
const TYPING_MS = 120;
/** How long changes of the vault are gathered before the list is brought up to date. */
const CHANGES_MS = 500;

export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Search");
  const page = new SearchPage(container, ctx);
  return { focus: () => page.focus(), destroy: () => page.destroy() };
}

/**
 * Both fields are optional, so that a bare parse as well as a whole answer of `searchVault` can be
 * put into words by the same function.
 */
interface SearchAnswer {
  readonly parsed?: ParsedSearchQuery | null;
  readonly error?: SearchFailure;
}

/** Why a query can't be run, in a sentence. */
export function searchDiagnosticMessage({ error, parsed }: SearchAnswer): string {
  // `??` passes over null and undefined only, so an empty array in the failure still wins over the
  // diagnostics of the parse.
  const diagnostics: readonly QueryDiagnostic[] = error?.diagnostics ?? parsed?.diagnostics ?? [];
  // The first error is told. Where there is none, the first diagnostic of whatever severity stands
  // in.
  const worst = diagnostics.find(({ severity }) => severity === "error") ?? diagnostics[0];
  return worst?.message || "Invalid search query.";
}

/** One query over the whole vault, as a list of the page's own or in any layout of a search view. */
class SearchPage {
  private readonly control: SearchQueryControl;
  private readonly sort = createSelect({
    choices: SORTS.map(({ value, label }) => [value, label]),
    label: "Sort",
    onChoose: (sort) => this.setSort(sort),
    attributes: { class: "kit-input search-sort" },
  });
  private readonly modes = buildElement("div", {
    class: "kit-segmented search-modes",
    role: "radiogroup",
    "aria-label": "Layout",
    // The first layout opens sooner when its code comes while the pointer is still on its way.
    onPointerenter: () => void loadView(),
  });
  private readonly save = createButton({
    label: "Save as Saved View",
    onClick: () => void this.saveView(),
    attributes: { class: "kit-button kit-button--secondary search-save" },
  });
  private readonly status = buildElement("span", { class: "search-status", role: "status" });
  private readonly results = buildElement("div", { class: "search-results" });
  private readonly list: ResultList;
  /**
   * By layout type, the config that its view was last given or has reported. The query in it is
   * replaced with the text of the box whenever `showView` runs.
   */
  private readonly configs = new Map<string, SearchConfig>();
  /** The layouts whose columns, groups and sorts somebody has chosen. */
  private readonly arranged = new Set<string>();
  /** The open vault. The page may stand before it. */
  private data: VaultDataLayer | null = null;
  /**
   * The mounted layout. Null while the list or a message is shown, and also while the code of a
   * layout is still loading.
   */
  private view: SearchViewHandle | null = null;
  /**
   * Either `list`, the page's own list, or a `type` out of `SEARCH_LAYOUTS`.
   */
  private mode = "list";
  /**
   * What has been fetched so far, in the order listed. Its length is the offset of the next page.
   */
  private rows: readonly SearchResultRow[] = [];
  private total = 0;
  /** What may be wrong with a query that finds nothing. */
  private warnings: readonly QueryDiagnostic[] = [];
  /** The state of the vault in which the rows were found. */
  private generation: number | undefined;
  /**
   * Taken when a search starts afresh and used again for its further pages, so that all pages of
   * one listing are asked for with the same dates.
   */
  private dateContext: SearchDateContext | null = null;
  /**
   * The controller of the latest search. It stays here after that search has ended, so a run knows
   * by identity whether it is still the latest.
   */
  private running: AbortController | null = null;
  /**
   * Set only while the pause after typing lasts. `takeKey` reads undefined as a search that is
   * already under way.
   */
  private typing: ReturnType<typeof setTimeout> | undefined;
  /** The results aren't yet those of what was typed. */
  private isBehind = false;
  /** Keys for results that have yet to come. */
  private early: KeyboardEvent[] = [];
  private readonly stopWaiting: () => void;
  private readonly stopListening: () => void;
  /** The query and layout that Back returns to. */
  private kept = "";
  /** Somebody has gone on from that query, so the next one is a step of its own. */
  private hasLed = false;
  /** The result that Back leads to, until the list shows it, and how many were listed. */
  private openedBefore: { readonly id: string; readonly listed: number } | null = null;
  private isDestroyed = false;

  constructor(
    private readonly container: HTMLElement,
    private readonly ctx: PageContext,
  ) {
    // These callbacks use `control`, which is assigned further down. That works because
    // `ResultList` calls none of them while it is being built.
    this.list = new ResultList({
      open: (row, options) => this.open(row, options),
      placeOf: ({ id, folder }) => this.data?.shownPlaceOf(id, folder) ?? folder,
      // Of results that are still to come, the first ones.
      loadMore: () => void this.search(!this.isBehind),
      // The focus stays in the box while the arrow keys move through the list, so the selected
      // option is made known by its id.
      selected: (id) => {
        const { control } = this.control;
        if (id) control.setAttribute("aria-activedescendant", id);
        else control.removeAttribute("aria-activedescendant");
      },
    });
    const input = buildElement("input", { placeholder: "Search notes, tags, type:task…" });
    const field = buildElement("div", { class: "search-field" }, createIcon("search"), input);
    const help = createIconButton({ label: "Search tips", icon: "help", onClick: () => toggleSearchSyntaxHelp(help) });
    const header = buildElement(
      "header",
      { class: "search-header" },
      buildElement("div", { class: "search-header-row" }, field, help),
      buildElement(
        "div",
        { class: "search-header-row search-header-tools" },
        this.modes,
        this.sort,
        this.status,
        this.save,
      ),
    );
    container.replaceChildren(buildElement("div", { class: "search-page" }, header, this.results));
    // Links and tags of the results lead away from here, too.
    for (const press of ["wikilinkClick", "tagClick"]) this.results.addEventListener(press, () => this.record(), true);
    // Suggestions lie over the results, and not over what one chooses a layout with.
    this.control = createSearchQueryControl(input, { vault: () => this.data, anchor: header });
    this.results.addEventListener("contextmenu", openFileMenu);
    // Capturing lets the page see a key before listeners further in, so that `stopPropagation` in
    // `keyed` can hold back a key that was used.
    this.control.el.addEventListener("keydown", this.keyed, { capture: true });
    this.control.el.addEventListener("focusin", expectSearch);
    // Keys that are waiting were meant for the text before this change, so they are dropped. The
    // timer starts anew with each change: three letters typed quickly lead to one search, 120 ms
    // after the last.
    this.control.onValueChange(() => {
      clearTimeout(this.typing);
      this.isBehind = true;
      this.early = [];
      this.typing = setTimeout(() => void this.search(false), TYPING_MS);
    });
    // `setQuery` runs `keep` before it returns. With `hasLed` false, the query that arrives is
    // written with `keepNav` instead of being pushed as another step. Setting it to true
    // afterwards makes the next different query a step of its own.
    this.stopListening = ctx.onNavigate(({ searchQuery }) => {
      this.hasLed = false;
      if (typeof searchQuery === "string") this.setQuery(searchQuery);
      this.hasLed = true;
      this.focus();
    });
    const { searchQuery, searchLayout, searchView, searchOpened: id, searchListed: listed } = ctx.initialParams ?? {};
    // A count that is absent or no number becomes 0, which leaves the first request at
    // `PAGE_SIZE`.
    if (typeof id === "string") this.openedBefore = { id, listed: Number(listed) || 0 };
    // A layout is taken over only if it is among those on offer. Otherwise the page stays with the
    // list and ignores the config that came along.
    const known = typeof searchLayout === "string" && SEARCH_LAYOUTS.some(({ type }) => type === searchLayout);
    if (known) this.mode = searchLayout;
    if (known && typeof searchView === "string") {
      this.configs.set(searchLayout, parseSearchConfig(searchView).config);
      // Marked as arranged, so that `shown` goes on handing this config to the navigation state.
      this.arranged.add(searchLayout);
    }
    this.drawModes();
    if (typeof searchQuery === "string" && searchQuery !== "") {
      this.hasLed = true;
      this.control.control.value = searchQuery;
    }
    // Set before the first search, so that `keep` sees no change and the query the page opened
    // with makes no new entry.
    this.kept = `${this.mode}:${this.text}`;
    // Also for a page that a restart brings back before its vault.
    this.stopWaiting = whenVaultOpens((data) => {
      this.data = data;
      // `showView` only updates a view that is already mounted, and that one has the options of
      // its mounting. Closing it here has the next one built with this vault.
      this.closeView();
      void this.search(false);
      const indexStatus = mountIndexStatus(header);
      const stopFollowing = this.followVault(data);
      return () => {
        stopFollowing();
        indexStatus.dispose();
        this.data = null;
      };
    });
    // `whenVaultOpens` may have called back already, and then a search is under way. Otherwise
    // this one fills the page without a vault.
    if (!this.data) void this.search(false);
  }

  focus(): void {
    this.control.focus();
  }

  destroy(): void {
    // Comes first, so that an answer or a module arriving later leaves the emptied container
    // alone.
    this.isDestroyed = true;
    clearTimeout(this.typing);
    this.running?.abort();
    this.stopListening();
    this.stopWaiting();
    this.closeView();
    this.control.destroy();
    this.container.replaceChildren();
  }

  /**
   * Trimmed, so that a space at the end doesn't count as another query in `keep`.
   */
  private get text(): string {
    return this.control.getValue().trim();
  }

  /**
   * Searches without the pause for typing. `search` clears a pending timer, so no second run
   * follows.
   */
  private setQuery(text: string): void {
    this.control.control.value = text;
    void this.search(false);
  }

  /**
   * The order lives in the query itself: choosing `title` for `type:task` puts `type:task
   * sort:title` into the box. An empty box has nothing to sort and stays empty.
   */
  private setSort(sort: string): void {
    if (this.text !== "") this.setQuery(queryWithSort(this.text, sort));
  }

  // Searching

  private async search(isMore: boolean, options: { readonly keepsSelection?: boolean } = {}): Promise<void> {
    if (this.isDestroyed) return;
    clearTimeout(this.typing);
    this.typing = undefined;
    // Only one search counts at a time. The older one is aborted, and it also finds that `running`
    // is no longer its own.
    this.running?.abort();
    const running = new AbortController();
    this.running = running;
    await this.find(running, isMore, options.keepsSelection);
    // The newer search clears `isBehind` and replays the waiting keys itself. If this one did so,
    // the keys would act on rows of an older query.
    if (running !== this.running || this.isDestroyed) return;
    this.isBehind = false;
    // The queue is emptied before the first key is replayed, and `isBehind` is already false, so
    // `takeKey` acts on the new rows instead of queueing again. ArrowDown, ArrowDown, Enter
    // pressed early go from -1 to 0 to 1 and open the second result.
    for (const event of this.early.splice(0)) this.takeKey(event);
  }

  private async find(running: AbortController, isMore: boolean, keepsSelection = false): Promise<void> {
    const { text } = this;
    // Has to stay ahead of the first `await`, because the navigation handler sets `hasLed` around
    // its call and counts on this having run by then.
    this.keep();
    this.save.disabled = text === "" || !this.data;
    if (text === "") return this.showEmpty();
    const parsed = parseSearchQuery(text);
    // The select follows the text, so a `sort:` typed by hand shows there as well.
    this.sort.value = parsed.sort ?? "relevance";
    if (hasQueryError(parsed)) return this.showInvalid({ parsed });
    // A further page keeps both selection and dates. A refresh after a vault change takes new
    // dates but keeps the selection, which `ResultList.show` then looks up by id.
    if (!isMore) {
      if (!keepsSelection) this.list.select(-1);
      this.dateContext = getSearchDateContext();
    }
    // A layout searches by itself, and goes on as the vault changes.
    if (this.mode !== "list" && this.data) return this.showView();
    try {
      const ask = (offset: number, limit: number) =>
        searchVault(text, {
          ...{ signal: running.signal, offset, limit, includePrivate: true },
          dateContext: this.dateContext ?? getSearchDateContext(),
          workspaceScope: { dataLayer: this.data },
        });
      const listed = isMore ? this.rows.length : 0;
      // Usually 50 rows. After a return from an opened result, at least as many as were listed
      // then: with 120 listed, 120 are fetched in one go, so that the opened one can be found
      // again beyond the first page.
      let answer = await ask(listed, Math.max(PAGE_SIZE, isMore ? 0 : (this.openedBefore?.listed ?? 0)));
      // A page continues those before it only in the vault that they were found in.
      const continues = listed > 0 && answer.generation === this.generation;
      // The vault has changed since the earlier rows were found, so appending could repeat or skip
      // some. With 50 listed, rows 0 to 99 are fetched afresh and replace the list.
      if (listed > 0 && !continues) answer = await ask(0, listed + PAGE_SIZE);
      // An answer can still come in after a newer search has begun, and must not overwrite the
      // rows of that one.
      if (running !== this.running || running.signal.aborted || this.isDestroyed) return;
      if (answer.error) return this.showInvalid(answer);
      this.rows = continues ? [...this.rows, ...answer.results] : answer.results;
      this.generation = answer.generation;
      this.total = answer.total;
      this.warnings = answer.parsed?.diagnostics ?? [];
      this.showList();
    } catch (error) {
      // A run that was replaced or aborted ends silently, as the newer one has the say over the
      // status. Other failures are shown.
      if (running !== this.running || running.signal.aborted || isErrorNamed(error, "AbortError")) return;
      this.results.replaceChildren();
      this.say("Search error — try simplifying your query", true);
    }
  }

  /** Notes that come, go or change show in the list without a new search by hand, and so does what another day finds. */
  private followVault(data: VaultDataLayer): () => void {
    let timer: ReturnType<typeof setTimeout> | undefined;
    // Does nothing at first, so that `follow` and the cleanup can call it without asking whether a
    // wait has begun.
    let stopWaiting = () => {};
    const searchAgain = () => {
      // Who has gone on to further pages keeps his place.
      if (this.mode !== "list" || this.text === "" || this.rows.length > PAGE_SIZE) return;
      void this.search(false, { keepsSelection: true });
    };
    const follow = () => {
      // The wait before is given up for the new one, so repeated changes leave one refresh waiting
      // and not several.
      stopWaiting();
      stopWaiting = whenShown(this.container, searchAgain);
    };
    // Each change starts the timer again, so a burst of changes leads to one refresh, 500 ms after
    // the last.
    const stop = data.onVaultChange(() => {
      clearTimeout(timer);
      timer = setTimeout(follow, CHANGES_MS);
    });
    const stopFollowing = whenDayChanges(follow);
    return () => {
      clearTimeout(timer);
      stopWaiting();
      stopFollowing();
      stop();
    };
  }

  // What is shown

  private say(text: string, isError = false): void {
    this.status.textContent = text;
    this.status.classList.toggle("search-status--error", isError);
  }

  private showEmpty(): void {
    this.closeView();
    // `takeKey` goes by `rows`, so they have to go together with the list. Otherwise Enter could
    // open a result that is no longer shown.
    this.rows = [];
    this.total = 0;
    this.say("");
    const tips = createButton({ label: "Search tips", onClick: () => toggleSearchSyntaxHelp(tips) });
    tips.classList.add("search-empty-action");
    const empty = createEmptyState({
      icon: "search",
      title: "Search your vault",
      text: "Try a note title, tag, or type:task.",
      actions: tips,
    });
    empty.classList.add("search-empty");
    empty.setAttribute("role", "status");
    this.results.replaceChildren(empty);
  }

  private showInvalid(answer: SearchAnswer): void {
    this.closeView();
    this.rows = [];
    this.total = 0;
    this.say(searchDiagnosticMessage(answer), true);
    const empty = createEmptyState({
      icon: "warning",
      title: "Invalid query",
      text: "Fix the syntax issue and search again.",
    });
    empty.classList.add("search-empty", "search-empty-error");
    empty.setAttribute("role", "alert");
    this.results.replaceChildren(empty);
  }

  private showList(): void {
    this.closeView();
    const { rows, total } = this;
    this.say(`${total.toLocaleString()} result${total === 1 ? "" : "s"}`);
    if (rows.length === 0) {
      const [warning] = this.warnings;
      const text = this.data
        ? (warning?.message ?? "Nothing in this vault matches. Try fewer words.")
        : "No vault is open. “Notes” in the sidebar leads to one.";
      this.results.replaceChildren(createEmptyState({ icon: "search", title: "No results", text }));
      return;
    }
    this.list.show(rows, total);
    // If the list already stands there, it is left in place, so that adding a page doesn't take it
    // out of the document and put it back.
    if (this.list.element.parentElement !== this.results) this.results.replaceChildren(this.list.element);
    // Who goes through the results one by one goes on from the last.
    const opened = rows.findIndex(({ id }) => id === this.openedBefore?.id);
    if (opened >= 0) this.list.select(opened);
    // Serves once. Later searches begin at the ordinary size and without this selection.
    this.openedBefore = null;
  }

  private async showView(): Promise<void> {
    // Taken before the code of the layout is awaited. Comparing `running` afterwards shows whether
    // another search has begun meanwhile.
    const { mode, text, running } = this;
    const config = withSearchQuery(this.configs.get(mode) ?? newConfig(mode), text);
    this.configs.set(mode, config);
    this.say("");
    // Both are asked, because `dataset.mode` is set before the code has loaded, while `view` is
    // still null. A search in that gap has to go on to mounting, as the one before it gives up.
    if (this.view && this.results.dataset["mode"] === mode) {
      this.view.update(config, JSON.stringify(config));
      return;
    }
    this.closeView();
    this.results.dataset["mode"] = mode;
    const { mountSearchView } = await loadView();
    // Another search may have nothing to show, as when the box was emptied.
    if (this.isDestroyed || this.running !== running) return;
    this.results.replaceChildren();
    const keep = (changed: SearchConfig) => {
      // Read before it is overwritten, since the comparison below needs the query from before the
      // change.
      const before = this.configs.get(mode);
      this.configs.set(mode, cloneJson(changed));
      // The layout's menu can change the query, too. There is only one: that of the box.
      if (changed.query !== before?.query) this.setQuery(changed.query);
      // Has to come before `shown` is read, which includes the config of arranged layouts only.
      this.arranged.add(mode);
      this.ctx.keepNav?.(this.shown);
    };
    const pane = pageViewOptions(this.ctx);
    /** Back returns to the query from whatever is opened here. */
    const recorded =
      <Args extends unknown[]>(open: ((...args: Args) => void) | undefined) =>
      (...args: Args) => {
        this.record();
        open?.(...args);
      };
    // The results themselves are read-only here, while the arrangement of the layout can be
    // changed and comes back through `keep`.
    this.view = mountSearchView(this.results, this.configs.get(mode), keep, JSON.stringify(config), {
      ...pane,
      openNote: recorded(pane.openNote),
      openAsset: recorded(pane.openAsset),
      readOnly: true,
      configurationReadOnly: false,
      allowCreate: false,
      allowDataExport: true,
      includePrivate: true,
      mutationPermissions: { properties: false, rename: false, move: false, trash: false, reveal: false },
      importRoutineSourceKind: "search-view",
      importRoutineProvenanceLabel: "Search results",
      onIgnoreEvent: (row) => void ignoreCalendarSeries(row),
      ...importRoutineActions(this.ctx, this.data),
    });
  }

  /**
   * Can be called with nothing mounted. Removing `dataset.mode` along with the view makes the next
   * `showView` mount a new one instead of updating.
   */
  private closeView(): void {
    this.view?.destroy();
    this.view = null;
    delete this.results.dataset["mode"];
  }

  private drawModes(): void {
    // The page has a list of its own.
    const layouts = SEARCH_LAYOUTS.filter(({ type }) => type !== "list");
    const modes = [{ type: "list", title: "list" }, ...layouts].map(({ type, title }) =>
      buildElement("button", {
        type: "button",
        role: "radio",
        "aria-checked": String(type === this.mode),
        "data-mode": type,
        text: capitalized(title),
        onClick: () => this.setMode(type),
      }),
    );
    this.modes.replaceChildren(...modes);
    // The select belongs to the list. Layouts carry their sorts in their own config.
    this.sort.hidden = this.mode !== "list";
  }

  private setMode(mode: string): void {
    if (mode === this.mode) return;
    this.mode = mode;
    this.closeView();
    this.results.replaceChildren();
    this.drawModes();
    // `drawModes` has replaced the buttons, and the focus went with the one that was pressed. It
    // is given to the new button of the chosen layout.
    this.modes.querySelector<HTMLElement>(`[data-mode="${CSS.escape(mode)}"]`)?.focus();
    void this.search(false);
  }

  // Opening and keeping

  private open(
    row: SearchResultRow,
    { newPane, lineNumber }: { readonly newPane: boolean; readonly lineNumber?: number },
  ): void {
    const { id, assetRef } = row;
    // Comes before the opening, so that the entry being left already holds the query and the
    // result.
    this.record(id);
    // A line that was clicked is also highlighted. It is passed on for notes only: a row with an
    // `assetRef` opens by its path, without a place.
    const place = lineNumber === undefined ? {} : { lineNumber, highlightLine: true };
    openFromPage(this.ctx, assetRef ? { kind: "asset", path: assetRef.path } : { kind: "meta", id, ...place }, {
      newPane,
    });
  }

  /** Back returns to this query, in this layout, and in the list to the result that is opened. */
  private record(opened?: string): void {
    this.keep();
    if (opened) this.ctx.keepNav?.({ ...this.shown, searchOpened: opened, searchListed: this.rows.length });
    // Set last, because `keep` resets it whenever the query or layout has changed.
    this.hasLed = true;
  }

  /**
   * These names are the ones that the constructor reads back from `initialParams`. For a layout
   * that nobody has arranged, `view` is false, which spreads to nothing, and `searchView` is left
   * out.
   */
  private get shown() {
    const { text, mode, configs, arranged } = this;
    const view = arranged.has(mode) && { searchView: serializeSearchConfig(configs.get(mode)) };
    return { searchQuery: text, searchLayout: mode, ...view };
  }

  /**
   * Does nothing while layout and text stay the same. Suppose somebody opened a result from `tax`,
   * so `hasLed` is true: changing the query to `tax 2` pushes a step and resets the flag, and `tax
   * 23` then only rewrites that step. Typing thus leaves one entry behind, not one for each pause.
   */
  private keep(): void {
    const { text, mode, ctx, kept } = this;
    this.kept = `${mode}:${text}`;
    if (this.kept === kept) return;
    if (this.hasLed) ctx.pushNav?.(this.shown);
    else ctx.keepNav?.(this.shown);
    this.hasLed = false;
  }

  private async saveView(): Promise<void> {
    const { text, mode, data } = this;
    if (!data) return;
    // Where the layout has no config yet, as is usual for the list, a table carries the query.
    const config = withSearchQuery(this.configs.get(mode) ?? newConfig("table"), text);
    try {
      const dialog = import("../../ui/results/create-saved-view");
      const record = await openWhenLoaded(dialog, ({ showCreateSavedViewDialog }) =>
        showCreateSavedViewDialog({
          data,
          config,
          heading: "Save as Saved View",
          suggestedName: text === "" ? "" : "Search results",
        }),
      );
      if (!record || this.isDestroyed) return;
      // Back from the new view then leads to this query, and the next query becomes a step of its
      // own.
      this.record();
      this.ctx.navigate("saved-views", { savedViewId: record.id });
    } catch (error) {
      showToast({ message: `Could not create Saved View: ${messageOf(error)}` });
    }
  }

  private readonly keyed = (event: KeyboardEvent) => {
    // The query control goes first, and a key that it has used doesn't reach the list.
    if (this.control.handleKeyDown(event)) {
      event.stopPropagation();
      return;
    }
    // While text is being composed with an input method, Enter and the arrows belong to that and
    // not to the list.
    if (event.isComposing || !this.takeKey(event)) return;
    event.preventDefault();
    event.stopPropagation();
  };

  /**
   * Tells whether the key was used, and `keyed` keeps the browser's own action back only then.
   * Replayed events still carry their modifiers, so Ctrl+Enter pressed too early opens a new pane
   * all the same.
   */
  private takeKey(event: KeyboardEvent): boolean {
    const { list, rows } = this;
    const isList = this.mode === "list" && rows.length > 0;
    if (this.isBehind && /^(ArrowDown|ArrowUp|Enter)$/.test(event.key)) {
      // Enter alone only asks for the results at once.
      if (event.key !== "Enter" || this.early.length > 0) this.early.push(event);
      // The first such key cuts the pause short. Once `typing` is undefined, the search is running
      // and further keys only join the queue.
      if (this.typing !== undefined) void this.search(false);
      return true;
    }
    switch (event.key) {
      case "ArrowDown":
        // From -1, nothing selected, the first press leads to row 0. The last row is the end,
        // without wrapping round.
        if (isList) list.select(Math.min(list.selected + 1, rows.length - 1));
        return true;
      case "ArrowUp":
        // Up from the first row leads to -1, where Enter searches again instead of opening
        // something.
        if (isList) list.select(Math.max(-1, list.selected - 1));
        return true;
      case "Enter": {
        const row = isList ? rows[list.selected] : undefined;
        if (row) this.open(row, { newPane: event.ctrlKey || event.metaKey });
        else void this.search(false);
        return true;
      }
      case "Escape":
        // With an empty box there is nothing to clear, so Escape is left to whoever else listens
        // for it.
        if (this.text === "") return false;
        this.setQuery("");
        this.focus();
        return true;
      default:
        return false;
    }
  }
}

/** A result has the menu that its file has in the list of files. */
function openFileMenu(event: MouseEvent): void {
  const id =
    event.target instanceof Element ? event.target.closest<HTMLElement>("[data-id]")?.dataset["id"] : undefined;
  // A press beside the results, one that was already handled and one with Shift held keep what
  // they would otherwise do.
  if (!id || event.defaultPrevented || event.shiftKey) return;
  const path = pathOfAssetId(id);
  const target = path === null ? { kind: "meta", id } : { kind: "file", path };
  const detail = { ...target, x: event.clientX, y: event.clientY };
  const request = new CustomEvent("quimbel:file-contextmenu", { cancelable: true, detail });
  // `dispatchEvent` returns false when a listener has cancelled the event, which here means that
  // it took on the menu. Only then is the browser's menu held back.
  if (!window.dispatchEvent(request)) event.preventDefault();
}

/**
 * A module that has loaded is kept by the module system, so asking on hover and again on mounting
 * doesn't load it twice.
 */
const loadView = () => import("../../ui/results/mount");

/**
 * Works on copies, because `DEFAULT_CONFIG` is shared and layouts change their configs. Only
 * `board` and `bento` get defaults of their own; another mode isn't found in the lookup and takes
 * the plain view.
 */
function newConfig(mode: string): SearchConfig {
  const first: SearchViewDefinition = cloneJson(DEFAULT_CONFIG.views[0]!);
  const title = SEARCH_LAYOUTS.find(({ type }) => type === mode)?.title ?? mode;
  const view: SearchViewDefinition = { ...first, id: "v1", type: mode, name: capitalized(title) };
  const ready = { board: withBoardDefaults(view, []), bento: withCardDefaults(view) }[mode] ?? view;
  return { ...cloneJson(DEFAULT_CONFIG), activeView: "v1", views: [ready] };
}

/**
 * An empty text stays empty, since `charAt(0)` then gives an empty string.
 */
function capitalized(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

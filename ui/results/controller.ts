/*
 * Drives one mounted search view: it joins the configuration, the active view's filter and the
 * quick search into a query, passes that to a row source, and draws the returned rows through the
 * active view's layout. Configuration changes go through changeConfig, which decides whether to
 * search again; rows come in through takeRows. Drawing is either render, which rebuilds the root,
 * or updateRows, which lets the layout update in place and falls back to render. Both first drop
 * the cached grouping and order. The constructor prepares state, start attaches and subscribes,
 * and destroy aborts the signal that later steps check.
 */
import { countOf } from "../../shared/count-of";
import { jsonEqual } from "../../shared/json/values";
import { announce } from "../kit/announce";
import { buildElement } from "../kit/build-element";
import { requestOpenNewTab } from "../kit/note-open-button";
import { openPopover, type PopoverHandle } from "../kit/popover";
import { scrollerOf } from "../kit/scroller";
import { CALENDAR_MANAGED_KEYS } from "../note/types/builtins";
import { onNoteTypesChange } from "../note/types/shared-registry";
import { windowTexts } from "../platform/device-texts";
import { DEFAULT_SEARCH_QUERY } from "../records/search/constants";
import type { SearchDateContext } from "../records/search/date-groups";
import {
  normalizeSearchConfig,
  type SearchConfig,
  type SearchViewDefinition,
  serializeSearchConfig,
  withForeignFilters,
} from "../records/search/search-config";
import { normalizeHiddenGroups } from "../records/search/view-options";
import { getSearchDateContext } from "../search/dates/context";
import { evaluateDerived } from "../search/engine/derived";
import { analyzeSearchQuery } from "../search/language/analyze";
import { parseSearchQuery } from "../search/language/parse";
import { resultDiagnostic } from "../search/live/search-result";
import type { SearchResult } from "../search/result";
import { requireVaultData } from "../vault/data-layer/workspace-scope";
import { onChange as onSettingsChange } from "../vault/settings/settings";
import { CollapsedGroups, searchNodeViewStateKey } from "./collapsed-groups";
import { derivedDependenciesOf, groupKeyOf } from "./columns/presentation";
import { visiblePropsForSearchView } from "./columns/visible-props";
import { TOAST_FAILURE_MS } from "./constants";
import type { ViewGroup, ViewRow } from "./contract/columns";
import type { SearchViewDialogs } from "./contract/dialogs";
import type { DrawnLayout, ResultLayout } from "./contract/layouts";
import type {
  ConfigChangeHandler,
  OpenRowOptions,
  SearchViewData,
  SearchViewHandle,
  SearchViewOptions,
} from "./contract/options";
import type { ViewRowSource } from "./contract/session";
import type { PatchOptions, SearchView, ViewMenuOptions, ViewPermissions } from "./contract/view";
import { createViewDialogs } from "./dialogs";
import { propertyNameOf } from "./group-values";
import { inTheirPlaces, KeptPlaces } from "./kept-places";
import { layoutContextOf } from "./layout-contexts";
import { layoutEntry, loadedLayout, loadLayout, onLayoutsChange } from "./layouts";
import { createLiveQuerySession } from "./live-session";
import { buildPagination, tablePageState } from "./pagination";
import { createParts } from "./parts";
import { buildQuickSearchQuery, combineQueryWithExpression } from "./query-text";
import { buildNoResults, buildViewHead } from "./view-frame";
import { groupViewRows, orderRows } from "./view-groups";
import { ViewToast } from "./view-toast";

/** What a view keeps for one of its layouts until it is closed. */
interface LocalView {
  /**
   * Zero-based index of the page shown. setPage changes it and reports to the host.
   */
  page: number;
  /**
   * When set, it takes the place of the view's stored hiddenGroups as a whole; undefined follows
   * the stored ones.
   */
  hiddenGroups?: Readonly<Record<string, readonly string[]>>;
  showsCompleted?: boolean;
}

/** One mounted search view: its state, and the few steps through which everything changes it. */
export class SearchViewController implements SearchView, SearchViewHandle {
  readonly root = buildElement("div", { class: "quimbel-search-root" });
  readonly originToken = `search-view-${crypto.randomUUID()}`;
  readonly expandedCardIds = new Set<string>();
  /** The vault that the view belongs to. */
  readonly data: SearchViewData;
  readonly dialogs: SearchViewDialogs;
  readonly parts: ReturnType<typeof createParts>;
  /**
   * The rows as they stand on screen. The array is replaced and not changed in place, since rowOf
   * tells by its identity whether its map is out of date.
   */
  rows: readonly ViewRow[] = [];
  /**
   * Null until the first rows arrive; takeRows and drawFoot use that to tell a first search from a
   * later one.
   */
  result: SearchResult<ViewRow> | null = null;
  dateContext: SearchDateContext = getSearchDateContext();
  quickSearch = "";
  config: SearchConfig;
  /** The configuration as it was last given or handed over. */
  private given: unknown;
  /**
   * Whether changes may be written to the configuration. When false, hidden groups and the
   * completed switch go to LocalView instead.
   */
  private editing: boolean;
  /** The view that the host opens first, while switches stay here. */
  private hostActiveView: string;
  /**
   * Keyed by view id, so that coming back to a view finds its page and local choices again.
   */
  private readonly local = new Map<string, LocalView>();
  /** Shown for this mount, though the view hides them. Null follows the view. */
  private controlsShown: boolean | null = null;
  private readonly collapsed: CollapsedGroups;
  private readonly toast: ViewToast;
  private readonly life = new AbortController();
  private readonly disposers = new Set<() => void>();
  private source: ViewRowSource | null = null;
  /**
   * The text last given to the source. searchIfNew compares with it, so both must be built with
   * the same trimming and default.
   */
  private query = "";
  private isSlow = false;
  private menu: PopoverHandle | null = null;
  /**
   * Each full render puts a new element here, so callbacks have to read the field when they run
   * and not hold on to the element.
   */
  private results = buildElement("div", { class: "quimbel-search-results" });
  /**
   * What stands in the results now, or null after clearResults. The context type differs between
   * layouts, hence ResultLayout<never> and the casts where a context is passed.
   */
  private drawn: {
    readonly layout: ResultLayout<never>;
    readonly handle: DrawnLayout | null;
    readonly viewId: string;
  } | null = null;
  /** A full render that waits for the end of an edit. */
  private isRenderDue = false;
  /** The same rows look different now, as their types or properties do. */
  private looksOld = false;
  private readonly places: KeptPlaces;
  /** What the search found last, while the rows still stand where they were, or aren't all among it any more. */
  private found: readonly ViewRow[] | null = null;
  /**
   * Ids of rows that still stand in their places though the last search didn't find them. They
   * count only while found is set.
   */
  private unfoundIds: ReadonlySet<string> = new Set();
  /**
   * Caches of groups() and displayedRows(). Whatever changes the rows, the grouping or the date
   * context has to end in render or updateRows, or the old arrangement stays.
   */
  private grouped: readonly ViewGroup[] | null = null;
  private ordered: readonly ViewRow[] | null = null;
  /** Selected rows of other pages, as they were there. */
  private selectedElsewhere: ReadonlyMap<string, ViewRow> = new Map();
  /** What the rows were found by. */
  private rowsQuery = "";
  private byId: { readonly rows: readonly ViewRow[]; readonly map: ReadonlyMap<string, ViewRow> } | null = null;

  /**
   * The order counts: the configuration must be normalized before anything asks for the active
   * view, and data must be set before the dialogs and collapsed groups that receive it.
   */
  constructor(
    readonly container: HTMLElement,
    config: unknown,
    private readonly onConfigChange: ConfigChangeHandler | null,
    private serialized: string | null,
    readonly options: SearchViewOptions,
  ) {
    this.data = options.dataAdapter ?? requireVaultData();
    this.dialogs = createViewDialogs(this.data, options.dialogs);
    this.config = normalizeSearchConfig(config);
    this.given = config;
    this.hostActiveView = this.config.activeView;
    // With an edit toggle the view starts locked until setEditing opens it. With neither option it
    // can be edited at once; with configurationReadOnly it stays locked, as setEditing returns
    // early.
    this.editing = options.configurationReadOnly !== true && options.configurationEditToggle !== true;
    this.toast = new ViewToast(container);
    this.collapsed = new CollapsedGroups({ options, data: this.data, store: windowTexts });
    this.collapsed.seed(this.config);
    this.parts = createParts(this);
    // These are functions because the results element and the current edit change during the life
    // of the view.
    this.places = new KeptPlaces({
      isAmongResults: (element) => this.results.contains(element),
      isEditing: () => this.parts.editing.activeEdit !== null,
      onLeave: () => this.updateRows(),
      signal: this.signal,
    });
    // The first page belongs to the view that is active at mount; others begin at 0. It is written
    // directly, so the host isn't told of a page that it gave itself.
    this.localOf().page = options.firstPage ?? 0;
  }

  /**
   * What is subscribed here goes through own, so that destroy can undo it.
   */
  start(): void {
    const { topFiles, manualRanks } = this.options;
    this.container.classList.add("quimbel-search-container");
    this.container.append(this.root);
    this.own(onSettingsChange(() => this.settingsChanged()));
    this.own(
      onLayoutsChange(() => {
        // Redraws only if the active type's loaded layout is another object than the one drawn.
        // Before the first drawing there is nothing to replace.
        if (this.drawn && this.drawn.layout !== loadedLayout(layoutEntry(this.active.type))) this.render();
      }),
    );
    this.own(
      // The search runs again then, and brings the drawing with it.
      onNoteTypesChange(() => {
        // The row objects may be the same afterwards, so an update in place could miss the change;
        // the flag makes updateRows take the full render.
        this.looksOld = true;
      }),
    );
    // Other layouts ignore a change in these stores. For a list, render also drops the cached
    // grouping and order, which are made from manualRanks.
    const listsFiles = () => this.active.type === "list" && this.render();
    for (const store of [topFiles, manualRanks]) if (store) this.own(store.subscribe(listsFiles));
    this.startSession();
    this.render();
    void this.loadCollapsed();
  }

  // State

  get active(): SearchViewDefinition {
    const { views, activeView } = this.config;
    // An unknown activeView falls back to the first view. The configuration must therefore hold at
    // least one.
    return views.find(({ id }) => id === activeView) ?? views[0]!;
  }

  get isEditing(): boolean {
    return this.editing;
  }

  get isDestroyed(): boolean {
    return this.life.signal.aborted;
  }

  get signal(): AbortSignal {
    return this.life.signal;
  }

  /**
   * Worked out anew at each read, so a changed role counts at once. A permission that is left out
   * is granted; an explicit false denies it.
   */
  get can(): ViewPermissions {
    const { readOnly = false, mutationPermissions: allowed = {}, allowCreate } = this.options;
    // In folders that others share, some may only read.
    const isReader = readOnly || this.data.workspacePolicy?.role === "viewer";
    const may = (permission: boolean | undefined) => !isReader && permission !== false;
    // Reveal asks for readOnly but not for the role, so a viewer may still use it. Selecting needs
    // at least one of editing values, moving or trashing.
    const can = {
      editValues: may(allowed.properties),
      rename: may(allowed.rename),
      move: may(allowed.move),
      trash: may(allowed.trash),
      reveal: !readOnly && allowed.reveal !== false,
      create: may(allowCreate),
    };
    return { ...can, select: can.editValues || can.move || can.trash };
  }

  // Steps

  applyConfigPatch(patch: Partial<SearchConfig>, { skipRender, presentationOnly }: PatchOptions = {}): void {
    // The way for edits made in this view: it checks that editing is open, changes the
    // configuration, tells the host and then draws.
    if (this.isDestroyed) return;
    if (!this.editing) {
      const canEdit = this.options.configurationEditToggle && !this.options.configurationReadOnly;
      const text = canEdit ? "Choose “Edit layout” first to change this view." : "This view can’t be changed here.";
      this.showToast(text, TOAST_FAILURE_MS);
      return;
    }
    const { activeView } = this.config;
    // The callback runs with the new configuration in place, but before changeConfig compares what
    // is searched, so an id given there is already part of it.
    this.changeConfig({ ...this.config, ...patch }, () => {
      // The id comes first, because it decides the key under which the collapsed groups are then
      // kept.
      this.giveId();
      this.collapsed.seed(this.config);
      this.collapsed.persistAll();
      const { persistActiveView = true, presentationLocal = false, onPresentationChange } = this.options;
      // A change of presentation alone can stay out of onConfigChange. Otherwise the host gets the
      // whole form. If it doesn't keep the active view, its own one is put back: with "a" opened
      // by the host and "b" in front here, it is handed "a" while this.config keeps "b".
      if (presentationOnly && presentationLocal) onPresentationChange?.(this.storedForm());
      else if (persistActiveView || presentationLocal) this.onConfigChange?.(this.storedForm());
      else this.onConfigChange?.({ ...this.storedForm(), activeView: this.hostActiveView });
    });
    // A new or deleted view brings another to the front as well.
    if (this.config.activeView !== activeView) this.options.onActiveViewChange?.(this.config.activeView);
    // Callers that draw by themselves right after skip this, as switchActiveView does.
    if (!skipRender) this.render();
  }

  editActiveView(update: (definition: SearchViewDefinition) => SearchViewDefinition, options: PatchOptions = {}): void {
    const { active } = this;
    const next = update(active);
    // An update that changes nothing should return the very same object; then nothing is saved,
    // told or drawn. A copy with equal values counts as a change.
    if (next === active) return;
    this.applyConfigPatch({ views: this.config.views.map((view) => (view === active ? next : view)) }, options);
  }

  /**
   * The edit, the selection and the menu belong to the view being left, so they end before the
   * active view changes.
   */
  switchActiveView(viewId: string, { views }: { readonly views?: readonly SearchViewDefinition[] } = {}): void {
    this.parts.editing.endEdit();
    this.parts.selection?.clear();
    this.closeMenu();
    const { persistActiveView = true, onActiveViewChange } = this.options;
    // When the switch is itself saved, applyConfigPatch does everything, including the call to
    // onActiveViewChange.
    if (this.editing && persistActiveView) {
      this.applyConfigPatch({ activeView: viewId, ...(views && { views }) });
      return;
    }
    // The views are saved first and without drawing, since the switch that follows stays local and
    // draws once for both.
    if (views && this.editing) this.applyConfigPatch({ views }, { skipRender: true });
    // No callback is passed, so the host gets no configuration from this step. Given views are
    // taken in here when they couldn't be saved for lack of editing.
    this.changeConfig({ ...this.config, activeView: viewId, ...(views && !this.editing && { views }) });
    this.render();
    onActiveViewChange?.(this.config.activeView);
  }

  /**
   * Takes a configuration from the host, so onConfigChange isn't called in return. A missing or
   * null text leaves the former one in place.
   */
  update(config: unknown, serialized?: string | null): void {
    if (this.isDestroyed) return;
    if (serialized !== undefined && serialized !== null) this.serialized = serialized;
    this.given = config;
    this.changeConfig(config);
    // Read after normalizing, so that later saves put back the view that the host has just named.
    this.hostActiveView = this.config.activeView;
    this.collapsed.seed(this.config);
    void this.loadCollapsed();
    this.render();
  }

  /** Applies a whole configuration that was written as text. */
  applySource(config: SearchConfig): void {
    // Replaces the configuration as a whole, and the host is given the active view that the text
    // names, with no return to hostActiveView.
    this.changeConfig(config, () => {
      this.serialized = serializeSearchConfig(this.config);
      this.collapsed.seed(this.config);
      this.collapsed.persistAll();
      this.onConfigChange?.(this.storedForm());
    });
    this.render();
  }

  /** With the filters that only a later version can read. */
  private storedForm(): SearchConfig {
    // The merged form becomes the new given one, so the next save takes the foreign filters from
    // what was last handed over.
    const stored = withForeignFilters(this.config, this.given);
    this.given = stored;
    return stored;
  }

  /** Without an id its state would be kept under its text, and be lost with every change of that. */
  private giveId(): void {
    const { noteId, searchNodeId, searchNodeKey, autoAssignIdOnConfigWrite } = this.options;
    // An id is needed only inside a note, and only if no node id or key already names the state.
    // The host can also turn this off.
    if (this.config.id || !noteId || searchNodeId || searchNodeKey || autoAssignIdOnConfigWrite === false) return;
    this.config = { ...this.config, id: crypto.randomUUID() };
    // The key is made from the configuration, so it has to be asked for after the id is in it.
    this.collapsed.keepUnder(this.viewStateKey());
  }

  private viewStateKey(): string {
    const { searchNodeId, searchNodeKey } = this.options;
    return searchNodeViewStateKey(this.config, this.serialized, searchNodeId ?? searchNodeKey);
  }

  get sourceText(): string {
    return serializeSearchConfig(this.config);
  }

  /**
   * Works only with an edit toggle. An open menu is closed even if the mode stays the same; an
   * edit under way ends before the mode changes.
   */
  setEditing(isEditing: boolean): void {
    if (!this.options.configurationEditToggle || this.options.configurationReadOnly) return;
    this.closeMenu();
    if (isEditing === this.editing) return;
    this.parts.editing.endEdit();
    this.editing = isEditing;
    this.options.onConfigurationEditingChange?.(isEditing);
    this.render();
    // render has emptied the root, and the button that was pressed is gone with it. The focus goes
    // to the new one.
    this.root.querySelector<HTMLElement>(".quimbel-search-layout-edit-btn")?.focus();
  }

  get hidesControls(): boolean {
    // A choice for this mount wins. Without one, the view hides its controls when its option says
    // "hover".
    return this.controlsShown === null ? this.active.options?.["controls"] === "hover" : !this.controlsShown;
  }

  /** Shows or hides the controls for this mount; null leaves it to the view again. */
  showControls(isShown: boolean | null): void {
    // Draws nothing by itself; the choice shows with the next render.
    this.controlsShown = isShown;
  }

  refresh(): void {
    this.source?.refresh();
  }

  keepPlaces(): void {
    this.places.keep();
  }

  async loadAllRows(): Promise<readonly ViewRow[]> {
    const { source } = this;
    // With pages, the source hands over all rows directly. Otherwise further rows are loaded step
    // by step into this.rows until there is no next page.
    if (source?.loadAll && this.page()) return source.loadAll();
    while (source?.hasNextPage && source.loadMore && !this.isDestroyed) {
      const before = this.rows.length;
      await source.loadMore();
      // A step that brings no more rows ends the loop, which could otherwise run for ever while
      // hasNextPage stays true.
      if (this.rows.length === before) break;
    }
    return this.rows;
  }

  /**
   * Turns a place in the whole result into a page: place 57 with 25 rows a page gives 2, the third
   * page. Without pages, or if no place is found, the view stays where it is.
   */
  async showPageOf(ids: readonly string[]): Promise<void> {
    const page = this.page();
    const place = page ? await this.source?.placeOf?.(ids) : undefined;
    if (page && place !== undefined && place >= 0 && !this.isDestroyed) {
      this.showPage(Math.floor(place / page.pageSize));
    }
  }

  effectiveQuery({ includeQuickSearch = true }: { readonly includeQuickSearch?: boolean } = {}): string {
    // The configuration's query and the view's own filter are joined first, then the quick search
    // is added to them.
    const own = combineQueryWithExpression(this.config.query, this.active.filterQuery);
    if (!includeQuickSearch || this.quickSearch === "") return own;
    // The quick search looks into the custom properties whose columns are shown; a column without
    // a visible setting counts as shown.
    const propertyKeys = this.active.columns
      .filter(({ visible }) => visible !== false)
      .map(({ key }) => this.parts.columns.resolve(key))
      .flatMap(({ source, dataKey }) => (source === "custom" && dataKey ? [dataKey] : []));
    return combineQueryWithExpression(own, buildQuickSearchQuery(this.quickSearch, { propertyKeys }));
  }

  setQuickSearch(text: string): void {
    // Compared after trimming, so a typed space at the end starts no search. Nothing is drawn
    // here: the new rows bring the drawing.
    if (text.trim() === this.quickSearch || this.isDestroyed) return;
    this.quickSearch = text.trim();
    this.searchIfNew();
  }

  // Rows

  rowOf(id: string): ViewRow | undefined {
    // The map is rebuilt when the rows array is another one, which spares a walk through the rows
    // at each lookup.
    if (this.byId?.rows !== this.rows)
      this.byId = { rows: this.rows, map: new Map(this.rows.map((row) => [row.id, row])) };
    // Selected rows of other pages are found as well, so a selection can be used beyond the page
    // shown.
    return this.byId.map.get(id) ?? this.selectedElsewhere.get(id);
  }

  get groupBy(): string | null {
    return groupKeyOf(this.active);
  }

  groups(): readonly ViewGroup[] {
    // Holds hidden and folded groups too; displayedRows leaves them out.
    this.grouped ??= groupViewRows(this.active, this.rows, this.dateContext, this.options.manualRanks);
    return this.grouped;
  }

  displayedRows(): readonly ViewRow[] {
    if (this.ordered) return this.ordered;
    const { groupBy, active } = this;
    // A calendar has no groups, and only tables show what is folded in.
    if (groupBy === null || active.type === "calendar") {
      this.ordered = orderRows(active, this.rows, null, this.options.manualRanks);
    } else {
      const hidden = this.hiddenGroupKeys();
      const isFolded = (key: string) => active.type === "table" && this.isCollapsed(groupBy, key);
      const shown = this.groups().filter(({ key }) => !hidden.has(key) && !isFolded(key));
      this.ordered = shown.flatMap(({ rows }) => rows);
    }
    return this.ordered;
  }

  /**
   * Needs found as well, since unfoundIds keeps its last content after the rows have been brought
   * up to date.
   */
  isLeaving({ id }: ViewRow): boolean {
    // It may as well have gone to another page.
    return this.found !== null && !this.isPart && this.unfoundIds.has(id);
  }

  /** Other rows stand on other pages. */
  private get isPart(): boolean {
    // A result without pagination counts as one page.
    return (this.result?.pagination?.pageCount ?? 1) > 1;
  }

  isRowReadOnly(row: ViewRow): boolean {
    // Rows of assets can't be changed even where the rest of the view can.
    return this.options.readOnly === true || row._asset === true;
  }

  isCalendarManagedField({ type, custom }: ViewRow, key: string): boolean {
    return type === "event" && custom["calendarManaged"] === true && CALENDAR_MANAGED_KEYS.has(propertyNameOf(key));
  }

  canToggleTaskStatus(row: ViewRow): boolean {
    return row.type === "task" && this.can.editValues && !this.isRowReadOnly(row) && this.parts.editing !== undefined;
  }

  toggleTaskStatus({ id }: ViewRow, isDone: boolean): void {
    // The write isn't waited for; the rows are drawn again at once.
    void this.parts.editing.replaceValue(id, "status", isDone ? "done" : "todo");
    this.updateRows();
  }

  openRow(row: ViewRow, options: OpenRowOptions = {}): void {
    const { openNote, openAsset } = this.options;
    const newPane = options.newPane === true;
    // An asset is opened by its path, a note by its id. If the host gives no openAsset, the window
    // event carries the request, with newPane under the name newTab.
    if (row.assetRef) {
      const { path } = row.assetRef;
      if (openAsset) openAsset(path, { newPane });
      else window.dispatchEvent(new CustomEvent("quimbel:openAsset", { detail: { path, newTab: newPane } }));
      return;
    }
    if (openNote) openNote(row.id, { newPane });
    else requestOpenNewTab(row.id, row.title);
  }

  hiddenGroupKeys(): ReadonlySet<string> {
    const { groupBy } = this;
    if (groupBy === null) return new Set();
    const stored = normalizeHiddenGroups(this.active.options?.["hiddenGroups"]);
    // The local choice replaces the stored one for every grouping of this view; the two aren't
    // merged.
    return new Set((this.localOf().hiddenGroups ?? stored)[groupBy] ?? []);
  }

  canHideGroups(): boolean {
    return this.groupBy !== null && this.options.readOnly !== true;
  }

  setHiddenGroups(keys: Iterable<string>): void {
    const { groupBy, editing } = this;
    if (groupBy === null) return;
    const local = this.localOf();
    const before = local.hiddenGroups ?? normalizeHiddenGroups(this.active.options?.["hiddenGroups"]);
    // Takes out only the entry for the present grouping, so what is hidden under other groupings
    // is kept.
    const { [groupBy]: _, ...others } = before;
    const hidden = [...new Set(keys)];
    // The keys replace the former ones, without duplicates. From { status: ["done"], type:
    // ["event"] }, grouped by status, an empty list gives { type: ["event"] }.
    const hiddenGroups = hidden.length > 0 ? { ...others, [groupBy]: hidden } : others;
    if (!editing) {
      local.hiddenGroups = hiddenGroups;
      this.render();
      return;
    }
    this.editActiveView((definition) => {
      const { hiddenGroups: __, ...options } = definition.options ?? {};
      const isEmpty = Object.keys(hiddenGroups).length === 0;
      // With nothing hidden, the option is left out of the definition instead of being saved as an
      // empty object.
      return { ...definition, options: isEmpty ? options : { ...options, hiddenGroups } };
    });
  }

  isCollapsed(groupBy: string, groupKey: string): boolean {
    return this.collapsed.of(this.active.id, groupBy).includes(groupKey);
  }

  setCollapsed(groupBy: string, groupKey: string, isCollapsed: boolean): void {
    // The key is taken out before it may be added, so folding a folded group doesn't list it
    // twice.
    const others = this.collapsed.of(this.active.id, groupBy).filter((key) => key !== groupKey);
    this.collapsed.set(this.active.id, groupBy, isCollapsed ? [...others, groupKey] : others);
    this.updateRows();
  }

  get showsCompleted(): boolean | null {
    const stored = this.active.options?.["showCompletedTasks"];
    // Null means that the view has no such option, and drawFoot then draws no switch. Otherwise
    // the local choice wins over the stored one.
    return typeof stored === "boolean" ? (this.localOf().showsCompleted ?? stored) : null;
  }

  setShowsCompleted(isShown: boolean): void {
    if (this.editing) {
      this.editActiveView((definition) => ({
        ...definition,
        options: { ...definition.options, showCompletedTasks: isShown },
      }));
      return;
    }
    this.localOf().showsCompleted = isShown;
    // effectiveQuery doesn't read this local choice, so no new query text would start a search;
    // the source is asked directly.
    this.refresh();
    this.render();
  }

  // Surface

  findScrollContainer(): HTMLElement | null {
    return this.container.closest<HTMLElement>(".editor-pane-main--scrolling") ?? scrollerOf(this.container);
  }

  showToast(text: string, forMs?: number): void {
    if (!this.isDestroyed) this.toast.show(text, forMs);
  }

  dismissToast(delay?: number): void {
    this.toast.dismiss(delay);
  }

  openMenu({ onClose, ...options }: ViewMenuOptions, ...content: HTMLElement[]): PopoverHandle {
    // One menu at a time: the former closes before the next opens.
    this.closeMenu();
    const menu: PopoverHandle = openPopover(
      {
        ...options,
        onClose: () => {
          // Compared by identity, so that a late close of an older menu doesn't forget the one
          // that has taken its place.
          if (this.menu === menu) this.menu = null;
          onClose?.();
        },
      },
      ...content,
    );
    this.menu = menu;
    return menu;
  }

  closeMenu(): void {
    this.menu?.close();
    this.menu = null;
  }

  own(dispose: () => void): () => void {
    // Drops the function without calling it, for an owner that has already cleaned up. What is
    // left in the set is called by destroy.
    const forget = () => void this.disposers.delete(dispose);
    this.disposers.add(dispose);
    return forget;
  }

  openNewRow(): void {
    const { newRows } = this.parts;
    if (!this.isDestroyed && newRows.canCreate()) void newRows.openEntryLine();
  }

  destroy(): void {
    if (this.isDestroyed) return;
    // Noted first, since the host is told of the end of editing only if a toggle had opened it.
    const wasEditing = this.options.configurationEditToggle === true && this.editing;
    // While the rows are still there: what is being typed is saved first.
    this.parts.editing.endEdit();
    // From here on isDestroyed is true, so a render, a toast or rows set off by the steps below do
    // nothing.
    this.life.abort();
    this.closeMenu();
    this.toast.remove();
    this.source?.stop();
    if (wasEditing) this.options.onConfigurationEditingChange?.(false);
    // Comes before parts.dispose, because releasing the cards still needs the parts.
    this.clearResults();
    this.parts.dispose();
    // Goes through a copy, as a function may take itself or others out of the set while it runs.
    for (const dispose of [...this.disposers]) dispose();
    this.root.remove();
    this.container.classList.remove("quimbel-search-container");
  }

  // Drawing

  render(): void {
    if (this.isDestroyed) return;
    // Dropped even if the drawing has to wait, so nobody reads an old arrangement in the meantime.
    this.forgetArrangement();
    if (this.parts.editing.activeEdit) {
      // Rebuilding now would take away the field in which somebody writes. The flag makes the next
      // updateRows take the full way.
      this.isRenderDue = true;
      return;
    }
    this.isRenderDue = false;
    this.looksOld = false;
    const { parts, active, root } = this;
    const entry = layoutEntry(active.type);
    const layout = loadedLayout(entry);
    if (!layout) {
      // What is drawn stays until the layout is there, then render starts over. After a failure a
      // toast tells of it, and the next render tries again.
      loadLayout(entry).then(
        () => this.render(),
        () => this.showToast("The layout could not be loaded."),
      );
      return;
    }
    const isSame = this.drawn?.viewId === active.id && this.drawn.layout === layout;
    // Read while the old results still stand, and given back as the last step, when the new
    // content is in place. Another view or layout starts without it.
    const scroll = isSame ? layout.captureScroll?.(this.results) : undefined;
    parts.toolbar.beforeRender();
    this.clearResults();
    root.replaceChildren();
    root.dataset["layout"] = active.type;
    buildViewHead(this, root, {
      hidesControls: this.hidesControls,
      isSlow: this.isSlow && this.mayWarn(),
      openHiddenControls: (event) => parts.management.openHiddenControls(event),
    });
    this.results = buildElement("div", { class: "quimbel-search-results" });
    root.append(this.results);
    const context = layoutContextOf(this, entry.context) as never;
    const handle = layout.render(this.results, this.displayedRows(), active, context);
    // Has to be set before drawFoot, which asks the handle what the layout left out.
    this.drawn = { layout, handle, viewId: active.id };
    this.drawFoot();
    parts.bulk?.renderSelectionBar(root);
    parts.editing.attach?.(root);
    parts.selection?.attach(root);
    parts.toolbar.afterRender();
    parts.selection?.refreshSelectionState();
    parts.cards?.syncExpandAllToggle();
    if (scroll !== undefined) layout.restoreScroll?.(this.results, scroll);
  }

  updateRows(): void {
    if (this.isDestroyed) return;
    this.forgetArrangement();
    // A row that goes to another group can't take along what somebody writes in it.
    if (this.parts.editing.activeEdit && this.groupBy !== null) {
      this.isRenderDue = true;
      return;
    }
    const { active, drawn } = this;
    // A changed look also waits while somebody writes, since it needs the full render. looksOld
    // stays set until that has happened.
    const isDue = this.isRenderDue || (this.looksOld && !this.parts.editing.activeEdit);
    const isSame = !isDue && drawn?.viewId === active.id && drawn.layout === loadedLayout(layoutEntry(active.type));
    const context = isSame ? (layoutContextOf(this, layoutEntry(active.type).context) as never) : undefined;
    // The layout may answer that it can't update in place; then everything is drawn anew.
    if (!isSame || !context || !drawn.layout.update(this.results, this.displayedRows(), active, context)) {
      this.render();
      return;
    }
    this.drawFoot();
  }

  private forgetArrangement(): void {
    // Once places needn't be kept, the last result takes over from the rows that stood still.
    // Until then, rows that left the result only get their derived values.
    if (this.found && !this.places.areKept) {
      this.rows = this.found;
      this.found = null;
    }
    if (this.found) this.deriveUnfound();
    this.grouped = null;
    this.ordered = null;
  }

  private clearResults(): void {
    this.parts.cards?.releaseCards(this.results);
    this.drawn?.handle?.dispose();
    this.drawn = null;
  }

  /** What stands under the rows: that there are none, how many there are, and the way to the others. */
  private drawFoot(): void {
    const { root, result } = this;
    const before = root.querySelector(":scope > .quimbel-search-foot");
    // Read before the old foot is removed, as removing it takes the focus away. The dataset can
    // still be read afterwards.
    const focused = before?.contains(document.activeElement) ? (document.activeElement as HTMLElement).dataset : null;
    before?.remove();
    root.querySelector(":scope > .kit-empty")?.remove();
    if (!result) return;
    // An open line for a new row counts as content, so the message for no results doesn't stand
    // beside it.
    const isEmpty = this.rows.length === 0 && !this.parts.newRows.isOpen;
    root.classList.toggle("quimbel-search-root--empty", isEmpty);
    if (isEmpty && !result.error && this.active.type !== "list") root.append(buildNoResults(this));
    const found = (this.found ?? this.rows).length;
    // Without pagination the larger number wins: a total of 120 with 50 rows loaded gives 120, a
    // total of 3 with 5 rows gives 5. With pagination only the rows of this page are counted.
    const count = result.pagination ? found : Math.max(result.total, found);
    const counted = [countOf(count, "result"), this.drawn?.handle?.describeLeftOut?.()].filter(Boolean).join(", ");
    const page = this.page();
    const pages = page && buildPagination(result, page, (index) => this.showPage(index));
    const { showsCompleted } = this;
    const completed =
      showsCompleted !== null &&
      buildElement("button", {
        type: "button",
        class: "kit-button kit-button--quiet kit-button--small quimbel-search-completed-toggle",
        "data-search-control": "completed",
        "aria-pressed": String(showsCompleted),
        text: showsCompleted ? "Hide completed" : "Show completed",
        onClick: () => this.setShowsCompleted(!showsCompleted),
      });
    // An empty view that can hide completed tasks still gets its foot, or there would be no button
    // to bring them back.
    if (isEmpty && !completed) return;
    const foot = buildElement(
      "div",
      { class: "quimbel-search-foot" },
      pages ?? buildElement("span", { class: "quimbel-search-count", text: counted }),
      completed,
    );
    root.append(foot);
    if (!focused) return;
    // The way to the page that is shown now leads nowhere: whoever took it goes on from there.
    const buttons = [...foot.querySelectorAll<HTMLButtonElement>("button:enabled")];
    // The control of the same name gets the focus back; if it is gone or disabled, the last
    // enabled button does.
    const same = buttons.find(({ dataset }) => dataset["searchControl"] === focused["searchControl"]);
    (same ?? buttons.at(-1))?.focus({ preventScroll: true });
  }

  // Searching

  private startSession(): void {
    // An empty query falls back to the default here just as in searchIfNew; otherwise the first
    // comparison there would see a difference that is none.
    this.query = this.effectiveQuery().trim() || DEFAULT_SEARCH_QUERY;
    const parsedQuery = { ...parseSearchQuery(this.query), _raw: this.query };
    const create = this.options.rowSource ?? ((options) => createLiveQuerySession(options, this.data));
    const { noteId } = this.options;
    // The view, its page and its columns are passed as functions, so one session can go on through
    // changes of the configuration.
    this.source = create({
      parsedQuery,
      hints: analyzeSearchQuery(parsedQuery).subscriptionHints,
      workspaceScope: { dataLayer: this.data },
      originToken: this.originToken,
      contextNoteId: noteId ?? null,
      // While the layout isn't loaded, it adds no properties of its own.
      getVisibleProps: () => {
        const layout = loadedLayout(layoutEntry(this.active.type));
        return visiblePropsForSearchView(this.active, undefined, layout?.visibleProps?.(this.active));
      },
      getDerivedDependencies: () => derivedDependenciesOf(this.active, this.rows),
      getPageOptions: () => {
        const page = this.page();
        const options = this.parts.columns.presentationOptions();
        // The source wants an offset in rows: page index 2 with 50 rows a page begins at 100.
        return page ? { ...options, pageSize: page.pageSize, offset: page.pageIndex * page.pageSize } : options;
      },
      onRows: (rows, result) => this.takeRows(rows, result),
      onSlowSearchChange: (isSlow) => {
        this.isSlow = isSlow;
        // Draws when a warning is due, or when one stands there that has to go; a search that was
        // slow without a warning changes nothing.
        if (isSlow ? this.mayWarn() : this.root.querySelector(".quimbel-search-warning")) this.render();
      },
      onDateContextChange: (context) => {
        this.dateContext = context;
        this.render();
      },
    });
    this.source.start(this.container);
  }

  private takeRows(rows: readonly ViewRow[], result: SearchResult<ViewRow>): void {
    if (this.isDestroyed) return;
    this.root.removeAttribute("aria-busy");
    const { pagination } = result;
    // The result may have shrunk below the page shown: index 4 of 3 pages becomes 2, and the
    // search runs again without these rows being taken. A count of 0 is let through, as there is
    // no last page to go to.
    if (pagination && pagination.pageCount > 0 && pagination.pageIndex >= pagination.pageCount) {
      this.setPage(pagination.pageCount - 1);
      this.refresh();
      return;
    }
    // These compare the former state with the new one, so they must be read before result and rows
    // are replaced.
    const before = resultDiagnostic(this.result);
    const isAsked = this.result !== null && this.rowsQuery !== this.query;
    const wasEmpty = this.result === null || this.rows.length === 0;
    const hasGrown = result.total > (this.result?.total ?? 0);
    this.result = result;
    this.parts.editing.showUnwritten(rows);
    // Has to run before rows and rowsQuery change: it looks up the selected rows on the page that
    // is being left. Rows kept from still earlier pages are found through the same lookup.
    this.selectedElsewhere = this.selectedBeside(rows, result);
    this.found = this.places.areKept ? rows : null;
    // One of several pages gets others for those that leave it.
    this.rows = this.found ? this.inTheirPlaces(rows, !this.isPart || hasGrown) : rows;
    this.rowsQuery = this.query;
    this.dateContext = result.dateContext ?? this.dateContext;
    // A changed diagnostic, or a change between empty and not empty, needs the full render; other
    // results try the update in place.
    const isOther =
      !jsonEqual(before ?? null, resultDiagnostic(result) ?? null) || wasEmpty !== (this.rows.length === 0);
    if (isOther) this.render();
    else this.updateRows();
    // Only a new query is announced. The first result and mere refreshes pass silently.
    if (isAsked) announce(countOf(Math.max(result.total, rows.length), "result"));
  }

  /** What was found, where the rows have stood since somebody began to work among them. */
  private inTheirPlaces(found: readonly ViewRow[], takesNew: boolean): readonly ViewRow[] {
    const edited = this.parts.editing.activeEdit;
    // Gives the id that a row has now. A note whose file is gone has none, except the one being
    // edited, which keeps its own.
    const idOf = ({ id, _asset }: ViewRow) => {
      const now = _asset ? id : this.data.getFile(id)?.id;
      return now ?? (id === edited?.id ? id : undefined);
    };
    // Calls the imported function of the same name. this.rows still holds the former rows at this
    // point.
    const rows = inTheirPlaces({ shown: this.rows, found, idOf, takesNew });
    const ids = new Set(found.map(({ id }) => id));
    this.unfoundIds = new Set(rows.flatMap(({ id }) => (ids.has(id) ? [] : id)));
    // The row in which somebody writes stays itself until they are done, also when its note got an id.
    const row = edited && this.rowOf(edited.id);
    // Looks for the edited row under its new id when the old one is no longer there; its former
    // object is then put back in that place, in a copy of the array.
    const at = row && !rows.some(({ id }) => id === row.id) ? rows.findIndex(({ id }) => id === idOf(row)) : -1;
    return row && at >= 0 ? rows.with(at, row) : rows;
  }

  /** No search gives the lookups and rollups of a row that it doesn't find. */
  private deriveUnfound(): void {
    const { data, dateContext, unfoundIds } = this;
    const { derivedColumns } = this.parts.columns.presentationOptions();
    if (!derivedColumns || unfoundIds.size === 0) return;
    // Makes a new array, so rowOf builds its map again. Rows that the search found keep their
    // objects.
    this.rows = this.rows.map((row) => {
      const derived = unfoundIds.has(row.id) && evaluateDerived(row.id, derivedColumns, { data, dateContext });
      return derived ? { ...row, derived } : row;
    });
  }

  /** Who goes to another page of the same search still means what was selected on this one. */
  private selectedBeside(rows: readonly ViewRow[], { pagination }: SearchResult<ViewRow>): Map<string, ViewRow> {
    const beside = new Map<string, ViewRow>();
    const { selection } = this.parts;
    if (!selection || selection.selectedIds.size === 0) return beside;
    // A selection doesn't carry over to another query, and with a single page there is no other
    // page to keep it for.
    if (this.rowsQuery !== this.query || !pagination || pagination.pageCount < 2) return beside;
    const shown = new Set(rows.map(({ id }) => id));
    for (const selected of selection.selectedIds) {
      const row = this.rowOf(selected);
      // A file that has got its id with a change is selected as the note that it is now.
      const id = this.data.getFile(selected)?.id;
      // Falls away if the file is gone, or if the row is on the new page anyway.
      if (row && id !== undefined && !shown.has(id)) beside.set(id, id === selected ? row : asNote(row, id));
    }
    return beside;
  }

  /** Puts a configuration in place and searches again if that asks for it. */
  private changeConfig(config: unknown, tell?: () => void): void {
    // Both states are taken with the same method, one before the change and one after the
    // callback, so anything the callback sets is compared too.
    const before = this.presentation();
    this.config = normalizeSearchConfig(config);
    tell?.();
    const after = this.presentation();
    // Other rows, or in another order: the page that was shown means nothing any more.
    const isOther = before.options !== after.options;
    if (isOther || before.viewId !== after.viewId) this.places.release();
    // When the view itself changes, its remembered page is kept here; a new query text still sets
    // it to 0 in searchIfNew.
    if (isOther && before.viewId === after.viewId) this.setPage(0);
    if (this.searchIfNew()) return;
    // Reached only if the query text is the same. A new page size alone searches again but leaves
    // the page index.
    if (isOther || before.viewId !== after.viewId || before.pageSize !== after.pageSize) this.refresh();
  }

  /**
   * Returns true if it started a search, so that changeConfig doesn't ask for a second one.
   */
  private searchIfNew(): boolean {
    const query = this.effectiveQuery().trim() || DEFAULT_SEARCH_QUERY;
    if (query === this.query) return false;
    this.query = query;
    this.places.release();
    this.setPage(0);
    // Stays until takeRows removes it with the arrival of rows.
    this.root.setAttribute("aria-busy", "true");
    this.source?.updateQuery(query);
    return true;
  }

  /** All that a search is given besides its text, to tell whether it has changed. */
  private presentation() {
    // As text, options with equal values compare as equal even though the objects are new each
    // time.
    const options = JSON.stringify(this.parts.columns.presentationOptions());
    return { options, viewId: this.active.id, pageSize: this.page()?.pageSize };
  }

  private page() {
    // Callers take an empty answer to mean that the view has no pages.
    return tablePageState(this.active, this.localOf().page);
  }

  private setPage(index: number): void {
    const local = this.localOf();
    // The host hears of real changes only. Searching for the new page is left to the caller.
    if (local.page === index) return;
    local.page = index;
    this.options.onPageChange?.(index);
  }

  private showPage(index: number): void {
    // Without this the rows of the new page would be fitted into the places of the old one.
    this.places.release();
    this.setPage(index);
    this.refresh();
    this.results.querySelector(".quimbel-search-table-scroll")?.scrollTo({ top: 0 });
  }

  private mayWarn(): boolean {
    const { subscriptionHints: hints, valid } = analyzeSearchQuery(parseSearchQuery(this.query));
    // A warning makes sense only for a valid query that can be changed here and isn't already
    // narrowed by types or paths.
    return valid && this.options.queryReadOnly !== true && !hints.types && !hints.paths;
  }

  private localOf(): LocalView {
    const { id } = this.active;
    // The entry is stored at the first request, so callers can change the returned object and find
    // it again.
    const known = this.local.get(id) ?? { page: 0 };
    this.local.set(id, known);
    return known;
  }

  private settingsChanged(): void {
    const mode = this.active.pagination?.["mode"];
    // A table with any other pagination mode, or none, is searched again; other views only draw
    // their rows anew.
    if (this.active.type === "table" && mode !== "all" && mode !== "custom") this.refresh();
    else this.updateRows();
  }

  private async loadCollapsed(): Promise<void> {
    // Collapsed groups arrive after the first drawing, so a grouped view is drawn again if
    // something was loaded.
    if ((await this.collapsed.load(this.viewStateKey())) && this.groupBy !== null) this.render();
  }
}

/**
 * Leaves _bare and bareRef out of the copy and gives it the new id; the row that was passed in
 * stays as it is.
 */
function asNote({ _bare, bareRef, ...row }: ViewRow, id: string): ViewRow {
  return { ...row, id };
}

import type { PopoverAnchor, PopoverHandle } from "../../kit/popover";
import type { SearchDateContext } from "../../records/search/date-groups";
import type { SearchConfig, SearchViewDefinition } from "../../records/search/search-config";
import type { SearchResult } from "../../search/result";
import type { ViewGroup, ViewRow } from "./columns";
import type { SearchViewDialogs } from "./dialogs";
import type { OpenRowOptions, SearchViewData, SearchViewOptions } from "./options";
import type { SearchViewParts } from "./parts";

/**
 * One mounted search view, as everything that draws and edits it sees it. Its modules know each other only through
 * this type: they are functions that take the view first, bound in a part (`parts.ts`).
 */
export interface SearchView
  extends SearchViewState,
    SearchViewSteps,
    SearchViewControls,
    SearchViewRows,
    SearchViewSurface {
  /** The families of operations. Call them once the view is mounted, never while they are being made. */
  readonly parts: SearchViewParts;
}

/** What a view is at the moment. Ask anew after every wait. */
export interface SearchViewState {
  readonly options: SearchViewOptions;
  readonly config: SearchConfig;
  /** The view of the configuration that is shown. */
  readonly active: SearchViewDefinition;
  /** Whether the configuration can be changed. While it can't, `applyConfigPatch` only says so. */
  readonly isEditing: boolean;
  readonly can: ViewPermissions;
  /** All rows that are loaded, in the order of the search. The records belong to the view: patch them through it. */
  readonly rows: readonly ViewRow[];
  /** The result that the rows came with: total, totals, page. */
  readonly result: SearchResult<ViewRow> | null;
  readonly dateContext: SearchDateContext;
  /** Goes with every write, so that the view passes over its own changes. */
  readonly originToken: string;
  readonly data: SearchViewData;
  readonly dialogs: SearchViewDialogs;
  readonly isDestroyed: boolean;
  /** Ends with the view. Give it to listeners on the window and to long work. */
  readonly signal: AbortSignal;
}

/** What the host allows. */
export interface ViewPermissions {
  readonly editValues: boolean;
  readonly rename: boolean;
  readonly move: boolean;
  readonly trash: boolean;
  readonly reveal: boolean;
  readonly create: boolean;
  /** Rows can be selected: something can be done with them. */
  readonly select: boolean;
}

export interface PatchOptions {
  /** The caller draws the change itself. */
  readonly skipRender?: boolean;
  /** Nothing but the look of the view changes. */
  readonly presentationOnly?: boolean;
}

/** The only ways to change what a view stores, and to have it search and draw again. */
export interface SearchViewSteps {
  /**
   * Lays members over the configuration, hands it to the host and searches or renders as needed. Where the view can't
   * be changed, it says so.
   */
  applyConfigPatch(patch: Partial<SearchConfig>, options?: PatchOptions): void;
  /** Changes the shown view. A no-op gives its input back. */
  editActiveView(update: (definition: SearchViewDefinition) => SearchViewDefinition, options?: PatchOptions): void;
  switchActiveView(viewId: string, options?: { readonly views?: readonly SearchViewDefinition[] }): void;
  /** Draws the whole view anew; while a cell is being edited, once that has ended. */
  render(): void;
  /**
   * Brings the layout up to date in place where it can, and renders where it can't. After an edit it also does what was
   * put off meanwhile.
   */
  updateRows(): void;
  /** Searches again. */
  refresh(): void;
  /** Called with each change of a row: all rows stay where they are until whoever works among them goes elsewhere. */
  keepPlaces(): void;
  /** Fetches the rows of all pages. */
  loadAllRows(): Promise<readonly ViewRow[]>;
  /** The text that is searched for: the configuration's query, the view's expression and the quick search. */
  effectiveQuery(options?: { readonly includeQuickSearch?: boolean }): string;
  readonly quickSearch: string;
  /** Searches within the results. Blanks around the text don't count. */
  setQuickSearch(text: string): void;
}

/** Whether the view can be arranged, and shows what it is arranged with. */
export interface SearchViewControls {
  /** Only for hosts that let people switch it. */
  setEditing(isEditing: boolean): void;
  /** A small bar stands in for the controls. */
  readonly hidesControls: boolean;
  /** For this mount; null leaves it to the view again. */
  showControls(isShown: boolean | null): void;
  /** The configuration as text. */
  readonly sourceText: string;
  /** Applies a whole configuration that was written as text. */
  applySource(config: SearchConfig): void;
}

/** Rows, groups and what may be done with them. */
export interface SearchViewRows {
  /** A loaded row. */
  rowOf(id: string): ViewRow | undefined;
  /** The rows in the order in which they stand on screen. Not each has an element: long lists draw what is in view. */
  displayedRows(): readonly ViewRow[];
  /** The groups of the shown view, hidden ones too; each with its rows as they are displayed. Empty without grouping. */
  groups(): readonly ViewGroup[];
  /** What groups the rows: "status", "custom:Author", or null. */
  readonly groupBy: string | null;
  /** The search doesn't find the row any more. It stays as long as somebody works among the rows. */
  isLeaving(row: ViewRow): boolean;
  isRowReadOnly(row: ViewRow): boolean;
  /** Whether a calendar keeps this field of this row, so that nobody else writes it. */
  isCalendarManagedField(row: ViewRow, key: string): boolean;
  canToggleTaskStatus(row: ViewRow): boolean;
  toggleTaskStatus(row: ViewRow, isDone: boolean): void;
  openRow(row: ViewRow, options?: OpenRowOptions): void;

  hiddenGroupKeys(): ReadonlySet<string>;
  canHideGroups(): boolean;
  /** Kept in the view while the configuration can be changed, else until the view is closed. */
  setHiddenGroups(keys: Iterable<string>): void;
  isCollapsed(groupBy: string, groupKey: string): boolean;
  setCollapsed(groupBy: string, groupKey: string, isCollapsed: boolean): void;
  /** The cards whose further properties are shown. */
  readonly expandedCardIds: Set<string>;
  /** Whether finished tasks are among the rows. Null for a view that doesn't tell them apart. */
  readonly showsCompleted: boolean | null;
  setShowsCompleted(isShown: boolean): void;
}

export interface ViewMenuOptions {
  readonly anchor: PopoverAnchor;
  /** Names the menu for a screen reader. */
  readonly label: string;
  readonly role?: string;
  readonly class?: string;
  readonly align?: "start" | "end";
  readonly onKey?: (event: KeyboardEvent) => boolean;
  readonly onClose?: () => void;
}

/** Where a view stands, and what it says. */
export interface SearchViewSurface {
  /** The host's element. */
  readonly container: HTMLElement;
  /** Holds all that the view draws. */
  readonly root: HTMLElement;
  /** What scrolls the view as a whole, if anything does. */
  findScrollContainer(): HTMLElement | null;
  /** Shows a short outcome, which leaves after `forMs`; without it, once `dismissToast` is called. */
  showToast(text: string, forMs?: number): void;
  dismissToast(delay?: number): void;
  /** Opens the view's one menu; another that is open closes. */
  openMenu(options: ViewMenuOptions, ...content: HTMLElement[]): PopoverHandle;
  closeMenu(): void;
  /** Lets go of something with the view. The answer takes it back. */
  own(dispose: () => void): () => void;
}

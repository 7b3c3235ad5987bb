import type { HoverWikilink } from "../../editor/properties/contracts";
import type { SearchDateContext } from "../../records/search/date-groups";
import type { SearchViewDefinition } from "../../records/search/search-config";
import type { CardCover, CardField, ViewGroup, ViewRow } from "./columns";
import type { SearchViewData } from "./options";
import type { SearchView } from "./view";

/** What every layout but the table works with. It is made anew for each render: none may be kept. */
export interface LayoutContext {
  openNote(id: string): void;
  /** The button that opens a row, as tables have it. */
  createOpenButton(row: ViewRow, options?: { readonly openInPlace?: boolean }): HTMLElement;
  readonly dataApi: SearchViewData;
  resolveCardImage(row: ViewRow): CardCover | null;
  resolveCardProperty(row: ViewRow, key: string): CardField;
  canToggleTaskStatus(row: ViewRow): boolean;
  onToggleTaskStatus(row: ViewRow, isDone: boolean): void;
  readonly selectionMode: boolean;
  isSelected(id: string): boolean;
  onToggleSelection(id: string): void;
  onContextMenu(event: MouseEvent, row: ViewRow): void;
  readonly dateContext: SearchDateContext;
  readonly onHoverWikilink?: HoverWikilink | undefined;
  /** The view's grouping, as the table shows it too. Empty without one. */
  groupRows(rows: readonly ViewRow[]): readonly ViewGroup[];
}

/** For the board, and for cards, which leave out what speaks of columns. */
export interface CardLayoutContext extends LayoutContext {
  /** Both do nothing where the view allows no such edit. */
  commitCellValue(id: string, key: string, value: unknown): Promise<void>;
  patchLocalRow(id: string, key: string, value: unknown): void;
  /** Whether a note that is made in a group can be in it: not in "Overdue", nor where nothing may be created. */
  canStartInGroup(groupBy: string, groupKey: string): boolean;
  /** Makes a note that belongs to a group. */
  createNote(groupBy: string, groupKey: string): void;
  /** The same for cards; null where nothing may be created. */
  readonly createInGroup: ((groupBy: string, group: ViewGroup) => void) | null;
  canCreateInGroup(groupBy: string, groupKey: string): boolean;
  canMoveToGroup(groupBy: string, groupKey: string): boolean;
  isRowReadOnly(row: ViewRow): boolean;
  /** True when a row was written. */
  moveRowsToGroup(ids: readonly string[], groupBy: string, groupKey: string, from?: string): Promise<boolean>;
  showToast(text: string): void;
  dismissToast(delay?: number): void;
  readonly container: HTMLElement;
  readonly stickyScroller: HTMLElement | null;
  readonly readOnly: boolean;
  /** The cards whose further properties are shown. The layout changes it. */
  readonly expandedCardIds: Set<string>;
  onCardExpansionChange(): void;
  readonly hiddenGroupKeys: ReadonlySet<string>;
  openColumnMenu(event: Event, group: ViewGroup): void;
  openHiddenGroupsMenu(event: Event, groups?: readonly ViewGroup[]): void;
}

export interface ListLayoutContext extends LayoutContext {
  /** There only when rows can be put in an order by hand. */
  readonly manual?: {
    move(movingIds: readonly string[], orderedIds: readonly string[], index: number): Promise<void>;
  };
  readonly isAtTop?: (row: ViewRow) => boolean;
  folderPathBase(): string | null;
  /** The first words of notes, by their ids. */
  loadPreviewTexts(ids: readonly string[]): Promise<Readonly<Record<string, string>>>;
  peekPreviewText(id: string): string | undefined;
  formatDate(value: unknown): string;
  readonly onKeyboardSelect?: (id: string) => void;
  readonly onKeyboardLeave?: (direction: "previous" | "next", event: KeyboardEvent) => boolean;
  readonly getSelectedId?: () => string | null;
  readonly openOnRowClick: boolean;
  readonly onSelectionChange?: (ids: readonly string[]) => void;
  readonly onSelectionContextMenu?: (event: MouseEvent, ids: readonly string[]) => void;
  readonly onDragStart?: (event: DragEvent, ids: readonly string[]) => boolean | undefined;
  readonly onDragEnd?: () => void;
}

/** A layout on the screen. */
export interface DrawnLayout {
  dispose(): void;
  /** Says which results have no place in it, as in “3 without a date”; empty when all have one. */
  describeLeftOut?(): string;
}

/** Draws the rows of a view. It keeps nothing but what stands on its elements: one serves all views. */
export interface ResultLayout<Context> {
  /** Appends the layout to an empty container. The answer is let go of before the next render. */
  render(
    container: HTMLElement,
    rows: readonly ViewRow[],
    definition: SearchViewDefinition,
    context: Context,
  ): DrawnLayout | null;
  /** Brings what stands there up to date. False when it has to be rendered anew. */
  update(container: HTMLElement, rows: readonly ViewRow[], definition: SearchViewDefinition, context: Context): boolean;
  /** What must be as before after a render, such as how far columns were scrolled. */
  captureScroll?(container: HTMLElement): unknown;
  restoreScroll?(container: HTMLElement, state: unknown): void;
  /** Makes a view ready that is switched to this layout: suggests a grouping, or card properties. */
  adopt?(definition: SearchViewDefinition, view: SearchView): SearchViewDefinition;
  /** The keys of all that the layout shows of a row, so that the view hears when they change. */
  visibleProps?(definition: SearchViewDefinition): Iterable<string>;
}

/** What a layout is given besides rows. */
export interface LayoutContexts {
  readonly table: SearchView;
  readonly cards: CardLayoutContext;
  readonly list: ListLayoutContext;
}

/** A layout that people can choose. Its code is loaded when a view first needs it. */
export type LayoutEntry = {
  [Kind in keyof LayoutContexts]: {
    /** As stored in a view. */
    readonly type: string;
    /** As people read it. */
    readonly title: string;
    readonly context: Kind;
    load(): Promise<ResultLayout<LayoutContexts[Kind]>>;
  };
}[keyof LayoutContexts];

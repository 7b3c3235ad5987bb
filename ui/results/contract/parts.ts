import type { PropertyEditorHost } from "../../editor/properties/contracts";
import type { TabularExportSnapshot } from "../../import/tabular-export";
import type { FrontmatterValue } from "../../note/text/records";
import type { FieldComparison, SearchViewDefinition } from "../../records/search/search-config";
import type { SearchTotal } from "../../search/result";
import type { DoneTaskOccurrence } from "../../vault/data-layer/operations/tasks";
import type { UndoneValue } from "../cells/write-cell";
import type {
  CardCover,
  CardField,
  CardFieldOptions,
  FieldChoice,
  SearchColumnDef,
  TableColumn,
  ViewGroup,
  ViewRow,
} from "./columns";
import type { ViewPresentationOptions } from "./session";

/**
 * The families of operations of a view, by name. A family that may be missing isn't built yet: call it with `?.`, and
 * take the question mark away when you add it to `parts.ts`.
 */
export interface SearchViewParts {
  readonly columns: ColumnPart;
  readonly table: TablePart;
  readonly management: ManagementPart;
  readonly editing: EditingPart;
  readonly filters: FilterPart;
  readonly toolbar: ToolbarPart;
  readonly menus: MenuPart;
  readonly cards?: CardPart;
  readonly selection?: SelectionPart;
  readonly bulk?: BulkPart;
  readonly newRows: NewRowPart;
  readonly exports: ExportPart;
}

/** Every family may hold things that end with the view. */
export interface ViewPart {
  dispose?(): void;
}

/** What keys mean, and what is shown of rows. */
export interface ColumnPart extends ViewPart {
  resolve(key: string): SearchColumnDef;
  /** The columns of the shown table, in order. */
  tableColumns(): readonly TableColumn[];
  resolveCardProperty(row: ViewRow, key: string, options?: CardFieldOptions): CardField;
  /** Draws a value into a table cell. */
  renderCell(cell: HTMLElement, row: ViewRow, column: SearchColumnDef): void;
  /** Changes exactly when the cell has to be drawn again. */
  cellSignature(row: ViewRow, key: string): string;
  /** Values as the rows hold them. */
  rawValue(row: ViewRow, key: string): unknown;
  presentationOptions(): ViewPresentationOptions;
  footerCalculations(column: SearchColumnDef): readonly FieldChoice[];
  groupTotals(rows: readonly ViewRow[]): readonly { readonly column: TableColumn; readonly total: SearchTotal }[];
  /** The fields that rows can be sorted and grouped by, with values in the rows that are loaded. */
  sortChoices(): readonly { readonly key: string; readonly label: string }[];
  /** The first is the choice of no grouping. */
  groupChoices(): readonly FieldChoice[];
}

export interface TablePart extends ViewPart {
  /** Also for cards, boards and lists. */
  createOpenButton(row: ViewRow, options?: { readonly openInPlace?: boolean }): HTMLButtonElement;
  /** The element of a cell, if it is drawn. */
  cellOf(id: string, key: string): HTMLElement | null;
  /** Draws one cell anew, wherever the row stands, and keeps its open button. */
  redrawCell(id: string, key: string): void;
  /** The place of an element's row among the displayed ones, of which several may be of one note. */
  positionOf(element: Element): number;
  /** A cell of the row at a place, which is brought into view. */
  cellAt(position: number, key: string): HTMLElement | null;
}

/** What people do with views as a whole. */
export interface ManagementPart extends ViewPart {
  newView(): void;
  renameView(viewId: string): Promise<void>;
  duplicateView(viewId: string): void;
  deleteView(viewId: string): Promise<void>;
  setDefaultView(viewId: string): void;
  switchLayout(type: string): Promise<void>;
  layouts(): readonly { readonly type: string; readonly title: string }[];
  setControlsMode(mode: "always" | "hover"): void;
  setConfigurationEditing(isEditing: boolean): void;
  editQuery(): Promise<void>;
  editSource(): Promise<void>;
  createSavedView(): Promise<void>;
  setVisibleColumns(keys: readonly string[]): void;
  addViewProperty(key: string): void;
  /** What can be done with one of the views. */
  openViewListMenu(event: MouseEvent, viewId: string): void;
  /** The way to everything while the controls are out of the way. */
  openHiddenControls(event: MouseEvent): void;
}

/** Values that are changed where they are shown. */
export interface EditingPart extends ViewPart {
  /** While a cell is being edited, the view leaves it alone and puts off full renders. */
  readonly activeEdit: { readonly id: string; readonly key: string } | null;
  readonly host: PropertyEditorHost;
  isCellEditable(row: ViewRow, column: SearchColumnDef): boolean;
  startCellEdit(cell: HTMLElement, row: ViewRow, column: SearchColumnDef, event?: MouseEvent): void;
  /** Ends the running edit and keeps what was typed. False when it can't be ended. */
  endEdit(): boolean;
  /** Changes the loaded row, so that the view shows the value at once. */
  patchLocalRow(id: string, key: string, value: unknown): void;
  /** What `patchLocalRow` has shown is in the note by another way than `commitCellValue`, or won't come there. */
  forgetLocalValue(id: string, key: string): void;
  /** Lays what is still on its way into the notes over rows that a search has found. */
  showUnwritten(rows: readonly ViewRow[]): void;
  /** Writes a value into the note. A failure is told in the view; with `throwOnError` also to the caller. */
  commitCellValue(
    id: string,
    key: string,
    value: unknown,
    options?: {
      readonly throwOnError?: boolean;
      /** What the value was worked out from. Tags that others change meanwhile are kept. */
      readonly before?: unknown;
      /** The value is the old one again, in whose place this one was written. What others have written since stays. */
      readonly undoes?: UndoneValue;
      /** Gets what the file had in the value's place. Not called where more than a value changes. */
      readonly onReplace?: (old: FrontmatterValue | undefined) => void;
      /** Offers the way back when the value completes a repeating task. Otherwise the application does. */
      readonly onOccurrenceDone?: (done: DoneTaskOccurrence) => void;
      /** The caller brings the view up to date, once all are written. */
      readonly isOneOfMany?: boolean;
    },
  ): Promise<void>;
  /** What a cell shows of a row: also a value that no disk has taken yet. */
  shownValue(row: ViewRow, key: string): unknown;
  /**
   * Shows and writes a value that a press has changed, such as a tick. Where somebody else has given another one
   * meanwhile, theirs stays, and the person is asked.
   */
  replaceValue(id: string, key: string, value: unknown): Promise<void>;
  rerenderAfterEdit(key: string): void;
  /** Called after a table cell was drawn: shows there what could not be written. */
  decorateCell(cell: HTMLElement, row: ViewRow, column: SearchColumnDef): void;
  /** Called for each new root: wires pills, and what else is pressed in cells. */
  attach?(root: HTMLElement): void;
  /** Draws a text that has tasks in it. They can be ticked where the value can be edited. */
  renderTaskText(element: HTMLElement, row: ViewRow, column: SearchColumnDef, text: string): void;
}

export interface FilterPart extends ViewPart {
  openFilterMenu(event: Event): void;
  /** Appends the bar with the chips of the filters in force, or nothing. */
  renderActiveFilters(container: HTMLElement, definition: SearchViewDefinition): void;
  /** The rules by which the engine filters, and those that the view can't read are left as they are. */
  presentationFilters?(definition: SearchViewDefinition): readonly FieldComparison[];
}

export interface ToolbarPart extends ViewPart {
  renderToolbar(container: HTMLElement, definition: SearchViewDefinition, showNew: boolean): void;
  /** The quick search in a bar of its own, where the toolbar is hidden. */
  renderQuickBar(container: HTMLElement): void;
  /** Before the root is emptied: takes the quick search out, with its text and caret. */
  beforeRender(): void;
  afterRender(): void;
  /** It is open, or holds a text. */
  readonly isQuickSearchOpen: boolean;
  openQuickSearch(): void;
  openSortMenu(event: Event): void;
  openGroupMenu(event: Event): void;
  /** Which days have a group, where due dates group the rows. */
  openDayGroupsMenu(event: Event): void;
  openColourByMenu(event: Event): void;
  openSizeByMenu(event: Event): void;
  /** Hides the group whose button was pressed. */
  openColumnMenu(event: Event, group: ViewGroup): void;
  openHiddenGroupsMenu(event: Event): void;
}

export interface MenuPart extends ViewPart {
  openViewMenu(event: MouseEvent): void;
  openFieldsPicker(event: MouseEvent): void;
  openTableColumnMenu(event: MouseEvent, column: TableColumn): void;
  openLayoutMenu(event: MouseEvent): void;
}

/** What cards and lists need of rows beyond their properties. */
export interface CardPart extends ViewPart {
  resolveCardImage(row: ViewRow, setting: unknown): CardCover | null;
  /** Brings the toolbar's "Expand all" up to date. */
  syncExpandAllToggle(): void;
  /** Lets go of what the cards in an element have started. Called before the element is emptied. */
  releaseCards(element: HTMLElement): void;
}

export interface SelectionPart extends ViewPart {
  readonly isSelecting: boolean;
  readonly selectedIds: ReadonlySet<string>;
  toggle(id: string): void;
  /** Shows the circles and buttons by which rows are selected. */
  start(): void;
  setSelection(ids: Iterable<string>): void;
  /** Ends the selecting as well. */
  clear(): void;
  /** Drops what the search doesn't find any more. */
  forgetMissing(): void;
  /** A click with Shift, Ctrl or Command on a row or cell. */
  extendRowSelection(id: string, event: MouseEvent): void;
  /** An arrow with Shift went from one row to the next: selects all from where the first of them started. */
  extendWithKeys(from: string, to: string): void;
  /** Brings marks and the selection bar up to date. */
  refreshSelectionState(): void;
  /** Fills the cell at the start of a table row: its handle and its circle. */
  renderRowControls(cell: HTMLElement, rowElement: HTMLElement, row: ViewRow): void;
  createRowDragHandle(rowElement: HTMLElement, row: ViewRow): HTMLElement;
  canCreateInGroup(groupBy: string, groupKey: string): boolean;
  canMoveToGroup(groupBy: string, groupKey: string): boolean;
  moveRowsToGroup(ids: readonly string[], groupBy: string, groupKey: string, from?: string): Promise<boolean>;
  /** Stores a hand-made order for the rows of a group. */
  setManualOrder(orderKey: string, ids: readonly string[]): void;
  /** Called for each new root. */
  attach(root: HTMLElement): void;
}

export interface BulkPart extends ViewPart {
  /** True when the host's file menu has taken the event. */
  offerFileContextMenu(event: MouseEvent, row: ViewRow): boolean;
  openRowContextMenu(at: { readonly x: number; readonly y: number }, row: ViewRow): void;
  hasRowActions(row: ViewRow): boolean;
  /** The bar with what can be done to the selected rows. */
  renderSelectionBar(container: HTMLElement): void;
  /** Shows in the bar how many are selected. */
  syncSelectionBar(): void;
}

export interface NewRowPart extends ViewPart {
  /** A line for a new row stands open in the table. */
  readonly isOpen: boolean;
  canCreate(): boolean;
  openDialog(options?: { readonly groupDefaults?: Readonly<Record<string, unknown>> }): Promise<void>;
  /** `first` is the letter with which somebody began to fill it in. */
  openEntryLine(first?: KeyboardEvent): Promise<void>;
  renderEntryLine(table: HTMLTableElement, columns: readonly TableColumn[]): void;
  /** Makes the note of the open line. */
  commitEntryLine(): Promise<void>;
  discardEntryLine(): void;
  /** What new rows are, and where they go. */
  openSettings(): Promise<void>;
}

export interface ExportPart extends ViewPart {
  readonly isRunning: boolean;
  buildSnapshot(): Promise<TabularExportSnapshot>;
  run(format: "csv" | "xlsx"): Promise<void>;
}

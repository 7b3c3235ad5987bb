import { installValueInteractions } from "../../editor/properties/value-interactions";
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { joinTabStops } from "../../kit/joined-stops";
import { afterNextFrame } from "../../kit/next-frame";
import { isTaskDone, isTaskOpen } from "../../records/routines/task-state";
import "./table.css";
import { leaveControls, ROW_CONTROLS } from "../cells/cell-keys";
import { unsavedCell } from "../cells/unsaved-cells";
import { releaseContent } from "../columns/cell-content";
import { isGrowing, widthOf } from "../columns/table-columns";
import { ALL_ROWS_KEY } from "../constants";
import type { TableColumn, ViewGroup, ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { listenForPresses } from "./cell-presses";
import { buildFooter } from "./footer";
import { buildGroupHeader, buildHiddenGroupsBody } from "./group-rows";
import { buildHeader } from "./header";
import { attachRowGutter } from "./row-gutter";
import { DRAWN_WHOLE, type RowPainter, RowWindow } from "./row-window";
import { attachHorizontalWheelScroll, attachStickyTableHeader, markMovedSideways } from "./scrolling";
import { CONTROL_WIDTH, pinAt, type TableFrame } from "./table-frame";

/** As high as a row is by the style sheet, where nothing is laid out. */
const FALLBACK_ROW_HEIGHT = 36;
const FALLBACK_HEIGHT = 800;
/** As many as are drawn, laid out and painted within a frame. */
const ROWS_IN_FRAME = 12;
/** As many as a new table has at once, to be focused. The others in view come with the frame that shows it. */
const FIRST_ROWS = 6;
/** Behind the last column, also where the columns need all there is. */
const ADD_BUTTON_WIDTH = 44;

interface DrawnRow {
  row: ViewRow;
  readonly cells: Map<string, HTMLTableCellElement>;
  readonly signatures: Map<string, string>;
}

/** The table of one view, from one full render to the next. */
export class ResultsTable implements RowPainter, TableFrame {
  readonly frame = buildElement("div", { class: "quimbel-search-table-frame" });
  readonly scroller = buildElement("div", { class: "quimbel-search-table-scroll" });
  readonly table = buildElement("table", { class: "quimbel-search-table" });
  private readonly columnGroup = buildElement("colgroup");
  private readonly columns: readonly TableColumn[];
  private readonly signature: string;
  private readonly hasControls: boolean;
  private readonly windows: RowWindow[] = [];
  private readonly drawn = new WeakMap<HTMLTableRowElement, DrawnRow>();
  private readonly attachments: (() => void)[] = [];
  private readonly gutter: { refresh(): void; dispose(): void } | null;
  private rowHeight = FALLBACK_ROW_HEIGHT;
  /** How much of their width the pinned columns have. */
  private pinnedScale = 1;
  private isDisposed = false;
  /** How many rows are drawn beyond the view. Those in view are seen first, the others follow frame by frame. */
  private most = 0;

  constructor(
    private readonly view: SearchView,
    container: HTMLElement,
  ) {
    const { parts } = view;
    this.columns = parts.columns.tableColumns();
    this.signature = this.structure();
    this.hasControls = hasControlColumn(view);
    this.table.role = "grid";
    this.table.ariaLabel = view.active.name;
    this.table.ariaDescription = "Enter edits a cell, Ctrl+Enter opens its row.";
    this.table.append(this.columnGroup, buildHeader(view, this));
    this.buildBodies();
    if (parts.newRows.isOpen) parts.newRows.renderEntryLine(this.table, this.columns);
    this.buildFooter();
    this.scroller.append(this.table);
    this.frame.append(this.scroller);
    if (parts.newRows.canCreate() && !parts.newRows.isOpen) this.frame.append(buildNewRowButton(view));
    container.append(this.frame);
    this.fitPinned();
    this.measure();
    this.draw(false, FIRST_ROWS);
    void this.drawTheRest();
    // The keyboard comes in here; arrows lead on.
    this.table.querySelector<HTMLElement>(".quimbel-search-data-row > [data-col-key]")?.setAttribute("tabindex", "0");
    this.attachments.push(
      attachStickyTableHeader(view, this),
      attachHorizontalWheelScroll(this.scroller),
      markMovedSideways(this.scroller),
      listenForPresses(view, this),
      installValueInteractions(this.table, {
        vault: view.data,
        ...(view.options.onHoverWikilink && { onHoverWikilink: view.options.onHoverWikilink }),
      }),
      this.followScrolling(),
    );
    void this.joinControls();
    // The handles would lie over the circles.
    const isSelecting = parts.selection?.isSelecting ?? true;
    const wantsGutter = view.isEditing && view.options.rowHandlePlacement !== "inline" && !isSelecting;
    this.gutter = wantsGutter ? attachRowGutter(view, this) : null;
  }

  /** Brings the rows up to date. False when the whole table has to be drawn anew. */
  update(): boolean {
    const { view } = this;
    const { parts } = view;
    const isSame =
      !this.isDisposed &&
      this.table.isConnected &&
      view.active.type === "table" &&
      !parts.newRows.isOpen &&
      this.hasControls === hasControlColumn(view) &&
      this.signature === this.structure();
    if (!isSame) return false;
    if (view.groupBy === null) this.windows[0]?.setRows(view.displayedRows());
    else if (!this.updateGroups()) return false;
    parts.selection?.forgetMissing();
    this.draw(true);
    this.buildFooter();
    this.gutter?.refresh();
    return true;
  }

  dispose(): void {
    if (this.isDisposed) return;
    this.isDisposed = true;
    this.gutter?.dispose();
    for (const detach of this.attachments) detach();
    for (const window of this.windows) window.release();
  }

  // What others ask of the table

  cellOf(id: string, key: string): HTMLTableCellElement | null {
    const element = this.rowElementOf(id);
    return (element && this.drawn.get(element)?.cells.get(key)) ?? null;
  }

  rowElementOf(id: string): HTMLTableRowElement | null {
    for (const window of this.windows) {
      const element = window.elementOf(id);
      if (element) return element;
    }
    return null;
  }

  rowOfElement(element: Element | null): ViewRow | null {
    const holder = element?.closest("tr");
    return (holder && this.drawn.get(holder as HTMLTableRowElement)?.row) ?? null;
  }

  columnOf(key: string): TableColumn | undefined {
    return this.columns.find((column) => column.key === key);
  }

  get shownColumns(): readonly TableColumn[] {
    return this.columns;
  }

  get showsControls(): boolean {
    return this.hasControls;
  }

  /** In every group that lists the row. */
  redrawCell(id: string, key: string): void {
    const column = this.columnOf(key);
    for (const window of this.windows) {
      const element = window.elementOf(id);
      const drawn = element && this.drawn.get(element);
      if (!element || !drawn || !column) continue;
      drawn.row = this.view.rowOf(id) ?? drawn.row;
      this.drawCell(drawn, column);
      this.applyState(element, drawn.row);
    }
  }

  /** The place of an element's row among all rows. A note may stand in several groups. */
  positionOf(element: Element): number {
    let before = 0;
    for (const window of this.windows) {
      if (window.body.contains(element)) return before + window.indexOf(this.rowOfElement(element)?.id ?? "");
      before += window.length;
    }
    return -1;
  }

  /** A cell of the row at a place, which is scrolled into view. */
  cellAt(position: number, key: string): HTMLTableCellElement | null {
    const element = this.reveal(position);
    return (element && this.drawn.get(element)?.cells.get(key)) ?? null;
  }

  /** Goes back to where a table was scrolled. The rows there are drawn when this returns. */
  scrollTo(place: { readonly left: number; readonly top: number }): void {
    this.scroller.scrollTo(place);
    this.draw(false);
  }

  /** A long table draws only what is in view. */
  private reveal(position: number): HTMLTableRowElement | null {
    let offset = 0;
    let at = position;
    for (const window of this.windows) {
      const id = window.idAt(at);
      if (id === undefined) {
        offset += window.length * this.rowHeight + this.leadingHeight(window);
        at -= window.length;
        continue;
      }
      if (!window.elementOf(id)) {
        const wanted = offset + this.leadingHeight(window) + at * this.rowHeight;
        const scroller = this.verticalScroller();
        const top = this.table.getBoundingClientRect().top - (scroller?.getBoundingClientRect().top ?? 0);
        if (scroller) scroller.scrollTop += top + wanted - scroller.clientHeight / 2;
        this.draw(false);
      }
      const element = window.elementOf(id);
      // A row is wider than the table: it would move sideways, too.
      const { scrollLeft } = this.scroller;
      element?.scrollIntoView({ block: "nearest" });
      this.scroller.scrollLeft = scrollLeft;
      return element;
    }
    return null;
  }

  /** The element that scrolls the rows past: the table's own, or one around the view. */
  verticalScroller(): HTMLElement | null {
    const { scroller } = this;
    return scroller.scrollHeight > scroller.clientHeight + 1 ? scroller : this.view.findScrollContainer();
  }

  /** While a column is being widened, nothing but its width changes. */
  setColumnWidth(key: string, width: number): void {
    const at = this.columns.findIndex((column) => column.key === key);
    const element = this.columnGroup.querySelector<HTMLElement>(`col[data-col-key="${CSS.escape(key)}"]`);
    if (at < 0 || !element) return;
    // Where this one took what was left, the last one does so now.
    if (!element.style.width) (this.columnGroup.lastElementChild as HTMLElement).style.width = "";
    element.style.width = `${width}px`;
    this.sumWidths();
  }

  // Rows

  create(row: ViewRow): HTMLTableRowElement {
    const { view, columns } = this;
    const element = buildElement("tr", { class: "quimbel-search-data-row", "data-id": row.id });
    const drawn: DrawnRow = { row, cells: new Map(), signatures: new Map() };
    this.drawn.set(element, drawn);
    if (this.hasControls) element.append(this.buildControlCell(element, row));
    const openKey = (columns.find(({ key }) => key === "title") ?? columns[0])?.key;
    for (const column of columns) {
      const cell = buildElement("td", { "data-col-key": column.key, tabindex: "-1" });
      if (column.align !== "left") cell.style.textAlign = column.align;
      this.pin(cell, column);
      if (column.key === "title") cell.classList.add("quimbel-search-title-cell");
      if (column.key === openKey) {
        cell.classList.add("quimbel-search-cell-with-open");
        cell.append(view.parts.table.createOpenButton(row, { openInPlace: Boolean(view.options.openNote) }));
      }
      drawn.cells.set(column.key, cell);
      element.append(cell);
      this.drawCell(drawn, column);
    }
    element.append(buildElement("td"));
    this.applyState(element, row);
    return element;
  }

  refresh(element: HTMLTableRowElement, row: ViewRow): void {
    const drawn = this.drawn.get(element);
    if (!drawn) return;
    drawn.row = row;
    const edited = this.view.parts.editing.activeEdit;
    for (const column of this.columns) {
      if (edited?.id === row.id && edited.key === column.key) continue;
      const signature = this.view.parts.columns.cellSignature(row, column.key);
      if (signature !== drawn.signatures.get(column.key)) this.drawCell(drawn, column);
    }
    this.applyState(element, row);
  }

  release(element: HTMLTableRowElement): void {
    for (const cell of this.drawn.get(element)?.cells.values() ?? []) releaseContent(cell);
  }

  heldId(): string | null {
    const edited = this.view.parts.editing.activeEdit;
    if (edited) return edited.id;
    const { activeElement } = document;
    return activeElement && this.table.contains(activeElement)
      ? (activeElement.closest<HTMLElement>("tr[data-id]")?.dataset["id"] ?? null)
      : null;
  }

  private drawCell({ row, cells, signatures }: DrawnRow, column: TableColumn): void {
    const { parts } = this.view;
    const cell = cells.get(column.key);
    if (!cell) return;
    parts.columns.renderCell(cell, row, column);
    signatures.set(column.key, parts.columns.cellSignature(row, column.key));
    const isEditable = parts.editing.isCellEditable(row, column) ?? false;
    cell.classList.toggle("quimbel-search-cell-editable", isEditable);
    cell.ariaReadOnly = isEditable ? null : "true";
    parts.editing.decorateCell(cell, row, column);
  }

  private applyState(element: HTMLTableRowElement, row: ViewRow): void {
    // Also what no disk has taken yet, as the cell of the status shows it.
    const { value: status } = unsavedCell(row.id, "status") ?? { value: row.status };
    element.classList.toggle("quimbel-search-row--completed", !isTaskOpen({ status }));
    const isSelected = this.view.parts.selection?.selectedIds.has(row.id) ?? false;
    element.classList.toggle("quimbel-search-row--selected", isSelected);
    const isLeaving = this.view.isLeaving(row);
    element.classList.toggle("quimbel-search-row--leaving", isLeaving);
    if (isLeaving) element.title = "No longer matches";
    else element.removeAttribute("title");
    const box = element.querySelector<HTMLInputElement>(":scope > td > div > .quimbel-search-status-checkbox");
    if (box) box.checked = isTaskDone({ status });
  }

  private buildControlCell(element: HTMLTableRowElement, row: ViewRow): HTMLElement {
    const { view } = this;
    const inner = buildElement("div", { class: "quimbel-search-row-control-inner" });
    const cell = buildElement(
      "td",
      {
        class: "quimbel-search-row-control-cell quimbel-search-row-chrome-cell",
        onClick: (event) => event.stopPropagation(),
        onKeydown: leaveControls,
      },
      inner,
    );
    if (this.columns.some(({ pinned }) => pinned)) pinAt(cell, 0);
    if (!view.isRowReadOnly(row)) view.parts.selection?.renderRowControls(inner, element, row);
    if (view.canToggleTaskStatus(row)) {
      const box = buildElement("input", {
        type: "checkbox",
        class: "quimbel-search-status-checkbox",
        "aria-label": `Done: ${row.title}`,
        onClick: (event) => event.stopPropagation(),
        onChange: () => view.toggleTaskStatus(view.rowOf(row.id) ?? row, box.checked),
      });
      box.checked = isTaskDone(row);
      inner.append(box);
    }
    return cell;
  }

  private pin(cell: HTMLElement, { pinned, pinnedLeft = 0 }: TableColumn): void {
    if (pinned) pinAt(cell, this.hasControls ? CONTROL_WIDTH : 0, pinnedLeft);
  }

  // Groups

  private buildBodies(): void {
    const { view, table } = this;
    if (view.groupBy === null) {
      const body = buildElement("tbody", { "data-group-key": ALL_ROWS_KEY });
      const window = new RowWindow(body, this);
      window.setRows(view.displayedRows());
      this.windows.push(window);
      table.append(body);
      return;
    }
    const hidden = view.hiddenGroupKeys();
    const groups = view.groups();
    for (const group of groups) if (!hidden.has(group.key)) table.append(this.buildGroup(group));
    const left = groups.filter(({ key }) => hidden.has(key));
    if (left.length > 0) table.append(buildHiddenGroupsBody(view, left, this.width()));
  }

  private buildGroup(group: ViewGroup): HTMLTableSectionElement {
    const { view } = this;
    const groupBy = view.groupBy ?? "";
    const body = buildElement("tbody", {
      class: "quimbel-search-group-body",
      "data-group-key": group.key,
      "data-group-by-key": groupBy,
    });
    const window = new RowWindow(body, this, [buildGroupHeader(view, group, this.width())]);
    window.setRows(view.isCollapsed(groupBy, group.key) ? [] : group.rows);
    this.windows.push(window);
    return body;
  }

  /** The same groups with other rows need no new table. */
  private updateGroups(): boolean {
    const { view, windows } = this;
    const hidden = view.hiddenGroupKeys();
    const shown = view.groups().filter(({ key }) => !hidden.has(key));
    const groupBy = view.groupBy ?? "";
    const isSame = (group: ViewGroup, at: number) => windows[at]?.body.dataset["groupKey"] === group.key;
    if (shown.length !== windows.length || !shown.every(isSame)) return false;
    shown.forEach((group, at) => {
      const window = windows[at]!;
      window.setRows(view.isCollapsed(groupBy, group.key) ? [] : group.rows);
      const header = window.body.firstElementChild;
      header?.replaceChildren(...buildGroupHeader(view, group, this.width()).children);
    });
    return true;
  }

  // Layout

  /** The cells of a whole row. */
  width(): number {
    return this.columns.length + (this.hasControls ? 1 : 0) + 1;
  }

  private buildFooter(): void {
    this.table.tFoot?.remove();
    const footer = buildFooter(this.view, this.columns, this.hasControls, (cell, column) => this.pin(cell, column));
    if (footer) this.table.append(footer);
  }

  private layOutColumns(): void {
    const scale = this.pinnedScale;
    const shownWidth = (shown: TableColumn) => widthOf(shown.entry, shown) * (shown.pinned ? scale : 1);
    const column = (key: string, width: number, grows = false) =>
      // The browser gives what is left to the one without a width. The least that it needs counts for the table's.
      buildElement("col", { "data-col-key": key, style: `${grows ? "min-width" : "width"}: ${width}px` });
    const growing = this.columns.filter((shown) => isGrowing(shown.entry, shown));
    this.columnGroup.replaceChildren(
      ...(this.hasControls ? [column("", CONTROL_WIDTH)] : []),
      ...this.columns.map((shown) => column(shown.key, shownWidth(shown), growing.includes(shown))),
      // Takes what is left where no other does, so that no column is wider than it was made.
      buildElement("col", {
        class: "quimbel-search-col-rest",
        style: growing.length > 0 && `width: ${this.addRoom()}px`,
      }),
    );
    this.sumWidths();
  }

  /** Where not all columns fit, the pinned ones leave half of the pane to the others, however wide they were made. */
  private fitPinned(): void {
    const widthOfAll = (columns: readonly TableColumn[]) =>
      columns.reduce((sum, column) => sum + widthOf(column.entry, column), 0);
    const pinned = widthOfAll(this.columns.filter((column) => column.pinned));
    const before = this.hasControls ? CONTROL_WIDTH : 0;
    const { clientWidth } = this.scroller;
    const room = Math.floor(clientWidth / 2) - before;
    const isTight = room > 0 && pinned > room && before + widthOfAll(this.columns) + this.addRoom() > clientWidth;
    const scale = isTight ? room / pinned : 1;
    if (scale === this.pinnedScale && this.columnGroup.childElementCount > 0) return;
    this.pinnedScale = scale;
    this.scroller.style.setProperty("--search-pinned-scale", `${scale}`);
    this.scroller.style.setProperty("--search-pinned-width", `${pinned > 0 ? before + pinned * scale : 0}px`);
    this.layOutColumns();
  }

  /** What the last cell of a row needs: where columns can be added, it has the button for it. */
  private addRoom(): number {
    return this.view.isEditing ? ADD_BUTTON_WIDTH : 1;
  }

  private sumWidths(): void {
    const columns = [...this.columnGroup.children].slice(0, -1) as HTMLElement[];
    const widths = columns.map(({ style }) => Number.parseFloat(style.width || style.minWidth) || 0);
    this.table.style.minWidth = `${widths.reduce((sum, width) => sum + width, this.addRoom())}px`;
  }

  private measure(): void {
    const style = getComputedStyle(this.table).getPropertyValue("--search-row-height");
    const probe = buildElement("div", { style: `position: absolute; height: ${style || `${FALLBACK_ROW_HEIGHT}px`}` });
    this.scroller.append(probe);
    this.rowHeight = probe.offsetHeight || FALLBACK_ROW_HEIGHT;
    probe.remove();
  }

  private leadingHeight(window: RowWindow): number {
    return window.body.classList.contains("quimbel-search-group-body") ? this.rowHeight : 0;
  }

  private async drawTheRest(): Promise<void> {
    await new Promise(requestAnimationFrame);
    if (this.isDisposed) return;
    this.draw(false);
    while (this.most < DRAWN_WHOLE) {
      await afterNextFrame();
      if (this.isDisposed) return;
      this.most += ROWS_IN_FRAME;
      this.draw(false);
    }
  }

  /** Asks which of them are shown, and would otherwise have the rows laid out before their frame. */
  private async joinControls(): Promise<void> {
    await afterNextFrame();
    if (this.isDisposed) return;
    this.attachments.push(joinTabStops(this.table, ROW_CONTROLS));
  }

  private draw(refresh: boolean, rows = Number.POSITIVE_INFINITY): void {
    const { rowHeight, most } = this;
    const { top, bottom: end } = this.seen();
    const bottom = Math.min(end, Math.max(0, top) + rows * rowHeight);
    let offset = this.table.tHead?.offsetHeight ?? 0;
    for (const window of this.windows) {
      offset += this.leadingHeight(window);
      window.draw(top - offset, bottom - offset, { rowHeight, refresh, most });
      offset += window.length * this.rowHeight;
    }
  }

  /** What is in view, in pixels from the top of the table. */
  private seen(): { readonly top: number; readonly bottom: number } {
    const { table } = this;
    const box = table.getBoundingClientRect();
    const around = this.verticalScroller()?.getBoundingClientRect();
    // An embedding canvas may show the table smaller than it is laid out.
    const scale = box.height / table.offsetHeight || 1;
    const top = Math.max(0, around?.top ?? 0);
    const bottom = Math.min(window.innerHeight, around?.bottom ?? window.innerHeight) || FALLBACK_HEIGHT;
    return { top: (top - box.top) / scale, bottom: (bottom - box.top) / scale };
  }

  private followScrolling(): () => void {
    const scrolled = ({ target }: Event) => {
      if (target instanceof Node && target.contains(this.table)) this.draw(false);
    };
    document.addEventListener("scroll", scrolled, { capture: true, passive: true });
    const resized = new ResizeObserver(() => {
      this.fitPinned();
      this.draw(false);
    });
    resized.observe(this.scroller);
    return () => {
      document.removeEventListener("scroll", scrolled, { capture: true });
      resized.disconnect();
    };
  }

  /** Everything that a full render depends on, but the rows. */
  private structure(): string {
    const { view } = this;
    const columns = view.parts.columns.tableColumns().map(({ get: _, definition, ...column }) => [column, definition]);
    return JSON.stringify([columns, view.groupBy, view.isEditing, view.parts.selection?.isSelecting ?? false]);
  }
}

/** Under the rows, where a new one is filled in. It has the focus after each, so that the next can be typed at once. */
function buildNewRowButton(view: SearchView): HTMLElement {
  const begin = (event: KeyboardEvent) => {
    const isWriting = event.key.length === 1 && event.key !== " " && !event.ctrlKey && !event.metaKey && !event.altKey;
    if (!isWriting) return;
    event.preventDefault();
    void view.parts.newRows.openEntryLine(event);
  };
  return buildElement(
    "button",
    {
      type: "button",
      class: "quimbel-search-new-row-open",
      "data-search-control": "new-row",
      onClick: () => void view.parts.newRows.openEntryLine(),
      onKeydown: begin,
    },
    createIcon("add", 14),
    "New row",
  );
}

/** Whether rows begin with a cell for their handle, circle or box. */
function hasControlColumn(view: SearchView): boolean {
  const hasInlineHandles = view.isEditing && view.options.rowHandlePlacement === "inline";
  if (view.parts.selection && (view.parts.selection.isSelecting || hasInlineHandles)) return true;
  return view.rows.some((row) => view.canToggleTaskStatus(row));
}

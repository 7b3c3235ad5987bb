/*
 * Holds which rows of one view are selected and turns toggles, ranges, sweeps and key presses into
 * changes of that set. Most changes end in `setSelection`, which drops ids that may not be
 * selected and then repaints rows, circles, card buttons and the selection bar in place. Selecting
 * mode is a second state beside the set: `start` enters it with a full render, `clear` leaves it
 * and empties the set. The anchor and the key range remember where the next range begins. `attach`
 * connects the listeners, and `dispose` ends a running mouse range or sweep.
 */
import { pathOfFileKey } from "../../vault/index/path-rules";
import { TOAST_FAILURE_MS } from "../constants";
import type { ViewRow } from "../contract/columns";
import type { SelectionPart } from "../contract/parts";
import type { SearchView } from "../contract/view";
import { showSelected } from "../layouts/cards/select-button";
import { canCreateInGroup, canMoveToGroup, moveRowsToGroup } from "./group-moves";
import { CLEAR_SEARCH_FIRST, canOrder, updateManualOrder } from "./manual-order";
import { followMouseRange, idsBetween } from "./mouse-range";
import { createRowDragHandle } from "./row-drag";
import { commitRowDrop } from "./row-drops";
import { createSelectCircle, startSelectionSweep, syncCircles } from "./select-circle";
import "./selection.css";

const ROW = ".quimbel-search-data-row";

export function createSelectionPart(view: SearchView): SelectionPart {
  return new Selection(view);
}

/** Which rows of a view are selected, and how people select and move them. */
class Selection implements SelectionPart {
  /**
   * Replaced by a new set at each change and not edited in place.
   */
  selectedIds: ReadonlySet<string> = new Set();
  isSelecting = false;
  /** Where a selection of several rows begins. */
  private anchor: string | null = null;
  /** The rows between which arrows with Shift have selected. */
  private keyRange: { readonly from: string; readonly to: string } | null = null;
  /**
   * Does nothing until `attach` has run, so that `dispose` and the first `attach` can call it
   * unconditionally.
   */
  private endRange = () => {};
  private endSweep = () => {};
  /**
   * While true, an empty selection does not end selecting mode.
   */
  private isSweeping = false;

  constructor(private readonly view: SearchView) {}

  dispose(): void {
    this.endRange();
    this.endSweep();
  }

  /**
   * The anchor is set after `put`, because deselecting the last row runs `clear`, which resets the
   * anchor to null. The mode starts only if something is still selected, so taking away the last
   * row does not reopen it.
   */
  toggle(id: string): void {
    const { view } = this;
    if (!view.can.select || !this.isSelectable(id)) return;
    this.put(id, !this.selectedIds.has(id));
    this.anchor = id;
    if (this.selectedIds.size > 0) this.start();
  }

  start(): void {
    if (this.isSelecting || !this.view.can.select) return;
    this.isSelecting = true;
    this.view.render();
  }

  /**
   * `clear` and this method call each other. That ends because `clear` turns `isSelecting` off
   * before it passes an empty list, so the second pass takes the repainting branch.
   */
  setSelection(ids: Iterable<string>): void {
    this.selectedIds = new Set([...ids].filter((id) => this.isSelectable(id)));
    // Whoever gave up the last row, or deleted it, is done with selecting.
    if (this.isSelecting && !this.isSweeping && this.selectedIds.size === 0) this.clear();
    else this.refreshSelectionState();
  }

  clear(): void {
    // Remembered before the flag falls. Circles are drawn only in selecting mode, so leaving it
    // needs a render, while a mere change of the set is repainted in place.
    const wasSelecting = this.isSelecting;
    this.isSelecting = false;
    this.anchor = null;
    this.setSelection([]);
    if (wasSelecting) this.view.render();
  }

  /**
   * Adopted ids are followed first, or a file that has just got its id would count as missing.
   * Comparing sizes is enough, since `kept` can only be a part of the selection.
   */
  forgetMissing(): void {
    this.followAdopted();
    const kept = [...this.selectedIds].filter((id) => this.view.rowOf(id) !== undefined);
    if (kept.length !== this.selectedIds.size) this.setSelection(kept);
  }

  /**
   * With Shift, the range from the anchor replaces the selection, or joins it when Ctrl or Meta is
   * held too. Without a range the row is toggled. The pressed row becomes the anchor either way:
   * after B and then Shift on D, the next Shift press measures from D.
   */
  extendRowSelection(id: string, event: MouseEvent): void {
    const { anchor } = this;
    const range = event.shiftKey && anchor !== null ? idsBetween(this.order(), anchor, id) : [];
    if (range.length > 0) {
      const before = event.ctrlKey || event.metaKey ? this.selectedIds : [];
      this.setSelection([...before, ...range]);
    } else this.put(id, !this.selectedIds.has(id));
    this.anchor = id;
  }

  extendWithKeys(from: string, to: string): void {
    if (!this.view.can.select) return;
    // A step goes on with the last range only if it leaves from where that ended and the row is
    // still selected. A to B stores A–B; B to C then selects between A and C, and C back to B
    // shrinks it again. Any other step begins a new range at `from`.
    const goesOn = this.keyRange?.to === from && this.selectedIds.has(from);
    const start = goesOn ? this.keyRange!.from : from;
    this.setSelection(idsBetween(this.order(), start, to));
    this.keyRange = { from: start, to };
    this.anchor = start;
  }

  /**
   * Marks the elements already in the page by their `data-id`, without rendering. Ids are followed
   * first, so that the marks are compared with the ids rows have now.
   */
  refreshSelectionState(): void {
    this.followAdopted();
    const { root, parts } = this.view;
    const isSelected = (id: string | undefined) => this.selectedIds.has(id ?? "");
    for (const row of root.querySelectorAll<HTMLElement>(ROW)) {
      row.classList.toggle("quimbel-search-row--selected", isSelected(row.dataset["id"]));
    }
    syncCircles(root, isSelected);
    for (const button of root.querySelectorAll<HTMLElement>(".quimbel-property-card-select")) {
      const chosen = isSelected(button.dataset["id"]);
      showSelected(button, chosen);
      button.closest(".quimbel-search-card")?.classList.toggle("quimbel-search-card--selected", chosen);
      button.closest(".quimbel-search-list-item")?.classList.toggle("quimbel-search-list-item--checked", chosen);
    }
    parts.bulk?.syncSelectionBar();
  }

  /**
   * The handle depends on editing and its placement, the circle on selecting mode. Read-only rows
   * get no circle.
   */
  renderRowControls(cell: HTMLElement, rowElement: HTMLElement, row: ViewRow): void {
    const { view } = this;
    if (view.options.rowHandlePlacement === "inline" && view.isEditing) {
      const handle = this.createRowDragHandle(rowElement, row);
      handle.classList.add("quimbel-search-row-handle--inline");
      cell.append(handle);
    }
    if (!this.isSelecting || view.isRowReadOnly(row)) return;
    cell.append(
      createSelectCircle(row, {
        isSelected: this.selectedIds.has(row.id),
        toggle: () => this.toggle(row.id),
        startSweep: (event, circle) => this.sweep(event, circle),
      }),
    );
  }

  createRowDragHandle(element: HTMLElement, row: ViewRow): HTMLElement {
    const { view } = this;
    return createRowDragHandle(view, row, {
      element,
      // Dragging one of several selected rows takes them all in displayed order: with A, B, C
      // shown and C selected before A, the result is A, C. Dragging any other row, or the only
      // selected one, empties the selection and moves that row alone.
      idsWith: (id) => {
        if (this.selectedIds.size > 1 && this.selectedIds.has(id)) {
          // Each once, in however many groups it stands.
          return [...new Set(this.order())].filter((each) => this.selectedIds.has(each));
        }
        if (this.selectedIds.size > 0) this.setSelection([]);
        return [id];
      },
      drop: (drop) => void commitRowDrop(view, drop),
    });
  }

  canCreateInGroup(groupBy: string, groupKey: string): boolean {
    return canCreateInGroup(this.view, groupBy, groupKey);
  }

  canMoveToGroup(groupBy: string, groupKey: string): boolean {
    return canMoveToGroup(this.view, groupBy, groupKey);
  }

  moveRowsToGroup(...move: Parameters<SelectionPart["moveRowsToGroup"]>): Promise<boolean> {
    return moveRowsToGroup(this.view, ...move);
  }

  setManualOrder(orderKey: string, ids: readonly string[]): void {
    if (!canOrder(this.view, orderKey)) {
      this.view.showToast(CLEAR_SEARCH_FIRST, TOAST_FAILURE_MS);
      return;
    }
    updateManualOrder(this.view, (order) => {
      order[orderKey] = ids;
    });
  }

  attach(root: HTMLElement): void {
    const { view } = this;
    this.endRange();
    this.endRange = followMouseRange(root, {
      isAllowed: () => view.can.select,
      order: () => this.order(),
      select: (ids, current) => {
        // The anchor follows the selection here too, since an emptied selection may reset it.
        this.setSelection(ids);
        this.anchor = current;
      },
    });
    root.addEventListener("keydown", (event) => {
      if (event.key === " " && this.takeSpace(event)) return;
      if (event.key !== "Escape" || event.defaultPrevented) return;
      // With nothing to give up, Escape is left to whatever surrounds the view.
      if (!this.isSelecting && this.selectedIds.size === 0) return;
      event.preventDefault();
      event.stopPropagation();
      this.clear();
    });
    // The editor around a search in a note takes the right click, and hands it on.
    root.addEventListener("quimbel:search-row-contextmenu", (event) => {
      // Without coordinates in the event's detail, the menu opens at 0, 0.
      const { clientX = 0, clientY = 0 } = ((event as CustomEvent).detail ?? {}) as {
        clientX?: number;
        clientY?: number;
      };
      const id = event.target instanceof Element ? event.target.closest<HTMLElement>(ROW)?.dataset["id"] : undefined;
      const row = id === undefined ? undefined : view.rowOf(id);
      const { bulk } = view.parts;
      if (!row || !bulk || view.isRowReadOnly(row) || !bulk.hasRowActions(row)) return;
      const press = new MouseEvent("contextmenu", { clientX, clientY, cancelable: true });
      if (!bulk.offerFileContextMenu(press, row)) bulk.openRowContextMenu({ x: clientX, y: clientY }, row);
    });
  }

  /** Shift and Space select the row of a table cell. Once something is selected, Space alone does. */
  private takeSpace(event: KeyboardEvent): boolean {
    // The cell itself must be the target, so Space typed into a control inside it keeps its
    // meaning.
    const { target } = event;
    const isCell = target instanceof HTMLElement && target.matches("td[data-col-key]");
    const row = isCell ? this.view.rowOf(target.closest<HTMLElement>(ROW)?.dataset["id"] ?? "") : undefined;
    if (!row || event.ctrlKey || event.metaKey || event.altKey || event.defaultPrevented) return false;
    const isMeant = event.shiftKey || this.isSelecting || this.selectedIds.size > 0;
    if (!isMeant || !this.view.can.select || this.view.isRowReadOnly(row)) return false;
    // Otherwise the browser would scroll the page on Space.
    event.preventDefault();
    event.stopPropagation();
    this.toggle(row.id);
    return true;
  }

  private sweep(event: PointerEvent, circle: HTMLElement): void {
    // The order matters. Ending an earlier sweep sets `isSweeping` to false, so the flag is raised
    // after it, and before the new sweep starts, because that one changes its first row at once.
    this.endSweep();
    this.isSweeping = true;
    this.endSweep = startSelectionSweep(event, circle, {
      root: this.view.root,
      isSelected: (id) => this.selectedIds.has(id),
      select: (id, isSelected) => this.put(id, isSelected),
      // A sweep that begins on the only selected row empties the set, yet the mode stays, as
      // leaving it would render the view in mid-gesture. Only if the set is still empty at the end
      // is it cleared.
      onEnd: () => {
        this.isSweeping = false;
        if (this.selectedIds.size === 0) this.clear();
      },
    });
  }

  private put(id: string, isSelected: boolean): void {
    const others = [...this.selectedIds].filter((each) => each !== id);
    this.setSelection(isSelected ? [...others, id] : others);
  }

  /** A file that gets its id with a change is selected as the note that it is now. */
  private followAdopted(): void {
    const { view } = this;
    // Only ids that are file keys and have no row any more are looked up.
    const isGone = (id: string) => pathOfFileKey(id) !== null && !view.rowOf(id);
    if (![...this.selectedIds].some(isGone)) return;
    // Assigned directly, because `setSelection` leads to `refreshSelectionState`, which calls this
    // method again. A file that is not found, or has no id yet, keeps its old key.
    this.selectedIds = new Set([...this.selectedIds].map((id) => (isGone(id) && view.data.getFile(id)?.id) || id));
  }

  private isSelectable(id: string): boolean {
    const row = this.view.rowOf(id);
    return row !== undefined && !this.view.isRowReadOnly(row);
  }

  /**
   * An id can occur twice here when its row stands in several groups.
   */
  private order(): string[] {
    return this.view.displayedRows().map(({ id }) => id);
  }
}

/*
 * Opens the menu of one column: a list of commands to add, move or delete, and a form for the
 * widths of the region and the colours of the column. Edits are planned against the document as it
 * is at that moment and applied through the surface's writes. A command closes the menu first and
 * then runs, while the form stays open until both its writes have succeeded. Whatever the form's
 * fields set up is handed to a shared list of cleanups, which closing the menu runs.
 */
import { enhanceColorInput } from "../../editor/properties/color-picker";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { createNumberInput, numberIn } from "../../kit/number-input";
import { openPopover, type PopoverHandle } from "../../kit/popover";
import { addColumn, deleteColumn, setColumnAppearance, setColumnsLayout } from "../../note/structure/column-edits";
import {
  type ColumnsLayoutMode,
  LARGEST_MINIMUM_COLUMN_WIDTH,
  MAX_COLUMNS,
  MAXIMUM_AUTO_WIDTH_LIMIT,
  SMALLEST_MINIMUM_COLUMN_WIDTH,
} from "../../note/structure/column-format";
import { columnTextOf, findColumn } from "./column-moves";
import { manualLayoutFor } from "./columns-layout";
import type { ColumnsOperationResult } from "./contracts";
import { type RegionSurface, renderedWidths } from "./region-interactions";

const MARGIN = 8;

export interface ColumnMenuOptions {
  readonly surface: RegionSurface;
  readonly handle: HTMLElement;
  readonly column: HTMLElement;
  readonly onClose: () => void;
}

/** What can be done with a column, and how it and its region look. */
export function openColumnMenu(options: ColumnMenuOptions): PopoverHandle {
  const { surface, handle, column, onClose } = options;
  const { regionId, writes } = surface;
  // The caller has to pass an element that carries its column's id in data-column-id.
  const columnId = column.dataset.columnId!;
  // The order as it was on opening. Neighbours and disabled items go by it until the menu is
  // opened again.
  const ids = surface.region().columns.map(({ id }) => id);
  // Where the column isn't found this is -1, which disables both moves.
  const at = ids.indexOf(columnId);
  const found = findColumn(surface.document(), regionId, columnId);
  // Blanks and line breaks alone count as empty. A column that isn't found doesn't, so it can't be
  // deleted from here.
  const isEmpty = found !== undefined && columnTextOf(surface.document(), found).trim() === "";
  const cleanups: (() => void)[] = [];

  // Reports every result, but moves the caret only after a success. Deleting names the column
  // before as the place for it, or the one after if it was the first: of a, b and c, deleting b
  // leads to a, and deleting a leads to b.
  const act = (work: () => ColumnsOperationResult, written = columnId) => {
    const result = work();
    surface.report(result);
    if (result.ok) surface.writeIn(written);
  };
  const add = (place: { readonly beforeColumnId: string } | { readonly afterColumnId: string }) => () => {
    // Planned on the click, not on opening. A plan that failed is applied all the same, so that
    // its failure is reported like that of a write. After a success the caret goes into the new
    // column.
    const plan = addColumn({ document: surface.document(), regionId, ...place });
    act(() => writes.applyColumnsEdit(plan), plan.ok ? plan.columnId : columnId);
  };
  // At either end there is no target; the item is disabled then, and the handler does nothing.
  const move = (target: string | undefined, placement: "before" | "after") => () =>
    target && act(() => writes.moveColumn(regionId, columnId, target, placement));
  const isFull = ids.length >= MAX_COLUMNS;
  const item = (label: string, run: () => void, disabled: boolean, danger = false) =>
    buildElement("button", {
      type: "button",
      class: `columns-column-menu-item kit-menu-item${danger ? " columns-column-menu-item--danger kit-menu-item--danger" : ""}`,
      text: label,
      disabled,
      onClick() {
        // Closing first removes the listeners and the mark on the column before the command can
        // change the columns.
        popover.close();
        run();
      },
    });

  const form = createLayoutForm(surface, columnId, cleanups, () => {
    popover.close();
    surface.writeIn(columnId);
  });
  const popover = openPopover(
    {
      anchor: handle,
      label: "Column options",
      class: "columns-column-menu",
      onKey: (event) => moveThroughItems(event, popover.element),
      onClose() {
        // listeners is declared further down, so onClose may run only after openPopover has
        // returned.
        listeners.abort();
        for (const clean of cleanups) clean();
        column.classList.remove("columns-column--menu-open");
        onClose();
      },
    },
    buildElement(
      "div",
      { class: "columns-column-menu-items" },
      item("Add column before", add({ beforeColumnId: columnId }), isFull),
      item("Add column after", add({ afterColumnId: columnId }), isFull),
      item(surface.isStacked() ? "Move up" : "Move left", move(ids[at - 1], "before"), at <= 0),
      item(
        surface.isStacked() ? "Move down" : "Move right",
        move(ids[at + 1], "after"),
        at < 0 || at >= ids.length - 1,
      ),
      item(
        isEmpty ? "Delete column" : "Delete column (empty it first)",
        () =>
          act(
            () => writes.applyColumnsEdit(deleteColumn({ document: surface.document(), regionId, columnId })),
            ids[at - 1] ?? ids[at + 1],
          ),
        !isEmpty,
        true,
      ),
    ),
    form,
  );
  const listeners = new AbortController();
  column.classList.add("columns-column--menu-open");
  // The popover stands under its button; the menu belongs to the whole column.
  const center = () => {
    // Once the columns are drawn anew, the handle is no longer in the page, and the next scroll or
    // resize closes the menu.
    if (!handle.isConnected) return popover.close();
    const { left, width } = column.getBoundingClientRect();
    const own = popover.element.offsetWidth;
    const most = window.innerWidth - MARGIN - own;
    // A column at 300 with a width of 200 and a menu of 240 give 300 + 100 - 120 = 280. For a
    // column at 0 with a width of 100 it would be -70, so the margin of 8 holds. The left margin
    // is applied last and wins where the window is too narrow for both.
    popover.element.style.left = `${Math.round(Math.max(MARGIN, Math.min(left + width / 2 - own / 2, most)))}px`;
  };
  window.addEventListener("resize", center, { signal: listeners.signal });
  // Scroll events of inner elements don't bubble, so they are caught on their way down.
  document.addEventListener("scroll", center, { capture: true, passive: true, signal: listeners.signal });
  // The menu's own width can be measured only now that it is open.
  center();
  // Disabled items can't take the focus, so in a full region it goes past the two for adding.
  popover.element.querySelector<HTMLElement>("button:enabled")?.focus();
  return popover;
}

function moveThroughItems(event: KeyboardEvent, menu: HTMLElement): boolean {
  const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : 0;
  const items = [...menu.querySelectorAll<HTMLElement>(".columns-column-menu-item:enabled")];
  const at = items.indexOf(document.activeElement as HTMLElement);
  // With the focus outside the items, the arrows keep their meaning, as in the form's number
  // fields.
  if (step === 0 || at < 0) return false;
  // Adding the length keeps the remainder from being negative: with three items, up from the first
  // gives (0 - 1 + 3) % 3 = 2, the last.
  items[(at + step + items.length) % items.length]?.focus();
  event.preventDefault();
  event.stopPropagation();
  return true;
}

/**
 * The order is that of the buttons, and of the arrow keys that go through them.
 */
const MODES: readonly (readonly [mode: ColumnsLayoutMode, label: string, title: string])[] = [
  ["equal", "Equal", "All columns have the same width"],
  ["auto", "Auto", "Each column is as wide as its text needs"],
  ["manual", "Manual", "Columns have the widths you drag them to"],
];

function createLayoutForm(
  surface: RegionSurface,
  columnId: string,
  cleanups: (() => void)[],
  onSaved: () => void,
): HTMLFormElement {
  const { regionId, writes } = surface;
  // Read once, on opening. The form's first values come from here, and saving compares with it.
  const region = surface.region();
  const column = region.columns.find(({ id }) => id === columnId);
  // The choice lives here until the form is saved; choosing writes nothing to the note.
  let mode = region.layoutMode;
  const message = buildElement("p", { class: "columns-layout-message", role: "alert", hidden: true });
  const fail = (text: string) => {
    message.textContent = text;
    message.hidden = false;
  };

  const modes = MODES.map(([value, label, title]) =>
    buildElement("button", {
      type: "button",
      role: "radio",
      "data-mode": value,
      "data-tooltip": title,
      text: label,
      onClick: () => choose(value),
      onKeydown(event) {
        const step = event.key === "ArrowRight" ? 1 : event.key === "ArrowLeft" ? -1 : 0;
        if (step === 0) return;
        event.preventDefault();
        // Goes round at both ends: left from Equal leads to Manual.
        const next =
          modes[(modes.indexOf(event.currentTarget as HTMLButtonElement) + step + MODES.length) % MODES.length]!;
        choose(next.dataset.mode as ColumnsLayoutMode);
        next.focus();
      },
    }),
  );
  const minimum = limitField("Minimum width", "minimum", region.minimumColumnWidth, {
    min: SMALLEST_MINIMUM_COLUMN_WIDTH,
    max: LARGEST_MINIMUM_COLUMN_WIDTH,
  });
  const maximum = limitField("Maximum width", "maximum", region.maximumAutoWidth, {
    min: SMALLEST_MINIMUM_COLUMN_WIDTH,
    max: MAXIMUM_AUTO_WIDTH_LIMIT,
  });
  const choose = (next: ColumnsLayoutMode) => {
    mode = next;
    for (const button of modes) {
      const isChosen = button.dataset.mode === mode;
      button.setAttribute("aria-checked", String(isChosen));
      // Tab reaches only the chosen button; the arrows lead to the others.
      button.tabIndex = isChosen ? 0 : -1;
    }
    // Only the automatic widths have a maximum to enter. In the other modes the field is out of
    // sight and is not read.
    maximum.label.hidden = mode !== "auto";
    maximum.input.disabled = mode !== "auto";
  };
  // Has to come after both fields are made, since choose sets the maximum's state.
  choose(mode);
  // The colour given here is what the input displays while none is set; it isn't saved unless
  // someone picks it.
  const border = colorField("Border", column?.borderColor ?? null, "#808080", cleanups);
  const background = colorField("Background", column?.backgroundColor ?? null, "#ffffff", cleanups);

  const form = buildElement(
    "form",
    { class: "columns-layout-form", novalidate: true, "aria-label": "Layout and colours" },
    buildElement("div", { class: "kit-segmented", role: "radiogroup", "aria-label": "Widths" }, modes),
    minimum.label,
    maximum.label,
    border.element,
    background.element,
    message,
    createButton({ label: "Save", kind: "primary", small: true, attributes: { type: "submit" } }),
  );
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    event.stopPropagation();
    const minimumColumnWidth = minimum.read();
    // Outside Auto the stored maximum is kept, but raised if the new minimum is above it: 400
    // becomes 500 for a minimum of 500.
    const maximumAutoWidth = mode === "auto" ? maximum.read() : Math.max(minimumColumnWidth, region.maximumAutoWidth);
    // Written as a negation because an invalid field reads as NaN, and each comparison with NaN is
    // false. A plain "less than" would let it through.
    if (!(maximumAutoWidth >= minimumColumnWidth)) {
      return fail("Enter valid widths; the maximum must be at least the minimum.");
    }
    // Columns that were not set by hand so far keep the widths that one sees.
    const widths =
      mode === "manual" && region.layoutMode !== "manual" && !surface.isStacked() && renderedWidths(surface);
    // Widths and space are both measured before the first write, while the columns that the person
    // sees are still there.
    const { available, gap } = surface.space();
    // The colours go first, and if they fail the layout isn't tried. A border's width is cleared
    // along with its colour, but only if the column had a border colour before.
    const look = writes.applyColumnsEdit(
      setColumnAppearance({
        document: surface.document(),
        regionId,
        columnId,
        borderColor: border.value(),
        ...(border.value() === null && column?.borderColor && { borderWidth: null }),
        backgroundColor: background.value(),
      }),
    );
    if (!look.ok) return fail("Column appearance could not be saved. Reopen column options and try again.");
    // This plan asks for the document again, since the write before may have changed it. Without
    // measured widths, no manual widths are passed. Should this write fail, the colours stay
    // saved.
    const layout = writes.applyColumnsEdit(
      setColumnsLayout({
        document: surface.document(),
        regionId,
        layoutMode: mode,
        minimumColumnWidth,
        maximumAutoWidth,
        ...(widths && manualLayoutFor(widths, available, gap)),
      }),
    );
    if (!layout.ok) {
      fail("Layout could not be saved. Reopen column options and try again.");
      // New colours draw the columns anew, and the menu goes with the old ones.
      if (!form.isConnected) surface.report(layout);
      return;
    }
    onSaved();
  });
  return form;
}

function limitField(
  text: string,
  setting: string,
  value: number,
  limits: { readonly min: number; readonly max: number },
): { readonly label: HTMLElement; readonly input: HTMLInputElement; readonly read: () => number } {
  const input = createNumberInput({ ...limits, value }, { class: "kit-input", "data-columns-setting": setting });
  const label = buildElement(
    "label",
    { class: "columns-layout-limit" },
    buildElement("span", { text }),
    input,
    buildElement("span", { text: "px" }),
  );
  /** NaN for what is no width. */
  const read = () => {
    const width = numberIn(input) ?? Number.NaN;
    // Nothing is rounded or pulled into range: 250.5 and a width beyond the limits both become
    // NaN, which makes saving stop with a message.
    return Number.isInteger(width) && width >= limits.min && width <= limits.max ? width : Number.NaN;
  };
  return { label, input, read };
}

function colorField(
  label: string,
  initial: string | null,
  fallback: string,
  cleanups: (() => void)[],
): { readonly element: HTMLElement; value(): string | null } {
  // Kept beside the input because a colour input always has some colour and can't say that there
  // is none; null says so here.
  let color = initial;
  const input = buildElement("input", { type: "color", class: "columns-layout-color-input", "aria-label": label });
  const reset = buildElement("button", {
    type: "button",
    class: "columns-layout-reset kit-button kit-button--quiet kit-button--small",
    "aria-label": `Reset ${label.toLowerCase()}`,
    text: "Reset",
    onClick: () => set(null),
  });
  const set = (next: string | null) => {
    color = next;
    // Setting the value from code fires no input event, so this doesn't call itself through the
    // listener below.
    input.value = next ?? fallback;
    input.title = next ? label : `${label}: none`;
    input.toggleAttribute("data-color-unset", next === null);
    reset.disabled = next === null;
  };
  set(initial);
  input.addEventListener("input", () => set(input.value));
  // Clearing in the picker and the Reset button both go through set, so the input, its title and
  // the button agree. What comes back is run when the menu closes.
  cleanups.push(enhanceColorInput(input, { onClear: () => set(null), isCleared: () => color === null }));
  const element = buildElement(
    "div",
    { class: "columns-layout-color" },
    buildElement("span", { text: label }),
    input,
    reset,
  );
  // A function, so that saving reads the colour as it is then and not as it was when the field was
  // made.
  return { element, value: () => color };
}

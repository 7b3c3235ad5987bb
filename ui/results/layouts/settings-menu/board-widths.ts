/*
 * Builds the settings for the column widths of a board. Typed values, the switch and the reset
 * button change one shared `widths`, and `show` writes it back into the fields. Edits go through
 * `apply`, which resolves them before they are shown and reported.
 */
import { buildElement } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import { createNumberInput, numberIn } from "../../../kit/number-input";
import { BOARD_WIDTH_BOUNDS } from "../../../records/search/constants";
import { type BoardCardWidths, resolveBoardCardWidths } from "../../../records/search/view-options";
import type { BoardWidthSettings } from "./contracts";
import { fieldset, switchRow } from "./parts";

type WidthName = "cardWidth" | "minCardWidth" | "maxCardWidth";

const WIDTHS: readonly { readonly name: WidthName; readonly label: string; readonly isFitted: boolean }[] = [
  { name: "cardWidth", label: "Column width", isFitted: false },
  { name: "minCardWidth", label: "Minimum width", isFitted: true },
  { name: "maxCardWidth", label: "Maximum width", isFitted: true },
];

/** How wide the columns of a board are: as wide as one says, or as there is room for. */
export function createBoardWidths({ value, onChange, onReset }: BoardWidthSettings): HTMLElement {
  // Kept up to date so that each edit builds on the one before, not on the value the form was
  // opened with.
  let widths = value;
  const apply = (next: BoardCardWidths) => {
    widths = resolveBoardCardWidths(next);
    show();
    onChange(widths);
  };
  const rows = WIDTHS.map(({ name, label, isFitted }) => {
    const input = createNumberInput(
      { ...BOARD_WIDTH_BOUNDS, placeholder: name === "maxCardWidth" ? "No limit" : undefined },
      {
        class: "kit-input",
        "aria-label": label,
        "data-board-layout-width": name,
        onChange: () => {
          // Only the maximum may be empty, which means no limit. Other input that is not a number
          // is undone by showing the last widths again.
          const typed = numberIn(input);
          if (input.value.trim() === "" && name === "maxCardWidth") apply({ ...widths, maxCardWidth: null });
          else if (typed === null) show();
          else apply(withWidth(widths, name, typed));
        },
      },
    );
    const element = buildElement(
      "label",
      { class: "quimbel-search-board-layout-width-row" },
      buildElement("span", { text: label }),
      input,
      buildElement("span", { class: "quimbel-search-board-layout-width-unit", text: "px" }),
    );
    return { name, isFitted, input, element };
  });
  const show = () => {
    for (const { name, isFitted, input, element } of rows) {
      input.value = widths[name] === null ? "" : String(widths[name]);
      // With fitting off only the column width shows; with it on, the minimum and maximum do.
      element.hidden = isFitted !== widths.autoFitColumns;
    }
  };
  show();
  return fieldset(
    "quimbel-search-board-layout",
    "Columns",
    switchRow({
      label: "Fit columns to the window",
      dataName: "board-auto-fit",
      isOn: value.autoFitColumns,
      onChange: (autoFitColumns) => apply({ ...widths, autoFitColumns }),
    }),
    rows.map(({ element }) => element),
    createButton({
      label: "Use the usual widths",
      kind: "quiet",
      small: true,
      onClick: () => {
        // A reset is reported through `onReset` alone and does not pass through `apply`, so
        // `onChange` is not called.
        widths = resolveBoardCardWidths({});
        show();
        onReset();
      },
    }),
  );
}

/** A new limit takes the other one with it, so that none is ever on the wrong side. */
export function withWidth(widths: BoardCardWidths, name: WidthName, width: number): BoardCardWidths {
  // The limit just typed wins. From 200 to 300, a minimum of 400 lifts the maximum to 400, and a
  // maximum of 150 lowers the minimum to 150. A maximum of null has nothing to conflict with.
  const next = { ...widths, [name]: width };
  if (next.maxCardWidth === null || next.minCardWidth <= next.maxCardWidth) return next;
  return name === "maxCardWidth" ? { ...next, minCardWidth: width } : { ...next, maxCardWidth: next.minCardWidth };
}

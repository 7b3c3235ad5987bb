/*
 * Shows a form for a region's layout and settles one promise with the outcome. The number of slots
 * lives in a variable that the count buttons write, while height and stacking stay in their inputs
 * until the person confirms. The main button and Enter in the height field run the same final
 * step, which reads everything, closes the dialog and answers. Cancelling answers null, so a
 * caller can tell it from a layout without a maximum height.
 */
import { clamp } from "../../../../shared/clamp";
import { buildElement } from "../../../kit/build-element";
import { createButton, createField } from "../../../kit/controls";
import { openModalFrame } from "../../../kit/modal-shell";
import { createNumberInput, numberIn } from "../../../kit/number-input";
import {
  DEFAULT_REGION_COLUMNS,
  MAX_REGION_COLUMNS,
  MAX_REGION_HEIGHT,
  MIN_REGION_HEIGHT,
} from "../../../records/editor/constants";
import type { RegionLayoutChoice } from "../../kit/contracts/slash-services";

export interface RegionLayoutDialogOptions extends Partial<RegionLayoutChoice> {
  readonly heading?: string;
  readonly confirmText?: string;
  /** So many slots show something, and are needed. */
  readonly minColumns?: number;
}

/** Asks how many slots a region has and how much room it takes. Null when cancelled. */
export function showRegionLayoutDialog(options: RegionLayoutDialogOptions = {}): Promise<RegionLayoutChoice | null> {
  const { heading = "Region settings", confirmText = "Save", minColumns = 1 } = options;
  return new Promise((resolve) => {
    const shell = openModalFrame({ testIdPrefix: "region-dialog", onCancel: () => resolve(null) });
    shell.card.classList.add("quimbel-region-dialog");
    shell.titleEl.textContent = heading;
    // The lower bound is applied last and wins: with 2 columns and `minColumns` 3, the dialog
    // starts at 3. Missing or 0 columns give the default.
    let columns = Math.max(minColumns, Math.min(MAX_REGION_COLUMNS, options.columns || DEFAULT_REGION_COLUMNS));

    // Counts below `minColumns` are shown but can't be pressed: with 3 needed, the buttons 1 and 2
    // are disabled.
    const counts = Array.from({ length: MAX_REGION_COLUMNS }, (_, index) =>
      buildElement("button", {
        type: "button",
        text: String(index + 1),
        disabled: index + 1 < minColumns,
        onClick: () => {
          columns = index + 1;
          markCount();
        },
      }),
    );
    // Goes over all the buttons, so that the one pressed before loses its mark.
    const markCount = () => {
      for (const [index, button] of counts.entries())
        button.setAttribute("aria-pressed", String(index + 1 === columns));
    };
    markCount();
    const label = buildElement("span", {
      id: `${shell.titleId}-slots`,
      class: "kit-field-label",
      text: "Number of slots",
    });
    const group = { class: "kit-segmented", role: "group", "aria-labelledby": label.id };
    // A height of 0 counts as none, like a missing one, and leaves the field empty.
    const value = options.maxHeight ? Math.round(options.maxHeight) : null;
    const height = createNumberInput(
      { value, min: MIN_REGION_HEIGHT, max: MAX_REGION_HEIGHT, step: 10, placeholder: "No maximum" },
      { class: "kit-input" },
    );
    // Only an explicit false clears the box; a missing option means stacking.
    const stack = buildElement("input", { type: "checkbox", checked: options.stackOnNarrow !== false });

    const finish = () => {
      // The bounds are enforced here and not during typing, when a half-typed number may well lie
      // outside them.
      const maxHeight = readWholeNumber(height, MIN_REGION_HEIGHT, MAX_REGION_HEIGHT);
      shell.close();
      resolve({ columns, stackOnNarrow: stack.checked, maxHeight });
    };
    const confirm = createButton({ label: confirmText, kind: "primary", onClick: finish });
    height.addEventListener("keydown", (event) => {
      if (event.key !== "Enter") return;
      // Or the key would also reach the text that the focus goes back to.
      event.preventDefault();
      finish();
    });
    shell.body.append(
      buildElement("div", { class: "kit-field" }, label, buildElement("div", group, counts)),
      createField("Maximum height", height, "In pixels. What is higher scrolls."),
      buildElement("label", { class: "kit-check" }, stack, "Stack on narrow screens"),
    );
    shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), confirm);
    // With the focus here, Enter accepts the layout as it is shown.
    confirm.focus();
  });
}

/** The number that a field holds, within its bounds; null for an empty field. */
export function readWholeNumber(input: HTMLInputElement, least: number, most: number): number | null {
  // The fraction is cut off before clamping: 12.9 between 10 and 20 gives 12, and 25 gives 20.
  // Text that `numberIn` reads as null counts as 0 and is then brought within the bounds, so only
  // an empty field means no limit.
  return input.value.trim() === "" ? null : clamp(Math.trunc(numberIn(input) ?? 0), least, most);
}

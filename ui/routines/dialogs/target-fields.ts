/*
 * Builds the row of fields for a habit's target and turns what they hold back into a HabitTarget.
 * The select steers the row: doneOnly hides quantity and unit, though both inputs keep what was
 * typed in them. read() hands the present values to normalizeHabitTarget and gives either its
 * target or a problem, after putting the errors at the fields they belong to.
 */
import { buildElement } from "../../kit/build-element";
import { createSelect } from "../../kit/controls";
import { createNumberInput, numberIn } from "../../kit/number-input";
import { normalizeHabitTarget } from "../../records/routines/habit-target";
import type { HabitTarget, HabitTargetMode } from "../../records/routines/types";
import { TARGET_MODE_LABELS } from "../habits/labels";
import { createDialogField, createInput, tellErrors } from "./dialog-field";

export interface TargetFields {
  readonly element: HTMLElement;
  readonly mode: HabitTargetMode;
  /** Null with a word on what is wrong, which is empty where a field tells it. */
  read(): { readonly target: HabitTarget } | { readonly target: null; readonly problem: string };
  clearErrors(): void;
}

/** What a check-in has to reach: a mode, and for most modes a quantity with its unit. */
export function createTargetFields(
  given: HabitTarget,
  modeMessage: string,
  fallback: string,
  onChange: () => void = () => {},
): TargetFields {
  const mode = createSelect({ choices: Object.entries(TARGET_MODE_LABELS), value: given.mode });
  const quantity = createNumberInput({ value: given.quantity, min: 0 }, { class: "kit-input" });
  const unit = createInput("text", given.unit, { placeholder: "such as min" });
  const fields = {
    mode: createDialogField("Target", mode),
    quantity: createDialogField("Quantity", quantity),
    unit: createDialogField("Unit", unit),
  };
  const showFields = () => {
    const isDoneOnly = mode.value === "doneOnly";
    fields.quantity.element.hidden = isDoneOnly;
    fields.unit.element.hidden = isDoneOnly;
  };
  mode.addEventListener("change", () => {
    // The fields are switched before the callback runs, so a caller that measures or reads the row
    // in onChange finds it up to date.
    showFields();
    onChange();
  });
  // A select fires no change event for its initial value, so a habit that opens as doneOnly needs
  // this call to start with both fields hidden.
  showFields();
  return {
    element: buildElement(
      "div",
      { class: "habit-dialog-row" },
      Object.values(fields).map(({ element }) => element),
    ),
    get mode() {
      return mode.value as HabitTargetMode;
    },
    read() {
      // Hidden inputs can still hold a quantity and a unit from another mode. For doneOnly they
      // are replaced by null and "", so leftovers don't reach the check.
      const isDoneOnly = mode.value === "doneOnly";
      const { target, errors } = normalizeHabitTarget({
        mode: mode.value,
        quantity: isDoneOnly ? null : numberIn(quantity),
        unit: isDoneOnly ? "" : unit.value,
      });
      if (target) return { target };
      const isTold = tellErrors(errors, [
        ["quantity", fields.quantity, "Enter how much, as a number."],
        ["unit", fields.unit, "Remove line breaks and keep the unit short."],
        ["mode", fields.mode, modeMessage],
      ]);
      // The problem stays empty once a field has told it, so that the dialog doesn't say the same
      // twice.
      return { target, problem: isTold ? "" : fallback };
    },
    clearErrors() {
      for (const field of Object.values(fields)) field.tell("");
    },
  };
}

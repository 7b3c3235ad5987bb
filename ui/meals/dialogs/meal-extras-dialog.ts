/*
 * Opens a dialog with one text area that starts with the meal's present extras, and resolves with
 * the lines that stand in it on Save. Cancel gives null instead of an array, so a caller can tell
 * leaving the extras alone from saving a new list.
 */
import { keepDialogField } from "../../note-session/half-typed-field";
import { extrasField, extrasTextarea, readExtrasLines } from "./meal-controls";
import { openMealDialog, type SaveMeal } from "./meal-dialog";

export interface MealExtrasOptions {
  readonly mealId: string;
  readonly title: string;
  readonly subtitle: string;
  readonly extras: readonly string[];
  readonly save: SaveMeal<string[]>;
}

/** Asks what to buy for a meal besides its recipe. Null when nothing is to change. */
export function showMealExtrasDialog(options: MealExtrasOptions): Promise<string[] | null> {
  const { mealId, title, subtitle, extras, save } = options;
  const dialog = openMealDialog<string[]>({
    heading: "Edit extras",
    subtitle: [title, subtitle].filter(Boolean).join(" · "),
    width: "480px",
    save,
  });
  const area = extrasTextarea(extras);
  dialog.body.append(extrasField(area));
  // The meal's id is part of the key, which tells this field from the extras field of another
  // meal.
  keepDialogField(area, { at: "meal-extras", noteId: mealId });
  dialog.button("Cancel", () => dialog.close(null));
  dialog.button("Save", () => dialog.close(readExtrasLines(area)), { primary: true });
  area.focus();
  return dialog.closed;
}

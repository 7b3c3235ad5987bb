/*
 * Two dialogs about menus, each ending in a promise for what was entered or null. One asks for a
 * title and is given the caller's `save`; the other asks for a menu, a start day and whether to
 * replace, and only hands that choice back, so the caller does the applying. While the second is
 * open, a change of menu, day or checkbox asks `preview` again, and the latest answer fills the
 * status line and the warnings and can hold Apply back.
 */
import { countOf } from "../../shared/count-of";
import { failureMessage } from "../../shared/error-message";
import type { DateInput } from "../../ui/editor/properties/controls/date-input";
import { buildElement } from "../../ui/kit/build-element";
import {
  type MealDialogHandle,
  mealDate,
  mealField,
  mealInput,
  mealRow,
  onEnter,
  openMealDialog,
  type SaveMeal,
} from "../../ui/meals/dialogs/meal-dialog";
import { mealShortDate } from "../../ui/meals/dialogs/meal-labels";
import { PickList } from "../../ui/meals/dialogs/pick-list";
import { isDateKey } from "../../ui/records/routines/date-keys";
import type { MenuEntry, MenuResult } from "../../ui/vault/meals/contracts/menus";

export interface SaveMenuOptions {
  readonly defaultTitle: string;
  readonly save: SaveMeal<string>;
}

/** Asks how a menu is to be called. Null when cancelled. */
export function showSaveMenuDialog({ defaultTitle, save }: SaveMenuOptions): Promise<string | null> {
  const dialog = openMealDialog<string>({
    heading: "Save week as menu",
    subtitle: "The visible week becomes a menu note you can apply to any later week.",
    width: "460px",
    save,
  });
  const input = mealInput({ value: defaultTitle, ariaLabel: "Menu title" });
  const submit = () => {
    // Runs of white space become one space and the ends are cut: "  Week   3 " is saved as "Week
    // 3", and blanks alone count as no title and keep the dialog open.
    const title = input.value.replace(/\s+/g, " ").trim();
    if (title) return dialog.close(title);
    dialog.setError("Give the menu a title.");
    input.focus();
  };
  onEnter(input, submit);
  dialog.body.append(mealField("Title", input));
  dialog.button("Cancel", () => dialog.close(null));
  dialog.button("Save menu", submit, { primary: true });
  input.select();
  input.focus();
  return dialog.closed;
}

export interface MenuChoice {
  readonly menuId: string;
  readonly startDate: string;
  /** The meals that are there go to the trash. */
  readonly replace: boolean;
}

export interface ApplyMenuDialogOptions {
  /**
   * The first one is chosen at the start; with an empty list the dialog only has a Close button.
   */
  readonly menus: readonly MenuEntry[];
  readonly startDate: string;
  /** Tells what a choice would do, and does nothing. */
  readonly preview: (choice: MenuChoice) => Promise<MenuResult>;
}

/** Asks which menu to plan and from which day on, and shows what that does. Null when cancelled. */
export function showApplyMenuDialog(options: ApplyMenuDialogOptions): Promise<MenuChoice | null> {
  const dialog = openMealDialog<MenuChoice>({
    heading: "Apply menu",
    subtitle:
      "Plans each line of the menu from the start date. A slot that already has a meal is left alone unless you replace the week.",
    width: "520px",
  });
  const [first] = options.menus;
  // Nobody keeps the form: it lives on through its listeners and answers through `dialog.close`.
  // Starting with the first menu means it has a menu id from the beginning.
  if (first) new ApplyMenuForm(dialog, options, first.id);
  else {
    const text = "No menus yet. Use “Save week as menu” on a planned week first.";
    dialog.body.append(buildElement("p", { class: "mp-pick-empty", text }));
    dialog.button("Close", () => dialog.close(null)).focus();
  }
  return dialog.closed;
}

const NO_START = "Choose a start date.";

class ApplyMenuForm {
  private readonly list = new PickList({ label: "Menu", onPick: (id) => this.chooseMenu(id) });
  private readonly date: DateInput;
  private readonly replace = buildElement("input", {
    type: "checkbox",
    id: "mp-menu-replace",
    "aria-label": "Replace existing meals",
  });
  private readonly status = buildElement("p", { class: "mp-status", "aria-live": "polite" });
  private readonly warnings = buildElement("ul", { class: "mp-warnings", hidden: true });
  /** Counts the questions. The answer to an earlier one is dropped. */
  private asked = 0;
  /**
   * Null before the first answer, after a failed preview and while the start date is not a date
   * key. `submit` then has no count to go by.
   */
  private result: MenuResult | null = null;

  constructor(
    private readonly dialog: MealDialogHandle<MenuChoice>,
    private readonly options: ApplyMenuDialogOptions,
    private menuId: string,
  ) {
    this.date = mealDate(options.startDate, "Start date", () => void this.showPreview());
    this.replace.addEventListener("change", () => void this.showPreview());
    this.list.element.classList.add("mp-pick--short");
    dialog.body.append(
      mealField("Menu", this.list.element),
      mealRow(
        mealField("Start on", this.date.element),
        mealField(
          "Existing meals",
          buildElement("label", { class: "kit-check mp-check" }, this.replace, "Replace existing meals in this week"),
        ),
      ),
      this.status,
      this.warnings,
    );
    dialog.button("Cancel", () => dialog.close(null));
    dialog.button("Apply", () => this.submit(), { primary: true });
    // Comes after `date` is set, because the first preview already reads it through `choice`.
    this.chooseMenu(menuId);
    this.list.focus();
  }

  private get choice(): MenuChoice {
    return { menuId: this.menuId, startDate: this.date.value, replace: this.replace.checked };
  }

  private chooseMenu(id: string): void {
    this.menuId = id;
    this.list.show(this.options.menus, id);
    void this.showPreview();
  }

  private async showPreview(): Promise<void> {
    // Taken once, before the wait, so that the answer is worded with the checkbox as it stood when
    // the question was asked.
    const { choice } = this;
    // Two quick picks ask questions 1 and 2. If 1 answers last, 1 is no longer `asked` and its
    // result or error is dropped. An invalid date raises the number too, so a late answer can't
    // overwrite its message.
    const question = ++this.asked;
    // Reads the warnings from `result`, which therefore has to be set before each call. Leaving
    // out the error clears the former one.
    const show = (status: string, error = "") => {
      this.status.textContent = status;
      this.dialog.setError(error);
      const warnings = this.result?.warnings ?? [];
      this.warnings.replaceChildren(...warnings.map((text) => buildElement("li", { text })));
      this.warnings.hidden = warnings.length === 0;
    };
    if (!isDateKey(choice.startDate)) {
      this.result = null;
      show(NO_START);
      return;
    }
    this.status.textContent = "Checking…";
    try {
      const result = await this.options.preview(choice);
      if (question !== this.asked) return;
      this.result = result;
      show(formatMenuPreview(result, choice.replace));
    } catch (error) {
      if (question !== this.asked) return;
      this.result = null;
      show("", failureMessage("The menu could not be read.", error));
    }
  }

  private submit(): void {
    if (!this.date.reportValidity()) return;
    const { choice, result } = this;
    // The caller plans from this date, so a value that passed the control's own check must still
    // be a date key.
    if (!isDateKey(choice.startDate)) {
      this.dialog.setError(NO_START);
      this.date.element.focus();
    } else if (result?.toCreate === 0 && !choice.replace) {
      // Only a count of exactly 0 with the box unticked stops here; a choice to replace, or one
      // without a count, goes through.
      this.dialog.setError("Nothing to add — every slot in the menu is already taken.");
    } else this.dialog.close(choice);
  }
}

/** "3 to add · 1 skipped (slot taken) · 14 Sep – 20 Sep" */
export function formatMenuPreview(result: MenuResult | null, replace: boolean): string {
  if (!result) return "";
  const { toCreate, private: isPrivate, skipped, replaced, warnings, from, to } = result;
  // A part whose condition fails is false and is filtered out. With 3 to add, 1 skipped, no
  // warnings and `replace` off, three of the five parts remain. `replace` also decides between the
  // Trash part and the skipped part, so they never appear together.
  return [
    `${toCreate} to add${isPrivate ? ", private like the menu" : ""}`,
    replace && replaced.length > 0 && `${countOf(replaced.length, "existing meal")} will be moved to Trash`,
    !replace && skipped.length > 0 && `${skipped.length} skipped (slot taken)`,
    warnings.length > 0 && countOf(warnings.length, "warning"),
    `${mealShortDate(from)} – ${mealShortDate(to)}`,
  ]
    .filter(Boolean)
    .join(" · ");
}

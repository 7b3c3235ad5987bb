/*
 * Asks how much of one ingredient there is and answers with its line, the quantity and the unit;
 * the scaling itself is left to the caller. The dialog offers the lines that have an amount, and
 * its form works out the factor anew at each change, to show it as a hint and to check it before
 * closing. Apart from the dialog, `followScaledLine` finds the chosen ingredient again in an
 * edited recipe. Both count lines through all components, those without an amount included, so a
 * line number means the same in either.
 */
import { buildElement } from "../../../ui/kit/build-element";
import {
  fillMealSelect,
  type MealDialogHandle,
  mealField,
  mealInput,
  mealRow,
  mealSelect,
  onEnter,
  openMealDialog,
} from "../../../ui/meals/dialogs/meal-dialog";
import { PickList } from "../../../ui/meals/dialogs/pick-list";
import { parseNumberText, showNumber } from "../../../ui/note/properties/number-text";
import type { IngredientLine } from "../../../ui/records/meals/ingredient-line";
import { formatQuantity, parseQuantityNumber } from "../../../ui/records/meals/quantities";
import { type ScaleFactor, scaleFactorForIngredient } from "../../../ui/records/meals/unit-conversion";
import { unitById, unitsOfClass } from "../../../ui/records/meals/units";
import type { IngredientScale, RecipeView } from "../../../ui/vault/meals/contracts/recipe-view";

/** How much of one ingredient the cook has. */
export type ScaleByChoice = Required<IngredientScale>;

export interface ScaleByOptions {
  readonly view: RecipeView;
  /**
   * The choice made before, if there is one; the form starts with its line, amount and unit.
   */
  readonly current: ScaleByChoice | null;
}

interface ScalableLine {
  /**
   * The place among all lines of the recipe, not among those on offer. It becomes the `line` of
   * the choice.
   */
  readonly index: number;
  readonly line: IngredientLine;
  readonly group: string | null;
}

/** Asks how much there is of one ingredient. Null when cancelled. */
export function showScaleByIngredientDialog(options: ScaleByOptions): Promise<ScaleByChoice | null> {
  const dialog = openMealDialog<ScaleByChoice>({
    heading: "Scale by ingredient",
    subtitle: "Enter how much of one ingredient you have; everything else scales to match.",
    width: "520px",
  });
  const lines = scalableLines(options.view);
  // The line chosen before may have lost its amount since; then the first one on offer is taken.
  // Undefined only when there is none at all.
  const first = lines.find(({ index }) => index === options.current?.line) ?? lines[0];
  if (first) new ScaleByForm(dialog, options, lines, first);
  else {
    const text = "No ingredient line has a quantity to scale from.";
    dialog.body.append(buildElement("p", { class: "mp-pick-empty", text }));
    dialog.button("Close", () => dialog.close(null)).focus();
  }
  return dialog.closed;
}

/** The ingredients with an amount, counted among all. */
export function scalableLines({ components }: RecipeView): readonly ScalableLine[] {
  // The lines are numbered before they are filtered. With salt to taste at 0 and 300 g flour at 1,
  // flour alone is left and keeps the 1. A missing amount counts as 0 and drops out, as no factor
  // can be had from it.
  return components
    .flatMap(({ heading, lines }) => lines.map(({ line }) => ({ line, group: heading })))
    .map((entry, index) => ({ ...entry, index }))
    .filter(({ line }) => (line.quantity?.value ?? 0) > 0);
}

/** The choice in a recipe that was changed: the ingredient may stand in another line. Null when it is gone. */
export function followScaledLine(choice: ScaleByChoice, before: RecipeView, now: RecipeView): ScaleByChoice | null {
  const [old, names] = [before, now].map(({ components }) =>
    components.flatMap(({ lines }) => lines.map(({ line }) => line.name)),
  ) as [string[], string[]];
  const name = old[choice.line];
  // A line that still has its name is kept even if others now share it. A choice beyond the end of
  // the old recipe is handed back as it is.
  if (name === undefined || names[choice.line] === name) return choice;
  // The dough has flour, and so has the table it is rolled on.
  const distanceOf = (line: number) => Math.abs(line - choice.line);
  // The nearest line of that name wins: flour that was at 3 and is now at 1 and 6 is followed to
  // 1. At equal distance the earlier line wins, as the sort keeps their order.
  const [line] = names
    .flatMap((other, index) => (other === name ? [index] : []))
    .sort((a, b) => distanceOf(a) - distanceOf(b));
  if (line !== undefined) return { ...choice, line };
  // Somebody may only be writing its name anew.
  return names.length === old.length ? choice : null;
}

class ScaleByForm {
  private readonly list = new PickList({ label: "Ingredient", onPick: (id) => this.choose(this.lineOf(id)) });
  private readonly amount = mealInput({ ariaLabel: "Amount you have" });
  private readonly unit = mealSelect([], "", "Unit");
  private readonly hint = buildElement("p", { class: "mp-status", role: "status" });

  constructor(
    private readonly dialog: MealDialogHandle<ScaleByChoice>,
    private readonly options: ScaleByOptions,
    private readonly lines: readonly ScalableLine[],
    private chosen: ScalableLine,
  ) {
    this.list.element.classList.add("mp-pick--short");
    this.amount.inputMode = "decimal";
    this.amount.addEventListener("input", () => this.showFactor());
    onEnter(this.amount, () => this.submit());
    this.unit.addEventListener("change", () => this.showFactor());
    dialog.body.append(
      mealField("Ingredient", this.list.element),
      mealRow(mealField("Amount you have", this.amount), mealField("Unit", this.unit)),
      this.hint,
    );
    dialog.button("Cancel", () => dialog.close(null));
    dialog.button("Scale", () => this.submit(), { primary: true });
    // Fills the list, the units and the amount, and puts the focus there, so it comes after the
    // fields have been added.
    this.choose(chosen);
  }

  private lineOf(id: string): ScalableLine {
    return this.lines.find(({ index }) => String(index) === id) ?? this.chosen;
  }

  private choose(chosen: ScalableLine): void {
    const { current } = this.options;
    const { line, index } = chosen;
    // An amount given before belongs to its own line only. Other lines start with what the recipe
    // uses.
    const known = current?.line === index ? current : null;
    this.chosen = chosen;
    this.list.show(
      this.lines.map(({ index: id, line: { name, raw, quantity, unit }, group }) => ({
        id: String(id),
        title: name || raw,
        meta: `recipe uses ${formatQuantity(quantity, unit)}`,
        group,
      })),
      String(index),
    );
    const choices = unitChoices(line);
    // No unit is the empty string in the select; `factor` and `submit` turn it back into null.
    fillMealSelect(this.unit, choices, (known ? known.unit : line.unit) ?? "");
    this.unit.disabled = choices.length === 1;
    const quantity = known?.quantity ?? line.quantity?.value;
    // At most three decimals, without zeros at the end: 2.5 stays "2.5" and 0.66667 becomes
    // "0.667". Setting the value fires no input event, so `showFactor` is called by hand below.
    this.amount.value = quantity === undefined ? "" : showNumber(Number(quantity.toFixed(3)));
    this.showFactor();
    this.amount.focus();
    this.amount.select();
  }

  private get quantity(): number {
    // Plain numbers are tried first. Text that neither parser can read ends as NaN.
    const number = parseNumberText(this.amount.value);
    // Recipes also write "1½".
    return Number.isNaN(number) ? (parseQuantityNumber(this.amount.value) ?? Number.NaN) : Number(number);
  }

  private get factor(): ScaleFactor {
    return scaleFactorForIngredient(this.chosen.line, this.quantity, this.unit.value || null);
  }

  private showFactor(): void {
    const { factor } = this;
    const { servings, yieldUnit } = this.options.view;
    // An error from an earlier press on "Scale" is about an amount that has changed since.
    this.dialog.setError("");
    this.hint.classList.toggle("mp-warning", factor.factor === null);
    if (factor.factor === null) {
      // An empty field gets no reason here; `submit` does show it.
      this.hint.textContent = this.amount.value === "" ? "" : factor.reason;
      return;
    }
    // 4 servings at a factor of 1.5 read "≈6 servings". Without servings in the recipe this part
    // is left out.
    const makes = servings ? ` · ≈${Number((servings * factor.factor).toFixed(1))} ${yieldUnit ?? "servings"}` : "";
    this.hint.textContent = `Everything scales ×${Number(factor.factor.toFixed(2))}${makes}.`;
  }

  private submit(): void {
    // Enter leads here as well, so the factor is worked out again. Without one the dialog stays
    // open with the reason.
    const { factor } = this;
    if (factor.factor === null) {
      this.dialog.setError(factor.reason);
      this.amount.focus();
    } else {
      this.dialog.close({
        line: this.chosen.index,
        quantity: this.quantity,
        unit: this.unit.value || null,
      });
    }
  }
}

/** The ingredient's own unit, and those that it can be converted from. */
function unitChoices({ unit, unitClass }: IngredientLine) {
  const own = unitById(unit);
  const isMeasured = unitClass === "mass" || unitClass === "volume";
  // Units of the same class can stand in for each other, mass for mass and volume for volume.
  // Anything else has its own unit as the single choice, for which `choose` disables the select.
  const others = isMeasured ? unitsOfClass(unitClass).filter(({ id }) => id !== unit) : [];
  return [
    { value: unit ?? "", label: own?.plural ?? "pieces" },
    ...others.map(({ id, plural }) => ({ value: id, label: plural })),
  ];
}

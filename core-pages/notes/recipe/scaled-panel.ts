/*
 * Shows the ingredients of a scaled or converted recipe in a section of its own, with a button to
 * save them as a copy. The caller hands the whole state to `draw`, which builds the contents anew
 * and keeps nothing between calls but the element. Saving goes out through the callback, and its
 * progress comes back as `isSaving` with the next drawing. The line under the title is put
 * together from the factor, the servings, the source ingredient and the unit system.
 */
import { buildElement } from "../../../ui/kit/build-element";
import { formatQuantity } from "../../../ui/records/meals/quantities";
import type { UnitSystem } from "../../../ui/records/meals/unit-conversion";
import type { RecipeView } from "../../../ui/vault/meals/contracts/recipe-view";

export interface ScaledPanelState {
  readonly view: RecipeView | null;
  readonly unitSystem: UnitSystem;
  readonly isSaving: boolean;
}

/** The ingredients as they would be, beside a text that stays as it is. */
export class ScaledPanel {
  readonly element = buildElement("section", { class: "recipe-scaled", hidden: true });

  constructor(private readonly save: () => void) {}

  draw({ view, unitSystem, isSaving }: ScaledPanelState): void {
    const { element } = this;
    // With a factor of 1 and no conversion the panel would only repeat the recipe. A conversion
    // alone is enough to show it.
    element.hidden = !view || (view.factor === 1 && !view.isConverted) || view.components.length === 0;
    if (!view || element.hidden) {
      element.replaceChildren();
      return;
    }
    const isScaled = view.factor !== 1;
    // Has to be asked before the children are replaced, since the focus is lost with the old
    // button. The new one gets it at the end.
    const hadFocus = element.contains(document.activeElement);
    const button = buildElement("button", {
      type: "button",
      class: "recipe-scaled-save",
      text: isSaving ? "Saving…" : "Save scaled copy",
      disabled: isSaving,
      onClick: () => this.save(),
    });
    element.replaceChildren(
      buildElement("h3", {
        class: "recipe-scaled-title",
        text: isScaled ? "Scaled ingredients" : "Converted ingredients",
      }),
      buildElement("p", { class: "recipe-scaled-sub", text: describeScale(view, unitSystem) }),
      buildElement(
        "div",
        { class: "recipe-scaled-lines" },
        view.components.flatMap(({ heading, lines }) => [
          heading && buildElement("h4", { class: "recipe-scaled-group", text: heading }),
          ...lines.map(({ text, scaled, line }) =>
            buildElement(
              "p",
              { class: "recipe-scaled-line" },
              text,
              isScaled && !scaled && line.raw && buildElement("span", { class: "is-unscaled", text: "unscaled" }),
            ),
          ),
        ]),
      ),
      buildElement("p", { class: "recipe-scaled-foot" }, "Shown here only — your recipe is unchanged. ", button),
    );
    if (hadFocus) button.focus();
  }
}

/** "×1.5 · ≈6 servings from 4 · from 300 g flour · metric" */
function describeScale(view: RecipeView, unitSystem: UnitSystem): string {
  const { factor, servings, targetServings, yieldUnit, scaleBy } = view;
  // Servings that follow from the amount of an ingredient are marked as approximate.
  const about = scaleBy ? "≈" : "";
  // Parts that do not apply are falsy and get filtered out. A recipe that is only converted has a
  // factor of 1, so both parts with the factor drop out.
  return [
    factor !== 1 && `×${Number(factor.toFixed(2))}`,
    factor !== 1 && targetServings && `${about}${targetServings} ${yieldUnit ?? "servings"} from ${servings}`,
    scaleBy && describeSource(view, scaleBy),
    unitSystem,
  ]
    .filter(Boolean)
    .join(" · ");
}

function describeSource({ components }: RecipeView, { line, quantity, unit }: NonNullable<RecipeView["scaleBy"]>) {
  // `line` counts through all components, as in `scalableLines`, so they are joined before it is
  // looked up. A line that is not there reads "ingredient".
  const source = components.flatMap(({ lines }) => lines)[line]?.line;
  const name = source?.name || source?.raw || "ingredient";
  return `from ${formatQuantity({ value: quantity }, unit)} ${name}`.replace(/\s+/g, " ");
}

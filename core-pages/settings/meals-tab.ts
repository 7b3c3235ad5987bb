/*
 * Builds the settings tab for meal planning. Small helpers tie one key of the settings to one row,
 * and each control writes just its own key through `changeSettings`. The chip lists and the first
 * day of the week also follow changes made elsewhere, by a subscription that lasts until the tab
 * is destroyed. The sections are shown before the vault's templates are read, and the template row
 * is added below them afterwards.
 */
import { jsonEqual } from "../../shared/json/values";
import { buildElement } from "../../ui/kit/build-element";
import {
  createSettingsRow,
  createSettingsSection,
  createSettingsSelect,
  createSettingsSwitch,
} from "../../ui/kit/settings/controls";
import {
  FIXED_AISLES,
  MAX_AISLES,
  MAX_MEAL_SLOTS,
  MAX_STAPLES,
  MEAL_PLANNING_DEFAULTS,
  type MealPlanningSettings,
  STAPLES_MODE_OPTIONS,
} from "../../ui/records/meals/planning-settings";
import { mealSlotLabel } from "../../ui/records/meals/slots";
import { type ChipList, createChipList } from "../../ui/shell/settings/chip-list";
import { createFolderInput } from "../../ui/shell/settings/folder-input";
import { lastingKeyOf } from "../../ui/shell/workspace-vault";
import { getSettings, onChange } from "../../ui/vault/settings/settings";
import type { MountedTab, SettingsPagePorts, SettingsTabContent } from "./tab";
import { listVaultTemplates, templateSelectOptions } from "./template-options";
import { changeSettings } from "./values";

const UNITS = [
  { value: "metric", label: "Metric" },
  { value: "imperial", label: "Imperial" },
];
/**
 * Source units tell US from UK, where the unit system above has a single “imperial”: a pint, for
 * one, is not the same volume in both.
 */
const SOURCES = [
  { value: "us", label: "US" },
  { value: "uk", label: "UK" },
  { value: "metric", label: "Metric" },
];

export const mealsTab: SettingsTabContent = {
  isEager: true,
  followsSettings: true,
  mount: renderMealPlanningSection,
};

async function renderMealPlanningSection(container: HTMLElement, page: SettingsPagePorts): Promise<MountedTab> {
  // The settings as they are on mount, good for first values only. Code that runs after a change
  // asks `getSettings()` again.
  const settings = getSettings().mealPlanning;
  // Kept by key, so that the subscription can compare each list with its own setting and `destroy`
  // can dispose of them.
  const chipLists = new Map<"slots" | "aisles" | "staples", ChipList>();
  const write = (mealPlanning: Partial<MealPlanningSettings>) => changeSettings({ mealPlanning });
  const folder = (
    label: string,
    description: string,
    key: "recipeFolder" | "mealFolder" | "shoppingFolder" | "ingredientFolder" | "menuFolder",
  ) => {
    // The default folder goes in next to the current one. The callback may use `control`, as it
    // runs only after the input has been created and assigned.
    const control = createFolderInput(page.data, settings[key], MEAL_PLANNING_DEFAULTS[key], (value) => {
      write({ [key]: value });
      // What can't be a folder isn't taken, and the field says so by showing what holds.
      control.querySelector("input")!.value = getSettings().mealPlanning[key];
    });
    return createSettingsRow(label, description, control, { id: `meals-${key}`, keywords: "folder location" });
  };
  const toggle = (
    label: string,
    description: string,
    key: "normaliseUnitsOnImport" | "shoppingProvenance" | "timerSound",
  ) =>
    createSettingsRow(
      label,
      description,
      createSettingsSwitch(settings[key], (value) => write({ [key]: value })),
      { id: `meals-${key}` },
    );
  const choice = (
    label: string,
    description: string,
    key: "unitSystem" | "importSourceSystem" | "staplesMode",
    options: readonly (typeof UNITS)[number][],
  ) =>
    createSettingsRow(
      label,
      description,
      createSettingsSelect(options, settings[key], (value) => write({ [key]: value })),
      { id: `meals-${key}` },
    );
  const list = (
    label: string,
    description: string,
    key: "slots" | "aisles" | "staples",
    options: Omit<Parameters<typeof createChipList>[0], "values" | "onChange" | "ariaLabel">,
  ) => {
    const chips = createChipList({
      ...options,
      ariaLabel: label,
      values: settings[key],
      // Writes first and then reads back, so the chips show the stored list even where it differs
      // from the one handed over.
      onChange(values) {
        write({ [key]: values });
        chips.setValues(getSettings().mealPlanning[key]);
      },
    });
    chipLists.set(key, chips);
    return createSettingsRow(label, description, chips, { id: `meals-${key}` });
  };
  const firstDay = buildElement("span");
  // The day belongs to the general settings, so it is shown here as text with a link to the tab
  // that changes it. Any value other than “monday” reads as Sunday.
  const showFirstDay = () => {
    firstDay.textContent = getSettings().general.weekStart === "monday" ? "Monday" : "Sunday";
  };
  showFirstDay();
  // The meal settings as the subscription last saw them, against which the next change is
  // measured.
  let shown = settings;
  const stopFollowing = onChange(({ mealPlanning }) => {
    // It is changed in another tab of this page.
    showFirstDay();
    // A chip that is added or removed writes the whole list, with what another device has put there meanwhile.
    for (const [key, chips] of chipLists) {
      // Compared by content, so a list is set anew only if it has changed itself. Switching the
      // timer sound, for instance, leaves the chips of all three lists alone.
      if (!jsonEqual(mealPlanning[key], shown[key])) chips.setValues(mealPlanning[key]);
    }
    // Moves on after the loop; doing it before would compare the new settings with themselves, and
    // no list would follow.
    shown = mealPlanning;
  });
  const weekStart = buildElement(
    "span",
    { class: "settings-with-unit" },
    firstDay,
    buildElement("button", {
      type: "button",
      class: "settings-link",
      text: "Change in General",
      onClick: () => page.openTab("general"),
    }),
  );
  container.replaceChildren(
    createSettingsSection(
      "Folders",
      folder("Recipes", "Where New → Recipe and imported recipes are created.", "recipeFolder"),
      folder("Meals", "One note per planned meal.", "mealFolder"),
      folder("Shopping lists", "", "shoppingFolder"),
      folder("Ingredients", "Optional ingredient notes with aisle and aliases.", "ingredientFolder"),
      folder("Menus", "Reusable weeks saved from the planner.", "menuFolder"),
    ),
    createSettingsSection(
      "Planner",
      list("Meal slots", "Rows in the planner and the options for a meal’s slot. Drag to reorder.", "slots", {
        max: MAX_MEAL_SLOTS,
        placeholder: "Add slot",
        labelFor: mealSlotLabel,
      }),
      createSettingsRow("Week starts on", "Shared with Journal and Calendar.", weekStart),
    ),
    createSettingsSection(
      "Units & import",
      choice("Unit system", "Used for display and as the target when importing.", "unitSystem", UNITS),
      toggle(
        "Normalise units on import",
        "Converts mass and large volumes in imported recipes. tsp and tbsp are never converted.",
        "normaliseUnitsOnImport",
      ),
      choice(
        "Assume source units are",
        "When a recipe page does not say. You can override this on each import.",
        "importSourceSystem",
        SOURCES,
      ),
    ),
    createSettingsSection(
      "Shopping lists",
      list("Aisle order", "Section order in generated lists. Other and Extra are always last.", "aisles", {
        fixed: FIXED_AISLES,
        max: MAX_AISLES,
        placeholder: "Add aisle",
      }),
      list("Staples", "Ingredients you always have. Also set per ingredient note.", "staples", {
        max: MAX_STAPLES,
        placeholder: "Add staple",
      }),
      choice("Staples in lists", "", "staplesMode", STAPLES_MODE_OPTIONS),
      toggle("Show which recipes need each item", "Adds the recipe titles after each line.", "shoppingProvenance"),
    ),
    createSettingsSection(
      "Cook mode",
      toggle("Timer sound", "Play a short beep when a step timer ends. The timer always flashes.", "timerSound"),
    ),
  );
  // Waits for the vault only now, with the other sections already in place, so a slow listing
  // holds up this one row. The current template is handed over along with those found.
  const options = templateSelectOptions(settings.recipeTemplate, await listVaultTemplates(page.data), "recipe");
  // A chosen template is stored under the key from `lastingKeyOf`, not under the id of the option.
  // Choosing none stores null.
  const template = createSettingsSelect(options, settings.recipeTemplate ?? "", async (id) =>
    write({ recipeTemplate: id ? await lastingKeyOf(page.data, id) : null }),
  );
  container.append(
    createSettingsSection("Templates", createSettingsRow("Recipe template", "Applied by New → Recipe.", template)),
  );
  return {
    // The subscription ends before the chip lists are disposed of, so that a late change can't set
    // values on a list that is gone.
    destroy() {
      stopFollowing();
      for (const chips of chipLists.values()) chips.dispose();
    },
  };
}

/*
 * Builds the toolbar menus that choose which day groups show, which field colours the results and
 * which field sizes them. The choices come from the built-in priority and status, the defined
 * properties and, for sizes, the values in the view's rows. Each pick closes its menu and writes
 * to the active view through `editActiveView`; colour and size share `openOptionMenu`, which
 * differs only by the option it stores.
 */
import { asPlainObject } from "../../../shared/json/values";
import { buildElement } from "../../kit/build-element";
import { propertyValueColors } from "../../note/properties/field-specs";
import { propertyKindOf } from "../../note/properties/kinds";
import { listOptionsOf } from "../../note/properties/list-options";
import { propertiesIn } from "../../note/properties/listed-properties";
import { valueNamed } from "../../note/properties/plain-data";
import { propertyFieldContext } from "../../note/properties/services";
import { PRIORITIES, TASK_STATUSES } from "../../note/types/builtins";
import { displayText } from "../../search/formulas/values";
import type { FieldChoice } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { propertyNameOf } from "../group-values";
import { dropdownHeading, dropdownItem, openDropdown } from "../menus/dropdown";

const DAY_GROUPS: readonly (readonly [mode: string, label: string])[] = [
  ["show", "Show all day groups"],
  ["hideEmpty", "Hide empty day groups"],
  ["hideAll", "Hide all day groups"],
];

/** Which days of a list by due date have a group. */
export function openDayGroupsMenu(view: SearchView, event: Event): void {
  // A view without a stored mode counts as "show", so that entry is marked.
  const current = asPlainObject(view.active.group)["dayGroupMode"] ?? "show";
  openDropdown(view, { anchor: event, label: "Day groups" }, (menu) => [
    dropdownHeading("Day groups"),
    DAY_GROUPS.map(([mode, text]) =>
      dropdownItem({
        text,
        active: mode === current,
        onClick: () => {
          menu.close();
          // The mode lives inside the group setting. A view that isn't grouped is returned
          // unchanged, as there is nothing to hold it.
          view.editActiveView((active) =>
            active.group ? { ...active, group: { ...active.group, dayGroupMode: mode } } : active,
          );
        },
      }),
    ),
  ]);
}

/** The fields whose values have colours. The first choice is none. */
export function listColourByChoices(): FieldChoice[] {
  const { definitions } = propertyFieldContext();
  // Only kinds with options can be listed, and the `custom:` prefix marks the key as a defined
  // property. An empty label falls back to the name.
  const lists = Object.entries(definitions).flatMap(([name, definition]) =>
    propertyKindOf(definition).hasOptions ? [{ key: `custom:${name}`, label: definition.label || name }] : [],
  );
  const choices = [{ key: "priority", label: "Priority" }, { key: "status", label: "Status" }, ...lists];
  // The null key stands for no colouring and skips the filter; the other fields need at least one
  // value with a colour.
  return [{ key: null, label: "None" }, ...choices.filter(({ key }) => canColourBy(key))];
}

export function canColourBy(key: string): boolean {
  return coloursOf(key).length > 0;
}

/**
 * Gives one colour for each value that has one, in the order of the values. Priority and status
 * take their fixed lists, other keys the options of their definition.
 */
function coloursOf(key: string): string[] {
  const context = propertyFieldContext();
  const name = propertyNameOf(key);
  const builtin: readonly string[] = key === "priority" ? PRIORITIES : key === "status" ? TASK_STATUSES : [];
  const values =
    builtin.length > 0 ? builtin : listOptionsOf(valueNamed(context.definitions, name)).map(({ value }) => value);
  // The background wins over the text colour. A value with neither yields an empty array, which
  // `flatMap` drops, so the result can be shorter than the list of values.
  return values.flatMap((value) => {
    const colors = propertyValueColors(name, value, context);
    return colors?.bg || colors?.color || [];
  });
}

/** The fields that can tell how large a card is. The first choice is its content. */
export function listSizeByChoices(view: SearchView): FieldChoice[] {
  const { definitions } = propertyFieldContext();
  const defined = Object.entries(definitions).flatMap(([name, definition]) => {
    const { hasOptions, conditions } = propertyKindOf(definition);
    return hasOptions || conditions === "number" ? [{ key: `custom:${name}`, label: definition.label || name }] : [];
  });
  // Finds undefined properties that hold a number in some row. A single such value is enough: "12"
  // in one row and "soon" in another still offers the field. The set keeps a name from being
  // listed twice.
  const numeric = new Set<string>();
  for (const row of view.rows) {
    for (const [name, value] of propertiesIn(row)) {
      if (valueNamed(definitions, name) || numeric.has(name)) continue;
      // `Number("")` is 0, so blank text has to be ruled out before the numeric test.
      const text = displayText(value).trim();
      if (text !== "" && Number.isFinite(Number(text))) numeric.add(name);
    }
  }
  return [
    { key: null, label: "Content" },
    { key: "priority", label: "Priority" },
    { key: "status", label: "Status" },
    ...defined,
    ...[...numeric].map((name) => ({ key: `custom:${name}`, label: name })),
  ];
}

export function openColourByMenu(view: SearchView, event: Event): void {
  openOptionMenu(view, event, {
    heading: "Colour by",
    option: "colorBy",
    class: "quimbel-search-color-by-item",
    choices: listColourByChoices(),
    withSwatch: true,
  });
}

export function openSizeByMenu(view: SearchView, event: Event): void {
  openOptionMenu(view, event, { heading: "Size by", option: "sizeBy", choices: listSizeByChoices(view) });
}

interface OptionMenu {
  readonly heading: string;
  readonly option: "colorBy" | "sizeBy";
  readonly class?: string;
  readonly choices: readonly FieldChoice[];
  readonly withSwatch?: boolean;
}

function openOptionMenu(view: SearchView, event: Event, menuOptions: OptionMenu): void {
  const { heading, option, choices, withSwatch = false } = menuOptions;
  const stored = asPlainObject(view.active.options)[option];
  // Stored and offered keys are both passed through `propertyNameOf` before they are compared, so
  // two spellings that it maps to one name mark the same entry. A missing, empty or non-text
  // setting marks the null choice.
  const current = typeof stored === "string" && stored !== "" ? propertyNameOf(stored) : null;
  openDropdown(view, { anchor: event, label: heading }, (menu) => [
    dropdownHeading(heading),
    choices.map(({ key, label }) =>
      dropdownItem(
        {
          text: label,
          active: (key === null ? null : propertyNameOf(key)) === current,
          ...(menuOptions.class && { class: menuOptions.class }),
          attributes: { [option === "colorBy" ? "data-color-by-key" : "data-size-by-key"]: key ?? "" },
          onClick: () => {
            menu.close();
            view.editActiveView((active) => {
              // Takes the old setting out first. The null choice then leaves no entry for it at
              // all, while the other options are kept.
              const { [option]: _, ...others } = asPlainObject(active.options);
              return { ...active, options: key === null ? others : { ...others, [option]: key } };
            });
          },
        },
        withSwatch && buildSwatch(key === null ? [] : coloursOf(key)),
      ),
    ),
  ]);
}

const SHOWN_COLOURS = 4;

function buildSwatch(colours: readonly string[]): HTMLElement {
  const swatch = buildElement("span", { class: "quimbel-search-color-by-swatch", "aria-hidden": "true" });
  swatch.classList.toggle("quimbel-search-color-by-swatch--none", colours.length === 0);
  // Repeats are removed before the cut, so the swatch shows up to four different colours.
  const shown = [...new Set(colours)].slice(0, SHOWN_COLOURS);
  const step = 100 / Math.max(1, shown.length);
  // Each colour starts where the one before ends, which gives hard stripes instead of a blend. Two
  // colours make a step of 50: the first runs from 0% to 50%, the second from 50% to 100%.
  const stops = shown.map((colour, index) => `${colour} ${index * step}% ${(index + 1) * step}%`);
  if (shown.length > 0) swatch.style.background = `linear-gradient(90deg, ${stops.join(", ")})`;
  return swatch;
}

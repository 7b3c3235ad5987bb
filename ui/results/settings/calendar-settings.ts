/*
 * Lets people choose which fields supply a calendar entry's dates, label, all-day flag and
 * description, and stores the choice in the active view's options. The selects and the description
 * picker take their entries from `listCalendarFieldChoices` and write through `setCalendarOption`,
 * which merges one change into what is stored. Stored keys pass through `choiceKeyOf` before they
 * are matched with choices, so that either way of naming a property finds its entry.
 */
import { asPlainObject } from "../../../shared/json/values";
import { buildElement } from "../../kit/build-element";
import { valueTypeOf } from "../../note/properties/kinds";
import { valueNamed } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { type CalendarOptions, normalizeCalendarOptions } from "../../records/search/view-options";
import { compareInLocale } from "../../search/relations/columns";
import { BUILTIN_COLUMNS } from "../columns/builtin-columns";
import type { SearchView } from "../contract/view";
import { fieldKeyOf, listAvailableFields } from "../fields/available-fields";
import type { AvailableField } from "../fields/contracts";
import { editOptions, propertyActions } from "../fields/fields-picker";
import { PropertyPicker } from "../fields/property-picker";
import { propertyNameOf } from "../group-values";
import { dropdownHeading, openDropdown } from "../menus/dropdown";
import "./settings.css";

export type CalendarFieldKind = "date" | "text" | "boolean";

/**
 * Candidates for any kind: `calendarFieldKind` still decides whether each of them fits the kind
 * asked for.
 */
const TEXT_KEYS: readonly string[] = ["title", "type", "status", "priority", "tags", "folder", "filename", "repeat"];

/**
 * `empty` is the text of the choice that unsets the option. With null there is no such choice, so
 * the label field cannot be unset here.
 */
const ROWS: readonly (readonly [
  label: string,
  kind: CalendarFieldKind,
  empty: string | null,
  option: "startField" | "endField" | "titleField" | "allDayField",
])[] = [
  ["Date/time field", "date", "Choose a field…", "startField"],
  ["End field", "date", "None (point item)", "endField"],
  ["Label field", "text", null, "titleField"],
  ["All-day field", "boolean", "Infer from date value", "allDayField"],
];

/** Which fields of a row make its entry in a calendar. */
export function openCalendarSettingsMenu(view: SearchView, event: MouseEvent): void {
  // Read now, because `currentTarget` is null once the event has been dispatched, and the
  // description picker needs the element later.
  const trigger = event.currentTarget as HTMLElement;
  const current = calendarOptionsOf(view);
  openDropdown(
    view,
    { anchor: trigger, label: "Calendar settings", align: "end", class: "quimbel-search-settings-menu" },
    (menu) => [
      dropdownHeading("Calendar settings"),
      ROWS.map(([label, kind, empty, option]) => {
        const select = buildElement(
          "select",
          {
            class: "kit-input quimbel-search-dropdown-select",
            "aria-label": label,
            onChange: () => {
              menu.close();
              // The empty choice becomes `undefined`, which `setCalendarOption` treats as taking
              // the option away.
              setCalendarOption(view, { [option]: select.value || undefined });
            },
          },
          empty !== null && buildElement("option", { value: "", text: empty }),
          listCalendarFieldChoices(view, kind).map((field) =>
            buildElement("option", { value: field.key, text: field.label }),
          ),
        );
        // Set after the options are in place, since a select accepts only a value that one of them
        // has.
        select.value = choiceKeyOf(current[option] ?? "");
        return fieldRow(label, select);
      }),
      fieldRow(
        "Description fields",
        buildElement("button", {
          type: "button",
          class: "kit-button kit-button--secondary kit-button--small",
          text: current.descriptionFields ? `${current.descriptionFields.length} selected…` : "Choose fields…",
          onClick: () => {
            menu.close();
            openDescriptionPicker(view, trigger);
          },
        }),
      ),
      buildElement("p", {
        class: "quimbel-search-dropdown-suggestions",
        text: "Only items with a valid date/time value appear on the calendar.",
      }),
    ],
  );
}

function openDescriptionPicker(view: SearchView, trigger: HTMLElement): void {
  new PropertyPicker({
    trigger,
    openMenu: view.openMenu.bind(view),
    heading: "Calendar description fields",
    description: "Choose the indexed fields shown with each calendar item.",
    items: listCalendarFieldChoices(view, "text"),
    selectedKeys: (calendarOptionsOf(view).descriptionFields ?? []).map(choiceKeyOf),
    allowReorder: true,
    // The list replaces the former one whole, including its order.
    onSelectionChange: (descriptionFields) => setCalendarOption(view, { descriptionFields }),
    ...propertyActions(view),
  });
}

function fieldRow(label: string, control: HTMLElement): HTMLElement {
  return buildElement(
    "div",
    { class: "quimbel-search-ctx-field" },
    buildElement("span", { class: "quimbel-search-ctx-label", text: label }),
    control,
  );
}

function calendarOptionsOf(view: SearchView): CalendarOptions {
  return normalizeCalendarOptions(asPlainObject(view.active.options)["calendar"]);
}

function setCalendarOption(view: SearchView, change: Readonly<Record<string, unknown>>): void {
  // Later spreads win. Stored members come first, then the normalised ones, then the cleared ones.
  // If `endField` was "due" and the change sets it to `undefined`, the first spread brings "due"
  // back and the last one overrides it.
  editOptions(view, ({ calendar, ...others }) => ({
    ...others,
    // What a later version keeps there stays.
    calendar: {
      ...asPlainObject(calendar),
      ...normalizeCalendarOptions({ ...asPlainObject(calendar), ...change }),
      ...cleared(change),
    },
  }));
}

/** Members that were taken away must not come back from what was stored. */
function cleared(change: Readonly<Record<string, unknown>>): Record<string, undefined> {
  // Keeps just the members whose value is `undefined`: from a `startField` of "due" and an
  // `endField` of `undefined`, only `endField` remains.
  return Object.fromEntries(
    Object.entries(change).flatMap(([key, value]) => (value === undefined ? [[key, undefined]] : [])),
  );
}

/** The fields of one kind, by name, with those that the calendar uses now. */
export function listCalendarFieldChoices(view: SearchView, kind?: CalendarFieldKind): AvailableField[] {
  // Keyed by the normalised key, so two spellings of one property give one choice. The first call
  // of `add` for a key wins, and later ones for it are ignored.
  const choices = new Map<string, AvailableField>();
  const labelOf = (key: string) => (key === "allDay" ? "All-day flag" : view.parts.columns.resolve(key).label);
  const add = (given: string, known?: AvailableField) => {
    const key = choiceKeyOf(given.trim());
    // Unset options arrive here as an empty key and are dropped. A key of another kind is dropped
    // as well, even if the calendar uses it now.
    if (key === "" || choices.has(key) || (kind && calendarFieldKind(key) !== kind)) return;
    const isBuiltin = key === "allDay" || BUILTIN_COLUMNS.some((column) => column.key === key);
    choices.set(key, {
      key,
      label: known?.label ?? labelOf(key),
      source: isBuiltin ? "builtin" : "custom",
      inView: known?.inView ?? false,
      definedGlobally: known?.definedGlobally ?? false,
      valueCount: known?.valueCount ?? 0,
      onFilesHere: known?.onFilesHere ?? false,
      selected: known?.selected ?? false,
    });
  };
  for (const { key, isDate } of BUILTIN_COLUMNS) if (isDate && kind !== "text") add(key);
  add("allDay");
  for (const key of TEXT_KEYS) add(key);
  for (const field of listAvailableFields(view)) add(field.key, field);
  const { startField, endField, titleField, allDayField, descriptionFields = [] } = calendarOptionsOf(view);
  // Added last, so that a field in use can still be chosen when none of the lists above names it.
  for (const key of [startField, endField, titleField, allDayField, ...descriptionFields]) add(key ?? "");
  // Equal labels are ordered by key, which keeps their order fixed.
  return [...choices.values()].sort((a, b) => compareInLocale(a.label, b.label) || compareInLocale(a.key, b.key));
}

/** Tables name a property in another way than cards do, and a calendar may have been either. */
function choiceKeyOf(key: string): string {
  // These two are not property names: the empty key means that nothing is chosen, and "allDay" is
  // the calendar's own flag.
  return key === "" || key === "allDay" ? key : fieldKeyOf(key);
}

/**
 * Built-in columns are decided by `isDate` alone, before property definitions are consulted. For
 * other keys only checkbox and date types stand out; the rest, undefined properties included,
 * count as text.
 */
export function calendarFieldKind(key: string): CalendarFieldKind {
  if (key === "allDay") return "boolean";
  const column = BUILTIN_COLUMNS.find((one) => one.key === key);
  if (column) return column.isDate ? "date" : "text";
  const type = valueTypeOf(valueNamed(currentPropertyDefinitions(), propertyNameOf(key)));
  return type === "checkbox" ? "boolean" : type === "date" ? "date" : "text";
}

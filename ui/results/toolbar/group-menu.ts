/*
 * Draws the menu that sets how the active view is grouped: by which field, by what span of time
 * for date fields, and with which groups visible. The drawing callback reads the group setting
 * from the view. Field and date choices both go through `regroup` and close the menu, while the
 * visibility part redraws it in place.
 */
import { asPlainObject } from "../../../shared/json/values";
import { buildElement, type ElementChild } from "../../kit/build-element";
import type { SearchViewDefinition } from "../../records/search/search-config";
import { columnValueType } from "../columns/presentation";
import type { SearchView } from "../contract/view";
import { byColumnNames } from "../fields/column-names";
import { type Dropdown, dropdownHeading, dropdownItem, dropdownSeparator, openDropdown } from "../menus/dropdown";
import { buildGroupVisibility } from "./group-visibility";

const BUCKETS: readonly (readonly [mode: string, label: string])[] = [
  ["relative", "Relative (Today, Yesterday, Previous 7 days…)"],
  ["week", "Week"],
  ["month", "Month"],
  ["year", "Year"],
];

/** Groups the shown view by a field, chooses what dates are gathered by, and shows or hides groups. */
export function openGroupMenu(view: SearchView, event: Event): void {
  openDropdown(view, { anchor: event, label: "Group by", class: "quimbel-search-dropdown--group" }, (menu) => {
    const group = asPlainObject(view.active.group);
    // Without a usable key nothing is grouped: the null choice is marked and the date section is
    // left out.
    const current = typeof group["key"] === "string" && group["key"] ? group["key"] : null;
    const { dateBuckets } = group;
    const choices = byColumnNames(view, view.parts.columns.groupChoices());
    return [
      dropdownHeading("Group by"),
      choices.map(({ key, label }) =>
        dropdownItem({
          text: label,
          active: key === current,
          onClick: () => {
            menu.close();
            // The date setting moves along only between date fields. From "due" by "week" to
            // "created" the week stays; a field of another type starts without it. Other group
            // settings aren't carried over to the new field.
            const kept = key !== null && isDateField(view, key) && dateBuckets ? { dateBuckets } : {};
            regroup(view, () => (key === null ? null : { key, ...kept }));
          },
        }),
      ),
      current !== null && isDateField(view, current) ? buildBuckets(view, menu, current, dateBuckets) : [],
      buildElement(
        "div",
        { class: "quimbel-search-group-visibility" },
        buildGroupVisibility(view, () => menu.redraw()),
      ),
    ];
  });
}

function buildBuckets(view: SearchView, menu: Dropdown, key: string, current: unknown): ElementChild[] {
  // Names the null mode, whose label depends on the field.
  const usual = key === "created" || key === "updated" ? "Day" : key === "due" ? "Upcoming" : "Exact date";
  return [
    dropdownSeparator(),
    dropdownHeading("Grouped by"),
    ([[null, usual], ...BUCKETS] as const).map(([mode, label]) =>
      dropdownItem({
        text: label,
        active: mode === (current || null),
        attributes: { "data-date-buckets": mode ?? "default" },
        onClick: () => {
          menu.close();
          // The null mode is stored as no `dateBuckets` entry at all; the rest of the group
          // setting stays in either case.
          regroup(view, ({ dateBuckets: _, ...group }) => (mode === null ? group : { ...group, dateBuckets: mode }));
        },
      }),
    ),
  ];
}

/**
 * `edit` gets the group as a plain object and returns its replacement, or null to end the
 * grouping. The other settings of the view are copied over.
 */
function regroup(
  view: SearchView,
  edit: (group: Readonly<Record<string, unknown>>) => SearchViewDefinition["group"],
): void {
  view.editActiveView((active) => ({ ...active, group: edit(asPlainObject(active.group)) }));
}

function isDateField(view: SearchView, key: string): boolean {
  return columnValueType(view.parts.columns.resolve(key)) === "date";
}

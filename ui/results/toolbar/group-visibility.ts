/*
 * Builds the controls that hide and show the groups of a view: a section for the grouping menu, a
 * menu for one group, and a menu of the hidden groups. They all read the hidden keys from the view
 * and hand a complete new list to `setHiddenGroups`. The two lists of groups share
 * `buildVisibilityRow` and must be redrawn after a change, because each row acts on the keys it
 * read when it was built.
 */
import { buildElement, type ElementChild } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { openMenu } from "../../kit/menu";
import { propertyValueColors } from "../../note/properties/field-specs";
import { propertyFieldContext } from "../../note/properties/services";
import type { ViewGroup } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { propertyNameOf } from "../group-values";
import { dropdownHeading, dropdownItem, dropdownSeparator, openDropdown } from "../menus/dropdown";

/** What a layout calls its groups. */
export function groupNoun(view: SearchView, count: number): string {
  // A board calls its groups columns. Any count but 1 gives the plural, so callers pass 1 or 2
  // just to pick the form.
  const noun = view.active.type === "board" ? "column" : "group";
  return count === 1 ? noun : `${noun}s`;
}

/** The part of the grouping menu that shows and hides groups. Nothing without groups. */
export function buildGroupVisibility(view: SearchView, redraw: () => void): ElementChild[] {
  const groups = view.groups();
  if (!view.groupBy || groups.length === 0 || !view.canHideGroups()) return [];
  const hidden = view.hiddenGroupKeys();
  const keys = groups.map(({ key }) => key);
  // The view changes first, since the redraw reads the hidden keys again.
  const change = (next: Iterable<string>) => {
    view.setHiddenGroups(next);
    redraw();
  };
  // `next` is a function, so the new list is put together only on a click. The button is disabled
  // when it would change nothing.
  const bulk = (text: string, isEnabled: boolean, next: () => Iterable<string>) =>
    buildElement("button", {
      type: "button",
      class: "kit-button kit-button--quiet kit-button--small quimbel-search-group-visibility-bulk",
      disabled: !isEnabled,
      text,
      onClick: () => change(next()),
    });
  return [
    dropdownSeparator(),
    buildElement(
      "div",
      { class: "quimbel-search-dropdown-heading quimbel-search-dropdown-heading--groups" },
      buildElement("span", { text: view.active.type === "board" ? "Columns" : "Groups" }),
      bulk(
        "Hide all",
        keys.some((key) => !hidden.has(key)),
        () => [...hidden, ...keys],
      ),
      bulk(
        "Show all",
        keys.some((key) => hidden.has(key)),
        () => [...hidden].filter((key) => !keys.includes(key)),
      ),
    ),
    groups.map((group) => buildVisibilityRow(view, group, redraw)),
  ];
}

/**
 * `isDimmed` is false in the menu of hidden groups, where every row starts out hidden and the
 * faded style would tell nothing apart.
 */
function buildVisibilityRow(view: SearchView, group: ViewGroup, redraw: () => void, isDimmed = true): HTMLElement {
  const { key, rows } = group;
  const hidden = view.hiddenGroupKeys();
  const isHidden = hidden.has(key);
  const label = group.label || "No value";
  // The group's key serves as the property value here. Without colours for it there is no swatch;
  // otherwise the background comes before the text colour.
  const colors = propertyValueColors(propertyNameOf(view.groupBy ?? ""), key, propertyFieldContext());
  const swatch = colors && buildElement("span", { class: "quimbel-search-color-by-swatch", "aria-hidden": "true" });
  if (swatch) swatch.style.background = colors.bg || colors.color || "";
  return buildElement(
    "button",
    {
      type: "button",
      class: [
        "quimbel-search-dropdown-item quimbel-search-group-visibility-row",
        isHidden && isDimmed && "quimbel-search-group-visibility-row--hidden",
      ]
        .filter(Boolean)
        .join(" "),
      "data-group-key": key,
      "data-focus-key": `group-${key}`,
      role: "menuitemcheckbox",
      "aria-checked": String(!isHidden),
      title: `${isHidden ? "Show" : "Hide"} ${label}`,
      onClick: () => {
        // Toggles one key and passes on all the others, including those of groups that aren't in
        // the view now. With "a" and "b" hidden, a click on "a" leaves "b"; a click on "c" gives
        // "a", "b" and "c".
        view.setHiddenGroups(isHidden ? [...hidden].filter((other) => other !== key) : [...hidden, key]);
        redraw();
      },
    },
    buildElement("span", { class: "quimbel-search-group-visibility-icon" }, createIcon(isHidden ? "hide" : "show", 14)),
    swatch,
    buildElement("span", { class: "quimbel-search-group-visibility-label", text: label }),
    buildElement("span", { class: "quimbel-search-group-visibility-count", text: String(rows.length) }),
  );
}

/** The menu of one group: it can be hidden. */
export function openColumnMenu(view: SearchView, event: Event, group: ViewGroup): void {
  const anchor = event.currentTarget as HTMLElement;
  openMenu({
    anchor,
    label: `Group options for ${group.label || "No value"}`,
    align: "end",
    entries: [
      {
        label: `Hide ${groupNoun(view, 1)}`,
        icon: "hide",
        // Reads the hidden keys at the moment of choosing, so changes made since the menu opened
        // are kept.
        onSelect: () => view.setHiddenGroups([...view.hiddenGroupKeys(), group.key]),
      },
    ],
  });
}

/** Lists the groups that are hidden, to show them again. It closes with the last one. */
export function openHiddenGroupsMenu(view: SearchView, event: Event): void {
  // A function and not a fixed list, because the answer changes with each row clicked. Hidden keys
  // without a present group are left out.
  const hiddenGroups = () => view.groups().filter(({ key }) => view.hiddenGroupKeys().has(key));
  const noun = groupNoun(view, 2);
  openDropdown(view, { anchor: event, label: `Hidden ${noun}` }, (menu) => {
    const groups = hiddenGroups();
    // Runs after a row has changed the view, so it counts what is still hidden and closes rather
    // than drawing an empty list.
    const redraw = () => (hiddenGroups().length === 0 ? menu.close() : menu.redraw());
    return [
      dropdownHeading(`Hidden ${noun}`),
      groups.map((group) => buildVisibilityRow(view, group, redraw, false)),
      dropdownSeparator(),
      dropdownItem({
        text: `Show all ${noun}`,
        onClick: () => {
          // Shows just the groups listed here. If "a" and "z" are hidden but only "a" is among the
          // present groups, "z" stays hidden.
          const shown = new Set(hiddenGroups().map(({ key }) => key));
          menu.close();
          view.setHiddenGroups([...view.hiddenGroupKeys()].filter((key) => !shown.has(key)));
        },
      }),
    ];
  });
}

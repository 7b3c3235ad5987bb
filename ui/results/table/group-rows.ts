/*
 * Builds the table rows that stand for groups rather than notes: the heading of each shown group
 * and the line that sums up the hidden ones. A heading is put together from the group's label,
 * count, totals and date, then coloured by due state and by the property's value colours. Folding
 * and the menus are handed to the view and its toolbar part, so the rows keep no state themselves.
 */
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { propertyValueColors } from "../../note/properties/field-specs";
import { propertyFieldContext } from "../../note/properties/services";
import { formatViewDate } from "../../records/search/date-display";
import { getSettings } from "../../vault/settings/settings";
import { formatFooterValue } from "../columns/presentation";
import type { ViewGroup } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { propertyNameOf } from "../group-values";
import { renderGroupLabel } from "../layouts/group-label";

/**
 * Class endings for the fixed group keys of a view grouped by "due". Groups for single days are
 * not listed and are told by their date.
 */
const DUE_CLASSES: Readonly<Record<string, string>> = {
  Overdue: "overdue",
  Today: "due-today",
  Later: "due-later",
  "No date": "due-none",
};

/** The row that names a group, tells how many are in it, and folds it away. */
export function buildGroupHeader(view: SearchView, group: ViewGroup, width: number): HTMLTableRowElement {
  const groupBy = view.groupBy ?? "";
  const isCollapsed = view.isCollapsed(groupBy, group.key);
  // Asks for the opposite of the state this heading was built with.
  const toggle = () => view.setCollapsed(groupBy, group.key, !isCollapsed);
  const label = buildGroupLabel(view, group);
  // Rows that are on their way out are left out of both the count and the totals.
  const rows = group.rows.filter((row) => !view.isLeaving(row));
  const totals = view.parts.columns
    .groupTotals(rows)
    .map(({ column, total }) => `${column.labelOverride ?? column.label}: ${formatFooterValue(total, column)}`)
    .join(" · ");
  // The rest of the group may stand on other pages.
  const isPart = (view.result?.pagination?.pageCount ?? 1) > 1;
  // With 12 rows and three pages this reads "12 on this page", and with one page just "12". A
  // result without pagination counts as one page.
  const count = `${rows.length.toLocaleString()}${isPart ? " on this page" : ""}`;
  // Empty for groups without a date, and then no date element is added.
  const day = group.dateStr && formatViewDate(group.dateStr, getSettings().general, "short");
  // The cell spans the table's width, and a press anywhere on it folds the group. The button
  // inside makes the same reachable by keyboard.
  const cell = buildElement(
    "td",
    { colspan: width, onClick: toggle },
    buildElement(
      "div",
      { class: "quimbel-search-group-line" },
      buildElement(
        "button",
        {
          type: "button",
          class: "quimbel-search-group-chevron",
          "aria-expanded": String(!isCollapsed),
          "aria-label": `${isCollapsed ? "Show" : "Fold"} ${group.label}`,
          onClick: (event) => {
            // Without this the press would go on to the cell, and toggle would run twice.
            event.stopPropagation();
            toggle();
          },
        },
        createIcon(isCollapsed ? "chevron-right" : "chevron-down", 14),
      ),
      label,
      day && buildElement("span", { class: "quimbel-search-sub-group-date", text: day }),
      buildElement("span", { class: "quimbel-search-group-count", text: count }),
      totals && buildElement("span", { class: "quimbel-search-group-totals", text: totals }),
      view.canHideGroups() && view.parts.toolbar && buildGroupMenuButton(view, group),
    ),
  );
  const header = buildElement("tr", { class: "quimbel-search-group-header" }, cell);
  // The key "Today" gives "due-today". A key that isn't listed gives "due-soon" if the group has a
  // date, and no class if it has none.
  const due = groupBy === "due" ? (DUE_CLASSES[group.key] ?? (group.dateStr ? "due-soon" : "")) : "";
  if (due) header.classList.add(`quimbel-search-group-header--${due}`);
  // Colours set for the property's value go on the label alone, while the due class goes on the
  // whole row. The filled class is there only with a background.
  const colors = propertyValueColors(propertyNameOf(groupBy), group.key, propertyFieldContext());
  if (colors?.color) label.style.color = colors.color;
  if (colors?.bg) label.style.background = colors.bg;
  label.classList.toggle("quimbel-search-group-label--filled", Boolean(colors?.bg));
  return header;
}

/**
 * renderGroupLabel gives back a function, which is called at once to fill the element. The group's
 * key is passed as the fallback.
 */
function buildGroupLabel({ groupBy, data }: SearchView, group: ViewGroup): HTMLElement {
  const element = buildElement("span", { class: "quimbel-search-group-label" });
  // The table itself answers presses on links.
  renderGroupLabel(element, group, { groupBy, fallback: group.key, context: { dataApi: data } })();
  return element;
}

function buildGroupMenuButton(view: SearchView, group: ViewGroup): HTMLElement {
  return buildElement(
    "button",
    {
      type: "button",
      class: "quimbel-search-group-menu",
      title: "Group options",
      "aria-label": `Group options for ${group.label}`,
      "aria-haspopup": "menu",
      onClick: (event) => {
        // The button lies inside the cell that folds the group, so a press on it must not travel
        // further.
        event.stopPropagation();
        view.parts.toolbar.openColumnMenu(event, group);
      },
    },
    createIcon("more", 14),
  );
}

/** Tells under the table which groups aren't shown. */
export function buildHiddenGroupsBody(
  view: SearchView,
  hidden: readonly ViewGroup[],
  width: number,
): HTMLTableSectionElement {
  // One group reads "1 hidden group", and three read "3 hidden groups".
  const noun = hidden.length === 1 ? "group" : "groups";
  const button = buildElement(
    "button",
    {
      type: "button",
      class: "quimbel-search-hidden-groups-toggle",
      "aria-haspopup": "menu",
      onClick: (event) => {
        event.stopPropagation();
        // The event is passed along, so the menu can find the button it was opened from.
        view.parts.toolbar.openHiddenGroupsMenu(event);
      },
    },
    createIcon("hide", 14),
    buildElement("span", { class: "quimbel-search-hidden-groups-label", text: `${hidden.length} hidden ${noun}` }),
    buildElement("span", {
      class: "quimbel-search-hidden-groups-names",
      text: hidden.map(({ label }) => label || "No value").join(", "),
    }),
  );
  // The line gets a table body of its own, with one cell across the given width. A group without a
  // label is listed as "No value".
  return buildElement(
    "tbody",
    { class: "quimbel-search-hidden-groups" },
    buildElement("tr", null, buildElement("td", { colspan: width }, button)),
  );
}

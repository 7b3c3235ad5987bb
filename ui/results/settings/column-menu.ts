/*
 * Builds the dropdown of one table column. Sorting, filtering and grouping appear when the view
 * has a matching choice for the column; name, alignment, total, widths, pinning and hiding appear
 * only while the view is being edited. Changes produce a new definition through
 * `view.editActiveView`, and those to the column itself go through `editColumn`, which replaces
 * the entry with its key. Name, alignment, total, width and pin are stored only where they differ
 * from the default, and otherwise their member is removed.
 */
import { clamp } from "../../../shared/clamp";
import { buildElement } from "../../kit/build-element";
import { createIcon, type IconName } from "../../kit/icons";
import { createNumberInput, numberIn } from "../../kit/number-input";
import type { SearchColumn, SearchViewDefinition } from "../../records/search/search-config";
import type { TableColumn } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { openComparisonEditor } from "../filters/comparison-editor";
import { filterFields } from "../filters/filter-fields";
import { type Dropdown, dropdownItem, dropdownSeparator, openDropdown } from "../menus/dropdown";
import { saveColumnToType } from "../related/save-column";
import "./settings.css";

/**
 * The upper limit in pixels for all three widths, used by the inputs and again when a number is
 * stored.
 */
const MAX_NUMBER = 1024;
const ALIGNMENTS = [
  ["left", "Left"],
  ["center", "Centre"],
  ["right", "Right"],
] as const;

/** What can be done with a table's column: sort, filter and group by it, its look, its total. */
export function openTableColumnMenu(view: SearchView, event: Event, column: TableColumn): void {
  // Kept now, because `currentTarget` is null after dispatch and the filter editor is anchored to
  // the element later.
  const anchor = event.currentTarget as HTMLElement;
  const { parts } = view;
  const { key } = column;
  // The key of the matching choice, which may be spelled differently from the column's. Null
  // leaves the sort entries out.
  const sortKey = findChoice(parts.columns.sortChoices(), column);
  const groupKey = findChoice(parts.columns.groupChoices(), column);
  const field = filterFields(view, column.dataKey ? [column.dataKey] : []).find((one) => isSameField(one.key, column));
  const title = column.labelOverride ?? column.label;

  openDropdown(view, { anchor, label: `Column ${title}`, class: "quimbel-search-col-menu" }, (menu) => {
    // Looked up while the menu's content is built, so that a redraw can show a change just made. A
    // column without an entry in the active view uses its own.
    const entry = view.active.columns.find((one) => one.key === key) ?? column.entry;
    // The menu closes before the action runs, since some actions open another editor. `active` is
    // passed on only when given, so plain actions carry no on or off state.
    const act = (text: string, icon: IconName, run: () => unknown, active?: boolean) =>
      dropdownItem(
        {
          text,
          ...(active !== undefined && { active }),
          onClick: () => {
            menu.close();
            void run();
          },
        },
        createIcon(icon, 14),
      );
    // Replaces the whole sort with this single key. The assertion holds because the entries using
    // it exist only when `sortKey` is not null.
    const sortBy = (dir: "asc" | "desc") => () =>
      view.editActiveView((active) => ({ ...active, sort: [{ key: sortKey!, dir }] }));
    // Only the leading sort key marks an entry as active; a column that sorts second shows none.
    const [first] = view.active.sort;
    const isSorted = (dir: "asc" | "desc") => first?.key === sortKey && first?.dir === dir;
    // The pin entry below stores only a departure from the default, which is pinned for the title
    // and unpinned for others. Unpinning the title stores `pinned: false`, and pinning it again
    // removes the member; pinning another column stores `true`, and unpinning removes it. Hiding a
    // column drops its `pinned` too.
    return [
      sortKey !== null && [
        act("Sort ascending", "arrow-up", sortBy("asc"), isSorted("asc")),
        act("Sort descending", "arrow-down", sortBy("desc"), isSorted("desc")),
      ],
      field &&
        act("Filter…", "filter", () =>
          openComparisonEditor(view, {
            anchor,
            field,
            // Added to the filters already there, unlike sorting and grouping, which replace
            // theirs.
            onApply: (comparison) =>
              view.editActiveView((active) => ({ ...active, filter: [...active.filter, comparison] })),
          }),
        ),
      groupKey !== null &&
        act("Group by this", "list", () => view.editActiveView((active) => ({ ...active, group: { key: groupKey } }))),
      view.isEditing && [
        dropdownSeparator(),
        buildLabelField(view, menu, column, entry),
        buildAlignment(view, menu, key, entry),
        buildFooterChoice(view, column, entry),
        buildWidths(view, key, entry),
        dropdownSeparator(),
        act(column.pinned ? "Unpin" : "Pin to the left", column.pinned ? "unpin" : "pin", () =>
          editColumn(view, key, ({ pinned: _, ...others }) =>
            // The title is pinned without being told.
            column.pinned === (key === "title") ? { ...others, pinned: !column.pinned } : others,
          ),
        ),
        column.derivedId !== undefined &&
          column.dataKey === undefined &&
          act("Save to type…", "share", () => saveColumnToType(view, column)),
        act("Hide column", "hide", () =>
          editColumn(view, key, ({ pinned: _, ...others }) => ({ ...others, visible: false })),
        ),
      ],
    ];
  });
}

/**
 * A choice may name the column by its own key or as a property: with a `dataKey` of "due",
 * "custom:due" matches too. A null key, which a list of choices may hold, matches no column.
 */
function isSameField(key: string | null, { key: own, dataKey }: TableColumn): boolean {
  return key !== null && (key === own || (dataKey !== undefined && key === `custom:${dataKey}`));
}

function findChoice(choices: readonly { readonly key: string | null }[], column: TableColumn): string | null {
  return choices.find(({ key }) => isSameField(key, column))?.key ?? null;
}

/**
 * If no entry has the key, the columns keep their content. `edit` should return a new object and
 * leave the given one alone, as it belongs to the current definition.
 */
export function editColumn(view: SearchView, key: string, edit: (column: SearchColumn) => SearchColumn): void {
  view.editActiveView(
    (active): SearchViewDefinition => ({
      ...active,
      columns: active.columns.map((column) => (column.key === key ? edit(column) : column)),
    }),
  );
}

function buildLabelField(
  view: SearchView,
  menu: Dropdown,
  { label, key }: TableColumn,
  { labelOverride }: SearchColumn,
): HTMLElement {
  const input = buildElement("input", {
    type: "text",
    class: "kit-input quimbel-search-dropdown-input",
    placeholder: label,
    "aria-label": "Column name",
    onKeydown: (event) => {
      // An Enter that confirms a word in an input method must not close the menu.
      if (event.key !== "Enter" || event.isComposing) return;
      event.preventDefault();
      menu.close();
    },
    onChange: () => {
      // A blank name, or one equal to the column's own label, removes the override: for "Status",
      // typing " Status " stores nothing.
      const name = input.value.trim();
      editColumn(view, key, ({ labelOverride: _, ...others }) =>
        name === "" || name === label ? others : { ...others, labelOverride: name },
      );
    },
  });
  // Shows only the override. Without one the field is empty and the label appears as its
  // placeholder.
  input.value = labelOverride ?? "";
  return row("Name", input);
}

function buildAlignment(view: SearchView, menu: Dropdown, key: string, { align = "left" }: SearchColumn): HTMLElement {
  return row(
    "Align",
    buildElement(
      "span",
      { class: "kit-segmented", role: "radiogroup", "aria-label": "Align" },
      ALIGNMENTS.map(([value, text]) =>
        buildElement("button", {
          type: "button",
          role: "radio",
          "aria-checked": String(value === align),
          "data-focus-key": `align-${value}`,
          text,
          onClick: () => {
            // Left is the default and is stored as no `align` at all.
            editColumn(view, key, ({ align: _, ...others }) =>
              value === "left" ? others : { ...others, align: value },
            );
            // The menu stays open, and `aria-checked` was worked out when the buttons were built,
            // so they have to be built again.
            menu.redraw();
          },
        }),
      ),
    ),
  );
}

function buildFooterChoice(view: SearchView, column: TableColumn, { footer }: SearchColumn): HTMLElement | null {
  const choices = view.parts.columns.footerCalculations(column);
  // A column with nothing to calculate gets no such row.
  if (choices.length === 0) return null;
  const select = buildElement(
    "select",
    {
      class: "kit-input quimbel-search-dropdown-select",
      "aria-label": "Total",
      onChange: () =>
        editColumn(view, column.key, ({ footer: _, ...others }) =>
          select.value === "" ? others : { ...others, footer: select.value },
        ),
    },
    buildElement("option", { value: "", text: "None" }),
    choices.map(({ key, label }) => buildElement("option", { value: key, text: label })),
  );
  // Set once the options exist. A stored value that is not a string shows as "None".
  select.value = typeof footer === "string" ? footer : "";
  return row("Total", select);
}

function buildWidths(view: SearchView, key: string, entry: SearchColumn): HTMLElement {
  const input = (member: "width" | "minWidth" | "maxWidth", label: string) => {
    // Stored entries can hold something other than a number here, which leaves the input empty.
    const stored = entry[member];
    const field = createNumberInput(
      { value: typeof stored === "number" ? stored : null, min: 1, max: MAX_NUMBER, placeholder: label },
      {
        class: "kit-input",
        "aria-label": `${label} width in pixels`,
        title: `${label} width in pixels`,
        onChange: () => setColumnNumber(view, key, member, numberIn(field)),
      },
    );
    return field;
  };
  return row(
    "Width",
    buildElement("span", { class: "quimbel-search-col-widths" }, [
      input("width", "Auto"),
      input("minWidth", "Min"),
      input("maxWidth", "Max"),
    ]),
  );
}

/** A number that makes no sense takes the setting away. */
export function setColumnNumber(view: SearchView, key: string, member: string, number: number | null): void {
  // The member is taken out first, so null, zero and negative numbers simply leave it out. Others
  // are rounded and then limited: 120.6 becomes 121, 2000 becomes 1024, and 0.4 rounds to 0 and is
  // raised to 1.
  editColumn(view, key, ({ [member]: _, ...others }) => {
    const column = others as SearchColumn;
    return number !== null && number > 0 ? { ...column, [member]: clamp(Math.round(number), 1, MAX_NUMBER) } : column;
  });
}

function row(text: string, control: HTMLElement): HTMLElement {
  return buildElement(
    "div",
    { class: "quimbel-search-ctx-field" },
    buildElement("span", { class: "quimbel-search-ctx-label", text }),
    control,
  );
}

/*
 * Answers for one search view what its columns are called, how wide and where they stand, what
 * their cells show and how groups are totalled. Nearly every method goes through resolve, which
 * turns a column key into a definition and keeps it until the property definitions or the view's
 * derived columns change. The view is read anew at each call and never copied, so the part follows
 * the view as its rows and settings change. Labels of freely named properties also depend on the
 * rows at hand, so they are worked out apart from the kept definitions.
 */
import { valueNamed } from "../../note/properties/plain-data";
import { currentPropertyDefinitions, getPropertyDefinitionStore } from "../../note/properties/services";
import { BUILTIN_PROPERTY_FIELDS, isFreeName } from "../../note/types/builtins";
import type { SearchColumnDef, TableColumn, ViewRow } from "../contract/columns";
import type { ColumnPart } from "../contract/parts";
import type { SearchView } from "../contract/view";
import { builtinColumn, hasOwnColumn } from "./builtin-columns";
import { renderContent, resolveCardField } from "./cell-content";
import { groupKeyCandidates, sortKeyCandidates } from "./choices";
import type { ContentContext } from "./draw-value";
import { CALCULATION_LABELS, footerCalculations, footerTotalsOf, presentationOptionsOf, totalOf } from "./presentation";
import { resolveSearchColumn } from "./resolve-column";
import { widthOf } from "./table-columns";
import { cellSignature, rawCellValue } from "./values";

/** Notes of some types have from the application what others only call the same: "Review state" is a contact's "state". */
class FreeLabels {
  /**
   * Keyed by the array itself: a new array of rows starts with no labels, and the labels of an old
   * one go when it does. An array changed in place would keep its earlier labels.
   */
  private readonly known = new WeakMap<readonly ViewRow[], Map<string, string>>();

  /** What a column of such a name is called over these rows. */
  of(name: string, rows: readonly ViewRow[]): string {
    const labels = this.known.get(rows) ?? new Map<string, string>();
    this.known.set(rows, labels);
    const label = labels.get(name) ?? this.find(name, rows);
    labels.set(name, label);
    return label;
  }

  private find(name: string, rows: readonly ViewRow[]): string {
    // The first row that holds the property decides for the whole column, whatever the types of
    // later rows.
    const row = rows.find(({ custom }) => valueNamed(custom, name) !== undefined);
    if (row && !isFreeName(name, row.type)) return BUILTIN_PROPERTY_FIELDS[name]?.label ?? name;
    // The suffix tells the notes' own property from a built-in column of the same name.
    return builtinColumn(name) && hasOwnColumn(name, rows) ? `${name} (property)` : name;
  }
}

/**
 * Added to a view's filters only when it hides completed tasks.
 */
const OPEN_TASKS = { property: "status", operator: "is not", value: ["done", "cancelled"] };

/** What the columns of a view mean and show. */
export function createColumnPart(view: SearchView): ColumnPart {
  const freeLabels = new FreeLabels();
  // Each row asks for each of its columns.
  let resolved = new Map<string, SearchColumnDef>();
  // Empty at first, so the first call finds a difference and fills it.
  let resolvedFor: readonly unknown[] = [];
  const resolve = (key: string): SearchColumnDef => {
    const { derivedColumns } = view.active;
    const store = getPropertyDefinitionStore();
    const current = [store, store.markPropertyDefinitionsChanged(), derivedColumns];
    // Compared by identity. One changed entry drops all kept columns, since a formula or lookup
    // may depend on other definitions.
    if (current.some((value, at) => value !== resolvedFor[at])) {
      resolved = new Map();
      resolvedFor = current;
    }
    let column = resolved.get(key);
    if (!column) {
      column = resolveSearchColumn(key, { derivedColumns, defs: currentPropertyDefinitions() });
      resolved.set(key, column);
    }
    const { dataKey: name } = column;
    // A copy carries the label: the kept column outlives the current rows and must not take on a
    // name that fits only them.
    return name && isFreeName(name) ? { ...column, label: freeLabels.of(name, view.rows) } : column;
  };
  // Built per call, so that drawing uses the view's present data and options.
  const context = (): ContentContext => ({
    data: view.data,
    onHoverWikilink: view.options.onHoverWikilink,
    drawTasks: (...task) => view.parts.editing.renderTaskText(...task),
  });
  return {
    resolve,
    tableColumns() {
      let pinnedWidth = 0;
      return view.active.columns.flatMap((entry): TableColumn[] => {
        if (entry.visible === false) return [];
        const column = resolve(entry.key);
        // Without it nobody knows whose values they read, so it stays unless somebody has taken it off.
        const pinned = entry.pinned ?? entry.key === "title";
        const pinnedLeft = pinnedWidth;
        // Added after pinnedLeft was read, so a column's offset is the width of the pinned ones
        // before it: widths 200 and 120 give offsets 0 and 200. Hidden columns have returned
        // earlier and take no room.
        if (pinned) pinnedWidth += widthOf(entry, column);
        const { labelOverride, align } = entry;
        return [
          {
            ...column,
            entry,
            pinned,
            align: align === "right" || align === "center" ? align : "left",
            ...(pinned && { pinnedLeft }),
            ...(labelOverride && { labelOverride }),
          },
        ];
      });
    },
    resolveCardProperty: (row, key, options) => resolveCardField(row, resolve(key), context(), options),
    renderCell(cell, row, column) {
      // The button that opens the row stays the same one: somebody may be pressing it.
      const button = cell.querySelector(":scope > .quimbel-search-open-float");
      renderContent(cell, row, column, { ...context(), isInteractive: true });
      if (button) cell.append(button);
    },
    cellSignature: (row, key) => cellSignature(row, resolve(key)),
    rawValue: rawCellValue,
    presentationOptions() {
      const options = presentationOptionsOf(view.active, view.options, resolve);
      // Only an explicit false hides completed tasks; undefined shows them.
      if (view.showsCompleted !== false) return options;
      return { ...options, presentationFilters: [...(options.presentationFilters ?? []), OPEN_TASKS] };
    },
    footerCalculations: (column) => footerCalculations(column).map((key) => ({ key, label: CALCULATION_LABELS[key] })),
    groupTotals(rows) {
      // A page holds only some rows of each group.
      if (view.result?.pagination) return [];
      // Requests are keyed by the column's key as the view saves it, which is how they are matched
      // to the visible columns below.
      const requests = footerTotalsOf(view.active, resolve);
      // Needs to be called as a method of the returned object, because it reaches tableColumns
      // through "this".
      return this.tableColumns().flatMap((column) => {
        const request = requests[column.key];
        return request ? [{ column, total: totalOf(rows, request) }] : [];
      });
    },
    sortChoices: () => sortKeyCandidates(view.active, view.rows, resolve),
    groupChoices: () => groupKeyCandidates(view.active, view.rows, resolve),
  };
}

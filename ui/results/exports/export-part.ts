/*
 * Collects the whole result of a table view into one snapshot and saves it as CSV or Excel. A run
 * builds the snapshot first and then hands it to the serializer of the chosen format; the snapshot
 * can also be built alone, without saving. Limits are checked as early as their numbers are known:
 * columns before the search starts, rows and cells after the first page. The view's signal can end
 * the work while pages load or rows are converted.
 */
import { countOf } from "../../../shared/count-of";
import { messageOf } from "../../../shared/error-message";
import { exportFileName } from "../../import/export-file-name";
import {
  TABULAR_EXPORT_LIMITS,
  type TabularCell,
  type TabularExportColumn,
  type TabularExportSnapshot,
} from "../../import/tabular-export";
import type { PropertyDefinition } from "../../note/properties/definition";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { createSearchSession } from "../../search/sessions/search-session";
import { formatFooterValue } from "../columns/presentation";
import { TOAST_EXPORT_MS } from "../constants";
import type { TableColumn, ViewRow } from "../contract/columns";
import type { ExportPart } from "../contract/parts";
import type { SearchView } from "../contract/view";
import { groupViewRows, orderRows } from "../view-groups";
import { exportCellValue, exportListOptions, exportValueType } from "./cell-values";

/**
 * Serves twice: as the size of a page and as the number of rows converted between two pauses.
 */
const PAGE_SIZE = 500;
const XLSX = "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet";

/** Saves all that a table finds as a file. */
export function createExportPart(view: SearchView): ExportPart {
  let isRunning = false;
  return {
    get isRunning() {
      return isRunning;
    },
    buildSnapshot: () => buildExportSnapshot(view),
    async run(format) {
      // A second call during an export returns without a message. Building a snapshot alone
      // neither checks nor sets this flag.
      if (isRunning) return;
      isRunning = true;
      view.showToast(format === "csv" ? "Preparing CSV export…" : "Preparing Excel export…");
      try {
        const snapshot = await buildExportSnapshot(view);
        const isSaved = (await save(snapshot, format)) === "saved";
        const rows = countOf(snapshot.rows.length, "row");
        view.showToast(isSaved ? `Exported ${rows}.` : "Export cancelled.", TOAST_EXPORT_MS);
      } catch (error) {
        // The view was closed meanwhile.
        if (error instanceof Error && error.name === "AbortError") return;
        view.showToast(`Export failed: ${messageOf(error)}`, TOAST_EXPORT_MS);
      } finally {
        // Also reached by the silent return after an abort, so the flag is cleared on every way
        // out.
        isRunning = false;
      }
    },
  };
}

async function save(snapshot: TabularExportSnapshot, format: "csv" | "xlsx") {
  // The export modules load on first use, and only the serializer for the chosen format is
  // fetched.
  const { exportBinaryFile, exportTextFile } = await import("../../import/file-export");
  const filename = exportFileName(snapshot.name, format, "Search results");
  if (format === "csv") {
    const { serializeCsv } = await import("../../import/tabular-csv-export");
    return exportTextFile({ filename, mimeType: "text/csv", text: await serializeCsv(snapshot) });
  }
  const { serializeXlsx } = await import("../../import/xlsx-export");
  return exportBinaryFile({ filename, mimeType: XLSX, bytes: await serializeXlsx(snapshot) });
}

/** The whole result of a table, in the order in which it shows, from one state of the vault. */
async function buildExportSnapshot(view: SearchView): Promise<TabularExportSnapshot> {
  const { active, dateContext, parts, signal } = view;
  if (active.type !== "table") throw new Error("Only table views can be exported.");
  const defs = currentPropertyDefinitions();
  const columns = parts.columns.tableColumns();
  const { maxColumns } = TABULAR_EXPORT_LIMITS;
  if (columns.length > maxColumns) {
    throw new RangeError(`This export has ${columns.length} columns. Show ${maxColumns} columns or fewer.`);
  }
  // Read before the first await, like the columns, because the view may change while the pages
  // load.
  const hidden = new Set(view.hiddenGroupKeys());
  const footers = new Map(columns.map((column) => [column.key, parts.columns.footerCalculations(column)]));
  const session = await createSearchSession(view.effectiveQuery(), {
    ...parts.columns.presentationOptions(),
    pageSize: PAGE_SIZE,
    workspaceScope: { dataLayer: view.data },
    dateContext,
    reactive: false,
    hydrateMatchLines: false,
    signal,
  });
  try {
    let page = session.firstPage;
    // The generation of the first page is the measure for those that follow. Pages from different
    // states could repeat rows or miss some, so a difference ends the export.
    const { generation, total, totals } = page;
    checkSize(total, columns.length);
    const found: ViewRow[] = [...page.results];
    while (page.cursor !== null) {
      page = await session.loadAfter(page.cursor, signal);
      if (page.generation !== generation) throw new Error("The export snapshot changed while it was being collected.");
      found.push(...page.results);
    }
    // Grouping waits until the pages are complete, since the rows of one group can be spread over
    // several. Rows of hidden groups are left out here, after they have counted towards the size
    // limits.
    const rows = view.groupBy
      ? groupViewRows(active, found, dateContext).flatMap((group) => (hidden.has(group.key) ? [] : group.rows))
      : orderRows(active, found, null);
    const lines: TabularCell[][] = [];
    // The first pause comes after index 499, the next after 999; a result of fewer than 500 rows
    // has none.
    for (const [index, row] of rows.entries()) {
      lines.push(columns.map((column) => exportCellValue(view.data, row, column, defs)));
      // The window stays free while thousands of rows are put into words.
      if (index % PAGE_SIZE === PAGE_SIZE - 1) await nextTask(signal);
    }
    if (columns.some(({ entry }) => entry.footer)) {
      lines.push(
        columns.map((column) => {
          // Columns without a footer result give an empty cell, which keeps the line as long as
          // the others. With the label "Sum" and the formatted value "12", a cell reads "Sum: 12".
          const result = column.entry.footer ? totals?.[column.key] : undefined;
          if (!result) return "";
          const label = footers.get(column.key)?.find(({ key }) => key === result.calc)?.label ?? result.calc;
          return `${label}: ${formatFooterValue(result, column)}`;
        }),
      );
    }
    return { name: active.name || "Search results", columns: columns.map(exportColumn), rows: lines };
  } finally {
    // The session is opened before the try, so this runs only when there is one to release, also
    // after a failed size check.
    session.destroy();
  }
}

function exportColumn(column: TableColumn): TabularExportColumn {
  const listOptions = exportListOptions(column);
  const { conditionalFormatting } = (column.definition ?? {}) as Partial<PropertyDefinition>;
  // Conditional rules are passed on only for columns without choices, so the colours of the
  // choices and those of the rules never meet in one column.
  const conditionalRules = listOptions.length === 0 ? conditionalFormatting?.rules : undefined;
  const { width } = column.entry;
  return {
    key: column.key,
    label: column.labelOverride || column.label || column.key,
    valueType: exportValueType(column),
    ...(typeof width === "number" && Number.isFinite(width) && { width }),
    ...(listOptions.length > 0 && { listOptions }),
    ...(conditionalRules && conditionalRules.length > 0 && { conditionalRules }),
  };
}

/**
 * Both limits may be reached but not passed. The cells are rows times columns: 2,000 rows in 30
 * columns make 60,000.
 */
function checkSize(total: number, columns: number): void {
  const { maxRows, maxCells } = TABULAR_EXPORT_LIMITS;
  if (total > maxRows) {
    throw new RangeError(
      `This export has ${total.toLocaleString()} rows. Narrow the search to ${maxRows.toLocaleString()} rows or fewer.`,
    );
  }
  if (total * columns > maxCells) {
    throw new RangeError(
      `This export has more than ${maxCells.toLocaleString()} cells. Narrow the search or hide columns.`,
    );
  }
}

function nextTask(signal: AbortSignal): Promise<void> {
  // An abort during the wait is noticed at the next call, not at once.
  signal.throwIfAborted();
  // A timer lets the browser handle input and paint; a promise that is already resolved would
  // continue before either.
  return new Promise((resolve) => {
    setTimeout(resolve);
  });
}

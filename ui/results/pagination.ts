import { buildElement } from "../kit/build-element";
import type { SearchViewDefinition } from "../records/search/search-config";
import type { SearchResult } from "../search/result";
import { SEARCH_TABLE_PAGE_SIZE_MAX, SEARCH_TABLE_PAGE_SIZE_MIN } from "../vault/settings/limits";
import { getSettings } from "../vault/settings/settings";
import type { ViewRow } from "./contract/columns";

export interface TablePage {
  readonly pageSize: number;
  readonly pageIndex: number;
}

/** The page that a view shows, or null when it shows all rows. */
export function tablePageState(definition: SearchViewDefinition, pageIndex: number): TablePage | null {
  const { type, pagination, sort, manualOrder } = definition;
  if (type !== "table" || pagination?.["mode"] === "all") return null;
  // An order made by hand holds for all rows: a page can't be cut before they are in it.
  if (sort.length === 0 && Object.keys(manualOrder ?? {}).length > 0) return null;
  const usual = getSettings().general.searchTablePageSize;
  const own = pagination?.["mode"] === "custom" ? Number(pagination["pageSize"]) : Number.NaN;
  const pageSize = Number.isFinite(own)
    ? Math.min(SEARCH_TABLE_PAGE_SIZE_MAX, Math.max(SEARCH_TABLE_PAGE_SIZE_MIN, Math.trunc(own)))
    : usual;
  return { pageSize, pageIndex: Math.max(0, pageIndex) };
}

/** The pages to offer: all of a few, else the first, the last and those around the present one. Null is a gap. */
export function pageNumbers(current: number, count: number): readonly (number | null)[] {
  if (count <= 7) return Array.from({ length: count }, (_, page) => page);
  const shown = [...new Set([0, current - 1, current, current + 1, count - 1])].filter(
    (page) => page >= 0 && page < count,
  );
  return shown.flatMap((page, at) => (at > 0 && page - shown[at - 1]! > 1 ? [null, page] : [page]));
}

/** Leads through the pages of a table. Null when there is one. */
export function buildPagination(
  result: SearchResult<ViewRow> | null,
  { pageSize, pageIndex }: TablePage,
  go: (page: number) => void,
): HTMLElement | null {
  const { total = 0, rows = [], pagination } = result ?? {};
  const count = pagination?.pageCount ?? 1;
  if (count <= 1 || total <= pageSize) return null;
  const page = Math.min(count - 1, Math.max(0, pagination?.pageIndex ?? pageIndex));
  const first = page * pageSize + 1;
  const last = Math.max(first, Math.min(total, first + rows.length - 1));
  const button = (text: string, label: string, target: number, disabled: boolean, isCurrent = false) =>
    buildElement("button", {
      type: "button",
      class: "kit-button kit-button--quiet kit-button--small quimbel-search-toolbar-btn",
      "aria-label": label,
      "aria-current": isCurrent && "page",
      "data-search-control": `page-${text}`,
      text,
      disabled,
      onClick: () => go(target),
    });
  return buildElement(
    "nav",
    { class: "quimbel-search-pagination", "aria-label": "Search results pages" },
    buildElement("span", {
      class: "quimbel-search-pagination-summary",
      text: `Showing ${first.toLocaleString()}–${last.toLocaleString()} of ${total.toLocaleString()}`,
    }),
    buildElement(
      "span",
      { class: "quimbel-search-pagination-controls" },
      button("‹", "Previous page", page - 1, page === 0),
      pageNumbers(page, count).map((number) =>
        number === null
          ? buildElement("span", { class: "quimbel-search-pagination-ellipsis", text: "…" })
          : button(String(number + 1), `Page ${number + 1}`, number, number === page, number === page),
      ),
      button("›", "Next page", page + 1, page === count - 1),
    ),
  );
}

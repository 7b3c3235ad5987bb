/*
 * Draws search results as a listbox and keeps track of the selected one, while opening, fetching
 * and naming places go out through the ports. `show` is given all rows so far and adds only the
 * new ones where the earlier are unchanged. Selection and option ids both go by index, so rows
 * have to stand in the element in the order of `rows`. Keys are left to the owner, which moves the
 * selection through `select`.
 */
import { buildElement, uniqueElementId } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { daysAgo } from "../../ui/kit/days-ago";
import { markedText } from "../../ui/kit/marked-text";
import { createFileIcon } from "../../ui/results/columns/cell-content";
import { readMarkedLine } from "../../ui/search/index/snippet";
import type { SearchResultRow } from "../../ui/search/result";

const DAY_MS = 86_400_000;

/** How long ago something was, in a few words. */
export function ageLabel(timestamp: string | number | null | undefined, now = Date.now()): string {
  // Null, 0 and an empty string count as no time. Like a date that can't be read, they end in an
  // empty label.
  const time = timestamp ? new Date(timestamp).getTime() : Number.NaN;
  if (Number.isNaN(time)) return "";
  // Counts full spans of 24 hours and not calendar days: 47 hours give 1, and 10 hours give 0 even
  // across midnight. A time in the future is raised to 0 and reads "today".
  const days = Math.max(0, Math.floor((now - time) / DAY_MS));
  return days === 0 ? "today" : daysAgo(days);
}

export interface ResultListPorts {
  open(row: SearchResultRow, options: { readonly newPane: boolean; readonly lineNumber?: number }): void;
  /** Where a result is said to lie: in its folder, or more where another note there has its title. */
  placeOf(row: SearchResultRow): string;
  loadMore(): void;
  /** Another result is the selected one; null when none is. */
  selected(id: string | null): void;
}

/** The page's own list: what was found, with the words around it. */
export class ResultList {
  readonly id = uniqueElementId("search-results");
  /**
   * Reads `id`, so it has to stay below that field, as fields are set in order.
   */
  readonly element = buildElement("div", {
    id: this.id,
    class: "search-results-list",
    role: "listbox",
    "aria-label": "Search results",
  });
  private readonly more = createButton({ label: "Show more", onClick: () => this.ports.loadMore() });
  private rows: readonly SearchResultRow[] = [];
  selected = -1;

  constructor(private readonly ports: ResultListPorts) {
    this.more.classList.add("search-more");
  }

  /** `total` counts those as well that haven't been fetched. */
  show(rows: readonly SearchResultRow[], total: number): void {
    const known = this.rows;
    // Rows are compared as objects, not by id. With 50 known and the same 50 at the head of 100,
    // only rows 50 to 99 are built; a single differing object has the whole list built anew.
    const isLonger = known.length > 0 && known.length <= rows.length && known.every((row, at) => row === rows[at]);
    this.rows = rows;
    // Taken out first, so that added rows don't end up below the button.
    this.more.remove();
    const added = (isLonger ? rows.slice(known.length) : rows).map((row, at) =>
      this.buildRow(row, at + (isLonger ? known.length : 0)),
    );
    if (isLonger) this.element.append(...added);
    else this.element.replaceChildren(...added);
    if (rows.length < total) this.element.append(this.more);
    // The selection follows its row: if number 3 now stands at 5, 5 is selected. If the row is
    // gone, the index stays, but no further than the last row, and -1 remains -1.
    const selectedId = known[this.selected]?.id;
    const at = selectedId === undefined ? -1 : rows.findIndex(({ id }) => id === selectedId);
    this.select(at >= 0 ? at : Math.min(this.selected, rows.length - 1));
  }

  /** -1 is none. */
  select(index: number): void {
    if (index !== this.selected) this.ports.selected(index < 0 ? null : this.idOf(index));
    this.selected = index;
    for (const [at, element] of [...this.element.children].entries()) {
      // The button is a child as well, but the last one, so the indexes of the rows still hold.
      if (element === this.more) continue;
      element.setAttribute("aria-selected", String(at === index));
      if (at === index) element.scrollIntoView({ block: "nearest" });
    }
  }

  idOf(index: number): string {
    return `${this.id}-${index}`;
  }

  private buildRow(row: SearchResultRow, index: number): HTMLElement {
    const { title, updated, matchLines, snippet } = row;
    const place = this.ports.placeOf(row);
    const lines = matchLines.slice(0, 3).map(({ lineNumber, text }) =>
      buildElement(
        "button",
        {
          type: "button",
          class: "search-result-line",
          tabindex: "-1",
          onClick: (event) => {
            // Otherwise the click would reach the row too and open the result a second time,
            // without the line.
            event.stopPropagation();
            this.ports.open(row, { newPane: event.ctrlKey || event.metaKey, lineNumber });
          },
        },
        markedText(readMarkedLine(text)),
      ),
    );
    const excerpt =
      lines.length === 0 && snippet && buildElement("p", { class: "search-result-excerpt" }, markedText(snippet));
    return buildElement(
      "div",
      {
        id: this.idOf(index),
        class: "search-result",
        role: "option",
        "aria-selected": "false",
        "data-id": row.id,
        onClick: (event) => this.ports.open(row, { newPane: event.ctrlKey || event.metaKey }),
        // `auxclick` comes for the right button, too; 1 is the middle one.
        onAuxclick: (event) => event.button === 1 && this.ports.open(row, { newPane: true }),
      },
      createFileIcon(row),
      buildElement(
        "div",
        { class: "search-result-main" },
        buildElement(
          "div",
          { class: "search-result-head" },
          buildElement("span", { class: "search-result-title", text: title || "Untitled" }),
          place && buildElement("span", { class: "search-result-folder", text: place }),
        ),
        excerpt,
        lines,
      ),
      buildElement("span", { class: "search-result-age", text: ageLabel(updated) }),
    );
  }
}

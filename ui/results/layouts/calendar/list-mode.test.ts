// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { buildListMode } from "./list-mode";
import type { SearchCalendar } from "./mode";

// In the first case 05-01 lies before today and drops out. In the second nothing is left from
// today on, so all days come back reversed, and only the one from 2025 carries its year.
it.each([
  ["what comes, without what is over", ["2026-05-01", "2026-05-06", "2026-05-09"], ["Today", "05-09"]],
  ["the last first where all is over", ["2025-04-01", "2026-05-01"], ["05-01", "04-01 2025"]],
  ["that there is nothing", [], ["No calendar items in this search."]],
])("shows %s", (_, days, shown) => {
  const calendar = {
    today: "2026-05-06",
    // Date keys sort as text, and the empty default sorts before them all, so a call without a
    // date keeps every day.
    rowsForList: (from = "") =>
      days
        .filter((day) => day >= from)
        .map((day) => ({ occurrenceDate: day, occurrenceDateLabel: day.slice("2026-".length) })),
    buildItem: (_row: unknown, _layout: string, _date: string, label: string) =>
      Object.assign(document.createElement("p"), { textContent: label }),
  };
  const { content } = buildListMode(calendar as unknown as SearchCalendar);
  // An empty result is a lone paragraph, not a list with children.
  const texts = content.matches("p") ? [content] : [...content.children];
  expect(texts.map(({ textContent }) => textContent)).toEqual(shown);
});

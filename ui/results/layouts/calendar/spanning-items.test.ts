/*
 * One calendar index is filled with all-day events and read back day by day, and the lists go to
 * the layout. The checks cover the order of the bars, the reuse of tracks and the split at the end
 * of a week.
 */
import { expect, it } from "vitest";
import { createCalendarEventIndex } from "../../../calendar/views/calendar-event-index";
import { monthGridDays } from "../../../calendar/views/labels";
import { layoutSpanningItems } from "./spanning-items";

it("draws what lies on several days of a week as bars that never meet", () => {
  const index = createCalendarEventIndex({ timeZone: "UTC" });
  const event = (id: string, start: string, end: string) => ({
    id,
    type: "event",
    title: id,
    start,
    end,
    allDay: true,
  });
  index.rebuild([
    event("short", "2026-06-01", "2026-06-02"),
    event("long", "2026-06-01", "2026-06-04"),
    event("later", "2026-06-03", "2026-06-04"),
    event("over the weekend", "2026-06-07", "2026-06-09"),
    event("one day", "2026-06-02", "2026-06-02"),
  ]);
  // June 1 is a Monday, so the offset of a June day is its date less one.
  const days = monthGridDays("2026-06-01", "monday");
  const { segments, covered, tracks } = layoutSpanningItems(days.map((date) => index.rowsForDay(date)));
  expect(segments.map((one) => [one.stableKey, one.weekIndex, one.startColumn, one.endColumn, one.track])).toEqual([
    ["long", 0, 0, 3, 0],
    ["short", 0, 0, 1, 1],
    ["later", 0, 2, 3, 1],
    ["over the weekend", 1, 0, 1, 0],
  ]);
  // "later" starts in column 2, after "short" has ended in column 1, so it reuses that track and
  // two are enough.
  expect(tracks.slice(0, 3)).toEqual([2, 1, 0]);
  // On its Sunday it stands in the list of the day.
  expect([covered[6]!.size, covered[7]!.size]).toEqual([0, 1]);
});

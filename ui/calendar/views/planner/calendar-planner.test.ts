// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { createCalendarPlanner } from "./calendar-planner";

/**
 * The clock stands at noon UTC on Monday 4 May 2026, so the week drawn holds the trip of 5 May.
 * The planner has to be in the document, as the tests look at focus and at popovers found through
 * `document`.
 */
function showWeek(timeZone = "UTC") {
  const loadEventDetails = vi.fn(async () => ({ description: "" }));
  const planner = createCalendarPlanner({
    views: ["week"],
    weekStart: "monday",
    timeZone,
    now: () => new Date("2026-05-04T12:00Z"),
    onOpenNote() {},
    onOpenUrl() {},
    loadEventDetails,
  });
  document.body.append(planner.element);
  // Hands over a new array with the same record. That alone makes the planner forget loaded
  // details, and `refresh` then draws everything anew.
  const notesChange = () => {
    planner.replaceEvents([{ id: "trip", type: "note", title: "Trip", date: "2026-05-05" }]);
    planner.refresh();
  };
  notesChange();
  return { planner, loadEventDetails, notesChange };
}

it("shows the day that was asked for, wherever the week was scrolled to", () => {
  const { planner, notesChange } = showWeek();
  // Looked up at each use, because a refresh replaces the element that scrolls.
  const scroller = () => planner.element.querySelector(".tasks-events-week-scroll")!;
  scroller().scrollLeft = 200;
  notesChange();
  expect(scroller().scrollLeft).toBe(200);
  planner.element.querySelector<HTMLElement>('[aria-label="Next day"]')!.click();
  expect(scroller().scrollLeft).toBe(0);
  planner.destroy();
});

it("reads what is behind an entry once, and again when notes have changed", async () => {
  // With fake timers, `runAllTimersAsync` gets past any delay before the details load and lets the
  // promise settle as well.
  vi.useFakeTimers();
  const { planner, loadEventDetails, notesChange } = showWeek();
  const look = async () => {
    planner.element.querySelector(".tasks-events-row")!.dispatchEvent(new Event("pointerenter"));
    await vi.runAllTimersAsync();
    planner.refresh();
  };
  await look();
  await look();
  expect(loadEventDetails).toHaveBeenCalledTimes(1);
  notesChange();
  await look();
  expect(loadEventDetails).toHaveBeenCalledTimes(2);
  planner.destroy();
  vi.useRealTimers();
});

it("has a task on the day on which it is due here, also when its time names another place", () => {
  const { planner } = showWeek("Asia/Tokyo");
  // 20:00 UTC on 5 May is 05:00 on 6 May in Tokyo, nine hours ahead.
  planner.replaceTasks([{ id: "call", type: "task", title: "Call", due: "2026-05-05T20:00:00Z" }]);
  planner.refresh();
  const day = planner.element.querySelector(".tasks-events-task-item")!.closest<HTMLElement>("[data-week-date]")!;
  expect(day.dataset["weekDate"]).toBe("2026-05-06");
  planner.destroy();
});

it("leaves whoever goes through the list of a day where they are, when something changes elsewhere", () => {
  const { planner, notesChange } = showWeek();
  planner.replaceTasks([{ id: "call", type: "task", title: "Call", due: "2026-05-05" }]);
  planner.refresh();
  planner.element.querySelector<HTMLElement>('[data-event-date="2026-05-05"]')!.click();
  // The popover is closed and opened again by the refresh, so the task that has the focus
  // afterwards must be looked up afresh.
  const call = () => document.querySelector<HTMLElement>(".tasks-events-day-popover .tasks-events-task-item-main");
  call()!.focus();
  notesChange();
  expect(document.activeElement).toBe(call());
  planner.destroy();
});

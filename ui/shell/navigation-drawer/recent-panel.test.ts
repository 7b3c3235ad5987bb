// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import { workspaceState } from "../../records/workspace/workspace-state";
import type { Favourites } from "../workspace-renderer/ports";
import type { RecentItems } from "../workspace-renderer/recent-items";
import { RecentPanel, recentDayHeading, relativeOpenTime } from "./recent-panel";

const MINUTE = 60_000;

// The cases sit beside the limits: 59 s floors to 0 minutes, and one millisecond short of 24 hours
// floors to 1439 minutes, so 23 hours. The negative case is a time ahead of the clock.
it.each([
  [59_000, "Just now"],
  [61_000, "1m ago"],
  [60 * MINUTE, "1h ago"],
  [24 * 60 * MINUTE - 1, "23h ago"],
  [6 * 24 * 60 * MINUTE, "6d ago"],
  [-MINUTE, "Just now"],
])("says how long ago something was opened: %i ms", (elapsed, text) => {
  const now = Date.UTC(2026, 2, 20);
  expect(relativeOpenTime(now - elapsed, now)).toBe(text);
});

it("counts days by the calendar", () => {
  const now = new Date(2026, 2, 30, 0, 1);
  const heading = (...date: [number, number, number, number, number]) => recentDayHeading(+new Date(...date), now);
  expect(heading(2026, 2, 29, 23, 59)).toBe("Yesterday");
  // The 31st lies ahead of now and still counts as today. The 28th at 23:59 is little more than 24
  // hours back, but two calendar days.
  expect([heading(2026, 2, 31, 9, 0), heading(2026, 2, 28, 23, 59)]).toEqual(["Today", "Earlier"]);
});

it("tells the next morning that what was opened last was opened yesterday", async () => {
  // Fake time comes before the panel is made, so that timers it sets run on the fake clock.
  vi.useFakeTimers({ now: new Date(2026, 11, 31, 22) });
  const pages = [{ id: "pdf" }] as unknown as typeof workspaceState.pages;
  const { vaultReady: wasReady, pages: known } = workspaceState;
  onTestFinished(() => {
    Object.assign(workspaceState, { vaultReady: wasReady, pages: known });
    vi.useRealTimers();
  });
  Object.assign(workspaceState, { vaultReady: true, pages });
  const item = { key: "a", pageId: "pdf", params: { path: "A.pdf" }, subdir: "", filename: "A.pdf" };
  const recent = { subscribeRecentItems() {}, loadRecentItems: () => [{ ...item, openedAt }] };
  const openedAt = Date.now();
  const { panel } = new RecentPanel(recent as unknown as RecentItems, {} as Favourites, () => {});
  panel.toggle();
  // Opening draws in a microtask, so the queue has to turn once before the list can be read.
  await Promise.resolve();
  const heading = () => panel.list.querySelector("h3")?.textContent;
  expect(heading()).toBe("Today");
  // Setting the clock fires no timers; advancing it by a minute does.
  vi.setSystemTime(new Date(2027, 0, 1, 8));
  vi.advanceTimersByTime(60_000);
  expect(heading()).toBe("Yesterday");
});

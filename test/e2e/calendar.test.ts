import type { Locator } from "playwright-core";
import { expect, it } from "vitest";
import { Application } from "./application";
import { savedViewsFile } from "./saved-views-file";

/** The local day some days from now, or from another day. */
function day(later: number, from = new Date()): string {
  const date = new Date(from);
  date.setDate(date.getDate() + later);
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, "0"))
    .join("-");
}

/** The days from Monday to Thursday of a week in the middle of the next month. */
const tenth = new Date(new Date().getFullYear(), new Date().getMonth() + 1, 10);
const week = [1, 2, 3, 4].map((weekday) => day(weekday - tenth.getDay(), tenth));

const event = (title: string, start: string, end = start) =>
  `---\nid: ${title}\ntype: event\ntitle: ${title}\nstart: ${start}\nend: ${end}\n---\n`;
const [monday, tuesday, wednesday] = [8, 9, 10].map((weekday) => day(weekday - tenth.getDay(), tenth));

const monthView = { type: "calendar", columns: [], options: { calendar: { mode: "month" } } };

it("shows tasks and dated notes in a month, and moves them to another day by mouse and by keys", async () => {
  const application = await Application.visit({
    "Tax.md": `---\nid: t\ntype: task\ntitle: Tax\nstatus: todo\ndue: ${day(0)}\n---\nForms\n`,
    // They come first in the list of tasks, and fill its first page.
    ...Object.fromEntries(
      Array.from({ length: 50 }, (_, n) => [
        `Chores/${n}.md`,
        "---\ntype: task\nstatus: todo\npriority: critical\n---\n",
      ]),
    ),
    "Fair.md": event("Fair", week[0]!, week[2]),
    "Visit.md": event("Visit", monday!),
    "Tour.md": event("Tour", day(4), day(5)),
    ...Object.fromEntries([1, 2, 3, 4, 5, 6, 7].map((n) => [`Call ${n}.md`, event(`Call ${n}`, tuesday!)])),
    ".quimbel/saved-views.json": savedViewsFile("Plans", "type:event", monthView),
    "Trip.md": `---\nid: n\ntitle: Trip\ndate: ${day(0)}\n---\nTickets\n`,
  });
  const { page } = application;
  await page.getByRole("complementary", { name: "Files" }).waitFor();

  await page.keyboard.press("Alt+Shift+C");
  const calendar = page.getByRole("region", { name: "Month calendar" });
  const today = calendar.locator(`[data-event-date="${day(0)}"]`);
  await expect.poll(() => today.innerText()).toMatch(/Trip[\s\S]*Tax/);
  // Nothing is imported, and nothing speaks of it.
  expect(await calendar.innerText()).not.toMatch(/import|event/i);

  await today.getByRole("button", { name: "1 task due" }).click();
  await page.getByRole("button", { name: "Show in Tasks" }).click();
  await page.locator('tr[data-id="t"].tasks-row-revealed').waitFor();
  await page.getByRole("tab", { name: "All Tasks" }).click();
  await page.getByRole("menuitem", { name: "Switch to calendar" }).click();
  await page.getByRole("button", { name: "Month", exact: true }).click();
  const results = page.locator(".calendar-search-month");
  const cell = (date: string) => results.locator(`section[data-calendar-day="${date}"]`);
  const task = results.getByRole("button", { name: /^Open note: Tax/ });
  await cell(day(0)).waitFor();
  const shown = await results
    .locator("section")
    .evaluateAll((cells) => cells.map((one) => one.dataset["calendarDay"]!));
  const step = shown.indexOf(day(0)) > 20 ? -1 : 1;
  // The preview of an entry lies over the days beside it, until the entry is taken.
  await task.hover();
  const preview = page.locator(".floating-editor--hover");
  await preview.waitFor();
  await page.mouse.down();
  await preview.waitFor({ state: "detached" });
  // The first move only begins the drag.
  for (let move = 0; move < 2; move++) await cell(day(step)).hover();
  await page.mouse.up();
  await expect.poll(() => application.read("Tax.md")).toContain(`due: ${day(step)}`);
  await cell(day(step))
    .getByRole("button", { name: /^Open note: Tax/ })
    .focus();
  await page.keyboard.press(step > 0 ? "Control+Shift+ArrowDown" : "Control+Shift+ArrowUp");
  await expect.poll(() => application.read("Tax.md")).toContain(`due: ${day(8 * step)}`);
  await cell(day(8 * step))
    .locator("button:focus")
    .waitFor();

  // A bar over three days, taken in its middle and dropped a day later, where it lies itself.
  await page.getByRole("treeitem", { name: "Plans" }).click();
  await page.getByRole("button", { name: "Next period" }).click();
  await results
    .getByRole("button", { name: /Fair/ })
    .dragTo(cell(week[2]!), { targetPosition: { x: 40, y: 40 }, force: true });
  await expect.poll(() => application.read("Fair.md")).toContain(`start: ${week[1]}\nend: ${week[3]}`);

  // On its way over a full day, where there is no room to show it.
  await results.getByRole("button", { name: /Visit/ }).focus();
  for (const date of [tuesday, wednesday]) {
    await page.keyboard.press("Control+Shift+ArrowRight");
    await expect.poll(() => application.read("Visit.md")).toContain(`start: ${date}`);
  }

  // In a small window the seven days scroll, and bars stay with their days.
  await page.setViewportSize({ width: 800, height: 700 });
  await page.getByRole("button", { name: "7 days" }).click();
  await page.getByRole("button", { name: "Today", exact: true }).click();
  const tour = page.locator(".calendar-bar", { hasText: "Tour" });
  const leftOf = (element: Locator) => element.evaluate((one) => one.getBoundingClientRect().left);
  expect((await leftOf(tour)) - (await leftOf(page.locator(`[data-strip-day="${day(4)}"]`)))).toBeCloseTo(4, -1);
});

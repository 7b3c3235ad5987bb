import { expect, it } from "vitest";
import { pickVault } from "../driven-application";
import { Application } from "./application";

/** The local day some days from now. */
function day(later: number): string {
  const date = new Date();
  date.setDate(date.getDate() + later);
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, "0"))
    .join("-");
}

it("shows tasks and dated notes in a month, and moves a task to another day by mouse and by keys", async () => {
  const application = await Application.start({
    files: {
      "Tax.md": `---\nid: t\ntype: task\ntitle: Tax\nstatus: todo\ndue: ${day(0)}\n---\nForms\n`,
      "Trip.md": `---\nid: n\ntitle: Trip\ndate: ${day(0)}\n---\nTickets\n`,
    },
  });
  const { page } = application;
  await pickVault(page);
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
  await task.dragTo(cell(day(step)));
  await expect.poll(() => application.read("Tax.md")).toContain(`due: ${day(step)}`);
  await cell(day(step))
    .getByRole("button", { name: /^Open note: Tax/ })
    .focus();
  await page.keyboard.press(step > 0 ? "Control+Shift+ArrowDown" : "Control+Shift+ArrowUp");
  await expect.poll(() => application.read("Tax.md")).toContain(`due: ${day(8 * step)}`);
  await cell(day(8 * step))
    .locator("button:focus")
    .waitFor();
});

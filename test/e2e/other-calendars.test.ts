import { readdir } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, it, onTestFinished } from "vitest";
import { startCalendarStandIn } from "../../dev/calendar-provider/server";
import { dayKeyOf } from "../../shared/day-keys";
import { pickVault } from "../driven-application";
import { createSyncedVault } from "../synced-vault";
import { Application } from "./application";
import { comeBackTo, Server } from "./sync-server";

/**
 * Counts whole days since the start of 1970 in UTC: 2.5 days' worth of milliseconds would give 2.
 * It is worked out once, when the tests are loaded.
 */
const today = dayKeyOf(Math.floor(Date.now() / 86_400_000));

/**
 * Goes by the command list, which opens from any page the test is on. The pattern picks the entry
 * and the first match is taken.
 */
async function open(page: Page, words: string, option: RegExp): Promise<void> {
  await page.keyboard.press("Control+k");
  await page.keyboard.type(words);
  await page.getByRole("option", { name: option }).first().click();
}

it("fills the month from another calendar, and leaves what is written in an event's note", async () => {
  const standIn = await startCalendarStandIn();
  onTestFinished(() => standIn.close());
  const work = standIn.google.addCalendar("work", { name: "Work" });
  const times = { start: `${today}T18:00`, end: `${today}T19:00` };
  // A week apart, the event falls at least four times in each month that follows, as no month has
  // fewer than 28 days.
  const choir = work.add({ title: "Choir", ...times, repeats: { everyDays: 7 } });
  // With Choir this makes five events at the same hour today, more than a day's cell lists, so the
  // button that counts the rest appears.
  for (const title of ["Lunch", "Review", "Supper", "Talk"]) work.add({ title, ...times });
  const server = await Server.start({
    QUIMBEL_STAND_IN: standIn.origin,
    QUIMBEL_SERVER_GOOGLE_CLIENT_ID: "a",
    QUIMBEL_SERVER_GOOGLE_CLIENT_SECRET: "b",
  });
  const env = { QUIMBEL_ACCOUNT_SERVER: server.address, QUIMBEL_STAND_IN: standIn.origin };
  const application = await Application.start({ files: { "Plan.md": "" }, env });
  const { page } = application;
  await pickVault(page);
  await page.getByText("No note selected").waitFor();
  await createSyncedVault(page);

  await open(page, "calendar", /^Calendar/);
  await page.getByRole("button", { name: "Connect a calendar" }).click();
  // The waiting has to begin before the click that opens the window; a popup that came earlier
  // would be missed.
  const signIn = page.waitForEvent("popup");
  await page.getByTestId("calendar-connect-google").click();
  await (await signIn).getByRole("link", { name: "Allow" }).click();
  await page.getByRole("checkbox", { name: "Import Work" }).click();

  await open(page, "calendar", /^Calendar/);
  // What tells of an event lies beside it, and a question comes in place of the list of its day.
  const entry = page.getByRole("button", { name: "Open event note: Choir" }).first();
  await entry.hover();
  const preview = page.getByRole("dialog", { name: "Event details: Choir" });
  await preview.waitFor();
  const [shown, around] = [await preview.boundingBox(), await entry.boundingBox()];
  // The preview must lie wholly to one side. For an entry from 100 to 220 it has to start at 220
  // or later, or end at 100 or earlier.
  expect(shown!.x >= around!.x + around!.width || shown!.x + shown!.width <= around!.x).toBe(true);
  await page
    .getByRole("button", { name: /^\+\d+ more/ })
    .first()
    .click();
  await page.getByRole("button", { name: "More event actions" }).first().click();
  await page.getByRole("menuitem", { name: "Ignore recurring series" }).click();
  await page.getByRole("dialog", { name: "Ignore recurring series?" }).waitFor();
  // Polled, because the list of the day may take a moment to go after the question has come.
  await expect.poll(() => page.getByRole("dialog").count()).toBe(1);
  // Leaves the question without a yes, so the series stays for the steps below.
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "Next month" }).click();
  // The count starts at 0, so this is the fourth Choir of the month.
  await page.getByText("Choir").nth(3).waitFor();
  await page.getByText("Choir").first().click();
  await page.getByText(/^Time: \d+ \w+ \d{4} \d\d:\d\d — \d\d:\d\d/).waitFor();
  await page.locator(".cm-content").filter({ hasText: "Open provider event" }).press("Control+End");
  await page.keyboard.type("Bring the scores");
  // Lists the folder afresh on each call, as the test doesn't know the name under which the
  // event's note is saved.
  const notes = async () => {
    const names = await readdir(path.join(application.vault, "events"));
    return Promise.all(names.map((name) => application.read(`events/${name}`)));
  };
  // Finds the note by the words typed into it. A check of its title thus also proves that these
  // words are still in the same file.
  const written = async () => (await notes()).find((text) => text?.includes("Bring the scores"));
  await expect.poll(written).toContain("title: Choir\n");

  work.change(choir, { title: "Big choir" });
  await open(page, "calendar", /^Calendar/);
  await page.getByRole("button", { name: "Refresh all calendars" }).click();
  await expect.poll(written).toContain("title: Big choir\n");
  await page.getByText("Big choir").first().waitFor();

  standIn.google.signIn.revoke();
  await page.getByRole("button", { name: "Refresh all calendars" }).click();
  // The notice gives the name of the one calendar that needs a new sign-in.
  await page.getByText("“Work” can’t be updated. You have to sign in there again.").waitFor();

  await server.stop();
  // No refresh is pressed here: the page has to notice by itself that the server is gone, and keep
  // showing the events it has.
  await page.getByText("Calendars can’t be updated just now.").waitFor();
  await page.getByText("Big choir").first().waitFor();
  await server.resume();
  await comeBackTo(application);
  await page.getByText("Calendars can’t be updated just now.").waitFor({ state: "detached" });
});

/*
 * Works with habits and flashcards through the page and reads the outcome back from the notes on
 * disk. The starting notes come from a few templates, and a second habit is the first one with
 * some parts replaced. Every test starts an application of its own, so no check-in or answer
 * carries over to another.
 */
import { expect, it } from "vitest";
import { pickVault } from "../driven-application";
import { Application } from "./application";

/**
 * JSON.stringify puts no spaces between its parts, which is why the tests look for texts such as
 * `"pausedUntil":null` in exactly this form.
 */
const schedule = { version: 1, kind: "daily", timezone: "UTC", start: "2020-01-01", pausedUntil: null };
/**
 * The tests derive other habits with `replace`, which changes only the first match of a plain
 * string. The order of the lines matters for that: `Read` has to meet the title first, and
 * `active` the status.
 */
const habit = `---\nid: h\ntype: habit\ntitle: Read\nstatus: active\nhabitSchedule: ${JSON.stringify(schedule)}\n---\n\nWhy.\n`;
const card = (id: string) => `---\nid: ${id}\ntype: flashcard\ntitle: ${id}\nfront: ${id}\nback: answer\n---\n`;

async function openVault(files: Record<string, string>) {
  const application = await Application.visit(files);
  await application.page.getByRole("complementary", { name: "Files" }).waitFor();
  return application;
}

it("checks a habit in with two presses, and refuses a pause without an end", async () => {
  const walk = habit.replace("id: h", "id: w").replace("Read", "Walk");
  const application = await openVault({
    ...{ "Read.md": habit, "Walk.md": walk },
    "Write.md": "---\ntype: habit\nstatus: active\n---\n",
  });
  const { page } = application;
  await page
    .getByRole("button", { name: /^Habits/ })
    .first()
    .click();
  // The first strip has to be the one of Read: that file is checked for the check-ins, and Walk.md
  // for having none.
  await page.locator(".habit-strip [data-today]").first().click();
  await page.getByRole("dialog").waitFor();
  // Today and the day before, while the first is still being written.
  await application.whileHostWaits(async () => {
    for (const key of ["Enter", "ArrowLeft"]) await page.keyboard.press(key);
  });
  // ArrowLeft has moved on to the day before. The first Enter opens the dialog for it, the second
  // confirms it.
  for (const key of ["Enter", "Enter"]) await page.keyboard.press(key);
  await page.locator('.habit-strip [data-today][data-state="completed"]').waitFor();
  // Matches only if `status: completed` stands there at least twice, once for each day. The
  // habit's own status is active and doesn't count.
  await expect.poll(() => application.read("Read.md")).toMatch(/(status: completed[\s\S]*){2}/);
  expect(await application.read("Walk.md")).toBe(walk);
  // A note of another program gets its id by that, and its day keeps the focus.
  const written = page.locator(".habit-card", { hasText: "Write" }).locator(".habit-strip [data-today]");
  await written.press("Enter");
  await page.getByRole("dialog").waitFor();
  await page.keyboard.press("Enter");
  // One element has to meet both conditions. Checked apart, the state and the focus could belong
  // to different days.
  await written.and(page.locator('[data-state="completed"]:focus')).waitFor();

  await page.getByRole("button", { name: "Expand Read" }).click();
  await page.getByRole("button", { name: "Edit details" }).click();
  const dialog = page.getByRole("dialog");
  await dialog.getByLabel("Status").selectOption("paused");
  await dialog.getByRole("button", { name: "Save" }).click();
  // The refused dialog stays open with its values, so the date can be filled in right there.
  await dialog.getByText("Enter a valid pause date.").waitFor();
  await dialog.getByLabel("Pause until").fill("2090-01-01");
  // The key that saves must not open the dialog again.
  await page.keyboard.press("Enter");
  await expect.poll(() => application.read("Read.md")).toContain('"pausedUntil":"2090-01-01"');

  // The same from the note itself.
  await page.getByRole("complementary", { name: "Files" }).getByText("Read").click();
  await page.getByRole("button", { name: /^Properties/ }).click();
  await page.getByRole("button", { name: /^Habit schedule: / }).click();
  await dialog.getByLabel("Status").selectOption("active");
  await dialog.getByRole("button", { name: "Save" }).click();
  // Going back to active also has to clear the date of the pause.
  await expect.poll(() => application.read("Read.md")).toContain('"pausedUntil":null');
});

it("asks before a check-in takes another's place, and lets a habit be edited that rests without an end", async () => {
  const application = await openVault({
    "Read.md": habit,
    "Walk.md": habit.replace("id: h", "id: w").replace("Read", "Walk").replace("active", "paused"),
  });
  const { page } = application;
  await page
    .getByRole("button", { name: /^Habits/ })
    .first()
    .click();
  const dialog = page.getByRole("dialog");
  const read = page.locator('[data-habit="h"]').first();
  const days = read.locator(".habit-strip .habit-day");
  // `evaluateAll` doesn't wait for anything. Without a second day in the strip, `slice(-2)` would
  // give fewer than two dates.
  await days.nth(1).waitFor();
  // The dates come from the strip and not from the test's own clock, which may be on another day
  // than the habit's time zone.
  const [before, today] = await days.evaluateAll((all) =>
    all.slice(-2).map((day) => (day as HTMLElement).dataset["date"]!),
  );
  for (const day of [before, today]) {
    await read.locator(`.habit-strip [data-date="${day}"]`).click();
    await dialog.getByLabel("Note").fill(`On ${day}`);
    await dialog.getByRole("button", { name: "Save" }).click();
    // Waits until the check-in is in the file before the next one begins.
    await expect.poll(() => application.read("Read.md")).toContain(`On ${day}`);
  }
  // Moves today's check-in: first to a day in the future, which is refused, then to the day
  // before, which has one.
  await read.locator(`.habit-strip [data-date="${today}"]`).click();
  await dialog.getByLabel("Date").fill("2090-01-01");
  await dialog.getByRole("button", { name: "Save" }).click();
  await dialog.getByRole("alert").getByText("That day is still to come.").waitFor();
  await dialog.getByLabel("Date").fill(before!);
  await dialog.getByRole("button", { name: "Save" }).click();
  await page.getByText("That day has one already.").waitFor();
  // Escape answers only the question. The dialog below it is still open and needs its own Cancel.
  await page.keyboard.press("Escape");
  await dialog.getByRole("button", { name: "Cancel" }).click();
  expect(await application.read("Read.md")).toContain(`On ${before}`);

  // Walk is paused while `pausedUntil` is null, which the dialog refuses as a new choice in the
  // test above. Here it stands in the file already, so changing just the start date has to work.
  await page.getByRole("button", { name: "Expand Walk" }).click();
  await page.getByRole("button", { name: "Edit details" }).click();
  await dialog.getByLabel("Start date").fill("2021-01-01");
  await dialog.getByRole("button", { name: "Save" }).click();
  await expect.poll(() => application.read("Walk.md")).toMatch(/status: paused[\s\S]*"start":"2021-01-01"/);
});

it("checks in for today wherever somebody has moved to", async () => {
  const repeat = '{"enabled":true,"frequency":"daily","start":"2020-01-01"}';
  // Between these islands it is never the same day.
  const env = { TZ: "Pacific/Kiritimati" };
  const application = await Application.start({
    env,
    files: {
      "Read.md": habit.replace("UTC", env.TZ),
      "Walk.md": habit.replace("id: h", "id: w").replace(/habitSchedule: .*/, `repeat: ${repeat}`),
    },
  });
  await pickVault(application.page);
  await application.page.getByText("No note selected").waitFor();
  const days = async () => {
    const { page } = application;
    await page
      .getByRole("button", { name: /^Habits/ })
      .first()
      .click();
    const today = (id: string) =>
      page.locator(`[data-habit="${id}"] .habit-strip [data-today]`).getAttribute("data-date");
    // The habit h names a time zone in its schedule, while w has a `repeat` without one and
    // follows the device.
    return [await today("h"), await today("w")];
  };
  const [home, same] = await days();
  expect(same).toBe(home);
  // Changes the very object that was handed over at the start, so that the restarted application
  // runs in the other zone.
  env.TZ = "Pacific/Niue";
  await application.restart();
  const [old, here] = await days();
  // Kiritimati is 14 hours ahead of UTC and Niue 11 behind. At 10:30 UTC on 1 January it is 00:30
  // on 2 January in the one and 23:30 on 31 December in the other. Dates written year first sort
  // as text, so `<` compares the days. Read stays on the day of its own zone, Walk goes back.
  expect([old, here! < home!]).toEqual([home, true]);
  const { page } = application;
  await page.getByText("“Read” still counts its days in Kiritimati time.").waitFor();
  await page.getByRole("button", { name: "Use Niue time" }).click();
  // Each try of the poll presses the Habits button again and reads both days afresh.
  await expect.poll(days).toEqual([here, here]);
  expect(await application.read("Read.md")).toContain('"timezone":"Pacific/Niue"');
  await page.getByRole("button", { name: "Use Niue time" }).waitFor({ state: "detached" });
});

it("asks cards by keyboard alone, and writes each answer", async () => {
  const application = await openVault({ "one.md": card("one"), "two.md": card("two") });
  const { page } = application;
  await page
    .getByRole("button", { name: /^Flashcards/ })
    .first()
    .click();
  await page.getByRole("button", { name: "Review all" }).click();
  await page.getByRole("dialog").waitFor();
  // Whoever knows the answers doesn't wait for the cards.
  for (const key of ["Enter", "Space", "Space", "Space", "1"]) await page.keyboard.press(key);
  await page.getByText("Session complete").waitFor();
  await page.getByText("2 reviewed").waitFor();
  // Joined into one text, because it doesn't matter here which card was asked first.
  const texts = async () => [await application.read("one.md"), await application.read("two.md")].join();
  // One card was rated with Space, which counts as good, the other with 1, which counts as again.
  // The next date depends on the day of the run, so only the first digits of its year are
  // compared.
  for (const rating of ["good", "again"]) await expect.poll(texts).toContain(`: ${rating}, next on 20`);
});

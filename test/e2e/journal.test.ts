/*
 * Writes in the journal by keyboard and mouse while other programs change, delete or lock the
 * files of its days, and compares the view with what is on disk. A day is found in the feed by its
 * date, which `keyOf` computes from the clock, so the tests hold on whatever day they run. Most of
 * them wait until an editor has the focus before they type, because the keys go to whatever has
 * it. What is typed is then expected in the file of that day, or still in view where it can't be
 * saved.
 */
import { appendFile, chmod, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { pickVault } from "../driven-application";
import { Application } from "./application";

/**
 * Gives the local date as the journal writes it. `setDate` accepts numbers below 1 and goes back
 * into the month before: four days before 2 March is day −2, which is 26 February in a year
 * without a leap day.
 */
const keyOf = (daysAgo: number) => {
  const day = new Date();
  day.setDate(day.getDate() - daysAgo);
  return [day.getFullYear(), day.getMonth() + 1, day.getDate()].map((part) => `${part}`.padStart(2, "0")).join("-");
};

it("opens the journal with the caret in today, and keeps what is written in any of its days", async () => {
  const old = keyOf(4);
  const application = await Application.visit({
    "days/Walk.md": `---\nid: walk\ntitle: A walk\ntype: journal\ndate: ${old}\n---\nWe went far.\n`,
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "days" }).waitFor();
  await page.keyboard.press("Alt+d");
  const today = page.locator(`.feed-entry[data-date="${keyOf(0)}"]`);
  // Nobody waits for the caret.
  await page.keyboard.type("Up early");
  // A new day may lie at the top of the vault or in the folder `journal`, so both places are
  // tried.
  const read = async (name: string) => (await application.read(name)) ?? (await application.read(`journal/${name}`));
  await expect.poll(() => read(`Journal — ${keyOf(0)}.md`)).toMatch(/type: journal[\s\S]*Up early/);
  // The only older entry is four days old, which leaves the days 3, 2 and 1 days ago.
  await page.getByText("3 days without entries").waitFor();

  // Later that day one writes on where one stopped.
  await page.keyboard.press("Alt+Shift+C");
  // Once the old view is gone, the caret awaited below can only be that of the newly opened
  // journal.
  await today.waitFor({ state: "detached" });
  await page.keyboard.press("Alt+d");
  await today.locator(".cm-content:focus").waitFor();
  await page.keyboard.type(", as ever");
  await expect.poll(() => read(`Journal — ${keyOf(0)}.md`)).toContain("Up early, as ever");

  await appendFile(path.join(application.vault, "days/Walk.md"), "\nAnd came back.\n");
  const walk = page.locator(`.feed-entry[data-date="${old}"]`);
  /** How far the day's last words stand below its heading. */
  const placeOfEnd = () =>
    walk.evaluate((day) => {
      // The words are a paragraph while the day is only shown and a line of the editor once it is
      // written in, so both are searched.
      const end = [...day.querySelectorAll(".entry-editor p, .cm-line")].find(
        (line) => line.textContent === "And came back.",
      );
      // Measured from the top of the day, so scrolling the feed makes no difference.
      return Math.round(end!.getBoundingClientRect().top - day.getBoundingClientRect().top);
    });
  await page.getByText("And came back.").waitFor();
  const place = await placeOfEnd();
  await page.getByText("And came back.").click();
  await walk.locator(".cm-content:focus").waitFor();
  // Clicking turns the shown text into an editor. The words must not jump away from under the
  // pointer then.
  expect(Math.abs((await placeOfEnd()) - place)).toBeLessThan(3);
  await page.keyboard.press("Control+End");
  await page.keyboard.type("Tired.");
  // The line added from outside has to survive too. The file ended with a line break, so what is
  // typed at the end gets a line of its own.
  await expect.poll(() => application.read("days/Walk.md")).toMatch(/We went far\.\n\nAnd came back\.\nTired\./);

  // One of the three empty days, which has no file until something is written in it.
  const missing = keyOf(2);
  await page.locator(`.journal-recent-day[data-date="${missing}"]`).click();
  await page.locator(`.feed-entry[data-date="${missing}"] .cm-content:focus`).waitFor();
  await page.keyboard.type("Rain");
  await expect.poll(() => read(`Journal — ${missing}.md`)).toContain("Rain");

  // On a day in which nobody writes.
  await page.getByText("Tired.").evaluate((text) => {
    // A file can't be dragged in from outside here, so the drop is made up in the page, with a
    // small file of its own.
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(["%PDF"], "map.pdf", { type: "application/pdf" }));
    text.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
  });
  await expect.poll(() => application.read("days/Walk.md")).toContain("[[assets/map.pdf]]");
});

it("makes new days and tasks in the folders that people have renamed", async () => {
  const application = await Application.visit({
    "journal/Old.md": "---\nid: old\ntitle: Old\ntype: journal\ndate: 2020-01-01\n---\nLong ago\n",
    "tasks/Old.md": "---\nid: task\ntitle: Old task\ntype: task\n---\n",
  });
  const { page } = application;
  for (const [before, after] of [
    ["journal", "Tagebuch"],
    ["tasks", "Aufgaben"],
  ] as const) {
    await page.getByRole("treeitem", { name: before }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Rename" }).click();
    await page.keyboard.press("Control+A");
    await page.keyboard.type(`${after}\n`);
    await page.getByRole("treeitem", { name: after }).waitFor();
  }
  // The new folder names have to be stored with the note types before anything is made, as new
  // notes get their folder from there.
  await expect.poll(() => application.read(".quimbel/note-types.json")).toMatch(/Tagebuch[\s\S]*Aufgaben/);
  await page.keyboard.press("Alt+d");
  await page.locator(`.feed-entry[data-date="${keyOf(0)}"] .cm-content:focus`).waitFor();
  await page.keyboard.type("Buy milk");
  await expect.poll(() => application.read(`Tagebuch/Journal — ${keyOf(0)}.md`)).toContain("Buy milk");
  // Selects the line that was just typed, which brings up the toolbar with the action for it.
  await page.keyboard.press("Shift+Home");
  await page.getByRole("toolbar", { name: "Selection" }).getByRole("button", { name: "Extract" }).click();
  await page.getByRole("menuitem", { name: "Lines to tasks" }).click();
  await expect.poll(() => application.read("Aufgaben/Buy milk.md")).toContain("type: task");
});

it("shows the other note of a day once the first one is deleted, and writes into that", async () => {
  // The hour has to be a single digit, since a zero stands before it. It sets the order of the two
  // notes: "one" at 8 comes before "two" at 9.
  const note = (id: string, hour: number, text: string) =>
    `---\nid: ${id}\ntitle: ${id}\ntype: journal\ndate: 2020-02-01\ncreated: 2020-02-01T0${hour}:00:00.000Z\n---\n${text}\n`;
  const application = await Application.visit({
    "one.md": note("one", 8, "Frozen lake"),
    "two.md": note("two", 9, "Home again"),
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "one" }).waitFor();
  await page.keyboard.press("Alt+j");
  await page.getByText("Frozen lake").waitFor();
  await page.getByRole("button", { name: "Open another entry of this day" }).waitFor();
  await rm(path.join(application.vault, "one.md"));
  // The click waits for the text, so it also checks that the second note has taken the place of
  // the deleted one.
  await page.getByText("Home again").click();
  await page.keyboard.press("Control+End");
  await page.keyboard.type("Tea.");
  await expect.poll(() => application.read("two.md")).toMatch(/Home again\nTea\./);
  // Another device has begun the day before. Whoever has gone on here finds both.
  await writeFile(path.join(application.vault, "one.md"), note("one", 8, "Thin ice"));
  await page.getByText("This day has another entry.").waitFor();
  await page.keyboard.type(" Bread.");
  // Takes the focus out of the day. Only then may the view go back to the first note; while
  // someone is writing, it shows just the notice.
  await page.getByRole("button", { name: "Toggle readable width" }).focus();
  await page.getByText("Thin ice").waitFor();
  await page.getByRole("button", { name: "Open another entry of this day" }).click();
  await page.getByText("Tea. Bread.").waitFor();
});

it("keeps a day in view that another program deletes, saves it anew when asked, and always has a place for today", async () => {
  const today = keyOf(0);
  const application = await Application.visit({
    "today.md": `---\nid: today\ntitle: today\ntype: journal\ndate: ${today}\n---\nUp early`,
    "before.md": `---\nid: before\ntitle: before\ntype: journal\ndate: ${keyOf(1)}\n---\nRain\n`,
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "today" }).waitFor();
  await page.keyboard.press("Alt+d");
  await page.locator(".cm-content:focus").getByText("Up early").waitFor();
  await page.keyboard.type(", and");
  const file = path.join(application.vault, "today.md");
  // The file disappears while its day has the caret and newly typed text.
  await rm(file);
  const reSave = page.getByRole("button", { name: "Re-save" });
  await reSave.waitFor();
  // Whoever writes on does so in the same day.
  await page.keyboard.type(" out");
  await page.getByText("Rain").click();
  // Leaving the day for another one must not discard the text that now exists only in the view.
  await page.getByText("Up early, and out").waitFor();
  await reSave.click();
  await expect.poll(() => application.read("today.md")).toContain("Up early, and out");
  await reSave.waitFor({ state: "detached" });

  await page.getByText("Rain").click();
  await appendFile(file, "\nBack home");
  // Shows that the day is again read from its file and that nothing typed is waiting. The deletion
  // that follows therefore leaves nothing to keep, and the place for today is offered instead.
  await page.getByText("Back home").waitFor();
  await rm(file);
  await page.getByRole("button", { name: "Write about today" }).click();
  await page.keyboard.type("Once more");
  await page.locator(`.feed-entry[data-date="${today}"]`).getByText("Once more").waitFor();
  // The caret was in this older note before the button was pressed. The new words must not have
  // gone there.
  expect(await application.read("before.md")).toMatch(/\nRain\n$/);
});

it("shows a day whose file may only be read, and says that what is typed there isn't saved", async () => {
  // Prepared without being opened, so that the file can be made read-only before the application
  // sees it. The note has no `date` either, so its day can come only from its name.
  const application = await Application.prepare({
    files: { "2020-02-01.md": "---\ntype: journal\n---\nFrozen lake\n" },
  });
  await chmod(path.join(application.vault, "2020-02-01.md"), 0o444);
  await application.open();
  const { page } = application;
  await pickVault(page);
  await page.getByRole("treeitem", { name: "2020-02-01" }).waitFor();
  await page.keyboard.press("Alt+j");
  // Today's entry gets the keys first.
  await page.locator(".cm-content:focus").waitFor();
  await page.getByText("Frozen lake").click();
  await page.keyboard.type(", and snow");
  // The notice and the typed words have to be there together: the text can't reach the file, but
  // it stays in view.
  await page.getByText("What you typed isn't saved yet. It is kept here.").waitFor();
  await page.getByText("Frozen lake, and snow").waitFor();
});

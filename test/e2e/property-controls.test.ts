/*
 * Edits the properties of a note through their fields and compares the file in the vault with what
 * was typed. The cases cover what is unfinished when the window closes, what another program
 * writes before or during an edit, and numbers and dates in the forms people use. Where the
 * application saves while it runs, the file is polled; after `stop` it is read once, since closing
 * must already have saved it. The date tests share `openDatedNote`.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { pickVault } from "../driven-application";
import { Application } from "./application";

/**
 * `rating` has no definition here, so its field for numbers has to come from the value in the
 * note.
 */
const files = {
  "Plan.md": "---\nid: plan\ntitle: Plan\nauthor: Ada\nrating: 4\nday: 2026-05-17\n---\nText\n",
  ".quimbel/property-defs.json": '{"author":{"type":"text"},"day":{"type":"date"}}',
};

// Each row gives the property, the role of its field, the keys and the line expected. For `day`,
// the field ends in the year: Backspace makes 2026 into 202, and 7 makes it 2027.
it.each([
  ["author", "textbox", ["Enter", "End", "!"], "author: Ada!"],
  ["rating", "spinbutton", ["End", ".", "5"], "rating: 4.5"],
  ["day", "combobox", ["End", "Backspace", "7"], "day: 2027-05-17"],
] as const)("keeps a value that is being typed when the window closes: %s", async (key, role, typed, line) => {
  const application = await Application.start({ files });
  const { page } = application;
  await pickVault(page);
  await page.getByRole("treeitem", { name: "Plan" }).click();
  const control = page.locator(`[data-property-key="${key}"] .prop-control`);
  await control.getByRole(role).focus();
  for (const each of typed) await page.keyboard.press(each);
  // No Enter and no blur comes before this, so closing itself has to save the text.
  await application.stop();
  expect(await application.read("Plan.md")).toContain(line);
});

it("renames a note whose title is being typed when the window closes", async () => {
  const application = await Application.start({
    files: { ...files, "Road.md": "---\nid: road\ntitle: Road\n---\n[[Plan]]\n" },
  });
  const { page } = application;
  await pickVault(page);
  await page.getByRole("treeitem", { name: "Plan" }).click();
  // One edit has to reach three places: the name of the file, its `title`, and the link in the
  // other note.
  await page.getByRole("textbox", { name: "Filename header" }).fill("Journey");
  await application.stop();
  expect(await application.read("Journey.md")).toContain("title: Journey");
  expect(await application.read("Road.md")).toContain("[[Journey]]");
});

it("keeps what another program wrote in its own way while properties are visited and added to", async () => {
  // Forms that a plain rewrite of the header would lose: a list without brackets followed by a
  // comment, a rating as a fraction, a folded text with a link in it, and a single alias that
  // contains a space.
  const header = [
    "tags: travel, good food # mine",
    "rating: 4/5",
    "og:title: >-",
    "  The way",
    "  [[Home]]",
    "aliases: Old plan",
  ].join("\n");
  const files = { "Plan.md": `---\nid: plan\ntitle: Plan\n${header}\n---\nText\n`, "Home.md": "A house\n" };
  const application = await Application.visit(files);
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).click();
  // Only a visit: `4/5` must still stand in the file afterwards, although its field had the focus.
  await page.getByRole("spinbutton", { name: "Rating" }).focus();
  await page.getByLabel("Add tags").fill("new ");
  await page.getByText("+ Add item").click();
  await page.keyboard.type("Road");
  await page.keyboard.press("Enter");
  // The new tag goes before the comment, giving `tags: travel, good food, new # mine`. `Old plan`
  // counts as one alias, so the line becomes `[Old plan, Road]` and not three items.
  const changed = header.replace("food", "food, new").replace("Old plan", "[Old plan, Road]");
  // Matching the header in one piece, up to the text of the note, also proves that the order of
  // lines and the untouched lines are the same.
  await expect.poll(() => application.read("Plan.md")).toContain(`\n${changed}\n---\nText\n`);
  await page.getByRole("treeitem", { name: "Home" }).click();
  await page.getByText("A house").waitFor();
  await page.getByRole("textbox", { name: "Filename header" }).fill("House");
  await page.keyboard.press("Enter");
  // The link sits inside the folded text, so renaming `Home` must change the name there and leave
  // the line breaks and the indentation alone.
  const followed = changed.replace("[[Home]]", "[[House]]");
  await expect.poll(() => application.read("Plan.md")).toContain(`\n${followed}\n---\nText\n`);
});

it("lets somebody type on while another program adds a property", async () => {
  const application = await Application.visit(files);
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.locator('[data-property-key="author"]').getByRole("textbox").press("Enter");
  await page.keyboard.press("End");
  await page.keyboard.type(" Love");
  const added = files["Plan.md"].replace("rating: 4", "rating: 5\nyear: 1843");
  await writeFile(path.join(application.vault, "Plan.md"), added);
  // The new rating shows that the outside change has arrived while the author is half typed.
  // Without this wait, the rest could be typed before it, and the test would prove nothing.
  await expect.poll(() => page.getByRole("spinbutton", { name: "Rating" }).inputValue()).toBe("5");
  // Goes on without a new click, so the field must have kept its focus, its caret and `Ada Love`.
  await page.keyboard.type("lace");
  await page.keyboard.press("Enter");
  await page.locator('[data-property-key="year"]').waitFor();
  await expect.poll(() => application.read("Plan.md")).toContain("author: Ada Lovelace");
  expect(await application.read("Plan.md")).toContain("year: 1843");

  // Another program changes the same property.
  await page.locator('[data-property-key="author"]').getByRole("textbox").press("Enter");
  await page.keyboard.press("End");
  await page.keyboard.type("!");
  // Starts from the file as it is now, so that author and rating are the only differences. The
  // rating serves as the signal again, as the author field is being edited.
  const theirs = ((await application.read("Plan.md")) ?? "")
    .replace("Ada Lovelace", "Babbage")
    .replace("rating: 5", "rating: 6");
  await writeFile(path.join(application.vault, "Plan.md"), theirs);
  await expect.poll(() => page.getByRole("spinbutton", { name: "Rating" }).inputValue()).toBe("6");
  await page.keyboard.press("Enter");
  await page.getByText("changed elsewhere meanwhile, to “Babbage”. You wrote “Ada Lovelace!”.").waitFor();
  // Until the person chooses, the value of the other program stays in the file; the typed one is
  // shown in the message and can be taken from there.
  expect(await application.read("Plan.md")).toContain("author: Babbage");
  await page.getByRole("button", { name: "Use mine" }).click();
  await expect.poll(() => application.read("Plan.md")).toContain("author: Ada Lovelace!");
});

it("reads a number as people write it, and shows what it understood", async () => {
  const application = await Application.visit({
    "Plan.md": "---\nid: plan\ntitle: Plan\ncost: 4\n---\n",
    ".quimbel/property-defs.json": '{"cost":{"type":"number"}}',
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).click();
  const cost = page.getByRole("spinbutton", { name: "cost" });
  // The last separator is read as the decimal one and the dot as grouping, so `1.234,5` becomes
  // 1234.5. ArrowUp below then adds 1 and keeps the fraction: 1235.5.
  await cost.fill("1.234,5");
  await cost.press("Enter");
  await expect.poll(() => cost.inputValue()).toBe("1234.5");
  // The line break belongs to the check: without it, a longer number that begins with the same
  // digits would pass.
  await expect.poll(() => application.read("Plan.md")).toContain("cost: 1234.5\n");
  await cost.press("ArrowUp");
  await cost.press("Enter");
  await expect.poll(() => application.read("Plan.md")).toContain("cost: 1235.5\n");
  await cost.fill("a lot");
  await cost.press("Enter");
  await page.getByText("Enter a number.").waitFor();
  // What can't be read stays in the field to be corrected, and the note keeps its last number.
  expect(await cost.inputValue()).toBe("a lot");
  expect(await application.read("Plan.md")).toContain("cost: 1235.5\n");
});

it("keeps a date that can't be read in its field, and the one of before in the note", async () => {
  // `before` holds the page and the field of the window that the restart closes, so both are
  // looked up anew after it.
  const { application, ...before } = await openDatedNote();
  await before.day.focus();
  // April has 30 days, so this can't become a date. It is left without Enter or blur, and still
  // has to be there after the restart.
  await before.page.keyboard.type("31 Apr 2027");
  await application.restart();
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.getByRole("group", { name: "day" }).getByText("There is no 31 April 2027.").waitFor();
  const day = page.locator('[data-property-key="day"] input');
  expect(await day.inputValue()).toBe("31 Apr 2027");
  expect(await application.read("Plan.md")).toContain("day: 2026-05-17");
  await day.fill("30 Apr 2027");
  await day.blur();
  await expect.poll(() => application.read("Plan.md")).toContain("day: 2027-04-30");
  // Once a valid date is saved, the unreadable text has to go from the device too, or it could
  // come back at a later start.
  await expect.poll(() => application.readDeviceTexts()).not.toContain("31 Apr");
});

it("takes a date that is typed or pasted as the field shows it, and a day from the month beside it", async () => {
  const { application, page, day } = await openDatedNote();
  // The end of its words.
  await day.click({ position: { x: 75, y: 10 } });
  const month = page.getByRole("dialog", { name: "Choose a day" });
  await month.waitFor();
  await page.keyboard.type("6 Mar 2027");
  // The month follows the text while it is typed: the day is marked before Enter saves it.
  await month.getByRole("button", { name: "6 March 2027", pressed: true }).waitFor();
  await page.keyboard.press("Enter");
  await expect.poll(() => application.read("Plan.md")).toContain("day: 2027-03-06");
  expect(await month.isVisible()).toBe(false);

  // Nothing here selects the text first, so after Enter both copying and deleting have to act on
  // the whole date.
  await page.keyboard.press("Control+C");
  await page.keyboard.press("Delete");
  await page.keyboard.press("Enter");
  await expect.poll(() => application.read("Plan.md")).not.toContain("2027-03-06");
  await page.keyboard.press("Control+V");
  await page.keyboard.press("Enter");
  await expect.poll(() => application.read("Plan.md")).toContain("day: 2027-03-06");

  // The month closed with Enter while the field kept the focus, so the field is left and clicked
  // again to open it.
  await day.blur();
  await day.click();
  await month.getByRole("button", { name: "21 March 2027" }).click();
  await expect.poll(() => application.read("Plan.md")).toContain("day: 2027-03-21");

  // By the keyboard alone, a week later.
  for (const key of ["Alt+ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  await expect.poll(() => application.read("Plan.md")).toContain("day: 2027-03-28");

  // Changes the locale of the running page. `7.4.2027` then has the day first and means 7 April;
  // read with the month first, it would be 4 July.
  const german = await page.context().newCDPSession(page);
  await german.send("Emulation.setLocaleOverride", { locale: "de" });
  await page.keyboard.type("7.4.2027");
  await page.keyboard.press("Enter");
  await expect.poll(() => application.read("Plan.md")).toContain("day: 2027-04-07");
  await german.detach();
});

/** A note with the date 2026-05-17 in its property `day`. */
async function openDatedNote() {
  // `page` and `day` belong to the window opened here and are of no use after
  // `application.restart()`.
  const application = await Application.visit({
    "Plan.md": "---\nid: plan\ntitle: Plan\nday: 2026-05-17\n---\n",
    ".quimbel/property-defs.json": '{"day":{"type":"date"}}',
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).click();
  const day = page.locator('[data-property-key="day"] input');
  return { application, page, day };
}

/*
 * Types queries into the search field of the file sidebar and polls the titles that the tree then
 * lists. One test adds and changes notes from another program and restarts the application in
 * between; the other sets the first day of the week.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";

const note = (id: string, title: string, text: string) => `---\nid: ${id}\ntitle: ${title}\n---\n${text}\n`;

it("finds notes by the tags in their texts, also what another program writes, and still after a restart", async () => {
  // Home.md has `#sea` only as inline code, which must not count as a tag, so at first the boat
  // alone is found.
  const application = await Application.visit({
    "Boat.md": note("boat", "The boat", "We sailed to Zanzibar #sea"),
    "Home.md": note("home", "At home", "No `#sea` here."),
  });
  const files = () => application.page.getByRole("complementary", { name: "Files" });
  const search = async (query: string) => {
    await files().getByRole("button", { name: "Search files and folders" }).click();
    await files().getByRole("combobox", { name: "Search files and folders" }).fill(query);
  };
  const found = () => files().getByRole("treeitem").allInnerTexts();
  await search("tag:sea");
  await expect.poll(found).toEqual(["The boat"]);
  await writeFile(path.join(application.vault, "Shell.md"), note("shell", "A shell", "Found by the #sea"));
  // The query is not entered again: the open result has to take in the new note by itself.
  await expect.poll(found).toEqual(["A shell", "The boat"]);
  // A change of the text alone, which the tree has no reason to read.
  await writeFile(path.join(application.vault, "Home.md"), note("home", "At home", "Dreaming of the #sea"));
  await expect.poll(found).toEqual(["A shell", "At home", "The boat"]);
  await application.restart();
  await search("tag:sea");
  await expect.poll(found).toEqual(["A shell", "At home", "The boat"]);
});

it("begins the week of a search where the person's settings do", async () => {
  // The last day of a week that begins on Monday; of one that begins on Sunday it would be the first.
  const sunday = new Date();
  // `getDay` gives 0 for Sunday. A Wednesday, 3, moves on by (7 − 3) % 7 = 4 days, and a Sunday
  // stays.
  sunday.setDate(sunday.getDate() + ((7 - sunday.getDay()) % 7));
  // Built from local parts, because a date in UTC could be a day off.
  const due = [sunday.getFullYear(), sunday.getMonth() + 1, sunday.getDate()].map((part) => `${part}`.padStart(2, "0"));
  const application = await Application.visit({
    ".quimbel/general-settings.json": '{"general.weekStart":"monday"}',
    "Call.md": `---\nid: call\ntitle: Call home\ntype: task\ndue: ${due.join("-")}\n---\n`,
  });
  const { page } = application;
  const files = page.getByRole("complementary", { name: "Files" });
  await files.getByRole("button", { name: "Search files and folders" }).click();
  await files.getByRole("combobox", { name: "Search files and folders" }).fill("due:thisweek");
  await expect.poll(() => files.getByRole("treeitem").allInnerTexts()).toEqual(["Call home"]);
});

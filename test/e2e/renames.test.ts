/*
 * Renames folders and notes in the file browser and in a note's header while something that
 * depends on them is open. The tests poll the saved files until links and queries have followed,
 * and check that text typed in between is still there. Each step waits for the files of the step
 * before, so the order of the renames is part of what is tested.
 */
import { expect, it } from "vitest";
import { Application } from "./application";

const note = (id: string, title: string, body: string) => `---\nid: ${id}\ntitle: ${title}\n---\n${body}\n`;

it("lets an open note follow what is renamed in the file browser, with what is typed meanwhile", async () => {
  // A.md names Plan in four ways. Renaming the folder touches only the two with a path,
  // [p](Work/Plan.md) and [[Work/Plan]]; renaming the note touches all four.
  const application = await Application.visit({
    "Work/Plan.md": note("plan", "Plan", "# Goals\n\n[[Plan]] [[A]]"),
    "A.md": note("a", "A", "[[Plan#Goals|x]] ![[Plan]] [p](Work/Plan.md) [[Work/Plan]]"),
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: /: A$/ }).click();
  const text = page.getByRole("textbox", { name: "Note text" });
  const type = async (words: string) => {
    // A press in the middle would go into the embedded note.
    await text.first().press("Control+End");
    await page.keyboard.type(words);
  };
  const files = page.getByRole("tree", { name: "Files" });
  const rename = async (name: RegExp, newName: string) => {
    await files.getByRole("treeitem", { name }).click({ button: "right" });
    await page.getByRole("menuitem", { name: /^Rename/ }).click();
    await page.keyboard.press("Control+A");
    await page.keyboard.type(newName);
    await page.keyboard.press("Enter");
  };
  // Returns the polling assertion, so the caller adds a matcher and awaits it.
  const saved = (path: string) => expect.poll(() => application.read(path));

  await type("first ");
  await rename(/Work/, "Job");
  await saved("A.md").toContain("[p](Job/Plan.md) [[Job/Plan]]");
  await files.getByRole("treeitem", { name: /Job/ }).click();
  await rename(/Plan/, "Road");
  await saved("A.md").toContain("[[Road#Goals|x]] ![[Road]] [p](Job/Road.md) [[Job/Road]]");
  await saved("Job/Road.md").toContain("[[Road]]");
  // The cursor text was "first " before both renames. "first second" in the file shows that
  // neither rewrite dropped or replaced what was typed.
  await type("second");
  await saved("A.md").toContain("first second");
  // A late save to the old path would have brought this file back.
  expect(await application.read("Work/Plan.md")).toBeNull();

  const title = page.getByRole("textbox", { name: "Filename header" });
  // This name is refused. The notice stays until a later name is accepted, and its button leads
  // back to the field with the refused name still in it.
  await title.fill("Road [1");
  await title.press("Enter");
  const notice = page.getByText("The note could not be renamed");
  await notice.waitFor();
  await page.getByRole("button", { name: "Change it" }).click();
  expect(await title.inputValue()).toBe("Road [1");
  await title.fill("Street");
  await title.press("Enter");
  await saved("Street.md").toContain("first second");
  await notice.waitFor({ state: "detached" });
});

it("keeps a list in a note on its folder, with the row that somebody is filling in there", async () => {
  const list = { id: "list", type: "search-widget", props: { query: "path:Work" } };
  const application = await Application.visit({
    "Home.md": note("home", "Home", '```quimbel-search\n{"id":"list"}\n```'),
    "Home.blocks.json": JSON.stringify({ version: 1, blocks: { list } }),
    "Work/Plan.md": note("plan", "Plan", ""),
  });
  const { page } = application;
  const files = page.getByRole("tree", { name: "Files" });
  await files.getByRole("treeitem", { name: "Home" }).click();
  // This and row below read application.page at each call, because the restart may put another
  // page there.
  const found = () => application.page.getByRole("group", { name: "Search block" }).getByText("Plan");
  await found().waitFor();
  await page.getByRole("button", { name: "New row" }).click();
  const row = () => application.page.getByRole("textbox", { name: "Title of the new item" });
  // The row is filled in but not finished with Enter, so no note holds this title when the
  // application restarts.
  await row().fill("Half");
  await files.getByRole("treeitem", { name: "Work" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: /^Rename/ }).click();
  await page.keyboard.press("Control+A");
  await page.keyboard.type("My job");
  await page.keyboard.press("Enter");
  // The new name has a space, so the query needs quotes around it, and JSON escapes those:
  // path:Work becomes path:\"My job\".
  await expect.poll(() => application.read("Home.blocks.json")).toContain('path:\\"My job\\"');
  await application.restart();
  await found().waitFor();
  await expect.poll(() => row().inputValue()).toBe("Half");
});

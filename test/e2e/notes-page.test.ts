/*
 * Drives the application through its page, by roles, labels and keys, and checks what the vault's
 * files hold afterwards. The tests start in openVault, which hands over the application once its
 * empty start page is drawn, and each goes on alone with the files it passed in. Edits reach a
 * file some time after the keys, so checks on files mostly poll until the expected text is there.
 * Where a test looks at a file once, something on the page or in another file has been waited for
 * first.
 */
import { readdir } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * The id, plan, also names the folder in which the versions of this note are kept. Tests compare
 * whole files with this string, so the front matter and the last line break count too.
 */
const plan = "---\nid: plan\ntitle: Plan\nauthor: Ada\n---\nThe first thought.\n";

async function openVault(files: Record<string, string>): Promise<Application> {
  const application = await Application.visit(files);
  // Without this wait a test's first click could come before the vault is open.
  await application.page.getByText("No note selected").waitFor();
  return application;
}

it("brings an earlier text back, and keeps the one it replaces", async () => {
  const application = await openVault({ "Plan.md": plan });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).click();
  const text = page.getByRole("textbox", { name: "Note text" });
  await text.click();
  await page.keyboard.press("Control+A");
  // With all of the text selected, the first key replaces it. The first thought then exists only
  // as a kept version.
  await page.keyboard.type("A better one.");
  // Nobody has waited for the text to be saved.
  await page.getByRole("button", { name: "History" }).click();
  const history = page.getByRole("complementary", { name: "History" });
  // The click waits until such an entry exists, so it also waits for the edit to be kept as a
  // version.
  await history.getByRole("button", { name: "Edited" }).click();
  await expect.poll(() => page.getByLabel("Text of this version").innerText()).toContain("The first thought.");
  await page.getByRole("button", { name: "Restore this version" }).click();
  // Nobody waits for the note to be opened anew, either.
  await page.keyboard.type("Again: ");
  // The panel's going is awaited only after the typing, so the keys may arrive while the restoring
  // is still under way.
  await history.waitFor({ state: "detached" });
  // The words typed blindly must stand before the restored sentence: the caret has to be at the
  // start of the text, and no key may be lost.
  await expect.poll(() => text.innerText()).toContain("Again: The first thought.");
  // The pattern is anchored at the end of the file, so nothing of the replaced text may follow the
  // restored sentence.
  await expect.poll(() => application.read("Plan.md")).toMatch(/\nAgain: The first thought\.\n$/);
  const versions = await readdir(path.join(application.vault, ".quimbel/versions/plan"));
  const kept = await Promise.all(versions.map((name) => application.read(`.quimbel/versions/plan/${name}`)));
  // The number and order of the versions are left open; one of them has to hold the replaced text.
  // A read can give null, hence the question mark.
  expect(kept.some((version) => version?.includes("A better one."))).toBe(true);

  // What is typed from here on belongs to the restored text.
  await text.click();
  await page.keyboard.press("Control+End");
  await page.keyboard.type("And the next.");
  // Any white space may lie between the sentences, because Control+End can put the caret on a line
  // after the first one. Keys that went to the replaced text would never show up here.
  await expect.poll(() => application.read("Plan.md")).toMatch(/first thought\.\s+And the next\./);
});

it("adds to the open History what is kept meanwhile, and takes no key from the text", async () => {
  const { page } = await openVault({ "Plan.md": plan });
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.getByRole("textbox", { name: "Note text" }).waitFor();
  await page.getByRole("button", { name: "History" }).click();
  const history = page.getByRole("complementary", { name: "History" });
  // The list has to be seen empty before the typing. Otherwise the entry could have been there
  // when the panel opened, and its later arrival would prove nothing.
  await history.getByText("No versions yet").waitFor();
  await page.getByRole("textbox", { name: "Note text" }).click();
  await page.keyboard.press("Control+End");
  await page.keyboard.type("And the next.");
  await history.getByRole("button", { name: "Edited" }).waitFor();
  // isVisible answers at once and doesn't wait; the new entry has been waited for just above.
  expect(await history.getByText("No versions yet").isVisible()).toBe(false);
  // There is no click on the text before these keys. Had the new entry drawn the focus to the
  // panel, they would be missing from the note.
  await page.keyboard.type(" And more.");
  await page.getByRole("textbox", { name: "Note text" }).getByText("And the next. And more.").waitFor();
});

it("shows a note to whoever has left another page before that had loaded", async () => {
  const application = await openVault({ "Plan.md": plan });
  const { page } = application;
  const openTrash = () => page.locator('[data-nav="trash"]').click();
  await openTrash();
  // This first visit to the trash runs to its end. The second one, further down, is the one that
  // is left early.
  await page.getByText("Nothing in trash.").waitFor();
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.getByRole("textbox", { name: "Note text" }).waitFor();
  // Within the callback only the titles of the tabs are waited for. The text of the note is looked
  // for after the callback has ended.
  await application.whileHostWaits(async () => {
    await openTrash();
    await page.getByRole("tab", { name: "Trash" }).waitFor();
    await page.getByRole("treeitem", { name: "Plan" }).click();
    await page.getByRole("tab", { name: "Plan" }).waitFor();
  });
  const text = page.getByRole("textbox", { name: "Note text" });
  // The click puts the caret into this line and End moves it behind the full stop, so the next
  // words must join the sentence without a line break.
  await text.getByText("The first thought.").click();
  await page.keyboard.press("End");
  await page.keyboard.type(" And the next.");
  await expect.poll(() => application.read("Plan.md")).toContain("The first thought. And the next.");
});

it("puts deleted notes back as they were, also in a small window", async () => {
  const application = await openVault({ "Plan.md": plan, "Sub/Road.md": "---\nid: road\ntitle: Road\n---\nLong.\n" });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.getByRole("textbox", { name: "Note text" }).waitFor();
  // The size matters twice: at this width the list of files gives way to the text, and at this
  // height the way to the trash moves into a menu.
  await page.setViewportSize({ width: 720, height: 520 });
  const files = page.getByRole("complementary", { name: "Files" });
  await expect.poll(() => files.isVisible(), { message: "The text has the room" }).toBe(false);
  // Brings the hidden list of files back, as the note can only be picked for deletion there.
  await page.locator('[data-nav="notes"]').click();
  await page.getByRole("treeitem", { name: "Plan" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  // Names match by part unless exact is set. The menu item of the same name has another role and
  // so isn't meant here.
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  // A read gives null once the file is gone from its place.
  await expect.poll(() => application.read("Plan.md")).toBeNull();

  // So low a window has no room for all icons.
  await page.getByRole("button", { name: /^More navigation/ }).click();
  await page.getByRole("menuitem", { name: "Trash" }).click();
  // Choosing the trash has to put the list of files away again, as opening a note did.
  await expect.poll(() => files.isVisible()).toBe(false);
  await page.getByRole("button", { name: "Restore Plan" }).click();
  await page.getByText("Nothing in trash.").waitFor();
  // The whole file is compared, front matter included. One look is enough, since the empty trash
  // has been waited for.
  expect(await application.read("Plan.md")).toBe(plan);
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await expect.poll(() => page.getByRole("textbox", { name: "Note text" }).innerText()).toContain("The first thought.");

  // The trash is in view while something else is deleted.
  await page.locator('[data-nav="trash"]').click();
  await page.getByText("Nothing in trash.").waitFor();
  await page.getByRole("treeitem", { name: "Plan" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  // The page of the trash isn't opened again, so the button can only appear if the page follows
  // the deletion by itself.
  await page.getByRole("button", { name: "Restore Plan" }).waitFor();
});

it("deletes and restores by keys that follow each other at once", async () => {
  const road = "---\nid: road\ntitle: Road\n---\nLong.\n";
  const application = await openVault({ "Plan.md": plan, "Road.md": road });
  const { page } = application;
  // Reads both files in a fixed order, so that one comparison covers the pair: [null, road] says
  // that Plan is gone and Road untouched.
  const both = async () => [await application.read("Plan.md"), await application.read("Road.md")];
  await page.getByRole("treeitem", { name: "Plan" }).focus();
  // The keys ask for the deletion, go to the button that confirms it and press that. No wait lies
  // between them, so the question must take the focus before Tab arrives.
  for (const key of ["Delete", "Tab", "Enter"]) await page.keyboard.press(key);
  await expect.poll(both).toEqual([null, road]);
  await page.getByRole("treeitem", { name: "Road" }).focus();
  for (const key of ["Delete", "Tab", "Enter"]) await page.keyboard.press(key);
  await expect.poll(both).toEqual([null, null]);

  await page.locator('[data-nav="trash"]').click();
  await page.getByRole("button", { name: "Restore Plan" }).waitFor();
  // The first button in the list is taken whatever its note. By the check below it is Road's, the
  // note deleted last.
  await page
    .getByRole("button", { name: /^Restore / })
    .first()
    .focus();
  // The second Enter follows while the first restoring may still be waiting. It must not bring
  // back the next note in the list as well.
  await application.whileHostWaits(async () => {
    for (const key of ["Enter", "Enter"]) await page.keyboard.press(key);
  });
  // The next one comes back only when it is asked for.
  await page.locator('[aria-label="Select Plan"]:focus').waitFor();
  expect(await both()).toEqual([null, road]);
  await page.getByRole("button", { name: "Restore Plan" }).press("Enter");
  await expect.poll(both).toEqual([plan, road]);
});

it("comes back to where one was in a long note", async () => {
  const lines = Array.from({ length: 300 }, (_, number) => `Line ${number}`).join("\n\n");
  const application = await openVault({ "Plan.md": plan, "Road.md": `---\nid: road\ntitle: Road\n---\n${lines}\n` });
  const { page } = application;
  // A locator is looked up anew at each use, so this one serves before the note is left and after
  // the return.
  const end = page.getByText("Line 299", { exact: true });
  await page.getByRole("treeitem", { name: "Road" }).click();
  await page.getByRole("textbox", { name: "Note text" }).press("Control+End");
  await end.waitFor();
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.getByText("The first thought.").waitFor();
  await page.getByRole("button", { name: "Back" }).click();
  // The editor draws only the lines near the place it shows, so the last line appears only if the
  // note opens where it was left.
  await end.waitFor();
});

it("answers a press on a tag or a file, and offers to ask the assistant about selected words", async () => {
  const { page } = await openVault({
    "Plan.md": "---\nid: plan\ntitle: Plan\n---\nFirst\n\nFor the #garden, see [[map.pdf]].\n",
    "Seeds.md": "---\nid: seeds\ntitle: Seeds\ntags: [garden]\n---\n",
    "map.pdf": "%PDF-1.4",
  });
  await page.getByRole("treeitem", { name: "Plan" }).click();
  const text = page.getByRole("textbox", { name: "Note text" });
  // A double click selects one word. It aims near the left edge because the centre of a wide line
  // could lie beyond so short a word.
  await text.getByText("First").dblclick({ position: { x: 8, y: 8 } });
  const menu = page.getByRole("toolbar", { name: "Selection" });
  await menu.getByRole("button", { name: "Bold" }).waitFor();
  await menu.getByRole("button", { name: "Ask AI" }).waitFor();
  // Home drops the selection, so that the clicks below meet plain text.
  await page.keyboard.press("Home");

  await text.getByText("map.pdf").click();
  // The file holds nothing but the first line of a PDF and can't be opened. The message that names
  // it proves that the press on the link reached the file.
  await page.getByText("Could not open map.pdf.").waitFor();
  await page.getByRole("button", { name: "Close", exact: true }).click();
  await text.getByText("#garden").click();
  // Plan has the tag in its text and Seeds in its front matter. The count of two shows that both
  // ways are found.
  await page.getByText("2 results").waitFor();
});

/*
 * Changes files through the tree, its menus, drags and dialogs, and from outside the application,
 * then checks that tree and folder agree. Tests work on real folders: some look at the disk,
 * others at the rows, and many wait for one before acting on the other. Most of them define short
 * helpers that find a row by its name and choose an entry of its menu. Inside a test, each move or
 * renaming sets the names and places that later steps rely on.
 */
import { existsSync } from "node:fs";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * The text repeats the id, so a note can still be recognised by its content after its file was
 * moved or renamed.
 */
const note = (id: string, title: string) => `---\nid: ${id}\ntitle: ${title}\n---\nThe text of ${id}\n`;

it("keeps the vault's folder and its tree in step, whoever changes them", async () => {
  const application = await Application.visit({
    "Garden/Plan.md": note("garden", "Plan"),
    "House/Plan.md": note("house", "Plan"),
    "House/a,b.pdf": "%PDF",
    "Old/Letter.md": note("letter", "Letter"),
    "Top.md": note("top", "Top"),
  });
  const { page, vault } = application;
  const row = (name: string) => page.getByRole("treeitem", { name });
  // Gives back a poll that checks nothing yet. The caller adds `toBe(true)` and awaits it; the
  // name in the message tells which path was missing.
  const exists = (name: string) => expect.poll(() => existsSync(path.join(vault, name)), { message: name });
  const choose = async (name: string, entry: string) => {
    await row(name).click({ button: "right" });
    // Exact names keep "Rename" apart from "Rename folder".
    await page.getByRole("menuitem", { name: entry, exact: true }).click();
  };

  await choose("Garden", "New folder");
  // The field for the name has the focus at once, so no click comes before typing. On renaming,
  // what is typed replaces the old name: "Orchard", not "GardenOrchard".
  await page.keyboard.type("Seeds");
  await page.keyboard.press("Enter");
  await exists("Garden/Seeds").toBe(true);
  await choose("Garden", "Rename folder");
  await page.keyboard.type("Orchard");
  await page.keyboard.press("Enter");
  await exists("Orchard/Seeds").toBe(true);
  // The folder was open before it was renamed and has to be open under its new name, or its child
  // would have no row.
  await row("Seeds").waitFor();

  // A drag that rests on the folder opens it, and shows the other Plan.
  const plan = row("Plan").and(page.locator('[data-row-key="meta:garden"]'));
  // A taken name: first nothing happens, then both notes are there with their own texts.
  await plan.dragTo(row("House"));
  // `plan` finds its row by the note's id, so it stays right after the folder's renaming and after
  // each undone move.
  await page.getByRole("button", { name: "Cancel" }).click();
  expect(await application.read("Orchard/Plan.md")).toContain("The text of garden");
  await plan.dragTo(row("House"));
  await page.getByRole("button", { name: "Replace" }).click();
  await expect.poll(() => application.read("House/Plan.md")).toContain("The text of garden");
  // Undoing has two sides: the replaced text returns to House, and the moved note goes back to
  // Orchard.
  await page.getByRole("button", { name: "Undo" }).click();
  // A read that fails while the files are being put back counts as empty text, so the poll tries
  // again.
  await expect.poll(() => application.read("House/Plan.md").catch(() => "")).toContain("The text of house");
  expect(await application.read("Orchard/Plan.md")).toContain("The text of garden");
  await plan.dragTo(row("House"));
  await page.getByRole("button", { name: "Keep both" }).click();
  // The note that arrives gets the number, and the one already there keeps its name.
  await expect.poll(() => application.read("House/Plan-2.md")).toContain("The text of garden");
  expect(await application.read("House/Plan.md")).toContain("The text of house");

  // Opens the folder, unless it is open.
  await row("House").press("ArrowRight");
  await choose("a,b.pdf", "Move to…");
  // Small letters find "Seeds" inside Orchard. The file is no note and has a comma in its name,
  // and both have to survive the move.
  await page.keyboard.type("seeds");
  await page.keyboard.press("Enter");
  await exists("Orchard/Seeds/a,b.pdf").toBe(true);
  // The note has moved out, but Seeds is still inside, so the folder counts as filled.
  await row("Orchard").press("Delete");
  await page.getByText("Only an empty folder can be deleted.").waitFor();

  await row("Top").focus();
  await page.keyboard.press("F2");
  // The name is left half typed while the folder changes from outside. If redrawing the tree reset
  // the field, the remaining "me" could not complete "Half a name".
  await page.keyboard.type("Half a na");
  await writeFile(path.join(vault, "Echo.md"), "From another program\n");
  await rm(path.join(vault, "Old"), { recursive: true });
  await row("Echo").waitFor();
  // Both changes must have reached the tree before typing goes on, or the redrawing would not be
  // tested.
  await row("Old").waitFor({ state: "detached" });
  await page.keyboard.type("me");
  await page.keyboard.press("Enter");
  await exists("Half a name.md").toBe(true);
  await expect.poll(() => row("House").getAttribute("aria-expanded")).toBe("true");

  await choose("Echo", "Rename");
  // A name that looks like markup has to stay plain text, in the tree as well as on the disk.
  await page.keyboard.type('<img src=x> "2"');
  await page.keyboard.press("Enter");
  await exists('<img src=x> "2".md').toBe(true);

  await page.getByRole("button", { name: "Search files and folders" }).click();
  await page.keyboard.type("plan-2");
  // The list has to be narrowed before the arrow is pressed, or the key would choose from the full
  // tree.
  await row("Half a name").waitFor({ state: "detached" });
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  // The text tells the numbered copy from House's own Plan, which has the same title.
  await page.getByRole("textbox", { name: "Note text" }).getByText("The text of garden").waitFor();
});

it("gives the first press beside the sidebar's labels to what is pressed", async () => {
  const { page } = await Application.visit({ "Home.md": note("home", "Home") });
  await page.getByRole("button", { name: "Expand sidebar" }).click();
  const pin = page.getByRole("button", { name: "Pin file browser" });
  // A single press has to do two things: the sidebar folds, which brings back the button to expand
  // it, and the pin changes to not pressed. A press used up by the folding would leave the pin as
  // it was.
  await pin.click();
  await page.getByRole("button", { name: "Expand sidebar" }).waitFor();
  expect(await pin.getAttribute("aria-pressed")).toBe("false");
  await pin.click();
});

it("goes to another vault and back with everything that was typed", async () => {
  const application = await Application.visit({ "Home.md": note("home", "Home") });
  const { page, vault } = application;
  // The second vault lies beside the first and is written straight to the disk.
  const other = path.join(path.dirname(vault), "other");
  await mkdir(other);
  await writeFile(path.join(other, "Away.md"), note("away", "Away"));
  const row = (name: string) => page.getByRole("treeitem", { name });
  const typeAndSwitch = async (name: string, text: string) => {
    await row(name).click();
    // Finding the editor by the note's text makes sure that the right note is open before anything
    // is typed. "Home" is looked for as "The text of home".
    await page.locator(".cm-content", { hasText: `The text of ${name.toLowerCase()}` }).click();
    await page.keyboard.press("Control+End");
    await page.keyboard.type(text);
    // Pressed right after typing, with no wait for a save: that is the moment at which words could
    // be lost.
    await page.getByRole("button", { name: "Switch vault" }).click();
  };

  await row("Home").waitFor();
  // The answer is laid down before the button that asks for a folder is pressed.
  await application.chooseFolder(other);
  await typeAndSwitch("Home", "typed at home");
  await page.getByRole("button", { name: "Open another folder…" }).click();
  await row("Away").waitFor();
  await page.locator("main :focus").waitFor();
  // Read once, without polling: when the other vault is on the page, the words must already be on
  // the disk.
  expect(await application.read("Home.md")).toContain("typed at home");

  await typeAndSwitch("Away", "typed away");
  await page.getByRole("button", { name: /^vault/ }).click();
  await row("Home").waitFor();
  // This file lies outside `vault`, so it is read by its full path.
  expect(await readFile(path.join(other, "Away.md"), "utf8")).toContain("typed away");
});

it("files new notes in the Collection that it shows, acts on several shortcuts, and shows a property's icons", async () => {
  // The definition is put into the vault as a file. Its option carries the icon, and the last
  // setting is what brings it into the rows.
  const stage = {
    type: "list",
    label: "Stage",
    options: [{ value: "Ripe", icon: "emoji:🍓" }],
    showInFileBrowser: true,
  };
  const application = await Application.visit({
    "Plum.md": note("plum", "Plum"),
    "Pear.md": note("pear", "Pear"),
    ".quimbel/property-defs.json": JSON.stringify({ stage }),
  });
  const { page } = application;
  const { keyboard } = page;
  const row = (name: string) => page.getByRole("treeitem", { name });
  const entry = (name: string) => page.getByRole("menuitem", { name, exact: true }).click();

  await row("Plum").click({ button: "right" });
  await entry("Set Stage…");
  await keyboard.type("ripe");
  await keyboard.press("Enter");
  await keyboard.press("Enter");
  // "ripe" was typed, but the option's own spelling has to be stored.
  await expect.poll(() => application.read("Plum.md")).toContain("stage: Ripe");
  await row("Plum").getByText("🍓").waitFor();

  await page.getByRole("button", { name: "New", exact: true }).click();
  await entry("New Collection");
  await keyboard.type("Jam");
  await keyboard.press("Enter");
  await row("Jam").waitFor();
  await row("Plum").click({ modifiers: ["Control"] });
  await row("Pear").click({ modifiers: ["Control"] });
  // The right click falls on one of two selected rows and has to keep both; the number in the next
  // entry depends on it.
  await row("Pear").click({ button: "right" });
  await entry("Add 2 shortcuts to folder…");
  await keyboard.type("jam");
  await keyboard.press("Enter");
  await row("Jam").dblclick();
  // Two rows are left after the double click, so the tree now shows the Collection's content and
  // no longer the whole vault.
  await expect.poll(() => page.getByRole("treeitem").allInnerTexts()).toHaveLength(2);

  await page.getByRole("button", { name: "New", exact: true }).click();
  await entry("New note");
  await keyboard.type("Sugar");
  await keyboard.press("Enter");
  // The new note has a row here, so it was filed in the open Collection. It is also the one row
  // left after the two shortcuts are removed.
  await row("Sugar").waitFor();
  await row("Plum").click({ modifiers: ["Control"] });
  await row("Pear").click({ modifiers: ["Control"] });
  await row("Pear").click({ button: "right" });
  await entry("Remove 2 shortcuts");
  await row("Plum").waitFor({ state: "detached" });
  await expect.poll(() => page.getByRole("treeitem").count()).toBe(1);
  expect(await application.read("Plum.md"), "The files stay").not.toBeNull();
});

it("renames nothing by a note that is dropped on a title, and gives its name to a field", async () => {
  const application = await Application.visit({
    "Diary.md": "Words\n",
    "Rome.md": "---\nid: rome\ntitle: Rome\n---\n",
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Diary" }).click();
  const rome = page.getByRole("treeitem", { name: "Rome" });
  const title = page.getByRole("textbox", { name: "Filename header" });
  await rome.dragTo(title);
  // The click brings the focus into the note, where the key for finding is to be pressed.
  await page.locator(".cm-line", { hasText: "Words" }).click();
  await page.keyboard.press("Control+f");
  const field = page.getByRole("searchbox", { name: "Find in file" });
  await rome.dragTo(field);
  // Both are read at the end: the same drop puts "Rome" into an ordinary field and leaves the
  // title at "Diary".
  expect([await field.inputValue(), await title.inputValue()]).toEqual(["Rome", "Diary"]);
});

/*
 * Checks that words which were never saved outlast the end of the application. `PLACES` tells for
 * each field how to reach it, where its words stand afterwards and how to give them up. One test
 * body runs over all of these: it types until the words are on disk, kills the application, opens
 * it again, finds the words and drops them. Two more tests borrow single entries, for a normal
 * restart and for a vault folder that has moved.
 */
import { readdir, readFile, rename } from "node:fs/promises";
import path from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { pickVault } from "../driven-application";
import { Application } from "./application";
import { savedViewsFile } from "./saved-views-file";

/**
 * Extra header lines have to bring their own line break, because the closing dashes follow
 * directly.
 */
const note = (id: string, header = "") => `---\nid: ${id}\ntitle: ${id}\n${header}---\nText\n`;
const points = [
  { x: 20, y: 20 },
  { x: 280, y: 20 },
];
/**
 * The frame ends at a height of 200 and the arrow begins at 260, so a click on one can't hit the
 * other. The arrow has a label from the start, since the test needs one to double-click.
 */
const nodes = [
  { id: "frame", type: "frame", x: 0, y: 0, width: 400, height: 200, props: { title: "Frame" } },
  { id: "arrow", type: "arrow", x: 0, y: 260, width: 300, height: 40, props: { points, label: "Way" } },
];
/**
 * Holds what the places need: a note, a board, a saved view named Notes for the list and its new
 * row, and a date format set to custom for the field with its pattern.
 */
const files = {
  "Plan.md": note("Plan"),
  "Board.md": note("Board", "type: canvas\n"),
  "Board.canvas.json": JSON.stringify({ version: 1, nodes, edges: [] }),
  ".quimbel/general-settings.json": '{"general.dateFormat":"custom"}',
  ".quimbel/saved-views.json": savedViewsFile("Notes", "type:note", { type: "table", columns: [{ key: "title" }] }),
};

/**
 * Without `exact` a name also matches as a part of a longer one, and "Title" would find "Title of
 * the new item" too.
 */
const textbox = (page: Page, name: string) => page.getByRole("textbox", { name, exact: true });
const open = (page: Page, file: string) => page.getByRole("treeitem", { name: file }).click();
async function run(page: Page, words: string, name: string | RegExp): Promise<void> {
  await page.keyboard.press("Control+k");
  await page.keyboard.type(words);
  await page.getByRole("option", { name }).first().click();
}

interface Place {
  /** Goes to the field. */
  readonly go: (page: Page) => Promise<Locator>;
  /** Where the words stand after the crash, if not in the field that one goes to in the same way. */
  readonly back?: (page: Page) => Promise<Locator>;
  /** Gives them up. */
  readonly drop: (page: Page) => Promise<void>;
}

/**
 * Returns a function of the page, so that `press("Cancel")` can stand as a `drop` just as it is.
 */
const press = (name: string) => (page: Page) => page.getByRole("button", { name, exact: true }).click();
const undo = (page: Page) => page.keyboard.press("ControlOrMeta+Z");

const PLACES: Readonly<Record<string, Place>> = {
  "a note's title": {
    async go(page) {
      await open(page, "Plan");
      return textbox(page, "Filename header");
    },
    drop: press("Back to “Plan”"),
  },
  "a title in a list": {
    async go(page) {
      await open(page, "Notes");
      await page.locator('.quimbel-search-data-row [data-col-key="title"]').first().focus();
      await page.keyboard.press("Enter");
      return textbox(page, "Title");
    },
    drop: (page) => page.keyboard.press("Escape"),
  },
  "a new row": {
    async go(page) {
      await open(page, "Notes");
      await page.getByRole("button", { name: "New row" }).click();
      return textbox(page, "Title of the new item");
    },
    // Doesn't press "New row" again: the unfinished row has to be there already when the list
    // opens.
    async back(page) {
      await open(page, "Notes");
      return textbox(page, "Title of the new item");
    },
    drop: press("Cancel"),
  },
  "the label of an arrow": {
    async go(page) {
      await open(page, "Board");
      await page.locator(".canvas-arrow-label").dblclick();
      return textbox(page, "Arrow label");
    },
    // After a crash the words stand in the label itself and no field is open, so this returns an
    // element without a value.
    async back(page) {
      await open(page, "Board");
      return page.locator(".canvas-arrow-label");
    },
    drop: undo,
  },
  "the title of a frame": {
    async go(page) {
      await open(page, "Board");
      await page.locator(".canvas-frame-title button").click();
      return textbox(page, "Frame title");
    },
    async back(page) {
      await open(page, "Board");
      return page.locator(".canvas-frame-title");
    },
    drop: undo,
  },
  "a recipe for the assistant": {
    async go(page) {
      await run(page, "extract a recipe", /^Extract a recipe/);
      return textbox(page, "Recipe text");
    },
    drop: press("Cancel"),
  },
  "a pattern in the settings": {
    async go(page) {
      await run(page, "settings general", /Settings: General/);
      return textbox(page, "Custom date format").first();
    },
    drop: press("Discard this text"),
  },
  "a new type": {
    async go(page) {
      await run(page, "settings types", /Settings: Types/);
      await press("New type")(page);
      return textbox(page, "Display name");
    },
    drop: press("Cancel"),
  },
  "an import routine": {
    async go(page) {
      await run(page, "import routines", /Settings: Import routines/);
      await page.getByRole("button", { name: "New routine" }).click();
      return textbox(page, "Routine name");
    },
    // Leaves out "New routine", because the one that was begun has to open again by itself.
    async back(page) {
      await run(page, "import routines", /Settings: Import routines/);
      return textbox(page, "Routine name");
    },
    // Going back asks first, and only "Leave" gives the routine up.
    async drop(page) {
      await press("Back to routines")(page);
      await press("Leave")(page);
    },
  },
  "a question to the assistant": {
    async go(page) {
      await page.keyboard.press("Control+Shift+L");
      return textbox(page, "Message");
    },
    // No button discards a message, so the field is emptied by hand. Nothing clicks into it
    // before, so it must have the focus from `go`.
    async drop(page) {
      await page.keyboard.press("ControlOrMeta+A");
      await page.keyboard.press("Delete");
    },
  },
};

/** What this device has of words that are written nowhere. */
async function readKept({ userData }: Application): Promise<string> {
  const folder = path.join(userData, "texts");
  // A folder that doesn't exist yet counts as no text, and so does a file that vanishes between
  // listing and reading. Callers simply ask again.
  const files = await readdir(folder).catch(() => []);
  // One that is still being written doesn't count.
  const names = files.filter((name) => /half-typed|ai-draft/.test(name) && !name.endsWith(".new"));
  return (await Promise.all(names.map((name) => readFile(path.join(folder, name), "utf8").catch(() => "")))).join();
}

const shown = (place: Locator) =>
  place.evaluate((element) => (element as HTMLInputElement).value ?? element.textContent);

/** Types into a place until the application ends in the middle of it. */
async function typeUntilCrash(application: Application, place: Place): Promise<void> {
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).waitFor();
  await (await place.go(page)).focus();
  await page.keyboard.press("End");
  // Each round types ten characters at 30 milliseconds apiece, about a third of a second, and then
  // looks at the disk. A save that waited for a longer pause would never come, and the test would
  // run out of time here.
  while (!(await readKept(application)).includes("On and on")) await page.keyboard.type("On and on ", { delay: 30 });
  await application.kill();
}

it.each(Object.entries(PLACES))("has what was typed without a pause into %s after a crash", async (_, place) => {
  const application = await Application.visit(files);
  await typeUntilCrash(application, place);
  await application.open();
  // Most places are found again in the way they were first reached, so `go` stands in where `back`
  // is missing.
  const { back = place.go } = place;
  await application.page.getByRole("treeitem", { name: "Plan" }).waitFor();
  const again = await back(application.page);
  await again.waitFor();
  await expect.poll(() => shown(again)).toContain("On and on");
  await place.drop(application.page);
  // Given up has to mean gone from the disk as well as from the page, or the words would return at
  // the next start.
  await expect.poll(() => readKept(application)).not.toContain("On and on");
  await expect.poll(() => application.page.getByText("On and on").count()).toBe(0);
});

it("keeps what stands in a dialog when the computer shuts down, and a routine while somebody looks at a note", async () => {
  const application = await Application.visit(files);
  const recipe = PLACES["a recipe for the assistant"]!;
  await application.page.getByRole("treeitem", { name: "Plan" }).waitFor();
  await (await recipe.go(application.page)).fill("Two onions");
  // Restarts right after the words were filled in, without a look at the disk, so closing has to
  // store whatever is still pending.
  await application.restart();
  await application.page.getByRole("treeitem", { name: "Plan" }).waitFor();
  expect(await (await recipe.go(application.page)).inputValue()).toBe("Two onions");
  await recipe.drop(application.page);

  const { page } = application;
  const routine = PLACES["an import routine"]!;
  await (await routine.go(page)).fill("Bank");
  await page.getByRole("button", { name: "Next", exact: true }).click();
  await open(page, "Plan");
  await textbox(page, "Note text").waitFor();
  // Doesn't use `go` here, which would begin another routine. The open one has to come back at the
  // step it was left at.
  await run(page, "import routines", /Settings: Import routines/);
  await page.getByRole("tab", { name: "2. Notes", selected: true }).waitFor();
  await press("Previous")(page);
  expect(await textbox(page, "Routine name").inputValue()).toBe("Bank");
  await routine.drop(page);
});

it("has half a title also if the vault's folder was moved since", async () => {
  const application = await Application.start({ files });
  await pickVault(application.page);
  const title = PLACES["a note's title"]!;
  await typeUntilCrash(application, title);
  const moved = `${application.vault}-moved`;
  await rename(application.vault, moved);
  // The new folder is set before the application opens, so that "Connect Vault" leads there.
  await application.chooseFolder(moved);
  await application.open();
  const { page } = application;
  await page.getByRole("button", { name: "Connect Vault" }).first().click();
  await expect.poll(() => readKept(application)).toContain("isOffered");
  const field = await title.go(page);
  // The vault has another path now, so words that were tied to the old path alone would be
  // missing.
  await expect.poll(() => field.inputValue()).toContain("On and on");
});

/*
 * Drives the whole window by keys and clicks, and checks tabs, titles, lists and the focus; some
 * tests also read the vault's files afterwards. All but one start from the same three short notes.
 * Several act in moments when something isn't ready: a note is still being read, a vault is being
 * opened, a page fails to load or the vault's folder is missing. What they ask is that keys, tabs
 * and words end up where they were meant to go.
 */
import { rename, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { pickVault } from "../driven-application";
import { Application } from "./application";

const note = (title: string, text = "") => `---\nid: ${title.toLowerCase()}\ntitle: ${title}\n---\n${text}\n`;
const files = { "Plan.md": note("Plan"), "Garden.md": note("Garden", "Roses"), "River.md": note("River") };

/**
 * Returns only when the empty workspace shows, so that the keys a test presses next aren't lost on
 * the welcome or while the vault opens.
 */
async function startInVault(): Promise<Application> {
  const application = await Application.start({ files });
  await pickVault(application.page);
  await application.page.getByText("No note selected").waitFor();
  return application;
}

const tabs = ({ page }: Application) => page.getByRole("tab").allTextContents();
const rows = ({ page }: Application) => page.locator(".qo-title").allTextContents();

it("opens notes by typing, splits the window by keys, and comes back as it was left", async () => {
  const application = await Application.visit(files);
  const { keyboard } = application.page;
  await keyboard.press("Control+k");
  await keyboard.type("gard");
  await keyboard.press("Enter");
  await expect.poll(() => application.page.title()).toBe("Garden — Quimbel");
  await keyboard.press("Control+\\");
  await keyboard.press("Control+k");
  await keyboard.type("plan");
  await keyboard.press("Enter");
  await expect.poll(() => tabs(application)).toEqual(["Garden", "Plan"]);

  await application.kill();
  await application.open();
  await expect.poll(() => tabs(application)).toEqual(["Garden", "Plan"]);
  const editor = application.page.getByRole("textbox", { name: "Note text" });
  // Two panes, two editors: the first has Garden's text, of the second just its presence is asked.
  await expect.poll(() => editor.allInnerTexts()).toEqual([expect.stringContaining("Roses"), expect.anything()]);
  await application.page.keyboard.press("Control+k");
  // Without a query the notes last opened come first: Plan, then Garden, and River, which wasn't
  // opened, at the end. The same keys close the list again.
  await expect.poll(() => rows(application)).toEqual(["Plan", "Garden", "River"]);
  await application.page.keyboard.press("Control+k");
  await application.page.locator("#quick-open-overlay").waitFor({ state: "hidden" });
});

it("lets hidden tabs rest while the vault changes, and shows them as they should be when they come back", async () => {
  const withLink = (title: string) => note(title, "A [[Pond]] here");
  const application = await Application.visit({ "Garden.md": withLink("Garden"), "Plan.md": withLink("Plan") });
  const { page, vault } = application;
  await page.getByText("No note selected").waitFor();
  // Waits for the empty tab, since the keys that follow act on whatever tab is shown.
  const openTab = async () => {
    await page.getByRole("tab", { selected: true }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "New Tab" }).click();
    await page.getByText("No note selected").waitFor();
  };
  const openNote = async (title: string) => {
    await page.keyboard.press("Control+k");
    await page.keyboard.type(title);
    await page.keyboard.press("Enter");
    await page.getByRole("tab", { name: title }).waitFor();
  };
  await openNote("Garden");
  // Counts over the whole page, hidden tabs included: that is how the numbers below tell a tab at
  // rest from one that is up to date.
  const missing = page.locator(".cm-wikilink--unresolved");
  await missing.waitFor();
  await openTab();
  await page.keyboard.press("Control+Shift+F");
  await page.getByRole("combobox", { name: "Search query" }).fill("water");
  await page.getByRole("heading", { name: "No results" }).waitFor();
  await openTab();
  await page.keyboard.press("Alt+Shift+C");
  const calendar = page.locator('[aria-label="Month calendar"]');
  await calendar.waitFor();
  await openTab();
  await openNote("Plan");
  await expect.poll(() => missing.count()).toBe(2);

  // The Swedish locale writes year, month and day with hyphens, and the page reckons the day in
  // its own time zone.
  const today = await page.evaluate(() => new Date().toLocaleDateString("sv"));
  await writeFile(path.join(vault, "Pond.md"), `---\nid: pond\ntitle: Pond\ndate: ${today}\n---\nWater\n`);
  // From 2 to 1: the link in the visible Plan finds its note, the one in the hidden Garden still
  // stands as it was. This also proves that the change has reached the window, so the calendar can
  // be looked at without waiting.
  await expect.poll(() => missing.count()).toBe(1);
  expect(await calendar.textContent()).not.toContain("Pond");

  await page.getByRole("tab", { name: "Calendar" }).click();
  await calendar.getByText("Pond").waitFor();
  await page.getByRole("tab", { name: "Search" }).click();
  await page.getByRole("option", { name: /Pond/ }).waitFor();
  await page.getByRole("tab", { name: "Garden" }).click();
  // Back in view, Garden catches up as well, and no unresolved link is left.
  await expect.poll(() => missing.count()).toBe(0);
});

it("makes a note by keys alone, with the caret in it", async () => {
  const application = await startInVault();
  const { keyboard } = application.page;
  await keyboard.press("Alt+n");
  await keyboard.type("Why not?");
  await keyboard.press("Enter");
  await expect.poll(() => application.page.title()).toBe("Why not? — Quimbel");
  await expect
    .poll(() => application.page.evaluate(() => document.activeElement?.getAttribute("aria-label")))
    .toBe("Note text");
  await keyboard.type("Because");
  await application.stop();
  // The question mark of the title becomes a hyphen in the file's name. The file is read just
  // once, so whatever was typed must be written by the time the application has stopped.
  expect(await application.read("inbox/Why not-.md")).toContain("Because");
});

it("keeps what is typed before the note that was asked for is there", async () => {
  const application = await startInVault();
  const { page } = application;
  const editor = page.getByRole("textbox", { name: "Note text" });
  // Nothing is awaited between Enter and the text, so the letters can come before the note does.
  const open = async (name: string, text: string) => {
    await page.keyboard.press("Control+k");
    await page.keyboard.type(name);
    await page.keyboard.press("Enter");
    await page.keyboard.type(text);
  };
  await application.whileHostWaits(() => open("garden", "Red "));
  await editor.getByText("Red Roses").waitFor();
  // The note from before has the caret until then.
  await application.whileHostWaits(() => open("river", "Wide"));
  await editor.getByText("Wide").waitFor();
  await application.stop();
  // A whole line is asked for. Had "Wide" gone to the note from before, with its caret behind "Red
  // ", the line would be "Red WideRoses".
  expect(await application.read("Garden.md")).toContain("\nRed Roses\n");
  expect(await application.read("River.md")).toContain("Wide");
});

it("leaves the keys to whoever has gone on while a note was being read", async () => {
  const application = await Application.visit(files);
  const { page } = application;
  const editor = page.getByRole("textbox", { name: "Note text" });
  await page.getByRole("treeitem", { name: "River" }).waitFor();
  await application.whileHostWaits(async () => {
    await page.getByRole("treeitem", { name: "Garden" }).click();
    await page.getByRole("button", { name: "Search files and folders" }).click();
    await page.keyboard.type("ri");
  });
  await editor.getByText("Roses").waitFor();
  // Typed after Garden's text has arrived. Had the editor taken the focus, the field would still
  // read "ri".
  await page.keyboard.type("ver");
  await expect.poll(() => page.getByRole("search").getByLabel("Search files and folders").inputValue()).toBe("river");

  // Of two panes that wait for their text, the later one is meant.
  await application.whileHostWaits(async () => {
    await page.getByRole("treeitem", { name: "River" }).click();
    await page.keyboard.press("Control+\\");
  });
  await expect.poll(() => editor.count()).toBe(2);
  await expect.poll(() => editor.last().evaluate((text) => text === document.activeElement)).toBe(true);
});

it("reaches everything by typing, also while the pointer rests on a tab", async () => {
  const application = await startInVault();
  const { page } = application;
  // The welcome is over: there is nothing to go back to.
  expect(await page.getByRole("button", { name: "Back" }).isDisabled()).toBe(true);
  const find = async (query: string) => {
    await page.keyboard.press("Control+k");
    await page.keyboard.type(query);
  };
  await find("river");
  await page.keyboard.press("Enter");
  await page.locator(".ws-tab").hover();
  const location = page.getByRole("navigation", { name: "File location" });
  await expect.poll(() => location.innerText()).toContain("River.md");
  // Another note in the same tab, without the pointer's help.
  await page.getByRole("treeitem", { name: "Garden" }).dispatchEvent("click");
  await expect.poll(() => location.innerText()).toContain("Garden.md");
  // A note's commands come with its text.
  await page.getByRole("textbox", { name: "Note text" }).getByText("Roses").waitFor();
  await find("bullet");
  await expect.poll(() => rows(application)).toEqual(["Bullet"]);
  await page.keyboard.press("Escape");
  // With quotation marks the search goes through the text of notes: no title has this word.
  await find('"roses"');
  await expect.poll(() => rows(application)).toEqual(["Garden"]);
  await page.keyboard.press("Escape");
  await find("theme dark");
  await page.keyboard.press("Enter");
  // Dark leaves no theme attribute on the root element, so undefined is the sign that it was
  // chosen.
  await expect.poll(() => page.evaluate(() => document.documentElement.dataset.theme)).toBeUndefined();
});

it("opens what was asked for while the vault was still being opened", async () => {
  const { page } = await Application.start({ files });
  await page.getByRole("button", { name: "Get started" }).waitFor();
  // Behind the shell's own listener, with which the opening begins.
  await page.evaluate(() => {
    const press = () => document.querySelector<HTMLElement>('[data-nav="meals"]')?.click();
    addEventListener("quimbel:vault-folder-changed", press, { once: true });
  });
  // The listener has to be there before the vault is picked, since the event of that change is
  // what makes it click.
  await pickVault(page);
  await page.getByRole("treeitem", { name: "Garden" }).waitFor();
  await page.getByRole("tabpanel", { name: "Meals" }).getByRole("heading", { name: "Meals" }).waitFor();
  await expect.poll(() => page.title()).toBe("Meals — Quimbel");
});

it("says that it was updated when a page is no longer where this window looks for it, and finds one that is back", async () => {
  const application = await Application.visit(files);
  const { page } = application;
  await page.route(/page-trash/, (route) => route.abort());
  // A build other than the window's own is what lets it say that there was an update.
  await page.route(/build-version\.json/, (route) => route.fulfill({ json: { build: "newer" } }));
  await page.getByRole("button", { name: "Trash" }).click();
  await page.getByText("This page failed to load").waitFor();
  // Lifted before the button is pressed, or the page would fail a second time.
  await page.unroute(/page-trash/);
  await page.getByRole("status").getByRole("button", { name: "Reload" }).click();
  await page.getByText("Nothing in trash.").waitFor();
  await expect.poll(() => tabs(application)).toEqual(["Trash"]);

  await page.route(/page-habits/, (route) => route.abort());
  await page.getByRole("button", { name: "Habits" }).click();
  await page.getByText("This page failed to load").waitFor();
  await page.unroute(/page-habits/);
  // This button belongs to the failed page, the one before to the message about the update.
  await page.getByRole("button", { name: "Reload Page" }).click();
  await page.getByRole("heading", { name: "No habits yet" }).waitFor();
});

it("says when the vault's drive is missing, and goes on where one was once it is back", async () => {
  const application = await Application.visit(files);
  await application.page.keyboard.press("Control+k");
  await application.page.keyboard.type("garden");
  await application.page.keyboard.press("Enter");
  await expect.poll(() => application.page.title()).toBe("Garden — Quimbel");
  await application.stop();
  // Renamed only after the stop, so that the application meets the missing folder when it opens.
  await rename(application.vault, `${application.vault}-away`);
  await application.open();
  const { page } = application;
  await page.getByText("can't be found").waitFor();
  const again = page.getByRole("main").getByRole("button", { name: "Try again" });
  // The first try is made while the folder is still away, and must leave the button there for
  // another.
  await again.click();
  await again.waitFor();
  await rename(`${application.vault}-away`, application.vault);
  await again.click();
  // The window goes on with Garden, which was open before the application was stopped.
  await page.getByRole("textbox", { name: "Note text" }).getByText("Roses").waitFor();
});

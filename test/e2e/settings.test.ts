/*
 * Checks that settings, sessions and tag names take effect in the window and, where they are
 * stored, on disk. Each test starts the application on a few small notes, acts by keyboard and
 * mouse, and polls, since saving and redrawing finish some time after the key press. Two tests
 * restart the application and must then go through application.page instead of the page they took
 * at first. The last one keeps several panes open and watches a change in one arrive in another.
 */
import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * The header goes straight before the closing dashes, so a header that isn't empty must end in a
 * line break: "tags: [work]\n" gives a line of its own.
 */
const note = (id: string, body = "", header = "") => `---\nid: ${id}\ntitle: ${id}\n${header}---\n${body}\n`;

it("finds a setting by the words one would use, and keeps what was set with the keyboard", async () => {
  // Makes Box 0 to Box 19, enough folders to fill the list below the folder field.
  const folders = Array.from({ length: 20 }, (_, index) => [`Box ${index}/Note.md`, note(`in-${index}`)]);
  const application = await Application.visit({ "Plan.md": note("Plan"), ...Object.fromEntries(folders) });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("settings general");
  await page.getByRole("option", { name: /Settings: General/ }).click();
  await page.getByRole("combobox", { name: "Search settings" }).fill("first day monday");
  await page.keyboard.press("Enter");
  const weekStart = page.getByLabel("Week starts on", { exact: true });
  // The keys typed next go to whatever has the focus, so the test waits until the search has put
  // it on the select.
  await expect.poll(() => weekStart.evaluate((select) => select === document.activeElement)).toBe(true);
  // Typing the first letters picks the matching option of a focused select, without a mouse.
  await page.keyboard.type("Mon");
  await expect.poll(() => application.read(".quimbel/general-settings.json")).toContain("monday");

  // The folders listed below a field are no stop on the way to the next one.
  await page.getByRole("combobox", { name: "Flashcard folder" }).focus();
  // Exact, because "Box 1" is also the beginning of Box 10 to Box 19. The list must be showing
  // before Tab is pressed, or the check would prove nothing.
  await page.getByRole("option", { name: "Box 1", exact: true }).waitFor();
  await page.keyboard.press("Tab");
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  await expect.poll(focused).toBe("Ask again");

  await application.restart();
  const weekStartNow = application.page.getByLabel("Week starts on", { exact: true });
  await expect.poll(() => weekStartNow.inputValue()).toBe("monday");
});

it("restores a saved session with its split after a restart", async () => {
  const application = await Application.visit({ "Plan.md": note("Plan"), "Road.md": note("Road") });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.getByRole("tab", { name: "Plan" }).waitFor();
  // The split shows Plan a second time. Road then replaces one of the two, which leaves a
  // different note in each pane.
  await page.keyboard.press("Control+\\");
  await expect.poll(() => page.getByRole("tab").count()).toBe(2);
  await page.getByRole("treeitem", { name: "Road" }).click();
  // Looks up application.page at each call, so the same function still works after the restart.
  // Sorting makes the order of the panes irrelevant.
  const tabs = async () => (await application.page.getByRole("tab").allInnerTexts()).sort();
  await expect.poll(tabs).toEqual(["Plan", "Road"]);
  await page.keyboard.press("Control+s");
  await page.getByRole("dialog", { name: "Save session" }).getByRole("textbox").fill("Desk");
  await page.keyboard.press("Enter");
  // The file doesn't exist until something is saved, which reads as an empty string here. Waiting
  // for it makes sure that the session is on disk before the restart.
  await expect.poll(() => application.read(".quimbel/favourites.json").catch(() => "")).not.toBe("");
  await page.getByText("Session saved to Favourites.").waitFor();
  // Closes a tab first, so that two tabs after the restart can come only from the saved session
  // and not from what was last open.
  await page.keyboard.press("Alt+Shift+W");
  await expect.poll(() => page.getByRole("tab").count()).toBe(1);
  await application.restart();
  await application.page.getByRole("button", { name: "Favourites", exact: true }).click();
  await application.page.getByRole("button", { name: "Desk", exact: true }).click();
  await expect.poll(tabs).toEqual(["Plan", "Road"]);
});

it("renames a tag everywhere but in code", async () => {
  // Puts the tag into the header, into brackets and into code, next to a longer tag that begins
  // with the same letters. Theirs.md has no header at all.
  const application = await Application.visit({
    "Plan.md": note("Plan", "(#work) #workshop `#work`", "tags: [work]\n"),
    "Theirs.md": "At #work\n",
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).waitFor();
  await page.getByRole("button", { name: "Settings", exact: true }).click();
  await page.getByRole("tab", { name: "Tags" }).click();
  await page.getByRole("button", { name: "Rename tag work", exact: true }).click();
  await page.getByRole("dialog").getByRole("textbox").fill("job");
  await page.keyboard.press("Enter");
  await expect.poll(() => application.read("Plan.md")).toContain("tags: [job]\n---\n(#job) #workshop `#work`");
  // Compares the whole file, so the renaming may not add a header to a note that had none.
  await expect.poll(() => application.read("Theirs.md")).toBe("At #job\n");
});

it("shows what is set in whatever is open beside it, also in Settings that are open twice", async () => {
  const recipe = note("Bread", "## Ingredients\n\n- 200 g flour", "type: recipe\nservings: 4\nbaked: 2026-12-24\n");
  const { page } = await Application.visit({ "Bread.md": recipe });
  await page.getByRole("treeitem", { name: "Bread" }).click();
  const baked = page.locator('[data-property-key="baked"] input');
  await expect.poll(() => baked.inputValue()).toBe("24 Dec 2026");
  // Splits first, so that Settings open in one pane while the recipe stays visible in the other.
  await page.keyboard.press("Control+\\");
  await page.getByRole("button", { name: "Settings", exact: true }).click();
  const settings = page.locator(".settings-page");
  await settings.locator('[data-setting-id="dateFormat"] select').selectOption("iso");
  await expect.poll(() => baked.inputValue()).toBe("2026-12-24");
  const section = settings.getByRole("combobox", { name: "Section" });
  await section.selectOption("meals");
  await settings.getByLabel("Unit system").selectOption("imperial");
  // 200 g are about 7.05 oz, shown as 7 oz.
  await page.getByRole("region", { name: "Recipe" }).getByText("7 oz flour").waitFor();

  await section.selectOption("ai");
  await page.keyboard.press("Control+\\");
  const modes = page.getByLabel("New conversations");
  await expect.poll(() => modes.count()).toBe(2);
  // Goes once in each direction. The modes differ, so the second round can't pass on what the
  // first one left behind.
  for (const [here, there, mode] of [
    [0, 1, "web-only"],
    [1, 0, "vault"],
  ] as const) {
    await modes.nth(here).selectOption(mode);
    await expect.poll(() => modes.nth(there).inputValue()).toBe(mode);
  }
  // A locator is looked up anew at each use, so section now finds one box in each of the two panes
  // and needs nth to choose.
  for (const pane of [0, 1]) await section.nth(pane).selectOption("appearance");
  const nights = page.getByLabel("Theme by night");
  await nights.nth(1).selectOption("forest-night");
  await expect.poll(() => nights.nth(0).inputValue()).toBe("forest-night");
});

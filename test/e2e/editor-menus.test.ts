/*
 * Types, clicks and right-clicks in the note editor and judges its menus largely by the Markdown
 * that reaches the disk. Each test opens a small vault of its own and then drives one page with
 * mouse and keyboard. Saving lags behind typing, so files are polled until they match. Within a
 * test the steps hang together: text, caret and selection left by one step are where the next
 * begins, so steps can't be moved freely.
 */
import { expect, it } from "vitest";
import { Application } from "./application";

const note = (id: string, title: string, body = "") => `---\nid: ${id}\ntitle: ${title}\n---\n${body}`;

it("links, tags and formats what is typed and selected", async () => {
  // Two notes share the title Plan, so "pla" alone can't decide between them. The menu has to show
  // the folder, and the link written has to carry it: `[[home/Plan]]`.
  const application = await Application.visit({
    "Trip.md": note("trip", "Trip", "Ask for the way.\n"),
    "home/Plan.md": note("plan", "Plan", "# Aims\n\nRest a lot.\n"),
    "work/Plan.md": note("plan2", "Plan"),
  });
  const { page } = application;
  // Cuts the header off so that patterns can start at the first word of the text. The match is
  // lazy and ends at the first closing line; without the `m` flag it can begin nowhere but at the
  // start of the file.
  const body = async () => (await application.read("Trip.md"))?.replace(/^---\n.*?\n---\n/s, "");
  await page.getByRole("treeitem", { name: "Trip" }).first().click();
  await page.getByText("Ask for the way.").click();
  await page.keyboard.press("End");

  await page.keyboard.type(" [[pla");
  await page.locator(".cm-wikilink-menu").getByText("home").waitFor();
  await page.locator(".cm-wikilink-menu").getByText("home").click();
  // No space is typed after the link, yet `[[home/Plan]] #gar` is expected below: completing the
  // link has to add it.
  await page.keyboard.type("#gar");
  // A menu still marked busy doesn't count, so Enter is pressed after the search for tags has
  // ended.
  await page.locator(".cm-tag-menu:not([aria-busy])").getByText('Create "#gar"').waitFor();
  // Nothing is left to complete, so this ends the line.
  await page.keyboard.press("Enter");
  // Enter comes before the notes are listed, and the next words before the link is made.
  await page.evaluate(async () => {
    // Text and Enter go in within one call, with a mere microtask between them. Separate keyboard
    // calls would give the page time to list the notes first.
    document.execCommand("insertText", false, "[[home/Plan^rest");
    await Promise.resolve();
    const enter = new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
    document.activeElement?.dispatchEvent(enter);
  });
  await page.keyboard.type("at last");
  // The id of the block is made up on the spot, so its form alone can be checked. The link to it
  // also needs a marker in the other note, which the next check looks for.
  await expect.poll(body).toMatch(/^Ask for the way\. \[\[home\/Plan\]\] #gar\n\[\[home\/Plan#\^[\w-]+\]\] at last\n$/);
  await expect.poll(() => application.read("home/Plan.md")).toMatch(/Rest a lot\. <!--\^=[\w-]+-->/);

  // The point lies on the first word, so the double click selects "Ask". The formatting below
  // relies on that selection outlasting each change.
  await page.getByText("Ask for the way.").dblclick({ position: { x: 8, y: 8 } });
  const menu = page.getByRole("toolbar", { name: "Selection" });
  await menu.waitFor();
  await menu.getByRole("button", { name: "Link" }).hover();
  await menu.getByRole("menuitem", { name: "Link to block…" }).waitFor();
  await menu.getByRole("button", { name: "Bold" }).click();
  await expect.poll(body).toMatch(/^\*\*Ask\*\* for/);
  // The key takes off what the button put on. Likewise, the highlight's key has to remove the
  // colour's comment together with the equals signs.
  await page.keyboard.press("Control+b");
  await expect.poll(body).toMatch(/^Ask for/);
  await menu.getByRole("button", { name: "Highlight" }).click();
  await page.getByRole("button", { name: "Red" }).click();
  await expect.poll(body).toMatch(/^==Ask==<!--quimbel-highlight:#\w{6}--> for/);
  await page.keyboard.press("Control+Shift+h");
  await expect.poll(body).toMatch(/^Ask for/);

  await menu.getByRole("button", { name: "Link" }).hover();
  await menu.getByRole("menuitem", { name: "Link to block…" }).click();
  await page.getByRole("combobox", { name: "Search blocks" }).fill("aims");
  await page.getByRole("option", { name: "Aims" }).first().waitFor();
  await page.keyboard.press("Enter");
  // The selected word becomes the link's label: "Ask" turns into `[[home/Plan#Aims|Ask]]`.
  await expect.poll(body).toMatch(/^\[\[home\/Plan#Aims\|Ask\]\] for/);

  // Nobody waits for the dialog, nor for the field of the value.
  await page.keyboard.press("Control+End");
  // Each `\n` is typed as Enter. The value keeps its quotes in the header, so 12 stays text there.
  await page.keyboard.type("/property\nphone\n12");
  await expect.poll(() => application.read("Trip.md")).toMatch(/^phone: "12"$/m);
  expect(await body()).toMatch(/at last\n$/);
});

it("makes headings and lists of lines, those under the pointer rather than the selected ones", async () => {
  const application = await Application.visit({ "Trip.md": note("trip", "Trip", "Packing\n\nsocks\n\nmaps\n") });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Trip" }).first().click();
  const choose = async (words: string, entry: string) => {
    const line = page.getByRole("textbox", { name: "Note text" }).getByText(words, { exact: true });
    // A right click near the start of the line names the line to change, wherever the caret was
    // left by the choice before.
    await line.click({ button: "right", position: { x: 6, y: 8 } });
    const menu = page.getByRole("toolbar", { name: "Selection" });
    await menu.getByRole("button", { name: "Headings and lists" }).click();
    await menu.getByRole("menuitem", { name: entry }).click();
    // Without this wait, the next call could find the old toolbar and act on the wrong line.
    await menu.waitFor({ state: "detached" });
  };
  await choose("Packing", "Heading 2");
  await choose("socks", "Checklist");
  await choose("maps", "Bulleted list");
  await expect.poll(() => application.read("Trip.md")).toMatch(/^## Packing\n\n- \[ \] socks\n\n- maps\n$/m);
});

it("keeps its menus inside a small window, and opens them by key", async () => {
  // Thirty lines with empty ones between fill more than the small window, so the last line lies at
  // its lower edge, where a menu opened downwards would not fit.
  const lines = Array.from({ length: 30 }, (_, index) => `Line ${index}`).join("\n\n");
  const application = await Application.visit({
    "Trip.md": note("trip", "Trip", `${lines}\n\nSee [[Plan]]`),
    "Plan.md": note("plan", "Plan", "Rest.\n"),
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Trip" }).first().click();
  await page.getByRole("textbox", { name: "Note text" }).getByText("Line 1", { exact: true }).click();
  await page.setViewportSize({ width: 720, height: 520 });
  await page.keyboard.press("Control+End");
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("ArrowDown");
  // The arrows may leave the caret in another column, and the command has to be typed behind the
  // link.
  await page.keyboard.press("End");
  await page.keyboard.type(" /date");
  const command = page.getByRole("option", { name: "Insert today's date" });
  await expect
    .poll(async () => {
      const place = await command.boundingBox();
      // The whole entry has to fit: one at 490 with a height of 40 would end at 530 and fail. A
      // missing box counts as not there yet.
      return place !== null && place.y > 0 && place.y + place.height < 520;
    })
    .toBe(true);
  await page.keyboard.press("Escape");
  // Escape closes the menu but leaves the typed words, so the next Enter breaks the line instead
  // of inserting a date.
  await expect.poll(() => application.read("Trip.md")).toMatch(/See \[\[Plan\]\] \/date$/);

  await page.evaluate(() => navigator.clipboard.writeText("pasted"));
  await page.keyboard.press("Enter");
  await page.keyboard.press("Shift+F10");
  // Enter goes to whatever has the focus. Pressed before the menu has it, it would add another
  // line to the note.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("Paste");
  await page.keyboard.press("Enter");
  await expect.poll(() => application.read("Trip.md")).toMatch(/\/date\npasted$/);
});

/*
 * Drives the real application through column blocks: what is typed and how wide the columns are
 * must reach the Markdown file and survive a restart. The first test builds the block from the
 * slash menu, then compares the file with the screen before and after restarting. The second
 * starts from a note holding nothing but the block. Saving happens behind the typing, so file
 * contents are polled rather than read once.
 */
import { expect, it } from "vitest";
import { buildColumnsRegionText } from "../../ui/note/structure/column-edits";
import { parseColumnsDocument } from "../../ui/note/structure/columns-document";
import { Application } from "./application";

async function openNote(application: Application): Promise<void> {
  await application.page.getByRole("treeitem", { name: "Trip" }).click();
}

it("keeps what is written in columns, and how wide they are", async () => {
  const application = await Application.visit({ "Trip.md": "---\nid: trip\ntitle: Trip\n---\nBefore\n" });
  await openNote(application);
  const { page } = application;
  await page.getByRole("textbox", { name: "Note text" }).click();
  await page.keyboard.press("Control+End");
  await page.keyboard.type("/col");
  // Enter has to wait for the menu entry, or it would only break the line after "/col".
  await page.getByRole("option", { name: /^Columns/ }).waitFor();
  await page.keyboard.press("Enter");
  const columns = page.locator(".columns-column");
  await expect.poll(() => columns.count()).toBe(2);

  await page.keyboard.type("Left 😀");
  await page.keyboard.press("Enter");
  await page.keyboard.type("second line");
  // From the last line of the left column, the arrow leads into the right one, so "Right" must
  // land there.
  await page.keyboard.press("ArrowDown");
  await page.keyboard.type("Right");
  // Reads the columns as the file holds them, by cutting the source at the parser's offsets. The
  // emoji takes two UTF-16 units, so offsets counted in characters would cut "second line" one
  // unit short.
  const read = async () => {
    const source = (await application.read("Trip.md")) ?? "";
    const [region] = parseColumnsDocument(source).regions;
    return region?.columns.map(({ contentRange: { from, to } }) => source.slice(from, to));
  };
  await expect.poll(read).toEqual(["Left 😀\nsecond line", "Right"]);

  const width = async (index: number) => Math.round((await columns.nth(index).boundingBox())?.width ?? 0);
  const before = await width(0);
  const border = (await page.getByRole("separator", { name: "Width of the columns" }).boundingBox())!;
  const [x, y] = [border.x + border.width / 2, border.y + border.height / 2];
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 20, y, { steps: 4 });
  await page.mouse.up();
  // The drag is 20 pixels, and rounding may cost one: from 300, a width of 319 to 321 passes and
  // 318 does not.
  await expect.poll(async () => Math.abs((await width(0)) - before - 20)).toBeLessThan(2);
  // The restart must come after this text is on disk, or the width might not be there to reopen.
  await expect.poll(() => application.read("Trip.md")).toContain("mode=manual");

  await application.restart();
  await openNote(application);
  const reopened = application.page.locator(".columns-column");
  await expect.poll(() => reopened.allInnerTexts()).toEqual(["Left 😀\nsecond line", "Right"]);
  const widthNow = async () => (await reopened.first().boundingBox())?.width ?? 0;
  await expect.poll(async () => Math.abs((await widthNow()) - before - 20)).toBeLessThan(2);
});

it("lets one write above and below columns that are the whole note", async () => {
  const region = buildColumnsRegionText();
  const application = await Application.visit({ "Trip.md": `---\nid: trip\ntitle: Trip\n---\n${region}` });
  const { page } = application;
  await openNote(application);
  const { x, y } = (await page.locator(".columns-column").first().boundingBox())!;
  // Aims 300 pixels beneath the top of the columns, at the empty space under them, where no line
  // of text exists yet to click on.
  await page.mouse.click(x + 100, y + 300);
  await page.keyboard.type("Below");
  await page.keyboard.press("Control+Home");
  await page.keyboard.type("Above");
  // The region must stand unchanged between the two new lines, and "Above" must directly follow
  // the front matter.
  await expect.poll(() => application.read("Trip.md")).toContain(`---\nAbove\n${region}\nBelow`);
});

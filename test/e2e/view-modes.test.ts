/*
 * Checks what the editor shows against what the file holds. Folding, focusing and filtering take
 * lines off the page while the body on disk stays as it was; moved lines, new items and heading
 * levels have to reach the file. The first two tests share one body of nested lists and headings,
 * the last brings a short list of its own.
 */
import { expect, it } from "vitest";
import { Application } from "./application";

const header = (title: string) => `---\nid: ${title}\ntitle: ${title}\ncreated: 2024-01-01T00:00:00Z\n---\n`;
const body =
  "Before\n\n# Garden\n\n- Beds\n    - Beans\n- Paths\n\n## Tools\n\nSpade\n\n## Water\n\nBarrel\n\n# House\n\nWalls #wood\n";

it("folds and focuses parts of a note, and edits lists and headings by keys", async () => {
  const application = await Application.share({ "Plan.md": header("Plan") + body });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).click();
  const text = page.getByRole("textbox", { name: "Note text" });
  const line = (content: string) => text.locator(".cm-line", { hasText: content });
  // The file begins with "---", so the split gives an empty piece, the properties and then the
  // body at index 2. That holds as long as no line of the body ends in three hyphens. A file that
  // isn't there gives undefined, and a poll goes on.
  const bodyOnDisk = async () => (await application.read("Plan.md"))?.split("---\n")[2];

  await line("Tools").hover();
  await line("Tools").getByRole("button", { name: "Collapse section" }).click();
  await expect.poll(() => line("Spade").count()).toBe(0);
  await line("Tools").getByRole("button", { name: "Expand section" }).click();
  await line("Spade").waitFor();

  await line("Barrel").click();
  await page.keyboard.press("Control+Shift+Period");
  const way = page.getByRole("navigation", { name: "Focused section" });
  await expect.poll(() => way.innerText()).toMatch(/Garden\s*›\s*Water/);
  await expect.poll(() => line("Walls").count()).toBe(0);
  await way.getByRole("button", { name: "Garden" }).click();
  await line("Spade").waitFor();
  // Garden holds Tools and Water but not House: going up one step brings "Spade" back and leaves
  // "Walls" out. The count can be read at once, because "Spade" has already shown that the step is
  // done.
  expect(await line("Walls").count()).toBe(0);
  await page.keyboard.press("Escape");
  await line("Walls").waitFor();

  await page.getByRole("button", { name: "Filter content" }).click();
  await page.getByRole("dialog", { name: "Filter content" }).getByRole("button", { name: "#wood" }).click();
  await page.keyboard.press("Escape");
  await page.getByText("1 match", { exact: true }).waitFor();
  await line("Walls").waitFor();
  expect(await line("Spade").count()).toBe(0);
  await page.getByRole("button", { name: "Clear content filter" }).click();
  await line("Spade").waitFor();
  expect(await bodyOnDisk(), "Looking changes nothing").toBe(body);

  await line("Paths").click();
  // "Paths" passes "Beds" and its nested "Beans" in one step; Enter and Tab then make an empty
  // item nested under "Paths".
  await page.keyboard.press("Alt+ArrowUp");
  await page.keyboard.press("End");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Tab");
  // In one piece: a pause between two letters would begin another step of undo.
  await page.keyboard.insertText("Gravel");
  await line("Water").click();
  // The section "Water" goes above "Tools" as a whole, with "Barrel" in it, and is still of level
  // two in the expected text after Tab.
  await page.keyboard.press("Alt+ArrowUp");
  await page.keyboard.press("Tab");
  await line("Barrel").click();
  await page.keyboard.press("Control+3");
  const edited = body
    .replace("- Beds\n    - Beans\n- Paths", "- Paths\n    - Gravel\n- Beds\n    - Beans")
    .replace("## Tools\n\nSpade\n\n## Water\n\nBarrel", "## Water\n\n### Barrel\n\n## Tools\n\nSpade");
  await expect.poll(bodyOnDisk).toBe(edited);
  // Seven inputs above can change the text: two moves, Enter, two Tabs, the inserted word and the
  // heading's level. Eight undos cover them with one to spare.
  for (let step = 0; step < 8; step++) await page.keyboard.press("Control+z");
  await expect.poll(bodyOnDisk).toBe(body);
});

it("shows a note as an outline in which sections fold and lines are written as before", async () => {
  const application = await Application.share({ "Shed.md": header("Shed") + body });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Shed" }).click();
  const line = (content: string) => page.locator(".cm-line", { hasText: content });
  await line("Spade").click();
  await page.keyboard.press("Alt+v");
  const leftOf = async (content: string) => (await line(content).boundingBox())!.x;
  await expect.poll(async () => (await leftOf("Spade")) - (await leftOf("Tools"))).toBeGreaterThan(10);
  await page.keyboard.press("End");
  await page.keyboard.type(" and rake");
  await page.keyboard.press("Shift+F10");
  await page.getByRole("menuitem", { name: "Select block" }).click();
  // The arrow gives up the selection at its end, so "!" comes behind "rake" and doesn't replace
  // the block.
  await page.keyboard.press("ArrowRight");
  await page.keyboard.type("!");
  await expect.poll(() => application.read("Shed.md")).toContain(body.replace("Spade", "Spade and rake!"));
  const guide = (await page.locator(".cm-outline-guide").first().boundingBox())!;
  await page.mouse.move(guide.x, guide.y + guide.height / 2);
  await page.locator(".cm-outline-guide--active").waitFor();
  await page.locator(".cm-line:empty, .cm-line:has(> br:only-child)").last().hover({ force: true });
  await page.locator(".cm-outline-bullet--blank").waitFor();
  // The text lies above it.
  await page.locator(".cm-outline-bullet--heading").nth(1).click({ force: true });
  // Headings stand in the order Garden, Tools, Water, House. Index 1 is therefore "Tools", and
  // folding it takes "Spade" away.
  await expect.poll(() => line("Spade").count()).toBe(0);
});

it("keeps the lines apart while somebody writes beside context that a filter had hidden", async () => {
  const list = "- Walls #wood red\n- Floor\n- Roof\n";
  const application = await Application.share({ "Rooms.md": header("Rooms") + list });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Rooms" }).click();
  await page.getByRole("button", { name: "Filter content" }).click();
  await page.getByRole("dialog", { name: "Filter content" }).getByRole("button", { name: "#wood" }).click();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Show content omitted by the #wood filter" }).click();
  await page.locator(".cm-line", { hasText: "Walls" }).click();
  await page.keyboard.press("End");
  await page.keyboard.type(" and blue");
  const bodyOnDisk = async () => (await application.read("Rooms.md"))?.split("---\n")[2];
  // The whole body is compared, so a line break lost between "blue" and "- Floor" fails just like
  // a lost word.
  await expect.poll(bodyOnDisk).toBe(list.replace("red", "red and blue"));
});

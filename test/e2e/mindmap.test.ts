/*
 * Checks the mind map view of a note against the Markdown text behind it: what is done to headings
 * in the map must change just the right bytes of the file, and undo must bring them back. Tests
 * open a note of their own through openMap, act by key or mouse, and poll readBody until the text
 * is as expected. What the text can't hold, such as places and folds, is looked up in a view-state
 * file, which is tied to a heading by an anchor comment of the form <!--mm:…--> in its line. Where
 * positions matter, placeOf first waits until the map stands still.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { Application } from "./application";

/** Of another program: Windows line ends, a header of its own, code that begins like a heading, two headings of one name. */
const BODY = "# Aims\r\nWhy we go.\r\n```sh\r\n# no heading\r\n```\r\n## Near\r\n# Ways ^ways\r\n## Near\r\n";
/**
 * The title serves as file name and id, so that tests which share an application don't meet in one
 * note.
 */
const fileOf = (title: string) => ({ [`${title}.md`]: `---\r\nid: ${title}\r\nauthor: Ada\r\n---\r\n${BODY}` });

async function openMap(title: string): Promise<Application> {
  const application = await Application.share(fileOf(title));
  const { page } = application;
  await page.getByRole("treeitem", { name: title }).click();
  await page.getByRole("tab", { name: title }).waitFor();
  // The view is switched only after the text editor is there, and the note counts as open once the
  // first heading is drawn in the map.
  await page.getByRole("textbox", { name: "Note text" }).waitFor();
  await page.getByRole("button", { name: "Note view: Text" }).click();
  await page.getByRole("menuitemcheckbox", { name: "Mind map" }).click();
  await heading(page, "Aims").waitFor();
  return application;
}

/**
 * Matches by part of the text. BODY has two headings called Near, so the first one is taken where
 * several fit.
 */
const heading = (page: Page, label: string) => page.locator(".canvas-mindmap-heading", { hasText: label }).first();

/** Where a heading lies once the map has come to rest. */
async function placeOf(page: Page, label: string): Promise<{ x: number; y: number }> {
  // NaN equals nothing, so the first look counts as a move. The poll therefore ends after two
  // looks in a row, 300 ms apart, that found the same place.
  let place = { x: Number.NaN, y: Number.NaN };
  const moves = async () => {
    const { x, y } = (await heading(page, label).boundingBox())!;
    const isMoving = x !== place.x || y !== place.y;
    place = { x, y };
    return isMoving;
  };
  await expect.poll(moves, { interval: 300 }).toBe(false);
  return { x: Math.round(place.x), y: Math.round(place.y) };
}

async function readBody(application: Application, title: string): Promise<string> {
  // Cuts the header up to its closing line, so that the rest can be compared with BODY byte for
  // byte. A file that gives no text reads as empty.
  return (await application.read(`${title}.md`))?.replace(/^---[\s\S]*?\r\n---\r\n/, "") ?? "";
}

it("writes a plan as a map without the mouse, and undo gives back every byte", async () => {
  const application = await openMap("Plan");
  const { page } = application;
  const headings = () => page.locator(".canvas-mindmap-heading").allInnerTexts();
  // The note's title is the centre, and four headings follow in the order of the text. The line "#
  // no heading" is missing because it lies within a code block.
  await expect.poll(headings).toEqual(["Plan", "Aims", "Near", "Ways", "Near"]);

  // The map has the keys, and begins at its centre.
  await page.locator(".canvas-mindmap-heading:focus", { hasText: "Plan" }).waitFor();
  // Both keys come before the window has drawn what the first one does.
  await page.evaluate(() => {
    // One call sends both keys, so Shift+Enter must already act on Aims, which ArrowRight has just
    // chosen. It makes a heading one level deeper, hence "## Far" below "# Aims".
    for (const key of [{ key: "ArrowRight" }, { key: "Enter", shiftKey: true }]) {
      document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { ...key, bubbles: true, cancelable: true }));
    }
  });
  const editor = page.locator(".canvas-mindmap-heading [contenteditable=true]");
  await editor.waitFor();
  await page.keyboard.type("Far");
  await page.keyboard.press("Enter");
  await editor.waitFor({ state: "detached" });
  // The \r before the line end shows that the new line took over the Windows line ends of the
  // file.
  await expect.poll(() => readBody(application, "Plan")).toMatch(/^## Far <!--mm:\w+-->\r$/m);
  const written = await readBody(application, "Plan");
  // With the new line taken out, the rest must be BODY again, so the insertion touched no other
  // line.
  expect(written.replace(/## Far <!--mm:\w+-->\r\n/, "")).toBe(BODY);

  // Tab puts it below the heading before it.
  await page.keyboard.press("Tab");
  // The comparison is made with the text read before, so the anchor must also stay the same while
  // the heading goes from two marks to three.
  await expect.poll(() => readBody(application, "Plan")).toBe(written.replace("## Far", "### Far"));
  // One undo for the Tab and one for the new heading, which takes its anchor along.
  await page.keyboard.press("Control+z");
  await page.keyboard.press("Control+z");
  await expect.poll(() => readBody(application, "Plan")).toBe(BODY);

  await page.keyboard.press("Alt+v");
  await page.getByRole("textbox", { name: "Note text" }).waitFor();
});

it("undo in the text takes back a heading that got another name in the map", async () => {
  const application = await openMap("Goals");
  const { page } = application;
  await heading(page, "Ways").dblclick();
  const editor = page.locator(".canvas-mindmap-heading [contenteditable=true]");
  await editor.waitFor();
  await page.keyboard.press("Control+a");
  await page.keyboard.type("Roads");
  await page.keyboard.press("Enter");
  // The replacement leaves "^ways" behind the new name, and the exact comparison also rules out
  // that renaming alone adds an anchor.
  await expect.poll(() => readBody(application, "Goals")).toBe(BODY.replace("Ways", "Roads"));
  await page.keyboard.press("Alt+v");
  // The click gives the keys to the text editor, so the undo that follows is the text's and not
  // the map's.
  await page.getByRole("textbox", { name: "Note text" }).getByText("Why we go.").click();
  await page.keyboard.press("Control+z");
  await expect.poll(() => readBody(application, "Goals")).toBe(BODY);
});

it("keeps where a heading was dragged to and what is folded, also when another program renames it", async () => {
  const application = await openMap("Trip");
  const { page } = application;
  const { x, y } = await placeOf(page, "Aims");
  await page.keyboard.down("Alt");
  // The pointer takes hold 6 px inside the heading and lets go at +46 and -94, so the heading
  // moves by 40 to the right and 100 up, as is expected below.
  await page.mouse.move(x + 6, y + 6);
  await page.mouse.down();
  await page.mouse.move(x + 46, y - 94, { steps: 5 });
  await page.mouse.up();
  await page.keyboard.up("Alt");
  await expect.poll(() => readBody(application, "Trip")).toMatch(/^# Aims <!--mm:\w+-->\r\n/);
  await expect.poll(() => application.read(".quimbel/view-state/Trip.json")).toMatch(/"overrides":\{"\w+":/);
  // The first Fold button is that of Aims. Folding it hides the Near below it, which leaves 4 of
  // the 5 headings to be counted after the restart.
  await page.getByRole("button", { name: "Fold", exact: true }).first().click();
  await expect.poll(() => application.read(".quimbel/view-state/Trip.json")).toMatch(/"collapsed":\["anchor:\w+"\]/);
  const place = await placeOf(page, "Aims");
  expect(place).toEqual({ x: x + 40, y: y - 100 });

  // After a restart the place and the fold can come only from disk. The page is asked of the
  // application again from here on, instead of using the one taken before.
  await application.restart();
  await heading(application.page, "Aims").waitFor();
  const text = (await application.read("Trip.md"))!;
  // Only the name is replaced. The anchor behind it stays, and through it the heading called Goals
  // must find the place and fold saved for Aims.
  await writeFile(path.join(application.vault, "Trip.md"), text.replace("# Aims", "# Goals"));
  await heading(application.page, "Goals").waitFor();
  await expect.poll(() => application.page.locator(".canvas-mindmap-heading").count()).toBe(4);
  await expect.poll(() => placeOf(application.page, "Goals")).toEqual(place);
});

it("writes a list below a heading as it is typed, and one undo takes it back", async () => {
  const application = await openMap("List");
  const { page } = application;
  await page.locator(".canvas-mindmap-heading:focus", { hasText: "List" }).waitFor();
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Alt+Enter");
  const editor = page.locator(".canvas-mindmap-preview [contenteditable=true]");
  await editor.waitFor();
  // The editor goes on with the list by itself: Enter begins the next item, so "salt" is typed
  // without a dash, and Tab puts it below "sea".
  await page.keyboard.type("- sea");
  await page.keyboard.press("Enter");
  await page.keyboard.type("salt");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Escape");
  await editor.waitFor({ state: "detached" });
  await page.locator(".canvas-mindmap-preview:focus", { hasText: "salt" }).waitFor();
  // The list goes behind the text that Aims already has and before its subheading, set off by an
  // empty line and with Windows line ends.
  await expect.poll(() => readBody(application, "List")).toContain("```\r\n\r\n- sea\r\n  - salt\r\n## Near");
  await page.keyboard.press("Control+z");
  // The anchor stays by which the heading remembers that its text is shown.
  await expect.poll(async () => (await readBody(application, "List")).replace(/ <!--mm:\w+-->/, "")).toBe(BODY);
});

it("deletes a text as soon as it was written", async () => {
  const application = await openMap("Sand");
  const { page } = application;
  await page.locator(".canvas-mindmap-heading:focus", { hasText: "Sand" }).waitFor();
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Alt+Enter");
  await page.locator(".canvas-mindmap-preview [contenteditable=true]").waitFor();
  await page.keyboard.type("sand");
  // Both keys are sent without waiting for what Escape does, so Delete may arrive while the editor
  // is still closing. It must then take away the text block.
  await Promise.all(["Escape", "Delete"].map((key) => page.keyboard.press(key)));
  await page.locator(".canvas-mindmap-preview", { hasText: "sand" }).waitFor({ state: "detached" });
});

it("keeps a heading in view while it is written, though it grows towards the edge", async () => {
  const { page } = await openMap("Harbour");
  await page.locator(".canvas-mindmap-heading:focus", { hasText: "Harbour" }).waitFor();
  // Leads to the left side, where each heading made from the one before lies further out, towards
  // the left edge that is measured at the end.
  await page.keyboard.press("ArrowLeft");
  const editor = page.locator(".canvas-mindmap-heading [contenteditable=true]");
  for (const name of ["What the harbour was like", "Who lived there before", "What they left behind"]) {
    // The words don't wait for their place.
    await page.keyboard.press("Shift+Enter");
    await page.keyboard.type(name);
    await page.keyboard.press("Enter");
    await editor.waitFor({ state: "detached" });
    await page.locator(".canvas-mindmap-heading:focus", { hasText: name }).waitFor();
  }
  const surface = (await page.locator(".canvas-mindmap-surface").boundingBox())!;
  const written = async () => (await heading(page, "What they left behind").boundingBox())!.x;
  await expect.poll(written).toBeGreaterThan(surface.x);
});

it("takes the keys from the note beside it with each press, also on a heading's buttons and in its colours", async () => {
  const application = await openMap("Coast");
  const { page } = application;
  // The tree of files comes first on the page. Focusing its entry takes the keys away from the
  // map, so that the next press has to bring them back.
  const elsewhere = page.getByRole("tree").first().getByRole("treeitem", { name: "Coast" });
  const hasKeys = (name: string) => page.locator(".canvas-mindmap-heading:focus", { hasText: name }).waitFor();
  await hasKeys("Coast");
  await elsewhere.focus();
  // Two presses fold and unfold Aims, so its branch is as before, but the line has got an anchor,
  // which the pattern for "# Goals" expects.
  await page.getByRole("button", { name: "Fold", exact: true }).first().dblclick();
  await hasKeys("Aims");

  // Of a heading that is drawn small, the name is all that a press can mean.
  await page.keyboard.press("-");
  await page.keyboard.press("-");
  await page.keyboard.press("-");
  // Hovering would bring up the buttons of a heading, so their absence is checked while the
  // pointer rests on it.
  await heading(page, "Aims").hover();
  expect(await heading(page, "Aims").getByRole("button", { name: "Show text below" }).count()).toBe(0);
  await elsewhere.focus();
  await heading(page, "Aims").dblclick();
  await page.locator(".canvas-mindmap-heading [contenteditable=true]").waitFor();
  await page.keyboard.press("Control+a");
  await page.keyboard.type("Goals");
  await page.keyboard.press("Enter");
  await expect.poll(() => readBody(application, "Coast")).toMatch(/^# Goals <!--mm:\w+-->\r\n/);

  await heading(page, "Near").click();
  await page.getByRole("button", { name: "Branch colour" }).click();
  await page.getByRole("group", { name: "Colours" }).getByRole("button").first().click();
  // The colour is kept in the same comment as the anchor.
  await expect.poll(() => readBody(application, "Coast")).toMatch(/^## Near <!--mm:\w+ bg=#\w+-->/m);
  // The keys must be back on the heading after the colour was pressed, or the undo below would not
  // reach the map.
  await hasKeys("Near");
  await page.keyboard.press("Control+z");
  await expect.poll(() => readBody(application, "Coast")).not.toContain("bg=");

  await heading(page, "Near").hover();
  await page.getByRole("button", { name: "Focus on this branch" }).click();
  await hasKeys("Near");
  const allText = page.getByRole("button", { name: "Show all text" });
  await allText.click();
  await page.locator('[aria-label="Show all text"][aria-pressed=true]').waitFor();
  // Undo in the map also covers how it is shown, not just changes of the text.
  await page.keyboard.press("Control+z");
  await expect.poll(() => allText.getAttribute("aria-pressed")).toBe("false");
});

it("shows the same part of a map when its note is opened again in a narrower pane", async () => {
  const { page } = await openMap("Delta");
  await placeOf(page, "Delta");
  const surfaces = page.locator(".canvas-mindmap-surface");
  /** How far the title lies from the middle of each map. */
  const fromMiddle = async () => {
    const offsets: number[] = [];
    for (const surface of await surfaces.all()) {
      const frame = await surface.boundingBox();
      const title = await surface.locator(".canvas-mindmap-heading", { hasText: "Delta" }).boundingBox();
      // Centre of the title minus centre of the map: a title at 500 with width 100 in a map at 200
      // with width 800 gives 550 - 600 = -50. This can be compared between panes of different
      // width. Maps that aren't visible have no box and are left out.
      if (frame && title) offsets.push(Math.round(title.x + title.width / 2 - frame.x - frame.width / 2));
    }
    return offsets;
  };
  // If no map was measured, NaN makes the comparisons below false, so the test fails instead of
  // passing on nothing.
  const [before = Number.NaN] = await fromMiddle();
  await page.getByRole("treeitem", { name: "Delta" }).first().click({ button: "right" });
  await page.getByRole("menuitem", { name: "Open again to the right" }).click();
  const isKept = async () => (await fromMiddle()).map((offset) => Math.abs(offset - before) < 5);
  // Two entries are demanded, so this also waits until the second map is drawn. Each may be off by
  // less than 5 px.
  await expect.poll(isKept).toEqual([true, true]);
});

/*
 * Writes on pages of handwriting with a simulated pen or the mouse and checks the strokes that
 * arrive in the `.ink.json` files of the vault. Most tests first make a note from the tree's menu,
 * which gets the name "Untitled Ink", and wait until its surface is in the state "editing" before
 * they write. The strokes are then counted in the file, since that is what has to survive a killed
 * application, a closed tab, a renaming and a deletion. Scrolling and the place of a card on a
 * canvas are checked beside it.
 */
import { rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { Application } from "./application";

type Point = readonly [x: number, y: number];

/** Moves a pen over the page of handwriting, from its upper left corner on. */
async function writeWithPen(page: Page, points: readonly Point[]): Promise<void> {
  // The points count from the corner of the first input surface in the page, so it has to be
  // visible, and the box is read anew for each stroke.
  const { x: left, y: top } = (await page.locator(".ink-input").boundingBox())!;
  // Playwright's own mouse has neither pressure nor a pointer type, so the events are sent through
  // the DevTools protocol.
  const devices = await page.context().newCDPSession(page);
  const send = (type: "mousePressed" | "mouseMoved" | "mouseReleased", [x, y]: Point, force: number) =>
    devices.send("Input.dispatchMouseEvent", {
      type,
      x: left + x,
      y: top + y,
      force,
      button: "left",
      buttons: type === "mouseReleased" ? 0 : 1,
      pointerType: "pen",
    });
  await send("mousePressed", points[0]!, 0.3);
  // Begins with the first point again, so that it is also sent with the pressure of the moves,
  // 0.7, which a test looks for in the file.
  for (const point of points) await send("mouseMoved", point, 0.7);
  await send("mouseReleased", points.at(-1)!, 0);
  await devices.detach();
}

/**
 * A zigzag of nine points: x goes from 60 to 100 in steps of 5, and y changes between 50 and 58.
 */
const LINE: readonly Point[] = Array.from({ length: 9 }, (_, step) => [60 + step * 5, 50 + (step % 2) * 8]);

const editor = (page: Page) => page.locator('.ink-surface[data-ink-state="editing"]');

async function createInkNote({ page }: Application): Promise<void> {
  // The tree has to be filled before the click, which is meant for the empty space below its few
  // entries.
  await page.getByRole("treeitem", { name: "Plan" }).waitFor();
  await page
    .getByRole("tree")
    .first()
    .click({ button: "right", position: { x: 60, y: 200 } });
  await page.getByRole("menuitem", { name: "New ink note" }).click();
  await editor(page).waitFor();
}

/**
 * The file has to exist: `read` gives null for a missing one, and this then throws.
 */
const strokesOf = async (application: Application, file: string): Promise<{ points: number[] }[]> =>
  Object.values(JSON.parse((await application.read(file))!).strokes);

/** Whether this device keeps a stroke until it is in its file. The pen's colour and width are kept before it. */
const keepsStroke = (page: Page) =>
  page.evaluate(async () => {
    const name = "quimbel-ink-recovery-v1";
    const databases = await indexedDB.databases();
    // Opening a database that doesn't exist would create it, empty, before the application does.
    // So its name is looked up first.
    if (!databases.some((database) => database.name === name)) return false;
    return new Promise<boolean>((resolve, reject) => {
      const opening = indexedDB.open(name);
      opening.onerror = () => reject(opening.error);
      opening.onsuccess = () => {
        const reading = opening.result.transaction("checkpoints").objectStore("checkpoints").getAll();
        // The checkpoints are bytes. Decoded as text, they show whether they hold an entry for a
        // stroke or only for something else.
        const hasStroke = (value: unknown) =>
          value instanceof Uint8Array && new TextDecoder().decode(value).includes('"table":"strokes"');
        reading.onsuccess = () => resolve(reading.result.some(hasStroke));
        // Closing waits for the transaction that is running, so the reading still completes, and
        // no connection is left to stand in the application's way.
        opening.result.close();
      };
    });
  });

it("keeps a stroke of the pen when the application is killed before it is in its file", async () => {
  const application = await Application.visit({ "Plan.md": "Buy a boat\n" });
  await createInkNote(application);
  await writeWithPen(application.page, LINE);
  // On a slow machine, the file may be first.
  const isSafe = async () =>
    (await keepsStroke(application.page)) || (await strokesOf(application, "Untitled Ink.ink.json")).length > 0;
  await expect.poll(isSafe).toBe(true);
  await application.kill();

  await application.open();
  await application.page.getByRole("treeitem", { name: "Untitled Ink" }).click();
  await editor(application.page).waitFor();
  // Exactly one: the stroke must neither be lost nor be added twice, from the file and from what
  // the device has kept.
  await expect.poll(() => strokesOf(application, "Untitled Ink.ink.json")).toHaveLength(1);
  // A sample takes four numbers, and the pressure is stored in steps of 1024: 0.7 becomes 716.8,
  // rounded to 717.
  const [{ points }] = (await strokesOf(application, "Untitled Ink.ink.json")) as [{ points: number[] }];
  // The third number of each sample is how hard the pen was pressed.
  expect(points.filter((_, index) => index % 4 === 2)).toContain(Math.round(0.7 * 1024));

  // Whoever turns back from reading before the page was left goes on writing.
  const reading = application.page.getByRole("button", { name: "Reading mode" });
  // Both clicks happen in one call within the page, so that the second comes before the first has
  // had time to take effect fully.
  await reading.evaluate((button: HTMLElement) => {
    button.click();
    button.click();
  });
  await editor(application.page).waitFor();

  // A split moves the panes that were there, which go on showing their page.
  for (const count of [2, 3]) {
    await application.page.keyboard.press("Control+\\");
    // Only surfaces with a canvas count, so an old pane that has gone blank after the split would
    // be missing here.
    await expect.poll(() => application.page.locator(".ink-surface:has(canvas)").count()).toBe(count);
  }
});

it("keeps what was written when the tab is closed at once, and renames both files together", async () => {
  const application = await Application.visit({ "Plan.md": "Read [[Untitled Ink]].\n\n![[Untitled Ink]]\n" });
  await createInkNote(application);
  const { page } = application;
  await writeWithPen(page, LINE);
  await writeWithPen(
    page,
    LINE.map(([x, y]) => [x + 200, y]),
  );
  // Takes back the second stroke, 200 to the right of the first. The tab is closed right after, so
  // the file has to end up with the result of the undo and not with both strokes.
  await page.keyboard.press("Control+z");
  await page.keyboard.press("Alt+Shift+W");
  await expect.poll(() => strokesOf(application, "Untitled Ink.ink.json")).toHaveLength(1);

  await page.getByRole("treeitem", { name: "Untitled Ink" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Rename" }).click();
  await page.keyboard.type("Letters");
  await page.keyboard.press("Enter");
  // The note and its strokes are two files. Both have to appear under the new name, the old
  // strokes have to be gone, and the embed in the other note has to follow.
  await expect.poll(() => application.read("Letters.md")).toContain("type: ink");
  await expect.poll(() => strokesOf(application, "Letters.ink.json")).toHaveLength(1);
  await expect.poll(() => application.read("Untitled Ink.ink.json")).toBeNull();
  await expect.poll(() => application.read("Plan.md")).toContain("![[Letters]]");

  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.locator(".ink-embed .ink-renderer canvas").first().waitFor();

  // The window's keys also work for whoever writes in the middle of a note.
  const embed = page.locator(".ink-embed");
  await embed.getByRole("button", { name: "Write" }).click();
  await embed.locator('[data-ink-state="editing"]').waitFor();
  await page.keyboard.press("Control+k");
  await page.getByRole("combobox", { name: "Quick Open" }).waitFor();
  await page.keyboard.press("Escape");
  await embed.getByRole("button", { name: "Done" }).click();
  await embed.locator('[data-ink-state="preview"]').waitFor();

  // The mouse writes as soon as the page is there, before its file has been read.
  await application.whileHostWaits(async () => {
    await page.getByRole("treeitem", { name: "Letters" }).click();
    // The state "loading" is part of the locator, so the test really writes before the strokes of
    // the file are there.
    const sheet = (await page.locator('.ink-page [data-ink-state="loading"] .ink-input').boundingBox())!;
    await page.mouse.move(sheet.x + 60, sheet.y + 200);
    await page.mouse.down();
    await page.mouse.move(sheet.x + 100, sheet.y + 210, { steps: 4 });
    // Leaves the sheet by its left edge, and the button is released out there. The stroke has to
    // be completed all the same.
    await page.mouse.move(sheet.x - 40, sheet.y + 210);
    await page.mouse.up();
  });
  // The one from before and the one just drawn: reading the file late must not replace what was
  // written meanwhile.
  await expect.poll(() => strokesOf(application, "Letters.ink.json")).toHaveLength(2);

  // What another program deletes is still to be had, as it was last.
  await rm(path.join(application.vault, "Letters.ink.json"));
  await page.getByRole("button", { name: "Earlier versions" }).click();
  await page.getByRole("option").first().click();
  await page.getByRole("button", { name: "Restore this version" }).click();
  await page.getByRole("button", { name: "Restore", exact: true }).click();
  await editor(page).waitFor();
  await expect.poll(() => strokesOf(application, "Letters.ink.json")).toHaveLength(2);
});

it("moves a page to all that is drawn on it, however small the window gets", async () => {
  const application = await Application.visit({ "Plan.md": "Buy a boat\n" });
  await createInkNote(application);
  const { page } = application;
  const view = async () => (await page.locator(".ink-input").boundingBox())!;
  // The size in the large window, from which the place of the second line and a later comparison
  // are taken.
  const { width, height } = await view();
  await writeWithPen(page, LINE);
  await page.getByRole("button", { name: "Draw", exact: true }).click();
  // Moves the line into the lower right corner: x runs from width − 50 to width − 10, and y lies
  // between height − 20 and height − 12. In the smaller window this end is out of view.
  await writeWithPen(
    page,
    LINE.map(([x, y]) => [x - 110 + width, y - 70 + height]),
  );
  await page.setViewportSize({ width: 720, height: 520 });
  await expect.poll(async () => (await view()).height).toBeLessThan(450);
  await page.locator(".ink-input").focus();
  // With everything selected, the selection box encloses both lines, so its right and lower edges
  // mark the end of all that is drawn.
  await page.keyboard.press("Control+a");
  const ink = page.locator(".ink-selection-box");
  // Answers for the right edge and the lower edge apart, so a failure tells which direction didn't
  // scroll.
  const isEndInView = async () => {
    const [place, all] = [await view(), (await ink.boundingBox())!];
    return [all.x + all.width < place.x + place.width, all.y + all.height < place.y + place.height];
  };
  const { x, y } = await view();
  await page.mouse.move(x + 50, y + 200);
  // The page follows the pen a moment after its last stroke, but not whoever has turned back by then.
  await page.mouse.wheel(0, -3000);
  // That the page does not move can't be waited for, so the time in which it would have followed
  // has to pass first.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 1300)));
  await expect.poll(isEndInView).toEqual([false, false]);
  await page.mouse.wheel(0, 3000);
  await page.mouse.wheel(3000, 0);
  await expect.poll(isEndInView).toEqual([true, true]);

  await page.getByRole("button", { name: "Reading mode" }).click();
  await expect.poll(async () => (await view()).height).toBeGreaterThan(height);
  await page.mouse.move(x + 50, y + 200);
  await page.mouse.wheel(-3000, 0);
  // A bar with nothing to scroll would also stand at 0. The width of more than 800, in a window of
  // 720, shows that there was a way to go.
  const isAtStart = () =>
    page.locator(".ink-sideways").evaluate((bar) => bar.scrollLeft === 0 && bar.scrollWidth > 800);
  await expect.poll(isAtStart).toBe(true);
});

it("takes the first strokes of a pen on a card, and leaves the card where it is", async () => {
  const application = await Application.visit({
    "Plan.md": "Buy a boat\n",
    "Board.md": "---\nid: board\ntitle: Board\ntype: canvas\n---\n",
  });
  await createInkNote(application);
  // The card refers to the ink note by the id in its file, so the board can be written only after
  // that note exists.
  const { id } = JSON.parse((await application.read("Untitled Ink.ink.json"))!);
  const props = { target: { kind: "meta", id }, displayMode: "preview" };
  const card = { id: "card", type: "item-card", x: 40, y: 40, width: 420, height: 320, props };
  await writeFile(
    path.join(application.vault, "Board.canvas.json"),
    JSON.stringify({ version: 1, nodes: [card], edges: [] }),
  );
  const { page } = application;
  await page.getByRole("treeitem", { name: "Board" }).click();
  await page.locator(".quimbel-item-card-ink .ink-renderer canvas").first().waitFor();
  await writeWithPen(page, LINE);
  await expect.poll(() => strokesOf(application, "Untitled Ink.ink.json")).toHaveLength(1);
  // A pen that was taken for a drag would have moved the card from 40, 40.
  expect(JSON.parse((await application.read("Board.canvas.json"))!).nodes[0]).toMatchObject({ x: 40, y: 40 });
});

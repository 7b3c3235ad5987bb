/*
 * Drives a browser through drags of note blocks and file rows, by mouse and by touch, and judges
 * them mainly by the Markdown that ends up in the files. Each test seeds its own notes, opens one,
 * brings up a handle by pointing at or tapping a line, and drops at a spot measured from the
 * target's box. Saving need not be finished when a gesture ends, so changes are polled for.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { Application } from "./application";

const PLAN = "---\nid: plan\ntitle: Plan\n---\n- one\n- two\n\nA paragraph\n\nMoved away\n";
const ROAD = "---\nid: road\ntitle: Road\n---\nRoad text\n";
const ROAD_CARD = {
  id: "road-card",
  type: "item-card",
  x: 40,
  y: 40,
  width: 240,
  height: 160,
  props: { target: { kind: "meta", id: "road" }, displayMode: "preview" },
};

/** Takes a line by its handle and lets go of it at a place of something else. */
async function dragLine(
  page: Page,
  text: string,
  target: Locator,
  placeIn: (height: number) => [x: number, y: number],
) {
  // The selector below takes only a handle that isn't hidden, so the pointer has to rest on the
  // line first.
  await page.locator(".cm-line", { hasText: text }).first().hover();
  await page.locator(".note-block-handle:not([hidden])").hover();
  await page.mouse.down();
  // Measured after the press, so a shift caused by the press is already counted. A target that
  // isn't visible has no box and fails the test here.
  const { x, y, height } = (await target.boundingBox())!;
  // Offsets count from the target's top left corner. With a height of 24, height - 1 gives 23, the
  // last pixel row, for a drop below the line.
  const [right, down] = placeIn(height);
  await page.mouse.move(x + right, y + down, { steps: 4 });
  await page.mouse.up();
}

it("drags blocks within a note, onto a canvas and into the note of a card, where they can be written on", async () => {
  // The two cards cover y 40 to 200 and 460 to 620, which leaves a gap for the block dropped at y
  // 280 of the board.
  const boardCard = {
    ...ROAD_CARD,
    id: "board-card",
    y: 460,
    props: { target: { kind: "meta", id: "board" }, displayMode: "preview" },
  };
  const canvas = { version: 1, nodes: [ROAD_CARD, boardCard], edges: [], viewport: { x: 10, y: 10, zoom: 1 } };
  const application = await Application.visit({
    "Plan.md": PLAN,
    "Road.md": ROAD,
    "Board.md": "---\nid: board\ntype: canvas\ntitle: Board\n---\n",
    "Board.canvas.json": JSON.stringify(canvas),
  });
  const { page } = application;
  // Takes what follows the last "---" line, so a body must not hold such a line itself. A note
  // with nothing below its header gives an empty string.
  const bodyOf = async (path: string) => (await application.read(path))?.split("---\n").at(-1);
  await page.getByRole("treeitem", { name: "Plan" }).first().click();
  await dragLine(page, "two", page.locator(".cm-line", { hasText: "one" }), () => [5, 3]);
  await expect.poll(() => bodyOf("Plan.md")).toBe("- two\n- one\n\nA paragraph\n\nMoved away\n");

  await page.getByRole("treeitem", { name: "Board" }).first().click({ button: "right" });
  await page.getByRole("menuitem", { name: /right/i }).click();
  const road = page.locator('.react-flow__node[data-id="road-card"]');
  await road.getByText("Road text").waitFor();
  await dragLine(page, "A paragraph", page.locator(".canvas-board"), () => [40, 280]);
  const card = page.locator(".react-flow__node-block-card");
  await card.getByText("A paragraph", { exact: true }).dblclick();
  await card.locator(".cm-content").press("End");
  await page.keyboard.type(", longer");
  await page.keyboard.press("Escape");
  // The block has got an anchor with a generated id, hence the pattern. The words typed in the
  // card stand before that anchor.
  await expect
    .poll(() => bodyOf("Plan.md"))
    .toMatch(/^- two\n- one\n\nA paragraph, longer <!--\^=\w+-->\n\nMoved away\n$/);

  await dragLine(page, "Moved away", road.getByText("Road text"), (height) => [5, height - 1]);
  await expect.poll(() => bodyOf("Road.md")).toBe("Road text\n\nMoved away\n");
  await expect.poll(() => bodyOf("Plan.md")).not.toContain("Moved");
  // One undo has to take back both halves of the move, in the two files.
  await page.keyboard.press("Control+z");
  await expect.poll(() => bodyOf("Plan.md")).toMatch(/\n\nMoved away\n$/);
  await expect.poll(() => bodyOf("Road.md")).toBe("Road text\n");

  // A canvas shows none of its note's text, and so there is no map of it either.
  await dragLine(page, "Moved away", page.locator('.react-flow__node[data-id="board-card"]'), () => [100, 80]);
  await expect.poll(() => card.getByText("Moved away", { exact: true }).count()).toBe(1);
  expect([await bodyOf("Plan.md"), await bodyOf("Board.md")]).toEqual([expect.stringContaining("Moved away"), ""]);
  // Beside the block, which now lies over the middle of the card.
  const board = page.locator('.react-flow__node[data-id="board-card"]');
  await board.hover({ position: { x: 20, y: 20 } });
  // The buttons of the card that the pointer has left stay for a moment.
  await board.getByRole("button", { name: "Open to the right" }).waitFor();
  // count() doesn't wait, so a zero means something only after another button of the same card has
  // shown up.
  expect(await board.getByRole("button", { name: "Show as mind map" }).count()).toBe(0);
});

it("drags blocks and files by finger, and scrolls with a finger beside their handles", async () => {
  // Names run from Note 10 to Note 49. A role name also matches in part, so "Note 1" would find
  // "Note 10" too; two digits avoid that.
  const notes = Object.fromEntries(Array.from({ length: 40 }, (_, at) => [`Note ${at + 10}.md`, "Text"]));
  const application = await Application.visit({ ...notes, "Plan.md": PLAN, "Trips/Rome.md": "Rome" });
  const { page } = application;
  const fingers = await page.context().newCDPSession(page);
  await fingers.send("Emulation.setTouchEmulationEnabled", { enabled: true });
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...touchPoints: { x: number; y: number }[]) =>
    fingers.send("Input.dispatchTouchEvent", { type, touchPoints });
  const middleOf = async (element: Locator) => {
    const { x, y, width, height } = (await element.boundingBox())!;
    return { x: x + width / 2, y: y + height / 2 };
  };
  const drag = async (from: Locator, to: Locator) => {
    // Both middles are read before the finger goes down, so the path stays the same even if the
    // page scrolls meanwhile.
    const [start, end] = [await middleOf(from), await middleOf(to)];
    await touch("touchStart", start);
    await touch("touchMove", { x: (start.x + end.x) / 2, y: (start.y + end.y) / 2 });
    await touch("touchMove", end);
    await touch("touchEnd");
  };
  const tap = async (element: Locator) => {
    await touch("touchStart", await middleOf(element));
    await touch("touchEnd");
  };

  const row = (name: string) => page.getByRole("treeitem", { name });
  const handleOf = (name: string) => row(name).locator(".fp-mobile-drag-handle");
  await tap(row("Note 10"));
  await drag(handleOf("Note 11"), row("Trips"));
  await expect.poll(() => application.read("Trips/Note 11.md")).toBe("Text");
  // A touch on the handle that doesn't move opens the menu instead of dragging.
  await tap(handleOf("Note 12"));
  await page.getByRole("menuitem", { name: "Rename" }).waitFor();
  await page.keyboard.press("Escape");
  // Starts on the row, not on its handle. The finger goes up, so the tree scrolls down, and the
  // note must stay in its folder.
  await drag(row("Note 25"), row("Note 14"));
  const tree = page.locator("#file-panel-tree");
  await expect.poll(() => tree.evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(0);
  expect(await application.read("Note 25.md")).toBe("Text");

  await row("Plan").click();
  const line = (text: string) => page.locator(".cm-line", { hasText: text });
  // A finger can't hover, so a tap brings up the line's handle.
  await tap(line("A paragraph"));
  await drag(page.locator(".note-block-handle:not([hidden])"), line("Moved away"));
  await expect.poll(() => application.read("Plan.md")).toContain("- two\n\nMoved away\n\nA paragraph");
});

it("folds and drags a line by one handle where there is no room for two", async () => {
  const application = await Application.share({ "Narrow.md": "- one\n  - deep\n- two\n" });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Narrow" }).click();
  await page.setViewportSize({ width: 480, height: 800 });
  const line = (text: string) => page.locator(".cm-line", { hasText: text });
  const handle = page.locator(".note-block-handle:not([hidden])");
  await line("one").hover();
  // A press without movement folds the item, which takes "deep" out of the page; the same handle
  // then drags it.
  await handle.click();
  await line("deep").waitFor({ state: "detached" });
  await dragLine(page, "one", line("two"), (height) => [5, height - 1]);
  // The folded child isn't visible during the drag but has to move along with its parent.
  await expect.poll(() => application.read("Narrow.md")).toContain("- two\n- one\n  - deep\n");
});

it("drags a table by the handle that shows while one points at a cell", async () => {
  const application = await Application.visit({ "Grid.md": "Above\n\n| a | b |\n| - | - |\n| 1 | 2 |\n\nBelow\n" });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Grid" }).click();
  // Puts the caret outside the table, so that the handle comes from pointing at a cell alone.
  await page.locator(".cm-line", { hasText: "Below" }).click();
  await page.locator(".cm-table td").first().hover();
  await page.locator(".note-block-handle:not([hidden])").hover();
  await page.mouse.down();
  const { x, y } = (await page.locator(".cm-line", { hasText: "Above" }).boundingBox())!;
  await page.mouse.move(x + 5, y + 2, { steps: 4 });
  await page.mouse.up();
  await expect.poll(() => application.read("Grid.md")).toContain("| 1 | 2 |\n\nAbove\n\nBelow\n");
});

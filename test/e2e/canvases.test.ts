/*
 * Exercises canvases in the running application: dragging, arrows, piles, search, clipboard, undo
 * and fast typing. Small builders make the notes and the canvas JSON for a fresh vault, a helper
 * opens it, and others find and drag cards. The tests act through the mouse and keyboard and then
 * mostly poll the stored nodes, since a canvas is written some time after the change. Positions on
 * the screen and positions in the file are different scales, so many checks ask for a direction or
 * a bound and not for an exact number.
 */
import { mkdir, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * The id in the front matter is what cards refer to, so a card keeps its note even if file name
 * and title differ. With the type "canvas" the note stands for the board whose nodes lie in the
 * .canvas.json file of the same name.
 */
const note = (id: string, title: string, type = "note") =>
  `---\nid: ${id}\ntype: ${type}\ntitle: ${title}\n---\nText\n`;
/**
 * A card of 200 by 120 at the top of the board. Tests spread it into a new object to change its
 * place, size, type or target.
 */
const card = (id: string, noteId: string, x: number) => ({
  id,
  type: "item-card",
  x,
  y: 0,
  width: 200,
  height: 120,
  props: { target: { kind: "meta", id: noteId }, displayMode: "preview" },
});
/**
 * With a at 0 and a width of 200, it ends 100 units before b begins at 300, so the two do not
 * touch at first.
 */
const FILES = {
  "Plan.md": note("plan", "Plan"),
  "Road.md": note("road", "Road"),
  "Board.md": note("board", "Board", "canvas"),
  "Board.canvas.json": JSON.stringify({ version: 1, nodes: [card("a", "plan", 0), card("b", "road", 300)], edges: [] }),
};

interface StoredNode {
  readonly id: string;
  readonly type: string;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  /**
   * Bindings belong to arrows, which are stored as nodes among the cards. An end that is tied to
   * no card is null.
   */
  readonly props: {
    readonly target?: unknown;
    readonly bindings?: Readonly<Record<"start" | "end", { readonly nodeId: string } | null>>;
  };
}

async function openVault(files: Record<string, string>) {
  const application = await Application.visit(files);
  const { page } = application;
  // Reads the nodes as they are on the disk. A file that is missing or still empty counts as a
  // canvas without nodes, so a poll goes on instead of failing in JSON.parse.
  const stored = async (path = "Board.canvas.json"): Promise<readonly StoredNode[]> =>
    JSON.parse((await application.read(path)) || '{"nodes":[]}').nodes;
  return { application, page, stored };
}

/**
 * The same canvas may be open in several panes, and then each card exists once in each of them.
 * The pane is counted from 0 in the order of the document.
 */
const nodeOf = (page: Page, id: string, pane = 0) =>
  page.locator(".canvas-board").nth(pane).locator(`.react-flow__node[data-id="${id}"]`);

async function dragBy(page: Page, id: string, [x, y]: readonly [number, number], pane = 0) {
  // It waits until nothing moves there.
  await nodeOf(page, id, pane).hover({ position: { x: 60, y: 12 } });
  // Measured after the hover, because waiting and scrolling may have changed where the card is.
  // The press happens at 60, 12 inside it, and the pointer ends exactly x and y pixels from there,
  // with steps between so that it counts as a drag.
  const box = (await nodeOf(page, id, pane).boundingBox())!;
  await page.mouse.down();
  await page.mouse.move(box.x + 60 + x, box.y + 12 + y, { steps: 4 });
  await page.mouse.up();
}

it("writes a canvas that was left while the disk refused it, once the disk takes it", async () => {
  const { application, page, stored } = await openVault(FILES);
  const versions = join(application.vault, ".quimbel/versions");
  await page.getByRole("treeitem", { name: "Board" }).click();
  await nodeOf(page, "a").waitFor();
  // With a file in the place of its folder, neither the canvas nor its History can be written.
  await rm(versions, { recursive: true, force: true });
  // The parent folder may not exist yet, and writing the blocking file needs it.
  await mkdir(dirname(versions), { recursive: true });
  await writeFile(versions, "");
  await dragBy(page, "a", [0, 150]);
  await page.getByText("The canvas could not be saved").waitFor();
  // Leaves the canvas while its change is still unsaved. The stored y of 0 then shows that nothing
  // has reached the disk.
  await page.getByRole("treeitem", { name: "Road" }).dblclick();
  await page.getByRole("textbox", { name: "Note text" }).waitFor();
  expect((await stored())[0]?.y).toBe(0);
  // Nothing is pressed after this. The waiting change has to be written by itself, and the message
  // has to go away too.
  await rm(versions);
  await expect.poll(async () => (await stored())[0]?.y).toBeGreaterThan(50);
  await expect.poll(() => page.getByText("The canvas could not be saved").count()).toBe(0);
});

it("finds on the canvas what is chosen in the tree of files, which follows the cards", async () => {
  // Two cards show the same note Road, and both lie thousands of units to the right, outside the
  // window at the start. Choosing the file must select both and bring them into view, and Delete
  // then removes both, so the tree no longer marks Road.
  const nodes = [card("a", "plan", 0), card("b", "road", 5000), card("c", "road", 5300)];
  const { page } = await openVault({ ...FILES, "Board.canvas.json": JSON.stringify({ version: 1, nodes, edges: [] }) });
  const marked = () => page.locator(".fp-file--on-active-canvas").allInnerTexts();
  await page.getByRole("treeitem", { name: "Board" }).click();
  await expect.poll(marked).toEqual(["Plan", "Road"]);
  await page.getByRole("treeitem", { name: "Road" }).click();
  await expect.poll(() => page.locator(".react-flow__node.selected").count()).toBe(2);
  const isInView = (element: Element) => element.getBoundingClientRect().right < innerWidth;
  await expect.poll(() => nodeOf(page, "c").evaluate(isInView)).toBe(true);
  await page.keyboard.press("Delete");
  await expect.poll(marked).toEqual(["Plan"]);
});

it("joins two notes on a new canvas by an arrow that follows them, also after the application was killed", async () => {
  const { application, page, stored } = await openVault({ "Plan.md": FILES["Plan.md"], "Road.md": FILES["Road.md"] });
  const tree = page.getByRole("tree").first();
  await tree.getByRole("treeitem", { name: "Plan" }).waitFor();
  // A right click on the empty part of the tree below the two files, which offers a new canvas and
  // not the menu of a note.
  await tree.click({ button: "right", position: { x: 100, y: 400 } });
  await page.getByRole("menuitem", { name: "New canvas" }).click();
  const board = page.locator(".canvas-board");
  await board.waitFor();
  for (const [name, x] of [
    ["Plan", 40],
    ["Road", 480],
  ] as const) {
    await tree.getByRole("treeitem", { name }).dragTo(board, { targetPosition: { x, y: 80 } });
  }
  const cards = board.locator(".react-flow__node-item-card");
  await expect.poll(() => cards.count()).toBe(2);
  const [plan, road] = [cards.filter({ hasText: "Plan" }), cards.filter({ hasText: "Road" })];
  await plan.hover();
  // The way to the card's buttons leads past it.
  await plan.locator(".canvas-connection-handle--top").hover({ trial: true });
  // The pointer has to rest on the handle itself before the button goes down, as that is where the
  // arrow begins. It ends inside the other card, which ties it there.
  await plan.locator(".canvas-connection-handle--right").hover();
  await page.mouse.down();
  const target = (await road.boundingBox())!;
  await page.mouse.move(target.x + 30, target.y + 60, { steps: 4 });
  await page.mouse.up();

  const path = "Untitled Canvas.canvas.json";
  const arrow = async () => (await stored(path)).find((node) => node.type === "arrow");
  // The file appears only after the first save and the binding only once the arrow is dropped, so
  // each step of this path may still be undefined.
  await expect.poll(async () => (await arrow())?.props.bindings?.end?.nodeId).toBeTruthy();
  const before = (await arrow())!;
  // The application gives the cards of a new canvas their ids, so the test learns Road's from the
  // arrow that ends there.
  const roadId = before.props.bindings!.end!.nodeId;
  // Tells by how much the arrow's menu sticks out above the board. With the board at 100, a menu
  // at 80 gives 20 and one at 130 gives -30. After the canvas has been pushed up, the result must
  // be below 0: the menu stays inside.
  const aboveBoard = async () => {
    const [area, menu] = [await board.boundingBox(), await board.locator(".canvas-arrow-menu").boundingBox()];
    return area!.y - menu!.y;
  };
  const panBy = async (y: number) => {
    await page.mouse.move(target.x, target.y + 300);
    await page.mouse.down({ button: "middle" });
    await page.mouse.move(target.x, target.y + 300 + y, { steps: 4 });
    await page.mouse.up({ button: "middle" });
  };
  await panBy(-100);
  await expect.poll(aboveBoard).toBeLessThan(0);
  // Moves the canvas back by the same distance, so the cards are where they were before the arrow
  // is tested further.
  await panBy(100);
  await page.keyboard.press("Escape");
  await dragBy(page, roadId, [0, 200]);
  // Only the card was dragged, so any change in the stored arrow comes from its following the
  // card.
  await expect.poll(async () => JSON.stringify(await arrow())).not.toBe(JSON.stringify(before));

  await page.keyboard.press("Delete");
  // The drag has left Road's card selected, so Delete takes that card. The arrow stays with a
  // loose end, and undoing must bring back both the card and the tie to its old id.
  await expect.poll(async () => (await stored(path)).map(({ type }) => type)).toEqual(["item-card", "arrow"]);
  await expect.poll(async () => (await arrow())?.props.bindings?.end).toBeNull();
  await page.keyboard.press("ControlOrMeta+Z");
  await expect.poll(async () => (await arrow())?.props.bindings?.end?.nodeId).toBe(roadId);
  const whole = await stored(path);
  // All was seen on the disk before the kill, so the comparison after the new start would show
  // anything lost or altered while opening.
  await application.kill();
  await application.open();
  await expect.poll(() => application.page.locator(".canvas-board .react-flow__node").count()).toBe(3);
  expect(await stored(path)).toEqual(whole);
});

it("shows one canvas in two panes that both change it, and writes all of it when its file was deleted", async () => {
  // No block with this id exists in Plan, so the card cannot show its content and offers to be
  // connected again.
  const target = { kind: "block", id: "plan", blockId: "gone" };
  const lost = { ...card("lost", "", 0), type: "block-card", y: 330, width: 300, height: 160, props: { target } };
  // Half a window may show the left one of two columns alone.
  const nodes = [card("a", "plan", 0), { ...card("b", "road", 0), y: 190 }, lost, card("right", "road", 300)];
  const { application, page, stored } = await openVault({ ...FILES, "Board.canvas.json": JSON.stringify({ nodes }) });
  // Maps each id to its x. Its keys also keep the order of the nodes in the file, which the check
  // after the deletion compares.
  const places = async () => Object.fromEntries((await stored()).map(({ id, x }) => [id, x]));
  await page.getByRole("treeitem", { name: "Board" }).first().click();
  await nodeOf(page, "a").waitFor();
  await page.keyboard.press("ControlOrMeta+\\");
  await expect.poll(() => page.locator(".canvas-board").count()).toBe(2);
  await nodeOf(page, "a", 1).waitFor();
  // Pressed in the second pane. Its dialog must be the only one, and the first pane has to show
  // the result as well.
  await nodeOf(page, "lost", 1).getByRole("button", { name: "Reconnect" }).click();
  // One pane alone asks.
  await page.getByRole("dialog").getByText("Text", { exact: true }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Choose", exact: true }).click();
  await expect.poll(() => page.getByRole("dialog").count()).toBe(0);
  await nodeOf(page, "lost", 0).getByText("Text", { exact: true }).waitFor();

  const placeIn = (pane: number) => nodeOf(page, "a", pane).evaluate((node) => node.style.transform);
  const before = await placeIn(1);
  await dragBy(page, "a", [0, 60]);
  await expect.poll(() => placeIn(1)).not.toBe(before);
  // Equal transforms mean that the card stands at the same place in both panes. The poll allows
  // for the moment in which one pane is still catching up.
  await expect.poll(async () => (await placeIn(1)) === (await placeIn(0))).toBe(true);
  await dragBy(page, "b", [-40, 0], 1);
  await expect.poll(async () => (await places())["b"]).toBeLessThan(0);
  await dragBy(page, "a", [-30, 0], 1);
  await expect.poll(async () => (await places())["a"]).toBeLessThan(0);

  await rm(join(application.vault, "Board.canvas.json"));
  await dragBy(page, "a", [0, 90]);
  // Only a was moved after the file was deleted, yet all four nodes must be there. The new file
  // has to be written from the whole canvas and not from the last change.
  await expect.poll(async () => Object.keys(await places())).toEqual(["a", "b", "lost", "right"]);

  // The tools stand above each other while there is no room beside.
  const narrow = page.locator(".canvas-palettes--narrow");
  await expect.poll(() => narrow.count()).toBe(2);
  await page.keyboard.press("Alt+Shift+W");
  await expect.poll(() => page.locator(".canvas-board").count()).toBe(1);
  // With one pane closed the other gets the full width, and the tools have to return to their
  // places beside each other.
  await expect.poll(() => narrow.count()).toBe(0);
});

it("arranges cards and piles them, and takes back one thing at a time until every card is where it began", async () => {
  const { page, stored } = await openVault(FILES);
  const places = async () => (await stored()).map(({ id, x, y }) => [id, x, y]);
  await page.getByRole("treeitem", { name: "Board" }).first().click();
  await nodeOf(page, "a").waitFor();
  const began = await places();
  /** What is done at once is taken back at once, and nobody is as fast as this. */
  const saved = async (act: () => Promise<void>) => {
    // Waits until the file differs from what it held before the action. The next action then
    // begins after a save and becomes a step of its own for undoing.
    const before = await stored();
    await act();
    await expect.poll(stored).not.toEqual(before);
  };
  await saved(() => dragBy(page, "a", [0, 200]));
  await saved(() => dragBy(page, "b", [0, 250]));
  await page.locator(".canvas-board .react-flow__pane").click({ position: { x: 10, y: 10 } });
  const selected = () =>
    page.locator(".react-flow__node.selected").evaluateAll((all) => all.map((node) => node.dataset["id"]));
  await page.keyboard.press("ControlOrMeta+A");
  await expect.poll(selected).toEqual(["a", "b"]);
  await nodeOf(page, "a").click({ position: { x: 60, y: 12 } });
  // A plain click on one of several selected cards must leave that one alone selected. Everything
  // is selected again afterwards, since the arranging needs both.
  await expect.poll(selected).toEqual(["a"]);
  await page.keyboard.press("ControlOrMeta+A");
  await page.getByRole("button", { name: "Arrange selection" }).click();
  await page.getByRole("menuitem", { name: "Column" }).click();
  // One distinct x among all cards means that they stand in a column. It also shows that the
  // arrangement was saved, so the places read next can serve as the state to return to.
  await expect.poll(async () => new Set((await places()).map(([, x]) => x)).size).toBe(1);
  const column = await places();

  await saved(() => page.getByRole("button", { name: "Pile selected cards" }).click());
  const pile = page.locator(".react-flow__node-pile");
  const press = (name: string) =>
    saved(async () => {
      await pile.hover();
      await page.getByRole("button", { name }).click();
    });
  await press("Expand to grid");
  await press("Collapse pile");
  await press("Dissolve pile");
  await expect.poll(places).toEqual(column);

  // The pile four times, the column, and each of the two drags for itself.
  for (let step = 0; step < 6; step += 1) await page.keyboard.press("ControlOrMeta+Z");
  // Six steps back undo the four of the pile, the column and the drag of b. Therefore b is at its
  // beginning while a is still 200 pixels lower, and the seventh step brings a back as well.
  await expect.poll(async () => (await places())[1]).toEqual(began[1]);
  expect((await places())[0]).not.toEqual(began[0]);
  await page.keyboard.press("ControlOrMeta+Z");
  await expect.poll(places).toEqual(began);
});

it("finds what lies on a canvas, from the canvas and in the file tree, and puts other things there", async () => {
  const { page, stored } = await openVault({ ...FILES, "Loose.md": "A <img src=x> road of another program\n" });
  // The outline is opened in the tree while the board itself is not open yet. The click on its
  // line with the modifier key then has to open the canvas and select the card.
  await page.getByRole("button", { name: "Expand Board outline" }).click();
  const line = page.locator(".fp-canvas-outline-row", { hasText: "Road" });
  await line.click({ modifiers: ["ControlOrMeta"] });
  await expect.poll(() => page.locator(".react-flow__node.selected").getAttribute("data-id")).toBe("b");

  // A click on the empty board clears the selection and gives the board the focus, so the slash
  // that follows opens the search there.
  await page.locator(".canvas-board .react-flow__pane").click({ position: { x: 10, y: 10 } });
  await page.keyboard.press("/");
  await page.getByRole("combobox", { name: "Search query" }).fill("road");
  const found = page.locator(".canvas-picker-result");
  // The note has no front matter and contains an image tag. The result must show its words without
  // the tag, and the note can be added although it has no id of its own.
  const loose = found.filter({ hasText: "A road of another program" }).getByTitle("Add Loose to canvas");
  await loose.waitFor();
  await page.keyboard.press("Enter");
  await found.first().locator(".canvas-picker-result-main:focus").waitFor();
  await loose.click();
  await expect.poll(async () => (await stored()).length).toBe(3);
  await expect.poll(() => found.filter({ hasText: "Loose" }).getByLabel("1 instance on canvas").count()).toBe(1);
  await page.keyboard.press("Escape");
  await expect.poll(() => page.locator(".canvas-finder").count()).toBe(0);
  // Closing the search has to return the keys to the canvas, where one undo removes the added card
  // and leaves a and b.
  await page.keyboard.press("ControlOrMeta+Z");
  await expect.poll(async () => (await stored()).map(({ id }) => id)).toEqual(["a", "b"]);
});

it("gives a card the size of the mind map in it by keys alone, and takes that back", async () => {
  // Far larger than a map with a single heading needs, so fitting the card to its map must change
  // the stored size.
  const map = { ...card("a", "plan", 0), width: 800, height: 600, props: { target: { kind: "meta", id: "plan" } } };
  const { page, stored } = await openVault({
    ...FILES,
    "Board.canvas.json": JSON.stringify({ version: 1, nodes: [{ ...map, type: "mindmap" }], edges: [] }),
  });
  const size = async () => (await stored()).map(({ width, height }) => [width, height]);
  await page.getByRole("treeitem", { name: "Board" }).first().click();
  const centre = nodeOf(page, "a").getByRole("treeitem", { name: "Plan" });
  await centre.waitFor();
  // With Alt, too, a press in a map is the map's.
  const { x, y } = (await nodeOf(page, "a").locator(".canvas-card-map").boundingBox())!;
  await page.keyboard.down("Alt");
  await page.mouse.move(x + 20, y + 20);
  await page.mouse.down();
  await page.mouse.move(x + 120, y + 60, { steps: 4 });
  await page.locator(".canvas-mindmap-lasso").waitFor();
  // Checked while the button is still down, because a lasso is there only during the drag. With
  // Alt the board must not start one of its own over that of the map.
  expect(await page.locator(".canvas-lasso-overlay").count()).toBe(0);
  await page.mouse.up();
  await page.keyboard.up("Alt");
  await nodeOf(page, "a").focus();
  await page.keyboard.press("Shift+F10");
  await page.getByRole("menuitem", { name: "Fit container to map" }).press("Enter");
  // A map of one heading is lower than a card may be.
  await expect.poll(size).toEqual([[expect.any(Number), 160]]);
  // Pressed inside the map and not on the board: the change of the card's size must be undone from
  // there too.
  await centre.press("ControlOrMeta+Z");
  await expect.poll(size).toEqual([[800, 600]]);
  // The keys of the window work in the map as well.
  await centre.press("ControlOrMeta+K");
  await page.getByRole("combobox", { name: "Quick Open", exact: true }).waitFor();
});

it("copies cards with their arrow from one canvas to another by keys, and pastes words that were copied elsewhere", async () => {
  const bindings = {
    start: { nodeId: "a", side: "right", ratio: 0.5 },
    end: { nodeId: "b", side: "left", ratio: 0.5 },
  };
  // The arrow is a node like the two cards and comes last. Its bindings name a and b, although
  // only those two are selected for copying below.
  const nodes = [
    card("a", "plan", 0),
    card("b", "road", 300),
    { ...card("c", "", 250), type: "arrow", props: { bindings } },
  ];
  const { page, stored } = await openVault({
    ...FILES,
    "Board.canvas.json": JSON.stringify({ version: 1, nodes, edges: [] }),
    "Other.md": note("other", "Other", "canvas"),
  });
  const open = (name: string) => page.getByRole("treeitem", { name }).first().click();
  await open("Board");
  await nodeOf(page, "a").click({ position: { x: 60, y: 12 } });
  await nodeOf(page, "b").click({ position: { x: 60, y: 12 }, modifiers: ["Shift"] });
  await page.keyboard.press("ControlOrMeta+C");
  await open("Other");
  // The paste goes to whatever has the focus, so the board of the newly opened canvas must have it
  // before the keys are sent.
  await page.locator(".canvas-board:focus").waitFor();
  await page.keyboard.press("ControlOrMeta+V");
  const others = () => stored("Other.canvas.json");
  await expect.poll(async () => (await others()).map(({ type }) => type)).toEqual(["item-card", "item-card", "arrow"]);
  const [plan, road, arrow] = await others();
  // The pasted arrow has to be tied to the cards stored beside it in this canvas, whatever ids
  // they were given.
  expect(arrow!.props.bindings).toMatchObject({ start: { nodeId: plan!.id }, end: { nodeId: road!.id } });

  // Eight times 26 characters make 208, too much for a flat card. The text becomes the fourth
  // node, index 3, and its height must grow beyond 200 to hold the words.
  const words = "Measure the window twice. ".repeat(8);
  await page.evaluate((text) => navigator.clipboard.writeText(text), words);
  await page.keyboard.press("ControlOrMeta+V");
  await expect.poll(async () => (await others())[3]?.height).toBeGreaterThan(200);

  await page.evaluate(() => navigator.clipboard.writeText("https://example.com/windows"));
  await page.keyboard.press("ControlOrMeta+V");
  const link = page.locator(".react-flow__node-link-card");
  await link.hover();
  await link.getByRole("button", { name: "Remove from canvas" }).click();
  await expect.poll(async () => (await others()).length).toBe(4);

  // The arrow alone would move the card.
  await nodeOf(page, plan!.id).click({ position: { x: 60, y: 12 } });
  // Goes back to the canvas that was open before, where the card with the id a lies.
  await page.keyboard.press("Alt+ArrowLeft");
  await nodeOf(page, "a").waitFor();
});

it("does what slow hands would do, however quickly the keys follow each other", async () => {
  // Shows a single block of the note Lane and not the whole note. The id p1 belongs to the marker
  // that is put behind the note's text below.
  const part = {
    ...card("part", "", 0),
    type: "block-card",
    props: { target: { kind: "block", id: "lane", blockId: "p1" } },
  };
  const { application, page, stored } = await openVault({
    ...FILES,
    "Lane.md": note("lane", "Lane").replace("Text", "Text ^p1"),
    "Parts.md": note("parts", "Parts", "canvas"),
    "Parts.canvas.json": JSON.stringify({ version: 1, nodes: [part], edges: [] }),
  });
  // Keys sent through the DevTools protocol need not wait for each other, unlike the awaited
  // presses of page.keyboard.
  const input = await page.context().newCDPSession(page);
  const codes: Readonly<Record<string, number>> = { Enter: 13, ArrowDown: 40, Delete: 46, x: 88, v: 86, z: 90 };
  /** All of them come before the window has drawn what the first one does. */
  const press = (keys: readonly string[], modifiers = 0) =>
    keys.map((key) => {
      // A key with a modifier carries no text and so acts as a command. Enter carries a carriage
      // return and a single character carries itself, while a name such as ArrowDown has none and
      // is sent as rawKeyDown.
      const text = modifiers ? undefined : key === "Enter" ? "\r" : key.length === 1 ? key : undefined;
      const event = { key, modifiers, windowsVirtualKeyCode: codes[key] ?? 0, ...(text && { text }) };
      return input.send("Input.dispatchKeyEvent", { type: text ? "keyDown" : "rawKeyDown", ...event });
    });
  // In the protocol the modifier value 2 stands for Ctrl.
  const ctrl = (key: string) => press([key], 2);
  await page.getByRole("treeitem", { name: "Board" }).first().click();
  await nodeOf(page, "a").click({ position: { x: 60, y: 12 } });

  // Cut, paste, Enter and the letters are all sent before any answer is awaited. The pasted card
  // must already be the one that Enter opens, with the cursor before its text, so that Plan reads
  // "Fast Text". The two stored cards show that the cut one came back once.
  await Promise.all([ctrl("x"), ctrl("v"), press(["Enter", ..."Fast "])].flat());
  await expect.poll(() => application.read("Plan.md")).toContain("Fast Text");
  await page.keyboard.press("Escape");
  await expect.poll(async () => (await stored()).length).toBe(2);

  await nodeOf(page, "b").click({ position: { x: 60, y: 12 } });
  await page.keyboard.press("ArrowDown");
  await expect.poll(async () => (await stored()).find(({ id }) => id === "b")?.y).toBeGreaterThan(0);
  // Undoing moves b back to its place, and Delete follows at once. The card has to be still
  // selected at that moment for it to be removed.
  await Promise.all([ctrl("z"), press(["Delete"])].flat());
  await expect.poll(async () => (await stored()).filter(({ id }) => id === "b")).toEqual([]);

  await page.locator(".canvas-board").focus();
  await page.keyboard.press("n");
  await page.getByRole("textbox", { name: "Title" }).fill("Leeks");
  await Promise.all(press(["Enter", ..."Sand"]));
  // The pattern wants Sand directly after the front matter and at the end of the file. A letter
  // lost to the dialog, or an Enter that slipped into the text, would break it.
  await expect.poll(() => application.read("inbox/Leeks.md")).toMatch(/\n---\nSand$/);

  await page.locator(".canvas-board").focus();
  // The t makes a text on the canvas and Enter opens it. Neither key may appear in the stored
  // words, which are exactly "Hoe".
  await Promise.all(press(["t", "Enter", ..."Hoe"]));
  await expect
    .poll(async () => (await stored()).filter(({ type }) => type === "annotation"))
    .toMatchObject([{ props: { text: "Hoe" } }]);

  // The window's keys work in a text, too.
  await page.keyboard.press("Control+k");
  await page.keyboard.type("Parts");
  await page.getByRole("option", { name: "Parts" }).first().waitFor();
  await page.keyboard.press("Enter");
  await nodeOf(page, "part").getByText("Text").click();
  await Promise.all(press(["Enter", ..."Fast "]));
  // The marker ^p1 must survive the editing, because the card finds its block by it.
  await expect.poll(() => application.read("Lane.md")).toContain("Fast Text ^p1");
});

it("lays a card's toolbar over the card beside it", async () => {
  // The upper card b ends at y 120, and a begins at 130, so a's toolbar has no room of its own
  // above it. Playwright clicks only what is not covered at that point, so the click on the lock
  // fails if b lies over the toolbar.
  const nodes = [{ ...card("a", "plan", 0), y: 130 }, card("b", "road", 10)];
  const { page } = await openVault({ ...FILES, "Board.canvas.json": JSON.stringify({ version: 1, nodes, edges: [] }) });
  await page.getByRole("treeitem", { name: "Board" }).click();
  await nodeOf(page, "a").hover({ position: { x: 100, y: 100 } });
  await nodeOf(page, "a").getByRole("button", { name: "Lock in place" }).click();
  await nodeOf(page, "a").getByRole("button", { name: "Unlock" }).waitFor();
});

it("puts several cards at once where they cover nothing", async () => {
  const others = Object.fromEntries([1, 2, 3, 4].map((n) => [`Bridge ${n}.md`, note(`bridge${n}`, `Bridge ${n}`)]));
  const { page, stored } = await openVault({ ...FILES, ...others });
  await page.getByRole("treeitem", { name: "Board" }).click();
  await nodeOf(page, "b").waitFor();
  await page.locator(".canvas-board .react-flow__pane").click({ position: { x: 10, y: 10 } });
  await page.keyboard.press("/");
  await page.getByRole("combobox", { name: "Search query" }).fill("bridge");
  for (const n of [1, 2, 3, 4]) await page.getByRole("button", { name: `Select Bridge ${n}`, exact: true }).click();
  await page.getByRole("button", { name: "Add 4 cards" }).click();
  // The two cards of the board and the four new ones. All are read in one go afterwards, so the
  // comparison works on one state of the file.
  await expect.poll(async () => (await stored()).length).toBe(6);
  const nodes = await stored();
  // Two rectangles overlap if they do so in both directions. Touching edges do not count: a card
  // from 0 to 200 and one that starts at 200 give 200 < 200, which is false.
  const covers = (a: StoredNode, b: StoredNode) =>
    a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
  expect(nodes.filter((a) => nodes.some((b) => a !== b && covers(a, b)))).toEqual([]);
});

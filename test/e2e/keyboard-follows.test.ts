/*
 * Acts on the application as a hand would, and asks after each act where the keyboard is. Both
 * tests are tables of steps, each with a name, the expected answer and the act; `place` answers
 * with the tab or floating pane, `focusedName` with the focused element itself. Both run in the
 * page and add a word to the answer when something is covered, which makes the comparison fail.
 * The steps share one window and start from what the step before left behind, so they can't be
 * reordered or taken out singly. Answers are polled, because the focus may arrive after the act
 * has returned.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { Application } from "./application";
import { savedViewsFile } from "./saved-views-file";

/**
 * The second of the two lines is what the later test presses in the embedded copy of Road.
 */
const note = (id: string, title: string, type = "note") =>
  `---\nid: ${id}\ntype: ${type}\ntitle: ${title}\n---\nFirst line\n\nSecond line\n`;
const card = { id: "a", type: "item-card", x: 0, y: 0, width: 200, height: 120 };
/**
 * The target is the id of `Map.md`, so Enter on this card has to lead to the tab of Map.
 */
const nodes = [{ ...card, props: { target: { kind: "meta", id: "map" }, displayMode: "preview" } }];
const FILES = {
  "Plan.md": note("plan", "Plan"),
  "Road.md": note("road", "Road"),
  "Gate.md": note("gate", "Gate"),
  "Map.md": note("map", "Map", "canvas"),
  "Board.md": note("board", "Board", "canvas"),
  "Board.canvas.json": JSON.stringify({ version: 1, nodes, edges: [] }),
};

/** In which tab or floating pane the next letter would land, and whether it would be unseen or write over something. */
const place = (page: Page) =>
  page.evaluate(() => {
    const { activeElement: focused } = document;
    const pane = focused?.closest(".floating-editor");
    // Outside of a leaf this is undefined, the selector below finds no tab, and the answer falls
    // back to the start of the element's HTML. A failure then shows what took the focus.
    const leaf = focused?.closest<HTMLElement>(".ws-leaf")?.dataset["leafId"];
    const tab = document.querySelector(`.ws-tab-active[data-leaf-id="${leaf}"]`);
    // A floating pane goes before a tab, and is told by its label: `Road, floating`.
    const where = pane ? `${pane.getAttribute("aria-label")}, floating` : tab?.textContent;
    // Only an editable text has a caret to look for. With the focus on anything else this is null,
    // and the place counts as seen.
    const caret = focused?.matches('[contenteditable="true"]') ? getSelection()?.getRangeAt(0) : null;
    const { left = 0, top = 0, height = 0 } = caret?.getBoundingClientRect() ?? {};
    // Looks at the point halfway down the caret: with a top of 100 and a height of 20, that is
    // 110. If another element lies there, the caret is hidden or scrolled out of sight.
    const isSeen = !caret || focused?.contains(document.elementFromPoint(left, top + height / 2));
    // A covered caret with text selected in Plan gives `Plan, unseen, selected`. The steps expect
    // the bare name, so either addition fails them.
    return [
      where ?? focused?.outerHTML.slice(0, 80),
      ...(isSeen ? [] : ["unseen"]),
      ...(caret?.collapsed === false ? ["selected"] : []),
    ].join(", ");
  });

/** What has the focus, by its name, and whether something lies over it. */
const focusedName = (page: Page) =>
  page.evaluate(() => {
    const { activeElement: focused } = document;
    if (!focused || focused === document.body) return "nothing";
    const { left, top, width, height } = focused.getBoundingClientRect();
    // The middle stands for the whole: an element at 100 with a width of 40 is tested at 120. A
    // child found there counts as the element itself.
    const isSeen = focused.contains(document.elementFromPoint(left + width / 2, top + height / 2));
    return `${focused.ariaLabel ?? focused.textContent.trim()}${isSeen ? "" : ", covered"}`;
  });

/** As long as a hand takes: what a press leaves behind has time to show. */
const press = (target: Locator, options = {}) => target.click({ delay: 60, ...options });

const tab = (page: Page, name: string) => page.locator(".ws-tab", { hasText: name });
const file = (page: Page, name: string) => page.getByRole("treeitem", { name });

async function choose(target: Locator, entry: string): Promise<void> {
  await press(target, { button: "right" });
  // The menu is looked for in the whole page, as it needn't be inside of what was pressed.
  await press(target.page().getByRole("menuitem", { name: entry, exact: true }));
}

async function drag(target: Locator, x: number, y: number): Promise<void> {
  const page = target.page();
  await target.hover();
  await page.mouse.down();
  // Stops 20 pixels short and then goes on in small moves, so that the target gets several move
  // events before the drop. A drag to 800 passes 780 first.
  await page.mouse.move(x - 20, y, { steps: 4 });
  await page.mouse.move(x, y, { steps: 4 });
  await page.mouse.up();
}

it("has the keyboard where one looks, however a page is opened, moved, split off or closed", async () => {
  const { page } = await Application.visit(FILES);
  // Each place depends on the tabs the earlier steps left. Closing Plan is expected to lead to
  // Road only because Road was opened beside it before.
  const steps: readonly (readonly [string, string, () => Promise<unknown>])[] = [
    ["a file", "Plan", () => press(file(page, "Plan"))],
    ["a double click", "Gate", () => file(page, "Gate").dblclick({ delay: 60 })],
    ["the first file again", "Plan", () => press(file(page, "Plan"))],
    ["Open again to the right", "Road", () => choose(file(page, "Road"), "Open again to the right")],
    ["a dragged tab", "Road", () => drag(tab(page, "Road"), 800, 700)],
    ["a dragged pane", "Plan", () => drag(page.locator(".ws-pane-handle").first(), 800, 760)],
    ["Maximize Pane", "Plan", () => choose(tab(page, "Plan"), "Maximize Pane")],
    ["Restore Layout", "Plan", () => choose(tab(page, "Plan"), "Restore Layout")],
    ["Pin Tab", "Plan", () => choose(tab(page, "Plan"), "Pin Tab")],
    ["Unpin", "Plan", () => press(page.getByRole("button", { name: "Unpin Plan" }))],
    ["Close", "Road", () => choose(tab(page, "Plan"), "Close")],
    ["Ask AI", "AI — Gate", () => choose(file(page, "Gate"), "Ask AI about this file")],
    ["Back to a tab", "Road", () => press(tab(page, "Road"))],
    ["Close Others", "Road", () => choose(tab(page, "Road"), "Close Others")],
    ["Split Right", "Road", () => choose(tab(page, "Road"), "Split Right")],
    ["Pop out", "Road, floating", () => choose(tab(page, "Road").first(), "Pop Out to Floating Pane")],
    ["a resized pane", "Road, floating", () => drag(page.locator('.floating-resize[data-dir="e"]'), 1100, 300)],
    ["a file beneath", "Gate", () => press(file(page, "Gate"))],
    ["the pane again", "Road, floating", () => press(page.locator(".floating-topbar"))],
    ["Maximize", "Road, floating", () => press(page.getByRole("button", { name: "Maximize", exact: true }).last())],
    ["its end", "Gate", () => press(page.locator(".floating-controls").getByRole("button", { name: "Close" }))],
    ["a canvas", "Board", () => press(file(page, "Board"))],
    ["Enter on a card", "Map", () => page.locator('.react-flow__node[data-id="a"]').press("Enter")],
  ];
  // Empty for the first step, which has no earlier place to compare with. Later the last place is
  // asked for again before the next act, to catch a focus that was lost late.
  let before = "";
  for (const [name, expected, act] of steps) {
    // Nothing has taken it away since.
    if (before) await expect.poll(() => place(page), { message: `before ${name}` }).toBe(before);
    await act();
    await expect.poll(() => place(page), { message: name }).toBe(expected);
    before = expected;
  }
});

/**
 * Forty of these make the saved view long, and with 2 hours each its sum would be 80.
 */
const task = (index: number) => `---\nid: t${index}\ntitle: Task ${index}\ntype: task\nHours: 2\n---\n`;

it("goes on where one was after a dialog, a press beside the text, and what took something away", async () => {
  const table = { type: "table", columns: [{ key: "title" }, { key: "Hours", footer: "sum" }] };
  const { page } = await Application.visit({
    ...FILES,
    "Sky.svg": '<svg xmlns="http://www.w3.org/2000/svg" width="800" height="900"/>',
    "Sea.md": "---\nid: sea\ntitle: Sea\nbanner: Sky.svg\n---\nAbove\n\n![[Road]]\n\nBelow\n",
    "Sum.csv": "a,b\n1,2\n",
    "Words.txt": "Words\n",
    ".quimbel/property-defs.json": JSON.stringify({ Hours: { type: "number" } }),
    ".quimbel/saved-views.json": savedViewsFile("My tasks", "type:task", table),
    ...Object.fromEntries(Array.from({ length: 40 }, (_, index) => [`tasks/${index}.md`, task(index)])),
  });
  const button = (name: string) => page.getByRole("button", { name, exact: true }).first();
  // Focuses the button and presses Enter without a pointer, so the focus is surely on the button
  // when its action begins.
  const byKey = (name: string) => button(name).press("Enter");
  const properties = page.getByRole("tab", { name: "Properties" });
  // The confirming button is sought inside the dialog, since a button of the same name may stand
  // elsewhere.
  const answer = async (target: Locator, entry: string, confirm: string) => {
    await choose(target, entry);
    await press(page.getByRole("dialog").getByRole("button", { name: confirm }));
  };
  const embedded = page.getByRole("textbox", { name: "Embedded text of Road" });
  // The order carries the expectations. Plan is deleted first and the focus goes to Road, then
  // Road is deleted and it goes to Sea. Both notes now lie in the Trash, so restoring Road leaves
  // Plan as the one to select.
  const steps: readonly (readonly [string, string, () => Promise<unknown>])[] = [
    ["a note", "Note text", () => press(file(page, "Sea"))],
    ["Side panel", "Note text", () => press(button("Side panel"))],
    ["Reposition", "Done", () => byKey("Reposition")],
    ["its end", "Reposition", () => page.keyboard.press("Escape")],
    ["an embedded note", "Embedded text of Road", () => press(embedded.getByText("Second"))],
    ["Escape", "Note text", () => page.keyboard.press("Escape")],
    ["a table", "Sum.csv table", () => press(file(page, "Sum"))],
    ["the next file", "Words", () => press(file(page, "Words"))],
    ["New row", "Title of the new item", () => press(file(page, "My tasks")).then(() => press(button("New row")))],
    ["Delete", "Open Note: Road", () => answer(file(page, "Plan"), "Delete", "Delete")],
    ["Delete again", "Open Note: Sea", () => answer(file(page, "Road"), "Delete", "Delete")],
    ["the Trash", "Select Road", () => press(button("Trash"))],
    ["Restore", "Select Plan", () => byKey("Restore Road")],
    ["Settings", "Properties", () => press(button("Settings")).then(() => press(properties))],
    ["Configure", "Conditional formatting", () => press(button("Configure Aisle"))],
    ["Cancel", "Configure Aisle", () => press(button("Cancel"))],
  ];
  // The name is compared whole, so an element that has the focus but lies under something fails
  // through the added `, covered`.
  for (const [name, expected, act] of steps) {
    await act();
    await expect.poll(() => focusedName(page), { message: name }).toBe(expected);
  }
});

import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { Application } from "./application";

const note = (id: string, title: string, type = "note") =>
  `---\nid: ${id}\ntype: ${type}\ntitle: ${title}\n---\nFirst line\n\nSecond line\n`;
const card = { id: "a", type: "item-card", x: 0, y: 0, width: 200, height: 120 };
const nodes = [{ ...card, props: { target: { kind: "meta", id: "map" }, displayMode: "preview" } }];
const FILES = {
  "Plan.md": note("plan", "Plan"),
  "Road.md": note("road", "Road"),
  "Gate.md": note("gate", "Gate"),
  "Map.md": note("map", "Map", "canvas"),
  "Board.md": note("board", "Board", "canvas"),
  "Board.canvas.json": JSON.stringify({ version: 1, nodes, edges: [] }),
};

/** In which tab or floating pane the next letter would land. */
const place = (page: Page) =>
  page.evaluate(() => {
    const { activeElement: focused } = document;
    const pane = focused?.closest(".floating-editor");
    const leaf = focused?.closest<HTMLElement>(".ws-leaf")?.dataset["leafId"];
    const tab = document.querySelector(`.ws-tab-active[data-leaf-id="${leaf}"]`);
    if (pane) return `${pane.getAttribute("aria-label")}, floating`;
    return tab?.textContent ?? focused?.outerHTML.slice(0, 80);
  });

/** As long as a hand takes: what a press leaves behind has time to show. */
const press = (target: Locator, options = {}) => target.click({ delay: 60, ...options });

const tab = (page: Page, name: string) => page.locator(".ws-tab", { hasText: name });
const file = (page: Page, name: string) => page.getByRole("treeitem", { name });

async function choose(target: Locator, entry: string): Promise<void> {
  await press(target, { button: "right" });
  await press(target.page().getByRole("menuitem", { name: entry, exact: true }));
}

async function drag(target: Locator, x: number, y: number): Promise<void> {
  const page = target.page();
  await target.hover();
  await page.mouse.down();
  await page.mouse.move(x - 20, y, { steps: 4 });
  await page.mouse.move(x, y, { steps: 4 });
  await page.mouse.up();
}

it("has the keyboard where one looks, however a page is opened, moved, split off or closed", async () => {
  const { page } = await Application.visit(FILES);
  const steps: readonly (readonly [string, string, () => Promise<unknown>])[] = [
    ["a file", "Plan", () => press(file(page, "Plan"))],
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
  let before = "";
  for (const [name, expected, act] of steps) {
    // Nothing has taken it away since.
    if (before) expect(await place(page), `before ${name}`).toBe(before);
    await act();
    await expect.poll(() => place(page), { message: name }).toBe(expected);
    before = expected;
  }
});

import { isDeepStrictEqual } from "node:util";
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { Application } from "./application";

const note = (id: string, text: string, more = "") => `---\nid: ${id.toLowerCase()}\ntitle: ${id}\n${more}---\n${text}`;

const COLUMNS = `<!-- quimbel:columns-start v=1 id=region1 min=100 -->
<!-- quimbel:column id=left width=1 -->
Column words

Column end
<!-- quimbel:column id=right width=1 -->
Right
<!-- quimbel:columns-end id=region1 -->
`;
const CARD = {
  id: "card",
  type: "block-card",
  x: 10,
  y: 10,
  width: 360,
  height: 300,
  props: { target: { kind: "block", id: "third", blockId: "sec1" }, mode: "section" },
};
const FILES = {
  "Home.md": note("Home", `Pane words\n\nPane end\n\n![[Other#Part]]\n\n${COLUMNS}\nLast\n`),
  "Other.md": note("Other", "# Part\nPart words\n\nPart end\n\n# Rest\nOut of sight\n"),
  "Third.md": note("Third", "# Card ^sec1\nCard words\n\nCard end\n\n# Rest\nOut of sight\n"),
  "Sink.md": note("Sink", "Sink\n"),
  "Board.md": note("Board", "", "type: canvas\n"),
  "Board.canvas.json": JSON.stringify({ version: 1, nodes: [CARD], edges: [], viewport: { x: 0, y: 0, zoom: 1 } }),
};

/** Where somebody writes, by the words that move from there, and the line of another note to which they go. */
const PLACES = [
  ["the pane of a note", "Pane", "Part"],
  ["an embedded section", "Part", "Pane"],
  ["a column", "Column", "Part"],
  ["a card on a canvas", "Card", "Pane"],
] as const;

it.each(PLACES)("undo takes back whatever moves words, and redo moves them once: %s", async (_, place, other) => {
  const application = await Application.visit(FILES);
  const { page } = application;
  /** The texts of all notes, but for the anchors that they got as the files were taken in. */
  const read = async () => {
    const notes = ["Home", "Other", "Third", "Sink"].map(async (name) => [name, await bodyOf(application, name)]);
    return Object.fromEntries(await Promise.all(notes)) as Record<string, string>;
  };
  await page.getByRole("treeitem", { name: "Home" }).first().click();
  await page.getByRole("treeitem", { name: "Board" }).first().click({ button: "right" });
  await page.getByRole("menuitem", { name: /right/i }).click();
  await lineOf(page, "Part words").waitFor();
  const card = page.locator(".react-flow__node-block-card");
  await card.getByText("Card words").waitFor();
  if (place === "Card") await card.getByText("Card words").dblclick();
  const words = `${place} words`;
  const before = await read();

  // A card has no handles, and whoever presses beside it has finished writing there.
  const drags = {
    "dragged out": () => dragLine(page, words, `${other} end`),
    "dragged in": () => dragLine(page, `${other} words`, `${place} end`),
  };
  const actions: Record<string, () => Promise<void>> = {
    ...(place !== "Card" && drags),
    extracted: async () => {
      await choose(page, words, "To an existing note");
      await page.getByRole("dialog").getByRole("button", { name: "Sink" }).click();
      await page.getByRole("button", { name: "Add to bottom of file" }).click();
    },
    "made a task": () => choose(page, words, "Lines to tasks"),
  };
  for (const [name, act] of Object.entries(actions)) {
    /** All notes are as before, or hold the words once in another place. */
    const state = async () => {
      const notes = await read();
      return isDeepStrictEqual(notes, before) ? "as before" : `${countOf(notes, words)} moved`;
    };
    await act();
    await expect.poll(state, { message: name }).toBe("1 moved");
    await page.keyboard.press("Control+z");
    await expect.poll(state, { message: `${name}, undone` }).toBe("as before");
    if (!(name in drags)) continue;
    await page.keyboard.press("Control+Shift+Z");
    await expect.poll(state, { message: `${name}, redone` }).toBe("1 moved");
    await page.keyboard.press("Control+z");
    await expect.poll(state, { message: `${name}, undone again` }).toBe("as before");
  }
});

async function bodyOf(application: Application, name: string): Promise<string> {
  return ((await application.read(`${name}.md`)) ?? "").replace(/^---\n.*?\n---\n/s, "");
}

function countOf(texts: Record<string, string>, words: string): number {
  return Object.values(texts).join("\n").split(words).length - 1;
}

function lineOf(page: Page, words: string): Locator {
  return page.locator(".cm-line", { hasText: words }).last();
}

/** Takes a line by its handle to below another one. */
async function dragLine(page: Page, from: string, to: string): Promise<void> {
  await lineOf(page, from).hover();
  await page.locator(".note-block-handle:not([hidden])").hover();
  await page.mouse.down();
  const { x, y, height } = (await lineOf(page, to).boundingBox())!;
  await page.mouse.move(x + 5, y + height - 1, { steps: 4 });
  await page.mouse.up();
}

async function choose(page: Page, words: string, entry: string): Promise<void> {
  await lineOf(page, words).click();
  await page.keyboard.press("Home");
  await page.keyboard.press("Shift+End");
  await page.getByRole("toolbar", { name: "Selection" }).getByRole("button", { name: "Extract" }).click();
  await page.getByRole("menuitem", { name: entry }).click();
}

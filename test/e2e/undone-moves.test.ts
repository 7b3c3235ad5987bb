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
  "Home.md": note("Home", `Pane words\n\nPane end\n\n![[Other#Part]]\n\n![[Sink#^block]]\n\n${COLUMNS}\nLast\n`),
  "Other.md": note("Other", "# Part\nPart words\n\nPart end\n\n# Rest\nOut of sight\n"),
  "Third.md": note("Third", "# Card ^sec1\nCard words\n\nCard end\n\n# Rest\nOut of sight\n"),
  "Sink.md": note("Sink", "Block words\nBlock end ^block\n\nSink\n"),
  "Board.md": note("Board", "", "type: canvas\n"),
  "Board.canvas.json": JSON.stringify({ version: 1, nodes: [CARD], edges: [], viewport: { x: 0, y: 0, zoom: 1 } }),
};

/** Where somebody writes, by the words that move from there, and the line of another note to which they go. */
const PLACES = [
  ["the pane of a note", "Pane", "Part"],
  ["an embedded section", "Part", "Pane"],
  ["an embedded block", "Block", "Pane"],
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
      await sendTo(page, place === "Block" ? "Third" : "Sink");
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

it("takes settings of a live block back, and all of a text with one that went to another note", async () => {
  const anchor = '```quimbel-search\n{"id":"list"}\n```';
  const files = {
    "Dash.md": note("Dash", `Look at these\n\n${anchor}\n\nEnd\n`),
    "Dash.blocks.json": JSON.stringify({
      version: 1,
      blocks: { list: { id: "list", type: "search-widget", props: { query: "type:task" } } },
    }),
    "Sink.md": note("Sink", "Sink\n"),
    "Pack.md": note("Pack", "", "type: task\n"),
  };
  const application = await Application.visit(files);
  const { page } = application;
  const bodies = async () => [await bodyOf(application, "Dash"), await bodyOf(application, "Sink")];
  const sort = async () => {
    const { blocks } = JSON.parse((await application.read("Dash.blocks.json")) ?? "{}");
    return blocks?.list?.props.views?.[0].sort[0];
  };
  await page.getByRole("treeitem", { name: "Dash" }).first().click();
  const list = page.getByRole("group", { name: "Search block" });
  await list.getByText("Pack").waitFor();
  const before = await bodies();
  await list.getByRole("button", { name: "Title", exact: true }).click();
  await page.getByRole("button", { name: "Sort ascending" }).click();
  await expect.poll(sort).toEqual({ key: "title", dir: "asc" });
  await lineOf(page, "End").click();
  await page.keyboard.press("Control+z");
  await expect.poll(sort).toEqual({ key: "updated", dir: "desc" });
  await page.keyboard.press("Control+Shift+Z");
  await expect.poll(sort).toEqual({ key: "title", dir: "asc" });
  expect(await bodies()).toEqual(before);

  await page.keyboard.press("Control+a");
  await extract(page, "To an existing note");
  await sendTo(page, "Sink");
  await expect.poll(bodies).toEqual(["[[Sink]]\n", expect.stringContaining(anchor)]);
  await page.keyboard.press("Control+z");
  await expect.poll(bodies).toEqual(before);
  await list.getByText("Pack").waitFor();
  expect(await sort()).toEqual({ key: "title", dir: "asc" });
});

it("takes back a tick, a restored version and a link whose note was renamed as a whole, wherever one writes", async () => {
  const application = await Application.visit({
    "Home.md": note("Home", `Milk. Bread.\n\n![[Other#Part]]\n\n${"A line\n\n".repeat(200)}`),
    "Other.md": note("Other", "# Part\n- [ ] todo\n- [ ] more\n\n# Rest\n"),
    "Road.md": note("Road", "Long\n"),
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Home" }).first().click();
  const home = page.getByRole("textbox", { name: "Note text" });
  const part = page.getByRole("textbox", { name: "Embedded text of Other" });
  const first = async (name: string) => (await bodyOf(application, name)).split("\n").slice(0, 3).join("|");
  const press = (key: string) => page.keyboard.press(key);

  // The caret stays in the note around.
  await lineOf(page, "Milk. Bread.").click();
  await press("End");
  await page.keyboard.type(" Eggs.");
  await part.getByRole("checkbox", { name: "todo" }).click();
  await expect.poll(() => first("Other")).toBe("# Part|- [x] todo|- [ ] more");
  await press("Control+z");
  await expect.poll(() => first("Other")).toBe("# Part|- [ ] todo|- [ ] more");
  expect(await first("Home")).toContain("Eggs.");
  await press("Control+z");
  await expect.poll(() => first("Home")).toBe("Milk. Bread.||![[Other#Part]]");

  await lineOf(page, "more").click();
  await press("End");
  await page.keyboard.type(" words");
  await expect.poll(() => first("Other")).toContain("more words");
  await lineOf(page, "Milk. Bread.").click();
  await press("Control+End");
  await part.waitFor({ state: "detached" });
  await press("Control+Home");
  await lineOf(page, "more").click();
  await press("Control+z");
  await expect.poll(() => first("Other")).toBe("# Part|- [ ] todo|- [ ] more");

  await lineOf(page, "Milk. Bread.").click();
  await press("Home");
  await page.keyboard.type("[[Road]] ");
  await expect.poll(() => first("Home")).toContain("[[Road]] Milk");
  await page.getByRole("treeitem", { name: "Road" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Rename" }).click();
  await press("Control+a");
  await page.keyboard.type("Street");
  await press("Enter");
  await expect.poll(() => first("Home")).toContain("[[Street]] Milk");
  await lineOf(page, "Milk. Bread.").click();
  await press("Control+z");
  await expect.poll(() => first("Home")).toBe("Milk. Bread.||![[Other#Part]]");

  await home.getByText("Milk. Bread.").click();
  await press("Home");
  await press("Shift+End");
  await page.keyboard.type("Bread. Eggs.");
  await expect.poll(() => first("Home")).toContain("Bread. Eggs.");
  await page.getByRole("button", { name: "History" }).click();
  const history = page.getByRole("complementary", { name: "History" });
  await history.getByRole("button", { name: "Edited" }).last().click();
  await page.getByRole("button", { name: "Restore this version" }).click();
  await expect.poll(() => first("Home")).toContain("Milk. Bread.");
  await history.waitFor({ state: "detached" });
  await press("Control+z");
  await expect.poll(() => first("Home")).toBe("Bread. Eggs.||![[Other#Part]]");
  await press("Control+z");
  await expect.poll(() => first("Home")).toBe("Milk. Bread.||![[Other#Part]]");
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
  await extract(page, entry);
}

async function extract(page: Page, entry: string): Promise<void> {
  await page.getByRole("toolbar", { name: "Selection" }).getByRole("button", { name: "Extract" }).click();
  await page.getByRole("menuitem", { name: entry }).click();
}

async function sendTo(page: Page, note: string): Promise<void> {
  await page.getByRole("dialog").getByRole("button", { name: note }).click();
  await page.getByRole("button", { name: "Add to bottom of file" }).click();
}

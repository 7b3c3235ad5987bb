// @vitest-environment happy-dom
import { undo } from "@codemirror/commands";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import * as Y from "yjs";
import type { PropertyPort } from "../../kit/contracts/property-port";
import { vaultWith } from "../../kit/test-editor";
import { commitTypedValues } from "../../properties/focused-control";
import type { CreateEditorOptions } from "../contracts";
import { createEditor } from "../create-editor";

/**
 * Written just as the serializer does it, so a short edit changes no padding. The last row has 13
 * characters, 14 with the line break before it, which some tests cut off.
 */
const TABLE = "| a   | b   |\n| --- | --- |\n| 1   | 2   |";

// This document tells of selections while they are made; a browser does so afterwards.
document.addEventListener("selectionchange", (event) => event.stopImmediatePropagation());

// All tests share one document, so a selection or an element left behind would be found by the
// next.
afterEach(() => {
  document.getSelection()?.removeAllRanges();
  document.body.replaceChildren();
});

/**
 * Opens an editor in the page and adds helpers that work on its tables. It is destroyed when the
 * test ends, also when the test fails.
 */
function open(content: string, options: Partial<CreateEditorOptions> = {}) {
  const editor = createEditor({ el: document.body, vault: null, content, ...options });
  onTestFinished(() => editor.destroy());
  // Queried anew at each call, since drawing a table again can replace its elements. Headers count
  // first: in TABLE, 0 and 1 are a and b, 2 and 3 are the cells of the row.
  const cells = () => [...document.querySelectorAll<HTMLElement>(".cm-table :is(th, td)")];
  const editedCell = () => document.querySelector<HTMLElement>(".cm-table-cell-editor .cm-content");
  return {
    ...editor,
    cells,
    texts: () => cells().map((cell) => cell.textContent),
    click: (index: number) => cells()[index]!.dispatchEvent(new MouseEvent("click", { bubbles: true })),
    // Needs a cell that is being edited; without one there is nothing to send the key to, and the
    // helper throws.
    press: (key: string, more: KeyboardEventInit = {}) =>
      editedCell()!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...more })),
    // Adds the text at the end of the edited cell, wherever its caret is. It goes into the cell's
    // own editor, so the note may not have it until the cell is written.
    async type(text: string) {
      const { EditorView } = await import("@codemirror/view");
      const view = EditorView.findFromDOM(editedCell()!)!;
      view.dispatch({ changes: { from: view.state.doc.length, insert: text } });
    },
  };
}

it("writes a cell when it is left, and the table as it was when nothing changed", async () => {
  const untidy = "before\n\n|a|b|\n|-|-|\n|1|2|\nafter";
  const { getContent, click, press, type, texts } = open(untidy);
  click(2);
  press("Escape");
  click(3);
  press("ArrowUp");
  // Lining up the columns would already be a change, so leaving a cell by either key without
  // typing has to keep the untidy source.
  expect(getContent()).toBe(untidy);
  click(2);
  await type("0|");
  press("Enter");
  // The typed bar is escaped, which makes the text four characters long and widens its column to
  // 4. Enter in the last row has added an empty one.
  expect(getContent()).toBe("before\n\n| a    | b   |\n| ---- | --- |\n| 10\\| | 2   |\n|      |     |\nafter");
  // Two headers and two rows of two cells.
  expect(texts()).toHaveLength(6);
});

it("opens a pressed cell although the whole note is selected, but not after a drag over its text", () => {
  const { cells } = open(`before\n\n${TABLE}\n\nafter`);
  const cell = cells()[2]!;
  for (const [clientX, isOpen] of [
    [20, false],
    [0, true],
  ] as const) {
    // With the whole note selected in both rounds, the selection can't tell a drag from a press.
    // What differs is the way from pointerdown, at 0 by default, to the click: 20 for the drag, 0
    // for the press.
    document.getSelection()!.selectAllChildren(document.querySelector(".cm-content")!);
    cell.dispatchEvent(new MouseEvent("pointerdown", { bubbles: true }));
    cell.dispatchEvent(new MouseEvent("click", { bubbles: true, clientX }));
    expect(document.querySelector(".cm-table-cell-editor") !== null).toBe(isOpen);
  }
});

/**
 * A vault that resolves no link and no asset. The caller gives saveAsset, and so decides when
 * saving ends.
 */
function vaultFor(saveAsset: () => Promise<void>) {
  const readsNothing = { resolveTitle: () => null, resolveAssetSync: () => ({ state: "missing" }) };
  const links = { ...readsNothing, isLinkName: () => false, getAssetUrl: async () => null };
  return vaultWith({ saveAsset, resolveAssetPath: async () => null, ...links });
}

it.each(["while it is edited", "after it was left"])("shows pictures that are pasted into a cell: %s", async (when) => {
  let finish = () => {};
  // The promise calls its function at once, so finish is already the resolver when the test gets
  // to it.
  const saved = new Promise<void>((resolve) => (finish = resolve));
  const { getContent, click, press } = open(TABLE, { vault: vaultFor(() => saved) });
  click(2);
  const files = ["a", "b"].map((name) => new File(["x"], name, { type: "image/png" }));
  const event = new Event("paste", { bubbles: true, cancelable: true });
  // A plain Event has no clipboardData, so it is attached by hand.
  Object.assign(event, { clipboardData: { files, types: ["Files"], getData: () => "" } });
  document.querySelector(".cm-table-cell-editor .cm-content")!.dispatchEvent(event);
  // The cell is left while both pictures are still being saved, so their links have to find their
  // way into a cell that is no longer edited.
  if (when === "after it was left") press("Enter");
  finish();
  // The old text may stand before or behind the pictures, but they have to keep their order. The 2
  // behind them shows that they are in the right cell.
  const shown = /^\| (?:1 )?!\[\[image-.*-1\.png\]\] !\[\[image-.*-2\.png\]\](?: 1)? +\| 2 /m;
  // Saving ends asynchronously, and a cell still being edited has to be written before the note
  // shows the links. So each try commits first.
  await vi.waitFor(() => {
    commitTypedValues();
    expect(getContent()).toMatch(shown);
  });
});

it.each(["drop", "paste"])("links to other files that come into a cell by %s", async (type) => {
  const { getContent, click } = open(TABLE, { vault: vaultFor(async () => {}) });
  // A drop goes to a drawn cell that nobody edits; a paste needs the cell's editor.
  if (type === "paste") click(2);
  const files = ["a.pdf", "b.txt"].map((name) => new File(["x"], name));
  const event = new Event(type, { bubbles: true, cancelable: true });
  const transfer = { files, types: ["Files"], getData: () => "" };
  // Pasting reads clipboardData and dropping reads dataTransfer, so the same files are given under
  // both names.
  Object.assign(event, { clipboardData: transfer, dataTransfer: transfer });
  document.querySelectorAll(type === "paste" ? ".cm-table-cell-editor .cm-content" : "td")[0]!.dispatchEvent(event);
  await vi.waitFor(() => {
    commitTypedValues();
    expect(getContent()).toMatch(/^\| \[\[assets\/a\.pdf\]\] \[\[assets\/b\.txt\]\] 1 +\| 2 /m);
  });
  // Otherwise the browser would do its own thing with the files as well, such as opening a dropped
  // one.
  expect(event.defaultPrevented).toBe(true);
});

it("writes a cell also while it is edited, and takes all of it back on Escape", async () => {
  const untidy = "|a|b|\n|-|-|\n|1|2|";
  const { getContent, click, press, type } = open(untidy);
  click(2);
  await type("x");
  commitTypedValues();
  await type("y");
  // Only the x was committed; the y is still in the cell's editor alone.
  expect(getContent()).toBe(TABLE.replace("1  ", "1x "));
  press("Escape");
  // Escape takes back more than the text: the commit had lined up the table, and that goes too.
  expect(getContent()).toBe(untidy);
});

it("takes back whole words of a cell that was saved while they were typed", async () => {
  const ytext = new Y.Doc().getText("body");
  ytext.insert(0, TABLE);
  const { click, press, type, getContent } = open("", { ytext });
  click(2);
  // The parts split the words on purpose: four commits, but two words to undo.
  for (const part of [" tw", "o", " thr", "ee"]) {
    await type(part);
    // As the clock does.
    commitTypedValues();
  }
  // The cell's text without its padding, from the row whose second cell starts with 2.
  const cell = () => /^\| (\S.*?) +\| 2/m.exec(getContent())?.[1];
  const seen = [cell()];
  for (let step = 0; step < 3; step += 1) {
    press("z", { ctrlKey: true });
    seen.push(cell());
  }
  // Each undo takes a whole word, however many commits it was made of. The third finds nothing
  // more and leaves the original text.
  expect(seen).toEqual(["1 two three", "1 two", "1", "1"]);
});

it("goes on in the new row after the last cell", async () => {
  const { getContent, click, press, type } = open(TABLE);
  click(3);
  // Tab in the last cell adds a row and goes to its first cell. Shift+Tab then leads back to the
  // cell with the 2, which gets the exclamation mark.
  press("Tab");
  await type("3");
  press("Tab", { shiftKey: true });
  await type("!");
  press("ArrowDown");
  expect(getContent()).toBe(`${TABLE.replace("2 ", "2!")}\n| 3   |     |`);
});

it.each([
  ["Insert Column Left", "| new | 1   | 2   |"],
  ["Insert Column Right", "| 1   | new | 2   |"],
  ["Insert Row Below", "| 1   | 2   |\n| new |     |"],
])("takes the next words into what a cell's menu has added, wherever the caret was: %s", async (label, expected) => {
  // No cell is edited before the menu opens, so the typed text can only arrive if the choice
  // itself opens the added cell.
  const { cells, type, press, getContent } = open(`before\n\n${TABLE}`);
  cells()[2]!.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true }));
  const entries = [...document.querySelectorAll<HTMLElement>("[role=menuitem]")];
  entries.find(({ textContent }) => textContent === label)!.click();
  await type("new");
  // Leaving the cell writes it. The word has three characters, so no column becomes wider.
  press("ArrowUp");
  expect(getContent()).toContain(expected);
});

it("keeps the anchor that links lead to behind the last row, whichever that is", async () => {
  const { getContent, click, press, type } = open(`${TABLE} <!--^=abcdefgh-->\n\nafter`);
  click(2);
  await type("0");
  press("Enter");
  await type("3");
  press("Tab");
  // The table now ends with the added row, so the anchor stands behind that one and not behind the
  // row where it was.
  expect(getContent()).toBe("| a   | b   |\n| --- | --- |\n| 10  | 2   |\n| 3   |     | <!--^=abcdefgh-->\n\nafter");
  // Removes the row being edited; the anchor goes back behind the row that is last again.
  press("Backspace", { ctrlKey: true, shiftKey: true });
  expect(getContent()).toBe("| a   | b   |\n| --- | --- |\n| 10  | 2   | <!--^=abcdefgh-->\n\nafter");
});

it("takes what others write into a cell while another one is edited", async () => {
  const { getContent, setContent, click, press, type } = open(TABLE);
  click(3);
  await type("!");
  const head = "new\n\n| a   | b   |\n| --- | --- |\n| 0   | 0   |";
  // The row moves down by two lines and one row while its cell holds text that isn't written yet.
  setContent(`${head}\n| 1   | 2   |`, { minimalChange: true });
  press("ArrowDown");
  expect(getContent()).toBe(`${head}\n| 1   | 2!  |`);
});

it.each([
  ["", "| 1   | 2   |"],
  [", also when they have emptied the cell", "| 1   |     |"],
])("goes on in its row when others add rows above and below%s", async (_, row) => {
  const { getContent, setContent, click, press, type } = open(TABLE);
  // Cuts off the last row but keeps the line break before it, so rows can be added right behind.
  const head = TABLE.slice(0, -13);
  click(3);
  setContent(`${head}| 0   | 0   |\n${row}\n| 9   | 9   |`, { minimalChange: true });
  await type("!");
  press("ArrowUp");
  // In both cases the edited cell wins with 2!, even where others had emptied it, and it lands in
  // the row with the 1 rather than in the one now at its old place.
  expect(getContent()).toBe(`${head}| 0   | 0   |\n| 1   | 2!  |\n| 9   | 9   |`);
  // ArrowUp has to lead into the row that others added, not into the header that was above before.
  expect(document.querySelector(".cm-table-cell-editor .cm-content")?.textContent).toBe("0");
});

it("shows what others have changed in the row beside the cell that is edited, also when they add one above", async () => {
  const table = "| a   | b   | c   |\n| --- | --- | --- |\n";
  const { setContent, click, press, type, texts } = open(`${table}| 1   | 2   | 3   |`);
  click(3);
  setContent(`${table}| 0   | 0   | 0   |\n| 1   | 2   | 4   |`, { minimalChange: true });
  await type("!");
  press("Tab");
  // The first three texts are headers. The 4 came from others into the very row being edited, so
  // writing 1! may not bring back the old 3.
  expect(texts().slice(3)).toEqual(["0", "0", "0", "1!", "2", "4"]);
});

it("keeps what others write into the table, and into the cell that is edited, also on Escape", async () => {
  const { getContent, setContent, click, press, type } = open(TABLE);
  const others = TABLE.replace("1  ", "0  ");
  click(3);
  await type("!");
  // Others change the same cell and the one beside it, while the exclamation mark is still
  // unwritten.
  setContent(others.replace("2   |", "2 eggs |"), { minimalChange: true });
  commitTypedValues();
  expect(getContent()).toContain("| 0   | 2! eggs |");
  // Both changes to the cell are merged, and its open editor shows the result, so further typing
  // builds on it.
  expect(document.querySelector(".cm-table-cell-editor .cm-content")?.textContent).toBe("2! eggs");
  await type("?");
  press("Escape");
  // Escape removes just what was typed here, both marks, and keeps the eggs of the others. The
  // padding is left open.
  expect(getContent()).toMatch(/\| 0 {3}\| 2 eggs +\|$/);
});

it("goes on in its cell when others add a column before it, or remove one", async () => {
  const { getContent, setContent, click, press, type } = open(TABLE);
  click(3);
  await type("!");
  // The edited cell moves from the second column to the third, and its row from the first to the
  // second.
  setContent("| a   | new | b   |\n| --- | --- | --- |\n| 0   | 0   | 0   |\n| 1   | x   | 2   |", {
    minimalChange: true,
  });
  await type("?");
  commitTypedValues();
  expect(getContent()).toMatch(/\| 0 +\| 0 +\| 0 +\|\n\| 1 +\| x +\| 2!\? +\|$/);
  // Now both columns before it go, so the cell is in the first one.
  setContent("| b   |\n| --- |\n| 0   |\n| 2!? |", { minimalChange: true });
  await type(".");
  commitTypedValues();
  expect(getContent()).toMatch(/\| 2!\?\. +\|$/);
  press("Escape");
  // Escape goes back to the 2 that the cell had when it was opened, although its column has moved
  // twice since.
  expect(getContent()).toMatch(/\| 0 +\|\n\| 2 +\|$/);
});

it("has the note take the next words when others remove the row in which somebody writes", async () => {
  const { getView, setContent, click } = open(TABLE);
  click(3);
  // The row goes with the line break before it, and the cell being edited with it. The focus may
  // move a little later, hence the waiting.
  setContent(TABLE.slice(0, -14), { minimalChange: true });
  await vi.waitFor(() => expect(document.activeElement).toBe(getView().contentDOM));
});

it("leaves a cell that was only looked at as others have written it", () => {
  const { getContent, setContent, click, press } = open(TABLE);
  click(3);
  setContent(TABLE.replace("2", "5"), { minimalChange: true });
  press("ArrowDown");
  // The cell opened with 2. Writing that back on leaving would undo the 5 of the others.
  expect(getContent()).toBe(TABLE.replace("2", "5"));
});

it("writes only into the table that it shows", async () => {
  const { getContent, getView, click, press, type } = open(`${TABLE}\n\ntext\n\n${TABLE}`);
  // The first table has the cells 0 to 3, so 6 is the 1 of the second. Both have the same source,
  // so only their place tells them apart.
  click(6);
  await type("x");
  press("ArrowDown");
  expect(getContent()).toBe(`${TABLE}\n\ntext\n\n${TABLE.replace("1  ", "1x ")}`);
  // One undo in the note takes back what the cell has written.
  undo(getView());
  expect(getContent()).toBe(`${TABLE}\n\ntext\n\n${TABLE}`);
});

it("changes nothing in an editor that is only read", () => {
  const { click, getContent } = open(TABLE, { initialReadOnly: true });
  click(0);
  expect(document.querySelector(".cm-table-cell-editing")).toBeNull();
  expect(getContent()).toBe(TABLE);
});

// A table may stand right below a closing fence and right above text without a bar. Inside a fence
// or behind a quote mark it stays text.
it.each([
  ["in code", "```\n| a |\n| - |\n```", 0],
  ["after code", "```\n```\n| a |\n| - |", 1],
  ["with text right below", "| a |\n| - |\ntext", 1],
  ["in a quote", "> | a |\n> | - |", 0],
])("finds tables %s", (_, content, count) => {
  open(content);
  expect(document.querySelectorAll(".cm-table")).toHaveLength(count);
});

it("takes no list, quote or heading right below a table for its rows", async () => {
  // Both lines hold a bar and could pass for rows. The list item ends the table, and the line
  // below it doesn't go on with it; as rows, they would be written anew with padding.
  const below = "- [[Note|it]]\n| 3 |";
  const { getContent, click, press, type } = open(`${TABLE}\n${below}`);
  click(2);
  await type("0");
  press("ArrowUp");
  expect(getContent()).toBe(`${TABLE.replace("1  ", "10 ")}\n${below}`);
});

it("finds a table again when the code around it is closed", () => {
  const { getView } = open("```\n\n| a |\n| - |");
  expect(document.querySelector(".cm-table")).toBeNull();
  // Closes the fence at the top. The lines of the table don't change, and a blank line parts them
  // from the insertion, so it is the changed fence that has to make the search start anew.
  getView().dispatch({ changes: { from: 4, insert: "```\n" } });
  expect(document.querySelector(".cm-table")).not.toBeNull();
});

it("draws Markdown links of a cell as links, also when their address stands elsewhere", () => {
  // The address of the second link is defined below the table, so the cell alone isn't enough to
  // draw it.
  open("| [doc](a.pdf) [web][w] [[Note]] |\n| - |\n\n[w]: https://x.org");
  const cell = document.querySelector(".cm-table th")!;
  expect([...cell.querySelectorAll(".cm-wikilink, a")].map((link) => link.textContent)).toEqual(["doc", "web", "Note"]);
});

it("draws a picture in a cell that is a link", () => {
  open("| a |\n| - |\n| [![Tea](https://a.org/tea.png)](https://b.org) |");
  const link = document.querySelector<HTMLAnchorElement>(".cm-table a");
  // The empty text shows that no Markdown is left over; the picture's name is in its alt text
  // alone.
  expect([link?.getAttribute("href"), link?.querySelector("img")?.alt, link?.textContent]).toEqual([
    "https://b.org",
    "Tea",
    "",
  ]);
});

it("renders markup within markup in a cell", () => {
  open("| **see [[Note]]** `**x**` #tag a<br>b |\n| - |");
  const cell = document.querySelector(".cm-table th")!;
  expect(cell.querySelector("strong .cm-wikilink")?.textContent).toBe("Note");
  // Within code, the asterisks stay as they were typed.
  expect(cell.querySelector("code")?.textContent).toBe("**x**");
  expect(cell.querySelector(".cm-tag-pill")?.textContent).toBe("#tag");
  expect(cell.querySelector("br")).not.toBeNull();
});

it("shows a table as text while it is typed, and where something was found in it", () => {
  const { getView, setSelectionPositions, revealBodyFindRange } = open("| a | b |\n| - | -\nend");
  const isDrawn = () => document.querySelector(".cm-table") !== null;
  expect(isDrawn()).toBe(true);
  // Position 17 is the end of the delimiter line. The caret ends up at 19, behind the typed bar
  // and still at the table, so it stays text.
  getView().dispatch({ changes: { from: 17, insert: " |" }, selection: { anchor: 19 }, userEvent: "input.type" });
  expect(isDrawn()).toBe(false);
  // The line below starts at 20, so 21 is outside the table, which is then drawn again.
  setSelectionPositions({ anchor: 21, head: 21 });
  expect(isDrawn()).toBe(true);
  // From 2 to 3 is the a of the header; a find result has to be visible in the text itself.
  revealBodyFindRange({ from: 2, to: 3 });
  expect(isDrawn()).toBe(false);
});

/**
 * Narrower than the serializer writes, so any rewriting of the table would show in the content.
 */
const small = "| a | b |\n| - | - |\n| 1 | 2 |";

// Keys that go forward are pressed before the table, those that go back behind it. Delete and
// Backspace lead into the nearest cell too, and may remove nothing.
it.each([
  ["ArrowRight", 0, "a"],
  ["Delete", 0, "a"],
  ["ArrowLeft", small.length, "2"],
  ["Backspace", small.length, "2"],
])("leads from the edge of a table into a cell with %s", (key, anchor, cell) => {
  const { getView, getContent } = open(small);
  getView().dispatch({ selection: { anchor } });
  getView().contentDOM.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
  expect(document.querySelector(".cm-table-cell-editor .cm-content")?.textContent).toBe(cell);
  expect(getContent()).toBe(small);
});

// A blank line is added where there is none, and not a second one where the pasted text brings its
// own. Without it, a table pasted right below another would be read as more of its rows.
it.each([
  [0, "- item\n", `- item\n\n${small}`],
  [0, "text\n\n", `text\n\n${small}`],
  [small.length, `\n${small}`, `${small}\n\n${small}`],
])("keeps an empty line between a table and what is pasted at %i: %j", (from, insert, expected) => {
  const { getView, getContent } = open(small);
  getView().dispatch({ changes: { from, insert }, userEvent: "input.paste" });
  expect(getContent()).toBe(expected);
});

it("edits a property that a cell names in its place, and lets go of it with the cell", () => {
  const snapshot = { revision: 1, values: { rating: 4 } };
  const write = vi.fn(async () => ({ status: "written", revision: 2 }));
  // Stands for the end of the subscription, so its calls tell when the field lets go of the
  // property.
  const leave = vi.fn();
  const propertyPort = {
    // Only rating is a property here, so the other cell keeps its braces as text.
    resolve: (key: string) => (key === "rating" ? { key, label: "Rating", type: "number" } : null),
    snapshot: () => snapshot,
    get: () => 4,
    has: () => true,
    authority: () => "writable",
    schemaRevision: () => 1,
    subscribeSchema: () => () => {},
    subscribeAuthority: () => () => {},
    subscribe: () => leave,
    write,
  } as unknown as PropertyPort;
  const { texts, getContent, click, press } = open("| {=rating} | {=other} |\n| - | - |", { propertyPort });
  expect(texts()[1]).toBe("{=other}");
  const input = document.querySelector<HTMLInputElement>(".cm-table-property-field input")!;
  input.value = "5";
  // The value is written as the number 5, though the input holds a string.
  for (const type of ["input", "blur"]) input.dispatchEvent(new Event(type, { bubbles: true }));
  expect(write).toHaveBeenCalledWith("rating", 5, expect.anything());
  expect(leave).not.toHaveBeenCalled();
  click(0);
  // Editing the cell replaces the field by the cell's text, and the field may not stay subscribed
  // after that.
  expect(leave).toHaveBeenCalledOnce();
  press("Escape");
  // Leaving the cell draws the field again. The note's text is the same throughout, as the value
  // lives outside it.
  expect(document.querySelectorAll(".cm-table-property-field")).toHaveLength(1);
  expect(getContent()).toBe("| {=rating} | {=other} |\n| - | - |");
});

it("writes a cell whose note closes while it is edited", async () => {
  const ytext = new Y.Doc().getText("body");
  ytext.insert(0, TABLE);
  const { click, type, destroy } = open("", { ytext });
  click(2);
  await type("x");
  // The shared text outlives the editor, so it shows whether closing wrote the cell. The helper
  // destroys the editor once more at the end, so a second call has to be harmless.
  destroy();
  expect(ytext.toString()).toBe(TABLE.replace("1  ", "1x "));
});

it("takes back a cell that made its column wider, and leaves a row that others have added since in its place", async () => {
  const { runScopeHandlers } = await import("@codemirror/view");
  const ytext = new Y.Doc().getText();
  ytext.insert(0, `${TABLE}\n| 3   | 4   |\n\ntext`);
  const { getView, click, press, type } = open("", { ytext });
  // Cell 4 is the 3 of the second row. The long text makes every row wider when it is written.
  click(4);
  await type(" long words");
  press("ArrowUp");
  // Comes in between the edit and its undo, with an origin of its own, and so isn't part of what
  // the user can take back.
  ytext.doc!.transact(() => ytext.insert(ytext.toString().indexOf("| 3 "), "| theirs | 5 |\n"), "another window");
  runScopeHandlers(getView(), new KeyboardEvent("keydown", { key: "z", ctrlKey: true }), "editor");
  // The undo restores the old padding of all rows around the new one, which stays where it was
  // put, with its own spacing.
  expect(ytext.toString()).toBe(`${TABLE}\n| theirs | 5 |\n| 3   | 4   |\n\ntext`);
});

it("moves a word that is dragged from a cell into the text, and takes that back in one step", async () => {
  const { EditorView, runScopeHandlers } = await import("@codemirror/view");
  const ytext = new Y.Doc().getText();
  ytext.insert(0, `text \n\n${TABLE.replace("1  ", "one two")}`);
  const { getContent, getView, click } = open("", { ytext });
  const before = getContent();
  click(2);
  const cell = EditorView.findFromDOM(document.querySelector<HTMLElement>(".cm-table-cell-editor .cm-content")!)!;
  // Selects the first word of the cell, which is what gets dragged.
  cell.dispatch({ selection: { anchor: 0, head: 3 } });
  const view = getView();
  // The test's document has no layout to find a position from, so the drop is set to 5, right
  // behind the blank after text.
  vi.spyOn(view, "posAtCoords").mockReturnValue(5);
  const dataTransfer = { files: [], types: ["text/plain"], getData: () => "one", setData: () => {} };
  for (const [type, target] of [
    ["dragstart", cell],
    ["drop", view],
  ] as const) {
    const event = Object.assign(new Event(type, { bubbles: true, cancelable: true }), { dataTransfer });
    target.contentDOM.dispatchEvent(event);
  }
  // The word has left the cell, and the blank behind it is gone as well, since cells are written
  // without outer blanks.
  expect(getContent()).toMatch(/^text one\n[\s\S]*\| two +\| 2 /);
  runScopeHandlers(view, new KeyboardEvent("keydown", { key: "z", ctrlKey: true }), "editor");
  // The drag changes two places, the paragraph and the cell, yet a single undo brings back both,
  // with the table's uneven padding.
  expect(getContent()).toBe(before);
});

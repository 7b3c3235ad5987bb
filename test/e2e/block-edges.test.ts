/*
 * Writes, pastes and deletes where text meets tables, columns, formulas, diagrams, code or
 * anchors, and mostly compares the note's saved body with the exact text expected. openNote counts
 * a title up in module state, so no test meets the note of another, and hands back the page with
 * the editor focused and a reader for the body.
 */
import { describe, expect, it } from "vitest";
import { buildColumnsRegionText } from "../../ui/note/structure/column-edits";
import { Application } from "./application";

const table = "| a | b |\n|---|---|\n| 1 | 2 |";
const columns = buildColumnsRegionText();

let lastTitle = "Trip @";

/** Opens a note of its own for each test. */
async function openNote(text: string) {
  // Raises the last character by one: "Trip @" becomes "Trip A", then "Trip B". The letter is also
  // the note's id, and letters last for 26 notes.
  const title = lastTitle.replace(/.$/, (letter) => String.fromCharCode(letter.charCodeAt(0) + 1));
  lastTitle = title;
  const file = `${title}.md`;
  const application = await Application.share({ [file]: `---\nid: ${title.at(-1)}\ntitle: ${title}\n---\n${text}` });
  const { page } = application;
  await page.getByRole("treeitem", { name: title }).click();
  await page.getByRole("tab", { name: title }).waitFor();
  // Focuses without a click, which would move the caret; several tests rely on where it stands
  // after opening.
  await page.getByRole("textbox", { name: "Note text" }).first().focus();
  // A save between a new line and its first letter leaves blank lines below the header.
  const body = async () => (await application.read(file))?.replace(/^---\n.*?\n---\n+/s, "");
  return { page, body };
}

// The third value is what must separate written text from the block: a blank line for a table, a
// mere line break for columns.
describe.each([
  ["a table", table, "\n\n"],
  ["columns", columns, "\n"],
])("at the edges of %s", (_, block, gap) => {
  it("takes text that comes without a key", async () => {
    const { page, body } = await openNote(block);
    const input = await page.context().newCDPSession(page);
    const dictate = (text: string) => input.send("Input.insertText", { text });
    const compose = async (text: string) => {
      // Leaves the composition unfinished at "に"; the inserted text then replaces it, as when an
      // input method commits.
      for (const step of ["n", "に"]) {
        await input.send("Input.imeSetComposition", { text: step, selectionStart: 1, selectionEnd: 1 });
      }
      await dictate(text);
    };
    const paste = async (text: string) => {
      await page.evaluate((copied) => navigator.clipboard.writeText(copied), text);
      await page.keyboard.press("Control+v");
    };
    // All three ways run in the same note, so each round has to be undone down to the bare block
    // before the next.
    for (const write of [dictate, compose, paste]) {
      await page.keyboard.press("Control+End");
      await write("下 😀");
      // A normal key after the inserted text shows that the caret ended up behind it.
      await page.keyboard.type("!");
      await page.keyboard.press("Control+Home");
      await write("上");
      await page.keyboard.type("!");
      await expect.poll(body, { message: write.name }).toBe(`上!${gap}${block}${gap}下 😀!`);
      // A round makes four writes; eight presses leave room for writes that take more than one
      // undo step.
      for (let step = 0; step < 8; step += 1) await page.keyboard.press("Control+z");
      await expect.poll(body, { message: write.name }).toBe(block);
    }
  });
});

it.each([
  ["a formula", "$$\nx\n$$"],
  ["columns", columns],
])("writes above %s in a note that was only opened", async (_, block) => {
  const { page, body } = await openNote(`${block}\n\ntext`);
  await page.keyboard.insertText("Above");
  await expect.poll(body).toBe(`Above\n${block}\n\ntext`);
});

it("shows the caret at the start of columns below an empty line", async () => {
  const { page } = await openNote(`a\n\n${columns}\n\nb`);
  for (const key of ["End", "ArrowRight", "ArrowRight"]) await page.keyboard.press(key);
  // Takes the same narrow strip with the caret hidden or left as it is. The two pictures differ
  // only while a caret is drawn there.
  const look = async (caret: "hide" | "initial") => {
    const { x, y } = (await page.locator(".cm-block-edge").boundingBox())!;
    return page.screenshot({ caret, clip: { x, y, width: 2, height: 16 } });
  };
  // It blinks.
  await expect.poll(async () => (await look("initial")).equals(await look("hide")), { interval: 1 }).toBe(false);
});

it("leaves no strip of code above a diagram at whose start the caret was left", async () => {
  const { page } = await openNote("a\n\n```mermaid\ngraph LR\nA-->B\n```");
  for (const key of ["ArrowDown", "ArrowDown", "Home"]) await page.keyboard.press(key);
  // The source shows once the caret has reached the diagram. Without this wait, the blur could
  // come too early to test anything.
  await page.getByText("graph LR").waitFor();
  await page.getByRole("textbox", { name: "Note text" }).blur();
  await expect.poll(() => page.locator(".cm-block-edge").evaluate((line) => line.clientHeight)).toBe(0);
});

it.each([table, `${table}\n\ntext`])("types over all of a note that begins with a table: %j", async (text) => {
  const { page, body } = await openNote(text);
  await page.keyboard.press("Control+a");
  await page.keyboard.type("new");
  await expect.poll(body).toBe("new");
});

it("puts a pasted picture above the table at whose start the caret stands", async () => {
  const { page, body } = await openNote(table);
  await page.getByRole("textbox", { name: "Note text" }).evaluate((text) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(["picture"], "image.png", { type: "image/png" }));
    text.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  });
  await page.getByRole("dialog").getByRole("textbox").press("Enter");
  // The file name has a changing part, so it is cut down to "image" before comparing.
  await expect.poll(async () => (await body())?.replace(/image-.*\.png/, "image")).toBe(`![[image]]\n\n${table}`);
});

it("says why a letter can't go behind the end of code above columns", async () => {
  const { page, body } = await openNote(`\`\`\`\ncode\n\`\`\`\n${columns}`);
  await page.getByText("code", { exact: true }).click();
  // The caret goes to the closing fence. With an "x" behind it the line would no longer close the
  // code, so the letter is refused, while a new line below is accepted.
  for (const key of ["ArrowDown", "End", "x"]) await page.keyboard.press(key);
  await page.getByText("the columns below would become a part of it").waitFor();
  await page.keyboard.type("\nz");
  await expect.poll(body).toBe(`\`\`\`\ncode\n\`\`\`\nz\n${columns}`);
});

it("says why two blocks with anchors aren't joined", async () => {
  const { page, body } = await openNote("one ^a\n\ntwo ^b");
  for (const key of ["Control+Home", "End", "Delete"]) await page.keyboard.press(key);
  await page.getByText("These blocks can't be joined").waitFor();
  // The digits mark where the caret stood at each attempt to join, and show that neither Delete
  // nor Backspace removed anything.
  for (const key of ["1", "Control+End", "Home", "Backspace", "2"]) await page.keyboard.press(key);
  await expect.poll(body).toBe("one1 ^a\n\n2two ^b");
});

/*
 * Drives the editor in a real page and checks the outcome in the saved note file, not only on
 * screen. A test starts an application with its own files, opens a note from the tree and waits
 * for its tab before touching the text. Typing, composed input and undo then go through the page,
 * while the reads are polled because a save follows the typing at some distance.
 */
import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * Details that a save could tidy away by mistake: spaces at a line's end, a crooked table, odd
 * spacing and CRLF line ends. The tests compare the whole body, so a change to any untouched line
 * fails them.
 */
const body = [
  "# Aims  ",
  "",
  "A paragraph that others link to. <!--^=abcdefgh-->",
  "",
  "| Name|Count |",
  "|--|:-:|",
  "* [ ] odd   spacing",
  "",
  "Last line",
  "",
].join("\r\n");

it("changes in a file what was typed, and takes it back step by step, also after a look at another note", async () => {
  const application = await Application.share({
    "Plan.md": `---\nid: plan\ntitle: Plan\n---\n${body}`,
    "Road.md": "Elsewhere",
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.getByRole("tab", { name: "Plan" }).waitFor();
  // Drops the front matter, so that only the body is compared. The lazy match ends at the first
  // closing `---` line.
  const savedBody = async () => (await application.read("Plan.md"))?.replace(/^---\n.*?\n---\n/s, "");

  // End stops before the comment that closes this line, so the typed words land between "to." and
  // `<!--`.
  await page.getByText("A paragraph that others link to.").click();
  await page.keyboard.press("End");
  // In one piece: a pause between two letters would begin another step.
  await page.keyboard.insertText(" More");
  await expect.poll(savedBody).toBe(body.replace("to.", "to. More"));
  await page.keyboard.press("Enter");
  await page.keyboard.insertText("and more");
  // Enter writes CRLF like the rest of the body, and the trailing comment moves along with the
  // second half of the split line.
  await expect.poll(savedBody).toBe(body.replace("to. <!--^=abcdefgh-->", "to. More\r\nand more <!--^=abcdefgh-->"));

  // One step is taken back before leaving the note and two after the return. The last two work
  // only if the undo history outlives the visit to the other note.
  await page.keyboard.press("Control+z");
  await page.getByRole("treeitem", { name: "Road" }).click();
  await page.getByText("Elsewhere").waitFor();
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.getByText("Last line").click();
  for (let step = 0; step < 2; step += 1) await page.keyboard.press("Control+z");
  await expect.poll(savedBody).toBe(body);
});

it("writes on after a press below the text, and undoes a slowly composed word whole", async () => {
  const application = await Application.share({ "Kitchen.md": "---\nid: kitchen\ntitle: Kitchen\n---\nOne\n\nTwo" });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Kitchen" }).click();
  await page.getByRole("tab", { name: "Kitchen" }).waitFor();
  const last = page.getByRole("textbox", { name: "Note text" }).locator(".cm-line").last();
  // Puts the caret in another line first, so that only the press below the text can bring it to
  // the end of "Two".
  await page.getByText("One", { exact: true }).click();
  const { x, y } = (await last.boundingBox())!;
  await page.mouse.click(x + 100, y + 200);

  // Composition has no counterpart in Playwright's keyboard, so it goes through the DevTools
  // protocol, which needs Chromium. Each `imeSetComposition` replaces the text composed so far,
  // and `insertText` commits the final word in its place.
  const input = await page.context().newCDPSession(page);
  for (const text of ["に", "にほん"]) {
    await input.send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
    // Longer than the pause that ends a step of undo.
    await page.waitForTimeout(600);
  }
  await input.send("Input.insertText", { text: "日本" });
  await expect.poll(() => application.read("Kitchen.md")).toContain("\nOne\n\nTwo日本");
  await page.keyboard.press("Control+z");
  await expect.poll(() => last.textContent()).toBe("Two");
});

it("writes a composed word alone over the end of bold words, and undoes it at once", async () => {
  const body = "A **bold** word";
  const application = await Application.share({ "Garden.md": `---\nid: garden\ntitle: Garden\n---\n${body}` });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Garden" }).click();
  await page.getByRole("tab", { name: "Garden" }).waitFor();
  await page.getByRole("textbox", { name: "Note text" }).focus();
  await page.keyboard.press("Control+Home");
  // One press for each character, the asterisks included: the caret goes to offset 5, and the
  // selection then reaches offset 12, leaving "A **b" before it and "ord" behind.
  for (const _ of "A **b") await page.keyboard.press("ArrowRight");
  for (const _ of "old** w") await page.keyboard.press("Shift+ArrowRight");

  const input = await page.context().newCDPSession(page);
  for (const text of ["n", "に", "にほ"]) {
    await input.send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
  }
  await input.send("Input.insertText", { text: "日本" });
  await expect.poll(() => application.read("Garden.md")).toContain("\nA **b日本ord");
  // A single undo has to remove the composed word and bring back the selected text that it
  // replaced.
  await page.keyboard.press("Control+z");
  await expect.poll(() => application.read("Garden.md")).toContain(`\n${body}`);
});

it("shows the words behind a picture that is written out, and gives a link there an alias", async () => {
  // The padding makes a data address of over 660,000 characters within one line, so the words
  // behind it begin very far into that line.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="99" height="99"><!--${"x".repeat(500_000)}--></svg>`;
  const picture = `![a](data:image/svg+xml;base64,${btoa(svg)})`;
  const text = `---\nid: attic\ntitle: Attic\n---\nTop\n\n${picture} words behind\n\nSee [[Attic|old]].`;
  const application = await Application.share({ "Attic.md": text });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Attic" }).click();
  await page.getByRole("tab", { name: "Attic" }).waitFor();
  await page.getByText("words behind").click();
  await page.keyboard.press("End");
  await page.keyboard.type("!");
  await page.getByText("old", { exact: true }).hover();
  await page.getByRole("button", { name: "Edit link alias" }).click();
  await page.getByPlaceholder("Alias (optional)").fill("a]|b");
  await page.keyboard.press("Enter");
  // The part after the picture exists only if the picture is still there unchanged; otherwise
  // `split` gives one piece and the poll sees undefined. In the alias, "]|" would break the link's
  // syntax, and "a]|b" is saved as "a b".
  await expect
    .poll(async () => (await application.read("Attic.md"))?.split(picture)[1])
    .toBe(" words behind!\n\nSee [[Attic|a b]].");
});

it("draws of endless lines and letters only what one can see, and goes back over endless letters", async () => {
  // Joiners make one visible character of 2001 emoji, 6002 UTF-16 units long. The next line
  // likewise stacks 20,000 accents on a single letter.
  const family = `👩${"\u200d👩".repeat(2000)}`;
  const accents = `e${"\u0301".repeat(20_000)}`;
  const between = Array.from({ length: 300 }, (_, line) => `Line ${line}`);
  const lines = ["word ".repeat(40_000), ...between, accents, "The end", family];
  const application = await Application.share({
    "Endless.md": `---\nid: endless\ntitle: Endless\n---\n${lines.join("\n\n")}`,
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Endless" }).click();
  const text = page.getByRole("textbox", { name: "Note text" });
  await text.getByText("word word").waitFor();
  await text.press("Control+Home");
  await page.keyboard.press("ArrowRight");
  await page.mouse.move(700, 400);
  // The line with the caret is still there, and begins far above.
  const isAtEnd = async () => {
    // Scrolls again at each poll, since CodeMirror only estimates the height of lines it has not
    // drawn and one turn may stop short.
    await page.mouse.wheel(0, 100_000);
    return page.getByText("The end").isVisible();
  };
  await expect.poll(isAtEnd).toBe(true);
  // The first line alone has 200,000 characters, so this limit fails as soon as that line is drawn
  // whole.
  expect(await text.evaluate((element) => element.textContent.length)).toBeLessThan(100_000);

  await page.getByTitle("More accents").waitFor();
  await text.press("Control+End");
  // One press must pass the entire joined emoji. Were it to stop inside, the "!" would split the
  // sequence instead of standing at the line's start.
  await page.keyboard.press("ArrowLeft");
  await page.keyboard.type("!");
  await expect.poll(() => application.read("Endless.md")).toContain(`\n!${family}`);
});

/*
 * Plays one user's day in a single vault, from the welcome page to a kill and a new start. The
 * steps build on each other: the note Oslo written early is linked, extended, renamed and checked
 * again at the end, so they can't be reordered or run alone. Small helpers find things on the page
 * and wait for files, and step names the stretches of work. In a vault filled with sample notes,
 * tasks that block the window are recorded too, and the test fails if some took too long.
 */
import { appendFile, mkdir, readdir, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { writeSampleVault } from "../../dev/sample-vault/sample-vault";
import { parseColumnsDocument } from "../../ui/note/structure/columns-document";
import { PATIENCE_MS } from "../patience";
import { Application } from "./application";
import { LongTasks } from "./long-tasks";

/** `npm run long-day` spends the day in a vault that already holds this many notes. */
const SAMPLE_NOTES = Number(process.env["QUIMBEL_SAMPLE_NOTES"] ?? 0);
/**
 * Zero means an ordinary run, and so does a setting that isn't a number, as NaN counts as false as
 * well. With sample notes, one wait may last a minute.
 */
const PATIENCE = { timeout: SAMPLE_NOTES ? 60_000 : PATIENCE_MS };

const PICTURE =
  '<svg xmlns="http://www.w3.org/2000/svg" width="320" height="120"><rect width="320" height="120" fill="teal"/></svg>';

/**
 * Fifteen minutes with sample notes, four without.
 */
const timeout = SAMPLE_NOTES ? 900_000 : 240_000;

it("spends a long day with a vault, and finds everything after a power cut", { timeout }, async () => {
  const application = await Application.prepare();
  // The notes must be in place before the application opens, so that it meets a full vault from
  // its start.
  if (SAMPLE_NOTES) await writeSampleVault(application.vault, { notes: SAMPLE_NOTES });
  await application.open();
  // Without sample notes there is no recording, and the calls on it below do nothing.
  const recording = SAMPLE_NOTES ? new LongTasks("test-results/long-day") : null;
  await recording?.start(application.page);
  // If a step fails, the recording is still closed and kept under this name. Its own failure is
  // swallowed, since it would hide the one that matters or come from a recording already stopped.
  onTestFinished(async () => void (await recording?.stop("unfinished").catch(() => {})));
  // The name is announced before the work starts, so that slow tasks are counted under the step
  // that caused them.
  const step = async (name: string, act: () => Promise<void>) => {
    await recording?.begin(name);
    await act();
  };

  // The page is looked up at each call, because the start after the kill brings a new one. The
  // helpers below go through this and so work in both halves of the day.
  const window = () => application.page;
  const keys = () => window().keyboard;
  const title = () => expect.poll(() => window().title(), PATIENCE);
  // Columns are texts within the text.
  const text = () =>
    window().getByRole("region", { name: "Pane" }).last().getByRole("textbox", { name: "Note text" }).first();
  const files = () => window().getByRole("complementary", { name: "Files" });
  const row = (name: string) => files().getByRole("treeitem", { name }).first();
  // Waits until the file's contents meet the expectation, and names the file on failure. A file
  // that isn't there reads as null, which is how the steps check that one has gone.
  const saved = (name: string) => expect.poll(() => application.read(name), { ...PATIENCE, message: name });
  // Keys go to whatever has the focus, so typing before the caret is in the note would lose
  // letters.
  const caretInText = () =>
    expect.poll(() => window().evaluate(() => document.activeElement?.getAttribute("aria-label"))).toBe("Note text");
  // Leaves the caret in the new note; callers start typing at once.
  const create = async (name: string) => {
    await keys().press("Alt+n");
    await window().getByRole("dialog", { name: "New note" }).waitFor();
    await keys().type(name);
    await keys().press("Enter");
    await title().toBe(`${name} — Quimbel`);
    await caretInText();
  };
  // Enter takes the entry on offer, so the right one has to be listed first. The window's title
  // then tells that the note is really open.
  const open = async (name: string) => {
    await keys().press("Control+k");
    await keys().type(name);
    await window().getByRole("option", { name }).first().waitFor();
    await keys().press("Enter");
    await title().toBe(`${name} — Quimbel`);
  };
  const choose = async (name: string, entry: string | RegExp) => {
    // A long tree draws only what is in view.
    await search(name);
    await row(name).click({ button: "right" });
    await window().getByRole("menuitem", { name: entry }).click();
  };
  const search = async (query: string) => {
    const field = files().getByRole("combobox", { name: "Search files and folders" });
    // The button is pressed only while the field is out of sight, so an open search is used as it
    // is.
    if (!(await field.isVisible())) await files().getByRole("button", { name: "Search files and folders" }).click();
    await field.fill(query);
  };
  /** Only folders stand beside what is found. */
  const finds = (name: string) =>
    expect
      .poll(
        () => files().getByRole("treeitem").and(window().locator(":not([aria-expanded])")).allInnerTexts(),
        PATIENCE,
      )
      .toEqual([name]);

  // Nobody can act before there is a page, and the driver's first question loads its own script into the window.
  await window().getByRole("heading", { name: "Welcome to Quimbel" }).waitFor();
  await step("welcome", async () => {
    await window().getByRole("button", { name: "Get started" }).click();
    // Before a folder is picked, the application must not have written anything of its own into
    // the vault.
    expect(await readdir(application.vault).then((names) => names.includes(".quimbel"))).toBe(false);
    await window().getByRole("button", { name: "Pick a vault folder" }).click();
    await window().getByText("No note selected").waitFor(PATIENCE);
  });

  await step("write a note with a link", async () => {
    await create("Oslo");
    // The link is left open on purpose: choosing the entry must add the closing brackets. No such
    // note exists yet; a later step makes it by following the link.
    await keys().type("We leave on Friday, see [[Packing for Oslo");
    await window().getByRole("option", { name: 'Link to new note "Packing for Oslo"' }).waitFor();
    await keys().press("Enter");
    await saved("inbox/Oslo.md").toContain("We leave on Friday, see [[Packing for Oslo]]");
  });

  await step("add a table", async () => {
    await keys().press("Control+End");
    await keys().type("\n\n/tab");
    await window()
      .getByRole("option", { name: /^Table/ })
      .waitFor();
    await keys().press("Enter");
    // Three headings and then the first row: Tab after "Price" goes on to the next line. The loop
    // ends in the sixth cell, which takes the 40, and ArrowDown leaves the table from there.
    for (const cell of ["What", "When", "Price", "Train", "08:10"]) {
      await keys().type(cell);
      await keys().press("Tab");
    }
    await keys().type("40");
    await keys().press("ArrowDown");
    // Any amount of padding is accepted, as the columns may be lined up.
    await saved("inbox/Oslo.md").toMatch(/\| What +\| When +\| Price +\|\n\|.*\|\n\| Train +\| 08:10 +\| 40 +\|/);
    await text().getByRole("cell", { name: "08:10" }).waitFor();
  });

  await step("make a task of a line", async () => {
    await keys().press("Control+End");
    await keys().type("Book the night train");
    // Selects the line just typed, which brings up the toolbar for selections.
    await keys().press("Shift+Home");
    const menu = window().getByRole("toolbar", { name: "Selection" });
    await menu.getByRole("button", { name: "Extract" }).click();
    await window().getByRole("menuitem", { name: "Lines to tasks" }).click();
    await saved("inbox/Oslo.md").toContain("[[Book the night train]]");
    await keys().press("Control+End");
    await keys().press("Enter");
    // The box is ticked in Oslo, but its state belongs to the new task, so the change is looked
    // for in the task's own file.
    await text().getByRole("checkbox", { name: "Mark task complete" }).click();
    await window().mouse.move(0, 0);
    await saved("tasks/Book the night train.md").toMatch(/^status: done$/m);
  });

  await step("write in columns", async () => {
    await keys().press("Control+End");
    await keys().type("/col");
    await window()
      .getByRole("option", { name: /^Columns/ })
      .waitFor();
    await keys().press("Enter");
    await expect.poll(() => window().locator(".columns-column").count()).toBe(2);
    await keys().type("Museums");
    // ArrowDown goes from the first column to the second, and the next one out below them. The
    // last sentence must therefore not be found in either column.
    await keys().press("ArrowDown");
    await keys().type("Cafés");
    await keys().press("ArrowDown");
    await keys().type("Ask Ada for more.\n");
    await expect
      .poll(async () => {
        // The file is read with the application's own parser, whose ranges are cut out of the same
        // source. Until the columns have been saved there is no region, the result is undefined,
        // and the poll goes on.
        const source = (await application.read("inbox/Oslo.md")) ?? "";
        const [region] = parseColumnsDocument(source).regions;
        return region?.columns.map(({ contentRange: { from, to } }) => source.slice(from, to));
      }, PATIENCE)
      .toEqual(["Museums", "Cafés"]);
  });

  await step("paste a picture", async () => {
    await keys().press("Control+End");
    // The paste event is built inside the page and sent to the focused element, with a file where
    // a copied picture would be. It bubbles and can be cancelled, as a real paste does, so that
    // handlers further up can take it.
    await window().evaluate((svg) => {
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File([svg], "image.svg", { type: "image/svg+xml" }));
      const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
      document.activeElement?.dispatchEvent(event);
    }, PICTURE);
    // Only the name is given; the ending must come from the picture.
    await window().getByRole("textbox", { name: "Name this image" }).fill("fjord");
    await keys().press("Enter");
    await text().getByRole("img", { name: "fjord.svg" }).waitFor();
    await saved("inbox/Oslo.md").toContain("![[fjord.svg]]");
    expect(await application.read("assets/fjord.svg")).toBe(PICTURE);
  });

  await step("set properties", async () => {
    await keys().press("Control+Alt+t");
    await window().getByRole("dialog", { name: "Edit tags" }).waitFor();
    await keys().type("travel ");
    await keys().press("Enter");
    await saved("inbox/Oslo.md").toMatch(/^tags: \[travel\]$/m);
    await window().getByRole("button", { name: "Properties" }).click();
    await window().getByRole("button", { name: "Add property" }).click();
    const dialog = window().getByRole("dialog");
    await dialog.getByRole("combobox", { name: "Name" }).fill("Nights");
    await dialog.getByLabel("Type").selectOption("number");
    await window().getByTestId("property-config-save").click();
    // The value is typed without aiming at a field, so the new property's input must have the
    // focus first.
    await window().locator("[data-property-key] input:focus").waitFor();
    await keys().type("3");
    await keys().press("Enter");
    // The name was entered as "Nights", and either case is accepted in the file.
    await saved("inbox/Oslo.md").toMatch(/^nights: 3$/im);
  });

  await step("follow the link to a new note", async () => {
    // The link has no note behind it yet, so the click asks for a new one, with the name already
    // filled in. The note is saved at the top of the vault and not in the inbox, where the note
    // made with the shortcut went.
    await text().locator(".cm-wikilink", { hasText: "Packing for Oslo" }).click();
    await window().getByRole("dialog", { name: "New note" }).waitFor();
    await keys().press("Enter");
    await title().toBe("Packing for Oslo — Quimbel");
    await caretInText();
    await keys().type("A warm hat and the blue umbrella #luggage. Back to [[Oslo]]");
    await keys().press("Escape");
    await saved("Packing for Oslo.md").toContain("\n---\nA warm hat and the blue umbrella #luggage. Back to [[Oslo]]");
  });

  await step("rename a note", async () => {
    await open("Oslo");
    const name = window().getByRole("textbox", { name: "Filename header" });
    await name.fill("Three days in Oslo");
    await name.press("Enter");
    await title().toBe("Three days in Oslo — Quimbel");
    // Renaming must reach further than the note: the link in the other note follows, the title in
    // the header changes, and the old file disappears.
    await saved("Packing for Oslo.md").toContain("Back to [[Three days in Oslo]]");
    await saved("inbox/Three days in Oslo.md").toMatch(/^title: Three days in Oslo$/m);
    await saved("inbox/Oslo.md").toBeNull();
  });

  await step("move a note", async () => {
    // The row is found by search first, and the target folder is then typed into the dialog that
    // has the focus.
    await choose("Packing for Oslo", "Move to…");
    await keys().type("inbox");
    await keys().press("Enter");
    await saved("inbox/Packing for Oslo.md").toContain("the blue umbrella");
    await saved("Packing for Oslo.md").toBeNull();
  });

  await step("search", async () => {
    await search("tag:luggage");
    await window().getByRole("option", { name: "luggage" }).waitFor(PATIENCE);
    // Escape closes the suggestions and leaves the query in place; the list below must show the
    // one note with the tag.
    await keys().press("Escape");
    await finds("Packing for Oslo");
    await row("Packing for Oslo").click();
    await title().toBe("Packing for Oslo — Quimbel");
    await expect.poll(() => text().innerText(), PATIENCE).toContain("A warm hat");
  });

  await step("delete and restore", async () => {
    await choose("Packing for Oslo", "Delete");
    // The one reference is the link in Three days in Oslo, still counted after that note was
    // renamed and this one moved.
    await window().getByText("1 reference in 1 other file will break").waitFor(PATIENCE);
    await window().getByRole("button", { name: "Delete" }).last().click();
    await saved("inbox/Packing for Oslo.md").toBeNull();
    await window().locator('[data-nav="trash"]').click();
    await window().getByRole("button", { name: "Restore Packing for Oslo" }).click();
    await window().getByText("Nothing in trash.").waitFor();
    await saved("inbox/Packing for Oslo.md").toContain("the blue umbrella");
  });

  await step("split the window", async () => {
    await open("Three days in Oslo");
    // The second note opens in the new pane. From here on, text() means that pane, as it takes the
    // last one.
    await keys().press("Control+\\");
    await open("Packing for Oslo");
    await text().click();
    await keys().press("Control+End");
    await keys().type(" Two tickets.");
    await saved("inbox/Packing for Oslo.md").toContain("Two tickets.");
  });

  await step("meet another program's changes", async () => {
    const { vault } = application;
    // The note is open in the editor while its file grows. The new line has to show there before
    // anything more is typed, or the next save could put the older text over it.
    await appendFile(path.join(vault, "inbox/Packing for Oslo.md"), "\nA map, says the shell.\n");
    await mkdir(path.join(vault, "Harbour walk"));
    await writeFile(path.join(vault, "Harbour walk/Ferry times.md"), "The last ferry leaves at 23:10.\n");
    await rename(path.join(vault, "tasks/Book the night train.md"), path.join(vault, "Book the night train.md"));
    await expect.poll(() => text().innerText(), PATIENCE).toContain("A map, says the shell.");
    await search("ferry");
    await finds("Ferry times");
    await keys().press("Escape");
    await rm(path.join(vault, "Harbour walk"), { recursive: true });
    // The task was moved behind the application's back and must still be found by its name. Going
    // back to the other note then checks that both can be opened after the changes.
    await open("Book the night train");
    await open("Packing for Oslo");
    await text().click();
    await keys().press("Control+End");
    await keys().type("Good night.");
    // The shell's line ended with a line break, so the end of the note is an empty line and the
    // typed words stand on a line of their own.
    await saved("inbox/Packing for Oslo.md").toContain("A map, says the shell.\nGood night.");
  });

  const work = (await recording?.stop("day")) ?? [];
  // Killed as soon as the last words are on the disk, with no chance to tidy up on closing. The
  // recording is stopped before that, while its window still exists.
  await application.kill();
  await application.open();
  await recording?.start(application.page);

  // Both panes must come back, with their tabs in the same order from left to right.
  await expect
    .poll(() => window().getByRole("tab").allTextContents(), PATIENCE)
    .toEqual(["Three days in Oslo", "Packing for Oslo"]);
  await expect.poll(() => text().innerText(), PATIENCE).toContain("Good night.");

  await step("find everything after a power cut", async () => {
    // The first text is the left pane's; text() would give the right one.
    const trip = window().getByRole("textbox", { name: "Note text" }).first();
    await trip.getByRole("cell", { name: "08:10" }).waitFor();
    await expect.poll(() => trip.locator(".columns-column").allInnerTexts()).toEqual(["Museums", "Cafés"]);
    await trip.getByRole("img", { name: "fjord.svg" }).waitFor();
    await search("tag:luggage");
    await finds("Packing for Oslo");
    // Matched from the end of the header to the end of the file, so that a line lost, doubled or
    // out of order is noticed. It holds the work of five steps: the first text, the renamed link,
    // the tickets, the shell's line and the farewell.
    expect(await application.read("inbox/Packing for Oslo.md")).toMatch(
      /\n---\nA warm hat and the blue umbrella #luggage\. Back to \[\[Three days in Oslo\]\] Two tickets\.\nA map, says the shell\.\nGood night\.$/,
    );
    expect(await application.read("inbox/Three days in Oslo.md")).toMatch(
      /^We leave on Friday, see \[\[Packing for Oslo\]\] ?$/m,
    );
  });
  work.push(...((await recording?.stop("next-day")) ?? []));
  if (recording) console.table(work);
  // Both halves of the day count. An ordinary run has recorded nothing, so its list is empty.
  expect(work.filter(({ tooLong }) => tooLong.length > 0)).toEqual([]);
});

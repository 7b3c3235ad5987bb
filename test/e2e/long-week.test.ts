/*
 * Takes one application through a made-up week in a single long test, then goes back to see that
 * what it wrote, drew and planned is still there. The steps share one vault and depend on their
 * order: a note made or changed in one is opened, searched for or deleted in a later one. Twice
 * the application is killed and opened again in between, so the later checks rest on what reached
 * the disk. In a run with sample notes, the steps are also recorded, and `work` gathers the
 * measurements across the restarts until `expectLastingEase` judges them.
 */
import { appendFile, readdir, rename, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Locator } from "playwright-core";
import { expect, it, onTestFinished } from "vitest";
import { writeSampleVault } from "../../dev/sample-vault/sample-vault";
import { PATIENCE_MS } from "../patience";
import { Application } from "./application";
import { expectLastingEase, LongTasks } from "./long-tasks";

/** `npm run long-day` spends the week in a vault that already holds this many notes. */
const SAMPLE_NOTES = Number(process.env["QUIMBEL_SAMPLE_NOTES"] ?? 0);
/**
 * This limits a single wait, while `timeout` limits the whole test. An unset variable gives 0 and
 * text that isn't a number gives NaN. Both count as false, so the shorter limits apply and nothing
 * is recorded.
 */
const PATIENCE = { timeout: SAMPLE_NOTES ? 60_000 : PATIENCE_MS };
/**
 * Half an hour with sample notes, four minutes without.
 */
const timeout = SAMPLE_NOTES ? 1_800_000 : 240_000;

/**
 * The two numbered lines under Method are what the cook step counts when it waits for "Step 1 of
 * 2".
 */
const PANCAKES = `---
title: Pancakes
type: recipe
servings: 4
---
## Ingredients

- 200 g flour
- 2 eggs

## Method

1. Whisk flour and eggs.
2. Fry.
`;

/** What other programs wrote: headers of their own, none at all, Windows line ends. */
const FILES = {
  "Oslo.md": "# Oslo\r\n\r\nWe go north.\r\n\r\n## Food\r\n\r\nBread\r\n",
  "Ana.md": "---\nid: zk:202401\nauthor: me\naliases: [Anna]\n---\nA friend, see [[Oslo]].\n",
  "recipes/Pancakes.md": PANCAKES,
};

it("plans, writes, draws, cooks and learns through a week, and finds all of it on the next Sunday", {
  timeout,
}, async () => {
  const application = await Application.prepare({ files: FILES });
  // Has to come before `open`, so that the application meets these notes when it starts and not as
  // changes made under its hands.
  if (SAMPLE_NOTES) await writeSampleVault(application.vault, { notes: SAMPLE_NOTES });
  await application.open();
  // Without sample notes this stays null, and the `?.` and `?? []` below let the same steps run
  // unrecorded.
  const recording = SAMPLE_NOTES ? new LongTasks("test-results/long-week") : null;
  const work: Awaited<ReturnType<LongTasks["stop"]>> = [];
  await recording?.start(application.page);
  // When a step fails, this still saves the recording so far, as unfinished.json. After a regular
  // `stop` the recorder has no page any more, and the call does nothing. An error here is
  // swallowed, so that it can't hide the one that ended the test.
  onTestFinished(async () => void (await recording?.stop("unfinished").catch(() => {})));
  // Nothing marks the end of a step: work that lags behind `act` still counts for this name, until
  // the next mark.
  const step = async (name: string, act: () => Promise<void>) => {
    await recording?.begin(name);
    await act();
  };
  // The recording comes out of the browser, so it has to be fetched before `kill` ends that
  // browser. The reopened window needs a recording of its own, which starts after `open` and so
  // leaves out the start itself.
  const cutPower = async (name: string) => {
    work.push(...((await recording?.stop(name)) ?? []));
    await application.kill();
    await application.open();
    await recording?.start(application.page);
    await window().getByRole("tab").first().waitFor(PATIENCE);
  };

  // Functions instead of values, because `cutPower` opens the application again and a page kept
  // from before would belong to the killed one.
  const window = () => application.page;
  const keys = () => window().keyboard;
  // Without `exact`, "Create" would also match "Create list". A regular expression isn't affected
  // by it.
  const button = (name: string | RegExp) => window().getByRole("button", { name, exact: true });
  const pane = () => window().getByRole("region", { name: "Pane" }).first();
  const text = () => pane().getByRole("textbox", { name: "Note text" }).first();
  // A folder that doesn't exist yet counts as empty, so a poll can begin before the application
  // has made it.
  const filesIn = (folder: string) => readdir(path.join(application.vault, folder)).catch((): string[] => []);
  // Gives back the poll without awaiting it: the caller adds the matcher, and the file is read
  // again until that matcher holds or patience runs out.
  const saved = (name: string) => expect.poll(() => application.read(name), { ...PATIENCE, message: name });
  const visit = (page: string) => window().locator(`[data-nav="${page}"]`).click(PATIENCE);
  const open = async (name: string) => {
    await keys().press("Control+k");
    await keys().type(name);
    // Enter takes what the list offers at that moment, so the name has to be in it first. The
    // title then proves that the note is open: for Oslo it has to read "Oslo — Quimbel".
    await window().getByRole("option", { name }).first().waitFor(PATIENCE);
    await keys().press("Enter");
    await expect.poll(() => window().title(), PATIENCE).toBe(`${name} — Quimbel`);
  };
  // `create("ink note", "Letter")` picks "New ink note" and fills in Letter. It returns right
  // after Enter, so the caller has to wait for the editor.
  const create = async (kind: string, name: string) => {
    await window().getByRole("complementary", { name: "Files" }).getByRole("button", { name: /^New/ }).click();
    await window()
      .getByRole("menuitem", { name: `New ${kind}` })
      .click();
    await window().getByRole("dialog").getByRole("textbox").fill(name);
    await keys().press("Enter");
  };
  /** A long tree draws only what is in view. */
  const find = async (name: string) => {
    const files = window().getByRole("complementary", { name: "Files" });
    const field = files.getByRole("combobox", { name: "Search files and folders" });
    // The field may still be open from an earlier search. `fill` replaces what that search left in
    // it.
    if (!(await field.isVisible())) await files.getByRole("button", { name: "Search files and folders" }).click();
    await field.fill(name);
    // The row is looked up when the caller uses it, so it may appear a little later than this.
    return files.getByRole("treeitem", { name }).first();
  };
  const drag = async (selector: string) => {
    // Null if the element isn't visible, so callers wait for their surface first. The stroke runs
    // from 300, 200 to 380, 240, counted from the element's corner, and a smaller surface would be
    // missed.
    const box = (await window().locator(selector).boundingBox())!;
    await window().mouse.move(box.x + 300, box.y + 200);
    await window().mouse.down();
    // Six moves of about 13 by 7 pixels, so that the stroke has points between its ends.
    await window().mouse.move(box.x + 380, box.y + 240, { steps: 6 });
    await window().mouse.up();
  };

  await button("Get started").click();
  await button(/^Pick a vault folder/).click();
  await window().getByRole("complementary", { name: "Files" }).waitFor(PATIENCE);

  // Sunday
  await step("write down a task", async () => {
    await keys().press("Control+t");
    // Keys go to whatever has the focus, so the dialog has to be there before anything is typed.
    await window().getByRole("dialog").getByPlaceholder("Title").waitFor();
    await keys().type("Water the beans");
    await keys().press("Enter");
    await saved("tasks/Water the beans.md").toContain("type: task");
  });
  await step("look at the tasks", async () => {
    await visit("tasks");
    // Counted from 0, this is the second row: a table with a single row isn't enough.
    await window().getByRole("row").nth(1).waitFor(PATIENCE);
  });
  await step("look at the month", async () => {
    await visit("calendar");
    await window().getByRole("region", { name: "Month calendar" }).waitFor(PATIENCE);
  });
  await step("plan a meal, and shop for it", async () => {
    await visit("meals");
    await window().locator(".meal-cell .meal-add").first().click(PATIENCE);
    await window().getByRole("searchbox", { name: "Search recipes" }).fill("panc");
    await window().getByRole("listbox", { name: "Recipe" }).getByRole("option", { name: "Pancakes" }).click(PATIENCE);
    await button("Plan meal").click();
    await expect.poll(() => filesIn("meals"), PATIENCE).toHaveLength(1);
    await button("Shopping list").click();
    await button("Create list").click();
    await expect.poll(() => filesIn("shopping"), PATIENCE).toHaveLength(1);
  });

  // Monday
  await step("write in the journal", async () => {
    await visit("journal");
    await window().locator(".feed-entry .cm-content:focus").waitFor(PATIENCE);
    await keys().type("Up early, and out.");
    // A folder that is called so already takes the entry.
    const days = async () => [...(await filesIn("journal")), ...(await filesIn("Journal"))].filter(isEntry);
    // Exactly one, both folders taken together: a second entry for the day would fail here.
    await expect.poll(days, PATIENCE).toHaveLength(1);
  });
  await step("begin a habit, and keep it", async () => {
    await visit("habits");
    await button("New habit").click(PATIENCE);
    await window().getByRole("dialog").getByPlaceholder("Title").fill("Stretch");
    await keys().press("Enter");
    await saved("habits/Stretch.md").toContain("type: habit");
    await window().locator(".habit-strip [data-today]").click(PATIENCE);
    await window().getByRole("dialog").waitFor();
    await keys().press("Enter");
    await saved("habits/Stretch.md").toContain("status: completed");
  });

  // Tuesday
  await step("put a note on a canvas", async () => {
    await create("canvas", "Trip board");
    const board = window().locator(".canvas-board");
    await board.waitFor(PATIENCE);
    await (await find("Oslo")).dragTo(board, { targetPosition: { x: 200, y: 120 } });
    await saved("Trip board.canvas.json").toContain("item-card");
  });
  await step("draw", async () => {
    await create("drawing", "Sketch");
    await window().locator(".excalidraw__canvas.interactive").waitFor(PATIENCE);
    // Excalidraw takes 7 for its free drawing tool, but the key has to reach it. The stroke is
    // then stored as an element of type freedraw.
    await window().locator(".excalidraw").first().focus();
    await keys().press("7");
    await drag(".excalidraw__canvas.interactive");
    await saved("Sketch.excalidraw").toContain("freedraw");
  });
  await step("write by hand", async () => {
    await create("ink note", "Letter");
    await window().locator('.ink-surface[data-ink-state="editing"]').waitFor(PATIENCE);
    await drag(".ink-input");
    await saved("Letter.ink.json").toContain("points");
  });

  // The writing steps above waited until their files held the new content, so the sudden end may
  // not cost any of it.
  await cutPower("until-tuesday");

  // Wednesday
  await step("cook", async () => {
    await open("Pancakes");
    await window().getByRole("region", { name: "Recipe" }).getByRole("button", { name: "Cook", exact: true }).click();
    await window().getByText("Step 1 of 2").waitFor();
    await keys().press("Escape");
  });
  await step("make a card, and learn it", async () => {
    await visit("flashcards");
    await pane().getByRole("button", { name: "New" }).first().click(PATIENCE);
    await window().getByRole("textbox", { name: "Front" }).fill("die Insel");
    await window().getByRole("textbox", { name: "Back" }).fill("island");
    await button("Create").click();
    await button("Review all").click(PATIENCE);
    await window().getByRole("dialog").waitFor();
    for (const key of ["Enter", "Space", "3"]) {
      // Enter goes to the dialog that has just opened. Before the other two keys, the study view
      // has to have the focus, or they would go elsewhere.
      if (key !== "Enter") await window().locator(".flashcard-study:focus").waitFor();
      await keys().press(key);
    }
    await window().getByText("Session complete").waitFor();
    await button("Back to decks").click();
  });

  // Thursday
  await step("work on a map", async () => {
    await open("Oslo");
    await text().waitFor(PATIENCE);
    // Two presses lead from the text to the map. The one at the end of this step leads back, and
    // the next step needs the text.
    await keys().press("Alt+v");
    await keys().press("Alt+v");
    await window().locator(".canvas-mindmap-heading:focus").waitFor(PATIENCE);
    await keys().press("ArrowRight");
    await keys().press("Shift+Enter");
    await window().locator(".canvas-mindmap-heading [contenteditable=true]").waitFor();
    await keys().type("Harbour");
    await keys().press("Enter");
    // Oslo.md came with Windows line ends, and the new heading must have one too: with the `m`
    // flag, `$` matches between `\r` and `\n`.
    await saved("Oslo.md").toMatch(/^#+ Harbour .*\r$/m);
    await keys().press("Alt+v");
    await text().waitFor();
  });

  // Friday
  await step("meet other programs", async () => {
    const { vault } = application;
    await text().click();
    // The note is open with the cursor in it while another program adds to its file, so the new
    // line has to show up in the editor without reopening.
    await appendFile(path.join(vault, "Oslo.md"), "By train, says the shell.\r\n");
    await rename(path.join(vault, "recipes"), path.join(vault, "Kitchen"));
    await writeFile(path.join(vault, "Ferry.md"), "At 23:10.\n");
    await expect.poll(() => text().innerText(), PATIENCE).toContain("By train, says the shell.");
    // The line from outside ends with a line break, so what is typed at the very end starts a new
    // line. The file must then hold both, one after the other.
    await keys().press("Control+End");
    await keys().type("Good night.");
    await saved("Oslo.md").toMatch(/By train, says the shell\.\r\nGood night\./);
    await open("Ferry");
  });

  await cutPower("until-friday");

  // Saturday
  await step("find something, and keep the search", async () => {
    await visit("search");
    await pane().locator(".cm-content:focus").waitFor(PATIENCE);
    // The note says "By train, says the shell.", so the words are found in another order than they
    // were written.
    await keys().type("shell train");
    await pane().getByText("Oslo").first().waitFor(PATIENCE);
  });
  await step("clear up", async () => {
    await visit("inbox");
    await (await find("Ferry")).click({ button: "right" });
    await window().getByRole("menuitem", { name: "Delete" }).click();
    await button("Delete").last().click(PATIENCE);
    await saved("Ferry.md").toBeNull();
    await visit("trash");
    await button("Restore Ferry").click(PATIENCE);
    await saved("Ferry.md").toContain("At 23:10.");
  });

  // The next Sunday
  const found: Readonly<Record<string, () => Locator>> = {
    // The keys are the `data-nav` values that `visit` clicks, and the functions tell what must be
    // visible then. Some of it exists only because of earlier steps, such as the planned Pancakes
    // and the completed habit.
    tasks: () => window().getByRole("row").nth(1),
    calendar: () => window().getByRole("region", { name: "Month calendar" }),
    meals: () => pane().getByRole("button", { name: /^Pancakes/ }),
    journal: () => pane().getByText("Up early, and out."),
    habits: () => pane().locator('.habit-strip [data-today][data-state="completed"]'),
    flashcards: () => pane().getByText("1 card"),
    inbox: () => pane().getByRole("heading", { name: "Inbox" }),
    search: () => pane().getByText("Search your vault"),
    ai: () => pane().getByText("Choose who answers"),
    trash: () => pane().getByRole("heading", { name: "Trash" }),
    help: () => pane().getByRole("heading", { name: "Quick start" }),
    settings: () => pane().getByRole("heading", { name: "Settings" }),
  };
  // The keys are typed into the search and must come back in the window's title. Pancakes now lies
  // in Kitchen, and is still found by its name.
  const notes: Readonly<Record<string, () => Locator>> = {
    Oslo: () => text().getByText("Good night."),
    Pancakes: () => window().getByRole("region", { name: "Recipe" }),
    "Trip board": () => window().locator(".react-flow__node-item-card").getByText("We go north."),
    Sketch: () => window().locator(".excalidraw__canvas.interactive"),
    Letter: () => window().locator('.ink-surface[data-ink-state="editing"]'),
  };
  // With `step`, each visit is recorded under its own name. The rounds of `expectLastingEase` pass
  // a function that just runs the visit, as the recording has ended by then.
  const goEverywhere = async (act: typeof step) => {
    for (const [name, sign] of Object.entries(found)) {
      await act(`see ${name} again`, async () => {
        await visit(name);
        await sign().first().waitFor(PATIENCE);
      });
    }
    for (const [name, sign] of Object.entries(notes)) {
      await act(`open ${name} again`, async () => {
        await open(name);
        await sign().first().waitFor(PATIENCE);
      });
    }
  };
  await goEverywhere(step);
  // Read after both were opened again, so that merely looking at them can't have emptied the
  // files. One drag has to be one element.
  expect(JSON.parse((await application.read("Letter.ink.json"))!).strokes).not.toEqual({});
  expect(JSON.parse((await application.read("Sketch.excalidraw"))!).elements).toHaveLength(1);
  work.push(...((await recording?.stop("next-sunday")) ?? []));

  // A round is 12 pages and 5 notes, so 3 early and 12 late rounds make 255 visits.
  if (SAMPLE_NOTES) await expectLastingEase(window(), work, () => goEverywhere((_name, act) => act()));
});

/**
 * Keeps other files in the journal folders out of the count. It stands below the test but is set
 * in time, because the test body runs after the whole file has been evaluated.
 */
const isEntry = (name: string) => name.startsWith("Journal — ");

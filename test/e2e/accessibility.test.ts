/*
 * Leads one window through pages, menus, dialogs and editors and has axe check each of them.
 * `goTo` and `open` bring something up, and `listen` checks it inside the page and files the
 * faults under a name. Faults don't stop the tour; the expectation at the end shows them all
 * together, while a wait that runs out ends it at once. Steps build on the ones before, since they
 * share the page and what was opened in it.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { AxeResults } from "axe-core";
import { expect, it } from "vitest";
import { repository } from "../driven-application";
import { Application } from "./application";
import { savedViewsFile } from "./saved-views-file";

/**
 * Only a type here: the object exists in the page, once the script has been evaluated there.
 */
declare const axe: typeof import("axe-core");

/**
 * The Swedish locale writes a local date as year-month-day, the form the fields below use. An ISO
 * string would give the day in UTC, which near midnight can be another one.
 */
const today = new Date().toLocaleDateString("sv");
const note = (fields: string, text = "") => `---\n${fields}\n---\n${text}\n`;

/**
 * The embedded note loads on its own; the test waits for its "Other words" before the first check.
 */
const EVERYTHING = `Plain words, a [[Heard]], [a page](https://example.com), #garden and a note[^1].

## A heading

> A quote

- [ ] A task

| Day | Hours |
| --- | ----- |
| Mon | 2     |

![[Heard]]

[^1]: Below.`;

/**
 * Pages are recognised by what these files put on them, such as "Ring" or "An idea", so a change
 * here may need another sign in `pages`.
 */
const FILES = {
  "Told.md": note("id: told\ntags: [garden]", EVERYTHING),
  "Heard.md": note("id: heard", "Other words"),
  "Cities.csv": "Name,Age\nAna,30\n",
  "Soup.md": note("id: soup\ntype: recipe\nservings: 2", "## Ingredients\n\n- 2 onions\n\n## Method\n\n1. Stir."),
  "meals/Soup.md": note(`id: dinner\ntype: meal\ntitle: Soup\ndate: ${today}\nslot: dinner\nrecipe: soup`),
  "tasks/Ring.md": note(`id: ring\ntype: task\nstatus: todo\ndue: ${today}`),
  "events/Party.md": note(`id: party\ntype: event\ntitle: Party\nstart: ${today}T10:00\nend: ${today}T12:00`),
  "habits/Read.md": note("id: read\ntype: habit\nstatus: active"),
  "inbox/Idea.md": note("id: idea", "An idea"),
  "cards/Peru.md": note("id: peru\ntype: flashcard\nfront: Capital of Peru\nback: Lima"),
  ".quimbel/saved-views.json": savedViewsFile("All tasks", "type:task", { type: "table", columns: [{ key: "title" }] }),
};

/** What axe complains of and what is meant as it is, by rule: everywhere, or only in elements of a selector. */
const MEANT: Readonly<Record<string, string>> = {
  // Names say more than the eye sees: the whole date, or what is done with the thing.
  "label-content-name-mismatch": "*",
  // Menus and hints belong to what they were opened from, and lie above all parts of the window.
  region: ".kit-popover, .kit-tooltip",
  // Tells those who style or read the page whether an embedded text can be changed.
  "aria-allowed-attr": ".cm-transclusion, .cm-property-field, .md-property-field",
  // Screen readers tell these buttons all the same, and Tab reaches them.
  "nested-interactive": ".meal-card, .backlink-group > summary",
  // The component that draws brings its own.
  "landmark-contentinfo-is-top-level": ".excalidraw *",
};

it("keeps nobody out of a page or a dialog", { timeout: 180_000 }, async () => {
  const { page } = await Application.share(FILES);
  const keys = page.keyboard;
  const button = (name: string) => page.getByRole("button", { name, exact: true }).filter({ visible: true }).first();
  const found: Record<string, readonly string[]> = {};
  // Lasts as long as the document does: after a reload `axe` would be gone and every later check
  // would fail.
  await page.evaluate(await readFile(path.join(repository, "node_modules/axe-core/axe.min.js"), "utf8"));

  /** Asks about the whole window, or only about a part of it where all else was heard before. */
  const listen = async (name: string, part = "html") => {
    // Is sent to the page as source text, so it can't reach variables of the test. The exceptions
    // and the context therefore come in as its argument.
    const ask = async ([meant, context]: readonly [typeof MEANT, string]) => {
      // What is still fading in has too little contrast.
      const fading = document.getAnimations().filter(({ effect }) => effect?.getComputedTiming().endTime !== Infinity);
      // Endless animations are filtered out above because their `finished` would never settle. A
      // cancelled one rejects, which is as good as finished here.
      await Promise.all(fading.map((animation) => animation.finished.catch(() => {})));
      const { violations }: AxeResults = await axe.run(context, { resultTypes: ["violations"], elementRef: true });
      // A fault is dropped only when its rule is listed and the element itself matches the
      // selector: `*` excuses every element, `.excalidraw *` just those inside the drawing. This
      // happens in the page because elements can't be handed to the test, only the resulting
      // strings.
      return violations.flatMap(({ id, nodes }) =>
        nodes
          .filter(({ element }) => !(id in meant && element?.matches(meant[id]!)))
          .map(({ html, failureSummary }) => `${id}: ${html.slice(0, 200)} ${failureSummary}`),
      );
    };
    const faults = await page.evaluate(ask, [MEANT, part] as const);
    // Only names with faults get an entry, so a run without any leaves the object empty. Names
    // should differ, as a later entry replaces an earlier one of the same name.
    if (faults.length > 0) found[name] = faults;
  };
  const goTo = async (name: string) => {
    await keys.press("ControlOrMeta+K");
    await page.getByRole("combobox", { name: "Quick Open", exact: true }).waitFor();
    await keys.type(name);
    // Enter takes whatever is selected, so the wait makes sure that the results have caught up
    // with the typing. The name becomes part of a pattern: case counts, and special characters
    // would need escaping.
    await page
      .getByRole("option", { name: new RegExp(`^${name}`), selected: true })
      .first()
      .waitFor();
    await keys.press("Enter");
    await expect.poll(() => page.title()).toContain(name);
  };
  /** What lies over the page is closed again by Escape. */
  const open = async (name: string, press: () => Promise<unknown>, role: "dialog" | "menu" = "dialog") => {
    await press();
    const shown = page.getByRole(role).filter({ visible: true });
    await shown.first().waitFor();
    await listen(name, `[role="${role}"]`);
    // One Escape may not close everything, so it is pressed until nothing of that role is visible.
    // Something that ignores the key would keep this going until the test's time runs out.
    while ((await shown.count()) > 0) await keys.press("Escape");
  };

  await goTo("Told");
  await page.locator(".cm-transclusion").getByText("Other words").waitFor();
  await listen("Note");
  await open("Quick Open", () => keys.press("ControlOrMeta+K"));
  await open("Menu of a note", () => button("More").click(), "menu");
  for (const entry of ["Lock note…", "New linked task…", "Move to…"]) {
    // The menu is opened anew for each entry, since the round before has closed what it opened.
    await open(entry, async () => {
      await button("More").click();
      await page.getByRole("menuitem", { name: entry }).click();
    });
  }
  await open("Add property", () => button("Add property").click());

  const pages: Readonly<Record<string, string>> = {
    journal: ".journal-title",
    calendar: ".calendar-month-grid",
    inbox: "text=An idea",
    tasks: "text=Ring",
    habits: ".habit-strip",
    meals: ".meal-card",
    flashcards: "text=Review all",
    search: "text=Search your vault",
    ai: "text=Choose who answers",
    trash: "text=Nothing in trash",
    help: ".help-prose",
  };
  for (const [id, sign] of Object.entries(pages)) {
    await page.locator(`[data-nav="${id}"]`).click();
    // Waits for content rather than for the click to be done; otherwise a page that is still
    // loading would be checked half empty. Matches in hidden parts don't count.
    await page.locator(sign).filter({ visible: true }).first().waitFor();
    await listen(id);
  }
  await goTo("Import Routines");
  await page.getByRole("heading", { name: "Import routines", exact: true }).waitFor();
  await listen("Import routines");
  await page.getByRole("treeitem", { name: "Cities" }).click();
  await page.getByRole("gridcell", { name: "Ana" }).waitFor();
  await listen("Table file");
  await page.getByRole("treeitem", { name: "All tasks" }).click();
  await page.getByRole("heading", { name: "All tasks" }).waitFor();
  await listen("Saved View");
  for (const kind of ["canvas", "drawing", "ink note"]) {
    await page.getByRole("complementary", { name: "Files" }).getByRole("button", { name: /^New/ }).click();
    await page.getByRole("menuitem", { name: `New ${kind}` }).click();
    await page.getByRole("dialog").getByRole("textbox").fill(`A ${kind}`);
    await keys.press("Enter");
    // The title shows that the new file is the open one, for instance "A ink note — Quimbel". Its
    // drawing surface or toolbar can come later and is awaited separately.
    await expect.poll(() => page.title()).toBe(`A ${kind} — Quimbel`);
    await page.locator("#workspace").locator("canvas, [role=toolbar]").filter({ visible: true }).first().waitFor();
    await listen(kind);
  }
  await page.locator('[data-nav="settings"]').click();
  const settings = page.getByRole("tablist", { name: "Settings" }).getByRole("tab");
  await settings.first().waitFor();
  // `all()` takes the tabs that are there at that moment without waiting, hence the wait for the
  // first one above.
  for (const tab of await settings.all()) {
    await tab.click();
    await listen(`Settings: ${await tab.innerText()}`, ".ws-leaf:not([hidden])");
  }
  expect(found).toEqual({});
});

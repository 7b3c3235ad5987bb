/*
 * Drives the running application through tables of search results, and checks both what the page
 * shows and what ends up in the files of the vault. Most tests start from `openTasks`, which lays
 * out two tasks, property definitions and a saved view, opens that view and hands back a cell
 * locator and a polling file check. Edits go in by clicks, focus and keys, so a step often depends
 * on where the step before left the focus. Where another program is to take part, a test writes to
 * the vault directly through `node:fs` while a cell is being edited.
 */
import { readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";
import { savedViewsFile } from "./saved-views-file";

/**
 * Tests write this text again over the same file, so id and title stay fixed while tags and body
 * vary. The tags land inside a YAML list: `a, theirs` gives two of them.
 */
const plan = (tags: string, body: string) =>
  `---\nid: plan\ntitle: Plan the garden\ntype: task\nstatus: todo\ntags: [${tags}]\nHours: 2\n---\n${body}\n`;

/**
 * The tests that walk by Tab and arrows rely on this order: title, tags, Hours, status, Stage and
 * so on. Moving a column changes where their keys lead.
 */
const table = {
  type: "table",
  columns: ["title", "tags", "Hours", "status", "Stage", "Trailer", "Film", "Client", "Paid"].map((key) => ({ key })),
};

const FILM = "https://www.youtube.com/watch?v=dQw4w9WgXcQ";
/**
 * Takes the place of the Hours line in the test of groups. Client links to `Ann`, while the note
 * there is titled `Ann Other`, so the shown text tells whether the link was looked up.
 */
const CLIENTS = `Trailer: ${FILM}\nFilm: ${FILM}\nClient: ["[[Ann]]"]`;

/**
 * The files of `more` are spread first, so one named like a file below would be replaced by it.
 * Foreign.md has no id and no title, and its tags are one plain string instead of a list. Without
 * `more`, the view lists two rows, which the counts of selected files build on.
 */
async function openTasks(more: Readonly<Record<string, string>> = {}) {
  const application = await Application.visit({
    ...more,
    "Plan.md": plan("a", "Text"),
    "Foreign.md": "---\ntype: task\nstatus: done\ntags: x, y\n---\nWritten elsewhere\n",
    ".quimbel/property-defs.json": JSON.stringify({
      Hours: { type: "number", decimals: 1 },
      Paid: { type: "checkbox" },
      Stage: { type: "list", options: ["Planned"], allowNewOptions: true },
      Client: { type: "reference", query: "type:note" },
    }),
    ".quimbel/saved-views.json": savedViewsFile("My tasks", "type:task", table),
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "My tasks" }).click();
  // Finds a row by any text in it, ignoring case, so `Plan` matches `Plan the garden`. The locator
  // is resolved anew at each use and follows rows that are redrawn. A note listed in two groups
  // yields two matches.
  const cell = (title: string, key: string) =>
    page.locator(".quimbel-search-data-row", { hasText: title }).locator(`[data-col-key="${key}"]`);
  await cell("Plan", "title").waitFor();
  // Saving follows some time after the key press, so the file is polled instead of read once. A
  // read that fails counts as empty text and costs only that try, for instance before a renamed
  // file exists under its new name.
  const file = (name: string) => expect.poll(() => application.read(name).catch(() => ""));
  return { application, page, cell, file };
}

it("writes cells into their files, also while another program writes there", async () => {
  const { application, page, cell, file } = await openTasks();
  // Typing on a clicked cell replaces its value: the 2 gives way to 2.5, where appending would
  // have made 22.5. The decimal comma is understood as a point.
  await cell("Plan", "Hours").click();
  await page.keyboard.type("2,5");
  await page.keyboard.press("Enter");
  await file("Plan.md").toContain("Hours: 2.5");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Tab");
  // Asks the focused element itself for the key, so this holds once the cell has the focus, and
  // not merely something inside it.
  const column = () => page.evaluate(() => document.activeElement?.getAttribute("data-col-key"));
  await expect.poll(column).toBe("status");

  await cell("Plan", "tags").focus();
  await page.keyboard.press("Enter");
  await page.keyboard.press("End");
  await page.keyboard.type(" #mine");
  // The file changes while the tag cell is still open. Afterwards it must hold `theirs` and the
  // new body from here as well as `mine` from the cell, so saving the cell may not put back the
  // whole text as it was when the editing began.
  await writeFile(path.join(application.vault, "Plan.md"), plan("a, theirs", "Text from elsewhere"));
  await page.keyboard.type(" ");
  await page.keyboard.press("Enter");
  await file("Plan.md").toMatch(/theirs[\s\S]*from elsewhere/);
  await file("Plan.md").toContain("mine");

  // Who chooses again what was chosen is done with the list: the arrows move on, and choose nothing else.
  await cell("Plan", "status").focus();
  await page.keyboard.press("Enter");
  // Matches a native select whose list is open. Without this wait the next Enter could come too
  // early to choose from the list.
  await page.locator("select:open").waitFor();
  await page.keyboard.press("Enter");
  await page.locator("td:focus").waitFor();
  await page.keyboard.press("Tab");
  await page.locator('[data-col-key="Stage"]:focus').waitFor();
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("ArrowLeft");
  await page.locator('[data-col-key="Hours"]:focus').waitFor();
  await file("Plan.md").toContain("status: todo");
  // Control+Home goes to the first row, and Shift+ArrowDown extends the selection to the second.
  // Escape has to clear it in between, because selecting all leads to the same message.
  await page.keyboard.press("Control+Home");
  await page.keyboard.press("Shift+ArrowDown");
  await page.getByText("2 files selected").waitFor();
  await page.keyboard.press("Escape");
  await page.keyboard.press("ControlOrMeta+A");
  await page.getByText("2 files selected").waitFor();
  await page.getByRole("button", { name: "Bulk edit" }).click();
  await page.getByRole("dialog").getByLabel("Priority", { exact: true }).selectOption({ label: "High" });
  await page.getByRole("dialog").getByRole("button", { name: "Apply" }).click();
  for (const name of ["Plan.md", "Foreign.md"]) await file(name).toContain("priority: high");
  // Also the one that got its id just now.
  await expect.poll(() => page.locator(".quimbel-search-row--selected").count()).toBe(2);
  // A single Undo takes the priority back out of both files.
  await page.getByRole("button", { name: "Undo" }).click();
  for (const name of ["Plan.md", "Foreign.md"]) await file(name).not.toContain("priority");
  await cell("Plan", "title").focus();
  await page.keyboard.press("Escape");

  // A file without an id gets one, and stays as it was written.
  await cell("Foreign", "Hours").click();
  await page.keyboard.type("4");
  await page.keyboard.press("Enter");
  // The pattern also holds the order: the tags still as a plain string, the new field after them,
  // the body last.
  await file("Foreign.md").toMatch(/tags: x, y[\s\S]*Hours: 4[\s\S]*Written elsewhere/);

  // Notes of different tags keep them when they get one together.
  await cell("Plan", "title").focus();
  await page.keyboard.press("Control+Home");
  await page.keyboard.press("Shift+ArrowDown");
  await page.getByRole("button", { name: "Bulk edit" }).click();
  await page.getByRole("dialog").getByPlaceholder("Add tags...").fill("spring");
  await page.getByRole("dialog").getByRole("button", { name: "Apply" }).click();
  await file("Plan.md").toMatch(/theirs[\s\S]*spring/);
  // Looser than the pattern above, since adding a tag may change how the list is written. Only the
  // tags and their order count here.
  await file("Foreign.md").toMatch(/x[\s\S]*y[\s\S]*spring/);

  // Nothing is clicked before typing, so the new row itself has to take the focus into its title.
  await page.getByRole("button", { name: "New row" }).click();
  await page.keyboard.type("Water the beds");
  await page.keyboard.press("Enter");
  await cell("Water the beds", "status").waitFor();
  // The next one is written at once.
  await page.keyboard.type("Sow the peas");
  await page.keyboard.press("Enter");
  await cell("Sow the peas", "status").waitFor();
});

it("works out totals, counts and lookups at once, and moves rows once one leaves them", async () => {
  // The view asks for `Amount:>=100` and sorts by amount, ascending. The three bills begin in the
  // order a, b, c, with a total of 600.
  const bill = (id: string, amount: number) =>
    `---\nid: ${id}\ntitle: Bill ${id}\ntype: task\nstatus: todo\nAmount: ${amount}\nPayer: "[[Ann]]"\n---\n`;
  const application = await Application.visit({
    "a.md": bill("a", 100),
    "b.md": bill("b", 200),
    "c.md": bill("c", 300),
    "Ann.md": "---\nid: ann\ntitle: Ann\nCity: Rome\n---\n",
    "Bo.md": "---\nid: bo\ntitle: Bo\nCity: Bern\n---\n",
    ".quimbel/property-defs.json": JSON.stringify({
      Amount: { type: "number" },
      Payer: { type: "reference", query: "type:note" },
    }),
    ".quimbel/saved-views.json": savedViewsFile("Bills", "Amount:>=100", {
      type: "table",
      sort: [{ key: "custom:Amount", dir: "asc" }],
      columns: [
        { key: "title" },
        { key: "custom:Amount", footer: "sum" },
        { key: "custom:Payer" },
        { key: "derived:city" },
      ],
      derivedColumns: { city: { kind: "lookup", path: ["Payer", "City"] } },
    }),
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Bills" }).click();
  // Keys of custom fields carry the prefix `custom:` in this view, whereas the table of
  // `openTasks` names them bare.
  const cell = (id: string, key: string) =>
    page.locator(".quimbel-search-data-row", { hasText: `Bill ${id}` }).locator(`[data-col-key="${key}"]`);
  // Joins the titles in row order, the total and the count into one value, so that a poll settles
  // only when all three agree.
  const shown = async () => [
    await page.locator('.quimbel-search-data-row [data-col-key="title"]').allInnerTexts(),
    await page.locator(".quimbel-search-footer-value").innerText(),
    await page.locator(".quimbel-search-count").innerText(),
  ];
  const setAmount = async (id: string, amount: string) => {
    await cell(id, "custom:Amount").click();
    await page.keyboard.type(amount);
    await page.keyboard.press("Enter");
  };
  const inPlace = ["Bill a", "Bill b", "Bill c"];
  await expect.poll(shown).toEqual([inPlace, "600", "3 results"]);
  await setAmount("a", "1,000");
  // 1,000 + 200 + 300 makes 1,500. The comma groups thousands here, while in `2,5` it marked the
  // decimals. Sorted anew, a would now stand last, yet it keeps its place while the table is in
  // use.
  await expect.poll(shown).toEqual([inPlace, "1,500", "3 results"]);
  await setAmount("b", "5");
  // 5 is below 100, so b no longer counts: 1,000 + 300 makes 1,300 from two results. Its row is
  // still shown, and the loop below goes on to edit it.
  await expect.poll(shown).toEqual([inPlace, "1,300", "2 results"]);
  for (const id of ["b", "c"]) {
    await cell(id, "custom:Payer").focus();
    await page.keyboard.press("Enter");
    await page.getByRole("option", { name: "Bo" }).waitFor();
    await page.keyboard.type("bo");
    await page.keyboard.press("Enter");
    // The city is looked up through Payer, so pointing the bill at Bo turns Rome into Bern
    // although the bill has no City of its own.
    await expect.poll(() => cell(id, "derived:city").innerText()).toBe("Bern");
  }
  // Read once instead of polled, because a poll would also accept rows that had moved for a moment
  // and come back.
  expect(await shown()).toEqual([inPlace, "1,300", "2 results"]);

  // The box that completes a task stands left of its first cell.
  await cell("c", "title").focus();
  await page.keyboard.press("ArrowLeft");
  await page.keyboard.press("Space");
  await expect.poll(() => application.read("c.md")).toContain("status: done");
  await page.keyboard.press("ArrowRight");
  await page.locator('[data-col-key="title"]:focus').waitFor();

  // Moving the focus to the file tree leaves the table. Now b drops out and the rest is sorted: c
  // with 300 before a with 1,000.
  await page.getByRole("treeitem", { name: "Ann" }).focus();
  await expect.poll(shown).toEqual([["Bill c", "Bill a"], "1,300", "2 results"]);
});

it("keeps the tags that were entered when Escape drops the next one, and no half-typed ones; Space ticks a box", async () => {
  const { page, cell, file } = await openTasks();
  await cell("Plan", "tags").focus();
  await page.keyboard.press("Enter");
  await page.keyboard.type("gar");
  // It is written whenever the typing rests.
  await file("Plan.md").toContain("tags: [a, gar]");
  // `gar` is already in the file but has not been entered as a tag, so the longer word must
  // replace it there instead of standing beside it.
  await page.keyboard.type("den");
  await page.getByRole("option", { name: 'Create "#garden"' }).waitFor();
  await page.keyboard.press("Enter");
  await page.keyboard.type("hal");
  await file("Plan.md").toContain("tags: [a, garden, hal]");
  // After both Escapes `hal` is gone from the file again, although it had been saved, while
  // `garden` stays because Enter had confirmed it.
  await page.keyboard.press("Escape");
  await page.keyboard.press("Escape");
  await file("Plan.md").toContain("tags: [a, garden]");
  // Plan.md starts without this field. The first Space writes `true`, and the second writes
  // `false` instead of removing the field.
  await cell("Plan", "Paid").focus();
  await page.keyboard.press("Space");
  await file("Plan.md").toContain("Paid: true");
  await page.keyboard.press("Space");
  await file("Plan.md").toContain("Paid: false");
});

it("loses nothing that is being typed into a table when that is left, or the window closes", async () => {
  const { application, page, cell, file } = await openTasks();
  await page.getByRole("button", { name: "New row" }).click();
  await page.keyboard.type("Water the beds");
  // Two Tabs lead from the title past tags to Hours, so the draft of the new row holds a value in
  // two cells when it is left.
  await page.keyboard.press("Tab");
  await page.keyboard.press("Tab");
  await page.keyboard.type("3");
  await page.getByRole("treeitem", { name: "Plan the garden" }).click();
  await page.locator(".cm-content", { hasText: "Text" }).waitFor();
  await page.getByRole("treeitem", { name: "My tasks" }).click();
  // Goes through `application.page` at each call, because after the restart the `page` taken at
  // the start may no longer be the current one.
  const title = () => application.page.getByLabel("Title of the new item");
  await expect.poll(() => title().inputValue()).toBe("Water the beds");
  // Puts the caret behind the restored text, so that the next words are appended to it.
  await title().press("End");
  await title().pressSequentially(" twice");
  // This file has no id yet.
  await cell("Foreign", "Trailer").click();
  await page.keyboard.type("Words");
  // Neither the cell nor the new row has been confirmed with Enter. The cell's text must reach its
  // file, and the row must come back as a draft.
  await application.restart();
  await file("Foreign.md").toContain("Trailer: Words");
  await expect.poll(() => title().inputValue()).toBe("Water the beds twice");
  await title().press("Enter");
  const row = application.page.locator(".quimbel-search-data-row", { hasText: "Water the beds twice" });
  // The 3 was typed before the table was left and before the restart, and has to arrive in the
  // finished row. `toContain` leaves room for decimals in how it is shown.
  await expect.poll(() => row.locator('[data-col-key="Hours"]').innerText()).toContain("3");
  expect(await title().count()).toBe(0);
});

it("edits a note in each of the groups that list it, and passes them with the keyboard", async () => {
  // Replacing the word in both spellings gives the id `Both` and the title `Both the garden`. The
  // Hours line turns into the three fields of `CLIENTS`.
  const { application, page, cell, file } = await openTasks({
    "Both.md": plan("x, y", "Text")
      .replace(/plan|Plan/g, "Both")
      .replace("Hours: 2", CLIENTS),
    "Ann.md": "---\nid: ann\ntitle: Ann Other\n---\n",
    "Bo.md": "---\nid: bo\ntitle: Bo\n---\n",
  });
  // Each value stands under its own heading, whatever it shows.
  await cell("Both", "Film").getByRole("button", { name: "Play video" }).waitFor();
  // Client stands right of the two columns with video addresses. If one of those took up more or
  // fewer cells than its heading, the left edges compared here would differ.
  const placeOf = async (name: string) =>
    (await page.locator(`${name}[data-col-key="Client"]`).first().boundingBox())?.x;
  expect(await placeOf("td")).toBe(await placeOf("th"));

  // References that another program has written are found by the titles that they show, and stay links.
  await expect.poll(() => cell("Both", "Client").innerText()).toBe("Ann Other");
  await page.getByRole("button", { name: "Search results" }).click();
  await page.keyboard.type("other");
  // Of the rows in the table only Both shows `other`, and only through the title of the linked
  // note; the link itself reads `Ann`.
  await expect.poll(() => page.locator(".quimbel-search-data-row").count()).toBe(1);
  await page.keyboard.press("Escape");
  await cell("Both", "Client").focus();
  await page.keyboard.press("Enter");
  await page.getByRole("option", { name: "Bo" }).waitFor();
  await page.keyboard.type("bo");
  await page.keyboard.press("Enter");
  // The chosen note is added behind the existing link, which keeps its written form.
  await file("Both.md").toMatch(/Client: \["\[\[Ann\]\]", "\[\[Bo\]\]"\]/);
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "Group", exact: true }).click();
  await page.getByRole("dialog", { name: "Group by" }).getByRole("button", { name: "Tags", exact: true }).click();
  const titles = cell("Both", "title");
  await expect.poll(() => titles.count()).toBe(2);
  // Edits the second of two rows that stand for the same note. The title must change in both, and
  // the file is renamed to match it.
  await titles.last().focus();
  await page.keyboard.press("Enter");
  await page.keyboard.press("End");
  await page.keyboard.type(" again");
  await page.keyboard.press("Enter");
  await file("Both the garden again.md").toContain("title: Both the garden again");
  await expect.poll(() => titles.allInnerTexts()).toEqual(Array(2).fill("Both the garden again"));

  await titles.first().focus();
  // Foreign.md has the tags x and y too, so either group has two rows. Starting at Both in x, the
  // arrows pass Foreign, then Both and Foreign in y. The group is read before each press, so the
  // start counts as the first entry.
  const groups: (string | undefined)[] = [];
  for (let step = 0; step < 4; step += 1) {
    groups.push(await page.evaluate(() => document.activeElement?.closest("tbody")?.dataset["groupKey"]));
    await page.keyboard.press("ArrowDown");
  }
  expect(groups).toEqual(["x", "x", "y", "y"]);

  // Another program puts the note into another group while its title is typed.
  await titles.first().focus();
  await page.keyboard.press("Enter");
  await page.keyboard.press("End");
  await page.keyboard.type(" and");
  const again = path.join(application.vault, "Both the garden again.md");
  // Works on the text as it was saved, so that only the tags differ. The replacement relies on
  // their being written exactly as `[x, y]`.
  await writeFile(again, (await readFile(again, "utf8")).replace("[x, y]", "[z]"));
  // A marker: it is written after the tags were changed, so its appearance in the tree suggests
  // that the earlier change has been noticed as well.
  await writeFile(path.join(application.vault, "Later.md"), "Text\n");
  await page.getByRole("treeitem", { name: "Later" }).waitFor();
  await page.keyboard.type(" again");
  await page.keyboard.press("Enter");
  // The open title cell must survive the move to group z: ` and` was typed before it, ` again`
  // after it, and the new tags stay.
  await file("Both the garden again and again.md").toContain("[z]");
  await expect.poll(() => titles.count()).toBe(1);
});

it("takes a new choice, and what is typed into cells while the choice or other rows arrive", async () => {
  const { application, page, cell, file } = await openTasks();
  await cell("Plan", "Stage").focus();
  // Types on without looking at the page, and `\n` presses Enter. The first text adds an option
  // that the list lacks, ArrowDown leads to the row of Foreign, and `Pla` is enough there to
  // choose `Planned`.
  await application.whileHostWaits(async () => {
    await page.keyboard.press("Enter");
    await page.keyboard.type("Half done\n");
    await page.keyboard.press("ArrowDown");
    await page.keyboard.type("\nPla\n");
  });
  await file("Plan.md").toContain("Stage: Half done");
  await file("Foreign.md").toContain("Stage: Planned");

  // The row stays as long as somebody works there, whatever becomes of its file.
  await cell("Foreign", "Hours").click();
  await page.keyboard.type("1");
  // Read just now, so that what was saved above is kept and only the type changes. As a note, the
  // file no longer matches `type:task`.
  const text = (await application.read("Foreign.md"))!;
  await writeFile(path.join(application.vault, "Foreign.md"), text.replace("type: task", "type: note"));
  await writeFile(path.join(application.vault, "New.md"), "---\ntype: task\n---\n");
  // The new row shows that the search has run again. The 2 typed next must still reach the open
  // cell and make 12 together with the 1.
  await cell("New", "title").waitFor();
  await page.keyboard.type("2");
  await page.keyboard.press("Enter");
  await file("Foreign.md").toContain("Hours: 12");
  // Taking the focus out of the table is what finally lets the row go.
  await page.getByRole("treeitem", { name: "New" }).focus();
  await cell("Foreign", "title").waitFor({ state: "detached" });
});

it("says that a table is exported once its file is saved, and not when the person has decided against it", async () => {
  const { page } = await openTasks();
  const exportTable = async () => {
    await page.getByRole("button", { name: "View options" }).click();
    await page.getByText("Export CSV").click();
  };
  // A screen reader hears it, too.
  const toast = (text: string) => page.locator(".quimbel-search-toast").getByText(text).waitFor();
  await exportTable();
  await toast("Exported 2 rows.");
  // The download behavior is set for the browser, not for a page, hence a session of its own.
  // Denying downloads plays the part of a person who cancels.
  const browser = await page.context().browser()!.newBrowserCDPSession();
  await browser.send("Browser.setDownloadBehavior", { behavior: "deny" });
  await exportTable();
  await toast("Export cancelled.");
  // Puts the setting back, in case the same browser serves further tests.
  await browser.send("Browser.setDownloadBehavior", { behavior: "default" });
});

/**
 * Sixty tasks, Job 0 to Job 59. With the two of `openTasks` that makes 62 rows: 50 on the first
 * page and 12 on the second.
 */
const jobs = Object.fromEntries(
  Array.from({ length: 60 }, (_, number) => `Job ${number}`).map((name) => [
    `Jobs/${name}.md`,
    `---\nid: ${name}\ntitle: ${name}\ntype: task\n---\n`,
  ]),
);

it("keeps what is selected on several pages while the search runs again", async () => {
  const { application, page } = await openTasks(jobs);
  await page.locator(".quimbel-search-data-row").first().click({ button: "right" });
  await page.getByRole("menuitem", { name: "Select", exact: true }).click();
  await page.getByRole("button", { name: "Page 2" }).click();
  await page.getByRole("button", { name: "Select Job 59" }).click();
  // The count reaches two only if the row chosen on the first page is still selected after turning
  // to the second.
  await page.getByText("2 files selected").waitFor();
  await page.getByRole("button", { name: "Select all 62" }).click();
  await page.getByText("62 files selected").waitFor();
  // Deleting one selected file must take just that one out of the selection, so 62 becomes 61.
  await rm(path.join(application.vault, "Jobs/Job 3.md"));
  await page.getByText("61 files selected").waitFor();
});

it("comes back to the page of a long table", async () => {
  const { page } = await openTasks(jobs);
  // Pressed by key, so that the focus is on the paging buttons, where it is expected again after
  // going back.
  await page.getByRole("button", { name: "Page 2" }).press("Enter");
  const summary = page.getByText("Showing 51–62 of 62");
  await summary.waitFor();
  // The keyboard goes on from there.
  await page.locator(".quimbel-search-pagination button:focus").waitFor();
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await summary.waitFor({ state: "detached" });
  await page.keyboard.press("Alt+ArrowLeft");
  await summary.waitFor();
  await page.locator(".quimbel-search-pagination button:focus").waitFor();

  // Who deletes rows by keys is at the next one.
  await page.locator('.quimbel-search-data-row [data-col-key="title"]').first().focus();
  // Selects the first two rows of the second page. Without them 60 remain, so the page still
  // exists and shows 51–60.
  await page.keyboard.press("Shift+ArrowDown");
  await page.getByRole("button", { name: "Delete", exact: true }).press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).press("Enter");
  await page.getByText("Showing 51–60 of 60").waitFor();
  await page.locator("td:focus").waitFor();
});

it("builds a filter from the keyboard, keeps it with the Saved View, and edits lists in notes", async () => {
  const { page, cell, file } = await openTasks({ "Ann.md": "---\nid: ann\ntitle: Ann Other\n---\n" });
  await page.getByRole("button", { name: "Filter" }).focus();
  await page.keyboard.press("Enter");
  await page.getByText("+ Add field comparison").focus();
  await page.keyboard.press("Enter");
  await page.keyboard.type("stat");
  // `stat` narrows the fields, and Enter takes the status. Of the two tasks only Foreign is done,
  // so Plan has to leave the table.
  await page.keyboard.press("Enter");
  await page.getByRole("checkbox", { name: "Done", exact: true }).focus();
  await page.keyboard.press("Space");
  await page.keyboard.press("Enter");
  await cell("Plan", "title").waitFor({ state: "detached" });
  await cell("Foreign", "title").waitFor();
  await file(".quimbel/saved-views.json").toContain('"done"');

  // A list in a note is edited by a press as well.
  await page.getByRole("treeitem", { name: "Plan the garden" }).click();
  await page.getByRole("textbox", { name: "Note text" }).press("Control+End");
  await page.keyboard.type("\n/search");
  // Until the command is offered, Enter could merely break the line.
  await page
    .getByRole("option", { name: /search/i })
    .first()
    .waitFor();
  await page.keyboard.press("Enter");
  // Ann.md is no task, so this row comes from the list in the note and not from the saved view.
  // Its cells have the same markup, which is why `cell` finds them.
  await cell("Ann Other", "tags").click();
  await page.keyboard.type(" #pressed ");
  await page.keyboard.press("Enter");
  await file("Ann.md").toContain("pressed");
});

it("shows in its cell what could not be written, until it can", async () => {
  const { application, page, cell, file } = await openTasks();
  // The bytes 0xff and 0xfe occur nowhere in valid UTF-8, so the file cannot be read as text and
  // the edit cannot be merged into it.
  const broken = Buffer.concat([Buffer.from(plan("a", "Text")), Buffer.from([0xff, 0xfe])]);
  await writeFile(path.join(application.vault, "Plan.md"), broken);
  await cell("Plan", "Hours").click();
  await page.keyboard.type("7");
  await page.keyboard.press("Enter");
  const retry = cell("Plan", "Hours").locator(".quimbel-search-unsaved");
  await retry.waitFor();
  expect(await cell("Plan", "Hours").innerText()).toContain("7");
  // Otherwise it might be written by itself before anybody asks.
  await application.whileHostWaits(async () => {
    await writeFile(path.join(application.vault, "Plan.md"), plan("a", "Whole again"));
    await retry.click();
    await page.getByRole("menuitem", { name: "Try again" }).click();
  });
  // The 7 must go into the file as it is now, with the new body, and not bring back the text that
  // stood there when it was typed.
  await file("Plan.md").toMatch(/Hours: 7[\s\S]*Whole again/);
  await retry.waitFor({ state: "detached" });
});

it("moves tasks by their handles, and shows the cell that the keys come to, also while a table is moved sideways", async () => {
  const task = (name: string) => `---\nid: ${name}\ntitle: Task ${name}\ntype: task\nstatus: todo\n---\n`;
  const { page, cell } = await openTasks({ "x.md": task("x"), "y.md": task("y"), "z.md": task("z") });
  await page.locator(".quimbel-search-table-scroll").evaluate((scroller) => scroller.scrollTo({ left: 200 }));
  const titles = () => page.locator('.quimbel-search-data-row [data-col-key="title"]').allInnerTexts();
  // Remembers the order before the drag. The row on top is the target, whichever it is.
  const [first = "", ...others] = await titles();
  await cell("Task z", "title").hover();
  const handle = page.locator(".quimbel-search-row-handle");
  await handle.hover();
  await page.mouse.down();
  const top = await cell(first, "title").boundingBox();
  // Drops just below the upper edge of the top row, so that the task lands before it. The steps
  // send moves along the way, as a drag by hand would.
  await page.mouse.move(top!.x + 20, top!.y + 2, { steps: 5 });
  await page.mouse.up();
  await expect.poll(titles).toEqual(["Task z", first, ...others.filter((title) => title !== "Task z")]);

  await cell("Task y", "Client").focus();
  // Asks what is drawn 2 pixels inside the left edge of the focused cell, at half its height. If
  // something covers the cell or it is scrolled out of view, the point belongs to another element
  // or to none.
  const isSeen = () =>
    page.evaluate(() => {
      const focused = document.activeElement!;
      const { left, top: above, height } = focused.getBoundingClientRect();
      return focused.contains(document.elementFromPoint(left + 2, above + height / 2));
    });
  // The columns left of Client, from right to left. The key also serves as the message of a failed
  // check.
  for (const key of ["Film", "Trailer", "Stage", "status", "Hours", "tags", "title"]) {
    await page.keyboard.press("ArrowLeft");
    await page.locator(`td[data-col-key="${key}"]:focus`).waitFor();
    expect(await isSeen(), key).toBe(true);
  }
});

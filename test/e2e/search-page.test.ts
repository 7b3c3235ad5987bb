/*
 * Drives the search page as a list and as a table, over vaults of generated task notes. The tests
 * go from a query to a note and back, and check that query, grouping and folding are still there.
 * Other steps change files on disk or press keys before results have arrived, to see that what is
 * shown or opened matches the latest state. openSearch comes first in each test, and titles reads
 * the rows that the table shows.
 */
import { rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { Application } from "./application";

const task = (at: number, header = "") =>
  `---\nid: t${at}\ntitle: Task ${at}\ntype: task\nstatus: ${at % 2 ? "todo" : "done"}\nSize: ${at}\n${header}---\nSailing to the island ${at}\n`;

async function openSearch({ page }: Application, query: string): Promise<void> {
  await page.getByText("No note selected").waitFor();
  await page.getByRole("button", { name: "Search", exact: true }).click();
  await page.getByRole("combobox", { name: "Search query" }).fill(query);
}

/**
 * Gives only the rows in sight, so at most one page of them, and none from a folded group.
 */
const titles = (page: Page) => page.locator('.quimbel-search-data-row > [data-col-key="title"]').allInnerTexts();

it("finds notes from the keyboard, opens them, and comes back to the same search", async () => {
  const application = await Application.visit({
    "Boat.md": task(1),
    "Plain.md": "An island without a header",
    "Home.md": "---\nid: home\ntitle: Home\n---\nHere",
  });
  const { page } = application;
  await openSearch(application, "island");
  const found = page.getByRole("listbox", { name: "Search results" }).getByRole("option");
  // Home.md lacks the word; Plain.md has it, and is found although it has no header.
  await expect.poll(() => found.count()).toBe(2);
  await expect.poll(() => found.first().innerText()).toContain("island");
  // The order of the results isn't taken for granted. The first ArrowDown goes to the first
  // result, so index 0 takes one press and index 1 two. Had Task 1 not been found, -1 would mean
  // no press at all, and the wait below would fail.
  const at = (await found.allInnerTexts()).findIndex((text) => text.includes("Task 1"));
  for (let step = 0; step <= at; step++) await page.keyboard.press("ArrowDown");
  await found.and(page.locator('[aria-selected="true"]')).filter({ hasText: "Task 1" }).waitFor();
  await page.keyboard.press("Enter");
  await page.getByRole("tab", { name: "Task 1" }).waitFor();
  await page.getByRole("button", { name: "Back", exact: true }).click();
  // Back has to bring the query with its results, not an empty search page.
  await expect.poll(() => found.count()).toBe(2);
  await found.filter({ hasText: "Task 1" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Open in new tab" }).waitFor();
  await page.keyboard.press("Escape");
  // A fault in the query is told, and nothing is lost of it.
  await page.getByRole("combobox", { name: "Search query" }).fill("(island");
  await page.getByText("Invalid query").waitFor();
});

it("opens what was asked for, however quickly the keys came", async () => {
  // "island" finds both tasks, while the longer "island 12" fits only Task 12. Opening Task 1
  // would mean that Enter used the older results.
  const application = await Application.visit({
    "Boat.md": task(1),
    "Ferry.md": task(12),
    "Plain.md": "A raft without a header",
  });
  const { page } = application;
  await openSearch(application, "island");
  await page.getByRole("listbox", { name: "Search results" }).getByRole("option").nth(1).waitFor();
  // All of it comes before the window has looked for the longer query.
  await page.evaluate(async () => {
    // Types at the cursor of the focused field. Awaiting a resolved promise lets observers of the
    // field run, but no timer and no answer from outside, so both keys arrive while the old
    // results are still shown.
    document.execCommand("insertText", false, " 12");
    // The field observes its text.
    await Promise.resolve();
    for (const key of ["ArrowDown", "Enter"]) {
      document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
    }
  });
  await page.getByRole("tab", { name: "Task 12" }).waitFor();

  // A file that gets its id before it opens.
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await page.getByRole("combobox", { name: "Search query" }).fill("raft");
  await page.getByRole("option", { name: /raft/ }).waitFor();
  // The keys and the text come while the file is still being opened, and none of the text may be
  // lost.
  await application.whileHostWaits(async () => {
    for (const key of ["ArrowDown", "Enter"]) await page.keyboard.press(key);
    await page.keyboard.type("Now: ");
  });
  // The file began with "A raft", so the line break that is asked for before "Now:" means that a
  // header now stands above it.
  await expect.poll(() => application.read("Plain.md")).toMatch(/\nNow: A raft without a header$/);
});

it("shows a query as a table whose pages and groups follow the files", async () => {
  const files = Object.fromEntries(
    Array.from({ length: 400 }, (_, at) => [`Tasks/Task ${at}.md`, task(at, "tags: [sea]\n")]),
  );
  const application = await Application.visit(files);
  const { page, vault } = application;
  await openSearch(application, "type:task status:todo");
  await page.getByRole("radio", { name: "Table" }).click();
  await page.getByText("Showing 1–50 of 200").waitFor();
  // A tag of a row searches for it, and Back returns to the table.
  await page.locator(".md-tag-pill").first().click();
  await expect.poll(() => page.getByRole("combobox", { name: "Search query" }).innerText()).toBe("#sea");
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await page.getByText("Showing 1–50 of 200").waitFor();

  // 1001 is odd, so this file matches too and becomes number 201. Only the first "Task 1001", the
  // one in the title, is replaced.
  await writeFile(path.join(vault, "New.md"), task(1001).replace("Task 1001", "From elsewhere"));
  await page.getByText("of 201").waitFor();
  await page.getByRole("button", { name: "Page 5" }).click();
  // Four pages hold 200 rows, which leaves one for the fifth.
  await expect.poll(async () => (await titles(page)).length).toBe(1);
  // What isn't there any more leads back to the last page there is.
  await rm(path.join(vault, "New.md"));
  await page.getByText("Showing 151–200 of 200").waitFor();

  await page.getByRole("button", { name: "Group", exact: true }).click();
  await page.getByRole("button", { name: "Status", exact: true }).click();
  await page.locator(".quimbel-search-group-header").getByText("Todo").waitFor();
  // Whoever looks at a note comes back to the table as they had arranged it.
  await page.locator('td[data-col-key="title"]').first().click();
  await page.getByRole("textbox", { name: "Note text" }).waitFor();
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await page.locator(".quimbel-search-group-header").getByText("Todo").click();
  // With the one group folded no row is left, which also shows that the grouping outlived the
  // visit to the note.
  await expect.poll(() => titles(page)).toEqual([]);

  // There is one query, wherever it is changed.
  await page.getByRole("button", { name: "View options" }).click();
  await page.getByRole("button", { name: "Edit search query" }).click();
  await page.getByRole("dialog").getByRole("combobox").fill("type:task Size:8");
  await page.getByRole("button", { name: "Apply" }).click();
  await expect.poll(() => titles(page)).toEqual(["Task 8"]);
  expect(await page.getByRole("combobox", { name: "Search query" }).innerText()).toBe("type:task Size:8");
});

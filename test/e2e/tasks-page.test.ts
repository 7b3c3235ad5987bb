/*
 * Drives the page that lists tasks, mostly by keyboard, and checks the result in the vault's
 * files. The tests open it through one helper, then arrange its table, edit cells, create tasks
 * and turn a task into a template. Keys go to whatever has the focus, so the steps wait for the
 * expected element to be focused, or for a message or row to appear, before they type on.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * The lines go into the front matter as they are, so several properties can be passed with line
 * breaks between them.
 */
const task = (id: string, title: string, lines: string) =>
  `---\nid: ${id}\ntype: task\ntitle: ${title}\n${lines}\n---\nText\n`;
/**
 * The single quotes make this a YAML string that contains JSON. Without them YAML would read the
 * braces as a mapping.
 */
const repeat = `repeat: '{"enabled":true,"frequency":"yearly","start":"2020-02-01","end":{"type":"never"}}'`;

/**
 * The shortcut is pressed once the Files panel is there, since a key pressed before the
 * application listens would be lost.
 */
async function openTasks(files: Record<string, string>) {
  const application = await Application.visit(files);
  await application.page.getByRole("complementary", { name: "Files" }).waitFor();
  await application.page.keyboard.press("Alt+Shift+T");
  return application;
}

it("keeps how it is arranged: the sort for all devices, widths for this one", async () => {
  const application = await openTasks({ "A.md": task("a", "A", "status: todo") });
  // A function rather than a constant, so that the page is looked up at each call. The width is
  // measured again after the restart, when another page may be in its place.
  const title = () => application.page.locator('th[data-col-key="title"]');
  const handle = title().locator(".quimbel-search-col-resize-handle");
  // The table is drawn anew once its rows are there.
  await application.page.locator('tr[data-id="a"] [data-col-key="title"]:focus').waitFor();
  const { width, ...place } = (await title().boundingBox())!;
  await handle.hover();
  await application.page.mouse.down();
  // The pointer ends 90 pixels right of the old edge. The check asks for more than 60, which
  // leaves room for where on the handle the drag began.
  await application.page.mouse.move(place.x + width + 90, place.y + 5, { steps: 3 });
  await application.page.mouse.up();
  const widthNow = async () => (await title().boundingBox())?.width ?? 0;
  await expect.poll(widthNow).toBeGreaterThan(width + 60);
  const wide = await widthNow();
  // Read once the new width shows: resizing alone has not created the file that sync would carry
  // to other devices.
  expect(await application.read(".quimbel/tasks-view.json")).toBeNull();

  await application.page.getByRole("button", { name: "Sort (3)" }).click();
  await application.page.getByRole("button", { name: "Add sort level" }).click();
  await application.page.keyboard.press("Escape");
  const stored = () => application.read(".quimbel/tasks-view.json");
  // Until the file exists, the empty object gives undefined instead of an error, and polling goes
  // on.
  await expect.poll(async () => JSON.parse((await stored()) ?? "{}").views?.[0].sort.length).toBe(4);
  expect(await stored()).not.toMatch(/activeView|width/i);

  await application.restart();
  await application.page.getByRole("button", { name: "Sort (4)" }).waitFor();
  // The width survives the restart although the stored view does not mention it.
  await expect.poll(widthNow).toBe(wide);
});

it("writes, dates, moves and finishes tasks without the mouse", async () => {
  const application = await openTasks({
    "Tax.md": task("t", "Tax", `status: todo\ndue: 2090-02-01\ntags: [home]\n${repeat}`),
  });
  const { page } = application;
  const { keyboard } = page;
  const focused = (selector: string) => page.locator(`${selector}:focus`).waitFor();
  await focused('tr[data-id="t"] [data-col-key="title"]');
  // Three steps to the right lead from the title to the due date, and Enter opens the cell for
  // editing.
  for (const key of ["ArrowRight", "ArrowRight", "ArrowRight", "Enter"]) await keyboard.press(key);
  await focused('tr[data-id="t"] input');
  // The digits fill the date field in the order month, day, year: 03, 15 and 2090 become
  // 2090-03-15.
  await keyboard.type("03152090");
  await keyboard.press("Enter");
  await expect.poll(() => application.read("Tax.md")).toContain("due: 2090-03-15");

  // Enter has to give the focus back to the cell. The next arrow key would otherwise act inside
  // the field.
  await focused('tr[data-id="t"] [data-col-key="due"]');
  for (const key of ["ArrowRight", "Enter"]) await keyboard.press(key);
  await focused('tr[data-id="t"] .cm-content');
  await keyboard.type("money ");
  await keyboard.press("Enter");
  await expect.poll(() => application.read("Tax.md")).toMatch(/tags: \[home, money\]/);

  await focused('tr[data-id="t"] [data-col-key="tags"]');
  await keyboard.press("ArrowLeft");
  await focused('tr[data-id="t"] [data-col-key="due"]');
  // Until then, Tab leads from cell to cell.
  await keyboard.press("Escape");
  await keyboard.press("Shift+Tab");
  await focused('[aria-label="Done: Tax"]');
  await keyboard.press("Space");
  await expect.poll(() => application.read("Tax.md")).toMatch(/status: todo\ndue: 2091-/);

  // A long list may have it on another page.
  await page.locator('[data-search-control="new"]').click();
  await page.getByRole("dialog").getByPlaceholder("Title").fill("Sweep");
  await keyboard.press("Enter");
  await page.getByText("“Sweep” was created.").waitFor();

  await keyboard.press("ControlOrMeta+T");
  await page.getByRole("dialog").getByPlaceholder("Title").waitFor();
  await keyboard.type("Buy bread");
  await keyboard.press("Enter");
  await expect.poll(() => application.read("tasks/Buy bread.md")).toContain("type: task");
});

it("takes one title after the other, from the first task on", async () => {
  const application = await openTasks({});
  const { keyboard } = application.page;
  await application.page.getByRole("button", { name: "New row" }).click();
  // The line shows what the task gets unless somebody chooses otherwise.
  const priority = application.page.getByRole("combobox", { name: "Priority" });
  await expect.poll(() => priority.inputValue()).toBe("medium");
  // Nothing is clicked between the two titles, so after Enter the line has to be empty and focused
  // again for the second one.
  for (const title of ["Bread", "Milk"]) {
    await keyboard.type(title);
    await keyboard.press("Enter");
    await application.page.getByText(`“${title}” was created.`).waitFor();
    await application.page.locator(`.tasks-search-view tr[data-id]`, { hasText: title }).waitFor();
  }
  await expect.poll(() => application.read("tasks/Milk.md")).toContain("type: task");
});

it("passes over templates, of which only the search knows", async () => {
  // Both dates lie in the past, so a task with these lines is overdue and its reminder is due at
  // once, unless it is a template.
  const late = "status: todo\ndue: 2020-01-02\nremindAt: 2020-01-02T09:00";
  const application = await openTasks({
    "Call.md": task("call", "Call", late),
    "Report.md": task("report", "Report", `template: true\n${late}`),
    "Card.md": "---\nid: card\ntype: flashcard\ntemplate: true\nfront: apple\n---\n",
  });
  const { page } = application;
  const row = (id: string) => page.locator(`tr[data-id="${id}"]`);
  // This wait comes first because count does not wait: in a table that is still empty, the check
  // for no report row would pass without proving anything.
  await row("call").waitFor();
  await page.getByRole("button", { name: /^Tasks.*1 overdue/ }).waitFor();
  expect(await row("report").count()).toBe(0);
  await page.getByText("2 Jan, 9:00").waitFor();
  expect(await page.getByRole("button", { name: /^Flashcards.*due/ }).count()).toBe(0);

  // The file is changed on disk, past the application, which has to notice it and take away both
  // the row and the reminder.
  await writeFile(path.join(application.vault, "Call.md"), task("call", "Call", `template: true\n${late}`));
  await row("call").waitFor({ state: "detached" });
  await page.getByText("2 Jan, 9:00").waitFor({ state: "detached" });
  await page.keyboard.press("Control+Shift+F");
  await page.getByRole("combobox", { name: "Search query" }).fill("type:task");
  // Call and Report are both templates by now, and the search still finds the two of them.
  await expect.poll(() => page.getByRole("listbox", { name: "Search results" }).getByRole("option").count()).toBe(2);
});

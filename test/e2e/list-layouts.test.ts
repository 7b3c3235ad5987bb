/*
 * Drives the built-up application in a browser page and checks what its board, tag menu and notes
 * list leave behind in the vault. The board tests begin with a stored view put beside the notes by
 * openVault, act through the tree and the cards, and then read the notes' files back. Writes come
 * some time after the act that causes them, so the checks on files poll until the text is there. A
 * step that depends on an earlier write waits for that write first, except where the overlap
 * itself is being tried.
 */
import { expect, it } from "vitest";
import { Application, type ApplicationOptions } from "./application";

/**
 * The tags go between brackets unquoted, so "home, garden" becomes two tags. Extra header lines
 * must bring their own line break, because the closing dashes follow directly: "start:
 * 2030-01-07\n" is right, and without the break the dashes would join the date.
 */
const task = (id: string, title: string, status: string, tags = "home", header = "") =>
  `---\nid: ${id}\ntitle: ${title}\ntype: task\nstatus: ${status}\ntags: [${tags}]\n${header}---\nSome words.\n`;

/**
 * The group must serialise to exactly {"key":"status"}, because openVault looks for that text.
 * laterOption is there to be found again, untouched, after the view has been renamed and sorted.
 */
const board = {
  id: "board",
  name: "Board",
  type: "board",
  columns: [{ key: "title", visible: true }],
  sort: [],
  filter: [],
  group: { key: "status" },
  options: { cardProperties: ["tags"], laterOption: { kept: true } },
};

const savedViews = JSON.stringify({
  __schema: 7,
  tasks: {
    kind: "saved-view",
    version: 1,
    id: "tasks",
    name: "My tasks",
    parent: { kind: "folder", path: "" },
    config: {
      query: "type:task",
      filterPresets: [],
      activeView: "board",
      views: [board],
      defaultTemplate: null,
      laterMember: [1, 2],
    },
    defaultPresentationId: "board",
    created: "2026-01-01T00:00:00.000Z",
    updated: "2026-01-01T00:00:00.000Z",
  },
});

/**
 * The grouping is changed in the serialised text, which works because JSON.stringify puts in no
 * spaces. With "start", {"key":"status"} becomes {"key":"start"}; with the default the text stays
 * as it was. If the board's group were written with another member, nothing would match and the
 * view would silently stay grouped by status.
 */
async function openVault(files: ApplicationOptions["files"], groupBy = "status") {
  const views = savedViews.replace('{"key":"status"}', JSON.stringify({ key: groupBy }));
  // The views come after the spread, so they win over a file of the same path given by the caller.
  const application = await Application.visit({ ...files, ".quimbel/saved-views.json": views });
  // Names match as parts of a text, so titles within one vault must not contain each other. Both
  // helpers hold on to the page of this moment; after a restart, ask application.page again.
  const item = (name: string) => application.page.getByRole("treeitem", { name });
  const card = (title: string) => application.page.locator(".quimbel-search-card", { hasText: title });
  return { application, page: application.page, item, card };
}

it("moves cards between columns while one of the notes is being typed in, and loses neither", async () => {
  const { application, page, item, card } = await openVault({
    "Paint.md": task("paint", "Paint the fence", "todo"),
    "Call.md": task("call", "Call the plumber", "todo"),
  });
  await item("My tasks").click();
  await card("Call the plumber").dragTo(page.locator('[data-group-key="in-progress"] .quimbel-search-board-card-list'));
  // The column receives a card although no note had that status at the start. Waiting for the file
  // here keeps this first move apart from the overlapping writes below.
  await expect.poll(() => application.read("Call.md")).toContain("status: in-progress");

  await item("Paint the fence").click();
  const text = page.locator(".cm-content", { hasText: "Some words." });
  await text.waitFor();
  // The split keeps the note's editor on screen when the board is opened next, so that one note
  // can be changed from both sides.
  await page.getByRole("tab", { name: "Paint the fence" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Split Right" }).click();
  await item("My tasks").click();
  await card("Paint the fence").waitFor();
  await text.click();
  await page.keyboard.press("Control+End");
  await page.keyboard.type("Typed before. ");
  // No wait stands between the typing and this move, so the typed words may still be unsaved when
  // the status changes. Focus is set without a click, and the keys then take the card one column
  // to the right.
  await card("Paint the fence").getByRole("link", { name: "Paint the fence" }).focus();
  await page.keyboard.press("Control+Shift+ArrowRight");
  await text.click();
  await page.keyboard.press("Control+End");
  await page.keyboard.type("Typed after.");
  await expect
    .poll(() => application.read("Paint.md"))
    .toMatch(/status: in-progress[\s\S]*Typed before\. Typed after\./);
});

it("moves cards from day to day, and offers no column where a card can't go", async () => {
  const { application, page, item, card } = await openVault(
    {
      "Paint.md": task("paint", "Paint the fence", "todo", "home", "start: 2030-01-05T09:30\n"),
      "Call.md": task("call", "Call the plumber", "todo", "home", "start: 2030-01-07\n"),
    },
    "start",
  );
  await item("My tasks").click();
  // Call.md starts on the day aimed at, and has no time of its own. The dragged note must change
  // its day and keep its hour: 2030-01-05T09:30 becomes 2030-01-07T09:30.
  await card("Paint the fence").dragTo(page.locator('[data-group-key="2030-01-07"] .quimbel-search-board-card-list'));
  await expect.poll(() => application.read("Paint.md")).toContain("start: 2030-01-07T09:30");

  await page.getByRole("button", { name: "Group", exact: true }).click();
  await page.getByRole("button", { name: "Type", exact: true }).click();
  // Counting doesn't wait, so the new column has to be there first; otherwise the cards of the old
  // grouping could be counted.
  await page.locator('[data-group-key="task"]').waitFor();
  expect(await page.locator("[data-card-draggable]").count()).toBe(0);
});

it("leaves a long column where it is when a card is dragged out of it", async () => {
  // Titles run from "Bed 100" to "Bed 219". With three digits throughout, none is part of another
  // and their order as text is their order as numbers. The title is also the id and the file name,
  // which lets a card's data-id be turned into a path further down.
  const beds = Array.from({ length: 120 }, (_, index) => `Bed ${index + 100}`);
  const files = Object.fromEntries(beds.map((title) => [`Beds/${title}.md`, task(title, title, "todo")]));
  const { application, page, item } = await openVault(files);
  await item("My tasks").click();
  const list = page.locator('[data-group-key="todo"] .quimbel-search-board-card-list');
  // The wheel turns whatever lies under the pointer, so the pointer must be over the list first.
  await list.hover();
  await page.mouse.wheel(0, 5000);
  // Gives the cards whose upper edge lies within the list's box, from top to bottom. A card cut
  // off at the top is left out, one cut off at the bottom counts. It runs in the page and returns
  // plain ids and positions, since elements can't be handed back.
  const inView = () =>
    list.evaluate((element) => {
      const { top, bottom } = element.getBoundingClientRect();
      return [...element.querySelectorAll<HTMLElement>(".quimbel-search-card:has([role=link])")]
        .map((card) => ({ id: card.dataset["id"]!, top: card.getBoundingClientRect().top }))
        .filter((card) => card.top >= top && card.top < bottom);
    });
  await expect.poll(async () => (await inView()).length).toBeGreaterThan(2);
  // The second card is dragged so that the first can serve as a mark: the gap opens below it, and
  // it has no reason to move.
  const [first, second] = await inView();
  await list
    .locator(`[data-id="${second!.id}"]`)
    .dragTo(page.locator('[data-group-key="in-progress"] .quimbel-search-board-card-list'));
  await expect.poll(() => application.read(`Beds/${second!.id}.md`)).toContain("status: in-progress");
  // The file may change before the list is drawn again. Measuring waits until the card has left,
  // or the old picture would be compared with itself.
  await expect.poll(async () => (await inView()).some(({ id }) => id === second!.id)).toBe(false);
  const [still] = await inView();
  expect(still!.id).toBe(first!.id);
  // Positions are in pixels, and a shift up counts like a shift down.
  expect(Math.abs(still!.top - first!.top)).toBeLessThan(10);
});

it("takes the next card while the one before it is still being written", async () => {
  const { application, page, item, card } = await openVault({ "Paint.md": task("paint", "Paint the fence", "todo") });
  await item("My tasks").click();
  await page.getByRole("button", { name: "New card in Todo" }).press("Enter");
  await page.getByRole("textbox", { name: "Title" }).fill("Water the beans");
  // A typed line break is a press of Enter, so this run finishes the first card and goes on to the
  // next without looking at the page. Both cards are awaited only after the run, when the host has
  // been let go.
  await application.whileHostWaits(() => page.keyboard.type("\n\nCut the hedge\n"));
  await card("Water the beans").waitFor();
  await card("Cut the hedge").waitFor();
});

it("keeps what a later version wrote into a Saved View, through a new name, quick changes and a restart", async () => {
  const { application, page, item } = await openVault({ "Paint.md": task("paint", "Paint the fence", "todo") });
  await item("My tasks").click();
  await page.locator(".saved-view-title").fill("To do");
  await page.keyboard.press("Enter");
  await item("To do").waitFor();
  await page.getByRole("button", { name: "Sort" }).click();
  await page.getByText("+ Add sort level").click();
  const direction = page.locator(".quimbel-search-sort-dir");
  await direction.click();
  await direction.click();
  await direction.click();
  // A file that isn't there reads as an empty object.
  const stored = async () => JSON.parse((await application.read(".quimbel/saved-views.json")) ?? "{}");
  await expect.poll(async () => (await stored()).tasks.config.views[0].sort).toMatchObject([{ dir: "desc" }]);
  // Members not named here may differ, but arrays must match in length, so exactly one view may be
  // left.
  expect(await stored()).toMatchObject({
    __schema: 7,
    tasks: { name: "To do", config: { laterMember: [1, 2], views: [{ options: { laterOption: { kept: true } } }] } },
  });
  await application.restart();
  await application.page.getByRole("treeitem", { name: "To do" }).click();
  await application.page.locator(".quimbel-search-card", { hasText: "Paint the fence" }).waitFor();
});

it("changes the tags of several notes at once and takes that back; folders remember how their notes are listed", async () => {
  const { application, page, item } = await openVault({
    "House/Paint.md": task("paint", "Paint the fence", "todo", "home, garden"),
    "House/Call.md": task("call", "Call the plumber", "todo"),
    "Work/Report.md": task("report", "Write the report", "todo"),
  });
  await item("House").click();
  await item("Paint the fence").click();
  await item("Call the plumber").click({ modifiers: ["Control"] });
  await item("Call the plumber").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Tags… (2 files)" }).click();
  await page.getByRole("searchbox", { name: "Search or create tags" }).fill("spring");
  // The first ticks the new tag, the second makes it.
  for (const key of ["Enter", "Enter"]) await page.keyboard.press(key);
  // Cuts out the tags whether they are written on one line or over several: it takes text without
  // a colon up to the next key or the closing dashes. From "tags: [home]\n---" it gives "tags:
  // [home]". Without this, a word in the note's text could pass for a tag.
  const tagsOf = async (file: string) => /tags:[^:]*(?=\n\w+:|\n---)/.exec((await application.read(file)) ?? "")?.[0];
  await expect.poll(() => tagsOf("House/Call.md")).toMatch(/home[\s\S]*spring/);
  await expect.poll(() => tagsOf("House/Paint.md")).toMatch(/home[\s\S]*garden[\s\S]*spring/);
  // One press must take back both notes, and take away no more than the new tag.
  await page.getByRole("button", { name: "Undo" }).click();
  for (const file of ["House/Call.md", "House/Paint.md"]) {
    await expect.poll(() => tagsOf(file)).not.toContain("spring");
    expect(await tagsOf(file)).toContain("home");
  }
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "Show notes list" }).click();
  await item("House").click();
  const list = page.locator("#navigator-pane");
  const titles = () => list.locator(".quimbel-search-list-title").allInnerTexts();
  await expect.poll(async () => (await titles()).length).toBe(2);
  await list.getByRole("button", { name: "Remember layout for this folder" }).click();
  // Another folder is shown in between, so that House has to be opened afresh with what was
  // remembered for it.
  await item("Work").click();
  await expect.poll(titles).toEqual(["Write the report"]);
  await item("House").click();
  await expect.poll(async () => (await titles()).length).toBe(2);

  // The list is gone through by arrows: each note shows in passing, and the keys stay in the list.
  const [first = "", second = ""] = await titles();
  await list.locator(".quimbel-search-list-title").first().focus();
  for (const [key, title] of [
    ["ArrowDown", second],
    ["ArrowUp", first],
  ] as const) {
    await page.keyboard.press(key);
    await page.getByRole("tab", { name: title, selected: true }).waitFor();
    // A note that opens could still pull the focus to itself a moment after its tab is selected.
    // The pause gives that time to happen before the focus is checked.
    await page.waitForTimeout(300);
    expect(await list.locator(":focus").innerText()).toBe(title);
  }
  await page.keyboard.press("Enter");
  await page.locator(".cm-content:focus").waitFor();
});

// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import type { PageContext } from "../../ui/records/workspace/page-context";
import type { TrashEntry } from "../../ui/vault/data-layer/operations/history";
import { describeEntry, formatAge, titleOf } from "./entry-text";
import { mount, TrashPage } from "./index";
import { joinCopies } from "./joined-copies";

/**
 * Calls to vi.mock are moved above the imports, so their factories can use only what is hoisted as
 * well.
 */
const data = vi.hoisted(() => ({
  listTrash: vi.fn(),
  onVaultChange: vi.fn((_: (event: unknown) => void) => () => {}),
}));
vi.mock("../../ui/shell/workspace-vault", () => ({
  // Both ways to the vault give the same object, so a test that sets up listTrash reaches the page
  // whichever way it asks.
  openVaultData: () => data,
  // Calls the listener at once, as if the vault were open already.
  whenVaultOpens: (listener: (vault: typeof data) => () => void) => listener(data),
}));
vi.mock("../../ui/vault/data-layer/workspace-scope", () => ({ requireVaultData: () => data }));

const MINUTE = 60_000;
const DAY = 1440 * MINUTE;

// Ages are rounded down to whole units: 23.9 hours are still 23, 13 days are one week, and 59 days
// are one month.
it.each([
  [1.5 * MINUTE, "just now"],
  [2.5 * MINUTE, "2 min ago"],
  [90 * MINUTE, "1 hour ago"],
  [23.9 * 60 * MINUTE, "23 hours ago"],
  [DAY, "yesterday"],
  [6 * DAY, "6 days ago"],
  [13 * DAY, "1 week ago"],
  [59 * DAY, "1 month ago"],
  [800 * DAY, "2 years ago"],
])("tells an age of %d ms", (age, text) => expect(formatAge(age)).toBe(text));

it("tells of a copy how large it is", () => {
  // With deletedAt at 1 and the present at ten days plus 1, the age is exactly ten days, which
  // reads as one week.
  const copy: TrashEntry = { kind: "sync-trash", originalPath: "a.pdf", size: 2_048_000, deletedAt: 1 };
  expect(describeEntry(copy, 10 * DAY + 1)).toBe("Removed by sync · 2.0 MB · 1 week ago");
  // Only the cause differs from the line above: a copy that somebody deleted is no longer put down
  // to sync.
  expect(describeEntry({ ...copy, cause: "deleted" }, 10 * DAY + 1)).toBe("Deleted file · 2.0 MB · 1 week ago");
});

it("names the type of a deleted note as it is named elsewhere", () => {
  expect(describeEntry({ kind: "note-trash", type: "task", deletedAt: 1 }, DAY + 1)).toBe(
    "Deleted note · Task · yesterday",
  );
});

// Covers three sources of a name: a fixed one for settings files, the entry's title where it has
// one, and otherwise the file name.
it.each([
  [".quimbel/favourites.json", undefined, "Settings: Favourites"],
  [".quimbel/tag-registry.json", undefined, "Settings: Tags"],
  ["Sketch.ink.json", "Sketch", "Sketch"],
  ["a.pdf", undefined, "a.pdf"],
])("calls a copy of %s what people know", (originalPath, title, name) =>
  expect(titleOf({ kind: "sync-trash", originalPath, ...(title && { title }) })).toBe(name),
);

const entry = (name: string): TrashEntry => ({ kind: "note-trash", trashFilename: name, title: name, type: "note" });
const rows = () => [...document.querySelectorAll(".trash-row-title")].map((title) => title.textContent);
const status = () => document.querySelector(".trash-status")?.textContent;
let page: TrashPage | undefined;

/**
 * Opens a page with three notes, where each test decides how a restore behaves.
 */
async function open(restoreTrashEntry: (entry: TrashEntry) => Promise<string>): Promise<void> {
  page = new TrashPage(document.body, () => ({
    listTrash: async () => [entry("a"), entry("b"), entry("c")],
    restoreTrashEntry,
    // Null means that no file would be replaced, so no question comes between the click and the
    // restore.
    whatRestoreReplaces: async () => null,
  }));
  await page.load();
}
// Also runs after a test that has destroyed the page itself, so destroy has to bear a second call.
afterEach(() => page?.destroy());

it("restores what is selected one after another, and keeps what can't be restored", async () => {
  let running = 0;
  const restored: string[] = [];
  await open(async ({ title = "" }) => {
    // Two restores at the same time would raise the count to 2 here.
    expect(++running).toBe(1);
    // Gives way once, so that a second restore would have the chance to start before this one
    // ends.
    await null;
    // Has to come before the throw, or the failure of b would leave the count at 1 and c would
    // fail too.
    running -= 1;
    if (title === "b") throw new Error("no room");
    restored.push(title);
    return title;
  });
  for (const check of document.querySelectorAll<HTMLInputElement>(".trash-row-check")) check.click();
  const bulk = document.querySelector<HTMLButtonElement>(".trash-bulk-restore")!;
  expect(bulk.textContent).toBe("Bulk restore (3)");
  bulk.click();
  // Read in the same turn as the click: the button must be disabled before the first restore has
  // ended.
  expect(bulk).toMatchObject({ textContent: "Restoring 3…", disabled: true });
  await expect.poll(status).toBe("Restore failed for b: no room");
  // The failure of b doesn't stop c. Only b keeps its row, and with no selection left the bulk
  // button is hidden.
  expect([restored, rows(), bulk.hidden]).toEqual([["a", "c"], ["b"], true]);
});

it("restores nothing more once that is cancelled, and says how far it came", async () => {
  const restored: string[] = [];
  await open(async ({ title = "" }) => {
    restored.push(title);
    // Presses Cancel from inside the first restore. That one still ends and counts, so the status
    // says 1 of 3, and b and c are never asked for.
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Cancel")!.click();
    return title;
  });
  for (const check of document.querySelectorAll<HTMLInputElement>(".trash-row-check")) check.click();
  document.querySelector<HTMLButtonElement>(".trash-bulk-restore")!.click();
  await expect.poll(status).toBe("Restored 1 of 3 items, then stopped.");
  expect([restored, rows()]).toEqual([["a"], ["b", "c"]]);
});

it("goes on restoring when the page is closed, and still says what failed", async () => {
  const restored: string[] = [];
  await open(async ({ title = "" }) => {
    // Closes the page in the middle of the first restore, and again in each later one. The rest of
    // the selection must still be worked off.
    page?.destroy();
    await null;
    if (title === "b") throw new Error("no room");
    restored.push(title);
    return title;
  });
  for (const check of document.querySelectorAll<HTMLInputElement>(".trash-row-check")) check.click();
  document.querySelector<HTMLButtonElement>(".trash-bulk-restore")!.click();
  // The page's own status line is gone by now, so the failure has to be told outside the page.
  const toast = () => document.querySelector(".quimbel-toast-message")?.textContent;
  await expect.poll(toast).toBe("Restore failed for b: no room");
  expect(restored).toEqual(["a", "c"]);
});

it("restores an entry once, however often it is asked", async () => {
  const asked: string[] = [];
  // Replaced as soon as the restore is called, because a promise runs its executor at once.
  let finish = () => {};
  await open(({ title = "" }) => {
    asked.push(title);
    return new Promise((resolve) => {
      finish = () => resolve(title);
    });
  });
  const button = document.querySelector<HTMLButtonElement>(".trash-row button")!;
  button.click();
  // The first restore is still pending here, so this click falls into a running one and must not
  // ask again.
  button.click();
  // Counts on the click itself having called the restore. Otherwise this would still be the empty
  // function, and the row would never go.
  finish();
  await expect.poll(rows).toEqual(["b", "c"]);
  expect(asked).toEqual(["a"]);
});

it("says where a note is that only had its History", async () => {
  page = new TrashPage(document.body, () => ({
    // This entry has an id but no file name in the trash, so the test also covers a row whose key
    // is made without one.
    listTrash: async () => [{ kind: "orphan-version", id: "n", title: "Plan", type: "note" }, entry("a")],
    restoreTrashEntry: async () => "inbox/Plan.md",
    whatRestoreReplaces: async () => null,
  }));
  await page.load();
  // The row is found by its key, which contains the kind of the entry.
  document.querySelector<HTMLButtonElement>('.trash-row[data-key*="orphan"] button')!.click();
  // The path in the message is what the restore returned, not anything the entry held.
  await expect.poll(status).toBe("Restored as inbox/Plan.md.");
});

it("shows what one change replaced in several notes as one, and brings it back as one", async () => {
  const copy = (path: string, deletedAt = 5): TrashEntry => ({
    kind: "sync-trash",
    trashFilename: path,
    originalPath: path,
    cause: "replaced",
    deletedAt,
  });
  const restored: (readonly [string | undefined, number | undefined])[] = [];
  page = new TrashPage(document.body, () => ({
    // Four entries share the time 5, but p.png is no Markdown file and stays alone, and b.md has
    // another time. That leaves a.md, c.md and d.md as one item.
    listTrash: async () => [copy("a.md"), copy("b.md", 4), copy("c.md"), copy("p.png"), copy("d.md")],
    async restoreTrashEntry({ originalPath = "" }, keptAt) {
      // Fails the last one of the joined item, to show that the others come back all the same.
      if (originalPath === "d.md") throw new Error("no room");
      restored.push([originalPath, keptAt]);
      return originalPath;
    },
    whatRestoreReplaces: async () => null,
  }));
  await page.load();
  expect(rows()).toEqual(["a.md and 2 others", "b.md", "p.png"]);
  document.querySelector<HTMLButtonElement>(".trash-row button")!.click();
  // What failed stays in the place of the joined item, now under its own name.
  await expect.poll(rows).toEqual(["d.md", "b.md", "p.png"]);
  expect(restored.map(([path]) => path)).toEqual(["a.md", "c.md"]);
  // Both restores of one item must be given the same second argument. The value itself doesn't
  // matter here.
  expect(restored[0]![1]).toBe(restored[1]![1]);
});

it("names no report of a question that somebody has answered, unless they deleted it themselves", () => {
  const report: TrashEntry = { kind: "sync-trash", originalPath: "Plan.sync-conflict.md" };
  const note: TrashEntry = { kind: "sync-trash", originalPath: "Plan.md" };
  // The first two reports drop out, one without a cause and one replaced. The third stays because
  // its cause is "deleted", and Plan.md because it is no report.
  const listed = joinCopies([report, { ...report, cause: "replaced" }, { ...report, cause: "deleted" }, note]);
  // Matches in part only, since the joined items also carry a list of others.
  expect(listed).toMatchObject([{ cause: "deleted" }, note]);
});

it("asks before files that nobody deleted get an older text, and leaves alone what was written since", async () => {
  const copy = (path: string): TrashEntry => ({
    kind: "sync-trash",
    trashFilename: path,
    originalPath: path,
    cause: "replaced",
    deletedAt: 5,
  });
  const restored: string[] = [];
  page = new TrashPage(document.body, () => ({
    // All three have the same time and are Markdown, so they form one item with one button and
    // lead to one question.
    listTrash: async () => [copy("a.md"), copy("b.md"), copy("c.md")],
    async restoreTrashEntry({ originalPath = "" }) {
      restored.push(originalPath);
      return originalPath;
    },
    // Each file exists, and only b.md was written in since. So a.md and c.md need consent, and
    // b.md is left out.
    whatRestoreReplaces: async ({ originalPath: path = "" }) => ({ path, isWrittenSince: path === "b.md" }),
  }));
  await page.load();
  const answer = async (name: string) => {
    // Takes the last button of that name in the document, because the dialog's buttons come after
    // those of the page.
    const button = () => [...document.querySelectorAll("button")].findLast(({ textContent }) => textContent === name);
    document.querySelector<HTMLButtonElement>(".trash-row button")!.click();
    // The question appears only after the lookups for all three entries, so it has to be waited
    // for.
    await expect.poll(() => document.querySelector(".trash-question")).not.toBeNull();
    // Read before the answer is given, as the dialog is gone afterwards.
    const question = document.querySelector(".trash-question")!.textContent;
    button()!.click();
    return question;
  };
  expect(await answer("Cancel")).toMatch(/a\.md.*c\.md.*written in since.*b\.md/);
  // After Cancel the row must become usable again. The second round would otherwise click a
  // disabled button.
  await expect.poll(() => document.querySelector<HTMLButtonElement>(".trash-row button")!.disabled).toBe(false);
  expect(restored).toEqual([]);
  await answer("Bring back the older text");
  // b.md was not restored, so it stays in the trash.
  await expect.poll(rows).toEqual(["b.md"]);
  expect(restored).toEqual(["a.md", "c.md"]);
});

it("moves no row under the pointer until that is elsewhere", async () => {
  // Plays the part of the vault: a restore really removes the name, so a later read no longer
  // lists it.
  let left = ["a", "b", "c"];
  page = new TrashPage(document.body, () => ({
    listTrash: async () => left.map(entry),
    async restoreTrashEntry({ title = "" }) {
      left = left.filter((name) => name !== title);
      return title;
    },
    whatRestoreReplaces: async () => null,
  }));
  await page.load();
  const list = document.querySelector(".trash-list")!;
  const labels = () => [...document.querySelectorAll(".trash-row button")].map(({ textContent }) => textContent);
  list.dispatchEvent(new Event("pointerenter"));
  document.querySelector<HTMLButtonElement>(".trash-row button")!.click();
  // The restored row stays and only its button changes, so that a second click can't hit the row
  // that would have moved up.
  await expect.poll(labels).toEqual(["Restored", "Restore", "Restore"]);
  // Even a fresh read, which no longer has a, must not take the row away while the pointer is over
  // the list.
  await page.load();
  expect(rows()).toEqual(["a", "b", "c"]);
  list.dispatchEvent(new Event("pointerleave"));
  // Checked without waiting: the held back change is shown as soon as the pointer leaves.
  expect(rows()).toEqual(["b", "c"]);
});

it("doesn't show again what is restored while the list is being read", async () => {
  let finishReading = () => {};
  // Undefined for the first load, which therefore runs through. The second load waits on the
  // promise set below.
  let reading: Promise<void> | undefined;
  page = new TrashPage(document.body, () => ({
    async listTrash() {
      await reading;
      // Still lists a after its restore, like a read that began earlier and brings an outdated
      // result.
      return [entry("a"), entry("b")];
    },
    restoreTrashEntry: async ({ title = "" }) => title,
    whatRestoreReplaces: async () => null,
  }));
  await page.load();
  reading = new Promise((resolve) => {
    finishReading = resolve;
  });
  const loaded = page.load();
  // Restores a while the second read hangs. Its late result must not bring the row back.
  document.querySelector<HTMLButtonElement>(".trash-row button")!.click();
  await expect.poll(rows).toEqual(["b"]);
  finishReading();
  await loaded;
  expect(rows()).toEqual(["b"]);
});

it("shows a note whose deletion ends while the trash is read for the first time", async () => {
  // The first read finds nothing and each later one finds the note, so the row can only come from
  // a second read.
  data.listTrash.mockResolvedValueOnce([]).mockResolvedValue([entry("late")]);
  // The cast stands for a context with just these two members.
  const mounting = mount(document.body, { setTitle() {}, onNavigate: () => () => {} } as unknown as PageContext);
  // Runs before mount has finished, so the change arrives during the first read. It reaches only
  // listeners that mount has registered by then.
  for (const [listener] of data.onVaultChange.mock.calls) listener({ changes: [{ kind: "deleted" }], files: [] });
  const instance = await mounting;
  await expect.poll(rows).toEqual(["late"]);
  instance.destroy?.();
});

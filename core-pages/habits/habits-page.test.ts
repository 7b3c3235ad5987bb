// @vitest-environment happy-dom
import Sortable, { type SortableEvent } from "sortablejs";
import { expect, it, vi } from "vitest";
import { localDateKey } from "../../ui/records/routines/completion-inputs";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { showHabitCompletionDialog } from "../../ui/routines/dialogs/completion-dialog";
import { editHabitById } from "../../ui/routines/dialogs/edit-habit";
import { watchNotes } from "../../ui/routines/watch-notes";
import { openTestVault } from "../../ui/vault/data-layer/test-vault";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { moveHabitToGroup, writeHabitValues } from "./bulk-edits";
import { HabitsPage } from "./habits-page";

// The text in the file is changed after the page is built and without going through the data
// layer. The dialog can therefore show "Early, and late" just because checkIn reads the day again
// when it is pressed, instead of taking it from the model that the card was drawn from.
it("edits a check-in as the note tells it, also while the index is behind", async () => {
  // The schedule gets the machine's own time zone, and vault and page both go by Date.now, so
  // localDateKey and the cell marked data-today mean the same day.
  const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  const schedule = JSON.stringify({ version: 1, kind: "daily", timezone, start: "2020-01-01", pausedUntil: null });
  const note = `---\nid: h\ntype: habit\ntitle: Read\nstatus: active\nhabitSchedule: ${schedule}\n---\n\nWhy.\n`;
  const { data, fs, text } = await openTestVault({ "Read.md": note }, { now: Date.now, personalVaultIdentity: "v" });
  await data.editHabitOccurrence("h", { date: localDateKey(Date.now()), status: "completed", note: "Early" });
  const container = document.body.appendChild(document.createElement("div"));
  const page = new HabitsPage(container, {} as PageContext, data as unknown as VaultDataLayer);
  fs.put("Read.md", (await text("Read.md"))!.replace("Early", "Early, and late"));
  const today = await vi.waitUntil(() => container.querySelector<HTMLElement>(".habit-strip [data-today]"));
  today.click();
  const field = await vi.waitUntil(() => document.querySelector<HTMLTextAreaElement>(".habit-dialog textarea"));
  expect(field.value).toBe("Early, and late");
  page.destroy();
  await data.shutdown();
});

// What is in kept is spread over the occurrence. Neither case has a value of its own, so the 5
// that is expected at the end has to come from the quantity of the target.
it.each([
  [
    "a skipped day that was done after all",
    { status: "skipped", target: { mode: "atLeast", quantity: 5, unit: "km" } },
  ],
  ["a day that was done before check-ins had amounts", { status: "completed", legacyVersion: 1 }],
] as const)("takes %s for one that reached its target", async (_, kept) => {
  const time = "2026-05-01T08:00:00.000Z";
  const target = { mode: "atLeast", quantity: 5, unit: "km" } as const;
  const occurrence = { id: "h", date: "2026-05-01", createdAt: time, updatedAt: time, ...kept };
  // Not awaited here, since the promise settles when the dialog is answered, and that takes the
  // two presses below.
  const answer = showHabitCompletionDialog({ habit: {} as never, occurrence, target, title: "", save: async () => {} });
  // The order matters: "Done" sets the status, then "Save" answers with it. The tests share one
  // document and don't clear it, so findLast takes the button of the dialog that was opened last.
  for (const name of ["Done", "Save"]) {
    [...document.querySelectorAll("button")].findLast(({ textContent }) => textContent === name)!.click();
  }
  expect(await answer).toMatchObject({ status: "completed", value: 5 });
});

// No pointer is moved here. The test calls the onStart and onEnd that the page gave to Sortable,
// which is enough to set and clear the flag that holds back render.
it("leaves a card in the hand of whoever drags it while its habit changes elsewhere", async () => {
  const note = "---\nid: h\ntype: habit\ntitle: Read\n---\nWhy.\n";
  const { data } = await openTestVault({ "Read.md": note }, { personalVaultIdentity: "v" });
  const container = document.body.appendChild(document.createElement("div"));
  const page = new HabitsPage(container, {} as PageContext, data as unknown as VaultDataLayer);
  const card = await vi.waitUntil(() => container.querySelector<HTMLElement>(".habit-card"));
  const list = card.parentElement!;
  // A render that goes through destroys the Sortable of a list and makes a new one. Finding this
  // same instance later proves that nothing was drawn in between.
  const drag = Sortable.get(list)!;
  const event = { from: list, to: list, item: card } as SortableEvent;
  drag.options.onStart?.(event);
  const heard = vi.fn();
  const stop = watchNotes(data, "habit", heard);
  await data.update("h", { title: "Read more" });
  // The first call brings the habits as they are, a later one the new title. Without this wait,
  // the check below could pass before the change had been reported.
  await vi.waitUntil(() => heard.mock.calls.length > 1);
  expect([Sortable.get(list) === drag, card.isConnected]).toEqual([true, true]);
  // The card lies in the list it came from, so no habit is moved. The drop still ends in a render,
  // and that one brings the title that was held back.
  drag.options.onEnd?.(event);
  await vi.waitUntil(() => container.textContent.includes("Read more"));
  stop();
  page.destroy();
  await data.shutdown();
});

// Without grouping, the lists of both tabs have the key "", so they share one stored order.
// Dropping "c", alone in the archive, must not push "b" and "a" out of that order or turn them
// round.
it("keeps the order of habits that aren't shown while others are dragged", async () => {
  const note = (id: string, status: string) =>
    `---\nid: ${id}\ntype: habit\ntitle: ${id}\nstatus: ${status}\n---\nWhy.\n`;
  const { data } = await openTestVault(
    { "a.md": note("a", "active"), "b.md": note("b", "active"), "c.md": note("c", "archived") },
    { personalVaultIdentity: "order" },
  );
  const container = document.body.appendChild(document.createElement("div"));
  const page = new HabitsPage(container, {} as PageContext, data as unknown as VaultDataLayer);
  const shown = () =>
    [...container.querySelectorAll<HTMLElement>(".habit-card")].map(({ dataset }) => dataset["habit"]);
  // Does by hand what Sortable does in a browser: it puts the card first in its list, then reports
  // the end of the drag. The page reads the new order from the elements.
  const drop = (id: string) => {
    const item = container.querySelector<HTMLElement>(`[data-habit="${id}"]`)!;
    const list = item.parentElement!;
    list.prepend(item);
    Sortable.get(list)!.options.onEnd?.({ from: list, to: list, item } as SortableEvent);
  };
  const open = (tab: string) => container.querySelector<HTMLElement>(`[role="tab"][value="${tab}"]`)!.click();
  await vi.waitUntil(() => shown().length === 2);
  drop("b");
  open("archived");
  await vi.waitUntil(() => shown().join() === "c");
  drop("c");
  open("active");
  await vi.waitUntil(() => shown().length === 2);
  expect(shown()).toEqual(["b", "a"]);
  page.destroy();
  await data.shutdown();
});

// The form is opened while pausedUntil is still null, and the pause is written before it is saved.
// Saving may change the target to 5 but must not put the old null back.
it("leaves a habit resting that was paused elsewhere while somebody changed its target", async () => {
  const schedule = { version: 1, kind: "daily", timezone: "UTC", start: "2020-01-01", pausedUntil: null };
  const note = `---\nid: h\ntype: habit\ntitle: Run\nhabitQuantity: 1\nhabitSchedule: ${JSON.stringify(schedule)}\n---\nWhy.\n`;
  const { data } = await openTestVault({ "Run.md": note });
  const edited = editHabitById(data as unknown as VaultDataLayer, "h", "test");
  await data.pauseHabitUntil("h", "2999-01-01");
  const quantity = document.querySelector<HTMLInputElement>('[data-testid="habit-schedule-card"] [step="any"]')!;
  // Set without an input event, so the 5 arrives just if the form reads its field when the button
  // is pressed.
  quantity.value = "5";
  document.querySelector<HTMLElement>('[data-testid="habit-schedule-card"] .kit-button--primary')!.click();
  expect(await edited).toMatchObject({ pausedUntil: "2999-01-01" });
  expect(data.getFile("h")).toMatchObject({ habitPausedUntil: "2999-01-01", habitTarget: { quantity: 5 } });
  await data.shutdown();
});

// The set in the last argument names the properties whose values are added to those present. So
// "calm" stays beside "spring", while "low" gives way to "high". The missing "gone" is reported
// and doesn't keep "Run" after it from being written.
it("adds tags to several habits, and gives them back what they had", async () => {
  const note = (id: string, more: string) => `---\nid: ${id}\ntype: habit\ntitle: ${id}\n${more}---\nWhy.\n`;
  const { data, text } = await openTestVault({
    "Read.md": note("Read", "tags: [calm]\npriority: low\n"),
    "Run.md": note("Run", ""),
  });
  const values = { tags: ["spring"], priority: "high" };
  const { failed, undo } = await writeHabitValues(data, ["Read", "gone", "Run"], values, new Set(["tags"]));
  expect(failed).toEqual(["gone"]);
  expect(await text("Read.md")).toMatch(/tags: \[calm, spring\]\npriority: high/);
  expect(await text("Run.md")).toMatch(/tags: \[spring\]/);
  expect(await undo()).toEqual([]);
  expect(await text("Read.md")).toMatch(/tags: \[calm\]\npriority: low/);
  expect(await text("Run.md")).not.toMatch(/tags|priority/);
  // The same write again, but now "Run" is changed before the undo. Undo takes out the "spring" it
  // had added, leaves "theirs", and leaves "critical" because that is no longer the "high" it
  // wrote. onKeep tells that something stayed.
  const again = await writeHabitValues(data, ["Read", "Run"], values, new Set(["tags"]));
  await data.update("Run", { tags: ["spring", "theirs"], priority: "critical" });
  const onKeep = vi.fn();
  await again.undo(onKeep);
  expect(onKeep).toHaveBeenCalledOnce();
  expect(await text("Read.md")).toMatch(/tags: \[calm\]\npriority: low/);
  expect(await text("Run.md")).toMatch(/tags: \[theirs\]\npriority: critical/);
  await data.shutdown();
});

// A group by folder moves the file, and "__empty__" stands for the top folder. A group by property
// changes one value in place: "body" becomes "work", "mind" stays, and so does the path.
it.each([
  ["subdir", { from: "Old", to: "New" }, "New/Read.md", "areas: [body, mind]"],
  ["subdir", { from: "Old", to: "__empty__" }, "Read.md", "areas: [body, mind]"],
  ["custom:areas", { from: "body", to: "work" }, "Old/Read.md", "areas: [work, mind]"],
])("takes a habit into another group: %s %o", async (field, groups, path, areas) => {
  const note = "---\nid: h\ntype: habit\ntitle: Read\nareas: [body, mind]\n---\nWhy.\n";
  const { data, text } = await openTestVault({ "Old/Read.md": note, "New/Other.md": "Other\n" });
  await moveHabitToGroup(data, "h", field, groups, {});
  expect(await text(path)).toContain(areas);
  // The folder is told by the path alone, so moving must not leave a property of that name in the
  // note.
  expect(await text(path)).not.toContain("subdir");
  await data.shutdown();
});

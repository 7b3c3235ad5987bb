/*
 * Runs a task through an open test vault and checks what a change leaves in the note's header, in
 * the recorded occurrences and in the answer to the caller. Each test opens a vault with one
 * `Water.md` whose id is `a`, changes it through `vault.data`, and reads the result back from the
 * data layer or the file's text. Record and note are stored one after the other, so failed writes,
 * dates set back, undoing and restored versions must leave the two in agreement. Where `done` is
 * used, its index follows the order of the completions.
 */
import { afterEach, expect, it } from "vitest";
import type { DoneTaskOccurrence } from "../operations/tasks";
import { openTestVault, type TestVault } from "../test-vault";

let vault: TestVault;
afterEach(() => vault.data.shutdown());

/**
 * The series has two days, 1 and 2 May, so the second counted completion ends it. `later` is none
 * of the members that a completion sets; it is there to see that rewriting the rule keeps it.
 */
const rule = { enabled: true, frequency: "daily", start: "2026-05-01", end: { type: "count", count: 2 }, later: 1 };
const note = (lines: string) => `---\nid: a\ntype: task\ntitle: Water\n${lines}\n---\n\nText\n`;
const repeat = `repeat: ${JSON.stringify(rule)}`;

it("moves a repeating task on with each completion, and ends it with the last one", async () => {
  vault = await openTestVault({ "Water.md": note(`status: in-progress\ndue: 2026-05-01\n${repeat}`) });
  const { data } = vault;
  // Count 2 allows one more day after 1 May, so the answer names 2 May and the series goes on.
  expect(await data.completeTaskOccurrence("a")).toEqual({ nextDue: "2026-05-02", seriesEnded: false });
  expect(await data.get("a")).toMatchObject({ status: "todo", due: "2026-05-02", content: "Text\n" });
  expect(await vault.text("Water.md")).toContain('"later":1');
  expect(await data.completeTaskOccurrence("a")).toEqual({ nextDue: null, seriesEnded: true });
  // The last completion has no next date to write, so `due` keeps the day that was done.
  expect(await data.get("a")).toMatchObject({ status: "done", due: "2026-05-02" });
  // Ending the series stored the rule with `enabled: false`, which no longer passes as a rule to
  // complete.
  await expect(data.completeTaskOccurrence("a")).rejects.toThrow("requires an enabled, valid repeat rule");
  expect(await data.listTaskOccurrences("a")).toMatchObject([
    { due: "2026-05-02", statusBeforeReset: "todo" },
    { due: "2026-05-01", statusBeforeReset: "in-progress" },
  ]);
});

it("finishes a completion after which the note couldn't be written", async () => {
  vault = await openTestVault({ "Water.md": note(`status: todo\ndue: 2026-05-01\n${repeat}`) });
  const { data, fs } = vault;
  // Lets the record be stored and then fails the write of the note, which touches the versions
  // folder. That leaves an occurrence that is recorded while the header still has the old date.
  fs.beforeStep = ({ path }) => {
    if (path.startsWith(".quimbel/versions")) throw new Error("The disk is full.");
  };
  await expect(data.completeTaskOccurrence("a")).rejects.toThrow("The disk is full.");
  fs.beforeStep = null;
  // The record of 1 May exists, but the rule doesn't count that day yet. The plain plan therefore
  // applies, and the date moves on as if the first attempt had not been made.
  expect(await data.completeTaskOccurrence("a")).toEqual({ nextDue: "2026-05-02", seriesEnded: false });
});

it("moves a task on again whose date was set back, and counts no day of it twice", async () => {
  const done: DoneTaskOccurrence[] = [];
  vault = await openTestVault(
    { "Water.md": note(`status: todo\ndue: 2026-05-01\n${repeat}`) },
    { onTaskOccurrenceDone: (occurrence) => void done.push(occurrence) },
  );
  const { data } = vault;
  await data.completeTaskOccurrence("a");
  // The rule still has count 1 and 1 May as completed, while the date points to that same day
  // again.
  await data.update("a", { due: "2026-05-01" });
  await expect(done[0]!.undo(), "the person has chosen another date since").rejects.toThrow("changed since");
  // Counting 1 May twice would bring the count to 2 and end the series here. It stays at 1, so 2
  // May is still to come.
  expect(await data.completeTaskOccurrence("a")).toEqual({ nextDue: "2026-05-02", seriesEnded: false });
  expect(await data.listTaskOccurrences("a")).toHaveLength(1);
  // Takes back the repeated completion only. The header returns to count 1 with 1 May completed,
  // so the next completion of that day again adds nothing to the count.
  await done[1]!.undo();
  expect(await data.get("a")).toMatchObject({ status: "todo", due: "2026-05-01" });
  await data.completeTaskOccurrence("a");
  expect(await data.completeTaskOccurrence("a")).toEqual({ nextDue: null, seriesEnded: true });
});

it("has an occurrence to do again once its completion is undone", async () => {
  vault = await openTestVault({ "Water.md": note(`status: todo\ndue: 2026-05-01\n${repeat}`) });
  const { data } = vault;
  await data.completeTaskOccurrence("a", { source: "ai-7" });
  // The version kept under this source holds the text from before the completion, as the restored
  // date below shows.
  const before = (await data.getVersions("a")).find(({ source }) => source === "ai-7");
  await data.restoreVersion("a", before!.filename, "with-records");
  expect(await data.get("a")).toMatchObject({ status: "todo", due: "2026-05-01" });
  expect(await data.listTaskOccurrences("a")).toEqual([]);
  expect(await data.completeTaskOccurrence("a")).toEqual({ nextDue: "2026-05-02", seriesEnded: false });
  // The default source proves that this is a new record: the removed one was made by "ai-7".
  expect(await data.listTaskOccurrences("a")).toMatchObject([{ completedByDevice: "task-complete-occurrence" }]);
});

it("takes a completion back with all that it changed, unless the task has moved on", async () => {
  const done: DoneTaskOccurrence[] = [];
  const header = "status: in-progress\ndue: 2026-05-01\nremindAt: 2026-05-01T08:00";
  vault = await openTestVault(
    { "Water.md": note(`${header}\n${repeat}`) },
    { onTaskOccurrenceDone: (occurrence) => void done.push(occurrence) },
  );
  const { data } = vault;
  await data.completeTaskOccurrence("a");
  expect(await vault.text("Water.md"), "the next occurrence has no old reminder").not.toContain("remindAt");
  // Edits outside the date and the rule's progress don't stand in the way of undoing, and the new
  // body survives it.
  await data.update("a", { title: "Water" }, "More text\n");
  await done[0]!.undo();
  expect(await vault.text("Water.md")).toContain("remindAt: 2026-05-01T08:00");
  expect(await data.get("a")).toMatchObject({ status: "in-progress", due: "2026-05-01", content: "More text\n" });
  expect(await data.listTaskOccurrences("a")).toEqual([]);

  await data.completeTaskOccurrence("a");
  await data.completeTaskOccurrence("a");
  // The date can't tell the two completions apart, since the last one left it at 2 May. The higher
  // count and the later completed day refuse this undo.
  await expect(done[1]!.undo()).rejects.toThrow("changed since");
  await done[2]!.undo();
  expect(await data.get("a")).toMatchObject({ status: "todo", due: "2026-05-02" });
  // Undoing the second completion removes the record of 2 May and leaves that of 1 May.
  expect(await data.listTaskOccurrences("a")).toMatchObject([{ due: "2026-05-01" }]);
});

it("keeps the time at which a repeating task is due, and moves on also when it is done days ahead", async () => {
  const done: DoneTaskOccurrence[] = [];
  const daily = `repeat: ${JSON.stringify({ ...rule, end: { type: "never" } })}`;
  vault = await openTestVault(
    { "Water.md": note(`status: todo\ndue: 2999-05-01T17:00\n${daily}`) },
    { onTaskOccurrenceDone: (occurrence) => void done.push(occurrence) },
  );
  const { data } = vault;
  // The next day is counted from the due date, not from today. The answer has the bare day,
  // whereas the header gets the time as well.
  expect(await data.completeTaskOccurrence("a")).toEqual({ nextDue: "2999-05-02", seriesEnded: false });
  expect(await data.get("a")).toMatchObject({ due: "2999-05-02T17:00" });
  await done[0]!.undo();
  expect(await data.get("a")).toMatchObject({ due: "2999-05-01T17:00" });
  expect(await data.listTaskOccurrences("a")).toEqual([]);
});

it("takes sound rules only, and none to end the series", async () => {
  vault = await openTestVault({ "Water.md": note("status: todo") });
  const { data, text } = vault;
  await data.updateTaskRepeat("a", rule);
  expect(await text("Water.md")).toContain('"frequency":"daily"');
  // A switched-off rule is refused, so a series is taken away with null instead.
  await expect(data.updateTaskRepeat("a", { ...rule, enabled: false })).rejects.toThrow("Invalid repeat rule");
  await data.updateTaskRepeat("a", null);
  expect(await text("Water.md")).not.toContain("repeat");
});

const asMap = `repeat:
  version: 1
  enabled: true
  frequency: weekly # on Fridays
  weekdays:
    - FR
  start: '2026-05-01'
  end:
    type: count
    count: 3`;

it.each([
  ["with lines of its own", asMap, asMap],
  ["with times for days", asMap.replace("'2026-05-01'", "2026-05-01T00:00:00.000Z"), "repeat:\n"],
  [
    "in braces",
    "repeat: {version: 1, enabled: true, frequency: weekly, weekdays: [FR], start: 2026-05-01}",
    "repeat: {",
  ],
])("moves a task on whose rule another program has written as a map %s", async (_, written, kept) => {
  vault = await openTestVault({ "Water.md": note(`status: todo\ndue: 2999-05-03\n${written}`) });
  const { data, text } = vault;
  // The weekly rule is recognized inside the map, but the map's own `start` must not turn into a
  // start date of the note.
  expect(data.getFile("a")).toMatchObject({ isRecurring: true, repeatFrequency: "weekly" });
  expect(data.getFile("a")?.start).toBeUndefined();
  // 3 May 2999 is a Friday, so the following one is 10 May. Two completions stay below the count
  // of three, and the form in braces has no end.
  expect(await data.completeTaskOccurrence("a")).toEqual({ nextDue: "2999-05-10", seriesEnded: false });
  expect(await data.completeTaskOccurrence("a")).toMatchObject({ seriesEnded: false });
  // In the first case the lines survive word for word, with the remark on Fridays, although two
  // completions were written into the rule.
  expect(await text("Water.md")).toContain(kept);
});

it("puts a new rule in the place of one that another program wrote as a map, whose keys become no properties", async () => {
  vault = await openTestVault({
    "Water.md": note("repeat:\n  start: 2020-01-01\n  every: day\n  private: true\nsize: 2"),
  });
  const { data, text } = vault;
  await data.updateTaskRepeat("a", rule);
  // The old map stays readable as comment lines above the new rule. The `s` flag lets `.*` run
  // across the lines between them.
  expect(await text("Water.md")).toMatch(/\n# repeat:\n# {3}start: 2020-01-01\n.*\nrepeat: .*daily/s);
  expect(await text("Water.md")).not.toMatch(/^(start|every):/m);
  expect(await data.get("a")).toMatchObject({ customProperties: { size: 2 } });
  // `private` is the exception among the nested keys: the note still counts as private.
  expect(data.getFile("a")).toMatchObject({ private: true });
});

/*
 * Checks the commands for flashcards and habits by what they leave in the note's file and in its
 * record. Each test opens its own vault from the fixtures below, and those about pauses set the
 * clock as well, because first and last days of a pause follow from today. A thread through many
 * of them is that text and schedule keys which the commands do not know have to survive.
 */
import { afterEach, expect, it } from "vitest";
import { openTestVault, type TestVault } from "../test-vault";

let vault: TestVault;
afterEach(() => vault.data.shutdown());

/**
 * `later` stands for a key that the schedule code does not know: it has to stay in the file,
 * though the parsed schedule leaves it out.
 */
const schedule = { version: 1, kind: "daily", timezone: "UTC", start: "2026-04-01", pausedUntil: null, later: "kept" };
/**
 * The odd spacing, the comment and the entry that is no record would all be lost if the log were
 * parsed and written anew.
 */
const log = [
  "```quimbel-habit-completions",
  "items:",
  "  - date: 2026-04-28",
  "    status: completed",
  "    updatedAt: 2026-04-28T08:00:00.000Z",
  "    mood:   fine   # by hand",
  "  - I was ill in between.",
  "```",
].join("\n");
const habit = `---\nid: h\ntype: habit\ntitle: Read\nstatus: active\nhabitQuantity: 2\nhabitSchedule: ${JSON.stringify(schedule)}\n---\n\nWhy.\n\n${log}\n`;
const card = "---\nid: c\ntype: flashcard\ntitle: der Baum\nfront: der Baum\nback: tree\n---\n\n";

it("writes how well a card was known, and adds to what its note holds", async () => {
  vault = await openTestVault({ "Card.md": `${card}Mine.\n`, "Read.md": habit });
  const { data, text, versions } = vault;
  // Below the range, above it, and inside it but not a whole number.
  for (const rating of [0, 5, 2.5]) {
    await expect(data.reviewFlashcard("c", rating)).rejects.toThrow(`requires a rating of 1..4, got ${rating}`);
  }
  const first = await data.reviewFlashcard("c", 3, { now: "2026-05-01T10:00:00Z" });
  const second = await data.reviewFlashcard("c", 4, { now: "2026-05-01T10:20:00Z" });
  expect([first.reps, second.reps, second.state]).toEqual([1, 2, "review"]);
  // ISO dates sort as text in the order of time, so comparing strings is enough.
  expect(second.due > "2026-05-01").toBe(true);
  const written = await text("Card.md");
  expect(written).toContain(`due: ${second.due}`);
  // Both reviews share one heading below the user's own text, in the order they were made, and the
  // `$` lets nothing follow them.
  expect(written).toMatch(/Mine\.\n\n## Reviews\n\n- .*: good, .*\n- .*: easy, .*\n$/);
  // Reviews leave no versions in the note's history.
  expect(await versions("c")).toEqual([]);
  await expect(data.reviewFlashcard("h", 3)).rejects.toThrow("reviewFlashcard requires a flashcard note");
});

it("checks a habit in, and leaves every other line of its log as it is", async () => {
  vault = await openTestVault({ "Read.md": habit, "Card.md": card });
  const { data, text } = vault;
  const { record } = await data.editHabitOccurrence("h", { date: "2026-05-01", status: "completed", note: "Good" });
  // The call names no value; the 2 is the note's `habitQuantity`.
  expect(record).toMatchObject({ date: "2026-05-01", value: 2, note: "Good" });
  // Leaves out the opening fence, "items:" and the closing fence, so the five lines of the two
  // entries are looked for one by one.
  for (const line of log.split("\n").slice(2, -1)) expect(await text("Read.md")).toContain(line);
  // `previousDate` moves the entry: 1 May is gone afterwards and 30 April has taken its place, so
  // two dates are listed and not three.
  await data.editHabitOccurrence("h", { previousDate: "2026-05-01", date: "2026-04-30", status: "skipped" });
  expect((await data.listHabitCompletions("h")).map(({ date }) => date).sort()).toEqual(["2026-04-28", "2026-04-30"]);
  // The entry of 28 April lies before the range, which leaves one.
  expect(await data.listHabitOccurrences("h", { from: "2026-04-29", to: "2026-05-02" })).toHaveLength(1);
  expect(await data.clearHabitOccurrence("h", "2026-04-30")).toEqual({ cleared: true });
  // Clearing a day that has no entry is no error; the result tells the difference.
  expect(await data.clearHabitOccurrence("h", "2026-04-30")).toEqual({ cleared: false });
  // With the added entry gone, the log is the same text as at the start.
  expect(await text("Read.md")).toContain(log);
  await expect(data.clearHabitOccurrence("c", "2026-04-30")).rejects.toThrow("Habit command requires a habit note");
});

it("changes schedule, target and rest, and refuses a pause without an end", async () => {
  vault = await openTestVault({ "Read.md": habit });
  const { data, text } = vault;
  const meta = () => data.getDerivedReadableMetaById("h");
  await data.updateHabitTarget("h", { mode: "atLeast", quantity: 30, unit: "min" });
  expect(meta()?.habitTarget).toEqual({ mode: "atLeast", quantity: 30, unit: "min" });
  await data.updateHabitTarget("h", { mode: "doneOnly", quantity: null, unit: "" });
  // A target without an amount removes both properties instead of writing empty ones.
  expect(await text("Read.md")).not.toMatch(/habitQuantity|habitUnit/);

  await expect(data.pauseHabitUntil("h", "")).rejects.toThrow("pausedUntil must be a date");
  await data.pauseHabitUntil("h", "2026-06-01");
  // A pause with an end leaves the status "active"; only the date tells that the habit rests.
  expect(meta()).toMatchObject({ status: "active", habitPausedUntil: "2026-06-01" });
  await data.archiveHabit("h");
  expect(meta()?.habitLifecycle).toBe("archived");
  await data.resumeHabit("h");
  expect(meta()).toMatchObject({ habitLifecycle: "active", habitSchedule: { pausedUntil: null } });
  await data.updateHabitSchedule("h", { ...schedule, kind: "interval", anchorDate: "2026-04-01", everyDays: 2 });
  expect(await text("Read.md")).toMatch(/"kind":"interval".*"later":"kept"/);
  // `start` was passed in with the rest of the schedule, but one that repeats from `anchorDate` is
  // written without it.
  expect(await text("Read.md")).not.toContain('"start"');
});

it("pauses only the days of a pause, also once it is over or another one comes", async () => {
  // The vault's clock reads this variable at every call, so `on` can move today within one vault.
  let day = "";
  vault = await openTestVault({ "Read.md": habit }, { now: () => Date.parse(`${day}T12:00:00Z`) });
  const { data, text } = vault;
  const on = async (today: string, change: () => Promise<void>) => {
    day = today;
    await change();
    const { pausedFrom, pausedUntil, earlierPauses } = data.getFile("h")!.habitSchedule!;
    return [pausedFrom, pausedUntil, earlierPauses];
  };
  const pause = (date: string) => () => data.pauseHabitUntil("h", date);
  const resume = () => data.resumeHabit("h");
  const first = "2026-05-10/2026-05-17";
  expect(await on("2026-05-10", pause("2026-05-20"))).toEqual(["2026-05-10", "2026-05-20", undefined]);
  // Pausing during a pause moves its end and keeps its first day.
  expect(await on("2026-05-15", pause("2026-05-25"))).toEqual(["2026-05-10", "2026-05-25", undefined]);
  // Resumed on 18 May, so the last day of rest is the 17th, not the planned 25th.
  expect(await on("2026-05-18", resume)).toEqual([undefined, null, [first]]);
  expect(await on("2026-06-01", pause("2026-06-05"))).toEqual(["2026-06-01", "2026-06-05", [first]]);
  // An editor of schedules knows nothing of pauses that are over.
  const edit = () => data.updateHabitSchedule("h", { ...schedule, pausedUntil: "2026-07-05" });
  const both = [first, "2026-06-01/2026-06-05"];
  // The June pause ran out without being resumed. It is noted with its own end, 5 June, and not
  // with the day before the new one.
  expect(await on("2026-07-01", edit)).toEqual(["2026-07-01", "2026-07-05", both]);
  // Resumed on the day it began, the July pause covers no whole day and is not noted.
  expect(await on("2026-07-01", resume)).toEqual([undefined, null, both]);
  expect(await text("Read.md")).toContain('"later":"kept"');
});

it("counts no day as missed on which a habit rested without an end", async () => {
  const resting = ["paused", "archived"].map((status) => [
    `${status}.md`,
    habit.replace("status: active", `status: ${status}`).replace("id: h", `id: ${status}`),
  ]);
  vault = await openTestVault(Object.fromEntries(resting), { now: () => Date.parse("2026-05-10T12:00:00Z") });
  await vault.data.resumeHabit("paused");
  await vault.data.unarchiveHabit("archived");
  for (const id of ["paused", "archived"]) {
    const { status, habitSchedule } = vault.data.getFile(id)!;
    // The noted rest begins on the day after the log's only record, 28 April, and ends on the day
    // before today, 10 May.
    expect([status, habitSchedule?.earlierPauses]).toEqual(["active", ["2026-04-29/2026-05-09"]]);
  }
});

it("leaves a pause whose first day nobody noted as it is", async () => {
  const resting = habit.replace('pausedUntil":null', 'pausedUntil":"2026-05-01"');
  const endless = habit.replace("status: active", "status: paused").replace("id: h", "id: e");
  vault = await openTestVault(
    { "Read.md": resting, "Run.md": endless },
    { now: () => Date.parse("2026-05-10T12:00:00Z") },
  );
  for (const id of ["h", "e"]) {
    await vault.data.pauseHabitUntil(id, "2026-05-20");
    // `toEqual` treats undefined like a missing key. So this also demands that no `pausedFrom` and
    // no `earlierPauses` were made up.
    expect(vault.data.getFile(id)!.habitSchedule).toEqual({ ...schedule, pausedUntil: "2026-05-20", later: undefined });
  }
});

it("brings the habits' recent days up to a new week, once for all who ask", async () => {
  // Runs 30 days of 86,400,000 ms ahead of the real clock.
  vault = await openTestVault({ "Read.md": habit }, { now: () => Date.now() + 30 * 86_400_000 });
  const { data } = vault;
  const before = data.index.getNoteMeta("h")!.habitRecent!;
  const first = data.refreshHabitProjections();
  // The very same promise: a second caller joins the refresh that is under way.
  expect(data.refreshHabitProjections()).toBe(first);
  expect(await first).toEqual({ refreshed: 1, failed: 0 });
  // Refreshing must not lose or change records.
  expect(data.index.getNoteMeta("h")!.habitRecent!.records).toEqual(before.records);
});

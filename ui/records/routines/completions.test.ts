/*
 * Checks how completions of tasks, check-ins of habits and reviews of flashcards are read,
 * normalized and stored. The task tests run against a test vault and compare the text of the file
 * itself, since other versions may have written it. The habit and flashcard tests call plain
 * functions with fixed times. Dates built from numbers are local, so expectations hold in whatever
 * time zone the tests run; month 4 in them is May.
 */
import fc from "fast-check";
import { afterEach, describe, expect, it, vi } from "vitest";
import type { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { completionTimestamp, normalizeHabitOccurrenceEdit, normalizeHabitOccurrenceRange } from "./completion-inputs";
import { TASK_OCCURRENCES_PATH } from "./constants";
import { flashcardCardFromFields, scheduleFlashcardReview } from "./flashcard-review";
import { appendFlashcardReview } from "./flashcard-reviews";
import {
  flashcardDueTime,
  isFlashcardDue,
  nextFlashcardDueAt,
  readFlashcardDueTime,
  readFlashcardSchedule,
} from "./flashcard-schedule";
import { appendTaskOccurrence, normalizeTaskOccurrences, readTaskOccurrenceStore } from "./task-occurrences";

describe("done occurrences of tasks", () => {
  // Day and hour must be single digits, because the leading 0 is part of the text.
  const recordOf = (day: number, hour = 9) => ({
    ...{
      occurrenceId: `t:2026-01-0${day}`,
      due: `2026-01-0${day}`,
      completedAt: `2026-01-0${day}T0${hour}:00:00.000Z`,
    },
    ...{ completedByDevice: "desk", statusBeforeReset: "todo" },
  });
  const textOf = async (fs: MemoryVaultFs, path = TASK_OCCURRENCES_PATH) =>
    new TextDecoder().decode(await fs.read(path));

  // Gives `console.warn` back after a test that silences it, or later tests would run with the
  // spy.
  afterEach(() => vi.restoreAllMocks());

  it("counts an occurrence once, as of its first completion", () => {
    // Day 1 is there twice, and the completion at 8 wins over the one at 9 although it comes
    // second. The record with an unreadable due day and the null are dropped, and the rest is
    // sorted with the latest day first.
    const records = [recordOf(1, 9), recordOf(1, 8), recordOf(2), { ...recordOf(3), due: "soon" }, null];
    expect(normalizeTaskOccurrences(records)).toEqual([recordOf(2), recordOf(1, 8)]);
  });

  it("keeps all tasks in one file, whoever writes at the same time", async () => {
    const { data, fs } = await openTestVault();
    // The last argument is how many occurrences of a task are kept.
    const append = (task: string, day: number) => appendTaskOccurrence(data, task, recordOf(day), 2);
    // All four begin before any has finished, so a write that didn't wait for the one before would
    // lose records. The last call adds day 2 to days 1 and 3, and with a limit of 2 day 1 drops
    // out.
    const [, , , last] = await Promise.all([append("b", 1), append("a", 1), append("b", 3), append("b", 2)]);
    expect(last!.map(({ due }) => due)).toEqual(["2026-01-03", "2026-01-02"]);
    const { store } = await readTaskOccurrenceStore(fs);
    // Tasks are sorted by name, although "b" was appended first.
    expect([...store.tasks.keys()]).toEqual(["a", "b"]);
    const tasks = { a: [recordOf(1)], b: [recordOf(3), recordOf(2)] };
    expect(await textOf(fs)).toBe(JSON.stringify({ version: 1, tasks }, null, 2));
    // An occurrence older than all that are kept must still be known, or it would be completed again.
    expect((await append("b", 1)).map(({ due }) => due)).toEqual(["2026-01-03", "2026-01-01"]);
  });

  it("loses no byte of a file that it can't read", async () => {
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    const { data, fs } = await openTestVault();
    // An empty file counts as no data, not as damage, so there is nothing to report or to set
    // aside.
    await fs.write(TASK_OCCURRENCES_PATH, new Uint8Array());
    expect(await readTaskOccurrenceStore(fs)).toMatchObject({ malformedBytes: null });
    expect(warn).not.toHaveBeenCalled();
    // Three kinds of damage: JSON that isn't an object, text that isn't JSON, and a known version
    // whose `tasks` is a list.
    for (const text of ["[1]", "{oops", '{"version":1,"tasks":[]}']) {
      await fs.write(TASK_OCCURRENCES_PATH, new TextEncoder().encode(text));
      await appendTaskOccurrence(data, "a", recordOf(1));
      // Looks through all files of the vault, because the old text may lie under any path as long
      // as it survives.
      expect(Object.values(fs.texts())).toContain(text);
      expect((await readTaskOccurrenceStore(fs)).store.tasks.get("a")).toEqual([recordOf(1)]);
    }
    // One warning for each damaged text. Reading again after the append adds none, as the file is
    // whole by then.
    expect(warn).toHaveBeenCalledTimes(3);
  });

  it("keeps what a later version wrote about this task and others", async () => {
    const { data, fs } = await openTestVault();
    // Holds things this version doesn't know at each level: a member of the file, a member of a
    // record, an entry without a due day, and a task that isn't a list.
    const later = {
      version: 2,
      by: "x",
      tasks: { a: [{ ...recordOf(1), mood: 3 }, { skipped: "2026-01-02" }], b: "new" },
    };
    await fs.write(TASK_OCCURRENCES_PATH, new TextEncoder().encode(JSON.stringify(later)));
    await appendTaskOccurrence(data, "a", recordOf(3));
    // The new record goes in front, and the version stays 2, so the file isn't marked as older
    // than its content.
    expect(JSON.parse(await textOf(fs))).toEqual({
      ...later,
      tasks: { a: [recordOf(3), ...later.tasks.a], b: "new" },
    });
    // Without `tasks` there is no place to put a record, so the append must fail and leave the
    // file as it was.
    const unknown = '{"version":3,"occurrences":[]}';
    await fs.write(TASK_OCCURRENCES_PATH, new TextEncoder().encode(unknown));
    await expect(appendTaskOccurrence(data, "a", recordOf(3))).rejects.toThrow("newer format");
    expect(await textOf(fs)).toBe(unknown);
  });
});

describe("what callers say of a completion", () => {
  it("takes times and days", () => {
    // Half an hour before midnight the UTC day can already be the next one: two hours west of UTC
    // the timestamp says May 4, while the date must still be May 3.
    const now = new Date(2026, 4, 3, 23, 30);
    expect(completionTimestamp(undefined, now.getTime())).toEqual({ timestamp: now.toISOString(), date: "2026-05-03" });
    // `Date.parse` would take a bare day as midnight in UTC, which is still May 1 in places west
    // of it.
    expect(completionTimestamp("2026-05-02").date).toBe("2026-05-02");
    expect(() => completionTimestamp("yesterday")).toThrow("completedAt must be a valid timestamp");
  });

  // An empty list isn't a plain object, February 30 doesn't exist, and the last range is six years
  // and a day long.
  it.each([
    [[], "range must be an object"],
    [{ from: "2026-01-01", to: "2026-02-30" }, "to must be"],
    [{ from: "2026-01-02", to: "2026-01-01" }, "from must be before or equal to to"],
    [{ from: "2020-01-01", to: "2026-01-02" }, "habit occurrence range must be five years or less"],
  ])("refuses the range %j", (range, message) => {
    expect(() => normalizeHabitOccurrenceRange(range)).toThrow(message);
  });

  it("takes the habit's target for a quick check-in", () => {
    const habit = { habitMode: "atLeast", habitQuantity: 5, habitUnit: "km" };
    const target = { mode: "atLeast", quantity: 5, unit: "km" };
    const edit = (input: object, of: object = habit) => normalizeHabitOccurrenceEdit(of, input);
    // The amount is missing, so the planned 5 is filled in.
    expect(edit({ status: "completed" })).toEqual({ status: "completed", target, value: 5 });
    // An empty note is kept, since it differs from no note at all.
    expect(edit({ status: "completed", value: 3, note: "" })).toEqual({
      status: "completed",
      target,
      value: 3,
      note: "",
    });
    // The amount of a skipped check-in is never read, so even "many" causes no error and none is
    // written.
    expect(edit({ status: "skipped", value: "many" })).toEqual({ status: "skipped", target });
    // Without a planned amount the member must be absent, not present with undefined.
    expect(edit({ status: "completed" }, { habitMode: "doneOnly" })).not.toHaveProperty("value");
    expect(() => edit({ status: "completed", value: -1 })).toThrow("value must be");
    // An override that can't be used is an error; falling back to the habit's own target would
    // hide it.
    expect(() => edit({ status: "completed", targetOverride: { mode: "exact" } })).toThrow("targetOverride");
  });
});

describe("flashcards", () => {
  const now = new Date(2026, 4, 3, 12, 0);

  it("come back later the better they are known", () => {
    let fields: object = { front: "chat", back: "cat" };
    // Three good answers and then a failure, each given at the moment when the card is due. The
    // fields of one review are the input of the next, as they would be in a note.
    const days = [3, 3, 3, 1].map((rating) => {
      const dueAt = readFlashcardSchedule(fields).dueAt ?? now;
      const review = scheduleFlashcardReview(fields, rating as 1 | 3, new Date(dueAt));
      fields = { ...fields, ...review.fields };
      return review.fields.scheduledDays;
    });
    // The first review leaves the card in its learning steps within the day, and the failure sends
    // it back to such steps, so both intervals are 0 days.
    expect(days[0]).toBe(0);
    expect(days[2]!).toBeGreaterThan(days[1]!);
    expect(days[3]).toBe(0);
    expect(fields).toMatchObject({ state: "relearning", reps: 4, lapses: 1 });
    // No fields at all mean a new card. The day is matched by a pattern because the scheduler
    // works out the interval.
    expect(scheduleFlashcardReview({}, 4, now).logLine).toMatch(/^- 2026-05-03 12:00: easy, next on 2026-05-\d\d$/);
  });

  it("are new without a state, and whole again when fields got lost", () => {
    // In the state "new" the stored count of 4 is ignored, and the card is due at once.
    expect(flashcardCardFromFields({ state: "new", reps: 4 }, now)).toMatchObject({ state: 0, reps: 0, due: now });
    // Neither 0 can be used for scheduling, so both are replaced. The due day is read as local
    // midnight.
    const card = flashcardCardFromFields({ state: "review", stability: 0, difficulty: 0, due: "2026-05-01" }, now);
    expect(card).toMatchObject({ state: 2, difficulty: 5, due: new Date(2026, 4, 1) });
    expect(card.stability).toBeGreaterThan(0);
  });

  it("can be reviewed whatever their note holds", () => {
    // `fc.double` also produces NaN and the infinities, so together with the text and null this
    // covers what a hand-edited note may hold.
    const number = fc.oneof(fc.double(), fc.integer(), fc.constant("x"), fc.constant(null));
    const time = fc.date({ noInvalidDate: true }).map((date) => date.toISOString());
    const fields = fc.record(
      {
        ...{ state: fc.constantFrom("learning", "review", "relearning"), dueAt: time, lastReviewAt: time },
        ...{
          stability: number,
          difficulty: number,
          scheduledDays: number,
          learningSteps: number,
          reps: number,
          lapses: number,
        },
      },
      { requiredKeys: ["state"] },
    );
    fc.assert(
      fc.property(fields, fc.constantFrom(1, 2, 3, 4), (stored, rating) => {
        // The cast is for the type alone: all four ratings are tried.
        const { fields: next } = scheduleFlashcardReview(stored, rating as 1, now);
        // What a review writes must read back unchanged, or the next review would begin from
        // repaired values instead of the stored ones.
        expect(readFlashcardSchedule(next)).toEqual(next);
        // Whatever the stored times were, the next one lies after the review, or the card would be
        // due again at once.
        expect(Date.parse(next.dueAt)).toBeGreaterThan(now.getTime());
      }),
    );
  });

  it("say when they are due", () => {
    const later = readFlashcardSchedule({ custom: { due: "2026-05-05" } });
    const earlier = readFlashcardSchedule({ dueAt: "2026-05-01T12:00:00Z", due: "2026-05-01" });
    // The day in `due` disagrees with `dueAt`, as when somebody edits it by hand. The day wins
    // then, and counts from local midnight.
    const changed = readFlashcardSchedule({ dueAt: "2026-05-01T12:00:00Z", due: "2026-09-01" });
    expect(flashcardDueTime(changed)).toBe(new Date(2026, 8, 1).getTime());
    // A card without any due time is due.
    expect([later, earlier, {}].map((card) => isFlashcardDue(card, now))).toEqual([false, true, true]);
    // Cards that are due already don't count here, so May 5 is the answer and not May 1; with no
    // later card it is null.
    expect(nextFlashcardDueAt([later, earlier, {}], now)).toBe(new Date(2026, 4, 5).getTime());
    expect(nextFlashcardDueAt([earlier], now)).toBeNull();
  });

  it.each([
    { custom: { due: "2026-05-05" } },
    { due: "2026-09-01", custom: { dueAt: "2026-05-01T00:00:00Z", due: "2026-05-05" } },
    { due: "2026-09-01", custom: { dueAt: "soon" } },
    { due: undefined, custom: { due: "2026-05-05" } },
    { due: "never" },
  ])("say when they are due without being read as a whole: %j", (card) => {
    // Both ways must give the same time, or a card could be due in one place and not in another.
    // The cases mix fields at the top with those under `custom`, and include undefined and
    // unreadable values.
    expect(readFlashcardDueTime(card)).toBe(flashcardDueTime(readFlashcardSchedule(card)));
  });

  it.each([
    ["", "## Reviews\n\n- new\n"],
    ["Text\n\n\n", "Text\n\n## Reviews\n\n- new\n"],
    ["## Reviews\n\n- old\n", "## Reviews\n\n- old\n- new\n"],
    ["## Reviews\n\n- old\n\n\n\n## Next\n\nText", "## Reviews\n\n- old\n- new\n\n## Next\n\nText"],
    ["## Reviews\n## Next\n", "## Reviews\n\n- new\n\n## Next\n"],
    ["Text\r\n\r\n## Reviews\r\n\r\n- old\r\n", "Text\r\n\r\n## Reviews\r\n\r\n- old\r\n- new\r\n"],
    ["```\n## Reviews\n```\n", "```\n## Reviews\n```\n\n## Reviews\n\n- new\n"],
  ])("keep their reviews in a section of %j", (body, expected) => {
    // The entry goes to the end of the section, before the next heading, with surplus blank lines
    // reduced to one. Line breaks of the note are kept, so a CRLF body gets a CRLF entry, and a
    // heading inside a code fence doesn't count as the section.
    expect(appendFlashcardReview(body, "- new")).toBe(expected);
  });
});

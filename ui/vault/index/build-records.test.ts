/*
 * Small headers and bodies go through the record builders here, and the tests compare the records
 * that come out. The early tests need no more than `build`, which parses a header and hands it to
 * `buildNoteMeta`. The habit tests also fix the clock, because a habit's record depends on the
 * present week, and the last one runs a refresh against an index with files of its own.
 */
import { afterEach, expect, it, vi } from "vitest";
import { sampleEvent } from "../../../shared/calendar/sample-event";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { projectCalendarEventNote } from "../../records/calendar/event-note";
import { calendarMetaMatchesProjection, calendarNoteExpired } from "../../records/calendar/reconciliation";
import { buildBareFileMeta, buildNoteMeta } from "./build-records";
import { createIndexChangeBatch } from "./change-batch";
import { migrateHabitFields } from "./habit-fields";
import { collectNotePropertyValues } from "./property-rules";
import { noteText, openTestIndex } from "./test-index";

// Two tests replace the clock. Without this, their fixed date would still hold in the tests after
// them.
afterEach(() => void vi.useRealTimers());

/**
 * The id, title, folder and time are the same for each call, so a test names only what it is
 * about. Leaving out `body` gives the record of a note whose text wasn't read.
 */
function build(header: string, body?: string) {
  return buildNoteMeta(parseFrontmatter(`---\nid: a\ntitle: A\n${header}\n---\n`).data, "A.md", "x", 5, body);
}

// A value that doesn't fit its field moves to `custom` as it was written: 2026-02-30 is no real
// day, so `start` goes there while the valid `end` stays a field. The unusable `private` and
// `tags` leave no trace. The locked case also expects that `status` and `due` are absent.
it.each([
  [
    "values of the wrong kind",
    "private: maybe\ntags: {one: 1}\nhabitQuantity: many\ndate: 1939\ncreated: 1938",
    { custom: { habitQuantity: "many", date: 1939, created: 1938 } },
  ],
  ["a custom type", "type: recipes", { custom: { type: "recipes" } }],
  [
    "an event's times",
    'type: event\nstart: "2026-02-30"\nend: 2026-03-01T10:00\nallDay: no way',
    {
      type: "event",
      end: "2026-03-01T10:00",
      custom: { start: "2026-02-30", allDay: "no way" },
    },
  ],
  [
    "a locked note",
    "type: task\nlocked: 1\nlockedKey: k\nlockedAssets: [a.png]\nstatus: done\ndue: 2026-01-01",
    {
      type: "task",
      private: true,
      locked: true,
      lockedAssets: ["a.png"],
      isRecurring: undefined,
    },
  ],
])("keeps of a header what lists can use: %s", (_, header, expected) => {
  const plain = {
    id: "a",
    type: "note",
    title: "A",
    subdir: "x",
    filename: "A.md",
    lastModified: 5,
    isRecurring: false,
  };
  // `toEqual` treats an undefined property like a missing one. That is how the locked case takes
  // back the `isRecurring: false` of `plain`.
  expect(build(header)).toEqual({ ...plain, ...expected });
});

it("names a file without a title after the file", () => {
  expect(buildBareFileMeta(null, "Plan.MARKDOWN", "", 1).title).toBe("Plan");
  expect(buildBareFileMeta({ title: "  ", drawingFile: "x" }, "Plan.md", "", 1)).toMatchObject({ title: "Plan" });
});

it("gives a note's values, the built-in ones first", () => {
  const meta = build("zeta: 1\nalpha: x\nstatus: open\ngone: 2");
  // The values passed in win over those of the record: `status` becomes done and `alpha` becomes
  // y. The null for `gone` hides the record's 2, and `zeta` comes last because only the record has
  // it.
  const values = collectNotePropertyValues(meta, { status: "done", alpha: "y", gone: null, extra: true });
  expect([...values]).toEqual([
    ["status", "done"],
    ["alpha", "y"],
    ["extra", true],
    ["zeta", 1],
  ]);
});

it("knows of meals and imported events what their pages need", () => {
  const recipe = build("type: recipe\nservings: 4\nprepTime: 10", "## Ingredients\n- 2 onions");
  expect(recipe.mealPlanning).toEqual({ servings: 4, totalMinutes: 10, ingredientNames: ["onion"] });
  expect(build("type: recipe")).not.toHaveProperty("mealPlanning");
  const { markdown } = projectCalendarEventNote({ version: 1, record: sampleEvent() });
  const { data, content } = parseFrontmatter(markdown);
  // Text added after the generated body leaves it valid. A change within it, or an empty body,
  // doesn't.
  const valid = (body: string) => buildNoteMeta(data, "a.md", "events", 5, body).calendarManagedBodyValid;
  expect([valid(`${content}More`), valid(content.replace("Room", "")), valid("")]).toEqual([true, false, false]);
  expect(build("type: event")).not.toHaveProperty("calendarManagedBodyValid");

  const event = buildNoteMeta(data, "a.md", "events", 5, content);
  const { frontmatter } = projectCalendarEventNote({ version: 1, record: sampleEvent() });
  expect(calendarMetaMatchesProjection(event, frontmatter)).toBe(true);
  expect(calendarMetaMatchesProjection(event, { ...frontmatter, attendees: [] })).toBe(false);
  // The end itself already counts as expired; one millisecond earlier doesn't.
  const end = Date.parse(frontmatter.end);
  expect([calendarNoteExpired(event, end - 1), calendarNoteExpired(event, end)]).toEqual([false, true]);
});

const HABIT = 'type: habit\nhabitSchedule: {"version":1,"kind":"daily","timezone":"UTC","start":"2020-01-01"}\n';
const LOG = (dates: readonly string[]) =>
  `\`\`\`quimbel-habit-completions\nitems:\n${dates
    .map((date) => `  - date: ${date}\n    status: completed\n    updatedAt: ${date}T08:00:00.000Z\n`)
    .join("")}\`\`\`\n`;

it("keeps a habit's check-ins of the weeks that its calendar shows", () => {
  vi.useFakeTimers({ now: Date.parse("2026-05-06T12:00:00Z") });
  // 6 May 2026 is a Wednesday, so the span ends on Sunday 10 May and starts twelve whole weeks
  // back, on Monday 16 February. The check-ins of 15 February and 1 June fall outside and only set
  // the two `omitted` flags.
  const meta = build(HABIT.trim(), LOG(["2026-05-06", "2026-02-16", "2026-02-15", "2026-06-01"]));
  expect(meta).toMatchObject({
    habitScheduleSource: "canonical",
    habitTimezone: "UTC",
    habitLifecycle: "active",
    habitTarget: { mode: "doneOnly" },
    habitRecent: { from: "2026-02-16", to: "2026-05-10", omittedBefore: true, omittedAfter: true, truncated: false },
  });
  expect(meta.habitRecent?.records.map(({ date }) => date)).toEqual(["2026-05-06", "2026-02-16"]);
  // A record that was stored and read again must pass through the migration unchanged.
  const stored = JSON.parse(JSON.stringify(meta));
  expect(JSON.parse(JSON.stringify({ ...stored, ...migrateHabitFields(stored) }))).toEqual(stored);
  expect(build("type: habit").habitScheduleSource).toBe("unscheduled");
  expect(build("type: habit\nhabitSchedule: daily")).toMatchObject({
    habitScheduleSource: "invalid",
    habitScheduleLegacyReason: "invalid habitSchedule",
  });
});

it("moves a habit's recent days on with the date, unless somebody changes the note meanwhile", async () => {
  // Only `Date` is faked, so real timers go on running while the test awaits files.
  vi.useFakeTimers({ now: Date.parse("2026-05-06T12:00:00Z"), toFake: ["Date"] });
  const { index, fs, write } = await openTestIndex({ "H.md": noteText("h", "H", LOG(["2026-05-06"]), HABIT) });
  vi.setSystemTime(Date.parse("2026-05-13T12:00:00Z"));
  const refresh = () => {
    const batch = createIndexChangeBatch();
    return index.refreshHabitIndexEntry(fs, index.getNoteMeta("h")!, batch, () => {}).then(() => batch);
  };
  const batch = await refresh();
  expect(index.getNoteMeta("h")?.habitRecent).toMatchObject({ to: "2026-05-17", records: [{ date: "2026-05-06" }] });
  // New days alone mark the type as affected but list no change of the note.
  expect([...batch.affectedTypes]).toEqual(["habit"]);
  expect(batch.changes).toEqual([]);

  await write("H.md", noteText("h", "Run", LOG([]), HABIT));
  expect((await refresh()).changes).toMatchObject([{ kind: "updated", id: "h", meta: { title: "Run" } }]);

  // Not awaited yet, so that the patch arrives while the refresh is under way. It must then reject
  // instead of writing over the newer record.
  const running = refresh();
  index.patchNoteMeta("h", { status: "archived" });
  await expect(running).rejects.toThrow("Habit changed during refresh");
  await fs.delete("H.md");
  await expect(refresh()).rejects.toThrow("Habit source unavailable");
});

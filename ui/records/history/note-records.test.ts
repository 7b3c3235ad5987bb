/*
 * Checks which parts of a note are a person's words and which are records when a text is restored,
 * merged into another note or used as a template. Small builders write whole notes as text, which
 * are parsed, passed to the function and, for restoring and templates, mostly written out again.
 * Those cases compare complete texts, so a lost property, a changed order or a stray blank line
 * fails too. Appointments are projected from a sample calendar event, so that their managed part
 * is what the projection really writes.
 */
import { expect, it } from "vitest";
import { sampleEvent } from "../../../shared/calendar/sample-event";
import { readProperties } from "../../note/properties/read-properties";
import { noteFileText } from "../../note/text/note-file";
import { projectCalendarEventNote } from "../calendar/event-note";
import { joinNotes, movedNote, noteFromTemplate, restoredNote } from "./note-records";

const noteOf = (text: string) => {
  const { own: frontmatter, content } = readProperties(text);
  return { frontmatter, content };
};
/**
 * The order of the arguments matters: words come from `earlier`, while `present` supplies the
 * records.
 */
const restored = (earlier: string, present: string) => {
  const { frontmatter, content } = restoredNote(noteOf(earlier), noteOf(present));
  return noteFileText(frontmatter, content);
};
const note = (header: string, body = "") => `---\n${header}\n---\n${body}`;

/**
 * `more` goes straight into the JSON, so it has to begin with a comma or be empty.
 */
const daily = (more: string) => `{"version":1,"kind":"daily","timezone":"UTC","start":"2020-01-01"${more}}`;
/**
 * The empty last entry ends the block with a line break. Days are given newest first, the order in
 * which merged logs are expected.
 */
const log = (...days: string[]) =>
  ["```quimbel-habit-completions", "items:", ...days.map((day) => `  - date: ${day}`), "```", ""].join("\n");
/**
 * A comma already stands before `done`. An empty one leaves `,}`, which the caller has to repair
 * before the text is valid JSON.
 */
const rule = (every: number, done: string) =>
  `{"version":1,"enabled":true,"frequency":"daily","interval":${every},"start":"2026-01-01",${done}}`;

// Each case gives the earlier text, the present one and the result. In the first, check-ins of the
// 2nd and 1st meet those of the 3rd and 2nd: the result has three days, with the 2nd once, below
// the old words. The present time zone and pauses stay as well. A flashcard takes its front from
// the earlier text but its due date from the present one, unless the present one has lost its
// schedule.
it.each([
  [
    "a habit's check-ins and pauses",
    note(`type: habit\nstatus: paused\nhabitSchedule: ${daily("")}`, `Old\n\n${log("2026-01-02", "2026-01-01")}`),
    note(
      `type: habit\nstatus: active\nhabitSchedule: ${daily(',"pausedUntil":null,"earlierPauses":["2026-01-05/2026-01-06"]').replace("UTC", "Asia/Tokyo")}`,
      `New\n\n${log("2026-01-03", "2026-01-02")}`,
    ),
    note(
      `type: habit\nstatus: active\nhabitSchedule: ${daily(',"pausedUntil":null,"earlierPauses":["2026-01-05/2026-01-06"]').replace("UTC", "Asia/Tokyo")}`,
      `Old\n\n${log("2026-01-03", "2026-01-02", "2026-01-01")}`,
    ),
  ],
  [
    "the reviews of a flashcard",
    note("type: flashcard\nfront: a", "Old\n\n## Reviews\n\n- 2026-01-01 10:00: good, next on 2026-01-03\n"),
    note(
      "type: flashcard\nfront: b\ndue: 2026-01-09\nlastReviewAt: 2026-01-03T10:00:00Z",
      "## Reviews\n\n- 2026-01-03 10:00: good, next on 2026-01-09\n",
    ),
    note(
      "type: flashcard\nfront: a\ndue: 2026-01-09\nlastReviewAt: 2026-01-03T10:00:00Z",
      "Old\n\n## Reviews\n\n- 2026-01-01 10:00: good, next on 2026-01-03\n- 2026-01-03 10:00: good, next on 2026-01-09\n",
    ),
  ],
  [
    "the schedule that a flashcard has lost",
    note("type: flashcard\ndue: 2026-01-09\nlastReviewAt: 2026-01-03T10:00:00Z"),
    note("type: flashcard\nmood: good"),
    note("type: flashcard\ndue: 2026-01-09\nlastReviewAt: 2026-01-03T10:00:00Z"),
  ],
  [
    "how far a task has come",
    note(
      `type: task\nstatus: todo\ndue: 2026-01-01\nremindAt: 2026-01-01T08:00\nrepeat: ${rule(1, '"count":0')}`,
      "Old\n",
    ),
    note(`type: task\nstatus: todo\ndue: 2026-01-05\nrepeat: ${rule(1, '"count":4,"completedUntil":"2026-01-04"')}`),
    note(
      `type: task\nstatus: todo\ndue: 2026-01-05\nrepeat: ${rule(1, '"count":4,"completedUntil":"2026-01-04"')}`,
      "Old\n",
    ),
  ],
  [
    "how far a task has come that repeated at other times",
    note(`type: task\nstatus: todo\ndue: 2026-01-01T17:00\nrepeat: ${rule(3, '"count":0')}`),
    note(`type: task\nstatus: todo\ndue: 2026-01-05\nrepeat: ${rule(1, '"count":4,"completedUntil":"2026-01-04"')}`),
    note(
      `type: task\nstatus: todo\ndue: 2026-01-07T17:00\nrepeat: ${rule(3, '"count":4,"completedUntil":"2026-01-04"')}`,
    ),
  ],
  [
    "a task done that is done once",
    note("type: task\nstatus: todo"),
    note("type: task\nstatus: done"),
    note("type: task\nstatus: done"),
  ],
  [
    "how often a recipe was cooked",
    note("type: recipe\nservings: 2\ntimesCooked: 1"),
    note("type: recipe\nservings: 4\ntimesCooked: 7\nlastCooked: 2026-01-02"),
    note("type: recipe\nservings: 2\ntimesCooked: 7\nlastCooked: 2026-01-02"),
  ],
  [
    "the day on which a meal was cooked",
    note("type: meal\ntitle: 1 lunch\ndate: 2026-01-01\nslot: lunch\nservings: 2\nmealStatus: planned"),
    note("type: meal\ntitle: 2 dinner\ndate: 2026-01-02\nslot: dinner\nmealStatus: cooked\ncookedAfter: never"),
    note(
      "type: meal\ntitle: 2 dinner\ndate: 2026-01-02\nslot: dinner\nservings: 2\nmealStatus: cooked\ncookedAfter: never",
    ),
  ],
])("an earlier text brings back the words, and leaves %s", (_, earlier, present, expected) => {
  // For a task that now repeats every three days from 1 January, the days are the 1st, 4th and
  // 7th. As it is done until the 4th, it is next due on the 7th, at 17:00 as the earlier text
  // says. The count of 4 stays.
  expect(restored(earlier, present)).toBe(expected);
});

it("an earlier text of an appointment leaves all that its calendar wrote", () => {
  const textOf = (start: string, words: string) => {
    // The title follows the start, so that a restore that mixed up the two calendar states would
    // show in either.
    const record = sampleEvent({ start, title: `On ${start.slice(0, 10)}` });
    return projectCalendarEventNote({ version: 1, record }).markdown.replace("## Notes", `## Notes\n\n${words}`);
  };
  const [old, now] = ["2026-03-01T09:00:00.000Z", "2026-03-02T09:00:00.000Z"] as const;
  // Parsed notes are compared here, so the order of the properties doesn't count.
  expect(noteOf(restored(textOf(old, "Old"), textOf(now, "New")))).toEqual(noteOf(textOf(now, "Old")));
  const own = (start: string) => note(`type: event\ntitle: Mine\nstart: ${start}`);
  // An appointment without a calendar's management has no records, so even its start goes back to
  // the earlier one.
  expect(restored(own(old), own(now))).toBe(own(old));
});

it("an appointment that is merged into another note takes along what a person wrote", () => {
  const { markdown } = projectCalendarEventNote({ version: 1, record: sampleEvent() });
  // Puts a person's property at the end of the header, a line above the managed block and another
  // at the very end, so that words on both sides of the block are covered.
  const event = noteOf(`${markdown.replace("---\n<!--", "mood: good\n---\nAbove\n<!--")}\nWords\n`);
  expect(movedNote(event, {})).toEqual({ frontmatter: { mood: "good" }, content: "Above\n\n\n## Notes\n\nWords\n" });
  // A projection that nobody has written in leaves nothing behind, not even its `## Notes`
  // heading.
  expect(movedNote(noteOf(markdown), {}).content).toBe("");
  const card = noteOf(note("type: flashcard\nfront: a\ndue: 2026-01-09"));
  // Another type has no use for a schedule, so `due` is dropped. Between two flashcards the very
  // same object is handed back, which `toBe` checks.
  expect(movedNote(card, { type: "note" }).frontmatter).toEqual({ type: "flashcard", front: "a" });
  expect(movedNote(card, { type: "flashcard" })).toBe(card);
});

it("joins the reviews of two flashcards below the words of both", () => {
  // Only days of one digit work here, because the zero is fixed.
  const review = (day: number) => `- 2026-01-0${day} 10:00: good, next on 2026-01-09`;
  const cardOf = (words: string, ...days: number[]) => `${words}\n\n## Reviews\n\n${days.map(review).join("\n")}\n`;
  const join = (a: string, b: string) => [a, b].map((text) => text.trim()).join("\n\n");
  // The target has reviews of the 1st and 3rd, the source one of the 2nd. They end up in the order
  // of time, not one note after the other.
  expect(joinNotes(cardOf("One", 1, 3), cardOf("Two", 2), join)).toBe(cardOf("One\n\nTwo", 1, 2, 3));
  // A `## Reviews` heading over ordinary words holds no records, so it stays where its author put
  // it.
  expect(joinNotes("One", "## Reviews\n\nGood book", join)).toBe("One\n\n## Reviews\n\nGood book");
});

// What was done is dropped and what was planned stays: the repeating task loses its status, count
// and `completedUntil` but keeps its due date and rule. A status of `in-progress` is kept. The
// habit's pause becomes null instead of vanishing, and its check-ins go.
it.each([
  [
    "a repeating task that was done",
    note(`type: task\nstatus: done\ndue: 2026-01-05\nrepeat: ${rule(1, '"count":4,"completedUntil":"2026-01-04"')}`),
    note(`type: task\ndue: 2026-01-05\nrepeat: ${rule(1, "").replace(",}", "}")}`),
  ],
  ["a task that was begun", note("type: task\nstatus: in-progress"), note("type: task\nstatus: in-progress")],
  [
    "a habit",
    note(`type: habit\nstatus: archived\nhabitSchedule: ${daily(',"pausedUntil":"2030-01-01"')}`, log("2026-01-02")),
    note(`type: habit\nhabitSchedule: ${daily(',"pausedUntil":null')}`),
  ],
  [
    "a flashcard",
    note("type: flashcard\nfront: a\nreps: 1", "Why\n\n## Reviews\n\n- 2026-01-01 10:00: good, next on 2026-01-03\n"),
    note("type: flashcard\nfront: a", "Why\n\n"),
  ],
  ["a recipe", note("type: recipe\nservings: 2\ntimesCooked: 7"), note("type: recipe\nservings: 2")],
])("notes made from the template of %s begin anew", (_, template, expected) => {
  const { frontmatter, content } = noteFromTemplate(noteOf(template));
  // The flashcard's text keeps the blank line that stood before its reviews, so the comparison is
  // exact to the last line break.
  expect(noteFileText(frontmatter, content)).toBe(expected);
});

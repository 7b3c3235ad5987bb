/*
 * Pins down how values of calendar events are read: keys and note ids, moments and days,
 * intervals, plain text and links. Most tests are tables of an input and its exact result, where
 * null means that the input is refused. Texts are different, as they are mended and not refused
 * unless they are no strings.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import {
  addCalendarDays,
  calendarDayRange,
  calendarDayStartMs,
  calendarEventInterval,
  hasCalendarEventEnded,
  normalizeCalendarInstant,
} from "./dates";
import {
  buildCalendarEventKey,
  type CalendarIdentity,
  calendarEventNoteId,
  isCalendarEventKey,
  parseCalendarEventKey,
} from "./identity";
import { normalizeCalendarText, normalizeCalendarUrl } from "./text";

const identity: CalendarIdentity = {
  provider: "google",
  calendarId: "primary",
  providerEventId: "abc",
  recurrenceId: null,
};
/**
 * A prefix with a version, then a JSON array. The last place is the recurrence, where an empty
 * string stands for null.
 */
const KEY = 'quimbel-calendar-event:v1:["google","primary","abc",""]';

it("names an event for ever by the same key and note id", () => {
  expect(buildCalendarEventKey(identity)).toBe(KEY);
  expect(parseCalendarEventKey(KEY)).toEqual(identity);
  // Written out in full, since notes are found by this id: another way to derive it would fail
  // here.
  expect(calendarEventNoteId(identity)).toBe("81fe9e8b-daa6-5bba-a95d-f355e9772318");
  expect(calendarEventNoteId({ ...identity, recurrenceId: "1" })).not.toBe(calendarEventNoteId(identity));
  // An "e" with a combining accent becomes the single character "é", so both spellings give one
  // key.
  expect(buildCalendarEventKey({ ...identity, calendarId: "e\u0301" })).toContain('"\u00e9"');
  // 1024 emoji are 2048 UTF-16 units and still accepted, while 1025 letters are refused below.
  // Characters are counted, not units.
  expect(isCalendarEventKey(buildCalendarEventKey({ ...identity, calendarId: "\u{1f600}".repeat(1024) }))).toBe(true);
});

// Blanks at either end, control characters, one character too many, nothing at all, and a number.
it.each([" a", "a\u00a0", "a\tb", "a\u0085b", "x".repeat(1025), "", 7])("refuses %j as the id of a calendar", (id) => {
  expect(() => buildCalendarEventKey({ ...identity, calendarId: id as string })).toThrow(TypeError);
});

// Several of these are valid JSON and would name an event, but not in the one form that is built:
// a space after a comma, null for the empty string, an accent in two parts. The row of 100,000
// open brackets must give null too, not overflow the stack.
it.each([
  KEY.replace(",", ", "),
  KEY.replace('""', "null"),
  KEY.replace('""', '"",""'),
  KEY.replace("google", "other"),
  KEY.replace("primary", "e\u0301"),
  KEY.replace("v1", "v2"),
  `${KEY.slice(0, 26)}${"[".repeat(100_000)}`,
  null,
])("takes only the exact form of a key: %.80s", (key) => {
  expect(parseCalendarEventKey(key)).toBeNull();
});

// An offset is taken off, so 10:00 at +14:00 is 20:00 on the day before. Offsets beyond 14 hours,
// hour 24, second 60, a 29 February outside a leap year, overlong fractions and dates without a
// time are refused.
it.each([
  ["2024-05-01T10:00:00+02:00", "2024-05-01T08:00:00.000Z"],
  ["2024-05-01T10:00:00.5+14:00", "2024-04-30T20:00:00.500Z"],
  ["2024-05-01T10:00:00+14:30", null],
  ["2024-05-01T24:00:00Z", null],
  ["2024-05-01T10:00:60Z", null],
  ["2023-02-29T10:00:00Z", null],
  [`2024-05-01T10:00:00.${"0".repeat(45)}Z`, null],
  ["2024-05-01", null],
])("reads the moment %s as %s", (text, expected) => {
  expect(normalizeCalendarInstant(text)).toBe(expected);
});

// Years go from 0000 to 9999, and a step over either end gives null, as does a fraction of a day.
it("counts days over months and years, and no further than years go", () => {
  expect(addCalendarDays("2024-12-31", 1)).toBe("2025-01-01");
  expect(addCalendarDays("0000-01-01", -1)).toBeNull();
  expect(addCalendarDays("9999-12-31", 1)).toBeNull();
  expect(addCalendarDays("2024-01-01", 1.5)).toBeNull();
});

/**
 * The end is the first day after the event. When it equals the start, the event is a point.
 */
const day = { kind: "all-day", startDate: "2024-05-01", endDateExclusive: "2024-05-01", point: true };
// An end that is missing or before the start is moved to the start. So a start at 1000 ms with an
// end at 0 gives 1000 to 1000. Only a real boolean says whether an event lasts all day.
it.each([
  ["2024-05-01", "2024-05-02", true, { ...day, endDateExclusive: "2024-05-02", point: false }],
  ["2024-05-01", "2024-04-30", true, day],
  ["2024-05-01", undefined, true, day],
  ["1970-01-01T00:00:01Z", "1970-01-01T00:00:02Z", false, { kind: "timed", startMs: 1000, endMs: 2000, point: false }],
  ["1970-01-01T00:00:01Z", "1970-01-01T00:00:00Z", false, { kind: "timed", startMs: 1000, endMs: 1000, point: true }],
  ["2024-05-01", "2024-05-02", "true", null],
  ["2024-05-01", null, false, null],
])("sees an event from %s to %s, all day %s", (start, end, allDay, expected) => {
  expect(calendarEventInterval({ start, end, allDay })).toEqual(expected);
});

// Berlin is an hour ahead of UTC in March before the clocks change, so 4 March begins at 23:00 UTC
// on the 3rd. The event is over at that very moment and not a second earlier. A day without an end
// is a point and over once it has begun. An event that can't be read never counts as over.
it.each([
  ["2026-03-02", undefined, true, "2026-03-02T00:00:00Z", true],
  ["2026-03-02", "2026-03-04", true, "2026-03-03T22:59:59Z", false],
  ["2026-03-02", "2026-03-04", true, "2026-03-03T23:00:00Z", true],
  ["2026-03-02T09:00:00Z", "2026-03-02T10:00:00Z", false, "2026-03-02T09:59:59Z", false],
  ["2026-03-02T09:00:00Z", "2026-03-02T10:00:00Z", false, "2026-03-02T10:00:00Z", true],
  ["2026-03-02", "2026-03-04", undefined, "2027-01-01T00:00:00Z", false],
])("says whether an event from %s to %s (all day: %s) is over at %s", (start, end, allDay, now, expected) => {
  expect(hasCalendarEventEnded(start, end, allDay, "Europe/Berlin", Date.parse(now))).toBe(expected);
});

it("finds where days begin, whatever the clocks do", () => {
  const start = (date: string, zone: string) => {
    const time = calendarDayStartMs(date, zone);
    return time === null ? null : new Date(time).toISOString();
  };
  expect(start("2024-01-02", "Pacific/Auckland")).toBe("2024-01-01T11:00:00.000Z");
  // The clocks went from midnight to one, and from one day past the next.
  expect(start("2018-11-04", "America/Sao_Paulo")).toBe("2018-11-04T03:00:00.000Z");
  // This day was skipped in Apia, so it has no beginning.
  expect(start("2011-12-30", "Pacific/Apia")).toBeNull();
  expect(start("2024-01-02", "Nowhere/Land")).toBeNull();
  // The same date is given twice, so the range includes its last day.
  const hours = (date: string) => {
    const { startMs, endMs } = calendarDayRange(date, date, "Europe/Berlin")!;
    return (endMs - startMs) / 3_600_000;
  };
  // In March the clocks go forward and the day loses an hour, in October it gains one.
  expect([hours("2024-03-31"), hours("2024-10-27"), hours("2024-05-01")]).toEqual([23, 25, 24]);
});

// Tags may be hidden under several layers of escaping and must still go. Half a surrogate pair and
// a number beyond the last character vanish, while a name such as "&eacute;" stays. A "<" before a
// space is text. An svg that never ends loses only its tag, not the text after it.
it.each([
  ["One<br/>Two</p><script>x < 1</script>", "One\nTwo"],
  ["&lt;b&gt;bold&lt;/b&gt; &amp;lt;i&amp;gt;x", "bold x"],
  ["&amp;amp;amp;amp;lt;i&amp;#38;amp;gt;x &#38;#38;#38; y", "x & y"],
  ["&#x1F600;&#55357;&#1114112;&eacute;", "\u{1f600}&eacute;"],
  ["\n a  \n\nb\t \n\n", " a\n\nb"],
  ["a<!-- x\ny --> 1 < 2", "a 1 < 2"],
  ["a\u200b\u202eb\u0000", "ab"],
  ["<svg><svg></svg>b", "b"],
  ["<svg>a", "a"],
])("makes plain text of %j", (text, expected) => {
  expect(normalizeCalendarText(text, { maxChars: 100, multiline: true })).toBe(expected);
});

it("keeps single lines single and cut texts tidy", () => {
  expect(normalizeCalendarText("\t a \n\n b ", { maxChars: 100 })).toBe("a b");
  // The cut leaves neither half an emoji nor a blank at the end.
  expect(normalizeCalendarText("\u{1f600} b", { maxChars: 2 })).toBe("\u{1f600}");
  expect(() => normalizeCalendarText(7, { maxChars: 9 })).toThrow(expect.objectContaining({ code: "invalid-text" }));
});

it("reads hostile markup in a moment", () => {
  // Mostly beginnings without an end, which tempt a parser to search the whole rest of the text
  // again for each of them.
  const parts = ["<script", "<!--", "<a", "</svg", "<svg>", "<br ", "&#1", "<svg></svg>", "-->", ">"];
  const longLines = fc.array(fc.constantFrom(...parts), { minLength: 1, maxLength: 3 });
  fc.assert(
    fc.property(longLines, longLines, (repeated, end) => {
      const started = performance.now();
      // Up to three parts, repeated 20,000 times, make texts of several hundred thousand
      // characters. Time that grows with the square of the length would show.
      normalizeCalendarText(repeated.join("").repeat(20_000) + end.join(""), { maxChars: 100, multiline: true });
      // Far more than needed, so that a slow machine doesn't fail the test.
      expect(performance.now() - started).toBeLessThan(15_000);
    }),
    { numRuns: 40 },
  );
});

// The host is put in lower case and gets its slash. Other schemes, names with passwords and an
// address of 2049 characters give no link.
it.each([
  ["HTTPS://Example.COM", "https://example.com/"],
  ["javascript:alert(1)", null],
  ["https://a:b@example.com/", null],
  [`https://example.com/${"x".repeat(2029)}`, null],
  ["", null],
])("makes a link of %.60s", (text, expected) => {
  expect(normalizeCalendarUrl(text)).toBe(expected);
});

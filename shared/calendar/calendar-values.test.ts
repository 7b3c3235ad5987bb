/*
 * Pins down how calendar values from outside are brought into one exact form or refused.
 * Identities become keys and note ids, which have to stay the same between releases, so those are
 * compared with literal values. Moments, texts and links run through tables of input and expected
 * result, where null means refused.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import {
  buildCalendarEventKey,
  type CalendarIdentity,
  calendarEventNoteId,
  isCalendarEventKey,
  parseCalendarEventKey,
} from "./identity";
import { normalizeCalendarInstant } from "./instants";
import { normalizeCalendarText, normalizeCalendarUrl } from "./text";

const identity: CalendarIdentity = {
  provider: "google",
  calendarId: "primary",
  providerEventId: "abc",
  recurrenceId: null,
};
/**
 * A null `recurrenceId` is written as the empty string in last place.
 */
const KEY = 'quimbel-calendar-event:v1:["google","primary","abc",""]';

it("names an event for ever by the same key and note id", () => {
  expect(buildCalendarEventKey(identity)).toBe(KEY);
  expect(parseCalendarEventKey(KEY)).toEqual(identity);
  expect(calendarEventNoteId(identity)).toBe("81fe9e8b-daa6-5bba-a95d-f355e9772318");
  expect(calendarEventNoteId({ ...identity, recurrenceId: "1" })).not.toBe(calendarEventNoteId(identity));
  // The decomposed e with its accent is composed first, so both spellings give one key.
  expect(buildCalendarEventKey({ ...identity, calendarId: "e\u0301" })).toContain('"\u00e9"');
  // 1024 emoji are 2048 UTF-16 units, yet fit, because lengths count code points.
  expect(isCalendarEventKey(buildCalendarEventKey({ ...identity, calendarId: "\u{1f600}".repeat(1024) }))).toBe(true);
});

it.each([" a", "a\u00a0", "a\tb", "a\u0085b", "x".repeat(1025), "", 7])("refuses %j as the id of a calendar", (id) => {
  expect(() => buildCalendarEventKey({ ...identity, calendarId: id as string })).toThrow(TypeError);
});

// The slice keeps the 26 characters of the prefix; nesting 100,000 brackets deep must give null
// and not throw.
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

// An offset may reach 14:00 and move the date: 10:00 at +14:00 is 20:00 the day before.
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

// Escapes are decoded repeatedly, and tags that appear by it are removed too. 55357 is half a
// surrogate pair and 1114112 lies one past the last code point, so both vanish.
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
  // The cut after two code points leaves a space at the end, which goes too.
  expect(normalizeCalendarText("\u{1f600} b", { maxChars: 2 })).toBe("\u{1f600}");
  expect(() => normalizeCalendarText(7, { maxChars: 9 })).toThrow(expect.objectContaining({ code: "invalid-text" }));
});

it("reads hostile markup in a moment", () => {
  const parts = ["<script", "<!--", "<a", "</svg", "<svg>", "<br ", "&#1", "<svg></svg>", "-->", ">"];
  const longLines = fc.array(fc.constantFrom(...parts), { minLength: 1, maxLength: 3 });
  fc.assert(
    fc.property(longLines, longLines, (repeated, end) => {
      const started = performance.now();
      // Up to 60,000 parts in a row make any scan that starts over at each opening show in the
      // time.
      normalizeCalendarText(repeated.join("").repeat(20_000) + end.join(""), { maxChars: 100, multiline: true });
      expect(performance.now() - started).toBeLessThan(15_000);
    }),
    { numRuns: 40 },
  );
});

// The address with 2029 x has 2049 characters, one over the limit.
it.each([
  ["HTTPS://Example.COM", "https://example.com/"],
  ["javascript:alert(1)", null],
  ["https://a:b@example.com/", null],
  [`https://example.com/${"x".repeat(2029)}`, null],
  ["", null],
])("makes a link of %.60s", (text, expected) => {
  expect(normalizeCalendarUrl(text)).toBe(expected);
});

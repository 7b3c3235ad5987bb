/*
 * Follows an event's note through its life as text: projected from a record, parsed back, checked
 * against its digest, placed anew among a person's words and merged between two devices. The
 * header carries the provider's fields and their hash, the body a block between two marks. What
 * lies outside both is the person's and has to survive each step. project() supplies the notes,
 * and parseFrontmatter turns their markdown back into the header and body that the checks and the
 * merge take.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { CALENDAR_MANAGED_END_MARKER, CALENDAR_MANAGED_START_MARKER } from "../../../shared/calendar/constants";
import { type CalendarEventRecord, compareCalendarAttendees } from "../../../shared/calendar/feed-records";
import { sampleEvent } from "../../../shared/calendar/sample-event";
import { normalizeCalendarText } from "../../../shared/calendar/text";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import {
  attendeeLine,
  calendarProjectionFromFrontmatter,
  calendarUserFrontmatter,
  canonicalCalendarJson,
  computeCalendarProjectionHash,
  isCalendarFrontmatter,
  type LegacyCalendarFrontmatter,
  serializeCalendarFrontmatter,
} from "./event-frontmatter";
import { calendarEventFolder, checkCalendarManagedBody, projectCalendarEventNote } from "./event-note";
import {
  extractManagedCalendarDescription,
  MANAGED_BODY_PLACEHOLDER,
  placeManagedCalendarBody,
  splitManagedCalendarBody,
} from "./managed-body";
import { compareCalendarAuthority, mergeCalendarEventNote } from "./merge-event-notes";

/**
 * Leaves existingBody out when there is none instead of passing undefined. With it the block is
 * set into that body; without it the note gets a fresh body that ends in the "## Notes" heading.
 */
const project = (changes: Partial<CalendarEventRecord> = {}, existingBody?: string) =>
  projectCalendarEventNote({
    version: 1,
    record: sampleEvent(changes),
    ...(existingBody !== undefined && { existingBody }),
  });

it("writes an event's note for ever in the same way", () => {
  const { markdown, path } = project();
  expect(path).toBe(`${calendarEventFolder}/81fe9e8b-daa6-5bba-a95d-f355e9772318.md`);
  // The hash pins what goes into the digest. If it alone moves while the text stays, saved notes
  // no longer fit the hash they carry and count as edited. A double backslash here is a single one
  // in the note, as this is a template literal: the header keeps "*north*" as it is, and the block
  // escapes it. "Attendees:" inside the description is escaped too, so that it differs from the
  // real heading below.
  expect(markdown).toMatchInlineSnapshot(`
    "---
    id: 81fe9e8b-daa6-5bba-a95d-f355e9772318
    type: event
    title: Planning
    created: 2026-02-01T08:01:00.000Z
    updated: 2026-02-02T08:00:00.000Z
    start: 2026-03-02T09:00:00.000Z
    end: 2026-03-02T10:00:00.000Z
    allDay: false
    timezone: Europe/Berlin
    location: Room 5, *north* wing
    attendees:
      - Ann Lee, ann@example.com (accepted, organizer)
      - bo@example.com (needs-action, optional)
    calendarManaged: true
    calendarSchema: 2
    calendarFeedVersion: 7
    calendarEventKey: quimbel-calendar-event:v1:["google","primary","abc",""]
    calendarProvider: google
    calendarId: primary
    calendarLabel: Work
    calendarProviderEventId: abc
    calendarRecurrenceId: ""
    calendarStatus: confirmed
    calendarProviderUpdatedAt: 2026-02-01T08:00:00.000Z
    providerEventUrl: https://calendar.example.com/event?eid=(1)
    meetingJoinUrl: ""
    calendarProjectionHash: ce451268df11dd654e6ab8f3b852adae17dadc3855da44af315a7a1b5261e933
    ---
    <!-- quimbel-calendar-managed:v1:start -->
    Time: 2026-03-02T09:00:00.000Z — 2026-03-02T10:00:00.000Z
    Timezone: Europe/Berlin
    Location: Room 5, \\*north* wing
    Calendar: Work
    Status: confirmed

    Description:
    Agenda:
    - \\[ ] budget \\#money

    Attendees\\:
    https://example.com/a_b?c=1&d=2

    Attendees:
    - Ann Lee, ann@example.com (accepted, organizer)
    - bo@example.com (needs-action, optional)

    Provider event: [Open provider event](https://calendar.example.com/event?eid=%281%29)
    Meeting: None
    <!-- quimbel-calendar-managed:v1:end -->

    ## Notes
    "
  `);
});

it("shows an all-day event without an end as a point", () => {
  // With no end, the start stands in for it. Since the end is exclusive, two equal days would span
  // nothing, so the block adds the word "point".
  const { managedBody, frontmatter } = project({ allDay: true, start: "2026-03-02", end: null, attendees: [] });
  expect(managedBody).toContain("\nTime: 2026-03-02 — 2026-03-02 (all-day; end exclusive; point)\n");
  expect(managedBody).toContain("\n\nAttendees:\nNone\n\n");
  expect(frontmatter.end).toBe("2026-03-02");
  expect(serializeCalendarFrontmatter(frontmatter)).toContain("\nattendees: []\n");
});

it("knows whether anybody touched what the provider says", () => {
  const { data, content } = parseFrontmatter(project().markdown);
  expect(checkCalendarManagedBody(data, content)).toBe(true);
  // Words around the block and properties outside the provider's fields don't enter the digest.
  expect(checkCalendarManagedBody({ ...data, mood: "good" }, `Hello\n${content}More`)).toBe(true);
  // The digest leaves out "updated", because each edit of the person's text changes it.
  expect(checkCalendarManagedBody({ ...data, updated: "2027-01-01T00:00:00.000Z" }, `${content}More`)).toBe(true);
  expect(checkCalendarManagedBody({ ...data, title: "Party" }, content)).toBe(false);
  expect(checkCalendarManagedBody(data, content.replace("budget", "cake"))).toBe(false);
  // Two whole blocks fail even though each of them alone would match the hash.
  expect(checkCalendarManagedBody(data, content + content)).toBe(false);
  expect(checkCalendarManagedBody(data)).toBe(false);
  // Undefined means that the note isn't a managed one, which callers must tell from false, a
  // managed note that was touched.
  expect(checkCalendarManagedBody({ ...data, type: "note" }, content)).toBeUndefined();
  expect(calendarUserFrontmatter({ ...data, mood: "good" })).toEqual({ mood: "good" });
});

it("replaces its block and keeps the person's text", () => {
  const old = project();
  const { managedBody } = project({ title: "Other", location: "" });
  const own = `${old.body}Mine\n`;
  // Setting the same block in again changes nothing, so a repeated projection leaves the body as
  // it was.
  expect(project({}, own).body).toBe(own);
  expect(placeManagedCalendarBody(own, managedBody)).toBe(own.replace(old.managedBody, managedBody));
  expect(placeManagedCalendarBody("Mine", managedBody)).toBe(`${managedBody}\n\nMine`);
  // A lone start mark after the whole block does no harm: the first block is replaced and the
  // stray mark stays.
  const copied = `${own}${CALENDAR_MANAGED_START_MARKER}\n`;
  expect(placeManagedCalendarBody(copied, managedBody)).toBe(copied.replace(old.managedBody, managedBody));
  // A stray start mark ahead of the block leaves its extent in doubt. Nothing is replaced then:
  // the new block goes on top, and the old body stays below it, old block included.
  const stray = `${CALENDAR_MANAGED_START_MARKER}\n${own}`;
  expect(placeManagedCalendarBody(stray, managedBody)).toBe(`${managedBody}\n\n${stray}`);
});

it.each([CALENDAR_MANAGED_START_MARKER, CALENDAR_MANAGED_END_MARKER])(
  "leaves nothing behind of a block that lost its mark %s",
  (mark) => {
    const own = `${project().body}Mine\n`;
    // The remains still read as the calendar wrote them, so they give way to the new block instead
    // of standing beside it.
    expect(project({}, own.replace(`${mark}\n`, "")).body).toBe(own);
    // One changed line makes the remains the person's words, which have to be kept even at the
    // price of doubled text.
    const changed = project({}, own.replace(`${mark}\n`, "").replace("Agenda:", "Agenda, by me:")).body;
    expect(changed).toContain("Agenda, by me:");
    expect(changed.endsWith("Mine\n")).toBe(true);
  },
);

/**
 * Strings together up to eight pieces that mean something to YAML, to Markdown or to the block's
 * own layout, such as "---", ": ", "[[Plan]]" or "Attendees:", mixed with arbitrary characters.
 * Joined at random, they form the line starts, indents and false headings that a writer could
 * forget to escape.
 */
const anyText = fc
  .array(
    fc.oneof(
      fc.constantFrom(
        "\n",
        "\n\n",
        " ",
        "    ",
        "None",
        "Attendees:",
        "Description:",
        "\\",
        "&#32;",
        "\u00a0",
        "1",
        "true",
      ),
      fc.constantFrom(
        "https://a.b/c_d?e=f&#45;",
        "[[Plan]]",
        "- ",
        "---",
        "#tag",
        "==",
        "_",
        "'",
        '"',
        ": ",
        "{}",
        "[a]",
      ),
      fc.string({ unit: "binary", maxLength: 3 }),
    ),
    { maxLength: 8 },
  )
  .map((parts) => parts.join(""));
const line = (maxChars: number) => anyText.map((text) => normalizeCalendarText(text, { maxChars }));
/**
 * Whether normalizing once more would leave the text alone. Only such text can be expected back
 * unchanged.
 */
const isStable = (text: string, multiline: boolean) =>
  normalizeCalendarText(text, { maxChars: 2000, multiline }) === text;

it("reads back every text that it writes", () => {
  const description = anyText.map((text) => normalizeCalendarText(text, { maxChars: 2000, multiline: true }));
  fc.assert(
    fc.property(line(512), description, line(300), (title, text, name) => {
      // Cases with an empty title or name are skipped: a header must have a title, and this
      // attendee has no address to fall back on.
      fc.pre(isStable(title, false) && isStable(text, true) && isStable(name, false) && title !== "" && name !== "");
      const attendees = [{ name, email: "", response: "unknown", organizer: false, optional: false }] as const;
      // The block doesn't show the title, so the same text also serves as location and passes
      // through the escaping of both header and block.
      const { markdown, frontmatter } = project({ title, description: text, location: title, attendees });
      const { data, content } = parseFrontmatter(markdown);
      expect({ ...data }).toEqual(frontmatter);
      expect(checkCalendarManagedBody(data, content)).toBe(true);
      // The description may be empty, or be the very word "None" that the block writes for missing
      // things. Either has to come back as itself.
      expect(extractManagedCalendarDescription(content)).toBe(text === "None" ? "None" : text);
    }),
    { numRuns: 500 },
  );
});

it("never writes two attendees alike", () => {
  const texts = ["", "a@b.c", "A", "A, 1@b.c", "A,", "1@b.c", "A (accepted)"];
  const attendees = texts.flatMap((name) =>
    ["", "1@b.c", "a@b.c"].map(
      (email) => ({ name, email, response: "accepted", organizer: true, optional: true }) as const,
    ),
  );
  // Pairs with neither name nor address are left out, as nothing would stand before their remarks.
  const lines = attendees.filter(({ name, email }) => name + email !== "").map(attendeeLine);
  expect(new Set(lines).size).toBe(lines.length);
  expect(attendeeLine(sampleEvent().attendees[0]!)).toBe("Ann Lee, ann@example.com (accepted, organizer)");
  expect(compareCalendarAttendees(attendees[1]!, attendees[2]!)).toBe(-1);
});

it("refuses a header that belongs to another event", () => {
  const { frontmatter } = project();
  expect(isCalendarFrontmatter(frontmatter)).toBe(true);
  // The id is well formed but belongs to the event "x". It is refused because the id has to follow
  // from the provider, calendar and event named in the same header.
  expect(isCalendarFrontmatter({ ...frontmatter, id: project({ providerEventId: "x" }).noteId })).toBe(false);
  expect(isCalendarFrontmatter({ ...frontmatter, more: 1 })).toBe(false);
  expect(() => canonicalCalendarJson({ a: undefined })).toThrow("unsupported value");
  expect(() => canonicalCalendarJson([Number.NaN])).toThrow("non-finite");
  // Keys come out sorted and -0 as 0, so equal content gives equal text and thereby an equal
  // digest.
  expect(canonicalCalendarJson({ b: -0, a: [null] })).toBe('{"a":[null],"b":0}');
});

/**
 * Builds a note of schema 1, which has no feed version. The hash must be computed afresh, since it
 * covers the schema number and the set of fields. It doesn't cover "updated", so notes that differ
 * only in that argument share one hash.
 */
function legacyNote(updated: string) {
  const { calendarFeedVersion: _version, ...rest } = project().frontmatter;
  const properties = { ...rest, calendarSchema: 1 as const, updated };
  const { managedBody, body } = project();
  const hash = computeCalendarProjectionHash(properties, managedBody);
  const frontmatter: LegacyCalendarFrontmatter = { ...properties, calendarProjectionHash: hash };
  return { text: `---\n${serializeCalendarFrontmatter(frontmatter)}\n---\n${body}`, frontmatter };
}

it("merges the notes of two devices by what the provider said last", () => {
  const side = (markdown: string) => {
    const { data, content } = parseFrontmatter(markdown);
    return { frontmatter: data, body: content };
  };
  const at = (feedVersion: number, title = "Planning") => side(project({ feedVersion, title }).markdown);
  const path = project().path;
  // Boils a merge down to one word: the winning title, the reason for a conflict, or "-" when the
  // notes aren't the calendar's.
  const merge = (base: typeof plain, ours: typeof plain, theirs: typeof plain, notePath = path) => {
    const result = mergeCalendarEventNote({ path: notePath, base, ours, theirs });
    return result.kind === "clean"
      ? result.providerFrontmatter.title
      : result.kind === "conflict"
        ? result.reason
        : "-";
  };
  const plain = side("---\nid: a\n---\nText");
  const old = side(legacyNote("2026-02-03T08:00:00.000Z").text);
  const regress = "managed calendar authority would regress";
  expect(merge(plain, plain, plain)).toBe("-");
  // One side lost its calendar header while the other two have theirs, so this isn't treated as an
  // ordinary note.
  expect(merge(at(1), plain, at(2))).toBe("invalid managed calendar projection");
  expect(merge(at(5), at(7, "Ours"), at(9, "Theirs"))).toBe("Theirs");
  // Both sides claim version 9 but differ in title, so the version can't choose between them.
  expect(merge(at(5), at(9, "Ours"), at(9, "Theirs"))).toBe("managed calendar authority is ambiguous");
  // The sides agree with each other, yet 9 lies behind the 10 of their common base, and going back
  // is refused.
  expect(merge(at(10), at(9), at(9))).toBe(regress);
  // A note with any feed version outranks one without, though the old note's "updated" is a day
  // later here.
  expect(merge(old, at(1, "Ours"), old)).toBe("Ours");
  expect(merge(at(1), old, old)).toBe(regress);
  // The folder may differ as long as the file is still named after the event's id; the next case
  // changes the name and fails.
  expect(merge(at(1), at(1), at(1), `Old/${path.slice(7)}`)).toBe("Planning");
  expect(merge(at(1), at(1), at(1), "events/Planning.md")).toBe("managed calendar identity mismatch");

  const ours = { ...at(9), body: `${at(9).body}Mine\n` };
  // Both bodies come back with a placeholder where the block stood, so the person's text can be
  // merged apart from the provider's.
  expect(mergeCalendarEventNote({ path, base: at(9), ours, theirs: at(9) })).toMatchObject({
    managedBody: splitManagedCalendarBody(ours.body)!.managedBody,
    baseBodyTemplate: `${MANAGED_BODY_PLACEHOLDER}\n\n## Notes\n`,
    oursBodyTemplate: `${MANAGED_BODY_PLACEHOLDER}\n\n## Notes\nMine\n`,
  });
});

it("reads notes from before the feed had versions", () => {
  const { text, frontmatter } = legacyNote("2026-02-03T08:00:00.000Z");
  const { data, content } = parseFrontmatter(text);
  expect(checkCalendarManagedBody(data, content)).toBe(true);
  expect({ ...calendarProjectionFromFrontmatter(data) }).toEqual(frontmatter);
  // Without feed versions, "updated" decides: the 3rd of February comes before the 4th.
  expect(compareCalendarAuthority(frontmatter, legacyNote("2026-02-04T08:00:00.000Z").frontmatter)).toBe(-1);
  expect(compareCalendarAuthority(project().frontmatter, frontmatter)).toBe(1);
});

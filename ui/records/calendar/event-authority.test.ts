/*
 * Checks that an event note's own header is enough to tell which event it belongs to. Each test
 * projects the sample event into a note, then hands the header, whole or altered, to the code that
 * removes, guards or compares notes.
 */
import { expect, it } from "vitest";
import { buildCalendarFeedTombstone, isCalendarReconcileOperation } from "../../../shared/calendar/operations";
import { sampleEvent } from "../../../shared/calendar/sample-event";
import { projectCalendarEventNote } from "./event-note";
import { assertManagedCalendarNote, calendarOperationIdentity, calendarProjectionMatches } from "./reconciliation";

const event = sampleEvent();
const other = sampleEvent({ providerEventId: "abd", feedVersion: 8 });

it("removes the note of an event that its own properties name", () => {
  const { frontmatter } = projectCalendarEventNote({ version: 1, record: event });
  const operation = buildCalendarFeedTombstone({ custom: { ...frontmatter } }, 0);
  // The header writes a missing recurrence as empty text, which has to come back as null.
  expect(operation?.change).toMatchObject({ eventKey: event.eventKey, feedVersion: 7, recurrenceId: null });
  expect(isCalendarReconcileOperation(operation)).toBe(true);
  // The key in the header still names the calendar "primary", so the header contradicts itself and
  // yields no operation.
  expect(buildCalendarFeedTombstone({ custom: { ...frontmatter, calendarId: "other" } }, 0)).toBeNull();
});

it("knows an event's own note", () => {
  const { frontmatter, noteId } = projectCalendarEventNote({ version: 1, record: event });
  const header = { ...frontmatter, attendees: [...frontmatter.attendees], mood: "good" };
  // Gives back a function, since toThrow has to make the call itself to catch the error.
  const check =
    (changed: object, key = event.eventKey) =>
    () =>
      assertManagedCalendarNote({ ...header, ...changed }, noteId, key);
  expect(check({})).not.toThrow();
  expect(check({}, other.eventKey)).toThrow(expect.objectContaining({ code: "identity-mismatch" }));
  expect(check({ calendarSchema: 3 })).toThrow(expect.objectContaining({ code: "unmanaged-note" }));
  expect(calendarProjectionMatches(header, frontmatter)).toBe(true);
  // Neither another feed version nor the person's own "mood" counts as a difference; a changed
  // location does.
  expect(calendarProjectionMatches({ ...header, calendarFeedVersion: 3 }, frontmatter)).toBe(true);
  expect(calendarProjectionMatches({ ...header, location: "" }, frontmatter)).toBe(false);
  expect(calendarOperationIdentity({ version: 1, kind: "upsert", record: event })).toMatchObject({ noteId });
});

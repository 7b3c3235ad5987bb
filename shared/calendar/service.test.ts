/*
 * Tries the checks on feed records and service records, and the operations made from them. The
 * cases start from a valid value and mostly change one member, so a refusal points at one rule.
 * The values at the top are shared: two sample events, an upsert for the first and a tombstone for
 * the second serve the pages and answers further down.
 */
import { expect, it } from "vitest";
import {
  type CalendarFeedChange,
  isCalendarAuthorityResponse,
  isCalendarBootstrapPage,
  isCalendarEventRecord,
  isCalendarIgnoredSeriesPage,
  isCalendarIncrementalResponse,
} from "./feed-records";
import { calendarAuthorityOperation, toCalendarReplicaError } from "./operations";
import { sampleEvent } from "./sample-event";
import {
  isCalendarHealthList,
  isCalendarProviderAvailability,
  isCalendarProviderConnection,
  isCalendarVaultHealth,
  isCalendarVaultSettings,
  isProviderCalendarList,
} from "./service-records";

const event = sampleEvent();
const [ann, bo] = event.attendees;
/**
 * Follows the first event both in key order, "abd" after "abc", and in the feed, 8 after 7. The
 * page tests rely on both.
 */
const other = sampleEvent({ providerEventId: "abd", feedVersion: 8 });
/**
 * Has no version on purpose of the type: an upsert change may leave it out.
 */
const upsert: CalendarFeedChange = { kind: "upsert", feedVersion: 7, record: event };
/**
 * Null stands for a service that holds nothing of the event, which yields a tombstone at feed
 * version 8.
 */
const gone = calendarAuthorityOperation(other.eventKey, null, 8);
/**
 * Narrows the union for the compiler. Were it ever null, the valid incremental page below would
 * fail.
 */
const tombstone = gone.kind === "tombstone" ? gone.change : null;

// The rows replace members of the valid event. The time with +01:00 is the same moment as the
// original start and fails for its form alone. The all-day row has to change start and end as
// well, since both must then be days.
it.each([
  ["as it is", {}, true],
  ["with a member too many", { more: 1 }, false],
  ["of another version", { version: 2 }, false],
  ["under another event's key", { eventKey: other.eventKey }, false],
  ["with a time in another form", { start: "2026-03-02T10:00:00+01:00" }, false],
  ["that ends before it starts", { end: "2026-03-01T00:00:00.000Z" }, false],
  ["of one day without extent", { allDay: true, start: "2026-03-02", end: "2026-03-02" }, true],
  ["changed before it was seen", { changedAt: "2026-01-01T00:00:00.000Z" }, false],
  ["with attendees out of order", { attendees: [bo, ann] }, false],
  ["with an attendee twice", { attendees: [ann, ann] }, false],
  ["with nobody for an attendee", { attendees: [{ ...ann, name: "", email: "" }] }, false],
  ["with markup in its title", { title: "<b>Plan</b>" }, false],
  ["with a script for a link", { meetingJoinUrl: "javascript:alert(1)" }, false],
])("checks an event %s", (_, changes, expected) => {
  expect(isCalendarEventRecord({ ...event, ...changes })).toBe(expected);
});

/**
 * A valid last page: the keys ascend, the later record is at 8, and so is the snapshot.
 */
const page = {
  version: 1,
  kind: "bootstrap-page",
  snapshotVersion: 8,
  records: [event, other],
  nextCursor: null,
  done: true,
};
// A cursor contradicts done until done is false as well. The last row lowers the snapshot to 7,
// below the second record.
it.each([
  [{}, true],
  [{ nextCursor: "c" }, false],
  [{ nextCursor: "c", done: false }, true],
  [{ records: [other, event] }, false],
  [{ records: [event, event] }, false],
  [{ snapshotVersion: 7 }, false],
])("checks a page of all events with %j", (changes, expected) => {
  expect(isCalendarBootstrapPage({ ...page, ...changes })).toBe(expected);
});

/**
 * Starts at 5, has changes at 7 and 8, and is finished at 9.
 */
const changes = {
  version: 1,
  kind: "incremental-page",
  afterVersion: 5,
  highWaterVersion: 9,
  nextAfterVersion: 9,
  changes: [upsert, tombstone],
  done: true,
};
const reset = { version: 1, kind: "reset-required", afterVersion: 1, resetBeforeVersion: 3, highWaterVersion: 3 };
// A finished page must lead to 9, so 8 is right only when done is false. Without changes an
// unfinished page stays at 5. Starting at 7 fails because the first change, also at 7, must lie
// after the start.
it.each([
  [changes, true],
  [{ ...changes, nextAfterVersion: 8 }, false],
  [{ ...changes, nextAfterVersion: 8, done: false }, true],
  [{ ...changes, nextAfterVersion: 5, changes: [], done: false }, true],
  [{ ...changes, changes: [upsert, upsert] }, false],
  [{ ...changes, afterVersion: 7 }, false],
  [reset, true],
  [{ ...reset, resetBeforeVersion: 1 }, false],
])("checks the answer %#", (answer, expected) => {
  expect(isCalendarIncrementalResponse(answer)).toBe(expected);
});

it("checks what the service holds of events", () => {
  const authority = { version: 1, eventKey: event.eventKey, change: upsert };
  // The highWaterVersion of 7 is just enough for the upsert at 7; the last of these four
  // expectations lowers it to 6.
  const response = (...authorities: object[]) => ({ version: 1, highWaterVersion: 7, authorities });
  expect(isCalendarAuthorityResponse(response(authority))).toBe(true);
  expect(isCalendarAuthorityResponse(response(authority, authority))).toBe(false);
  // The key names one event and the change another.
  expect(isCalendarAuthorityResponse(response({ ...authority, eventKey: other.eventKey }))).toBe(false);
  expect(isCalendarAuthorityResponse({ ...response(authority), highWaterVersion: 6 })).toBe(false);
  const ignored = { version: 1, policyVersion: 0, ruleId: "r", eventKeys: [event.eventKey], done: true };
  expect(isCalendarIgnoredSeriesPage({ ...ignored, nextCursor: event.eventKey })).toBe(true);
  // The cursor has to be an event key, which "next" isn't.
  expect(isCalendarIgnoredSeriesPage({ ...ignored, nextCursor: "next" })).toBe(false);
});

/**
 * Leaves out retentionDays, which is optional. Its daysBack of 0 is valid, while the second row
 * shows that daysAhead can't be 0.
 */
const settings = { version: 1, paused: false, daysBack: 0, daysAhead: 1, selectedCalendars: [] };
const chosen = { provider: "google", calendarId: "b", color: "#aabbcc" };
// The row with two calendars fails for their order, "b" before "a". The second of them also shows
// a calendar without a color, which is allowed.
it.each([
  [{}, true],
  [{ daysAhead: 0 }, false],
  [{ retentionDays: 31 }, false],
  [{ selectedCalendars: [chosen] }, true],
  [{ selectedCalendars: [{ ...chosen, color: "#AABBCC" }] }, false],
  [{ selectedCalendars: [chosen, { provider: "google", calendarId: "a" }] }, false],
])("checks settings with %j", (changed, expected) => {
  expect(isCalendarVaultSettings({ ...settings, ...changed })).toBe(expected);
});

it("checks how the service is", () => {
  const at = "2026-03-02T09:00:00.000Z";
  const jobs = { pendingJobCount: 0, retryingJobCount: 0, failedJobCount: 0, nextRetryAt: null, error: null };
  // A success without a known attempt passes, as the rule on times needs both.
  const health = { version: 1, state: "healthy", phase: "idle", lastAttemptAt: null, lastSuccessAt: at, ...jobs };
  const ofVault = { ...health, highWaterVersion: 0, reauthorizationRequired: false, subscriptionState: "active" };
  const ofCalendar = { ...health, provider: "google", calendarId: "a" };
  expect(isCalendarVaultHealth(ofVault)).toBe(true);
  // The attempt lies a day before the success.
  expect(isCalendarVaultHealth({ ...ofVault, lastAttemptAt: "2026-03-01T09:00:00.000Z" })).toBe(false);
  expect(isCalendarHealthList({ version: 1, calendars: [ofCalendar] })).toBe(true);
  // The same calendar twice gives equal sort keys, which don't ascend.
  expect(isCalendarHealthList({ version: 1, calendars: [ofCalendar, ofCalendar] })).toBe(false);
  const provider = "google";
  const connection = { version: 1, provider, state: "connected", connectedAt: at, lastSuccessAt: null, error: null };
  expect(isCalendarProviderConnection(connection)).toBe(true);
  // The connection is refused because of the empty code in its error.
  expect(isCalendarProviderConnection({ ...connection, error: { code: "", message: "No", retryable: true } })).toBe(
    false,
  );
  const offer = { version: 1, provider, availability: "available", readOnly: true };
  expect(isCalendarProviderAvailability(offer)).toBe(true);
  expect(isCalendarProviderAvailability({ ...offer, readOnly: false })).toBe(false);
  const calendar = { version: 1, provider, calendarId: "a", label: "A", color: null, timezone: null };
  const calendars = [{ ...calendar, primary: true, readOnly: false }];
  expect(isProviderCalendarList({ version: 1, provider, calendars })).toBe(true);
  // The list names another provider than the calendar in it.
  expect(isProviderCalendarList({ version: 1, provider: "microsoft", calendars })).toBe(false);
});

it("makes operations of what the service holds", () => {
  // The highest version of 0 is raised to 1, the time is the start of 1970, and the id "abc" is
  // read back out of the key.
  expect(calendarAuthorityOperation(event.eventKey, null, 0)).toMatchObject({
    change: { feedVersion: 1, changedAt: "1970-01-01T00:00:00.000Z", providerEventId: "abc" },
  });
  // The text "x" lacks the prefix of a key, so no identity can be read from it.
  expect(() => calendarAuthorityOperation("x", null, 0)).toThrow(
    expect.objectContaining({ code: "calendar-authority-invalid" }),
  );
});

// The rows cover a code that needs cleaning, one that contains "invalid", "authority" not taken
// for "auth", a failure that is no object, and an error known by its name alone.
it.each([
  [{ code: "Auth-Expired!" }, "auth-expired-", "Calendar access requires an active account session.", false],
  [
    { code: "calendar-bootstrap-invalid" },
    "calendar-bootstrap-invalid",
    "Calendar data could not be validated safely.",
    true,
  ],
  [{ code: "calendar-authority-failed" }, "calendar-authority-failed", "Calendar sync could not be completed.", true],
  ["no", "calendar-replica-failed", "Calendar sync could not be completed.", true],
  [new RangeError("secret"), "rangeerror", "Calendar sync could not be completed.", true],
])("tells people of the failure %j", (failure, code, message, retryable) => {
  // The whole result is compared, so the text "secret" of the RangeError would be noticed if it
  // came through in any member.
  expect(toCalendarReplicaError(failure)).toEqual({ code, message, retryable });
});

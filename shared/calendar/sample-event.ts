/*
 * Builds a complete event that passes the record check and lets a test replace members of it. The
 * identity is worked out first, so that the key follows a changed id.
 */
import type { CalendarEventRecord } from "./feed-records";
import { buildCalendarEventKey, type CalendarIdentity } from "./identity";

/** An event to test with. */
export function sampleEvent(changes: Partial<CalendarEventRecord> = {}): CalendarEventRecord {
  // With providerEventId "abd" the key names abd, and the record stays valid.
  const identity: CalendarIdentity = {
    provider: changes.provider ?? "google",
    calendarId: changes.calendarId ?? "primary",
    providerEventId: changes.providerEventId ?? "abc",
    recurrenceId: changes.recurrenceId ?? null,
  };
  // The changes are spread last and so win, even an eventKey that contradicts the identity. The
  // attendees stand in the order the check demands: ann before bo.
  return {
    version: 1,
    feedVersion: 7,
    eventKey: buildCalendarEventKey(identity),
    ...identity,
    calendarLabel: "Work",
    status: "confirmed",
    title: "Planning",
    description: "Agenda:\n- [ ] budget #money\n\nAttendees:\nhttps://example.com/a_b?c=1&d=2",
    location: "Room 5, *north* wing",
    attendees: [
      { name: "Ann Lee", email: "ann@example.com", response: "accepted", organizer: true, optional: false },
      { name: "", email: "bo@example.com", response: "needs-action", organizer: false, optional: true },
    ],
    allDay: false,
    start: "2026-03-02T09:00:00.000Z",
    end: "2026-03-02T10:00:00.000Z",
    timezone: "Europe/Berlin",
    providerUpdatedAt: "2026-02-01T08:00:00.000Z",
    firstSeenAt: "2026-02-01T08:01:00.000Z",
    changedAt: "2026-02-02T08:00:00.000Z",
    providerEventUrl: "https://calendar.example.com/event?eid=(1)",
    meetingJoinUrl: null,
    ...changes,
  };
}

/*
 * Reads calendars from Microsoft Graph, where the list of changes gives the place to go on from
 * and the lists of occurrences give the contents. `readAll` runs through the first for its cursor
 * alone and then reads the range. `readChanges` passes on removals and single events at once,
 * gathers the series that were touched and reads their occurrences afterwards. A cursor is a whole
 * address, followed as it stands, and `pages` sends the same headers with each request.
 */
import type { CalendarAttendeeResponse } from "../../../shared/calendar/constants";
import { normalizeCalendarInstant } from "../../../shared/calendar/instants";
import type { PlainObject } from "../../../shared/json/values";
import type { SourceChange } from "../vault-feeds";
import type { ImportRange } from "../vault-settings";
import { idOf, itemsOf, memberOf, sortCalendars, textOf, toProviderCalendar, toSeenEvent } from "./loose-values";
import type { CalendarFacts, CalendarProviderApi } from "./provider";
import { ProviderError } from "./provider-error";
import type { ProviderRequests } from "./provider-request";
import { toZoneName } from "./windows-zones";

/**
 * Who organizes counts as having accepted; the role itself is kept apart, in the attendee's
 * `organizer`.
 */
const RESPONSES: Readonly<Record<string, CalendarAttendeeResponse>> = {
  accepted: "accepted",
  organizer: "accepted",
  declined: "declined",
  tentativelyAccepted: "tentative",
  notResponded: "needs-action",
  none: "needs-action",
};

/** Ids that stay when an event moves, times in UTC, and texts without markup. */
const HEADERS = {
  Prefer: 'IdType="ImmutableId", outlook.timezone="UTC", outlook.body-content-type="text", odata.maxpagesize=250',
};
/**
 * What `toChange` reads must be named here, or it is missing from every item that `occurrences`
 * fetches. Items straight from the list of changes aren't narrowed by it.
 */
const EVENT_MEMBERS = [
  ...["id", "type", "seriesMasterId", "originalStart", "subject", "body", "location", "attendees", "organizer"],
  ...["isAllDay", "start", "end", "originalStartTimeZone", "showAs", "isCancelled", "lastModifiedDateTime", "webLink"],
  "onlineMeeting",
].join(",");

/** Each is asked for by itself. More are read sooner with everything else. */
const MOST_SERIES = 50;

/**
 * Its lists name the address of their next page. What changed comes from a list of its own, in which occurrences have
 * little more than their ids, so that a series of which anything changed is read whole.
 */
export const microsoftCalendars: CalendarProviderApi = {
  authorization: { scope: "offline_access Calendars.Read", prompt: "select_account" },

  async listCalendars(requests) {
    const calendars: PlainObject[] = [];
    for await (const { items } of pages(requests, `${requests.apiAddress}/me/calendars?$top=100`)) {
      calendars.push(...items);
    }
    return sortCalendars(calendars.map(toCalendar));
  },

  // The headers are those that `pages` sends for the list, so that both name the calendar by the
  // same kind of id and the comparison holds.
  async getCalendar(requests, calendarId) {
    const calendar = toCalendar(await requests.get(calendarAddress(requests, calendarId), HEADERS));
    if (calendar?.calendarId === calendarId) return calendar;
    throw new ProviderError("provider-answer-invalid");
  },

  async *readAll(requests, calendar, range) {
    // The place comes first: what changes while the events are read is told again afterwards.
    const address = calendarAddress(requests, calendar.calendarId);
    // The empty generator yields nothing for any item, so this passes on no changes and only hands
    // out the cursor at the end.
    const cursor = yield* changedItems(requests, `${address}/calendarView/delta?${queryOf(range)}`, function* () {});
    yield* occurrences(requests, calendar, `${address}/calendarView`, range);
    return cursor;
  },

  // `place` is the cursor that an earlier reading returned.
  async *readChanges(requests, calendar, place, range) {
    // A set, as one series may turn up many times: three changed occurrences of "s1" lead to one
    // reading of "s1".
    const series = new Set<string>();
    const cursor = yield* changedItems(requests, place, function* (item): Generator<SourceChange> {
      const id = idOf(item["id"]);
      // A master is its own series, an occurrence names its master, and a single event has
      // neither.
      const seriesId = item["type"] === "seriesMaster" ? id : idOf(item["seriesMasterId"]);
      // Removal is tested first, by the mere presence of the member: a removed item has no
      // contents that `toChange` could read.
      if (item["@removed"] !== undefined) {
        if (id !== null) yield { kind: "removed", providerRef: id };
      } else if (seriesId !== null) series.add(seriesId);
      else yield* toChange(calendar, item);
    });
    // 50 series are still read one by one, 51 are not: the code "cursor-gone" asks for everything
    // anew. Each series takes at least one of the limited requests of a reading. Removals and
    // single events have already been yielded here.
    if (series.size > MOST_SERIES) throw new ProviderError("cursor-gone");
    for (const id of series) {
      const address = `${calendarAddress(requests, calendar.calendarId)}/events/${encodeURIComponent(id)}/instances`;
      yield* occurrences(requests, calendar, address, range);
    }
    // Given only after every series was read. A failure on the way hands out no cursor, so the old
    // place still covers these changes.
    return cursor;
  },
};

/**
 * Unencoded, a slash in an id would lead to another path.
 */
function calendarAddress({ apiAddress }: ProviderRequests, calendarId: string): string {
  return `${apiAddress}/me/calendars/${encodeURIComponent(calendarId)}`;
}

/**
 * Put into an address it becomes text such as startDateTime=2024-05-01T00%3A00%3A00.000Z. A time
 * that is no valid date throws a RangeError.
 */
function queryOf({ from, to }: ImportRange): URLSearchParams {
  return new URLSearchParams({ startDateTime: new Date(from).toISOString(), endDateTime: new Date(to).toISOString() });
}

/**
 * `later` is where to ask for changes next time. It is null on pages that name no such address.
 */
interface ListPage {
  readonly items: readonly PlainObject[];
  readonly later: string | null;
}

/**
 * The next address brings its query along, but not the headers, which are therefore sent anew.
 * `requests.get` refuses one outside the API or one asked for before, which ends a circle.
 */
async function* pages(requests: ProviderRequests, first: string): AsyncGenerator<ListPage> {
  for (let address: string | null = first; address !== null; ) {
    const page = await requests.get(address, HEADERS);
    yield { items: itemsOf(page, "value"), later: textOf(page["@odata.deltaLink"]) };
    address = textOf(page["@odata.nextLink"]);
  }
}

async function* changedItems(
  requests: ProviderRequests,
  first: string,
  read: (item: PlainObject) => Iterable<SourceChange>,
): AsyncGenerator<SourceChange, string> {
  let cursor: string | null = null;
  for await (const { items, later } of pages(requests, first)) {
    for (const item of items) yield* read(item);
    cursor = later;
  }
  // Without this address the next reading would have nowhere to begin.
  if (cursor === null) throw new ProviderError("provider-answer-invalid");
  return cursor;
}

/**
 * Serves a calendar's view as well as one series' instances, since both take the same range and
 * members.
 */
async function* occurrences(
  requests: ProviderRequests,
  calendar: CalendarFacts,
  address: string,
  range: ImportRange,
): AsyncGenerator<SourceChange, void> {
  for await (const { items } of pages(requests, `${address}?${queryOf(range)}&$top=250&$select=${EVENT_MEMBERS}`)) {
    for (const item of items) yield* toChange(calendar, item);
  }
}

/**
 * No zone is read here, so events have only their own. A calendar is read-only just when `canEdit`
 * is false, not when it is missing.
 */
function toCalendar({ id, name, hexColor, isDefaultCalendar, canEdit }: PlainObject) {
  return toProviderCalendar("microsoft", {
    calendarId: id,
    label: name,
    color: hexColor,
    timezone: null,
    primary: isDefaultCalendar === true,
    readOnly: canEdit === false,
  });
}

/**
 * Yields one change or none, so that callers can pass it on with `yield*`.
 */
function* toChange(calendar: CalendarFacts, item: PlainObject): Generator<SourceChange> {
  const allDay = item["isAllDay"] === true;
  const timeOf = (value: unknown) => {
    const time = utcTimeOf(memberOf(value, "dateTime"));
    return allDay ? nearestDay(time) : time;
  };
  // Attendees carry no mark of their own for this, so each one's address is compared with the
  // organizer's. If that is missing, nobody matches, not even an attendee without an address.
  const organizer = memberOf(memberOf(item["organizer"], "emailAddress"), "address");
  // A missing member and a null one both mean that there is no series; the tests below look for
  // null alone.
  const seriesId = item["seriesMasterId"] ?? null;
  const event = toSeenEvent(calendar, {
    ref: item["id"],
    seriesId: seriesId ?? item["id"],
    recurrenceId: seriesId === null ? null : (normalizeCalendarInstant(item["originalStart"]) ?? idOf(item["id"])),
    status: item["isCancelled"] === true ? "cancelled" : item["showAs"] === "tentative" ? "tentative" : "confirmed",
    title: item["subject"],
    description: memberOf(item["body"], "content"),
    location: memberOf(item["location"], "displayName"),
    attendees: item["attendees"],
    toAttendee: ({ emailAddress, status, type }) => ({
      name: memberOf(emailAddress, "name"),
      email: memberOf(emailAddress, "address"),
      response: RESPONSES[String(memberOf(status, "response"))] ?? "unknown",
      organizer: organizer !== undefined && memberOf(emailAddress, "address") === organizer,
      optional: type === "optional",
    }),
    allDay,
    start: timeOf(item["start"]),
    end: timeOf(item["end"]),
    timezone: toZoneName(textOf(item["originalStartTimeZone"])),
    updatedAt: item["lastModifiedDateTime"],
    url: item["webLink"],
    joinUrl: memberOf(item["onlineMeeting"], "joinUrl"),
  });
  if (event) yield { kind: "seen", event };
}

/** Times come without a zone, as this asked for those of UTC. */
function utcTimeOf(value: unknown): string | null {
  // "2024-05-01T08:00:00" becomes "2024-05-01T08:00:00Z". Without the letter it could be taken for
  // local time.
  return normalizeCalendarInstant(`${textOf(value) ?? ""}Z`);
}

/** A whole day begins at midnight where the event was made, which may be some hours off that of UTC. */
function nearestDay(time: string | null): string | null {
  if (time === null) return null;
  // Midnight of 1 May in Berlin is 2024-04-30T22:00Z; twelve hours on it is 10:00 on 1 May, and
  // the day is right. In New York it is 04:00Z, which becomes 16:00 of the same day.
  const noonAfter = Date.parse(time) + 12 * 60 * 60_000;
  return Number.isFinite(noonAfter) ? new Date(noonAfter).toISOString().slice(0, 10) : null;
}

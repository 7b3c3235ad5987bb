/*
 * Turns the answers of Google's calendar API into calendar records and a stream of changes.
 * `readAll` and `readChanges` differ only in the query they hand to `readEvents`, which walks
 * `pages`, puts each item through `toChange` and returns the token for the next reading. Nothing
 * is remembered here between readings: whoever reads keeps that token and brings it back.
 */
import type { CalendarAttendeeResponse } from "../../../shared/calendar/constants";
import { normalizeCalendarInstant } from "../../../shared/calendar/instants";
import type { PlainObject } from "../../../shared/json/values";
import type { SourceChange } from "../vault-feeds";
import { idOf, itemsOf, memberOf, sortCalendars, textOf, toProviderCalendar, toSeenEvent } from "./loose-values";
import type { CalendarFacts, CalendarProviderApi, ProviderNews } from "./provider";
import { ProviderError } from "./provider-error";
import type { ProviderRequests } from "./provider-request";

/**
 * A missing status is looked up as the text "undefined", which isn't listed, and so becomes
 * "unknown".
 */
const RESPONSES: Readonly<Record<string, CalendarAttendeeResponse>> = {
  accepted: "accepted",
  declined: "declined",
  tentative: "tentative",
  needsAction: "needs-action",
};

/** Its lists come in pages, and the last one has a token with which to ask for what changes afterwards. */
export const googleCalendars: CalendarProviderApi = {
  authorization: {
    scope: "https://www.googleapis.com/auth/calendar.readonly",
    // Without these, only the very first sign-in gives leave that lasts.
    access_type: "offline",
    prompt: "consent",
  },

  // All pages are gathered before sorting, as `sortCalendars` drops repeated ids and cuts the list
  // across pages. It also drops the nulls of `toCalendar`.
  async listCalendars(requests) {
    const calendars: PlainObject[] = [];
    for await (const page of pages(requests, "/users/me/calendarList", { maxResults: "250" })) {
      calendars.push(...itemsOf(page, "items"));
    }
    // Of some calendars an account sees no more than when somebody is busy.
    return sortCalendars(calendars.filter(({ accessRole }) => accessRole !== "freeBusyReader").map(toCalendar));
  },

  // The id in the answer must be the one asked for, so an alias such as "primary", answered with
  // the real id, is refused.
  async getCalendar(requests, calendarId) {
    const address = `${requests.apiAddress}/users/me/calendarList/${encodeURIComponent(calendarId)}`;
    const calendar = toCalendar(await requests.get(address));
    if (calendar?.calendarId === calendarId) return calendar;
    throw new ProviderError("provider-answer-invalid");
  },

  readAll(requests, calendar, { from, to }) {
    const range = { timeMin: new Date(from).toISOString(), timeMax: new Date(to).toISOString() };
    return readEvents(requests, calendar, range);
  },

  // No range goes along, as Google takes none together with a sync token. A token it no longer
  // knows is answered with 410, which `requests.get` turns into "cursor-gone".
  readChanges(requests, calendar, syncToken) {
    return readEvents(requests, calendar, { syncToken });
  },
};

async function* pages(
  requests: ProviderRequests,
  path: string,
  query: Readonly<Record<string, string>>,
): AsyncGenerator<PlainObject> {
  // Empty text stands for the first page and null for the end. `textOf` never gives empty text, so
  // the two can't be confused.
  for (let pageToken: string | null = ""; pageToken !== null; ) {
    // A page token that came before makes an address already asked for, which `requests.get`
    // refuses, so pages can't go round in circles.
    const parameters = new URLSearchParams({ ...query, ...(pageToken !== "" && { pageToken }) });
    const page = await requests.get(`${requests.apiAddress}${path}?${parameters}`);
    yield page;
    pageToken = textOf(page["nextPageToken"]);
  }
}

async function* readEvents(
  requests: ProviderRequests,
  calendar: CalendarFacts,
  place: Readonly<Record<string, string>>,
): ProviderNews {
  const path = `/calendars/${encodeURIComponent(calendar.calendarId)}/events`;
  let cursor: string | null = null;
  for await (const page of pages(requests, path, { singleEvents: "true", maxResults: "500", ...place })) {
    for (const item of itemsOf(page, "items")) {
      const change = toChange(calendar, item);
      if (change) yield change;
    }
    // Each page overwrites it, so only the last page's token counts.
    cursor = textOf(page["nextSyncToken"]);
  }
  // The changes have all been yielded by now. Whoever takes them in must expect a failure even
  // after the last one.
  if (cursor === null) throw new ProviderError("provider-answer-invalid");
  return cursor;
}

function toCalendar({ id, summary, summaryOverride, backgroundColor, timeZone, primary, accessRole }: PlainObject) {
  return toProviderCalendar("google", {
    calendarId: id,
    label: summaryOverride ?? summary,
    color: backgroundColor,
    timezone: timeZone,
    primary: primary === true,
    readOnly: accessRole === "reader",
  });
}

function toChange(calendar: CalendarFacts, item: PlainObject): SourceChange | null {
  // This comes before any time is read: a cancelled item may hold little more than its id, and
  // `toSeenEvent` would drop it for want of a start.
  if (item["status"] === "cancelled") {
    const providerRef = idOf(item["id"]);
    return providerRef === null ? null : { kind: "removed", providerRef };
  }
  const { start, end, recurringEventId, originalStartTime, conferenceData } = item;
  // The start decides for both ends: with { date: "2024-05-01" } the end is read from its `date`
  // too, never from `dateTime`.
  const allDay = memberOf(start, "date") !== undefined;
  const timeOf = (value: unknown) => memberOf(value, allDay ? "date" : "dateTime");
  const entryPoints = memberOf(conferenceData, "entryPoints");
  const video =
    Array.isArray(entryPoints) && entryPoints.find((entry) => memberOf(entry, "entryPointType") === "video");
  // A single event "x1" gets "x1" as both `ref` and `seriesId`, and a null `recurrenceId`. An
  // occurrence keeps its own id as `ref` and takes the series' id from `recurringEventId`.
  const event = toSeenEvent(calendar, {
    ref: item["id"],
    seriesId: recurringEventId ?? item["id"],
    recurrenceId: recurringEventId === undefined ? null : occurrenceOf(originalStartTime, item["id"]),
    status: item["status"] === "tentative" ? "tentative" : "confirmed",
    title: item["summary"],
    description: item["description"],
    location: item["location"],
    attendees: item["attendees"],
    toAttendee: ({ displayName, email, responseStatus, organizer, optional }) => ({
      name: displayName,
      email,
      response: RESPONSES[String(responseStatus)] ?? "unknown",
      organizer: organizer === true,
      optional: optional === true,
    }),
    allDay,
    start: timeOf(start),
    end: timeOf(end),
    timezone: memberOf(start, "timeZone"),
    updatedAt: item["updated"],
    url: item["htmlLink"],
    joinUrl: item["hangoutLink"] ?? memberOf(video, "uri"),
  });
  return event && { kind: "seen", event };
}

/** When an occurrence was to take place at first. It stays when the occurrence moves. */
function occurrenceOf(originalStart: unknown, id: unknown): string | null {
  // For { date: "2024-05-01" } there is no `dateTime`, so the day itself serves. The item's own id
  // is the last resort.
  const moment = normalizeCalendarInstant(memberOf(originalStart, "dateTime"));
  return moment ?? idOf(memberOf(originalStart, "date")) ?? idOf(id);
}

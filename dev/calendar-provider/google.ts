/*
 * Turns a path and query into a status and a JSON body for calendars and their events. Events are
 * read either as everything within a window or, with a sync token, as what differs since that
 * token was given out. Both ways are cut into pages, and the last page carries the token for the
 * next sync. The change log keeps what each token stands for.
 */
import type { Occurrence, StandInCalendar } from "./calendars";
import { momentOf } from "./calendars";
import type { ProviderContext } from "./provider-context";
import type { StandInAnswer } from "./sign-in";

/** Answers below `/calendar/v3` as the first provider does. */
export function answerGoogle(path: string, query: URLSearchParams, context: ProviderContext): StandInAnswer {
  const { calendars, log, pageSize } = context;
  // "/calendars/team/events" gives the id "team" and the rest "/events"; without that ending, the
  // calendar itself is answered. The id is still percent-encoded here.
  const [, id, rest] = /^\/(?:users\/me\/calendarList|calendars)(?:\/([^/]+))?(\/events)?$/.exec(path) ?? [];
  const calendar = id === undefined ? undefined : calendars.find((one) => one.id === decodeURIComponent(id));
  if (path === "/users/me/calendarList") return { status: 200, body: { items: calendars.map(toCalendar) } };
  if (!calendar) return { status: 404, body: { error: { code: 404, message: "Not Found" } } };
  if (!rest) return { status: 200, body: toCalendar(calendar) };

  const syncToken = query.get("syncToken");
  // Series are only served as single occurrences. A sync token already brings its window along, so
  // `timeMin` beside it is refused.
  const isOdd = query.get("singleEvents") !== "true" || (syncToken !== null && query.has("timeMin"));
  if (isOdd) return { status: 400, body: { error: { code: 400, message: "Bad Request" } } };
  const window = { from: Date.parse(query.get("timeMin") ?? ""), to: Date.parse(query.get("timeMax") ?? "") };
  const changes = syncToken === null ? null : log.since(syncToken);
  // The log no longer knows this place, for example after `forget`, so the reader has to start
  // over without a token.
  if (syncToken !== null && !changes) return { status: 410, body: { error: { code: 410, message: "Gone" } } };
  // An occurrence that has gone is reported by its id and the status "cancelled" alone.
  const items = changes
    ? [...changes.changed.map(toItem), ...changes.removed.map((gone) => ({ id: gone, status: "cancelled" }))]
    : calendar.occurrences(window).map(toItem);
  // The page token is simply an offset into the list, which is built anew for each page. With 5
  // items and pages of 2, the tokens are "2" and "4", and the third page is the last.
  const from = Number(query.get("pageToken") ?? 0);
  const to = from + Math.min(pageSize, Number(query.get("maxResults") ?? 250));
  const isLast = to >= items.length;
  const end = isLast ? { nextSyncToken: changes?.next ?? log.mark(calendar, window) } : { nextPageToken: String(to) };
  return { status: 200, body: { kind: "calendar#events", items: items.slice(from, to), ...end } };
}

function toCalendar({ id, name, color, zone }: StandInCalendar) {
  return { id, summary: name, backgroundColor: color, timeZone: zone, accessRole: "owner" };
}

function toItem(one: Occurrence) {
  // Whole days are kept as midnight in UTC, so cutting the ISO text gives back the right date.
  const timeOf = (moment: number) =>
    one.allDay
      ? { date: new Date(moment).toISOString().slice(0, 10) }
      : { dateTime: new Date(moment).toISOString(), timeZone: one.zone };
  return {
    id: one.id,
    status: one.isTentative ? "tentative" : "confirmed",
    htmlLink: `https://calendar.example.com/event?eid=${one.id}`,
    updated: new Date(one.updatedAt).toISOString(),
    summary: one.title,
    description: one.description,
    location: one.location,
    start: timeOf(one.start),
    end: timeOf(one.end),
    ...(one.seriesId !== null && {
      recurringEventId: one.seriesId,
      originalStartTime: timeOf(momentOf(one.originalStart, one.zone)),
    }),
    attendees: one.attendees?.map(({ name, email, response }) => ({
      displayName: name,
      email,
      responseStatus: response ?? "needsAction",
    })),
    hangoutLink: one.meeting,
  };
}

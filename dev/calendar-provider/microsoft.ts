/*
 * Answers requests for the list of calendars, one calendar, its occurrences in a window, the
 * instances of a series, and changes since a token. The path first picks the calendar, then the
 * kind of answer. Lists of occurrences and changes go through pageOf, which cuts out one page and
 * links to the next. Occurrences become items in toItem, and toNews shortens those of series for
 * the feed of changes.
 */
import { momentOf, type Occurrence, type StandInCalendar } from "./calendars";
import type { ProviderContext } from "./provider-context";
import type { StandInAnswer } from "./sign-in";

/** Answers below `/v1.0` as the second provider does. */
export function answerMicrosoft(path: string, query: URLSearchParams, context: ProviderContext): StandInAnswer {
  const { calendars, log, address } = context;
  // For `/me/calendars/a/calendarView`, id is `a` and rest is `/calendarView`. A path that doesn't
  // match leaves id undefined and so ends in the 404 below.
  const [, id, rest = ""] = /^\/me\/calendars(?:\/([^/]+)(\/.+)?)?$/.exec(path) ?? [];
  const calendar = id === undefined ? undefined : calendars.find((one) => one.id === decodeURIComponent(id));
  if (path === "/me/calendars") return { status: 200, body: { value: calendars.map(toCalendar) } };
  if (!calendar) return { status: 404, body: { error: { code: "ErrorItemNotFound" } } };
  if (rest === "") return { status: 200, body: toCalendar(calendar) };

  // The delta link made below carries a token but no dates, so both ends are NaN when it is
  // followed. That does no harm because happening is a function: the window is read only where
  // there is no token.
  const window = { from: Date.parse(query.get("startDateTime") ?? ""), to: Date.parse(query.get("endDateTime") ?? "") };
  const [, series] = /^\/events\/([^/]+)\/instances$/.exec(rest) ?? [];
  const happening = () => calendar.occurrences(window);
  if (series !== undefined) {
    return pageOf(
      happening()
        .filter(({ seriesId }) => seriesId === decodeURIComponent(series))
        .map(toItem),
      path,
      query,
      context,
    );
  }
  if (rest === "/calendarView") return pageOf(happening().map(toItem), path, query, context);

  const place = query.get("$deltatoken");
  const changes = place === null ? null : log.since(place);
  // A token for which the log has nothing must not look like an empty list of changes, which would
  // tell the reader that it is up to date.
  if (place !== null && !changes) return { status: 410, body: { error: { code: "SyncStateNotFound" } } };
  const items = changes
    ? [
        ...changes.changed.flatMap(toNews),
        ...changes.removed.map((gone) => ({ id: gone, "@removed": { reason: "deleted" } })),
      ]
    : happening().flatMap(toNews);
  // A first read marks calendar and window in the log, so that its link leads to what changes
  // afterwards. Later reads pass on the place that the log gave with the changes.
  const next = changes?.next ?? log.mark(calendar, window);
  return pageOf(items, path, query, context, { "@odata.deltaLink": `${address}${path}?$deltatoken=${next}` });
}

/** Pages name the whole address of the next one. */
function pageOf(
  items: readonly object[],
  path: string,
  query: URLSearchParams,
  { pageSize, address }: ProviderContext,
  end: object = {},
): StandInAnswer {
  // With 600 items and pages of 250, the reader gets 0 to 249 and a link with `$skip=250`, then
  // one with 500. There `to` is 750, no longer below 600, so the last page carries `end` instead,
  // which is where a delta link goes out.
  const from = Number(query.get("$skip") ?? 0);
  const to = from + pageSize;
  // The copy keeps the reader's dates or token in the next link and leaves the request's own query
  // as it was.
  const next = new URLSearchParams(query);
  next.set("$skip", String(to));
  const more = to < items.length ? { "@odata.nextLink": `${address}${path}?${next}` } : end;
  return { status: 200, body: { value: items.slice(from, to), ...more } };
}

function toCalendar({ id, name, color }: StandInCalendar) {
  return { id, name, hexColor: color, isDefaultCalendar: false, canEdit: true };
}

/** In UTC, as readers ask for it, and without a zone. */
const timeOf = (moment: number) => ({
  dateTime: new Date(moment).toISOString().replace("Z", "0000"),
  timeZone: "UTC",
});

/**
 * The series fields are there only for occurrences of a series, since spreading `false` adds
 * nothing. Missing text becomes an empty string and a missing answer of an attendee `none`, so
 * readers find these fields in each item.
 */
function toItem(one: Occurrence) {
  return {
    id: one.id,
    type: one.seriesId === null ? "singleInstance" : one.isException ? "exception" : "occurrence",
    ...(one.seriesId !== null && {
      seriesMasterId: one.seriesId,
      originalStart: new Date(momentOf(one.originalStart, one.zone)).toISOString(),
    }),
    lastModifiedDateTime: new Date(one.updatedAt).toISOString(),
    subject: one.title,
    body: { contentType: "text", content: one.description ?? "" },
    location: { displayName: one.location ?? "" },
    attendees: (one.attendees ?? []).map(({ name, email, response }) => ({
      type: "required",
      status: { response: response ?? "none" },
      emailAddress: { name, address: email },
    })),
    isAllDay: one.allDay,
    start: timeOf(one.start),
    end: timeOf(one.end),
    originalStartTimeZone: one.zone,
    showAs: one.isTentative ? "tentative" : "busy",
    isCancelled: false,
    webLink: `https://calendar.example.com/item?id=${one.id}`,
    onlineMeeting: one.meeting === undefined ? null : { joinUrl: one.meeting },
  };
}

/** News of a series' occurrences say little more than that there are any. */
function toNews(one: Occurrence): readonly object[] {
  const item = toItem(one);
  // A single event goes out whole. Of a series' occurrence the reader learns only id, type, series
  // and times, and finds the rest at `/events/ID/instances`, where toItem is used unshortened.
  if (one.seriesId === null) return [item];
  const { id, type, seriesMasterId, start, end } = item;
  return [{ id, type, seriesMasterId, start, end }];
}

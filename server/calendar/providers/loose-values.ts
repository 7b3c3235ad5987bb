import {
  CALENDAR_MAX_ATTENDEE_NAME_CHARS,
  CALENDAR_MAX_ATTENDEES,
  CALENDAR_MAX_COLOR_CHARS,
  CALENDAR_MAX_DESCRIPTION_CHARS,
  CALENDAR_MAX_LABEL_CHARS,
  CALENDAR_MAX_LOCATION_CHARS,
  CALENDAR_MAX_PROVIDER_CALENDARS,
  CALENDAR_MAX_TIMEZONE_CHARS,
  CALENDAR_MAX_TITLE_CHARS,
  type CalendarAttendeeResponse,
  type CalendarEventStatus,
} from "../../../shared/calendar/constants";
import {
  type CalendarAttendee,
  compareCalendarAttendees,
  isCalendarAttendee,
} from "../../../shared/calendar/feed-records";
import { canonicalCalendarIdentityComponent } from "../../../shared/calendar/identity";
import { normalizeCalendarInstant } from "../../../shared/calendar/instants";
import type { ProviderCalendar } from "../../../shared/calendar/service-records";
import { type CalendarTextOptions, normalizeCalendarText, normalizeCalendarUrl } from "../../../shared/calendar/text";
import { isDayKey } from "../../../shared/day-keys";
import { compareText, isPlainObject, type PlainObject } from "../../../shared/json/values";
import type { SeenEvent } from "../event-content";
import type { CalendarFacts } from "./provider";
import { ProviderError } from "./provider-error";

/*
 * Whatever a provider sends is outside text: members may be missing, of another kind or endlessly long. Each becomes
 * what records hold, or nothing.
 */

const MAX_ITEMS = 1000;
/** Of markup there may be far more than of text, and not without end. */
const MARKUP_PER_TEXT = 5;

/** The records that an answer lists. */
export function itemsOf(answer: PlainObject, name: string): readonly PlainObject[] {
  const items = answer[name] ?? [];
  if (Array.isArray(items) && items.length <= MAX_ITEMS) return items.filter(isPlainObject);
  throw new ProviderError("provider-answer-invalid");
}

/** The records in a member that may be anything. */
function recordsIn(value: unknown, most: number): readonly PlainObject[] {
  return Array.isArray(value) ? value.slice(0, most).filter(isPlainObject) : [];
}

export function textOf(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}

export function memberOf(value: unknown, name: string): unknown {
  return isPlainObject(value) ? value[name] : undefined;
}

function plainTextOf(value: unknown, options: CalendarTextOptions): string {
  const text = textOf(value) ?? "";
  return normalizeCalendarText(text.slice(0, options.maxChars * MARKUP_PER_TEXT), options);
}

/** An address between angle brackets, as in texts that were HTML, or the beginning or end of a link. */
const LINK = /<(?:((?:https?:\/\/|mailto:)[^\s<>]+|[^\s<>@]+@[^\s<>@]+)|(\/?)a\b([^<>]*))>/gi;

/** Has addresses stand beside what they are linked with: they would go with the markup, and nobody could join a call. */
function withAddresses(value: unknown): unknown {
  if (typeof value !== "string") return value;
  let open: { readonly address: string; readonly labelStart: number } | null = null;
  return value.replace(LINK, (mark, written: string | undefined, closes, attributes, start: number) => {
    const end = start + mark.length;
    let address = written;
    if (address === undefined) {
      // Many a link shows its own address.
      if (closes && open && !value.slice(open.labelStart, start).includes("://")) address = open.address;
      const [, target] = /\bhref\s*=\s*["']?(https?:[^\s"']+)/i.exec(attributes) ?? [];
      open = closes || target === undefined ? null : { address: target, labelStart: end };
    }
    if (address === undefined) return mark;
    const gap = (isTooNear: boolean) => (isTooNear ? " " : "");
    return gap(/[^\s(]/.test(value.charAt(start - 1))) + address + gap(/[^\s.,;:!?)]/.test(value.charAt(end)));
  });
}

export function idOf(value: unknown): string | null {
  try {
    return canonicalCalendarIdentityComponent(value);
  } catch {
    return null;
  }
}

export interface LooseCalendar {
  readonly calendarId: unknown;
  readonly label: unknown;
  readonly color: unknown;
  readonly timezone: unknown;
  readonly primary: boolean;
  readonly readOnly: boolean;
}

export function toProviderCalendar(
  provider: ProviderCalendar["provider"],
  { calendarId: id, label, color, timezone, primary, readOnly }: LooseCalendar,
): ProviderCalendar | null {
  const calendarId = idOf(id);
  if (calendarId === null) return null;
  return {
    version: 1,
    provider,
    calendarId,
    label: plainTextOf(label, { maxChars: CALENDAR_MAX_LABEL_CHARS }) || "Calendar",
    color: plainTextOf(color, { maxChars: CALENDAR_MAX_COLOR_CHARS }).toLowerCase() || null,
    timezone: plainTextOf(timezone, { maxChars: CALENDAR_MAX_TIMEZONE_CHARS }) || null,
    primary,
    readOnly,
  };
}

/** In the order in which clients want them, each once. */
export function sortCalendars(calendars: readonly (ProviderCalendar | null)[]): readonly ProviderCalendar[] {
  const byId = new Map(calendars.flatMap((calendar) => (calendar ? [[calendar.calendarId, calendar]] : [])));
  return [...byId.values()]
    .slice(0, CALENDAR_MAX_PROVIDER_CALENDARS)
    .sort((a, b) => compareText(a.calendarId, b.calendarId));
}

export interface LooseAttendee {
  readonly name: unknown;
  readonly email: unknown;
  readonly response: CalendarAttendeeResponse;
  readonly organizer: boolean;
  readonly optional: boolean;
}

export interface LooseEvent {
  /** How the provider names this very occurrence. */
  readonly ref: unknown;
  /** The series that the event belongs to, or the event's own id. */
  readonly seriesId: unknown;
  /** When an occurrence was to take place at first; null for an event without a series. */
  readonly recurrenceId: string | null;
  readonly status: CalendarEventStatus;
  readonly title: unknown;
  readonly description: unknown;
  readonly location: unknown;
  readonly attendees: unknown;
  readonly toAttendee: (attendee: PlainObject) => LooseAttendee;
  readonly allDay: boolean;
  readonly start: unknown;
  readonly end: unknown;
  readonly timezone: unknown;
  readonly updatedAt: unknown;
  readonly url: unknown;
  readonly joinUrl: unknown;
}

/** An event as records hold it; null for one without an id or a time that anybody could read. */
export function toSeenEvent(calendar: CalendarFacts, event: LooseEvent): SeenEvent | null {
  const providerRef = idOf(event.ref);
  const providerEventId = idOf(event.seriesId);
  const timeOf = (value: unknown) =>
    event.allDay ? (isDayKey(value) ? value : null) : normalizeCalendarInstant(value);
  const start = timeOf(event.start);
  const end = timeOf(event.end);
  if (providerRef === null || providerEventId === null || start === null) return null;
  return {
    providerRef,
    content: {
      provider: calendar.provider,
      calendarId: calendar.calendarId,
      providerEventId,
      recurrenceId: event.recurrenceId,
      calendarLabel: calendar.label,
      status: event.status,
      title: plainTextOf(event.title, { maxChars: CALENDAR_MAX_TITLE_CHARS }) || "(No title)",
      description: plainTextOf(withAddresses(event.description), {
        maxChars: CALENDAR_MAX_DESCRIPTION_CHARS,
        multiline: true,
      }),
      location: plainTextOf(event.location, { maxChars: CALENDAR_MAX_LOCATION_CHARS }),
      attendees: toAttendees(recordsIn(event.attendees, CALENDAR_MAX_ATTENDEES).map(event.toAttendee)),
      allDay: event.allDay,
      start,
      end: end !== null && end >= start ? end : null,
      timezone: plainTextOf(event.timezone ?? calendar.timezone, { maxChars: CALENDAR_MAX_TIMEZONE_CHARS }) || null,
      providerUpdatedAt: normalizeCalendarInstant(event.updatedAt) ?? new Date(0).toISOString(),
      providerEventUrl: normalizeCalendarUrl(textOf(event.url)),
      meetingJoinUrl: normalizeCalendarUrl(textOf(event.joinUrl)),
    },
  };
}

function toAttendees(attendees: readonly LooseAttendee[]): readonly CalendarAttendee[] {
  const known = attendees.flatMap(({ name, email, ...attendee }) => {
    const named = { ...attendee, name: plainTextOf(name, { maxChars: CALENDAR_MAX_ATTENDEE_NAME_CHARS }) };
    // An address that no mail program would take is left out. The name stays.
    return (
      [
        { ...named, email: textOf(email)?.trim() ?? "" },
        { ...named, email: "" },
      ].find(isCalendarAttendee) ?? []
    );
  });
  const sorted = known.sort(compareCalendarAttendees);
  return sorted.filter((one, index) => index === 0 || compareCalendarAttendees(sorted[index - 1]!, one) !== 0);
}

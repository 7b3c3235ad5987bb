import {
  type Check,
  isBoolean,
  isFeedVersion,
  isInstant,
  isLink,
  isProvider,
  listOf,
  oneOf,
  recordOf,
  shortText,
} from "../../../shared/calendar/checks";
import {
  CALENDAR_EVENT_STATUSES,
  CALENDAR_FILE_SCHEMA_VERSION,
  CALENDAR_LEGACY_FILE_SCHEMA_VERSION,
  CALENDAR_MAX_ATTENDEE_NAME_CHARS,
  CALENDAR_MAX_ATTENDEES,
  CALENDAR_MAX_ID_CHARS,
  CALENDAR_MAX_LABEL_CHARS,
  CALENDAR_MAX_LOCATION_CHARS,
  CALENDAR_MAX_TIMEZONE_CHARS,
  CALENDAR_MAX_TITLE_CHARS,
  type CalendarEventStatus,
  type CalendarProvider,
} from "../../../shared/calendar/constants";
import type { CalendarAttendee, CalendarEventRecord } from "../../../shared/calendar/feed-records";
import { buildCalendarEventKey, calendarEventNoteId } from "../../../shared/calendar/identity";
import { isDayKey } from "../../../shared/day-keys";
import { CanonicalJsonError, canonicalJson } from "../../../shared/json/canonical-json";
import { sha256Hex } from "../../../shared/json/digest";
import { ownValue, recordFrom } from "../../note/properties/plain-data";
import { writeKey, writeListItem } from "../../note/text/frontmatter-writer";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";

/** What notes say of an event in both schemas. */
interface EventProperties {
  readonly id: string;
  readonly type: "event";
  readonly title: string;
  readonly created: string;
  readonly updated: string;
  readonly start: string;
  readonly end: string;
  readonly allDay: boolean;
  readonly timezone: string;
  readonly location: string;
  readonly attendees: readonly string[];
  readonly calendarManaged: true;
  readonly calendarEventKey: string;
  readonly calendarProvider: CalendarProvider;
  readonly calendarId: string;
  readonly calendarLabel: string;
  readonly calendarProviderEventId: string;
  /** Empty for an event that is no occurrence of a series. */
  readonly calendarRecurrenceId: string;
  readonly calendarStatus: CalendarEventStatus;
  readonly calendarProviderUpdatedAt: string;
  readonly providerEventUrl: string;
  readonly meetingJoinUrl: string;
  /** Tells whether anybody changed what the provider says. */
  readonly calendarProjectionHash: string;
}

/** The provider's part of an event note's header. All else there is the person's. */
export interface CalendarFrontmatter extends EventProperties {
  readonly calendarSchema: typeof CALENDAR_FILE_SCHEMA_VERSION;
  readonly calendarFeedVersion: number;
}

/** The same from before the feed had versions. */
export interface LegacyCalendarFrontmatter extends EventProperties {
  readonly calendarSchema: typeof CALENDAR_LEGACY_FILE_SCHEMA_VERSION;
}

export type AnyCalendarFrontmatter = CalendarFrontmatter | LegacyCalendarFrontmatter;

/** More than a name, an address and what is said of an attendee can take. */
const MAX_ATTENDEE_LINE_CHARS = CALENDAR_MAX_ATTENDEE_NAME_CHARS + 400;

const isEmptyOrLink: Check = (value) => value === "" || isLink(value);

/** In the order in which notes hold them. */
const FIELDS: { readonly [Name in keyof CalendarFrontmatter]: Check } = {
  id: shortText(36),
  type: oneOf(["event"]),
  title: shortText(CALENDAR_MAX_TITLE_CHARS, { required: true }),
  created: isInstant,
  updated: isInstant,
  start: (value) => isDayKey(value) || isInstant(value),
  end: (value) => isDayKey(value) || isInstant(value),
  allDay: isBoolean,
  timezone: shortText(CALENDAR_MAX_TIMEZONE_CHARS),
  location: shortText(CALENDAR_MAX_LOCATION_CHARS),
  attendees: listOf(shortText(MAX_ATTENDEE_LINE_CHARS, { required: true }), CALENDAR_MAX_ATTENDEES),
  calendarManaged: oneOf([true]),
  calendarSchema: oneOf([CALENDAR_FILE_SCHEMA_VERSION]),
  calendarFeedVersion: isFeedVersion,
  // Compared with the key of the identity, which has a greatest length.
  calendarEventKey: (value) => typeof value === "string",
  calendarProvider: isProvider,
  calendarId: shortText(CALENDAR_MAX_ID_CHARS, { required: true }),
  calendarLabel: shortText(CALENDAR_MAX_LABEL_CHARS, { required: true }),
  calendarProviderEventId: shortText(CALENDAR_MAX_ID_CHARS, { required: true }),
  calendarRecurrenceId: shortText(CALENDAR_MAX_ID_CHARS),
  calendarStatus: oneOf(CALENDAR_EVENT_STATUSES),
  calendarProviderUpdatedAt: isInstant,
  providerEventUrl: isEmptyOrLink,
  meetingJoinUrl: isEmptyOrLink,
  calendarProjectionHash: (value) => typeof value === "string" && /^[0-9a-f]{64}$/.test(value),
};

const { calendarFeedVersion: _feedVersion, ...legacyFields } = FIELDS;
const LEGACY_FIELDS = { ...legacyFields, calendarSchema: oneOf([CALENDAR_LEGACY_FILE_SCHEMA_VERSION]) };

export const isCalendarFrontmatter = recordOf<CalendarFrontmatter>(FIELDS, { holds: isConsistent });
export const isLegacyCalendarFrontmatter = recordOf<LegacyCalendarFrontmatter>(LEGACY_FIELDS, { holds: isConsistent });

function isConsistent(properties: EventProperties): boolean {
  const { id, created, updated, start, end, allDay, attendees, calendarEventKey } = properties;
  const identity = {
    provider: properties.calendarProvider,
    calendarId: properties.calendarId,
    providerEventId: properties.calendarProviderEventId,
    recurrenceId: properties.calendarRecurrenceId,
  };
  return (
    created <= updated &&
    isDayKey(start) === allDay &&
    isDayKey(end) === allDay &&
    start <= end &&
    new Set(attendees).size === attendees.length &&
    calendarEventKey === buildCalendarEventKey(identity) &&
    id === calendarEventNoteId(identity)
  );
}

/** What a note says of an event, but for the hash. */
export function buildCalendarFrontmatter(
  record: CalendarEventRecord,
): Omit<CalendarFrontmatter, "calendarProjectionHash"> {
  return {
    id: calendarEventNoteId(record),
    type: "event",
    title: record.title,
    created: record.firstSeenAt,
    updated: record.changedAt,
    start: record.start,
    end: record.end ?? record.start,
    allDay: record.allDay,
    timezone: record.timezone ?? "",
    location: record.location,
    attendees: record.attendees.map(attendeeLine),
    calendarManaged: true,
    calendarSchema: CALENDAR_FILE_SCHEMA_VERSION,
    calendarFeedVersion: record.feedVersion,
    calendarEventKey: record.eventKey,
    calendarProvider: record.provider,
    calendarId: record.calendarId,
    calendarLabel: record.calendarLabel,
    calendarProviderEventId: record.providerEventId,
    calendarRecurrenceId: record.recurrenceId ?? "",
    calendarStatus: record.status,
    calendarProviderUpdatedAt: record.providerUpdatedAt,
    providerEventUrl: record.providerEventUrl ?? "",
    meetingJoinUrl: record.meetingJoinUrl ?? "",
  };
}

/** "Ann Lee, ann@example.com (accepted, organizer)". No two attendees have the same line. */
export function attendeeLine({ name, email, response, organizer, optional }: CalendarAttendee): string {
  // Nobody may take the end of a name for an address.
  const isLikeAddress = email === "" && name.includes("@");
  const remarks = [response, organizer && "organizer", optional && "optional", isLikeAddress && "no address"];
  return `${[name, email].filter(Boolean).join(", ")} (${remarks.filter(Boolean).join(", ")})`;
}

/** Whether a note's header says that the calendar service manages it. */
export function isManagedCalendarNote(frontmatter: NoteFrontmatter): boolean {
  return ownValue(frontmatter, "type") === "event" && ownValue(frontmatter, "calendarManaged") === true;
}

/** The provider's part of a note's header, or null when it isn't whole. */
export function calendarProjectionFromFrontmatter(frontmatter: NoteFrontmatter): AnyCalendarFrontmatter | null {
  const isLegacy = ownValue(frontmatter, "calendarSchema") === CALENDAR_LEGACY_FILE_SCHEMA_VERSION;
  const entries = Object.keys(isLegacy ? LEGACY_FIELDS : FIELDS).map(
    (key) => [key, ownValue(frontmatter, key)] as const,
  );
  const projection: unknown = recordFrom(entries);
  return isCalendarFrontmatter(projection) || isLegacyCalendarFrontmatter(projection) ? projection : null;
}

/** The person's part of an event note's header. */
export function calendarUserFrontmatter(frontmatter: NoteFrontmatter): NoteFrontmatter {
  return recordFrom(Object.entries(frontmatter).filter(([key]) => !Object.hasOwn(FIELDS, key)));
}

/** The header lines of the provider's part, without the dashes around them. */
export function serializeCalendarFrontmatter(frontmatter: AnyCalendarFrontmatter): string {
  if (!isCalendarFrontmatter(frontmatter) && !isLegacyCalendarFrontmatter(frontmatter)) {
    throw new TypeError("Cannot serialize invalid calendar frontmatter.");
  }
  const isLegacy = frontmatter.calendarSchema === CALENDAR_LEGACY_FILE_SCHEMA_VERSION;
  return Object.keys(isLegacy ? LEGACY_FIELDS : FIELDS)
    .flatMap((key) => {
      const value = frontmatter[key as keyof AnyCalendarFrontmatter] as FrontmatterValue;
      if (!Array.isArray(value)) return writeKey(key, value, 0);
      return value.length === 0 ? [`${key}: []`] : [`${key}:`, ...value.map((item) => `  - ${writeListItem(item)}`)];
    })
    .join("\n");
}

/**
 * The digest of all that the provider says in a note: its part of the header and the managed block. When the note was
 * last updated isn't among it: every word that somebody adds below changes that. Notes keep the digest, so what goes
 * into it can never change.
 */
export function computeCalendarProjectionHash(frontmatter: object, managedBody: string): string {
  const { calendarProjectionHash: _hash, updated: _updated, ...properties } = frontmatter as Record<string, unknown>;
  return sha256Hex(canonicalCalendarJson({ frontmatter: properties, managedBody }));
}

/** The canonical text of a value, which here must not have members without a value. */
export function canonicalCalendarJson(value: unknown): string {
  try {
    const text = canonicalJson(value);
    refuseGaps(value);
    return text;
  } catch (error) {
    const isNumber = error instanceof CanonicalJsonError && error.code === "not-finite";
    throw new TypeError(
      isNumber
        ? "Canonical calendar JSON cannot contain non-finite numbers."
        : "Canonical calendar JSON contains an unsupported value.",
    );
  }
}

function refuseGaps(value: unknown): void {
  if (value === undefined) throw new CanonicalJsonError("not-json");
  if (typeof value === "object" && value !== null) for (const member of Object.values(value)) refuseGaps(member);
}

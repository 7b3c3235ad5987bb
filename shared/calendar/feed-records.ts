/*
 * Checks what the calendar service sends before the program takes it for typed data: events with
 * their attendees, changes to them, and the pages and answers that carry them. The checks nest:
 * that of an incremental page runs the change check on its items, which runs the record check,
 * which runs the attendee check. The member checks look at one value at a time, and a holds rule
 * adds what must agree between members, such as keys, versions and order. Feed versions tie it
 * together: a page is refused when something in it lies beyond the version that the page names.
 */
import { isDayKey } from "../day-keys";
import { compareText } from "../json/values";
import {
  isAscending,
  isBoolean,
  isContractVersion,
  isCount,
  isEventKey,
  isFeedVersion,
  isIdentityComponent,
  isInstant,
  isLink,
  isProvider,
  listOf,
  oneOf,
  orNull,
  plainText,
  recordOf,
  shortText,
} from "./checks";
import {
  CALENDAR_ATTENDEE_RESPONSES,
  CALENDAR_EVENT_STATUSES,
  CALENDAR_MAX_ATTENDEE_EMAIL_CHARS,
  CALENDAR_MAX_ATTENDEE_NAME_CHARS,
  CALENDAR_MAX_ATTENDEES,
  CALENDAR_MAX_CURSOR_CHARS,
  CALENDAR_MAX_DESCRIPTION_CHARS,
  CALENDAR_MAX_FEED_PAGE_ITEMS,
  CALENDAR_MAX_LABEL_CHARS,
  CALENDAR_MAX_LOCATION_CHARS,
  CALENDAR_MAX_RECONCILE_OPERATIONS,
  CALENDAR_MAX_TIMEZONE_CHARS,
  CALENDAR_MAX_TITLE_CHARS,
  type CalendarAttendeeResponse,
  type CalendarEventStatus,
} from "./constants";
import { buildCalendarEventKey, type CalendarIdentity } from "./identity";

// The events of the calendar service, and the pages in which it hands them over. Each check refuses records with
// members it doesn't know: the service then speaks another version of the contract.

export interface CalendarAttendee {
  readonly name: string;
  readonly email: string;
  readonly response: CalendarAttendeeResponse;
  readonly organizer: boolean;
  readonly optional: boolean;
}

/**
 * Exactly one @, since neither side admits a second. The part after it needs no dot, so a@b
 * passes, while spaces, angle brackets and letters outside ASCII fail.
 */
const EMAIL = /^[A-Za-z0-9`.!#$%&'*+/=?^_{|}~-]+@[A-Za-z0-9.-]+$/;

/**
 * An attendee may lack a name or an address but not both, or nothing would tell who is meant.
 */
export const isCalendarAttendee = recordOf<CalendarAttendee>(
  {
    name: plainText(CALENDAR_MAX_ATTENDEE_NAME_CHARS),
    // An empty address is allowed for somebody known by name alone. The text check runs first, so
    // the cast to string is reached with a value that has passed it.
    email: (value) =>
      plainText(CALENDAR_MAX_ATTENDEE_EMAIL_CHARS)(value) && (value === "" || EMAIL.test(value as string)),
    response: oneOf(CALENDAR_ATTENDEE_RESPONSES),
    organizer: isBoolean,
    optional: isBoolean,
  },
  { holds: ({ name, email }) => name !== "" || email !== "" },
);

/** The order of a record's attendees: by address, then by name, then by the rest. */
export function compareCalendarAttendees(a: CalendarAttendee, b: CalendarAttendee): number {
  // A comparison that gives 0 hands over to the next one. The flags count as 0 and 1, so an
  // attendee who isn't the organizer comes before an otherwise equal one who is. Records are
  // refused unless neighbours compare below 0, so a change to this order also changes which
  // records pass.
  return (
    compareText(a.email, b.email) ||
    compareText(a.name, b.name) ||
    compareText(a.response, b.response) ||
    Number(a.organizer) - Number(b.organizer) ||
    Number(a.optional) - Number(b.optional)
  );
}

/** One event, or one occurrence of a series, as the provider has it. */
export interface CalendarEventRecord extends CalendarIdentity {
  readonly version: 1;
  /** The place in the vault's feed at which it last changed. */
  readonly feedVersion: number;
  /**
   * Must equal the key built from the four identity members of this same record.
   */
  readonly eventKey: string;
  readonly calendarLabel: string;
  readonly status: CalendarEventStatus;
  readonly title: string;
  readonly description: string;
  readonly location: string;
  readonly attendees: readonly CalendarAttendee[];
  /**
   * Decides which form start and end must both have.
   */
  readonly allDay: boolean;
  /** A day when the event takes all day, else a moment. */
  readonly start: string;
  /** The first day or moment after it. */
  readonly end: string | null;
  readonly timezone: string | null;
  readonly providerUpdatedAt: string;
  /**
   * May equal changedAt but not lie after it.
   */
  readonly firstSeenAt: string;
  readonly changedAt: string;
  readonly providerEventUrl: string | null;
  readonly meetingJoinUrl: string | null;
}

/**
 * Sets no length limit in practice. It serves members whose exact form a holds rule settles
 * afterwards: the event key against the built key, start and end as days or moments.
 */
const isAnyText = shortText(Number.MAX_SAFE_INTEGER);

/**
 * The four members from which buildCalendarEventKey makes a key, shared by records and tombstones.
 * A recurrenceId of null is written into the key as an empty text.
 */
const IDENTITY = {
  provider: isProvider,
  calendarId: isIdentityComponent,
  providerEventId: isIdentityComponent,
  recurrenceId: orNull(isIdentityComponent),
};

/**
 * Members are checked one by one, then the rule below compares them with each other. A copy of a
 * record with one member changed can fail here, for instance when providerEventId changes and
 * eventKey doesn't.
 */
export const isCalendarEventRecord = recordOf<CalendarEventRecord>(
  {
    ...IDENTITY,
    version: isContractVersion,
    feedVersion: isFeedVersion,
    eventKey: isAnyText,
    calendarLabel: plainText(CALENDAR_MAX_LABEL_CHARS, { required: true }),
    status: oneOf(CALENDAR_EVENT_STATUSES),
    title: plainText(CALENDAR_MAX_TITLE_CHARS, { required: true }),
    description: plainText(CALENDAR_MAX_DESCRIPTION_CHARS, { multiline: true }),
    location: plainText(CALENDAR_MAX_LOCATION_CHARS),
    attendees: listOf(isCalendarAttendee, CALENDAR_MAX_ATTENDEES),
    allDay: isBoolean,
    start: isAnyText,
    end: orNull(isAnyText),
    timezone: orNull(plainText(CALENDAR_MAX_TIMEZONE_CHARS)),
    providerUpdatedAt: isInstant,
    firstSeenAt: isInstant,
    changedAt: isInstant,
    providerEventUrl: orNull(isLink),
    meetingJoinUrl: orNull(isLink),
  },
  {
    // The comparisons with >= are between texts. That gives the order in time because days and
    // moments each have one fixed form; a moment written with +01:00 is refused for that reason.
    // An end equal to its start passes, so an all-day event from 2026-03-02 to 2026-03-02 is
    // valid. Attendees must strictly ascend, which refuses a wrong order and an attendee listed
    // twice with one test.
    holds: (record) => {
      // One test for both ends, so a day can't be paired with a moment.
      const isTime = record.allDay ? isDayKey : isInstant;
      const { start, end, attendees } = record;
      return (
        record.eventKey === buildCalendarEventKey(record) &&
        isTime(start) &&
        (end === null || (isTime(end) && end >= start)) &&
        record.changedAt >= record.firstSeenAt &&
        attendees.every((one, index) => index === 0 || compareCalendarAttendees(attendees[index - 1]!, one) < 0)
      );
    },
  },
);

export interface CalendarUpsertChange {
  readonly version?: 1;
  readonly kind: "upsert";
  /**
   * Repeats the feedVersion of the record; the two must be equal.
   */
  readonly feedVersion: number;
  readonly record: CalendarEventRecord;
}

/** The event is gone, or no longer among those to import. */
export interface CalendarTombstoneChange extends CalendarIdentity {
  readonly version: 1;
  readonly kind: "tombstone";
  readonly feedVersion: number;
  readonly changedAt: string;
  readonly eventKey: string;
}

export type CalendarFeedChange = CalendarUpsertChange | CalendarTombstoneChange;

/**
 * A change without a version passes, but one whose feedVersion differs from that of its record
 * doesn't: 7 outside and 8 inside is refused.
 */
const isUpsertChange = recordOf<CalendarUpsertChange>(
  {
    version: isContractVersion,
    kind: oneOf(["upsert"]),
    feedVersion: isFeedVersion,
    record: isCalendarEventRecord,
  },
  { optional: ["version"], holds: ({ feedVersion, record }) => feedVersion === record.feedVersion },
);

/**
 * With no record to hold it, a tombstone carries the identity itself, and its key must be the one
 * built from that identity.
 */
export const isCalendarTombstoneChange = recordOf<CalendarTombstoneChange>(
  {
    ...IDENTITY,
    version: isContractVersion,
    kind: oneOf(["tombstone"]),
    feedVersion: isFeedVersion,
    changedAt: isInstant,
    eventKey: isAnyText,
  },
  { holds: (change) => change.eventKey === buildCalendarEventKey(change) },
);

/**
 * The order of the two checks doesn't matter, as no value can have both kinds.
 */
export function isCalendarFeedChange(value: unknown): value is CalendarFeedChange {
  return isCalendarTombstoneChange(value) || isUpsertChange(value);
}

export function eventKeyOfChange(change: CalendarFeedChange): string {
  return change.kind === "upsert" ? change.record.eventKey : change.eventKey;
}

/** A part of all events as they stood at one place in the feed. */
export interface CalendarBootstrapPage {
  readonly version: 1;
  readonly kind: "bootstrap-page";
  /**
   * No record of the page may have a later feedVersion.
   */
  readonly snapshotVersion: number;
  readonly records: readonly CalendarEventRecord[];
  readonly nextCursor: string | null;
  readonly done: boolean;
}

export const isCalendarBootstrapPage = recordOf<CalendarBootstrapPage>(
  {
    version: isContractVersion,
    kind: oneOf(["bootstrap-page"]),
    snapshotVersion: isCount,
    records: listOf(isCalendarEventRecord, CALENDAR_MAX_FEED_PAGE_ITEMS),
    nextCursor: orNull(plainText(CALENDAR_MAX_CURSOR_CHARS, { required: true })),
    done: isBoolean,
  },
  {
    // A missing cursor and done must say the same. With a snapshotVersion of 8, records last
    // changed at 7 and 8 pass; with 7 the second is refused. The event keys must ascend, so an
    // event can't come twice in a page.
    holds: ({ snapshotVersion, records, nextCursor, done }) =>
      done === (nextCursor === null) &&
      records.every(({ feedVersion }) => feedVersion <= snapshotVersion) &&
      isAscending(records.map(({ eventKey }) => eventKey)),
  },
);

/** What changed after a place in the feed. */
export interface CalendarIncrementalPage {
  readonly version: 1;
  readonly kind: "incremental-page";
  readonly afterVersion: number;
  readonly highWaterVersion: number;
  /**
   * Where the next request is to start: the last change of this page, or highWaterVersion once
   * done.
   */
  readonly nextAfterVersion: number;
  readonly changes: readonly CalendarFeedChange[];
  readonly done: boolean;
}

export const isCalendarIncrementalPage = recordOf<CalendarIncrementalPage>(
  {
    version: isContractVersion,
    kind: oneOf(["incremental-page"]),
    afterVersion: isCount,
    highWaterVersion: isCount,
    nextAfterVersion: isCount,
    changes: listOf(isCalendarFeedChange, CALENDAR_MAX_FEED_PAGE_ITEMS),
    done: isBoolean,
  },
  {
    holds: ({ afterVersion, highWaterVersion, nextAfterVersion, changes, done }) => {
      // The starting place goes in front, so that the first change must lie after it and a page
      // without changes still has a last version.
      const versions = [afterVersion, ...changes.map(({ feedVersion }) => feedVersion)];
      const last = versions.at(-1)!;
      // From 5 with changes at 7 and 8, the list is 5, 7, 8 and last is 8. If highWaterVersion is
      // 9, a finished page must continue from 9, though its last change was at 8, and an
      // unfinished one from 8. An unfinished page whose last change is already at 9 is refused, as
      // nothing could follow it.
      return (
        versions.every((version, index) => index === 0 || versions[index - 1]! < version) &&
        last <= highWaterVersion &&
        (done ? nextAfterVersion === highWaterVersion : nextAfterVersion === last && last < highWaterVersion)
      );
    },
  },
);

/** The service no longer knows what changed since then: everything must be read anew. */
export interface CalendarResetRequiredPage {
  readonly version: 1;
  readonly kind: "reset-required";
  readonly afterVersion: number;
  readonly resetBeforeVersion: number;
  readonly highWaterVersion: number;
}

export const isCalendarResetRequiredPage = recordOf<CalendarResetRequiredPage>(
  {
    version: isContractVersion,
    kind: oneOf(["reset-required"]),
    afterVersion: isCount,
    resetBeforeVersion: isFeedVersion,
    highWaterVersion: isCount,
  },
  {
    // The reset must concern the reader: places 1, 3 and 3 pass, but a reader at 1 with a
    // resetBeforeVersion of 1 isn't behind it.
    holds: ({ afterVersion, resetBeforeVersion, highWaterVersion }) =>
      afterVersion < resetBeforeVersion && resetBeforeVersion <= highWaterVersion,
  },
);

export type CalendarIncrementalResponse = CalendarIncrementalPage | CalendarResetRequiredPage;

export function isCalendarIncrementalResponse(value: unknown): value is CalendarIncrementalResponse {
  return isCalendarIncrementalPage(value) || isCalendarResetRequiredPage(value);
}

/** What the service holds of one event now; `change` is null when it holds nothing. */
export interface CalendarAuthority {
  readonly version: 1;
  readonly eventKey: string;
  readonly change: CalendarFeedChange | null;
}

export interface CalendarAuthorityResponse {
  readonly version: 1;
  readonly highWaterVersion: number;
  readonly authorities: readonly CalendarAuthority[];
}

/**
 * The change must be about the event that was named. Null passes with every valid key.
 */
const isAuthority = recordOf<CalendarAuthority>(
  { version: isContractVersion, eventKey: isEventKey, change: orNull(isCalendarFeedChange) },
  { holds: ({ eventKey, change }) => change === null || eventKeyOfChange(change) === eventKey },
);

export const isCalendarAuthorityResponse = recordOf<CalendarAuthorityResponse>(
  {
    version: isContractVersion,
    highWaterVersion: isCount,
    authorities: listOf(isAuthority, CALENDAR_MAX_RECONCILE_OPERATIONS),
  },
  {
    // One answer for an event: the set of keys shrinks when a key repeats. Unlike in a bootstrap
    // page, the order is free. An answer of null has no version to compare.
    holds: ({ highWaterVersion, authorities }) =>
      new Set(authorities.map(({ eventKey }) => eventKey)).size === authorities.length &&
      authorities.every(({ change }) => change === null || change.feedVersion <= highWaterVersion),
  },
);

/** Some of the events that a rule keeps out of the vault. */
export interface CalendarIgnoredSeriesPage {
  readonly version: 1;
  readonly policyVersion: number;
  readonly ruleId: string;
  readonly eventKeys: readonly string[];
  /**
   * An event key here, not free text as in a bootstrap page.
   */
  readonly nextCursor: string | null;
  readonly done: boolean;
}

/**
 * Keys may come in any order, but none twice.
 */
export const isCalendarIgnoredSeriesPage = recordOf<CalendarIgnoredSeriesPage>(
  {
    version: isContractVersion,
    policyVersion: isCount,
    ruleId: isIdentityComponent,
    eventKeys: listOf(isEventKey, CALENDAR_MAX_RECONCILE_OPERATIONS),
    nextCursor: orNull(isEventKey),
    done: isBoolean,
  },
  { holds: ({ eventKeys }) => new Set(eventKeys).size === eventKeys.length },
);

/*
 * Checks what the service reports of its providers, connections, imports and calendars, and the
 * settings chosen for a vault. The parts are shared: connections and both kinds of health use one
 * check for errors, both kinds of health use one table of checks and one rule on times, and the
 * health list and the settings sort by the same key. Sorted lists are compared neighbour by
 * neighbour, which also keeps a calendar from appearing twice.
 */
import {
  type Check,
  integer,
  isAscending,
  isBoolean,
  isContractVersion,
  isCount,
  isIdentityComponent,
  isInstant,
  isProvider,
  listOf,
  oneOf,
  orNull,
  plainText,
  recordOf,
} from "./checks";
import {
  CALENDAR_MAX_COLOR_CHARS,
  CALENDAR_MAX_DAYS_AHEAD,
  CALENDAR_MAX_DAYS_BACK,
  CALENDAR_MAX_ERROR_CODE_CHARS,
  CALENDAR_MAX_ERROR_MESSAGE_CHARS,
  CALENDAR_MAX_EVENT_RETENTION_DAYS,
  CALENDAR_MAX_LABEL_CHARS,
  CALENDAR_MAX_PROVIDER_CALENDARS,
  CALENDAR_MAX_SELECTED_CALENDARS,
  CALENDAR_MAX_TIMEZONE_CHARS,
  CALENDAR_MIN_DAYS_AHEAD,
  CALENDAR_MIN_DAYS_BACK,
  CALENDAR_MIN_EVENT_RETENTION_DAYS,
  type CalendarProvider,
} from "./constants";

// What the calendar service says of itself and what a person chose there.

export interface CalendarError {
  readonly code: string;
  readonly message: string;
  readonly retryable: boolean;
}

/**
 * Neither text may be empty, so an error without a code is refused along with whatever holds it.
 */
const isCalendarError = recordOf<CalendarError>({
  code: plainText(CALENDAR_MAX_ERROR_CODE_CHARS, { required: true }),
  message: plainText(CALENDAR_MAX_ERROR_MESSAGE_CHARS, { required: true }),
  retryable: isBoolean,
});

/**
 * The type and the check both come from this list, so a value added here reaches both. The lists
 * of states below work the same way.
 */
const PROVIDER_AVAILABILITIES = ["available", "not-configured", "disabled"] as const;

export interface CalendarProviderAvailability {
  readonly version: 1;
  readonly provider: CalendarProvider;
  readonly availability: (typeof PROVIDER_AVAILABILITIES)[number];
  /**
   * Not a flag that can vary: false is refused.
   */
  readonly readOnly: true;
}

export const isCalendarProviderAvailability = recordOf<CalendarProviderAvailability>({
  version: isContractVersion,
  provider: isProvider,
  availability: oneOf(PROVIDER_AVAILABILITIES),
  readOnly: oneOf([true]),
});

const CONNECTION_STATES = ["not-connected", "connected", "reauthorization-required", "error"] as const;

export interface CalendarProviderConnection {
  readonly version: 1;
  readonly provider: CalendarProvider;
  readonly state: (typeof CONNECTION_STATES)[number];
  /**
   * Null is allowed in any state, as it is for lastSuccessAt and error. A connected provider may
   * thus have no success to show yet.
   */
  readonly connectedAt: string | null;
  readonly lastSuccessAt: string | null;
  readonly error: CalendarError | null;
}

export const isCalendarProviderConnection = recordOf<CalendarProviderConnection>({
  version: isContractVersion,
  provider: isProvider,
  state: oneOf(CONNECTION_STATES),
  connectedAt: orNull(isInstant),
  lastSuccessAt: orNull(isInstant),
  error: orNull(isCalendarError),
});

const HEALTH_STATES = ["idle", "syncing", "healthy", "paused", "error"] as const;
const HEALTH_PHASES = ["idle", "queued", "reconciling", "retry-wait", "failed"] as const;
const SUBSCRIPTION_STATES = ["not-configured", "active", "degraded"] as const;

/**
 * What the health of a vault and that of a single calendar have in common. A member added here
 * also needs a check in IMPORT_HEALTH.
 */
interface ImportHealth {
  readonly version: 1;
  readonly state: (typeof HEALTH_STATES)[number];
  readonly phase: (typeof HEALTH_PHASES)[number];
  readonly lastAttemptAt: string | null;
  readonly lastSuccessAt: string | null;
  readonly pendingJobCount: number;
  readonly retryingJobCount: number;
  readonly failedJobCount: number;
  readonly nextRetryAt: string | null;
  readonly error: CalendarError | null;
}

/**
 * The mapped type demands one check for every member of ImportHealth, so a forgotten one fails to
 * compile instead of refusing records at run time.
 */
const IMPORT_HEALTH: { readonly [Name in keyof ImportHealth]: Check } = {
  version: isContractVersion,
  state: oneOf(HEALTH_STATES),
  phase: oneOf(HEALTH_PHASES),
  lastAttemptAt: orNull(isInstant),
  lastSuccessAt: orNull(isInstant),
  pendingJobCount: isCount,
  retryingJobCount: isCount,
  failedJobCount: isCount,
  nextRetryAt: orNull(isInstant),
  error: orNull(isCalendarError),
};

/**
 * A success can't be later than the last attempt. The texts compare like the times because
 * instants have one form. An attempt on 2026-03-01 with a success on 2026-03-02 is refused, equal
 * times pass, and with either one null there is nothing to compare.
 */
function succeededInTime({ lastAttemptAt, lastSuccessAt }: ImportHealth): boolean {
  return lastAttemptAt === null || lastSuccessAt === null || lastSuccessAt <= lastAttemptAt;
}

/** How the import into a vault goes. */
export interface CalendarVaultHealth extends ImportHealth {
  readonly highWaterVersion: number;
  readonly reauthorizationRequired: boolean;
  /**
   * A list of its own, apart from state and phase, which describe the import itself.
   */
  readonly subscriptionState: (typeof SUBSCRIPTION_STATES)[number];
}

export const isCalendarVaultHealth = recordOf<CalendarVaultHealth>(
  {
    ...IMPORT_HEALTH,
    highWaterVersion: isCount,
    reauthorizationRequired: isBoolean,
    subscriptionState: oneOf(SUBSCRIPTION_STATES),
  },
  { holds: succeededInTime },
);

/** How the import of one calendar goes. */
export interface CalendarHealth extends ImportHealth {
  readonly provider: CalendarProvider;
  readonly calendarId: string;
}

/**
 * The same checks and the same rule on times as for a vault, plus the two members that name the
 * calendar.
 */
export const isCalendarHealth = recordOf<CalendarHealth>(
  { ...IMPORT_HEALTH, provider: isProvider, calendarId: isIdentityComponent },
  { holds: succeededInTime },
);

export interface CalendarHealthList {
  readonly version: 1;
  readonly calendars: readonly CalendarHealth[];
}

/**
 * Sorted by provider and then by calendar. Two entries for one calendar have equal keys and fail.
 */
export const isCalendarHealthList = recordOf<CalendarHealthList>(
  { version: isContractVersion, calendars: listOf(isCalendarHealth, CALENDAR_MAX_SELECTED_CALENDARS) },
  { holds: ({ calendars }) => isAscending(calendars.map(calendarSortKey)) },
);

/** By it, lists of calendars are sorted; each calendar has its own. */
export function calendarSortKey(calendar: { readonly provider: string; readonly calendarId: string }): string {
  // The separator keeps pairs apart that would otherwise run together, as "a" with "bc" and "ab"
  // with "c" would. A change to this key changes which health lists and settings pass, so whoever
  // sorts such lists must use it too.
  return `${calendar.provider}\u0000${calendar.calendarId}`;
}

/** A calendar that a connected account offers. */
export interface ProviderCalendar {
  readonly version: 1;
  readonly provider: CalendarProvider;
  readonly calendarId: string;
  readonly label: string;
  readonly color: string | null;
  readonly timezone: string | null;
  readonly primary: boolean;
  /** The account itself may only read it. */
  readonly readOnly: boolean;
}

/**
 * A label is required, but color and timezone may be null.
 */
export const isProviderCalendar = recordOf<ProviderCalendar>({
  version: isContractVersion,
  provider: isProvider,
  calendarId: isIdentityComponent,
  label: plainText(CALENDAR_MAX_LABEL_CHARS, { required: true }),
  color: orNull(plainText(CALENDAR_MAX_COLOR_CHARS)),
  timezone: orNull(plainText(CALENDAR_MAX_TIMEZONE_CHARS)),
  primary: isBoolean,
  readOnly: isBoolean,
});

export interface ProviderCalendarList {
  readonly version: 1;
  readonly provider: CalendarProvider;
  readonly calendars: readonly ProviderCalendar[];
}

export const isProviderCalendarList = recordOf<ProviderCalendarList>(
  {
    version: isContractVersion,
    provider: isProvider,
    calendars: listOf(isProviderCalendar, CALENDAR_MAX_PROVIDER_CALENDARS),
  },
  {
    // All calendars must belong to the provider of the list. That is why sorting by calendarId
    // alone is enough here, without calendarSortKey.
    holds: ({ provider, calendars }) =>
      calendars.every((calendar) => calendar.provider === provider) &&
      isAscending(calendars.map(({ calendarId }) => calendarId)),
  },
);

export interface CalendarSelectedCalendar {
  readonly provider: CalendarProvider;
  readonly calendarId: string;
  /** In lower case. */
  readonly color?: string;
}

/** What a person chose to import into a vault. */
export interface CalendarVaultSettings {
  readonly version: 1;
  readonly paused: boolean;
  /**
   * Whole days within fixed bounds, like daysAhead. Looking back 0 days is valid; looking ahead 0
   * days isn't.
   */
  readonly daysBack: number;
  readonly daysAhead: number;
  /** How many days the note of an event stays after the event. */
  readonly retentionDays?: number;
  readonly selectedCalendars: readonly CalendarSelectedCalendar[];
}

/**
 * A color may be left out but not be empty, and #AABBCC is refused where #aabbcc passes. One
 * spelling for a color lets settings be compared as plain texts.
 */
const isSelectedCalendar = recordOf<CalendarSelectedCalendar>(
  {
    provider: isProvider,
    calendarId: isIdentityComponent,
    color: plainText(CALENDAR_MAX_COLOR_CHARS, { required: true }),
  },
  { optional: ["color"], holds: ({ color }) => color === undefined || color === color.toLowerCase() },
);

/**
 * Settings without retentionDays pass, so code that reads them must cope with its absence.
 */
export const isCalendarVaultSettings = recordOf<CalendarVaultSettings>(
  {
    version: isContractVersion,
    paused: isBoolean,
    daysBack: integer(CALENDAR_MIN_DAYS_BACK, CALENDAR_MAX_DAYS_BACK),
    daysAhead: integer(CALENDAR_MIN_DAYS_AHEAD, CALENDAR_MAX_DAYS_AHEAD),
    retentionDays: integer(CALENDAR_MIN_EVENT_RETENTION_DAYS, CALENDAR_MAX_EVENT_RETENTION_DAYS),
    selectedCalendars: listOf(isSelectedCalendar, CALENDAR_MAX_SELECTED_CALENDARS),
  },
  {
    optional: ["retentionDays"],
    // Google calendar "b" before "a" is refused, as is the same calendar twice, even with another
    // color, since the color is no part of the key. An empty selection passes.
    holds: ({ selectedCalendars }) => isAscending(selectedCalendars.map(calendarSortKey)),
  },
);

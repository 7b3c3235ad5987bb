/*
 * Declares the calendar calls of the account server as data: a method, an address pattern and,
 * where there are any, checks for body and answer. The checks are put together from small ones and
 * typed by the interfaces, so a new member of such an interface doesn't compile until it has a
 * check. `ACCOUNT_CALLS` takes in the whole table, and `accountPath` fills in the ids. The feed's
 * stream stands apart, with a path and one check for each event name, because it sends many
 * messages instead of one answer.
 */
import { isContractVersion, isCount, isIdentityComponent, isInstant, isProvider } from "../calendar/checks";
import {
  CALENDAR_DESKTOP_COMPLETION_ORIGIN,
  CALENDAR_JOB_ACTIONS,
  CALENDAR_MAX_IGNORED_SERIES,
  CALENDAR_MAX_RECONCILE_OPERATIONS,
  CALENDAR_MAX_TITLE_CHARS,
  CALENDAR_PROVIDERS,
  type CalendarJobAction,
  type CalendarProvider,
} from "../calendar/constants";
import {
  isCalendarAuthorityResponse,
  isCalendarBootstrapPage,
  isCalendarIgnoredSeriesPage,
  isCalendarIncrementalResponse,
} from "../calendar/feed-records";
import { isCalendarEventKey } from "../calendar/identity";
import {
  type CalendarProviderAvailability,
  isCalendarHealthList,
  isCalendarProviderAvailability,
  isCalendarProviderConnection,
  isCalendarVaultHealth,
  isCalendarVaultSettings,
  isProviderCalendarList,
} from "../calendar/service-records";
import { type Check, exactly, holding, isId, isText, listOf, oneOf, optional, textUpTo } from "./checks";
import { call } from "./define-call";

/** A recurring series that somebody doesn't want in the vault. */
export interface CalendarIgnoredRule {
  /**
   * The value for `:ruleId` in the addresses that remove a rule or list its keys.
   */
  readonly ruleId: string;
  readonly provider: CalendarProvider;
  readonly calendarId: string;
  /** Empty when nobody knows it. */
  readonly title: string;
}

/**
 * The whole set of rules at once. Reading, adding and removing all answer with it, so a client can
 * replace its copy without asking again.
 */
export interface CalendarIgnoredPolicy {
  /**
   * The format of the record, which stays 1 while `policyVersion` counts up.
   */
  readonly version: 1;
  /** Grows with each change of the rules. */
  readonly policyVersion: number;
  readonly rules: readonly CalendarIgnoredRule[];
}

/**
 * `provider` and `calendarId` come together or not at all. The type can't say so, but the body
 * check of `startCalendarJob` does: with a provider alone it compares false with true and refuses.
 * With neither, the job names no single calendar.
 */
export interface CalendarJob {
  readonly action: CalendarJobAction;
  /** With `calendarId`, the one calendar that is meant. */
  readonly provider?: CalendarProvider;
  readonly calendarId?: string;
}

/** Where the sign-in's last page tells how it went. */
export interface CalendarCompletionTarget {
  readonly kind: "web";
  /**
   * An origin and not a full address: scheme, host and perhaps a port, without a path or a closing
   * slash.
   */
  readonly target: string;
}

/**
 * The answer to both connecting and reauthorizing. The sign-in itself is still to come at
 * `authorizationUrl`.
 */
export interface CalendarSignIn {
  readonly provider: CalendarProvider;
  /** The provider's page, for a window of its own. */
  readonly authorizationUrl: string;
  /**
   * A text that `isInstant` accepts, unlike the session's times, which are numbers.
   */
  readonly expiresAt: string;
}

/** What the feed's stream says, by the names of its events. */
export interface CalendarStreamEvents {
  "calendar-high-water": { readonly vaultId: string; readonly highWaterVersion: number };
  "calendar-policy": { readonly vaultId: string; readonly policyVersion: number };
}
/**
 * The payload doesn't repeat the name of its event, so choose the check by the name that the
 * stream gave before reading the data.
 */
export type CalendarStreamEvent = CalendarStreamEvents[keyof CalendarStreamEvents];

/**
 * The mapped type demands an entry for each event, so an event added above without a check fails
 * to compile. Further members in a payload are let pass.
 */
export const CALENDAR_STREAM_CHECKS: {
  readonly [Name in keyof CalendarStreamEvents]: Check<CalendarStreamEvents[Name]>;
} = {
  "calendar-high-water": holding<CalendarStreamEvents["calendar-high-water"]>({
    vaultId: isId,
    highWaterVersion: isCount,
  }),
  "calendar-policy": holding<CalendarStreamEvents["calendar-policy"]>({ vaultId: isId, policyVersion: isCount }),
};

/** The stream of a vault's feed, as server-sent events. */
export const CALENDAR_STREAM_PATH = "/calendar/vaults/:vaultId/feed/stream";

/**
 * Strict on both levels: an unknown member in the policy or in a single rule refuses the whole
 * answer, so the format can't grow without a change here. An empty title passes. Its length is
 * counted in UTF-16 units, of which an emoji can take two, so twice the limit leaves room for that
 * many code points.
 */
const isIgnoredPolicy = exactly<CalendarIgnoredPolicy>({
  version: isContractVersion,
  policyVersion: isCount,
  rules: listOf(
    exactly<CalendarIgnoredRule>({
      ruleId: isIdentityComponent,
      provider: isProvider,
      calendarId: isIdentityComponent,
      title: textUpTo(2 * CALENDAR_MAX_TITLE_CHARS),
    }),
    CALENDAR_MAX_IGNORED_SERIES,
  ),
});

/** Only pages of the application itself hear how a sign-in went: its window, or a browser on the same computer. */
export function isCalendarCompletionOrigin(origin: unknown): origin is string {
  // Compared as a whole and first, because this constant need not fit the pattern for local pages
  // below.
  if (origin === CALENDAR_DESKTOP_COMPLETION_ORIGIN) return true;
  return isText(origin) && /^http:\/\/(?:(?:[\w-]+\.)?localhost|127\.0\.0\.1|\[::1\])(?::\d{1,5})?$/.test(origin);
}

/**
 * Shared by connecting and reauthorizing, so a change to the body or the answer reaches both. A
 * target that isn't an accepted origin makes the whole body invalid.
 */
const signIn = {
  body: holding<{ completionTarget: CalendarCompletionTarget }>({
    completionTarget: holding<CalendarCompletionTarget>({ kind: oneOf("web"), target: isCalendarCompletionOrigin }),
  }),
  answer: holding<CalendarSignIn>({ provider: isProvider, authorizationUrl: isText, expiresAt: isInstant }),
};

/**
 * Names here must differ from those of the other calls, since the table is spread into
 * `ACCOUNT_CALLS` last and would replace an equal one. An entry without `answer` expects no body
 * back. `getCalendarAuthorities` refuses repeated keys: two equal ones leave a set of size 1
 * against a length of 2. Lists of providers and connections can't be longer than
 * `CALENDAR_PROVIDERS`, so a new provider has to be added there first.
 */
export const CALENDAR_CALLS = {
  getCalendarBootstrapPage: call("GET", "/calendar/vaults/:vaultId/feed/bootstrap", {
    answer: isCalendarBootstrapPage,
  }),
  getCalendarIncrementalPage: call("GET", "/calendar/vaults/:vaultId/feed/incremental", {
    answer: isCalendarIncrementalResponse,
  }),
  getCalendarAuthorities: call("POST", "/calendar/vaults/:vaultId/authorities", {
    body: holding<{ eventKeys: readonly string[] }>(
      { eventKeys: listOf(isCalendarEventKey, CALENDAR_MAX_RECONCILE_OPERATIONS) },
      ({ eventKeys }) => new Set(eventKeys).size === eventKeys.length,
    ),
    answer: isCalendarAuthorityResponse,
  }),

  getCalendarIgnoredSeries: call("GET", "/calendar/vaults/:vaultId/ignored-series", { answer: isIgnoredPolicy }),
  ignoreCalendarEventSeries: call("POST", "/calendar/vaults/:vaultId/ignored-series", {
    body: holding<{ eventKey: string }>({ eventKey: isCalendarEventKey }),
    answer: isIgnoredPolicy,
  }),
  unignoreCalendarEventSeries: call("DELETE", "/calendar/vaults/:vaultId/ignored-series/:ruleId", {
    answer: isIgnoredPolicy,
  }),
  getCalendarIgnoredSeriesKeys: call("GET", "/calendar/vaults/:vaultId/ignored-series/:ruleId/keys", {
    answer: isCalendarIgnoredSeriesPage,
  }),

  getCalendarVaultSettings: call("GET", "/calendar/vaults/:vaultId/settings", { answer: isCalendarVaultSettings }),
  putCalendarVaultSettings: call("PUT", "/calendar/vaults/:vaultId/settings", {
    body: isCalendarVaultSettings,
    answer: isCalendarVaultSettings,
  }),
  getCalendarVaultHealth: call("GET", "/calendar/vaults/:vaultId/health", { answer: isCalendarVaultHealth }),
  getCalendarHealth: call("GET", "/calendar/vaults/:vaultId/calendar-health", { answer: isCalendarHealthList }),
  startCalendarJob: call("POST", "/calendar/vaults/:vaultId/jobs", {
    body: holding<CalendarJob>(
      {
        action: oneOf(...CALENDAR_JOB_ACTIONS),
        provider: optional(isProvider),
        calendarId: optional(isIdentityComponent),
      },
      ({ provider, calendarId }) => (provider === undefined) === (calendarId === undefined),
    ),
  }),

  getCalendarProviders: call("GET", "/calendar/providers", {
    answer: holding<{ providers: readonly CalendarProviderAvailability[] }>({
      providers: listOf(isCalendarProviderAvailability, CALENDAR_PROVIDERS.length),
    }),
  }),
  getCalendarConnections: call("GET", "/calendar/connections", {
    answer: listOf(isCalendarProviderConnection, CALENDAR_PROVIDERS.length),
  }),
  getProviderCalendars: call("GET", "/calendar/providers/:provider/calendars", { answer: isProviderCalendarList }),
  connectCalendarProvider: call("POST", "/calendar/providers/:provider/connect", signIn),
  reauthorizeCalendarProvider: call("POST", "/calendar/providers/:provider/reauthorize", signIn),
  confirmCalendarProvider: call("POST", "/calendar/providers/:provider/confirm", {
    body: holding<{ proof: string }>({ proof: isText }),
  }),
  disconnectCalendarProvider: call("DELETE", "/calendar/providers/:provider/connection"),
} as const;

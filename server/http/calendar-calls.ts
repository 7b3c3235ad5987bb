/*
 * Connects the calendar calls to the calendar feeds, the importer and the sign-in with providers.
 * A handler first finds out who calls and, where the path names a vault, that the vault is theirs;
 * only then does it hand over the work. Path ids and query values arrive as plain text, so the
 * small parsers at the end check them and throw a CallError for what they can't take. Bodies have
 * been checked before they get here.
 */
import type { CALENDAR_CALLS } from "../../shared/account/calendar-calls";
import { isCount, isFeedVersion } from "../../shared/calendar/checks";
import { CALENDAR_MAX_FEED_PAGE_ITEMS } from "../../shared/calendar/constants";
import { isCalendarEventKey, isCalendarProvider } from "../../shared/calendar/identity";
import { CallError } from "../call-error";
import type { ServerCore } from "../server-core";
import type { CallRequest, Handlers } from "./call-request";

type CalendarCallName = keyof typeof CALENDAR_CALLS;
/**
 * Only the two parts that every vault call has alike, so that requests with quite different bodies
 * fit vaultOf.
 */
type VaultCall = Pick<CallRequest<"getCalendarVaultSettings">, "caller" | "ids">;

/** What the calls about calendars do. */
export function createCalendarCallHandlers({ accounts, vaults, calendars }: ServerCore): Handlers<CalendarCallName> {
  const { feeds, importer, signIn } = calendars;
  /** The vault of a call, for its owner alone. */
  const vaultOf = ({ caller, ids }: VaultCall) => vaults.own(caller().userId, ids.vaultId).vaultId;
  // Serves both the first connection and a later renewal. If requireSync throws, no sign-in is
  // begun.
  const startSignIn: Handlers<"connectCalendarProvider">["connectCalendarProvider"] = ({ caller, ids, body }) => {
    accounts.requireSync(caller());
    return signIn.start(caller().userId, providerOf(ids.provider), body.completionTarget.target);
  };

  return {
    getCalendarBootstrapPage: (request) =>
      feeds.bootstrap(vaultOf(request), {
        snapshotVersion: numberIn(request.query, "snapshotVersion", isCount),
        cursor: keyIn(request.query),
        limit: limitIn(request.query),
      }),
    // Without "after" the reading starts at 0, just as with "after=0".
    getCalendarIncrementalPage: (request) =>
      feeds.incremental(vaultOf(request), numberIn(request.query, "after", isCount) ?? 0, limitIn(request.query)),
    getCalendarAuthorities: (request) => feeds.authorities(vaultOf(request), request.body.eventKeys),

    getCalendarIgnoredSeries: (request) => feeds.policy(vaultOf(request)),
    ignoreCalendarEventSeries: (request) => feeds.ignore(vaultOf(request), request.body.eventKey),
    unignoreCalendarEventSeries: (request) => feeds.unignore(vaultOf(request), request.ids.ruleId),
    getCalendarIgnoredSeriesKeys: (request) =>
      feeds.ignoredKeys(vaultOf(request), request.ids.ruleId, {
        cursor: keyIn(request.query),
        limit: limitIn(request.query),
      }),

    getCalendarVaultSettings: (request) => calendars.settings(vaultOf(request)),
    putCalendarVaultSettings: (request) => calendars.putSettings(vaultOf(request), request.body),
    getCalendarVaultHealth: (request) => importer.vaultHealth(vaultOf(request)),
    getCalendarHealth: (request) => importer.calendarHealth(vaultOf(request)),
    // The job is handed in before the importer is woken, and a job that start refuses wakes
    // nobody. Nothing is returned, which the listener answers with 204.
    startCalendarJob: (request) => {
      importer.start(vaultOf(request), request.body);
      importer.wake();
    },

    // The answer is the same for everybody. caller() runs only because it throws for whoever isn't
    // signed in; without it the list would be open to all.
    getCalendarProviders: ({ caller }) => {
      caller();
      return { providers: calendars.providers() };
    },
    getCalendarConnections: ({ caller }) => calendars.connections(caller().userId),
    getProviderCalendars: ({ caller, ids }) => calendars.providerCalendars(caller().userId, providerOf(ids.provider)),
    connectCalendarProvider: startSignIn,
    reauthorizeCalendarProvider: startSignIn,
    confirmCalendarProvider: ({ caller, ids, body }) =>
      signIn.confirm(caller().userId, providerOf(ids.provider), body.proof),
    disconnectCalendarProvider: ({ caller, ids }) => calendars.disconnect(caller().userId, providerOf(ids.provider)),
  };
}

export function providerOf(name: string) {
  if (isCalendarProvider(name)) return name;
  throw new CallError("not_found", "There is no such provider.");
}

/**
 * Null means that the parameter is absent; text that is there but unfit throws. Only plain digits
 * pass to the check: "12" becomes 12, while "", "-1", "1.5" and "1e3" are refused.
 */
function numberIn(query: URLSearchParams, name: string, check: (value: unknown) => boolean): number | null {
  const text = query.get(name);
  if (text === null) return null;
  const value = /^\d+$/.test(text) ? Number(text) : null;
  if (value !== null && check(value)) return value;
  throw new CallError("bad_request", `“${name}” isn't such a number.`);
}

/**
 * A limit above the maximum is lowered to it, not refused. An absent one stays null, which leaves
 * the choice to the feed.
 */
function limitIn(query: URLSearchParams): number | null {
  const limit = numberIn(query, "limit", isFeedVersion);
  return limit === null ? null : Math.min(limit, CALENDAR_MAX_FEED_PAGE_ITEMS);
}

/**
 * An empty "cursor=" isn't absent: it goes through the check like other text.
 */
function keyIn(query: URLSearchParams): string | null {
  const cursor = query.get("cursor");
  if (cursor === null || isCalendarEventKey(cursor)) return cursor;
  throw new CallError("bad_request", "The server never gave this place.");
}

/*
 * Answers the calendar calls from memory, so that code which reads a feed can run against a server
 * whose events, settings and failures are set by a script. A put or a removal raises one version
 * counter, replaces the event's earlier change and then tells the open streams. Bootstrap pages,
 * incremental pages and authorities all read that same set of changes, less those that an ignored
 * series hides. The hiding has a version counter of its own, told over the same streams. Token and
 * vault id are not looked at: there is one vault.
 */
import type { CalendarIgnoredPolicy, CalendarSignIn } from "../../../shared/account/calendar-calls";
import { CALENDAR_PROVIDERS, type CalendarProvider } from "../../../shared/calendar/constants";
import type {
  CalendarBootstrapPage,
  CalendarEventRecord,
  CalendarFeedChange,
  CalendarIncrementalResponse,
} from "../../../shared/calendar/feed-records";
import type {
  CalendarProviderConnection,
  CalendarVaultSettings,
  ProviderCalendar,
} from "../../../shared/calendar/service-records";
import { compareText } from "../../../shared/json/values";
import type { CalendarCalls } from "./contracts";

type Stream = Awaited<ReturnType<CalendarCalls["openCalendarFeedStream"]>>;
/**
 * Taken from the stream that the contract declares, so that what `tell` may send follows the
 * contract when it changes.
 */
type StreamEvent = Stream extends AsyncIterable<infer Event> ? Event : never;

/**
 * Shared by the health of the vault and of each selected calendar. With `as const`, the states
 * stay literal types and don't widen to strings.
 */
const HEALTHY = {
  version: 1,
  state: "healthy",
  phase: "idle",
  lastAttemptAt: null,
  lastSuccessAt: null,
  pendingJobCount: 0,
  retryingJobCount: 0,
  failedJobCount: 0,
  nextRetryAt: null,
  error: null,
} as const;

function signInOf(provider: CalendarProvider): CalendarSignIn {
  const authorizationUrl = "https://accounts.example.com/sign-in";
  return { provider, authorizationUrl, expiresAt: "2100-01-01T00:00:00.000Z" };
}

/** An account server that holds one vault's events, changed by a script. */
export class ScriptedFeed {
  highWaterVersion = 0;
  /** Events before this place are only told to those who read all of them. */
  knownSince = 0;
  /**
   * In the order of the calls, failed ones included. Only calls that go through `answer` leave a
   * name here; reading the settings, for one, does not.
   */
  readonly calls: string[] = [];
  /** Runs before each answer, and may fail it. */
  beforeCall: (name: string) => void = () => {};
  settings: CalendarVaultSettings = {
    version: 1,
    paused: false,
    daysBack: 1,
    daysAhead: 90,
    retentionDays: 7,
    selectedCalendars: [],
  };
  connections: readonly CalendarProviderConnection[] = [];
  calendars: readonly ProviderCalendar[] = [];
  policyVersion = 0;
  readonly ignored = new Map<string, string>();
  /**
   * One change for each event key, the newest. An event put at version 1 and again at 4 is told
   * once, at 4.
   */
  private readonly known = new Map<string, CalendarFeedChange>();
  /**
   * One listener for each opened stream. Null ends the stream.
   */
  private readonly streams = new Set<(event: StreamEvent | null) => void>();

  put(record: CalendarEventRecord): void {
    // Counts up before use: the first change has version 1, so a reader that starts after 0 gets
    // it.
    const feedVersion = ++this.highWaterVersion;
    // The record takes the version of this change, whatever it bore before. It is stored before
    // the streams are told, so a reader that the news wakes finds it.
    this.known.set(record.eventKey, { kind: "upsert", feedVersion, record: { ...record, feedVersion } });
    this.tell({ vaultId: "vault", highWaterVersion: feedVersion });
  }

  remove({ eventKey, provider, calendarId, providerEventId, recurrenceId }: CalendarEventRecord): void {
    const feedVersion = ++this.highWaterVersion;
    const identity = { eventKey, provider, calendarId, providerEventId, recurrenceId };
    const changedAt = "2026-05-01T12:00:00.000Z";
    // Takes the place of the upsert under the same key. Bootstrap pages then leave the event out,
    // while incremental pages and authorities tell of its removal.
    this.known.set(eventKey, { version: 1, kind: "tombstone", feedVersion, changedAt, ...identity });
    this.tell({ vaultId: "vault", highWaterVersion: feedVersion });
  }

  tell(event: StreamEvent): void {
    for (const stream of this.streams) stream(event);
  }

  readonly client: CalendarCalls = {
    getCalendarBootstrapPage: async (_token, _vaultId, options): Promise<CalendarBootstrapPage> => {
      this.answer("bootstrap");
      const { cursor, limit = 100, snapshotVersion } = options ?? {};
      // Gathered anew for each page, not frozen at the snapshot: a record put between two pages
      // can have a version above the snapshot's. The cursor is the last key of the page before, so
      // filter and sort have to agree on the order of keys.
      const records = [...this.changes.values()]
        .flatMap((change) => (change.kind === "upsert" ? [change.record] : []))
        .filter(({ eventKey }) => !cursor || eventKey > cursor)
        .sort((a, b) => compareText(a.eventKey, b.eventKey));
      const page = records.slice(0, limit);
      // Counts only what lies behind the cursor. With a limit of 100, exactly 100 records left
      // make the last page, and no empty one follows.
      const done = records.length <= limit;
      const nextCursor = done ? null : page.at(-1)!.eventKey;
      // A caller that hands back the version of its first page keeps it through all pages;
      // otherwise each page names the newest version.
      const snapshot = snapshotVersion ?? this.highWaterVersion;
      return { version: 1, kind: "bootstrap-page", snapshotVersion: snapshot, records: page, nextCursor, done };
    },
    getCalendarIncrementalPage: async (
      _token,
      _vaultId,
      { after, limit = 100 },
    ): Promise<CalendarIncrementalResponse> => {
      this.answer("incremental");
      const { highWaterVersion, knownSince } = this;
      // A reader exactly at `knownSince` is still served. While that is 0, no reader at 0 or later
      // is sent back to the start.
      if (after < knownSince) {
        const resetBeforeVersion = knownSince;
        return { version: 1, kind: "reset-required", afterVersion: after, resetBeforeVersion, highWaterVersion };
      }
      const news = [...this.changes.values()]
        .filter(({ feedVersion }) => feedVersion > after)
        .sort((a, b) => a.feedVersion - b.feedVersion);
      const changes = news.slice(0, limit);
      const done = news.length <= limit;
      // With a limit of 2, changes 3, 5 and 8 after version 2 give 3 and 5, and the reader goes on
      // after 5. The last page leads to the newest version instead, past versions whose changes
      // were replaced, hidden or forgotten.
      const nextAfterVersion = done ? highWaterVersion : changes.at(-1)!.feedVersion;
      return {
        version: 1,
        kind: "incremental-page",
        afterVersion: after,
        highWaterVersion,
        nextAfterVersion,
        changes,
        done,
      };
    },
    getCalendarAuthorities: async (_token, _vaultId, eventKeys) => {
      this.answer("authorities");
      const { highWaterVersion } = this;
      // A removed event has its tombstone here. Null stands for one that is ignored, forgotten or
      // was never put.
      const authorities = eventKeys.map((eventKey) => ({
        version: 1 as const,
        eventKey,
        change: this.changes.get(eventKey) ?? null,
      }));
      return { version: 1, highWaterVersion, authorities };
    },
    openCalendarFeedStream: async (_token, _vaultId, signal) => {
      this.answer("stream");
      // Keeps what is told before anyone iterates, or while the reader is busy with an earlier
      // event.
      const waiting: (StreamEvent | null)[] = [];
      let wake = () => {};
      const hear = (event: StreamEvent | null) => {
        waiting.push(event);
        wake();
      };
      this.streams.add(hear);
      signal?.addEventListener("abort", () => hear(null));
      const events = async function* () {
        for (;;) {
          // Null ends the stream, but only after the events queued before it; undefined means that
          // the queue is empty. Nothing can be told between this look and the setting of `wake`,
          // as both happen without a pause.
          const event = waiting.shift();
          if (event === null) return;
          if (event) yield event;
          else
            await new Promise<void>((resolve) => {
              wake = resolve;
            });
        }
      };
      return { [Symbol.asyncIterator]: events, close: () => hear(null) };
    },

    getCalendarIgnoredSeries: async () => this.policy(),
    ignoreCalendarEventSeries: async (_token, _vaultId, eventKey) => {
      this.ignore(eventKey);
      return this.policy();
    },
    unignoreCalendarEventSeries: async (_token, _vaultId, ruleId) => {
      this.ignored.delete(ruleId);
      this.policyChanged();
      return this.policy();
    },
    getCalendarIgnoredSeriesKeys: async (_token, _vaultId, ruleId) => {
      // Looks among all known events, since `changes` leaves out the very ones asked for. For an
      // unknown rule it searches for a null character, with which no ordinary key begins.
      const eventKeys = [...this.known.keys()].filter((key) => key.startsWith(this.ignored.get(ruleId) ?? "\0"));
      const { policyVersion } = this;
      return { version: 1, policyVersion, ruleId, eventKeys, nextCursor: null, done: true };
    },

    getCalendarVaultSettings: async () => this.settings,
    putCalendarVaultSettings: async (_token, _vaultId, settings) => {
      // Comes before the change, so that a `beforeCall` that throws leaves the old settings in
      // place.
      this.answer("put-settings");
      this.settings = settings;
      return settings;
    },
    getCalendarVaultHealth: async () => ({
      ...HEALTHY,
      highWaterVersion: this.highWaterVersion,
      reauthorizationRequired: false,
      subscriptionState: "active",
    }),
    getCalendarHealth: async () => ({
      version: 1,
      calendars: this.settings.selectedCalendars.map(({ provider, calendarId }) => ({
        ...HEALTHY,
        provider,
        calendarId,
      })),
    }),
    startCalendarJob: async (_token, _vaultId, { action }) => {
      this.answer(action);
      return null;
    },

    getCalendarProviders: async () =>
      CALENDAR_PROVIDERS.map((provider) => ({ version: 1, provider, availability: "available", readOnly: true })),
    getCalendarConnections: async () => this.connections,
    getProviderCalendars: async (_token, provider) => {
      this.answer("calendars");
      return { version: 1, provider, calendars: this.calendars.filter((calendar) => calendar.provider === provider) };
    },
    connectCalendarProvider: async (_token, provider) => signInOf(provider),
    reauthorizeCalendarProvider: async (_token, provider) => signInOf(provider),
    confirmCalendarProvider: async () => null,
    disconnectCalendarProvider: async (_token, provider) => {
      this.connections = this.connections.filter((connection) => connection.provider !== provider);
      return null;
    },
  };

  /** Hides all events whose keys begin like this one's, as those of one series do. */
  ignore(eventKey: string): void {
    // Up to and including the last comma: "x,y,1" gives "x,y,", which "x,y,2" shares. The key has
    // to contain a comma, as an empty prefix would match every event.
    const prefix = eventKey.slice(0, eventKey.lastIndexOf(",") + 1);
    if ([...this.ignored.values()].includes(prefix)) return;
    this.ignored.set(`rule-${this.ignored.size + 1}`, prefix);
    this.policyChanged();
  }

  /**
   * Leaves `highWaterVersion` alone. Events that are shown again keep their old versions, so a
   * reader already past those doesn't get them from incremental pages.
   */
  policyChanged(): void {
    this.policyVersion += 1;
    this.tell({ vaultId: "vault", policyVersion: this.policyVersion });
  }

  policy(): CalendarIgnoredPolicy {
    const rules = [...this.ignored.keys()].map((ruleId) => {
      return { ruleId, provider: "google", calendarId: "primary", title: "" } as const;
    });
    // The rules carry only their ids from the script; provider, calendar and title are the same
    // for each, whatever event was ignored.
    return { version: 1, policyVersion: this.policyVersion, rules };
  }

  /** Forgets an event without a word, as when its series is ignored. */
  forget({ eventKey }: CalendarEventRecord): void {
    this.known.delete(eventKey);
  }

  /** What it tells of. */
  private get changes(): ReadonlyMap<string, CalendarFeedChange> {
    // Worked out at each reading, so a rule hides and shows events at once and the stored changes
    // stay as they are.
    const isIgnored = (key: string) => [...this.ignored.values()].some((prefix) => key.startsWith(prefix));
    return new Map([...this.known].filter(([key]) => !isIgnored(key)));
  }

  private answer(name: string): void {
    // Noted before the hook runs, so that a call which the hook fails is counted too. In the async
    // calls, what the hook throws becomes a rejected promise.
    this.calls.push(name);
    this.beforeCall(name);
  }
}

/*
 * Keeps one calendar replica running for the open folder while somebody is signed in, and gives
 * pages a single place for calendar actions and their status. start queues follow, which compares
 * the present scope with the one in use and then leaves, enters or merely restarts it; stop,
 * policy changes and rebuilds go through the same queue. Actions run beside that queue through
 * act, which checks the scope before and after the call. What the replica reports, what actions
 * yield and what lifecycle steps do all meet in tell, which holds the current status and informs
 * the listeners.
 */
import type {
  CalendarCompletionTarget,
  CalendarIgnoredPolicy,
  CalendarSignIn,
} from "../../../shared/account/calendar-calls";
import { CALENDAR_EVENT_RETENTION_DAYS, type CalendarProvider } from "../../../shared/calendar/constants";
import type { CalendarIgnoredSeriesPage } from "../../../shared/calendar/feed-records";
import { toCalendarReplicaError } from "../../../shared/calendar/operations";
import {
  type CalendarError,
  type CalendarHealthList,
  type CalendarProviderAvailability,
  type CalendarProviderConnection,
  type CalendarVaultHealth,
  type CalendarVaultSettings,
  isCalendarVaultSettings,
  type ProviderCalendarList,
} from "../../../shared/calendar/service-records";
import { untilAborted } from "../../../shared/until-aborted";
import { WriteQueues } from "../../../shared/write-queues";
import { calendarEventKeyOfNote } from "../../records/calendar/reconciliation";
import type { AuthSessionStore } from "../../records/sync/auth-session";
import type { SyncStateStore } from "../../records/sync/state-store";
import { type ConnectivitySignal, createNetworkSignal, createVisibilitySignal } from "../../sync/account/signals";
import { CALENDAR_CHANGE_ORIGIN } from "../../vault/data-layer/operations/calendar-events";
import type { VaultChange } from "../../vault/index/changes";
import { AuthorityQueue } from "./authority-queue";
import { CalendarReplica } from "./calendar-replica";
import { AUTHORITY_BATCH, IGNORED_POLICY_ENTRY, SETTINGS_ENTRY, START_RETRY_MS } from "./constants";
import type {
  CalendarCalls,
  CalendarManagerStatus,
  CalendarReplicaStatus,
  CalendarScope,
  CalendarUnavailableReason,
} from "./contracts";

export interface CalendarManagerPorts {
  readonly client: CalendarCalls;
  readonly session: Pick<AuthSessionStore, "getSession" | "onChange" | "withSession">;
  readonly state: SyncStateStore;
  /** The same object for as long as the folder syncs with the same vault. */
  getScope(): CalendarScope | null;
  /** Under which the device keeps what belongs to the folder, also while nothing can be imported into it. */
  getLocalStateId(): string | null;
  /** Why there is no scope. */
  getUnavailableReason(): CalendarUnavailableReason;
  readonly network?: ConnectivitySignal;
  readonly foreground?: ConnectivitySignal;
  readonly now?: () => number;
  readonly random?: () => number;
}

/** An action that can't be done here and now. */
export class CalendarActionError extends Error {
  override readonly name = "CalendarActionError";

  constructor(
    readonly code: "calendar-event-not-found" | "calendar-scope-changed" | "calendar-unavailable",
    message: string,
  ) {
    super(message);
  }
}

/**
 * What belongs to one stay in a scope. enterScope makes it and leaveScope drops it; late callbacks
 * compare it with this.inUse by identity to learn whether they still count.
 */
interface ReplicaInUse {
  readonly scope: CalendarScope;
  readonly replica: CalendarReplica;
  readonly authorities: AuthorityQueue;
  readonly leave: () => void;
  /**
   * Null until keepPolicy has stored one; until then followPolicy takes whatever policy arrives
   * for new.
   */
  policy: CalendarIgnoredPolicy | null;
  /**
   * True once settings have come from the server during this stay, after which hearReplica no
   * longer asks for them by itself.
   */
  hasSettings: boolean;
}

/** Brings events of outside calendars into the open folder, and does what pages want done with them. */
export class CalendarReplicaManager {
  private readonly listeners = new Set<(status: CalendarManagerStatus) => void>();
  private readonly leaveSession: () => void;
  /**
   * Steps that replace or reset the replica queue here under one key. A step must not wait for
   * another transition, which couldn't begin before the step ends; that is why refreshPolicy calls
   * followPolicy directly.
   */
  private readonly transitions = new WriteQueues();
  private readonly network: ConnectivitySignal;
  private readonly foreground: ConnectivitySignal;
  /**
   * Set at once by start and stop, before their queued steps get a turn, so a step that has waited
   * can see that things have changed.
   */
  private isEnabled = false;
  private nextStart: ReturnType<typeof setTimeout> | undefined;
  /** Ends whatever a transition waits for, so that nobody who closes a folder has to. */
  private untilStop = new AbortController();
  private inUse: ReplicaInUse | null = null;
  /**
   * What the replica last said of its own trouble. act puts it back after a success, so an action
   * that works clears the error of an earlier action but not this one.
   */
  private replicaError: CalendarError | null = null;
  private current: CalendarManagerStatus = {
    phase: "stopped",
    available: false,
    unavailableReason: "local-only",
    checkpoint: 0,
    highWaterVersion: 0,
    lastSuccessAt: null,
    nextRetryAt: null,
    error: null,
    leftAlone: [],
    hasCalendars: false,
  };

  constructor(private readonly ports: CalendarManagerPorts) {
    this.network = ports.network ?? createNetworkSignal();
    this.foreground = ports.foreground ?? createVisibilitySignal();
    // A change of session after stop must not start anything. While enabled, follow either finds
    // the same scope and starts its replica again, or leaves it when nobody is signed in any more.
    this.leaveSession = ports.session.onChange(() => {
      if (this.isEnabled) void this.start();
    });
  }

  /** To be called again whenever the folder may sync with something else than before. Failures are in the status. */
  async start(): Promise<void> {
    // An aborted controller stays aborted, so coming back from stop needs a new one. A start while
    // enabled keeps the old one, since requests under way hold its signal and stop must still
    // reach them.
    if (!this.isEnabled) this.untilStop = new AbortController();
    this.isEnabled = true;
    try {
      await this.transition(() => this.follow());
    } catch (failure) {
      const error = toCalendarReplicaError(failure);
      console.warn("calendar manager could not start", error.code);
      this.tell({ phase: "error", available: false, unavailableReason: "workspace-unavailable", error });
      // Two failed starts in a row must leave one timer, not two, and after a stop that came in
      // meanwhile there must be none.
      clearTimeout(this.nextStart);
      if (this.isEnabled) this.nextStart = setTimeout(() => void this.start(), START_RETRY_MS);
    }
  }

  stop(): Promise<void> {
    this.isEnabled = false;
    clearTimeout(this.nextStart);
    // Comes before the leaving is queued: it ends the waits in clearSeries and fetchPolicy, behind
    // which that step would otherwise have to stand.
    this.untilStop.abort();
    return this.transition(async () => {
      await this.leaveScope();
      // start may have been called while the replica was stopping. Its own step comes next, and
      // "stopped" would no longer be true.
      if (!this.isEnabled) this.tell({ phase: "stopped", ...this.unavailable(), nextRetryAt: null });
    });
  }

  async destroy(): Promise<void> {
    // The session listener goes first, so that a sign-in can't start the manager again. The status
    // listeners go last and still hear of the stop.
    this.leaveSession();
    await this.stop();
    this.listeners.clear();
  }

  status(): CalendarManagerStatus {
    return this.current;
  }

  onStatusChange(listener: (status: CalendarManagerStatus) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Resolves when the server has taken it on; so do the next two. */
  async refresh(): Promise<void> {
    await this.act((client, token, { serverVaultId }) =>
      client.startCalendarJob(token, serverVaultId, { action: "refresh" }),
    );
    // There may be no replica even though the action went through, for example while a start is
    // still on its way to one.
    this.inUse?.replica.refresh();
  }

  async fullReload(): Promise<void> {
    await this.act((client, token, { serverVaultId }) =>
      client.startCalendarJob(token, serverVaultId, { action: "full-reload" }),
    );
  }

  async refreshCalendar(provider: CalendarProvider, calendarId: string): Promise<void> {
    await this.act((client, token, { serverVaultId }) =>
      client.startCalendarJob(token, serverVaultId, { action: "refresh", provider, calendarId }),
    );
  }

  async getSettings(): Promise<CalendarVaultSettings> {
    const settings = await this.act((client, token, { serverVaultId }) =>
      client.getCalendarVaultSettings(token, serverVaultId),
    );
    await this.keepSettings(settings);
    return settings;
  }

  /** The same, or those of the last time while the server can't be asked. Not to be changed and saved. */
  async knownSettings(): Promise<CalendarVaultSettings | null> {
    // Without a network no request is tried, so none can put an error into the status. If the
    // request fails, act has told of it there, and the stored settings are the answer.
    if (this.inUse && this.network.current()) {
      const settings = await this.getSettings().catch(() => null);
      if (settings) return settings;
    }
    return this.readSettings();
  }

  async updateSettings(settings: CalendarVaultSettings): Promise<CalendarVaultSettings> {
    const saved = await this.act((client, token, { serverVaultId }) =>
      client.putCalendarVaultSettings(token, serverVaultId, settings),
    );
    // What the server sent back is kept, not what was passed in.
    await this.keepSettings(saved);
    this.inUse?.replica.refresh();
    return saved;
  }

  getHealth(): Promise<CalendarVaultHealth> {
    return this.act((client, token, { serverVaultId }) => client.getCalendarVaultHealth(token, serverVaultId));
  }

  getCalendarHealth(): Promise<CalendarHealthList> {
    return this.act((client, token, { serverVaultId }) => client.getCalendarHealth(token, serverVaultId));
  }

  getCapabilities(): Promise<readonly CalendarProviderAvailability[]> {
    return this.act((client, token) => client.getCalendarProviders(token));
  }

  getConnections(): Promise<readonly CalendarProviderConnection[]> {
    return this.act((client, token) => client.getCalendarConnections(token));
  }

  getCalendars(provider: CalendarProvider): Promise<ProviderCalendarList> {
    return this.act((client, token) => client.getProviderCalendars(token, provider));
  }

  startConnect(provider: CalendarProvider, target: CalendarCompletionTarget): Promise<CalendarSignIn> {
    return this.act((client, token) => client.connectCalendarProvider(token, provider, target));
  }

  startReauthorize(provider: CalendarProvider, target: CalendarCompletionTarget): Promise<CalendarSignIn> {
    return this.act((client, token) => client.reauthorizeCalendarProvider(token, provider, target));
  }

  /** Connects what a sign-in has allowed that this window showed. */
  async confirmConnect(provider: CalendarProvider, proof: string): Promise<void> {
    await this.act((client, token) => client.confirmCalendarProvider(token, provider, proof));
  }

  /** For all vaults of the account. */
  async disconnect(provider: CalendarProvider): Promise<void> {
    await this.act((client, token) => client.disconnectCalendarProvider(token, provider));
  }

  ignoredSeries(): Promise<CalendarIgnoredPolicy> {
    return this.act((client, token, { serverVaultId }) => client.getCalendarIgnoredSeries(token, serverVaultId));
  }

  /** Hides the series to which a note's event belongs, and clears what is there of it. */
  async ignoreEventSeries(noteId: string): Promise<void> {
    // The key is looked up inside the action, so a note without one fails by the same path as a
    // refused call: the status gets an error, and the server is not asked to ignore anything.
    const policy = await this.act((client, token, { data, serverVaultId }) => {
      const eventKey = data.getCalendarEventKey(noteId);
      if (eventKey === null) {
        throw new CalendarActionError(
          "calendar-event-not-found",
          "The selected calendar event could not be identified.",
        );
      }
      return client.ignoreCalendarEventSeries(token, serverVaultId, eventKey);
    });
    // Runs after act has ended, so a failure while clearing reaches the caller without act telling
    // it in the status. isIgnoring lets a repeated call clear again when the policy is no newer
    // than the one in use.
    await this.transition(() => this.followPolicy(policy, { isIgnoring: true }));
  }

  async unignoreEventSeries(ruleId: string): Promise<CalendarIgnoredPolicy> {
    const policy = await this.act((client, token, { serverVaultId }) =>
      client.unignoreCalendarEventSeries(token, serverVaultId, ruleId),
    );
    await this.transition(() => this.followPolicy(policy));
    return policy;
  }

  /** Reads all events anew. Notes stay. */
  rebuildLocalCache(): Promise<void> {
    return this.transition(async () => {
      // Checked inside the step, since a stop may have been called while it waited in the queue.
      if (!this.isEnabled) throw unavailable();
      const { inUse } = this;
      if (!inUse) throw new CalendarActionError("calendar-unavailable", "Calendar is not ready for this workspace.");
      await inUse.replica.resetLocalCache();
      inUse.replica.start();
    });
  }

  private async follow(): Promise<void> {
    if (!this.isEnabled) return;
    const scope = this.ports.getScope();
    // A session that can't be read counts as none.
    const isSignedIn = (await this.ports.session.getSession().catch(() => null)) !== null;
    // stop may have been called during the wait for the session; its own step does the leaving, so
    // nothing is entered here.
    if (!this.isEnabled) return;
    // Compared by identity: a scope with equal fields but another object would be left and entered
    // anew.
    if (scope && isSignedIn && this.inUse?.scope === scope) {
      this.inUse.replica.start();
      return;
    }
    await this.leaveScope();
    // Taken from the settings stored on the device, so pages learn it before the server has been
    // asked, and offline too.
    this.tell({ hasCalendars: hasCalendars(await this.readSettings()) });
    if (scope && isSignedIn) return this.enterScope(scope);
    const { unavailableReason } = this.unavailable();
    this.tell({
      phase: "unavailable",
      available: false,
      unavailableReason: isSignedIn ? unavailableReason : "signed-out",
      nextRetryAt: null,
      error: null,
    });
  }

  private async enterScope(scope: CalendarScope): Promise<void> {
    const { client, session, state, now = Date.now, random = Math.random } = this.ports;
    const { network, foreground } = this;
    const { data, localStateId, serverVaultId } = scope;
    const replica = new CalendarReplica({
      client,
      session,
      state,
      localStateId,
      serverVaultId,
      network,
      foreground,
      now,
      random,
      reconcile: (operations) => data.reconcileCalendarEvents(operations),
      // The callbacks read inUse, which is declared only further down, so none of them may be
      // called before that declaration has run. Once the scope is left, the comparison drops
      // whatever the old replica still reports.
      onStatus: (status) => this.inUse === inUse && this.hearReplica(inUse, status),
      // Waits its turn behind a running step. A failure is only warned of, because nobody is
      // waiting for the result.
      onPolicyChange: () => void this.transition(() => this.refreshPolicy(inUse)).catch(warnOf("policy refresh")),
    });
    const authorities = new AuthorityQueue({
      // False while offline puts the batch back among the pending keys, where it stays until the
      // queue is scheduled again.
      reconcile: async (keys) => network.current() && replica.reconcileCurrentAuthorities(keys),
      onFailure: warnOf("authority reconciliation"),
    });
    const leave = data.onVaultChange(({ changes }) => {
      for (const change of changes) {
        const key = doubtfulEventKey(change);
        if (key !== null) authorities.add(key);
      }
    });
    const inUse: ReplicaInUse = { scope, replica, authorities, leave, policy: null, hasSettings: false };
    this.inUse = inUse;
    this.tell({ phase: "starting", available: true, unavailableReason: null, nextRetryAt: null, error: null });
    // The policy comes before the replica starts, so that a cache built under other rules is
    // dropped before anything is read on from it. Offline or after a failure, the replica starts
    // with what it has; inUse.policy is then still null, and the next policy that arrives counts
    // as new.
    if (network.current()) await this.preparePolicy(inUse).catch(warnOf("ignored series"));
    replica.start();
  }

  private async leaveScope(): Promise<void> {
    const { inUse } = this;
    if (!inUse) return;
    // Cleared before the replica is stopped, so that statuses it sends on its way out are no
    // longer heard.
    this.inUse = null;
    this.replicaError = null;
    inUse.leave();
    inUse.authorities.dispose();
    await inUse.replica.stop();
    this.tell({ error: null, leftAlone: [] });
  }

  private hearReplica(inUse: ReplicaInUse, { phase, leftAlone, error, ...status }: CalendarReplicaStatus): void {
    const { data } = inUse.scope;
    this.replicaError = error;
    // The replica's "idle" is "ready" for pages. A note left alone goes by its title, or by its id
    // with .md when getFile finds nothing.
    this.tell({
      ...status,
      error,
      phase: phase === "idle" ? "ready" : phase,
      leftAlone: leftAlone.map((noteId) => data.getFile(noteId)?.title ?? `${noteId}.md`),
    });
    // Being at rest is the moment for what had to wait: events still to be compared, and the
    // settings until they have been fetched once. A failed fetch leaves hasSettings false, so the
    // next rest asks again.
    if (phase !== "idle") return;
    inUse.authorities.schedule();
    if (!inUse.hasSettings) void this.getSettings().catch(() => {});
  }

  private async keepSettings(settings: CalendarVaultSettings): Promise<void> {
    const { inUse } = this;
    if (!inUse) return;
    inUse.hasSettings = true;
    // Only null or undefined gives way to the default; a 0 would be passed on as 0.
    inUse.scope.data.setCalendarEventRetentionDays(settings.retentionDays ?? CALENDAR_EVENT_RETENTION_DAYS);
    this.tell({ hasCalendars: hasCalendars(settings) });
    await this.ports.state.write(inUse.scope.localStateId, new Map([[SETTINGS_ENTRY, settings]]));
  }

  private async readSettings(): Promise<CalendarVaultSettings | null> {
    const localStateId = this.ports.getLocalStateId();
    // Without a local id, or when the stored record doesn't pass the check, the result is null and
    // hasCalendars becomes false.
    const settings = localStateId && (await this.ports.state.get(localStateId, SETTINGS_ENTRY));
    return isCalendarVaultSettings(settings) ? settings : null;
  }

  /** Rules may have changed while this device was off. */
  private async preparePolicy(inUse: ReplicaInUse): Promise<void> {
    const { replica, scope } = inUse;
    const policy = await this.fetchPolicy(scope);
    const known = await this.ports.state.get(scope.localStateId, IGNORED_POLICY_ENTRY);
    // A version that was never stored differs as well, so the first entry resets too. With 3
    // stored and 4 fetched, the cache is reset and then 4 is written; if the reset fails, 3 stays
    // stored and the next entry tries again.
    if (known !== policy.policyVersion) await replica.resetLocalCache();
    await this.keepPolicy(inUse, policy);
  }

  private async refreshPolicy(inUse: ReplicaInUse): Promise<void> {
    // The scope may have been left while this step waited in the queue.
    if (this.inUse !== inUse) return;
    await this.followPolicy(await this.fetchPolicy(inUse.scope));
  }

  /** Reads all events anew, without those that are ignored now, and clears what is left of these. */
  private async followPolicy(policy: CalendarIgnoredPolicy, { isIgnoring = false } = {}): Promise<void> {
    const { inUse } = this;
    if (!inUse) return;
    // An equal or lower version brings nothing new, as when a message repeats what an action of
    // this device has already fetched.
    const isNew = !inUse.policy || policy.policyVersion > inUse.policy.policyVersion;
    if (!isNew && !isIgnoring) return;
    // Who ignores a series once more still sees some of it: the first time, clearing it was broken off.
    const known = new Set(isNew ? inUse.policy?.rules.map(({ ruleId }) => ruleId) : []);
    // The known rules had to be taken from the old policy above, because keepPolicy replaces it
    // here. The new version is kept only after the reset, so a reset that fails leaves this policy
    // new for the next attempt.
    if (isNew) {
      await inUse.replica.resetLocalCache();
      await this.keepPolicy(inUse, policy);
      inUse.replica.start();
    }
    // If the old policy had rule r1 and the new one has r1 and r2, only r2 is cleared. Ignoring
    // again at the same version leaves the known set empty, so both are cleared.
    for (const { ruleId } of policy.rules) if (!known.has(ruleId)) await this.clearSeries(inUse, ruleId);
  }

  /**
   * Asks the server for the event keys of an ignored series, page by page, and hands them to the
   * replica, which has the vault follow what the server says of these events now.
   */
  private async clearSeries({ replica, scope }: ReplicaInUse, ruleId: string): Promise<void> {
    const { client, session } = this.ports;
    const { serverVaultId } = scope;
    for (let cursor: string | null = null; ; ) {
      // Pages are asked for at the size of a batch, since their keys go on to
      // reconcileCurrentAuthorities undivided.
      const options: { cursor: string | null; limit: number } = { cursor, limit: AUTHORITY_BATCH };
      const page: CalendarIgnoredSeriesPage = await untilAborted(
        session.withSession((token) => client.getCalendarIgnoredSeriesKeys(token, serverVaultId, ruleId, options)),
        this.untilStop.signal,
      );
      // An empty page has nothing to compare but doesn't end the loop; the check below decides
      // that.
      if (page.eventKeys.length > 0) await replica.reconcileCurrentAuthorities(page.eventKeys);
      // A cursor that stands still would lead round in a circle.
      if (page.done || page.nextCursor === null || page.nextCursor === cursor) return;
      cursor = page.nextCursor;
    }
  }

  /**
   * Doesn't go through act, so a failure stays out of the status and is left to the caller.
   */
  private fetchPolicy({ serverVaultId }: CalendarScope): Promise<CalendarIgnoredPolicy> {
    const { client, session } = this.ports;
    return untilAborted(
      session.withSession((token) => client.getCalendarIgnoredSeries(token, serverVaultId)),
      this.untilStop.signal,
    );
  }

  private async keepPolicy(inUse: ReplicaInUse, policy: CalendarIgnoredPolicy): Promise<void> {
    const { localStateId } = inUse.scope;
    // Written before it is remembered: if the write fails, the policy still counts as new next
    // time.
    await this.ports.state.write(localStateId, new Map([[IGNORED_POLICY_ENTRY, policy.policyVersion]]));
    inUse.policy = policy;
  }

  /** Runs what somebody wants done, in the folder that is open now. */
  private async act<T>(action: (client: CalendarCalls, token: string, scope: CalendarScope) => Promise<T>): Promise<T> {
    // getScope is called without its object from here on, so an implementation can't rely on this.
    const { client, session, getScope } = this.ports;
    const scope = this.isEnabled ? getScope() : null;
    if (!scope) throw unavailable();
    // Needed twice: before the call, because withSession may take a while to come up with a token,
    // and after it, so that an answer for one folder isn't used in another. The second check can't
    // take back what the server has done by then.
    const assertSameScope = () => {
      if (getScope() !== scope) throw new CalendarActionError("calendar-scope-changed", "Calendar workspace changed.");
    };
    try {
      const result = await session.withSession((token) => {
        assertSameScope();
        return action(client, token, scope);
      });
      assertSameScope();
      this.tell({ error: this.replicaError });
      return result;
    } catch (failure) {
      const error = toCalendarActionError(failure);
      console.warn("calendar manager action failed", error.code);
      this.tell({ error });
      throw failure;
    }
  }

  private transition<T>(step: () => Promise<T>): Promise<T> {
    return this.transitions.run("lifecycle", step);
  }

  private unavailable() {
    return { available: false, unavailableReason: this.ports.getUnavailableReason() };
  }

  private tell(change: Partial<CalendarManagerStatus>): void {
    const next = { ...this.current, ...change };
    // Values are compared by identity, so a leftAlone list that was made anew counts as a change
    // even with the same titles in it.
    const isSame = (Object.keys(next) as (keyof CalendarManagerStatus)[]).every(
      (key) => next[key] === this.current[key],
    );
    if (isSame) return;
    // Set before the listeners run, so that status() agrees with what they are told. They are
    // called from a copy, so one that joins or leaves meanwhile doesn't change this round.
    this.current = next;
    for (const listener of [...this.listeners]) listener(next);
  }
}

function hasCalendars(settings: CalendarVaultSettings | null): boolean {
  return settings !== null && settings.selectedCalendars.length > 0;
}

/**
 * The event of a changed note that may not say any more what the provider says: somebody has damaged it, or brought an
 * earlier text back. Words below leave that as it is, and what another device changed is that device's business.
 */
function doubtfulEventKey({ kind, meta, origin }: VaultChange): string | null {
  // Without the check for the calendar's own origin, each repair would put its event back into the
  // queue and comparing would feed itself.
  if (!meta || origin === CALENDAR_CHANGE_ORIGIN || origin === "sync") return null;
  // Only an explicit false counts as damage; a note that lacks the field is not in doubt on that
  // account.
  const isInDoubt = kind === "deleted" || origin === "restore" || meta.calendarManagedBodyValid === false;
  return isInDoubt ? calendarEventKeyOfNote(meta) : null;
}

/**
 * Takes over just the code and whether a retry makes sense. The text is one of two fixed
 * sentences, so nothing from the failure's own message gets into the status; session_invalid, for
 * example, yields the one about the account session.
 */
function toCalendarActionError(failure: unknown): CalendarError {
  const { code, retryable } = toCalendarReplicaError(failure);
  return {
    code,
    message: retryable
      ? "The calendar action could not be completed."
      : "Calendar access requires an active account session.",
    retryable,
  };
}

function unavailable(): CalendarActionError {
  return new CalendarActionError("calendar-unavailable", "Calendar is unavailable for this workspace.");
}

/** Only the code: what else a failure says may name people and meetings. */
function warnOf(what: string): (error: unknown) => void {
  return (error) => console.warn(`calendar ${what} failed`, toCalendarReplicaError(error).code);
}

/*
 * Plans and runs the reading of provider calendars into vaults. Planning turns a vault's settings
 * into one `Import` per calendar, whose `status.nextAt` says when it is due; `wake` starts what is
 * due, and each reading that ends wakes it again. Planning, jobs and new connections merely move
 * `nextAt` forward, so nothing begins until the next `wake`. Import objects live in memory and are
 * shared by planning, readings and health, while cursors and last successes are also stored.
 * Calendars that are no longer chosen are cleared from the vault in steps.
 */
import type { CalendarJob } from "../../shared/account/calendar-calls";
import type { CalendarProvider } from "../../shared/calendar/constants";
import {
  type CalendarError,
  type CalendarHealthList,
  type CalendarVaultHealth,
  type CalendarVaultSettings,
  calendarSortKey,
} from "../../shared/calendar/service-records";
import { inSlices } from "../../shared/slices";
import type { World } from "../ports";
import type { CalendarVaultRecords, StoredSource } from "../records/calendar-vault-records";
import { type CalendarReader, NoLongerWanted } from "./calendar-reader";
import type { ProviderAccess } from "./provider-access";
import type { CalendarProviderSettings } from "./provider-settings";
import { ProviderError, type ProviderErrorCode } from "./providers/provider-error";
import { ProviderRequests } from "./providers/provider-request";
import { healthOfSource, healthOfVault, type SourceStatus } from "./source-health";
import type { VaultFeeds } from "./vault-feeds";
import { rangeOf, readVaultSettings } from "./vault-settings";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

/** How often a calendar is asked for changes. */
const POLL_MS = 5 * MINUTE;
/** However often somebody presses "Refresh". */
const LEAST_PAUSE_MS = 5000;
const FIRST_RETRY_MS = MINUTE;
const LONGEST_RETRY_MS = HOUR;
/** Somebody has to do something first. */
const HOPELESS_RETRY_MS = 6 * HOUR;
/**
 * It limits a whole reading, not a single request.
 */
const LONGEST_READING_MS = 10 * MINUTE;
/** One for each account, so that nobody's slow provider holds up the others. */
const MOST_READINGS = 16;
const STEP = 200;

/**
 * Waiting alone doesn't cure these. They are retried after six hours and shown as not retryable,
 * unless `hurry` brings the calendar forward.
 */
const HOPELESS: ReadonlySet<ProviderErrorCode> = new Set([
  "reauthorization-required",
  "calendar_access_removed",
  "calendar-too-large",
]);

export interface CalendarImporterOptions {
  readonly records: CalendarVaultRecords;
  readonly feeds: VaultFeeds;
  readonly reader: CalendarReader;
  readonly access: ProviderAccess;
  readonly providers: CalendarProviderSettings;
  readonly world: World;
  /** The account of a vault; null for one that is gone. */
  ownerOf(vaultId: string): string | null;
  /** Told of what must not happen. */
  onError(error: unknown): void;
}

/** A calendar that somebody chose for a vault. */
interface Import {
  readonly userId: string;
  readonly vaultId: string;
  readonly provider: CalendarProvider;
  readonly calendarId: string;
  status: SourceStatus;
  /** The newest place in the provider's news. The stored one may be older. */
  cursor: string | null;
  /** It can't go on from there. */
  wantsAll: boolean;
}

/** Reads the calendars of all vaults, each when its time has come. */
export class CalendarImporter {
  /**
   * By vault, then by `calendarSortKey`. Which object stands here also tells a running reading
   * whether it is still wanted.
   */
  private readonly vaults = new Map<string, Map<string, Import>>();
  /** By account, what is under way. */
  private readonly readings = new Map<string, Promise<void>>();
  private readonly clearings = new Set<Promise<void>>();
  private readonly closing = new AbortController();
  private wokenAt = 0;

  constructor(private readonly options: CalendarImporterOptions) {
    for (const vaultId of options.records.allVaults()) this.plan(vaultId);
  }

  /** Begins with what is due. */
  wake(): void {
    if (this.closing.signal.aborted) return;
    const now = this.options.world.now();
    // The clock was set back: what was planned before may be days away.
    if (now < this.wokenAt - MINUTE) {
      // Times set by the later clock would hold everything up, so all become due now. Steps back
      // of up to a minute are let pass.
      for (const imports of this.vaults.values()) {
        for (const one of imports.values()) one.status = { ...one.status, nextAt: now };
      }
    }
    this.wokenAt = now;
    for (const [vaultId, imports] of this.vaults) {
      if (this.readings.size >= MOST_READINGS) return;
      const due = [...imports.values()].find(({ status }) => !status.isReading && status.nextAt <= now);
      // A paused vault keeps its due times, so its calendars can start at the first `wake` after
      // the pause. An account with a reading under way is skipped, and its other calendars get
      // their turn when that one ends.
      if (!due || this.readings.has(due.userId) || this.settingsOf(vaultId).paused) continue;
      const reading = this.read(due)
        .catch(this.options.onError)
        .finally(() => {
          this.readings.delete(due.userId);
          this.wake();
        });
      // This runs before the `finally` above even if `read` returns at once, because promise
      // callbacks wait for the present code to end. The entry is therefore there to be deleted.
      this.readings.set(due.userId, reading);
    }
  }

  /** Resolves when nothing is under way, nor due. */
  async settled(): Promise<void> {
    // A reading that ends may have started others through `wake` before its promise resolves, so
    // one round of waiting isn't enough.
    while (this.readings.size + this.clearings.size > 0) {
      await Promise.all([...this.readings.values(), ...this.clearings]);
    }
  }

  async close(): Promise<void> {
    // The abort comes first: it ends requests, stops clearings at their next step and keeps `wake`
    // from starting more.
    this.closing.abort();
    await this.settled();
  }

  /** To be called when somebody chose other calendars or days for a vault. */
  plan(vaultId: string): void {
    const userId = this.options.ownerOf(vaultId);
    if (userId === null) {
      this.vaults.delete(vaultId);
      return;
    }
    const before = this.vaults.get(vaultId);
    const stored = this.options.records.sourcesOf(vaultId);
    const imports = this.settingsOf(vaultId).selectedCalendars.map(({ provider, calendarId }) => {
      const key = calendarSortKey({ provider, calendarId });
      const lastSuccessAt = stored.find((source) => calendarSortKey(source) === key)?.lastSuccessAt ?? null;
      // A calendar that stays chosen keeps its object, and with it its cursor and any reading
      // under way. A new one starts with `nextAt` 0, which makes it due at once.
      const known = before?.get(key) ?? {
        ...{ userId, vaultId, provider, calendarId, cursor: null, wantsAll: false },
        status: { isReading: false, nextAt: 0, failures: 0, error: null, lastAttemptAt: null, lastSuccessAt },
      };
      this.hurry(known);
      return [key, known] as const;
    });
    this.vaults.set(vaultId, new Map(imports));
    // The new map has to be in place by now, since `importOf` looks there to see which stored
    // calendars are no longer chosen.
    for (const source of stored) if (!this.importOf(source)) this.clear(source);
  }

  start(vaultId: string, { action, provider, calendarId }: CalendarJob): void {
    for (const one of this.vaults.get(vaultId)?.values() ?? []) {
      // Without a provider the job is for all calendars of the vault.
      if (provider !== undefined && (one.provider !== provider || one.calendarId !== calendarId)) continue;
      this.hurry(one);
      if (action !== "full-reload") continue;
      // Clearing the stored cursor wouldn't be enough, because `read` prefers the one in memory.
      one.wantsAll = true;
      const source = this.options.records.source(vaultId, one.provider, one.calendarId);
      // It holds also when the server stops before the calendar's turn.
      this.options.records.putSource({ ...source, cursor: null });
    }
  }

  /** To be called when an account has connected a provider. */
  resume(userId: string): void {
    for (const one of this.importsOf(userId)) this.hurry(one);
  }

  lastSuccessAt(userId: string, provider: CalendarProvider): number | null {
    // Calendars that were never read give an empty list here and drop out. The newest time across
    // all the account's vaults remains.
    const times = this.importsOf(userId).flatMap((one) =>
      one.provider === provider ? (one.status.lastSuccessAt ?? []) : [],
    );
    return times.length > 0 ? Math.max(...times) : null;
  }

  calendarHealth(vaultId: string): CalendarHealthList {
    const now = this.options.world.now();
    const isPaused = this.settingsOf(vaultId).paused;
    const calendars = [...(this.vaults.get(vaultId)?.values() ?? [])].map((one) => {
      const { provider, calendarId, status } = one;
      const connection = this.options.access.connection(one.userId, provider);
      const obstacle = connection?.isRefused === 1 ? REAUTHORIZATION_REQUIRED : null;
      const isConnected = connection !== undefined;
      return { provider, calendarId, ...healthOfSource(status, { now, isPaused, isConnected, obstacle }) };
    });
    return { version: 1, calendars };
  }

  vaultHealth(vaultId: string): CalendarVaultHealth {
    const vault = this.options.records.vault(vaultId);
    const { paused: isPaused } = readVaultSettings(vault);
    const { calendars } = this.calendarHealth(vaultId);
    return healthOfVault(calendars, { highWaterVersion: vault.feedVersion, isPaused });
  }

  private async read(one: Import): Promise<void> {
    const { records, reader, access, providers, world } = this.options;
    const { userId, vaultId, provider, calendarId } = one;
    const settings = providers[provider];
    if (this.options.ownerOf(vaultId) !== userId) {
      this.vaults.delete(vaultId);
      return;
    }
    if (!settings || !access.connection(userId, provider)) {
      // No failure is counted. `resume` brings the calendar forward once the provider is
      // connected.
      one.status = { ...one.status, nextAt: world.now() + HOPELESS_RETRY_MS };
      return;
    }
    // The endless `nextAt` leaves room for `hurry` to set a real time during the reading. If a
    // reading starts at 0 s and somebody refreshes at 2 s, `nextAt` becomes 5 s; when the reading
    // ends at 30 s, that is earlier than the usual 330 s, so the calendar is due again at once.
    one.status = { ...one.status, isReading: true, lastAttemptAt: world.now(), nextAt: Number.POSITIVE_INFINITY };
    const { wantsAll } = one;
    // The wish is taken before the reading starts, so that a full reload asked for in the meantime
    // sets it anew and isn't lost.
    one.wantsAll = false;
    try {
      const range = rangeOf(this.settingsOf(vaultId), world.now());
      const source = records.source(vaultId, provider, calendarId);
      // A cursor is used only for the same range of days. When the range has moved, everything is
      // read again.
      const canFollow = !wantsAll && source.readFrom === range.from && source.readTo === range.to;
      one.cursor = await reader.read({
        source,
        range,
        cursor: canFollow ? (one.cursor ?? source.cursor) : null,
        requests: new ProviderRequests({
          apiAddress: settings.addresses.api,
          signal: AbortSignal.any([this.closing.signal, AbortSignal.timeout(LONGEST_READING_MS)]),
          accessToken: (refused) => access.accessToken(userId, provider, refused),
        }),
        // Compared by identity: a calendar that was dropped and chosen again has a new object, and
        // the old reading ends.
        isWanted: () =>
          this.importOf(source) === one &&
          access.connection(userId, provider) !== undefined &&
          this.options.ownerOf(vaultId) === userId,
      });
      const now = world.now();
      const nextAt = Math.min(one.status.nextAt, now + POLL_MS);
      one.status = { isReading: false, nextAt, failures: 0, error: null, lastAttemptAt: now, lastSuccessAt: now };
    } catch (error) {
      one.status = this.afterFailure(one.status, error);
      // A full reading that failed is still owed. After an invalid answer the next attempt doesn't
      // trust the cursor either.
      one.wantsAll ||= wantsAll || (error instanceof ProviderError && error.code === "provider-answer-invalid");
    }
  }

  private afterFailure(status: SourceStatus, error: unknown): SourceStatus {
    const now = this.options.world.now();
    // Stopping or being unwanted isn't the provider's failure, so the count and the last error
    // stay as they were.
    if (this.closing.signal.aborted || error instanceof NoLongerWanted) {
      return { ...status, isReading: false, nextAt: now + POLL_MS };
    }
    // `AbortSignal.timeout` ends a reading that takes too long with a "TimeoutError". Other
    // unknown errors are reported, and all of them count as "provider-unavailable".
    const isExpected = error instanceof ProviderError || (error as Error | null)?.name === "TimeoutError";
    if (!isExpected) this.options.onError(error);
    const failure = error instanceof ProviderError ? error : new ProviderError("provider-unavailable");
    const failures = status.failures + 1;
    // The waits are 1, 2, 4, 8, 16 and 32 minutes, and from the seventh failure on an hour instead
    // of 64 minutes. A wait that the provider names replaces this and isn't capped.
    const usual = Math.min(FIRST_RETRY_MS * 2 ** (failures - 1), LONGEST_RETRY_MS);
    const retryMs = HOPELESS.has(failure.code) ? HOPELESS_RETRY_MS : (failure.retryAfterMs ?? usual);
    const nextAt = Math.min(status.nextAt, now + retryMs);
    return { ...status, isReading: false, nextAt, failures, error: toCalendarError(failure) };
  }

  /** Lets a calendar be read at once, or right after its present reading. */
  private hurry(one: Import): void {
    const { lastAttemptAt, nextAt } = one.status;
    // Five seconds after the last attempt at the earliest. An earlier `nextAt` stays, so this
    // never puts a calendar off.
    const soon = Math.max(this.options.world.now(), (lastAttemptAt ?? 0) + LEAST_PAUSE_MS);
    one.status = { ...one.status, error: null, failures: 0, nextAt: Math.min(nextAt, soon) };
  }

  /** Takes the events of a calendar out of a vault that no longer wants them. */
  private clear(source: StoredSource): void {
    const { records, feeds } = this.options;
    // If the calendar is chosen again halfway, clearing stops and leaves the rest to the new
    // import.
    const isOver = () => this.closing.signal.aborted || this.importOf(source) !== undefined;
    function* steps() {
      const eventKeys = feeds.keysOfSource(source);
      for (let at = 0; at < eventKeys.length; at += STEP) {
        if (isOver()) return;
        feeds.remove(source.vaultId, eventKeys.slice(at, at + STEP));
        yield;
      }
      // The record goes last. If the server stops before that, the next `plan` still finds it and
      // clears again.
      if (!isOver()) records.removeSource(source.sourceId);
    }
    // Without a cursor, a calendar that is chosen again is read in full, which brings back events
    // that were already removed.
    records.putSource({ ...source, cursor: null });
    const clearing: Promise<void> = inSlices(steps())
      .catch(this.options.onError)
      .finally(() => this.clearings.delete(clearing));
    this.clearings.add(clearing);
  }

  private importOf(source: StoredSource): Import | undefined {
    return this.vaults.get(source.vaultId)?.get(calendarSortKey(source));
  }

  private importsOf(userId: string): readonly Import[] {
    return [...this.vaults.values()].flatMap((imports) => [...imports.values()].filter((one) => one.userId === userId));
  }

  private settingsOf(vaultId: string): CalendarVaultSettings {
    return readVaultSettings(this.options.records.vault(vaultId));
  }
}

function toCalendarError({ code, message }: ProviderError): CalendarError {
  return { code, message, retryable: !HOPELESS.has(code) };
}

/**
 * Also what `calendarHealth` shows as the obstacle when a connection was refused, whatever the
 * last reading gave.
 */
export const REAUTHORIZATION_REQUIRED = toCalendarError(new ProviderError("reauthorization-required"));

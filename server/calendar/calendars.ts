/*
 * Ties the parts of the calendar import together and answers the calls that accounts and vaults
 * make. Settings go into the records, after which the importer plans and wakes; it is given the
 * reader and the access to the providers to do its work. News travels the other way: the feeds
 * report a change of a vault, and its open streams are told the new version. All parts share one
 * set of records and one VaultFeeds, and the listeners live only in memory.
 */
import type { CalendarStreamEvents } from "../../shared/account/calendar-calls";
import { CALENDAR_PROVIDERS, type CalendarProvider } from "../../shared/calendar/constants";
import type {
  CalendarProviderAvailability,
  CalendarProviderConnection,
  CalendarVaultSettings,
  ProviderCalendarList,
} from "../../shared/calendar/service-records";
import { CallError } from "../call-error";
import type { World } from "../ports";
import { CalendarEventRecords } from "../records/calendar-event-records";
import { CalendarVaultRecords } from "../records/calendar-vault-records";
import type { RecordsDatabase } from "../records/database";
import { CalendarImporter, REAUTHORIZATION_REQUIRED } from "./calendar-importer";
import { CalendarReader } from "./calendar-reader";
import { ProviderAccess } from "./provider-access";
import type { CalendarProviderSettings } from "./provider-settings";
import { ProviderSignIn } from "./provider-sign-in";
import { PROVIDER_APIS } from "./providers/provider-apis";
import { ProviderError } from "./providers/provider-error";
import { ProviderRequests } from "./providers/provider-request";
import { SealedTokens } from "./sealed-tokens";
import { VaultFeeds } from "./vault-feeds";
import { readVaultSettings } from "./vault-settings";

export interface CalendarsOptions {
  readonly database: RecordsDatabase;
  readonly world: World;
  /** Seals what the providers gave. */
  readonly key: Uint8Array;
  /**
   * A provider without an entry here isn't configured: it is still listed, but its calendars can't
   * be asked for.
   */
  readonly providers: CalendarProviderSettings;
  /** Where people reach the server. */
  readonly address: string;
  /** The account of a vault; null for one that is gone. */
  ownerOf(vaultId: string): string | null;
  onError(error: unknown): void;
}

/** Tells the open streams of a vault what is new. */
export type CalendarListener = <Name extends keyof CalendarStreamEvents>(
  name: Name,
  event: CalendarStreamEvents[Name],
) => void;

/** Other people's calendars, as accounts connect them and vaults import them. */
export class Calendars {
  readonly feeds: VaultFeeds;
  readonly importer: CalendarImporter;
  readonly signIn: ProviderSignIn;
  private readonly records: CalendarVaultRecords;
  private readonly access: ProviderAccess;
  /**
   * By vault. An entry exists only while somebody listens, so that the map doesn't grow with every
   * vault ever opened.
   */
  private readonly listeners = new Map<string, Set<CalendarListener>>();

  constructor(private readonly options: CalendarsOptions) {
    const { database, world, key, providers, ownerOf, onError } = options;
    const records = new CalendarVaultRecords(database);
    const events = new CalendarEventRecords(database);
    this.records = records;
    // The feeds come first, since reader, importer and sign-in are all built on them.
    this.feeds = new VaultFeeds({ records, events, world, onChange: (vaultId, change) => this.tell(vaultId, change) });
    this.access = new ProviderAccess({ records, providers, world, tokens: new SealedTokens(key) });
    const reader = new CalendarReader({ records, feeds: this.feeds, world });
    const common = { records, feeds: this.feeds, access: this.access, providers, world, onError };
    this.importer = new CalendarImporter({ ...common, reader, ownerOf });
    this.signIn = new ProviderSignIn({
      ...common,
      address: options.address,
      // Runs long after the constructor, when the importer is set. What had stopped for this
      // account is resumed before the importer is woken, so that it finds this work at once.
      onConnected: (userId) => {
        this.importer.resume(userId);
        this.importer.wake();
      },
    });
  }

  settings(vaultId: string): CalendarVaultSettings {
    return readVaultSettings(this.records.vault(vaultId));
  }

  /** Calendars that are no longer chosen leave the vault. */
  putSettings(vaultId: string, settings: CalendarVaultSettings): CalendarVaultSettings {
    // Whoever leaves out the retention keeps the one in force. A zero would be kept as given,
    // since only null and undefined fall back.
    const chosen = { ...settings, retentionDays: settings.retentionDays ?? this.settings(vaultId).retentionDays! };
    // The row is read and written in one transaction, because its other fields, such as the
    // versions, are written back with it and must not be stale.
    this.records.transaction(() =>
      this.records.putVault(vaultId, { ...this.records.vault(vaultId), settings: JSON.stringify(chosen) }),
    );
    // Planned only after the transaction, so that the new choice is what counts.
    this.importer.plan(vaultId);
    this.importer.wake();
    return chosen;
  }

  providers(): readonly CalendarProviderAvailability[] {
    return CALENDAR_PROVIDERS.map((provider) => ({
      version: 1,
      provider,
      availability: this.options.providers[provider] ? "available" : "not-configured",
      readOnly: true,
    }));
  }

  connections(userId: string): readonly CalendarProviderConnection[] {
    return CALENDAR_PROVIDERS.map((provider) => {
      const connection = this.access.connection(userId, provider);
      // Without a stored connection every time is null. One that the provider refused stays
      // stored, and shows as needing a new sign-in.
      if (!connection) {
        const never = { connectedAt: null, lastSuccessAt: null, error: null };
        return { version: 1, provider, state: "not-connected", ...never };
      }
      const lastSuccessAt = this.importer.lastSuccessAt(userId, provider);
      return {
        version: 1,
        provider,
        state: connection.isRefused === 1 ? "reauthorization-required" : "connected",
        connectedAt: new Date(connection.connectedAt).toISOString(),
        lastSuccessAt: lastSuccessAt === null ? null : new Date(lastSuccessAt).toISOString(),
        error: connection.isRefused === 1 ? REAUTHORIZATION_REQUIRED : null,
      };
    });
  }

  /** What a connected account offers, asked at the provider now. */
  async providerCalendars(userId: string, provider: CalendarProvider): Promise<ProviderCalendarList> {
    const settings = this.options.providers[provider];
    if (!settings) throw new CallError("not_found", "This server isn't registered at that provider.");
    // One signal is made for the whole listing, so 60 seconds are the limit for all its requests
    // together.
    const requests = new ProviderRequests({
      apiAddress: settings.addresses.api,
      signal: AbortSignal.timeout(60_000),
      // Given a token that was refused, this fetches another instead of handing out the same one
      // again.
      accessToken: (refused) => this.access.accessToken(userId, provider, refused),
    });
    try {
      // The await is needed: a promise returned as it is would fail outside this try, and its
      // error would reach the caller untranslated.
      return { version: 1, provider, calendars: await PROVIDER_APIS[provider].listCalendars(requests) };
    } catch (error) {
      // Anything unexpected, such as the timeout, gets a plain message. Of the provider's own
      // errors only the need to sign in again keeps its meaning; the others count as unavailable.
      if (!(error instanceof ProviderError))
        throw new CallError("provider_unavailable", "The provider doesn't answer.");
      const isRefused = error.code === "reauthorization-required";
      throw new CallError(isRefused ? "reauthorization_required" : "provider_unavailable", error.message);
    }
  }

  /** Nothing is read any more. What was imported stays. */
  disconnect(userId: string, provider: CalendarProvider): void {
    this.access.disconnect(userId, provider);
  }

  /** Gives what ends it. The listener hears at once how things stand. */
  listen(vaultId: string, listener: CalendarListener): () => void {
    const listeners = this.listeners.get(vaultId) ?? new Set();
    this.listeners.set(vaultId, listeners.add(listener));
    const { feedVersion: highWaterVersion, policyVersion } = this.records.vault(vaultId);
    // Called before this method returns, so the listener can't yet hold the function that ends it.
    listener("calendar-policy", { vaultId, policyVersion });
    listener("calendar-high-water", { vaultId, highWaterVersion });
    return () => {
      listeners.delete(listener);
      // Ending twice does no harm. If the last listener left and another came, the vault has a new
      // set; the old function still sees its own empty one, and without the comparison would
      // remove the new one.
      if (listeners.size === 0 && this.listeners.get(vaultId) === listeners) this.listeners.delete(vaultId);
    };
  }

  private tell(vaultId: string, change: "feed" | "policy"): void {
    const listeners = this.listeners.get(vaultId);
    if (!listeners) return;
    // Read once for all listeners, and not at all when nobody listens. They get only the version,
    // and fetch the events themselves.
    const { feedVersion: highWaterVersion, policyVersion } = this.records.vault(vaultId);
    for (const listener of listeners) {
      if (change === "feed") listener("calendar-high-water", { vaultId, highWaterVersion });
      else listener("calendar-policy", { vaultId, policyVersion });
    }
  }
}

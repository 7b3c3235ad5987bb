import type {
  CalendarCompletionTarget,
  CalendarIgnoredPolicy,
  CalendarJob,
  CalendarSignIn,
} from "../../../shared/account/calendar-calls";
import type { CalendarProvider } from "../../../shared/calendar/constants";
import type {
  CalendarAuthorityResponse,
  CalendarBootstrapPage,
  CalendarIgnoredSeriesPage,
  CalendarIncrementalResponse,
} from "../../../shared/calendar/feed-records";
import type {
  CalendarHealthList,
  CalendarProviderAvailability,
  CalendarProviderConnection,
  CalendarVaultHealth,
  CalendarVaultSettings,
  ProviderCalendarList,
} from "../../../shared/calendar/service-records";
import { type CalendarFeedStream, openCalendarStream } from "./calendar-stream";
import type { HttpRequester } from "./http-requester";
import { sendCall } from "./send-call";

export interface CalendarPageOptions {
  readonly limit?: number;
  readonly signal?: AbortSignal;
}

/** The calls of the account server that concern other people's calendars. Each takes the session's token first. */
export class CalendarApiClient {
  constructor(private readonly http: Pick<HttpRequester, "request" | "requestStream">) {}

  /** All events as they are at one place of the feed. The first page says which one that is. */
  getCalendarBootstrapPage(
    token: string,
    vaultId: string,
    page: CalendarPageOptions & { readonly snapshotVersion?: number | null; readonly cursor?: string | null } = {},
  ): Promise<CalendarBootstrapPage> {
    const { signal, ...query } = page;
    return sendCall(this.http, "getCalendarBootstrapPage", { token, ids: { vaultId }, query, signal });
  }

  getCalendarIncrementalPage(
    token: string,
    vaultId: string,
    page: CalendarPageOptions & { readonly after: number },
  ): Promise<CalendarIncrementalResponse> {
    const { signal, ...query } = page;
    return sendCall(this.http, "getCalendarIncrementalPage", { token, ids: { vaultId }, query, signal });
  }

  /** What the server holds of some events, in the order of their keys. */
  getCalendarAuthorities(
    token: string,
    vaultId: string,
    eventKeys: readonly string[],
    signal?: AbortSignal,
  ): Promise<CalendarAuthorityResponse> {
    return sendCall(this.http, "getCalendarAuthorities", { token, ids: { vaultId }, body: { eventKeys }, signal });
  }

  /** Hears of changes as they come. */
  openCalendarFeedStream(token: string, vaultId: string, signal?: AbortSignal): Promise<CalendarFeedStream> {
    return openCalendarStream(this.http, { token, vaultId, signal });
  }

  getCalendarIgnoredSeries(token: string, vaultId: string): Promise<CalendarIgnoredPolicy> {
    return sendCall(this.http, "getCalendarIgnoredSeries", { token, ids: { vaultId } });
  }

  /** Ignores the series to which an event belongs. */
  ignoreCalendarEventSeries(token: string, vaultId: string, eventKey: string): Promise<CalendarIgnoredPolicy> {
    return sendCall(this.http, "ignoreCalendarEventSeries", { token, ids: { vaultId }, body: { eventKey } });
  }

  unignoreCalendarEventSeries(token: string, vaultId: string, ruleId: string): Promise<CalendarIgnoredPolicy> {
    return sendCall(this.http, "unignoreCalendarEventSeries", { token, ids: { vaultId, ruleId } });
  }

  /** The events that a rule keeps out. */
  getCalendarIgnoredSeriesKeys(
    token: string,
    vaultId: string,
    ruleId: string,
    page: CalendarPageOptions & { readonly cursor?: string | null } = {},
  ): Promise<CalendarIgnoredSeriesPage> {
    const { signal, ...query } = page;
    return sendCall(this.http, "getCalendarIgnoredSeriesKeys", { token, ids: { vaultId, ruleId }, query, signal });
  }

  getCalendarVaultSettings(token: string, vaultId: string): Promise<CalendarVaultSettings> {
    return sendCall(this.http, "getCalendarVaultSettings", { token, ids: { vaultId } });
  }

  putCalendarVaultSettings(
    token: string,
    vaultId: string,
    settings: CalendarVaultSettings,
  ): Promise<CalendarVaultSettings> {
    return sendCall(this.http, "putCalendarVaultSettings", { token, ids: { vaultId }, body: settings });
  }

  getCalendarVaultHealth(token: string, vaultId: string): Promise<CalendarVaultHealth> {
    return sendCall(this.http, "getCalendarVaultHealth", { token, ids: { vaultId } });
  }

  /** The health of each calendar that is imported. */
  getCalendarHealth(token: string, vaultId: string): Promise<CalendarHealthList> {
    return sendCall(this.http, "getCalendarHealth", { token, ids: { vaultId } });
  }

  /** Resolves when the server has taken the job on. */
  startCalendarJob(token: string, vaultId: string, job: CalendarJob): Promise<null> {
    return sendCall(this.http, "startCalendarJob", { token, ids: { vaultId }, body: job });
  }

  async getCalendarProviders(token: string): Promise<readonly CalendarProviderAvailability[]> {
    return (await sendCall(this.http, "getCalendarProviders", { token })).providers;
  }

  getCalendarConnections(token: string): Promise<readonly CalendarProviderConnection[]> {
    return sendCall(this.http, "getCalendarConnections", { token });
  }

  getProviderCalendars(token: string, provider: CalendarProvider): Promise<ProviderCalendarList> {
    return sendCall(this.http, "getProviderCalendars", { token, ids: { provider } });
  }

  connectCalendarProvider(
    token: string,
    provider: CalendarProvider,
    completionTarget: CalendarCompletionTarget,
  ): Promise<CalendarSignIn> {
    return sendCall(this.http, "connectCalendarProvider", { token, ids: { provider }, body: { completionTarget } });
  }

  reauthorizeCalendarProvider(
    token: string,
    provider: CalendarProvider,
    completionTarget: CalendarCompletionTarget,
  ): Promise<CalendarSignIn> {
    return sendCall(this.http, "reauthorizeCalendarProvider", { token, ids: { provider }, body: { completionTarget } });
  }

  /** Connects what a sign-in has allowed. Its last page gives the proof to the window that opened it, and to no other. */
  confirmCalendarProvider(token: string, provider: CalendarProvider, proof: string): Promise<null> {
    return sendCall(this.http, "confirmCalendarProvider", { token, ids: { provider }, body: { proof } });
  }

  /** Ends the import into all vaults of the account. What was imported stays. */
  disconnectCalendarProvider(token: string, provider: CalendarProvider): Promise<null> {
    return sendCall(this.http, "disconnectCalendarProvider", { token, ids: { provider } });
  }
}

import { CALENDAR_PROVIDERS, type CalendarProvider } from "../../shared/calendar/constants";

/** A provider at which the server is registered. */
export interface ProviderSettings {
  readonly clientId: string;
  readonly clientSecret: string;
  readonly addresses: ProviderAddresses;
}

export interface ProviderAddresses {
  readonly issuer: string;
  /** The page on which people sign in. */
  readonly signIn: string;
  readonly tokens: string;
  /** Below it lie the calendars. */
  readonly api: string;
}

/** What is missing is said to be unavailable. */
export type CalendarProviderSettings = Readonly<Partial<Record<CalendarProvider, ProviderSettings>>>;

const ADDRESSES: Readonly<Record<CalendarProvider, ProviderAddresses>> = {
  google: {
    issuer: "https://accounts.google.com",
    signIn: "https://accounts.google.com/o/oauth2/v2/auth",
    tokens: "https://oauth2.googleapis.com/token",
    api: "https://www.googleapis.com/calendar/v3",
  },
  microsoft: {
    issuer: "https://login.microsoftonline.com/common/v2.0",
    signIn: "https://login.microsoftonline.com/common/oauth2/v2.0/authorize",
    tokens: "https://login.microsoftonline.com/common/oauth2/v2.0/token",
    api: "https://graph.microsoft.com/v1.0",
  },
};

/** Reads which providers can be used. `at` says where each of their addresses is to be found. */
export function readProviderSettings(
  get: (name: string) => string | null,
  at: (address: string) => string,
): CalendarProviderSettings {
  const known = CALENDAR_PROVIDERS.flatMap((provider) => {
    const [clientId, clientSecret] = ["ID", "SECRET"].map((part) => get(`${provider.toUpperCase()}_CLIENT_${part}`));
    if (!clientId || !clientSecret) return [];
    const { issuer, signIn, tokens, api } = ADDRESSES[provider];
    const addresses = { issuer, signIn: at(signIn), tokens: at(tokens), api: at(api) };
    return [[provider, { clientId, clientSecret, addresses }]];
  });
  return Object.fromEntries(known);
}

/*
 * Holds the leave of each account to read calendars at a provider, and turns it into access tokens
 * that last a short while. The refresh token lies sealed in the records; access tokens are kept in
 * memory as promises, so that calls at the same time share one renewal. An account must be
 * connected first: without a usable connection, a renewal fails and asks for a new sign-in.
 */
import * as oauth from "oauth4webapi";
import type { CalendarProvider } from "../../shared/calendar/constants";
import type { World } from "../ports";
import type { CalendarVaultRecords, StoredConnection } from "../records/calendar-vault-records";
import type { CalendarProviderSettings, ProviderSettings } from "./provider-settings";
import { ProviderError } from "./providers/provider-error";
import { fetchBounded } from "./providers/provider-request";
import type { SealedTokens } from "./sealed-tokens";

/** A token is renewed this long before it ends. */
const MARGIN_MS = 60_000;
/**
 * Taken when the provider doesn't say how long a token lasts. With the margin, such a token is
 * used for 59 minutes.
 */
const USUAL_LIFE_S = 3600;
/** The token no longer counts, or the provider wants to see the person: another password, a second proof, new terms. */
const NEEDS_PERSON: ReadonlySet<string> = new Set(["invalid_grant", "interaction_required", "consent_required"]);

export interface ProviderAccessOptions {
  readonly providers: CalendarProviderSettings;
  readonly records: CalendarVaultRecords;
  readonly tokens: SealedTokens;
  readonly world: World;
}

/** What a sign-in gives: with it, calendars can be read until somebody takes it back. */
export type ProviderLeave = oauth.TokenEndpointResponse & { readonly refresh_token: string };

export function toLeave(answer: oauth.TokenEndpointResponse): ProviderLeave {
  const { refresh_token } = answer;
  // Without a refresh token, reading would end with the first access token, so such an answer is
  // refused at sign-in.
  if (!refresh_token) throw new ProviderError("provider-answer-invalid");
  return { ...answer, refresh_token };
}

interface AccessToken {
  readonly text: string;
  readonly expiresAt: number;
}

/** The accounts' leave to read calendars. What lasts is kept sealed, and what reads is only held in memory. */
export class ProviderAccess {
  /**
   * A failed renewal stays here until the next call, which takes it for no token and tries again.
   */
  private readonly accessTokens = new Map<string, Promise<AccessToken>>();

  constructor(private readonly options: ProviderAccessOptions) {}

  connection(userId: string, provider: CalendarProvider): StoredConnection | undefined {
    return this.options.records.connection(userId, provider);
  }

  /** Keeps what a sign-in gave. */
  connect(userId: string, provider: CalendarProvider, leave: ProviderLeave): void {
    const { records, tokens, world } = this.options;
    const owner = nameOf(userId, provider);
    const sealedToken = tokens.seal(leave.refresh_token, owner);
    // The time of connecting also marks this sign-in: a renewal still under way for an earlier one
    // sees that it differs and stores nothing.
    records.putConnection({ userId, provider, sealedToken, isRefused: 0, connectedAt: world.now() });
    // The sign-in brought an access token too, so the first reading needs no renewal.
    this.accessTokens.set(owner, Promise.resolve(this.toAccessToken(leave)));
  }

  disconnect(userId: string, provider: CalendarProvider): void {
    this.accessTokens.delete(nameOf(userId, provider));
    this.options.records.removeConnection(userId, provider);
  }

  /** A token for reading. One that the provider has just refused is replaced. */
  async accessToken(userId: string, provider: CalendarProvider, refused?: string): Promise<string> {
    const owner = nameOf(userId, provider);
    const held = this.accessTokens.get(owner);
    const known = await held?.catch(() => null);
    // Another reading has renewed it meanwhile.
    if (this.accessTokens.get(owner) !== held) return this.accessToken(userId, provider, refused);
    // A token that ends at 12:00:00 is given out until just before 11:59:00. If the refused token
    // was replaced in the meantime, the texts differ and the newer one serves.
    if (known && known.text !== refused && known.expiresAt - MARGIN_MS > this.options.world.now()) return known.text;
    const renewed = this.renew(userId, provider);
    // Nothing is awaited between the comparison above and this line, so of several waiting calls
    // only one starts a renewal and the others find it.
    this.accessTokens.set(owner, renewed);
    return (await renewed).text;
  }

  private async renew(userId: string, provider: CalendarProvider): Promise<AccessToken> {
    const { records, tokens, providers } = this.options;
    const settings = providers[provider];
    const connection = records.connection(userId, provider);
    const owner = nameOf(userId, provider);
    // Null when nothing is connected, when the provider has refused before, or when the seal
    // doesn't open. The provider isn't asked in these cases.
    const refreshToken = connection && connection.isRefused === 0 ? tokens.open(connection.sealedToken, owner) : null;
    if (!settings || !connection || refreshToken === null) throw new ProviderError("reauthorization-required");
    const { server, client, authentication, options } = oauthOf(settings);
    // The account may be disconnected or signed in anew while the provider answers. Only the
    // connection that this renewal began with may be written.
    const current = () => {
      const now = records.connection(userId, provider);
      return now?.connectedAt === connection.connectedAt ? now : null;
    };
    try {
      const response = await oauth.refreshTokenGrantRequest(server, client, authentication, refreshToken, options);
      const answer = await oauth.processRefreshTokenResponse(server, client, response);
      const still = current();
      // Some providers give a new refresh token with each renewal, and the old one may then be
      // worthless. It is stored under the same connection time.
      if (still && answer.refresh_token && answer.refresh_token !== refreshToken) {
        records.putConnection({ ...still, sealedToken: tokens.seal(answer.refresh_token, owner) });
      }
      return this.toAccessToken(answer);
    } catch (cause) {
      // Only a clear refusal marks the connection, and it lasts until the next sign-in. After a
      // network fault the connection stays as it was, and a later call may succeed.
      const isRefused = cause instanceof oauth.ResponseBodyError && NEEDS_PERSON.has(cause.error);
      const still = current();
      if (isRefused && still) records.putConnection({ ...still, isRefused: 1 });
      throw new ProviderError(isRefused ? "reauthorization-required" : "provider-unavailable", null, { cause });
    }
  }

  private toAccessToken({ access_token: text, expires_in: seconds = USUAL_LIFE_S }: oauth.TokenEndpointResponse) {
    return { text, expiresAt: this.options.world.now() + seconds * 1000 };
  }
}

function nameOf(userId: string, provider: CalendarProvider): string {
  // Serves both as the key in memory and as the owner given when sealing and opening, so all of
  // them must build it here.
  return `${provider} ${userId}`;
}

/** What the library needs to know to speak with a provider. */
export function oauthOf({ clientId, clientSecret, addresses }: ProviderSettings) {
  const server: oauth.AuthorizationServer = {
    issuer: addresses.issuer,
    authorization_endpoint: addresses.signIn,
    token_endpoint: addresses.tokens,
  };
  const options: oauth.TokenEndpointRequestOptions = {
    [oauth.allowInsecureRequests]: addresses.tokens.startsWith("http:"),
    // The body has already been read, within bounds, when the library gets it. It is therefore
    // wrapped in a new response with the same status and headers.
    [oauth.customFetch]: async (address, init) => {
      const { response, bytes } = await fetchBounded(address, init as RequestInit);
      return new Response(bytes, response);
    },
  };
  return { server, client: { client_id: clientId }, authentication: oauth.ClientSecretPost(clientSecret), options };
}

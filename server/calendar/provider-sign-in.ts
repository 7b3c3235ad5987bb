import { createHash } from "node:crypto";
import * as oauth from "oauth4webapi";
import type { CalendarSignIn } from "../../shared/account/calendar-calls";
import { type CalendarProvider, calendarOAuthCallbackPath } from "../../shared/calendar/constants";
import { CallError } from "../call-error";
import { randomText, type World } from "../ports";
import { oauthOf, type ProviderAccess, type ProviderLeave, toLeave } from "./provider-access";
import type { CalendarProviderSettings } from "./provider-settings";
import { PROVIDER_APIS } from "./providers/provider-apis";

/** Time enough to look for a password. */
const SIGN_IN_MS = 10 * 60_000;
const MAX_PENDING = 10_000;

export interface ProviderSignInOptions {
  readonly providers: CalendarProviderSettings;
  readonly access: ProviderAccess;
  readonly world: World;
  /** Where people reach the server. */
  readonly address: string;
  /** Told of an account that has just connected a provider. */
  onConnected(userId: string): void;
  onError(error: unknown): void;
}

interface PendingSignIn {
  readonly userId: string;
  readonly provider: CalendarProvider;
  readonly verifier: string;
  /** The page that hears how it went. */
  readonly target: string;
  readonly expiresAt: number;
  /** What the provider gave. The account gets it once its own window has confirmed. */
  readonly leave?: ProviderLeave;
}

export interface SignInOutcome {
  readonly provider: CalendarProvider;
  readonly status: "success" | "failure";
  /** Null for a sign-in that nobody began here. */
  readonly target: string | null;
  /** Known to that page alone. Whoever was sent another person's link can't connect their calendars to that account. */
  readonly proof?: string;
}

/** Lets people allow the server to read their calendars, on the provider's own pages. */
export class ProviderSignIn {
  /** By the text that comes back with the person, and then by the proof. Each is good once. */
  private readonly pending = new Map<string, PendingSignIn>();

  constructor(private readonly options: ProviderSignInOptions) {}

  start(userId: string, provider: CalendarProvider, target: string): CalendarSignIn {
    const { world } = this.options;
    const settings = this.options.providers[provider];
    if (!settings) throw new CallError("not_found", "This server isn't registered at that provider.");
    const now = world.now();
    for (const [state, one] of this.pending) {
      const isReplaced = one.userId === userId && one.provider === provider;
      if (one.expiresAt <= now || isReplaced || this.pending.size >= MAX_PENDING) this.pending.delete(state);
    }
    const [state, verifier] = [randomText(world, 32), randomText(world, 32)];
    const expiresAt = now + SIGN_IN_MS;
    this.pending.set(state, { userId, provider, verifier, target, expiresAt });
    const url = new URL(settings.addresses.signIn);
    const parameters = {
      ...PROVIDER_APIS[provider].authorization,
      response_type: "code",
      client_id: settings.clientId,
      redirect_uri: this.callbackOf(provider),
      state,
      code_challenge: createHash("sha256").update(verifier).digest("base64url"),
      code_challenge_method: "S256",
    };
    for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value);
    return { provider, authorizationUrl: url.href, expiresAt: new Date(expiresAt).toISOString() };
  }

  /** The person is back from the provider's page. */
  async finish(provider: CalendarProvider, query: URLSearchParams): Promise<SignInOutcome> {
    const state = query.get("state") ?? "";
    const pending = this.take(state, provider);
    const settings = this.options.providers[provider];
    if (!settings || !pending || pending.leave) return { provider, status: "failure", target: null };
    const { verifier, target } = pending;
    try {
      const { server, client, authentication, options } = oauthOf(settings);
      const answer = oauth.validateAuthResponse(server, client, query, state);
      const callback = this.callbackOf(provider);
      const response = await oauth.authorizationCodeGrantRequest(
        ...([server, client, authentication, answer, callback, verifier, options] as const),
      );
      const leave = toLeave(await oauth.processAuthorizationCodeResponse(server, client, response));
      const proof = randomText(this.options.world, 32);
      this.pending.set(proof, { ...pending, leave });
      return { provider, status: "success", target, proof };
    } catch (error) {
      // Who says no at the provider causes nothing that must not happen.
      if (!(error instanceof oauth.AuthorizationResponseError)) this.options.onError(error);
      return { provider, status: "failure", target };
    }
  }

  /** The window that began has heard of it. */
  confirm(userId: string, provider: CalendarProvider, proof: string): void {
    const pending = this.take(proof, provider);
    if (!pending?.leave || pending.userId !== userId) {
      throw new CallError("not_found", "This sign-in is over. Please try again.");
    }
    this.options.access.connect(userId, provider, pending.leave);
    this.options.onConnected(userId);
  }

  private take(name: string, provider: CalendarProvider): PendingSignIn | null {
    const pending = this.pending.get(name);
    this.pending.delete(name);
    return pending?.provider === provider && pending.expiresAt > this.options.world.now() ? pending : null;
  }

  private callbackOf(provider: CalendarProvider): string {
    return this.options.address + calendarOAuthCallbackPath(provider);
  }
}

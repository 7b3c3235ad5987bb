/*
 * Plays the authorization code flow of a provider with PKCE, all in memory. page remembers what an
 * application asked for under a new code and puts that code behind its Allow link. tokens trades
 * the code for a refresh token and an access token, and later the refresh token for further access
 * tokens, which isSignedIn looks up for each API request. endAccess and revoke empty these sets,
 * so that a reader has to refresh or sign in again.
 */
import { createHash, randomUUID } from "node:crypto";
import { escapeMarkup } from "../../shared/escape-markup";

interface Leave {
  readonly clientId: string;
  readonly redirectUri: string;
  readonly challenge: string;
}

export interface StandInAnswer {
  readonly status: number;
  /** Text is a page; anything else goes out as JSON. */
  readonly body: unknown;
  readonly headers?: Readonly<Record<string, string>>;
}

/** The sign-in of a provider: a page with two buttons, and the tokens behind it. */
export class StandInSignIn {
  private readonly codes = new Map<string, Leave>();
  private readonly refreshTokens = new Set<string>();
  private readonly accessTokens = new Set<string>();
  /**
   * The error that refused grants report. What revoke sets here stays until it is called again.
   */
  private refusal = "invalid_grant";

  constructor(private readonly name: string) {}

  page(query: URLSearchParams): StandInAnswer {
    const [redirectUri, state] = [query.get("redirect_uri") ?? "", query.get("state") ?? ""];
    const challenge = query.get("code_challenge") ?? "";
    if (query.get("response_type") !== "code" || query.get("code_challenge_method") !== "S256" || !query.get("scope")) {
      return { status: 400, body: "This isn't how an application asks for leave." };
    }
    // Made while the page is drawn, since Allow is a plain link that has to hold it already. After
    // Deny it just stays unused.
    const code = randomUUID();
    this.codes.set(code, { clientId: query.get("client_id") ?? "", redirectUri, challenge });
    // Both links return the state, by which the application matches the answer to its request. The
    // redirect address must have no query of its own, as a `?` is added here.
    const link = (answer: Record<string, string>) =>
      escapeMarkup(`${redirectUri}?${new URLSearchParams({ ...answer, state })}`);
    const body = `<!doctype html><meta charset="utf-8"><title>${this.name}</title>
<style>body { font: 1rem/1.5 system-ui; margin: 3rem } a { display: inline-block; margin: 1rem 1rem 0 0 }</style>
<h1>${this.name}</h1><p>Quimbel’s server would like to read your calendars.</p>
<a id="allow" href="${link({ code })}">Allow</a> <a id="deny" href="${link({ error: "access_denied" })}">Deny</a>`;
    // Such pages may not be reached from the window that opened them.
    return { status: 200, body, headers: { "Cross-Origin-Opener-Policy": "same-origin" } };
  }

  tokens(form: URLSearchParams): StandInAnswer {
    const refused = { status: 400, body: { error: this.refusal } };
    // Any secret will do as long as there is one. This comes before the code is looked up, so a
    // request without a secret doesn't use up its code.
    if (!form.get("client_secret")) return { status: 401, body: { error: "invalid_client" } };
    if (form.get("grant_type") === "refresh_token") {
      // The refresh token stays valid and is not sent again; the reader has to keep the one it
      // has.
      return this.refreshTokens.has(form.get("refresh_token") ?? "") ? this.newTokens() : refused;
    }
    const code = form.get("code") ?? "";
    const leave = this.codes.get(code);
    // Deleted before the checks, so a code works once at most and a failed attempt uses it up too.
    this.codes.delete(code);
    const verifier = form.get("code_verifier") ?? "";
    // For an unknown code the left side is undefined, while form.get gives a string or null. The
    // first comparison then fails, and `leave` is not read any further.
    const isRight =
      leave?.clientId === form.get("client_id") &&
      leave.redirectUri === form.get("redirect_uri") &&
      leave.challenge === createHash("sha256").update(verifier).digest("base64url");
    if (!isRight) return refused;
    const refreshToken = randomUUID();
    this.refreshTokens.add(refreshToken);
    return this.newTokens({ refresh_token: refreshToken });
  }

  isSignedIn(authorization: string): boolean {
    return this.accessTokens.has(authorization.replace(/^Bearer /, ""));
  }

  /** As after an hour. */
  endAccess(): void {
    // Refresh tokens stay, so a reader can get on without anybody signing in again.
    this.accessTokens.clear();
  }

  /** As when somebody takes the leave back in their account, or has to show once more who they are. */
  revoke(refusal = "invalid_grant"): void {
    this.refusal = refusal;
    this.endAccess();
    this.refreshTokens.clear();
  }

  private newTokens(more: object = {}): StandInAnswer {
    // `expires_in` is only what the reader is told: no clock runs here, and a token counts until
    // endAccess clears it.
    const accessToken = randomUUID();
    this.accessTokens.add(accessToken);
    const tokens = { access_token: accessToken, token_type: "Bearer", expires_in: 3600, scope: "calendars", ...more };
    return { status: 200, body: tokens };
  }
}

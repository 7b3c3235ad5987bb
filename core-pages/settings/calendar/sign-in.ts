/*
 * Takes a person through one calendar sign-in, from asking the account server for a page to
 * reading back the connections that result. The manager talks to the server and supplies the
 * start, the adapter shows the page and reports a completion, and the coordinator checks both
 * before it hands the proof back to the manager. Connections are read before and after, so that a
 * sign-in whose window vanished too early can still be recognised as done. Destroying the
 * coordinator refuses later sign-ins and passes the call on to the adapter.
 */
import type { CalendarSignIn } from "../../../shared/account/calendar-calls";
import type { CalendarProvider } from "../../../shared/calendar/constants";
import type { CalendarProviderConnection } from "../../../shared/calendar/service-records";
import type { CalendarReplicaManager } from "../../../ui/calendar/replica/calendar-manager";

export interface CalendarOAuthCompletion {
  readonly provider: CalendarProvider;
  readonly status: "success" | "failure";
  /** Of a success: shows the server that this window began the sign-in. */
  readonly proof?: string;
}

export class CalendarOAuthError extends Error {
  override readonly name = "CalendarOAuthError";

  /**
   * The code is also the message, so it still tells the cases apart where just the text of an
   * error is kept.
   */
  constructor(
    readonly code:
      | "invalid-oauth-start"
      | "malformed-completion"
      | "oauth-denied"
      | "oauth-replaced"
      | "oauth-timeout"
      | "popup-blocked"
      | "popup-closed",
  ) {
    super(code);
  }
}

/** Shows a provider's sign-in page, and learns how that went. */
export interface CalendarOAuthAdapter {
  /** Where the account server's last page is to tell it. */
  readonly completionTarget: { readonly kind: "web"; readonly target: string };
  complete(
    start: CalendarSignIn,
    options: { readonly expectedAccountServerOrigin: string; readonly timeoutMs: number },
  ): Promise<CalendarOAuthCompletion>;
  destroy?(): void;
}

export interface CalendarOAuthCoordinator {
  connect(provider: CalendarProvider): Promise<CalendarOAuthResult>;
  reauthorize(provider: CalendarProvider): Promise<CalendarOAuthResult>;
  destroy(): void;
}

export interface CalendarOAuthResult {
  readonly completion: CalendarOAuthCompletion;
  readonly connections: readonly CalendarProviderConnection[];
}

export interface CalendarOAuthPorts {
  readonly manager: Pick<
    CalendarReplicaManager,
    "getConnections" | "startConnect" | "startReauthorize" | "confirmConnect"
  >;
  readonly adapter: CalendarOAuthAdapter;
  readonly expectedAccountServerOrigin: string;
  readonly timeoutMs?: number;
  readonly now?: () => number;
}

/** Enough to look for a password and a second device. */
const SIGN_IN_TIMEOUT_MS = 10 * 60_000;

/** Signs people in at calendar providers. The account server does so; the application only shows the page. */
export function createCalendarOAuthCoordinator(ports: CalendarOAuthPorts): CalendarOAuthCoordinator {
  const { manager, adapter, timeoutMs = SIGN_IN_TIMEOUT_MS, now = Date.now } = ports;
  // The configured address may have a path, but messages name a bare origin. Without this step the
  // two could not be compared.
  const serverOrigin = webOrigin(ports.expectedAccountServerOrigin);
  if (serverOrigin === null) throw new TypeError("Calendar OAuth requires an HTTP(S) account-server origin.");
  const options = { expectedAccountServerOrigin: serverOrigin, timeoutMs };
  // Infinity and NaN are refused along with zero and negative numbers, so an adapter is handed a
  // finite, positive number of milliseconds.
  if (!Number.isFinite(timeoutMs) || timeoutMs <= 0) throw new TypeError("Calendar OAuth requires a positive timeout.");
  let isDestroyed = false;

  async function signIn(provider: CalendarProvider, isAgain: boolean): Promise<CalendarOAuthResult> {
    // Checked before the manager is asked, so a destroyed coordinator starts nothing on the
    // server.
    if (isDestroyed) throw new CalendarOAuthError("oauth-replaced");
    const isConnected = (connections: readonly CalendarProviderConnection[]) =>
      connections.some((connection) => connection.provider === provider && connection.state === "connected");
    // Has to be read before the start. Afterwards nobody could tell a connection made by this
    // sign-in from one that was there already.
    const wasConnected = isConnected(await manager.getConnections());
    const { completionTarget } = adapter;
    const start = await (isAgain
      ? manager.startReauthorize(provider, completionTarget)
      : manager.startConnect(provider, completionTarget));
    // An unreadable date parses to NaN, and NaN > now() is false, so the negated comparison
    // refuses it too. Written as <= now(), it would let such a date through.
    if (start.provider !== provider || !start.authorizationUrl || !(Date.parse(start.expiresAt) > now())) {
      throw new CalendarOAuthError("invalid-oauth-start");
    }
    let completion: CalendarOAuthCompletion;
    try {
      completion = await adapter.complete(start, options);
    } catch (error) {
      // Somebody may close the window right after the provider has agreed.
      const connections = await manager.getConnections();
      // A connection that is new since the start proves success, whatever made the adapter reject.
      // If the provider was connected before, as it can be when signing in again, "connected"
      // proves nothing and the error stands.
      if (wasConnected || !isConnected(connections)) throw error;
      return { completion: { provider, status: "success" }, connections };
    }
    if (completion.provider !== provider) throw new CalendarOAuthError("malformed-completion");
    if (completion.status === "failure") throw new CalendarOAuthError("oauth-denied");
    // A success without a proof can't be confirmed with the server, so it ends as malformed before
    // the manager is called.
    if (completion.proof === undefined) throw new CalendarOAuthError("malformed-completion");
    await manager.confirmConnect(provider, completion.proof);
    // Read after the confirmation has finished, since the connections from before it may lack the
    // new one.
    return { completion, connections: await manager.getConnections() };
  }

  return {
    connect: (provider) => signIn(provider, false),
    reauthorize: (provider) => signIn(provider, true),
    destroy() {
      if (isDestroyed) return;
      // Set before the adapter is told, so that a sign-in begun in response to the adapter's
      // ending is refused already.
      isDestroyed = true;
      adapter.destroy?.();
    },
  };
}

/** The origin of a web address, as messages from its pages name it. */
export function webOrigin(address: string): string | null {
  const url = URL.canParse(address) ? new URL(address) : null;
  return url && /^https?:$/.test(url.protocol) ? url.origin : null;
}

/*
 * Keeps one account session per server address as JSON in the secret store and hands out session
 * tokens that are fresh enough to use. A caller that needs a token goes through the stored
 * session, a check of its expiry and, where that is due, a refresh under the refresh lock. Writes
 * and deletions of the entry run under the session lock, and a conditional one first reads the
 * entry again, since another window may have changed it. Listeners hear of a change once it is
 * stored.
 */
import { filledTextUpTo, holding, isText, isWhole, optional } from "../../../shared/account/checks";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import type { SecretStore } from "../../platform/secrets/secret-store";
import type { AuthSession, AuthSessionStore } from "../../records/sync/auth-session";
import type { AccountApiClient } from "./account-client";
import { AccountError, isAccountError } from "./account-error";
import { REFRESH_LOCK, REFRESH_MARGIN_MS, SESSION_ENTRY, SESSION_LOCK } from "./constants";

const isToken = filledTextUpTo(ACCOUNT_LIMITS.maxSubscribeFieldLength);
/**
 * Applied to whatever the stored JSON parses to. An entry that lacks a token or has a wrong type
 * counts as corrupt and never reaches a caller as a session.
 */
const isSession = holding<AuthSession>({
  userId: isToken,
  sessionToken: isToken,
  refreshToken: isToken,
  expiresAt: isWhole,
  refreshExpiresAt: isWhole,
  email: optional(isText),
  passwordMark: optional(isText),
});

/** Runs work while no other window does anything under the same name. */
export type NamedLock = <T>(name: string, work: () => Promise<T>) => Promise<T>;

export interface SessionStorePorts {
  readonly secrets: SecretStore;
  readonly client: Pick<AccountApiClient, "refresh" | "logout" | "address">;
  readonly now?: () => number;
  readonly lock?: NamedLock;
}

const acrossWindows: NamedLock = (name, work) => navigator.locks.request(name, work);

/**
 * Keeps the session in the device's secret store. Windows tell sessions apart by the refresh token: none writes over a
 * newer one. The lock of the refresh is taken before that of the entry, never the other way round.
 */
export class DeviceSessionStore implements AuthSessionStore {
  private readonly listeners = new Set<() => void>();
  /** A session belongs to its server: no other ever gets its tokens. */
  private readonly entry: string;
  private readonly now: () => number;
  private readonly lock: NamedLock;

  constructor(private readonly ports: SessionStorePorts) {
    this.entry = SESSION_ENTRY + ports.client.address;
    this.now = ports.now ?? Date.now;
    this.lock = ports.lock ?? acrossWindows;
  }

  async getSession(): Promise<AuthSession | null> {
    const session = await this.readSlot();
    if (session !== "corrupt") return session;
    // Looks again under the lock: another window may have stored a good session since the first
    // read, and that one must stay.
    await this.clearIf((found) => found === "corrupt");
    return null;
  }

  /** What the entry holds, left as it is. */
  async readSlot(): Promise<AuthSession | "corrupt" | null> {
    const bytes = await this.ports.secrets.get(this.entry);
    if (!bytes) return null;
    try {
      const session: unknown = JSON.parse(new TextDecoder().decode(bytes));
      return isSession(session) ? session : "corrupt";
    } catch {
      return "corrupt";
    } finally {
      // Runs on every way out. The session has been decoded into strings by then, so wiping the
      // bytes does not touch the result.
      bytes.fill(0);
    }
  }

  async saveSession(session: AuthSession): Promise<void> {
    await this.lock(SESSION_LOCK, () => this.write(session));
    this.tell();
  }

  async clearSession(): Promise<void> {
    await this.lock(SESSION_LOCK, () => this.ports.secrets.delete(this.entry));
    this.tell();
  }

  /**
   * The work runs while the session lock is held, so it must not await a method that takes the
   * same lock, such as saveSession: it would wait for itself forever. If the work throws, the
   * error passes on and no listener is told.
   */
  async ifStillCurrent(session: AuthSession, work: () => Promise<void>): Promise<boolean> {
    const isCurrent = await this.lock(SESSION_LOCK, async () => {
      if (!isSame(await this.readSlot(), session)) return false;
      await work();
      return true;
    });
    if (isCurrent) this.tell();
    return isCurrent;
  }

  async requireValidSession(): Promise<string> {
    const session = await this.requireSession();
    if (!this.needsRefresh(session)) return session.sessionToken;
    return this.lock(REFRESH_LOCK, () => this.refresh((current) => this.needsRefresh(current)));
  }

  /**
   * May run the call twice, so it must bear repeating. Only session_invalid leads to a second try,
   * whose failure goes straight to the caller. If the stored token already differs from the
   * refused one, another window has refreshed and its token is used.
   */
  async withSession<T>(call: (token: string) => Promise<T>): Promise<T> {
    const token = await this.requireValidSession();
    try {
      return await call(token);
    } catch (error) {
      if (!isAccountError(error, "AccountAuthError", "session_invalid")) throw error;
      // The clock may have been set meanwhile, so that the token only looked good.
      return call(await this.lock(REFRESH_LOCK, () => this.refresh(({ sessionToken }) => sessionToken === token)));
    }
  }

  /**
   * With a margin of 60000, a token with 59999 ms left is due and one with exactly 60000 is not.
   * An expired token gives a negative difference and is due too.
   */
  needsRefresh({ expiresAt }: Pick<AuthSession, "expiresAt">): boolean {
    return expiresAt - this.now() < REFRESH_MARGIN_MS;
  }

  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /**
   * Callers hold the refresh lock. The session is read again here because waiting for that lock
   * may have taken as long as another window's whole refresh.
   */
  private async refresh(isStale: (session: AuthSession) => boolean): Promise<string> {
    const old = await this.requireSession();
    // Another window was first.
    if (!isStale(old)) return old.sessionToken;
    let tokens: Omit<AuthSession, "userId">;
    try {
      tokens = await this.ports.client.refresh(old.refreshToken);
    } catch (error) {
      if (isAccountError(error, "AccountAuthError")) {
        // The server has refused the refresh token, so the session is of no more use. A session
        // that was stored during the request has another refresh token and survives.
        await this.clearIf((found) => isSame(found, old));
        throw error;
      }
      if (!isSame(await this.readSlot(), old)) throw superseded();
      // The next call tries again.
      if (old.expiresAt > this.now()) return old.sessionToken;
      throw error;
    }
    // The order of the spreads matters: new tokens replace old ones, while userId and any field
    // that the answer leaves out stay.
    const isStored = await this.ifStillCurrent(old, () => this.write({ ...old, ...tokens }));
    if (isStored) return tokens.sessionToken;
    // The new tokens could not be stored, so their session is ended on the server. A failure of
    // that is swallowed, so that the caller still learns that the session was superseded.
    await this.ports.client.logout(tokens.sessionToken).catch(() => {});
    throw superseded();
  }

  private async requireSession(): Promise<AuthSession> {
    const session = await this.getSession();
    if (!session) throw new AccountError("AccountAuthError", "no_session");
    return session;
  }

  private async clearIf(isMeant: (found: AuthSession | "corrupt" | null) => boolean): Promise<void> {
    const isCleared = await this.lock(SESSION_LOCK, async () => {
      if (!isMeant(await this.readSlot())) return false;
      await this.ports.secrets.delete(this.entry);
      return true;
    });
    if (isCleared) this.tell();
  }

  private async write(session: AuthSession): Promise<void> {
    const bytes = new TextEncoder().encode(JSON.stringify(session));
    try {
      await this.ports.secrets.put(this.entry, bytes);
    } finally {
      bytes.fill(0);
    }
  }

  private tell(): void {
    // Goes through a copy, so a listener that is added during the round waits for the next one.
    for (const listener of [...this.listeners]) {
      try {
        listener();
      } catch (error) {
        console.warn("[account] a listener failed", error);
      }
    }
  }
}

function isSame(found: AuthSession | "corrupt" | null, session: AuthSession): boolean {
  return found !== null && found !== "corrupt" && found.refreshToken === session.refreshToken;
}

function superseded(): AccountError {
  return new AccountError("AccountAuthError", "session_superseded");
}

import type {
  AccountCallName,
  AccountRecord,
  NewVault,
  NewWrapping,
  PairedVault,
  SessionTokens,
  SharingKeyState,
  VaultKeyWrapping,
  VaultSummary,
} from "../../../shared/account/calls";
import { normalizeEmail, readResetLink } from "../../../shared/account/credentials";
import type { DerivePasswordKey } from "../../records/locked-notes/password-derivation";
import type { AuthSession } from "../../records/sync/auth-session";
import { AccountError, isAccountError } from "./account-error";
import { CalendarApiClient } from "./calendar-client";
import type { HttpRequester } from "./http-requester";
import { checkNewPassword, type ProvenPassword, provePassword } from "./passwords";
import { type CallAnswer, type CallInput, sendCall } from "./send-call";
import { ShareApiClient } from "./share-client";

export interface Credentials {
  readonly email: string;
  readonly password: string;
}

export interface OwnAccount extends AccountRecord {
  readonly sharingKeyState: SharingKeyState;
}

export interface AccountClientPorts {
  readonly http: Pick<HttpRequester, "request" | "requestStream" | "address">;
  /** Passwords are stretched here, beside the window. */
  readonly derive: DerivePasswordKey;
  readonly now?: () => number;
}

/** The calls of the account server. What needs an account takes the session's token first. */
export class AccountApiClient {
  /** The calls that concern other people's calendars. */
  readonly calendar: CalendarApiClient;
  /** Those that concern shared folders. */
  readonly shares: ShareApiClient;
  private readonly now: () => number;

  constructor(private readonly ports: AccountClientPorts) {
    this.now = ports.now ?? Date.now;
    this.calendar = new CalendarApiClient(ports.http);
    this.shares = new ShareApiClient(ports.http);
  }

  /** Where the server is. */
  get address(): string {
    return this.ports.http.address;
  }

  async register({ email, password }: Credentials): Promise<AuthSession> {
    checkNewPassword(email, password);
    return this.enter("register", { email, password });
  }

  login(credentials: Credentials): Promise<AuthSession> {
    return this.enter("login", credentials);
  }

  private async enter(name: "login" | "register", typed: Credentials): Promise<AuthSession> {
    const email = normalizeEmail(typed.email);
    const { proof, mark: passwordMark } = await this.prove(email, typed.password);
    const session = await this.call(name, { body: { email, password: proof } });
    return { userId: session.userId, email, passwordMark, ...this.tokensOf(session) };
  }

  async refresh(refreshToken: string): Promise<Omit<AuthSession, "userId">> {
    return this.tokensOf(await this.call("refresh", { body: { refreshToken } }));
  }

  logout(token: string): Promise<null> {
    return this.call("logout", { token });
  }

  async me(token: string): Promise<OwnAccount> {
    return { sharingKeyState: "not-registered", ...(await this.call("me", { token })) };
  }

  requestReset(email: string): Promise<null> {
    return this.call("requestReset", { body: { email: normalizeEmail(email) } });
  }

  /**
   * Takes the token of the link, or all of the link. The password is stretched with the address that the person typed:
   * the server has written the link, and could have it be good for somebody else's account.
   */
  async resetPassword(resetToken: string, { email: typed, password }: Credentials): Promise<void> {
    const link = readResetLink(resetToken);
    if (!link) throw new AccountError("AccountNotFoundError", "not_found");
    const email = normalizeEmail(typed);
    if (normalizeEmail(link.email) !== email) throw new AccountError("AccountBadRequestError", "other_address");
    checkNewPassword(email, password);
    const { proof } = await this.prove(email, password);
    try {
      await this.call("resetPassword", { body: { resetToken: link.token, newPassword: proof } });
    } catch (error) {
      // The answer to an earlier try may have got lost: then this is the account's password by now.
      const isDone = isAccountError(error, "AccountNotFoundError") && (await this.isPassword(email, proof));
      if (!isDone) throw error;
    }
  }

  requestVerification(token: string): Promise<null> {
    return this.call("requestVerification", { token });
  }

  listVaults(token: string): Promise<readonly VaultSummary[]> {
    return this.call("listVaults", { token });
  }

  createVault(token: string, vault: NewVault): Promise<null> {
    return this.call("createVault", { token, body: vault });
  }

  getVaultWrapping(token: string, vaultId: string): Promise<VaultKeyWrapping> {
    return this.call("getVaultWrapping", { token, ids: { vaultId } });
  }

  replaceVaultWrapping(token: string, vaultId: string, wrapping: NewWrapping): Promise<null> {
    return this.call("replaceVaultWrapping", { token, ids: { vaultId }, body: wrapping });
  }

  renameVault(token: string, vaultId: string, name: string): Promise<null> {
    return this.call("renameVault", { token, ids: { vaultId }, body: { name } });
  }

  async deleteVault(token: string, vaultId: string): Promise<void> {
    await this.call("deleteVault", { token, ids: { vaultId } }).catch((error: unknown) => {
      // It is gone: the answer to an earlier try may have got lost.
      if (!isAccountError(error, "AccountNotFoundError")) throw error;
    });
  }

  /** The paths of all files that a vault has. */
  async listVaultPaths(token: string, vaultId: string, vaultKey: string): Promise<readonly string[]> {
    const all = new Set<string>();
    for (let after = ""; ; ) {
      const { paths } = await this.call("listVaultPaths", { token, ids: { vaultId }, body: { vaultKey, after } });
      if (paths.length === 0) return [...all];
      // A server that says the same again and again must not keep anybody for ever.
      if (paths.some((path) => all.has(path))) throw new AccountError("AccountAnswerError", "invalid_answer");
      for (const path of paths) all.add(path);
      after = paths.at(-1)!;
    }
  }

  mintPairingCode(token: string, vaultId: string): Promise<{ readonly code: string }> {
    return this.call("mintPairingCode", { token, ids: { vaultId } });
  }

  redeemPairingCode(code: string): Promise<PairedVault> {
    return this.call("redeemPairingCode", { body: { token: code } });
  }

  private call<Name extends AccountCallName>(name: Name, input: CallInput<Name>): Promise<CallAnswer<Name>> {
    return sendCall(this.ports.http, name, input);
  }

  private async isPassword(email: string, password: string): Promise<boolean> {
    const session = await this.call("login", { body: { email, password } }).catch(() => null);
    if (session) await this.logout(session.sessionToken).catch(() => {});
    return session !== null;
  }

  private prove(email: string, password: string): Promise<ProvenPassword> {
    return provePassword(email, password, this.ports.derive);
  }

  /** The times by this device's clock, which may be hours off the server's. */
  private tokensOf(tokens: SessionTokens): Omit<AuthSession, "userId"> {
    const { sessionToken, refreshToken } = tokens;
    const here = (time: number) => time - tokens.now + this.now();
    return {
      sessionToken,
      refreshToken,
      expiresAt: here(tokens.expiresAt),
      refreshExpiresAt: here(tokens.refreshExpiresAt),
    };
  }
}

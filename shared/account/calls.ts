import { CALENDAR_CALLS } from "./calendar-calls";
import {
  base64UpTo,
  filledTextUpTo,
  holding,
  isFlag,
  isId,
  isSha256,
  isText,
  isWhole,
  listOf,
  oneOf,
  optional,
  orNull,
} from "./checks";
import { isPasswordProofs } from "./credentials";
import { call } from "./define-call";
import { ACCOUNT_LIMITS } from "./limits";
import { SHARE_CALLS } from "./share-calls";

/*
 * The calls of the account server: JSON below its address, with the session's token as bearer. An answer without a
 * body has the status 204, and a failure is a `CallFailure`.
 */

/** Where the socket of sync lies below the server's address. */
export const SYNC_SOCKET_PATH = "/sync";

export interface PasswordLogin {
  readonly email: string;
  /** The proof of the password, never the password. */
  readonly password: string;
}

export interface SessionTokens {
  readonly sessionToken: string;
  readonly refreshToken: string;
  readonly expiresAt: number;
  readonly refreshExpiresAt: number;
  /** The server's time, from which a device counts: its own clock may be wrong. */
  readonly now: number;
}

export interface NewSession extends SessionTokens {
  readonly userId: string;
}

export type SharingKeyState = "not-registered" | "ready" | "replacement-required";

export interface AccountRecord {
  readonly userId: string;
  readonly email: string;
  readonly emailVerifiedAt: number | null;
  /** False while the account waits to be let in. */
  readonly syncAuthorised: boolean;
  /** Missing reads as "not-registered". */
  readonly sharingKeyState?: SharingKeyState;
}

export interface VaultSummary {
  readonly vaultId: string;
  readonly name: string;
  readonly createdAt: number;
}

/** A vault's key as its passphrase opens it. The server can't. */
export interface VaultKeyWrapping {
  readonly wrappedVaultKeyB64: string;
  readonly kdfParamsJson: string;
  readonly saltB64: string;
}

export interface NewVault extends VaultKeyWrapping {
  readonly vaultId: string;
  readonly name: string;
  readonly vaultKeyHash: string;
}

export interface NewWrapping extends VaultKeyWrapping {
  /** Shows that whoever wraps the key anew has it. */
  readonly vaultKey: string;
}

export interface VaultPathsPage {
  /** Shows that whoever asks has the vault's key. */
  readonly vaultKey: string;
  /** Empty for the first page. */
  readonly after: string;
}

export interface PairedVault extends VaultKeyWrapping {
  readonly vaultId: string;
}

const isToken = filledTextUpTo(ACCOUNT_LIMITS.maxSubscribeFieldLength);
const isVaultName = filledTextUpTo(ACCOUNT_LIMITS.maxVaultNameLength);

const tokens = {
  sessionToken: isToken,
  refreshToken: isToken,
  expiresAt: isWhole,
  refreshExpiresAt: isWhole,
  now: isWhole,
};
const wrapping = {
  wrappedVaultKeyB64: base64UpTo(ACCOUNT_LIMITS.maxKeyWrappingLength),
  kdfParamsJson: filledTextUpTo(ACCOUNT_LIMITS.maxKeyWrappingLength),
  saltB64: base64UpTo(ACCOUNT_LIMITS.maxKeyWrappingLength),
};

const isPasswordLogin = holding<PasswordLogin>({ email: isText, password: isPasswordProofs });
const isSessionTokens = holding<SessionTokens>(tokens);
const isNewSession = holding<NewSession>({ ...tokens, userId: isId });
const isVaultKeyWrapping = holding<VaultKeyWrapping>(wrapping);

/** Every call, by the name that it has in the client. */
export const ACCOUNT_CALLS = {
  register: call("POST", "/auth/register", { body: isPasswordLogin, answer: isNewSession }),
  login: call("POST", "/auth/login", { body: isPasswordLogin, answer: isNewSession }),
  refresh: call("POST", "/auth/refresh", {
    body: holding<{ refreshToken: string }>({ refreshToken: isToken }),
    answer: isSessionTokens,
  }),
  logout: call("POST", "/auth/logout"),
  me: call("GET", "/auth/me", {
    answer: holding<AccountRecord>({
      userId: isId,
      email: isText,
      emailVerifiedAt: orNull(isWhole),
      syncAuthorised: isFlag,
      sharingKeyState: optional(oneOf("not-registered", "ready", "replacement-required")),
    }),
  }),
  /** Tells nobody whether the address has an account. */
  requestReset: call("POST", "/auth/reset-request", { body: holding<{ email: string }>({ email: isText }) }),
  resetPassword: call("POST", "/auth/reset", {
    body: holding<{ resetToken: string; newPassword: string }>({ resetToken: isToken, newPassword: isPasswordProofs }),
  }),
  requestVerification: call("POST", "/auth/verify-request"),
  verifyEmail: call("POST", "/auth/verify", { body: holding<{ token: string }>({ token: isToken }) }),

  listVaults: call("GET", "/vaults", {
    answer: listOf(holding<VaultSummary>({ vaultId: isId, name: isText, createdAt: isWhole })),
  }),
  createVault: call("POST", "/vaults", {
    body: holding<NewVault>({ ...wrapping, vaultId: isId, name: isVaultName, vaultKeyHash: isSha256 }),
  }),
  renameVault: call("PATCH", "/vaults/:vaultId", { body: holding<{ name: string }>({ name: isVaultName }) }),
  deleteVault: call("DELETE", "/vaults/:vaultId"),
  getVaultWrapping: call("GET", "/vaults/:vaultId/key", { answer: isVaultKeyWrapping }),
  /** For a new passphrase. The key stays. */
  replaceVaultWrapping: call("PUT", "/vaults/:vaultId/key", {
    body: holding<NewWrapping>({ ...wrapping, vaultKey: isToken }),
  }),
  /** The paths of the files that a vault has, in order, with as many as fit after a given one. */
  listVaultPaths: call("POST", "/vaults/:vaultId/paths", {
    body: holding<VaultPathsPage>({ vaultKey: isToken, after: isText }),
    answer: holding<{ paths: readonly string[] }>({ paths: listOf(isText) }),
  }),
  mintPairingCode: call("POST", "/vaults/:vaultId/pairing-codes", {
    answer: holding<{ code: string }>({ code: isText }),
  }),
  /** Refused: what it would bring is readable. Adopted folders are sent like all files. */
  adoptSnapshot: call("POST", "/vaults/:vaultId/snapshot"),
  redeemPairingCode: call("POST", "/pairing/redeem", {
    body: holding<{ token: string }>({ token: isToken }),
    answer: holding<PairedVault>({ ...wrapping, vaultId: isId }),
  }),

  ...SHARE_CALLS,
  ...CALENDAR_CALLS,
} as const;

export type AccountCallName = keyof typeof ACCOUNT_CALLS;

/** The ids that a path asks for. */
export type PathIds<Path extends string> = Path extends `${string}:${infer Name}/${infer Rest}`
  ? Name | PathIds<`/${Rest}`>
  : Path extends `${string}:${infer Name}`
    ? Name
    : never;

/** The address of a call below the server's, with its ids in their places. What has no value is left out of the query. */
export function accountPath<Path extends string>(
  path: Path,
  ids: Readonly<Record<PathIds<Path>, string>>,
  query: Readonly<Record<string, string | number | null | undefined>> = {},
): string {
  const filled = path.replace(/:(\w+)/g, (_, name: PathIds<Path>) => encodeURIComponent(ids[name]));
  const given = Object.entries(query).flatMap(([name, value]) => (value == null ? [] : [[name, String(value)]]));
  return given.length > 0 ? `${filled}?${new URLSearchParams(given)}` : filled;
}

import type { VaultKeyWrapping } from "../../../shared/account/calls";
import { MIN_PASSPHRASE_LENGTH, vaultCredential, vaultKeyHash } from "../../../shared/account/credentials";
import { fromBase64, toBase64 } from "../../../shared/base64";
import { messageOf } from "../../../shared/error-message";
import type { SecretStore } from "../../platform/secrets/secret-store";
import {
  ARGON2ID_DEFAULTS,
  type Argon2idParameters,
  type DerivePasswordKey,
  isEnoughPasswordWork,
  PASSWORD_SALT_BYTES,
} from "../../records/locked-notes/password-derivation";
import { openEnvelope, sealEnvelope } from "../../records/locked-notes/sealed-envelope";
import type { AuthSessionStore } from "../../records/sync/auth-session";
import type { AccountApiClient } from "./account-client";
import { AccountError, type AccountErrorName, isAccountError } from "./account-error";
import { VAULT_KEY_ENTRY } from "./constants";
import { problemOfPassphrase } from "./passwords";

const VAULT_KEY_BYTES = 32;

export interface VaultKeyPorts {
  readonly client: Pick<
    AccountApiClient,
    "createVault" | "getVaultWrapping" | "redeemPairingCode" | "replaceVaultWrapping"
  >;
  readonly session: Pick<AuthSessionStore, "getSession" | "withSession">;
  readonly secrets: SecretStore;
  readonly derive: DerivePasswordKey;
}

export interface PassphraseChangePorts extends Pick<VaultKeyPorts, "session" | "derive"> {
  readonly client: Pick<AccountApiClient, "getVaultWrapping" | "replaceVaultWrapping">;
}

export class PassphraseError extends Error {
  override readonly name = "PassphraseError";

  constructor(
    readonly code: "wrong" | "too-short" | "common" | "account-password" | "unsafe" | "unconfirmed",
    options?: ErrorOptions,
  ) {
    super(PASSPHRASE_REFUSALS[code], options);
  }
}

const PASSPHRASE_REFUSALS = {
  wrong: "This passphrase doesn’t open the vault. Check it and try again.",
  "too-short": `A passphrase needs at least ${MIN_PASSPHRASE_LENGTH} characters. A few words make a good one.`,
  common: "Anybody would guess this passphrase soon. A few words that don’t belong together make a good one.",
  "account-password": "This is your account’s password. Give the vault a passphrase of its own.",
  unsafe: "The server gave a key that isn’t protected well enough. Nothing was opened; ask whoever runs the server.",
  unconfirmed:
    "The account server didn’t confirm the new passphrase. The vault opens with the old one or with the new one: keep both, and try again.",
} as const;

export interface VaultToCreate {
  readonly vaultId: string;
  readonly name: string;
  readonly passphrase: string;
}

/**
 * Makes a key, keeps it on this device, and gives the server what the passphrase alone can open. Whoever got no answer
 * can do so again with the same id: it makes no second vault, and the last passphrase opens the first one.
 */
export async function createVaultKey(
  { client, session, secrets, derive }: VaultKeyPorts,
  { vaultId, name, passphrase }: VaultToCreate,
): Promise<void> {
  await requireGoodPassphrase({ session, derive }, passphrase);
  const entry = VAULT_KEY_ENTRY + vaultId;
  const key = (await secrets.get(entry)) ?? crypto.getRandomValues(new Uint8Array(VAULT_KEY_BYTES));
  try {
    const wrapping = await wrapVaultKey(key, vaultId, passphrase, derive);
    const vaultKey = vaultCredential(key);
    const vault = { vaultId, name, vaultKeyHash: vaultKeyHash(vaultKey), ...wrapping };
    // First, since the server may have the vault without saying so.
    await secrets.put(entry, key);
    await session
      .withSession((token) => client.createVault(token, vault))
      .catch((error: unknown) => {
        if (!isAccountError(error, "AccountConflictError", "vault_exists")) throw error;
        return session.withSession((token) => client.replaceVaultWrapping(token, vaultId, { ...wrapping, vaultKey }));
      });
  } finally {
    key.fill(0);
  }
}

/** Fetches the key of one of the account's vaults, and keeps it on this device once the passphrase has opened it. */
export async function unlockVaultKey(
  ports: VaultKeyPorts,
  { vaultId, passphrase }: { readonly vaultId: string; readonly passphrase: string },
): Promise<void> {
  const wrapping = await ports.session.withSession((token) => ports.client.getVaultWrapping(token, vaultId));
  await keep(ports, vaultId, wrapping, passphrase);
}

export interface PairingCode {
  readonly pairingCode: string;
  readonly passphrase: string;
  /** Throws for a vault that must not come here. Nothing is kept then. */
  admit(vaultId: string): Promise<void>;
}

/** The same by a code that another device shows. Gives the vault's id. */
export async function redeemPairingCode(
  ports: VaultKeyPorts,
  { pairingCode, passphrase, admit }: PairingCode,
): Promise<string> {
  const { vaultId, ...wrapping } = await ports.client.redeemPairingCode(pairingCode);
  await admit(vaultId);
  await keep(ports, vaultId, wrapping, passphrase);
  return vaultId;
}

export interface PassphraseChange {
  readonly vaultId: string;
  readonly current: string;
  readonly next: string;
}

/**
 * Has another passphrase open the vault from now on. Its key stays, so that devices that have it go on. Whoever was told
 * that nobody confirmed it can do the same again, whichever of the two opens the vault by then.
 */
export async function changeVaultPassphrase(
  { client, session, derive }: PassphraseChangePorts,
  { vaultId, current, next }: PassphraseChange,
): Promise<void> {
  await requireGoodPassphrase({ session, derive }, next);
  const old = await session.withSession((token) => client.getVaultWrapping(token, vaultId));
  const unwrap = (passphrase: string) => unwrapVaultKey(old, vaultId, passphrase, derive);
  let key: Uint8Array;
  try {
    key = await unwrap(current);
  } catch (error) {
    // An earlier try may have arrived without an answer.
    const arrived = await unwrap(next).catch(() => null);
    if (!arrived) throw error;
    arrived.fill(0);
    return;
  }
  try {
    const wrapping = { ...(await wrapVaultKey(key, vaultId, next, derive)), vaultKey: vaultCredential(key) };
    await replaceWrapping(() => session.withSession((token) => client.replaceVaultWrapping(token, vaultId, wrapping)));
  } finally {
    key.fill(0);
  }
}

/** Of new passphrases only: a vault opens with the one that it has. */
async function requireGoodPassphrase(
  { session, derive }: Pick<VaultKeyPorts, "session" | "derive">,
  passphrase: string,
): Promise<void> {
  const problem = await problemOfPassphrase(passphrase, (await session.getSession()) ?? {}, derive);
  if (problem) throw new PassphraseError(problem);
}

/** Says of each failure which passphrase opens the vault. */
async function replaceWrapping(send: () => Promise<unknown>): Promise<void> {
  try {
    await send();
  } catch (error) {
    if (!mayHaveArrived(error)) {
      throw new Error(`${messageOf(error)} The old passphrase still opens the vault.`, { cause: error });
    }
    // The same once more changes nothing, but for what is known of it.
    await send().catch((cause: unknown) => {
      throw new PassphraseError("unconfirmed", { cause });
    });
  }
}

const UNCERTAIN: readonly AccountErrorName[] = ["AccountTransportError", "AccountServerError", "AccountAnswerError"];

/** Whether the server may have done what a failed call asked for. */
function mayHaveArrived(error: unknown): boolean {
  return error instanceof AccountError && UNCERTAIN.includes(error.name) && error.code !== "storage_full";
}

export async function wrapVaultKey(
  key: Uint8Array,
  vaultId: string,
  passphrase: string,
  derive: DerivePasswordKey,
): Promise<VaultKeyWrapping> {
  const salt = crypto.getRandomValues(new Uint8Array(PASSWORD_SALT_BYTES));
  const kdfParamsJson = JSON.stringify(ARGON2ID_DEFAULTS);
  const wrappingKey = await derive({ password: passphrase, salt, params: ARGON2ID_DEFAULTS });
  try {
    const wrapped = await sealEnvelope(wrappingKey, key, bindingOf(vaultId, kdfParamsJson));
    return { wrappedVaultKeyB64: toBase64(wrapped), kdfParamsJson, saltB64: toBase64(salt) };
  } finally {
    wrappingKey.fill(0);
  }
}

async function keep(
  { secrets, derive }: VaultKeyPorts,
  vaultId: string,
  wrapping: VaultKeyWrapping,
  passphrase: string,
): Promise<void> {
  const key = await unwrapVaultKey(wrapping, vaultId, passphrase, derive);
  try {
    await secrets.put(VAULT_KEY_ENTRY + vaultId, key);
  } finally {
    key.fill(0);
  }
}

async function unwrapVaultKey(
  { wrappedVaultKeyB64, kdfParamsJson, saltB64 }: VaultKeyWrapping,
  vaultId: string,
  passphrase: string,
  derive: DerivePasswordKey,
): Promise<Uint8Array> {
  const wrappingKey = await derive({
    password: passphrase,
    salt: fromBase64(saltB64),
    params: readParameters(kdfParamsJson),
  });
  try {
    const key = await openEnvelope(wrappingKey, fromBase64(wrappedVaultKeyB64), bindingOf(vaultId, kdfParamsJson));
    if (key.length !== VAULT_KEY_BYTES) throw new RangeError("a vault's key has another length");
    return key;
  } catch (cause) {
    throw new PassphraseError("wrong", { cause });
  } finally {
    wrappingKey.fill(0);
  }
}

function readParameters(json: string): Argon2idParameters {
  let params: unknown = null;
  try {
    params = JSON.parse(json);
  } catch {
    // Refused below.
  }
  if (!isEnoughPasswordWork(params)) throw new PassphraseError("unsafe");
  return params;
}

/** The wrapped key opens only as what it is: this vault's, with this much work. */
function bindingOf(vaultId: string, kdfParamsJson: string): Uint8Array {
  return new TextEncoder().encode(`quimbel vault key\n${vaultId}\n${kdfParamsJson}`);
}

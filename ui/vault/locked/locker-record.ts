import { hmac } from "@noble/hashes/hmac.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import { fromBase64, toBase64 } from "../../../shared/base64";
import { canonicalJson } from "../../../shared/json/canonical-json";
import { asPlainObject, compareText, isPlainObject } from "../../../shared/json/values";
import { VAULT_CONFIG_FOLDER } from "../../note/registry-files";
import type { LockerKey } from "../../records/locked-notes/locked-note";
import {
  ARGON2ID_DEFAULTS,
  type Argon2idParameters,
  type DerivePasswordKey,
  isArgon2idParameters,
  PASSWORD_SALT_BYTES,
  passwordWork,
} from "../../records/locked-notes/password-derivation";
import { openEnvelope, sealEnvelope } from "../../records/locked-notes/sealed-envelope";

/** Travels with the vault: a password set on one device opens the notes on all of them. */
export const LOCKER_FOLDER = `${VAULT_CONFIG_FOLDER}/locker`;
const LOCKER_VERSION = 1;
const KEY_BYTES = 32;
/** No devices set so many passwords at the same time. */
const MAX_OTHERS = 7;
/** A password is tried on every key, and a folder of a stranger may hold any number: half a minute, not hours. */
const MAX_WORK = 64 * passwordWork(ARGON2ID_DEFAULTS);
/** A key's id is the name of its file, so it holds nothing that a file system could take otherwise. */
const KEY_ID = /^[0-9a-f]{8,64}$/;

interface SealedKey {
  readonly kdf: {
    readonly alg: "argon2id";
    readonly params: Argon2idParameters;
    readonly salt: string;
  };
  readonly wrappedKey: string;
}

/** A key of locked notes as the vault holds it: sealed under a password. */
export interface LockerRecord extends SealedKey {
  readonly version: number;
  readonly keyId: string;
  /** Tells the right key without a password, and nothing about it. */
  readonly check: string;
  /** The same key under the passwords that other devices have set at the same time. */
  readonly others?: readonly SealedKey[];
}

export interface RecordSealing {
  readonly derive: DerivePasswordKey;
  readonly params?: Argon2idParameters | undefined;
}

export class LockerError extends Error {
  override readonly name = "LockerError";
}

/** The file of a key; null for an id that no file can be named after. */
export function lockerRecordPath(keyId: string): string | null {
  return KEY_ID.test(keyId) ? `${LOCKER_FOLDER}/${keyId}.json` : null;
}

export function newLockerKey(): LockerKey {
  const random = (count: number) => crypto.getRandomValues(new Uint8Array(count));
  return { keyId: bytesToHex(random(16)), key: random(KEY_BYTES) };
}

export function parseLockerRecord(value: unknown): LockerRecord {
  if (!isPlainObject(value)) throw new LockerError("Locker file is not an object.");
  const { version, keyId, check, others } = value;
  if (typeof version !== "number" || typeof keyId !== "string" || keyId === "" || typeof check !== "string") {
    throw new LockerError("Locker file is malformed.");
  }
  const sealed = parseSealedKey(value);
  if (version > LOCKER_VERSION) throw new LockerError("Locker file was written by a newer version of Quimbel.");
  const sealedToo = Array.isArray(others) && { others: others.slice(0, MAX_OTHERS).map(parseSealedKey) };
  return { version, keyId, ...sealed, check, ...sealedToo };
}

function parseSealedKey(value: unknown): SealedKey {
  const { kdf, wrappedKey } = asPlainObject(value);
  const { alg, params, salt } = asPlainObject(kdf);
  const isSound =
    typeof wrappedKey === "string" && alg === "argon2id" && typeof salt === "string" && isArgon2idParameters(params);
  if (!isSound) throw new LockerError("Locker file is malformed.");
  try {
    fromBase64(salt);
    fromBase64(wrappedKey);
  } catch {
    throw new LockerError("Locker file is malformed.");
  }
  const { memMiB, iters, parallelism } = params;
  return { kdf: { alg, params: { memMiB, iters, parallelism }, salt }, wrappedKey };
}

const sealedKeysOf = (record: LockerRecord): readonly SealedKey[] => [record, ...(record.others ?? [])];

/**
 * Joins what two devices have made of one record. Where both have changed the password, each opens the notes until the
 * next change. One that either has replaced doesn't any more. Null where they don't hold the same key, or too many.
 */
export function joinLockerRecords(base: LockerRecord, ours: LockerRecord, theirs: LockerRecord): LockerRecord | null {
  const { version, keyId, check } = ours;
  if (theirs.version !== version || theirs.keyId !== keyId || theirs.check !== check) return null;
  const holds = (record: LockerRecord, { wrappedKey }: SealedKey) =>
    sealedKeysOf(record).some((sealed) => sealed.wrappedKey === wrappedKey);
  const [first, ...others] = [...sealedKeysOf(ours), ...sealedKeysOf(theirs).filter((sealed) => !holds(ours, sealed))]
    .filter((sealed) => !holds(base, sealed) || (holds(ours, sealed) && holds(theirs, sealed)))
    .sort((a, b) => compareText(a.wrappedKey, b.wrappedKey))
    .map(({ kdf, wrappedKey }) => ({ kdf, wrappedKey }));
  if (!first || others.length > MAX_OTHERS) return null;
  return { version, keyId, ...first, check, ...(others.length > 0 && { others }) };
}

export async function createLockerRecord(
  { keyId, key }: LockerKey,
  password: string,
  { derive, params = ARGON2ID_DEFAULTS }: RecordSealing,
): Promise<LockerRecord> {
  const salt = crypto.getRandomValues(new Uint8Array(PASSWORD_SALT_BYTES));
  const wrapping = await derive({ password, salt, params });
  try {
    const wrapped = await sealEnvelope(wrapping, key, boundTo(keyId, LOCKER_VERSION));
    return {
      version: LOCKER_VERSION,
      keyId,
      kdf: { alg: "argon2id", params: { ...params }, salt: toBase64(salt) },
      wrappedKey: toBase64(wrapped),
      check: checkOf(keyId, key),
    };
  } finally {
    wrapping.fill(0);
  }
}

/** The keys that a password opens, each as soon as it is open. Whoever gets one wipes it after use. */
export async function* openLockerRecords(
  records: Iterable<LockerRecord>,
  password: string,
  derive: DerivePasswordKey,
): AsyncGenerator<LockerKey> {
  const tries = [...records]
    .flatMap((record) =>
      sealedKeysOf(record).map((sealed) => ({ record, sealed, work: passwordWork(sealed.kdf.params) })),
    )
    .sort((a, b) => a.work - b.work);
  const opened = new Set<string>();
  let done = 0;
  for (const { record, sealed, work } of tries) {
    const { keyId } = record;
    if (opened.has(keyId)) continue;
    done += work;
    if (done > MAX_WORK) {
      if (opened.size > 0) return;
      throw new LockerError("This vault has more keys for locked notes than a password can be tried on.");
    }
    const key = await openSealedKey(record, sealed, password, derive);
    if (!key) continue;
    opened.add(keyId);
    yield { keyId, key };
  }
}

async function openSealedKey(
  { version, keyId }: LockerRecord,
  { kdf, wrappedKey }: SealedKey,
  password: string,
  derive: DerivePasswordKey,
): Promise<Uint8Array | null> {
  const wrapping = await derive({ password, salt: fromBase64(kdf.salt), params: kdf.params });
  try {
    return await openEnvelope(wrapping, fromBase64(wrappedKey), boundTo(keyId, version));
  } catch {
    return null;
  } finally {
    wrapping.fill(0);
  }
}

export function isKeyOf({ keyId, check }: LockerRecord, key: Uint8Array): boolean {
  return checkOf(keyId, key) === check;
}

function checkOf(keyId: string, key: Uint8Array): string {
  return bytesToHex(hmac(sha256, key, utf8ToBytes(`quimbel-locker:${keyId}`)));
}

function boundTo(keyId: string, version: number): Uint8Array {
  return utf8ToBytes(canonicalJson({ keyId, version }));
}

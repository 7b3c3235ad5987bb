import { isPlainObject, type PlainObject } from "../../../../shared/json/values";

export interface SecretBundleFormat {
  readonly version?: number;
  readonly versionKey?: string;
  /** Names the bundle where it is refused. */
  readonly description?: string;
}

/** A checked copy of a bundle of encrypted secrets; a new one when there is none yet. */
export function normalizeSecretBundle(value: unknown, format: SecretBundleFormat = {}): PlainObject {
  const { version = 1, versionKey = "__version", description = "Encrypted application secret bundle" } = format;
  if (value === undefined || value === null) return { [versionKey]: version };
  if (!isPlainObject(value)) throw new Error(`${description} must be an object`);
  const found = value[versionKey];
  if (found !== version) {
    throw new Error(`Unsupported ${description.toLowerCase()} version: ${found === undefined ? "missing" : found}`);
  }
  return { ...value };
}

const ENTRY_VERSION = 1;

export function secretEntry(ciphertext: string): PlainObject {
  return { version: ENTRY_VERSION, ciphertext };
}

/** The encrypted text of an entry, or null when it is none, or one of a later version. */
export function entryCiphertext(entry: unknown): string | null {
  if (!isPlainObject(entry) || entry["version"] !== ENTRY_VERSION) return null;
  return typeof entry["ciphertext"] === "string" ? entry["ciphertext"] : null;
}

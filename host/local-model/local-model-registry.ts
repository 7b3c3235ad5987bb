/*
 * Turns the registry of installed models into JSON text and back. Text that isn't JSON or carries
 * another schema number reads as `EMPTY_REGISTRY` instead of throwing. Otherwise each record has
 * to pass `isRecord` by itself. Writing stamps the same schema number that reading asks for.
 */
import type { InstallIntegrityRecord } from "../../shared/ai/local/integrity-policy";
import { isPlainObject } from "../../shared/json/values";

export const REGISTRY_SCHEMA = 1;

/** An installed file that is trusted. */
export interface RegistryRecord extends InstallIntegrityRecord {
  readonly id: string;
  /** The catalogue's release at the time. */
  readonly manifestVersion: string;
  /** In milliseconds since 1970. */
  readonly installedAt: number;
  readonly source: "catalogue" | "user";
  readonly licence: { readonly spdx: string; readonly confirmed: boolean };
}

export interface RegistryContents {
  readonly installed: Readonly<Record<string, RegistryRecord>>;
  /** Models whose installation was under way. */
  readonly pending: readonly string[];
}

/**
 * One object is handed out for each unreadable text, so it is frozen. Freezing is shallow, which
 * is why both inner values are frozen too.
 */
export const EMPTY_REGISTRY: RegistryContents = Object.freeze({
  installed: Object.freeze({}),
  pending: Object.freeze([]),
});

/** What can be read of a registry. Whatever is lost of it is found again by hashing the files. */
export function parseRegistry(text: string | null): RegistryContents {
  let stored: unknown;
  try {
    // Null and an empty text both become JSON `null`, which then fails the object check below.
    stored = JSON.parse(text || "null");
  } catch {
    return EMPTY_REGISTRY;
  }
  if (!isPlainObject(stored) || stored["schema"] !== REGISTRY_SCHEMA) return EMPTY_REGISTRY;
  const { installed, pending } = stored;
  // A damaged `installed` counts as no records, but `pending` is still read.
  const entries = isPlainObject(installed) ? Object.entries(installed) : [];
  // A record must also lie under its own id: one with id `a` under the key `b` is dropped.
  return {
    installed: Object.fromEntries(
      entries.filter((entry): entry is [string, RegistryRecord] => isRecord(entry[1]) && entry[1].id === entry[0]),
    ),
    pending: Array.isArray(pending) ? pending.filter((id) => typeof id === "string") : [],
  };
}

export function serializeRegistry({ installed, pending }: RegistryContents): string {
  return `${JSON.stringify({ schema: REGISTRY_SCHEMA, installed, pending }, null, 2)}\n`;
}

function isRecord(value: unknown): value is RegistryRecord {
  if (!isPlainObject(value)) return false;
  const { id, sha256, sizeBytes, mtimeMs, manifestVersion, installedAt, source, licence, verifiedByAppVersion } = value;
  // The size must be a whole number of bytes, while `mtimeMs` may have a fraction, such as 1.5.
  return (
    [id, manifestVersion, verifiedByAppVersion].every((text) => typeof text === "string") &&
    typeof sha256 === "string" &&
    /^[0-9a-f]{64}$/.test(sha256) &&
    Number.isSafeInteger(sizeBytes) &&
    (sizeBytes as number) >= 0 &&
    Number.isFinite(mtimeMs) &&
    typeof installedAt === "number" &&
    (source === "catalogue" || source === "user") &&
    isPlainObject(licence) &&
    typeof licence["spdx"] === "string" &&
    typeof licence["confirmed"] === "boolean"
  );
}

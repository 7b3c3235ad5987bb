/*
 * Reads, changes and writes the bundle that holds the sealed secrets of plug-ins, and refuses
 * whatever doesn't fit its closed format. Records pass through `parsePluginSecretRecord` both when
 * a bundle is decoded and when one is put in, so the same rules hold on both ways. Bundles are
 * never changed in place: a change returns a new map, which then has to be serialized to get
 * bytes. Problems are thrown as `PluginSecretsError`, whose code tells them apart. Nothing here
 * seals or opens a secret.
 */
import { utf8Length } from "../../../shared/fs/paths";
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { recordFrom } from "../../note/properties/plain-data";
import { PLUGIN_LIMITS } from "../plugin-api/limits";
import { isCanonicalPluginId, isSettingKey } from "../plugin-api/text-rules";

/** A secret of a plug-in as it lies in the vault: sealed, and for nobody but this plug-in and setting. */
export interface PluginSecretRecord {
  readonly version: 1;
  readonly pluginId: string;
  /** Of the setting that holds it. */
  readonly key: string;
  readonly purpose: "credential";
  readonly ciphertext: string;
}

/** The secrets of all plug-ins, by `pluginSecretKey`. */
export type PluginSecretBundle = ReadonlyMap<string, PluginSecretRecord>;

export class PluginSecretsError extends Error {
  override readonly name = "PluginSecretsError";

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

const { secretBundleBytes, secretBundleRecords, secretRecordBytes } = PLUGIN_LIMITS;
/**
 * `isRecord` demands exactly these names, so a new member of `PluginSecretRecord` must be added
 * here and to the copy that `parsePluginSecretRecord` builds, or records with it are refused.
 */
const MEMBERS = ["version", "pluginId", "key", "purpose", "ciphertext"];

/** The name of a record. No plug-in and no setting has a colon in its name. */
export function pluginSecretKey(pluginId: string, key: string): string {
  return `${pluginId}:${key}`;
}

/**
 * No bytes mean an empty bundle, but a file of white space is refused, since it isn't JSON. One
 * bad record makes the whole bundle fail.
 */
export function decodePluginSecretBundle(bytes: Uint8Array | null): PluginSecretBundle {
  if (!bytes || bytes.length === 0) return new Map();
  // Comes before decoding, so that nothing over the limit is parsed.
  assertBundleSize(bytes.length);
  let value: unknown;
  try {
    // Without `fatal`, malformed bytes would turn into replacement characters and could pass as
    // text.
    value = JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
  } catch {
    throw refusal("invalid-bundle", "Plugin secrets contain malformed UTF-8 or JSON.");
  }
  if (!isPlainObject(value)) throw refusal("invalid-bundle", "Plugin secrets must be a flat JSON object.");
  // Takes the version out first, so that what remains is records alone and the count below doesn't
  // include it.
  const { __version: version, ...records } = value;
  if (version !== 1) throw refusal("unsupported-version", "Plugin secret bundle version must be 1.");
  const entries = Object.entries(records);
  assertRecordCount(entries.length);
  return new Map(entries.map(([name, record]) => [name, parsePluginSecretRecord(name, record)]));
}

/** Puts a record into a bundle, or with null takes it out. */
export function setPluginSecretRecord(
  bundle: PluginSecretBundle,
  name: string,
  record: PluginSecretRecord | null,
): PluginSecretBundle {
  const next = new Map(bundle);
  if (record) next.set(name, parsePluginSecretRecord(name, record));
  else next.delete(name);
  // Counted after the change, so a full bundle still lets a record be replaced or taken out.
  assertRecordCount(next.size);
  return next;
}

export function serializePluginSecretBundle(bundle: PluginSecretBundle): Uint8Array<ArrayBuffer> {
  // Names of records contain a colon, so none can collide with `__version`.
  const text = JSON.stringify(recordFrom<unknown>([["__version", 1], ...bundle]), null, 2);
  const bytes = new TextEncoder().encode(`${text}\n`);
  // Measures the finished text, with its indentation and final line break, because that is what
  // decoding will measure again.
  assertBundleSize(bytes.length);
  return bytes;
}

/** Takes anything; what isn't exactly such a record under its own name is refused, plain text above all. */
export function parsePluginSecretRecord(name: string, value: unknown): PluginSecretRecord {
  if (!isRecord(value)) {
    throw refusal("invalid-record", "Plugin secret records must match the closed ciphertext-only v1 schema.");
  }
  const { pluginId, key, purpose, ciphertext } = value;
  // Ties a record to its place: one copied under the name of another plug-in or setting is
  // refused. It has to follow `isRecord`, which proves that both parts are valid names.
  if (name !== pluginSecretKey(pluginId, key)) {
    throw refusal("identity-mismatch", "Plugin secret record identity does not match its key.");
  }
  // A new object with a fixed order of members, so that later changes to the caller's object don't
  // reach the bundle.
  const record = Object.freeze({ version: 1, pluginId, key, purpose, ciphertext } as const);
  // Counts the compact JSON, without the indentation that the written bundle has.
  if (utf8Length(JSON.stringify(record)) > secretRecordBytes) {
    throw refusal("record-limit", `Encoded plugin secret records are limited to ${secretRecordBytes} bytes.`);
  }
  return record;
}

/**
 * Keys of an object are unique, so the right number of names, all of them in `MEMBERS`, means that
 * none is missing and none is extra. The ciphertext needs at least one character of the Base64 or
 * Base64url alphabet and may end in up to two equals signs.
 */
function isRecord(value: unknown): value is PluginSecretRecord & PlainObject {
  if (!isPlainObject(value)) return false;
  const names = Object.keys(value);
  return (
    names.length === MEMBERS.length &&
    names.every((member) => MEMBERS.includes(member)) &&
    value["version"] === 1 &&
    isCanonicalPluginId(value["pluginId"]) &&
    isSettingKey(value["key"]) &&
    value["purpose"] === "credential" &&
    typeof value["ciphertext"] === "string" &&
    /^[A-Za-z0-9+/_-]+={0,2}$/.test(value["ciphertext"])
  );
}

function assertRecordCount(count: number): void {
  if (count <= secretBundleRecords) return;
  throw refusal("record-count-limit", `Plugin secret bundles are limited to ${secretBundleRecords} records.`);
}

function assertBundleSize(bytes: number): void {
  if (bytes <= secretBundleBytes) return;
  throw refusal("bundle-limit", `Plugin secret bundles are limited to ${secretBundleBytes} bytes.`);
}

/**
 * Adds the prefix that all codes of this module share: "record-limit" becomes
 * "plugin-secrets.record-limit".
 */
function refusal(problem: string, message: string): PluginSecretsError {
  return new PluginSecretsError(`plugin-secrets.${problem}`, message);
}

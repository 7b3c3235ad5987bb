import { checkJsonBounds } from "../../../shared/json/bounds";
import { contentRevision } from "../../../shared/json/digest";
import { cloneJson, isPlainObject } from "../../../shared/json/values";
import { recordFrom } from "../../note/properties/plain-data";
import { PLUGIN_LIMITS } from "../plugin-api/limits";
import type { JsonValue } from "../plugin-api/shapes";
import { isBoundedText } from "../plugin-api/text-rules";

/** What a plug-in stores, by key: one such document lies in the vault, and one on this device. */
export type PluginStorageDocument = ReadonlyMap<string, JsonValue>;

/** A change of one key. Each may be in a list once. */
export type PluginStorageMutation =
  { readonly key: string; readonly value: JsonValue } | { readonly key: string; readonly delete: true };

/** What can be said of a document before it is removed. */
export interface PluginStorageInspection {
  /** Whether it holds anything that the plug-in has stored itself, or can't be read. */
  readonly present: boolean;
  /** Whether it holds what the person has chosen: settings, and the device that runs the jobs. */
  readonly choices: boolean;
  readonly keys: number;
  /** Whether jobs would begin from the start without it. */
  readonly checkpoints: boolean;
  /** Of exactly this content. A damaged document has one, too, or nobody could remove it. */
  readonly revision: string;
}

export class PluginStorageError extends Error {
  override readonly name = "PluginStorageError";

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

const SCHEMA = 1;
const MAX_KEYS = 1_000;
const MAX_BYTES = 1024 * 1024;
const MAX_KEY_CHARACTERS = 256;
const VALUE_BOUNDS = { maxBytes: MAX_BYTES, maxDepth: PLUGIN_LIMITS.viewStateDepth };

/** Keys that begin with this are the host's own: settings, checkpoints, and the device that runs jobs. */
export const HOST_STORAGE_PREFIX = "quimbel.";
export const CHECKPOINT_PREFIX = `${HOST_STORAGE_PREFIX}jobs.checkpoint.`;

const isChoice = (key: string) => key.startsWith(HOST_STORAGE_PREFIX) && !key.startsWith(CHECKPOINT_PREFIX);

/** An absent or blank file is an empty document. */
export function decodePluginStorageDocument(bytes: Uint8Array | null): PluginStorageDocument {
  if (!bytes || bytes.length === 0) return new Map();
  if (bytes.length > MAX_BYTES) throw tooLarge();
  let value: unknown;
  try {
    const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
    if (text.trim() === "") return new Map();
    value = JSON.parse(text);
  } catch {
    throw refusal("invalid-document", "Plugin storage contains malformed UTF-8 or JSON.");
  }
  return parsePluginStorageDocument(value);
}

export function encodePluginStorageDocument(document: PluginStorageDocument): Uint8Array<ArrayBuffer> {
  const bytes = new TextEncoder().encode(
    `${JSON.stringify(recordFrom([["__schema", SCHEMA], ...document]), null, 2)}\n`,
  );
  if (bytes.length > MAX_BYTES) throw tooLarge();
  return bytes;
}

export function parsePluginStorageDocument(value: unknown): PluginStorageDocument {
  if (!isPlainObject(value)) throw refusal("invalid-document", "Plugin storage must be a versioned flat JSON object.");
  const { __schema: schema, ...rest } = value;
  if (schema !== SCHEMA) throw refusal("unsupported-schema", `Plugin storage schema must be version ${SCHEMA}.`);
  const entries = Object.entries(rest);
  assertKeyCount(entries.length);
  return new Map(entries.map(([key, stored]) => [checkKey(key), checkValue(stored)]));
}

/** Changes a copy of the document: all of it or nothing. What is there already counts as no change. */
export function applyPluginStorageMutations(
  document: PluginStorageDocument,
  mutations: readonly PluginStorageMutation[],
): { readonly document: PluginStorageDocument; readonly changedKeys: readonly string[] } {
  const next = new Map(document);
  const seen = new Set<string>();
  const changedKeys: string[] = [];
  for (const mutation of mutations) {
    const key = checkKey(mutation.key);
    if (seen.has(key)) {
      throw refusal("duplicate-mutation", "A plugin storage update may mutate each key at most once.");
    }
    seen.add(key);
    if ("delete" in mutation) {
      if (next.delete(key)) changedKeys.push(key);
      continue;
    }
    const value = checkValue(mutation.value);
    if (next.has(key) && JSON.stringify(next.get(key)) === JSON.stringify(value)) continue;
    next.set(key, value);
    changedKeys.push(key);
  }
  assertKeyCount(next.size);
  return { document: next, changedKeys };
}

/** Tells what a stored document holds, also when nobody can read it any more. */
export function inspectPluginStorage(bytes: Uint8Array | null): PluginStorageInspection {
  const revision = contentRevision(bytes ?? "");
  try {
    const keys = [...decodePluginStorageDocument(bytes).keys()];
    return {
      present: keys.some((key) => !isChoice(key)),
      choices: keys.some(isChoice),
      keys: keys.length,
      checkpoints: keys.some((key) => key.startsWith(CHECKPOINT_PREFIX)),
      revision,
    };
  } catch {
    return { present: true, choices: false, keys: 0, checkpoints: false, revision };
  }
}

/** What the person has chosen, without what the plug-in has stored. Null if there is nothing, or nobody can read it. */
export function choicesInPluginStorage(bytes: Uint8Array | null): Uint8Array<ArrayBuffer> | null {
  try {
    const choices = [...decodePluginStorageDocument(bytes)].filter(([key]) => isChoice(key));
    return choices.length > 0 ? encodePluginStorageDocument(new Map(choices)) : null;
  } catch {
    return null;
  }
}

/** Refuses to remove what isn't what somebody has seen. */
export function assertReviewed(bytes: Uint8Array | null, revision: string): void {
  if (inspectPluginStorage(bytes).revision === revision) return;
  throw new PluginStorageError("plugin-data.review-stale", "Plugin data changed after the removal preview.");
}

function checkKey(key: unknown): string {
  if (isBoundedText(key, MAX_KEY_CHARACTERS) && key !== "__schema") return key;
  throw refusal("invalid-key", `Plugin storage keys are texts of 1 to ${MAX_KEY_CHARACTERS} characters.`);
}

function checkValue(value: unknown): JsonValue {
  if (checkJsonBounds(value, VALUE_BOUNDS).ok) return cloneJson(value) as JsonValue;
  throw refusal("invalid-value", "Plugin storage takes plain JSON values only.");
}

function assertKeyCount(count: number): void {
  if (count > MAX_KEYS) throw refusal("key-limit", `Plugin storage is limited to ${MAX_KEYS} keys.`);
}

function tooLarge(): PluginStorageError {
  return refusal("size-limit", `Plugin storage is limited to ${MAX_BYTES} serialized bytes.`);
}

function refusal(problem: string, message: string): PluginStorageError {
  return new PluginStorageError(`plugin-storage.${problem}`, message);
}

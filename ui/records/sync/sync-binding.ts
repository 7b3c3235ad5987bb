/*
 * Turns the stored value of a folder's binding into a typed binding or an error code, without
 * throwing for the shapes it refuses itself. `parseSyncBinding` sorts by version and kind, and
 * hands values that have neither to `parseLegacy`. Both let `pick` copy the checked fields into a
 * new object, which `found` then labels with its type. The field tables therefore decide what
 * survives the reading.
 */
import { filledTextUpTo, isPositive, isText, oneOf } from "../../../shared/account/checks";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { readServerAddress } from "../../../shared/account/server-address";
import { isPlainObject } from "../../../shared/json/values";

export interface PersonalSyncBinding {
  readonly version: 1;
  readonly kind: "personal";
  readonly vaultId: string;
  readonly serverUrl: string;
  readonly createdAt: string;
  /** False once the folder was disconnected. */
  readonly active: boolean;
  /** Names the folder's records on this device. */
  readonly localStateId?: string;
  /** The account whose vault it is, once the server has said so. */
  readonly accountUserId?: string;
  readonly disconnectedAt?: string;
}

/** A folder that holds what somebody else shares. */
export interface SharedWorkspaceBinding {
  readonly version: 1;
  readonly kind: "shared-workspace";
  readonly shareSpaceId: string;
  readonly originVaultId: string;
  readonly serverUrl: string;
  readonly localStateId: string;
  readonly role: "owner" | "editor" | "viewer";
  readonly keyGeneration: number;
  readonly active: boolean;
  readonly controlManifestGeneration: number;
  readonly createdAt: string;
  readonly accountUserId?: string;
  readonly disconnectedAt?: string;
}

export type SyncBinding = PersonalSyncBinding | SharedWorkspaceBinding;

export type SyncBindingErrorCode =
  | "malformed"
  | "old-version"
  | "future-version"
  | "unsupported-kind"
  /** Keys and tokens belong into the secret store. */
  | "forbidden-secret";

export type ParsedSyncBinding =
  | {
      readonly kind: "binding";
      readonly binding: SyncBinding;
      /** Written before bindings had versions. */
      readonly migration: "current" | "legacy-personal";
    }
  | { readonly kind: "error"; readonly code: SyncBindingErrorCode };

/**
 * Compared as exact names at the top level of the value, so case counts and nested objects aren't
 * searched.
 */
const SECRET_NAMES = [
  "accessToken",
  "key",
  "passphrase",
  "password",
  "privateKey",
  "refreshToken",
  "secret",
  "sessionToken",
  "shareKey",
  "token",
  "vaultKey",
  "wrappedKey",
];

const isName = filledTextUpTo(ACCOUNT_LIMITS.maxSubscribeFieldLength);
const isRole = oneOf("owner", "editor", "viewer");
/**
 * Serves as a test only: the address is kept as it was written, not in the form that
 * `readServerAddress` gives.
 */
const isAddress = (value: unknown) => isText(value) && readServerAddress(value) !== null;
const isFlag = (value: unknown) => typeof value === "boolean";

type FieldChecks = Readonly<Record<string, (value: unknown) => boolean>>;

const PERSONAL_FIELDS: FieldChecks = { vaultId: isName, serverUrl: isAddress, createdAt: isText, active: isFlag };
/**
 * Unlike in a personal binding, `localStateId` is required here. A field added to the interface
 * also needs an entry here or in the optional names given to `pick`, or else it is dropped on
 * reading.
 */
const SHARED_FIELDS: FieldChecks = {
  shareSpaceId: isName,
  originVaultId: isName,
  serverUrl: isAddress,
  localStateId: isName,
  role: isRole,
  keyGeneration: isPositive,
  active: isFlag,
  controlManifestGeneration: isPositive,
  createdAt: isText,
};

/** Reads what the file of a binding holds. What it doesn't know in a binding is left out. */
export function parseSyncBinding(value: unknown): ParsedSyncBinding {
  if (!isPlainObject(value)) return refused("malformed");
  const has = (name: string) => Object.hasOwn(value, name);
  // Only a value with neither name counts as legacy. With just one of them it is malformed, as the
  // check after the next line finds.
  if (!has("version") && !has("kind")) return parseLegacy(value);
  const { version, kind } = value;
  if (!has("version") || !has("kind") || !Number.isSafeInteger(version)) return refused("malformed");
  // By now the version is a safe integer: 1.5 was malformed, 0 is old and 2 is from the future.
  // The version is judged before the kind, so that a later version with a kind unknown here is
  // still reported as "future-version".
  if ((version as number) < 1) return refused("old-version");
  if ((version as number) > 1) return refused("future-version");
  if (kind !== "personal" && kind !== "shared-workspace") return refused("unsupported-kind");
  // The presence of such a name is enough, whatever its value. This comes before `pick`, which
  // would silently leave the name out and let the binding through.
  if (kind === "shared-workspace" && SECRET_NAMES.some(has)) return refused("forbidden-secret");
  const fields =
    kind === "personal"
      ? pick(value, PERSONAL_FIELDS, ["localStateId", "accountUserId", "disconnectedAt"])
      : pick(value, SHARED_FIELDS, ["accountUserId", "disconnectedAt"]);
  return fields ? found({ version: 1, kind, ...fields }, "current") : refused("malformed");
}

function parseLegacy(value: Readonly<Record<string, unknown>>): ParsedSyncBinding {
  // A value that names a share must not pass as a personal binding just because its version and
  // kind are absent.
  if (Object.hasOwn(value, "shareSpaceId") || Object.hasOwn(value, "originVaultId")) return refused("malformed");
  const { createdAt, active } = value;
  // The defaults go in before `pick`, which refuses a value that lacks a required field. They
  // follow the spread, so that they replace what was there. Only an exact false makes the binding
  // inactive; a missing `active` or a 0 gives true.
  const current = { ...value, createdAt: isText(createdAt) ? createdAt : "", active: active !== false };
  // `accountUserId` isn't among the optional names here, so a legacy value that has one loses it.
  const fields = pick(current, PERSONAL_FIELDS, ["localStateId", "disconnectedAt"]);
  return fields ? found({ version: 1, kind: "personal", ...fields }, "legacy-personal") : refused("malformed");
}

/** The fields in the order of the checks, with those of the optional texts that are there; null if any is wrong. */
function pick(
  value: Readonly<Record<string, unknown>>,
  checks: FieldChecks,
  optionalTexts: readonly string[],
): Record<string, unknown> | null {
  const fields: Record<string, unknown> = {};
  for (const [name, check] of Object.entries(checks)) {
    if (!Object.hasOwn(value, name) || !check(value[name])) return null;
    fields[name] = value[name];
  }
  for (const name of optionalTexts) {
    // An absent optional field is fine, but one that is present and no text, even undefined,
    // refuses the whole binding.
    if (!Object.hasOwn(value, name)) continue;
    if (!isText(value[name])) return null;
    fields[name] = value[name];
  }
  return fields;
}

/**
 * The cast checks nothing, so callers must pass only fields that came through `pick`, together
 * with the version and the kind.
 */
function found(fields: Record<string, unknown>, migration: "current" | "legacy-personal"): ParsedSyncBinding {
  return { kind: "binding", binding: fields as unknown as SyncBinding, migration };
}

function refused(code: SyncBindingErrorCode): ParsedSyncBinding {
  return { kind: "error", code };
}

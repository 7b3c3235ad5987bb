/*
 * Turns whatever was stored about a plug-in into a well-formed, deeply frozen record.
 * `readStateRecord` hands each part to a reader of its own, and these answer damaged values with
 * null or a default, so one bad part doesn't cost the others. The small checks at the end decide
 * what counts as text, a list or a count.
 */
import { asPlainObject, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { deepFreeze } from "../../note/properties/plain-data";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import { isSha256Revision } from "../../records/plugin-api/text-rules";
import type { ActiveSnapshot } from "../contracts/inventory";

/** Exactly what somebody approved. A package that differs in anything asks again. */
export interface ApprovedIdentity {
  readonly pluginId: string;
  readonly runtime: string;
  readonly version: string;
  readonly digest: string;
  /** Sorted, so that two lists can be compared. */
  readonly permissions: readonly string[];
}

export interface PublisherSignature {
  readonly publisherId: string;
  readonly publisherName: string;
  readonly publisherKeyId: string;
  readonly packageId: string;
  readonly archiveDigest: string;
}

/**
 * The publisher's members exist only under "package-signed-exact", so `kind` has to be checked
 * before they are read.
 */
export type PluginApproval = ApprovedIdentity & { readonly approvedAt: number } & (
    | { readonly kind: "native-exact" }
    | ({ readonly kind: "package-signed-exact" } & PublisherSignature)
  );

export interface PluginFailure {
  readonly code: string;
  readonly message: string;
  readonly at: number;
  /** How often the plug-in had been tried again by then. */
  readonly retry: number;
  /** Of the package that failed. Another one has done nothing yet. */
  readonly digest?: string;
  /** It had started, and failed later. */
  readonly hadStarted?: true;
}

/** What this device knows of one plug-in. */
export interface PluginStateRecord {
  readonly enabled: boolean;
  readonly retryCount: number;
  readonly approval?: PluginApproval;
  readonly failure?: PluginFailure;
  readonly activeSnapshot?: ActiveSnapshot;
}

/**
 * One frozen object serves everybody, so a change has to make a new record.
 */
export const DEFAULT_RECORD: PluginStateRecord = Object.freeze({ enabled: false, retryCount: 0 });
export const MAX_RETRIES = 1_000_000;

const FAILURE_CODE = "plugin-failed";

/** Reads a stored record. What is damaged is left out, so that the worst is a question asked again. */
export function readStateRecord(pluginId: string, value: unknown): PluginStateRecord {
  const stored = asPlainObject(value);
  // -1, 1.5 or a text become 0, and 2,000,000 becomes 1,000,000.
  const retryCount = isCount(stored["retryCount"]) ? Math.min(stored["retryCount"], MAX_RETRIES) : 0;
  const approval = readApproval(pluginId, stored["approval"]);
  const activeSnapshot = readActiveSnapshot(stored["activeSnapshot"]);
  const { failure } = stored;
  // Only a stored `true` enables a plug-in. Optional parts are spread in when there is something
  // to keep, so a part that is left out has no key at all.
  return deepFreeze({
    enabled: stored["enabled"] === true,
    retryCount,
    ...(approval && { approval }),
    ...(isPlainObject(failure) && { failure: readFailure(failure, retryCount) }),
    ...(activeSnapshot && { activeSnapshot }),
  });
}

function readApproval(pluginId: string, value: unknown): PluginApproval | null {
  const stored = asPlainObject(value);
  const { kind, runtime, version, digest, permissions, approvedAt } = stored;
  // All of the identity must hold, or the approval is dropped whole. A missing `kind` is accepted
  // and read as "native-exact".
  const isApproval =
    stored["pluginId"] === pluginId &&
    (kind === undefined || kind === "native-exact" || kind === "package-signed-exact") &&
    [runtime, version, digest].every((text) => typeof text === "string") &&
    isTextList(permissions) &&
    Number.isFinite(approvedAt);
  if (!isApproval) return null;
  // The checks above don't narrow the types, hence the cast. The permissions keep their stored
  // order, so they must have been sorted before they were written.
  const identity = { pluginId, runtime, version, digest, permissions, approvedAt } as ApprovedIdentity & {
    readonly approvedAt: number;
  };
  const { publisherId, publisherName, publisherKeyId, archiveDigest } = stored;
  const signature = { publisherId, publisherName, publisherKeyId, packageId: stored["packageId"], archiveDigest };
  return kind === "package-signed-exact" && isSignatureOf(pluginId, signature)
    ? { kind, ...identity, ...signature }
    : { kind: "native-exact", ...identity };
}

/**
 * Takes unknown values, so that it can narrow stored data. Texts that are empty or too long are
 * refused, not cut, and the signed package must bear the plug-in's own id.
 */
export function isSignatureOf(
  pluginId: string,
  signature: Readonly<Record<keyof PublisherSignature, unknown>>,
): signature is PublisherSignature {
  return (
    isText(signature.publisherId, 128) &&
    isText(signature.publisherName, 256) &&
    isText(signature.publisherKeyId, 128) &&
    signature.packageId === pluginId &&
    isSha256Revision(signature.archiveDigest)
  );
}

export function readFailure(failure: PlainObject, retryCount: number): PluginFailure {
  const { at, retry, digest } = failure;
  // Never refuses: a code that isn't text, or is empty, becomes "plugin-failed", a bad time
  // becomes 0, and a bad `retry` takes the record's count. A digest in the wrong form is left out.
  return {
    code: boundedText(failure["code"], PLUGIN_LIMITS.boundedErrorCodeCharacters) || FAILURE_CODE,
    message: boundedText(failure["message"], PLUGIN_LIMITS.boundedErrorMessageCharacters),
    at: Number.isFinite(at) ? Number(at) : 0,
    retry: isCount(retry) ? retry : retryCount,
    ...(isSha256Revision(digest) && { digest }),
    ...(failure["hadStarted"] === true && { hadStarted: true }),
  };
}

/**
 * Without a digest and a handle there is no snapshot. The other members fall back to empty values,
 * and the permissions are copied, so the result doesn't share the stored array.
 */
export function readActiveSnapshot(value: unknown): ActiveSnapshot | null {
  const { digest, handle, version, runtime, permissions } = asPlainObject(value);
  if (typeof digest !== "string" || typeof handle !== "string") return null;
  return {
    digest,
    handle,
    version: boundedText(version, 128),
    runtime: boundedText(runtime, 64),
    permissions: isTextList(permissions) ? [...permissions] : [],
  };
}

function boundedText(value: unknown, maxCharacters: number): string {
  return typeof value === "string" ? value.slice(0, maxCharacters) : "";
}

function isText(value: unknown, maxCharacters: number): value is string {
  return typeof value === "string" && value !== "" && value.length <= maxCharacters;
}

/**
 * One item that isn't text spoils the whole list, while an empty list passes.
 */
function isTextList(value: unknown): value is readonly string[] {
  return Array.isArray(value) && value.every((item) => typeof item === "string");
}

/**
 * 0 is a count. NaN, 1.5, -1 and 2 ** 53 are not.
 */
function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

import { utf8Length } from "../../../../shared/fs/paths";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";

const byLowerCase = (names: readonly string[]) => new Map(names.map((name) => [name.toLowerCase(), name]));

/** What plug-ins may say of a request. Everything else would change where it goes or who sends it. */
export const REQUEST_HEADERS: ReadonlyMap<string, string> = byLowerCase([
  ...["Accept", "Accept-Language", "Content-Language", "Content-Type"],
  ...["If-Match", "If-Modified-Since", "If-None-Match", "If-Unmodified-Since"],
  ...["API-Version", "Idempotency-Key", "Prefer", "Range", "X-API-Version", "X-Request-ID"],
]);

/** Headers in which services expect a secret. Only the host puts one there. */
export const CREDENTIAL_HEADERS: ReadonlyMap<string, string> = byLowerCase([
  ...["Authorization", "API-Key", "X-API-Key", "X-API-Token", "X-Access-Token", "X-Auth-Token"],
]);

const RESPONSE_HEADERS = new Set([
  ...["accept-ranges", "allow", "cache-control", "content-language", "content-length", "content-range", "content-type"],
  ...["date", "etag", "expires", "last-modified", "link", "location", "retry-after"],
  ...["ratelimit-limit", "ratelimit-remaining", "ratelimit-reset"],
  ...["x-ratelimit-limit", "x-ratelimit-remaining", "x-ratelimit-reset", "x-request-id", "x-total-count"],
]);

/** What a plug-in learns of an answer beside its body. */
export function filterResponseHeaders(headers: Readonly<Record<string, string>>): Readonly<Record<string, string>> {
  const entries = Object.entries(headers)
    .map(([name, value]) => [name.toLowerCase(), String(value)] as const)
    .filter(([name, value]) => RESPONSE_HEADERS.has(name) && utf8Length(value) <= PLUGIN_LIMITS.networkHeaderBytes);
  return Object.freeze(Object.fromEntries(entries));
}

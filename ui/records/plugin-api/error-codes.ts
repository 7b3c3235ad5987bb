/**
 * What a call can answer instead of a result, with the sentence that stands for it where a service said none, and
 * whether the same call may work later.
 */
export const PLUGIN_ERRORS = Object.freeze({
  "invalid-input": { message: "The plugin request is invalid.", retryable: false },
  "permission-denied": { message: "The plugin may not do this.", retryable: false },
  "picture-denied": {
    message: "A note may show a picture of the web only from a site to which the plugin has an approved connection.",
    retryable: false,
  },
  "not-found": { message: "What the plugin asked for was not found.", retryable: false },
  "cursor-invalid": { message: "The page of results is no longer available.", retryable: false },
  "size-limit": { message: "The plugin request is too large.", retryable: false },
  "result-too-large": { message: "The result is too large to be handed over.", retryable: false },
  "quota-exceeded": { message: "The plugin has too much open at once.", retryable: false },
  "rate-limit": { message: "The plugin asked too often.", retryable: true },
  conflict: { message: "Something else was changing at the same time.", retryable: true },
  timeout: { message: "The plugin request took too long.", retryable: true },
  cancelled: { message: "The plugin request was cancelled.", retryable: false },
  "workspace-unavailable": { message: "The vault of the plugin is no longer open.", retryable: true },
  "transport-unavailable": { message: "The address can't be reached from here.", retryable: false },
  internal: { message: "The plugin request failed.", retryable: false },
} as const);

/**
 * The type comes from the table's keys, so an entry added or removed there changes this union and
 * the guard below with it.
 */
export type PluginErrorCode = keyof typeof PLUGIN_ERRORS;

/**
 * Narrows a value of unknown origin to a code of the table. The match is exact: "conflict" passes,
 * "Conflict" and 7 do not.
 */
export function isPluginErrorCode(value: unknown): value is PluginErrorCode {
  // Only the table's own keys count; with the `in` operator, names inherited from Object.prototype
  // such as "toString" would pass as codes. The type test has to come first, because Object.hasOwn
  // turns its key into a string, and the list ["timeout"] would then pass as "timeout".
  return typeof value === "string" && Object.hasOwn(PLUGIN_ERRORS, value);
}

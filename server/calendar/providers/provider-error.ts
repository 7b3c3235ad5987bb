/** Why a provider's calendars couldn't be read. People find the code in their settings. */
export type ProviderErrorCode =
  /** The person has to sign in there again. */
  | "reauthorization-required"
  /** The calendar is listed, or was, and its events can't be read. */
  | "calendar_access_removed"
  | "provider-unavailable"
  | "provider-rate-limited"
  | "provider-answer-invalid"
  | "calendar-too-large"
  /** What changed since the last reading is no longer known there: all must be read anew. */
  | "cursor-gone";

const MESSAGES: Readonly<Record<ProviderErrorCode, string>> = {
  "reauthorization-required": "The calendar’s provider asks you to sign in again.",
  calendar_access_removed: "This calendar’s events can’t be read.",
  "provider-unavailable": "The calendar’s provider doesn’t answer just now.",
  "provider-rate-limited": "The calendar’s provider asks to wait a little.",
  "provider-answer-invalid": "The calendar’s provider gave an answer that can’t be used.",
  "calendar-too-large": "This calendar has more events than can be imported. Choose fewer days.",
  "cursor-gone": "The calendar has to be read anew.",
};

export class ProviderError extends Error {
  override readonly name = "ProviderError";

  constructor(
    readonly code: ProviderErrorCode,
    readonly retryAfterMs: number | null = null,
    options?: ErrorOptions,
  ) {
    super(MESSAGES[code], options);
  }
}

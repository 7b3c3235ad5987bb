/*
 * Gives failures of live plug-ins one shape: a code from a fixed list, a bounded message of one
 * line, and whether a retry makes sense. `toDto` turns the error into a frozen plain record, and
 * `toLivePluginEvaluatorError` makes an error of such a record again, or of anything else that was
 * thrown.
 */
import { isPlainObject } from "../../../shared/json/values";
import { isPluginErrorCode, type PluginErrorCode } from "../../records/plugin-api/error-codes";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";

/** What can go wrong with a live plug-in. */
export const LIVE_ERROR_CODES = Object.freeze([
  "live.capacity-active",
  "live.capacity-preview",
  "live.invalid-source",
  "live.forbidden-syntax",
  "live.unsupported-module",
  "live.wasm-load-failed",
  "live.activation-failed",
  "live.resource-limit",
  "live.timeout",
  "live.cancelled",
  "live.rpc-limit",
  "live.marshal-invalid",
  "live.worker-failed",
] as const);
export type LiveErrorCode = (typeof LIVE_ERROR_CODES)[number];

/** The error as it travels between the window and a worker. */
export interface LiveErrorRecord {
  readonly code: LiveErrorCode;
  readonly message: string;
  readonly retryable: boolean;
  readonly apiCode?: PluginErrorCode;
}

/** A live plug-in was refused, or failed. */
export class LivePluginEvaluatorError extends Error {
  override readonly name = "LivePluginEvaluatorError";
  readonly apiCode: PluginErrorCode | null;

  constructor(
    readonly code: LiveErrorCode,
    message: string,
    readonly retryable = false,
    apiCode: unknown = null,
  ) {
    super(boundedMessage(message));
    // An unknown code is dropped rather than passed on; `toDto` then leaves the field out.
    this.apiCode = isPluginErrorCode(apiCode) ? apiCode : null;
  }

  toDto(): LiveErrorRecord {
    const { code, message, retryable, apiCode } = this;
    return Object.freeze({ code, message, retryable, ...(apiCode && { apiCode }) });
  }
}

function boundedMessage(text: string): string {
  // Control characters, line breaks among them, become spaces, so a message of two lines reads as
  // one. Trimming comes before the cut, so blanks at the start use up none of the length.
  const oneLine = text.replace(/[\u0000-\u001f\u007f]/g, " ").trim();
  return oneLine.slice(0, PLUGIN_LIMITS.boundedErrorMessageCharacters);
}

/** Any failure as one of these. What isn't known stands behind `fallback`, without words of its own. */
export function toLivePluginEvaluatorError(
  error: unknown,
  fallback: LiveErrorCode = "live.activation-failed",
): LivePluginEvaluatorError {
  if (error instanceof LivePluginEvaluatorError) return error;
  const { code, message, retryable, apiCode } = (isPlainObject(error) || error instanceof Error ? error : {}) as {
    readonly [name: string]: unknown;
  };
  if (LIVE_ERROR_CODES.includes(code as LiveErrorCode)) {
    // Without an `apiCode` the live code itself is tried, which the constructor keeps only if it's
    // an API code too.
    return new LivePluginEvaluatorError(code as LiveErrorCode, String(message), retryable === true, apiCode ?? code);
  }
  const isInterpreter = fallback === "live.wasm-load-failed";
  const text = isInterpreter
    ? "The isolated JavaScript runtime could not be initialized."
    : "The live plugin could not be started.";
  // Of the failures worded here, only a failed load of the runtime counts as retryable.
  return new LivePluginEvaluatorError(fallback, text, isInterpreter);
}

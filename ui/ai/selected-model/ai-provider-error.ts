import type { LocalLlmErrorCode } from "../../../shared/ai/local/ports";

export type AiErrorKind = "network" | "auth" | "capability" | "provider" | "unavailable" | "rate-limit";

export interface AiProviderErrorDetails {
  readonly provider: string;
  readonly kind?: AiErrorKind;
  readonly status?: number;
  /** What the on-device engine calls it. */
  readonly code?: LocalLlmErrorCode;
  readonly cause?: unknown;
}

/** A request to a model that failed. Its message is for the person; being cancelled is an abort error instead. */
export class AiProviderError extends Error {
  override readonly name = "AiProviderError";
  readonly provider: string;
  readonly kind: AiErrorKind;
  readonly status: number | undefined;
  readonly code: LocalLlmErrorCode | undefined;

  constructor(message: string, { provider, kind = "provider", status, code, cause }: AiProviderErrorDetails) {
    super(message, cause === undefined ? undefined : { cause });
    this.provider = provider;
    this.kind = kind;
    this.status = status;
    this.code = code;
  }
}

export function kindOfStatus(status: number): AiErrorKind {
  if (status === 401 || status === 403) return "auth";
  if (status === 429) return "rate-limit";
  // 529 is "overloaded" with some providers.
  if (status === 408 || status >= 500) return "unavailable";
  return "provider";
}

/** Whether a request failed because it was cancelled. */
export function isAbortError(error: unknown): boolean {
  return error instanceof Error && error.name === "AbortError";
}

import type { AiProviderError } from "../../../ui/ai/selected-model";

/** What the person can do about a failed turn. */
export interface TurnFailure {
  readonly message: string;
  /** Asking once more may help, perhaps after the person has seen to the key, the account or the model. */
  readonly canRetry: boolean;
  readonly isMissingKey: boolean;
}

const TOO_LONG = /too long|context.{0,20}(?:length|window)|maximum.{0,20}tokens|token.{0,20}limit|exceeds? the max/i;

export function describeProviderFailure({ kind, status, message }: AiProviderError): TurnFailure {
  const isFull = status === 413 || (status === 400 && TOO_LONG.test(message));
  return {
    message: isFull
      ? `This conversation is full: the model can't read any more of it. Save it, or start a new one. (${message})`
      : message,
    canRetry: !isFull && (status !== undefined || kind === "network" || kind === "unavailable"),
    isMissingKey: kind === "auth",
  };
}

/*
 * Gives the checks of live plug-ins one kind of error, with a code beside its message, and a
 * shared test for members that an input may not have.
 */
import type { ToolInput } from "../../../ui/ai/assistant/contracts";
import type { LiveDiagnostic } from "../../../ui/ai/assistant/plugin-development";

/** A live plug-in can't be changed as the model wants it. */
export class LiveCustomizationError extends Error {
  override readonly name = "LiveCustomizationError";

  constructor(
    readonly code: string,
    message: string,
    readonly diagnostics: readonly LiveDiagnostic[] = [],
  ) {
    super(message);
  }
}

export function refusal(message: string): LiveCustomizationError {
  return new LiveCustomizationError("plugin-development.failed", message);
}

/**
 * Names only the first unknown member. Missing ones pass, so callers check those themselves.
 */
export function assertMembers(input: ToolInput, label: string, members: readonly string[]): void {
  const unknown = Object.keys(input).find((name) => !members.includes(name));
  if (unknown !== undefined) throw refusal(`${label} has the unknown member "${unknown}".`);
}

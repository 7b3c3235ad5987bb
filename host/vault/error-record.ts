import { type VaultErrorRecord, writeVaultErrorRecord } from "../../shared/bridge/vault-error";
import { messageOf } from "../../shared/error-message";
import { PathIdentityError } from "../../shared/fs/errors";

/** The error in the form in which it reaches the window. */
export function toChannelError(error: unknown): Error {
  return new Error(writeVaultErrorRecord(recordOf(error)));
}

export function recordOf(error: unknown): VaultErrorRecord {
  if (!(error instanceof Error)) return { name: "Error", message: String(error) };
  const { code } = error as { code?: unknown };
  // Whoever shows the error has words for people. The system's own end with absolute paths, which stay in the host.
  const message = typeof code === "string" ? messageOf(error).replace(/,? '.*$/s, "") : error.message;
  return {
    name: error.name,
    message,
    ...(typeof code === "string" && { code }),
    ...(error instanceof PathIdentityError && {
      identity: { operation: error.operation, requestedPath: error.requestedPath, actualPath: error.actualPath },
    }),
  };
}

/** The error as it was where the record was made. */
export function errorOf({ name, message, code, identity }: VaultErrorRecord): Error {
  if (identity) return new PathIdentityError({ ...identity, message });
  return Object.assign(new Error(message), { name, ...(code !== undefined && { code }) });
}

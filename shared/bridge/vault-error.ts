/**
 * How a failed vault call reaches the window. Only an error's message survives the way, so the host
 * writes the whole error into it as JSON behind a marker.
 */
export interface VaultErrorRecord {
  readonly name: string;
  readonly message: string;
  /** The system's code, for example "ENOSPC". */
  readonly code?: string;
  /** Of a `PathIdentityError`. */
  readonly identity?: {
    readonly operation: string;
    readonly requestedPath: string;
    readonly actualPath: string | null;
  };
}

const VAULT_ERROR_MARKER = "[quimbel-vault-error]";

export function writeVaultErrorRecord(record: VaultErrorRecord): string {
  return VAULT_ERROR_MARKER + JSON.stringify(record);
}

/** Finds the record in an error's message, wherever the transport has put it; `null` without one. */
export function readVaultErrorRecord(text: string): VaultErrorRecord | null {
  const start = text.indexOf(VAULT_ERROR_MARKER);
  if (start < 0) return null;
  let value: Partial<VaultErrorRecord> | null;
  try {
    value = JSON.parse(text.slice(start + VAULT_ERROR_MARKER.length));
  } catch {
    return null;
  }
  if (typeof value?.name !== "string" || typeof value.message !== "string") return null;
  const { name, message, code, identity } = value;
  return {
    name,
    message,
    ...(typeof code === "string" && { code }),
    ...(typeof identity?.operation === "string" && typeof identity.requestedPath === "string" && { identity }),
  };
}

import { encodeText } from "../../../shared/encode-text";
import { isPlainObject } from "../../../shared/json/values";
import { STATE_FOLDER } from "../../vault/data-layer/vault-files";

/** Never travels: it tells of the programs that have this very folder open. */
export const VAULT_LOCK_PATH = `${STATE_FOLDER}/vault-lock.json`;

/** Far more than a record has. */
export const MAX_LOCK_BYTES = 16 * 1024;

/** Which window syncs a folder, and with that has it to itself. Times are milliseconds since 1970. */
export interface VaultLockRecord {
  readonly ownerId: string;
  /** Stays when the window is reloaded. */
  readonly ownerSessionId?: string;
  /** Windows with the same one can tell whether the others are still there. */
  readonly ownerScopeId?: string;
  /** Names the owner to people. */
  readonly ownerLabel: string;
  readonly heldSince: number;
  /** 0 once the owner has let go. */
  readonly renewedAt: number;
}

export function encodeVaultLock(record: VaultLockRecord): Uint8Array {
  return encodeText(`${JSON.stringify(record)}\n`);
}

/** Null for whatever is no record. */
export function parseVaultLock(bytes: Uint8Array): VaultLockRecord | null {
  let value: unknown;
  try {
    value = JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    return null;
  }
  if (!isPlainObject(value)) return null;
  const { ownerId, ownerSessionId, ownerScopeId, ownerLabel, heldSince, renewedAt } = value;
  const isText = (given: unknown): given is string => typeof given === "string";
  const isOptional = (given: unknown): given is string | undefined => given === undefined || isText(given);
  if (!isText(ownerId) || !isText(ownerLabel) || !isOptional(ownerSessionId) || !isOptional(ownerScopeId)) return null;
  if (typeof heldSince !== "number" || typeof renewedAt !== "number") return null;
  return {
    ownerId,
    ...(ownerSessionId !== undefined && { ownerSessionId }),
    ...(ownerScopeId !== undefined && { ownerScopeId }),
    ownerLabel,
    heldSince,
    renewedAt,
  };
}

import type { VaultFileBridge } from "../../../shared/bridge/vault";
import { readVaultErrorRecord, type VaultErrorRecord } from "../../../shared/bridge/vault-error";
import { PathIdentityError } from "../../../shared/fs/errors";

const IDENTITY_OPERATIONS = new Set(["write", "rename", "rename-dir", "stat"]);

/** Names that callers know from the browser's own file access. */
const PLATFORM_ERRORS = new Set([
  "AbortError",
  "InvalidModificationError",
  "InvalidStateError",
  "NoModificationAllowedError",
  "NotAllowedError",
  "NotFoundError",
  "QuotaExceededError",
  "SecurityError",
  "TypeMismatchError",
]);

/** What the host said about a failed call; null when the failure came from elsewhere. */
export function decodeVaultIpcError(error: unknown): VaultErrorRecord | null {
  const message = typeof error === "string" ? error : (error as { message?: unknown } | null)?.message;
  const record = typeof message === "string" ? readVaultErrorRecord(message) : null;
  if (!record?.identity || IDENTITY_OPERATIONS.has(record.identity.operation)) return record;
  const { identity: _, ...rest } = record;
  return rest;
}

/** The error as a storage on this side would have raised it; a failure the host didn't describe stays as it is. */
export function rebuildVaultIpcError(error: unknown): unknown {
  const record = decodeVaultIpcError(error);
  if (!record) return error;
  const rebuilt = errorOf(record);
  // Platform errors inherit a number under this name, which plain assignment can't cover.
  if (record.code !== undefined) Object.defineProperty(rebuilt, "code", { value: record.code, enumerable: true });
  return rebuilt;
}

function errorOf({ name, message, identity }: VaultErrorRecord): Error {
  if (identity) return new PathIdentityError({ ...identity, message });
  if (PLATFORM_ERRORS.has(name)) return new DOMException(message, name);
  if (name === "TypeError") return new TypeError(message);
  if (name === "RangeError") return new RangeError(message);
  return Object.assign(new Error(message), { name });
}

/** The bridge with failures that read like those of any other storage. `onFailure` hears of each, too. */
export function wrapVaultBridge<Bridge extends VaultFileBridge>(
  bridge: Bridge,
  onFailure: (error: unknown) => void = () => {},
): Bridge {
  const wrapped: Record<string, unknown> = {};
  for (const [name, member] of Object.entries(bridge)) {
    if (typeof member !== "function") wrapped[name] = member;
    else if (name === "onWatchBatch") wrapped[name] = member.bind(bridge);
    else {
      wrapped[name] = (...args: unknown[]) =>
        explained(async () => member.apply(bridge, args)).catch((error: unknown) => {
          onFailure(error);
          throw error;
        });
    }
  }
  return wrapped as unknown as Bridge;
}

/** Asks the host, whose refusals then speak in their own words, without what the channel wraps around them. */
export async function explained<T>(ask: () => Promise<T>): Promise<T> {
  try {
    return await ask();
  } catch (error) {
    throw rebuildVaultIpcError(error);
  }
}

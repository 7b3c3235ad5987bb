import { PreimagePackError } from "./preimage";

/** How much the recovery of kept files does at a time, and how long it waits after a failure. */
export interface RecoveryLimits {
  readonly metadataPageSize: number;
  readonly maxStatusPackCount: number;
  readonly maxStatusItemCount: number;
  readonly maxScannedPacksPerSlice: number;
  readonly maxItemsPerSlice: number;
  readonly maxPayloadBytesPerSlice: number;
  readonly maxElapsedMsPerSlice: number;
  readonly maxConcurrency: number;
  readonly retryBaseMs: number;
  readonly retryMaxMs: number;
}

/** The defaults with the given values laid over them. Throws a `TypeError` for a value out of its bounds. */
export function normalizeRecoveryLimits(limits?: Partial<RecoveryLimits> | null): RecoveryLimits {
  const result: RecoveryLimits = { ...DEFAULTS, ...limits };
  for (const name of Object.keys(UPPER_BOUNDS) as (keyof RecoveryLimits)[]) {
    const value = result[name];
    if (!Number.isSafeInteger(value) || value < 1 || value > UPPER_BOUNDS[name]) {
      throw new TypeError(`Invalid sync preimage recovery limit: ${name}.`);
    }
  }
  if (result.retryBaseMs > result.retryMaxMs) throw new TypeError("Invalid sync preimage recovery retry limits.");
  return Object.freeze(result);
}

export interface RecoveryFailure {
  readonly code: "corrupt-record" | "lifecycle-changed" | "storage-failure";
  readonly retryable: boolean;
}

/** What a failure of the store of kept files means for their recovery. */
export function mapPackStoreFailure(error: unknown): RecoveryFailure {
  const code = error instanceof PreimagePackError ? error.code : null;
  if (code === "corrupt-storage") return { code: "corrupt-record", retryable: false };
  if (code === "transition-conflict") return { code: "lifecycle-changed", retryable: true };
  return { code: "storage-failure", retryable: true };
}

const UPPER_BOUNDS: RecoveryLimits = {
  metadataPageSize: 64,
  maxStatusPackCount: 16_384,
  maxStatusItemCount: 65_536,
  maxScannedPacksPerSlice: 16_384,
  maxItemsPerSlice: 64,
  maxPayloadBytesPerSlice: 8 * 1024 * 1024,
  maxElapsedMsPerSlice: 5_000,
  maxConcurrency: 4,
  retryBaseMs: 60_000,
  retryMaxMs: 300_000,
};

const DEFAULTS: RecoveryLimits = {
  ...UPPER_BOUNDS,
  maxItemsPerSlice: 32,
  maxElapsedMsPerSlice: 250,
  maxConcurrency: 2,
  retryBaseMs: 5_000,
};

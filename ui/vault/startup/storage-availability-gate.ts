import type { IVaultFs } from "../../../shared/fs/types";

/** Asks an unavailable storage again until it is back. */
export interface StorageAvailabilityGate {
  /** Arms the next question while the storage is temporarily unavailable. */
  schedule(): void;
  /** Asks at once, for example when the application comes to the foreground. */
  foreground(): Promise<void>;
  dispose(): void;
}

const RETRY_DELAYS_MS = [2_000, 5_000, 10_000, 30_000] as const;

export function createStorageAvailabilityGate(
  fs: Pick<IVaultFs, "storageAvailability" | "probeStorageAvailability">,
  onAvailable: () => void,
): StorageAvailabilityGate {
  let disposed = false;
  let attempt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let probing: Promise<void> | undefined;

  function schedule(): void {
    if (disposed || timer !== undefined || fs.storageAvailability?.().kind !== "temporarily-unavailable") return;
    const delay = RETRY_DELAYS_MS[Math.min(attempt, RETRY_DELAYS_MS.length - 1)];
    attempt += 1;
    timer = setTimeout(() => {
      timer = undefined;
      // A failed probe has already armed the next one.
      probe().catch(() => {});
    }, delay);
  }

  function probe(): Promise<void> {
    if (disposed) return Promise.resolve();
    probing ??= ask().finally(() => {
      probing = undefined;
    });
    return probing;
  }

  async function ask(): Promise<void> {
    try {
      const availability = await fs.probeStorageAvailability?.();
      if (disposed) return;
      if (availability?.kind !== "available") return schedule();
    } catch (error) {
      schedule();
      throw error;
    }
    clearTimeout(timer);
    timer = undefined;
    attempt = 0;
    onAvailable();
  }

  return {
    schedule,
    async foreground() {
      // Only the person can repair a storage that needs recovery.
      if (fs.storageAvailability?.().kind === "recovery-required") return;
      await probe();
    },
    dispose() {
      disposed = true;
      clearTimeout(timer);
    },
  };
}

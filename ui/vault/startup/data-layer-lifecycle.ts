import type { IVaultFs, StorageAvailability } from "../../../shared/fs/types";
import type { AppLifecycleRegistry } from "./app-lifecycle";
import type { ManagedDataLayer } from "./ports";

export interface DataLayerLifecyclePorts {
  readonly window: EventTarget;
  readonly lifecycle: Pick<AppLifecycleRegistry, "register">;
  /** Hears every change of the storage's availability. */
  onAvailability?(availability: StorageAvailability): void;
  /** Keeps asking a storage that went away until it is back. */
  scheduleStorageRecovery(fs: IVaultFs): void;
  /** Asks for a repair of the local records, where the storage can go away. */
  requestRepair(): void;
}

/** Lets the data layer rest, wake and end with the application. The answer undoes it. */
export function followAppLifecycle(data: ManagedDataLayer, fs: IVaultFs, ports: DataLayerLifecyclePorts): () => void {
  // The page can still be kept open at "beforeunload", and would go on without its data layer.
  const end = () => {
    data.shutdown().catch((error) => console.warn("The data layer did not end cleanly", error));
  };
  ports.window.addEventListener("pagehide", end);

  /** The application is in front again, and its storage isn't back yet. */
  let isStorageAwaited = false;
  const wake = async () => {
    isStorageAwaited = false;
    await data.resumeFromAppBackground();
    ports.requestRepair();
  };
  const stopListening = fs.onStorageAvailabilityChange?.((availability) => {
    ports.onAvailability?.(availability);
    if (availability.kind !== "available") ports.scheduleStorageRecovery(fs);
    else if (!isStorageAwaited) ports.requestRepair();
    else wake().catch((error) => console.warn("The data layer did not wake", error));
  });

  const unregister = ports.lifecycle.register({
    id: "vault-data-layer",
    order: 10,
    suspend() {
      isStorageAwaited = false;
      return data.suspendForAppBackground();
    },
    async resume() {
      const availability = await fs.probeStorageAvailability?.();
      if (!availability || availability.kind === "available") return wake();
      isStorageAwaited = true;
      ports.scheduleStorageRecovery(fs);
    },
  });

  return () => {
    ports.window.removeEventListener("pagehide", end);
    stopListening?.();
    unregister();
  };
}

const FIRST_INPUTS = ["click", "keydown", "touchstart", "pointerdown"] as const;

/**
 * Puts the full scan of the vault off until the person first does something, so that it never delays the
 * first screen. The answer takes it back.
 */
export function armDeferredScan(data: Pick<ManagedDataLayer, "triggerDeferredScan">, window: EventTarget): () => void {
  // Capturing hears the input even where a control keeps it to itself.
  const options = { passive: true, capture: true };
  const disarm = () => {
    for (const type of FIRST_INPUTS) window.removeEventListener(type, start, options);
  };
  const start = () => {
    disarm();
    data.triggerDeferredScan();
  };
  for (const type of FIRST_INPUTS) window.addEventListener(type, start, options);
  return disarm;
}

import type { StorageAvailability } from "../../../shared/fs/types";

/** Whether a storage can be used, as its adapter last heard. */
export class StorageHealth {
  private availability: StorageAvailability = { kind: "available" };
  private readonly listeners = new Set<(availability: StorageAvailability) => void>();
  private probing: Promise<StorageAvailability> | null = null;

  /** `ask` gives what the storage says now. */
  constructor(private readonly ask: () => Promise<StorageAvailability>) {}

  get current(): StorageAvailability {
    return this.availability;
  }

  /** Only another kind is news. */
  set(availability: StorageAvailability): StorageAvailability {
    if (availability.kind !== this.availability.kind) {
      this.availability = availability;
      for (const listener of [...this.listeners]) {
        try {
          listener(availability);
        } catch (error) {
          console.warn("A listener of the storage's state failed", error);
        }
      }
    }
    return this.availability;
  }

  /** Whoever asks while the storage is being asked shares the answer. */
  probe(): Promise<StorageAvailability> {
    this.probing ??= this.ask()
      .then((availability) => this.set(availability))
      .finally(() => {
        this.probing = null;
      });
    return this.probing;
  }

  onChange(listener: (availability: StorageAvailability) => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }
}

import { asPlainObject } from "../../../shared/json/values";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../../ui/vault/startup/device-keys";

const MOST_PINS = 5;
/** What was cooked with yesterday's dinner isn't in the way today. */
const KEPT_FOR_MS = 12 * 60 * 60 * 1000;

/** The recipes that are cooked side by side, as this device remembers them. */
export class PinStore {
  readonly most = MOST_PINS;

  constructor(
    private readonly store: DeviceStore,
    private readonly key: string,
    private readonly now: () => number = Date.now,
  ) {}

  read(): readonly string[] {
    try {
      const { ids, at } = asPlainObject(JSON.parse(readDeviceKey(this.store, this.key) ?? "null"));
      if (!Array.isArray(ids) || typeof at !== "number" || this.now() - at > KEPT_FOR_MS) return [];
      return ids.filter((id) => typeof id === "string").slice(0, MOST_PINS);
    } catch {
      return [];
    }
  }

  /** Where there is no more room, the first one goes. */
  add(pins: readonly string[], id: string): readonly string[] {
    return this.keep(pins.includes(id) ? pins : [...pins, id].slice(-MOST_PINS));
  }

  remove(pins: readonly string[], id: string): readonly string[] {
    return this.keep(pins.filter((pin) => pin !== id));
  }

  private keep(ids: readonly string[]): readonly string[] {
    writeDeviceKey(this.store, this.key, JSON.stringify({ ids, at: this.now() }));
    return ids;
  }
}

/*
 * Keeps the values in a map and clones them on the way in and out, so that changing an object
 * afterwards doesn't change what is stored.
 */
import type { AndroidDeviceStore } from "./android-device-store";

/** What a device keeps of its vaults, until the test ends. */
export function createMemoryAndroidStore(values: Readonly<Record<string, unknown>> = {}): AndroidDeviceStore {
  const stored = new Map(Object.entries(structuredClone(values)));
  return {
    get: async (key) => structuredClone(stored.get(key)),
    getAll: async (prefix) =>
      structuredClone([...stored].filter(([key]) => key.startsWith(prefix)).map(([, value]) => value)),
    async put(changed) {
      for (const [key, value] of Object.entries(structuredClone(changed))) {
        // A key given as undefined is removed, not kept with an empty value.
        if (value === undefined) stored.delete(key);
        else stored.set(key, value);
      }
    },
  };
}

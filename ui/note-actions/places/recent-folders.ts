import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";

const KEY = "quimbel:recent-folders";
const KEPT = 8;

/** The folders that were chosen last on this device, the latest first. All pickers share them. */
export class RecentFolders {
  constructor(private readonly store: DeviceStore = localStorage) {}

  list(): readonly string[] {
    try {
      const stored: unknown = JSON.parse(readDeviceKey(this.store, KEY) ?? "[]");
      return Array.isArray(stored) ? stored.filter((path): path is string => typeof path === "string") : [];
    } catch {
      return [];
    }
  }

  remember(path: string): void {
    const paths = [path, ...this.list().filter((other) => other !== path)];
    writeDeviceKey(this.store, KEY, JSON.stringify(paths.slice(0, KEPT)));
  }
}

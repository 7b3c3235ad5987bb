import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";

const KEY = "quimbel:starting-plugins";

export interface StartNotesOptions {
  readonly store?: DeviceStore;
  /** Whether the window before this one crashed or hung. */
  readonly failedBefore: boolean;
}

/**
 * Notes on the device which plug-ins are starting. One that loops takes the whole window with it, and would do so at
 * every start to come: after a window that failed, the plug-ins that were starting wait to be tried again.
 */
export class StartNotes {
  private readonly store: DeviceStore;
  private readonly suspects: Set<string>;
  private readonly starting = new Set<string>();

  constructor({ store = localStorage, failedBefore }: StartNotesOptions) {
    this.store = store;
    const noted = readDeviceKey(store, KEY);
    this.suspects = new Set(failedBefore && noted ? noted.split(" ") : []);
    writeDeviceKey(store, KEY, null);
  }

  /** Whether it may have been the reason. Asked once, since somebody who tries it again means it. */
  takeSuspect(pluginId: string): boolean {
    return this.suspects.delete(pluginId);
  }

  begin(pluginId: string): void {
    this.starting.add(pluginId);
    this.write();
  }

  end(pluginId: string): void {
    this.starting.delete(pluginId);
    this.write();
  }

  private write(): void {
    writeDeviceKey(this.store, KEY, this.starting.size > 0 ? [...this.starting].join(" ") : null);
  }
}

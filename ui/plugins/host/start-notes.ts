import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";

const KEY = "quimbel:starting-plugins";

/**
 * Notes on the device which plug-ins are starting. One that loops takes the whole window with it, and would do so at
 * every start to come: those that were starting when a window ended without a word wait to be tried again.
 */
export class StartNotes {
  private readonly suspects: Set<string>;
  private readonly starting = new Set<string>();

  constructor(private readonly store: DeviceStore = localStorage) {
    this.suspects = new Set(readDeviceKey(store, KEY)?.split(" "));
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

  /** To be called when the window closes in order: whatever starts by then only takes its time. */
  endAll(): void {
    this.starting.clear();
    this.write();
  }

  private write(): void {
    writeDeviceKey(this.store, KEY, this.starting.size > 0 ? [...this.starting].join(" ") : null);
  }
}

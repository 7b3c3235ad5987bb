import { type DeviceStore, readDeviceKey, SYNC_UPDATES_KEY, writeDeviceKey } from "../vault/startup/device-keys";

/** Whether this device sends only what changed of long notes. Both ways of sending get along with each other. */
export function sendsUpdates(store: DeviceStore = localStorage): boolean {
  return readDeviceKey(store, SYNC_UPDATES_KEY) === "on";
}

export function chooseUpdates(isOn: boolean, store: DeviceStore = localStorage): void {
  writeDeviceKey(store, SYNC_UPDATES_KEY, isOn ? "on" : null);
}

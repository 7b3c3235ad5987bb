/*
 * Keeps one device's locking settings as a single JSON text under one key. Reads and writes both
 * pass through `normalize`, so callers get whole minutes within the limits, whatever was stored. A
 * write also leaves its result in `unstored`, which a read falls back on when the store gives no
 * text or text that doesn't parse.
 */
import { isPlainObject } from "../../../shared/json/values";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";

/** When this device closes its locked notes by itself. */
export interface LockedNotesSettings {
  /** Minutes without a key or a touch. */
  readonly idleMinutes: number;
  /** Minutes that the window may be out of sight. */
  readonly backgroundMinutes: number;
  readonly lockOnClose: boolean;
}

export const MIN_IDLE_MINUTES = 1;
export const MAX_IDLE_MINUTES = 1440;
export const MIN_BACKGROUND_MINUTES = 0;
export const MAX_BACKGROUND_MINUTES = 1440;

const KEY = "quimbel-locked-notes-settings";

/** Stands in for a store that takes nothing. */
let unstored: unknown = null;

export function getLockedNotesSettings(store: DeviceStore = localStorage): LockedNotesSettings {
  const text = readDeviceKey(store, KEY);
  try {
    return normalize(text === null ? unstored : JSON.parse(text));
  } catch {
    return normalize(unstored);
  }
}

export function setLockedNotesSettings(
  changes: Partial<LockedNotesSettings>,
  store: DeviceStore = localStorage,
): LockedNotesSettings {
  // A change given as undefined still overwrites the current value, and `normalize` then puts the
  // usual one in its place.
  const settings = normalize({ ...getLockedNotesSettings(store), ...changes });
  writeDeviceKey(store, KEY, JSON.stringify(settings));
  unstored = settings;
  return settings;
}

function normalize(stored: unknown): LockedNotesSettings {
  const { idleMinutes, backgroundMinutes, lockOnClose } = isPlainObject(stored) ? stored : {};
  return {
    idleMinutes: minutes(idleMinutes, 10, MIN_IDLE_MINUTES, MAX_IDLE_MINUTES),
    backgroundMinutes: minutes(backgroundMinutes, 1, MIN_BACKGROUND_MINUTES, MAX_BACKGROUND_MINUTES),
    lockOnClose: lockOnClose === true,
  };
}

function minutes(value: unknown, usual: number, least: number, most: number): number {
  // Null and booleans count as numbers: null becomes 0, which is then raised to `least`.
  // Undefined, objects and blank strings give `usual`.
  const isNumber = value === null || ["number", "boolean"].includes(typeof value);
  const number = isNumber || (typeof value === "string" && value.trim() !== "") ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? Math.min(Math.max(Math.round(number), least), most) : usual;
}

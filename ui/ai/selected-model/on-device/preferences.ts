import { isPlainObject } from "../../../../shared/json/values";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../../vault/startup/device-keys";

const PREFERENCES_KEY = "quimbel-on-device-models";
const IDLE_UNLOAD_MINUTES_DEFAULT = 10;
/** A day, the longest that the engine accepts. */
export const IDLE_UNLOAD_MINUTES_MAX = 1440;
const MINUTE_MS = 60_000;

export type WatchedPreference = "enabled" | "idleUnloadMinutes";

interface StoredPreferences {
  readonly enabled?: boolean;
  readonly idleUnloadMinutes?: number;
  readonly model?: string;
  /** By model id, in milliseconds since 1970. */
  readonly lastUsed?: Readonly<Record<string, number>>;
}

/** What this device wants of models that run on it. Other devices have preferences of their own. */
export class OnDevicePreferences {
  private readonly listeners = new Set<(changed: WatchedPreference) => void>();

  constructor(private readonly store: () => DeviceStore = () => localStorage) {}

  /** Off until the user wants such a model: turning it on is what offers the download. */
  get enabled(): boolean {
    return this.read().enabled === true;
  }

  setEnabled(enabled: boolean): void {
    this.change({ enabled }, "enabled");
  }

  /** How long a model stays loaded that nobody uses. 0 keeps it. */
  get idleUnloadMinutes(): number {
    const { idleUnloadMinutes: minutes } = this.read();
    return typeof minutes === "number" && Number.isFinite(minutes)
      ? wholeMinutes(minutes)
      : IDLE_UNLOAD_MINUTES_DEFAULT;
  }

  get idleUnloadMs(): number {
    return this.idleUnloadMinutes * MINUTE_MS;
  }

  setIdleUnloadMinutes(minutes: number): void {
    this.change({ idleUnloadMinutes: wholeMinutes(minutes) }, "idleUnloadMinutes");
  }

  /** The model that the user chose among the installed ones. */
  get modelChoice(): string | null {
    return this.read().model || null;
  }

  setModelChoice(model: string): void {
    this.change({ model });
  }

  lastUsed(model: string): number | null {
    return this.read().lastUsed?.[model] ?? null;
  }

  recordUse(model: string, now = Date.now()): void {
    this.change({ lastUsed: { ...this.read().lastUsed, [model]: now } });
  }

  /** The model is deleted. */
  forget(model: string): void {
    const { [model]: _, ...lastUsed } = this.read().lastUsed ?? {};
    this.change({ lastUsed, ...(this.modelChoice === model && { model: "" }) });
  }

  onChange(listener: (changed: WatchedPreference) => void): () => void {
    const entry = (changed: WatchedPreference) => listener(changed);
    this.listeners.add(entry);
    return () => this.listeners.delete(entry);
  }

  private read(): StoredPreferences {
    try {
      const stored: unknown = JSON.parse(readDeviceKey(this.store(), PREFERENCES_KEY) ?? "{}");
      return isPlainObject(stored) ? stored : {};
    } catch {
      return {};
    }
  }

  private change(changes: StoredPreferences, watched?: WatchedPreference): void {
    writeDeviceKey(this.store(), PREFERENCES_KEY, JSON.stringify({ ...this.read(), ...changes }));
    if (watched) for (const listener of [...this.listeners]) listener(watched);
  }
}

function wholeMinutes(minutes: number): number {
  return Math.min(IDLE_UNLOAD_MINUTES_MAX, Math.max(0, Math.round(minutes)));
}

export const onDevicePreferences = new OnDevicePreferences();

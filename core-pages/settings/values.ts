import type { AppSettings, Patch } from "../../ui/vault/settings/app-settings";
import { appSettings, settingsReader } from "../../ui/vault/settings/settings";

let isWriting = false;

/** Whether the change that is being told comes from a control of Settings, which shows it already. */
export function isOwnChange(): boolean {
  return isWriting;
}

export function asOwnChange<T>(change: () => T): T {
  isWriting = true;
  try {
    return change();
  } finally {
    isWriting = false;
  }
}

export function changeSettings(patch: Patch<AppSettings>): void {
  asOwnChange(() => appSettings.updateSettings(patch));
}

/** The value at a dotted path, such as "general.weekStart". */
export function readSetting<T = string>(path: string): T {
  return appSettings.getSettingByPath(path) as T;
}

/** Changes one value and keeps all others. */
export function writeSetting(path: string, value: unknown): void {
  asOwnChange(() => settingsReader.set(path, value));
}

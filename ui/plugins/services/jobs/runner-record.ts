import { isPlainObject } from "../../../../shared/json/values";
import type { IStateStore } from "../../../platform/state-store";

/** Which device runs the jobs of a plug-in. It lies in the vault, so that all devices know. */
export interface PluginJobRunnerRecord {
  readonly version: 1;
  readonly deviceId: string;
  readonly label: string;
  readonly updatedAt: string;
}

const MAX_ID_CHARACTERS = 256;
const MAX_LABEL_CHARACTERS = 128;

/** Null for anything that is no such record: another version of the application may have written it. */
export function readRunnerRecord(value: unknown): PluginJobRunnerRecord | null {
  if (!isPlainObject(value) || value["version"] !== 1) return null;
  const { deviceId, label, updatedAt } = value;
  if (!isTextWithin(deviceId, MAX_ID_CHARACTERS) || !isTextWithin(label, MAX_LABEL_CHARACTERS)) return null;
  const time = typeof updatedAt === "string" ? Date.parse(updatedAt) : Number.NaN;
  if (Number.isNaN(time)) return null;
  return Object.freeze({
    version: 1,
    deviceId,
    label: label.replace(/[\p{C}\p{Z}]+/gu, " ").trim() || "Another device",
    updatedAt: new Date(time).toISOString(),
  });
}

function isTextWithin(value: unknown, maxCharacters: number): value is string {
  return typeof value === "string" && value.length > 0 && value.length <= maxCharacters;
}

/**
 * What this device knows of itself: that it was chosen. A folder that was copied to another computer brings the record
 * along, but not this.
 */
export class PluginJobRunnerStore {
  constructor(private readonly stateStore: IStateStore) {}

  async get(vaultIdentity: string, pluginId: string): Promise<boolean> {
    const value = await this.stateStore.get(vaultIdentity, keyOf(pluginId));
    return isPlainObject(value) && value["version"] === 1 && value["enabled"] === true;
  }

  async set(vaultIdentity: string, pluginId: string, enabled: boolean): Promise<void> {
    if (enabled) await this.stateStore.put(vaultIdentity, keyOf(pluginId), { version: 1, enabled: true });
    else await this.stateStore.delete(vaultIdentity, keyOf(pluginId));
  }
}

function keyOf(pluginId: string): string {
  return `plugin-job-runner:${pluginId}`;
}

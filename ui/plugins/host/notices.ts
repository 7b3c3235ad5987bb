import type { ToastOptions } from "../../shell/kit/toast";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import type { PluginCandidate, PluginInventory } from "../contracts/inventory";

export interface PluginNoticePorts {
  readonly store: DeviceStore;
  showToast(options: ToastOptions): void;
  /** Whether the person is where it can be seen anyway. */
  isSeen(): boolean;
  openDetails(pluginId: string): void;
}

/** Updates of which the person has heard, by their digests. */
const KEY = "quimbel:announced-plugin-updates";
const MAX_REMEMBERED = 50;

/** Tells of what needs the person: an update that waits for them, and a plug-in that no longer runs. */
export class PluginNotices {
  private before = new Map<string, PluginCandidate["status"]>();

  constructor(private readonly ports: PluginNoticePorts) {}

  hear({ candidates }: PluginInventory): void {
    const { before } = this;
    this.before = new Map(candidates.map(({ directoryName, status }) => [directoryName, status]));
    for (const candidate of candidates) {
      const { directoryName, status, activeSnapshot, digest } = candidate;
      const isNew = before.has(directoryName) && before.get(directoryName) !== status;
      if (status === "failed" && isNew) this.tell(candidate, "failed and was stopped", "Show");
      if (status === "approval-required" && activeSnapshot && digest) this.tellOfUpdate(candidate, digest);
    }
  }

  private tellOfUpdate(candidate: PluginCandidate, digest: string): void {
    const { store } = this.ports;
    const announced = (readDeviceKey(store, KEY) ?? "").split(" ");
    if (announced.includes(digest)) return;
    if (!this.tell(candidate, "has changed and needs your OK to update", "Review")) return;
    writeDeviceKey(store, KEY, [digest, ...announced].slice(0, MAX_REMEMBERED).join(" "));
  }

  /** Whether it was said. */
  private tell({ id, name }: PluginCandidate, what: string, label: string): boolean {
    const { isSeen, showToast, openDetails } = this.ports;
    if (id === undefined || isSeen()) return false;
    showToast({
      message: `“${name ?? id}” ${what}.`,
      action: { label, onClick: () => openDetails(id) },
      duration: 0,
    });
    return true;
  }
}

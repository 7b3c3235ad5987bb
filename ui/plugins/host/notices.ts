import type { ToastOptions } from "../../kit/toast";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import type { PluginCandidate, PluginInventory } from "../contracts/inventory";
import type { PluginTimers } from "./timers";

export interface PluginNoticePorts {
  readonly store: DeviceStore;
  /** The answer takes the toast away. */
  showToast(options: ToastOptions): () => void;
  /** Whether the person is where it can be seen anyway. */
  isSeen(): boolean;
  openDetails(pluginId: string): void;
  readonly timers: PluginTimers;
}

/** Updates of which the person has heard, by their digests. */
const KEY = "quimbel:announced-plugin-updates";
const MAX_REMEMBERED = 50;
/** Who has just made the update with the assistant approves it at once. */
const UPDATE_DELAY_MS = 2_000;

/** An update that waits for the person. */
interface WaitingUpdate {
  readonly digest: string;
  /** Takes away what is said of it. */
  hide(): void;
  /** It waits no longer: nothing more is said of it. */
  end(): void;
}

/** Tells of what needs the person: an update that waits for them, and a plug-in that no longer runs. */
export class PluginNotices {
  /** At what each plug-in failed, as far as it did. */
  private before = new Map<string, PluginCandidate["failedAt"]>();
  private readonly updates = new Map<string, WaitingUpdate>();
  /** What takes away that a plug-in failed. */
  private readonly failures = new Map<string, () => void>();

  constructor(private readonly ports: PluginNoticePorts) {}

  hear({ candidates }: PluginInventory): void {
    const { before } = this;
    this.before = new Map(candidates.map(({ directoryName, failedAt }) => [directoryName, failedAt]));
    const waiting = new Map<string, PluginCandidate>();
    for (const candidate of candidates) {
      const { directoryName, status, activeSnapshot, digest, failedAt } = candidate;
      if (failedAt && before.has(directoryName) && !before.get(directoryName)) {
        const what = failedAt === "work" ? "was stopped by an error" : "couldn’t start";
        const takeAway = this.tell(candidate, what, "Show");
        if (takeAway) this.failures.set(directoryName, takeAway);
      }
      const isUpdate = activeSnapshot !== undefined || failedAt !== undefined;
      if (status === "approval-required" && isUpdate && digest) waiting.set(directoryName, candidate);
    }
    for (const [name, takeAway] of this.failures) {
      if (this.before.get(name)) continue;
      takeAway();
      this.failures.delete(name);
    }
    for (const [name, { digest, end }] of this.updates) {
      if (waiting.get(name)?.digest === digest) continue;
      end();
      this.updates.delete(name);
    }
    for (const [name, candidate] of waiting) {
      if (!this.updates.has(name)) this.updates.set(name, this.tellOfUpdate(candidate, candidate.digest!));
    }
    // The person went there by themselves.
    if (this.ports.isSeen()) for (const update of this.updates.values()) update.hide();
  }

  private tellOfUpdate(candidate: PluginCandidate, digest: string): WaitingUpdate {
    const { store, timers } = this.ports;
    let takeAway: (() => void) | null = null;
    const timer = timers.setTimeout(() => {
      const announced = (readDeviceKey(store, KEY) ?? "").split(" ");
      if (announced.includes(digest)) return;
      takeAway = this.tell(candidate, "has changed and needs your OK to update", "Review");
      if (takeAway) writeDeviceKey(store, KEY, [digest, ...announced].slice(0, MAX_REMEMBERED).join(" "));
    }, UPDATE_DELAY_MS);
    const hide = () => takeAway?.();
    return {
      digest,
      hide,
      end() {
        timers.clearTimeout(timer);
        hide();
      },
    };
  }

  /** Null where it needn't be said. */
  private tell({ id, name }: PluginCandidate, what: string, label: string): (() => void) | null {
    const { isSeen, showToast, openDetails } = this.ports;
    if (id === undefined || isSeen()) return null;
    return showToast({
      message: `“${name ?? id}” ${what}.`,
      action: { label, onClick: () => openDetails(id) },
      duration: 0,
    });
  }
}

import { asPlainObject } from "../../shared/json/values";
import {
  ACTIVE_VAULT_KEY,
  type DeviceStore,
  IMPORT_RUNS_KEY_PREFIX,
  readDeviceKey,
  writeDeviceKey,
} from "../../ui/vault/startup/device-keys";

export type RunOutcome = "applied" | "partial" | "cancelled" | "failed";

const LABELS: Readonly<Record<RunOutcome, string>> = {
  applied: "Applied",
  partial: "Partially applied",
  cancelled: "Cancelled",
  failed: "Failed",
};

/** When each routine has changed notes last, on this device. */
export class LastRuns {
  constructor(private readonly store: DeviceStore) {}

  describe(routineId: string): string {
    const { outcome, finishedAt } = asPlainObject(this.read()[routineId]);
    if (typeof finishedAt !== "string" || !Object.hasOwn(LABELS, String(outcome))) return "Not run on this device yet";
    const time = new Date(finishedAt).toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" });
    return `${LABELS[outcome as RunOutcome]} · ${time}`;
  }

  record(routineId: string, outcome: RunOutcome): void {
    const run = { outcome, finishedAt: new Date().toISOString() };
    writeDeviceKey(this.store, this.key, JSON.stringify({ ...this.read(), [routineId]: run }));
  }

  private read(): Readonly<Record<string, unknown>> {
    try {
      return asPlainObject(JSON.parse(readDeviceKey(this.store, this.key) ?? "{}"));
    } catch {
      return {};
    }
  }

  private get key(): string {
    return IMPORT_RUNS_KEY_PREFIX + (readDeviceKey(this.store, ACTIVE_VAULT_KEY) ?? "");
  }
}

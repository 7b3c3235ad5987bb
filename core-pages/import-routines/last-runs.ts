import { asPlainObject } from "../../shared/json/values";
import type { ImportRoutineRunRecord } from "../../ui/import-jobs/records";
import {
  ACTIVE_VAULT_KEY,
  type DeviceStore,
  IMPORT_RUNS_KEY_PREFIX,
  readDeviceKey,
  writeDeviceKey,
} from "../../ui/vault/startup/device-keys";
import { OUTCOME_LABELS } from "./automation";

export type RunOutcome = "applied" | "partial" | "cancelled" | "failed";

/** When each routine has run last on this device, by somebody's hand or by itself. */
export class LastRuns {
  constructor(private readonly store: DeviceStore) {}

  describe(routineId: string, ownRun: ImportRoutineRunRecord | null = null): string {
    const byHand = asPlainObject(this.read()[routineId]);
    const isOwnLater = ownRun !== null && ownRun.finishedAt > String(byHand["finishedAt"] ?? "");
    const { outcome, finishedAt } = isOwnLater ? ownRun : byHand;
    if (typeof finishedAt !== "string" || !Object.hasOwn(OUTCOME_LABELS, String(outcome))) {
      return "Not run on this device yet";
    }
    const time = new Date(finishedAt).toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" });
    return `${OUTCOME_LABELS[outcome as RunOutcome]} · ${time}`;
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

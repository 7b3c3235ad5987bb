/*
 * Keeps the last run by hand of each routine in the device store, as one JSON object under a key
 * of the active vault, and puts a routine's latest run into words. Runs that a routine made by
 * itself are not written here: the caller hands in their record, and the later of the two is
 * described.
 */
import { countOf } from "../../shared/count-of";
import { asPlainObject } from "../../shared/json/values";
import type { ImportRoutineRunRecord } from "../../ui/import-jobs/records";
import {
  type DeviceStore,
  IMPORT_RUNS_KEY_PREFIX,
  readDeviceKey,
  writeDeviceKey,
} from "../../ui/vault/startup/device-keys";
import { activeVaultKey } from "../../ui/vault/startup/page-vault";
import { OUTCOME_LABELS } from "./automation";

/** What nobody has seen happen: the notes that a run has changed, the rows that it left out, and why it failed. */
function describeResult({ counts, error }: ImportRoutineRunRecord): readonly string[] {
  const { proposed, updated, created, withheld, unwritten, leftOut } = counts;
  // The error comes first, and a count of zero becomes an empty text that the filter drops:
  // updated 3 and leftOut 1, with no error, give two texts.
  return [
    error?.message ?? "",
    proposed > 0 ? `${countOf(proposed, "change")} to look at` : "",
    updated > 0 ? `${countOf(updated, "note")} updated` : "",
    created > 0 ? `${countOf(created, "note")} created` : "",
    withheld > 0
      ? `${countOf(withheld, "shared note")} not changed, as the table is private. Run it by hand to decide`
      : "",
    unwritten > 0 ? `${countOf(unwritten, "change")} not made` : "",
    leftOut > 0 ? `${countOf(leftOut, "row")} left out. Run it by hand to see why` : "",
  ].filter((text) => text !== "");
}

export type RunOutcome = "applied" | "partial" | "cancelled" | "failed";

/** When each routine has run last on this device, by somebody's hand or by itself. */
export class LastRuns {
  constructor(private readonly store: DeviceStore) {}

  describe(routineId: string, ownRun: ImportRoutineRunRecord | null = null): string {
    const byHand = asPlainObject(this.read()[routineId]);
    // `record` writes ISO times in UTC, which sort as text in the order of time. Without a stored
    // run the empty string stands in, and any time is later than that; on a tie the run by hand is
    // shown.
    const isOwnLater = ownRun !== null && ownRun.finishedAt > String(byHand["finishedAt"] ?? "");
    const { outcome, finishedAt } = isOwnLater ? ownRun : byHand;
    const details = isOwnLater ? describeResult(ownRun) : [];
    // Stored JSON may hold anything. `hasOwn` also turns away names that an object inherits, such
    // as “toString”, so the cast below holds.
    if (typeof finishedAt !== "string" || !Object.hasOwn(OUTCOME_LABELS, String(outcome))) {
      return "Not run on this device yet";
    }
    const time = new Date(finishedAt).toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" });
    return [OUTCOME_LABELS[outcome as RunOutcome], time, ...details].join(" · ");
  }

  record(routineId: string, outcome: RunOutcome): void {
    const run = { outcome, finishedAt: new Date().toISOString() };
    // All runs share one value, so the others are read and written back along with this one.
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
    // Asked anew at each use, so that reading and writing follow the vault that is active then.
    return IMPORT_RUNS_KEY_PREFIX + activeVaultKey();
  }
}

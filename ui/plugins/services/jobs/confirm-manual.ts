import { showConfirmDialog } from "../../../kit/dialogs";
import type { ManualJobRequest } from "./job-queue";

/** Asks whether a job may run before everything has arrived that it may need. */
export function confirmManualJob({ title }: ManualJobRequest): Promise<boolean> {
  return showConfirmDialog({
    heading: `Run ${title} with stale or offline data?`,
    message:
      "Initial remote catch-up or encrypted plugin-secret migration is not complete. Running now may use stale data or repeat provider/note effects. Continue only if this job uses provider idempotency keys or checkpoints and conditional note writes.",
    confirmText: "Run on this device",
    cancelText: "Cancel",
    danger: true,
    careful: true,
  });
}

import { showConfirmDialog } from "../../../kit/dialogs";
import type { ManualJobRequest } from "./job-queue";

/** Asks whether a job may run before everything has arrived that it may need. */
export function confirmManualJob({ title }: ManualJobRequest): Promise<boolean> {
  return showConfirmDialog({
    heading: `Run “${title}” now?`,
    message:
      "This device doesn’t have everything from your other devices yet. The plugin may work with older notes, or do again what another device has done already.",
    confirmText: "Run on this device",
    cancelText: "Cancel",
    danger: true,
    careful: true,
  });
}

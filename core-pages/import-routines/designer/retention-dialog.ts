/*
 * Asks for confirmation before lower limits remove older property values, and offers an export of
 * them inside the same dialog. Nothing is deleted here: the answer goes back to the caller as a
 * boolean. The export is optional and doesn't affect the answer, and its progress or failure is
 * told in the status line.
 */
import { countOf } from "../../../shared/count-of";
import { failureMessage } from "../../../shared/error-message";
import { exportBinaryFile } from "../../../ui/import/file-export";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton } from "../../../ui/kit/controls";
import { showConfirmDialog } from "../../../ui/kit/dialogs";
import type { RetentionPreview } from "../../../ui/records/audit/retention";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import type { RetentionChange } from "../draft/draft";
import { fileNameOfRoutine } from "../routine-file-name";

/** Asks before older values of properties go for good, and offers to take them along. */
export function confirmRetention(
  data: Pick<VaultDataLayer, "exportPropertyAuditHistory">,
  { eventsToPrune, affectedNotes, complete }: RetentionPreview,
  changes: readonly RetentionChange[],
  routineName: string,
): Promise<boolean> {
  const status = buildElement("p", { class: "kit-field-hint", role: "status" });
  const download = createButton({
    label: "Export property history first",
    onClick: async () => {
      // Keeps a second click from starting another export while this one runs. The `finally` below
      // enables the button again after a failure too, so the export can be retried.
      download.disabled = true;
      status.textContent = "Preparing bounded export…";
      try {
        // Several changes may share a policy, and each policy is asked for once: a, b, a becomes
        // a, b.
        const policyIds = [...new Set(changes.map(({ policyId }) => policyId))];
        // `Response` gathers the export into one buffer, so the whole history is in memory before
        // the file is written.
        const history = await new Response(data.exportPropertyAuditHistory(policyIds)).arrayBuffer();
        const filename = fileNameOfRoutine(routineName, "-property-history.csv");
        const outcome = await exportBinaryFile({ filename, mimeType: "text/csv", bytes: new Uint8Array(history) });
        status.textContent =
          outcome === "saved" ? "Export downloaded. You can now confirm the reduction." : "Nothing was exported.";
      } catch (error) {
        status.textContent = failureMessage("Export failed. Retention has not been changed.", error);
      } finally {
        download.disabled = false;
      }
    },
  });
  // An incomplete preview stopped short of a full count, so its number is a lower bound. The text
  // then says "or more" and leaves out the number of notes.
  const versions = complete
    ? `${countOf(eventsToPrune, "earlier value")} of ${countOf(affectedNotes, "note")} will be deleted for good.`
    : `${countOf(eventsToPrune, "earlier value")} or more will be deleted for good.`;
  return showConfirmDialog({
    heading: "Reduce retained property history?",
    message: "Saving these lower limits permanently removes complete older property values.",
    bodyNode: buildElement(
      "div",
      { class: "import-retention" },
      buildElement("p", { text: versions }),
      buildElement("p", {
        text: "A higher limit later doesn't bring them back. The earlier texts of your notes stay.",
      }),
      download,
      status,
    ),
    confirmText: "Save and reduce history",
    cancelText: "Keep current settings",
    danger: true,
    width: 560,
  });
}

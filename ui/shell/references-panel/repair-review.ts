/*
 * Builds the notice for one recovery record: a status line, a shortened list of the moves and the
 * buttons that deal with them. Both buttons hand their work to `run`, which awaits a port call and
 * then the caller's `refresh`, so the notice never removes or redraws itself. A record in the
 * "prepared" stage offers no retry, and finishing by hand asks for confirmation first.
 */
import { countOf } from "../../../shared/count-of";
import { messageOf } from "../../../shared/error-message";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { showConfirmDialog } from "../../kit/dialogs";
import type { ReferenceRecoveryRecord } from "../../vault/references/recovery-record";
import type { ReferencesPanelPorts } from "./ports";

const MOVES_SHOWN = 10;

/** Shows what a move has left undone, with what can be done about it. */
export function createRepairReview(
  record: ReferenceRecoveryRecord,
  ports: ReferencesPanelPorts,
  refresh: () => Promise<void>,
): HTMLElement {
  const { stage, failures, plans, moves } = record;
  const isPrepared = stage === "prepared";
  // The count uses the plans when there are no failures: 0 failures and 3 plans give 3 files.
  const message = buildElement("p", {
    role: "status",
    text: isPrepared
      ? "Quimbel was interrupted while it moved these files. Look whether they are where they should be, and whether links still lead to them."
      : `After a move, links in ${countOf(failures.length || plans.length, "file")} may still lead to the old place.`,
  });
  const list = moves.slice(0, MOVES_SHOWN).map(({ from, to }) => `${from} → ${to}`);
  // With 12 moves, ten are listed and the ellipsis stands for the other two. Exactly ten get none.
  const ending = moves.length > MOVES_SHOWN ? "…" : "";

  // The button is disabled while the work runs, so a second press can't start it again. `refresh`
  // follows only when the work succeeded. An error from either of them replaces the status text,
  // and the button can then be used again.
  const run = async (button: HTMLButtonElement, work: () => Promise<void>) => {
    button.disabled = true;
    try {
      await work();
      await refresh();
    } catch (error) {
      message.textContent = messageOf(error);
    } finally {
      button.disabled = false;
    }
  };
  const retry = createButton({
    label: "Retry reference repair",
    small: true,
    onClick: () => run(retry, () => ports.retryFileReferenceRepair()),
  });
  const finish = createButton({
    label: "Finish manual review",
    small: true,
    // `run` starts after the confirmation, so cancelling leaves the button, the message and the
    // record untouched.
    onClick: async () => {
      if (await confirmReview()) await run(finish, () => ports.dismissFileReferenceRepair(record.id));
    },
  });
  return buildElement("div", { class: "kit-notice kit-notice--warning file-references-notice" }, [
    message,
    buildElement("p", { class: "file-references-moves", text: `${list.join("; ")}${ending}` }),
    buildElement("div", { class: "file-references-actions" }, !isPrepared && retry, finish),
  ]);
}

function confirmReview(): Promise<boolean> {
  return showConfirmDialog({
    heading: "Finish manual review?",
    message: "Files can be moved again then. Links that still lead to an old place stay as they are.",
    confirmText: "Archive repair record",
    cancelText: "Cancel",
  });
}

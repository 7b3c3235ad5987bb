/*
 * Puts an import routine's automation into words and builds the buttons that change it on this
 * device. The controls keep no state of their own: a press calls the jobs controller, and the
 * subscription to that controller redraws texts and buttons from the routine's current status.
 * Both buttons share one wrapper that blocks a second press while the first is still at work and
 * reports a failure in a toast.
 */
import { failureMessage } from "../../shared/error-message";
import type { ImportRoutine } from "../../ui/import/routines/routine";
import type { ImportRoutineJobsController } from "../../ui/import-jobs/jobs-controller";
import type { ImportJobOutcome, ImportJobPause, ImportRoutineJobStatus } from "../../ui/import-jobs/records";
import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { showToast } from "../../ui/kit/toast";

export const OUTCOME_LABELS: Readonly<Record<ImportJobOutcome, string>> = {
  preview: "Preview refreshed",
  "folder-missing": "Nothing imported: the folder for new notes is gone or renamed. Edit the routine",
  applied: "Done",
  partial: "Partially applied",
  timeout: "Timed out",
  cancelled: "Cancelled",
  failed: "Failed",
};

/**
 * The record type demands a text for each pause, so a new member of ImportJobPause doesn't compile
 * until it is worded here.
 */
const PAUSES: Readonly<Record<ImportJobPause, string>> = {
  "vault-not-ready": "Waiting for vault",
  "app-suspended": "Paused while app is hidden",
  "source-unavailable": "Source unavailable",
  "preview-only": "Watching for preview",
  "approval-required": "Approval required",
  "runner-not-designated": "Runner device required",
  "runner-taken-over": "Another runner selected",
  "initial-catch-up": "Waiting for initial sync",
};

/** What a routine does by itself, in a few words. */
export function automationLabel({ automation }: ImportRoutine, status: ImportRoutineJobStatus | null): string {
  // The order matters: a routine that doesn't watch its source is manual whatever its status says,
  // and a null status means that the device's state isn't known yet, so the answer comes from the
  // routine's own settings.
  if (!automation.watchSource) return "Manual";
  if (!status) return automation.autoApply ? "Checking automation" : "Watching for preview";
  const { running, automationPausedReason: pause } = status;
  // A run can go on while writing is paused. It is then described as a refreshed preview, because
  // nothing is being applied.
  if (running) return pause ? "Refreshing preview" : "Applying automatically";
  return pause ? PAUSES[pause] : "Automatic apply ready";
}

/** What a routine that writes by itself may do on this device. It follows the routine's status until the signal. */
export function createAutomationControls(
  { id }: ImportRoutine,
  jobs: ImportRoutineJobsController,
  signal: AbortSignal,
): HTMLElement {
  const runner = buildElement("p");
  const hint = buildElement("p", {
    class: "kit-field-hint",
    text: "Its file has to be in the vault before it can run by itself.",
  });
  const approval = createAction(async () => {
    // The status is read at the press and not taken from the last drawing, so the button acts on
    // what holds now.
    if (jobs.status(id)?.approved) jobs.revokeAutoApply(id);
    else await jobs.approveAutoApply(id);
  });
  const device = createAction(async () => {
    if (jobs.status(id)?.localRunner) await jobs.releaseRunner(id);
    else await jobs.designateRunner(id);
  });
  const controls = buildElement("div", { class: "import-card-actions" }, approval, device);
  const show = () => {
    const status = jobs.status(id);
    controls.hidden = !status;
    // The hint shows only for a known status that isn't watching; while the status is still
    // unknown, the line above says so instead.
    hint.hidden = !status || status.watching;
    if (!status) {
      runner.textContent = "Checking this device’s local automation state…";
      return;
    }
    const { approved, watching, localRunner, expectedRunner } = status;
    runner.textContent = localRunner
      ? "This device is the designated runner."
      : expectedRunner
        ? `“${expectedRunner.label}” runs it.`
        : "No runner device is designated.";
    approval.textContent = approved ? "Revoke automatic approval" : "Approve automatic writes";
    // Approval can be given only while the routine is watching, but it can be revoked at any time.
    approval.disabled = !approved && !watching;
    device.textContent = localRunner
      ? "Release this device"
      : expectedRunner
        ? "Take over on this device"
        : "Use this device";
  };
  // The first call fills in the button labels, which createAction leaves empty.
  show();
  // What subscribe returns serves as the abort listener, so the abort ends the updates.
  signal.addEventListener("abort", jobs.subscribe(show));
  return buildElement(
    "section",
    { class: "import-automation", "aria-label": "Automatic import controls" },
    runner,
    hint,
    controls,
  );
}

/** A button that does one thing at a time. It keeps the focus meanwhile. */
function createAction(act: () => Promise<void>): HTMLButtonElement {
  const button = createButton({
    label: "",
    small: true,
    async onClick() {
      // aria-disabled doesn't stop clicks as the disabled attribute would, so a second press has
      // to be turned away here. In return the button can keep the focus while it waits.
      if (button.getAttribute("aria-disabled") === "true") return;
      button.setAttribute("aria-disabled", "true");
      try {
        await act();
      } catch (error) {
        showToast({ message: failureMessage("The automation setting could not be changed.", error) });
      } finally {
        // This also runs after a failure, so the button can be pressed again.
        button.removeAttribute("aria-disabled");
      }
    },
  });
  return button;
}

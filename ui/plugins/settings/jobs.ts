/*
 * Builds the settings section for the background jobs of one plug-in: a row for the device that
 * runs them and a row for each job. Presses go to the jobs controller, and its inspections come
 * back through one subscription that rewrites the texts and buttons in place. The rows are made
 * once, from the jobs known at the start. Failures of any row's action share one line at the end
 * of the section.
 */
import { failureMessage } from "../../../shared/error-message";
import { createButton } from "../../kit/controls";
import { createSettingsRow, createSettingsSection, createSettingsStatus } from "../../kit/settings/controls";
import type { PluginJobStatus } from "../../records/plugin-api/method-values";
import type { JobPause, PluginJobInspection } from "../services/jobs/job-records";
import type { PluginJobsController } from "../services/jobs/jobs-controller";
import { formatVersionTime } from "./revisions";

export interface JobsPorts {
  readonly pluginId: string;
  readonly jobs: PluginJobsController;
  readonly signal: AbortSignal;
}

/**
 * Typed over the whole of JobPause, so a new reason does not compile until it has a text here.
 */
const PAUSES: Readonly<Record<JobPause, string>> = {
  capacity: "Waits for other jobs to end.",
  "app-suspended": "Paused while app is hidden.",
  "vault-not-ready": "Waiting for vault.",
  "approval-required": "Waits until all its network connections are approved.",
  "runner-not-designated": "Choose the device that runs it.",
  "runner-taken-over": "Runs on another device.",
  "initial-catch-up": "Waiting for initial sync.",
  "plugin-secret-migration": "Waits until the secrets have moved into the vault.",
  "invalid-trigger-setting": "Waits for a setting that is missing or wrong.",
};

const OUTCOMES: Readonly<Record<NonNullable<PluginJobStatus["lastRun"]>["outcome"], string>> = {
  running: "Runs now",
  success: "Ran",
  failed: "Failed",
  timeout: "Took too long",
  cancelled: "Was stopped",
};

/** The background jobs of a running plug-in: how they are doing, and which device runs them. */
export function createJobs({ pluginId, jobs, signal }: JobsPorts): HTMLElement {
  const problem = createSettingsStatus();
  problem.classList.add("plugin-setting-problem");
  const createRow = (title: string, state: string, run: () => Promise<unknown>) => {
    // Clears the old problem first, so that a message left from an earlier press is not taken for
    // the result of this one.
    const press = async () => {
      problem.textContent = "";
      await run().catch((error: unknown) => {
        problem.textContent = failureMessage("This could not be done.", error);
      });
    };
    return new StateRow(title, state, () => void press());
  };
  const { runner, statuses } = jobs.inspect(pluginId);
  // Inspects again on each call instead of using the runner read above, so a press releases or
  // designates according to what holds at that moment.
  const isHere = () => isRunnerHere(jobs.inspect(pluginId).runner);
  const device = createRow("Device", describeRunner(runner), () =>
    isHere() ? jobs.releaseRunner(pluginId) : jobs.designateRunner(pluginId),
  );
  const rows = new Map(
    statuses.map((status) => [
      status.localId,
      createRow(status.title, describeJob(status), () => jobs.runManual(pluginId, status.localId)),
    ]),
  );
  // Subscribers also hear of other plug-ins, whose inspections are dropped here. A job that has no
  // row, because it was not there at the start, is passed over.
  const show = (inspection: PluginJobInspection) => {
    if (inspection.pluginId !== pluginId) return;
    device.show(describeRunner(inspection.runner), isHere() ? "Release this device" : "Use this device");
    // The choice of a device matters only for jobs with side effects. Without them the row stays
    // as an explanation and its button is hidden.
    device.button.hidden = !inspection.runner?.sideEffecting;
    for (const status of inspection.statuses) {
      const row = rows.get(status.localId);
      row?.show(describeJob(status), "Run now");
      // Not disabled, which would take the focus from whoever has just pressed it.
      row?.button.setAttribute("aria-disabled", String(status.running));
    }
  };
  // The buttons are created with empty labels, so this first call has to come before the section
  // is returned.
  show(jobs.inspect(pluginId));
  const subscription = jobs.subscribe(show);
  // The signal ends the subscription. Otherwise the controller would go on updating rows that have
  // left the page.
  signal.addEventListener("abort", () => subscription.dispose());
  const elements = [device, ...rows.values()].map(({ element }) => element);
  return createSettingsSection("Background jobs", ...elements, problem);
}

/** A row that says how something is doing, with the button for it. */
class StateRow {
  readonly element: HTMLElement;
  readonly button: HTMLButtonElement;

  constructor(title: string, state: string, onClick: () => void) {
    this.button = createButton({ label: "", small: true, onClick });
    this.element = createSettingsRow(title, state, this.button);
  }

  show(state: string, label: string): void {
    // Relies on createSettingsRow having made an element with this class; without one this line
    // throws.
    this.element.querySelector(".settings-label-desc")!.textContent = state;
    this.button.textContent = label;
  }
}

function isRunnerHere(runner: PluginJobInspection["runner"]): boolean {
  // Both must hold: this device has a local runner, and the expected runner is this device. If
  // only the second does, describeRunner gives the device's label instead.
  return Boolean(runner?.localRunner && runner.expectedRunner?.isThisDevice);
}

function describeRunner(runner: PluginJobInspection["runner"]): string {
  if (!runner?.sideEffecting) return "Jobs run on each of your devices while Quimbel’s window can be seen.";
  const { expectedRunner } = runner;
  const device = isRunnerHere(runner)
    ? "It is this one."
    : expectedRunner
      ? `It is “${expectedRunner.label}”.`
      : "None is chosen yet.";
  return `Only one of your devices runs these jobs by itself, while Quimbel’s window can be seen there. ${device}`;
}

function describeJob({ pausedReason, lastRun }: PluginJobStatus): string {
  // A run that has not finished has no time, so a running job reads "Runs now."
  const when = lastRun?.finishedAt ? ` ${formatVersionTime(lastRun.finishedAt)}` : "";
  const last = lastRun ? `${OUTCOMES[lastRun.outcome]}${when}.` : "Has not run yet.";
  // The cast does not check the value, so a reason that is not in the table adds no text. A job
  // that never ran and waits for the vault reads "Has not run yet. Waiting for vault."
  const pause = pausedReason === null ? "" : (PAUSES[pausedReason as JobPause] ?? "");
  return `${last} ${pause}`.trim();
}

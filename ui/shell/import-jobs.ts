import type { ImportRoutineJobsController } from "../import-jobs/jobs-controller";
import { whenVaultOpens } from "./workspace-vault";

let running: Promise<ImportRoutineJobsController> | null = null;

/** What runs import routines by themselves. Its code is loaded for the first who asks. */
export function openImportJobs(): Promise<ImportRoutineJobsController> {
  running ??= import("../import-jobs/start")
    .then(({ startImportJobs }) => startImportJobs())
    .catch((error: unknown) => {
      running = null;
      throw error;
    });
  return running;
}

/** Most people never import: nothing of it is loaded before a vault holds a routine. */
export function followImportRoutines(): void {
  let stop = () => {};
  whenVaultOpens((vault) => {
    // One may arrive from another device.
    stop = vault.onImportRoutinesChange(open);
    vault.hasImportRoutines().then((isNeeded) => isNeeded && open(), console.warn);
    return stop;
  });

  function open(): void {
    stop();
    openImportJobs().catch((error: unknown) => {
      console.error("[shell] import routines can't run by themselves:", error);
    });
  }
}

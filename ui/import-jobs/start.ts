/*
 * Connects the controller of import jobs to the device it runs on: the state store, the device's
 * identity, the readiness of sync, the dialogs and the open workspace. Events flow in one
 * direction, from sync, workspace and page visibility into the controller, which calls back
 * through its ports when it needs to run a routine, ask a person or tell of a consent that ended.
 * Nobody waits for the transitions between workspaces that are started here.
 */
import type { ImportRoutine } from "../import/routines/routine";
import { showConfirmDialog } from "../kit/dialogs";
import { JoinedToast } from "../kit/joined-toast";
import { followVisibility } from "../kit/page-hide";
import { getDeviceIdentity } from "../platform/device-identity";
import { DeviceStateStore } from "../platform/state-store";
import { shellActions } from "../records/workspace/shell-actions";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import { SyncReadinessSource } from "../sync/sync-readiness";
import { getWorkspaceScope, subscribeWorkspaceContext } from "../vault/data-layer/workspace-scope";
import { type ImportJobsPorts, ImportRoutineJobsController } from "./jobs-controller";
import { runImportRoutineJob } from "./run-routine";

/** Runs the import routines of whichever vault is open. */
export async function startImportJobs(): Promise<ImportRoutineJobsController> {
  const stateStore = new DeviceStateStore();
  const device = await getDeviceIdentity(stateStore);
  // The callback names the controller before it is declared, so it may run only once the
  // constructor below has returned.
  const readiness = new SyncReadinessSource(getGlobalSyncHandle(), () => controller.notifyReadinessChanged());
  /** One whose file isn't there yet can't be approved. */
  const approve = async (routineId: string) => {
    // A routine without a status, or one that isn't watching, leads to the list of routines
    // instead of an approval.
    if (!controller.status(routineId)?.watching) return showRoutines();
    await controller.approveAutoApply(routineId);
  };
  // The text depends on how many routines wait together. With three, others holds two, so the
  // message says 3 and the action opens the list; a single one can be approved from the toast
  // itself.
  const waiting = new JoinedToast<Pick<ImportRoutine, "id" | "name">>(([first, ...others]) =>
    others.length > 0
      ? {
          message: `Approval required: ${others.length + 1} import routines have changed, and wait until they may write by themselves again.`,
          action: { label: "Show import routines", onClick: showRoutines },
        }
      : {
          message: `Approval required: the import routine “${first!.name}” has changed, and waits until it may write by itself again.`,
          action: { label: "Approve automatic writes", onClick: () => void approve(first!.id) },
        },
  );
  const controller = new ImportRoutineJobsController({
    ...{ stateStore, device, timers: globalThis, now: Date.now },
    ...{
      getReadiness: () => readiness.get(),
      runRoutine: runImportRoutineJob,
      confirmAutoApply,
      confirmRunnerTakeover,
      tellOfEndedConsent: (routine) => waiting.add(routine.id, routine),
    },
  });
  // Only a personal workspace hands over its data layer. For any other kind the controller gets
  // null.
  const follow = () => {
    const { context, dataLayer } = getWorkspaceScope();
    void controller.transitionWorkspace(context.kind === "personal" ? dataLayer : null);
    void readiness.folderOpened();
  };
  // The subscription brings later changes; the direct call after it takes up the workspace that is
  // open already.
  subscribeWorkspaceContext(follow);
  follow();
  followVisibility((isHidden) => controller.setSuspended(isHidden));
  return controller;
}

/**
 * Does nothing as long as the shell has set no way to navigate.
 */
function showRoutines(): void {
  shellActions.shellNavigate?.("import-routines");
}

const FIRST_RUN =
  "If this routine has imported the file before, both as they are now, what was changed in the notes since then stays. Otherwise the first run writes the file as it is, also over later changes.";

const confirmAutoApply: ImportJobsPorts["confirmAutoApply"] = ({ title, source }) =>
  showConfirmDialog({
    heading: `Allow automatic writes for ${title}?`,
    message: `Whenever ${source} changes, this device changes your notes without asking. Once somebody changes what the routine does, it asks again. ${FIRST_RUN}`,
    confirmText: "Allow automatic writes",
    cancelText: "Go on asking",
    danger: true,
    careful: true,
  });

/**
 * With a current runner, the dialog warns that two devices may run the routine for a while, and is
 * marked as dangerous. Where current is null there is nobody to take over from, so it isn't.
 */
const confirmRunnerTakeover: ImportJobsPorts["confirmRunnerTakeover"] = ({ title, current }) =>
  showConfirmDialog({
    heading: `Run “${title}” on this device?`,
    message: current
      ? `So far, “${current}” runs it. If that device is offline now, both may run it until it hears of this. It runs only while Quimbel is open. ${FIRST_RUN}`
      : `Only one of your devices runs it, while Quimbel is open there. ${FIRST_RUN}`,
    confirmText: current ? "Take over runner" : "Use this device",
    cancelText: "Cancel",
    danger: current !== null,
    careful: true,
  });

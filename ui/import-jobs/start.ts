import { showConfirmDialog } from "../kit/dialogs";
import { followVisibility } from "../kit/page-hide";
import { getDeviceIdentity } from "../platform/device-identity";
import { DeviceStateStore } from "../platform/state-store";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import { SyncReadinessSource } from "../sync/sync-readiness";
import { getWorkspaceContext, getWorkspaceScope, subscribeWorkspaceContext } from "../vault/data-layer/workspace-scope";
import { type ImportJobsPorts, ImportRoutineJobsController } from "./jobs-controller";
import { runImportRoutineJob } from "./run-routine";

/** Runs the import routines of whichever vault is open. */
export async function startImportJobs(): Promise<ImportRoutineJobsController> {
  const stateStore = new DeviceStateStore();
  const device = await getDeviceIdentity(stateStore);
  const readiness = new SyncReadinessSource(getGlobalSyncHandle(), () => controller.notifyReadinessChanged());
  const controller = new ImportRoutineJobsController({
    ...{ stateStore, device, timers: globalThis, now: Date.now },
    ...{
      getReadiness: () => readiness.get(),
      runRoutine: runImportRoutineJob,
      confirmAutoApply,
      confirmRunnerTakeover,
    },
  });
  const follow = () => {
    const isPersonal = getWorkspaceContext().kind === "personal";
    void controller.transitionWorkspace(isPersonal ? getWorkspaceScope().dataLayer : null);
    void readiness.folderOpened();
  };
  subscribeWorkspaceContext(follow);
  follow();
  followVisibility((isHidden) => controller.setSuspended(isHidden));
  return controller;
}

const FIRST_RUN =
  "If this routine has imported the file before, both as they are now, what was changed in the notes since then stays. Otherwise the first run writes the file as it is, also over later changes.";

const confirmAutoApply: ImportJobsPorts["confirmAutoApply"] = ({ title, source }) =>
  showConfirmDialog({
    heading: `Allow automatic writes for ${title}?`,
    message: `When ${source} changes, this device may apply its exact immutable preview if it is still the designated runner. This approval is stored only on this device and is revoked by source, scope, identity, mapping, creation, or audit changes. Conditional note revisions and import checkpoints make retries converge, but do not guarantee exactly-once execution. ${FIRST_RUN}`,
    confirmText: "Allow automatic writes",
    cancelText: "Keep preview only",
    danger: true,
    careful: true,
  });

const confirmRunnerTakeover: ImportJobsPorts["confirmRunnerTakeover"] = ({ title, current }) =>
  showConfirmDialog({
    heading: `Use this device for ${title}?`,
    message: current
      ? `${current} is the expected runner. An offline old runner can overlap temporarily after takeover; this is not a distributed lease or an exactly-once scheduler. Closed or suspended execution is not guaranteed. ${FIRST_RUN}`
      : `This device will become the expected runner. Future takeover is best effort: an offline old runner can overlap temporarily, and closed or suspended execution is not guaranteed. ${FIRST_RUN}`,
    confirmText: current ? "Take over runner" : "Use this device",
    cancelText: "Cancel",
    danger: current !== null,
    careful: true,
  });

import { type SharedWorkspaceSummary, sharedWorkspaceSummary } from "../records/sync/shared-workspace";
import type { WorkspaceSyncStatus } from "../records/sync/sync-handle";
import { windowVault } from "../shell/window-vault";
import { roleIn } from "../sync/runner/shared-status";
import { readSharedWorkspaceMetadata } from "../sync/share/workspace-metadata";
import { describeSharedWorkspaceStatus } from "./share/shared-workspace-status";

type SharedStatus = Extract<WorkspaceSyncStatus, { readonly kind: "shared-workspace" }>;

/** Whose folder the window shows, and how things stand with it; null where nobody can tell. */
export async function describeOpenShare(
  status: SharedStatus,
  isOffline: boolean,
): Promise<SharedWorkspaceSummary | null> {
  const { state } = status;
  if (state === "unknown-folder") return null;
  const role = roleIn(status, state);
  const fs = windowVault.storage.getVaultAdapters()?.fs;
  const metadata = fs && (await readSharedWorkspaceMetadata(fs));
  if (!metadata) return null;
  // While the server doesn't answer, the folder is what it was last.
  const isKnown = state !== "starting" && state !== "offline" && !(isOffline && state === "running");
  const { heading } = describeSharedWorkspaceStatus(state, role, { kind: "online" });
  return sharedWorkspaceSummary(
    { ...metadata, role },
    ...(isKnown ? [state === "running" ? "Ready to sync" : heading] : []),
  );
}

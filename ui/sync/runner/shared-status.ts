import type { SharedWorkspaceMetadata } from "../../records/sync/shared-workspace";
import type { SharedWorkspaceBinding } from "../../records/sync/sync-binding";
import type { SharedWorkspaceState, WorkspaceSyncStatus } from "../../records/sync/sync-handle";
import type { WorkspaceContext, WorkspacePolicy } from "../../vault/data-layer/workspace/workspace-context";
import { createSharedWorkspacePolicy } from "../../vault/data-layer/workspace/workspace-policies";

export type SharedStatus = Extract<WorkspaceSyncStatus, { readonly kind: "shared-workspace" }>;

export function sharedStatus(
  { shareSpaceId, originVaultId, role, keyGeneration }: SharedWorkspaceBinding,
  state: SharedWorkspaceState,
  authorization: SharedStatus["authorization"],
): SharedStatus {
  return { kind: "shared-workspace", state, shareSpaceId, originVaultId, role, keyGeneration, authorization };
}

const OVER: readonly SharedWorkspaceState[] = ["revoked", "signed-out", "account-mismatch", "inactive"];

/** Whether the files stay, but nobody may change them here any more. */
export function isOver(state: SharedWorkspaceState): boolean {
  return OVER.includes(state);
}

/** What may be done with the files: as much as the share allows, and in one window at a time. */
export function sharedContext(
  binding: SharedWorkspaceBinding,
  { state, authorization }: SharedStatus,
  editedIn: string | undefined,
): WorkspaceContext {
  const { shareSpaceId, originVaultId, keyGeneration, controlManifestGeneration, active } = binding;
  return {
    kind: "shared-workspace",
    ...{ shareSpaceId, originVaultId, keyGeneration, controlManifestGeneration, authorization },
    role: editedIn === undefined ? roleIn(binding, state) : "viewer",
    active: active && !isOver(state),
    ...(editedIn !== undefined && { editedIn }),
  };
}

/** Which folders there are to look at. */
export function sharedPolicy(
  binding: SharedWorkspaceBinding,
  { state }: SharedStatus,
  { originVaultId, controlGeneration, roots }: SharedWorkspaceMetadata,
): WorkspacePolicy {
  const role = roleIn(binding, state);
  const folders = roots.flatMap(({ rootScopeId, localMountPath, state: rootState }) =>
    rootState === "removed" ? [] : [{ rootScopeId, localMountPath, state: rootState }],
  );
  return createSharedWorkspacePolicy({ originVaultId, role, controlGeneration, roots: folders });
}

/** What somebody may do with the files now, whatever they might before. */
export function roleIn(
  { role }: Pick<SharedWorkspaceBinding, "role">,
  state: SharedWorkspaceState,
): SharedWorkspaceBinding["role"] {
  return isOver(state) ? "viewer" : role;
}

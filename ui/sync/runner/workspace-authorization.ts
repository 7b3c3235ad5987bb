import type { ShareWorkspaceControl } from "../../../shared/account/share-records";
import { isErrorNamed } from "../../../shared/fs/errors";
import type { IVaultFs } from "../../../shared/fs/types";
import type { SecretStore } from "../../platform/secrets/secret-store";
import type { AuthSessionStore } from "../../records/sync/auth-session";
import type { SharedWorkspaceMetadata } from "../../records/sync/shared-workspace";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { SharedWorkspaceBinding } from "../../records/sync/sync-binding";
import type { SharedWorkspaceState } from "../../records/sync/sync-handle";
import type { ShareApiClient } from "../account/share-client";
import { ShareGenerationKeyStore } from "../share/generation-keys";
import { followMembership } from "../share/membership-times";
import {
  buildSharedWorkspaceMetadata,
  readSharedWorkspaceMetadata,
  saveSharedWorkspaceMetadata,
} from "../share/workspace-metadata";
import { saveSyncBinding } from "./binding-file";
import { createLocalStateId } from "./local-state-ids";

export interface WorkspaceAuthorizationPorts {
  readonly fs: IVaultFs;
  readonly state: SyncStateStore;
  readonly secrets: SecretStore;
  readonly session: AuthSessionStore;
  readonly shares: Pick<ShareApiClient, "getCallerShareWrapping" | "getShareWorkspaceControl">;
}

/** What a folder of somebody else may be used for now. */
export type WorkspaceAuthorization =
  | {
      readonly kind: "allowed";
      readonly binding: SharedWorkspaceBinding;
      readonly metadata: SharedWorkspaceMetadata;
      /** "remembered" while the server can't be asked. */
      readonly authorization: "online-confirmed" | "remembered";
    }
  | { readonly kind: "blocked"; readonly state: SharedWorkspaceState };

/** Asks the server how this account is in the share, and brings the folder up to date with what its owner shares. */
export async function authorizeSharedWorkspace(
  ports: WorkspaceAuthorizationPorts,
  binding: SharedWorkspaceBinding,
): Promise<WorkspaceAuthorization> {
  const { fs, state, session, secrets } = ports;
  const keys = new ShareGenerationKeyStore(secrets, binding.shareSpaceId);
  if (!(await keys.has(binding.keyGeneration).catch(() => false))) return blocked("missing-key");
  const known = await readSharedWorkspaceMetadata(fs, binding);
  const user = (await session.getSession())?.userId;
  if (user === undefined) return blocked("signed-out");
  if ((binding.accountUserId ?? user) !== user) return blocked("account-mismatch");
  const answer = await askServer(ports, binding.shareSpaceId);
  if (answer === "unreachable") {
    return known
      ? { kind: "allowed", binding, metadata: known, authorization: "remembered" }
      : blocked("authorization-error");
  }
  if (typeof answer === "string") return blocked(answer);
  const { control, role, joinedAt } = answer;
  if (control.shareSpaceId !== binding.shareSpaceId) return blocked("wrong-share-space");
  if (control.originVaultId !== binding.originVaultId) return blocked("wrong-origin-vault");
  if (control.callerRole !== role) return blocked("revoked");
  const { status, activeGeneration } = control.keyState;
  const isKeyCurrent = activeGeneration === binding.keyGeneration;
  // Until the owner's device begins with the next key, which may take days, members go on with the one that they have.
  if (status === "rotating" || (status !== "active" && !isKeyCurrent)) return blocked("rotation-pending");
  if (!isKeyCurrent) return blocked("stale-generation");
  try {
    const previous = known ?? (await readSharedWorkspaceMetadata(fs));
    const metadata = await buildSharedWorkspaceMetadata(control, keys, previous);
    const localStateId = (await isFolderGone(fs, previous)) ? await createLocalStateId(state) : binding.localStateId;
    const confirmed = { role, controlManifestGeneration: control.controlGeneration, accountUserId: user };
    const next = { ...binding, ...confirmed, localStateId };
    await followMembership(state, next, metadata, joinedAt);
    await saveSharedWorkspaceMetadata(fs, metadata);
    await saveSyncBinding(fs, next);
    // Last: should this be cut short, a folder that is gone still has to be seen to be.
    for (const { localMountPath, state } of metadata.roots) if (state === "active") await fs.mkdir(localMountPath);
    return { kind: "allowed", binding: next, metadata, authorization: "online-confirmed" };
  } catch (error) {
    console.warn("[sync] the shared folders could not be prepared", error);
    return blocked("authorization-error");
  }
}

/**
 * Whether somebody has taken a whole shared folder away. To records that knew its files, a new one in its place would tell
 * that all of them were deleted, for everybody: such a folder begins anew, and gets them back.
 */
async function isFolderGone(fs: Pick<IVaultFs, "stat">, known: SharedWorkspaceMetadata | null): Promise<boolean> {
  for (const { localMountPath, state } of known?.roots ?? []) {
    if (state === "active" && !(await fs.stat(localMountPath))) return true;
  }
  return false;
}

/** Whether the server has the share with this account in it, rather than only the folder says so. */
export function isSaidByServer(result: WorkspaceAuthorization): boolean {
  return result.kind === "allowed"
    ? result.authorization === "online-confirmed"
    : result.state === "rotation-pending" || result.state === "stale-generation";
}

interface Membership {
  readonly control: ShareWorkspaceControl;
  readonly role: SharedWorkspaceBinding["role"];
  readonly joinedAt: number;
}

async function askServer(
  { session, shares }: WorkspaceAuthorizationPorts,
  shareSpaceId: string,
): Promise<Membership | "revoked" | "unreachable"> {
  try {
    return await session.withSession(async (token) => {
      const { role, membershipState, joinedAt } = await shares.getCallerShareWrapping(token, shareSpaceId);
      const control = await shares.getShareWorkspaceControl(token, shareSpaceId);
      return membershipState === "active" ? { control, role, joinedAt } : "revoked";
    });
  } catch (error) {
    const isOver = ["AccountGoneError", "AccountNotFoundError", "AccountForbiddenError"].some((name) =>
      isErrorNamed(error, name),
    );
    return isOver ? "revoked" : "unreachable";
  }
}

function blocked(state: SharedWorkspaceState): WorkspaceAuthorization {
  return { kind: "blocked", state };
}

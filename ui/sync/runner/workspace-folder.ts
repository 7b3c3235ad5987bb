/*
 * Ties a folder to a share, for the first time or again. The binding is written first, then
 * remembered state is adapted, missing folders are made, and the metadata is saved last. If one of
 * the steps after the binding fails, the binding and the folders made here are taken back and the
 * error goes on to the caller.
 */
import { SYNC_BINDING_PATH } from "../../records/sync/binding-path";
import { carryShareStateToGeneration } from "../share/carry-state";
import { forgetMembership } from "../share/membership-times";
import { RecipientSharingError } from "../share/recipient-sharing-error";
import {
  buildSharedWorkspaceMetadata,
  readSharedWorkspaceMetadata,
  saveSharedWorkspaceMetadata,
} from "../share/workspace-metadata";
import type { EstablishedWorkspace, WorkspaceFolderFs, WorkspaceToEstablish } from "../share/workspace-setup";
import { establishSharedWorkspaceBinding, readSyncBinding, saveSyncBinding } from "./binding-file";
import { createLocalStateId, purgeStateScope } from "./local-state-ids";

/** Puts a share's folders and what it has to remember into a folder. Whatever fails leaves it as it was. */
export async function establishWorkspaceFolder(
  fs: WorkspaceFolderFs,
  { control, keys, userId, state, serverUrl }: WorkspaceToEstablish,
): Promise<EstablishedWorkspace> {
  const read = await readSyncBinding(fs);
  const old = read.kind === "binding" && read.binding.kind === "shared-workspace" ? read.binding : null;
  // A binding that names no account passes; only a different, known account is refused, before
  // anything is written.
  if (old?.accountUserId !== undefined && old.accountUserId !== userId) {
    throw new RecipientSharingError("invite-account-mismatch");
  }
  // The folders of a share that comes back keep their places.
  const metadata = await buildSharedWorkspaceMetadata(control, keys, old && (await readSharedWorkspaceMetadata(fs)));
  const localStateId = old?.localStateId ?? (await createLocalStateId(state));
  const binding = await establishSharedWorkspaceBinding(fs, {
    version: 1,
    kind: "shared-workspace",
    shareSpaceId: control.shareSpaceId,
    originVaultId: control.originVaultId,
    serverUrl,
    localStateId,
    role: metadata.role,
    keyGeneration: metadata.keyGeneration,
    active: true,
    controlManifestGeneration: metadata.controlGeneration,
    createdAt: old?.createdAt ?? new Date().toISOString(),
    accountUserId: userId,
  });
  const made: string[] = [];
  try {
    if (old) {
      await forgetMembership(state, localStateId);
      if (old.keyGeneration !== binding.keyGeneration) await carryShareStateToGeneration(state, old, metadata);
    }
    for (const { localMountPath, state } of metadata.roots) {
      // Folders that already exist stay out of the list, so undoing never deletes what somebody
      // had in them.
      if (state !== "active" || (await fs.stat(localMountPath))) continue;
      // Noted before mkdir, so that a folder whose making fails halfway is removed too.
      made.push(localMountPath);
      await fs.mkdir(localMountPath);
    }
    await saveSharedWorkspaceMetadata(fs, metadata);
    return { binding, metadata };
  } catch (error) {
    // A returning share gets its old binding back and keeps its state scope; for a new one, the
    // binding and the scope created above both go. allSettled lets each undo finish even if
    // another fails, so the caller sees the first error.
    const undone = [
      old ? saveSyncBinding(fs, old) : fs.delete(SYNC_BINDING_PATH),
      ...made.map((folder) => fs.deleteDir(folder)),
      ...(old ? [] : [purgeStateScope(state, localStateId)]),
    ];
    await Promise.allSettled(undone);
    throw error;
  }
}

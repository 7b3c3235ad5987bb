import type { SharedWorkspaceBinding } from "../../records/sync/sync-binding";

/**
 * Where this device keeps what it knows of a share under one of its keys. Addresses on the server are made with the key,
 * so that nothing of one generation means anything in another.
 */
export function workspaceStateScope(
  localStateId: string,
  { shareSpaceId, keyGeneration }: Pick<SharedWorkspaceBinding, "shareSpaceId" | "keyGeneration">,
): string {
  const workspace = `shared-workspace:${encodeURIComponent(localStateId)}`;
  return `${workspace}:share-endpoint-generation-${keyGeneration}:${shareSpaceId}`;
}

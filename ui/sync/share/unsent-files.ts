import { isInFolder, joinPath } from "../../../shared/fs/paths";
import { isCrSwapFile, isTempFile } from "../../../shared/fs/temp-names";
import type { IVaultFs, VaultFsEntry } from "../../../shared/fs/types";
import { VAULT_CONFIG_FOLDER } from "../../note/registry-files";
import { STATE_KEYS } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import { CONFLICT_REPORT_SUFFIX } from "../../records/sync/path-kinds";
import type { SharedWorkspaceMetadata } from "../../records/sync/shared-workspace";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { SharedWorkspaceBinding } from "../../records/sync/sync-binding";
import { isMadeByFileManager } from "../../vault/data-layer/moves/folder-changes";
import { hashLongContent } from "../safety/long-content";
import { isManifestEntry } from "../safety/manifest-entry";
import { workspaceStateScope } from "./state-scopes";

/**
 * The files of a member's copy that hold what the others don't have: new ones, changed ones, and those that never leave
 * this device. Sync needn't run for that, nor may they still be in the share.
 */
export async function listUnsentFiles(
  fs: Pick<IVaultFs, "list" | "read" | "stat">,
  state: Pick<SyncStateStore, "entries">,
  binding: SharedWorkspaceBinding | null,
  roots: SharedWorkspaceMetadata["roots"],
): Promise<readonly string[]> {
  const known = await readEntries(state, binding, roots);
  const files: VaultFsEntry[] = [];
  for await (const entry of fs.list("", { recursive: true })) if (isOfPerson(entry)) files.push(entry);
  const unsent: string[] = [];
  for (const { path } of files) {
    const entry = known.get(path);
    if (entry?.serverRevId == null || !(await isAsAgreed(fs, path, entry))) unsent.push(path);
  }
  return unsent;
}

async function readEntries(
  state: Pick<SyncStateStore, "entries">,
  binding: SharedWorkspaceBinding | null,
  roots: SharedWorkspaceMetadata["roots"],
): Promise<ReadonlyMap<string, ManifestEntry>> {
  const known = new Map<string, ManifestEntry>();
  if (!binding) return known;
  for (const { rootScopeId, localMountPath } of roots) {
    const scope = `${workspaceStateScope(binding.localStateId, binding)}:${rootScopeId}`;
    for await (const [, entry] of state.entries(scope, STATE_KEYS.file)) {
      if (isManifestEntry(entry) && entry.path !== null) known.set(joinPath(localMountPath, entry.path), entry);
    }
  }
  return known;
}

function isOfPerson({ path, kind }: VaultFsEntry): boolean {
  if (kind === "dir" || isInFolder(path, VAULT_CONFIG_FOLDER)) return false;
  // The two versions of which a report tells lie in the note, and with the others.
  return (
    !isMadeByFileManager(path) && !isTempFile(path) && !isCrSwapFile(path) && !path.endsWith(CONFLICT_REPORT_SUFFIX)
  );
}

/** Whether a file holds what its share has. Another program may have changed it a moment ago. */
async function isAsAgreed(
  fs: Pick<IVaultFs, "read" | "stat">,
  path: string,
  { contentHash, baseHash, size, mtime, changedAt, applying }: ManifestEntry,
): Promise<boolean> {
  const stat = await fs.stat(path);
  const isSeen = stat?.size === size && stat.modifiedAt === mtime && stat.changedAt === changedAt;
  // Only that time tells by itself: any program can put back the other one.
  if (isSeen && changedAt !== undefined) return contentHash === baseHash;
  const hash = await hashLongContent((await fs.read(path)) as Uint8Array<ArrayBuffer>);
  return hash === baseHash || hash === applying?.baseHash;
}

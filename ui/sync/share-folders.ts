/*
 * Tells the share screens which folders of this device hold a share, what the open one has yet to
 * send, and how to switch to another. The folder list joins the desktop's recent folders with the
 * sync records of each.
 */
import { getDesktopPlatform } from "../platform/desktop/registered-platform";
import { leaveForVault } from "../shell/navigation-drawer/switch-vault";
import { readSyncMeta } from "./runner/sync-meta";
import type { SharesHere } from "./screens/share/invite-dialog";
import { deviceRecords } from "./sync-entry";
import { getGlobalSyncHandle } from "./sync-handle";

/** The folders of this device that hold what others share. */
export const sharesHere: SharesHere = {
  async folders() {
    // Without a desktop platform the list is empty, and so is the map.
    const recent = (await getDesktopPlatform()?.vault.listRecent()) ?? [];
    const found = new Map<string, string>();
    for (const { identity } of recent) {
      const meta = await readSyncMeta(deviceRecords.device, identity);
      // The one that was open last, where a share has several.
      if (meta && !found.has(meta.vaultId)) found.set(meta.vaultId, identity);
    }
    return found;
  },
  // Null unless a shared workspace is open. A status without `pendingLocal` counts as 0 unsent
  // edits.
  current() {
    const sync = getGlobalSyncHandle();
    const workspace = sync.workspaceStatus();
    if (workspace.kind !== "shared-workspace") return null;
    const status = sync.status();
    return {
      shareSpaceId: workspace.shareSpaceId,
      unsentEdits: "pendingLocal" in status ? status.pendingLocal : 0,
    };
  },
  async open(folder) {
    const { vault } = getDesktopPlatform()!;
    await leaveForVault(() => vault.activateRecent(folder));
  },
};

/*
 * Saves the workspace as a favourite and puts it back. Saving waits for the store, then hands a
 * dialog the callback that checks the name, asks before replacing, captures the workspace and
 * writes it. Restoring waits for the same store and passes the layout and the file browser's state
 * to the shell. Both ways copy the data, so the live layout and the stored session share no
 * objects.
 */
import { showConfirmDialog } from "../../../kit/dialogs";
import { showToast } from "../../../kit/toast";
import type { WorkspaceLayout } from "../../../records/workspace/layout";
import { shellActions } from "../../../records/workspace/shell-actions";
import { workspaceState } from "../../../records/workspace/workspace-state";
import type { FavouriteItem, SavedWorkspace } from "../../../vault/favourites/favourites";
import { type FavouriteDetails, showFavouriteDetailsDialog } from "./favourite-dialog";
import { favouritesStore } from "./favourites-store";

/** Tabs, splits and panes as they are now. What only came with the pointer isn't part of it. */
export function captureSessionWorkspace(fileBrowser?: unknown): SavedWorkspace | null {
  const layout = workspaceState.workspace;
  if (!layout) return null;
  const { root, activeLeafId, floats } = layout;
  // The trip through JSON detaches the copy from the live layout, which goes on changing, and
  // leaves plain data to store.
  return JSON.parse(
    JSON.stringify({
      root,
      activeLeafId,
      floats: floats.filter(({ hover }) => !hover),
      fileBrowser: fileBrowser ?? shellActions.captureFileBrowserSessionState?.() ?? null,
    }),
  ) as SavedWorkspace;
}

/** False when there was nothing to save, or the person thought better of it. */
export async function saveCurrentSession(fileBrowser?: unknown): Promise<boolean> {
  if (!workspaceState.workspace) return false;
  await favouritesStore.whenFavouritesReady();
  // Read once, before the dialog opens. A session removed while it is open still counts as
  // existing here, which is why a failed update below is an error.
  const sessions = favouritesStore.getFavourites().items.filter(({ kind }) => kind === "session");
  const save = async ({ alias, groupId }: FavouriteDetails): Promise<boolean> => {
    // Case doesn't count: "work" finds "Work", and replacing it stores the new spelling.
    const existing = sessions.find(({ displayName }) => displayName?.toLowerCase() === alias.toLowerCase());
    const isSure =
      !existing ||
      (await showConfirmDialog({
        heading: "Replace saved session?",
        message: `A session named “${alias}” already exists. Do you want to replace it with the current session?`,
        confirmText: "Replace",
        danger: true,
      }));
    // Captured after the question is answered, so that what is saved is the workspace of that
    // moment. A "no" skips the capture.
    const workspace = isSure && captureSessionWorkspace(fileBrowser);
    if (!workspace) return false;
    if (!existing) await favouritesStore.saveSessionFavourite(alias, workspace, groupId);
    else if (!(await favouritesStore.updateSessionFavourite(existing.id, { displayName: alias, groupId, workspace }))) {
      throw new Error("The saved session no longer exists.");
    }
    return true;
  };
  const details = await showFavouriteDetailsDialog({
    heading: "Save session",
    aliasLabel: "Session name",
    needsName: true,
    existingSessions: sessions,
    save,
  });
  return details !== null;
}

/** The same from a key or a button, which tell what came of it. */
export async function saveSessionAndTell(fileBrowser?: unknown): Promise<void> {
  try {
    if (await saveCurrentSession(fileBrowser)) showToast({ message: "Session saved to Favourites." });
  } catch (error) {
    console.warn("[favourites]", error);
    showToast({ message: "Could not save session." });
  }
}

/**
 * False when the session or its workspace isn't there, which is silent, and when restoring throws,
 * which is told in a toast.
 */
export async function restoreSessionFavourite(
  session: Pick<FavouriteItem, "id">,
  variantId?: string,
): Promise<boolean> {
  try {
    await favouritesStore.whenFavouritesReady();
    const saved = favouritesStore.getSessionFavourite(session.id, variantId);
    if (!saved?.workspace) return false;
    // The file browser's state is no part of a layout and goes its own way. Without the clone,
    // changes to the restored tabs could reach the stored session.
    const { fileBrowser, ...layout } = structuredClone(saved.workspace);
    shellActions.restoreWorkspace?.(layout as unknown as WorkspaceLayout);
    if (fileBrowser) shellActions.restoreFileBrowserSessionState?.(fileBrowser);
    return true;
  } catch (error) {
    console.warn("[favourites]", error);
    showToast({ message: "Could not restore session." });
    return false;
  }
}

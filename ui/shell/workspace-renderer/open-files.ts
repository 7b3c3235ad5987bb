import { messageOf } from "../../../shared/error-message";
import { goOnWhenReady } from "../../kit/keep-typing";
import { showToast } from "../../kit/toast";
import type { PageId } from "../../records/workspace/core-pages";
import { renamedItem, tabItemOf } from "../../records/workspace/item-identity";
import type { PageParams } from "../../records/workspace/layout";
import type { WorkspaceVault } from "./ports";

/**
 * Opens a page once its file is ready to be edited: one that another program wrote gets an id first, and what is typed
 * meanwhile waits. All others open at once.
 */
export function whenFileIsReady(
  vault: WorkspaceVault | undefined,
  pageId: PageId,
  params: PageParams,
  open: (params: PageParams) => void,
): void {
  const item = tabItemOf(pageId, params);
  const opening = item && vault?.openFile?.(item.id);
  if (!opening) {
    open(params);
    return;
  }
  goOnWhenReady(opening, (id) => open(renamedItem(pageId, params, () => id))).catch((error: unknown) => {
    showToast({ message: `Could not open file: ${messageOf(error)}` });
  });
}

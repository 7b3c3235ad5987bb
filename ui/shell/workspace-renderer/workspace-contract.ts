import type { PageId } from "../../records/workspace/core-pages";
import type { PageParams, PageRequest, SplitDirection, WorkspaceLayout } from "../../records/workspace/layout";
import type { AnchorRect, HoverFloatOptions, OpenOptions, OpenTarget } from "../../records/workspace/page-context";

/** The running workspace, as the shell and the pages use it. */
export interface Workspace {
  /** Settles when every page that is in sight has been mounted, or has failed. */
  readonly visiblePagesMounted: Promise<void>;

  openInActiveLeaf(pageId: PageId, params?: PageParams, options?: OpenOptions): void;
  openInNewTab(
    pageId: PageId,
    params?: PageParams,
    groupId?: string | null,
    options?: { readonly allowDuplicate?: boolean },
  ): void;
  openItemToRight(item: OpenTarget, leafId?: string | null): void;
  openPageToRight(pageId: PageId, params?: PageParams): void;
  openFloat(pageId: PageId, params?: PageParams, title?: string, options?: { readonly maximized?: boolean }): void;
  openItemInFloatingPane(item: OpenTarget, options?: { readonly maximized?: boolean }): void;
  openHoverFloat(title: string, anchor: AnchorRect, parentFloatId?: string | null, options?: HoverFloatOptions): void;
  scheduleTopHoverDismiss(floatId?: string | null): void;
  /** False when there is no hover preview. */
  closeTopPreview(): boolean;

  /** Brings a tab to the front, with the caret in its page. */
  activateLeaf(leafId: string): void;
  closeLeaves(leafIds: Iterable<string>): void;
  /** The same for somebody who goes on in what is shown then. */
  closeTabs(leafIds: readonly string[]): void;
  /** Moves what a tab shows into a floating pane. */
  popOut(leafId: string): void;
  /** These four act on the active tab when no other is named. */
  closeActiveLeaf(): void;
  togglePin(leafId?: string): void;
  splitLeaf(leafId: string | null, direction: SplitDirection): void;
  toggleMaximize(groupId?: string): void;
  navigateLeafBack(leafId?: string): void;
  navigateLeafForward(leafId?: string): void;
  /** Puts the caret into the active page. */
  focusActivePage(): void;
  /** The same at the end of a start, for whoever hasn't begun something else, with what was typed by then. */
  enterFirstPage(): Promise<void>;

  getActivePageId(): PageId | null;
  /** What the active pane shows now. */
  getActiveParams(): PageParams;
  /** The tab that shows an item of the vault. */
  findLeafShowingItem(pageId: PageId, params: PageParams): { readonly id: string } | null;
  /** Records a step in the active tab's history, as its page does by `pushNav`. */
  pushNavEntry(entry: PageRequest): void;
  /** Hands a message to the page in the active pane. */
  sendToActivePage(params: PageParams): void;

  /** Draws once on the next frame, however often it is asked: after changes of the vault. */
  scheduleRender(): void;
  /** The page list changed. `settled` tells that no more pages are to come for now. */
  refreshWorkspacePages(options?: { readonly settled?: boolean }): void;
  /** Replaces the arrangement, for example with a saved session. */
  restoreWorkspace(layout: WorkspaceLayout): void;
  destroy(): void;
}

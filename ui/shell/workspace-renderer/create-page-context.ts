import type { PageParams } from "../../records/workspace/layout";
import type { LeafMountRecord } from "../../records/workspace/leaf-mount";
import type {
  AnchorRect,
  FloatingPaneHandle,
  HoverFloatOptions,
  PageContext,
  PageSubject,
} from "../../records/workspace/page-context";
import type { Workspace } from "./workspace-contract";

/** What differs between a page in a tab and a page in a floating pane. */
export interface PaneHost {
  readonly record: LeafMountRecord;
  /** The tab; null for floating panes. */
  readonly leafId: string | null;
  /** Set for floating panes: previews opened from this one stand above it. */
  readonly floatId: string | null;
  readonly floatingPane?: FloatingPaneHandle;
  setTitle(title: string): void;
  pushNav(params: PageParams): void;
  keepNav(params: PageParams): void;
  setContext(subject: PageSubject): void;
  /** Takes the page down, and offers to try it again. */
  fail(error: unknown): void;
  close(): void;
}

/** Builds what a page gets when it is mounted. Each mount has a context of its own. */
export function createPageContext(
  workspace: Workspace,
  pane: PaneHost,
  initialParams: PageParams | undefined,
  services: Partial<PageContext> = {},
): PageContext {
  const generation = pane.record.mountGeneration;
  const navigateListeners = new Set<(params: PageParams) => void>();
  // A page that was taken down may still answer a late request; it no longer speaks for the pane.
  const whileMounted =
    <Args extends unknown[]>(act: (...args: Args) => void) =>
    (...args: Args) => {
      if (pane.record.mountGeneration === generation) act(...args);
    };
  return {
    ...services,
    initialParams,
    navigate(pageId, params) {
      workspace.openInActiveLeaf(pageId, params);
    },
    openInNewTab(pageId, params) {
      workspace.openInNewTab(pageId, params);
    },
    openItemToRight(item) {
      workspace.openItemToRight(item, pane.leafId);
    },
    openItemInFloatingPane: (item, options) => workspace.openItemInFloatingPane(item, options),
    openFloat: (pageId, params, title) => workspace.openFloat(pageId, params, title),
    openHoverFloat: (title: string, anchor: AnchorRect, options?: HoverFloatOptions) =>
      workspace.openHoverFloat(title, anchor, pane.floatId, options),
    scheduleTopHoverDismiss: () => workspace.scheduleTopHoverDismiss(pane.floatId),
    setTitle: whileMounted((title: string) => pane.setTitle(title)),
    setContext: whileMounted((subject: PageSubject) => pane.setContext(subject)),
    pushNav: whileMounted((params: PageParams) => pane.pushNav(params)),
    keepNav: whileMounted((params: PageParams) => pane.keepNav(params)),
    setNavSnapshotProvider: whileMounted((provider: LeafMountRecord["navSnapshotProvider"]) => {
      pane.record.navSnapshotProvider = provider;
    }),
    closeSelf: whileMounted(() => pane.close()),
    fail: whileMounted((error: unknown) => pane.fail(error)),
    onNavigate: (listener) => {
      navigateListeners.add(listener);
      return () => navigateListeners.delete(listener);
    },
    ...(pane.floatingPane && { floatingPane: pane.floatingPane }),
    _dispatchNavigate: (params) => {
      for (const listener of [...navigateListeners]) listener(params);
    },
  };
}

import { buildElement, shownText } from "../../kit/build-element";
import { onNoteTypesChange } from "../../note/types/shared-registry";
import { isPluginPage, type PageEntry, type PageId, storedPageId } from "../../records/workspace/core-pages";
import { tabItemOf, workspaceItemIdentity } from "../../records/workspace/item-identity";
import type {
  LayoutTabGroup,
  PageParams,
  PageRequest,
  SplitDirection,
  WorkspaceLayout,
} from "../../records/workspace/layout";
import {
  type MaximizedRegionInfo,
  maximizedRegionInfo,
  mergeGroupInto,
  moveGroupToSplit,
  moveLeafToGroup,
  moveLeafToNewSplit,
  reconcileMaximizedNode,
  removeLeavesFromLayout,
  splitGroupWithLeaf,
  toggleMaximizedGroup,
} from "../../records/workspace/layout-operations";
import { parseWorkspaceLayout } from "../../records/workspace/layout-storage";
import {
  findLeaf,
  findTabGroup,
  groupOfLeaf,
  leavesOf,
  newLeaf,
  patchFloat,
  patchLeaf,
  tabGroupsOf,
  visibleLeaf,
  withActiveLeaf,
} from "../../records/workspace/layout-tree";
import type { LeafMountRecord } from "../../records/workspace/leaf-mount";
import {
  type AnchorRect,
  type HoverFloatOptions,
  type OpenOptions,
  type OpenTarget,
  workspaceActions,
} from "../../records/workspace/page-context";
import { shellActions } from "../../records/workspace/shell-actions";
import { workspaceState } from "../../records/workspace/workspace-state";
import { createPageContext, type PaneHost } from "./create-page-context";
import { FloatingPanes } from "./floating-panes";
import type { MaximizeButton, PaneTarget, TabTarget, WorkspaceGestures } from "./gestures";
import type { WorkspaceInternals } from "./internals";
import { loadWorkspaceLayout, saveWorkspaceLayout, withoutQuestion } from "./layout-store";
import { currentEntry, pushLeafHistoryEntry, stepLeafHistory } from "./leaf-history";
import { whenFileIsReady } from "./open-files";
import { listenForOpenRequests } from "./open-requests";
import {
  activateLeaf,
  findLeafShowingItem,
  type NewTabOptions,
  openInActiveLeaf,
  openInNewTab,
  openPageToRight,
  paramsHere,
  shownParams,
} from "./open-routing";
import { itemRecord, resolveOpenTarget } from "./open-targets";
import {
  deliverNavigateWhenMounted,
  enterFirstPage,
  focusLeafPage,
  goToFloatingPage,
  goToLeafPage,
  showPage,
} from "./page-delivery";
import { createPageError, createPluginViewError } from "./page-error";
import { createMountRecord, PageMounter } from "./page-mounting";
import type { WorkspacePorts } from "./ports";
import { TabDrag } from "./tab-drag";
import type { TabGroupState } from "./tab-group-view";
import { findItem, tabLook } from "./tab-look";
import { openTabMenu } from "./tab-menu";
import { TabPathPopover } from "./tab-path-popover";
import { subscribeWorkspaceToVault } from "./vault-following";
import type { Workspace } from "./workspace-contract";
import { WorkspaceView } from "./workspace-view";
import "./workspace.css";
import "./floating-panes.css";

let running: Workspace | null = null;

/** Opens the workspace of the open vault in an element, in place of the one that was open before. */
export function initWorkspaceRenderer(container: HTMLElement, ports: WorkspacePorts): Workspace {
  running?.destroy();
  running = new RunningWorkspace(container, ports);
  return running;
}

class RunningWorkspace implements Workspace, WorkspaceInternals, WorkspaceGestures {
  readonly mounts = new Map<string, LeafMountRecord>();
  readonly floats: FloatingPanes;
  visiblePagesMounted: Promise<void> = Promise.resolve();
  private readonly mounter: PageMounter;
  private readonly view: WorkspaceView;
  private readonly pathPopover: TabPathPopover;
  private readonly endings: (() => void)[] = [];
  private rendered: WorkspaceLayout | null = null;
  private region: MaximizedRegionInfo;
  private frame = 0;
  private mountingHidden = false;
  private shownPage = "";

  constructor(
    container: HTMLElement,
    readonly ports: WorkspacePorts,
  ) {
    workspaceState.workspace = loadWorkspaceLayout(ports);
    this.region = maximizedRegionInfo(this.layout);
    this.mounter = new PageMounter({
      loadPage: ports.loadPage,
      createContext: (paneId, params) =>
        createPageContext(this, this.paneHost(paneId), params, ports.pageServices?.(paneId)),
      showFailure: (paneId, record, page, error) => this.showFailure(paneId, record, page, error),
    });
    this.pathPopover = new TabPathPopover((path) => ports.revealFolder?.(path));
    this.view = new WorkspaceView(container, {
      gestures: this,
      drag: new TabDrag(container, this),
      pathPopover: this.pathPopover,
      containerOf: (leafId) => this.recordOf(leafId).container,
    });
    this.floats = new FloatingPanes(this, this.mounter);

    const resized = () => this.floats.fitWindow();
    window.addEventListener("resize", resized);
    this.endings.push(
      () => window.removeEventListener("resize", resized),
      listenForOpenRequests(this, ports),
      subscribeWorkspaceToVault(this, () => this.scheduleRender()),
      onNoteTypesChange(() => this.scheduleRender()),
    );
    workspaceActions.openItemToRight = (item) => this.openItemToRight(item);
    workspaceActions.openPageToRight = (pageId, params) => this.openPageToRight(pageId, params);
    this.renderWorkspace();
    this.shownPage = this.describeShownPage();
  }

  destroy(): void {
    cancelAnimationFrame(this.frame);
    for (const end of this.endings) end();
    this.pathPopover.hide();
    this.floats.destroy();
    for (const record of this.mounts.values()) this.mounter.unmountLeaf(record);
    this.mounts.clear();
    this.view.destroy();
    workspaceState.workspace = null;
    if (running === this) running = null;
  }

  get layout(): WorkspaceLayout {
    return workspaceState.workspace!;
  }

  get pages(): readonly PageEntry[] {
    return workspaceState.pages;
  }

  // Drawing

  applyWorkspaceLayout(layout: WorkspaceLayout): void {
    workspaceState.workspace = layout;
    this.renderWorkspace();
    this.layoutChanged();
  }

  applyFloats(layout: WorkspaceLayout): void {
    workspaceState.workspace = layout;
    this.floats.render();
    this.saveLayout();
  }

  scheduleRender(): void {
    this.frame ||= requestAnimationFrame(() => {
      this.frame = 0;
      this.renderWorkspace();
    });
  }

  private renderWorkspace(): void {
    const layout = reconcileMaximizedNode(this.rendered, this.layout);
    workspaceState.workspace = layout;
    this.rendered = layout;
    this.region = maximizedRegionInfo(layout);
    for (const [leafId, record] of this.mounts) {
      if (findLeaf(layout.root, leafId)) continue;
      this.mounter.unmountLeaf(record);
      this.mounts.delete(leafId);
    }
    this.view.render(layout, (group) => this.stateOf(group));
    this.mountPages();
    this.floats.render();
    this.updateWindowTitle();
  }

  private stateOf(group: LayoutTabGroup): TabGroupState {
    const shown = visibleLeaf(group);
    const record = shown && this.mounts.get(shown.id);
    const { region, pages, ports } = this;
    const maximize: MaximizeButton | null =
      region.pillGroupId === group.id
        ? { kind: "restore", hidden: region.hiddenGroups }
        : region.canMaximize
          ? { kind: "maximize" }
          : null;
    return {
      focused: group.children.some(({ id }) => id === this.layout.activeLeafId),
      looks: new Map(group.children.map((leaf) => [leaf.id, tabLook(leaf, pages, ports.vault)])),
      canGoBack: record !== undefined && record.navIndex > 0,
      canGoForward: record !== undefined && record.navIndex < record.navHistory.length - 1,
      maximize,
      movable: region.canMaximize,
    };
  }

  private layoutChanged(): void {
    this.saveLayout();
    const shown = this.describeShownPage();
    if (shown === this.shownPage) return;
    this.shownPage = shown;
    shellActions.onPageChanged?.();
  }

  /** What is on the screen while the vault can't be reached says nothing about how it was left. */
  private saveLayout(): void {
    if (workspaceState.vaultReady) saveWorkspaceLayout(this.ports, this.layout);
  }

  private describeShownPage(): string {
    const { activeLeafId, root } = this.layout;
    const leaf = findLeaf(root, activeLeafId);
    const item = leaf && workspaceItemIdentity(leaf.pageId, leaf.params);
    return [activeLeafId, leaf?.pageId, item].join("\n");
  }

  private updateWindowTitle(): void {
    const leaf = findLeaf(this.layout.root, this.layout.activeLeafId);
    const page = leaf && this.pages.find(({ id }) => id === leaf.pageId);
    const title = page && shownText(`${leaf.label || page.title} — Quimbel`);
    if (title && document.title !== title) document.title = title;
  }

  // Mounting

  private recordOf(leafId: string): LeafMountRecord {
    const known = this.mounts.get(leafId);
    if (known) return known;
    const leaf = findLeaf(this.layout.root, leafId);
    const container = buildElement("div", { class: "ws-leaf", role: "tabpanel", "data-leaf-id": leafId });
    const record = createMountRecord(container, leaf?.pageId ?? storedPageId(""), leaf?.params ?? {});
    this.mounts.set(leafId, record);
    return record;
  }

  /** Mounts what is seen at once, the active tab first, and the rest while the window has nothing else to do. */
  private mountPages(): void {
    const { activeLeafId } = this.layout;
    const seen = this.shownGroups()
      .map((group) => visibleLeaf(group)!.id)
      .sort((a, b) => Number(b === activeLeafId) - Number(a === activeLeafId));
    const mounting = seen.map((leafId) => this.ensureLeafMounted(leafId)).filter((promise) => promise !== null);
    if (mounting.length > 0) this.visiblePagesMounted = Promise.all(mounting).then(() => {});
    void this.mountHiddenPages();
  }

  private async mountHiddenPages(): Promise<void> {
    if (this.mountingHidden) return;
    this.mountingHidden = true;
    try {
      for (;;) {
        await this.visiblePagesMounted;
        const next = this.nextHiddenLeaf();
        if (!next) return;
        await new Promise<void>((resolve) => (this.ports.whenIdle ?? whenIdle)(resolve));
        // It may have been closed or opened meanwhile.
        if (this.nextHiddenLeaf() === next) await this.ensureLeafMounted(next);
      }
    } finally {
      this.mountingHidden = false;
    }
  }

  private nextHiddenLeaf(): string | undefined {
    if (workspaceState.workspace === null) return undefined;
    const waits = (leafId: string) => {
      const record = this.mounts.get(leafId);
      const known = this.pages.some(({ id }) => id === record?.pageId);
      return record !== undefined && known && !record.isMounted && !record.mountPromise;
    };
    return this.shownGroups()
      .flatMap(leavesOf)
      .map(({ id }) => id)
      .find(waits);
  }

  private shownGroups(): LayoutTabGroup[] {
    const { regionGroupIds } = this.region;
    return tabGroupsOf(this.layout.root).filter(({ id }) => !regionGroupIds || regionGroupIds.has(id));
  }

  ensureLeafMounted(leafId: string): Promise<void> | null {
    const record = this.mounts.get(leafId);
    if (!record || record.isMounted || record.mountPromise) return record?.mountPromise ?? null;
    const page = this.pages.find(({ id }) => id === record.pageId);
    if (page) return this.mounter.mount(leafId, record, page);
    this.showMissingPage(record.container);
    return null;
  }

  showMissingPage(container: HTMLElement): void {
    const text = workspaceState.arePagesSettled
      ? "This page is unavailable. Open Settings → Plugins to review it."
      : "Waiting for this page to become available…";
    if (container.textContent === text) return;
    container.replaceChildren(buildElement("p", { class: "ws-pane-note", role: "status", text }));
  }

  remountLeaf(leafId: string, pageId: PageId, params: PageParams | null): void {
    const record = this.mounts.get(leafId);
    const page = this.pages.find(({ id }) => id === pageId);
    if (!record || !page) return;
    this.mounter.unmountLeaf(record);
    record.pageId = pageId;
    record.pendingNav = params && Object.keys(params).length > 0 ? params : null;
    const label = this.labelOf(pageId, params ?? {});
    this.applyWorkspaceLayout(patchLeaf(this.layout, leafId, { pageId, params: params ?? {}, label }));
  }

  refreshWorkspacePages({ settled = workspaceState.arePagesSettled } = {}): void {
    workspaceState.arePagesSettled = settled;
    for (const record of [...this.mounts.values(), ...this.floats.mounts()]) {
      const isGone = !this.pages.some(({ id }) => id === record.pageId);
      if (isGone && record.isMounted) this.mounter.unmountLeaf(record);
    }
    this.renderWorkspace();
  }

  private fail(paneId: string, record: LeafMountRecord, error: unknown): void {
    const page = this.pages.find(({ id }) => id === record.pageId);
    this.mounter.unmountLeaf(record);
    if (!page) return;
    record.isMounted = true;
    this.showFailure(paneId, record, page, error);
  }

  private showFailure(paneId: string, record: LeafMountRecord, page: PageEntry, error: unknown): void {
    const { disablePlugin } = this.ports;
    const reload = async () => {
      workspaceState.errorDismissed = false;
      if (await this.ports.reloadFor?.(page)) return;
      this.mounter.unmountLeaf(record);
      record.pendingNav = currentEntry(record)?.params ?? null;
      void this.mounter.mount(paneId, record, this.pages.find(({ id }) => id === page.id) ?? page);
    };
    const dismiss = () => {
      workspaceState.errorDismissed = true;
      record.container.replaceChildren(
        buildElement("p", { class: "ws-pane-note", text: "This page is not available." }),
      );
    };
    record.container.replaceChildren(
      isPluginPage(page)
        ? createPluginViewError(page.title, error, {
            onRetry: reload,
            onDisable: disablePlugin && (() => disablePlugin(page)),
          })
        : createPageError(error, { onDismiss: dismiss, onReload: reload }),
    );
  }

  private paneHost(paneId: string): PaneHost {
    const setContext: PaneHost["setContext"] = (subject) => this.ports.onSubjectChange?.(paneId, subject);
    const leafRecord = this.mounts.get(paneId);
    if (leafRecord) {
      return {
        record: leafRecord,
        leafId: paneId,
        floatId: null,
        setContext,
        setTitle: (label) => this.relabel(paneId, label),
        fail: (error) => this.fail(paneId, leafRecord, error),
        pushNav: (params) => this.pushNav(paneId, leafRecord, { pageId: leafRecord.pageId, params }),
        keepNav: (params) => {
          leafRecord.navHistory[leafRecord.navIndex] = { page: leafRecord.pageId, params };
          this.applyWorkspaceLayout(patchLeaf(this.layout, paneId, { params }));
        },
        close: () => this.closeLeaves([paneId]),
      };
    }
    const record = this.floats.mountOf(paneId)!;
    return {
      record,
      leafId: null,
      floatId: paneId,
      floatingPane: this.floats.paneOf(paneId),
      setContext,
      setTitle: (title) => this.applyFloats(patchFloat(this.layout, paneId, { title })),
      fail: (error) => this.fail(paneId, record, error),
      pushNav: (params) => this.applyFloats(patchFloat(this.layout, paneId, { params })),
      keepNav: (params) => this.applyFloats(patchFloat(this.layout, paneId, { params })),
      close: () => this.floats.close(paneId),
    };
  }

  private pushNav(leafId: string, record: LeafMountRecord, { pageId, params }: PageRequest): void {
    pushLeafHistoryEntry(record, pageId, params);
    if (pageId === record.pageId) this.applyWorkspaceLayout(patchLeaf(this.layout, leafId, { params }));
  }

  private relabel(leafId: string, label: string): void {
    if (findLeaf(this.layout.root, leafId)?.label === label) return;
    this.applyWorkspaceLayout(patchLeaf(this.layout, leafId, { label }));
  }

  private labelOf(pageId: PageId, params: PageParams): string {
    const item = tabItemOf(pageId, params);
    const title = item && findItem(this.ports.vault, item.id)?.title;
    return title || this.pages.find(({ id }) => id === pageId)?.title || pageId;
  }

  // Opening

  openInActiveLeaf(pageId: PageId, params: PageParams = {}, options?: OpenOptions): void {
    whenFileIsReady(this.ports.vault, pageId, params, (ready) => openInActiveLeaf(this, pageId, ready, options));
  }

  openInNewTab(pageId: PageId, params: PageParams = {}, groupId?: string | null, options?: NewTabOptions): void {
    whenFileIsReady(this.ports.vault, pageId, params, (ready) => openInNewTab(this, pageId, ready, groupId, options));
  }

  openItemToRight(item: OpenTarget, leafId?: string | null): void {
    const route = resolveOpenTarget(this.ports, item);
    if (route) this.openPageToRight(route.pageId, route.params, leafId);
  }

  openPageToRight(pageId: PageId, params: PageParams = {}, leafId?: string | null): void {
    // Another one may be active by the time the file is ready.
    const from = leafId ?? this.layout.activeLeafId;
    whenFileIsReady(this.ports.vault, pageId, params, (ready) => openPageToRight(this, pageId, ready, from));
  }

  openFloat(pageId: PageId, params: PageParams = {}, title?: string, options?: { maximized?: boolean }): void {
    whenFileIsReady(this.ports.vault, pageId, params, (ready) => this.floats.openFloat(pageId, ready, title, options));
  }

  enterFloat(floatId: string): void {
    goToFloatingPage(this, floatId);
  }

  popOut(leafId: string): void {
    const leaf = findLeaf(this.layout.root, leafId);
    const item = leaf && tabItemOf(leaf.pageId, shownParams(this, leaf));
    if (!item) return;
    whenFileIsReady(this.ports.vault, item.pageId, item.params, (ready) => {
      this.floats.openFloat(item.pageId, ready, leaf.label, { begin: { ...paramsHere(this, leaf), ...ready } });
      this.closeLeaves([leafId]);
    });
  }

  openItemInFloatingPane(item: OpenTarget, options?: { maximized?: boolean }): void {
    const route = resolveOpenTarget(this.ports, item);
    if (route) this.openFloat(route.pageId, route.params, route.label, options);
  }

  openHoverFloat(title: string, anchor: AnchorRect, parent?: string | null, options?: HoverFloatOptions): void {
    void this.floats.openHoverFloat(title, anchor, parent, options);
  }

  scheduleTopHoverDismiss(floatId?: string | null): void {
    this.floats.scheduleTopHoverDismiss(floatId);
  }

  closeTopPreview(): boolean {
    return this.floats.closeTopPreview();
  }

  findLeafShowingItem(pageId: PageId, params: PageParams) {
    return findLeafShowingItem(this, pageId, params);
  }

  // The active tab

  getActivePageId(): PageId | null {
    return findLeaf(this.layout.root, this.layout.activeLeafId)?.pageId ?? null;
  }

  getActiveParams(): PageParams {
    const leaf = findLeaf(this.layout.root, this.layout.activeLeafId);
    return leaf ? shownParams(this, leaf) : {};
  }

  pushNavEntry(entry: PageRequest): void {
    const { activeLeafId } = this.layout;
    const record = this.mounts.get(activeLeafId);
    if (record) this.pushNav(activeLeafId, record, entry);
  }

  sendToActivePage(params: PageParams): void {
    deliverNavigateWhenMounted(this, this.layout.activeLeafId, params);
  }

  focusActivePage(): void {
    focusLeafPage(this, this.layout.activeLeafId);
  }

  enterFirstPage(): Promise<void> {
    return enterFirstPage(this, this.layout.activeLeafId);
  }

  navigateLeafBack(leafId = this.layout.activeLeafId): void {
    stepLeafHistory(this, leafId, -1);
  }

  navigateLeafForward(leafId = this.layout.activeLeafId): void {
    stepLeafHistory(this, leafId, 1);
  }

  activateLeaf(leafId: string): void {
    activateLeaf(this, leafId);
    goToLeafPage(this, leafId);
  }

  // Arranging

  closeActiveLeaf(): void {
    // Whoever works in a floating pane means that one, and not the tab beneath, which it may even hide.
    if (this.floats.closeFocused()) return;
    this.closeLeaves([this.layout.activeLeafId]);
    this.focusActivePage();
  }

  closeLeaves(leafIds: Iterable<string>): void {
    const next = removeLeavesFromLayout(this.layout, new Set(leafIds));
    if (next !== this.layout) this.applyWorkspaceLayout(next);
  }

  togglePin(leafId = this.layout.activeLeafId): void {
    const leaf = findLeaf(this.layout.root, leafId);
    if (!leaf) return;
    this.applyWorkspaceLayout(patchLeaf(this.layout, leafId, { pinned: !leaf.pinned }));
    this.enterFromBar();
  }

  splitLeaf(leafId: string | null, direction: SplitDirection): void {
    const leaf = findLeaf(this.layout.root, leafId ?? this.layout.activeLeafId);
    if (!leaf) return;
    const copy = newLeaf(leaf.pageId, { ...shownParams(this, leaf) }, leaf.label);
    const begin = paramsHere(this, leaf);
    showPage(this, splitGroupWithLeaf(this.layout, leaf.id, direction, copy));
    // Its page isn't there yet.
    this.recordOf(copy.id).pendingNav = begin;
  }

  toggleMaximize(groupId?: string): void {
    const id = groupId ?? groupOfLeaf(this.layout.root, this.layout.activeLeafId)?.id;
    const next = id ? toggleMaximizedGroup(this.layout, id) : this.layout;
    if (next === this.layout) return;
    this.applyWorkspaceLayout(next);
    this.enterFromBar();
  }

  restoreWorkspace(saved: WorkspaceLayout): void {
    const layout = parseWorkspaceLayout(JSON.stringify(saved, withoutQuestion));
    if (!layout) return;
    // A saved tab may have the id of an open one that shows something else by now.
    for (const record of this.mounts.values()) this.mounter.unmountLeaf(record);
    for (const record of this.mounts.values()) record.container.remove();
    this.mounts.clear();
    for (const { id } of this.layout.floats) this.floats.destroyView(id);
    this.rendered = null;
    showPage(this, layout);
  }

  // What a person does to the drawn workspace

  activateTab(groupId: string, index: number): void {
    const leaf = findTabGroup(this.layout.root, groupId)?.children[index];
    if (leaf) activateLeaf(this, leaf.id);
  }

  enterTab(groupId: string, index: number): void {
    this.activateTab(groupId, index);
    this.focusActivePage();
  }

  enterPane(leafId: string): void {
    if (leafId !== this.layout.activeLeafId) activateLeaf(this, leafId);
  }

  /** What was closed may have had the focus. */
  closeTabs(leafIds: readonly string[]): void {
    const isInBar = isKeyboardInBar();
    this.closeLeaves(leafIds);
    if (isInBar) this.view.focusTab(this.layout.activeLeafId);
    else this.enterFromBar();
  }

  stepHistory(leafId: string, step: -1 | 1): void {
    stepLeafHistory(this, leafId, step, !isKeyboardInBar());
  }

  /** Whoever has pressed something in a tab bar goes on in the page by pointer, and in the bar by keys. */
  private enterFromBar(): void {
    const { activeLeafId } = this.layout;
    const isEntered = this.mounts.get(activeLeafId)?.container.contains(document.activeElement);
    if (!isEntered && !isKeyboardInBar()) goToLeafPage(this, activeLeafId);
  }

  revealFolder(path: string): void {
    this.ports.revealFolder?.(path);
  }

  openTabMenu(at: { x: number; y: number }, leafId: string, groupId: string): void {
    const leaf = findLeaf(this.layout.root, leafId);
    const group = findTabGroup(this.layout.root, groupId);
    if (!leaf || !group) return;
    this.pathPopover.hide();
    const item = tabItemOf(leaf.pageId, shownParams(this, leaf));
    const itemTitle = (item && itemRecord(this.ports.vault, item.id)?.title) || "Untitled";
    openTabMenu(at, { leaf, group, item, itemTitle, region: this.region }, this, this.ports.favourites);
  }

  resizeSplit(splitId: string, sizes: readonly number[]): void {
    const root = withSizes(this.layout.root, splitId, sizes);
    workspaceState.workspace = { ...this.layout, root };
    this.saveLayout();
  }

  moveTab(leafId: string, { groupId, place }: TabTarget): void {
    const next =
      typeof place === "object"
        ? moveLeafToNewSplit(this.layout, leafId, groupId, place.direction, place.position)
        : moveLeafToGroup(this.layout, leafId, groupId, place === "center" ? null : place);
    showPage(this, next);
  }

  moveGroup(sourceId: string, { groupId, place }: PaneTarget): void {
    const source = findTabGroup(this.layout.root, sourceId);
    const moved = source && visibleLeaf(source);
    const next =
      place === "center"
        ? mergeGroupInto(this.layout, sourceId, groupId)
        : moveGroupToSplit(this.layout, sourceId, groupId, place.direction, place.position);
    if (moved && next !== this.layout) showPage(this, withActiveLeaf(next, moved.id));
  }
}

function isKeyboardInBar(): boolean {
  return document.querySelector(".ws-tabbar :focus-visible") !== null;
}

function withSizes(node: WorkspaceLayout["root"], splitId: string, sizes: readonly number[]): WorkspaceLayout["root"] {
  if (node.type === "tabs") return node;
  if (node.id === splitId) return { ...node, sizes };
  return { ...node, children: node.children.map((child) => withSizes(child, splitId, sizes)) };
}

/** Once the next frame is drawn and the window has a moment to spare, but never much later than that. */
function whenIdle(work: () => void): void {
  requestAnimationFrame(() => requestIdleCallback(() => work(), { timeout: 1000 }));
}

import type { PageEntry, PageId } from "../../records/workspace/core-pages";
import { workspaceItemIdentity } from "../../records/workspace/item-identity";
import type { FloatingPaneRecord, PageParams, PaneRect, WorkspaceLayout } from "../../records/workspace/layout";
import { newLayoutId, patchFloat } from "../../records/workspace/layout-tree";
import type { LeafMountRecord } from "../../records/workspace/leaf-mount";
import type { AnchorRect, HoverFloatOptions } from "../../records/workspace/page-context";
import { clearOf, covers, defaultFloatRect, hoverRect, maximizedRect } from "./float-geometry";
import { FloatingPane, viewportSize } from "./floating-pane";
import { resolveHoverTarget } from "./hover-target";
import { type OpenRoute, redirectRequest } from "./open-targets";
import { dispatchToPage } from "./page-delivery";
import { createMountRecord, type PageMounter } from "./page-mounting";
import type { WorkspacePorts } from "./ports";
import { tabLook } from "./tab-look";

/** How long a preview waits for the pointer to come back or to come in. */
const DISMISS_AFTER_MS = 280;
/** A note that was just opened moves its text, as what stands above it is drawn. */
const SETTLING_FRAMES = 40;

interface FloatView {
  readonly pane: FloatingPane;
  readonly mount: LeafMountRecord;
  dismissal: ReturnType<typeof setTimeout> | undefined;
  /** Holds on a preview: while there are any, it stays. */
  holds: number;
  pointerInside: boolean;
  /** Somebody writes in a preview. */
  isWritten: boolean;
}

export interface FloatingPanesHost {
  readonly ports: WorkspacePorts;
  readonly pages: readonly PageEntry[];
  readonly layout: WorkspaceLayout;
  /** Makes a layout current, and draws and stores its floating panes. */
  applyFloats(layout: WorkspaceLayout): void;
  focusActivePage(): void;
  /** Puts the keyboard into a pane's page. */
  enterFloat(floatId: string): void;
  /** Says why a pane is empty. */
  showMissingPage(container: HTMLElement): void;
}

export interface FloatOptions {
  readonly maximized?: boolean;
  /** What a new pane's page begins with, if that isn't to be kept. */
  readonly begin?: PageParams;
}

/** The panes above the workspace: windows that stay, and hover previews that come and go with the pointer. */
export class FloatingPanes {
  private readonly views = new Map<string, FloatView>();
  /** Ids of the panes, the topmost last. */
  private stacking: string[] = [];
  /** Advanced by every request: a preview that was still being looked up by then never opens. */
  private hoverGeneration = 0;
  private readonly layer = document.createElement("div");
  private frame = 0;

  constructor(
    private readonly host: FloatingPanesHost,
    private readonly mounter: PageMounter,
  ) {
    this.layer.className = "ws-floats";
    document.body.append(this.layer);
    document.addEventListener("beforeinput", this.written, true);
    document.addEventListener("focusin", this.focusedBeneath);
    document.addEventListener("selectionchange", this.caretMoved);
  }

  /** Brings the drawn panes in line with the layout. */
  render(): void {
    const { floats } = this.host.layout;
    for (const id of [...this.views.keys()]) if (!floats.some((float) => float.id === id)) this.destroyView(id);
    for (const float of floats) {
      const view = this.views.get(float.id) ?? this.createView(float);
      view.pane.update(float, tabLook({ ...float, label: float.title }, this.host.pages, this.host.ports.vault));
      this.mountWhenPossible(float, view);
    }
  }

  /** Keeps every pane inside a window that changed its size. */
  fitWindow(): void {
    for (const { pane } of this.views.values()) pane.place();
  }

  destroy(): void {
    for (const id of [...this.views.keys()]) this.destroyView(id);
    this.layer.remove();
    document.removeEventListener("beforeinput", this.written, true);
    document.removeEventListener("focusin", this.focusedBeneath);
    document.removeEventListener("selectionchange", this.caretMoved);
    cancelAnimationFrame(this.frame);
  }

  paneOf(floatId: string): FloatingPane | undefined {
    return this.views.get(floatId)?.pane;
  }

  mountOf(floatId: string): LeafMountRecord | undefined {
    return this.views.get(floatId)?.mount;
  }

  mounts(): LeafMountRecord[] {
    return [...this.views.values()].map(({ mount }) => mount);
  }

  /** Opens a page in a pane that stays. A pane or preview of the same item comes forward instead. */
  openFloat(page: PageId, given: PageParams = {}, title = "", options: FloatOptions = {}): void {
    const { pageId, params } = redirectRequest(this.host.ports, page, given);
    if (!this.host.pages.some(({ id }) => id === pageId)) return;
    const open = this.findFloat({ pageId, params });
    if (open) {
      this.promote(open.id);
      this.retarget(open.id, params);
      if (options.maximized && !open.maximized) this.toggleMaximize(open.id);
      this.host.enterFloat(open.id);
      return;
    }
    const home = defaultFloatRect(this.sidebarEdge(), viewportSize());
    const maximized = options.maximized === true;
    const id = newLayoutId("float");
    this.add({
      id,
      pageId,
      params,
      title: title || this.host.pages.find(({ id }) => id === pageId)?.title || "",
      position: maximized ? maximizedRect(viewportSize()) : this.besideOthers(home),
      ...(maximized && { restorePosition: home }),
      maximized,
      pinned: true,
      hover: false,
    });
    const mount = this.mountOf(id);
    if (mount && options.begin) mount.pendingNav = options.begin;
    this.host.enterFloat(id);
  }

  /** Opens a preview beside an element. From inside a preview, those above it give way; otherwise all do. */
  async openHoverFloat(
    title: string,
    anchor: AnchorRect,
    givenParentId: string | null = null,
    options: HoverFloatOptions = {},
  ): Promise<void> {
    const parentFloatId = givenParentId ?? this.previewUnderPointer();
    const generation = ++this.hoverGeneration;
    const route = await resolveHoverTarget(this.host.ports, title, options).catch(() => null);
    if (!route || generation !== this.hoverGeneration) return;
    if (!this.host.pages.some(({ id }) => id === route.pageId)) return;
    const shown = this.findFloat(route);
    const previews = this.previews().map(({ id }) => id);
    const parent = parentFloatId === null ? -1 : previews.indexOf(parentFloatId);
    if (parentFloatId === null || parent >= 0) {
      for (const id of previews.slice(parent + 1)) {
        if (id !== shown?.id && this.views.get(id)?.holds === 0) this.close(id);
      }
    }
    if (shown) {
      this.cancelDismissal(shown.id);
      this.raise(shown.id);
      this.retarget(shown.id, route.params);
      return;
    }
    this.add(previewOf(route, hoverRect(anchor, viewportSize())));
  }

  /** The pointer left what a preview belongs to. With a pane's id, only previews opened from it are meant. */
  scheduleTopHoverDismiss(floatId: string | null = null): void {
    this.hoverGeneration += 1;
    const previews = this.previews().map(({ id }) => id);
    const parent = floatId === null ? -1 : previews.indexOf(floatId);
    const leaving = parent >= 0 ? previews.slice(parent + 1) : previews.slice(-1);
    for (const id of leaving.reverse()) this.dismissSoon(id);
  }

  closeTopPreview(): boolean {
    const top = this.previews().at(-1);
    if (top) this.close(top.id);
    return top !== undefined;
  }

  /** False when the focus is elsewhere. */
  closeFocused(): boolean {
    const focused = [...this.views].find(([, { pane }]) => pane.element.contains(document.activeElement));
    if (focused) this.close(focused[0]);
    return focused !== undefined;
  }

  dismissPreviews(): void {
    this.hoverGeneration += 1;
    for (const { id } of this.previews()) this.dismissSoon(id);
  }

  close(floatId: string): void {
    const hadFocus = this.paneOf(floatId)?.element.contains(document.activeElement);
    const floats = this.host.layout.floats.filter(({ id }) => id !== floatId);
    this.host.applyFloats({ ...this.host.layout, floats });
    if (hadFocus) this.host.focusActivePage();
  }

  /** Something opens beneath: previews go, and a pane that covers all of it gets its size back. */
  giveWay(): void {
    this.dismissPreviews();
    this.uncover();
  }

  /** Takes a pane's page down, so that the next drawing mounts it anew. */
  destroyView(floatId: string): void {
    const view = this.views.get(floatId);
    if (!view) return;
    this.mounter.unmountLeaf(view.mount);
    // Its field was left by that. What is drawn anew in its place must not close for it.
    clearTimeout(view.dismissal);
    view.pane.element.remove();
    this.views.delete(floatId);
    this.stacking = this.stacking.filter((id) => id !== floatId);
  }

  /** Whoever goes on writing wants to see the text, though the pointer still rests on a link. */
  private readonly written = (event: Event): void => {
    const target = event.target as Node;
    const looking = [...this.views.values()].some(({ pointerInside }) => pointerInside);
    const preview = this.previews().find(({ id }) => this.paneOf(id)?.element.contains(target));
    if (preview) this.holdWhileWritten(preview.id);
    else if (!looking && !this.layer.contains(target)) this.dismissPreviews();
  };

  /** Wherever the pointer goes meanwhile: with the preview closed, the next words would go into the text beneath. */
  private holdWhileWritten(floatId: string): void {
    const view = this.views.get(floatId);
    if (!view || view.isWritten) return;
    view.isWritten = true;
    const { element } = view.pane;
    const release = this.holdOpen(floatId);
    const leave = ({ relatedTarget }: FocusEvent) => {
      // A window that loses the focus keeps the place for when it has it again.
      if (element.contains(relatedTarget as Node | null) || element.contains(document.activeElement)) return;
      element.removeEventListener("focusout", leave);
      view.isWritten = false;
      release();
    };
    element.addEventListener("focusout", leave);
  }

  /** By a key one gets to lists and texts that a pane covers. Nobody should write there without seeing it. */
  private readonly focusedBeneath = ({ target }: FocusEvent): void => {
    if (target instanceof Element && target.closest(".app-frame")) this.uncover();
  };

  /** One may also write on under a pane, or open a note that has its caret there. */
  private readonly caretMoved = (): void => {
    if (this.host.layout.floats.length === 0) return;
    cancelAnimationFrame(this.frame);
    this.followCaret(SETTLING_FRAMES);
  };

  private followCaret(frames: number): void {
    this.frame = requestAnimationFrame(() => {
      this.uncoverCaret();
      if (frames > 1) this.followCaret(frames - 1);
    });
  }

  private uncoverCaret(): void {
    const line = document.activeElement?.closest(".app-frame") ? caretLine() : null;
    if (!line) return;
    for (const { id, hover, maximized, position } of this.host.layout.floats) {
      if (hover || maximized || !position || !covers(position, line)) continue;
      this.patch(id, { position: clearOf(line, position, viewportSize()) });
    }
  }

  private uncover(): void {
    for (const { id, maximized } of this.host.layout.floats) if (maximized) this.toggleMaximize(id);
  }

  private add(float: FloatingPaneRecord): void {
    this.host.applyFloats({ ...this.host.layout, floats: [...this.host.layout.floats, float] });
  }

  private createView(float: FloatingPaneRecord): FloatView {
    const { id } = float;
    const pane = new FloatingPane(float, {
      raise: () => this.raise(id),
      enter: () => this.host.enterFloat(id),
      moved: (position, dragged) => {
        this.patch(id, { position });
        if (dragged) this.keep(id);
      },
      togglePin: () => this.promote(id),
      toggleMaximize: () => this.toggleMaximize(id),
      close: () => this.close(id),
      pointerInside: (inside) => this.pointerMoved(id, inside),
      holdOpen: () => this.holdOpen(id),
    });
    const view: FloatView = {
      pane,
      mount: createMountRecord(pane.container, float.pageId, float.params),
      dismissal: undefined,
      holds: 0,
      pointerInside: false,
      isWritten: false,
    };
    this.views.set(id, view);
    this.layer.append(pane.element);
    this.raise(id);
    return view;
  }

  private mountWhenPossible(float: FloatingPaneRecord, { mount }: FloatView): void {
    const page = this.host.pages.find(({ id }) => id === float.pageId);
    if (mount.isMounted || mount.mountPromise) return;
    if (page) void this.mounter.mount(float.id, mount, page);
    else this.host.showMissingPage(mount.container);
  }

  private patch(floatId: string, change: Partial<FloatingPaneRecord>): void {
    this.host.applyFloats(patchFloat(this.host.layout, floatId, change));
  }

  private floatOf(floatId: string): FloatingPaneRecord | undefined {
    return this.host.layout.floats.find(({ id }) => id === floatId);
  }

  private findFloat({ pageId, params }: { pageId: PageId; params: PageParams }): FloatingPaneRecord | undefined {
    const wanted = workspaceItemIdentity(pageId, params);
    return this.host.layout.floats.find(
      (float) => wanted !== null && float.pageId === pageId && workspaceItemIdentity(pageId, float.params) === wanted,
    );
  }

  /** Open previews, each opened from the one before it. */
  private previews(): FloatingPaneRecord[] {
    return this.host.layout.floats.filter(({ hover }) => hover);
  }

  /** Most links don't know in which pane they stand. A preview that closed over its own link would never hear it left. */
  private previewUnderPointer(): string | null {
    return this.previews().find(({ id }) => this.views.get(id)?.pointerInside)?.id ?? null;
  }

  private previewsUpTo(floatId: string): string[] {
    const previews = this.previews().map(({ id }) => id);
    return previews.slice(0, previews.indexOf(floatId) + 1);
  }

  private promote(floatId: string): void {
    this.keep(floatId);
    this.raise(floatId);
  }

  /** Turns a preview into a pane that stays. */
  private keep(floatId: string): void {
    this.cancelDismissal(floatId);
    if (this.floatOf(floatId)?.hover) this.patch(floatId, { pinned: true, hover: false });
  }

  private raise(floatId: string): void {
    if (this.stacking.at(-1) === floatId) return;
    this.stacking = [...this.stacking.filter((id) => id !== floatId), floatId];
    this.stacking.forEach((id, order) => {
      this.views.get(id)?.pane.element.style.setProperty("--float-order", String(order));
    });
  }

  private toggleMaximize(floatId: string): void {
    const float = this.floatOf(floatId);
    if (!float) return;
    this.keep(floatId);
    const viewport = viewportSize();
    if (float.maximized) {
      const position = float.restorePosition ?? defaultFloatRect(this.sidebarEdge(), viewport);
      this.patch(floatId, { maximized: false, position, restorePosition: undefined });
    } else {
      const restorePosition = float.position ?? defaultFloatRect(this.sidebarEdge(), viewport);
      this.patch(floatId, { maximized: true, position: maximizedRect(viewport), restorePosition });
    }
  }

  /** Leads an open pane to another place in the same item. */
  private retarget(floatId: string, params: PageParams): void {
    this.patch(floatId, { params });
    const mount = this.views.get(floatId)?.mount;
    if (!mount || (params.lineNumber === undefined && params.annotationId === undefined)) return;
    const deliver = () => {
      if (this.views.get(floatId)?.mount === mount) dispatchToPage(mount, params);
    };
    if (mount.mountPromise) void mount.mountPromise.then(deliver);
    else deliver();
  }

  /** A preview keeps those open from which it was opened. */
  private pointerMoved(floatId: string, inside: boolean): void {
    const view = this.views.get(floatId);
    if (view) view.pointerInside = inside;
    for (const id of this.previewsUpTo(floatId)) {
      if (inside) this.cancelDismissal(id);
      else this.dismissSoon(id);
    }
  }

  private dismissSoon(floatId: string): void {
    const view = this.views.get(floatId);
    // A quick pointer is in the preview before its link hears that it left.
    if (!view || view.pointerInside || !this.floatOf(floatId)?.hover) return;
    clearTimeout(view.dismissal);
    view.dismissal = setTimeout(() => {
      if (view.holds === 0) this.close(floatId);
    }, DISMISS_AFTER_MS);
  }

  private cancelDismissal(floatId: string): void {
    clearTimeout(this.views.get(floatId)?.dismissal);
  }

  private holdOpen(floatId: string): () => void {
    const held = this.previewsUpTo(floatId).flatMap((id) => {
      const view = this.views.get(id);
      return view ? [{ id, view }] : [];
    });
    for (const { view } of held) {
      clearTimeout(view.dismissal);
      view.holds += 1;
    }
    let released = false;
    return () => {
      if (released) return;
      released = true;
      for (const { view } of held) view.holds -= 1;
      // The pointer may have left meanwhile, and won't leave again.
      if (!held.some(({ view }) => view.pointerInside)) for (const { id } of held) this.dismissSoon(id);
    };
  }

  /** A new pane leaves the title of the one beneath it in sight. */
  private besideOthers(home: PaneRect): PaneRect {
    const taken = (x: number) => this.host.layout.floats.some(({ position }) => position?.x === x);
    let { x, y } = home;
    for (let step = 0; step < 8 && taken(x); step++) {
      x += 28;
      y += 28;
    }
    return { ...home, x, y };
  }

  /** Where the workspace begins: right of the sidebar, and of the file panel while that is open. */
  private sidebarEdge(): number {
    const panel = document.getElementById("file-panel");
    const open = panel?.classList.contains("open") || document.body.classList.contains("file-panel-pinned");
    const edge = (open ? panel : document.getElementById("icon-sidebar"))?.getBoundingClientRect().right;
    return edge && Number.isFinite(edge) && edge > 0 ? edge : 48;
  }
}

function previewOf({ pageId, params, label }: OpenRoute, position: PaneRect): FloatingPaneRecord {
  const id = newLayoutId("float");
  return { id, pageId, params, title: label, position, maximized: false, pinned: false, hover: true };
}

/** Where the caret of a text stands. */
function caretLine(): DOMRect | null {
  const selection = getSelection();
  if (!selection?.isCollapsed || !document.activeElement?.matches('[contenteditable="true"]')) return null;
  const range = selection.getRangeAt(0);
  const { startContainer: node, startOffset } = range;
  const [caret] = range.getClientRects();
  if (caret) return caret;
  // An empty line has no letter beside which it would stand.
  const line = node.childNodes[startOffset] ?? node;
  const { left, top, height } = (line instanceof Element ? line : line.parentElement!).getBoundingClientRect();
  return new DOMRect(left, top, 1, height);
}

import { isPluginPage, type PageEntry, type PageId } from "../../records/workspace/core-pages";
import type { PageParams } from "../../records/workspace/layout";
import type { LeafMountRecord } from "../../records/workspace/leaf-mount";
import type { PageContext, PageInstance, PageModule } from "../../records/workspace/page-context";
import { PlaceFollower } from "./page-place";

export interface PageMountPorts {
  loadPage(page: PageEntry): Promise<PageModule>;
  createContext(paneId: string, initialParams: PageParams | undefined): PageContext;
  showFailure(paneId: string, record: LeafMountRecord, page: PageEntry, error: unknown): void;
}

/** A record for a pane that has not shown anything yet. */
export function createMountRecord(container: HTMLElement, pageId: PageId, params: PageParams): LeafMountRecord {
  const given = Object.keys(params).length > 0 ? params : null;
  return {
    container,
    follower: new PlaceFollower(container),
    module: null,
    instance: null,
    ctx: null,
    pageId,
    isMounted: false,
    navHistory: [{ page: pageId, params: given }],
    navIndex: 0,
    navigatingHistory: false,
    pendingNav: given,
    mountPromise: null,
    mountGeneration: 0,
  };
}

/** Mounts and unmounts pages in the panes of one workspace. A page's module is loaded once. */
export class PageMounter {
  private readonly modules = new Map<string, PageModule>();

  constructor(private readonly ports: PageMountPorts) {}

  /** Starts to mount a page in an empty pane. The promise never rejects: a failure shows in the pane. */
  mount(paneId: string, record: LeafMountRecord, page: PageEntry): Promise<void> {
    const generation = record.mountGeneration;
    record.container.replaceChildren();
    record.container.setAttribute("aria-busy", "true");
    const mounting = this.start(paneId, record, page, generation).finally(() => {
      if (record.mountGeneration !== generation) return;
      record.mountPromise = null;
      record.container.removeAttribute("aria-busy");
    });
    record.mountPromise = mounting;
    return mounting;
  }

  private async start(paneId: string, record: LeafMountRecord, page: PageEntry, generation: number): Promise<void> {
    const { container } = record;
    const isCurrent = () => record.mountGeneration === generation;
    container.dataset.page = page.id;
    record.isMounted = true;
    try {
      const module = await this.moduleOf(page);
      if (!isCurrent()) return;
      const initialParams = record.pendingNav ?? undefined;
      record.pendingNav = null;
      const ctx = this.ports.createContext(paneId, initialParams);
      record.ctx = ctx;
      record.module = module;
      const instance = (await module.mount(container, ctx)) ?? null;
      if (isCurrent()) record.instance = instance;
      else destroyLate(instance);
    } catch (error) {
      if (!isCurrent()) return;
      console.error(`[workspace] Failed to mount "${page.id}":`, error);
      this.ports.showFailure(paneId, record, page, error);
    }
  }

  /** Views of plug-ins change while the application runs, so that theirs are asked for each time. */
  private async moduleOf(page: PageEntry): Promise<PageModule> {
    if (isPluginPage(page)) return this.ports.loadPage(page);
    const key = page.entry || page.module;
    const module = this.modules.get(key) ?? (await this.ports.loadPage(page));
    this.modules.set(key, module);
    return module;
  }

  /** Takes down whatever a pane shows. A mount still under way destroys its own result when it arrives. */
  unmountLeaf(record: LeafMountRecord): void {
    const { container, instance, module } = record;
    // Fields hand over what was typed when they are left. Closed by a key, their page has to see to that.
    const focused = document.activeElement;
    // The container itself keeps the keys for what it shows next.
    if (focused instanceof HTMLElement && focused !== container && container.contains(focused)) focused.blur();
    record.mountGeneration += 1;
    record.mountPromise = null;
    record.navSnapshotProvider = null;
    record.isMounted = false;
    record.instance = null;
    record.module = null;
    record.ctx = null;
    if (instance?.destroy) attempt("instance.destroy()", () => instance.destroy?.());
    else if (module?.unmount) attempt("unmount()", () => module.unmount?.());
    container.replaceChildren();
    container.removeAttribute("aria-busy");
    delete container.dataset.page;
  }
}

function destroyLate(instance: PageInstance | null): void {
  try {
    instance?.destroy?.();
  } catch (error) {
    console.error("[workspace] Error disposing stale page mount:", error);
  }
}

function attempt(name: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error(`[workspace] Error during ${name}:`, error);
  }
}

import { buildElement } from "../kit/build-element";
import { PlaceFollower } from "./page-place";
import type { PluginViews } from "./ports";
import { type CorePageEntry, isPluginPage, type PageEntry } from "./records/core-pages";
import type { PageParams } from "./records/layout";
import type { LeafMountRecord } from "./records/leaf-mount";
import type { PageContext, PageInstance, PageModule } from "./records/page-context";

export interface PageMountPorts {
  loadPage(page: CorePageEntry): Promise<PageModule>;
  createContext(paneId: string, page: CorePageEntry, initialParams: PageParams | undefined): PageContext;
  showFailure(paneId: string, record: LeafMountRecord, page: PageEntry, error: unknown): void;
  readonly pluginViews?: PluginViews;
}

/** A record for a pane that has not shown anything yet. */
export function createMountRecord(container: HTMLElement, pageId: string, params: PageParams): LeafMountRecord {
  const given = Object.keys(params).length > 0 ? params : null;
  return {
    container,
    follower: new PlaceFollower(container),
    module: null,
    instance: null,
    ctx: null,
    pageId,
    pageType: null,
    navHistory: [{ page: pageId, params: given }],
    navIndex: 0,
    navigatingHistory: false,
    pendingNav: given,
    iframe: null,
    mountPromise: null,
    mountGeneration: 0,
    pluginAbortController: null,
    pluginMountToken: 0,
    pluginId: null,
    sandboxView: null,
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

  private start(paneId: string, record: LeafMountRecord, page: PageEntry, generation: number): Promise<void> {
    if (!isPluginPage(page)) return this.mountCorePage(paneId, record, page, generation);
    if (this.ports.pluginViews) return this.ports.pluginViews.mount(paneId, record, page);
    record.pageType = "unsupported";
    record.container.replaceChildren(buildElement("p", { class: "ws-pane-note", text: "This page is not available." }));
    return Promise.resolve();
  }

  private async mountCorePage(
    paneId: string,
    record: LeafMountRecord,
    page: CorePageEntry,
    generation: number,
  ): Promise<void> {
    const { container } = record;
    const isCurrent = () => record.mountGeneration === generation;
    container.dataset.page = page.id;
    record.pageType = "core";
    try {
      const module = await this.moduleOf(page);
      if (!isCurrent()) return;
      const initialParams = record.pendingNav ?? undefined;
      record.pendingNav = null;
      const ctx = this.ports.createContext(paneId, page, initialParams);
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

  private async moduleOf(page: CorePageEntry): Promise<PageModule> {
    const key = page.entry || page.module;
    const module = this.modules.get(key) ?? (await this.ports.loadPage(page));
    this.modules.set(key, module);
    return module;
  }

  /** Takes down whatever a pane shows. A mount still under way destroys its own result when it arrives. */
  unmountLeaf(record: LeafMountRecord): void {
    const { container, instance, module, pageType } = record;
    record.mountGeneration += 1;
    record.mountPromise = null;
    record.navSnapshotProvider = null;
    record.pageType = null;
    if (pageType === "core") {
      record.instance = null;
      record.module = null;
      record.ctx = null;
      if (instance?.destroy) attempt("instance.destroy()", () => instance.destroy?.());
      else if (module?.unmount) attempt("unmount()", () => module.unmount?.());
    } else if (pageType && pageType !== "unsupported") {
      this.ports.pluginViews?.unmount(record);
    }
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

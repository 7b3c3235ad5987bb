/*
 * Turns a plug-in's wish to show a note, a file, one of its views or the settings into a page id
 * with parameters, and leaves the opening itself to the ports. Notes and files share one path: the
 * route port picks the page, which goes to the active leaf unless a new pane was asked for. Views
 * are looked up among the registered plug-in pages and go to a new tab. No state is kept between
 * calls.
 */
import type { JsonValue } from "../../records/plugin-api/shapes";
import type { PageId, PluginPageEntry } from "../../records/workspace/core-pages";
import { isPluginPage, type PageEntry } from "../../records/workspace/core-pages";
import type { PageParams, PageRequest } from "../../records/workspace/layout";
import type { OpenTarget } from "../../records/workspace/page-context";
import { PluginHostError } from "../contracts/errors";
import { requireAssetPath } from "../services/asset-content";
import { checkPluginViewState } from "./view-state";

export interface PluginNavigationPorts {
  pages(): readonly PageEntry[];
  openInActiveLeaf(pageId: PageId, params: PageParams): void;
  openInNewTab(pageId: PageId, params: PageParams, options?: { readonly allowDuplicate?: boolean }): void;
  /** The page that shows a note or a file: canvases and drawings have their own. Null for what none shows. */
  route(target: OpenTarget): PageRequest | null;
}

interface PlaceOptions {
  readonly newPane?: boolean;
}

/** Where plug-ins may lead a person. */
export class PluginNavigation {
  constructor(private readonly ports: PluginNavigationPorts) {}

  openNote(noteId: string, options?: PlaceOptions): void {
    this.open({ kind: "meta", id: noteId }, options);
  }

  openAsset(path: string, options?: PlaceOptions): void {
    // The result isn't used, so only a throw from this check keeps a path from being routed.
    requireAssetPath(path);
    this.open({ kind: "asset", path }, options);
  }

  /** Opens another view of the same plug-in, by its own id or by its global one. */
  openView(pluginId: string, viewId: string, state: JsonValue | null = null): void {
    // For plug-in "hello", "board" and "hello:board" both become "hello:board", while
    // "other:board" becomes "hello:other:board" and so can't reach the other plug-in's view.
    const globalId = viewId.startsWith(`${pluginId}:`) ? viewId : `${pluginId}:${viewId}`;
    const view = this.viewsOf(pluginId).find(({ id }) => id === globalId);
    if (view) {
      const params = { pluginViewState: checkPluginViewState(state) };
      // Duplicates are allowed so that one view can be open several times, each with its own
      // state.
      this.ports.openInNewTab(view.id, params, { allowDuplicate: true });
      return;
    }
    throw new PluginHostError("view.not-found", "The requested plugin view is not registered.");
  }

  /** Without a plug-in, the list of all. */
  openSettings(pluginId?: string, pluginSectionId?: string): void {
    // A missing or empty id spreads to nothing, which leaves its key out of the parameters
    // altogether.
    const params = { section: "plugins", ...(pluginId && { pluginId }), ...(pluginSectionId && { pluginSectionId }) };
    this.ports.openInActiveLeaf("settings", params);
  }

  private viewsOf(pluginId: string): readonly PluginPageEntry[] {
    return this.ports
      .pages()
      .filter(isPluginPage)
      .filter((page) => page.pluginId === pluginId);
  }

  private open(target: OpenTarget, options?: PlaceOptions): void {
    const route = this.ports.route(target);
    // A target that no page shows is passed over silently: nothing opens and the caller gets no
    // error.
    if (!route) return;
    if (options?.newPane) this.ports.openInNewTab(route.pageId, route.params);
    else this.ports.openInActiveLeaf(route.pageId, route.params);
  }
}

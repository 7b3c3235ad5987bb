/*
 * Merges what plug-ins contribute into the shared workspace state and draws their buttons in the
 * icon sidebar. A snapshot replaces the one before it as a whole: pages, commands and navigation
 * items are written to the state first, because the drawing reads the items from there. The
 * sandbox and live views arrive by setters of their own, which run the last snapshot through the
 * same path again.
 */
import { buildElement } from "../kit/build-element";
import { createIconButton } from "../kit/controls";
import { pluginIcon } from "../kit/icons";
import { type CorePageEntry, type PluginPageEntry, storedPageId } from "../records/workspace/core-pages";
import type { ShellActions } from "../records/workspace/shell-actions";
import type { PluginCommandEntry, PluginNavigationItem, WorkspaceState } from "../records/workspace/workspace-state";

/** What the active plug-ins contribute to the shell, all of it at once. */
export interface ContributionSnapshot {
  readonly views: readonly {
    readonly globalId: string;
    readonly title: string;
    readonly icon?: string;
    readonly pluginId: string;
    readonly generationId?: string;
  }[];
  readonly commands: readonly PluginCommandEntry[];
  readonly navigationItems: readonly PluginNavigationItem[];
}

export interface ShellNavigationPorts {
  readonly corePages: readonly CorePageEntry[];
  readonly state: Pick<WorkspaceState, "pages" | "pluginCommands" | "pluginNavigationItems">;
  readonly actions: Pick<ShellActions, "renderNavTree">;
  readonly iconSidebar?: HTMLElement | null;
}

/** Keeps the page list and the sidebar's buttons in step with the plug-ins. */
export class ShellNavigationModel {
  /**
   * Null until the first apply(). It is kept so that a change of the sandbox or live views can
   * rebuild everything without a new snapshot.
   */
  private snapshot: ContributionSnapshot | null = null;
  private sandboxViews: readonly PluginPageEntry[] = Object.freeze([]);
  private liveViews: readonly PluginPageEntry[] = Object.freeze([]);

  constructor(private readonly ports: ShellNavigationPorts) {}

  /** Takes over what a change of the plug-ins left. */
  apply({ snapshot }: { readonly snapshot: ContributionSnapshot }): void {
    const { state, actions } = this.ports;
    this.snapshot = snapshot;
    const views = snapshot.views.map(({ globalId, title, icon, pluginId, generationId }): PluginPageEntry => {
      return Object.freeze({ id: storedPageId(globalId), title, icon, pluginView: true, pluginId, generationId });
    });
    this.listPages(views);
    // These are copies, so adding to or removing from the state's arrays doesn't alter the
    // snapshot, which may be applied again.
    state.pluginCommands = [...snapshot.commands];
    state.pluginNavigationItems = [...snapshot.navigationItems];
    this.renderNavigation();
    actions.renderNavTree?.();
  }

  /** Views that plug-ins show in a page of their own. */
  setSandboxViews(views: readonly PluginPageEntry[] | null | undefined): void {
    // The caller may go on changing its own array without effect here; null or undefined empties
    // the list.
    this.sandboxViews = Object.freeze([...(views ?? [])]);
    this.viewsChanged();
  }

  setLiveViews(views: readonly PluginPageEntry[] | null | undefined): void {
    this.liveViews = Object.freeze([...(views ?? [])]);
    this.viewsChanged();
  }

  /** Draws the sidebar's buttons of plug-ins anew; the others stay as they are. */
  renderNavigation(): void {
    const { iconSidebar, state } = this.ports;
    if (!iconSidebar) return;
    // The old buttons are found by the mark that each new one gets below. Without this step, every
    // further call would add the same buttons again.
    for (const button of iconSidebar.querySelectorAll('[data-plugin-navigation="true"]')) button.remove();
    iconSidebar.querySelector(".sidebar-primary")?.append(
      ...state.pluginNavigationItems.map(({ view, pluginId, title, icon }) => {
        const button = createIconButton({
          label: title,
          icon: pluginIcon(icon),
          attributes: {
            class: "kit-icon-button sidebar-icon sidebar-icon-plugin",
            "data-nav": view,
            "data-plugin-navigation": "true",
            "data-plugin-id": pluginId,
          },
        });
        button.append(buildElement("span", { class: "sidebar-icon-label", text: title }));
        return button;
      }),
    );
  }

  private viewsChanged(): void {
    if (this.snapshot) {
      this.apply({ snapshot: this.snapshot });
      return;
    }
    // Before the first snapshot, the core pages and both lists of views can be shown already.
    // Commands and navigation items in the state stay untouched.
    this.listPages([]);
    this.ports.actions.renderNavTree?.();
  }

  private listPages(views: readonly PluginPageEntry[]): void {
    // Core pages come first, then the snapshot's views, then sandbox and live ones. Nothing is
    // merged by id, so a view in two lists appears twice.
    this.ports.state.pages = [...this.ports.corePages, ...views, ...this.sandboxViews, ...this.liveViews];
  }
}

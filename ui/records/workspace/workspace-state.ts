import type { PageEntry, PageId } from "./core-pages";
import type { WorkspaceLayout } from "./layout";

/** A command that a plug-in contributes. */
export interface PluginCommandEntry {
  readonly globalId: string;
  readonly title: string;
  readonly pluginId: string;
}

/** A button of the icon sidebar that opens a plug-in's view. */
export interface PluginNavigationItem {
  /** The global id of the view. */
  readonly view: string;
  readonly pluginId: string;
  readonly title: string;
  /** The name of an icon; one that the application lacks counts as none. */
  readonly icon?: string;
}

/** What the shell and the workspace know of each other. */
export interface WorkspaceState {
  /** Everything that can be shown; written by the shell. */
  pages: readonly PageEntry[];
  /** Whether no more pages are to come for now. */
  arePagesSettled: boolean;
  /** The present arrangement; written by the workspace, absent until it has started. */
  workspace: WorkspaceLayout | null;
  /** True after the user dismissed the report of a page that failed. */
  errorDismissed: boolean;
  vaultReady: boolean;
  pluginCommands: readonly PluginCommandEntry[];
  pluginNavigationItems: readonly PluginNavigationItem[];
}

export const workspaceState: WorkspaceState = {
  pages: [],
  arePagesSettled: false,
  workspace: null,
  errorDismissed: false,
  vaultReady: false,
  pluginCommands: [],
  pluginNavigationItems: [],
};

/** Whether the application has the page: a build may leave some out. */
export function hasPage(id: PageId): boolean {
  return workspaceState.pages.some((page) => page.id === id);
}

import { Slot } from "../../shared/slot";
import type { PluginBlockKind } from "../editor/kit/contracts/slash-services";
import type { MarkdownBlockHost } from "../editor/kit/preview/ports";
import type { PluginPageEntry } from "../records/workspace/core-pages";
import type { PageParams } from "../records/workspace/layout";
import type { PageModule } from "../records/workspace/page-context";
import type { ShortcutRegistry } from "./shortcuts/shortcut-registry";
import type { Workspace } from "./workspace-renderer/workspace-contract";

/** What plug-ins need of the window's frame. */
export interface PluginShell {
  readonly shortcuts: ShortcutRegistry;
  readonly iconSidebar: HTMLElement | null;
  workspace(): Workspace | null;
}

/** What the frame shows of the plug-ins that were started. */
export interface ShownPlugins {
  /** The blocks that can be put into notes. */
  listMarkdownBlocks(): readonly PluginBlockKind[];
  /** What the workspace mounts to show a plug-in's view. */
  loadView(page: PluginPageEntry): PageModule;
  /** Turns a plug-in off once the person has confirmed it. */
  disable(page: PluginPageEntry): Promise<void>;
}

/** The plug-ins of this window, which lie above its frame. */
export interface WindowPlugins {
  /** To be called before anybody can ask for plug-ins. */
  providePluginShell(shell: PluginShell): void;
  /** Starts them as soon as a vault holds any. */
  followPlugins(): void;
  openPlugins(): Promise<ShownPlugins>;
  /** With what a plug-in's viewer shows a file. Null while there are no plug-ins. */
  pluginViewerRoute(path: string, viewerId: string | null): PageParams | null;
  /** Draws the blocks of plug-ins. */
  readonly pluginBlockHost: MarkdownBlockHost;
}

const provided = new Slot<WindowPlugins>();

/** To be called before the window's frame opens. */
export function provideWindowPlugins(plugins: WindowPlugins): void {
  provided.put(plugins);
}

export function windowPlugins(): WindowPlugins {
  if (!provided.current) throw new Error("This window has no plug-ins.");
  return provided.current;
}

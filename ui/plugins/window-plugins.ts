import type { MarkdownBlockHost } from "../editor/kit/preview/ports";
import type { PageParams } from "../records/workspace/layout";
import type { PluginShell } from "../shell/plugins-port";
import { whenVaultOpens } from "../shell/workspace-vault";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import type { Plugins } from "./start";

let shell: PluginShell | null = null;
let running: Promise<Plugins> | null = null;
let plugins: Plugins | null = null;

/** To be called before anybody can ask for plug-ins. */
export function providePluginShell(ports: PluginShell): void {
  shell = ports;
}

/** The plug-ins of this window. Their code is loaded for the first who asks. */
export function openPlugins(): Promise<Plugins> {
  running ??= import("./start")
    .then(async ({ startPlugins }) => {
      plugins = await startPlugins(shell!);
      return plugins;
    })
    .catch((error: unknown) => {
      running = null;
      throw error;
    });
  return running;
}

/** The plug-ins of this window, without loading any. */
export function runningPlugins(): Plugins | null {
  return plugins;
}

/** With what a plug-in's viewer shows a file. Null while there are no plug-ins. */
export function pluginViewerRoute(path: string, viewerId: string | null): PageParams | null {
  return plugins?.viewerRoute(path, viewerId) ?? null;
}

/** Draws the blocks of plug-ins. A note that has one needs plug-ins, if only to say that its own is missing. */
export const pluginBlockHost: MarkdownBlockHost = {
  async mount(element, request) {
    const { markdownBlocks } = await openPlugins();
    return markdownBlocks.mount(element, request);
  },
};

/** Loads what runs plug-ins as soon as a vault holds any. Without them nothing of it is loaded. */
export function followPlugins(): void {
  let stop = () => {};
  whenVaultOpens((vault) => {
    stop = vault.onPersonalPluginChange(open);
    hasPackages(vault).then((isNeeded) => {
      if (isNeeded) open();
      else if (!running) shell?.workspace()?.refreshWorkspacePages({ settled: true });
    }, console.warn);
    return stop;
  });

  function open(): void {
    stop();
    openPlugins().catch((error: unknown) => console.error("[shell] plug-ins are unavailable:", error));
  }
}

async function hasPackages(vault: VaultDataLayer): Promise<boolean> {
  const { candidates, overflow } = await vault.listPersonalPluginCandidates(16);
  return candidates.length > 0 || overflow;
}

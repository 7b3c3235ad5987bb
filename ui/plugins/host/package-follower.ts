import { nextTurn } from "../../../shared/fs/next-turn";
import { getWorkspaceScope, subscribeWorkspaceContext } from "../../vault/data-layer/workspace-scope";
import { createPersonalPluginPackageSource } from "./package-source";
import type { PluginManager } from "./plugin-manager";

/** Has the manager look at the packages of whichever vault is open, and again at those that change there. */
export class PackageFollower {
  private stopListening = () => {};
  private changed = new Set<string>();
  private refreshes = 0;

  constructor(
    private readonly manager: PluginManager,
    /** Hears when the packages of a newly opened vault are known. */
    private readonly onDiscovered: () => void,
  ) {}

  /** The answer ends it. */
  start(): () => void {
    const stop = subscribeWorkspaceContext(() => void this.refreshPluginInventory());
    void this.refreshPluginInventory();
    return () => {
      stop();
      this.stopListening();
    };
  }

  private async refreshPluginInventory(): Promise<void> {
    this.refreshes += 1;
    const refresh = this.refreshes;
    this.stopListening();
    this.changed.clear();
    const { context, dataLayer } = getWorkspaceScope();
    if (context.kind !== "personal" || !dataLayer) {
      this.manager.clearWorkspace(context.kind === "personal" ? "unavailable" : context.kind);
      this.onDiscovered();
      return;
    }
    const listening = [
      dataLayer.onPersonalPluginChange((path) => this.notice(path)),
      dataLayer.onLivePluginEnabledIntentChange(() => {
        void nextTurn().then(() => this.manager.refreshLiveIntents());
      }),
    ];
    this.stopListening = () => {
      for (const stop of listening) stop();
    };
    try {
      this.manager.setWorkspace(createPersonalPluginPackageSource());
      await this.manager.discover();
    } catch (error) {
      if (refresh !== this.refreshes) return;
      const { code = "discovery-unavailable" } = error as { readonly code?: string };
      const message = "Plugin discovery is unavailable for this personal vault.";
      this.manager.clearWorkspace("unavailable", [{ code, message }]);
    }
    // Of a vault that was opened anew meanwhile nothing is known yet.
    if (refresh === this.refreshes) this.onDiscovered();
  }

  /** The index tells its listeners while it writes. What is read because of that waits for a task of its own. */
  private notice(path: string): void {
    const isFirst = this.changed.size === 0;
    this.changed.add(path);
    if (isFirst) void nextTurn().then(() => this.readChanges());
  }

  private async readChanges(): Promise<void> {
    const paths = [...this.changed];
    this.changed.clear();
    if (paths.length > 0) await this.manager.refreshChanges(paths);
  }
}

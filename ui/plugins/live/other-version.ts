import { LIVE_BUNDLE_FILE, PLUGIN_FOLDER } from "../../records/plugin-api/constants";
import { decodeLivePluginBundle, type LivePluginBundle } from "../../records/plugin-api/live-bundle";
import type { WindowSync } from "../../sync/sync-handle";
import { PluginHostError } from "../contracts/errors";
import { ScopedVault } from "../services/scoped-vault";

const pathOf = (pluginId: string) => `${PLUGIN_FOLDER}/${pluginId}/${LIVE_BUNDLE_FILE}`;

/** Where two devices changed a live plug-in, nothing joins their versions: the person chooses one. */
export class OtherLiveVersions {
  constructor(private readonly sync: Pick<WindowSync, "status" | "onStatusChange" | "ensureController">) {}

  /** Names the choice that waits for the person; null when there is none. */
  find(pluginId: string): string | null {
    return this.sync.status().conflicts?.find(({ path }) => path === pathOf(pluginId))?.conflictId ?? null;
  }

  /** Sync tells of every step, most of which concern no plug-in. */
  onChange(listener: () => void): () => void {
    const list = () =>
      (this.sync.status().conflicts ?? [])
        .flatMap(({ path, conflictId = [] }) => (path.endsWith(`/${LIVE_BUNDLE_FILE}`) ? conflictId : []))
        .join();
    let known = list();
    return this.sync.onStatusChange(() => {
      const next = list();
      if (next === known) return;
      known = next;
      listener();
    });
  }

  /** Null when there is none any more, or when the other device has deleted the plug-in. */
  async read(pluginId: string): Promise<LivePluginBundle | null> {
    const choice = this.find(pluginId);
    if (choice === null) return null;
    const review = (await this.sync.ensureController()).review();
    const found = await review?.inspectConflict(pathOf(pluginId), choice);
    if (found?.state !== "active" || found.incoming.content.availability !== "available") return null;
    return decodeLivePluginBundle(found.incoming.content.bytes);
  }

  /** Ends the choice. The version that isn't chosen stays among those that can be taken back. */
  async choose(pluginId: string, conflictId: string, chosen: "here" | "other"): Promise<void> {
    const vault = ScopedVault.require();
    const left =
      chosen === "here" ? await this.read(pluginId) : await vault.run((data) => data.readLivePlugin(pluginId));
    if (left) await vault.run((data) => data.keepLivePluginRevision(left));
    const review = (await this.sync.ensureController()).review();
    const resolution = chosen === "here" ? "keep-local" : "keep-incoming";
    const result = await review?.resolveConflict({ path: pathOf(pluginId), conflictId, resolution });
    if (result?.kind === "resolved") return;
    throw new PluginHostError("live.stale", "A version has changed meanwhile. Look at both again, and choose then.");
  }
}

import type { PluginHostError } from "../contracts/errors";
import type { LoadedPagePlugin, PreparedPlugin } from "../host/loaded-plugin";
import type { VerifiedPluginSnapshot } from "../host/snapshot-check";
import { SandboxCapacity } from "./capacity";
import { buildSandboxBootstrapDocument } from "./page-document";
import { SandboxedPage } from "./page-plugin";

/** Turns approved packages with a page into what runs in cages. */
export class SandboxedPageLoader {
  private readonly capacity = new SandboxCapacity();

  /** `onFailure` hears of a plug-in whose page stopped after it had started. */
  constructor(private readonly onFailure: (pluginId: string, error: PluginHostError) => void) {}

  async prepare(snapshot: VerifiedPluginSnapshot): Promise<PreparedPlugin> {
    const { digest, manifest, pluginId } = snapshot;
    const bootstrap = await buildSandboxBootstrapDocument(snapshot);
    const page = new SandboxedPage(bootstrap, this.capacity, (error) => this.onFailure(pluginId, error));
    return {
      load: async () => Object.freeze<LoadedPagePlugin>({ digest, manifest, startPage: (start) => page.start(start) }),
      release: async () => undefined,
    };
  }
}

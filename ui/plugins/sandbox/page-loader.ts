/*
 * Prepares a verified package for running as a page in cages. The document, policy and plan are
 * built once in prepare, so a page that breaks the rules is refused before anything is loaded, and
 * every later start reuses the result. The counted places and the link to the application's
 * shortcuts are shared by all plug-ins that go through one loader.
 */
import type { ShortcutRegistry } from "../../shell/shortcuts/shortcut-registry";
import type { PluginHostError } from "../contracts/errors";
import type { LoadedPagePlugin, PreparedPlugin } from "../host/loaded-plugin";
import type { VerifiedPluginSnapshot } from "../host/snapshot-check";
import { SandboxCapacity } from "./capacity";
import { buildSandboxBootstrapDocument } from "./page-document";
import { PageKeys } from "./page-keys";
import { SandboxedPage } from "./page-plugin";

/** Turns approved packages with a page into what runs in cages. */
export class SandboxedPageLoader {
  /**
   * One for the whole loader: a separate one for each plug-in could not count the pages of all of
   * them together.
   */
  private readonly capacity = new SandboxCapacity();
  private readonly keys: PageKeys;

  /** `onFailure` hears of a plug-in whose page stopped after it had started, `onMistake` of what its author reads. */
  constructor(
    shortcuts: ShortcutRegistry,
    private readonly onFailure: (pluginId: string, error: PluginHostError) => void,
    private readonly onMistake: (pluginId: string, message: string) => void,
  ) {
    this.keys = new PageKeys(shortcuts);
  }

  async prepare(snapshot: VerifiedPluginSnapshot): Promise<PreparedPlugin> {
    const { digest, manifest, pluginId } = snapshot;
    // The nonce is made here too, so all pages started from one prepared plug-in share it.
    const bootstrap = await buildSandboxBootstrapDocument(snapshot);
    const fail = (error: PluginHostError) => this.onFailure(pluginId, error);
    const tell = (message: string) => this.onMistake(pluginId, message);
    const page = new SandboxedPage(bootstrap, this.capacity, this.keys, fail, tell);
    return {
      load: async () => Object.freeze<LoadedPagePlugin>({ digest, manifest, startPage: (start) => page.start(start) }),
      // Nothing is left to release, because frames and reserved places belong to the scopes they
      // were opened in.
      release: async () => undefined,
    };
  }
}

import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import {
  assertWorkspaceScopeCurrent,
  getWorkspaceScope,
  type WorkspaceScope,
} from "../../vault/data-layer/workspace-scope";
import type { NoteMeta } from "../../vault/index/records";
import { PluginHostError } from "../contracts/errors";

/** One vault of the person's own. Each use fails once another one is open, also when it had begun before. */
export class ScopedVault {
  private constructor(
    private readonly scope: WorkspaceScope,
    private readonly data: VaultDataLayer,
    /** The name under which this device keeps what belongs to plug-ins of the vault. */
    readonly identity: string,
  ) {}

  /** The vault that is open now, or null when it isn't the person's own. */
  static current(): ScopedVault | null {
    const scope = getWorkspaceScope();
    const { context, dataLayer } = scope;
    if (context.kind !== "personal" || !dataLayer) return null;
    const identity = dataLayer.getPersonalPluginVaultIdentity();
    if (identity) return new ScopedVault(scope, dataLayer, identity);
    throw new PluginHostError("plugin-vault-identity-unavailable", "Personal vault identity is unavailable.");
  }

  /** For callers that can do nothing without one. */
  static require(): ScopedVault {
    const vault = ScopedVault.current();
    if (vault) return vault;
    throw new PluginHostError("workspace.plugins-unavailable", "Plugins run only in your own vault.");
  }

  /** For what the window itself shows the person, such as the names of links. No plug-in gets hold of it. */
  get shown(): VaultDataLayer {
    assertWorkspaceScopeCurrent(this.scope);
    return this.data;
  }

  /** Null for a note that plug-ins may not know of. */
  readableNote(noteId: string): NoteMeta | null {
    assertWorkspaceScopeCurrent(this.scope);
    return this.data.readablePluginNoteMeta(noteId);
  }

  /** The note that a title means where it is written; null when there is none. */
  resolveTitle(title: string, sourceNoteId: string): string | null {
    assertWorkspaceScopeCurrent(this.scope);
    return this.data.resolveTitle(title, { sourceNoteId }) ?? null;
  }

  async run<T>(work: (data: VaultDataLayer) => T | Promise<T>): Promise<T> {
    assertWorkspaceScopeCurrent(this.scope);
    const result = await work(this.data);
    assertWorkspaceScopeCurrent(this.scope);
    return result;
  }

  /** The listener hears nothing of another vault. `subscribe` gives what ends it. */
  listen(subscribe: (data: VaultDataLayer) => () => void): () => void {
    assertWorkspaceScopeCurrent(this.scope);
    return subscribe(this.data);
  }
}

/*
 * Manages the served files of one plug-in from loading to disposal. `createRuntimeResources`
 * serves all style sheets before it hands the object out, with their asset references rewritten to
 * served addresses; other declared assets are served when `packageAssets.getUrl` is called. Both
 * ways share one map of servings by path. Style links reach the document through a style handle,
 * and `dispose` takes them out and withdraws the addresses.
 */
import { encodeText } from "../../../shared/encode-text";
import { PluginHostError } from "../contracts/errors";
import type { PluginRuntimeResources, PluginStyleHandle } from "./loaded-plugin";
import { findUnscopedPluginSelectors, rewriteStyleUrls, type StyleDiagnostic } from "./plugin-styles";
import { type PluginResourceAdapter, pluginResourceMediaType, serveResource } from "./resource-adapter";
import type { VerifiedPluginSnapshot } from "./snapshot-check";

export interface RuntimeResourcePorts {
  readonly adapter: PluginResourceAdapter;
  readonly document: Pick<Document, "createElement" | "head">;
  readonly reportDiagnostic: (diagnostic: StyleDiagnostic) => void;
}

/** Serves the style sheets of a plug-in, and its other files when it asks for them. */
export async function createRuntimeResources(
  snapshot: VerifiedPluginSnapshot,
  ports: RuntimeResourcePorts,
): Promise<PluginRuntimeResources> {
  const resources = new RuntimeResources(snapshot, ports);
  try {
    await resources.loadStyles();
  } catch (error) {
    // Sheets and assets served before the failure are withdrawn, since the caller never gets an
    // object to dispose of.
    resources.dispose();
    throw error;
  }
  return resources;
}

class RuntimeResources implements PluginRuntimeResources {
  readonly packageAssets: PluginRuntimeResources["packageAssets"];
  /**
   * Holds promises rather than finished addresses, so that two requests for a path at the same
   * time share one serving.
   */
  private readonly served = new Map<string, Promise<string>>();
  private readonly assets: ReadonlySet<string>;
  private readonly styles: { readonly path: string; readonly url: string }[] = [];
  private links: HTMLLinkElement[] = [];
  private areStylesApplied = false;
  private isDisposed = false;

  constructor(
    private readonly snapshot: VerifiedPluginSnapshot,
    private readonly ports: RuntimeResourcePorts,
  ) {
    this.assets = new Set(snapshot.manifest.assets);
    // The arrow function keeps `this` bound when a plug-in passes `getUrl` around, and freezing
    // stops it from being replaced.
    this.packageAssets = Object.freeze({ getUrl: (path: string) => this.getUrl(path) });
  }

  private async getUrl(path: string): Promise<string> {
    if (!this.assets.has(path)) {
      const message = "packageAssets.getUrl() accepts only an exact manifest-declared asset path.";
      throw new PluginHostError("plugin.package-asset-undeclared", message);
    }
    // Relies on the snapshot holding bytes for each asset its manifest declares; nothing here
    // checks that again.
    return this.serve(path, this.snapshot.files.get(path)!, pluginResourceMediaType(path));
  }

  /** Serves a file once, however often it is asked for. */
  private serve(path: string, bytes: Uint8Array, mediaType: string): Promise<string> {
    if (this.isDisposed) {
      return Promise.reject(new PluginHostError("scope.disposed", "The plugin resource scope is disposed."));
    }
    const known = this.served.get(path);
    if (known) return known;
    const serving = serveResource(this.ports.adapter, { path, bytes, mediaType }).then((url) => {
      // Disposal can happen while the file is on its way. The address is then withdrawn at once,
      // because `dispose` can't yet know it.
      if (!this.isDisposed) return url;
      this.withdraw(url);
      throw new PluginHostError("scope.disposed", "The plugin resource scope was disposed while loading.");
    });
    this.served.set(path, serving);
    // A failed serving is forgotten, so that the next request tries again instead of getting the
    // old error.
    serving.catch(() => this.served.delete(path));
    return serving;
  }

  private withdraw(url: string): void {
    this.ports.adapter.remove(url).catch(() => undefined);
  }

  async loadStyles(): Promise<void> {
    const { manifest, files, pluginId } = this.snapshot;
    const diagnostics: (StyleDiagnostic | null)[] = [];
    // One sheet after another in manifest order, because the links later follow the order of
    // `styles`, and that order decides between equal rules.
    for (const path of manifest.styles ?? []) {
      const css = new TextDecoder().decode(files.get(path));
      diagnostics.push(findUnscopedPluginSelectors(pluginId, path, css));
      // Assets that a sheet needs go through `getUrl`, so a later request for the same asset gets
      // the same address.
      const rewritten = await rewriteStyleUrls(path, css, this.assets, (asset) => this.getUrl(asset));
      const url = await this.serve(path, encodeText(rewritten), "text/css; charset=utf-8");
      this.styles.push({ path, url });
    }
    // Reported after the loop, so a load that fails part way reports none of them.
    for (const diagnostic of diagnostics) if (diagnostic) this.ports.reportDiagnostic(diagnostic);
  }

  /**
   * An active handle applies the styles at once, a preview waits for `commit`. Committing an
   * active handle adds no second set of links.
   */
  createStyleHandle({ mode }: { readonly mode: "active" | "preview" }): PluginStyleHandle {
    if (mode === "active") this.applyStyles();
    return Object.freeze({ commit: () => this.applyStyles(), dispose: () => this.removeStyles() });
  }

  private applyStyles(): void {
    if (this.isDisposed || this.areStylesApplied) return;
    this.areStylesApplied = true;
    this.links = this.styles.map(({ path, url }) => {
      const link = this.ports.document.createElement("link");
      link.rel = "stylesheet";
      link.href = url;
      link.dataset["quimbelPluginStyle"] = this.snapshot.pluginId;
      link.dataset["quimbelPluginStylePath"] = path;
      return link;
    });
    this.ports.document.head.append(...this.links);
  }

  private removeStyles(): void {
    for (const link of this.links) link.remove();
    this.links = [];
  }

  dispose(): void {
    if (this.isDisposed) return;
    // Set before anything else, so that servings still under way see it and withdraw their own
    // addresses.
    this.isDisposed = true;
    this.removeStyles();
    // Finished servings are withdrawn here. Those still running reject in `serve`, and that
    // rejection is swallowed.
    for (const serving of this.served.values()) serving.then((url) => this.withdraw(url)).catch(() => undefined);
    this.served.clear();
  }
}

import type { NativePluginModule } from "../plugin-api/records/native-api";
import type { LoadedNativePlugin } from "./native-plugin";
import type { StyleDiagnostic } from "./plugin-styles";
import { createHostResourceAdapter, type PluginResourceAdapter, serveResource } from "./resource-adapter";
import { createRuntimeResources, type RuntimeResourcePorts } from "./runtime-resources";
import type { VerifiedPluginSnapshot } from "./snapshot-check";

export interface NativeLoaderOptions {
  readonly adapter?: PluginResourceAdapter;
  /** Resolves once the module has been evaluated. */
  readonly importModule?: (url: string) => Promise<unknown>;
  readonly document?: RuntimeResourcePorts["document"];
  readonly reportDiagnostic?: (diagnostic: StyleDiagnostic) => void;
}

/** Turns an approved package into running code, and nothing else than its approved bytes. */
export class NativePluginSnapshotLoader {
  private readonly adapter: PluginResourceAdapter;
  private readonly importModule: (url: string) => Promise<unknown>;
  private readonly document: RuntimeResourcePorts["document"];
  private readonly reportDiagnostic: (diagnostic: StyleDiagnostic) => void;
  /** By package. A module is evaluated once, however often its plug-in is turned off and on. */
  private readonly modules = new Map<string, Promise<NativePluginModule>>();

  constructor(options: NativeLoaderOptions = {}) {
    this.adapter = options.adapter ?? createHostResourceAdapter();
    this.importModule = options.importModule ?? ((url) => import(/* @vite-ignore */ url));
    this.document = options.document ?? document;
    this.reportDiagnostic = options.reportDiagnostic ?? (() => undefined);
  }

  async load(snapshot: VerifiedPluginSnapshot): Promise<LoadedNativePlugin> {
    const module = await this.moduleOf(snapshot);
    const { adapter, document, reportDiagnostic } = this;
    const resources = await createRuntimeResources(snapshot, { adapter, document, reportDiagnostic });
    return Object.freeze({ digest: snapshot.digest, manifest: snapshot.manifest, module, resources });
  }

  private moduleOf(snapshot: VerifiedPluginSnapshot): Promise<NativePluginModule> {
    const known = this.modules.get(snapshot.digest);
    if (known) return known;
    const importing = this.importEntry(snapshot);
    this.modules.set(snapshot.digest, importing);
    // A module that threw stays failed at its address: the next try gets another one.
    importing.catch(() => this.modules.delete(snapshot.digest));
    return importing;
  }

  private async importEntry({ manifest, files }: VerifiedPluginSnapshot): Promise<NativePluginModule> {
    const path = manifest.entry;
    const mediaType = "text/javascript; charset=utf-8";
    const url = await serveResource(this.adapter, { path, bytes: files.get(path)!, mediaType });
    try {
      const namespace = (await this.importModule(url)) as NativePluginModule & {
        readonly default?: NativePluginModule;
      };
      return typeof namespace.activate === "function" ? namespace : (namespace.default ?? namespace);
    } finally {
      await this.adapter.remove(url).catch(() => undefined);
    }
  }
}

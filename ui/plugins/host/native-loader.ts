import type { NativePluginModule } from "../../records/plugin-api/native-api";
import type { LoadedNativePlugin, PreparedPlugin } from "./loaded-plugin";
import type { StyleDiagnostic } from "./plugin-styles";
import { createResourceAdapter, type PluginResourceAdapter, serveResource } from "./resource-adapter";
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
    this.adapter = options.adapter ?? createResourceAdapter();
    this.importModule = options.importModule ?? ((url) => import(/* @vite-ignore */ url));
    this.document = options.document ?? document;
    this.reportDiagnostic = options.reportDiagnostic ?? (() => undefined);
  }

  /** Brings the code to where it can be loaded. */
  async prepare(snapshot: VerifiedPluginSnapshot): Promise<PreparedPlugin<LoadedNativePlugin>> {
    const { digest, manifest, files } = snapshot;
    const { adapter, document, reportDiagnostic } = this;
    const path = manifest.entry;
    const mediaType = "text/javascript; charset=utf-8";
    const known = this.modules.get(digest);
    const url = known ? null : await serveResource(adapter, { path, bytes: files.get(path)!, mediaType });
    return {
      load: async () => {
        // Somebody else may have loaded it since.
        const module = await (known ?? this.modules.get(digest) ?? this.importEntry(digest, url!));
        const resources = await createRuntimeResources(snapshot, { adapter, document, reportDiagnostic });
        return Object.freeze({ digest, manifest, module, resources });
      },
      async release() {
        if (url !== null) await adapter.remove(url).catch(() => undefined);
      },
    };
  }

  private importEntry(digest: string, url: string): Promise<NativePluginModule> {
    const importing = this.importModule(url).then((namespace) => {
      const module = namespace as NativePluginModule & { readonly default?: NativePluginModule };
      return typeof module.activate === "function" ? module : (module.default ?? module);
    });
    this.modules.set(digest, importing);
    // A module that threw stays failed at its address: the next try gets another one.
    importing.catch(() => this.modules.delete(digest));
    return importing;
  }
}

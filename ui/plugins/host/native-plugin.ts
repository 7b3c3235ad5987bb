import type { PackagedManifest } from "../plugin-api/records/manifest";
import type { NativePluginModule } from "../plugin-api/records/native-api";

/** The style sheets of a plug-in, in the document or still held back. */
export interface PluginStyleHandle {
  commit(): void;
  dispose(): void;
}

/** What a plug-in's files give it while it runs. */
export interface PluginRuntimeResources {
  readonly packageAssets: { getUrl(path: string): Promise<string> };
  /** In "active", the style sheets apply at once; otherwise when the handle is committed. */
  createStyleHandle(options: { readonly mode: "active" | "preview" }): PluginStyleHandle;
  dispose(): void;
}

/** A plug-in whose every byte was checked, and whose code is there. */
export interface LoadedNativePlugin {
  readonly digest: string;
  readonly manifest: PackagedManifest;
  readonly module: NativePluginModule;
  readonly resources: PluginRuntimeResources;
}

export type LoadNativePlugin = () => Promise<LoadedNativePlugin>;

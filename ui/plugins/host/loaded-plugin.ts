import type { PluginManifestV2 } from "../../records/plugin-api/manifest";
import type { NativePluginModule } from "../../records/plugin-api/native-api";
import type { ActivationRequest, ActivationServices, OpenServices } from "../contracts/sessions";
import type { ContributionRegistry } from "./contribution-generation";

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
  readonly manifest: PluginManifestV2;
  readonly module: NativePluginModule;
  readonly resources: PluginRuntimeResources;
}

/** What a page needs to take its place. */
export interface PageActivation {
  readonly activation: ActivationRequest;
  readonly generation: ContributionRegistry;
  /** Of the page that runs for the whole plug-in. */
  readonly services: ActivationServices;
  readonly openServices: OpenServices;
}

/** A plug-in that is a web page, and runs in cages. */
export interface LoadedPagePlugin {
  readonly digest: string;
  readonly manifest: PluginManifestV2;
  /** Registers what was declared, and answers when all of it is there. */
  startPage(activation: PageActivation): Promise<void>;
}

export type LoadedPlugin = LoadedNativePlugin | LoadedPagePlugin;
export type LoadPlugin = () => Promise<LoadedPlugin>;

/** Code that only has to be evaluated. */
export interface PreparedPlugin<Loaded = LoadedPlugin> {
  load(): Promise<Loaded>;
  /** To be called once nobody loads it any more. */
  release(): Promise<void>;
}

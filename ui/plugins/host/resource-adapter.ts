import type { PluginResourcesBridge } from "../../../shared/bridge/plugin-resources";
import { PLUGIN_RESOURCES_PATH } from "../../../shared/bridge/plugin-resources";
import { fileNameOf } from "../../../shared/fs/paths";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { PluginHostError } from "../contracts/errors";

/** Gives bytes an address of the application's own, under which they stay as they are. */
export interface PluginResourceAdapter {
  materialize(file: { readonly path: string; readonly bytes: Uint8Array; readonly mediaType: string }): Promise<string>;
  readBytes(url: string): Promise<Uint8Array | null>;
  remove(url: string): Promise<void>;
}

/** Has the host serve them from its memory. */
export function createHostResourceAdapter(
  bridge: PluginResourcesBridge | undefined = globalThis.quimbelNative?.pluginResources,
): PluginResourceAdapter {
  return {
    async materialize({ path, bytes, mediaType }) {
      if (!bridge) {
        const message = "This platform cannot provide immutable plugin bytes under the application CSP.";
        throw new PluginHostError("plugin.platform-loader-unavailable", message);
      }
      return bridge.serve({
        name: fileNameOf(path)
          .replace(/[^\w.-]/g, "_")
          .slice(-100),
        mediaType,
        bytes,
      });
    },
    async readBytes(url) {
      const response = await fetch(url);
      return response.ok ? new Uint8Array(await response.arrayBuffer()) : null;
    },
    remove: async (url) => bridge?.withdraw(url),
  };
}

/** Serves a file, and reads it back to see that exactly these bytes are there. */
export async function serveResource(
  adapter: PluginResourceAdapter,
  file: { readonly path: string; readonly bytes: Uint8Array; readonly mediaType: string },
): Promise<string> {
  const url = await adapter.materialize(file);
  try {
    if (typeof url !== "string" || !url.startsWith(PLUGIN_RESOURCES_PATH)) {
      const message = "The plugin resource adapter returned a URL outside its application-owned route.";
      throw new PluginHostError("plugin.platform-loader-unsafe-url", message);
    }
    const served = await adapter.readBytes(url);
    if (served && sameBytes(served, file.bytes)) return url;
    const message = `The materialized plugin resource "${file.path}" failed byte verification.`;
    throw new PluginHostError("plugin.resource-corrupt", message);
  } catch (error) {
    await adapter.remove(url).catch(() => undefined);
    throw error;
  }
}

const MEDIA_TYPES: Readonly<Record<string, string>> = {
  avif: "image/avif",
  gif: "image/gif",
  jpeg: "image/jpeg",
  jpg: "image/jpeg",
  json: "application/json",
  otf: "font/otf",
  png: "image/png",
  svg: "image/svg+xml",
  ttf: "font/ttf",
  webp: "image/webp",
  woff: "font/woff",
  woff2: "font/woff2",
};

export function pluginResourceMediaType(path: string): string {
  const extension = path.slice(path.lastIndexOf(".") + 1).toLowerCase();
  return Object.hasOwn(MEDIA_TYPES, extension) ? MEDIA_TYPES[extension]! : "application/octet-stream";
}

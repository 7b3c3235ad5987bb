/*
 * Puts plug-in files at URLs under `PLUGIN_RESOURCES_PATH` and proves by reading them back that
 * the bytes arrived unchanged. `createResourceAdapter` picks the means: the native bridge where
 * the host offers one, else the browser's cache behind a service worker. Callers go through
 * `serveResource`, which has the adapter materialize a file, checks the URL, fetches the bytes
 * through it and withdraws it again if anything fails. The cache adapter keeps a count per file,
 * so serving the same bytes again gives a new URL.
 */
import type { PluginResourcesBridge } from "../../../shared/bridge/plugin-resources";
import { PLUGIN_RESOURCES_PATH } from "../../../shared/bridge/plugin-resources";
import { fileNameOf } from "../../../shared/fs/paths";
import type { CacheName } from "../../platform/device-stores";
import { computeSha256Digest } from "../../records/plugin-api/package-digest";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { PluginHostError } from "../contracts/errors";

/** Gives bytes an address of the application's own, under which they stay as they are. */
export interface PluginResourceAdapter {
  materialize(file: { readonly path: string; readonly bytes: Uint8Array; readonly mediaType: string }): Promise<string>;
  /**
   * Null means that the address gave no successful response. `serveResource` treats this like
   * wrong bytes.
   */
  readBytes(url: string): Promise<Uint8Array | null>;
  remove(url: string): Promise<void>;
}

/** The way of this platform. */
export function createResourceAdapter(): PluginResourceAdapter {
  const bridge = globalThis.quimbelNative?.pluginResources;
  return bridge ? createHostResourceAdapter(bridge) : createCacheResourceAdapter();
}

/** Has the host serve them from its memory. */
function createHostResourceAdapter(bridge: PluginResourcesBridge): PluginResourceAdapter {
  return {
    materialize: async ({ path, bytes, mediaType }) => bridge.serve({ name: addressNameOf(path), mediaType, bytes }),
    readBytes: readServed,
    remove: (url) => bridge.withdraw(url),
  };
}

const CACHE: CacheName = "quimbel-plugin-resources";
const CACHE_WORKER = "/plugin-resources-worker.js";
const CLAIM_MS = 10_000;

/** In a plain browser, a worker serves them from the browser's cache. */
function createCacheResourceAdapter(): PluginResourceAdapter {
  /** How often a file was served here: a module that threw stays failed at its address. */
  const rounds = new Map<string, number>();
  return {
    async materialize({ path, bytes, mediaType }) {
      // Without a controlling worker, nothing would answer requests for the cached address, so
      // this comes before any write.
      await requireCacheWorker();
      // The digest makes the address depend on the content, and cutting the "sha256:" prefix
      // leaves a plain path segment. The first serving of a file ends in `1/<digest>/<name>`, the
      // second in `2/<digest>/<name>`.
      const key = `${(await computeSha256Digest(bytes)).slice("sha256:".length)}/${addressNameOf(path)}`;
      const round = (rounds.get(key) ?? 0) + 1;
      rounds.set(key, round);
      const url = `${PLUGIN_RESOURCES_PATH}${round}/${key}`;
      const headers = {
        "Content-Type": mediaType,
        "Cache-Control": "private, max-age=31536000, immutable",
        "X-Content-Type-Options": "nosniff",
        // A picture can hold scripts, which would run if somebody opened it as a page.
        "Content-Security-Policy": "sandbox",
      };
      await (await caches.open(CACHE)).put(url, new Response(bytes as Uint8Array<ArrayBuffer>, { headers }));
      return url;
    },
    readBytes: readServed,
    async remove(url) {
      await (await caches.open(CACHE)).delete(url);
    },
  };
}

/** Waits until the worker answers for this window. */
async function requireCacheWorker(): Promise<void> {
  const { serviceWorker } = navigator;
  if (serviceWorker?.controller) return;
  if (serviceWorker && globalThis.caches) {
    // The listener is in place before the worker is registered, so that a quick takeover isn't
    // missed.
    const controlled = new Promise<void>((resolve) => {
      serviceWorker.addEventListener("controllerchange", () => resolve(), { once: true });
    });
    await serviceWorker.register(CACHE_WORKER);
    (await serviceWorker.ready).active?.postMessage("claim");
    // The wait ends after 10 seconds at the latest. Either side can win the race, which is why the
    // controller is looked up once more below.
    await Promise.race([controlled, new Promise((resolve) => setTimeout(resolve, CLAIM_MS))]);
    if (serviceWorker.controller) return;
  }
  const message = "This browser cannot provide a controlled self-origin immutable plugin resource route.";
  throw new PluginHostError("plugin.platform-loader-unavailable", message);
}

/**
 * Turns "My Logo.png" into "My_Logo.png". Cutting from the front of a long name keeps its
 * extension.
 */
function addressNameOf(path: string): string {
  return fileNameOf(path)
    .replace(/[^\w.-]/g, "_")
    .slice(-100);
}

/**
 * Goes through `fetch` and not straight to the cache or the bridge, so the check covers the same
 * route that a page would use.
 */
async function readServed(url: string): Promise<Uint8Array | null> {
  const response = await fetch(url);
  return response.ok ? new Uint8Array(await response.arrayBuffer()) : null;
}

/** Serves a file, and reads it back to see that exactly these bytes are there. */
export async function serveResource(
  adapter: PluginResourceAdapter,
  file: { readonly path: string; readonly bytes: Uint8Array; readonly mediaType: string },
): Promise<string> {
  const url = await adapter.materialize(file);
  try {
    // Checked inside the `try`, so that a refused address is withdrawn as well.
    if (typeof url !== "string" || !url.startsWith(PLUGIN_RESOURCES_PATH)) {
      const message = "The plugin resource adapter returned a URL outside its application-owned route.";
      throw new PluginHostError("plugin.platform-loader-unsafe-url", message);
    }
    const served = await adapter.readBytes(url);
    if (served && sameBytes(served, file.bytes)) return url;
    const message = `The materialized plugin resource "${file.path}" failed byte verification.`;
    throw new PluginHostError("plugin.resource-corrupt", message);
  } catch (error) {
    // A failed removal is swallowed, so the caller gets the error that really stopped the serving.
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

/**
 * "img/LOGO.PNG" gives "png" and so "image/png". Without a dot, `lastIndexOf` returns -1 and the
 * whole path counts as the extension, so "README" falls back to "application/octet-stream".
 */
export function pluginResourceMediaType(path: string): string {
  const extension = path.slice(path.lastIndexOf(".") + 1).toLowerCase();
  // `hasOwn` keeps an extension such as "constructor" from finding an inherited member of the
  // object.
  return Object.hasOwn(MEDIA_TYPES, extension) ? MEDIA_TYPES[extension]! : "application/octet-stream";
}

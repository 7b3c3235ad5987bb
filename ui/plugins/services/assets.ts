import { nextTurn } from "../../../shared/fs/next-turn";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import type { PluginAssetDto } from "../../records/plugin-api/method-values";
import { type IndexedAsset, VaultReadError } from "../../vault/data-layer/operations/assets";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { assetMimeTypeForPath } from "../../vault/fs/admission";
import { decodeIndexedTextAsset, requireAssetPath } from "./asset-content";
import { pluginError, toPluginError } from "./errors";
import { PageRows, pageSize, readPage } from "./pages";
import type { PluginService, ServiceContext } from "./service-context";

const MAX_FILTERS = 64;
const EXTENSION = /^[a-z0-9][a-z0-9+_-]{0,31}$/;

/** Where a page of files ended. It holds while no file comes or goes. */
interface AssetPlace {
  readonly index: number;
  readonly generation: number;
}

/** The vault's files that are no notes, to be read. */
export const assetsService: PluginService = (context) => {
  const { vault } = context;
  const read = (path: string, maxBytes: number, signal?: AbortSignal) =>
    vault.run(async (data) => {
      if (await isHidden(context, data, path)) throw new VaultReadError("not-indexed", "The file is hidden.");
      return data.readIndexedPluginAsset(path, { maxBytes, ...(signal && { signal }) });
    });
  return {
    "assets.list": ({ limit, cursor, extensions = [], signal } = {}) => {
      const size = pageSize(limit, PLUGIN_LIMITS.assetPageDefaultItems, PLUGIN_LIMITS.assetPageMaxItems);
      const wanted = checkExtensions(extensions);
      const first: AssetPlace | null = null;
      const request = { operation: "assets.list", parameters: wanted, cursor, first: first as AssetPlace | null };
      return readPage(context, request, (place) =>
        vault.run(async (data) => {
          const hidden = context.activation.isTrial ? await data.findPrivateFiles() : null;
          const listed = await data.listIndexedPluginAssets();
          const all = hidden ? listed.filter(({ path }) => !hidden.has(path)) : listed;
          const generation = data.getIndexedPluginAssetGeneration();
          if (place && place.generation !== generation) throw changedMeanwhile("cursor-invalid");
          const matching = wanted.length === 0 ? all : all.filter(({ extension }) => wanted.includes(extension));
          const rows = new PageRows<PluginAssetDto>(size);
          let index = place?.index ?? 0;
          // Files that are gone by now leave room for more.
          for (let isFull = false; index < matching.length && rows.items.length < size && !isFull; ) {
            signal?.throwIfAborted();
            const next = matching.slice(index, index + size - rows.items.length);
            const stats = await data.statIndexedPluginAssets(next.map(({ path }) => path));
            for (const stat of stats) {
              isFull = stat !== null && !rows.add(assetDto(stat));
              if (isFull) break;
              index += 1;
            }
          }
          if (data.getIndexedPluginAssetGeneration() !== generation) {
            throw changedMeanwhile(place ? "cursor-invalid" : "conflict");
          }
          const page = { assets: rows.items, total: matching.length };
          return { page, next: index < matching.length ? { index, generation } : null };
        }),
      );
    },
    "assets.readBytes": (path, { maxBytes, signal }) => read(path, maxBytes, signal),
    "assets.readText": async (path, { maxBytes, signal }) =>
      decodeIndexedTextAsset(path, await read(path, maxBytes, signal)),
    "assets.watch": (path, listener) => {
      requireAssetPath(path);
      return { dispose: watchAsset(context, path, listener) };
    },
  };
};

async function isHidden({ activation }: ServiceContext, data: VaultDataLayer, path: string): Promise<boolean> {
  return activation.isTrial === true && data.isSecretFile(path, [""]).catch(() => true);
}

/** Tells of a file's changes, of several in a row once, and never while the vault still writes. */
function watchAsset(
  context: ServiceContext,
  path: string,
  listener: (asset: PluginAssetDto | null) => void,
): () => void {
  const { vault } = context;
  let isOver = false;
  let isDirty = false;
  let isRunning = false;
  const run = async () => {
    isRunning = true;
    while (isDirty && !isOver) {
      await nextTurn();
      isDirty = false;
      try {
        const asset = await vault.run(async (data) =>
          (await isHidden(context, data, path)) ? null : data.statIndexedPluginAsset(path),
        );
        if (!isOver) listener(asset && Object.freeze(assetDto(asset)));
      } catch (error) {
        console.warn("[plugins] a watched file could not be told of:", toPluginError(error).message);
      }
    }
    isRunning = false;
  };
  const stop = vault.listen((data) =>
    data.onIndexedPluginAssetChange(path, () => {
      isDirty = true;
      if (!isRunning) void run();
    }),
  );
  return () => {
    isOver = true;
    stop();
  };
}

function assetDto({ path, size, lastModified }: IndexedAsset): PluginAssetDto {
  return {
    path,
    mediaType: assetMimeTypeForPath(path) ?? "application/octet-stream",
    sizeBytes: size,
    updatedAt: new Date(lastModified).toISOString(),
  };
}

function checkExtensions(extensions: readonly string[]): readonly string[] {
  if (extensions.length > MAX_FILTERS) {
    throw pluginError("invalid-input", "Asset extensions must be a bounded array.");
  }
  const wanted = extensions.map((extension) => extension.toLowerCase());
  if (wanted.every((extension) => EXTENSION.test(extension))) return [...new Set(wanted)].sort();
  throw pluginError("invalid-input", "An asset extension filter is invalid.");
}

function changedMeanwhile(code: "cursor-invalid" | "conflict") {
  return pluginError(code, "The indexed asset result set changed during pagination.");
}

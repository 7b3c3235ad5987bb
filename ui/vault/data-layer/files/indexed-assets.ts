import { isErrorNamed } from "../../../../shared/fs/errors";
import { classifyVaultPath } from "../../fs/classification";
import type { DataLayerInternals } from "../internals";
import { type AssetOperations, type AssetReadOptions, VaultReadError } from "../operations/assets";
import { isPlainFile, isSameFile } from "../writing/file-comparison";

type IndexedAssetOperations = Pick<AssetOperations, "statIndexedPluginAsset" | "readIndexedPluginAsset">;

/** Files as plug-ins see them: by their exact paths, and only those that the index lists. */
export function indexedAssetOperations(data: DataLayerInternals): IndexedAssetOperations {
  return {
    async statIndexedPluginAsset(path, { signal } = {}) {
      const find = () => {
        signal?.throwIfAborted();
        return findAsset(data, path);
      };
      if (!find()) return null;
      const stat = await data.fs.stat(path).catch(() => null);
      const asset = find();
      if (!asset || !isPlainFile(stat) || !Number.isSafeInteger(stat.size)) return null;
      return { path, extension: asset.extension, lastModified: asset.lastModified, size: stat.size };
    },
    readIndexedPluginAsset: (path, options) => readAsset(data, path, options),
  };
}

async function readAsset(
  data: DataLayerInternals,
  path: string,
  { maxBytes, signal }: AssetReadOptions,
): Promise<Uint8Array> {
  const require = () => {
    signal?.throwIfAborted();
    if (findAsset(data, path)) return;
    throw new VaultReadError("not-indexed", "The requested asset is not in the current indexed asset scope.");
  };
  const tooLarge = () => new VaultReadError("size-limit", "The indexed asset exceeds the requested byte limit.");
  const vanished = () => new VaultReadError("unavailable", "The indexed asset became unavailable.");
  require();
  const before = await data.fs.stat(path);
  require();
  if (!isPlainFile(before)) throw new VaultReadError("unavailable", "The indexed asset is unavailable.");
  if (!(before.size <= maxBytes)) throw tooLarge();
  const bytes = await data.fs.readBounded(path, maxBytes, signal).catch((error: unknown) => {
    signal?.throwIfAborted();
    throw isErrorNamed(error, "RangeError") ? tooLarge() : vanished();
  });
  const after = await data.fs.stat(path).catch(() => null);
  signal?.throwIfAborted();
  if (!findAsset(data, path)) throw vanished();
  if (!isSameFile(before, after) || bytes.length !== before.size) {
    throw new VaultReadError("unavailable", "The indexed asset changed or became unavailable during the read.");
  }
  return bytes;
}

function findAsset(data: DataLayerInternals, path: string) {
  if (classifyVaultPath(path).category !== "ordinary-asset") {
    throw new VaultReadError("invalid-path", "Plugin asset paths must be exact canonical ordinary-asset paths.");
  }
  data.workspace.policy.assertCanRead(path, "asset");
  return data.index.getAssetMeta(path);
}

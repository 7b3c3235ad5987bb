/*
 * Gives plug-ins a view of the vault that holds only ordinary assets the index knows. Listing,
 * stat and reading share one gate: the path must be classed as an ordinary asset, the workspace
 * policy must allow it, and the index must have an entry. The single calls pass that gate again
 * after waiting, since the index or policy may have changed by then. The sorted list is kept until
 * a reset or a change in the index makes it stale, and a generation number tells callers when that
 * happened.
 */
import { isErrorNamed } from "../../../../shared/fs/errors";
import type { IVaultFs, VaultFsStat } from "../../../../shared/fs/types";
import { compareText } from "../../../../shared/json/values";
import { sortInSlices } from "../../../../shared/sliced-sort";
import { Slices } from "../../../../shared/slices";
import { classifyVaultPath } from "../../fs/classification";
import type { AssetMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import {
  type AssetOperations,
  type AssetReadOptions,
  type IndexedAsset,
  type IndexedAssetPath,
  VaultReadError,
} from "../operations/assets";
import { isPlainFile, isSameFile } from "../writing/file-comparison";

type IndexedAssetOperations = Pick<
  AssetOperations,
  | "listIndexedPluginAssets"
  | "getIndexedPluginAssetGeneration"
  | "onIndexedPluginAssetChange"
  | "statIndexedPluginAsset"
  | "statIndexedPluginAssets"
  | "readIndexedPluginAsset"
>;

/** Files as plug-ins see them: by their exact paths, and only those that the index lists. */
export function indexedAssetOperations(data: DataLayerInternals): IndexedAssetOperations {
  const list = new IndexedAssetList(data);
  return {
    listIndexedPluginAssets: () => list.read(),
    getIndexedPluginAssetGeneration: () => list.generation,
    onIndexedPluginAssetChange: (path, listener) => data.index.subscribeVaultFile(path, listener),
    async statIndexedPluginAsset(path, { signal } = {}) {
      const find = () => {
        signal?.throwIfAborted();
        return findAsset(data, path);
      };
      // An unlisted path ends here without touching the file system. The second look after the
      // stat catches a file that left the index in the meantime.
      if (!find()) return null;
      const stat = await data.fs.stat(path).catch(() => null);
      return describeAsset(path, find(), stat);
    },
    async statIndexedPluginAssets(paths) {
      // The paths are checked after the stats arrive, and one that is no ordinary asset or is
      // refused by the policy rejects the whole batch. Results keep the order of `paths`, with
      // null for a file that can't be described.
      const stats = await statMany(data.fs, paths);
      return paths.map((path) => describeAsset(path, findAsset(data, path), stats.get(path) ?? null));
    },
    readIndexedPluginAsset: (path, options) => readAsset(data, path, options),
  };
}

function describeAsset(path: string, asset: AssetMeta | null, stat: VaultFsStat | null): IndexedAsset | null {
  // The date comes from the index and the size from the disk, so both sources have to know the
  // file.
  if (!asset || !isPlainFile(stat) || !Number.isSafeInteger(stat.size)) return null;
  return { path, extension: asset.extension, lastModified: asset.lastModified, size: stat.size };
}

async function statMany(fs: IVaultFs, paths: readonly string[]): Promise<ReadonlyMap<string, VaultFsStat | null>> {
  try {
    return await fs.statMany(paths);
  } catch {
    // A folder that can't be read hides nothing but its own files.
    const stats = await Promise.all(paths.map((path) => fs.stat(path).catch(() => null)));
    return new Map(paths.map((path, index) => [path, stats[index]!]));
  }
}

/** The files that plug-ins can see. Nothing is listed, and nobody listened to, before somebody asks. */
class IndexedAssetList {
  /**
   * Grows with each change that can affect the list, so a caller holding an older number knows
   * that its list is stale.
   */
  generation = 0;
  /**
   * Null means the list must be collected again. `assets` may still hold the former array then, so
   * `read` asks this field first.
   */
  private listed: ReadonlyMap<string, IndexedAssetPath> | null = null;
  private reading: Promise<readonly IndexedAssetPath[]> | null = null;
  private assets: readonly IndexedAssetPath[] = [];
  private isFollowing = false;

  constructor(private readonly data: DataLayerInternals) {}

  async read(): Promise<readonly IndexedAssetPath[]> {
    if (this.listed) return this.assets;
    // Callers that arrive during a collection share its promise. It is cleared after a failure
    // too, so the next call tries again.
    this.reading ??= this.collect().finally(() => {
      this.reading = null;
    });
    return this.reading;
  }

  private async collect(): Promise<readonly IndexedAssetPath[]> {
    // Listening starts before the first wait, so a change during the collection already raises the
    // generation.
    this.follow();
    // Looks through the folder if the index hasn't done so yet.
    await this.data.listAssets();
    // Resting between slices lets changes in. If the generation moved from 4 to 5 meanwhile, the
    // result is dropped and the pass starts over.
    while (true) {
      const { generation } = this;
      const slices = new Slices();
      const assets: IndexedAssetPath[] = [];
      for (const { path, extension } of this.data.index.listAssetMeta()) {
        if (slices.due()) await slices.rest();
        // The entries are frozen because callers get the same objects.
        if (isOrdinaryAsset(path) && mayReadAsset(this.data, path)) assets.push(Object.freeze({ path, extension }));
      }
      const sorted = await sortInSlices(assets, (a, b) => compareText(a.path, b.path));
      // No wait stands between this check and storing the list, so no change can slip in between.
      if (generation !== this.generation) continue;
      this.listed = new Map(sorted.map((asset) => [asset.path, asset]));
      this.assets = Object.freeze(sorted);
      return this.assets;
    }
  }

  private follow(): void {
    if (this.isFollowing) return;
    this.isFollowing = true;
    const { index, workspace } = this.data;
    workspace.onReset(() => this.changed());
    index.onIndexedPaths((paths, fullReset) => {
      // While the list is being made, nobody can tell a new file from a known one.
      const isOther = (path: string) =>
        isOrdinaryAsset(path) && this.listed?.has(path) !== (index.getAssetMeta(path) !== null);
      if (fullReset || paths.some(isOther)) this.changed();
    });
  }

  private changed(): void {
    this.generation += 1;
    this.listed = null;
  }
}

function isOrdinaryAsset(path: string): boolean {
  return classifyVaultPath(path).category === "ordinary-asset";
}

export function mayReadAsset(data: DataLayerInternals, path: string): boolean {
  try {
    data.workspace.policy.assertCanRead(path, "asset");
    return true;
  } catch {
    return false;
  }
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
  // Written as a negation so that a limit of NaN refuses the file instead of letting it through.
  if (!(before.size <= maxBytes)) throw tooLarge();
  const bytes = await data.fs.readBounded(path, maxBytes, signal).catch((error: unknown) => {
    // An abort is reported as such, before the failure it caused can be taken for a missing file.
    // A RangeError means the file outgrew the limit after the stat.
    signal?.throwIfAborted();
    throw isErrorNamed(error, "RangeError") ? tooLarge() : vanished();
  });
  const after = await data.fs.stat(path).catch(() => null);
  signal?.throwIfAborted();
  if (!findAsset(data, path)) throw vanished();
  // Bytes are handed out only if the file was the same before and after. A read of 8 bytes from a
  // file of 10 fails even when both stats agree.
  if (!isSameFile(before, after) || bytes.length !== before.size) {
    throw new VaultReadError("unavailable", "The indexed asset changed or became unavailable during the read.");
  }
  return bytes;
}

/**
 * Throws for a path of the wrong kind or one the policy refuses, but returns null for a permitted
 * path that the index doesn't have.
 */
function findAsset(data: DataLayerInternals, path: string) {
  if (!isOrdinaryAsset(path)) {
    throw new VaultReadError("invalid-path", "Plugin asset paths must be exact canonical ordinary-asset paths.");
  }
  data.workspace.policy.assertCanRead(path, "asset");
  return data.index.getAssetMeta(path);
}

import { folderOf, splitPath } from "../../../shared/fs/paths";
import { compareText } from "../../../shared/json/values";
import { canonicalPath } from "./path-rules";
import type { AssetLookup, AssetMeta } from "./records";

/**
 * Of files with one name, those whose folder ends like the one that a link names, the likeliest first. In another letter
 * case they are meant only where none is written like that.
 */
export function chooseByFolder(paths: readonly string[], folder: string): readonly string[] {
  const sorted = [...paths].sort(compareText);
  if (folder === "") return sorted;
  const exact = sorted.filter((path) => `/${folderOf(path)}`.endsWith(`/${folder}`));
  if (exact.length > 0) return exact;
  const wanted = `/${folder}`.toLowerCase();
  return sorted.filter((path) => `/${folderOf(path)}`.toLowerCase().endsWith(wanted));
}

/** The vault's files other than notes, by path and by file name. */
export class AssetTable {
  /** Every file has been seen, so that a missing one is missing. */
  complete = false;
  private readonly assets = new Map<string, AssetMeta>();
  /** By file name in lower case. Built when first needed after a change. */
  private byName: Map<string, AssetMeta[]> | null = null;

  get(path: string): AssetMeta | null {
    return this.assets.get(path) ?? null;
  }

  values(): Iterable<AssetMeta> {
    return this.assets.values();
  }

  put(asset: AssetMeta): void {
    this.assets.set(asset.path, asset);
    this.byName = null;
  }

  delete(path: string): boolean {
    this.byName = null;
    return this.assets.delete(path);
  }

  clear(): void {
    this.assets.clear();
    this.byName = null;
  }

  lookup(reference: string): AssetLookup {
    if (!this.complete) return { state: "unknown" };
    const exact = canonicalPath(reference);
    if (this.assets.has(exact)) return { state: "found", path: exact, ambiguous: false };
    const { subdir, filename } = splitPath(reference.normalize("NFC"));
    const named = (this.names().get(filename.toLowerCase()) ?? []).map((asset) => asset.path);
    const found = chooseByFolder(named, subdir);
    return found[0] === undefined
      ? { state: "missing" }
      : { state: "found", path: found[0], ambiguous: found.length > 1 };
  }

  private names(): Map<string, AssetMeta[]> {
    if (!this.byName) {
      this.byName = new Map();
      for (const asset of this.assets.values()) {
        const key = asset.filename.toLowerCase();
        const same = this.byName.get(key);
        if (same) same.push(asset);
        else this.byName.set(key, [asset]);
      }
    }
    return this.byName;
  }
}

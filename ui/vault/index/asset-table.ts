import { fileNameOf, folderOf, splitPath } from "../../../shared/fs/paths";
import { compareText } from "../../../shared/json/values";
import { canonicalPath } from "./path-rules";
import type { AssetLookup, AssetMeta } from "./records";

/**
 * Of files that have the name in a reference, in whatever letter case, those whose folder ends like the one that it names,
 * the likeliest first. In another letter case a folder is meant only where none is written like that, and a file comes
 * after those whose names are.
 */
export function chooseByFolder(paths: readonly string[], reference: string): readonly string[] {
  const { subdir: folder, filename } = splitPath(reference);
  const isOther = (path: string) => Number(fileNameOf(path) !== filename);
  const sorted = [...paths].sort((one, other) => isOther(one) - isOther(other) || compareText(one, other));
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
    const written = reference.normalize("NFC");
    const name = fileNameOf(written);
    const [path, next] = chooseByFolder(this.named(name), written);
    if (path === undefined) return { state: "missing" };
    const isOnlyOne = next === undefined || (fileNameOf(path) === name && fileNameOf(next) !== name);
    return { state: "found", path, ambiguous: !isOnlyOne };
  }

  /** Whether another file has the name of this one, in whatever letter case. */
  hasNamesake(path: string): boolean {
    return this.named(fileNameOf(path)).some((other) => other !== path);
  }

  private named(name: string): readonly string[] {
    return (this.names().get(name.toLowerCase()) ?? []).map((asset) => asset.path);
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

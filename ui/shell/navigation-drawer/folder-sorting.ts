import { isInFolder, normalizePathSegments } from "../../../shared/fs/paths";
import { asPlainObject } from "../../../shared/json/values";
import { compareNames } from "../../../shared/name-order";
import { sortInSlices } from "../../../shared/sliced-sort";
import { Slices } from "../../../shared/slices";
import { changedAt } from "../../vault/index/changed-at";
import { canonicalPath } from "../../vault/index/path-rules";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import type { FileItem, FolderItem } from "./panel-items";

const FIELDS = ["name", "updated", "created"] as const;

export interface FileSortSpec {
  readonly field: (typeof FIELDS)[number];
  readonly direction: "asc" | "desc";
}

/** How the files of each folder are sorted. The vault's root has no entry of its own: it follows the default. */
export interface FolderSortConfig {
  readonly version: 1;
  readonly default: FileSortSpec;
  readonly folders: Readonly<Record<string, FileSortSpec>>;
}

const BY_NAME: FileSortSpec = { field: "name", direction: "asc" };
/** Sorting fewer files takes no time worth mentioning. */
const LARGE = 1000;
const STORE_KEY = "quimbel:file-sort:";

export function byName(a: { readonly name: string }, b: { readonly name: string }): number {
  return compareNames(a.name, b.name);
}

const sortedFolders = new WeakMap<readonly FolderItem[], readonly FolderItem[]>();

/** The folders in a folder by their names. A tree never changes, so they are sorted once for all its drawings. */
export function foldersIn({ folders }: FolderItem): readonly FolderItem[] {
  const sorted = sortedFolders.get(folders) ?? [...folders].sort(byName);
  sortedFolders.set(folders, sorted);
  return sorted;
}

/** Makes a configuration of whatever was stored. */
export function normalizeFolderSortConfig(value: unknown): FolderSortConfig {
  const given = asPlainObject(value);
  const fallback = normalizeSpec(given["default"], BY_NAME);
  const folders = Object.entries(asPlainObject(given["folders"])).flatMap(([key, spec]) => {
    const path = validFolder(key);
    return path ? [[path, normalizeSpec(spec, fallback)] as const] : [];
  });
  return { version: 1, default: fallback, folders: Object.fromEntries(folders) };
}

function normalizeSpec(value: unknown, fallback: FileSortSpec): FileSortSpec {
  const { field, direction } = asPlainObject(value);
  return {
    field: FIELDS.find((known) => known === field) ?? fallback.field,
    direction: direction === "asc" || direction === "desc" ? direction : fallback.direction,
  };
}

/** The path of a folder below the vault's root, from something stored; null when it is none. */
export function validFolder(value: unknown): string | null {
  const path = typeof value === "string" ? canonicalPath(value) : "";
  return path !== "" && normalizePathSegments(path) === path ? path : null;
}

/** The sorting of each folder of the open vault, kept on this device. */
export class FolderSorting {
  private config: FolderSortConfig;
  /** What was sorted last, by folder: only files that have come or changed since need a place. */
  private readonly sorted = new Map<
    string,
    { readonly from: readonly FileItem[]; readonly spec: FileSortSpec; readonly files: readonly FileItem[] }
  >();

  constructor(
    private readonly store: DeviceStore,
    private readonly vaultKey: string,
  ) {
    let stored: unknown = null;
    try {
      stored = JSON.parse(readDeviceKey(store, STORE_KEY + vaultKey) ?? "null");
    } catch {
      // Whatever isn't JSON counts as nothing.
    }
    this.config = normalizeFolderSortConfig(stored);
  }

  specOf(folder: string): FileSortSpec {
    return (Object.hasOwn(this.config.folders, folder) && this.config.folders[folder]) || this.config.default;
  }

  hasOwnSpec(folder: string): boolean {
    return Object.hasOwn(this.config.folders, folder);
  }

  usesField(field: FileSortSpec["field"]): boolean {
    return [this.config.default, ...Object.values(this.config.folders)].some((spec) => spec.field === field);
  }

  /** Null goes back to the default. For the vault's root it changes the default itself. */
  setSpec(folder: string, spec: FileSortSpec | null): void {
    if (folder === "") this.save({ ...this.config, default: spec ?? BY_NAME });
    else {
      const { [folder]: _, ...others } = this.config.folders;
      this.save({ ...this.config, folders: spec ? { ...others, [folder]: spec } : others });
    }
  }

  /** A folder has another path now; null when it is gone. What lies below it follows. */
  folderMoved(from: string, to: string | null): void {
    const entries = Object.entries(this.config.folders);
    if (!entries.some(([path]) => isInFolder(path, from))) return;
    const folders = entries.flatMap(([path, spec]) => {
      if (!isInFolder(path, from)) return [[path, spec] as const];
      return to === null ? [] : [[to + path.slice(from.length), spec] as const];
    });
    this.save({ ...this.config, folders: Object.fromEntries(folders) });
  }

  filesOf(folder: FolderItem): readonly FileItem[] {
    const spec = this.specOf(folder.path);
    const { kept, added } = this.changesIn(folder, spec);
    const compare = compareFiles(spec);
    const files = added.length === 0 ? kept : merge(kept, added.sort(compare), compare);
    this.sorted.set(folder.path, { from: folder.files, spec, files });
    return files;
  }

  /** Sorts folders before somebody opens them or searches in them, without holding up the window. */
  async prepare(folders: Iterable<FolderItem>, signal?: AbortSignal): Promise<void> {
    const slices = new Slices();
    for (const folder of folders) {
      if (slices.due()) await slices.rest();
      signal?.throwIfAborted();
      const spec = this.specOf(folder.path);
      if (this.changesIn(folder, spec).added.length < LARGE) this.filesOf(folder);
      else {
        const files = await sortInSlices(folder.files, compareFiles(spec), signal);
        this.sorted.set(folder.path, { from: folder.files, spec, files });
      }
    }
  }

  /** The folder's files that have been sorted before, in their order, and the others. */
  private changesIn({ path, files }: FolderItem, spec: FileSortSpec) {
    const before = this.sorted.get(path);
    if (before?.spec !== spec) return { kept: [], added: [...files] };
    if (before.from === files) return { kept: before.files, added: [] };
    // The vault lists its files in the same order each time, so most of both lists is the same.
    const { from } = before;
    const shorter = Math.min(from.length, files.length);
    let [start, end] = [0, 0];
    while (start < shorter && from[start] === files[start]) start += 1;
    while (start + end < shorter && from.at(-1 - end) === files.at(-1 - end)) end += 1;
    const gone = new Set(from.slice(start, from.length - end));
    const added = files.slice(start, files.length - end).filter((file) => !gone.delete(file));
    return { kept: gone.size > 0 ? before.files.filter((file) => !gone.has(file)) : before.files, added };
  }

  private save(config: FolderSortConfig): void {
    this.config = config;
    writeDeviceKey(this.store, STORE_KEY + this.vaultKey, JSON.stringify(config));
  }
}

/** Joins two sorted lists. Comparing names is what takes time, so the place of each added one is found by halving. */
export function merge<T>(kept: readonly T[], added: readonly T[], compare: (a: T, b: T) => number): T[] {
  const merged: T[] = [];
  let next = 0;
  for (const item of added) {
    let [low, high] = [next, kept.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (compare(kept[middle]!, item) <= 0) low = middle + 1;
      else high = middle;
    }
    while (next < low) merged.push(kept[next++]!);
    merged.push(item);
  }
  return merged.concat(kept.slice(next));
}

type DateField = Exclude<FileSortSpec["field"], "name">;

export const compareFiles = (spec: FileSortSpec) => compareSorted(spec, fileDate);

/** What has no date comes last either way, and equal ones go by name. */
export function compareSorted<T extends { readonly name: string }>(
  { field, direction }: FileSortSpec,
  readDate: (item: T, field: DateField) => number | null,
): (a: T, b: T) => number {
  const sign = direction === "asc" ? 1 : -1;
  if (field === "name") return (a, b) => sign * byName(a, b);
  const dates = new Map<T, number | null>();
  const dateOf = (item: T) => {
    const known = dates.get(item);
    if (known !== undefined) return known;
    const date = readDate(item, field);
    dates.set(item, date);
    return date;
  };
  return (a, b) => {
    const [first, second] = [dateOf(a), dateOf(b)];
    if (first === second) return byName(a, b);
    if (first === null) return 1;
    return second === null ? -1 : sign * (first - second);
  };
}

export function fileDate({ kind, meta }: FileItem, field: DateField): number | null {
  // Every file has a time of change, but only a header knows when it was made.
  const written = field === "updated" ? changedAt(meta) : kind === "asset" ? undefined : meta.created;
  const date = Date.parse(written ?? "");
  return Number.isNaN(date) ? null : date;
}

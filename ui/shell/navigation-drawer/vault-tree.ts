import { isInFolder, joinPath, splitPath } from "../../../shared/fs/paths";
import { atOnce, inSlices } from "../../../shared/slices";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { baseNameOf, fileKeyOf, notePath, pathOfFileKey } from "../../vault/index/path-rules";
import type { AssetMeta, NoteMeta } from "../../vault/index/records";
import type { UnreadableEntry } from "../../vault/index/unreadable-entries";
import { type FileItem, type FolderItem, folderKey, type PanelItemRef } from "./panel-items";

/** Everything the tree shows, as the vault tells it. */
export interface VaultTreeSources {
  /** Paths of folders, also of empty ones. Folders of files need not be among them. */
  readonly folders: Iterable<string>;
  readonly notes: readonly NoteMeta[];
  readonly assets: readonly AssetMeta[];
  readonly unreadable: readonly UnreadableEntry[];
}

/** Where things are shown whose move or new name is still being written. */
export interface AheadOfDisk {
  /** New folders of files, by the files' keys. */
  readonly files?: ReadonlyMap<string, string>;
  /** New names of files, by the files' keys. */
  readonly names?: ReadonlyMap<string, string>;
  /** New paths of folders, by their old ones. */
  readonly folders?: ReadonlyMap<string, string>;
  /** Keys of files that are being deleted. */
  readonly gone?: ReadonlySet<string>;
}

interface FolderBuilder extends FolderItem {
  readonly folders: FolderBuilder[];
  readonly files: FileItem[];
  unreadable?: string;
}

interface FileHome {
  readonly file: FileItem;
  readonly folder: FolderItem;
}

const QUESTIONS_WITHOUT_INDEX = 8;
const FILES_AT_ONCE = 256;

/** The vault's folders with their files, found by path and key. It never changes; another state is another tree. */
export class VaultTree {
  readonly root: FolderItem;
  private readonly folders = new Map<string, FolderBuilder>();
  /** Built for who asks often: most trees are only drawn, or asked for the one file that someone presses. */
  private homes: Map<string, FileHome> | null = null;
  private questions = 0;
  /** The names that several files of a folder have, by its path. */
  private readonly namesakes = new Map<string, ReadonlySet<string>>();

  constructor(sources?: VaultTreeSources, ahead: readonly AheadOfDisk[] = []) {
    this.root = this.makeFolder("");
    if (sources) atOnce(this.fill(sources, ahead));
  }

  /** The same tree, made without holding up the window. */
  static async inSlices(sources: VaultTreeSources): Promise<VaultTree> {
    const tree = new VaultTree();
    await inSlices(tree.fill(sources, []));
    return tree;
  }

  private *fill(sources: VaultTreeSources, ahead: readonly AheadOfDisk[]): Generator<void, void> {
    const shownFolder = (path: string) => ahead.reduce(moveFolderPath, path);
    for (const folder of sources.folders) this.folderAt(shownFolder(folder));
    let last = this.folderAt("");
    const add = (file: FileItem, subdir: string) => {
      let folder = subdir;
      let shown = file;
      for (const change of ahead) {
        if (change.gone?.has(file.key)) return;
        folder = change.files?.get(file.key) ?? moveFolderPath(folder, change);
        const name = change.names?.get(file.key);
        if (name !== undefined) shown = { ...shown, name };
      }
      // Most files lie where the one before does.
      if (folder !== last.path) last = this.folderAt(folder);
      last.files.push(shown);
    };
    yield* someAtOnce(sources.notes, (meta) => add(noteItem(meta), meta.subdir));
    yield* someAtOnce(sources.assets, (meta) => add(assetItem(meta), meta.subdir));
    for (const entry of sources.unreadable) {
      if (entry.kind === "dir") this.folderAt(shownFolder(entry.path)).unreadable = entry.reason;
      else add(assetItem(entry, entry.reason), entry.subdir);
    }
  }

  folder(path: string): FolderItem | null {
    return this.folders.get(path) ?? null;
  }

  allFolders(): Iterable<FolderItem> {
    return this.folders.values();
  }

  file(key: string): FileItem | null {
    return this.homeOf(key)?.file ?? null;
  }

  /** The file that a drag or a shortcut names. */
  fileOf(ref: Exclude<PanelItemRef, { kind: "folder" }>): FileItem | null {
    if (ref.kind === "note") return this.file(`meta:${ref.id}`);
    return this.file(fileKeyOf(ref.path)) ?? this.file(`raw:${ref.path}`);
  }

  /** The folder that shows a file. */
  folderOf(key: string): FolderItem | null {
    return this.homeOf(key)?.folder ?? null;
  }

  /** Whether another file of its folder has the name that a file is shown with: notes may have one title. */
  hasNamesake({ name, path }: FileItem): boolean {
    const { subdir } = splitPath(path);
    const known = this.namesakes.get(subdir) ?? namesTwiceIn(this.folder(subdir)?.files ?? []);
    this.namesakes.set(subdir, known);
    return known.has(name);
  }

  private homeOf(key: string): FileHome | undefined {
    if (this.homes) return this.homes.get(key);
    const homes = ++this.questions > QUESTIONS_WITHOUT_INDEX ? new Map<string, FileHome>() : null;
    for (const folder of this.folders.values()) {
      for (const file of folder.files) {
        if (homes) homes.set(file.key, { file, folder });
        else if (file.key === key) return { file, folder };
      }
    }
    this.homes = homes;
    return homes?.get(key);
  }

  private folderAt(path: string): FolderBuilder {
    return this.folders.get(path) ?? this.makeFolder(path);
  }

  private makeFolder(path: string): FolderBuilder {
    const { subdir, filename } = splitPath(path);
    const folder: FolderBuilder = {
      kind: "folder",
      key: folderKey(path),
      name: filename,
      path,
      folders: [],
      files: [],
    };
    this.folders.set(path, folder);
    if (path !== "") this.folderAt(subdir).folders.push(folder);
    return folder;
  }
}

function namesTwiceIn(files: readonly FileItem[]): ReadonlySet<string> {
  const [once, twice] = [new Set<string>(), new Set<string>()];
  for (const { name } of files) (once.has(name) ? twice : once).add(name);
  return twice;
}

export function moveFolderPath(path: string, { folders }: AheadOfDisk): string {
  if (!folders) return path;
  for (const [from, to] of folders) if (isInFolder(path, from)) return to + path.slice(from.length);
  return path;
}

// A changed file has another record, so an item serves for as long as its record does. Rows rely on it: they are
// built anew only for an item they haven't shown.
const items = new WeakMap<object, FileItem>();

function itemOf<T extends FileItem>(meta: T["meta"], make: () => T): T {
  const known = items.get(meta) as T | undefined;
  if (known) return known;
  const item = make();
  items.set(meta, item);
  return item;
}

function* someAtOnce<Meta>(records: readonly Meta[], work: (meta: Meta) => void): Generator<void, void> {
  for (let at = 0; at < records.length; at += 1) {
    work(records[at]!);
    if (at % FILES_AT_ONCE === FILES_AT_ONCE - 1) yield;
  }
}

export function noteItem(meta: NoteMeta): FileItem {
  return itemOf(meta, () => {
    const file = { name: meta.title || baseNameOf(meta.filename), path: notePath(meta), meta };
    return pathOfFileKey(meta.id) === null
      ? { kind: "note", key: `meta:${meta.id}`, ...file }
      : { kind: "bare", key: meta.id, ...file };
  });
}

/** A selected file stays selected when it gets an id, or another path without one. */
export function currentSelectKey(key: string, vault: Pick<VaultDataLayer, "getFile">): string {
  const file = pathOfFileKey(key) === null ? null : vault.getFile(key);
  return file ? noteItem(file).key : key;
}

function assetItem(meta: AssetMeta, unreadable?: string): FileItem {
  return itemOf(meta, () => {
    const path = joinPath(meta.subdir, meta.filename);
    return { kind: "asset", key: `raw:${path}`, name: meta.filename, path, meta, ...(unreadable && { unreadable }) };
  });
}

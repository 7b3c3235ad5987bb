import { isInFolder, joinPath, splitPath } from "../../../shared/fs/paths";
import type { IVaultFs, VaultFsEntry } from "../../../shared/fs/types";
import { compareText } from "../../../shared/json/values";
import { createIndexChangeBatch } from "./change-batch";
import type { FolderListingResult, FolderTreeFile, FolderTreeNode } from "./listings";
import { canonicalPath, isNotePath, notePath } from "./path-rules";
import type { IgnorePredicate, VaultIndex } from "./ports";
import type { NoteMeta } from "./records";
import { walkVaultTree } from "./walk";

/** All files and folders of the vault, from the disk. What can't be listed is shown as the index knows it. */
export async function buildFolderTree(
  index: Pick<VaultIndex, "listFolders" | "listIndexedPaths" | "indexedModifiedAt">,
  fs: IVaultFs,
  isIgnored: IgnorePredicate,
): Promise<FolderTreeNode> {
  const tree = new TreeBuilder();
  const unlisted: string[] = [];
  for await (const walked of walkVaultTree(fs, "", isIgnored)) {
    if ("error" in walked) unlisted.push(walked.folder);
    else for (const entry of walked.entries) addEntry(tree, entry, isIgnored);
  }
  if (unlisted.length > 0) {
    const isUnlisted = (path: string) => unlisted.some((folder) => isInFolder(path, folder));
    for (const folder of index.listFolders()) if (isUnlisted(folder)) tree.nodeOf(folder);
    for (const path of index.listIndexedPaths()) {
      if (isUnlisted(path)) tree.addFile(path, index.indexedModifiedAt(path) ?? 0);
    }
  }
  return tree.finish();
}

/**
 * The vault's folders and Markdown files, without a look at the disk. Most callers want the folders alone, after each
 * change of a large vault, so the files of a folder are listed when somebody asks for them.
 */
export function buildFolderTreeFromIndex(
  index: Pick<VaultIndex, "listFolders" | "listNoteMeta" | "listBareFiles" | "getIgnorePredicate">,
): FolderTreeNode {
  const isIgnored = index.getIgnorePredicate();
  const groups = [byFolder(index.listNoteMeta()), byFolder(index.listBareFiles())];
  const tree = new TreeBuilder();
  for (const folders of [index.listFolders(), ...groups.map((metasIn) => metasIn.keys())]) {
    for (const folder of folders) if (folder === "" || !isIgnored(folder)) tree.nodeOf(folder);
  }
  return tree.finish((folder) =>
    filesOf(
      groups.flatMap((metasIn) => metasIn.get(folder) ?? []),
      isIgnored,
    ),
  );
}

const grouped = new WeakMap<readonly FileMeta[], ReadonlyMap<string, readonly FileMeta[]>>();

/** The index answers with the same list until it changes, and several ask for the folders whenever it does. */
function byFolder(metas: readonly FileMeta[]): ReadonlyMap<string, readonly FileMeta[]> {
  const known = grouped.get(metas);
  if (known) return known;
  const metasIn = new Map<string, FileMeta[]>();
  for (const meta of metas) {
    const siblings = metasIn.get(meta.subdir);
    if (siblings) siblings.push(meta);
    else metasIn.set(meta.subdir, [meta]);
  }
  grouped.set(metas, metasIn);
  return metasIn;
}

type FileMeta = Pick<NoteMeta, "subdir" | "filename" | "lastModified">;

function filesOf(metas: readonly FileMeta[], isIgnored: IgnorePredicate): FolderTreeFile[] {
  const files = new Map<string, FolderTreeFile>();
  for (const meta of metas) {
    const path = notePath(meta);
    if (files.has(path) || isIgnored(path)) continue;
    files.set(path, { name: meta.filename, path, modifiedAt: meta.lastModified });
  }
  return [...files.values()].sort(byName);
}

/** The node of a folder, made with those above it where they are missing. */
export function ensureFolderTreeNode(root: FolderTreeNode, folder: string): FolderTreeNode {
  let node = root;
  for (const name of folder.split("/")) {
    if (name === "") continue;
    const path = joinPath(node.path, name);
    let child = node.children.find((each) => each.path === path);
    if (!child) {
      child = emptyNode(path);
      node.children.push(child);
    }
    node = child;
  }
  return node;
}

/** Lists one folder, and takes into the index what changed among its notes. */
export async function refreshFolderListing(
  index: VaultIndex,
  fs: IVaultFs,
  given: string,
): Promise<FolderListingResult> {
  const folder = canonicalPath(given).replace(/(?<!\/)\/+$/, "");
  if (folder !== "") {
    const stat = await fs.stat(folder).catch(() => undefined);
    if (stat?.kind !== "dir") {
      // Only when the disk says that nothing is there; a look that fails says nothing.
      const changedPaths = stat === null ? await publishChanges(index, fs, [folder]) : [];
      return { node: emptyNode(folder), exists: false, changedPaths };
    }
  }
  const node = await listFolderLevel(fs, folder, index.getIgnorePredicate());
  // Until now it couldn't be read: nothing below it is known.
  if (index.listUnreadable().some(({ path }) => path === folder)) {
    return { node, exists: true, changedPaths: await publishChanges(index, fs, [folder]) };
  }
  return { node, exists: true, changedPaths: await diffFolderAgainstIndex(index, fs, folder, node.files) };
}

/** A folder with its files and the names of its folders. */
export async function listFolderLevel(
  fs: Pick<IVaultFs, "list">,
  folder: string,
  isIgnored: IgnorePredicate,
): Promise<FolderTreeNode> {
  const tree = new TreeBuilder(folder);
  for await (const entry of fs.list(folder)) addEntry(tree, entry, isIgnored);
  return tree.finish();
}

/** Brings the notes of one folder, but not of those in it, in line with a listing. Answers with the changed paths. */
async function diffFolderAgainstIndex(
  index: VaultIndex,
  fs: IVaultFs,
  folder: string,
  files: readonly FolderTreeFile[],
): Promise<string[]> {
  const onDisk = new Map(files.filter(({ path }) => isNotePath(path)).map((file) => [file.path, file.modifiedAt]));
  const changed = [...onDisk].filter(([path, modifiedAt]) => index.indexedModifiedAt(path) !== modifiedAt);
  const known = [...index.listNoteMeta(), ...index.listBareFiles()].filter((meta) => meta.subdir === folder);
  const gone = known.map(notePath).filter((path) => !onDisk.has(path));
  return publishChanges(index, fs, [...changed.map(([path]) => path), ...gone]);
}

async function publishChanges(index: VaultIndex, fs: IVaultFs, paths: readonly string[]): Promise<string[]> {
  const batch = createIndexChangeBatch();
  await index.reindexObservedChanges(fs, new Map(paths.map((path) => [path, "modified"])), batch);
  index.commitIndexChanges(batch);
  return [...batch.paths.keys()].sort(compareText);
}

function addEntry(tree: TreeBuilder, entry: VaultFsEntry, isIgnored: IgnorePredicate): void {
  const path = canonicalPath(entry.path);
  if (isIgnored(path)) return;
  if (entry.kind === "dir") tree.nodeOf(path);
  else tree.addFile(path, entry.modifiedAt);
}

/** Making a collator takes far longer than asking it, and `localeCompare` may make one each time. */
const collator = new Intl.Collator();
const byName = (a: { readonly name: string }, b: { readonly name: string }) => collator.compare(a.name, b.name);

/** Finds nodes by their path, however many a folder holds. */
class TreeBuilder {
  private readonly root: FolderTreeNode;
  private readonly nodes = new Map<string, FolderTreeNode>();

  constructor(path = "") {
    this.root = emptyNode(path);
    this.nodes.set(path, this.root);
  }

  nodeOf(path: string): FolderTreeNode {
    let node = this.nodes.get(path);
    if (!node) {
      node = emptyNode(path);
      this.nodes.set(path, node);
      this.nodeOf(splitPath(path).subdir).children.push(node);
    }
    return node;
  }

  addFile(path: string, modifiedAt: number): void {
    const { subdir, filename } = splitPath(path);
    this.nodeOf(subdir).files.push({ name: filename, path, modifiedAt });
  }

  /** `listFiles` stands in for the files that were added. */
  finish(listFiles?: (folder: string) => FolderTreeFile[]): FolderTreeNode {
    for (const node of this.nodes.values()) {
      node.children.sort(byName);
      if (listFiles) defineLazily(node, "files", () => listFiles(node.path));
      else node.files.sort(byName);
    }
    return this.root;
  }
}

/** Gives an object a field that is made when it is first read. */
function defineLazily<T, K extends keyof T>(target: T, key: K, make: () => T[K]): void {
  const shape = { configurable: true, enumerable: true };
  Object.defineProperty(target, key, {
    ...shape,
    get: () => {
      const value = make();
      Object.defineProperty(target, key, { ...shape, value, writable: true });
      return value;
    },
  });
}

function emptyNode(path: string): FolderTreeNode {
  return { name: splitPath(path).filename, path, children: [], files: [] };
}

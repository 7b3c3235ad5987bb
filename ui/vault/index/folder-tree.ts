import type { IVaultFs, VaultFsEntry } from "../../../shared/fs/types";
import { compareText } from "../../../shared/json/values";
import { createIndexChangeBatch } from "./change-batch";
import type { FolderListingResult, FolderTreeFile, FolderTreeNode } from "./listings";
import { canonicalPath, isInFolder, isNotePath, joinPath, notePath, splitPath } from "./path-rules";
import type { IgnorePredicate, VaultIndex } from "./ports";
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

/** The vault's folders and Markdown files, without a look at the disk. */
export function buildFolderTreeFromIndex(
  index: Pick<VaultIndex, "listFolders" | "listNoteMeta" | "listBareFiles" | "getIgnorePredicate">,
): FolderTreeNode {
  const isIgnored = index.getIgnorePredicate();
  const tree = new TreeBuilder();
  for (const folder of index.listFolders()) if (!isIgnored(folder)) tree.nodeOf(folder);
  const added = new Set<string>();
  for (const meta of [...index.listNoteMeta(), ...index.listBareFiles()]) {
    const path = notePath(meta);
    if (added.has(path) || isIgnored(path) || (meta.subdir !== "" && isIgnored(meta.subdir))) continue;
    added.add(path);
    tree.addFile(path, meta.lastModified);
  }
  return tree.finish();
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
  const folder = canonicalPath(given).replace(/\/+$/, "");
  if (folder !== "") {
    const stat = await fs.stat(folder).catch(() => undefined);
    if (stat?.kind !== "dir") {
      // Only when the disk says that nothing is there; a look that fails says nothing.
      const changedPaths = stat === null ? await publishChanges(index, fs, [folder]) : [];
      return { node: emptyNode(folder), exists: false, changedPaths };
    }
  }
  const node = await listFolderLevel(fs, folder, index.getIgnorePredicate());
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
  for (const path of paths) await index.reindexVaultPath(fs, path, "modified", batch);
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

  finish(): FolderTreeNode {
    const byName = (a: { name: string }, b: { name: string }) => collator.compare(a.name, b.name);
    for (const { children, files } of this.nodes.values()) {
      children.sort(byName);
      files.sort(byName);
    }
    return this.root;
  }
}

function emptyNode(path: string): FolderTreeNode {
  return { name: splitPath(path).filename, path, children: [], files: [] };
}

/*
 * Answers which folders and files the current workspace may see, as a whole tree or one level at a
 * time. A personal workspace gets what the index or the disk says. For any other, the result
 * passes through one filter that adds the shared mount folders and drops what the policy doesn't
 * let it read. Paths from callers are first brought to one form, in which the empty string is the
 * root, and the checks after that rely on it.
 */
import { isInFolder } from "../../../../shared/fs/paths";
import { classifyVaultPath } from "../../fs/classification";
import {
  buildFolderTree,
  buildFolderTreeFromIndex,
  ensureFolderTreeNode,
  listFolderLevel,
  refreshFolderListing,
} from "../../index/folder-tree";
import type { FolderListingResult, FolderTreeFile, FolderTreeNode } from "../../index/listings";
import { canonicalPath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { canRead } from "../workspace/workspace-policies";

// The folders of the vault, as far as this workspace may see them.

export async function listFolderTree(
  data: DataLayerInternals,
  options: { readonly refreshFromFilesystem?: boolean } = {},
): Promise<FolderTreeNode> {
  const { index, fs, workspace } = data;
  // A shared workspace gets the index's tree even when a refresh from disk is asked for.
  if (!workspace.isPersonal) return filterFolderNode(data, buildFolderTreeFromIndex(index));
  // The index follows the disk, empty folders included, and answers at once. Before the first scan it knows none.
  const isIndexed = index.listFolders().length > 0;
  if (isIndexed && options.refreshFromFilesystem !== true) return buildFolderTreeFromIndex(index);
  return buildFolderTree(index, fs, index.getIgnorePredicate());
}

export async function listFolderChildren(data: DataLayerInternals, given = ""): Promise<FolderTreeNode> {
  const folder = folderPathOf(given);
  if (isSharedRoot(data, folder)) return sharedRootTree(data);
  data.workspace.policy.assertCanRead(folder, "folder");
  return filterFolderNode(data, await listFolderLevel(data.fs, folder, data.index.getIgnorePredicate()));
}

/**
 * Unlike listFolderChildren, this works through the index and also tells whether the folder exists
 * and which paths changed. For the shared root those answers are fixed, since nothing on disk is
 * looked at.
 */
export async function refreshFolderChildren(data: DataLayerInternals, given = ""): Promise<FolderListingResult> {
  const folder = folderPathOf(given);
  if (isSharedRoot(data, folder)) return { node: sharedRootTree(data), exists: true, changedPaths: [] };
  data.workspace.policy.assertCanRead(folder, "folder");
  const listing = await refreshFolderListing(data.index, data.fs, folder);
  return { ...listing, node: filterFolderNode(data, listing.node) };
}

/** A folder's path as the index has it; empty for the vault's root. */
export function folderPathOf(given: string): string {
  // The lookbehind lets a match start only at the first slash of a run, so "Work//" becomes "Work"
  // and a long run isn't tried again from each of its slashes.
  return canonicalPath(given).replace(/(?<!\/)\/+$/, "");
}

function isSharedRoot({ workspace }: DataLayerInternals, folder: string): boolean {
  return folder === "" && !workspace.isPersonal;
}

function sharedRootTree(data: DataLayerInternals): FolderTreeNode {
  // It has to be a new node each time, because the filter adds the mounts to the node it is given.
  return filterFolderNode(data, { name: "", path: "", children: [], files: [] });
}

/** What a member of a shared workspace may see of a folder: the shared folders, even empty ones, and their notes. */
function filterFolderNode(data: DataLayerInternals, node: FolderTreeNode): FolderTreeNode {
  const { isPersonal, policy } = data.workspace;
  if (isPersonal) return node;
  const active = policy.roots.filter(({ state = "active" }) => state === "active");
  const mounts = active.map(({ localMountPath }) => localMountPath);
  for (const mount of mounts) {
    // Under the node "Team" the mount "Team/Docs" is added as "/Docs"; under the root nothing is
    // cut off.
    if (isInFolder(mount, node.path)) ensureFolderTreeNode(node, mount.slice(node.path.length));
  }
  // A folder on the way to a mount stays even if the policy doesn't let it be read, or the mount
  // would have no parent in the tree.
  const isStructural = (path: string) => mounts.some((mount) => isInFolder(mount, path));
  // Unreadable children go before the recursion and empty ones after it, when it is known what is
  // left in them. The node passed in isn't tested itself and comes back even with nothing in it.
  const filter = ({ children, files, ...folder }: FolderTreeNode): FolderTreeNode => ({
    ...folder,
    children: children
      .filter(({ path }) => isStructural(path) || canRead(data.workspace.policy, path, "folder"))
      .map(filter)
      .filter((child) => isStructural(child.path) || child.files.length > 0 || child.children.length > 0),
    files: files.filter((file) => isShownFile(data, file)),
  });
  return filter(node);
}

/**
 * An ordinary asset needs only a readable path. A note must also be in the index and have metadata
 * this workspace can read. Files of any other category stay hidden.
 */
function isShownFile(data: DataLayerInternals, { path }: FolderTreeFile): boolean {
  if (!canRead(data.workspace.policy, path, "folder")) return false;
  const { category } = classifyVaultPath(path);
  if (category === "ordinary-asset") return true;
  const note = category === "ordinary-note" ? data.index.getNoteMetaByPath(path) : null;
  return note !== null && data.getDerivedReadableMetaById(note.id) !== null;
}

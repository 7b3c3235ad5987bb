import { messageOf } from "../../../shared/error-message";
import { isInFolder, joinPath, splitPath } from "../../../shared/fs/paths";
import { showToast } from "../kit/toast";
import type { FileTree } from "./file-tree";
import { confirmNameClashes } from "./name-clashes";
import { type FolderItem, folderKey, moveKeyOf, type PanelItem, refOf } from "./panel-items";
import type { PanelVault } from "./panel-vault";
import { followFolder } from "./view-state";

/** The items that a move into the folder would really move. */
export function movableInto(tree: FileTree, items: readonly PanelItem[], folder: string): readonly PanelItem[] {
  const folders = items.filter((item): item is FolderItem => item.kind === "folder");
  // Nothing goes into itself, and what lies in a moved folder goes with it.
  if (folders.some(({ path }) => isInFolder(folder, path))) return [];
  return items.filter((item) => {
    if (folders.some((other) => other !== item && isInFolder(item.path, other.path))) return false;
    const home = item.kind === "folder" ? splitPath(item.path).subdir : tree.tree?.folderOf(item.key)?.path;
    return home !== folder;
  });
}

/** Moves files and folders into a folder. The tree shows them there at once; a failure puts them back and says so. */
export async function moveInto(
  tree: FileTree,
  vault: PanelVault,
  items: readonly PanelItem[],
  folder: string,
): Promise<void> {
  const moved = movableInto(tree, items, folder);
  if (moved.length === 0) return;
  const keys = moved.map((item) => moveKeyOf(refOf(item)));
  const onConflict = await confirmNameClashes(vault, keys, folder);
  if (onConflict === null) return;

  const files = new Map(moved.flatMap((item) => (item.kind === "folder" ? [] : [[item.key, folder] as const])));
  const folders = new Map(
    moved.flatMap((item) => (item.kind === "folder" ? [[item.path, joinPath(folder, item.name)] as const] : [])),
  );
  for (const [from, to] of folders) followFolder(tree.view, from, to);
  try {
    const failures = await tree.showAhead({ files, folders }, () =>
      vault.moveFiles(keys, folder, onConflict && { onConflict }),
    );
    const failed = new Set(failures.map(({ item }) => item));
    for (const [from, to] of folders) {
      if (failed.has(folderKey(from))) followFolder(tree.view, to, from);
      else tree.folderMoved(from, to);
    }
    tree.render();
    if (failures.length > 0) showToast({ message: failureMessage(failures) });
  } catch (error) {
    for (const [from, to] of folders) followFolder(tree.view, to, from);
    tree.render();
    showToast({ message: `Could not complete drop: ${messageOf(error)}` });
  }
}

function failureMessage(failures: readonly { readonly reason: unknown }[]): string {
  const [first] = failures;
  const count = `${failures.length} item${failures.length === 1 ? "" : "s"} could not be moved.`;
  return first && failures.length === 1 && first.reason ? `${count} ${messageOf(first.reason)}` : count;
}

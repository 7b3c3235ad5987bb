import type { FolderSorting } from "./folder-sorting";
import { compareNames } from "./folder-sorting";
import type { FileItem, FolderItem, PanelItem } from "./panel-items";
import type { SearchScope } from "./search-scope";
import type { FilePanelViewState } from "./view-state";
import type { VirtualRow } from "./virtual-rows";

/** One line of the tree: an item, or the field in which a new folder gets its name. */
export interface TreeRow extends VirtualRow {
  readonly item: PanelItem | NewFolder;
  /** 1 for what lies in the folder that the tree shows. */
  readonly level: number;
  /** Its place among the things of its folder, from 1. */
  readonly position: number;
  readonly siblings: number;
  readonly expanded: boolean;
  readonly selected: boolean;
  /** The workspace shows it. */
  readonly current: boolean;
}

export interface NewFolder {
  readonly kind: "new-folder";
  /** The folder that will hold it. */
  readonly path: string;
}

export const NEW_FOLDER_KEY = "new-folder";

export interface TreeRowsOptions {
  readonly root: FolderItem;
  readonly view: FilePanelViewState;
  readonly sorting: Pick<FolderSorting, "filesOf">;
  /** Given, only what it finds is shown. */
  readonly search?: SearchScope | null;
  readonly newFolderIn?: string | null;
  /** The key of the file in the workspace's active pane. */
  readonly currentKey?: string | null;
}

/** The lines of the tree from top to bottom: of each folder first its folders, then its files. */
export function treeRows(options: TreeRowsOptions): TreeRow[] {
  const { root, view, sorting, search, newFolderIn, currentKey } = options;
  const rows: TreeRow[] = [];

  function add(folder: FolderItem, level: number, found: SearchScope | null): void {
    const folders = [...folder.folders].sort(compareNames).filter((child) => !found || found.folders.has(child.path));
    const sorted = sorting.filesOf(folder);
    const files = found ? sorted.filter((file) => found.files.has(file.key)) : sorted;
    const drafted = newFolderIn === folder.path ? 1 : 0;
    const siblings = folders.length + files.length + drafted;
    let position = 0;
    const push = (key: string, item: TreeRow["item"], expanded: boolean) => {
      const selected = view.selectedFiles.has(key);
      const current = key === currentKey;
      // The field of a new folder is never used for anything else.
      const shape = item.kind === "folder" || item.kind === "new-folder" ? item.kind : "file";
      rows.push({ key, shape, item, level, position: ++position, siblings, expanded, selected, current });
    };
    if (drafted) push(NEW_FOLDER_KEY, { kind: "new-folder", path: folder.path }, false);
    for (const child of folders) {
      const expanded = isExpanded(view, child.path, search);
      push(child.key, child, expanded);
      // Of a folder that was found by its own name, everything is there to see.
      if (expanded) add(child, level + 1, found?.folders.get(child.path) === "match" ? null : found);
    }
    for (const file of files) push(file.key, file, false);
  }

  add(root, 1, search ?? null);
  return rows;
}

/** A search opens the way to what it found, and leaves alone what the user had open before. */
export function isExpanded(view: FilePanelViewState, folder: string, search: SearchScope | null | undefined): boolean {
  if (!search) return view.expandedFolders.has(folder);
  return (search.folders.get(folder) === "contains") !== view.searchToggled.has(folder);
}

export const isFileItem = (item: TreeRow["item"]): item is FileItem =>
  item.kind === "note" || item.kind === "bare" || item.kind === "asset";

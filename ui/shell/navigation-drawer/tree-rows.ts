import { isCanvas, type OutlineItem, type OutlineRows } from "./canvas-outline/outline-items";
import { compareSorted, type FileSortSpec, type FolderSorting, fileDate, foldersIn, merge } from "./folder-sorting";
import type { FileItem, PanelItem } from "./panel-items";
import { type LinkItem, type PlacedItem, type PlacedItems, UNPLACED_KEY } from "./placed-items";
import type { ContainerItem, LeafItem, SearchScope } from "./search-scope";
import type { FilePanelViewState } from "./view-state";
import type { RowList, VirtualRow } from "./virtual-rows";

/** One line of the tree: an item, a thing on an open canvas, or the field in which a new folder gets its name. */
export interface TreeRow extends VirtualRow {
  readonly item: PanelItem | PlacedItem | NewFolder | OutlineItem;
  /** 1 for what lies in the folder that the tree shows. */
  readonly level: number;
  /** Its place among the things of its folder, from 1. */
  readonly position: number;
  readonly siblings: number;
  readonly expanded: boolean;
  /** Something lies in it. */
  readonly filled: boolean;
  readonly selected: boolean;
  /** The workspace shows it, or the notes list a folder. */
  readonly current: boolean;
}

export interface NewFolder {
  readonly kind: "new-folder";
  /** The folder that will hold it. */
  readonly path: string;
}

export const NEW_FOLDER_KEY = "new-folder";

export interface TreeRowsOptions {
  readonly root: ContainerItem;
  readonly view: FilePanelViewState;
  readonly sorting: Pick<FolderSorting, "filesOf" | "specOf">;
  readonly placed?: PlacedItems | null;
  /** Given, only what it finds is shown. */
  readonly search?: SearchScope | null;
  readonly newFolderIn?: string | null;
  readonly outlines?: OutlineRows;
  /** The key of the file in the workspace's active pane. */
  readonly currentKey?: string | null;
  /** The key of the folder whose notes are listed beside the tree. */
  readonly listedKey?: string | null;
}

/** Rows that follow each other in one folder, and what they have in common. */
interface Run extends Pick<TreeRow, "level" | "siblings" | "expanded" | "filled"> {
  /** The place of the first one in the tree. */
  readonly start: number;
  /** The place of the first one in its folder, from 1. */
  readonly position: number;
  readonly items: readonly TreeRow["item"][];
}

/**
 * The lines of the tree from top to bottom: of each folder first its folders and Collections, then its files. Every
 * click draws the tree anew, so only the lines that are asked for are made, and the files of a folder stay in its list.
 */
export function treeRows(options: TreeRowsOptions): RowList<TreeRow> {
  const { root, view, sorting, placed, search, newFolderIn, currentKey, listedKey, outlines } = options;
  const { selectedFiles } = view;
  const runs: Run[] = [];
  let length = 0;
  /** Most questions are about rows beside each other. */
  let asked = 0;
  const made = new Map<number, TreeRow>();

  function add(container: ContainerItem, level: number, found: SearchScope | null, above: readonly string[]): void {
    const { containers, leaves } = contentOf(container, found);
    const drafted = container.kind === "folder" && newFolderIn === container.path ? 1 : 0;
    const siblings = containers.length + leaves.length + drafted;
    let position = 1;
    const push = (added: readonly TreeRow["item"][], expanded = false, filled = false) => {
      append({ level, siblings, expanded, filled, position, items: added });
      position += added.length;
    };
    if (drafted) push([{ kind: "new-folder", path: container.kind === "folder" ? container.path : "" }]);
    for (const child of containers) {
      // Damaged placements may have Collections in each other.
      if (above.includes(child.key)) continue;
      const expanded = isExpanded(view, child, search);
      push([child], expanded, isFilled(child));
      // Of a folder that was found by its own name, everything is there to see.
      const inside = found?.containers.get(child.key) === "match" ? null : found;
      if (expanded) add(child, level + 1, inside, child.kind === "collection" ? [...above, child.key] : above);
    }
    if (!outlines?.hasOpen) {
      push(leaves);
      return;
    }
    for (const leaf of leaves) {
      const isOpen = isCanvas(leaf) && outlines.isOpen(leaf.meta.id);
      push([leaf], isOpen, isOpen);
      if (isOpen) addOutline(outlines.itemsOf(leaf), level + 1);
    }
  }

  function addOutline(lines: readonly OutlineItem[], level: number): void {
    for (const item of lines) {
      const { depth, siblings, position, expanded = false } = item;
      append({ level: level + depth, siblings, expanded, filled: expanded, position, items: [item] });
    }
  }

  function append(run: Omit<Run, "start">): void {
    if (run.items.length === 0) return;
    runs.push({ ...run, start: length });
    length += run.items.length;
  }

  function runOf(index: number): Run {
    const isIn = ({ start, items }: Run) => index >= start && index < start + items.length;
    if (isIn(runs[asked]!)) return runs[asked]!;
    let [low, high] = [0, runs.length - 1];
    while (low < high) {
      const middle = (low + high + 1) >> 1;
      if (runs[middle]!.start <= index) low = middle;
      else high = middle - 1;
    }
    asked = low;
    return runs[low]!;
  }

  function keyAt(index: number): string {
    const { items, start } = runOf(index);
    const item = items[index - start]!;
    return item.kind === "new-folder" ? NEW_FOLDER_KEY : item.key;
  }

  function at(index: number): TreeRow | undefined {
    if (index >= 0 && index < length && !made.has(index)) {
      const key = keyAt(index);
      const { level, siblings, expanded, filled, items, start, position: first } = runOf(index);
      const item = items[index - start]!;
      const [position, selected] = [first + index - start, selectedFiles.has(key)];
      const current = key === currentKey || key === listedKey;
      made.set(index, {
        key,
        shape: shapeOf(item),
        item,
        level,
        position,
        siblings,
        expanded,
        filled,
        selected,
        current,
      });
    }
    return made.get(index);
  }

  function contentOf(container: ContainerItem, found: SearchScope | null) {
    const content = placed?.in(container.key);
    const containers: ContainerItem[] = [...(content?.collections ?? [])];
    let leaves: readonly LeafItem[] = content?.items ?? [];
    if (container.kind === "folder") {
      containers.unshift(...foldersIn(container));
      const files = sorting.filesOf(container);
      const top = placed?.hasTops ? files.filter(({ key }) => placed.isAtTop(key)) : [];
      const others = top.length > 0 ? files.filter(({ key }) => !placed?.isAtTop(key)) : files;
      const mixed = leaves.length > 0 ? placeAmong(others, leaves, sorting.specOf(container.path)) : others;
      leaves = top.length > 0 ? [...top, ...mixed] : mixed;
    }
    if (!found) return { containers, leaves };
    return {
      containers: containers.filter(({ key }) => found.containers.has(key)),
      leaves: leaves.filter((leaf) => found.leaves.has(leaf)),
    };
  }

  function isFilled(container: ContainerItem): boolean {
    if (container.kind === "folder" && container.folders.length + container.files.length > 0) return true;
    const { collections = [], items = [] } = placed?.in(container.key) ?? {};
    return collections.length + items.length > 0;
  }

  add(root, 1, search ?? null, []);
  return { length, at, keyAt };
}

/** Shortcuts and Saved Views stand among the files of their folder, or nobody would find them below hundreds. */
function placeAmong(files: readonly LeafItem[], placed: readonly LeafItem[], spec: FileSortSpec): readonly LeafItem[] {
  const compare = compareSorted<LeafItem>(spec, (item, field) => {
    if (item.kind === "saved-view") return Date.parse(item.view[field]);
    if (item.kind === "link") return item.target && fileDate(item.target, field);
    return fileDate(item, field);
  });
  return merge(files, [...placed].sort(compare), compare);
}

/** A search opens the way to what it found, and leaves alone what the user had open before. */
function isExpanded(view: FilePanelViewState, item: ContainerItem, search: SearchScope | null | undefined): boolean {
  if (search) return (search.containers.get(item.key) === "contains") !== view.searchToggled.has(item.key);
  if (item.kind === "folder") return view.expandedFolders.has(item.path);
  return item.key === UNPLACED_KEY || view.expandedCollections.has(item.collection?.id ?? "");
}

const SHAPES: ReadonlySet<string> = new Set(["folder", "collection", "new-folder", "outline"]);

/** The field of a new folder is never used for anything else. */
function shapeOf({ kind }: TreeRow["item"]): string {
  return SHAPES.has(kind) ? kind : "file";
}

/** What can be selected with others. */
export const isSelectable = (item: TreeRow["item"]): item is FileItem | LinkItem =>
  isFileItem(item) || item.kind === "link";

export const isFileItem = (item: TreeRow["item"]): item is FileItem =>
  item.kind === "note" || item.kind === "bare" || item.kind === "asset";

/** The file that a row stands for, if need be by a shortcut. */
export const fileOf = (item: TreeRow["item"]): FileItem | null =>
  item.kind === "link" ? item.target : isFileItem(item) ? item : null;

export const isContainer = (item: TreeRow["item"]): item is ContainerItem =>
  item.kind === "folder" || item.kind === "collection";

import { fileNameOf } from "../../../shared/fs/paths";
import { foldText } from "../../search/fold-text";
import type { FileItem, FolderItem } from "./panel-items";
import type { CollectionItem, LinkItem, PlacedItems, SavedViewItem } from "./placed-items";

export type ContainerItem = FolderItem | CollectionItem;
export type LeafItem = FileItem | LinkItem | SavedViewItem;

/** What of the tree a search shows. */
export interface SearchScope {
  /** By their keys. "match": found by its own name, with nothing found in it. "contains": something in it was found. */
  readonly containers: ReadonlyMap<string, "match" | "contains">;
  readonly leaves: ReadonlySet<LeafItem>;
}

export interface PanelMatcher {
  container(container: ContainerItem): boolean;
  /** Those of a list that are found. */
  leaves(list: readonly LeafItem[]): readonly LeafItem[];
}

export function computeSearchScope(
  root: ContainerItem,
  matcher: PanelMatcher,
  placed?: PlacedItems | null,
): SearchScope {
  const containers = new Map<string, "match" | "contains">();
  const leaves = new Set<LeafItem>();
  // Damaged placements may have Collections in each other.
  const visited = new Set<string>();
  const hasMatch = (container: ContainerItem): boolean => {
    if (visited.has(container.key)) return false;
    visited.add(container.key);
    const content = placed?.in(container.key);
    const physical = container.kind === "folder" ? container : null;
    const matching = [...matcher.leaves(physical?.files ?? []), ...matcher.leaves(content?.items ?? [])];
    for (const leaf of matching) leaves.add(leaf);
    let found = matching.length > 0;
    for (const child of [...(physical?.folders ?? []), ...(content?.collections ?? [])]) {
      if (hasMatch(child)) containers.set(child.key, "contains");
      else if (matcher.container(child)) containers.set(child.key, "match");
      found ||= containers.has(child.key);
    }
    return found;
  };
  hasMatch(root);
  return { containers, leaves };
}

/** Finds what has every word somewhere in its name or that of its file, whatever the case and the accents. */
export function namesMatcher(given: readonly string[]): PanelMatcher {
  const words = given.map(foldText);
  const matches = (names: string) => words.every((word) => names.includes(word));
  return {
    container: ({ name }) => matches(foldText(name)),
    leaves(list) {
      const names = namesIn(list);
      return list.filter((_, at) => matches(names[at]!));
    },
  };
}

/** Finds the files with these keys, and their shortcuts. */
export function keysMatcher(keys: ReadonlySet<string>): PanelMatcher {
  return {
    container: () => false,
    leaves: (list) => list.filter((leaf) => keys.has(leaf.kind === "link" ? (leaf.target?.key ?? "") : leaf.key)),
  };
}

const names = new WeakMap<readonly LeafItem[], readonly string[]>();

/** What each of a list is called, as searches compare it. Every key of a search asks for that of all files. */
function namesIn(list: readonly LeafItem[]): readonly string[] {
  let known = names.get(list);
  if (!known) {
    known = list.map((item) => {
      const file = "path" in item ? fileNameOf(item.path) : "";
      // Most files are called what their row says.
      return foldText(file.startsWith(item.name) ? item.name : `${item.name}\n${file}`);
    });
    names.set(list, known);
  }
  return known;
}

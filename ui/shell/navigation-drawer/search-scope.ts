import { foldText } from "../../search/fold-text";
import type { FileItem, FolderItem } from "./panel-items";
import type { CollectionItem, LinkItem, PlacedItems, SavedViewItem } from "./placed-items";

export type ContainerItem = FolderItem | CollectionItem;
export type LeafItem = FileItem | LinkItem | SavedViewItem;

/** What of the tree a search shows. */
export interface SearchScope {
  /** By their keys. "match": found by its own name, with nothing found in it. "contains": something in it was found. */
  readonly containers: ReadonlyMap<string, "match" | "contains">;
  readonly shows: PanelMatcher["leaf"];
}

export interface PanelMatcher {
  container(container: ContainerItem): boolean;
  leaf(leaf: LeafItem): boolean;
}

export function computeSearchScope(
  root: ContainerItem,
  matcher: PanelMatcher,
  placed?: PlacedItems | null,
): SearchScope {
  const containers = new Map<string, "match" | "contains">();
  // Damaged placements may have Collections in each other.
  const visited = new Set<string>();
  const hasMatch = (container: ContainerItem): boolean => {
    if (visited.has(container.key)) return false;
    visited.add(container.key);
    const content = placed?.in(container.key);
    const physical = container.kind === "folder" ? container : null;
    let found = Boolean(physical?.files.some(matcher.leaf) || content?.items.some(matcher.leaf));
    for (const child of [...(physical?.folders ?? []), ...(content?.collections ?? [])]) {
      if (hasMatch(child)) containers.set(child.key, "contains");
      else if (matcher.container(child)) containers.set(child.key, "match");
      found ||= containers.has(child.key);
    }
    return found;
  };
  hasMatch(root);
  return { containers, shows: matcher.leaf };
}

/** Finds what has every word somewhere in its name or that of its file, whatever the case and the accents. */
export function namesMatcher(given: readonly string[]): PanelMatcher {
  const words = given.map(foldText);
  const matches = (item: { readonly name: string }) => {
    const name = foldedNameOf(item);
    return words.every((word) => name.includes(word));
  };
  const leaf = (item: LeafItem) => {
    if (matches(item)) return true;
    const file = "path" in item ? item.path.slice(item.path.lastIndexOf("/") + 1) : "";
    // Most files are called what their row says.
    if (file === "" || file.startsWith(item.name)) return false;
    const names = `${foldedNameOf(item)}\n${foldText(file)}`;
    return words.every((word) => names.includes(word));
  };
  return { container: matches, leaf };
}

/** Finds the files with these keys, and their shortcuts. */
export function keysMatcher(keys: ReadonlySet<string>): PanelMatcher {
  return {
    container: () => false,
    leaf: (leaf) => keys.has(leaf.kind === "link" ? (leaf.target?.key ?? "") : leaf.key),
  };
}

const foldedNames = new WeakMap<object, string>();

function foldedNameOf(item: { readonly name: string }): string {
  // Plain letters are folded sooner than they are looked up.
  if (!/[^\0-\x7f]/.test(item.name)) return item.name.toLowerCase();
  const name = foldedNames.get(item) ?? foldText(item.name);
  foldedNames.set(item, name);
  return name;
}

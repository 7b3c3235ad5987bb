import { isInFolder } from "../../../shared/fs/paths";
import type { FileCollection, PlacementParent } from "../../records/navigation/placements";
import { foldPath } from "../../search/title-entries";
import type { FolderTreeNode } from "../../vault/index/listings";

/** An entry of the destination picker. */
export interface Destination {
  /** "folder:" and the path, or "collection:" and the id. */
  readonly key: string;
  readonly kind: "folder" | "collection";
  readonly parent: PlacementParent;
  readonly label: string;
  readonly isRoot?: boolean;
}

const SETTINGS_FOLDER = ".quimbel";
const SHOWN_UNASKED = 50;
const SHOWN_MATCHES = 100;
const labels = new Intl.Collator(undefined, { sensitivity: "base", numeric: true });

export function folderLabel(path: string): string {
  return path || "Vault root";
}

/** All folders of a tree, each before those in it, without the application's own. */
export function folderPathsOf(root: FolderTreeNode): string[] {
  const paths: string[] = [];
  const rest = [root];
  for (let node = rest.pop(); node; node = rest.pop()) {
    if (isInFolder(node.path, SETTINGS_FOLDER)) continue;
    paths.push(node.path);
    for (const child of [...node.children].reverse()) rest.push(child);
  }
  return paths;
}

/** Where a Collection is, outermost first. Collections that hold each other end at the one that comes again. */
function collectionLabel(
  collection: FileCollection | undefined,
  byId: ReadonlyMap<string, FileCollection>,
  visited: Set<string> = new Set(),
): string {
  if (!collection) return "Unknown Collection";
  const { id, name, parent } = collection;
  if (visited.has(id)) return name;
  visited.add(id);
  if (parent.kind === "folder") return parent.path ? `${parent.path} / ${name}` : name;
  const outer = byId.get(parent.id);
  return `${outer ? collectionLabel(outer, byId, visited) : "Unplaced"} / ${name}`;
}

/** Folders before Collections, the nearest to the root first. */
export function allDestinations(root: FolderTreeNode, collections: readonly FileCollection[] = []): Destination[] {
  const byId = new Map(collections.map((collection) => [collection.id, collection]));
  const folders = folderPathsOf(root).map((path): Destination => {
    return {
      key: `folder:${path}`,
      kind: "folder",
      parent: { kind: "folder", path },
      label: folderLabel(path),
      isRoot: path === "",
    };
  });
  const placed = collections.map((collection): Destination => {
    const { id } = collection;
    const label = collectionLabel(collection, byId);
    return { key: `collection:${id}`, kind: "collection", parent: { kind: "collection", id }, label };
  });
  const byLabel = (a: Destination, b: Destination) =>
    a.label.length - b.label.length || labels.compare(a.label, b.label);
  return [...folders.sort(byLabel), ...placed.sort(byLabel)];
}

/** What the picker lists: without a query the root and where things went lately, else what has every word. */
export function filterDestinations(
  destinations: readonly Destination[],
  query: string,
  recentKeys: readonly string[],
): readonly Destination[] {
  const words = placeWords(query);
  if (words.length > 0) {
    const matches = destinations.filter(({ label }) => hasEvery(label, words));
    return matches.slice(0, SHOWN_MATCHES);
  }
  const byKey = new Map(destinations.map((destination) => [destination.key, destination]));
  const recent = recentKeys.flatMap((key) => byKey.get(key) ?? []);
  const rest =
    recent.length > 0 ? recent : inOrder(destinations.filter(({ isRoot }) => !isRoot).slice(0, SHOWN_UNASKED));
  return [...new Set([...destinations.filter(({ isRoot }) => isRoot), ...rest])];
}

/** Below a list that ends before the destinations do. */
export function moreDestinationsHint(all: number, shown: number, query: string): string {
  const isCut = query.trim() === "" ? shown < all : shown === SHOWN_MATCHES;
  return isCut ? "Type a part of the name to find more." : "";
}

/** As one reads a list, once it is settled what is in it: folders first, by their names. */
function inOrder(destinations: readonly Destination[]): readonly Destination[] {
  const rank = ({ kind }: Destination) => Number(kind === "collection");
  return [...destinations].sort((a, b) => rank(a) - rank(b) || labels.compare(a.label, b.label));
}

/** The words of a typed place. The slash behind a folder names the folder, not what is in it. */
export function placeWords(typed: string): string[] {
  const words = foldPath(typed).split(/\s+/);
  return words.map((word) => word.replace(/^\/+|\/+$/g, "")).filter(Boolean);
}

/** Whether a place has all the words of a typed one. */
export function hasEvery(label: string, words: readonly string[]): boolean {
  const text = foldPath(label);
  return words.every((word) => text.includes(word));
}

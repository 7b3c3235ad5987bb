import type {
  FileCollection,
  FileLink,
  FilePlacements,
  PlacementParent,
  PlacementTarget,
} from "../../records/navigation/placements";
import type { SavedViewRecord } from "../../records/search/saved-views";
import { byName } from "./folder-sorting";
import { type FileItem, folderKey } from "./panel-items";
import type { VaultTree } from "./vault-tree";

export interface CollectionItem {
  readonly kind: "collection";
  /** "collection:" and the id. */
  readonly key: string;
  readonly name: string;
  /** Null for the group of what has lost its place. */
  readonly collection: FileCollection | null;
}

export interface LinkItem {
  readonly kind: "link";
  readonly key: string;
  readonly name: string;
  readonly link: FileLink;
  /** Null when the file is gone. */
  readonly target: FileItem | null;
}

export interface SavedViewItem {
  readonly kind: "saved-view";
  readonly key: string;
  readonly name: string;
  readonly view: SavedViewRecord;
}

export type PlacedItem = CollectionItem | LinkItem | SavedViewItem;

/** What a folder or a Collection holds beside its files. */
export interface PlacedContent {
  readonly collections: readonly CollectionItem[];
  readonly items: readonly (LinkItem | SavedViewItem)[];
}

interface Content extends PlacedContent {
  readonly collections: CollectionItem[];
  readonly items: (LinkItem | SavedViewItem)[];
}

const NOTHING: PlacedContent = { collections: [], items: [] };
export const UNPLACED_KEY = "unplaced";
const UNPLACED: CollectionItem = { kind: "collection", key: UNPLACED_KEY, name: "Unplaced", collection: null };

export function parentKey(parent: PlacementParent): string {
  return parent.kind === "folder" ? folderKey(parent.path) : `collection:${parent.id}`;
}

export const isPlaced = (item: { readonly kind: string }): item is PlacedItem =>
  item.kind === "collection" || item.kind === "link" || item.kind === "saved-view";

export const isLink = (item: { readonly kind: string }): item is LinkItem => item.kind === "link";

/** Collections, shortcuts and Saved Views where they are shown. What has lost its parent is in a group of its own. */
export class PlacedItems {
  private readonly contents = new Map<string, Content>();
  private readonly tops: ReadonlySet<string>;
  private readonly links: ReadonlyMap<string, FileLink>;
  private readonly items = new Map<string, CollectionItem>();

  constructor(tree: VaultTree, { collections, links, tops }: FilePlacements, savedViews: readonly SavedViewRecord[]) {
    this.links = new Map(links.map((link) => [link.id, link]));
    const byId = new Map(collections.map((collection) => [collection.id, collection]));
    const home = (parent: PlacementParent) => {
      const exists = parent.kind === "folder" ? tree.folder(parent.path) !== null : byId.has(parent.id);
      return this.contentAt(exists ? parentKey(parent) : UNPLACED_KEY);
    };
    // Two devices may have put two Collections into each other: nobody would see them again.
    const isInItself = ({ id, parent }: FileCollection) => {
      const visited = new Set<string>();
      let outer = parent;
      while (outer.kind === "collection" && outer.id !== id && !visited.has(outer.id)) {
        visited.add(outer.id);
        outer = byId.get(outer.id)?.parent ?? { kind: "folder", path: "" };
      }
      return outer.kind === "collection" && outer.id === id;
    };
    for (const collection of collections) {
      const { id, name, parent } = collection;
      const content = isInItself(collection) ? this.contentAt(UNPLACED_KEY) : home(parent);
      const item = { kind: "collection", key: `collection:${id}`, name, collection } as const;
      this.items.set(id, item);
      content.collections.push(item);
    }
    const seen = new Set<string>();
    for (const link of [...links].sort((a, b) => (a.id < b.id ? -1 : 1))) {
      const target = tree.fileOf(link.target);
      const place = JSON.stringify([parentKey(link.parent), link.target]);
      // Two devices may have made the same shortcut, and a file may have moved to where its shortcut is.
      const isThere = target && link.parent.kind === "folder" && tree.folderOf(target.key)?.path === link.parent.path;
      if (seen.has(place) || isThere) continue;
      seen.add(place);
      const name = target?.name ?? "Shortcut to an unavailable file";
      home(link.parent).items.push({ kind: "link", key: `link:${link.id}`, name, link, target });
    }
    for (const view of savedViews) {
      home(view.parent).items.push({ kind: "saved-view", key: `saved-view:${view.id}`, name: view.name, view });
    }
    for (const content of this.contents.values()) {
      content.collections.sort(byName);
      content.items.sort(byName);
    }
    if (this.contents.has(UNPLACED_KEY)) this.contentAt(folderKey("")).collections.push(UNPLACED);
    this.tops = new Set(tops.flatMap(({ target }) => tree.fileOf(target)?.key ?? []));
  }

  /** By the key of a folder or a Collection. */
  in(key: string): PlacedContent {
    return this.contents.get(key) ?? NOTHING;
  }

  collection(id: string): CollectionItem | null {
    return this.items.get(id) ?? null;
  }

  /** The Collections in which one lies, and itself at the end. */
  pathTo(id: string): readonly FileCollection[] {
    const path: FileCollection[] = [];
    for (let at = this.items.get(id)?.collection; at && !path.includes(at); ) {
      path.unshift(at);
      at = at.parent.kind === "collection" ? this.items.get(at.parent.id)?.collection : null;
    }
    return path;
  }

  link(id: string): FileLink | null {
    return this.links.get(id) ?? null;
  }

  get hasTops(): boolean {
    return this.tops.size > 0;
  }

  isAtTop(key: string): boolean {
    return this.tops.has(key);
  }

  private contentAt(key: string): Content {
    const content = this.contents.get(key) ?? { collections: [], items: [] };
    this.contents.set(key, content);
    return content;
  }
}

/** How a shortcut remembers a file. */
export function targetOf(file: FileItem): PlacementTarget {
  return file.kind === "note" ? { kind: "note", id: file.meta.id } : { kind: "file", path: file.path };
}

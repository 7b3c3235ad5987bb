import type { PropertyDefinition } from "../../note/properties/definition";
import type { TagCount } from "../../note/tags/records";
import type { VaultDataLayer } from "../../vault/data-layer/internals";
import { getWorkspaceScope } from "../../vault/data-layer/workspace-scope";
import type { FolderTreeNode } from "../../vault/index/listings";
import { type FoundNote, listMatchingNotes } from "../engine/search-vault";
import { searchIndex } from "../index/installed";
import { compareInLocale } from "../relations/columns";

/** The tags and mentions of the open vault with how many notes use them, most used first. */
export async function listTagCandidates(): Promise<readonly TagCount[]> {
  const data = getWorkspaceScope().dataLayer;
  if (!data) return [];
  const generation = data.getSourceGeneration();
  const isReady = searchIndex.ready;
  if (counted?.data === data && counted.generation === generation && counted.isReady === isReady) return counted.tags;
  const counts = new Map<string, number>();
  for (const { id, tags = [], private: isPrivate } of data.listAllMeta()) {
    if (isPrivate) continue;
    const own = new Set([...tags.map(String), ...(searchIndex.getInlineTags(id) ?? [])]);
    for (const tag of own) if (tag !== "") counts.set(tag, (counts.get(tag) ?? 0) + 1);
  }
  const tags = [...counts].map(([tag, count]) => ({ tag, count }));
  tags.sort((a, b) => b.count - a.count || compareInLocale(a.tag, b.tag));
  counted = { data, generation, isReady, tags };
  return tags;
}

/** Every letter typed asks again. */
let counted: {
  readonly data: VaultDataLayer;
  readonly generation: number;
  readonly isReady: boolean;
  readonly tags: readonly TagCount[];
} | null = null;

/** The vault's folders by their paths. */
export async function listFolders(
  getFolderTree?: () => Promise<FolderTreeNode> | FolderTreeNode,
): Promise<readonly string[]> {
  const data = getWorkspaceScope().dataLayer;
  const tree = await (getFolderTree?.() ?? data?.listFolderTree());
  const folders: string[] = [];
  const add = ({ path, children }: FolderTreeNode) => {
    if (path !== "") folders.push(path);
    children.forEach(add);
  };
  if (tree) add(tree);
  return folders;
}

/** The notes that a reference property may point to. */
export async function listReferenceCandidates(definition: PropertyDefinition): Promise<readonly FoundNote[]> {
  const query = typeof definition.query === "string" ? definition.query : "";
  const data = getWorkspaceScope().dataLayer;
  const generation = data?.getSourceGeneration() ?? 0;
  const isRecent = found !== null && performance.now() - found.askedAt < FOUND_LIFETIME_MS;
  if (isRecent && found?.data === data && found.generation === generation && found.query === query) return found.notes;
  const notes = listMatchingNotes(query);
  const own = { data, generation, query, askedAt: performance.now(), notes };
  found = own;
  notes.catch(() => {
    if (found === own) found = null;
  });
  return notes;
}

/** Every letter typed asks again, and the answer is a search of the whole vault. Dates in it move on by themselves. */
let found: {
  readonly data: VaultDataLayer | null;
  readonly generation: number;
  readonly query: string;
  readonly askedAt: number;
  readonly notes: Promise<readonly FoundNote[]>;
} | null = null;
const FOUND_LIFETIME_MS = 10_000;

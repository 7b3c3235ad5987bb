import { Slices } from "../../../shared/slices";
import type { TagCount } from "../../note/tags/records";
import { withoutHash } from "../../note/text/inline-tags";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { FolderTreeNode } from "../../vault/index/listings";
import { getSearchDateContext } from "../dates/context";
import { type FoundNote, listMatchingNotes } from "../engine/search-vault";
import { searchIndex } from "../index/installed";
import { compareInLocale } from "../relations/columns";

/** The tags and mentions of a vault with how many notes use them, most used first. */
export async function listTagCandidates(data: VaultDataLayer): Promise<readonly TagCount[]> {
  const generation = data.getSourceGeneration();
  const isReady = searchIndex.ready;
  if (counted?.data === data && counted.generation === generation && counted.isReady === isReady) return counted.tags;
  counted = { data, generation, isReady, tags: countTags(data) };
  return counted.tags;
}

/** So many are counted in the turn of the key that asks, which has work of its own. */
const COUNTED_AT_ONCE = 1000;

async function countTags(data: VaultDataLayer): Promise<readonly TagCount[]> {
  const counts = new Map<string, number>();
  const slices = new Slices();
  let seen = 0;
  for (const { id, tags = [], private: isPrivate } of data.listFiles()) {
    if (++seen === COUNTED_AT_ONCE || (seen % 256 === 0 && slices.due())) await slices.rest();
    if (isPrivate) continue;
    const own = new Set([...tags.map(withoutHash), ...(searchIndex.getInlineTags(id) ?? [])]);
    for (const tag of own) if (tag !== "") counts.set(tag, (counts.get(tag) ?? 0) + 1);
  }
  const tags = [...counts].map(([tag, count]) => ({ tag, count }));
  return tags.sort((a, b) => b.count - a.count || compareInLocale(a.tag, b.tag));
}

/** Every letter typed asks again. */
let counted: {
  readonly data: VaultDataLayer;
  readonly generation: number;
  readonly isReady: boolean;
  readonly tags: Promise<readonly TagCount[]>;
} | null = null;

/** The folders of a tree by their paths. */
export function listFolders(tree: FolderTreeNode): readonly string[] {
  const folders: string[] = [];
  const add = ({ path, children }: FolderTreeNode) => {
    if (path !== "") folders.push(path);
    children.forEach(add);
  };
  add(tree);
  return folders;
}

const DEFAULT_REFERENCE_QUERY = "type:note";
/** Dates in a query move on by themselves. */
const FOUND_LIFETIME_MS = 10_000;

/** Every letter typed asks again, and the answer is a search of the whole vault. */
const found = new WeakMap<VaultDataLayer, Map<string, FoundReferences>>();

interface FoundReferences {
  /** Who may read what. */
  readonly policy: object;
  readonly askedAt: number;
  readonly notes: Promise<readonly FoundNote[]>;
}

/** The notes that a reference property with this query may point to, shared for a moment by all who ask the same. */
export function listReferenceCandidates(data: VaultDataLayer, query: string): Promise<readonly FoundNote[]> {
  const { workspacePolicy: policy } = data;
  const dateContext = getSearchDateContext();
  const text = query.trim() || DEFAULT_REFERENCE_QUERY;
  const { timeZone, weekStart } = dateContext;
  const key = JSON.stringify([data.getSourceGeneration(), timeZone, weekStart, text]);
  const now = performance.now();
  const answers = found.get(data) ?? new Map<string, FoundReferences>();
  found.set(data, answers);
  for (const [old, { askedAt }] of answers) if (now - askedAt >= FOUND_LIFETIME_MS) answers.delete(old);
  const known = answers.get(key);
  if (known?.policy === policy) return known.notes;
  const notes = listMatchingNotes(text, { dateContext, workspaceScope: { dataLayer: data } });
  answers.set(key, { policy, askedAt: now, notes });
  notes.catch(() => answers.delete(key));
  return notes;
}

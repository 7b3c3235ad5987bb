import { withoutHash } from "../../note/text/inline-tags";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { parseTagListText } from "../kit/tag-list";

export type TagData = Pick<VaultDataLayer, "setValues" | "getFile">;

export interface TagChange {
  readonly added: readonly string[];
  readonly removed: readonly string[];
}

/** The tags of a note after a change, from what its header says. Null when they are as they were. */
export function changedTags(stored: NoteFrontmatter[string], { added, removed }: TagChange): FrontmatterValue[] | null {
  // Other programs also write them as one text.
  const tags: readonly FrontmatterValue[] = Array.isArray(stored) ? stored : parseTagListText(stored);
  const kept = tags.filter((tag) => !removed.map(withoutHash).includes(withoutHash(tag)));
  const next = [...kept, ...added.filter((tag) => !kept.some((each) => withoutHash(each) === tag))];
  const isSame = next.length === tags.length && next.every((tag, index) => tag === tags[index]);
  return isSame ? null : next;
}

/**
 * Adds and removes tags of one note. The tags are worked out from the file as it then is, and its text isn't touched:
 * nothing that is being typed is undone, and no tag that somebody else has just given is lost.
 */
export async function setNoteTags(data: TagData, noteId: string, change: TagChange, source: string): Promise<void> {
  if (!data.getFile(noteId)) throw new Error("Note not found");
  const revise = ({ tags: stored }: NoteFrontmatter) => {
    const tags = changedTags(stored, change);
    return tags && { tags };
  };
  await data.setValues(noteId, revise, { source, origin: source });
}

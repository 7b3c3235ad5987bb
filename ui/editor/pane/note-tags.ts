import type { FrontmatterValue } from "../../note/text/records";
import type { VaultDataLayer } from "../../vault/data-layer/internals";
import { parseTagListText } from "../kit/tag-list";

export type TagData = Pick<VaultDataLayer, "update" | "writeLockedNote" | "getFile">;

export interface TagChange {
  readonly added: readonly string[];
  readonly removed: readonly string[];
}

/**
 * Adds and removes tags of one note. The tags are worked out from the file as it then is, and its text isn't touched:
 * nothing that is being typed is undone, and no tag that somebody else has just given is lost.
 */
export async function setNoteTags(
  data: TagData,
  noteId: string,
  { added, removed }: TagChange,
  source: string,
): Promise<void> {
  const meta = data.getFile(noteId);
  if (!meta) throw new Error("Note not found");
  const revised = (stored: FrontmatterValue | undefined): FrontmatterValue[] | null => {
    // Other programs also write them as one text.
    const tags: readonly FrontmatterValue[] = Array.isArray(stored) ? stored : parseTagListText(stored);
    const kept = tags.filter((tag) => !removed.includes(String(tag)));
    const next = [...kept, ...added.filter((tag) => !kept.some((each) => String(each) === tag))];
    const isSame = next.length === tags.length && next.every((tag, index) => tag === tags[index]);
    return isSame ? null : next;
  };
  if (meta.locked) {
    await data.writeLockedNote(noteId, (note) => {
      const tags = revised(note.frontmatter["tags"]);
      return tags ? { ...note, frontmatter: { ...note.frontmatter, tags } } : note;
    });
    return;
  }
  await data.update(noteId, {}, undefined, source, source, {
    revise: ({ frontmatter }) => {
      const tags = revised(frontmatter["tags"]);
      return tags && { fields: { tags } };
    },
  });
}

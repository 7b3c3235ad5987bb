import { isInlineTagName, renameInlineTag, withoutHash } from "../../note/text/inline-tags";
import type { FrontmatterValue } from "../../note/text/records";
import type { NoteRevision } from "../../vault/data-layer/operations/notes";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { isComplete, type ReviseNotesOptions, type ReviseNotesResult, reviseNotes } from "./revise-notes";

/** The name that somebody typed for a tag, with or without its sign. */
export function tagNameOf(typed: string): string {
  return typed.trim().replace(/^#/, "");
}

/** Why a tag can't have this name; "" when it can. */
export function tagNameProblem(name: string, from: string): string {
  if (name === "") return "Enter a name.";
  if (name.startsWith("@") !== from.startsWith("@")) {
    return from.startsWith("@") ? "A mention begins with “@”." : "A tag can't begin with “@”.";
  }
  return isInlineTagName(name) ? "" : "Use letters, digits, “-”, “_” and “/”, and not digits alone.";
}

/** The notes in which a tag may stand: those that are known to use it, and private ones, whose text nobody counts. */
export function notesToRenameIn(data: Pick<VaultDataLayer, "listFiles">, known: Iterable<string>): readonly string[] {
  const uncounted = data.listFiles().filter((note) => note.private && !note.locked);
  return [...new Set([...known, ...uncounted.map(({ id }) => id)])];
}

/** Gives a tag another name in the properties and the text of notes. Once all have it, searches ask for that. */
export async function renameTag(
  data: Pick<VaultDataLayer, "reviseNote" | "renameInSearches">,
  noteIds: readonly string[],
  { from, to }: { readonly from: string; readonly to: string },
  options: Omit<ReviseNotesOptions, "source">,
): Promise<ReviseNotesResult> {
  const result = await reviseNotes(
    data,
    noteIds,
    (body, frontmatter): NoteRevision | null => {
      const tags = renameListedTag(frontmatter["tags"], from, to);
      const text = renameInlineTag(body, from, to);
      if (tags === null && text === body) return null;
      return { ...(tags && { fields: { tags } }), ...(text !== body && { body: text }) };
    },
    { ...options, source: "tag-rename" },
  );
  if (isComplete(result)) await data.renameInSearches({ of: "tag", names: [{ from, to }] });
  return result;
}

/** The list with the new name in the old one's place, and no tag twice. Null when the tag isn't in it. */
function renameListedTag(stored: FrontmatterValue | undefined, from: string, to: string): FrontmatterValue[] | null {
  // Other programs also write them as one text, with or without signs.
  const listed = Array.isArray(stored) ? stored : typeof stored === "string" ? stored.split(/[\s,]+/) : [];
  if (!listed.some((tag) => withoutHash(tag) === from)) return null;
  const seen = new Set<string>();
  return listed
    .filter((tag) => tag !== "")
    .map((tag) => (withoutHash(tag) === from ? to : tag))
    .filter((tag) => {
      const isNew = !seen.has(withoutHash(tag));
      seen.add(withoutHash(tag));
      return isNew;
    });
}

/*
 * Changes property values of a note from those it holds, and returns what they replaced. Locked
 * and other notes are written in different ways, but both run the same `change` on the header as
 * it is at the time of writing.
 */
import { inHeldKind } from "../../../note/properties/held-kind";
import { heldName, ownValue } from "../../../note/properties/plain-data";
import type { NoteFrontmatter } from "../../../note/text/records";
import type { DataLayerInternals } from "../internals";
import type { ChangeAuthor, NoteFields } from "../operations/notes";

export async function setValues(
  data: DataLayerInternals,
  noteId: string,
  revise: (held: NoteFrontmatter) => NoteFields | null,
  { source, origin }: ChangeAuthor,
): Promise<NoteFields> {
  let replaced: NoteFields = {};
  const change = (held: NoteFrontmatter): NoteFields | null => {
    // Names are first matched to those the note holds, so the check for title and type below sees
    // the matched name. It throws before anything is written.
    const wanted = Object.entries(revise(held) ?? {}).map(([name, value]) => [heldName(held, name), value] as const);
    const other = wanted.find(([name]) => name === "title" || name === "type");
    if (other) throw new Error(`A note's ${other[0]} changes more than a value.`);
    // Assigned as a whole, so a repeated run would leave only the latest old values.
    replaced = Object.fromEntries(wanted.map(([name]) => [name, ownValue(held, name)]));
    const fields = wanted.map(([name, value]) => [name, inHeldKind(value, ownValue(held, name))]);
    return fields.length > 0 ? Object.fromEntries(fields) : null;
  };
  if (data.getFile(noteId)?.locked) {
    await data.writeLockedNote(noteId, (note) => {
      const fields = change(note.frontmatter);
      return fields ? { ...note, frontmatter: { ...note.frontmatter, ...fields } } : note;
    });
    return replaced;
  }
  await data.update(noteId, {}, undefined, source, origin, {
    revise({ frontmatter }) {
      const fields = change(frontmatter);
      return fields && { fields };
    },
  });
  return replaced;
}

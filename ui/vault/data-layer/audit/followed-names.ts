import type { PropertyDefinitions } from "../../../note/properties/definition";
import { type RenamedProperty, renamedProperties, withRenamedProperties } from "../../../note/properties/former-keys";
import { renamePropertyTokens } from "../../../note/text/property-tokens";
import type { NoteFrontmatter } from "../../../note/text/records";
import { parseNoteText } from "../../locked/note-text";
import type { DataLayerInternals } from "../internals";

// Whoever renames a property can't change what is sealed, deleted or kept in History. Those texts follow when they are read.

/** The text of a note with the names that its properties have by now; itself where no other is known. */
export async function followPropertyNames(data: DataLayerInternals, text: string): Promise<string> {
  const note = parseNoteText(text);
  const renamed = await listRenamed(data, note.frontmatter);
  return renamed.length > 0 ? withRenamedProperties(note, renamed) : text;
}

/** The same for a note that has just come back from the trash. */
export async function renewPropertyNames(data: DataLayerInternals, path: string): Promise<void> {
  const key = data.index.getFileKey(path);
  const meta = key && data.index.getFile(key);
  if (!meta || meta.locked) return;
  const renamed = await listRenamed(data, (meta.custom ?? {}) as NoteFrontmatter, key);
  if (renamed.length === 0) return;
  await data
    .reviseNote(key, "restore", (body, frontmatter) => ({
      fields: Object.fromEntries(
        renamed.flatMap(({ from, to }) => [
          [from, undefined],
          [to, frontmatter[from]],
        ]),
      ),
      body: renamed.reduce((text, { from, to }) => renamePropertyTokens(text, from, to), body),
    }))
    .catch((error: unknown) => console.warn("The properties of a restored note keep their old names", path, error));
}

async function listRenamed(
  data: DataLayerInternals,
  frontmatter: NoteFrontmatter,
  restoredId?: string,
): Promise<readonly RenamedProperty[]> {
  const definitions = await data.getPropertyDefs().catch((): PropertyDefinitions => ({}));
  const isInUse = (key: string) =>
    [...data.listAllMeta(), ...data.listBare()].some(
      ({ id, custom }) => id !== restoredId && custom !== undefined && Object.hasOwn(custom, key),
    );
  return renamedProperties(frontmatter, definitions, isInUse);
}

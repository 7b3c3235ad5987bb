import { isPlainObject } from "../../../../shared/json/values";
import { INFERRED_TYPES } from "../../../note/properties/infer";
import type { DataLayerInternals } from "../internals";
import { unlessUnreadable } from "../writing/vault-documents";

/**
 * Takes the properties that no other note has out of the vault's definitions. One that somebody has set up stays: it is
 * the vault's, and couldn't be made anew from the note.
 */
export async function forgetProperties(
  data: DataLayerInternals,
  noteId: string,
  names: readonly string[],
): Promise<void> {
  const others = [...data.listAllMeta().filter(({ id }) => id !== noteId), ...data.listBare()];
  const gone = names.filter((name) => !others.some(({ custom }) => custom && Object.hasOwn(custom, name)));
  const forget = data.changePropertyDefs((definitions) => {
    const known = gone.filter((name) => Object.hasOwn(definitions, name) && isFoundInNotes(name, definitions[name]));
    for (const name of known) delete definitions[name];
    return known.length > 0;
  });
  await unlessUnreadable(forget, null);
}

/** Whether a definition says no more than the values of notes do. */
function isFoundInNotes(name: string, definition: unknown): boolean {
  if (!isPlainObject(definition)) return false;
  const { type, label, ...settings } = definition;
  const isPlain = INFERRED_TYPES.some((inferred) => inferred === type);
  return isPlain && (label === undefined || label === name) && Object.keys(settings).length === 0;
}

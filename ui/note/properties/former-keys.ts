import { asPlainObject } from "../../../shared/json/values";
import { patchNoteFile } from "../text/note-file";
import { renamePropertyTokens } from "../text/property-tokens";
import type { FrontmatterValue, NoteFrontmatter } from "../text/records";
import type { PropertyDefinition, PropertyDefinitions } from "./definition";
import { ownValue, recordFrom } from "./plain-data";
import { isCustomPropertyKey } from "./property-keys";

export interface RenamedProperty {
  readonly from: string;
  readonly to: string;
}

export function formerKeysOf({ formerKeys }: PropertyDefinition): readonly string[] {
  return Array.isArray(formerKeys) ? formerKeys.filter((key) => typeof key === "string") : [];
}

/**
 * The properties of a header that have other names by now. A name that is in use again, or that two properties have had,
 * stays: nobody knows which one is meant.
 */
export function renamedProperties(
  frontmatter: NoteFrontmatter,
  definitions: PropertyDefinitions,
  isInUse: (key: string) => boolean,
): readonly RenamedProperty[] {
  const all = Object.entries(definitions).flatMap(([to, definition]) =>
    formerKeysOf(asPlainObject(definition)).map((from) => ({ from, to })),
  );
  return all.filter(
    ({ from, to }) =>
      ownValue(frontmatter, from) !== undefined &&
      !Object.hasOwn(frontmatter, to) &&
      !Object.hasOwn(definitions, from) &&
      all.filter((other) => other.from === from).length === 1 &&
      // A vault may say that "private" was the former name of another one.
      [from, to].every(isCustomPropertyKey) &&
      !isInUse(from),
  );
}

/** The text of a note, in which some of its properties have other names. */
export function withRenamedProperties(
  { frontmatter, content, rawText }: NoteText,
  renamed: readonly RenamedProperty[],
): string {
  const names = new Map(renamed.map(({ from, to }) => [from, to]));
  const fields = recordFrom<FrontmatterValue | undefined>(
    Object.entries(frontmatter).map(([key, value]) => [names.get(key) ?? key, value]),
  );
  const body = renamed.reduce((text, { from, to }) => renamePropertyTokens(text, from, to), content);
  return patchNoteFile(rawText, fields, body);
}

interface NoteText {
  readonly frontmatter: NoteFrontmatter;
  readonly content: string;
  readonly rawText: string;
}

import { type NoteProperties, parseProperties } from "../text/frontmatter-reader";
import { isCustomPropertyKey } from "./property-keys";

/**
 * A note's text taken apart, for lists, panels and whoever changes the note. Numbers keep their spelling, such as 01234,
 * unless the application counts with them.
 */
export function readProperties(text: string): NoteProperties {
  return parseProperties(text, isCustomPropertyKey);
}

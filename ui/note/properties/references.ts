import { WIKILINK_SOURCE } from "../links/wikilinks";
import { linkedText, MARKDOWN_LINK } from "../text/plain-links";
import { BUILTIN_PROPERTY_FIELDS } from "../types/builtins";
import type { PropertyDefinitions } from "./definition";
import { propertyKindOf } from "./kinds";
import { listedDefinition } from "./listed-properties";

/** One of the files that a reference property names. */
export interface Reference {
  /** As the note has it: a note's id, or a link as other programs write them. */
  readonly written: string;
  /** The file's key. Null where there is none, or none that may be read here. */
  readonly key: string | null;
  /** What people read, find and sort by. */
  readonly title: string;
}

/** Finds the files that a value names, as links of the note that holds it. */
export type ReadReference = (value: unknown, sourceKey?: string) => readonly Reference[];

/** The names of all reference properties in lower case: queries write them in any. */
export function referenceNames(defs: PropertyDefinitions): ReadonlySet<string> {
  let names = knownNames.get(defs);
  if (!names) {
    const keys = [...Object.keys(defs), ...Object.keys(BUILTIN_PROPERTY_FIELDS)];
    const references = keys.filter((key) => propertyKindOf(listedDefinition(defs, key)).refersTo === "note");
    names = new Set(references.map((key) => key.toLowerCase()));
    knownNames.set(defs, names);
  }
  return names;
}

// Every row of a search asks.
const knownNames = new WeakMap<PropertyDefinitions, ReadonlySet<string>>();

const LINKS = new RegExp(`!?${WIKILINK_SOURCE}|${MARKDOWN_LINK.source}`, "g");

/** The references of a value one by one, as they are written: of a list each, and of a text each link. */
export function writtenReferences(value: unknown): readonly string[] {
  if (Array.isArray(value)) return value.flatMap(writtenReferences);
  const text = typeof value === "string" || typeof value === "number" ? String(value).trim() : "";
  if (text === "") return [];
  // Words around links belong to what somebody wrote there.
  const isOnlyLinks = text.includes("[") && /^[\s,;]*$/.test(text.replace(LINKS, ""));
  return isOnlyLinks ? (text.match(LINKS) ?? []) : [text];
}

/** What is read in place of a file that isn't there. */
export function titleOfMissing(written: string): string {
  return linkedText(written) ?? "Missing file";
}

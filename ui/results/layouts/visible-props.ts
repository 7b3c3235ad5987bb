/*
 * Works out which keys of a row its cards draw on, from the options of the view. Fixed keys,
 * grouping, colour, size, listed properties and the picture's sources go into one set, so a key
 * named twice counts once.
 */
import type { SearchViewDefinition } from "../../records/search/search-config";
import { normalizeCardImage } from "../../records/search/view-options";
import { groupKeyOf } from "./board/groups";
import { cardOptionsOf } from "./card-options";

/** The keys of all that cards show of a row. */
export function visibleCardProps(definition: SearchViewDefinition): Set<string> {
  const { properties, expandedProperties, previewParagraphs } = cardOptionsOf(definition);
  const { colorBy, sizeBy } = definition.options ?? {};
  // Unset options may come in here as undefined or empty; the filter below drops them. Grouping by
  // "status" adds nothing, as that key is in already.
  const keys = [groupKeyOf(definition), colorBy, sizeBy, ...properties, ...expandedProperties];
  return new Set([
    "title",
    "type",
    "status",
    ...keys.filter((key) => typeof key === "string" && key !== ""),
    ...coverProps(definition),
    ...(previewParagraphs > 0 ? ["firstBodyImage"] : []),
  ] as string[]);
}

/** What decides about the picture of a row. */
export function coverProps({ options }: SearchViewDefinition): readonly string[] {
  const image = normalizeCardImage(options?.["cardImage"]);
  if (image.source === "property") return [image.key];
  return { none: [], banner: ["banner"], auto: ["banner", "firstBodyImage"] }[image.source];
}

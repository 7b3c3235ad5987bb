import { isPlainObject } from "../../../shared/json/values";
import { IndexedLink, type LinkAddresses, NOT_COUNTED } from "./outgoing-links";
import { findWikilinks } from "./wikilinks";

// Properties hold links too, as in `up: "[[Projects]]"`: in a text, or in one of a list.

/** The links in a note's properties, each once. They count as standing on the note's first line. */
export function collectPropertyLinks(
  properties: Readonly<Record<string, unknown>> | undefined,
  addresses: LinkAddresses,
): IndexedLink[] {
  const links = new Map<string, IndexedLink>();
  for (const key in properties) {
    visitTexts(properties[key], (text) => {
      for (const { raw: written, isTransclusion } of findWikilinks(text)) {
        const raw = written.trim();
        const link = links.get(raw) ?? new IndexedLink(raw, addresses, NOT_COUNTED, "property");
        link.addOccurrence(isTransclusion, 1, `${key}: ${text}`);
        links.set(raw, link);
      }
    });
  }
  return [...links.values()];
}

/** The texts among properties that may hold links. */
export function linkTextsOf(properties: Readonly<Record<string, unknown>> | undefined): string[] {
  const texts: string[] = [];
  for (const key in properties) visitTexts(properties[key], (text) => texts.push(text));
  return texts;
}

/** The properties that `rewrite` changes, with their new values. It is given each text that may hold links. */
export function rewritePropertyTexts<Value>(
  properties: Readonly<Record<string, Value>>,
  rewrite: (text: string) => string | null,
): Record<string, Value> {
  const changed: [string, Value][] = [];
  for (const [key, value] of Object.entries(properties)) {
    const next = rewriteTexts(value, rewrite);
    if (next !== value) changed.push([key, next as Value]);
  }
  return Object.fromEntries(changed);
}

function mayHoldLinks(text: string): boolean {
  return text.includes("[[") || text.includes("](");
}

function visitTexts(value: unknown, visit: (text: string) => void): void {
  if (typeof value === "string") {
    if (mayHoldLinks(value)) visit(value);
  } else if (Array.isArray(value)) for (const item of value) visitTexts(item, visit);
  else if (isPlainObject(value)) for (const item of Object.values(value)) visitTexts(item, visit);
}

/** The value itself when nothing in it changes. */
function rewriteTexts(value: unknown, rewrite: (text: string) => string | null): unknown {
  if (typeof value === "string") return mayHoldLinks(value) ? (rewrite(value) ?? value) : value;
  if (Array.isArray(value)) {
    const items = value.map((item) => rewriteTexts(item, rewrite));
    return items.some((item, index) => item !== value[index]) ? items : value;
  }
  if (!isPlainObject(value)) return value;
  const entries = Object.entries(value).map(([key, item]) => [key, rewriteTexts(item, rewrite)] as const);
  return entries.some(([key, item]) => item !== value[key]) ? Object.fromEntries(entries) : value;
}

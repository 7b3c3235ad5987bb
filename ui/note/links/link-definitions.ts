import { FencedCodeTracker } from "../text/code-blocks";

/**
 * Where links without an address of their own lead, as `[words][name]` and `[name]` do: the addresses by the names, as
 * `definitionKey` has them.
 */
export type LinkDefinitions = ReadonlyMap<string, string>;

export const NO_DEFINITIONS: LinkDefinitions = new Map();

const DEFINITION =
  /^ {0,3}\[(?!\^)((?:[^\\[\]]|\\.)+)\]:[ \t]*(?:<([^<>]*)>|([^\s<]\S*))(?:[ \t]+(?:"[^"]*"|'[^']*'|\([^()]*\)))?[ \t\r]*$/;

/** Tells in a moment that most texts define nothing. */
const MAY_DEFINE = /^ {0,3}\[(?!\^)[^\n]+\]:/m;

/** In characters. Longer texts in brackets name nothing. */
export const LONGEST_NAME = 999;

/** What a line such as `[name]: address "title"` says, or null. Lines of code look the same. */
export function readLinkDefinition(line: string): { readonly key: string; readonly address: string } | null {
  const match = line.includes("]:") ? DEFINITION.exec(line) : null;
  const key = match && definitionKey(match[1]!);
  return key ? { key, address: match[2] ?? match[3]! } : null;
}

/** How the name of a definition is compared: upper and lower case are one, and so are all blanks. */
export function definitionKey(name: string): string {
  return name.length > LONGEST_NAME ? "" : name.trim().replace(/\s+/g, " ").toLowerCase().toUpperCase();
}

/** The definitions of a whole text. Of two with one name, the first counts. */
export function linkDefinitionsIn(text: string): LinkDefinitions {
  if (!text.includes("]:") || !MAY_DEFINE.test(text)) return NO_DEFINITIONS;
  const found = new Map<string, string>();
  const code = new FencedCodeTracker();
  for (const line of text.split("\n")) {
    const definition = code.isCode(line) ? null : readLinkDefinition(line);
    if (definition && !found.has(definition.key)) found.set(definition.key, definition.address);
  }
  return found;
}

import type { WikilinkOccurrence } from "./records";
import { extractWikilinks, parseWikilinkTarget, readTitleFirst, withoutAlias } from "./wikilinks";

/**
 * The inside of a wikilink with another target; blanks, heading, block and alias stay as they are. Null when
 * nothing changes, or when the new target has signs that mean something else in a link. `target` is the old one, which
 * only the caller knows when it holds "#" or "^" itself.
 */
export function replaceLinkTarget(
  inner: string,
  newTarget: string,
  { target }: Pick<WikilinkOccurrence, "target"> = parseWikilinkTarget(inner),
): string | null {
  const lead = /^\s*/.exec(target)![0];
  const trail = target.slice(lead.length + target.trim().length);
  const replaced = lead + newTarget + trail + inner.slice(target.length);
  return replaced !== inner && readsAs(replaced, newTarget) ? replaced : null;
}

/** The same showing another title. The link must have an alias. It stays where the title has signs that end a link. */
export function replaceLinkAlias(inner: string, title: string): string {
  return /[[\]|]/.test(title) ? inner : inner.slice(0, inner.indexOf("|") + 1) + title;
}

/** The same with another heading. The link must have one. */
export function replaceLinkHeading(
  inner: string,
  newHeading: string,
  { target, heading }: Pick<WikilinkOccurrence, "target" | "heading"> = parseWikilinkTarget(inner),
): string | null {
  if (heading === undefined) return null;
  const headingStart = target.length + 1;
  const replaced = inner.slice(0, headingStart) + newHeading + inner.slice(headingStart + heading.length);
  const isSame = readTitleFirst(parseWikilinkTarget(replaced), (title) => title === target).heading === newHeading;
  return replaced !== inner && isSame && readsAs(replaced, target.trim()) ? replaced : null;
}

/** The same, naming a part by its id. The heading that it named stays for who reads it. */
export function replaceLinkBlock(
  inner: string,
  blockId: string,
  { target, heading = "" }: Pick<WikilinkOccurrence, "target" | "heading"> = parseWikilinkTarget(inner),
): string {
  return `${target}#${heading}^${blockId}${inner.slice(withoutAlias(inner).length)}`;
}

/** Whether a link can name a note of this title. */
export function isLinkableTitle(title: string): boolean {
  return readsAs(title, title);
}

/** A title may hold brackets or a bar; a link to it would lead somewhere else, or end early. */
function readsAs(inner: string, target: string): boolean {
  const [link, ...others] = extractWikilinks(`[[${inner}]]`);
  if (others.length > 0 || link?.raw !== inner) return false;
  return readTitleFirst(link, (title) => title.trim() === target).target.trim() === target;
}

/**
 * What the remembered target of a link is found under. Stored with the repairs that a restart takes up again,
 * so it never changes.
 */
export function linkIntentKey(sourceId: string, raw: string): string {
  return `${sourceId}\0${raw.trim()}`;
}

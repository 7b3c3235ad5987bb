import { noteTitleKey } from "../title-key";
import type { WikilinkOccurrence } from "./records";
import { extractWikilinks, parseWikilinkTarget, rewriteWikilinks } from "./wikilinks";

/**
 * The inside of a wikilink with another target; blanks, heading, block and alias stay as they are. Null when
 * nothing changes, or when the new target has signs that mean something else in a link.
 */
export function replaceLinkTarget(inner: string, newTarget: string): string | null {
  const { target } = parseWikilinkTarget(inner);
  const lead = /^\s*/.exec(target)![0];
  const trail = target.slice(lead.length + target.trim().length);
  const replaced = lead + newTarget + trail + inner.slice(target.length);
  return replaced !== inner && readsAs(replaced, newTarget) ? replaced : null;
}

/** The same with another heading. The link must have one. */
export function replaceLinkHeading(inner: string, newHeading: string): string | null {
  const { target, heading } = parseWikilinkTarget(inner);
  if (heading === undefined) return null;
  const headingStart = target.length + 1;
  const replaced = inner.slice(0, headingStart) + newHeading + inner.slice(headingStart + heading.length);
  const isSame = parseWikilinkTarget(replaced).heading === newHeading;
  return replaced !== inner && isSame && readsAs(replaced, target.trim()) ? replaced : null;
}

/** A title may hold `#` or brackets; a link to it would lead somewhere else, or end early. */
function readsAs(inner: string, target: string): boolean {
  const [link, ...others] = extractWikilinks(`[[${inner}]]`);
  return others.length === 0 && link?.raw === inner && link.target.trim() === target;
}

/**
 * What the remembered target of a link is found under. Stored with the repairs that a restart takes up again,
 * so it never changes.
 */
export function linkIntentKey(sourceId: string, raw: string): string {
  return `${sourceId}\0${raw.trim()}`;
}

/**
 * The body of a renamed note with its links to itself under the new title. Those are no backlinks, so they are
 * for the one who writes the note, and only when its old title led to it.
 */
export function renameOwnLinks(body: string, oldTitle: string, newTitle: string): string {
  const oldKey = noteTitleKey(oldTitle);
  const rename = ({ raw, target }: WikilinkOccurrence) =>
    noteTitleKey(target) === oldKey ? replaceLinkTarget(raw, newTitle) : null;
  return rewriteWikilinks(body, rename).newBody;
}

import type { WikilinkTarget } from "../../../note/links/records";
import type { WikilinkResolutionOptions } from "../../../note/links/resolve-link-target";
import { readTitleFirst } from "../../../note/links/wikilinks";
import type { DataLayerInternals } from "../internals";
import type { WikilinkResolution } from "../operations/renames";

/** The note that a link means. Bindings and the rules of shared folders stand before titles. */
export function resolveWikilink(
  data: DataLayerInternals,
  link: WikilinkTarget,
  options: WikilinkResolutionOptions = {},
): WikilinkResolution {
  const { index, workspace } = data;
  const readable = (noteId: string | null) =>
    noteId !== null && data.getDerivedReadableMetaById(noteId) ? noteId : null;
  const given = options.targetNoteId?.trim();
  if (given) return { noteId: readable(given), stable: true };
  const sourceNoteId = options.sourceNoteId?.trim() || null;
  const spec = options.targetSpec ?? link;
  const { target } = readLink(data, link);
  // `[[#Heading]]` names a part of the note that it stands in.
  if (target.trim() === "" && (spec.heading || spec.block) && readLink(data, spec).target.trim() === "") {
    return { noteId: readable(sourceNoteId), stable: false };
  }
  if (workspace.isPersonal) {
    const bound = sourceNoteId === null ? null : data._resolveBoundWikilinkNoteId(sourceNoteId, spec);
    return bound ?? { noteId: index.lookupNoteIdByTitle(target), stable: false };
  }
  const noteId = readable(index.lookupNoteIdByTitle(target));
  if (sourceNoteId !== null) {
    const { sharedScope } = data;
    if (!sharedScope?.resolveSharedLink) return { noteId, stable: false };
    return { noteId: readable(sharedScope.resolveSharedLink(sourceNoteId, spec)), stable: true };
  }
  // Without a source, a title that two notes share says nothing.
  const isOnlyOne = target.includes("/") || data.resolveAllForTitle(target).length === 1;
  return { noteId: isOnlyOne ? noteId : null, stable: false };
}

/** A link with the whole title of its note, which may hold "#" or "^" itself. */
export function readLink<Link extends WikilinkTarget>({ index }: Pick<DataLayerInternals, "index">, link: Link): Link {
  return readTitleFirst(link, (title) => index.lookupNoteIdByTitle(title) !== null);
}

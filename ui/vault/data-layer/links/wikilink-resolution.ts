import { assetOpenRoute } from "../../../../shared/asset-viewer-registry/built-in";
import type { WikilinkTarget } from "../../../note/links/records";
import type { WikilinkResolutionOptions } from "../../../note/links/resolve-link-target";
import { readTitleFirst } from "../../../note/links/wikilinks";
import type { FileKey } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { WikilinkResolution } from "../operations/renames";

/** The note that a link means. Bindings and the rules of shared folders stand before titles. */
export function resolveWikilink(
  data: DataLayerInternals,
  link: WikilinkTarget,
  options: WikilinkResolutionOptions = {},
): WikilinkResolution {
  const { key, stable } = resolveLinkedFile(data, link, options);
  return { noteId: key !== null && data.index.getNoteMeta(key) ? key : null, stable };
}

/** The same for any Markdown file: a note by its id, a file without one by its `fileKeyOf`. */
export function resolveLinkedFile(
  data: DataLayerInternals,
  link: WikilinkTarget,
  options: WikilinkResolutionOptions = {},
): { readonly key: string | null; readonly stable: boolean } {
  const { index, workspace } = data;
  const readable = (key: string | null) => (key === null ? null : (data.getFile(key)?.id ?? null));
  const given = options.targetNoteId?.trim();
  if (given) return { key: readable(given), stable: true };
  const source = options.sourceNoteId?.trim() || null;
  const spec = options.targetSpec ?? link;
  const { target } = readLink(data, link);
  // `[[#Heading]]` names a part of the note that it stands in.
  if (target.trim() === "" && (spec.heading || spec.block) && readLink(data, spec).target.trim() === "") {
    return { key: readable(source), stable: false };
  }
  if (workspace.isPersonal) {
    const key = lookupFrom(data, source, target);
    // Only links from note to note are bound.
    const bound = source !== null && index.getNoteMeta(source) ? data._resolveBoundWikilinkNoteId(source, spec) : null;
    if (!bound) return { key, stable: false };
    return { key: bound.noteId ?? (key !== null && !index.getNoteMeta(key) ? key : null), stable: bound.stable };
  }
  const key = readable(lookupFrom(data, source, target));
  if (source !== null) {
    const bound = data.sharedScope?.resolveSharedLink?.(source, spec);
    return bound === undefined ? { key, stable: false } : { key: readable(bound), stable: true };
  }
  // Without a source, a title that two notes share says nothing.
  const isOnlyOne = target.includes("/") || data.resolveAllForTitle(target).length === 1;
  return { key: isOnlyOne ? key : null, stable: false };
}

/** The file that a name means in another one. */
export function lookupFrom(data: DataLayerInternals, source: FileKey | null, name: string): FileKey | null {
  const found = data.index.lookupFile(name);
  return found === null || source === null ? found : data._meantBy(source, name, found);
}

/** A link with the whole name of its note or other file, which may hold "#" or "^" itself. */
export function readLink<Link extends WikilinkTarget>({ index }: Pick<DataLayerInternals, "index">, link: Link): Link {
  return readTitleFirst(link, (name) => isLinkName(index, name));
}

/** Whether a note has this title, or another file this name. */
export function isLinkName(index: DataLayerInternals["index"], name: string): boolean {
  return (
    index.lookupFile(name) !== null || (assetOpenRoute(name) !== null && index.lookupAssetPath(name).state === "found")
  );
}

/*
 * Translates between references as values hold them and the files they mean. Reading tries the
 * written text as a file key first, then as a wikilink, then as a Markdown link, which is turned
 * into a wikilink target so that both kinds resolve alike. Writing goes the other way and prefers
 * a note's id to a link.
 */
import { extractLinkDestinations } from "../../../note/links/link-destinations";
import { findWikilinks, parseWikilinkTarget } from "../../../note/links/wikilinks";
import { type Reference, titleOfMissing, writtenReferences } from "../../../note/properties/references";
import { isNoteId } from "../../index/path-rules";
import type { FileKey, NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";

export function readReference(data: DataLayerInternals, value: unknown, sourceKey?: FileKey): readonly Reference[] {
  return writtenReferences(value).map((written) => {
    const file = fileNamedBy(data, written, sourceKey);
    // An entry without a file is kept with a null key, so a dangling reference still shows a
    // title.
    return { written, key: file?.id ?? null, title: file?.title ?? titleOfMissing(written) };
  });
}

export function referenceTo(data: DataLayerInternals, name: string): string | null {
  const file = data.getFile(name) ?? data.getFile(data.resolveTitle(name) ?? "");
  if (!file) return null;
  // An id needs no link text. Other keys are written as a link, which `getLinkText` may fail to
  // find.
  if (isNoteId(file.id)) return file.id;
  const text = data.getLinkText(file.id);
  return text === null ? null : `[[${text}]]`;
}

function fileNamedBy(data: DataLayerInternals, written: string, sourceNoteId?: FileKey): NoteMeta | null {
  const named = data.getFile(written);
  // Text without a bracket can't be a link, so a plain title that isn't a key stays unresolved
  // here.
  if (named || !written.includes("[")) return named;
  const link = linkIn(data, written, sourceNoteId);
  if (link === null) return null;
  const targetSpec = parseWikilinkTarget(link);
  const { noteId } = data.resolveNoteIdForWikilink(targetSpec, sourceNoteId ? { sourceNoteId, targetSpec } : {});
  return noteId === null ? null : data.getFile(noteId);
}

/** The inside of the first link, as a wikilink has it. */
function linkIn(data: DataLayerInternals, written: string, sourceNoteId?: FileKey): string | null {
  const [wikilink] = findWikilinks(written);
  if (wikilink) return wikilink.raw;
  const [link] = extractLinkDestinations(written);
  // A destination like "#goals" comes back without a path, so it needs the source note to resolve.
  return link ? data.markdownLinkTarget(link.destination, sourceNoteId ? { sourceNoteId } : {}) : null;
}

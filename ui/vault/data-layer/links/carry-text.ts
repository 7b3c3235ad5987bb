import { extractLinkDestinations, parseLocalLinkDestination } from "../../../note/links/link-destinations";
import { replaceLinkTarget } from "../../../note/links/link-text";
import { rewriteWikilinks } from "../../../note/links/wikilinks";
import { withOwnColumns } from "../../../note/structure/column-edits";
import { resemblesColumnMarker } from "../../../note/structure/column-format";
import { findBlockByAnchor } from "../../../note/structure/markdown-blocks";
import { headingFinder } from "../../../note/text/headings";
import { copyNoteBlocksForText, findBlockAnchors } from "../../../records/editor/block-anchors";
import { notePath } from "../../index/path-rules";
import { followMoveInText } from "../../references/follow-move-in-text";
import type { DataLayerInternals } from "../internals";
import type { CarriedText, LinkOperations, TextCarriage } from "../operations/links";

export async function textInFolder(
  data: DataLayerInternals,
  text: string,
  { from, folder, isPart = false }: Parameters<LinkOperations["textInFolder"]>[1],
): Promise<string> {
  if (isPart) return withOwnLinks(data, await textInFolder(data, text, { from, folder }), from);
  const source = data.getFile(from);
  if (!source || source.subdir === folder) return text;
  const files = new Set<string>();
  for (const { destination } of extractLinkDestinations(text)) {
    const path = parseLocalLinkDestination(destination)?.path;
    const file = path && (await data.resolveAssetPath(path, { sourceNoteId: source.id }));
    if (file) files.add(file);
  }
  const move = { from: notePath(source), to: notePath({ ...source, subdir: folder }) };
  return followMoveInText(text, move, { notePath: move.from, files: [...files] });
}

export async function carryText(data: DataLayerInternals, text: string, carriage: TextCarriage): Promise<CarriedText> {
  const target = data.getFile(carriage.to);
  if (!target) throw new Error("The note that the text goes to is no longer there.");
  const carried = await textInFolder(data, text, { from: carriage.from, folder: target.subdir, isPart: true });
  const body = resemblesColumnMarker(carried) ? await data.readText(carriage.to) : null;
  return { text: withOwnColumns(carried, body ?? ""), blockIds: await carryBlocks(data, text, carriage) };
}

/** `[[#Goals]]` leads into the note that it stands in. Where that part stays behind, the link names its note. */
function withOwnLinks(data: DataLayerInternals, text: string, from: string): string {
  const source = data.getFile(from);
  // The title of a private note stays its own.
  const name = !source || source.private || source.locked ? null : data.getLinkText(from);
  if (name === null || !text.includes("[[#")) return text;
  const findHeading = headingFinder(text);
  return rewriteWikilinks(text, (link) => {
    const { target, heading = "", block } = link;
    if (target !== "" || (heading === "" && !block)) return null;
    const comesAlong = block ? findBlockByAnchor(text, block.trim()) !== null : findHeading(heading).length > 0;
    return comesAlong ? null : replaceLinkTarget(link.raw, name, link);
  }).newBody;
}

export async function carryBlocks(
  data: DataLayerInternals,
  text: string,
  { from, to, source }: TextCarriage,
): Promise<readonly string[]> {
  if (findBlockAnchors(text).length === 0) return [];
  const blocks = await data.getNoteBlocks(from);
  let ids: readonly string[] = [];
  const add = (stored: unknown) => {
    const copy = copyNoteBlocksForText(blocks, stored, text);
    ids = copy.blockIds;
    return copy.changed ? copy.targetBlocks : null;
  };
  await data.reviseNoteBlocks(to, add, { source });
  return ids;
}
